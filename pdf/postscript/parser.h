// Runs the part of PostScript that builds a font dictionary.
#pragma once

#include "pdf/core/object.h"
#include "pdf/postscript/scanner.h"

#include <span>
#include <string_view>
#include <vector>

namespace PS {

// Type 1 font programs, with their encrypted part already decrypted. What they build becomes PDF objects; a
// procedure becomes the array of its elements. Nothing is drawn or computed, and nothing is repeated:
// conditionals and loops only remove their operands, so that every program ends.
//
// Made for one input and one Parse.
class CParser {
public:
    using GlyphNames = std::span<const std::string_view>;

    // The names are those of StandardEncoding, by code; they must outlive the parser.
    CParser(BSE::CByteStreamPtr input, GlyphNames standardEncoding);

    // False when the program uses a name that it defines itself, or that nobody knows.
    bool Parse();
    // What was given to the last definefont; empty without one.
    [[nodiscard]] const PDF::CObjectPtr& GetFont() const { return m_font; }

private:
    enum class TStep { GoOn, Stop, Fail };
    struct COperation;

    [[nodiscard]] bool IsAtOperator(std::string_view name) const;
    [[nodiscard]] TStep Step();
    [[nodiscard]] TStep ExecuteName();
    [[nodiscard]] TStep ExecuteOperator();
    void PushLiteral();
    void SkipSharedDictionary();
    void SkipSystemDictionary();

    [[nodiscard]] PDF::CObjectPtr MakeObject();
    [[nodiscard]] PDF::CObjectPtr ParseArray(TTokenType end);
    [[nodiscard]] PDF::CObjectPtr ParseDictionary();
    [[nodiscard]] PDF::CObjectPtr MakeArray(std::int64_t size);
    [[nodiscard]] PDF::CObjectPtr MakeDictionary();
    [[nodiscard]] PDF::CObjectPtr MakeStandardEncoding();
    static void PutEntry(const PDF::CObjectPtr& dictionary, std::string_view key,
                         const PDF::CObjectPtr& value);
    static void PutElement(const PDF::CObjectPtr& array, std::int64_t index, const PDF::CObjectPtr& value);

    void Push(PDF::CObjectPtr object);
    PDF::CObjectPtr Pop();
    void PopAll(int count);
    void PushDictionary(PDF::CObjectPtr dictionary);
    PDF::CObjectPtr PopDictionary();

    void Define();
    void DefineFont();
    void Duplicate();
    void Exchange();
    void Index();
    void Get();
    void Put();
    void IsKnown();
    void FindDefinition();

    CScanner m_scanner;
    GlyphNames m_standardEncoding;
    PDF::CObjectPtr m_font;
    PDF::CObjectPtr m_fontDirectory;
    PDF::CObjectPtr m_currentDictionary;
    std::vector<PDF::CObjectPtr> m_operands;
    std::vector<PDF::CObjectPtr> m_dictionaries;
    bool m_hasCopiedThird = false;
    int m_depth = 0;
    int m_containersLeft;
    std::int64_t m_elementsLeft;
};

} // namespace PS
