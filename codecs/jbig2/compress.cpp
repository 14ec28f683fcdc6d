/*
 * Collects the properties of a page, then passes its rows to a stripe encoder and writes the
 * segments of the file. The first Add_Line calls Start, which checks the properties, writes the
 * page information and creates m_encoder; from then on Set_Property refuses changes. When the
 * encoder has its last row, the same Add_Line call runs Encode_Page, so errors of the whole
 * encoding can come back from there.
 */
#include "codecs/jbig2/compress.h"

#include "codecs/jbig2/region.h"

namespace jbig2 {

namespace {

constexpr std::uint32_t kMMR = 10;
constexpr std::uint32_t kArithmetic = 20;

} // namespace

// Checks each value by itself. Whether the values go together is left to Check_Start, so they can
// be set in any order.
std::int32_t JB2_Compress_Properties::Set_Property(std::uint32_t key, std::uint32_t value) {
    if (m_encoder)
        return m_host.message.Fail(JB2_ERROR_STARTED,
                                   "Compression has started and properties cannot now be altered!");

    // A refused value leaves the property as it was.
    const auto set = [&](std::uint32_t& property, bool valid, const char* refusal) {
        if (!valid) return m_host.message.Fail(JB2_ERROR_INVALID_VALUE, "%s", refusal);
        property = value;
        return std::int32_t{JB2_SUCCESS};
    };
    switch (key) {
    case JB2_PROP_WIDTH:
        return set(m_width, value != 0, "Width must be larger than 0!");
    case JB2_PROP_HEIGHT:
        return set(m_height, value != 0, "Height must be larger than 0!");
    case JB2_PROP_X_RESOLUTION:
        return set(m_xResolution, value != 0, "X Resolution must be larger than 0!");
    case JB2_PROP_Y_RESOLUTION:
        return set(m_yResolution, value != 0, "Y Resolution must be larger than 0!");
    case JB2_PROP_BITMAP_CODER:
        return set(m_bitmapCoder, value == kMMR || value == kArithmetic,
                   "Only MMR and Arithmetic bitmap coders supported!");
    case JB2_PROP_GENERIC_TEMPLATE:
        return set(m_genericTemplate, value < 4, "Generic template must be less than 4!");
    case JB2_PROP_TEXT_TEMPLATE:
        return set(m_textTemplate, value < 4, "Text template must be less than 4!");
    case JB2_PROP_SYMBOL_MATCHING:
        return set(m_matching, value < 3, "Invalid symbol matching mode!");
    case JB2_PROP_MATCHING_QUALITY:
        return set(m_quality, value <= 10, "Symbol matching quality must be less than or equal to 10!");
    case JB2_PROP_ENCODING_MODE:
        return set(m_mode, value < 2, "Encoding mode must be set to 0 or 1!");
    default:
        return m_host.message.Fail(JB2_ERROR_INVALID_KEY, "Invalid property key (%ld)!", JB2_Long(key));
    }
}

std::int32_t JB2_Compress_Properties::Add_Line(const std::uint8_t* line) {
    // Start leaves m_encoder null when it fails, so the properties can still be corrected and the
    // next row tries again.
    if (!m_encoder)
        if (const std::int32_t code = Start(); code != 0) return code;
    if (const std::int32_t code = m_encoder->Add_Line(line); code != 0)
        return m_host.message.Fail(code, "Error compressing line!");
    if (!m_encoder->Is_Complete()) return JB2_SUCCESS;
    const std::int32_t code = Encode_Page();
    // Stays false if encoding fails, even though all rows were taken.
    m_complete = code == JB2_SUCCESS;
    return code;
}

std::int32_t JB2_Compress_Properties::Start() {
    if (const std::int32_t code = Check_Start(); code != 0) return code;
    const bool lossless = m_mode == 0;
    // Kept in a local until the encoder exists too. On an early return it is freed, and a later
    // attempt begins with a new file rather than adding a second page information segment.
    auto file = JB2_New<JB2_File>(m_host.memory, m_host);
    JB2_Page_Info info;
    info.width = m_width;
    info.height = m_height;
    info.xResolution = m_xResolution;
    info.yResolution = m_yResolution;
    // Eventually lossless or not, regions combine by XOR unless they say otherwise, and they may.
    info.flags = lossless ? 0x51 : 0x50;
    // The 1 is the page that the segment belongs to, the same as for the end of page in
    // Encode_Page.
    const std::int32_t code = info.Write(file->New_Segment(JB2_SEGMENT_PAGE_INFORMATION, 1));
    if (code != 0) return code;
    const std::int32_t allocated = JB2_Try_Alloc(m_host, "Unable to allocate stripe encoder object!", [&] {
        m_encoder =
            JB2_New<JB2_Stripe_Encoder>(m_host.memory, m_host.memory, m_width, m_height, lossless, m_quality);
    });
    if (allocated == 0) m_file = std::move(file);
    return allocated;
}

// Width and height start as 0 and so must have been set. A resolution of 0 gives just a warning,
// and the page is encoded with it.
std::int32_t JB2_Compress_Properties::Check_Start() {
    if (m_width == 0) return m_host.message.Fail(JB2_ERROR_INVALID_VALUE, "Width must be larger than 0!");
    if (m_height == 0) return m_host.message.Fail(JB2_ERROR_INVALID_VALUE, "Height must be larger than 0!");
    if (m_xResolution == 0) m_host.message.Warn("X Resolution is set to 0 dpm!");
    if (m_yResolution == 0) m_host.message.Warn("Y Resolution is set to 0 dpm!");
    // The defaults pass this test: they are lossless coding with symbol matching on.
    if (m_mode == 1 && m_matching == 0)
        return m_host.message.Fail(JB2_ERROR_INVALID_VALUE,
                                   "Lossy encoding is only possible with symbol matching!");
    return JB2_SUCCESS;
}

// Writes what follows the page information, in the order in which the segments stand in the file.
// A failure returns before the end segments are added.
std::int32_t JB2_Compress_Properties::Encode_Page() {
    if (m_matching != 0) {
        const std::int32_t code =
            m_encoder->Encode_Symbols(*m_file, m_matching, static_cast<std::uint8_t>(m_textTemplate));
        if (code != 0) return code;
    }
    // Asked after the symbols were encoded, as it concerns what they leave over. Without matching,
    // this is the step that codes the page's pixels.
    if (m_encoder->Needs_Residue()) {
        const std::int32_t code = m_encoder->Encode_Residue(*m_file, m_bitmapCoder == kMMR,
                                                            static_cast<std::uint8_t>(m_genericTemplate));
        if (code != 0) return code;
    }
    m_file->New_Segment(JB2_SEGMENT_END_OF_PAGE, 1);
    // The end of the file belongs to no page, hence 0.
    m_file->New_Segment(JB2_SEGMENT_END_OF_FILE, 0);
    return JB2_SUCCESS;
}

} // namespace jbig2
