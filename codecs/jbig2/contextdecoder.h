// Decodes bitmaps pixel by pixel with the MQ decoder: generic coding (T.88 6.2) and refinement coding (6.3).
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/mqdecoder.h"
#include "codecs/jbig2/region.h"

namespace jbig2 {

struct JB2_Generic_Coding {
    unsigned genericTemplate = 0;
    JB2_Generic_AT at = JB2_Nominal_AT(0);
    bool typicalPrediction = false;
    const JB2_Bitmap* skip = nullptr; // black where a pixel isn't coded and stays white
};

// Decodes one bitmap row by row. The rows are kept in `rows`, which may hold the whole bitmap or, being as
// wide, only the last rows (see Rows_Needed), in turn. It starts all white; it and `mq` must outlive the
// decoder.
class JB2_MQ_Context_Decoder {
public:
    JB2_MQ_Context_Decoder(JB2_MQ_Decoder& mq, JB2_MQ_Contexts& contexts, const JB2_Generic_Coding& coding,
                           JB2_Bitmap& rows);

    // The number of rows that coding with these adaptive pixels looks at, the present one included.
    static std::uint32_t Rows_Needed(const JB2_Generic_AT& at);

    // The next row; it stays valid until the next call.
    const std::uint8_t* Decode_Line();

private:
    [[nodiscard]] const std::uint8_t* Row(std::int64_t y) const;
    template <unsigned Template>
    void Decode_Row(std::uint8_t* row);
    template <unsigned Template>
    void Decode_Free_Row(std::uint8_t* row);

    JB2_MQ_Decoder& m_mq;
    std::uint8_t* m_contexts;
    const JB2_Generic_Coding m_coding;
    bool m_plain; // adaptive pixels at their nominal places and nothing to skip
    JB2_Bitmap& m_rows;
    JB2_Vector<std::uint8_t> m_white;
    std::uint32_t m_y = 0;
    bool m_typical = false;
};

// Decodes a whole bitmap of the size that `bitmap` has.
void JB2_Decode_Generic(JB2_MQ_Decoder& mq, JB2_MQ_Contexts& contexts, const JB2_Generic_Coding& coding,
                        JB2_Bitmap& bitmap);

struct JB2_Refinement_Coding {
    unsigned refinementTemplate = 0;
    JB2_Refinement_AT at = JB2_Nominal_Refinement_AT; // of template 0: in the bitmap itself, in the reference
};

// Decodes a whole bitmap of the size that `bitmap` has, against a reference that lies at (dx, dy) of it.
void JB2_Decode_Refinement(JB2_Memory& memory, JB2_MQ_Decoder& mq, JB2_MQ_Contexts& contexts,
                           const JB2_Refinement_Coding& coding, const JB2_Bitmap& reference, std::int64_t dx,
                           std::int64_t dy, JB2_Bitmap& bitmap);

} // namespace jbig2
