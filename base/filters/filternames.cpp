/*
 * Translates the filter names of PDF streams into kinds and compressions and back, and builds
 * decoders for the simpler kinds. FindFilter and GetFilterName search the same constant table, so
 * what they return stays valid for the whole run. The kind found there can go to
 * CreatePlainDecodeFilter, which puts a decoder on the source and, for Flate and LZW, a predictor
 * filter on the decoder.
 */
#include "base/filters/filternames.h"

#include "base/filters/ascii.h"
#include "base/filters/flate.h"
#include "base/filters/lzw.h"
#include "base/filters/predictor.h"
#include "base/filters/runlength.h"

#include <algorithm>
#include <iterator>

namespace BSE {
namespace {

// Rows that name no compression hold eComprUnknown, so several share that value and a search for
// it would stop at ASCIIHexDecode.
constexpr CFilterName kFilters[] = {
    {"ASCIIHexDecode", "AHx", FilterKind::AsciiHex},
    {"ASCII85Decode", "A85", FilterKind::Ascii85},
    {"RunLengthDecode", "RL", FilterKind::RunLength},
    {"LZWDecode", "LZW", FilterKind::Lzw, eComprLZW},
    {"FlateDecode", "Fl", FilterKind::Flate, eComprFlate},
    {"CCITTFaxDecode", "CCF", FilterKind::Fax, eComprGroup4, true},
    {"DCTDecode", "DCT", FilterKind::Dct, eComprJPEG, true},
    {"JBIG2Decode", "", FilterKind::Jbig2, eComprJBIG2, true},
    {"JPXDecode", "", FilterKind::Jpx, eComprJPEG2000, true},
    {"Crypt", "", FilterKind::Crypt},
};
constexpr CFilterName kNoFilter;

CByteStreamPtr UndoPredictor(CByteStreamPtr source, const FilterParameter& getParameter) {
    CPredictorParameters predictor;
    predictor.Predictor = getParameter("Predictor", predictor.Predictor);
    // Without a predictor the decoder is handed back unwrapped, and the sample layout isn't even
    // asked for.
    if (predictor.Predictor <= 1) return source;
    predictor.BitsPerComponent = getParameter("BitsPerComponent", predictor.BitsPerComponent);
    predictor.Colors = getParameter("Colors", predictor.Colors);
    predictor.Columns = getParameter("Columns", predictor.Columns);
    return MakeObject<CPredictionDecodeFilter>(std::move(source), predictor);
}

} // namespace

const CFilterName& FindFilter(std::string_view name) {
    const auto* const found = std::ranges::find_if(kFilters, [=](const CFilterName& filter) {
        // An empty name has to be turned away first: it would equal the empty abbreviation of
        // JBIG2Decode.
        return !name.empty() && (name == filter.name || name == filter.abbreviation);
    });
    return found != std::end(kFilters) ? *found : kNoFilter;
}

std::string_view GetFilterName(Compression compression) {
    // The table lists fax data once, under Group 4, so both Group 3 values are changed to that
    // before the search.
    if (compression == eComprGroup3 || compression == eComprGroup3_2D) compression = eComprGroup4;
    if (compression == eComprUnknown) return {};
    const auto* const found = std::ranges::find(kFilters, compression, &CFilterName::compression);
    // Values without a row, such as eComprRaw or eComprTIFFJPEG, give an empty name.
    return found != std::end(kFilters) ? found->name : std::string_view();
}

CByteStreamPtr CreatePlainDecodeFilter(CByteStreamPtr source, FilterKind kind,
                                       const FilterParameter& getParameter, IErrorContext* context) {
    switch (kind) {
    case FilterKind::AsciiHex:
        return MakeObject<CASCIIHexDecodeFilter>(std::move(source), context);
    case FilterKind::Ascii85:
        return MakeObject<CASCII85DecodeFilter>(std::move(source), context);
    case FilterKind::RunLength:
        return MakeObject<CRunLengthDecodeFilter>(std::move(source), context);
    case FilterKind::Flate:
        // The predictor was applied before compression, so it is undone last, on the decoder's
        // output.
        return UndoPredictor(MakeObject<CFlateDecodeFilter>(std::move(source), context), getParameter);
    case FilterKind::Lzw: {
        CLZWParameters lzw;
        lzw.EarlyChange = getParameter("EarlyChange", lzw.EarlyChange);
        return UndoPredictor(MakeObject<CLZWDecodeFilter>(std::move(source), &lzw, context), getParameter);
    }
    default:
        return {};
    }
}

} // namespace BSE
