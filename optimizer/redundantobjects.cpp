#include "optimizer/redundantobjects.h"

#include "common/budget.h"
#include "common/depthguard.h"
#include "optimizer/datasize.h"
#include "pdf/document/document.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace PDF {
namespace {

constexpr int kDeepest = 500;
// Digests that agree by chance are rare; files in which they all do have been made to waste time. Both for
// each object and, in objects and pages of data, for all.
constexpr int kMostMismatches = 100;
constexpr std::uint64_t kMostWasted = 300'000;
constexpr std::uint64_t kPage = 4096;

template <typename Names>
bool IsOneOf(std::string_view name, const Names& names) {
    return std::ranges::find(names, name) != std::end(names);
}

// Type is optional in annotations and structure elements.
bool HasIdentity(const CObjectPtr& object) {
    constexpr std::string_view types[] = {"Annot", "Catalog", "OCG",        "OCMD",
                                          "Page",  "Pages",   "StructElem", "StructTreeRoot"};
    if (!object.IsDictionary()) return false;
    if (IsOneOf(object["Type"].GetName(), types)) return true;
    return (object["Rect"].IsArray() && object["Subtype"].IsName()) ||
           (object["S"].IsName() && object["P"].IsDictionary());
}

// Their Name repeats what one resource dictionary calls them (ISO 32000-1, tables 89, 95 and 111). Elsewhere
// it is part of the meaning: that of a layer, for one.
bool IsNameIgnored(const CObjectPtr& dictionary) {
    const CObjectPtr type = dictionary["Type"];
    const CObjectPtr subtype = dictionary["Subtype"];
    return type.IsName("Font") || type.IsName("XObject") || subtype.IsName("Image") || subtype.IsName("Form");
}

bool CompareNumbers(const CObjectPtr& a, const CObjectPtr& b) {
    if (a.IsInteger() && b.IsInteger()) return a.GetInteger64() == b.GetInteger64();
    const double x = a.GetReal();
    const double y = b.GetReal();
    return x == y || std::abs(x - y) / (std::abs(x) + std::abs(y)) < 0.0001;
}

bool CompareData(const CObjectPtr& a, const CObjectPtr& b) {
    const BSE::CByteStreamPtr x = a.GetStream();
    const BSE::CByteStreamPtr y = b.GetStream();
    return x.IsValid() && y.IsValid() && x->Rewind() && y->Rewind() && x->Compare(y.Get()) == 0;
}

} // namespace

// Doesn't look behind objects with an identity: that way lies the whole document.
class CRedundantObjectOptimizer::CDigestComputer final : public CObjectDigestComputer {
public:
    // What it digests stands in the resources of content with this matrix.
    explicit CDigestComputer(CRedundantObjectOptimizer& owner, const CMatrix& matrix = {})
        : m_owner(owner), m_matrix(matrix) {
        SetOutput(&m_unused);
    }

private:
    Record* LookupObject(std::uint32_t number) override {
        if (number == 0) return nullptr;
        return &m_owner.m_records.try_emplace(number, Record{.number = number}).first->second;
    }

    CObjectPtr Indirect(const CObjectPtr& object) override {
        Record* record = LookupObject(object.GetObjNumber());
        if (record && record->representative == kNone && HasIdentity(object))
            record->representative = record->key = record->number;
        return CObjectDigestComputer::Indirect(object);
    }

    // Patterns are placed by the matrix of the form or pattern that they stand in, shadings by that of their
    // pattern. Some readers do so only once for each object, so that one can't stand for another that has its
    // place elsewhere.
    CObjectPtr Dictionary(const CObjectPtr& dictionary) override {
        if (const CObjectPtr name = dictionary["Name"]; name && !IsNameIgnored(dictionary)) Traverse(name);
        const bool isPattern = static_cast<bool>(dictionary["PatternType"]);
        if ((isPattern || dictionary["ShadingType"]) && !m_matrix.IsIdentity()) Traverse(m_matrix.ToObject());
        const CMatrix outer = m_matrix;
        if (isPattern || dictionary["Resources"]) m_matrix = CMatrix(dictionary["Matrix"]);
        CObjectDigestComputer::Dictionary(dictionary);
        m_matrix = outer;
        return dictionary;
    }

    CRedundantObjectOptimizer& m_owner;
    CMatrix m_matrix;
    BSE::CHashMD5 m_unused; // a direct resource has no digest of its own, but refers to objects that have
};

void CRedundantObjectOptimizer::Clear() {
    m_records.clear();
    m_seen.clear();
}

void CRedundantObjectOptimizer::FindDuplicates(CDocument& document, Scope scope) {
    Clear();
    m_scope = scope;
    SearchResources(document.GetAcroForm()["DR"]);
    for (int number = 1; number <= document.GetPageCount(); ++number) {
        const CObjectPtr page = document.GetPageTree()->GetPage(number);
        SearchResources(CPage::GetInheritedAttribute(page, "Resources"));
        if (const CObjectPtr annotations = page["Annots"]; IsNew(annotations))
            for (const CObjectPtr& annotation : Elements(annotations)) SearchAnnotation(annotation);
        if (page) page.GetIndirect()->Unload();
    }
    SearchFields(document.GetAcroForm()["Fields"]);
    m_seen.clear();
    // Their profiles are large, and colour spaces often have the same ones.
    for (const CObjectPtr& intent : Elements(document.GetCatalog()["OutputIntents"]))
        if (scope == Scope::AllResources) CDigestComputer(*this).Traverse(intent["DestOutputProfile"]);
    JoinEqualObjects(document.GetFile());
}

// Documents cut out of others still have the fields of the other pages.
void CRedundantObjectOptimizer::SearchFields(const CObjectPtr& fields) {
    std::vector<CObjectPtr> pending{fields};
    while (!pending.empty()) {
        const CObjectPtr kids = std::move(pending.back());
        pending.pop_back();
        for (const CObjectPtr& field : Elements(kids)) {
            if (!field.IsIndirect() || !m_seen.insert(field.GetObjNumber()).second) continue;
            SearchAnnotation(field);
            pending.push_back(field["Kids"]);
        }
    }
}

void CRedundantObjectOptimizer::SearchAnnotation(const CObjectPtr& annotation) {
    const CObjectPtr appearances = annotation["AP"];
    if (!IsNew(appearances)) return;
    for (const std::string_view kind : {"N", "R", "D"}) {
        const CObjectPtr appearance = appearances[kind];
        if (appearance.IsStream()) {
            SearchResources(appearance["Resources"], CMatrix(appearance["Matrix"]));
        } else if (appearance.IsDictionary() && IsNew(appearance)) {
            for (const auto& [name, state] : Entries(appearance))
                SearchResources(state["Resources"], CMatrix(state["Matrix"]));
        }
    }
}

// Each dictionary once, however many pages share it. Digests reach everything below a resource; resources
// without one are searched for fonts.
void CRedundantObjectOptimizer::SearchResources(const CObjectPtr& resources, const CMatrix& matrix) {
    constexpr std::string_view categories[] = {"Font",    "XObject", "ColorSpace",
                                               "Pattern", "Shading", "ExtGState"};
    CDigestComputer digests(*this, matrix);
    std::vector<CObjectPtr> pending{resources};
    while (!pending.empty()) {
        const CObjectPtr dictionary = std::move(pending.back());
        pending.pop_back();
        if (!dictionary.IsDictionary() || !IsNew(dictionary)) continue;
        for (const std::string_view category : categories) {
            const CObjectPtr entries = dictionary[category];
            if (!entries.IsDictionary() || !IsNew(entries)) continue;
            for (const auto& [name, resource] : Entries(entries)) {
                if (!IsNew(resource)) continue;
                if (m_scope == Scope::AllResources || category == "Font") digests.Traverse(resource);
                if (m_scope == Scope::Fonts) pending.push_back(resource["Resources"]);
            }
        }
    }
}

bool CRedundantObjectOptimizer::IsNew(const CObjectPtr& object) {
    return !object.IsIndirect() || m_seen.insert(object.GetObjNumber()).second;
}

// The first object of a group stands for the others, so that every run chooses the same one. Whatever two
// equal objects refer to is equal as well, and joined at once: nothing is compared twice.
void CRedundantObjectOptimizer::JoinEqualObjects(CFile& file) {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> objects; // key and number
    for (const auto& [number, record] : m_records)
        if (record.representative != CObjectDigestComputer::kNone) objects.emplace_back(record.key, number);
    std::ranges::sort(objects);
    common::Budget wasted(kMostWasted);
    for (std::size_t i = 0; i < objects.size() && !wasted.IsOverdrawn(); ++i) {
        const auto [key, number] = objects[i];
        int mismatches = 0;
        for (std::size_t j = i + 1; j < objects.size() && objects[j].first == key; ++j) {
            if (GetRepresentative(number) != number || mismatches == kMostMismatches || wasted.IsOverdrawn())
                break;
            if (GetRepresentative(objects[j].second) != objects[j].second) continue;
            const CObjectPtr first = file.GetInputObject(number);
            const CObjectPtr second = file.GetInputObject(objects[j].second);
            if (CompareObjects(first, second)) {
                for (const auto& [a, b] : m_assumedEqual) Join(a, b);
            } else {
                ++mismatches;
                (void)wasted.Take(m_compared);
            }
        }
    }
    m_assumedEqual.clear();
}

void CRedundantObjectOptimizer::Join(std::uint32_t a, std::uint32_t b) {
    a = GetRepresentative(a);
    b = GetRepresentative(b);
    const auto record = m_records.find(std::max(a, b));
    if (record != m_records.end()) record->second.representative = std::min(a, b);
}

std::uint32_t CRedundantObjectOptimizer::GetRepresentative(std::uint32_t number) const {
    while (true) {
        const auto record = m_records.find(number);
        if (record == m_records.end() || record->second.representative == CObjectDigestComputer::kNone ||
            record->second.representative == number)
            return number;
        number = record->second.representative;
    }
}

CObjectPtr CRedundantObjectOptimizer::GetRepresentative(const CObjectPtr& object) const {
    if (m_records.empty() || !object.IsIndirect()) return object;
    const std::uint32_t number = GetRepresentative(object.GetObjNumber());
    return number == object.GetObjNumber() ? object : object.GetFile()->GetInputObject(number);
}

CObjectPtr CRedundantObjectOptimizer::UnifyFont(const CObjectPtr& font) {
    CObjectPtr representative = GetRepresentative(font);
    if (m_records.empty()) return representative;
    ReplaceEntries(representative);
    ReplaceEntries(representative["FontDescriptor"]);
    const CObjectPtr descendants = representative["DescendantFonts"];
    if (const CObjectPtr descendant = GetRepresentative(descendants[0])) {
        if (descendant != descendants[0]) descendants.SetAt(0, descendant);
        ReplaceEntries(descendant);
        ReplaceEntries(descendant["FontDescriptor"]);
    }
    return representative;
}

void CRedundantObjectOptimizer::ReplaceEntries(const CObjectPtr& dictionary) const {
    for (const auto& [key, value] : Entries(dictionary))
        if (const CObjectPtr other = GetRepresentative(value); other != value)
            dictionary.AddEntry(key, other);
}

void CRedundantObjectOptimizer::UnionGroups(const CObjectPtr& a, const CObjectPtr& b) {
    const std::uint32_t from = a.GetObjNumber();
    const std::uint32_t to = b.GetObjNumber();
    if (from == 0 || to == 0 || GetRepresentative(from) != from || GetRepresentative(to) != to) return;
    m_records.try_emplace(from, Record{.number = from}).first->second.representative = to;
}

bool CRedundantObjectOptimizer::CompareObjects(const CObjectPtr& a, const CObjectPtr& b) {
    m_assumedEqual.clear();
    m_compared = 0;
    return Compare(a, b);
}

bool CRedundantObjectOptimizer::Compare(const CObjectPtr& a, const CObjectPtr& b) {
    const common::DepthGuard level(m_depth, kDeepest);
    if (!level.Ok()) return false;
    ++m_compared;
    if (a.IsIndirect() && b.IsIndirect()) return CompareReferences(a, b);
    if (a.IsIndirect() || b.IsIndirect())
        return !a.IsStream() && !b.IsStream() && Compare(a.GetDirect(), b.GetDirect());
    if (a.IsNumber() && b.IsNumber()) return CompareNumbers(a, b);
    if (a.GetType() != b.GetType()) return false;
    switch (a.GetType()) {
    case ObjectType::Boolean:
        return a.GetBoolean() == b.GetBoolean();
    case ObjectType::String:
        return a.GetString().GetBytes() == b.GetString().GetBytes();
    case ObjectType::Name:
        return a.GetName() == b.GetName();
    case ObjectType::Array:
        return CompareArrays(a, b);
    case ObjectType::Dictionary:
        return CompareDictionaries(a, b);
    case ObjectType::Stream:
        m_compared += static_cast<std::uint64_t>(GetDataSize(a)) / kPage;
        return CompareData(a, b);
    default:
        return true; // nothing equals nothing
    }
}

// Objects may refer back to themselves. A pair that is met again while it is being compared is equal unless
// something else tells its objects apart.
bool CRedundantObjectOptimizer::CompareReferences(const CObjectPtr& a, const CObjectPtr& b) {
    const std::uint32_t x = GetRepresentative(a.GetObjNumber());
    const std::uint32_t y = GetRepresentative(b.GetObjNumber());
    if (x == y) return true;
    if (!CanBeEqual(x, y) || HasIdentity(a) || HasIdentity(b)) return false;
    if (!m_assumedEqual.emplace(x, y).second) return true;
    return Compare(a.GetDirect(), b.GetDirect()) &&
           Compare(a.GetIndirect()->GetStreamObject(), b.GetIndirect()->GetStreamObject());
}

bool CRedundantObjectOptimizer::CanBeEqual(std::uint32_t a, std::uint32_t b) const {
    const auto x = m_records.find(a);
    const auto y = m_records.find(b);
    return x == m_records.end() || y == m_records.end() || x->second.key == y->second.key;
}

bool CRedundantObjectOptimizer::CompareArrays(const CObjectPtr& a, const CObjectPtr& b) {
    if (a.GetSize() != b.GetSize()) return false;
    for (int i = 0; i < a.GetSize(); ++i)
        if (!Compare(a[i], b[i])) return false;
    return true;
}

bool CRedundantObjectOptimizer::CompareDictionaries(const CObjectPtr& a, const CObjectPtr& b) {
    const bool ignoreName = IsNameIgnored(a) && IsNameIgnored(b);
    const auto isCounted = [=](std::string_view key) { return !ignoreName || key != "Name"; };
    for (const auto& [key, value] : Entries(a))
        if (isCounted(key) && !Compare(value, b[key])) return false;
    for (const auto& [key, value] : Entries(b))
        if (isCounted(key) && !a[key]) return false;
    return true;
}

} // namespace PDF
