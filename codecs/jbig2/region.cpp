/*
 * Converts the headers of page information and regions between the bytes of a segment and C++
 * fields. Two helper classes walk a list of fields from a starting offset, and the type of a field
 * sets how many bytes it takes. The generic and text headers handle the shared region header first
 * and go on right behind it, at JB2_Region_Info::length.
 */
#include "codecs/jbig2/region.h"

#include <algorithm>

namespace jbig2 {

namespace {

// Passes the fields of a header in order and remembers the first failure.
class FieldReader {
public:
    FieldReader(JB2_Segment& segment, std::uint64_t offset) : m_segment(segment), m_offset(offset) {}

    // The fold runs from left to right, so the order of the arguments is the order in the data. A
    // field's type must match its stored width: four of 4 bytes, one of 1 and one of 2 make the 19
    // bytes of the page header.
    template <class... Fields>
    FieldReader& Read(Fields&... fields) {
        ((m_result == JB2_SUCCESS ? (m_result = m_segment.Get(m_offset, fields), m_offset += sizeof fields)
                                  : 0),
         ...);
        return *this;
    }
    // The count must not exceed Count. Pixels are assigned even after a failure, so they mean
    // something only if Result reports success.
    template <std::size_t Count>
    FieldReader& Read_AT(std::array<JB2_AT_Pixel, Count>& pixels, std::size_t count) {
        for (std::size_t i = 0; i < count; ++i) {
            std::uint8_t x = 0, y = 0;
            Read(x, y);
            pixels[i] = {static_cast<std::int8_t>(x), static_cast<std::int8_t>(y)};
        }
        return *this;
    }
    [[nodiscard]] std::int32_t Result() const { return m_result; }

private:
    JB2_Segment& m_segment;
    std::uint64_t m_offset;
    std::int32_t m_result = JB2_SUCCESS;
};

class FieldWriter {
public:
    FieldWriter(JB2_Segment& segment, std::uint64_t offset) : m_segment(segment), m_offset(offset) {}

    // The argument's type decides how many bytes are written, which is why callers cast computed
    // flags to 8 or 16 bits.
    template <class... Fields>
    FieldWriter& Write(Fields... fields) {
        ((m_result == JB2_SUCCESS ? (m_result = m_segment.Put(m_offset, fields), m_offset += sizeof fields)
                                  : 0),
         ...);
        return *this;
    }
    template <std::size_t Count>
    FieldWriter& Write_AT(const std::array<JB2_AT_Pixel, Count>& pixels, std::size_t count) {
        for (std::size_t i = 0; i < count; ++i) {
            Write(static_cast<std::uint8_t>(pixels[i].x), static_cast<std::uint8_t>(pixels[i].y));
        }
        return *this;
    }
    [[nodiscard]] std::int32_t Result() const { return m_result; }

private:
    JB2_Segment& m_segment;
    std::uint64_t m_offset;
    std::int32_t m_result = JB2_SUCCESS;
};

} // namespace

std::int32_t JB2_Page_Info::Read(JB2_Segment& segment) {
    return FieldReader(segment, 0).Read(width, height, xResolution, yResolution, flags, striping).Result();
}

std::int32_t JB2_Page_Info::Write(JB2_Segment& segment) const {
    return FieldWriter(segment, 0).Write(width, height, xResolution, yResolution, flags, striping).Result();
}

std::int32_t JB2_Region_Info::Read(JB2_Segment& segment) {
    return FieldReader(segment, 0).Read(width, height, x, y, flags).Result();
}

std::int32_t JB2_Region_Info::Write(JB2_Segment& segment) const {
    // Comes before the first Put, so a refused region leaves the data as they were. The generic
    // and text headers get the same check through region.Write.
    if (width == 0 || height == 0) return JB2_ERROR_INTERNAL;
    return FieldWriter(segment, 0).Write(width, height, x, y, flags).Result();
}

std::int32_t JB2_Generic_Header::Read(JB2_Segment& segment) {
    std::int32_t result = region.Read(segment);
    if (result != JB2_SUCCESS) return result;
    std::uint8_t flags = 0;
    FieldReader reader(segment, JB2_Region_Info::length);
    if (result = reader.Read(flags).Result(); result != JB2_SUCCESS) return result;
    // For example, 0x0C means no MMR, template 2 and typical prediction.
    mmr = flags & 1;
    genericTemplate = flags >> 1 & 3;
    typicalPrediction = flags & 8;
    // Set before reading, so that the pixels suit the template even with MMR, where the data hold
    // none.
    at = JB2_Nominal_AT(genericTemplate);
    if (!mmr) reader.Read_AT(at, JB2_AT_Count(genericTemplate));
    return reader.Result();
}

std::int32_t JB2_Generic_Header::Write(JB2_Segment& segment) const {
    if (const std::int32_t result = region.Write(segment); result != JB2_SUCCESS) return result;
    // The template isn't masked and has to be 0 to 3; a 4 would set the typical prediction bit.
    const unsigned flags = (mmr ? 1u : 0u) | unsigned{genericTemplate} << 1 | (typicalPrediction ? 8u : 0u);
    return FieldWriter(segment, JB2_Region_Info::length)
        .Write(static_cast<std::uint8_t>(flags))
        .Write_AT(at, mmr ? 0 : JB2_AT_Count(genericTemplate))
        .Result();
}

std::int32_t JB2_Text_Region_Header::Read(JB2_Segment& segment) {
    std::int32_t result = region.Read(segment);
    if (result != JB2_SUCCESS) return result;
    std::uint16_t flags = 0;
    FieldReader reader(segment, JB2_Region_Info::length);
    if (result = reader.Read(flags).Result(); result != JB2_SUCCESS) return result;
    huffman = flags & 1;
    refine = flags & 2;
    logStrips = flags >> 2 & 3;
    corner = static_cast<JB2_Corner>(flags >> 4 & 3);
    transposed = flags & 0x40;
    combination = static_cast<JB2_Operator>(flags >> 7 & 3);
    defaultPixel = flags & 0x200;
    // The shift puts the five bits at the top of a signed byte and the cast drops bit 15; the
    // division then keeps the sign. Bits 11110 become -16 and then -2.
    dsOffset = static_cast<std::int8_t>(static_cast<std::int8_t>(flags >> 10 << 3) / 8); // five bits, signed
    refinementTemplate = flags >> 15;
    huffmanFlags = 0;
    at = JB2_Nominal_Refinement_AT;
    // The optional fields shift the place of the instance count, so these conditions must agree
    // with Write and Length. A failure here still reaches the final Result.
    if (huffman) reader.Read(huffmanFlags);
    if (refine && refinementTemplate == 0) reader.Read_AT(at, at.size());
    return reader.Read(instances).Result();
}

std::int32_t JB2_Text_Region_Header::Write(JB2_Segment& segment) const {
    if (const std::int32_t result = region.Write(segment); result != JB2_SUCCESS) return result;
    // The mask keeps the low five bits of a negative dsOffset: -2 is stored as 0x1E.
    const unsigned flags = (huffman ? 1u : 0u) | (refine ? 2u : 0u) | unsigned{logStrips} << 2 |
                           static_cast<unsigned>(corner) << 4 | (transposed ? 0x40u : 0u) |
                           static_cast<unsigned>(combination) << 7 | (defaultPixel ? 0x200u : 0u) |
                           (static_cast<unsigned>(dsOffset) & 0x1F) << 10 |
                           unsigned{refinementTemplate} << 15;
    FieldWriter writer(segment, JB2_Region_Info::length);
    writer.Write(static_cast<std::uint16_t>(flags));
    if (huffman) writer.Write(huffmanFlags);
    if (refine && refinementTemplate == 0) writer.Write_AT(at, at.size());
    return writer.Write(instances).Result();
}

} // namespace jbig2
