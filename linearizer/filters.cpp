/*
 * Decodes the data of streams through the filters that their dictionaries name, and compresses
 * data with Flate. OpenStream builds a chain of readers, one on top of the other, and
 * PDDecodeBeginning pulls bytes through it until the data end or enough have come. PDDecodeStream
 * goes the same way, but gives nothing when the data exceed its limit. An empty result and no
 * result mean different things, so callers have to keep them apart.
 */
#include "linearizer/filters.h"

#include "base/filters/filternames.h"
#include "base/filters/flate.h"
#include "base/streams/memory.h"
#include "common/bytes.h"

#include <algorithm>
#include <new>

namespace PDL {
namespace {

// Nobody needs more than two or three. Each takes memory, and stack while it is read.
constexpr std::size_t kMostFilters = 32;

// Null for an unknown filter.
BSE::CByteStreamPtr AddFilter(BSE::CByteStreamPtr source, const PDValue& filter, const PDValue& parameters,
                              const PDResolver& resolve) {
    const BSE::FilterKind kind = BSE::FindFilter(filter.GetText()).kind;
    if (kind == BSE::FilterKind::Crypt) return source; // the caller has decrypted the data
    // A number beyond 32 bits becomes the nearest one that fits, where a mere cast would turn
    // 4294967297 into 1.
    const auto getParameter = [&](std::string_view key, std::int32_t otherwise) {
        return static_cast<std::int32_t>(
            std::clamp<std::int64_t>(resolve(parameters[key]).GetInteger(otherwise), INT32_MIN, INT32_MAX));
    };
    return BSE::CreatePlainDecodeFilter(std::move(source), kind, getParameter, nullptr);
}

// Null for filters that only pictures use, nothing for filters that are named but missing.
std::optional<BSE::CByteStreamPtr> OpenStream(const PDValue& dictionary, std::string_view data,
                                              const PDResolver& resolve) {
    BSE::CByteStreamPtr stream = BSE::MakeObject<BSE::CMemoryStream>(common::ToBytes(data));
    const PDValue& filter = resolve(dictionary["Filter"]);
    const PDValue& parameters = resolve(dictionary["DecodeParms"]);
    const bool isList = filter.GetType() == PDType::Array;
    // A single name counts as a list of one. Without an entry the list is empty, and the data pass
    // unchanged.
    const std::span<const PDValue> filters =
        isList ? filter.GetElements() : std::span(&filter, filter.GetType() == PDType::Name ? 1 : 0);
    // The entry is there, but what it refers to is not.
    const bool isLost = dictionary["Filter"] && !filter;
    if (isLost || filters.size() > kMostFilters) return std::nullopt;
    for (std::size_t i = 0; i < filters.size(); ++i) {
        const auto list = parameters.GetElements();
        const PDValue& name = resolve(filters[i]);
        if (!name) return std::nullopt;
        // The first filter reads the stored data, each later one reads from the one before it. A
        // single filter may have its parameters without an array around them.
        stream = AddFilter(std::move(stream), name, resolve(i < list.size() ? list[i] : parameters), resolve);
        if (!stream) return stream;
    }
    return stream;
}

} // namespace

std::optional<std::string> PDDecodeStream(const PDValue& dictionary, std::string_view data, std::size_t limit,
                                          const PDResolver& resolve) {
    // One byte more tells data that just fit from data that are too long: with a limit of 100, up
    // to 101 bytes are read, and only a result of 101 is dropped.
    auto decoded = PDDecodeBeginning(dictionary, data, limit + 1, resolve);
    if (decoded && decoded->size() > limit) decoded.reset();
    return decoded;
}

std::optional<std::string> PDDecodeBeginning(const PDValue& dictionary, std::string_view data,
                                             std::size_t size, const PDResolver& resolve) {
    const auto stream = OpenStream(dictionary, data, resolve);
    if (!stream) return std::nullopt;
    std::string decoded;
    if (!*stream) return decoded;
    std::vector<unsigned char> buffer(65536);
    // Never asks for more than is still wanted: for 70000 bytes, full reads take 65536 and 4464,
    // and the next one asks for 0, which ends the loop.
    while (const std::uint64_t got =
               (*stream)->Read(buffer.data(), std::min(buffer.size(), size - decoded.size())))
        decoded.append(reinterpret_cast<const char*>(buffer.data()), got);
    return decoded;
}

std::string PDEncodeFlate(std::string_view data) {
    const auto encoded = BSE::MakeObject<BSE::CBufferStream>(data.size() / 2);
    const auto encoder =
        BSE::MakeObject<BSE::CFlateEncodeFilter>(encoded, nullptr, BSE::FlateFormat::Zlib, data.size());
    // Nothing else can fail here.
    if (!encoder->WriteAll(common::ToBytes(data).data(), data.size()) || !encoder->Finish())
        throw std::bad_alloc();
    const auto& bytes = encoded->GetBuffer();
    return std::string(bytes.begin(), bytes.end());
}

} // namespace PDL
