// The encoder behind a compression handle: its properties, and the file that it makes of one page.
#pragma once

#include <cstdint>

#include "codecs/jbig2/file.h"
#include "codecs/jbig2/stripeencoder.h"

namespace jbig2 {

class JB2_Compress_Properties {
public:
    explicit JB2_Compress_Properties(JB2_Host& host) : m_host(host) {}

    [[nodiscard]] std::int32_t Set_Property(std::uint32_t key, std::uint32_t value);
    // Takes the next row of the page; the first one fixes the properties, the last one encodes the page.
    [[nodiscard]] std::int32_t Add_Line(const std::uint8_t* line);
    // All rows of the page were given, and it could be encoded.
    [[nodiscard]] bool Is_Complete() const { return m_complete; }
    // The finished file: hands it over, once.
    [[nodiscard]] JB2_Ptr<JB2_File> Take_File() { return std::move(m_file); }

private:
    std::int32_t Start();
    std::int32_t Check_Start();
    std::int32_t Encode_Page();

    JB2_Host& m_host;
    std::uint32_t m_width = 0;
    std::uint32_t m_height = 0;
    std::uint32_t m_xResolution = 0;
    std::uint32_t m_yResolution = 0;
    std::uint32_t m_bitmapCoder = 20;
    std::uint32_t m_genericTemplate = 0;
    std::uint32_t m_textTemplate = 0;
    std::uint32_t m_matching = 1;
    std::uint32_t m_quality = 5;
    std::uint32_t m_mode = 0; // 1 = lossy

    JB2_Ptr<JB2_Stripe_Encoder> m_encoder; // from the first row on
    JB2_Ptr<JB2_File> m_file;
    bool m_complete = false;
};

} // namespace jbig2
