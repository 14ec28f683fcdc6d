// Writes PDF syntax: objects of a file, and the operands of content streams.
#pragma once

#include "base/streams/buffered.h"
#include "pdf/core/indirect.h"
#include "pdf/core/object.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace PDF {

class CFile;
enum class FileMarker;

// Everything goes through one buffer. A failed write sticks in it: ask Flush, or the stream below, before
// trusting what was written.
class CGenerator {
public:
    // For content streams: no file, no encryption. Bytes reach the stream on Flush or when the generator
    // dies.
    explicit CGenerator(BSE::CByteStreamPtr output);
    // For the objects of a file, appended to its output.
    CGenerator(CFile& file, BSE::CByteStreamPtr output);
    virtual ~CGenerator() = default;
    CGenerator(const CGenerator&) = delete;
    CGenerator& operator=(const CGenerator&) = delete;

    void WriteHeader(FileMarker marker);
    // Appends a new or changed object behind all new ones that it refers to; clean and locked ones are left
    // alone. A direct object only leads to those inside it.
    bool WriteIndirectObject(const CObjectPtr& object);

    // An indirect object is written as a reference. Strings are encrypted as those of `owner`, if there is
    // one.
    void WriteObject(const CObjectPtr& object, CObjectId owner = {});
    void WriteArray(const CObjectPtr& array, CObjectId owner = {});
    void WriteDictionary(const CObjectPtr& dictionary, CObjectId owner = {});
    void WriteReference(const CObjectPtr& object);
    void WriteName(std::string_view name);
    void WriteString(std::string_view bytes);
    void WriteInteger(std::int64_t value);
    void WriteReal(double value);
    void WriteNewLine();

    bool Flush() { return m_output->Flush(); }
    [[nodiscard]] BSE::CBufferedOutputStream& GetOutput() { return *m_output; }
    // Where the next byte goes, counted from the file's header.
    [[nodiscard]] std::int64_t Tell();

protected:
    void WriteAlone(CIndirectObject& object);

private:
    static constexpr std::size_t kMostIntegerDigits = 9; // that all integers of 32 bits can have

    void WriteReal(const CRealObject& real);
    // With more digits than `mostDigits`, a whole number keeps its point.
    void WriteExactReal(double value, std::size_t mostDigits);
    void WriteDigits(std::string_view real, std::size_t mostDigits = kMostIntegerDigits);
    [[nodiscard]] CObjectPtr WriteStream(CIndirectObject& object, const CObjectPtr& dictionary,
                                         const CObjectPtr& stream, CIndirectPtr& lengthObject);
    [[nodiscard]] CObjectId GetOwner(CIndirectObject& object, const CObjectPtr& value) const;

    CFile* m_file = nullptr;
    BSE::CObjectPtr<BSE::CBufferedOutputStream> m_output;
};

// The shorter of a literal and a hexadecimal string.
[[nodiscard]] std::string FormatString(std::string_view bytes);

// Formats as content streams and file structure need it; the wide text of %S becomes WinAnsiEncoding.
void AppendFormat(std::string& to, std::string_view format, BSE::FormatArguments arguments);
template <typename... Arguments>
[[nodiscard]] std::string Format(std::string_view format, const Arguments&... arguments) {
    std::string text;
    const std::array<BSE::CFormatArgument, sizeof...(Arguments)> list{BSE::CFormatArgument(arguments)...};
    AppendFormat(text, format, list);
    return text;
}

} // namespace PDF
