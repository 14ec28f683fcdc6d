#include "pdf/content/inlineimage.h"

#include "base/filters/filternames.h"
#include "base/streams/filter.h"
#include "base/streams/window.h"
#include "base/trace.h"
#include "common/characters.h"
#include "common/checked.h"
#include "common/depthguard.h"
#include "pdf/core/filterfactory.h"
#include "pdf/core/imageinfo.h"
#include "pdf/core/indirect.h"
#include "pdf/core/objecthasher.h"
#include "pdf/core/streamobject.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

namespace PDF {
namespace {

constexpr std::string_view kTag = "PDF Content Parser";
// A few kilobytes of content could decode to anything.
constexpr std::size_t kMostData = std::size_t{1} << 26;

constexpr std::size_t kFirstStep = 4096;
// What writers leave between the data and EI.
constexpr std::size_t kLongestGap = 64;

using Bytes = std::vector<unsigned char>;

// ISO 32000-1, table 93.
std::string_view Abbreviate(std::string_view key) {
    constexpr std::pair<std::string_view, std::string_view> keys[] = {
        {"BitsPerComponent", "BPC"}, {"ColorSpace", "CS"}, {"Decode", "D"},
        {"DecodeParms", "DP"},       {"Filter", "F"},      {"Height", "H"},
        {"ImageMask", "IM"},         {"Interpolate", "I"}, {"Width", "W"}};
    const auto* found = std::ranges::find(keys, key, &std::pair<std::string_view, std::string_view>::first);
    return found != std::end(keys) ? found->second : key;
}

// Up to kMostData, give or take the last step.
Bytes ReadPlain(BSE::CDecodeFilter& filter) {
    Bytes data(kFirstStep);
    std::size_t size = 0;
    while ((size += filter.ReadAll(data.data() + size, data.size() - size)) == data.size() &&
           size < kMostData)
        data.resize(size * 2);
    data.resize(size);
    return data;
}

// Without a known length, and asked for one byte at a time, a decoder takes nothing from it that isn't its
// own.
class CDataWithoutEnd final : public BSE::CDelegateFilter {
public:
    using CDelegateFilter::CDelegateFilter;
    [[nodiscard]] std::int64_t GetLength() override { return -1; }
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return 1; }
};

class CReader {
public:
    CReader(CContentScanner& scanner, const BSE::CObjectPtr<BSE::CBufferStream>& content,
            const CResources& resources, std::size_t& decodingLeft, bool& isLastEndPassed)
        : m_scanner(scanner), m_content(content), m_resources(resources), m_decodingLeft(decodingLeft),
          m_isLastEndPassed(isLastEndPassed) {}

    CInlineImage Read();

private:
    [[nodiscard]] bool ReadDictionary();
    [[nodiscard]] CObjectPtr ReadObject();
    void ReadFilters();
    void KeepFiltersFrom(std::size_t first);

    [[nodiscard]] int CountComponents() const;
    [[nodiscard]] std::size_t ComputeSize() const;

    void ReadData(std::size_t plainSize);
    [[nodiscard]] bool Decode(std::size_t plainSize);
    [[nodiscard]] BSE::CObjectPtr<BSE::CDecodeFilter> CreateDecoder(const BSE::CByteStreamPtr& source,
                                                                    std::size_t index, std::size_t plainSize);
    [[nodiscard]] bool HasOwnEnd(std::size_t index, std::size_t plainSize);
    [[nodiscard]] bool DecodeRest(BSE::CDecodeFilter& filter, std::size_t plainSize);
    void ChargeFor(std::int64_t size, std::size_t plainSize);
    [[nodiscard]] Bytes GetContent(std::size_t end) const;
    [[nodiscard]] bool HasClearBounds(std::size_t end) const;
    [[nodiscard]] bool IsEndAt(std::size_t position) const;
    [[nodiscard]] bool IsTextBehind(std::size_t position) const;
    [[nodiscard]] std::optional<std::size_t> FindEnd(std::size_t from, std::size_t to) const;
    [[nodiscard]] std::optional<std::size_t> FindEndOfData();

    CContentScanner& m_scanner;
    const BSE::CObjectPtr<BSE::CBufferStream>& m_content;
    const CResources& m_resources;
    std::size_t& m_decodingLeft;
    bool& m_isLastEndPassed;

    COperand m_token;
    int m_depth = 0;
    const CObjectPtr m_dictionary = Make<CDictionaryObject>();
    bool m_hasTwoValues = false; // under a key, short and long: some readers follow the one, some the other
    CObjectPtr m_image = Make<CIndirectObject>(CObjectId(), nullptr, true);
    struct CFilterEntry {
        CObjectPtr name;
        CObjectPtr parameters;
    };
    std::vector<CFilterEntry> m_filters; // those that the data still have to go through

    std::size_t m_begin = 0; // of the data, in the content
    std::size_t m_end = 0;
    bool m_isVerbatim = true; // the data are those in the content, not what came of them
    bool m_isWhole = false;   // nothing is missing, wherever EI is
    Bytes m_data;
};

CInlineImage CReader::Read() {
    if (!ReadDictionary()) return {};
    const Bytes& content = m_content->GetBuffer();
    m_begin = m_scanner.GetPos();
    if (m_begin < content.size() && common::IsWhiteSpace(content[m_begin])) ++m_begin;
    m_image.GetIndirect()->SetLoaded(m_dictionary, {});
    ReadFilters();

    const std::size_t size = ComputeSize();
    ReadData(size);
    // A decoder that lost its way in damaged data has run past EI, perhaps into the next image.
    std::optional<std::size_t> end = FindEnd(m_end, m_end);
    const bool isFitting = end && m_isWhole && HasClearBounds(*end);
    if (!end) end = FindEnd(m_end, m_end + kLongestGap);
    if (!end) end = FindEndOfData();
    m_scanner.SetPos(end ? *end + 2 : m_isWhole ? m_end : content.size());
    if (!end && !m_isWhole) return {};
    if (m_isVerbatim) m_data = GetContent(end && *end < m_end ? *end - 1 : m_end);

    CInlineImage image;
    image.isFitting = isFitting;
    if (m_filters.empty() && size > 0 && m_decodingLeft > 0) {
        image.expectedSize = size;
        image.foundSize = std::min(size, m_data.size());
        m_data.resize(size);
    }
    image.object = m_image;
    auto data = BSE::MakeObject<BSE::CBufferStream>();
    data->GetBuffer() = std::move(m_data);
    m_image.GetIndirect()->SetLoaded(m_dictionary, Make<CStreamObject>(data));
    return image;
}

// Up to and with ID.
bool CReader::ReadDictionary() {
    m_scanner.GetToken(m_token);
    while (m_token.type == TTokenType::Name) {
        const std::string key(Abbreviate(m_token.text));
        const CObjectPtr first = m_dictionary[key];
        m_scanner.GetToken(m_token);
        const CObjectPtr value = ReadObject();
        m_hasTwoValues |= first && CObjectHasher().GetDigest(first) != CObjectHasher().GetDigest(value);
        m_dictionary.AddEntry(key, value);
    }
    // The length of the data as they were.
    m_dictionary.DeleteEntry("L");
    m_dictionary.DeleteEntry("Length");
    return m_token.type == TTokenType::Unlisted && m_token.text == "ID";
}

// As everywhere: the current token begins the value, afterwards it is the first one behind it.
CObjectPtr CReader::ReadObject() {
    const common::DepthGuard level(m_depth, 100);
    const TTokenType type = m_token.type;
    CObjectPtr value;
    switch (type) {
    case TTokenType::True:
    case TTokenType::False:
        value = Make<CBooleanObject>(type == TTokenType::True);
        break;
    case TTokenType::Integer:
        value = Make<CIntegerObject>(m_token.integer);
        break;
    case TTokenType::Real:
        value = Make<CRealObject>(m_token.real);
        break;
    case TTokenType::String:
        value = Make<CStringObject>(m_token.text);
        break;
    case TTokenType::Name:
        value = Make<CNameObject>(m_token.text);
        break;
    case TTokenType::ArrayBegin:
        value = Make<CArrayObject>();
        m_scanner.GetToken(m_token);
        while (level.Ok() && m_token.type < TTokenType::Stream && m_token.type != TTokenType::ArrayEnd)
            value.Add(ReadObject());
        if (m_token.type != TTokenType::ArrayEnd) return value;
        break;
    case TTokenType::DictionaryBegin:
        value = Make<CDictionaryObject>();
        m_scanner.GetToken(m_token);
        while (level.Ok() && m_token.type == TTokenType::Name) {
            const std::string key(m_token.text);
            m_scanner.GetToken(m_token);
            value.AddEntry(key, ReadObject());
        }
        if (m_token.type != TTokenType::DictionaryEnd) return value;
        break;
    case TTokenType::Unlisted: // ID, most likely
        return value;
    default:
        break;
    }
    m_scanner.GetToken(m_token);
    return value;
}

void CReader::ReadFilters() {
    const CObjectPtr names = m_dictionary["F"];
    const CObjectPtr parameters = m_dictionary["DP"];
    if (names.IsName())
        m_filters.push_back({names, parameters.IsArray() ? parameters[0] : parameters});
    else
        for (int i = 0; i < names.GetSize(); ++i) m_filters.push_back({names[i], parameters[i]});
}

void CReader::KeepFiltersFrom(std::size_t first) {
    m_filters.erase(m_filters.begin(), m_filters.begin() + static_cast<std::ptrdiff_t>(first));
    m_dictionary.DeleteEntry("F");
    m_dictionary.DeleteEntry("DP");
    if (m_filters.empty()) return;
    if (m_filters.size() == 1) {
        m_dictionary.AddEntry("F", m_filters[0].name);
        if (m_filters[0].parameters) m_dictionary.AddEntry("DP", m_filters[0].parameters);
        return;
    }
    const CObjectPtr names = Make<CArrayObject>();
    const CObjectPtr parameters = Make<CArrayObject>();
    for (const CFilterEntry& filter : m_filters) {
        names.Add(filter.name);
        parameters.Add(filter.parameters);
    }
    m_dictionary.AddEntry("F", names);
    m_dictionary.AddEntry("DP", parameters);
}

// 0 when the colour space can't be made out.
int CReader::CountComponents() const {
    CObjectPtr space = m_dictionary["CS"];
    if (!space || m_dictionary["IM"].GetBoolean()) return 1;
    if (space.IsName() && !space.GetName().starts_with("Device"))
        if (const CObjectPtr resource = m_resources.GetColorSpace(space.GetName())) space = resource;
    // The base of an indexed space may be a resource too, but doesn't matter.
    if (space[0].IsName("Indexed") || space[0].IsName("I")) return 1;
    return ReadColorSpace(space).components;
}

// Of the plain samples; 0 when it can't be told.
std::size_t CReader::ComputeSize() const {
    const CImageInfo info(m_image);
    const std::int64_t width = info.GetWidth();
    const std::int64_t height = info.GetHeight();
    const std::int64_t depth = info.GetBitsPerComponent();
    if (width <= 0 || height <= 0 || depth <= 0 || depth > 16) return 0;
    const std::int64_t rowSize = (width * depth * CountComponents() + 7) / 8; // below 2^31 * 2^4 * 2^5
    return common::BoundedProduct(kMostData, static_cast<std::uint64_t>(rowSize),
                                  static_cast<std::uint64_t>(height))
        .value_or(0);
}

void CReader::ReadData(std::size_t plainSize) {
    const std::size_t left = m_content->GetBuffer().size() - m_begin;
    const bool staysCoded =
        !m_filters.empty() && BSE::FindFilter(m_filters.back().name.GetName()).isForImages;
    // Few bytes can ask for a large image.
    const bool isAffordable = plainSize < m_decodingLeft;
    m_decodingLeft -= std::min(m_decodingLeft, plainSize);
    if (!m_filters.empty() && (staysCoded || plainSize > 0) && isAffordable && Decode(plainSize)) {
        m_isWhole = !m_filters.empty() || m_data.size() >= plainSize;
        return;
    }
    // What can't be read stays as it is, up to EI.
    m_isVerbatim = true;
    m_end = m_begin + (m_filters.empty() ? std::min(plainSize, left) : 0);
    m_isWhole = m_end > m_begin && m_end - m_begin == plainSize;
    if (m_end == m_begin) {
        const std::size_t end = FindEndOfData().value_or(m_begin);
        m_end = end > m_begin ? end - 1 : end;
    }
}

// Undoes the filters up to the first that codes an image, and finds out where the data end.
bool CReader::Decode(std::size_t plainSize) {
    BSE::CByteStreamPtr source =
        BSE::MakeObject<CDataWithoutEnd>(BSE::MakeObject<BSE::CEmbeddedStream>(m_content, m_begin, 0));
    for (std::size_t i = 0; i < m_filters.size(); ++i) {
        const std::string_view name = m_filters[i].name.GetName();
        const bool isImageFilter = BSE::FindFilter(name).isForImages;
        if (isImageFilter && i > 0) {
            m_isVerbatim = !HasOwnEnd(i, plainSize);
            if (!m_isVerbatim) KeepFiltersFrom(i);
            return true;
        }
        const auto filter = CreateDecoder(source, i, plainSize);
        if (!filter) {
            BSE::Trace(BSE::TraceSeverity::Error, kTag, "Error decoding inline image");
            return false;
        }
        Bytes data = isImageFilter ? Bytes() : ReadPlain(*filter);
        // Broken data without a single sample must not become a black image.
        if (filter->HasFailed() || (data.empty() && !isImageFilter)) return false;
        if (!DecodeRest(*filter, plainSize)) return false;
        if (i == 0) m_end = m_begin + static_cast<std::size_t>(source->GetPos());
        m_decodingLeft -= std::min(m_decodingLeft, m_end - m_begin);
        if (isImageFilter) return true;
        m_isVerbatim = false;
        m_data = std::move(data);
        auto next = BSE::MakeObject<BSE::CBufferStream>();
        if (i + 1 < m_filters.size()) next->GetBuffer() = m_data;
        source = next;
    }
    KeepFiltersFrom(m_filters.size());
    return true;
}

// Null when the data aren't the filter's.
BSE::CObjectPtr<BSE::CDecodeFilter> CReader::CreateDecoder(const BSE::CByteStreamPtr& source,
                                                           std::size_t index, std::size_t plainSize) {
    const auto& [name, parameters] = m_filters[index];
    const BSE::CByteStreamPtr decoded = CreateDecodeFilter(source, name.GetName(), m_image, parameters);
    const BSE::CObjectPtr filter(dynamic_cast<BSE::CDecodeFilter*>(decoded.Get()));
    if (!filter || filter->IsValid()) return filter;
    ChargeFor(filter->GetLength(), plainSize); // some have read all of an image before they give it up
    return {};
}

// Whether the data of an image filter may stand without the filters in front of it. Where they are cut short,
// or fax data lack the codes that end them, readers run on into the content behind them.
bool CReader::HasOwnEnd(std::size_t index, std::size_t plainSize) {
    if (!m_filters[index].parameters["EndOfBlock"].GetBoolean(true)) return false;
    const auto data = BSE::MakeObject<BSE::CBufferStream>();
    data->GetBuffer() = m_data;
    data->GetBuffer().push_back('\n');
    const BSE::CByteStreamPtr source = BSE::MakeObject<CDataWithoutEnd>(data);
    const auto filter = CreateDecoder(source, index, plainSize);
    return filter && DecodeRest(*filter, plainSize) &&
           static_cast<std::size_t>(source->GetPos()) <= m_data.size();
}

// Moves the source behind the coded data. These may hold far more samples than the image has.
bool CReader::DecodeRest(BSE::CDecodeFilter& filter, std::size_t plainSize) {
    const bool isTooLong = filter.Skip(plainSize + m_decodingLeft);
    ChargeFor(filter.GetPos(), plainSize);
    if (!isTooLong) filter.SkipToEnd();
    return !isTooLong;
}

// The plain samples have been paid for already.
void CReader::ChargeFor(std::int64_t size, std::size_t plainSize) {
    const auto decoded = static_cast<std::size_t>(std::max<std::int64_t>(size, 0));
    m_decodingLeft -= std::min(m_decodingLeft, decoded - std::min(decoded, plainSize));
}

Bytes CReader::GetContent(std::size_t end) const {
    const Bytes& content = m_content->GetBuffer();
    end = std::clamp(end, m_begin, content.size());
    return {content.begin() + static_cast<std::ptrdiff_t>(m_begin),
            content.begin() + static_cast<std::ptrdiff_t>(end)};
}

// One byte follows ID. Some readers take two where a line ends with them, which moves plain samples, or see
// no EI in front of a delimiter.
bool CReader::HasClearBounds(std::size_t end) const {
    const Bytes& content = m_content->GetBuffer();
    const bool isPlain = m_isVerbatim && m_filters.empty();
    return !m_hasTwoValues && !(isPlain && content[m_begin - 1] == '\r' && content[m_begin] == '\n') &&
           (end + 2 == content.size() || common::IsWhiteSpace(content[end + 2]));
}

bool CReader::IsEndAt(std::size_t position) const {
    const Bytes& content = m_content->GetBuffer();
    return position + 2 <= content.size() && content[position] == 'E' && content[position + 1] == 'I' &&
           (position + 2 == content.size() || !common::IsRegular(content[position + 2]));
}

// Sample data may hold these two letters as well; only behind the real ones there is text.
bool CReader::IsTextBehind(std::size_t position) const {
    const Bytes& content = m_content->GetBuffer();
    const std::size_t end = std::min(position + 12, content.size());
    for (; position < end && content[position] != '('; ++position)
        if ((content[position] < ' ' || content[position] > '~') && !common::IsWhiteSpace(content[position]))
            return false;
    return true;
}

// The place of EI, if it begins in front of `to`.
std::optional<std::size_t> CReader::FindEnd(std::size_t from, std::size_t to) const {
    const Bytes& content = m_content->GetBuffer();
    std::size_t at = from;
    while (at < content.size() && common::IsWhiteSpace(content[at])) ++at;
    if (IsEndAt(at)) return at;
    for (at = from + 1; at < std::min(to, content.size()); ++at)
        if (common::IsWhiteSpace(content[at - 1]) && IsEndAt(at) && IsTextBehind(at + 2)) return at;
    return std::nullopt;
}

// Thousands of images without EI must not search all the rest each.
std::optional<std::size_t> CReader::FindEndOfData() {
    const auto end = FindEnd(m_begin, m_isLastEndPassed ? m_begin : m_content->GetBuffer().size());
    m_isLastEndPassed |= !end;
    return end;
}

} // namespace

CInlineImage ReadInlineImage(CContentScanner& scanner, const BSE::CObjectPtr<BSE::CBufferStream>& content,
                             const CResources& resources, std::size_t& decodingLeft, bool& isLastEndPassed) {
    return CReader(scanner, content, resources, decodingLeft, isLastEndPassed).Read();
}

std::string_view GetColorSpaceName(const CObjectPtr& image) {
    const CObjectPtr space = image["CS"];
    return (space.IsArray() ? space[1] : space).GetName(); // the base of an indexed space
}

} // namespace PDF
