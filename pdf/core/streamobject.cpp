/*
 * Decodes the stream data of objects and encodes new data for writing. On reading, Decode takes
 * the stored bytes from the object's data part, which decrypts them if the file has a key, and
 * lays the dictionary's filters over them in their order. New data either pass an encoder into
 * memory at once, through GetEncodeFilter, or are kept plain by Encode until CreateEncodeFilter is
 * given the output. Dictionary and data have to agree, so old filter entries go before new ones
 * are entered, and a filter that can't be made leaves none. Streams of one file share a
 * CStreamSource with its budget for data compressed twice.
 */
#include "pdf/core/streamobject.h"

#include "base/errorcodes.h"
#include "base/filters/filternames.h"
#include "base/streams/filter.h"
#include "base/streams/memory.h"
#include "base/streams/window.h"
#include "base/trace.h"
#include "common/depthguard.h"
#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"
#include "pdf/core/filterfactory.h"
#include "pdf/core/indirect.h"

#include <algorithm>
#include <optional>

namespace PDF {
namespace {

// Nobody needs more than two or three. Each takes memory, and stack while it is read.
constexpr int kMostFilters = 32;

void ReportFilter(BSE::IErrorContext* context, std::string_view name) {
    auto error = std::make_unique<BSE::CError>(PDF_E_FILTER);
    error->GetProperties().SetText("name", name);
    BSE::ReportError(context, std::move(error));
}

// A dictionary's entry under its full key or, as inline images have it, under the short one.
CObjectPtr GetEntry(const CObjectPtr& dictionary, std::string_view key, std::string_view shortKey) {
    const CObjectPtr entry = dictionary[key];
    return entry ? entry : dictionary[shortKey];
}

// F is also where a stream may name an external file: only names are filters there.
std::string_view GetSingleFilter(const CObjectPtr& dictionary, bool& isAbbreviated) {
    const std::string_view name = dictionary["Filter"].GetName();
    isAbbreviated = name.empty();
    return isAbbreviated ? dictionary["F"].GetName() : name;
}

// The name decides the keys: a short filter name goes under F and DP, a full one under Filter and
// DecodeParms, so that GetSingleFilter finds the pair again.
void EnterFilter(const CObjectPtr& dictionary, std::string_view name, const CObjectPtr& parameters) {
    const bool isAbbreviated = IsAbbreviatedFilterName(name);
    dictionary.AddEntry(isAbbreviated ? "F" : "Filter", Make<CNameObject>(name));
    if (parameters) dictionary.AddEntry(isAbbreviated ? "DP" : "DecodeParms", parameters);
}

// Only warns: the caller goes on to decode whatever is found here. Objects without a file have no
// version to be measured against and are skipped.
void CheckConformance(CIndirectObject& object, std::string_view filter, const CObjectPtr& parameters) {
    if (!object.GetFile()) return;
    const CVersion& version = object.GetFile()->GetVersion();
    const CObjectPtr cryptName = parameters["Name"];
    const bool isForbidden =
        (filter == "JPXDecode" && version.GetCode() != 0 && version.GetCode() <= 0x1402) ||
        (version.IsPDFA() && (filter == "LZWDecode" || filter == "LZW" ||
                              (filter == "Crypt" && cryptName && !cryptName.IsName("Identity"))));
    if (!isForbidden) return;
    auto error = std::make_unique<BSE::CError>(PDF_W_KEYPROHIB);
    error->GetProperties().SetText("key", filter);
    object.Report(std::move(error));
}

// Compressed once, data keep a thousandth of their size; compressed twice, a millionth. A few bytes could
// hold a font or a profile that fills the memory, and a small file hundreds of them.
class CTwiceCompressedData final : public BSE::CDelegateFilter {
public:
    // The limit is fixed here from the input's length at this moment. It reads m_source, not the
    // parameter, which has been moved from; this needs m_source to stay declared before m_most.
    CTwiceCompressedData(BSE::CByteStreamPtr decoded, std::shared_ptr<CStreamSource> source)
        : CDelegateFilter(std::move(decoded)), m_source(std::move(source)),
          m_most(kLeast + kPerByte * m_source->GetLength()) {}

    std::uint64_t Read(unsigned char* to, std::uint64_t count) override {
        const std::uint64_t got = CDelegateFilter::Read(to, count);
        // The count belongs to the source, so all such streams of a file draw on one budget, and a
        // stream that is decoded again counts again. Once it is spent, each further read fails
        // with 0 bytes, even if this stream itself is small.
        m_source->twiceDecoded += got;
        if (m_source->twiceDecoded <= m_most) return got;
        m_source->isTooCostly = true;
        SetFailed();
        return 0;
    }

private:
    // An input of 1,000,000 bytes may yield 134,217,728 + 4,096 * 1,000,000 = 4,230,217,728 bytes
    // in this way; the first summand leaves room for tiny files.
    static constexpr std::uint64_t kLeast = 1 << 27;
    static constexpr std::uint64_t kPerByte = 1 << 12;

    const std::shared_ptr<CStreamSource> m_source;
    const std::uint64_t m_most;
};

bool IsCompression(std::string_view name) {
    using enum BSE::FilterKind;
    const BSE::FilterKind kind = BSE::FindFilter(name).kind;
    return kind == Flate || kind == Lzw || kind == RunLength || kind == Fax;
}

// Only the first filter can be Crypt.
std::optional<StreamKind> GetKindByCryptFilter(const CObjectPtr& dictionary) {
    CObjectPtr filter = dictionary["Filter"];
    if (filter.IsArray()) filter = filter[0];
    if (!filter.IsName("Crypt")) return {};
    CObjectPtr parameters = dictionary["DecodeParms"];
    if (parameters.IsArray()) parameters = parameters[0];
    const CObjectPtr name = parameters["Name"];
    // A Crypt filter without a Name counts as Identity, which is the default in the PDF standard.
    return !name || name.IsName("Identity") ? StreamKind::Identity : StreamKind::Named;
}

} // namespace

bool HasTooCostlyStreams(CFile& file) {
    const std::shared_ptr<CStreamSource>& source = file.GetParts().source;
    return source && source->isTooCostly;
}

void NoteTooCostlyStream(CFile& file) {
    if (const std::shared_ptr<CStreamSource>& source = file.GetParts().source) source->isTooCostly = true;
}

StreamKind GetStreamKind(const CObjectPtr& dictionary) {
    // The stream's own Crypt filter outranks its Type: metadata that name Identity are reported as
    // Identity, not as Metadata.
    if (const auto kind = GetKindByCryptFilter(dictionary)) return *kind;
    const CObjectPtr type = dictionary["Type"];
    return type.IsName("XRef")           ? StreamKind::CrossReference
           : type.IsName("Metadata")     ? StreamKind::Metadata
           : type.IsName("EmbeddedFile") ? StreamKind::Attachment
                                         : StreamKind::Ordinary;
}

std::uint64_t CStreamSource::GetLength() const {
    return input.IsValid() ? static_cast<std::uint64_t>(std::max<std::int64_t>(input->GetLength(), 0)) : 0;
}

// Negative numbers from a damaged file become 0 before GetStream casts them to unsigned, where -1
// would turn into an enormous offset or length.
CEmbeddedStreamObject::CEmbeddedStreamObject(std::shared_ptr<CStreamSource> source, CObjectId object,
                                             StreamKind kind, std::int64_t offset, std::int64_t length)
    : m_source(std::move(source)), m_offset(std::max<std::int64_t>(offset, 0)),
      m_length(std::max<std::int64_t>(length, 0)), m_object(object), m_kind(kind) {}

BSE::CByteStreamPtr CEmbeddedStreamObject::GetStream() {
    if (!m_source || !m_source->input) return {};
    if (m_length == 0) return BSE::MakeObject<BSE::CMemoryStream>();
    // In a file being written the bytes may still wait in the output's buffer; without the flush
    // the reader on the input could miss them.
    if (m_source->output) m_source->output->Flush();
    const auto stored =
        BSE::MakeObject<BSE::CEmbeddedStream>(m_source->input, static_cast<std::uint64_t>(m_offset),
                                              static_cast<std::uint64_t>(m_length), m_offset + m_length);
    CSecurityHandler* handler = m_source->handler.get();
    // Without a handler or a key the stored bytes are handed out as they are, still encrypted if
    // the file is.
    if (!handler || !handler->HasKey()) return stored;
    return handler->CreateDecryptFilter(stored, m_object, m_kind);
}

CEncodedStreamObject::CEncodedStreamObject(BSE::CByteStreamPtr data, std::string_view filter,
                                           const CObjectPtr& holder, const CObjectPtr& parameters)
    : m_data(std::move(data)) {
    EnterFilter(holder, filter, parameters);
}

BSE::CByteStreamPtr CEncodedStreamObject::CreateEncodeFilter(BSE::CByteStreamPtr output,
                                                             const CObjectPtr& holder) {
    // The dictionary itself: the holder is about to be written and must not become dirty again.
    const CObjectPtr dictionary = holder.GetDirect();
    bool isAbbreviated = false;
    const std::string name(GetSingleFilter(dictionary, isAbbreviated));
    if (name.empty()) return {};
    const char* parametersKey = isAbbreviated ? "DP" : "DecodeParms";
    CObjectPtr parameters = dictionary[parametersKey];
    BSE::CByteStreamPtr filter = PDF::CreateEncodeFilter(std::move(output), name, holder, parameters);
    if (filter.IsValid()) {
        // The call may leave no parameters; the entry then has to go too, or the dictionary would
        // describe data other than those written.
        if (!parameters) dictionary.DeleteEntry(parametersKey);
        return filter;
    }
    // The null result has the bytes written plain, so both entries are removed; otherwise a reader
    // would try to decode plain data.
    ReportFilter(holder.GetFile(), name);
    dictionary.DeleteEntry(isAbbreviated ? "F" : "Filter");
    dictionary.DeleteEntry(parametersKey);
    return {};
}

// A stream may need others to be decoded, such as a palette; in a damaged file it needs itself, or a chain of
// others without end.
BSE::CByteStreamPtr CIndirectObject::GetDecodedStream() {
    // The thread's counter limits chains through different objects, the member turns down an
    // object that is already being decoded. Both are released on return, so they cover the
    // building of the filters, not later reads from the result.
    constexpr int deepest = 20;
    static thread_local int depth = 0;
    const common::DepthGuard level(depth, deepest);
    const common::DepthGuard self(m_decodeDepth, 1);
    return level.Ok() && self.Ok() ? Decode() : BSE::CByteStreamPtr();
}

BSE::CByteStreamPtr CIndirectObject::Decode() {
    BSE::CByteStreamPtr stream = CObjectPtr(this).GetStream();
    if (!stream.IsValid()) return {};
    // A CStreamObject hands out the same stream each time, and an earlier reader may have left it
    // at its end.
    stream->Rewind();
    const CObjectPtr dictionary = GetValueObject();
    const CObjectPtr filters = GetEntry(dictionary, "Filter", "F");
    const CObjectPtr parameters = GetEntry(dictionary, "DecodeParms", "DP");
    const CObjectPtr data = GetStreamObject();
    const std::shared_ptr<CStreamSource> source = static_cast<CStreamDataObject&>(*data.Get()).GetSource();
    bool isCompressed = false;
    const auto decode = [&](std::string_view name, const CObjectPtr& itsParameters) {
        CheckConformance(*this, name, itsParameters);
        stream = CreateDecodeFilter(stream, name, CObjectPtr(this), itsParameters);
        const bool isCompression = IsCompression(name);
        // With Flate followed by Flate, the first only sets isCompressed and the second gets the
        // limit around its output. The flag stays set across other filters in between. Bytes that
        // aren't in a file have no source and thus no limit.
        if (isCompression && isCompressed && source && stream.IsValid())
            stream = BSE::MakeObject<CTwiceCompressedData>(stream, source);
        isCompressed |= isCompression;
        if (stream.IsValid()) return true;
        ReportFilter(this, name);
        return false;
    };
    if (filters.IsName()) {
        // Some writers put the parameters of a single filter into an array.
        if (!decode(filters.GetName(), parameters.IsArray() ? parameters[0] : parameters)) return {};
    } else if (filters.IsArray()) {
        // Checked before any filter is made. The one reported is the first beyond the limit, at
        // index 32.
        if (filters.GetSize() > kMostFilters) {
            ReportFilter(this, filters[kMostFilters].GetName());
            return {};
        }
        for (int i = 0; i < filters.GetSize(); ++i) {
            // One dictionary can serve a lone filter in an array. For several filters it would be
            // unclear whose it is, so they go without parameters unless these are an array too,
            // matched by index.
            const bool isForAll = filters.GetSize() == 1 && parameters.IsDictionary();
            if (!decode(filters[i].GetName(), isForAll               ? parameters
                                              : parameters.IsArray() ? parameters[i]
                                                                     : CObjectPtr()))
                return {};
        }
    }
    return stream;
}

// What describes the old data; returns the dictionary.
CObjectPtr CIndirectObject::DropStreamEntries() {
    if (!GetValueObject()) SetValueObject(Make<CDictionaryObject>());
    const CObjectPtr dictionary = GetValueObject();
    // Short keys go as well: GetEntry falls back to them, so a leftover F would be applied to the
    // new data.
    for (const char* key : {"Filter", "DecodeParms", "F", "DP", "Length"}) dictionary.DeleteEntry(key);
    return dictionary;
}

// The caller writes plain bytes to the result, and the object already holds the memory they end up
// in. Without a filter, or when it can't be made, the result is that memory itself and the
// dictionary names no filter.
BSE::CByteStreamPtr CIndirectObject::GetEncodeFilter(std::string_view filter, const CObjectPtr& parameters) {
    // Thousands of small ones, such as the appearances of annotations, wait together for being written.
    constexpr std::uint64_t chunkSize = 1024;
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>(0, chunkSize);
    SetStreamObject(Make<CStreamObject>(memory));
    const CObjectPtr dictionary = DropStreamEntries();
    if (filter.empty()) return memory;
    CObjectPtr itsParameters = parameters;
    BSE::CByteStreamPtr encoder = PDF::CreateEncodeFilter(memory, filter, CObjectPtr(this), itsParameters);
    if (!encoder.IsValid()) {
        ReportFilter(this, filter);
        return memory;
    }
    EnterFilter(dictionary, filter, itsParameters);
    return encoder;
}

void CIndirectObject::Encode(BSE::CByteStreamPtr data, std::string_view filter,
                             const CObjectPtr& parameters) {
    // Must come before the new data part is made, as the constructor of CEncodedStreamObject
    // enters the new filter into this same dictionary. Until the object is written, its GetStream
    // gives null.
    const CObjectPtr dictionary = DropStreamEntries();
    SetStreamObject(filter.empty()
                        ? Make<CStreamObject>(std::move(data))
                        : Make<CEncodedStreamObject>(std::move(data), filter, dictionary, parameters));
}

} // namespace PDF
