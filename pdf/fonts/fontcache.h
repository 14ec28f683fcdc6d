// All fonts of one document.
#pragma once

#include "pdf/fonts/font.h"

#include <map>
#include <memory>
#include <string>
#include <tuple>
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
    [[nodiscard]] const std::vector<std::unique_ptr<CFontDescriptor>>& GetDescriptors() const {
        return m_descriptors;
    }
    [[nodiscard]] const std::vector<std::unique_ptr<CFontFile>>& GetFontFiles() const { return m_files; }

    void Clear();

    // For fonts that are being made: the descriptor in a dictionary, null without one. Fonts share it when
    // they use its program alike.
    [[nodiscard]] CFontDescriptor* GetDescriptor(const CObjectPtr& font, bool isComposite);

private:
    // What is used, whether by a composite font, with which encoding, and (programs only) as symbolic.
    using TUse = std::tuple<const CObject*, bool, std::string, bool>;

    [[nodiscard]] CFontFile* GetFontFile(const CObjectPtr& descriptor, bool isComposite,
                                         const std::string& encoding);

    std::vector<std::unique_ptr<CFont>> m_fonts;
    std::vector<std::unique_ptr<CFontDescriptor>> m_descriptors;
    std::vector<std::unique_ptr<CFontFile>> m_files;
    std::unordered_map<const CObject*, CFont*> m_fontsByObject; // the fonts keep these objects
    std::unordered_map<std::string, CFont*> m_fontsByDigest;
    std::map<TUse, CFontDescriptor*> m_descriptorsByUse;
    std::map<TUse, CFontFile*> m_filesByUse;
    CFont* m_fallback = nullptr;
};

} // namespace PDF
