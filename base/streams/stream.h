// The one interface through which data move: files, memory, the network, PDF stream data, text, pixel rows.
// Filters are streams stacked on another stream.
#pragma once

#include "base/object.h"

#include <cstdint>
#include <string>
#include <vector>

namespace BSE {

// Asks Skip for a move to the end, in the classes that give it that meaning.
inline constexpr std::uint64_t kToEnd = ~std::uint64_t{0};
inline constexpr std::uint64_t kBufferSize = 8192;

// A stream of elements of T. All counts, sizes and positions are in elements; -1 is a length that isn't
// known.
//
// Reading: 0 elements are the end of the data or a failure, which HasFailed tells apart; a short count alone
// means nothing.
//
// Writing: a stream may hold data back. Finish passes on everything and tells whether all that was ever
// written has arrived. An encoder that has been finished takes no more data; files, memory and buffers go on.
// Releasing an encoder or a buffer without Finish completes it all the same, and a failure then sticks in the
// stream below it: whoever holds the target asks its HasFailed or Finish before trusting what arrived.
template <typename T>
class IStreamBase : public CObject {
public:
    using Element = T;

    [[nodiscard]] virtual std::int64_t GetLength() = 0;
    [[nodiscard]] virtual bool IsSeekable() const = 0;
    virtual bool Rewind() = 0;
    virtual bool Skip(std::uint64_t count) = 0;
    [[nodiscard]] virtual std::int64_t GetPos() = 0;
    virtual bool SetPos(std::int64_t position) = 0;
    // The transfer size that suits this stream.
    [[nodiscard]] virtual std::uint64_t GetBufferSize() const = 0;
    virtual std::uint64_t Read(T* to, std::uint64_t count) = 0;
    virtual std::uint64_t Write(const T* from, std::uint64_t count) = 0;
    [[nodiscard]] virtual bool IsFile() const { return false; }
    // A file's full path, or the name that a wrapper was given; empty when there is none.
    [[nodiscard]] virtual std::u16string GetName() const { return {}; }
    // An independent reader of the same data, or null.
    [[nodiscard]] virtual CObjectPtr<IStreamBase> Duplicate() { return nullptr; }

    virtual bool Finish() { return !HasFailed(); }
    // Whether something written here was lost, or something here couldn't be read or decoded. Never cleared.
    [[nodiscard]] virtual bool HasFailed() const { return m_failed; }
    virtual void SetFailed() { m_failed = true; }

    // Copies `count` elements, or all there are when the source ends early; `pad` fills up with zero
    // elements. False when something couldn't be written, or the source ends with a failure: nobody makes up
    // data that exist.
    bool CopyFrom(IStreamBase* source, std::uint64_t count, bool pad = false);
    // Orders the rest of both streams by their bytes, as memcmp does.
    int Compare(IStreamBase* other);
    bool WriteAll(const T* from, std::uint64_t count);
    std::uint64_t ReadAll(T* to, std::uint64_t count);
    // False also when there are `limit` elements or more: a megabyte can decode to a gigabyte.
    bool ReadToEnd(std::vector<T>& to, std::uint64_t limit = kToEnd);

private:
    bool m_failed = false;
};

template <typename T>
using IBasicStream = IStreamBase<T>;

using IByteStream = IStreamBase<unsigned char>;
using CByteStreamPtr = CObjectPtr<IByteStream>;

} // namespace BSE
