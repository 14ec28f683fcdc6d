/*
 * Collects a page row by row and codes it in up to two steps that share the page bitmap.
 * Encode_Symbols cuts components out of the page, has them matched to symbols, and writes the
 * dictionaries and then the text region that places the symbols. It clears what it has placed from
 * the bitmap, so Encode_Residue, which codes the whole bitmap as a generic region, has to come
 * second. If Encode_Symbols is left out, that region holds the full page.
 */
#include "codecs/jbig2/stripeencoder.h"

#include <algorithm>
#include <cmath>

#include "codecs/jbig2/component.h"
#include "codecs/jbig2/contextencoder.h"
#include "codecs/jbig2/dictionaryencoder.h"
#include "codecs/jbig2/mmrencoder.h"
#include "codecs/jbig2/region.h"
#include "codecs/jbig2/textencoder.h"

namespace jbig2 {

namespace {

JB2_Symbol_Dictionary& NewDictionary(JB2_File& file, std::uint8_t symbolTemplate) {
    JB2_Segment& segment = file.New_Segment(JB2_SEGMENT_SYMBOL_DICTIONARY, 1);
    JB2_Symbol_Dictionary& dictionary = *segment.Symbol_Dictionary();
    dictionary.header.genericTemplate = symbolTemplate;
    dictionary.header.at = JB2_Nominal_AT(symbolTemplate);
    return dictionary;
}

JB2_Component_Array FindComponents(JB2_Host& host, const JB2_Bitmap& page, bool lossless) {
    JB2_Run_Array runs(host.memory);
    for (std::uint32_t y = 0; y < page.Height(); ++y) runs.Add_Line(page.Row(y), page.Width(), y);
    return JB2_Component_Array(host.memory, runs, lossless);
}

} // namespace

JB2_Stripe_Encoder::JB2_Stripe_Encoder(JB2_Memory& memory, std::uint32_t width, std::uint32_t height,
                                       bool lossless, std::uint32_t quality)
    : m_page(memory, width, height), m_lossless(lossless), m_quality(quality) {}

std::int32_t JB2_Stripe_Encoder::Add_Line(const std::uint8_t* line) {
    // A line beyond the height is refused, as the page has no row for it.
    if (Is_Complete()) return JB2_ERROR_INTERNAL;
    std::uint8_t* row = m_page.Row(m_linesReceived++);
    std::copy_n(line, m_page.RowBytes(), row);
    // Callers that invert whole bytes leave black pixels past the width.
    const unsigned spare = (8 - m_page.Width() % 8) % 8;
    // A width of 13 gives spare = 3 and the mask 0xF8, which keeps the upper five bits of the last
    // byte; a multiple of 8 gives 0xFF.
    row[m_page.RowBytes() - 1] &= static_cast<std::uint8_t>(0xFF << spare);
    return JB2_SUCCESS;
}

std::int32_t JB2_Stripe_Encoder::Encode_Symbols(JB2_File& file, std::uint32_t matching,
                                                std::uint8_t symbolTemplate) {
    JB2_Host& host = file.Host();
    JB2_Symbol_Dictionary& plain = NewDictionary(file, symbolTemplate);
    JB2_Symbol_Dictionary* dictionary = &plain;
    if (matching == 1) {
        // The refining dictionary is made second because Add_Referred takes lower numbers only.
        dictionary = &NewDictionary(file, symbolTemplate);
        dictionary->header.refinement = true;
        const std::int32_t code = dictionary->Segment().Add_Referred(plain.Segment());
        if (code != 0)
            return host.message.Fail(
                code, "Failure linking direct and referred to segments for new symbol dictionary!");
    }

    JB2_Component_Array components = FindComponents(host, m_page, m_lossless);
    const double pixels = static_cast<double>(m_page.Width()) * m_page.Height();
    // noiseLimit grows with the side of the page, not its area: 1600 x 2500 pixels give 0.6 * 2000
    // = 1200.
    JB2_Symbolizer symbolizer(*dictionary,
                              {.lossless = m_lossless,
                               .quality = m_quality,
                               .noiseLimit = static_cast<std::uint32_t>(0.6 * std::sqrt(pixels))});
    std::int32_t code = matching == 1 ? symbolizer.Classify(components.Components())
                                      : symbolizer.Match(components.Components());
    if (code != 0) return code;
    // The component's own pixels are cleared, not those of the symbol drawn in its place, so a
    // difference between the two doesn't reach the residue.
    for (const JB2_Symbol_Instance& instance : symbolizer.Instances()) Erase(*instance.component);
    m_needsResidue = components.Left_Out_Some() || symbolizer.Needs_Residue();

    code = JB2_Encode_Dictionary(plain);
    if (code == 0 && dictionary != &plain) code = JB2_Encode_Dictionary(*dictionary);
    if (code != 0 || symbolizer.Instances().empty()) return code;
    JB2_Segment& text = file.New_Segment(JB2_SEGMENT_IMMEDIATE_TEXT, 1);
    // One reference is enough even with two dictionaries, because the refining one exports its
    // input symbols again (see Number_Exports).
    code = text.Add_Referred(dictionary->Segment());
    if (code != 0) return code;
    return JB2_Encode_Text_Region(text, m_page.Width(), m_page.Height(), symbolizer.Instances());
}

void JB2_Stripe_Encoder::Erase(const JB2_Component& component) {
    // Xor clears these pixels because they are still black in the page; erasing a component twice
    // would bring them back.
    for (std::uint32_t y = 0; y < component.height; ++y)
        JB2_Line_Combine(m_page.Row(component.top + y), component.Row(y), component.width, component.left,
                         JB2_Operator::Xor);
}

std::int32_t JB2_Stripe_Encoder::Encode_Residue(JB2_File& file, bool mmr, std::uint8_t genericTemplate) {
    JB2_Segment& segment = file.New_Segment(JB2_SEGMENT_IMMEDIATE_GENERIC, 1);
    JB2_Generic_Header header;
    // Xor leaves what the text region has drawn wherever the residue is white.
    header.region = {.width = m_page.Width(),
                     .height = m_page.Height(),
                     .flags = static_cast<std::uint8_t>(JB2_Operator::Xor)};
    header.mmr = mmr;
    if (!mmr) {
        header.genericTemplate = genericTemplate;
        header.at = JB2_Nominal_AT(genericTemplate);
    }
    if (const std::int32_t code = header.Write(segment); code != 0) return code;
    m_needsResidue = false;
    if (mmr) return JB2_Encode_MMR(segment, header.Length(), m_page);
    JB2_MQ_Encoder encoder(file.Host().memory);
    JB2_Encode_Generic(encoder, genericTemplate, m_page);
    return encoder.Finish(segment, header.Length());
}

} // namespace jbig2
