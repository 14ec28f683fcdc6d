#include "optimizer/optimizer.h"

#include "base/errorcodes.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "pdf/core/error.h"
#include "pdf/core/streamobject.h"
#include "pdf/document/treecopiers.h"

#include <algorithm>
#include <string>
#include <vector>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "Kalvexor";

// An entry that goes when all of one part of the document goes.
struct CPart {
    std::string_view key;
    std::uint32_t strip;
};
constexpr CPart kCatalogParts[] = {
    {"AcroForm", eStripForms},    {"OutputIntents", eStripOutputIntents}, {"PieceInfo", eStripPieceInfo},
    {"SpiderInfo", eStripSpider}, {"StructTreeRoot", eStripStructTree},   {"Threads", eStripThreads},
};
constexpr CPart kPageParts[] = {{"B", eStripThreads}, {"PieceInfo", eStripPieceInfo}, {"Thumb", eStripThumb}};
constexpr CPart kPartsAnywhere[] = {{"Alternates", eStripAlternates}, {"Metadata", eStripMetadata}};

template <typename Parts>
bool IsStripped(const Parts& parts, std::string_view key, std::uint32_t strip) {
    const auto part = std::ranges::find(parts, key, &CPart::key);
    return part != std::end(parts) && (part->strip & strip) != 0;
}

// Entries in which other programs keep notes for themselves.
bool IsPrivate(std::string_view key) {
    return key.starts_with("CREO") || key.starts_with("HDAG");
}

// A changed document has lost what its signatures vouch for.
bool IsSignedField(const CObjectPtr& field) {
    return field["FT"].IsName("Sig") && field["V"].IsDictionary();
}

// Go-to actions may name an element of the structure beside the place on the page (ISO 32000-2, 12.6.4.2).
bool IsStructureDestination(const CObjectPtr& dictionary, std::string_view key) {
    return key == "SD" && dictionary["S"].IsName("GoTo");
}

struct CWish {
    std::string_view name;
    bool (*isSet)(const COptions& options);
};
constexpr CWish kUnheardWishes[] = {
    {"BitonalCompressions", [](const COptions& o) { return o.bitonalCompressions != 0; }},
    {"ContinuousCompressions", [](const COptions& o) { return o.continuousCompressions != 0; }},
    {"IndexedCompressions", [](const COptions& o) { return o.indexedCompressions != 0; }},
    {"BitonalThresholdDPI", [](const COptions& o) { return o.bitonalThresholdDPI > 0; }},
    {"MonochromeThresholdDPI", [](const COptions& o) { return o.monochromeThresholdDPI > 0; }},
    {"ColorThresholdDPI", [](const COptions& o) { return o.colorThresholdDPI > 0; }},
    {"ForceRecompression", [](const COptions& o) { return o.forceRecompression; }},
    {"ColorConversion", [](const COptions& o) { return o.colorConversion != eConvNone; }},
    {"ReduceColorComplexity", [](const COptions& o) { return o.reduceColorComplexity; }},
    {"ClipImages", [](const COptions& o) { return o.clipImages; }},
    {"RemoveImages", [](const COptions& o) { return o.removeImages; }},
    {"OptimizeResources", [](const COptions& o) { return o.optimizeResources; }},
    {"Strip of links", [](const COptions& o) { return (o.strip & eStripLinks) != 0; }},
    {"Strip of annotations", [](const COptions& o) { return (o.strip & eStripAnnots) != 0; }},
    {"FlattenSignatureFields", [](const COptions& o) { return o.flattenSignatureFields; }},
    {"RemoveStandardFonts", [](const COptions& o) { return o.removeStandardFonts; }},
    {"SubsetFonts", [](const COptions& o) { return o.subsetFonts; }},
    {"MergeEmbeddedFonts", [](const COptions& o) { return o.mergeEmbeddedFonts; }},
    {"ConvertToCFF", [](const COptions& o) { return o.convertToCFF; }},
    {"ExtractImages", [](const COptions& o) { return o.extractImages; }},
    {"ExtractFonts", [](const COptions& o) { return o.extractFonts; }},
};

void TraceUnheardWishes(const COptions& options) {
    if (!BSE::CTracer::Get().IsEnabled()) return;
    for (const CWish& wish : kUnheardWishes)
        if (wish.isSet(options))
            BSE::Trace(BSE::TraceSeverity::Information, kComponent, "%s has no effect yet.", wish.name);
}

} // namespace

// Outlines without the links into a structure tree that isn't there: they would drag it along.
class COptOutlinesCopier final : public CTreeCopier {
public:
    using CTreeCopier::CTreeCopier;

private:
    CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key,
                         const CObjectPtr& value) override {
        if (key == "SE" || IsStructureDestination(dictionary, key)) return {};
        return CTreeCopier::DictEntry(dictionary, key, value);
    }
};

bool COptimizer::Open(BSE::CByteStreamPtr stream, const CTextString& password) {
    Close();
    return CDocumentCopier::Open(std::move(stream), password);
}

bool COptimizer::Close() {
    m_redundantObjects.Clear();
    m_isSearched = false;
    return CDocumentCopier::Close();
}

bool COptimizer::SaveAs(BSE::CByteStreamPtr stream, const CProtection& protection) {
    if (!GetInput().IsOpen()) return false;
    // What this save does to the version must not show in the next one.
    struct CGuard {
        CDocument& output;
        CVersion version;
        ~CGuard() { output.SetVersion(version); }
    } guard{GetOutput(), GetOutput().GetVersion()};
    try {
        TraceUnheardWishes(m_options);
        Analyze();
        GetOutput().SetVersion(GetOutputVersion());
        SetLinearize(m_options.linearize);
        return CDocumentCopier::SaveAs(std::move(stream), protection);
    } catch (...) {
        BSE::ReportError(m_errors, BSE::ErrorFromException(std::current_exception()));
        return false;
    }
}

bool COptimizer::CanProtect(const CProtection& protection) const {
    if (!protection.IsWanted() || !GetOutputVersion().IsPDFA()) return true;
    BSE::ReportError(m_errors, PDF_W_NOENCRYPTION);
    return false;
}

// The input doesn't change between two saves, so one search is enough for both.
void COptimizer::Analyze() {
    using Scope = CRedundantObjectOptimizer::Scope;
    const bool isWanted = m_options.removeRedundantObjects || m_options.mergeFontDictionaries;
    const Scope scope = m_options.removeRedundantObjects ? Scope::AllResources : Scope::Fonts;
    if (isWanted == m_isSearched && (!isWanted || scope == m_searchedScope)) return;
    m_isSearched = false;
    m_redundantObjects.Clear();
    if (isWanted) m_redundantObjects.FindDuplicates(GetInput(), scope);
    m_isSearched = isWanted;
    m_searchedScope = scope;
}

// A claim of PDF/A must not outlive what it rests on: the metadata that make it, the output intents, and for
// level A the structure tree.
CVersion COptimizer::GetOutputVersion() const {
    CVersion version = GetOutput().GetVersion();
    if (!version.IsPDFA()) return version;
    const CVersion::Number number = version.GetVersion();
    if (IsStripped(eStripMetadata | eStripOutputIntents))
        version.SetVersion(number.major, number.minor);
    else if (IsStripped(eStripStructTree) && version.GetConformance() == CVersion::Conformance::A)
        version.SetPDFA(version.GetPart(), CVersion::Conformance::B);
    return version;
}

// Other copiers find the one copy under the number of each duplicate.
CObjectPtr COptimizer::Indirect(const CObjectPtr& object) {
    const CObjectPtr representative = m_redundantObjects.GetRepresentative(object);
    CObjectPtr copy = CDocumentCopier::Indirect(representative);
    if (copy && representative != object)
        GetTarget().SetMappedNumber(object->GetFile(), object.GetObjNumber(), copy.GetObjNumber());
    return copy;
}

CObjectPtr COptimizer::DictEntry(const CObjectPtr& dictionary, std::string_view key,
                                 const CObjectPtr& value) {
    if (IsLeftOut(dictionary, key)) return {};
    if (key == "Metadata" && dictionary == GetInput().GetCatalog()) return CopyMetadata(value);
    return CDocumentCopier::DictEntry(dictionary, key, value);
}

bool COptimizer::IsLeftOut(const CObjectPtr& dictionary, std::string_view key) const {
    if (IsPrivate(key)) return true;
    const std::uint32_t strip = m_options.strip;
    if (strip == 0) return false;
    return PDF::IsStripped(kPartsAnywhere, key, strip) ||
           (IsStripped(eStripStructTree) && IsStructureDestination(dictionary, key)) ||
           (PDF::IsStripped(kPageParts, key, strip) && dictionary["Type"].IsName("Page"));
}

void COptimizer::CopyCatalogEntry(std::string_view key, const CObjectPtr& value) {
    // Perms vouches for the document as it was.
    if (key == "Perms" || PDF::IsStripped(kCatalogParts, key, m_options.strip)) return;
    const CObjectPtr& catalog = GetOutput().GetCatalog();
    if (key == "AcroForm")
        catalog->AddEntry(key, CopyForm(value));
    else if (key == "Threads")
        catalog->AddEntry(key, CopyThreads(value));
    else if (key == "Outlines" && IsStripped(eStripStructTree))
        catalog->AddEntry(key, COptOutlinesCopier(GetSource(), GetTarget()).CopyTree(value));
    else
        CDocumentCopier::CopyCatalogEntry(key, value);
}

// Without the fields that were signed. A form may also live in its XFA entry alone.
CObjectPtr COptimizer::CopyForm(const CObjectPtr& form) {
    const CObjectPtr fields = form["Fields"];
    const CObjectPtr kept = Make<CArrayObject>();
    for (int i = 0; i < fields.GetSize(); ++i)
        if (const CObjectPtr field = fields[i]; !IsSignedField(field))
            kept->Add(ArrElement(fields, i, field));
    if (kept.GetSize() == 0 && !form["XFA"]) {
        if (fields.GetSize() > 0) BSE::ReportError(m_errors, PDF_OPT_W_RMSIGANNOT);
        return {};
    }
    const CObjectPtr copy = Make<CDictionaryObject>();
    // Held, for what the entries refer to may lead back to the form and unload it.
    const CObjectPtr entries = form.GetDirect();
    for (int p = entries->GetBegin(); p != entries->GetEnd(); p = entries->GetNext(p)) {
        const std::string_view key = entries->GetKey(p);
        if (key == "Fields")
            copy->AddEntry(key, kept);
        else if (key != "SigFlags")
            copy->AddEntry(key, DictEntry(entries, key, entries->GetValue(p)));
    }
    return copy;
}

CObjectPtr COptimizer::CopyThreads(const CObjectPtr& threads) {
    const CObjectPtr copy = Make<CArrayObject>();
    for (int i = 0; i < threads.GetSize(); ++i)
        copy->Add(CListCopier(GetSource(), GetTarget()).CopyThread(threads[i]));
    return copy;
}

// The packet makes the claim of PDF/A too, and has to say the same as the new document.
CObjectPtr COptimizer::CopyMetadata(const CObjectPtr& metadata) {
    const CVersion& version = GetOutput().GetVersion();
    const CVersion& claim = GetInput().GetVersion();
    if (!claim.IsPDFA() || claim.GetCode() == version.GetCode()) return Copy(metadata);
    const BSE::CByteStreamPtr data = metadata.GetDecodedStream();
    std::vector<unsigned char> bytes;
    if (!data.IsValid() || !data->ReadToEnd(bytes)) return Copy(metadata);
    CMetadata::ChangeIdentification(bytes, version);
    const CObjectPtr copy = GetTarget().GetObject(0);
    copy->AddEntry("Type", Make<CNameObject>("Metadata"));
    copy->AddEntry("Subtype", Make<CNameObject>("XML"));
    copy->SetStreamObject(Make<CStreamObject>(BSE::MakeObject<BSE::CMemoryStream>(std::span(bytes))));
    copy->Store(true);
    return copy;
}

} // namespace PDF
