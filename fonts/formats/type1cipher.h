// The cipher of Type 1 fonts (Adobe Type 1 Font Format, chapter 7). Its keys are public: it hides nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace PFB {

inline constexpr std::uint16_t kEexecKey = 55665;
inline constexpr std::uint16_t kCharstringKey = 4330;

class CCipher {
public:
    explicit CCipher(std::uint16_t key) : m_key(key) {}

    std::uint8_t Decrypt(std::uint8_t cipher) {
        const auto plain = static_cast<std::uint8_t>(cipher ^ m_key >> 8);
        Advance(cipher);
        return plain;
    }
    std::uint8_t Encrypt(std::uint8_t plain) {
        const auto cipher = static_cast<std::uint8_t>(plain ^ m_key >> 8);
        Advance(cipher);
        return cipher;
    }

private:
    void Advance(std::uint8_t cipher) {
        m_key = static_cast<std::uint16_t>((cipher + m_key) * 52845u + 22719u);
    }

    std::uint16_t m_key;
};

// Without the first `prefix` bytes, which mean nothing.
[[nodiscard]] inline std::vector<std::uint8_t> Decrypt(std::span<const std::uint8_t> bytes, std::uint16_t key,
                                                       std::size_t prefix) {
    CCipher cipher(key);
    std::vector<std::uint8_t> plain;
    plain.reserve(bytes.size());
    for (const std::uint8_t byte : bytes) plain.push_back(cipher.Decrypt(byte));
    plain.erase(plain.begin(), plain.begin() + static_cast<std::ptrdiff_t>(std::min(prefix, plain.size())));
    return plain;
}

// Appends the prefix and the bytes.
template <typename TBytes>
void Encrypt(TBytes& to, std::span<const std::uint8_t> bytes, std::uint16_t key, std::size_t prefix) {
    CCipher cipher(key);
    // The first byte of an encrypted section mustn't look like white space; this one never does.
    while (prefix-- > 0) to.push_back(static_cast<typename TBytes::value_type>(cipher.Encrypt(128)));
    for (const std::uint8_t byte : bytes)
        to.push_back(static_cast<typename TBytes::value_type>(cipher.Encrypt(byte)));
}

} // namespace PFB
