// The data of a stream on their way from one file to the other.
#pragma once

#include "linearizer/buffer.h"
#include "linearizer/security.h"
#include "linearizer/source.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace PDL {

// As long as nothing changes the data, they stay where they stand in the source. What is made of them lies in
// memory, or in a temporary file where it may be too large for that.
class PDStreamData {
public:
    PDStreamData(std::string_view stored, const PDSource& source);

    [[nodiscard]] std::uint64_t GetSize() const;
    [[nodiscard]] bool MayShrink() const; // Compress need not be tried otherwise

    void Decrypt(const PDSecurity& security, PDDataKind kind, std::uint32_t number, std::uint32_t generation);
    // False where that saves nothing: then they stay as they are.
    [[nodiscard]] bool Compress();
    void Encrypt(const PDSecurity& security, PDDataKind kind, std::uint32_t number);

    void AppendTo(PDBuffer& buffer) const;

private:
    void Keep(std::string bytes);

    const PDSource& m_source;
    std::string_view m_bytes; // in the source or in m_storage
    std::string m_storage;
    BSE::CByteStreamPtr m_file; // large data, in place of these
};

} // namespace PDL
