/*
 * Decodes the data of a symbol dictionary: the new symbols, in classes of equal height, then run
 * lengths that say which symbols are exported. JB2_Decode_Symbols fetches the data, sets limits in
 * proportion to them and hands over to a SymbolDecoder, whose Decode goes through the classes.
 * Integers come through Next, which hides whether the data are Huffman or arithmetic-coded, while
 * pixels take a path chosen by the huffman and refinement flags. Each finished symbol joins
 * m_available, from which later refinements and aggregates pick by number, so the order of that
 * list matters.
 */
#include "codecs/jbig2/symboldecoder.h"

#include <array>
#include <cstring>
#include <optional>

#include "codecs/jbig2/contextdecoder.h"
#include "codecs/jbig2/huffman.h"
#include "codecs/jbig2/mmrdecoder.h"
#include "codecs/jbig2/textdecoder.h"

namespace jbig2 {

namespace {

// Decodes one dictionary, once. m_mq and m_bits both start at the first byte behind the header,
// and the huffman flag decides which one is read. The data belong to the caller and must last
// until Decode returns.
class SymbolDecoder {
public:
    SymbolDecoder(JB2_Symbol_Dictionary& dictionary, JB2_Work_Limit& work,
                  const JB2_Vector<std::uint8_t>& data, unsigned codeLength)
        : m_host(dictionary.Segment().Host()), m_dictionary(dictionary), m_header(dictionary.header),
          m_work(work), m_codeLength(codeLength), m_contexts(m_host.memory, codeLength),
          m_mq(data.data(), data.size()),
          m_bits(data.data(), data.size()), m_tables{JB2_Huffman_Table(m_host), JB2_Huffman_Table(m_host),
                                                     JB2_Huffman_Table(m_host), JB2_Huffman_Table(m_host)},
          m_textTables(m_host), m_available(m_host.memory) {}

    std::int32_t Decode(JB2_Vector<JB2_Symbol*>& exported);

private:
    // In the order in which user tables are assigned.
    enum Field { DeltaHeight, DeltaWidth, BitmapSize, InstanceCount, FieldCount };

    std::int32_t Choose_Tables();
    std::int32_t Decode_Height_Class(std::int64_t height);
    std::int32_t Decode_Symbol(JB2_Symbol& symbol);
    std::int32_t Decode_Refinement(JB2_Symbol& symbol);
    std::int32_t Decode_Aggregate(JB2_Symbol& symbol, std::uint32_t instances);
    std::int32_t Decode_Collective_Bitmap(std::size_t firstSymbol, std::uint32_t totalWidth,
                                          std::uint32_t height);
    std::int32_t Decode_Exports(JB2_Vector<JB2_Symbol*>& exported);

    // Nothing for the out-of-band value; `valid` turns false for a code that doesn't exist.
    std::optional<std::int64_t> Next(const JB2_Huffman_Table& table, JB2_Integer procedure, bool& valid);
    std::int32_t Fail(const char* text) { return m_host.message.Fail(JB2_ERROR_INVALID_DATA, "%s", text); }

    JB2_Host& m_host;
    JB2_Symbol_Dictionary& m_dictionary;
    const JB2_Symbol_Dictionary::Header& m_header;
    JB2_Work_Limit& m_work;
    // Derived from the inputs plus newCount, not from the symbols decoded so far, so a symbol
    // number takes the same count of bits all through the data.
    unsigned m_codeLength;
    JB2_MQ_Contexts m_contexts;
    JB2_MQ_Decoder m_mq;
    JB2_Read_Bit_Buffer m_bits;
    std::array<JB2_Huffman_Table, FieldCount> m_tables;
    JB2_Text_Tables m_textTables;        // of aggregates and refinements
    JB2_Vector<JB2_Symbol*> m_available; // the input symbols, then the new ones so far
};

std::optional<std::int64_t> SymbolDecoder::Next(const JB2_Huffman_Table& table, JB2_Integer procedure,
                                                bool& valid) {
    if (!m_header.huffman) return m_mq.Decode_Integer(m_contexts, procedure);
    const JB2_Huffman_Table::Value value = table.Decode(m_bits);
    // An invalid code also ends in nullopt below, so a caller for whom an empty result is a normal
    // end must look at `valid` first.
    if (value.kind == JB2_Huffman_Table::Value::Invalid) valid = false;
    if (value.kind != JB2_Huffman_Table::Value::Number) return std::nullopt;
    return value.number;
}

std::int32_t SymbolDecoder::Choose_Tables() {
    constexpr int user = JB2_Table_Selection::user, invalid = JB2_Table_Selection::invalid;
    // Table numbers count from 0: 3 is Table B.4 of T.88. A deltaWidthTable of 1 thus picks B.3,
    // and 3 picks the next user table. Read_Header has already refused the value 2 for Huffman
    // data.
    const int heights[4] = {3, 4, invalid, user}, widths[4] = {1, 2, invalid, user}, counts[2] = {0, user};
    const int choices[FieldCount] = {heights[m_header.deltaHeightTable], widths[m_header.deltaWidthTable],
                                     counts[m_header.bitmapSizeTable], counts[m_header.instanceCountTable]};
    JB2_Table_Selection selection(m_dictionary.Segment());
    for (unsigned field = 0; field < FieldCount; ++field) {
        if (field == InstanceCount && !m_header.refinement) break;
        const std::int32_t result = selection.Take(choices[field], m_tables[field]);
        if (result == JB2_SUCCESS) continue;
        if (choices[field] == user) {
            return m_host.message.Fail(
                result, "Failure getting user defined huffman table used by symbol dictionary!");
        }
        m_host.message.Warn("Invalid huffman table type used in symbol dictionary!");
        return result;
    }
    if (!m_header.refinement) return JB2_SUCCESS;
    // T.88 Table 17.
    static constexpr unsigned standard[JB2_Text_Tables::FieldCount] = {5, 7, 10, 14, 14, 14, 14, 0};
    for (unsigned field = 0; field < JB2_Text_Tables::FieldCount; ++field) {
        const std::int32_t result = m_textTables.tables[field].Set_Standard(standard[field]);
        if (result != JB2_SUCCESS) return result;
    }
    return JB2_SUCCESS;
}

std::int32_t SymbolDecoder::Decode(JB2_Vector<JB2_Symbol*>& exported) {
    m_dictionary.Collect_Input(m_available);
    if (m_header.huffman) {
        if (const std::int32_t result = Choose_Tables(); result != JB2_SUCCESS) return result;
    }
    std::int64_t height = 0;
    while (m_dictionary.New_Symbols().size() < m_header.newCount) {
        bool valid = true;
        const auto delta = Next(m_tables[DeltaHeight], JB2_Integer::IADH, valid);
        if (!delta) return Fail("Unable to decode height class delta height for dictionary symbol!");
        // Heights add up over the classes: deltas of 12 and 3 give heights of 12 and 15. The sum
        // is kept in 64 bits so that it can be checked before it is cast to 32.
        height += *delta;
        if (height < 0 || height > UINT32_MAX)
            return Fail("Invalid height class delta height for dictionary symbol!");
        // Also stops data that hold nothing but empty classes.
        if (!m_work.Spend(64))
            return Fail("Unable to decode height class delta height for dictionary symbol!");
        if (const std::int32_t result = Decode_Height_Class(height); result != JB2_SUCCESS) return result;
    }
    return Decode_Exports(exported);
}

// Reads widths until the out-of-band value. The width starts at 0 in each class and adds up:
// deltas of 10, 2 and -1 give symbols 10, 12 and 11 wide and a totalWidth of 33, the row length of
// the collective bitmap.
std::int32_t SymbolDecoder::Decode_Height_Class(std::int64_t height) {
    const std::size_t first = m_dictionary.New_Symbols().size();
    std::int64_t width = 0;
    std::uint64_t totalWidth = 0;
    while (true) {
        bool valid = true;
        const auto delta = Next(m_tables[DeltaWidth], JB2_Integer::IADW, valid);
        if (!valid) return Fail("Unable to decode delta width for dictionary symbol!");
        if (!delta) break;
        // After the last new symbol the out-of-band value is still due. A number in its place is
        // dropped, and decoding goes on as though the class had ended.
        if (m_dictionary.New_Symbols().size() == m_header.newCount) {
            m_host.message.Send(JB2_SEVERITY_WARNING, "OOB signal at end of last height class is missing!");
            m_host.message.Warn("Attempting to continue decoding!");
            break;
        }
        width += *delta;
        // A negative width wraps here, but the next line refuses it before totalWidth is used.
        totalWidth += static_cast<std::uint64_t>(width);
        if (width < 0 || width > UINT32_MAX || totalWidth > UINT32_MAX) {
            return Fail("Invalid delta width for dictionary symbol!");
        }
        if (!m_work.Spend(static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height) + 8)) {
            return Fail("Unable to decode bitmap for dictionary symbol!");
        }
        JB2_Symbol& symbol = m_dictionary.New_Symbol();
        symbol.bitmap.Reset(static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height));
        if (const std::int32_t result = Decode_Symbol(symbol); result != JB2_SUCCESS) {
            return m_host.message.Fail(result, "Unable to decode bitmap for dictionary symbol!");
        }
        // Added after decoding, so a symbol can't refer to itself. The pointer stays good while
        // the dictionary grows, because New_Symbol allocates each symbol separately.
        m_available.push_back(&symbol);
    }
    if (!m_header.huffman || m_header.refinement) return JB2_SUCCESS;
    return Decode_Collective_Bitmap(first, static_cast<std::uint32_t>(totalWidth),
                                    static_cast<std::uint32_t>(height));
}

std::int32_t SymbolDecoder::Decode_Symbol(JB2_Symbol& symbol) {
    if (!m_header.refinement) {
        if (m_header.huffman) return JB2_SUCCESS; // its pixels come with the height class
        JB2_Decode_Generic(m_mq, m_contexts, {.genericTemplate = m_header.genericTemplate, .at = m_header.at},
                           symbol.bitmap);
        return JB2_SUCCESS;
    }
    bool valid = true;
    const std::int64_t instances = Next(m_tables[InstanceCount], JB2_Integer::IAAI, valid).value_or(-1);
    if (instances < 0 || instances > UINT32_MAX) {
        return Fail("Invalid number of symbol instances in aggregation in symbol dictionary!");
    }
    // A single instance is coded as a bare refinement without the other text fields; other counts,
    // 0 included, go to the text decoder.
    if (instances == 1) return Decode_Refinement(symbol);
    return Decode_Aggregate(symbol, static_cast<std::uint32_t>(instances));
}

std::int32_t SymbolDecoder::Decode_Refinement(JB2_Symbol& symbol) {
    const std::uint32_t number = m_header.huffman ? m_bits.Read(m_codeLength) : m_mq.Decode_IAID(m_contexts);
    bool valid = true;
    const auto x = Next(m_textTables.tables[JB2_Text_Tables::RDX], JB2_Integer::IARDX, valid);
    const auto y = Next(m_textTables.tables[JB2_Text_Tables::RDY], JB2_Integer::IARDY, valid);
    // A code can exceed the list: with 5 symbols in all it has 3 bits and reaches 7, and 4 is out
    // of range until the fifth symbol is there. No message is sent here because
    // Decode_Height_Class reports the failure.
    if (number >= m_available.size() || !x || !y) return JB2_ERROR_INVALID_DATA;

    std::optional<JB2_MQ_Decoder> embedded;
    // In Huffman data the refinement pixels are arithmetic-coded in a block of their own, whose
    // size comes first; `embedded` reads that block. Otherwise m_mq just goes on.
    if (m_header.huffman) {
        const std::int32_t result = JB2_Huffman_Decode_Refinement_Size(
            m_host, m_bits, m_textTables.tables[JB2_Text_Tables::RSIZE], embedded);
        if (result != JB2_SUCCESS) return result;
    }
    JB2_Decode_Refinement(m_host.memory, embedded ? *embedded : m_mq, m_contexts,
                          {m_header.refinementTemplate, m_header.refinementAT}, m_available[number]->bitmap,
                          *x, *y, symbol.bitmap);
    return JB2_SUCCESS;
}

// Decodes a small text region whose bitmap is the new symbol and whose symbols are those in
// m_available. The instance count comes straight from the data, so m_work goes along to bound the
// effort.
std::int32_t SymbolDecoder::Decode_Aggregate(JB2_Symbol& symbol, std::uint32_t instances) {
    // T.88 Table 17; everything else is as a new header has it.
    JB2_Text_Region_Header header;
    header.huffman = m_header.huffman;
    header.refine = true;
    header.refinementTemplate = m_header.refinementTemplate;
    header.at = m_header.refinementAT;
    header.instances = instances;
    JB2_Text_Coders coders{.contexts = m_contexts};
    if (m_header.huffman) {
        coders.bits = &m_bits;
        coders.tables = &m_textTables;
        coders.plainCodeLength = m_codeLength;
    } else {
        coders.mq = &m_mq;
    }
    const std::int32_t result = JB2_Decode_Text(m_host, header, m_available, coders, m_work, symbol.bitmap);
    return result == JB2_SUCCESS ? result : m_host.message.Fail(result, "Failure decoding aggregate symbol!");
}

std::int32_t SymbolDecoder::Decode_Collective_Bitmap(std::size_t firstSymbol, std::uint32_t totalWidth,
                                                     std::uint32_t height) {
    // The size is read before aligning, because the bitmap starts at the next whole byte. A size
    // of 0 means uncompressed rows: 33 pixels take 5 bytes, so a class of height 20 takes 100.
    const JB2_Huffman_Table::Value size = m_tables[BitmapSize].Decode(m_bits);
    m_bits.Align();
    const std::uint64_t rowBytes = (std::uint64_t{totalWidth} + 7) / 8;
    const bool compressed = size.kind == JB2_Huffman_Table::Value::Number && size.number != 0;
    // A negative size becomes huge in the cast and fails the check on Bytes_Left. The product
    // can't overflow: rowBytes is at most 2^29 and height is below 2^32.
    const std::uint64_t bytes = compressed ? static_cast<std::uint64_t>(size.number) : rowBytes * height;
    if (size.kind != JB2_Huffman_Table::Value::Number || bytes > m_bits.Bytes_Left()) {
        return Fail("Invalid collective bitmap data length for text region instance!");
    }

    JB2_Bitmap line(m_host.memory, totalWidth, 1);
    const std::uint8_t* data = m_bits.Position();
    JB2_MMR_Decoder mmr(m_host.memory, totalWidth, data, bytes);
    const std::uint32_t rows = totalWidth > 0 ? height : 0; // an empty class may have any height
    for (std::uint32_t y = 0; y < rows; ++y) {
        if (!compressed) {
            std::memcpy(line.Row(0), data + y * rowBytes, rowBytes);
        } else if (const std::int32_t result = mmr.Decode_Line(line.Row(0)); result != JB2_SUCCESS) {
            m_host.message.Warn("Error rendering collective bitmap buffer!");
            return result;
        }
        std::int64_t x = 0;
        for (std::size_t i = firstSymbol; i < m_dictionary.New_Symbols().size(); ++i) {
            JB2_Bitmap& bitmap = m_dictionary.New_Symbols()[i]->bitmap;
            // Cuts each symbol's part out of the row: with widths of 10, 12 and 11, the parts
            // start at 0, 10 and 22.
            JB2_Line_Combine(bitmap.Row(y), line.Row(0), bitmap.Width(), -x, JB2_Operator::Replace);
            x += bitmap.Width();
        }
    }
    // Skips by the coded size, not by what the MMR decoder has used, so the next class starts in
    // the right place even when the two differ.
    m_bits.Skip(8 * bytes);
    return JB2_SUCCESS;
}

std::int32_t SymbolDecoder::Decode_Exports(JB2_Vector<JB2_Symbol*>& exported) {
    constexpr const char* failure = "Unable to decode exported symbol bits for dictionary symbol!";
    JB2_Huffman_Table runs(m_host);
    if (const std::int32_t result = runs.Set_Standard(0); result != JB2_SUCCESS) return result;
    bool exporting = false;
    // Runs alternate, starting with symbols held back: with 5 symbols, runs of 2 and 3 export the
    // last three, and exporting all of them takes runs of 0 and 5.
    for (std::size_t at = 0; at < m_available.size(); exporting = !exporting) {
        bool valid = true;
        const std::int64_t run = Next(runs, JB2_Integer::IAEX, valid).value_or(-1);
        // A run of 0 moves nothing on, so each run costs work; otherwise a long string of zeros
        // would be free.
        if (run < 0 || static_cast<std::uint64_t>(run) > m_available.size() - at || !m_work.Spend(64)) {
            return Fail(failure);
        }
        for (std::int64_t i = 0; i < run; ++i, ++at) {
            if (exporting && exported.size() < m_header.exportedCount) exported.push_back(m_available[at]);
        }
    }
    return JB2_SUCCESS;
}

} // namespace

std::int32_t JB2_Decode_Symbols(JB2_Symbol_Dictionary& dictionary, JB2_Vector<JB2_Symbol*>& exported,
                                JB2_Work_Limit& work) {
    JB2_Host& host = dictionary.Segment().Host();
    JB2_Vector<std::uint8_t> data(host.memory);
    if (const std::int32_t result = dictionary.Segment().Get_Rest(dictionary.header.Length(), data);
        result != JB2_SUCCESS) {
        return host.message.Fail(result, "Unable to read symbol dictionary encoded data!");
    }
    work.Earn(data.size());

    // Each symbol takes some of the data. This keeps the code length, and with it the contexts, near what is
    // there.
    const std::uint64_t inputs = dictionary.Input_Count(), total = inputs + dictionary.header.newCount;
    // 100 bytes of data allow 1024 + 6400 = 7424 new symbols. The inputs are paid for because
    // Collect_Input copies them all into a list for this dictionary.
    if (dictionary.header.newCount > 1024 + 64 * std::uint64_t{data.size()} || !work.Spend(16 * inputs)) {
        return host.message.Fail(JB2_ERROR_INVALID_DATA, "Unable to get dictionary symbol!");
    }
    return SymbolDecoder(dictionary, work, data, JB2_Symbol_Code_Length(total)).Decode(exported);
}

} // namespace jbig2
