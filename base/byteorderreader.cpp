/*
 * Turns bytes into 16 or 32-bit units and units into bytes, on demand as the result is read.
 * Sources may deliver any number of bytes, and callers may ask for any number, so each direction
 * keeps the part of a unit that is left over between two reads. Moving the source makes that part
 * stale, so it is dropped whenever a move succeeds. Positions and lengths are converted from the
 * source's, with -1 for failure.
 */
#include "base/byteorderreader.h"

#include "base/errorcodes.h"
#include "common/byteorder.h"
#include "common/checked.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

namespace BSE {
namespace {

// The unsigned integer as wide as a unit, which the byte order helpers work on.
template <typename T>
using Bits = std::conditional_t<sizeof(T) == 2, std::uint16_t, std::uint32_t>;

// Between reads the source may stand up to kSize - 1 bytes beyond the last unit delivered; those
// bytes are in m_carry. Without a source, reads deliver nothing and moves fail, except a skip of
// 0.
template <typename T>
class CByteOrderDecodeReader final : public CBasicFilter<T, unsigned char> {
public:
    CByteOrderDecodeReader(ByteOrder order, CByteStreamPtr source, IErrorContext* context)
        : CBasicFilter<T, unsigned char>(std::move(source), context), m_order(order) {}

    [[nodiscard]] std::int64_t GetLength() override { return ToUnits(Source() ? Source()->GetLength() : 0); }
    [[nodiscard]] bool IsSeekable() const override { return Source() && Source()->IsSeekable(); }
    bool Rewind() override { return Moved(Source() && Source()->Rewind()); }
    bool Skip(std::uint64_t count) override {
        if (count == 0) return true;
        // Refuses counts whose bytes would exceed kToEnd, before the product below can overflow.
        if (count > kToEnd / kSize) return false;
        // The source is already past the carried bytes. With 16-bit units and one byte carried,
        // skipping 3 units moves it by 5.
        return Moved(Source() && Source()->Skip(count * kSize - m_carried));
    }
    // Rounding down hides carried bytes: a source at byte 5 is at 16-bit unit 2, whose first byte
    // is held.
    [[nodiscard]] std::int64_t GetPos() override { return ToUnits(Source() ? Source()->GetPos() : -1); }
    bool SetPos(std::int64_t position) override {
        // Every negative position is passed on as -1; a product that overflows fails before the
        // source is touched.
        const auto bytes = position < 0 ? -1 : common::CheckedMultiply(position, kSize);
        return bytes && Moved(Source() && Source()->SetPos(*bytes));
    }
    [[nodiscard]] std::uint64_t GetBufferSize() const override {
        return Source() ? Source()->GetBufferSize() / kSize : 0;
    }

    // Uses the caller's array as the byte buffer and converts in place, which works because each
    // unit is loaded whole before it overwrites its own bytes. May return fewer units than asked
    // for; 0 means the end.
    std::uint64_t Read(T* to, std::uint64_t count) override {
        if (!Source() || count == 0) return 0;
        auto* bytes = reinterpret_cast<unsigned char*>(to);
        std::uint64_t held = m_carried;
        std::memcpy(bytes, m_carry.data(), held);
        // Less than one unit must not look like the end of the data.
        while (held < kSize) {
            // Counts the carried bytes in, so the array can't overflow: 4 units of 16 bits with
            // one byte carried ask for 7 bytes.
            const std::uint64_t got = Source()->Read(bytes + held, count * kSize - held);
            // The data ended within a unit. The fragment is discarded along with the report, so a
            // further read doesn't report it again.
            if (got == 0) {
                m_carried = 0;
                if (held != 0) ReportError(this->m_context, BSE_E_STREAM_LENGTH);
                return 0;
            }
            held += got;
        }
        const std::uint64_t units = held / kSize;
        // 7 bytes of 16-bit units make 3 units and carry one byte to the next read.
        m_carried = held % kSize;
        std::memcpy(m_carry.data(), bytes + units * kSize, m_carried);
        for (std::uint64_t i = 0; i < units; ++i) to[i] = Load(bytes + i * kSize);
        return units;
    }

private:
    static constexpr std::size_t kSize = sizeof(T);

    [[nodiscard]] IByteStream* Source() const { return this->m_source.Get(); }
    static std::int64_t ToUnits(std::int64_t bytes) { return bytes < 0 ? -1 : bytes / std::int64_t{kSize}; }
    // A failed move keeps the carried bytes, as they still belong to the reading position.
    bool Moved(bool moved) {
        if (moved) m_carried = 0;
        return moved;
    }
    [[nodiscard]] T Load(const unsigned char* from) const {
        return m_order == ByteOrder::Big ? common::LoadBigEndian<Bits<T>>(from)
                                         : common::LoadLittleEndian<Bits<T>>(from);
    }

    ByteOrder m_order;
    std::array<unsigned char, kSize> m_carry; // the start of a unit whose rest hasn't come yet
    std::size_t m_carried = 0;
};

// Runs forward only, apart from Rewind. While m_left isn't 0, the source is one unit ahead of what
// has been handed out in full.
template <typename T>
class CByteOrderEncodeReader final : public CBasicFilter<unsigned char, T> {
public:
    CByteOrderEncodeReader(ByteOrder order, CObjectPtr<IStreamBase<T>> source, IErrorContext* context)
        : CBasicFilter<unsigned char, T>(std::move(source), context), m_order(order) {}

    [[nodiscard]] std::int64_t GetLength() override { return ToBytes(Source() ? Source()->GetLength() : 0); }
    [[nodiscard]] bool IsSeekable() const override { return false; }
    bool Rewind() override {
        if (!Source() || !Source()->Rewind()) return false;
        m_left = 0;
        return true;
    }
    bool Skip(std::uint64_t) override { return false; }
    [[nodiscard]] std::int64_t GetPos() override {
        const std::int64_t position = ToBytes(Source() ? Source()->GetPos() : -1);
        // Takes off the bytes not handed out yet: after 3 units of 16 bits with one byte left, the
        // position is 5.
        return position < 0 ? -1 : position - static_cast<std::int64_t>(m_left);
    }
    bool SetPos(std::int64_t) override { return false; }
    [[nodiscard]] std::uint64_t GetBufferSize() const override {
        return Source() ? Source()->GetBufferSize() * kSize : kSize;
    }

    std::uint64_t Read(unsigned char* to, std::uint64_t count) override {
        if (!Source() || count == 0) return 0;
        // Whole units may bypass m_unit only when it is used up, or its bytes would come out of
        // order. One call delivers at most 1024 units, so a request for 5000 bytes of 16-bit text
        // gets 2048.
        if (m_left == 0 && count >= kSize) {
            std::array<T, 1024> units;
            const std::uint64_t got =
                Source()->Read(units.data(), std::min<std::uint64_t>(count / kSize, units.size()));
            for (std::uint64_t i = 0; i < got; ++i) Store(to + i * kSize, units[i]);
            return got * kSize;
        }
        // A request for less than a unit gets its first bytes, the next one the others.
        if (m_left == 0) {
            T unit;
            if (Source()->Read(&unit, 1) == 0) return 0;
            Store(m_unit.data(), unit);
            m_left = kSize;
        }
        // Even a large request gets just the remainder here, and whole units follow with the next
        // call. Reading a 32-bit unit by single bytes takes offsets 0, 1, 2 and 3 as m_left falls
        // from 4 to 1.
        const std::size_t taken = std::min<std::uint64_t>(count, m_left);
        std::memcpy(to, m_unit.data() + kSize - m_left, taken);
        m_left -= taken;
        return taken;
    }

private:
    static constexpr std::size_t kSize = sizeof(T);

    [[nodiscard]] IStreamBase<T>* Source() const { return this->m_source.Get(); }
    static std::int64_t ToBytes(std::int64_t units) {
        // A byte count too large for the type becomes -1, like an unknown one.
        return units < 0 ? -1 : common::CheckedMultiply(units, kSize).value_or(-1);
    }
    void Store(unsigned char* to, T unit) const {
        if (m_order == ByteOrder::Big) {
            common::StoreBigEndian<Bits<T>>(to, unit);
        } else {
            common::StoreLittleEndian<Bits<T>>(to, unit);
        }
    }

    ByteOrder m_order;
    std::array<unsigned char, kSize> m_unit;
    std::size_t m_left = 0; // bytes of m_unit still to hand out
};

} // namespace

CObjectPtr<IUnitStream> CreateByteOrderDecodeReader16(ByteOrder order, CByteStreamPtr source,
                                                      IErrorContext* context) {
    return MakeObject<CByteOrderDecodeReader<char16_t>>(order, source, context);
}

CObjectPtr<ICodePointStream> CreateByteOrderDecodeReader32(ByteOrder order, CByteStreamPtr source,
                                                           IErrorContext* context) {
    return MakeObject<CByteOrderDecodeReader<std::uint32_t>>(order, source, context);
}

CByteStreamPtr CreateByteOrderEncodeReader16(ByteOrder order, CObjectPtr<IUnitStream> source,
                                             IErrorContext* context) {
    return MakeObject<CByteOrderEncodeReader<char16_t>>(order, source, context);
}

CByteStreamPtr CreateByteOrderEncodeReader32(ByteOrder order, CObjectPtr<ICodePointStream> source,
                                             IErrorContext* context) {
    return MakeObject<CByteOrderEncodeReader<std::uint32_t>>(order, source, context);
}

} // namespace BSE
