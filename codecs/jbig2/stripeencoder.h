// Turns one bitonal page into the segments of a file: symbol dictionaries, a text region for the parts of the
// page that became symbols, and a generic region for the rest.
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/file.h"
#include "codecs/jbig2/symbolizer.h"

namespace jbig2 {

// Buffers the page. When it Is_Complete, call Encode_Symbols or not, then Encode_Residue if it Needs_Residue.
class JB2_Stripe_Encoder {
public:
    JB2_Stripe_Encoder(JB2_Memory& memory, std::uint32_t width, std::uint32_t height, bool lossless,
                       std::uint32_t quality);

    [[nodiscard]] std::int32_t Add_Line(const std::uint8_t* line);
    [[nodiscard]] bool Is_Complete() const { return m_linesReceived == m_page.Height(); }
    [[nodiscard]] bool Needs_Residue() const { return m_needsResidue; }

    // `matching` is 1 for classes of components, 2 for a comparison with the symbols so far.
    [[nodiscard]] std::int32_t Encode_Symbols(JB2_File& file, std::uint32_t matching,
                                              std::uint8_t symbolTemplate);
    [[nodiscard]] std::int32_t Encode_Residue(JB2_File& file, bool mmr, std::uint8_t genericTemplate);

private:
    void Erase(const JB2_Component& component);

    JB2_Bitmap m_page; // less the components that became symbols
    std::uint32_t m_linesReceived = 0;
    bool m_lossless;
    std::uint32_t m_quality;
    bool m_needsResidue = true;
};

} // namespace jbig2
