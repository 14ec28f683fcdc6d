/*
 * Finds or makes the fonts of a document, with their descriptors and font files. Get looks for the
 * object's address first, then for an equal dictionary by its digest, and then makes a font, which
 * can ask GetDescriptor, and through it GetFontFile, for its parts. The maps hold plain pointers
 * to what the lists own, so pointers that were handed out end with Clear.
 */
#include "pdf/fonts/fontcache.h"

#include "pdf/core/file.h"
#include "pdf/core/objecthasher.h"

namespace PDF {
namespace {

// Equal dictionaries can share a font when all that is changed in a font has one place.
bool CanShare(const CObjectPtr& dictionary) {
    const auto isElsewhere = [](const CObjectPtr& part) { return !part || part.IsIndirect(); };
    return isElsewhere(dictionary["FontDescriptor"]) && isElsewhere(dictionary["DescendantFonts"][0]);
}

// Real documents need less than one step for each byte.
std::uint64_t GetMostSteps(const CFile& file) {
    constexpr std::uint64_t perByte = 10;
    constexpr std::uint64_t least = 10'000'000;
    // A file of 1,000,000 bytes gets 10,000,000 + 10 * 1,000,000 = 20,000,000 steps.
    return least + perByte * file.GetLength();
}

} // namespace

CFont* CFontCache::Get(const CObjectPtr& dictionary) {
    // Asking what the object is would load it again.
    if (CFont* font = Find(dictionary)) return font;
    if (!dictionary.IsDictionary()) return nullptr;

    std::string digest;
    // For other fonts the digest stays empty, which keeps them out of m_fontsByDigest below.
    if (!dictionary.IsIndirect() && CanShare(dictionary)) {
        digest = CObjectHasher().GetDigest(dictionary);
        if (const auto equal = m_fontsByDigest.find(digest); equal != m_fontsByDigest.end()) {
            // The font has to keep this object too, since its address becomes a key. A freed
            // address could come back for another object.
            equal->second->AddObject(dictionary);
            m_fontsByObject.emplace(dictionary.Get(), equal->second);
            return equal->second;
        }
    }
    std::unique_ptr<CFont> font = CFont::Create(*this, dictionary);
    if (!font) return nullptr;
    m_fontsByObject.emplace(dictionary.Get(), font.get());
    if (!digest.empty()) m_fontsByDigest.emplace(std::move(digest), font.get());
    return m_fonts.emplace_back(std::move(font)).get();
}

CFont* CFontCache::Find(const CObjectPtr& dictionary) const {
    const auto known = m_fontsByObject.find(dictionary.Get());
    return known != m_fontsByObject.end() ? known->second : nullptr;
}

CFont* CFontCache::GetFallback() {
    if (!m_fallback) {
        const CObjectPtr dictionary = Make<CDictionaryObject>();
        dictionary.AddEntry("Type", Make<CNameObject>("Font"));
        dictionary.AddEntry("Subtype", Make<CNameObject>("Type1"));
        dictionary.AddEntry("BaseFont", Make<CNameObject>("Helvetica"));
        dictionary.AddEntry("Encoding", Make<CNameObject>("WinAnsiEncoding"));
        m_fallback = Get(dictionary);
    }
    return m_fallback;
}

void CFontCache::Clear() {
    *this = CFontCache();
}

CFontDescriptor* CFontCache::GetDescriptor(const CObjectPtr& font) {
    const CObjectPtr object = font["FontDescriptor"];
    if (!object.IsDictionary()) return nullptr;
    // A reference into an unordered_map stays valid when the map grows, so the slot can be filled
    // afterwards.
    CFontDescriptor*& descriptor = m_descriptorsByObject[object.Get()];
    if (!descriptor)
        descriptor =
            m_descriptors.emplace_back(std::make_unique<CFontDescriptor>(object, GetFontFile(object))).get();
    return descriptor;
}

CFontFile* CFontCache::GetFontFile(const CObjectPtr& descriptor) {
    const std::string_view key = CFontDescriptor(descriptor, nullptr).GetFontFileKey();
    if (key.empty()) return nullptr;
    const CObjectPtr object = descriptor[key];
    CFontFile*& file = m_filesByObject[object.Get()];
    // The first font file creates the budget, and later ones share it.
    if (!m_steps) m_steps = std::make_shared<common::Budget>(GetMostSteps(*object.GetFile()));
    if (!file) file = m_files.emplace_back(std::make_unique<CFontFile>(object, m_steps)).get();
    return file;
}

} // namespace PDF
