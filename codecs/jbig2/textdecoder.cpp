/*
 * Turns the coded symbol instances of a text region into pixels, from arithmetic or Huffman coded
 * data. JB2_Decode_Text_Region gathers the symbols of the referred dictionaries, reads the
 * segment's data, sets up the coders and passes them to JB2_Decode_Text. From there Decode walks
 * the strips, Decode_Strip the instances of a strip, and Decode_Instance picks a symbol and
 * perhaps refines it before Draw combines it into the bitmap. Values are read one after another
 * from the same coders, so the order of the reads is part of the format. Drawing and refining are
 * charged to the work limit before they are done.
 */
#include "codecs/jbig2/textdecoder.h"

#include <algorithm>

namespace jbig2 {

namespace {

using Tables = JB2_Text_Tables;

// Holds the state of one region's decoding. Except for m_refined and the two running coordinates
// it keeps references, so what the constructor is given must outlive it.
class TextDecoder {
public:
    TextDecoder(JB2_Host& host, const JB2_Text_Region_Header& header, const JB2_Vector<JB2_Symbol*>& symbols,
                JB2_Text_Coders& coders, JB2_Work_Limit& work, JB2_Bitmap& bitmap)
        : m_host(host), m_header(header), m_symbols(symbols), m_coders(coders), m_work(work),
          m_bitmap(bitmap), m_refined(host.memory) {}

    std::int32_t Decode();

private:
    // S runs along the strip and T across it; Draw maps them to x and y. `bitmap` points at a
    // dictionary symbol or at m_refined, so it has to be used before the next instance is refined.
    struct Instance {
        std::int64_t s = 0;
        std::int64_t t = 0;
        const JB2_Bitmap* bitmap = nullptr;
    };

    // OutOfBand is a legitimate end marker after a DS value, but Add treats it as a failure like
    // any other.
    enum class Read { Value, OutOfBand, Failed };

    std::int32_t Decode_Strip(std::uint32_t& count);
    std::int32_t Decode_Instance(Instance& instance);
    std::int32_t Refine(const JB2_Bitmap& symbol);
    void Draw(const Instance& instance);

    // The next value of a field, in either coding.
    Read Next(Tables::Field field, JB2_Integer procedure, std::int64_t& value);
    // Adds it to `sum`, which must stay within what 32-bit coordinates can mean.
    bool Add(Tables::Field field, JB2_Integer procedure, std::int64_t factor, std::int64_t& sum);
    std::int32_t Fail(const char* text) { return m_host.message.Fail(JB2_ERROR_INVALID_DATA, "%s", text); }

    JB2_Host& m_host;
    const JB2_Text_Region_Header& m_header;
    const JB2_Vector<JB2_Symbol*>& m_symbols;
    JB2_Text_Coders& m_coders;
    JB2_Work_Limit& m_work;
    JB2_Bitmap& m_bitmap;
    // Scratch bitmap that Refine resets for each refined instance.
    JB2_Bitmap m_refined;
    // Both sums run on from strip to strip: T and first S are coded as differences from the strip
    // before.
    std::int64_t m_stripT = 0;
    std::int64_t m_firstS = 0;
};

// Exclusive limit for running coordinates in both directions. It leaves 64-bit sums ample room for
// adding a 32-bit width or height on top.
constexpr std::int64_t kFarthest = std::int64_t{1} << 33;

// A non-null `mq` selects arithmetic coding, where `procedure` counts and `field` is ignored; with
// Huffman coding it is the other way round. `value` is written only when Read::Value is returned.
TextDecoder::Read TextDecoder::Next(Tables::Field field, JB2_Integer procedure, std::int64_t& value) {
    if (m_coders.mq != nullptr) {
        const auto decoded = m_coders.mq->Decode_Integer(m_coders.contexts, procedure);
        if (!decoded) return Read::OutOfBand;
        value = *decoded;
        return Read::Value;
    }
    const JB2_Huffman_Table::Value decoded = m_coders.tables->tables[field].Decode(*m_coders.bits);
    if (decoded.kind == JB2_Huffman_Table::Value::OutOfBand) return Read::OutOfBand;
    if (decoded.kind == JB2_Huffman_Table::Value::Invalid) return Read::Failed;
    value = decoded.number;
    return Read::Value;
}

bool TextDecoder::Add(Tables::Field field, JB2_Integer procedure, std::int64_t factor, std::int64_t& sum) {
    std::int64_t value = 0;
    if (Next(field, procedure, value) != Read::Value) return false;
    sum += factor * value;
    return sum > -kFarthest && sum < kFarthest;
}

// The first T value is subtracted and the later ones are added, all in units of the strip height.
// With logStrips 2, a first value of 3 gives -12, and a strip delta of 5 then moves m_stripT to 8.
std::int32_t TextDecoder::Decode() {
    const std::int64_t strips = std::int64_t{1} << m_header.logStrips;
    if (!Add(Tables::DT, JB2_Integer::IADT, -strips, m_stripT)) {
        return Fail("Unable to decode strip delta T value of text region!");
    }
    // Decode_Strip advances `count` by at least one when it succeeds, so the loop ends. A region
    // without instances still reads the initial T value above.
    for (std::uint32_t count = 0; count < m_header.instances;) {
        if (!Add(Tables::DT, JB2_Integer::IADT, strips, m_stripT)) {
            return Fail("Unable to decode strip delta T value of text region!");
        }
        if (const std::int32_t result = Decode_Strip(count); result != JB2_SUCCESS) return result;
    }
    return JB2_SUCCESS;
}

// The first instance takes its S from m_firstS, later ones from the end of the one before plus a
// DS value. m_firstS itself stays at the strip's start, because the next strip's FS value is
// relative to it.
std::int32_t TextDecoder::Decode_Strip(std::uint32_t& count) {
    if (!Add(Tables::FS, JB2_Integer::IAFS, 1, m_firstS)) {
        return Fail("Unable to decode delta S coordinate of strip in text region!");
    }
    const bool right = m_header.corner == JB2_Corner::TopRight || m_header.corner == JB2_Corner::BottomRight;
    const bool bottom =
        m_header.corner == JB2_Corner::BottomLeft || m_header.corner == JB2_Corner::BottomRight;
    const bool before =
        m_header.transposed ? bottom : right; // the instance ends at S instead of starting there

    // One Instance serves the whole strip, so S accumulates in it, while Decode_Instance sets T
    // and the bitmap anew.
    for (Instance instance{.s = m_firstS};;) {
        if (const std::int32_t result = Decode_Instance(instance); result != JB2_SUCCESS) return result;
        // Taken from the bitmap that is drawn, so a refined instance advances by its refined size.
        // One less than the extent leads to the last pixel: a 10 pixel wide symbol starting at S
        // 20 ends at 29. With a right corner S becomes 29 before drawing, and Draw goes back 9 to
        // x 20.
        const std::int64_t advance =
            std::int64_t{m_header.transposed ? instance.bitmap->Height() : instance.bitmap->Width()} - 1;
        if (before) instance.s += advance;
        Draw(instance);
        if (!before) instance.s += advance;
        ++count;

        std::int64_t delta = 0;
        const Read next = Next(Tables::DS, JB2_Integer::IADS, delta);
        if (next == Read::OutOfBand) return JB2_SUCCESS;
        // Tested before Read::Failed, so an unreadable value after the last expected instance
        // causes just a warning, and a value that was read is dropped. It also keeps `count` from
        // passing m_header.instances.
        if (count >= m_header.instances) {
            m_host.message.Send(JB2_SEVERITY_WARNING,
                                "OOB signal at end of last symbol instance in text region is missing!");
            m_host.message.Warn("Attempting to continue decoding!");
            return JB2_SUCCESS;
        }
        // A failed read leaves `delta` at 0, so the sum can be formed before the result is
        // checked.
        instance.s += delta + m_header.dsOffset;
        if (next == Read::Failed || instance.s <= -kFarthest || instance.s >= kFarthest) {
            return Fail("Unable to decode delta S coordinate of symbol in text region!");
        }
    }
}

// Reads T offset, symbol number and refine bit in this order, then the refinement if there is one.
// It leaves S alone, which belongs to Decode_Strip.
std::int32_t TextDecoder::Decode_Instance(Instance& instance) {
    JB2_MQ_Decoder* mq = m_coders.mq;
    instance.t = m_stripT;
    // Strips of one row code no T offset. In Huffman coding the offset is logStrips plain bits, so
    // logStrips 2 allows rows 0 to 3 of the strip.
    if (m_header.logStrips != 0) {
        if (mq == nullptr) {
            instance.t += m_coders.bits->Read(m_header.logStrips);
        } else if (const auto t = mq->Decode_Integer(m_coders.contexts, JB2_Integer::IAIT)) {
            instance.t += *t;
        } else {
            return Fail("Unable to decode delta T coordinate of symbol in text region!");
        }
    }

    // Stays 0 when a single symbol has no codes; then no bits are consumed.
    std::uint64_t number = 0;
    if (mq != nullptr) {
        number = mq->Decode_IAID(m_coders.contexts);
    } else if (m_coders.plainCodeLength) {
        number = m_coders.bits->Read(*m_coders.plainCodeLength);
    } else if (m_symbols.size() != 1 ||
               m_coders.tables->symbolIds.Has_Codes()) { // the only symbol may need no code
        const JB2_Huffman_Table::Value id = m_coders.tables->symbolIds.Decode(*m_coders.bits);
        if (id.kind != JB2_Huffman_Table::Value::Number) {
            return Fail("Unable to decode symbol id of symbol in text region!");
        }
        number = static_cast<std::uint64_t>(id.number);
    }
    // Also catches an empty symbol list, as even number 0 is out of range there.
    if (number >= m_symbols.size()) return Fail("Unable to access symbol in text region!");
    const JB2_Bitmap& symbol = m_symbols[number]->bitmap;
    instance.bitmap = &symbol;
    // Approximates the cost of drawing by bytes per row. A 32 x 20 symbol costs 64 + 20 * (4 + 4)
    // = 224, and the fixed 64 makes even empty symbols use up the limit.
    if (!m_work.Spend(64 + std::uint64_t{symbol.Height()} * (symbol.Width() / 8 + 4))) {
        return Fail("Too many symbol instances in text region!");
    }

    if (!m_header.refine) return JB2_SUCCESS;
    std::int64_t refined = 0;
    if (mq == nullptr) {
        refined = m_coders.bits->Read(1);
    } else {
        // An out-of-band result becomes -1, which the test below rejects.
        refined = mq->Decode_Integer(m_coders.contexts, JB2_Integer::IARI).value_or(-1);
    }
    if (refined != 0 && refined != 1) return Fail("Unable to decode refine bit of symbol in text region!");
    if (refined == 0) return JB2_SUCCESS;
    instance.bitmap = &m_refined;
    return Refine(symbol);
}

// The four sums start at 0, so Add serves here as a plain read with a range check. The result goes
// to m_refined; `symbol` is just the reference and stays unchanged for later instances.
std::int32_t TextDecoder::Refine(const JB2_Bitmap& symbol) {
    std::int64_t widthDelta = 0, heightDelta = 0, x = 0, y = 0;
    if (!Add(Tables::RDW, JB2_Integer::IARDW, 1, widthDelta)) {
        return Fail("Unable to decode delta width for symbol in text region!");
    }
    if (!Add(Tables::RDH, JB2_Integer::IARDH, 1, heightDelta)) {
        return Fail("Unable to decode delta height for symbol in text region!");
    }
    if (!Add(Tables::RDX, JB2_Integer::IARDX, 1, x)) {
        return Fail("Unable to decode x offset for symbol in text region!");
    }
    if (!Add(Tables::RDY, JB2_Integer::IARDY, 1, y)) {
        return Fail("Unable to decode y offset for symbol in text region!");
    }
    // Computed in 64 bits so that a negative or too large size is seen before the casts to 32 bits
    // below.
    const std::int64_t width = symbol.Width() + widthDelta, height = symbol.Height() + heightDelta;
    if (width < 0 || width > UINT32_MAX) return Fail("Invalid delta width for symbol in text region!");
    if (height < 0 || height > UINT32_MAX) return Fail("Invalid delta height for symbol in text region!");
    // Has to come before m_refined is resized, since a few coded bits can ask for a huge bitmap.
    if (!m_work.Spend(static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height))) {
        return Fail("Too many symbol instances in text region!");
    }

    // Refinement pixels are arithmetic coded even in a Huffman region, where each refinement has
    // its own run of bytes and thus its own decoder. The contexts are still those of m_coders, so
    // they are shared between instances.
    std::optional<JB2_MQ_Decoder> embedded;
    if (m_coders.mq == nullptr) {
        const std::int32_t result = JB2_Huffman_Decode_Refinement_Size(
            m_host, *m_coders.bits, m_coders.tables->tables[Tables::RSIZE], embedded);
        if (result != JB2_SUCCESS) return result;
    }
    m_refined.Reset(static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height));
    // Half the size difference centres the reference, and the shift rounds down: a width delta of
    // -3 gives -2, and with an x offset of 1 the reference is placed at -1.
    JB2_Decode_Refinement(m_host.memory, embedded ? *embedded : *m_coders.mq, m_coders.contexts,
                          {m_header.refinementTemplate, m_header.at}, symbol, (widthDelta >> 1) + x,
                          (heightDelta >> 1) + y, m_refined);
    return JB2_SUCCESS;
}

// S and T name the reference corner, so a right or bottom corner has to be moved back to the upper
// left one. Untransposed, S 29 and T 19 with BottomRight put a 10 x 20 symbol at x 20, y 0.
void TextDecoder::Draw(const Instance& instance) {
    const JB2_Bitmap& symbol = *instance.bitmap;
    const std::int64_t width = symbol.Width(), height = symbol.Height();
    std::int64_t x = m_header.transposed ? instance.t : instance.s;
    std::int64_t y = m_header.transposed ? instance.s : instance.t;
    if (m_header.corner == JB2_Corner::TopRight || m_header.corner == JB2_Corner::BottomRight) x -= width - 1;
    if (m_header.corner == JB2_Corner::BottomLeft || m_header.corner == JB2_Corner::BottomRight)
        y -= height - 1;
    JB2_Bitmap_Combine(m_bitmap, symbol, x, y, m_header.combination);
}

} // namespace

// One table for each Field, FS to RSIZE; a new field needs an entry here and a row in `choices`.
JB2_Text_Tables::JB2_Text_Tables(JB2_Host& host)
    : tables{JB2_Huffman_Table(host), JB2_Huffman_Table(host), JB2_Huffman_Table(host),
             JB2_Huffman_Table(host), JB2_Huffman_Table(host), JB2_Huffman_Table(host),
             JB2_Huffman_Table(host), JB2_Huffman_Table(host)},
      symbolIds(host) {}

std::int32_t JB2_Decode_Text(JB2_Host& host, const JB2_Text_Region_Header& header,
                             const JB2_Vector<JB2_Symbol*>& symbols, JB2_Text_Coders& coders,
                             JB2_Work_Limit& work, JB2_Bitmap& bitmap) {
    return TextDecoder(host, header, symbols, coders, work, bitmap).Decode();
}

// The size code is followed by padding up to a byte boundary, so Align must precede Bytes_Left and
// Position. `bits` then skips the embedded bytes to continue with the next instance. On failure
// `mq` is left as it was.
std::int32_t JB2_Huffman_Decode_Refinement_Size(JB2_Host& host, JB2_Read_Bit_Buffer& bits,
                                                const JB2_Huffman_Table& sizes,
                                                std::optional<JB2_MQ_Decoder>& mq) {
    const JB2_Huffman_Table::Value size = sizes.Decode(bits);
    bits.Align();
    if (size.kind != JB2_Huffman_Table::Value::Number || size.number < 0 ||
        static_cast<std::uint64_t>(size.number) > bits.Bytes_Left()) {
        return host.message.Fail(JB2_ERROR_INVALID_DATA,
                                 "Invalid refinement bitmap data length for text region instance!");
    }
    mq.emplace(bits.Position(), static_cast<std::size_t>(size.number));
    bits.Skip(8 * static_cast<std::uint64_t>(size.number));
    return JB2_SUCCESS;
}

std::int32_t JB2_Decode_Text_Region(JB2_Segment& segment, const JB2_Text_Region_Header& header,
                                    JB2_Work_Limit& work, JB2_Bitmap& bitmap) {
    JB2_Host& host = segment.Host();
    std::uint64_t symbolCount = 0;
    // Dictionaries are decoded and counted first, so that the total can be checked and charged
    // before the symbol list is built. Referred segments without a dictionary are passed over.
    for (const JB2_Segment::Referred& referred : segment.Referred_Segments()) {
        // Without all its dictionaries a region would spell something else.
        if (referred.segment == nullptr) {
            return host.message.Fail(JB2_ERROR_INVALID_DATA,
                                     "Error getting symbol dictionary referred to by region segment!");
        }
        JB2_Symbol_Dictionary* dictionary = referred.segment->Symbol_Dictionary();
        if (dictionary == nullptr) continue;
        if (const std::int32_t result = dictionary->Ensure_Decoded(work); result != JB2_SUCCESS)
            return result;
        symbolCount += dictionary->Exported().size();
    }
    JB2_Vector<JB2_Symbol*> symbols(host.memory);
    // The count has to fit the 32-bit parameter of the symbol ID table. Each symbol costs 16
    // units, so 1000 symbols cost 16000.
    if (symbolCount > UINT32_MAX || !work.Spend(16 * symbolCount)) {
        return host.message.Fail(
            JB2_ERROR_INVALID_DATA,
            "Maximum number of symbols exceeded for text region (implementation limit)!");
    }
    JB2_Collect_Symbols(segment, symbols);

    JB2_Vector<std::uint8_t> data(host.memory);
    if (const std::int32_t result = segment.Get_Rest(header.Length(), data); result != JB2_SUCCESS) {
        return host.message.Fail(result, "Unable to read text region encoded data!");
    }
    // Comes before decoding so that the region can spend what its data earn: 500 bytes add 512000
    // units.
    work.Earn(data.size());

    if (!header.huffman) {
        // Symbol numbers are arithmetic coded here, so the contexts are sized by the code length
        // that the symbol count yields.
        JB2_MQ_Contexts contexts(host.memory, JB2_Symbol_Code_Length(symbols.size()));
        JB2_MQ_Decoder mq(data.data(), data.size());
        JB2_Text_Coders coders{.contexts = contexts, .mq = &mq};
        return JB2_Decode_Text(host, header, symbols, coders, work, bitmap);
    }

    // No symbol code length is needed, as the numbers come from `bits`; the contexts serve
    // refinements.
    JB2_MQ_Contexts contexts(host.memory);
    JB2_Read_Bit_Buffer bits(data.data(), data.size());
    JB2_Text_Tables tables(host);
    // The symbol ID table stands at the start of the data, and `bits` goes on from its end to the
    // instances.
    if (!symbols.empty()) {
        const std::int32_t result = JB2_Huffman_Decode_Symbol_ID_Table(
            host, bits, static_cast<std::uint32_t>(symbols.size()), tables.symbolIds);
        if (result != JB2_SUCCESS) return result;
    }
    // What the Huffman flags may select for each field: standard tables by index, or a user table.
    constexpr int user = JB2_Table_Selection::user, invalid = JB2_Table_Selection::invalid;
    // Each row extracts its selector with shift and mask. Flags of 0x0D give FS selector 1, table
    // 6, and DS selector 3, a user table. RSIZE has a one-bit selector, so its last two entries
    // are out of reach.
    static constexpr struct {
        unsigned shift, mask;
        int tables[4];
    } choices[Tables::FieldCount] = {
        {0, 3, {5, 6, invalid, user}},    {2, 3, {7, 8, 9, user}},
        {4, 3, {10, 11, 12, user}},       {6, 3, {13, 14, invalid, user}},
        {8, 3, {13, 14, invalid, user}},  {10, 3, {13, 14, invalid, user}},
        {12, 3, {13, 14, invalid, user}}, {14, 1, {0, user, invalid, invalid}},
    };
    JB2_Table_Selection selection(segment);
    // Must go in Field order, because user tables are handed out in that order. The fields from
    // RDW on are used by refinement alone, so their selectors are ignored without it.
    for (unsigned field = 0; field < Tables::FieldCount; ++field) {
        if (field >= Tables::RDW && !header.refine) break;
        const int choice =
            choices[field].tables[header.huffmanFlags >> choices[field].shift & choices[field].mask];
        const std::int32_t result = selection.Take(choice, tables.tables[field]);
        if (result == JB2_SUCCESS) continue;
        if (choice == user) {
            return host.message.Fail(result,
                                     "Failure getting user defined huffman table used by text region!");
        }
        host.message.Warn("Invalid huffman table type used in text region segment!");
        return result;
    }
    // `mq` stays null, which is how TextDecoder recognises Huffman coding.
    JB2_Text_Coders coders{.contexts = contexts, .bits = &bits, .tables = &tables};
    return JB2_Decode_Text(host, header, symbols, coders, work, bitmap);
}

} // namespace jbig2
