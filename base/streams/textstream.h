// Lines and characters over byte streams.
#pragma once

#include "base/formatargument.h"
#include "base/object.h"
#include "base/streams/buffered.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace BSE {

// Hosts and callers know these by number.
enum class TextEncoding {
    Detect = 0, // input only
    Ansi = 1,   // UTF-8; what isn't valid UTF-8 is read as Windows-1252
    Utf8 = 2,
    Utf16 = 3,
    Console = 5,
};

enum class LineEnd { None = 0, CrLf = 1, Lf = 2, Cr = 3 };

// Reads text as UTF-16. A byte-order mark overrules the encoding asked for; without one, Detect tells UTF-16
// by its many zero bytes.
class CTextInputStream final : public CObject {
public:
    explicit CTextInputStream(CByteStreamPtr source, TextEncoding encoding = TextEncoding::Detect,
                              ByteOrder order = ByteOrder::Little, std::size_t longestLine = 0);

    [[nodiscard]] bool IsValid() const override { return m_input->IsValid(); }
    bool Rewind();
    // The next UTF-16 unit, or -1 at the end.
    int GetChar();
    // One line without its end; false at the end of the text. An overlong line comes in pieces.
    bool ReadLine(std::u16string& line);
    // How the last line ended; None at the end of the text and for pieces.
    [[nodiscard]] LineEnd GetLineEnd() const { return m_lineEnd; }

private:
    int ReadByte();
    int ReadWide();
    int ReadNarrow();
    bool TakeMark();
    void Guess();

    CObjectPtr<CBufferedInputStream> m_input;
    const TextEncoding m_asked;
    const ByteOrder m_askedOrder;
    const std::size_t m_longestLine;
    bool m_isWide = false;
    ByteOrder m_order = ByteOrder::Little;
    std::u16string m_pending; // units to hand out before anything is read
    LineEnd m_lineEnd = LineEnd::None;
};

// Writes text in UTF-8 or UTF-16 (low byte first) with the line ends asked for. The text is complete after
// Finish, or when the stream is released.
class CTextOutputStream final : public CObject {
public:
    // The byte-order mark is only written at the start of the target.
    CTextOutputStream(CByteStreamPtr target, TextEncoding encoding, bool writesMark, LineEnd lineEnd);

    [[nodiscard]] bool IsValid() const override { return m_output->IsValid(); }
    bool PutChar(char character); // UTF-8, byte by byte
    bool PutChar(char16_t unit);
    bool VPrintf(std::string_view format, FormatArguments arguments);
    bool VPrintf(std::u16string_view format, FormatArguments arguments);
    template <typename... Arguments>
    bool Printf(std::string_view format, const Arguments&... arguments) {
        const std::array<CFormatArgument, sizeof...(Arguments)> list{CFormatArgument(arguments)...};
        return VPrintf(format, list);
    }
    bool Flush() { return m_output->Flush(); }
    bool Finish() { return m_output->Finish(); }

private:
    bool PutLineEnd();
    bool WriteAscii(char character);
    template <typename T>
    bool PutFormatted(std::basic_string_view<T> format, FormatArguments arguments);

    CObjectPtr<CBufferedOutputStream> m_output;
    bool m_isWide;
    LineEnd m_lineEnd;
    char16_t m_surrogate = 0; // the first half of a pair
    std::string m_sequence;   // the first bytes of a UTF-8 sequence
};

} // namespace BSE
