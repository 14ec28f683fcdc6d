#include "pdf/fonts/fontcache.h"

#include "pdf/core/objecthasher.h"

#include <algorithm>

namespace PDF {
namespace {

// Equal dictionaries can share a font when all that is changed in a font has one place.
bool CanShare(const CObjectPtr& dictionary) {
    const auto isElsewhere = [](const CObjectPtr& part) { return !part || part.IsIndirect(); };
    return isElsewhere(dictionary["FontDescriptor"]) && isElsewhere(dictionary["DescendantFonts"][0]);
}

std::string GetEncodingId(const CObjectPtr& encoding) {
    if (!encoding) return "none";
    if (encoding.IsName()) return std::string(encoding.GetName());
    if (encoding.IsIndirect()) return "enc" + std::to_string(encoding.GetObjNumber());
    return CObjectHasher().GetDigest(encoding);
}

} // namespace

CFont* CFontCache::Get(const CObjectPtr& dictionary) {
    // Asking what the object is would load it again.
    if (CFont* font = Find(dictionary)) return font;
    if (!dictionary.IsDictionary()) return nullptr;

    std::string digest;
    if (!dictionary.IsIndirect() && CanShare(dictionary)) {
        digest = CObjectHasher().GetDigest(dictionary);
        if (const auto equal = m_fontsByDigest.find(digest); equal != m_fontsByDigest.end()) {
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

CFontDescriptor* CFontCache::GetDescriptor(const CObjectPtr& font, bool isComposite) {
    const CObjectPtr object = font["FontDescriptor"];
    if (!object.IsDictionary()) return nullptr;
    const std::string encoding = GetEncodingId(font["Encoding"]);
    CFontDescriptor*& descriptor = m_descriptorsByUse[{object.Get(), isComposite, encoding, false}];
    if (!descriptor) {
        CFontFile* file = GetFontFile(object, isComposite, encoding);
        descriptor = m_descriptors.emplace_back(std::make_unique<CFontDescriptor>(object, file)).get();
    }
    return descriptor;
}

CFontFile* CFontCache::GetFontFile(const CObjectPtr& descriptor, bool isComposite,
                                   const std::string& encoding) {
    const CObjectPtr object = descriptor[CFontDescriptor(descriptor, nullptr).GetFontFileKey()];
    if (!object) return nullptr;
    const bool isSymbolic = (CFontDescriptor(descriptor, nullptr).GetFlags() & kSymbolic) != 0;
    CFontFile*& file = m_filesByUse[{object.Get(), isComposite, encoding, isSymbolic}];
    if (!file) file = m_files.emplace_back(std::make_unique<CFontFile>(object)).get();
    return file;
}

} // namespace PDF
