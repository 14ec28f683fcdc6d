// All fonts of one document.
#pragma once

#include "pdf/fonts/font.h"

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace PDF {

// Makes each font once, and owns fonts, descriptors and font files. Clear it before the document's file
// closes.
class CFontCache {
public:
    // Null when the object is no font. Equal dictionaries that aren't indirect objects share a font.
    [[nodiscard]] CFont* Get(const CObjectPtr& dictionary);
    // Null when Get hasn't been asked for it yet.
    [[nodiscard]] CFont* Find(const CObjectPtr& dictionary) const;
    // Helvetica, in place of a font that can't be found.
    [[nodiscard]] CFont* GetFallback();

    // In the order in which they were made; the CID fonts of composite fonts are among them. Only Get adds to
    // these lists.
    [[nodiscard]] const std::vector<std::unique_ptr<CFont>>& GetFonts() const { return m_fonts; }
    [[nodiscard]] const std::vector<std::unique_ptr<CFontFile>>& GetFontFiles() const { return m_files; }

    void Clear();

    // For fonts that are being made: the descriptor in a dictionary, null without one.
    [[nodiscard]] CFontDescriptor* GetDescriptor(const CObjectPtr& font);
    [[nodiscard]] CSharedParts& GetSharedParts() { return m_sharedParts; }

private:
    [[nodiscard]] CFontFile* GetFontFile(const CObjectPtr& descriptor);

    CSharedParts m_sharedParts;
    std::vector<std::unique_ptr<CFont>> m_fonts;
    std::vector<std::unique_ptr<CFontDescriptor>> m_descriptors;
    std::vector<std::unique_ptr<CFontFile>> m_files;
    PS::TSteps m_steps;                                         // that all glyph programs together may take
    std::unordered_map<const CObject*, CFont*> m_fontsByObject; // the fonts keep these objects
    std::unordered_map<std::string, CFont*> m_fontsByDigest;
    // The descriptors and files keep these objects.
    std::unordered_map<const CObject*, CFontDescriptor*> m_descriptorsByObject;
    std::unordered_map<const CObject*, CFontFile*> m_filesByObject;
    CFont* m_fallback = nullptr;
};

} // namespace PDF
