/*
 * Converts text between charsets by chaining readers: bytes become code points, and code points
 * become bytes of the target, with a byte order stage in between for wider units. When the charset
 * isn't given, it is judged from a sample at the start of the stream, first by a byte order mark,
 * then by where zeros lie, then by whether the bytes are UTF-8. Sampling moves the source, so it
 * must be rewound before decoding. The readers share one block loop, which keeps unconverted input
 * for the next block; the concrete classes supply just the conversion.
 */
#include "base/charset.h"

#include "base/byteorderreader.h"
#include "base/encoding.h"
#include "base/errorcodes.h"
#include "base/trace.h"
#include "common/utf.h"

#include <algorithm>
#include <array>
#include <bit>

namespace BSE {
namespace {

using Kind = CCharset::Kind;

constexpr std::uint64_t kSampleSize = 1024;

// Samples the source only if no charset was given, and leaves it wherever the sample ended. The
// result is still undetermined when `fallback` is.
CCharset ResolveCharset(IByteStream* source, CCharset charset, CCharset fallback) {
    if (charset.kind == Kind::Undetermined) charset = DetectCharset(source, kSampleSize);
    return charset.kind == Kind::Undetermined ? fallback : charset;
}

// Decodes with `decode` until the units end in what may be the start of a sequence: its first unit
// announces more than there is, and none of the rest contradicts it.
template <typename View, typename Decode, typename Announce, typename Report>
std::size_t DecodeSequences(View text, std::vector<std::uint32_t>& converted, Decode decode,
                            Announce announce, Report report) {
    // The result is the number of units used up. The caller keeps the others and offers them again
    // with more data behind them.
    const std::size_t size = text.size();
    while (!text.empty()) {
        const common::Decoded step = decode(text);
        if (!step.valid) {
            // E2 82 at the end of a block is such a start: the lead byte announces 3 bytes, and
            // only 2 are there. If no more data comes, the block loop reports it through
            // OnCutSequence.
            if (step.length == text.size() && announce(text[0]) > text.size()) break;
            report();
        }
        // An invalid sequence is reported but doesn't stop the conversion: the code point the
        // decoder gives for it is delivered too.
        converted.push_back(step.codePoint);
        text.remove_prefix(step.length);
    }
    return size - text.size();
}

// Copies nothing, so the view is good only as long as the bytes are.
std::string_view AsText(std::span<const unsigned char> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

std::optional<CCharset> FindMark(std::span<const unsigned char> start) {
    struct Mark {
        // Marks with zeros in them need their length spelled out, because a view made from a bare
        // literal ends at the first zero.
        std::string_view bytes;
        CCharset charset;
    };
    // The UTF-16 mark FF FE also begins the UTF-32 one.
    static constexpr Mark marks[] = {
        {{"\0\0\xFE\xFF", 4}, {Kind::Utf32, ByteOrder::Big}},
        {{"\xFF\xFE\0\0", 4}, {Kind::Utf32, ByteOrder::Little}},
        {"\xFE\xFF", {Kind::Utf16, ByteOrder::Big}},
        {"\xFF\xFE", {Kind::Utf16, ByteOrder::Little}},
        {"\xEF\xBB\xBF", {Kind::Utf8}},
    };
    for (const Mark& mark : marks)
        if (AsText(start).starts_with(mark.bytes)) return mark.charset;
    return std::nullopt;
}

// Western text in wider units is full of zeros, always at the same places.
std::optional<CCharset> JudgeZeros(std::span<const unsigned char> sample) {
    // Counts zeros by their place in a group of four. "AB" in little-endian UTF-16 is 41 00 42 00
    // with zeros at 1 and 3; "A" in little-endian UTF-32 is 41 00 00 00 with zeros at 1, 2 and 3.
    std::array<std::size_t, 4> zeros{};
    for (std::size_t i = 0; i < sample.size(); ++i) zeros[i % 4] += sample[i] == 0;
    // For 1024 bytes the limits are 64, 128 and 256. The comparisons are strict, so an empty
    // sample matches nothing, and one below 16 bytes can't pass for UTF-32.
    const std::size_t sixteenth = sample.size() / 16, eighth = sample.size() / 8, quarter = sample.size() / 4;
    // Place 1 isn't asked for, as it is nonzero in characters above U+00FF.
    if (zeros[0] < sixteenth && zeros[2] > eighth && zeros[3] > eighth)
        return CCharset{Kind::Utf32, ByteOrder::Little};
    if (zeros[0] > eighth && zeros[1] > eighth && zeros[3] < sixteenth)
        return CCharset{Kind::Utf32, ByteOrder::Big};
    // ASCII as 1024 bytes of little-endian UTF-16 has 512 zeros at odd places and none at even
    // ones.
    const std::size_t even = zeros[0] + zeros[2], odd = zeros[1] + zeros[3];
    if (even < eighth && odd > quarter) return CCharset{Kind::Utf16, ByteOrder::Little};
    if (even > quarter && odd < eighth) return CCharset{Kind::Utf16, ByteOrder::Big};
    return std::nullopt;
}

} // namespace

CByteStreamPtr CreateTextReader(CByteStreamPtr source, CCharset target, CCharset sourceCharset,
                                CCharset fallback, IErrorContext* context) {
    if (!source.IsValid() || target.kind == Kind::Undetermined) return nullptr;
    const CCharset charset = ResolveCharset(source.Get(), sourceCharset, fallback);
    if (charset.kind == Kind::Undetermined) return nullptr;
    // Needed after sampling, but done for a given charset too, so conversion starts at the
    // beginning in either case.
    source->Rewind();
    // Nothing to convert: the caller gets its own stream back, unchecked and with any mark still
    // in it.
    if (charset == target) return source;
    // If no decoder can be made, for example for UTF-16 without a byte order, the null result
    // passes through the encoder's check and comes out as null.
    return CreateEncodeReader(CreateDecodeReader(source, charset, fallback, context), target, context);
}

CObjectPtr<ICodePointStream> CreateDecodeReader(CByteStreamPtr source, CCharset charset, CCharset fallback,
                                                IErrorContext* context) {
    if (!source.IsValid()) return nullptr;
    if (charset.kind == Kind::Undetermined) {
        charset = ResolveCharset(source.Get(), charset, fallback);
        // Only detection causes a rewind here. With a given charset, decoding starts where the
        // source stands.
        source->Rewind();
    }
    switch (charset.kind) {
    case Kind::Utf8:
        return MakeObject<CUtf8DecodeReader>(source, context);
    case Kind::Utf16: {
        if (!charset.order) return nullptr;
        // Two stages: bytes are joined into units first, then surrogate pairs into code points.
        const auto units = CreateByteOrderDecodeReader16(*charset.order, source, context);
        return MakeObject<CUtf16DecodeReader>(units, context);
    }
    case Kind::Utf32:
        if (!charset.order) return nullptr;
        return CreateByteOrderDecodeReader32(*charset.order, source, context);
    case Kind::Current: // the system's own text is UTF-8, on files and on the console
    case Kind::Console:
        return MakeObject<CUtf8DecodeReader>(source, context, BSE_E_SYSTEMCP);
    case Kind::Undetermined:
        break;
    }
    return nullptr;
}

// Only UTF-8 and, with a byte order, UTF-16 and UTF-32 can be written. Other kinds give null.
CByteStreamPtr CreateEncodeReader(CObjectPtr<ICodePointStream> source, CCharset charset,
                                  IErrorContext* context) {
    if (!source.IsValid()) return nullptr;
    if (charset.kind == Kind::Utf8) return MakeObject<CUtf8EncodeReader>(source, context);
    if (!charset.order) return nullptr;
    if (charset.kind == Kind::Utf16) {
        const auto units = MakeObject<CUtf16EncodeReader>(source, context);
        return CreateByteOrderEncodeReader16(*charset.order, units, context);
    }
    if (charset.kind == Kind::Utf32) return CreateByteOrderEncodeReader32(*charset.order, source, context);
    return nullptr;
}

// Leaves the stream behind the sample; whoever reads on must rewind it.
CCharset DetectCharset(IByteStream* stream, std::uint64_t sampleSize) {
    if (!stream || !stream->IsValid()) return {};
    stream->Rewind();
    // At least 4 bytes, so that the longest mark fits however small a sample is asked for.
    std::vector<unsigned char> sample(std::max<std::uint64_t>(sampleSize, 4));
    std::size_t size = stream->ReadAll(sample.data(), 4);
    if (const auto marked = FindMark({sample.data(), size})) return *marked;
    size += stream->ReadAll(sample.data() + size, sample.size() - size);
    sample.resize(size);
    if (const auto judged = JudgeZeros(sample)) return *judged;
    // Zeros that fit no wide pattern say nothing about the charset, so the rest is judged without
    // them.
    if (std::erase(sample, 0) > 0)
        Trace(TraceSeverity::Detail, "Charset filters", "Text input contains null characters.");
    // Pure ASCII ends up undetermined, which leaves the choice to the caller's fallback.
    return {IsUtf8Text(sample) ? Kind::Utf8 : Kind::Undetermined};
}

// True only if a sequence of several bytes proves it; ASCII alone gives false. Up to 3 bytes at
// the end go unchecked, because a sample may cut a sequence there. C3 A9 41 42 is accepted after
// its first two bytes.
bool IsUtf8Text(std::span<const unsigned char> bytes) {
    if (bytes.size() <= 3) return false;
    std::string_view rest = AsText(bytes);
    bool isBeyondAscii = false;
    while (rest.size() > 3) {
        const common::Decoded step = common::DecodeUtf8(rest);
        if (!step.valid) return false;
        isBeyondAscii |= step.length > 1;
        rest.remove_prefix(step.length);
    }
    return isBeyondAscii;
}

const char* GetCharsetName(CCharset charset) {
    const auto byOrder = [&](const char* none, const char* little, const char* big) {
        return !charset.order ? none : *charset.order == ByteOrder::Little ? little : big;
    };
    switch (charset.kind) {
    case Kind::Utf8:
        return "UTF-8";
    case Kind::Utf16:
        return byOrder("UTF-16", "UTF-16 (LE)", "UTF-16 (BE)");
    case Kind::Utf32:
        return byOrder("UTF-32", "UTF-32 (LE)", "UTF-32 (BE)");
    case Kind::Current:
        return "Current";
    case Kind::Console:
        return "Console";
    case Kind::Undetermined:
        break;
    }
    return byOrder("unkown", "unkown (LE)", "unkown (BE)"); // spelled so in the interface
}

template <typename To, typename From>
bool CCharsetReader<To, From>::Rewind() {
    // The buffers are emptied only once the source has moved, so a failed rewind loses no text.
    if (!this->m_source || !this->m_source->Rewind()) return false;
    m_pending.clear();
    m_converted.clear();
    m_next = 0;
    return true;
}

template <typename To, typename From>
std::uint64_t CCharsetReader<To, From>::GetBufferSize() const {
    return this->m_source ? this->m_source->GetBufferSize() / 2 : 0;
}

// Goes on over as many blocks as it takes, so fewer than `count` elements means that the data has
// ended.
template <typename To, typename From>
std::uint64_t CCharsetReader<To, From>::Read(To* to, std::uint64_t count) {
    std::uint64_t total = 0;
    while (total < count) {
        if (m_next == m_converted.size() && !ReadBlock()) break;
        const std::size_t size = std::min<std::uint64_t>(count - total, m_converted.size() - m_next);
        std::copy_n(m_converted.begin() + m_next, size, to + total);
        m_next += size;
        total += size;
    }
    return total;
}

// Replaces the delivered block with the next one. It may be called only when m_converted has been
// read to its end, as what is there is discarded.
template <typename To, typename From>
bool CCharsetReader<To, From>::ReadBlock() {
    m_converted.clear();
    m_next = 0;
    if (!this->IsValid()) return false;
    // A block may hold nothing but the start of a sequence. With a buffer size of 1, a character
    // of 3 bytes takes three turns.
    while (m_converted.empty()) {
        const std::size_t kept = m_pending.size();
        // Asks for at least one element, since a read of none would look like the end of the data.
        m_pending.resize(kept + std::max<std::uint64_t>(this->m_source->GetBufferSize(), 1));
        const std::uint64_t got = this->m_source->Read(m_pending.data() + kept, m_pending.size() - kept);
        m_pending.resize(kept + got);
        if (got == 0) {
            if (kept != 0) OnCutSequence();
            m_pending.clear(); // told once
            return false;
        }
        // What wasn't used moves to the front, where the next block is appended to it.
        const std::size_t used = Convert(m_pending, m_converted);
        m_pending.erase(m_pending.begin(), m_pending.begin() + used);
    }
    return true;
}

// The member bodies above are instantiated here for the four pairs that the decoders and encoders
// use.
template class CCharsetReader<std::uint32_t, unsigned char>;
template class CCharsetReader<std::uint32_t, char16_t>;
template class CCharsetReader<unsigned char, std::uint32_t>;
template class CCharsetReader<char16_t, std::uint32_t>;

CUtf8DecodeReader::CUtf8DecodeReader(CByteStreamPtr source, IErrorContext* context, std::uint32_t error)
    : CCharsetReader(std::move(source), context), m_error(error) {}

CUtf8DecodeReader::CUtf8DecodeReader(CByteStreamPtr source, IErrorContext* context)
    : CUtf8DecodeReader(std::move(source), context, BSE_E_UTF8) {}

std::size_t CUtf8DecodeReader::Convert(std::span<const unsigned char> units,
                                       std::vector<std::uint32_t>& converted) {
    const auto announce = [](char lead) -> std::size_t {
        // The leading ones of a lead byte give the sequence length: E2 is 11100010, so 3. ASCII
        // gives 0, which never exceeds what is there, and more than four ones begin no sequence.
        const int ones = std::countl_one(static_cast<unsigned char>(lead));
        return ones <= 4 ? ones : 1;
    };
    return DecodeSequences(AsText(units), converted, common::DecodeUtf8, announce,
                           [&] { ReportError(m_context, m_error); });
}

void CUtf8DecodeReader::OnCutSequence() {
    ReportError(m_context, m_error);
}

// Only a high surrogate, D800 to DBFF, announces a second unit, so a block can leave at most that
// one unit waiting.
std::size_t CUtf16DecodeReader::Convert(std::span<const char16_t> units,
                                        std::vector<std::uint32_t>& converted) {
    return DecodeSequences(
        std::u16string_view(units.data(), units.size()), converted, common::DecodeUtf16,
        [](char16_t unit) -> std::size_t { return (unit & 0xFC00) == 0xD800 ? 2 : 1; },
        [&] { ReportError(m_context, BSE_E_UTF16); });
}

void CUtf16DecodeReader::OnCutSequence() {
    ReportError(m_context, BSE_E_UTF16);
}

// Each code point stands alone, so all input is used up and nothing stays pending.
std::size_t CUtf8EncodeReader::Convert(std::span<const std::uint32_t> units,
                                       std::vector<unsigned char>& converted) {
    std::string text;
    text.reserve(units.size());
    for (const std::uint32_t codePoint : units) common::AppendUtf8(text, codePoint);
    converted.assign(text.begin(), text.end());
    return units.size();
}

// Code points above U+FFFF become two units, so the text may outgrow the space reserved.
std::size_t CUtf16EncodeReader::Convert(std::span<const std::uint32_t> units,
                                        std::vector<char16_t>& converted) {
    std::u16string text;
    text.reserve(units.size());
    for (const std::uint32_t codePoint : units) common::AppendUtf16(text, codePoint);
    converted.assign(text.begin(), text.end());
    return units.size();
}

} // namespace BSE

// One byte is one character, looked up in the table, so a block can end anywhere without cutting a
// sequence.
std::size_t PDF::CPdfDocDecodeReader::Convert(std::span<const unsigned char> units,
                                              std::vector<std::uint32_t>& converted) {
    for (const unsigned char code : units) converted.push_back(BSE::kPdfDocEncoding.GetUnicode(code));
    return units.size();
}
