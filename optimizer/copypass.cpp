#include "optimizer/copypass.h"

#include "base/errorcodes.h"
#include "base/trace.h"
#include "optimizer/datasize.h"
#include "optimizer/formfields.h"
#include "optimizer/storeddata.h"
#include "pdf/core/error.h"
#include "pdf/document/treecopiers.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace PDF {
namespace {

// An entry that goes when all of one part of the document goes.
struct CPart {
    std::string_view key;
    std::uint32_t strip;
};
constexpr CPart kCatalogParts[] = {
    {"MarkInfo", eStripStructTree}, {"OutputIntents", eStripOutputIntents}, {"PieceInfo", eStripPieceInfo},
    {"SpiderInfo", eStripSpider},   {"StructTreeRoot", eStripStructTree},   {"Threads", eStripThreads},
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

// What one resource dictionary calls the font or image (ISO 32000-1, tables 89 and 111).
bool IsNameOfResource(const CObjectPtr& dictionary, std::string_view key) {
    return (key == "Name" || key == "ResName") &&
           (dictionary["Type"].IsName("Font") || dictionary["Subtype"].IsName("Image"));
}

// The keys of the dictionaries under these are names that the document has chosen, whatever they look like:
// resources, destinations, colorants, glyphs, states of appearances and such.
bool HoldsChosenKeys(std::string_view key) {
    constexpr std::string_view keys[] = {
        "CI",      "CharProcs", "ClassMap",  "ColorSpace", "Colorants", "D",          "Dests",
        "DotGain", "ExtGState", "Font",      "HT",         "N",         "Pattern",    "Properties",
        "R",       "RoleMap",   "RoleMapNS", "Schema",     "Shading",   "Solidities", "XObject"};
    static_assert(std::ranges::is_sorted(keys));
    return std::ranges::binary_search(keys, key);
}

// Items of outlines may name an element of the structure, and go-to actions as well, beside the place on the
// page (ISO 32000-2, 12.3.3 and 12.6.4.2).
bool LeadsToStructure(const CObjectPtr& dictionary, std::string_view key) {
    return key == "SE" || (key == "SD" && dictionary["S"].IsName("GoTo"));
}

} // namespace

// Outlines, threads and the structure tree have copiers that link them. What these refer to is copied as the
// pass copies everything.
template <typename Copier>
class CCopyPass::CBranchCopier : public Copier {
public:
    explicit CBranchCopier(CCopyPass& pass) : Copier(pass.GetSource(), pass.GetTarget()), m_pass(pass) {}

private:
    CObjectPtr DictEntry(const CObjectPtr& dictionary, std::string_view key,
                         const CObjectPtr& value) override {
        return m_pass.DictEntry(dictionary, key, value);
    }

    CCopyPass& m_pass;
};

// Elements of the structure keep none of their references to annotations that are gone, and nothing brings
// back a page that was removed: those of the document have their counterparts already.
CObjectPtr CCopyPass::Traverse(const CObjectPtr& object) {
    const bool isNew = !object.IsIndirect() ||
                       !GetTarget().GetCopyMap().FindMappedObject(object.GetFile(), object.GetObjNumber());
    if (isNew && IsGone(object["Obj"])) return m_gone;
    return isNew && IsRemovedPage(object) ? CObjectPtr() : CDocumentCopier::Traverse(object);
}

// Scripts make new pages from templates, which stand in no tree (ISO 32000-1, 12.7.6). Readers don't mind
// annotations, fonts or resources that call themselves pages.
bool CCopyPass::IsRemovedPage(const CObjectPtr& object) const {
    if (!object.IsIndirect() || !object["Type"].IsName("Page") || object.IsStream()) return false;
    const bool isPage = !object["Subtype"] && (object["Parent"] || object["Contents"] || object["MediaBox"]);
    return isPage && !GetInput().GetCatalog()["Names"]["Templates"];
}

// Other copiers find the one copy under the number of each duplicate.
CObjectPtr CCopyPass::Indirect(const CObjectPtr& object) {
    const CObjectPtr representative = m_redundantObjects.GetRepresentative(object);
    CObjectPtr copy = m_images.OptimizeImage(representative);
    if (!copy && m_options.RewritesContent()) copy = m_content.CopyForm(representative);
    if (!copy) copy = CDocumentCopier::Indirect(representative);
    if (copy && representative != object)
        GetTarget().GetCopyMap().SetMappedNumber(object.GetFile(), object.GetObjNumber(),
                                                 copy.GetObjNumber());
    return copy;
}

// Lists of fields and annotations get along without those that are gone.
CObjectPtr CCopyPass::Array(const CObjectPtr& array) {
    const CObjectPtr copy = CDocumentCopier::Array(array);
    for (int i = copy.GetSize(); m_gone && i-- > 0;)
        if (copy[i] == m_gone) copy.Delete(i);
    return copy;
}

bool CCopyPass::IsGone(const CObjectPtr& object) const {
    return m_gone && object.IsIndirect() &&
           GetTarget().GetCopyMap().FindMappedObject(object.GetFile(), object.GetObjNumber()) == m_gone;
}

CObjectPtr CCopyPass::Dictionary(const CObjectPtr& dictionary) {
    const bool outer = std::exchange(m_hasChosenKeys, std::exchange(m_opensChosenKeys, false));
    CObjectPtr copy = CDocumentCopier::Dictionary(dictionary);
    m_hasChosenKeys = outer;
    return copy;
}

CObjectPtr CCopyPass::DictEntry(const CObjectPtr& dictionary, std::string_view key, const CObjectPtr& value) {
    if (!m_hasChosenKeys && IsLeftOut(dictionary, key)) return {};
    if (key == "Annots" && dictionary == m_page) return CopyAnnotations(value);
    if (key == "B" && dictionary == m_page) return CopyBeads(value);
    m_opensChosenKeys =
        !m_hasChosenKeys && !value.IsName() && !value.IsNumber() && HoldsChosenKeys(key) && !value.IsStream();
    CObjectPtr copy = CDocumentCopier::DictEntry(dictionary, key, value);
    m_opensChosenKeys = false;
    // Marked content without a page would be taken for that of its element's page.
    if (!copy && key == "Pg") return GetMissingPage();
    return copy == m_gone ? CObjectPtr() : copy;
}

// What stays as it was is at least compressed. Metadata are for readers that know nothing of filters.
void CCopyPass::FinishStream(const CIndirectPtr& copy) {
    if (copy["F"] || copy["DP"] || copy["Type"].IsName("Metadata")) return;
    if (copy["Filter"]) return UndoWeakFilters(copy, m_plainData);
    const std::int64_t size = GetDataSize(copy);
    if (!m_plainData.Take(size)) return;
    if (const CStoredData data(copy.GetStream(), size); data.isCompressed) data.PutInto(copy);
}

bool CCopyPass::CopyInfo() {
    CMetadata& metadata = GetOutput().GetMetadata();
    if (IsStripped(eStripMetadata)) {
        CopyInfoDictionary();
    } else {
        if (!CDocumentCopier::CopyInfo()) return false;
        metadata.AddHistoryEvent("optimized");
    }
    if (IsStripped(eStripStructTree) || m_hasUnembeddedFonts) metadata.DropAccessibilityClaim();
    if (BreaksPrintClaim()) metadata.DropPrintClaim();
    return true;
}

// PDF/X rests on an output intent with colours that it describes, on embedded fonts, and from PDF/X-4 on also
// on the XMP. It allows no encryption. A version that the input had already is none of our doing.
bool CCopyPass::BreaksPrintClaim() const {
    if (IsStripped(eStripOutputIntents) || m_options.colorConversion == eConvRGB) return true;
    const std::optional<CVersion::Number> latest = GetOutput().GetMetadata().GetPrintVersion();
    if (!latest) return false;
    const bool needsXMP = *latest >= CVersion::Number{1, 6};
    return m_hasUnembeddedFonts || (needsXMP && IsStripped(eStripMetadata)) || GetTarget().GetEncrypt() ||
           GetOutput().GetVersion().GetVersion() > std::max(*latest, GetInput().GetVersion().GetVersion());
}

bool CCopyPass::CopyPage(int number) {
    if (number == 1) PreparePages();
    m_pageNumber = number;
    m_page = GetInput().GetPage(number).GetObject();
    m_annotations = CPageAnnotations(GetInput(), number, m_options, m_analysis);
    m_lostComments += m_annotations.lostComments;
    return CDocumentCopier::CopyPage(number);
}

// What refers to an annotation or a field that goes, on any page, must not bring it along.
void CCopyPass::PreparePages() {
    m_gone = GetTarget().NewObject();
    GetInput().RenewContentBudget();
    for (int number = 1; number <= GetInput().GetPageCount(); ++number)
        m_content.AddPage(GetInput().GetPage(number));
    CFormFields fields(GetInput(), m_options, m_analysis);
    for (const std::uint32_t number : fields.gone)
        GetTarget().GetCopyMap().SetMappedNumber(&GetSource(), number, m_gone.GetObjNumber());
    m_keptFields = std::move(fields.kept);
    m_hasLostSignatures = fields.hasSignatures;
    // Usage rights are a signature that belongs to no field (ISO 32000-1, 12.8.4).
    for (const auto& [kind, signature] : Entries(GetInput().GetCatalog()["Perms"]))
        m_hasLostSignatures |= signature.IsDictionary();
}

CObjectPtr CCopyPass::CopyAnnotations(const CObjectPtr& annotations) {
    if (m_annotations.gone.empty()) return CDocumentCopier::DictEntry(m_page, "Annots", annotations);
    if (m_annotations.kept.empty()) return {};
    const CObjectPtr kept = Make<CArrayObject>();
    for (const auto& [i, isPicture] : m_annotations.kept)
        kept.Add(isPicture ? CopyPicture(annotations[i]) : ArrElement(annotations, i, annotations[i]));
    return kept;
}

// A note that looks like the signature. The structure doesn't know it.
CObjectPtr CCopyPass::CopyPicture(const CObjectPtr& signature) {
    DropAccessibilityClaims();
    const CObjectPtr picture = Make<CDictionaryObject>();
    picture.AddEntry("Type", Make<CNameObject>("Annot"));
    picture.AddEntry("Subtype", Make<CNameObject>("Stamp"));
    for (const std::string_view key : {"Rect", "F", "AP", "AS", "OC"})
        if (const CObjectPtr value = signature[key]) picture.AddEntry(key, DictEntry(signature, key, value));
    return picture;
}

CObjectPtr CCopyPass::CopyBeads(const CObjectPtr& beads) {
    const CObjectPtr copies = Make<CArrayObject>();
    for (const CObjectPtr& bead : Elements(beads))
        if (const CObjectPtr copy = CBranchCopier<CListCopier>(*this).CopyBeads(bead)) copies.Add(copy);
    return copies.GetSize() > 0 ? copies : CObjectPtr();
}

void CCopyPass::CopyPageContent(const CObjectPtr& source, const CObjectPtr& page) {
    const bool isRewritten = m_options.RewritesContent();
    if (isRewritten) BSE::Trace(BSE::TraceSeverity::Detail, "Kalvexor", "Page: %d", m_pageNumber);
    if (isRewritten || !m_annotations.flattened.empty())
        m_content.WritePage(m_pageNumber, CPage(source), page, m_annotations.flattened);
    else
        CDocumentCopier::CopyPageContent(source, page);
}

// Both PDF/UA and level A of PDF/A promise that screen readers find all that a page says.
void CCopyPass::DropAccessibilityClaims() {
    GetOutput().GetMetadata().DropAccessibilityClaim();
    CVersion version = GetOutput().GetVersion();
    if (version.GetConformance() != CVersion::Conformance::A) return;
    version.SetPDFA(version.GetPart(), CVersion::Conformance::B);
    GetOutput().SetVersion(version);
}

bool CCopyPass::CopyCatalog() {
    if (!m_gone) PreparePages(); // there are none
    if (m_content.HidesNotes()) DropAccessibilityClaims();
    return CDocumentCopier::CopyCatalog() && m_content.Finish();
}

bool CCopyPass::IsLeftOut(const CObjectPtr& dictionary, std::string_view key) const {
    if (IsPrivate(key) || IsNameOfResource(dictionary, key)) return true;
    const std::uint32_t strip = m_options.strip;
    if (strip == 0) return false;
    return PDF::IsStripped(kPartsAnywhere, key, strip) ||
           (IsStripped(eStripStructTree) && LeadsToStructure(dictionary, key)) ||
           (PDF::IsStripped(kPageParts, key, strip) &&
            (dictionary == m_page || dictionary["Type"].IsName("Page")));
}

void CCopyPass::CopyCatalogEntry(std::string_view key, const CObjectPtr& value) {
    // These vouch for the document as it was.
    if (key == "Perms" || key == "DSS" || PDF::IsStripped(kCatalogParts, key, m_options.strip)) return;
    const CObjectPtr& catalog = GetOutput().GetCatalog();
    if (key == "AcroForm")
        catalog.AddEntry(key, CopyForm(value));
    else if (key == "Threads")
        catalog.AddEntry(key, CopyThreads(value));
    else if (key == "Outlines")
        catalog.AddEntry(key, CBranchCopier<CTreeCopier>(*this).CopyTree(value));
    else if (key == "StructTreeRoot")
        catalog.AddEntry(key, CBranchCopier<CStructTreeCopier>(*this).Copy(value));
    else
        CDocumentCopier::CopyCatalogEntry(key, value);
}

// A form may also live in its XFA entry alone.
CObjectPtr CCopyPass::CopyForm(const CObjectPtr& form) {
    const bool isStripped = IsStripped(eStripForms);
    const bool isNeeded = !m_keptFields.empty() || m_analysis.needsItsForm || (!isStripped && form["XFA"]);
    if (!isNeeded || !form.IsDictionary()) return {};
    const CObjectPtr fields = form["Fields"];
    const CObjectPtr kept = Make<CArrayObject>();
    for (const int i : m_keptFields) kept.Add(ArrElement(fields, i, fields[i]));
    const CObjectPtr copy = Make<CDictionaryObject>();
    copy.AddEntry("Fields", kept);
    for (const auto& [key, value] : Entries(form))
        if (key != "Fields" && key != "SigFlags" && !(isStripped && key == "XFA"))
            copy.AddEntry(key, DictEntry(form, key, value));
    return copy;
}

CObjectPtr CCopyPass::CopyThreads(const CObjectPtr& threads) {
    const CObjectPtr copy = Make<CArrayObject>();
    for (const CObjectPtr& thread : Elements(threads))
        copy.Add(CBranchCopier<CListCopier>(*this).CopyThread(thread));
    return copy;
}

} // namespace PDF
