/*
 * Holds the symbols of one dictionary segment, for reading and for writing. To read, Read_Header
 * fills `header` and Ensure_Decoded fills the symbols and exports, those of referred-to
 * dictionaries first. To write, the Add methods collect symbols and count the uses as parts, Prune
 * drops the unused ones, Number_Exports then sets the numbers and the header's counts, and
 * Write_Header stores them. Symbol numbers follow from the order of the lists: inputs in the order
 * of reference, then the dictionary's own.
 */
#include "codecs/jbig2/symboldictionary.h"

#include <algorithm>
#include <bit>

#include "codecs/jbig2/symboldecoder.h"
#include "codecs/jbig2/worklimit.h"

namespace jbig2 {

// The bits needed for the numbers 0 to count - 1: 5 symbols take 3 bits, 4 take 2, and a single
// symbol takes none. The check on 2 also keeps count - 1 from wrapping at 0.
unsigned JB2_Symbol_Code_Length(std::uint64_t count) {
    return count < 2 ? 0 : static_cast<unsigned>(std::bit_width(count - 1));
}

// The symbol data start at this offset, so the conditions must be the same as in Read_Header and
// Write_Header. Two bytes of flags and two counts make 10; refinement template 0 adds 4 for its
// two pixels.
std::uint32_t JB2_Symbol_Dictionary::Header::Length() const {
    const std::uint32_t generic = huffman ? 0 : 2 * JB2_AT_Count(genericTemplate);
    return 2 + generic + (refinement && refinementTemplate == 0 ? 4 : 0) + 8;
}

JB2_Symbol_Dictionary::JB2_Symbol_Dictionary(JB2_Segment& segment)
    : m_segment(segment), m_symbols(segment.Host().memory), m_exported(segment.Host().memory) {}

std::int32_t JB2_Symbol_Dictionary::Read_Header() {
    JB2_Message& message = m_segment.Host().message;
    std::uint16_t flags = 0;
    if (const std::int32_t result = m_segment.Get(0, flags); result != JB2_SUCCESS) {
        return message.Fail(result, "Symbol dictionary header - unable to read flags!");
    }
    if (flags & 0xE000) message.Warn("Bits 15-13 in symbol dictionary flags field are not 0!");
    header.huffman = flags & 1;
    header.refinement = flags & 2;
    header.deltaHeightTable = flags >> 2 & 3;
    header.deltaWidthTable = flags >> 4 & 3;
    header.bitmapSizeTable = flags >> 6 & 1;
    header.instanceCountTable = flags >> 7 & 1;
    header.contextUsed = flags >> 8 & 1;
    header.contextRetained = flags >> 9 & 1;
    header.genericTemplate = flags >> 10 & 3;
    header.refinementTemplate = flags >> 12 & 1;
    // Selection 2 has no table, so Choose_Tables could do nothing with it. In arithmetic-coded
    // data the field isn't used and is set to 0 below.
    if (header.huffman && header.deltaHeightTable == 2) {
        return message.Fail(JB2_ERROR_INVALID_HEADER,
                            "Symbol dictionary header - invalid SDHUFFDH value of 2!");
    }
    if (header.huffman && header.deltaWidthTable == 2) {
        return message.Fail(JB2_ERROR_INVALID_HEADER,
                            "Symbol dictionary header - invalid SDHUFFWH value of 2!");
    }

    std::uint64_t offset = 2;
    const auto readPixels = [&](auto& pixels, unsigned count, const char* xFailure, const char* yFailure) {
        for (unsigned i = 0; i < count; ++i) {
            std::uint8_t x = 0, y = 0;
            if (const std::int32_t result = m_segment.Get(offset++, x); result != JB2_SUCCESS) {
                return message.Fail(result, "%s", xFailure);
            }
            if (const std::int32_t result = m_segment.Get(offset++, y); result != JB2_SUCCESS) {
                return message.Fail(result, "%s", yFailure);
            }
            pixels[i] = {static_cast<std::int8_t>(x), static_cast<std::int8_t>(y)};
        }
        return std::int32_t{JB2_SUCCESS};
    };
    header.at = JB2_Nominal_AT(header.genericTemplate);
    if (!header.huffman) {
        const std::int32_t result = readPixels(header.at, JB2_AT_Count(header.genericTemplate),
                                               "Symbol dictionary header - unable to read SDATX field!",
                                               "Symbol dictionary header - unable to read SDATY field!");
        if (result != JB2_SUCCESS) return result;
    }
    header.refinementAT = JB2_Nominal_Refinement_AT;
    if (header.refinement && header.refinementTemplate == 0) {
        const std::int32_t result =
            readPixels(header.refinementAT, 2, "Symbol dictionary header - unable to read SDRATX field!",
                       "Symbol dictionary header - unable to read SDRATY field!");
        if (result != JB2_SUCCESS) return result;
    }
    if (const std::int32_t result = m_segment.Get(offset, header.exportedCount); result != JB2_SUCCESS) {
        return message.Fail(result, "Symbol dictionary header - unable to read number of exported symbols!");
    }
    if (const std::int32_t result = m_segment.Get(offset + 4, header.newCount); result != JB2_SUCCESS) {
        return message.Fail(result, "Symbol dictionary header - unable to read number of new symbols!");
    }

    // Stray values are cleared with a warning instead of failing the segment. This leaves Length
    // unchanged, because Length ignores the two templates in just the cases where they are
    // cleared.
    const auto mustBeZero = [&](bool applies, auto& field, const char* name) {
        if (!applies || !field) return;
        message.Warn("Symbol dictionary header - %s must be 0!", name);
        field = 0;
    };
    mustBeZero(header.huffman, header.genericTemplate, "SDTEMPLATE");
    mustBeZero(header.huffman && !header.refinement, header.contextUsed, "Coding context used");
    mustBeZero(header.huffman && !header.refinement, header.contextRetained, "Coding context retained");
    mustBeZero(!header.huffman, header.deltaWidthTable, "SDHUFFDW");
    mustBeZero(!header.huffman, header.deltaHeightTable, "SDHUFFDH");
    mustBeZero(!header.huffman, header.bitmapSizeTable, "SDHUFFBMSIZE");
    mustBeZero(!header.refinement, header.refinementTemplate, "SDRTEMPLATE");
    mustBeZero(!header.huffman || !header.refinement, header.instanceCountTable, "SDRHUFFAGGINST");

    // An unsupported feature doesn't fail the header; it is noted in m_unsupported. The note is
    // taken over from the dictionaries referred to, and as these have taken over theirs, a whole
    // chain is covered, provided that the earlier headers are read first.
    m_unsupported = Context_Feature();
    for (const JB2_Segment::Referred& referred : m_segment.Referred_Segments()) {
        if (m_unsupported != nullptr) break;
        if (referred.segment == nullptr || referred.segment->Symbol_Dictionary() == nullptr) continue;
        m_unsupported = referred.segment->Symbol_Dictionary()->m_unsupported;
    }
    return JB2_SUCCESS;
}

const char* JB2_Symbol_Dictionary::Context_Feature() const {
    if (header.contextUsed) return "Context reuse in symbol dictionary not yet supported!";
    if (header.contextRetained) return "Context retention in symbol dictionary not yet supported!";
    return nullptr;
}

std::int32_t JB2_Symbol_Dictionary::Write_Header() {
    JB2_Message& message = m_segment.Host().message;
    if (const char* feature = Context_Feature()) {
        message.Warn("%s", feature);
        message.Send(JB2_SEVERITY_ERROR, "Failure writing symbol dictionary header!");
        return message.Fail(JB2_ERROR_UNSUPPORTED, "Symbol dictionary contains unsupported features!");
    }
    const unsigned flags = (header.huffman ? 1u : 0u) | (header.refinement ? 2u : 0u) |
                           unsigned{header.deltaHeightTable} << 2 | unsigned{header.deltaWidthTable} << 4 |
                           unsigned{header.bitmapSizeTable} << 6 | unsigned{header.instanceCountTable} << 7 |
                           unsigned{header.genericTemplate} << 10 | unsigned{header.refinementTemplate} << 12;
    std::uint64_t offset = 0;
    std::int32_t result = JB2_SUCCESS;
    // Once a store fails, later calls do nothing, so the first error is the one reported and
    // returned. The type of `value` sets the width of the field, which is why the callers cast.
    const auto put = [&](auto value, const char* field) {
        if (result != JB2_SUCCESS) return;
        result = m_segment.Put(offset, value);
        offset += sizeof value;
        if (result != JB2_SUCCESS)
            message.Fail(result, "Symbol dictionary header - unable to store %s!", field);
    };
    put(static_cast<std::uint16_t>(flags), "flags");
    for (unsigned i = 0; !header.huffman && i < JB2_AT_Count(header.genericTemplate); ++i) {
        put(static_cast<std::uint8_t>(header.at[i].x), "SDATX field");
        put(static_cast<std::uint8_t>(header.at[i].y), "SDATY field");
    }
    if (header.refinement && header.refinementTemplate == 0) {
        for (const JB2_AT_Pixel& pixel : header.refinementAT) {
            put(static_cast<std::uint8_t>(pixel.x), "SDRATX field");
            put(static_cast<std::uint8_t>(pixel.y), "SDRATY field");
        }
    }
    put(header.exportedCount, "number of exported symbols");
    put(header.newCount, "number of new symbols");
    return result;
}

// Each symbol is allocated on its own, so references to it and the pointers in parts and export
// lists hold while m_symbols grows.
JB2_Symbol& JB2_Symbol_Dictionary::New_Symbol() {
    m_symbols.push_back(JB2_New<JB2_Symbol>(m_segment.Host().memory, m_segment.Host().memory));
    return *m_symbols.back();
}

// Counts what JB2_Collect_Symbols would gather, by the same filter. The exports must be there
// already, from decoding or Number_Exports; before that they count as none.
std::uint64_t JB2_Symbol_Dictionary::Input_Count() const {
    std::uint64_t count = 0;
    for (const JB2_Segment::Referred& referred : m_segment.Referred_Segments()) {
        if (referred.segment == nullptr || referred.segment->Symbol_Dictionary() == nullptr) continue;
        count += referred.segment->Symbol_Dictionary()->Exported().size();
    }
    return count;
}

void JB2_Symbol_Dictionary::Collect_Input(JB2_Vector<JB2_Symbol*>& symbols) const {
    JB2_Collect_Symbols(m_segment, symbols);
}

// The order gives the symbol numbers: dictionaries in the order of reference, each in its order of
// export. One that is referred to twice goes in twice.
void JB2_Collect_Symbols(const JB2_Segment& segment, JB2_Vector<JB2_Symbol*>& symbols) {
    for (const JB2_Segment::Referred& referred : segment.Referred_Segments()) {
        if (referred.segment == nullptr || referred.segment->Symbol_Dictionary() == nullptr) continue;
        const auto& exported = referred.segment->Symbol_Dictionary()->Exported();
        symbols.insert(symbols.end(), exported.begin(), exported.end());
    }
}

// The result changes as symbols are added or pruned, so it holds for coding once the list is
// final.
unsigned JB2_Symbol_Dictionary::Code_Length() const {
    return JB2_Symbol_Code_Length(Input_Count() + m_symbols.size());
}

std::int32_t JB2_Symbol_Dictionary::Add_Symbol(const JB2_Bitmap_View& bitmap, JB2_Symbol*& symbol) {
    // A refining dictionary takes no plain symbols itself; it passes them to the first dictionary
    // it refers to, and without one the call fails.
    if (header.refinement) {
        for (const JB2_Segment::Referred& referred : m_segment.Referred_Segments()) {
            JB2_Symbol_Dictionary* dictionary = referred.segment->Symbol_Dictionary();
            if (dictionary != nullptr) return dictionary->Add_Symbol(bitmap, symbol);
        }
        return JB2_ERROR_INTERNAL;
    }
    // Plain symbols must arrive in order of height: after 10 and 12, another 12 is accepted but 11
    // is not.
    if (!m_symbols.empty() && bitmap.height < m_symbols.back()->bitmap.Height()) return JB2_ERROR_INTERNAL;
    symbol = &New_Symbol();
    symbol->bitmap.Copy(bitmap);
    return JB2_SUCCESS;
}

std::int32_t JB2_Symbol_Dictionary::Add_Refined_Symbol(const JB2_Bitmap_View& bitmap, JB2_Symbol& reference,
                                                       std::int32_t yOffset, JB2_Symbol*& symbol) {
    symbol = &New_Symbol();
    symbol->bitmap.Copy(bitmap);
    symbol->parts.push_back({&reference, 0, yOffset});
    // Use as a reference counts too, and keeps Prune from removing a symbol that others are built
    // on.
    ++reference.useCount;
    return JB2_SUCCESS;
}

std::int32_t JB2_Symbol_Dictionary::Add_Aggregate(JB2_Symbol& first, JB2_Symbol& second, std::int32_t dx,
                                                  std::int32_t dy, JB2_Symbol*& symbol) {
    // The first part stays at y = 0, so the second can't start above it.
    if (dy < 0) return JB2_ERROR_INTERNAL;
    symbol = &New_Symbol();
    // The parts are moved so that the leftmost is at 0: a dx of -3 puts the first at x = 3 and the
    // second at 0. With widths of 10 and 8 the aggregate is then 13 wide.
    symbol->parts.push_back({&first, std::max(0, -dx), 0});
    symbol->parts.push_back({&second, std::max(0, dx), dy});
    std::int64_t width = 0, height = 0;
    for (const JB2_Symbol::Part& part : symbol->parts) {
        width = std::max(width, std::int64_t{part.x} + part.symbol->bitmap.Width());
        height = std::max(height, std::int64_t{part.y} + part.symbol->bitmap.Height());
        ++part.symbol->useCount;
    }
    symbol->bitmap.Reset(static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height));
    for (const JB2_Symbol::Part& part : symbol->parts) {
        const JB2_Bitmap& bitmap = part.symbol->bitmap;
        for (std::uint32_t y = 0; y < bitmap.Height(); ++y) {
            JB2_Line_Combine(symbol->bitmap.Row(static_cast<std::uint32_t>(part.y) + y), bitmap.Row(y),
                             bitmap.Width(), part.x, JB2_Operator::Or);
        }
    }
    return JB2_SUCCESS;
}

std::int32_t JB2_Symbol_Dictionary::Number_Exports() {
    // The export lists of the inputs must be filled before they are collected. An exportedCount
    // other than 0 marks a dictionary as numbered, so it isn't done again.
    for (const JB2_Segment::Referred& referred : m_segment.Referred_Segments()) {
        JB2_Symbol_Dictionary* dictionary = referred.segment->Symbol_Dictionary();
        if (dictionary == nullptr || dictionary->header.exportedCount != 0) continue;
        if (const std::int32_t result = dictionary->Number_Exports(); result != JB2_SUCCESS) return result;
    }
    m_exported.clear();
    Collect_Input(m_exported);
    for (const auto& symbol : m_symbols) {
        // Prune must have run, or an unused symbol ends the numbering here.
        if (symbol->useCount == 0) {
            return m_segment.Host().message.Fail(JB2_ERROR_INTERNAL,
                                                 "Failure export symbols, symbol not used in text !");
        }
        // With 40 inputs and 3 symbols of its own, the dictionary numbers these 40 to 42, and
        // newCount is 3 and exportedCount 43. The inputs are exported again in front, so with one
        // input dictionary their numbers hold here too.
        symbol->number = static_cast<std::uint32_t>(m_exported.size());
        m_exported.push_back(symbol.get());
    }
    header.newCount = static_cast<std::uint32_t>(m_symbols.size());
    header.exportedCount = static_cast<std::uint32_t>(m_exported.size());
    return JB2_SUCCESS;
}

// Frees the symbols, so pointers to unused ones are dead afterwards. The others move up in the
// list, which is why numbers are given later.
void JB2_Symbol_Dictionary::Prune() {
    std::erase_if(m_symbols, [](const auto& symbol) { return symbol->useCount == 0; });
}

std::int32_t JB2_Symbol_Dictionary::Ensure_Decoded(JB2_Work_Limit& work) {
    // Dictionaries may refer to each other in long chains, so they wait on a stack of our own. They refer to
    // earlier segments only, which rules out circles.
    struct Waiting {
        JB2_Symbol_Dictionary* dictionary;
        std::size_t next; // the referred-to segment to look at
    };
    JB2_Vector<Waiting> stack(m_segment.Host().memory);
    stack.push_back({this, 0});
    while (!stack.empty()) {
        Waiting& top = stack.back();
        JB2_Symbol_Dictionary& dictionary = *top.dictionary;
        const auto& referred = dictionary.m_segment.Referred_Segments();
        if (dictionary.m_coded) {
            stack.pop_back();
        } else if (top.next < referred.size()) {
            // `next` is advanced before the push below, which may move the entries of the stack
            // and leave `top` dangling.
            const JB2_Segment* segment = referred[top.next++].segment;
            // A missing segment fails here, since without its symbols the numbers of those after
            // it could shift.
            if (segment == nullptr) {
                return m_segment.Host().message.Fail(JB2_ERROR_INVALID_DATA,
                                                     "Unable to get dictionary symbol!");
            }
            if (segment->Symbol_Dictionary() != nullptr) {
                stack.push_back({segment->Symbol_Dictionary(), 0});
            }
        } else {
            // Clears what a failed earlier attempt may have left; m_coded is set on success only.
            // If C refers to B and B to A, the stack grows to C, B, A, and they are decoded as A,
            // B, C.
            dictionary.m_symbols.clear();
            dictionary.m_exported.clear();
            const std::int32_t result = JB2_Decode_Symbols(dictionary, dictionary.m_exported, work);
            if (result != JB2_SUCCESS) return result;
            dictionary.m_coded = true;
        }
    }
    return JB2_SUCCESS;
}

} // namespace jbig2
