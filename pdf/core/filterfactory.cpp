/*
 * Makes one decoder or encoder for a filter name and wraps it around the given stream, so that
 * callers build chains by passing each result to the next call. Names are first resolved to a
 * kind; image filters go to their own makers, together with the object whose data they handle. An
 * empty result means that there is no such filter or that it can't be made.
 */
#include "pdf/core/filterfactory.h"

#include "base/filters/ascii.h"
#include "base/filters/filternames.h"
#include "base/filters/flate.h"
#include "base/filters/lzw.h"
#include "base/filters/runlength.h"
#include "base/trace.h"
#include "pdf/core/file.h"
#include "pdf/core/imagefilters.h"

#include <utility>

namespace PDF {
namespace {

// The data under other crypt filters were decrypted before they came here, or can't be.
BSE::CByteStreamPtr ApplyCryptFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder,
                                     const CObjectPtr& parameters) {
    const CObjectPtr name = parameters["Name"];
    const CFile* file = holder.GetFile();
    // A crypt filter without a name counts as Identity, which changes nothing. With a security
    // handler the data pass through unchanged as well, because decryption isn't done at this
    // place.
    if (!name || name.IsName("Identity") || (file && file->GetSecurityHandler())) return source;
    BSE::Trace(BSE::TraceSeverity::Detail, "PDF Filter", "Crypt filter not supported.");
    return {};
}

} // namespace

BSE::CByteStreamPtr CreateDecodeFilter(BSE::CByteStreamPtr source, std::string_view name,
                                       const CObjectPtr& holder, const CObjectPtr& parameters) {
    if (!source.IsValid()) return {};
    const BSE::FilterKind kind = BSE::FindFilter(name).kind;
    switch (kind) {
    case BSE::FilterKind::Fax:
        return CreateFaxDecodeFilter(std::move(source), holder, parameters);
    case BSE::FilterKind::Dct:
        return CreateDCTDecodeFilter(std::move(source), holder, parameters);
    case BSE::FilterKind::Jbig2:
        return CreateJBIG2DecodeFilter(std::move(source), holder, parameters);
    case BSE::FilterKind::Jpx:
        return CreateJPXDecodeFilter(std::move(source), holder);
    case BSE::FilterKind::Crypt:
        return ApplyCryptFilter(std::move(source), holder, parameters);
    default:
        // Unknown kinds end here too. The lookup refers to this call's own arguments, so it is
        // good only while the call lasts.
        return BSE::CreatePlainDecodeFilter(
            std::move(source), kind,
            [&](std::string_view key, std::int32_t otherwise) {
                return parameters[key].GetInteger(otherwise);
            },
            holder.GetErrorContext());
    }
}

BSE::CByteStreamPtr CreateEncodeFilter(BSE::CByteStreamPtr target, std::string_view name,
                                       const CObjectPtr& holder, CObjectPtr& parameters, std::uint64_t size) {
    if (!target.IsValid()) return {};
    BSE::IErrorContext* context = holder.GetErrorContext();
    switch (BSE::FindFilter(name).kind) {
    case BSE::FilterKind::AsciiHex:
        parameters.Reset();
        return BSE::MakeObject<BSE::CASCIIHexEncodeFilter>(std::move(target));
    case BSE::FilterKind::Ascii85:
        parameters.Reset();
        return BSE::MakeObject<BSE::CASCII85EncodeFilter>(std::move(target));
    case BSE::FilterKind::RunLength:
        parameters.Reset();
        return BSE::MakeObject<BSE::CRunLengthEncodeFilter>(std::move(target));
    case BSE::FilterKind::Flate:
        // Parameters that described the old data, such as a predictor, would make a reader undo a
        // step that this encoder never did.
        parameters.Reset();
        return BSE::MakeObject<BSE::CFlateEncodeFilter>(std::move(target), context, BSE::FlateFormat::Zlib,
                                                        size);
    case BSE::FilterKind::Lzw:
        parameters.Reset();
        return BSE::MakeObject<BSE::CLZWEncodeFilter>(std::move(target));
    case BSE::FilterKind::Jbig2:
        // The encoder gets the old parameters while the caller's become empty in the same step.
        return CreateJBIG2EncodeFilter(std::move(target), holder, std::exchange(parameters, {}));
    case BSE::FilterKind::Fax:
        return CreateFaxEncodeFilter(std::move(target), holder, parameters);
    case BSE::FilterKind::Dct:
        return CreateDCTEncodeFilter(std::move(target), holder, parameters);
    case BSE::FilterKind::Jpx:
        return CreateJPXEncodeFilter(std::move(target), holder, parameters);
    case BSE::FilterKind::Crypt:
    case BSE::FilterKind::None:
        break;
    }
    return {};
}

bool IsAbbreviatedFilterName(std::string_view name) {
    // Without the first test an empty name would match a filter that has no abbreviation. `Fl`
    // gives true, `FlateDecode` false.
    return !name.empty() && BSE::FindFilter(name).abbreviation == name;
}

// Both arrays lose the same number of items, so the remaining filters keep their own parameters.
// With a count of 1, [ASCII85Decode FlateDecode] becomes [FlateDecode]. A lone name or dictionary
// isn't an array, leaves nothing over, and its entry is deleted.
void DropFirstFilters(const CObjectPtr& stream, int count) {
    const CObjectPtr filters = stream["Filter"];
    const CObjectPtr parameters = stream["DecodeParms"];
    // New arrays: other streams may share the old ones.
    for (const auto& [key, old] : {std::pair("Filter", filters), std::pair("DecodeParms", parameters)}) {
        const CObjectPtr rest = Make<CArrayObject>();
        // Each array is measured by itself: one that is missing or shorter than the count gives no
        // items.
        for (int i = count; old.IsArray() && i < old.GetSize(); ++i) rest.Add(old[i]);
        if (rest.GetSize() > 0)
            stream.AddEntry(key, rest);
        else
            stream.DeleteEntry(key);
    }
}

} // namespace PDF
