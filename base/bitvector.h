#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace BSE {

// A row of bits. Bit 0 is the highest bit of the first byte, and fields are read and written highest bit
// first; so a digest put into GetData reads as it is usually printed.
class CBitVector {
public:
    explicit CBitVector(std::size_t bits = 0) { SetSize(bits); }

    [[nodiscard]] std::size_t GetSize() const { return m_bits; }
    // New bits are 0.
    void SetSize(std::size_t bits);
    [[nodiscard]] unsigned char* GetData() { return m_bytes.data(); }
    [[nodiscard]] const unsigned char* GetData() const { return m_bytes.data(); }

    // Up to 57 bits at once, all of them within the vector.
    [[nodiscard]] std::uint64_t GetBits(std::size_t position, std::size_t count) const;
    void SetBits(std::size_t position, std::size_t count, std::uint64_t value);

    // Appends one digit or capital for each whole group of `width` (1 to 5) bits; 4 gives hexadecimal text.
    void ToText(std::size_t width, std::string& text) const;
    void ToText(std::size_t width, std::u16string& text) const;

private:
    [[nodiscard]] std::uint64_t Load(std::size_t firstByte) const;

    std::vector<unsigned char> m_bytes;
    std::size_t m_bits = 0;
};

} // namespace BSE
