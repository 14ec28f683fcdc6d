/*
 * Writes symbol instances as an arithmetic coded text region, the counterpart of the text decoder.
 * JB2_Encode_Text_Region drops absorbed instances, writes the header and has JB2_Encode_Instances
 * code the rest, strip by strip, with EncodeRefinement for refined ones. Values must be coded in
 * just the order and with the same running coordinates as the decoder uses, or everything after
 * the first difference is misread.
 */
#include "codecs/jbig2/textencoder.h"

#include <algorithm>

#include "codecs/jbig2/contextencoder.h"
#include "codecs/jbig2/region.h"

namespace jbig2 {

namespace {

// The width and height may differ from the symbol's; the top left corners meet.
void EncodeRefinement(JB2_MQ_Encoder& encoder, const JB2_Symbol_Instance& instance) {
    JB2_Bitmap bitmap(encoder.Memory());
    bitmap.Copy(instance.component->View());
    const JB2_Bitmap& reference = instance.symbol->bitmap;
    // For a component 13 wide and a symbol 10 wide the difference is 3 and the x offset sent is
    // -1; the decoder adds 3 >> 1 = 1 and arrives at 0. A difference of -3 sends 2 against -2.
    const std::int64_t wider = std::int64_t{bitmap.Width()} - reference.Width();
    const std::int64_t taller = std::int64_t{bitmap.Height()} - reference.Height();
    encoder.Encode_Integer(JB2_Integer::IARDW, wider);
    encoder.Encode_Integer(JB2_Integer::IARDH, taller);
    // The reference is centred unless the offsets say otherwise; the shifts round down as the standard asks.
    encoder.Encode_Integer(JB2_Integer::IARDX, -(wider >> 1));
    encoder.Encode_Integer(JB2_Integer::IARDY, -(taller >> 1));
    JB2_Encode_Refinement(encoder, bitmap, reference, 0, 0);
}

} // namespace

std::int32_t JB2_Encode_Text_Region(JB2_Segment& segment, std::uint32_t width, std::uint32_t height,
                                    std::span<const JB2_Symbol_Instance> instances) {
    JB2_Text_Region_Header header;
    header.region = {.width = width, .height = height, .flags = static_cast<std::uint8_t>(JB2_Operator::Xor)};
    // JB2_Encode_Instances codes a refine bit for each instance, so the header has to announce it.
    header.refine = true;
    header.combination = JB2_Operator::Xor;

    JB2_Memory& memory = segment.Host().memory;
    JB2_Vector<JB2_Symbol_Instance> coded(memory);
    // Filtered before the header is written, since the header holds the number of instances.
    std::copy_if(instances.begin(), instances.end(), std::back_inserter(coded),
                 [](const JB2_Symbol_Instance& instance) { return !instance.absorbed; });
    header.instances = static_cast<std::uint32_t>(coded.size());
    if (const std::int32_t code = header.Write(segment); code != 0) return code;

    JB2_Vector<JB2_Symbol*> symbols(memory);
    JB2_Collect_Symbols(segment, symbols);
    // The code length must follow from the same symbol list that the decoder collects, or the
    // symbol numbers can't be read back.
    JB2_MQ_Encoder encoder(memory, JB2_Symbol_Code_Length(symbols.size()));
    JB2_Encode_Instances(encoder, coded);
    return encoder.Finish(segment, header.Length());
}

// Rows 5, 5, 9 give the T values -5, 0 and 4: the decoder negates the first, so the first strip's
// delta is 0. Instances of equal y must be adjacent to share a strip. An empty span codes a single
// 0.
void JB2_Encode_Instances(JB2_MQ_Encoder& encoder, std::span<const JB2_Symbol_Instance> instances) {
    std::int64_t stripT = instances.empty() ? 0 : instances.front().y;
    encoder.Encode_Integer(JB2_Integer::IADT, -stripT);
    std::int64_t firstS = 0;
    for (std::size_t i = 0; i < instances.size();) {
        encoder.Encode_Integer(JB2_Integer::IADT, instances[i].y - stripT);
        stripT = instances[i].y;
        std::int64_t currentS = 0;
        for (bool first = true; i < instances.size() && instances[i].y == stripT; ++i, first = false) {
            const JB2_Symbol_Instance& instance = instances[i];
            if (first) {
                encoder.Encode_Integer(JB2_Integer::IAFS, instance.x - firstS);
                firstS = instance.x;
            } else {
                encoder.Encode_Integer(JB2_Integer::IADS, instance.x - currentS);
            }
            encoder.Encode_Symbol_ID(instance.symbol->number);
            encoder.Encode_Integer(JB2_Integer::IARI, instance.refined);
            if (instance.refined) EncodeRefinement(encoder, instance);
            const std::uint32_t width =
                instance.refined ? instance.component->width : instance.symbol->bitmap.Width();
            // Matches the decoder's advance to the last column: x 20 and width 10 give 29, so a
            // next instance at x 31 is coded as 2.
            currentS = instance.x + width - 1;
        }
        // Ends each strip, the last one too; the decoder warns if it is absent.
        encoder.Encode_Out_Of_Band(JB2_Integer::IADS);
    }
}

} // namespace jbig2
