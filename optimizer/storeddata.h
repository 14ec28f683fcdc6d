// New data as a file stores them.
#pragma once

#include "base/filters/flate.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "pdf/core/streamobject.h"

#include <cstdint>
#include <utility>

namespace PDF {

constexpr std::int64_t kFilterCost = 20; // of the entry

// Compressed where that saves something. Large data are judged by their beginning.
struct CStoredData {
    explicit CStoredData(const BSE::CByteStreamPtr& data) : CStoredData(data, data->GetLength()) {}
    // `size` may be rough: encrypted data don't know theirs.
    CStoredData(const BSE::CByteStreamPtr& data, std::int64_t size) : stream(data) {
        // The beginning of films and archives tells that trying them would only take time.
        constexpr std::uint64_t beginning = 1 << 20;
        if (std::cmp_greater(size, 4 * beginning) && !Compress(data, beginning, 0)) return;
        const BSE::CByteStreamPtr compressed = Compress(data, BSE::kToEnd, size);
        if (!compressed) return;
        stream = compressed;
        isCompressed = true;
    }
    [[nodiscard]] std::int64_t GetSize() const {
        return stream->GetLength() + (isCompressed ? kFilterCost : 0);
    }
    void PutInto(const CIndirectPtr& object) const {
        if (isCompressed) object.AddEntry("Filter", Make<CNameObject>("FlateDecode"));
        object->SetStreamObject(Make<CStreamObject>(stream));
    }

    BSE::CByteStreamPtr stream;
    bool isCompressed = false;

private:
    // Null where that saves nothing.
    static BSE::CByteStreamPtr Compress(const BSE::CByteStreamPtr& data, std::uint64_t count,
                                        std::int64_t size) {
        const BSE::CByteStreamPtr target = MakeTarget(size);
        const BSE::CByteStreamPtr encoder = BSE::MakeObject<BSE::CFlateEncodeFilter>(
            target, nullptr, BSE::FlateFormat::Zlib, data->GetLength());
        data->Rewind();
        if (!encoder->CopyFrom(data.Get(), count) || !encoder->Finish()) return nullptr;
        // The encoder has counted what it took.
        return target->GetLength() + kFilterCost < encoder->GetLength() ? target : nullptr;
    }
    // Attached films may be too large for the memory.
    static BSE::CByteStreamPtr MakeTarget(std::int64_t size) {
        constexpr std::int64_t mostInMemory = 64 << 20;
        if (size > mostInMemory)
            if (auto file = BSE::MakeObject<BSE::CTempFileStream>(); file->IsValid()) return file;
        return BSE::MakeObject<BSE::CMemoryStream>();
    }
};

} // namespace PDF
