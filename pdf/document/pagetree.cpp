#include "pdf/document/pagetree.h"

#include "pdf/document/page.h"

#include <algorithm>
#include <unordered_set>

namespace PDF {
namespace {

// A page may stand in the tree more than once; a small file must not have millions of pages that way.
constexpr std::size_t kMostRepeats = 10'000;

// Some pages call themselves nodes.
bool IsNode(const CObjectPtr& object) {
    return object["Kids"] || (object["Type"].IsName("Pages") && !object["Contents"]);
}

// The single page of a document may stand in the place of its tree.
bool IsNodeOrPage(const CObjectPtr& object) {
    const CObjectPtr type = object["Type"];
    const bool mayBePage = !type || type.IsName("Page") || type.IsName("Pages");
    return IsNode(object) || (object.IsDictionary() && !object.IsStream() && mayBePage);
}

// Some files have one kid in the place of the array.
CObjectPtr GetKids(const CObjectPtr& node) {
    const CObjectPtr kids = node["Kids"];
    if (!kids.IsDictionary()) return kids;
    const CObjectPtr array = Make<CArrayObject>();
    array.Add(kids);
    return array;
}

// ISO 32000-1, 7.7.3.4.
void HandDown(const CObjectPtr& parent, const CObjectPtr& node) {
    for (const std::string_view key : {"Resources", "MediaBox", "CropBox", "Rotate"})
        if (const CObjectPtr value = parent[key]; value && !node[key]) node.AddEntry(key, value);
}

} // namespace

int CBTree::GetPageCount() {
    Walk();
    return static_cast<int>(m_pages.size());
}

CObjectPtr CBTree::GetPage(int number) {
    Walk();
    if (number < 1 || static_cast<std::size_t>(number) > m_pages.size()) return {};
    return m_file.GetInputObject(m_pages[number - 1]);
}

bool CBTree::HasLostAllPages() {
    Walk();
    return m_pages.empty() && (m_hasDeadEnds || m_hasLostPages);
}

bool CBTree::HasLostPages() {
    Walk();
    return m_hasLostPages;
}

const std::vector<std::uint32_t>& CBTree::GetNodes() {
    Walk();
    return m_nodes;
}

void CBTree::Walk() {
    if (std::exchange(m_isWalked, true)) return;
    struct Visit {
        CObjectPtr node;
        CObjectPtr kids;
        int next = 0;
    };
    std::vector<Visit> path;
    std::unordered_set<std::uint32_t> seen;
    const std::size_t mostPages = m_file.GetObjectCount() + kMostRepeats;

    const auto enter = [&](CObjectPtr object) {
        // A page's content that is listed beside it would become a page, and be no longer its content.
        const bool isContent = object.IsStream() && !object["Type"].IsName("Page");
        m_hasLostPages |= !object.IsDictionary() || isContent;
        if (!object.IsDictionary() || isContent) return;
        if (!object.IsIndirect()) { // others must be able to refer to it
            const CIndirectPtr indirect = m_file.NewObject();
            indirect->SetValueObject(object);
            object = indirect;
        }
        // A node that has lost its kids still counts them. What has neither is a page, unless it is the root.
        const bool isNode = IsNode(object) && (path.empty() || object["Kids"] || object["Count"]);
        const bool isNew = seen.insert(object.GetObjNumber()).second;
        m_hasDeadEnds |= isNode && !isNew;
        if (isNode && !isNew) return;
        const CObjectPtr parent = path.empty() ? CObjectPtr() : path.back().node;
        if (const CObjectPtr given = object["Parent"]; isNew && given != parent) {
            if (parent)
                object.AddEntry("Parent", parent);
            else
                object.DeleteEntry("Parent");
        }
        (isNode ? m_nodes : m_pages).push_back(object.GetObjNumber());
        if (!isNode) return;
        ShareResources(object);
        HandDown(parent, object);
        path.push_back({object, GetKids(object)});
        m_hasDeadEnds |= !path.back().kids.IsArray();
    };
    const CObjectPtr root = m_file.GetRoot()["Pages"];
    m_hasDeadEnds = !IsNodeOrPage(root);
    if (!m_hasDeadEnds) enter(root);
    while (!path.empty() && m_pages.size() < mostPages) {
        Visit& visit = path.back();
        if (visit.next < visit.kids.GetSize())
            enter(visit.kids[visit.next++]);
        else
            path.pop_back();
    }
    m_hasDeadEnds |= m_pages.empty() && root["Count"].GetInteger() > 0;
    if (m_pages.empty() && !root["Kids"].IsArray()) FindLostPages();
}

// Pages that inherit them would each get a copy of their own.
void CBTree::ShareResources(const CObjectPtr& node) {
    const CObjectPtr resources = node["Resources"];
    if (!resources || resources.IsIndirect()) return;
    const CIndirectPtr shared = m_file.NewObject();
    shared->SetValueObject(resources);
    node.AddEntry("Resources", shared);
}

// Without a tree the pages are taken in the order of their numbers.
void CBTree::FindLostPages() {
    const std::uint32_t count = m_file.GetObjectCount();
    std::unordered_set<std::uint32_t> seen;
    for (std::uint32_t number = 1; number < count; ++number) {
        const CObjectPtr page = m_file.GetInputObject(number);
        if (!page["Type"].IsName("Page")) continue;
        m_pages.push_back(number);
        std::vector<CObjectPtr> ancestors;
        for (CObjectPtr node = page["Parent"]; node.IsIndirect() && seen.insert(node.GetObjNumber()).second;
             node = node["Parent"])
            ancestors.push_back(node);
        std::ranges::reverse(ancestors);
        for (const CObjectPtr& node : ancestors) HandDown(node["Parent"], node);
    }
}

CObjectPtr CBTree::CreateRoot() {
    m_isWalked = true;
    m_pages.clear();
    m_levels.clear();
    CreateLevelAbove();
    return m_levels.back().node.GetObject();
}

CObjectLock CBTree::CreateNode(const CObjectPtr& parent) {
    CObjectLock node(m_file.NewObject());
    const CObjectPtr& object = node.GetObject();
    object.AddEntry("Type", Make<CNameObject>("Pages"));
    if (parent) {
        object.AddEntry("Parent", parent);
        parent["Kids"].Add(object);
    }
    object.AddEntry("Kids", Make<CArrayObject>());
    return node;
}

void CBTree::CreateLevelAbove() {
    CObjectLock node = CreateNode({});
    const CObjectPtr root = node.GetObject();
    if (!m_levels.empty()) {
        const CObjectPtr& below = m_levels.back().node.GetObject();
        below.AddEntry("Parent", root);
        root["Kids"].Add(below);
    }
    m_levels.push_back({std::move(node)});
    m_file.GetRoot().AddEntry("Pages", root);
}

CIndirectPtr CBTree::CreatePage(const CObjectPtr& source) {
    CIndirectPtr page = m_file.GetCopyMap().MapObject(source.GetFile(), source.GetObjNumber()).object;
    // The source stands in its tree a second time. What refers to it means the first.
    if (page && !page->IsDirty()) page = m_file.NewObject();
    if (!page) return page;
    m_newPage = CObjectLock(page);
    page.AddEntry("Type", Make<CNameObject>("Page"));
    const bool isTagged = m_version && m_version->GetConformance() == CVersion::Conformance::A;
    if (isTagged && m_version->GetVersion() >= CVersion::Number{1, 5})
        page.AddEntry("Tabs", Make<CNameObject>("S"));
    return page;
}

bool CBTree::AddPage(const CIndirectPtr& page) {
    if (!page || m_levels.empty()) return false;
    MakeRoom();
    const CObjectPtr& node = m_levels.front().node.GetObject();
    page.AddEntry("Parent", node);
    if (!page["MediaBox"]) page.AddEntry("MediaBox", kDefaultPageBox.ToObject());
    if (!page["Resources"]) page.AddEntry("Resources", Make<CDictionaryObject>());
    node["Kids"].Add(page);
    ++m_levels.front().pages;
    m_pages.push_back(page.GetObjNumber());
    m_newPage.Release();
    return page->Store();
}

// The full nodes on the last branch are written, and a new branch begins beside them.
void CBTree::MakeRoom() {
    const auto isFull = [](const Level& level) {
        return level.node.GetObject()["Kids"].GetSize() >= kMostKids;
    };
    std::size_t free = 0;
    while (free < m_levels.size() && isFull(m_levels[free])) ++free;
    if (free == m_levels.size()) CreateLevelAbove();
    for (std::size_t i = 0; i < free; ++i) StoreNode(i);
    for (std::size_t i = free; i-- > 0;) m_levels[i] = {CreateNode(m_levels[i + 1].node.GetObject())};
}

bool CBTree::StoreNode(std::size_t height) {
    Level& level = m_levels[height];
    const CIndirectPtr node = level.node.GetObject();
    node.AddEntry("Count", Make<CIntegerObject>(level.pages));
    if (height + 1 < m_levels.size()) m_levels[height + 1].pages += level.pages;
    level.node.Release();
    return node->Store();
}

bool CBTree::Store() {
    bool isComplete = true;
    for (std::size_t i = 0; i < m_levels.size(); ++i) isComplete &= StoreNode(i);
    m_levels.clear();
    return isComplete;
}

} // namespace PDF
