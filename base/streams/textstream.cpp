/*
 * Turns bytes into UTF-16 units and lines, and characters back into bytes. The reader settles on
 * wide or narrow input when it is rewound, by a byte order mark, the encoding asked for or a
 * guess; GetChar then decodes accordingly. One narrow character can yield several units, which
 * wait in m_pending and must be used up before more input is read. The writer likewise holds
 * incomplete surrogate pairs or UTF-8 sequences between calls, and turns each '\n' into the chosen
 * line end.
 */
#include "base/streams/textstream.h"

#include "base/encoding.h"
#include "base/format.h"
#include "base/trace.h"
#include "base/unicode.h"

#include <algorithm>
#include <utility>

namespace BSE {
namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
constexpr char16_t kMark = 0xFEFF;

// How many bytes a UTF-8 sequence that starts so should have; 0 when none starts so.
std::size_t SequenceLength(int first) {
    if (first < 0x80) return 1;
    // 0x80 to 0xBF only continue a sequence, 0xC0 and 0xC1 would start overlong ones, and anything
    // above 0xF4 lies beyond Unicode.
    if (first < 0xC2 || first > 0xF4) return 0;
    return first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
}

bool IsContinuation(int byte) {
    return (byte & 0xC0) == 0x80 && byte >= 0;
}

bool IsSurrogate(char16_t unit) {
    return unit >= 0xD800 && unit < 0xE000;
}

} // namespace

CTextInputStream::CTextInputStream(CByteStreamPtr source, TextEncoding encoding, ByteOrder order,
                                   std::size_t longestLine)
    : m_input(MakeObject<CBufferedInputStream>(std::move(source))), m_asked(encoding), m_askedOrder(order),
      m_longestLine(longestLine) {
    Rewind();
}

bool CTextInputStream::Rewind() {
    m_pending.clear();
    m_isWide = m_asked == TextEncoding::Utf16;
    m_order = m_askedOrder;
    m_lineEnd = LineEnd::None;
    if (!m_input->Rewind()) return false;
    // A mark overrides the encoding and order asked for, and reading goes on behind it. Without
    // one, the bytes read in the attempt have to be given back by another Rewind.
    if (TakeMark()) return true;
    m_input->Rewind();
    if (m_asked == TextEncoding::Detect) Guess();
    return true;
}

bool CTextInputStream::TakeMark() {
    const int first = m_input->ReadByte();
    const int second = m_input->ReadByte();
    if ((first == 0xFE && second == 0xFF) || (first == 0xFF && second == 0xFE)) {
        m_isWide = true;
        m_order = first == 0xFE ? ByteOrder::Big : ByteOrder::Little;
        return true;
    }
    if (first != 0xEF || second != 0xBB || m_input->ReadByte() != 0xBF) return false;
    m_isWide = false;
    return true;
}

// Western text in UTF-16 has a zero in nearly every second byte.
void CTextInputStream::Guess() {
    std::array<unsigned char, kBufferSize> sample;
    const std::size_t size = m_input->Read(sample.data(), sample.size());
    m_input->Rewind();
    std::size_t zeros[2] = {};
    // Counts zeros at even and odd offsets separately. "A" is 41 00 in little endian, so its zeros
    // fall on odd offsets.
    for (std::size_t i = 0; i < size; ++i) zeros[i % 2] += sample[i] == 0;
    // In a sample of 8000 bytes, little endian takes more than 2000 zeros at odd offsets and fewer
    // than 1000 at even ones. Below 8 bytes, size / 8 is 0 and the text counts as narrow.
    const bool isLittle = zeros[0] < size / 8 && zeros[1] > size / 4;
    const bool isBig = zeros[1] < size / 8 && zeros[0] > size / 4;
    m_isWide = isLittle || isBig;
    if (m_isWide) m_order = isBig ? ByteOrder::Big : ByteOrder::Little;
}

int CTextInputStream::GetChar() {
    if (!m_pending.empty()) {
        const char16_t unit = m_pending.front();
        m_pending.erase(0, 1);
        return unit;
    }
    return m_isWide ? ReadWide() : ReadNarrow();
}

int CTextInputStream::ReadWide() {
    const int first = m_input->ReadByte();
    const int second = m_input->ReadByte();
    // A single byte left at the end makes no unit and is dropped.
    if (second < 0) return -1;
    return m_order == ByteOrder::Big ? first << 8 | second : second << 8 | first;
}

// Zero bytes are no text.
int CTextInputStream::ReadByte() {
    int byte;
    do byte = m_input->ReadByte();
    while (byte == 0);
    return byte;
}

int CTextInputStream::ReadNarrow() {
    const int first = ReadByte();
    // Also passes on the negative value that marks the end.
    if (first < 0x80) return first;
    std::string sequence(1, static_cast<char>(first));
    // Peeking leaves a byte that doesn't belong to the sequence for the next character. E2 82 AC
    // is read whole and becomes U+20AC; E9 followed by 't' stops after E9, which isn't valid UTF-8
    // and is looked up in the WinAnsi encoding instead.
    while (sequence.size() < SequenceLength(first) && IsContinuation(m_input->PeekByte()))
        sequence += static_cast<char>(m_input->ReadByte());
    // What lies beyond Unicode comes out empty.
    if (const auto units = Utf8ToUtf16(sequence); units && !units->empty()) {
        m_pending = *units;
    } else {
        for (const char byte : sequence)
            m_pending += kWinAnsiEncoding.GetUnicode(static_cast<unsigned char>(byte));
    }
    // m_pending holds at least one unit here, so this call returns it and doesn't come back to
    // ReadNarrow.
    return GetChar();
}

bool CTextInputStream::ReadLine(std::u16string& line) {
    line.clear();
    m_lineEnd = LineEnd::None;
    int unit = GetChar();
    // False only when nothing is left; an empty line returns true. A last line without a line end,
    // or one cut at the limit, leaves m_lineEnd at None.
    if (unit < 0) return false;
    for (; unit >= 0; unit = GetChar()) {
        if (unit == '\n') {
            m_lineEnd = LineEnd::Lf;
            break;
        }
        if (unit == '\r') {
            const int next = GetChar();
            m_lineEnd = next == '\n' ? LineEnd::CrLf : LineEnd::Cr;
            // Goes in front, since `next` may be the first of several units from one character and
            // the others are still pending.
            if (next >= 0 && next != '\n') m_pending.insert(m_pending.begin(), static_cast<char16_t>(next));
            break;
        }
        line += static_cast<char16_t>(unit);
        // The size is at least 1 here, so a limit of 0 means none. The rest of a longer line comes
        // with the next call.
        if (line.size() == m_longestLine) break;
    }
    return true;
}

CTextOutputStream::CTextOutputStream(CByteStreamPtr target, TextEncoding encoding, bool writesMark,
                                     LineEnd lineEnd)
    : m_output(MakeObject<CBufferedOutputStream>(std::move(target))),
      m_isWide(encoding == TextEncoding::Utf16 || encoding == TextEncoding::Detect), m_lineEnd(lineEnd) {
    if (encoding == TextEncoding::Detect)
        Trace(TraceSeverity::Error, "Text Output Stream", "Encoding not supported.");
    // Text appended to existing data gets no mark, as one is only meaningful at the very start.
    if (!writesMark || !IsValid() || m_output->GetPos() != 0) return;
    if (m_isWide)
        m_output->WriteUInt16(kMark);
    else if (encoding == TextEncoding::Utf8)
        m_output->WriteString(kUtf8Mark);
}

bool CTextOutputStream::PutLineEnd() {
    const bool hasCr = m_lineEnd == LineEnd::CrLf || m_lineEnd == LineEnd::Cr;
    const bool hasLf = m_lineEnd == LineEnd::CrLf || m_lineEnd == LineEnd::Lf;
    return (!hasCr || WriteAscii('\r')) && (!hasLf || WriteAscii('\n'));
}

bool CTextOutputStream::WriteAscii(char character) {
    return m_isWide ? m_output->WriteUInt16(static_cast<unsigned char>(character))
                    : m_output->WriteByte(static_cast<unsigned char>(character));
}

bool CTextOutputStream::PutChar(char16_t unit) {
    if (unit == u'\n') return PutLineEnd();
    if (m_isWide) return m_output->WriteUInt16(unit);
    // Half a pair has no UTF-8 form of its own, so it waits for the next unit. D83D is held, and
    // DE00 then completes it to F0 9F 98 80. True here means accepted, not yet written.
    if (m_surrogate == 0 && IsSurrogate(unit)) {
        m_surrogate = unit;
        return true;
    }
    std::u16string units(1, unit);
    if (m_surrogate != 0) units.insert(units.begin(), std::exchange(m_surrogate, u'\0'));
    return m_output->WriteString(ToUtf8(units));
}

bool CTextOutputStream::PutChar(char character) {
    if (character == '\n') return PutLineEnd();
    const auto byte = static_cast<unsigned char>(character);
    // Narrow output takes the byte as it is, so the caller's text must already be in the target's
    // encoding.
    if (!m_isWide) return m_output->WriteByte(byte);
    if (byte < 0x80) return WriteAscii(character);
    // A new lead byte discards an unfinished sequence. For E2 82 AC the first two calls only
    // collect, and the third writes U+20AC. A stray continuation byte has length 0 and is
    // converted at once.
    if (!IsContinuation(byte)) m_sequence.clear();
    m_sequence += character;
    if (m_sequence.size() < SequenceLength(static_cast<unsigned char>(m_sequence[0]))) return true;
    bool isWritten = true;
    for (const char16_t unit : ToUtf16(std::exchange(m_sequence, {})))
        isWritten = isWritten && m_output->WriteUInt16(unit);
    return isWritten;
}

template <typename T>
bool CTextOutputStream::PutFormatted(std::basic_string_view<T> format, FormatArguments arguments) {
    std::basic_string<T> text;
    AppendFormat(text, kTextFormat, format, arguments);
    // Going through PutChar gives line ends within the arguments the same treatment as those in
    // the format. The first failed write stops the rest.
    return std::ranges::all_of(text, [this](T character) { return PutChar(character); });
}

bool CTextOutputStream::VPrintf(std::string_view format, FormatArguments arguments) {
    return PutFormatted(format, arguments);
}

bool CTextOutputStream::VPrintf(std::u16string_view format, FormatArguments arguments) {
    return PutFormatted(format, arguments);
}

} // namespace BSE
