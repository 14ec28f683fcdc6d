#include "pdf/core/filterfactory.h"

#include "base/filters/ascii.h"
#include "base/filters/flate.h"
#include "base/filters/lzw.h"
#include "base/filters/predictor.h"
#include "base/filters/runlength.h"
#include "base/trace.h"
#include "pdf/core/file.h"
#include "pdf/core/imagefilters.h"

#include <algorithm>

namespace PDF {
namespace {

enum class Filter { None, AsciiHex, Ascii85, RunLength, Lzw, Flate, Fax, Dct, Jbig2, Jpx, Crypt };

struct FilterName {
    std::string_view name;
    std::string_view abbreviation;
    Filter filter;
};

constexpr FilterName kFilterNames[] = {
    {"ASCIIHexDecode", "AHx", Filter::AsciiHex},
    {"ASCII85Decode", "A85", Filter::Ascii85},
    {"RunLengthDecode", "RL", Filter::RunLength},
    {"LZWDecode", "LZW", Filter::Lzw},
    {"FlateDecode", "Fl", Filter::Flate},
    {"CCITTFaxDecode", "CCF", Filter::Fax},
    {"DCTDecode", "DCT", Filter::Dct},
    {"JBIG2Decode", "", Filter::Jbig2},
    {"JPXDecode", "", Filter::Jpx},
    {"Crypt", "", Filter::Crypt},
};

Filter FindFilter(std::string_view name) {
    if (name.empty()) return Filter::None;
    for (const FilterName& entry : kFilterNames)
        if (name == entry.name || name == entry.abbreviation) return entry.filter;
    return Filter::None;
}

BSE::CByteStreamPtr UndoPredictor(BSE::CByteStreamPtr source, const CObjectPtr& parameters) {
    BSE::CPredictorParameters predictor;
    predictor.Predictor = parameters["Predictor"].GetInteger(1);
    if (predictor.Predictor == 1) return source;
    predictor.BitsPerComponent = parameters["BitsPerComponent"].GetInteger(8);
    predictor.Colors = parameters["Colors"].GetInteger(1);
    predictor.Columns = parameters["Columns"].GetInteger(1);
    return BSE::MakeObject<BSE::CPredictionDecodeFilter>(std::move(source), predictor);
}

// The data under other crypt filters were decrypted before they came here, or can't be.
BSE::CByteStreamPtr ApplyCryptFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder,
                                     const CObjectPtr& parameters) {
    const CObjectPtr name = parameters["Name"];
    const CFile* file = holder.GetFile();
    if (!name || name.IsName("Identity") || (file && file->GetSecurityHandler())) return source;
    BSE::Trace(BSE::TraceSeverity::Detail, "PDF Filter", "Crypt filter not supported.");
    return {};
}

} // namespace

BSE::CByteStreamPtr CreateDecodeFilter(BSE::CByteStreamPtr source, std::string_view name,
                                       const CObjectPtr& holder, const CObjectPtr& parameters) {
    if (!source.IsValid()) return {};
    BSE::IErrorContext* context = holder.GetErrorContext();
    switch (FindFilter(name)) {
    case Filter::AsciiHex:
        return BSE::MakeObject<BSE::CASCIIHexDecodeFilter>(std::move(source), context);
    case Filter::Ascii85:
        return BSE::MakeObject<BSE::CASCII85DecodeFilter>(std::move(source), context);
    case Filter::RunLength:
        return BSE::MakeObject<BSE::CRunLengthDecodeFilter>(std::move(source), context);
    case Filter::Flate:
        return UndoPredictor(BSE::MakeObject<BSE::CFlateDecodeFilter>(std::move(source), context),
                             parameters);
    case Filter::Lzw: {
        BSE::CLZWParameters lzw;
        lzw.EarlyChange = parameters["EarlyChange"].GetInteger(1);
        return UndoPredictor(BSE::MakeObject<BSE::CLZWDecodeFilter>(std::move(source), &lzw, context),
                             parameters);
    }
    case Filter::Fax:
        return CreateFaxDecodeFilter(std::move(source), holder, parameters);
    case Filter::Dct:
        return CreateDCTDecodeFilter(std::move(source), holder, parameters);
    case Filter::Jbig2:
        return CreateJBIG2DecodeFilter(std::move(source), holder, parameters);
    case Filter::Jpx:
        return CreateJPXDecodeFilter(std::move(source), holder);
    case Filter::Crypt:
        return ApplyCryptFilter(std::move(source), holder, parameters);
    case Filter::None:
        break;
    }
    return {};
}

BSE::CByteStreamPtr CreateEncodeFilter(BSE::CByteStreamPtr target, std::string_view name,
                                       const CObjectPtr& holder, CObjectPtr& parameters) {
    if (!target.IsValid()) return {};
    BSE::IErrorContext* context = holder.GetErrorContext();
    switch (FindFilter(name)) {
    case Filter::AsciiHex:
        parameters.Reset();
        return BSE::MakeObject<BSE::CASCIIHexEncodeFilter>(std::move(target));
    case Filter::Ascii85:
        parameters.Reset();
        return BSE::MakeObject<BSE::CASCII85EncodeFilter>(std::move(target));
    case Filter::RunLength:
        parameters.Reset();
        return BSE::MakeObject<BSE::CRunLengthEncodeFilter>(std::move(target));
    case Filter::Flate:
        parameters.Reset();
        return BSE::MakeObject<BSE::CFlateEncodeFilter>(std::move(target), context);
    case Filter::Lzw:
        parameters.Reset();
        return BSE::MakeObject<BSE::CLZWEncodeFilter>(std::move(target));
    case Filter::Jbig2:
        return CreateJBIG2EncodeFilter(std::move(target), holder, std::exchange(parameters, {}));
    case Filter::Fax:
        return CreateFaxEncodeFilter(std::move(target), holder, parameters);
    case Filter::Dct:
        return CreateDCTEncodeFilter(std::move(target), holder, parameters);
    case Filter::Jpx:
        return CreateJPXEncodeFilter(std::move(target), holder, parameters);
    case Filter::Crypt:
    case Filter::None:
        break;
    }
    return {};
}

bool IsAbbreviatedFilterName(std::string_view name) {
    return !name.empty() &&
           std::ranges::find(kFilterNames, name, &FilterName::abbreviation) != std::end(kFilterNames);
}

} // namespace PDF
