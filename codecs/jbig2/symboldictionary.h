// Symbols and the dictionaries that hold them (T.88 7.4.2), as both the encoder and the decoder use them.
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/region.h"
#include "codecs/jbig2/segment.h"

namespace jbig2 {

class JB2_Work_Limit;

// Owned by its dictionary; its address never changes.
struct JB2_Symbol {
    // One symbol for a refinement (x and y are its reference offsets), two for an aggregate.
    struct Part {
        JB2_Symbol* symbol;
        std::int32_t x;
        std::int32_t y;
    };

    explicit JB2_Symbol(JB2_Memory& memory) : bitmap(memory), parts(memory) {}

    JB2_Bitmap bitmap;
    std::uint32_t number = UINT32_MAX; // its code in text regions, once the exports are numbered
    std::uint32_t useCount = 0;        // instances, refinements and aggregates that refer to it
    JB2_Vector<Part> parts;
};

// The object behind a segment of type 0, owned by it.
class JB2_Symbol_Dictionary {
public:
    struct Header {
        bool huffman = false;
        bool refinement = false; // SDREFAGG
        std::uint8_t deltaHeightTable = 0;
        std::uint8_t deltaWidthTable = 0;
        std::uint8_t bitmapSizeTable = 0;
        std::uint8_t instanceCountTable = 0;
        bool contextUsed = false;
        bool contextRetained = false;
        std::uint8_t genericTemplate = 0;
        std::uint8_t refinementTemplate = 0;
        JB2_Generic_AT at = JB2_Nominal_AT(0);
        JB2_Refinement_AT refinementAT = JB2_Nominal_Refinement_AT;
        std::uint32_t exportedCount = 0; // SDNUMEXSYMS
        std::uint32_t newCount = 0;      // SDNUMNEWSYMS

        [[nodiscard]] std::uint32_t Length() const;
    };

    explicit JB2_Symbol_Dictionary(JB2_Segment& segment);

    Header header;

    [[nodiscard]] JB2_Segment& Segment() const { return m_segment; }

    // Reads and validates `header` from the segment's data.
    [[nodiscard]] std::int32_t Read_Header();
    [[nodiscard]] std::int32_t Write_Header();

    // Why this dictionary, or one that it refers to, can't be decoded; null when it can.
    [[nodiscard]] const char* Unsupported_Feature() const { return m_unsupported; }

    // The new symbols, in the order in which they are coded.
    [[nodiscard]] const JB2_Vector<JB2_Ptr<JB2_Symbol>>& New_Symbols() const { return m_symbols; }
    JB2_Symbol& New_Symbol(); // appends an empty one
    // SDINSYMS: appends what the referred-to dictionaries export, in order.
    void Collect_Input(JB2_Vector<JB2_Symbol*>& symbols) const;
    // What this dictionary offers to those that refer to it.
    [[nodiscard]] const JB2_Vector<JB2_Symbol*>& Exported() const { return m_exported; }
    [[nodiscard]] std::uint64_t Input_Count() const;
    // SBSYMCODELEN for input and new symbols together.
    [[nodiscard]] unsigned Code_Length() const;

    // The encoder's ways to add symbols. A plain symbol given to a refinement dictionary goes to the
    // dictionary that this one refers to. Plain symbols come in ascending height (else -500).
    [[nodiscard]] std::int32_t Add_Symbol(const JB2_Bitmap_View& bitmap, JB2_Symbol*& symbol);
    [[nodiscard]] std::int32_t Add_Refined_Symbol(const JB2_Bitmap_View& bitmap, JB2_Symbol& reference,
                                                  std::int32_t yOffset, JB2_Symbol*& symbol);
    // The second part lies at (dx, dy) of the first; the bitmap is drawn at once.
    [[nodiscard]] std::int32_t Add_Aggregate(JB2_Symbol& first, JB2_Symbol& second, std::int32_t dx,
                                             std::int32_t dy, JB2_Symbol*& symbol);
    // Exports every input and new symbol and numbers the new ones. -500 for a symbol that nothing uses.
    [[nodiscard]] std::int32_t Number_Exports();
    // Drops the new symbols that nothing uses.
    void Prune();

    // Decodes the dictionary and those that it refers to, unless that is done.
    [[nodiscard]] std::int32_t Ensure_Decoded(JB2_Work_Limit& work);

private:
    [[nodiscard]] const char* Context_Feature() const;

    JB2_Segment& m_segment;
    JB2_Vector<JB2_Ptr<JB2_Symbol>> m_symbols;
    JB2_Vector<JB2_Symbol*> m_exported;
    const char* m_unsupported = nullptr;
    bool m_coded = false;
};

// Appends the symbols that a text region or dictionary can use: what the dictionaries it refers to export, in
// order.
void JB2_Collect_Symbols(const JB2_Segment& segment, JB2_Vector<JB2_Symbol*>& symbols);

// Bits of the symbol numbers of `count` symbols: ceil(log2(count)), 0 for none or one.
unsigned JB2_Symbol_Code_Length(std::uint64_t count);

} // namespace jbig2
