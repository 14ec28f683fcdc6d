// The encoder behind a compression handle: its properties, the page buffer, and the file that it makes.
#pragma once

#include <cstdint>

#include "codecs/jbig2/file.h"

namespace jbig2 {

class JB2_Stripe_Encoder;

class JB2_Compress_Properties {
public:
    explicit JB2_Compress_Properties(JB2_Host& host);
    ~JB2_Compress_Properties();

    [[nodiscard]] std::int32_t Set_Property(std::uint32_t key, std::uint32_t value);
    // Takes the next row of the page; the last one encodes the page.
    [[nodiscard]] std::int32_t Add_Line(const std::uint8_t* line);
    // All rows of the page were given.
    [[nodiscard]] bool Is_Complete() const;
    // The finished file: hands it over, once.
    [[nodiscard]] JB2_Ptr<JB2_File> Take_File();

private:
    JB2_Host& m_host;
};

} // namespace jbig2
