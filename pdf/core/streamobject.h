// The data part of stream objects: stored bytes of a file, bytes in memory, or bytes still to be encoded.
#pragma once

#include "base/streams/buffered.h"
#include "pdf/core/object.h"
#include "pdf/core/securityhandler.h"

#include <memory>

namespace PDF {

// Where the streams of one file read their bytes. The file shares it with them: streams that were copied to
// another file stay readable after their own file was closed.
struct CStreamSource {
    BSE::CByteStreamPtr input;
    std::shared_ptr<CSecurityHandler> handler;
    // For a file being written: what the bytes may still be held back in.
    BSE::CObjectPtr<BSE::CBufferedOutputStream> output;
    std::uint64_t hiddenWork = 0;   // pixels of images that nobody sees
    std::uint64_t twiceDecoded = 0; // bytes of data that had been compressed twice
    bool isTooCostly = false;       // one was too much, or a stream too large: some weren't decoded

    // As it is now, 0 without an input.
    [[nodiscard]] std::uint64_t GetLength() const;
};

class CStreamDataObject : public CObject {
public:
    // The stored bytes, decrypted but still encoded.
    [[nodiscard]] virtual BSE::CByteStreamPtr GetStream() = 0;
    // What is to be written, and what it must go through on its way to the output: nothing for bytes that are
    // written as they are. `holder` is the indirect object whose dictionary names the filter.
    [[nodiscard]] virtual BSE::CByteStreamPtr GetStoredStream() { return GetStream(); }
    [[nodiscard]] virtual BSE::CByteStreamPtr CreateEncodeFilter(BSE::CByteStreamPtr /*output*/,
                                                                 const CObjectPtr& /*holder*/) {
        return nullptr;
    }
    // Null for bytes that aren't in a file.
    [[nodiscard]] virtual std::shared_ptr<CStreamSource> GetSource() const { return nullptr; }

protected:
    CStreamDataObject() : CObject(ObjectType::Stream) {}
};

// For what is told about the document as a whole.
[[nodiscard]] bool HasTooCostlyStreams(CFile& file);
// For whoever gives up one of them.
void NoteTooCostlyStream(CFile& file);

// Bytes that are written as they are.
class CStreamObject final : public CStreamDataObject {
public:
    explicit CStreamObject(BSE::CByteStreamPtr data) : m_data(std::move(data)) {}
    [[nodiscard]] BSE::CByteStreamPtr GetStream() override { return m_data; }

private:
    BSE::CByteStreamPtr m_data;
};

// Bytes in a PDF file. Each GetStream gives a new reader at the first byte, decrypted but still encoded.
class CEmbeddedStreamObject final : public CStreamDataObject {
public:
    // `offset` is a position in the source's input, whatever stands before the file's header. The input
    // reaches at least to the end of the data.
    CEmbeddedStreamObject(std::shared_ptr<CStreamSource> source, CObjectId object, StreamKind kind,
                          std::int64_t offset, std::int64_t length);
    [[nodiscard]] BSE::CByteStreamPtr GetStream() override;
    [[nodiscard]] std::shared_ptr<CStreamSource> GetSource() const override { return m_source; }

private:
    std::shared_ptr<CStreamSource> m_source;
    std::int64_t m_offset;
    std::int64_t m_length;
    CObjectId m_object;
    StreamKind m_kind;
};

// Plain bytes that are encoded while they are written. The filter stands in the dictionary of the object that
// holds them.
class CEncodedStreamObject final : public CStreamDataObject {
public:
    // Enters the filter and its parameters into the holder.
    CEncodedStreamObject(BSE::CByteStreamPtr data, std::string_view filter, const CObjectPtr& holder,
                         const CObjectPtr& parameters);
    [[nodiscard]] BSE::CByteStreamPtr GetStream() override { return nullptr; } // nothing is stored yet
    [[nodiscard]] BSE::CByteStreamPtr GetStoredStream() override { return m_data; }
    // A filter that can't be made is taken out of the holder's dictionary: the bytes are then written plain.
    [[nodiscard]] BSE::CByteStreamPtr CreateEncodeFilter(BSE::CByteStreamPtr output,
                                                         const CObjectPtr& holder) override;

private:
    BSE::CByteStreamPtr m_data;
};

} // namespace PDF
