/*
 * Writes a symbol dictionary: its header, then the new symbols by height class, then which symbols
 * are exported. One encoder serves it all, so the adapted states pass from symbol to symbol and
 * the order of the calls is part of the format. Depending on the header, a symbol is coded as a
 * plain bitmap, as a refinement of one other symbol, or as several placed symbols.
 */
#include "codecs/jbig2/dictionaryencoder.h"

#include "codecs/jbig2/contextencoder.h"
#include "codecs/jbig2/textencoder.h"

namespace jbig2 {

namespace {

// For symbols with exactly one part. The count of 1 tells a decoder that an ID, an offset and a
// refinement follow, not a list of instances.
void EncodeRefined(JB2_MQ_Encoder& encoder, JB2_Symbol& symbol) {
    const JB2_Symbol::Part& reference = symbol.parts.front();
    encoder.Encode_Integer(JB2_Integer::IAAI, 1);
    encoder.Encode_Symbol_ID(reference.symbol->number);
    encoder.Encode_Integer(JB2_Integer::IARDX, reference.x);
    encoder.Encode_Integer(JB2_Integer::IARDY, reference.y);
    JB2_Encode_Refinement(encoder, symbol.bitmap, reference.symbol->bitmap, reference.x, reference.y);
}

// The parts are coded like the instances of a text region, so the symbol's own bitmap isn't coded
// here.
void EncodeAggregate(JB2_MQ_Encoder& encoder, const JB2_Symbol& symbol) {
    encoder.Encode_Integer(JB2_Integer::IAAI, static_cast<std::int64_t>(symbol.parts.size()));
    JB2_Vector<JB2_Symbol_Instance> instances(encoder.Memory());
    for (const JB2_Symbol::Part& part : symbol.parts)
        instances.push_back({.x = part.x, .y = part.y, .symbol = part.symbol});
    JB2_Encode_Instances(encoder, instances);
}

} // namespace

std::int32_t JB2_Encode_Dictionary(JB2_Symbol_Dictionary& dictionary) {
    if (const std::int32_t code = dictionary.Write_Header(); code != 0) return code;

    JB2_MQ_Encoder encoder(dictionary.Segment().Host().memory, dictionary.Code_Length());
    const auto& symbols = dictionary.New_Symbols();
    // Heights are coded as differences, from 0: classes of 10 and 12 rows give 10 and 2.
    std::int64_t height = 0;
    for (std::size_t i = 0; i < symbols.size();) {
        const std::int64_t classHeight = symbols[i]->bitmap.Height();
        encoder.Encode_Integer(JB2_Integer::IADH, classHeight - height);
        height = classHeight;
        // Widths start anew in each class: 5 and then 8 give 5 and 3.
        std::int64_t width = 0;
        // A class is a run of neighbours of one height, so symbols of equal height must stand
        // together to share it.
        for (; i < symbols.size() && symbols[i]->bitmap.Height() == height; ++i) {
            JB2_Symbol& symbol = *symbols[i];
            encoder.Encode_Integer(JB2_Integer::IADW, symbol.bitmap.Width() - width);
            width = symbol.bitmap.Width();
            if (!dictionary.header.refinement)
                JB2_Encode_Generic(encoder, dictionary.header.genericTemplate, symbol.bitmap);
            else if (symbol.parts.size() == 1)
                EncodeRefined(encoder, symbol);
            else
                EncodeAggregate(encoder, symbol);
        }
        // Ends the class. No count of its symbols is written, so a decoder relies on this mark in
        // place of a further width.
        encoder.Encode_Out_Of_Band(JB2_Integer::IADW);
    }

    // None left out, then all exported.
    encoder.Encode_Integer(JB2_Integer::IAEX, 0);
    if (dictionary.header.exportedCount > 0)
        encoder.Encode_Integer(JB2_Integer::IAEX, dictionary.header.exportedCount);
    return encoder.Finish(dictionary.Segment(), dictionary.header.Length());
}

} // namespace jbig2
