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

// Nobody needs more than two or three. Each takes memory, and stack while it is read.
constexpr std::size_t kMostFilters = 32;

std::span<const unsigned char> ToBytes(std::string_view text) {
    return {reinterpret_cast<const unsigned char*>(text.data()), text.size()};
}

// The parameters of one filter.
class CParameters {
public:
    CParameters(const PDValue& dictionary, const PDResolver& resolve)
        : m_dictionary(resolve(dictionary)), m_resolve(resolve) {}
    void Read(std::string_view key, std::int32_t& to) const {
        to = static_cast<std::int32_t>(
            std::clamp<std::int64_t>(m_resolve(m_dictionary[key]).GetInteger(to), INT32_MIN, INT32_MAX));
    }

private:
    const PDValue& m_dictionary;
    const PDResolver& m_resolve;
};

BSE::CByteStreamPtr AddPredictor(BSE::CByteStreamPtr source, const CParameters& parameters) {
    BSE::CPredictorParameters predictor;
    parameters.Read("Predictor", predictor.Predictor);
    parameters.Read("Colors", predictor.Colors);
    parameters.Read("Columns", predictor.Columns);
    parameters.Read("BitsPerComponent", predictor.BitsPerComponent);
    if (predictor.Predictor <= 1) return source;
    return BSE::MakeObject<BSE::CPredictionDecodeFilter>(std::move(source), predictor);
}

// Null for an unknown filter.
BSE::CByteStreamPtr AddFilter(BSE::CByteStreamPtr source, const PDValue& filter,
                              const CParameters& parameters) {
    if (filter.IsName("FlateDecode") || filter.IsName("Fl"))
        return AddPredictor(BSE::MakeObject<BSE::CFlateDecodeFilter>(std::move(source), nullptr), parameters);
    if (filter.IsName("LZWDecode") || filter.IsName("LZW")) {
        BSE::CLZWParameters lzw;
        parameters.Read("EarlyChange", lzw.EarlyChange);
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

std::optional<std::string> PDDecodeStream(const PDValue& dictionary, std::string_view data, std::size_t limit,
                                          const PDResolver& resolve) {
    BSE::CByteStreamPtr stream = BSE::MakeObject<BSE::CMemoryStream>(ToBytes(data));
    const PDValue& filter = resolve(dictionary["Filter"]);
    const PDValue& parameters = resolve(dictionary["DecodeParms"]);
    const bool isList = filter.GetType() == PDType::Array;
    const std::span<const PDValue> filters =
        isList ? filter.GetElements() : std::span(&filter, filter.GetType() == PDType::Name ? 1 : 0);
    const bool isLost = dictionary["Filter"] && !filter;
    if (isLost || filters.size() > kMostFilters) return std::nullopt;
    for (std::size_t i = 0; i < filters.size(); ++i) {
        const auto list = parameters.GetElements();
        const PDValue& name = resolve(filters[i]);
        if (!name) return std::nullopt;
        stream =
            AddFilter(std::move(stream), name, CParameters(i < list.size() ? list[i] : parameters, resolve));
        if (!stream) return std::string();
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
    const auto encoder =
        BSE::MakeObject<BSE::CFlateEncodeFilter>(encoded, nullptr, BSE::FlateFormat::Zlib, data.size());
    // Nothing else can fail here.
    if (!encoder->WriteAll(ToBytes(data).data(), data.size()) || !encoder->Finish()) throw std::bad_alloc();
    const auto& bytes = encoded->GetBuffer();
    return std::string(bytes.begin(), bytes.end());
}

} // namespace PDL
