#include "linearizer/filters.h"

#include "base/filters/ascii.h"
#include "base/filters/flate.h"
#include "base/filters/lzw.h"
#include "base/filters/predictor.h"
#include "base/filters/runlength.h"
#include "base/streams/memory.h"

#include <algorithm>
#include <new>

namespace PDL {
namespace {

std::span<const unsigned char> ToBytes(std::string_view text) {
    return {reinterpret_cast<const unsigned char*>(text.data()), text.size()};
}

std::int32_t GetParameter(const PDValue& parameters, std::string_view key, std::int32_t otherwise) {
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>(parameters[key].GetInteger(otherwise), INT32_MIN, INT32_MAX));
}

BSE::CByteStreamPtr AddPredictor(BSE::CByteStreamPtr source, const PDValue& parameters) {
    BSE::CPredictorParameters predictor;
    predictor.Predictor = GetParameter(parameters, "Predictor", predictor.Predictor);
    predictor.Colors = GetParameter(parameters, "Colors", predictor.Colors);
    predictor.Columns = GetParameter(parameters, "Columns", predictor.Columns);
    predictor.BitsPerComponent = GetParameter(parameters, "BitsPerComponent", predictor.BitsPerComponent);
    if (predictor.Predictor <= 1) return source;
    return BSE::MakeObject<BSE::CPredictionDecodeFilter>(std::move(source), predictor);
}

// Null for an unknown filter.
BSE::CByteStreamPtr AddFilter(BSE::CByteStreamPtr source, const PDValue& filter, const PDValue& parameters) {
    if (filter.IsName("FlateDecode") || filter.IsName("Fl"))
        return AddPredictor(BSE::MakeObject<BSE::CFlateDecodeFilter>(std::move(source), nullptr), parameters);
    if (filter.IsName("LZWDecode") || filter.IsName("LZW")) {
        BSE::CLZWParameters lzw;
        lzw.EarlyChange = GetParameter(parameters, "EarlyChange", lzw.EarlyChange);
        return AddPredictor(BSE::MakeObject<BSE::CLZWDecodeFilter>(std::move(source), &lzw, nullptr),
                            parameters);
    }
    if (filter.IsName("ASCII85Decode") || filter.IsName("A85"))
        return BSE::MakeObject<BSE::CASCII85DecodeFilter>(std::move(source), nullptr);
    if (filter.IsName("ASCIIHexDecode") || filter.IsName("AHx"))
        return BSE::MakeObject<BSE::CASCIIHexDecodeFilter>(std::move(source), nullptr);
    if (filter.IsName("RunLengthDecode") || filter.IsName("RL"))
        return BSE::MakeObject<BSE::CRunLengthDecodeFilter>(std::move(source), nullptr);
    if (filter.IsName("Crypt")) return source; // the caller has decrypted the data
    return nullptr;
}

} // namespace

std::optional<std::string> PDDecodeStream(const PDValue& dictionary, std::string_view data,
                                          std::size_t limit) {
    BSE::CByteStreamPtr stream = BSE::MakeObject<BSE::CMemoryStream>(ToBytes(data));
    const PDValue& filter = dictionary["Filter"];
    const PDValue& parameters = dictionary["DecodeParms"];
    const bool isList = filter.GetType() == PDType::Array;
    const std::span<const PDValue> filters =
        isList ? filter.GetElements() : std::span(&filter, filter.GetType() == PDType::Name ? 1 : 0);
    for (std::size_t i = 0; i < filters.size(); ++i) {
        const auto list = parameters.GetElements();
        stream = AddFilter(std::move(stream), filters[i], i < list.size() ? list[i] : parameters);
        if (!stream) return std::nullopt;
    }
    std::string decoded;
    std::vector<unsigned char> buffer(65536);
    while (const std::uint64_t got = stream->Read(buffer.data(), buffer.size())) {
        if (decoded.size() + got > limit) return std::nullopt;
        decoded.append(reinterpret_cast<const char*>(buffer.data()), got);
    }
    return decoded;
}

std::string PDEncodeFlate(std::string_view data) {
    const auto encoded = BSE::MakeObject<BSE::CBufferStream>(data.size() / 2);
    const auto encoder = BSE::MakeObject<BSE::CFlateEncodeFilter>(encoded, nullptr);
    // Nothing else can fail here.
    if (!encoder->WriteAll(ToBytes(data).data(), data.size()) || !encoder->Finish()) throw std::bad_alloc();
    const auto& bytes = encoded->GetBuffer();
    return std::string(bytes.begin(), bytes.end());
}

} // namespace PDL
