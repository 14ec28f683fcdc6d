/*
 * Implements the transfers that every stream shares, on top of its own Read and Write. Both may
 * handle fewer elements than asked, so the helpers loop until the count is reached or a call
 * returns 0. CopyFrom and ReadToEnd then ask HasFailed where they must tell the end of the data
 * from a failure.
 */
#include "base/streams/stream.h"

#include "base/trace.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace BSE {
namespace {

// Streams that name the usual size are happy with any; larger steps save calls to the system.
constexpr std::uint64_t kCopySize = 65536;

template <typename T>
std::uint64_t NegotiateSize(const IStreamBase<T>& source, const IStreamBase<T>& target) {
    // Sizes 8192 and 8192 give 65536; 1000 and 8192 give 1000, in either order. Two different
    // special sizes, such as 300 and 700, are traced and give the smaller.
    const std::uint64_t from = source.GetBufferSize();
    const std::uint64_t to = target.GetBufferSize();
    if (from == to || to == kBufferSize) return from == kBufferSize ? kCopySize : from;
    if (from == kBufferSize) return to;
    Trace(TraceSeverity::Error, "Stream", "Error matching buffer sizes %d and %d.", from, to);
    return std::min(from, to);
}

} // namespace

template <typename T>
bool IStreamBase<T>::CopyFrom(IStreamBase* source, std::uint64_t count, bool pad) {
    if (!source || !source->IsValid()) return false;
    if (count == 0) return true;
    // At least 1, or a stream that names size 0 would keep the loop from advancing. The clamp
    // needs a count above 0, which the line before ensures.
    const std::uint64_t capacity = std::clamp<std::uint64_t>(NegotiateSize(*source, *this), 1, count);
    const auto block = std::make_unique_for_overwrite<T[]>(capacity);
    while (count > 0) {
        std::uint64_t size = std::min(capacity, count);
        const std::uint64_t got = source->Read(block.get(), size);
        if (got > 0) {
            size = got;
        } else {
            // Must precede the padding, or zeros would hide a failed read.
            if (source->HasFailed()) return false;
            if (!pad) return true;
            std::fill_n(block.get(), size, T{});
        }
        if (!WriteAll(block.get(), size)) return false;
        count -= size;
    }
    return true;
}

template <typename T>
int IStreamBase<T>::Compare(IStreamBase* other) {
    if (!other || !other->IsValid()) return IsValid() ? 1 : 0;
    std::vector<T> mine(kBufferSize), theirs(kBufferSize);
    int order = 0;
    while (true) {
        const std::uint64_t a = IsValid() ? ReadAll(mine.data(), mine.size()) : 0;
        const std::uint64_t b = other->ReadAll(theirs.data(), theirs.size());
        const std::uint64_t common = std::min(a, b);
        if (order == 0) order = std::memcmp(mine.data(), theirs.data(), common * sizeof(T));
        if (order == 0 && a != b) order = a < b ? -1 : 1;
        // A difference doesn't end the loop: reading goes on until one side has no full block,
        // while `order` keeps the first difference. For "abc" and "abcd" the common part is equal
        // and the shorter one sorts first, giving -1.
        if (common < kBufferSize) return order;
    }
}

template <typename T>
bool IStreamBase<T>::WriteAll(const T* from, std::uint64_t count) {
    while (count > 0) {
        const std::uint64_t taken = Write(from, count);
        if (taken == 0) return false;
        from += taken;
        count -= taken;
    }
    return true;
}

template <typename T>
std::uint64_t IStreamBase<T>::ReadAll(T* to, std::uint64_t count) {
    std::uint64_t total = 0;
    while (total < count) {
        const std::uint64_t got = Read(to + total, count - total);
        if (got == 0) break;
        total += got;
    }
    return total;
}

// A length can be a claim of the file's author: the room grows with what really arrives.
template <typename T>
bool IStreamBase<T>::ReadToEnd(std::vector<T>& to, std::uint64_t limit) {
    const std::int64_t length = GetLength();
    const std::int64_t position = GetPos();
    const bool isKnown = length >= 0 && position >= 0;
    const std::uint64_t expected =
        isKnown ? static_cast<std::uint64_t>(std::max<std::int64_t>(length - position, 0)) : kToEnd;
    to.clear();
    std::uint64_t total = 0;
    const std::uint64_t end = std::min(expected, limit);
    while (total < end) {
        // Steps run 65536, 65536, 131072 and so on, doubling the total. If a length claims a
        // gigabyte but 100 bytes arrive, only 65536 elements are allocated; the result is cut to
        // 100 and reported as false.
        const std::uint64_t step = std::min(end - total, std::max<std::uint64_t>(total, kCopySize));
        to.resize(total + step);
        const std::uint64_t got = ReadAll(to.data() + total, step);
        total += got;
        if (got < step) break;
    }
    to.resize(total);
    return total < limit && (isKnown ? total == expected : !HasFailed());
}

// The template bodies are visible only here, so another element type needs its own line.
template class IStreamBase<unsigned char>;
template class IStreamBase<char16_t>;
template class IStreamBase<std::uint32_t>;

} // namespace BSE
