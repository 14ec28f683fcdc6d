/*
 * Sorts the objects of a PDF document into a list for each page, a list of shared objects and one
 * list for each group of the catalog. The page tree is read and rewritten first, so that pages are
 * complete in themselves and known as pages. Then a walk along the references starts from each
 * page, next from the entries of the catalog, and last from the references that were put off. All
 * walks use one stack of pending links and one record for each object, whose marks decide who gets
 * an object that is reached again. The order matters: the catalog gets only what no page has
 * claimed.
 */
#include "linearizer/classification.h"

#include <algorithm>
#include <utility>

namespace PDL {
namespace {

bool Contains(std::initializer_list<std::string_view> keys, std::string_view key) {
    return std::ranges::find(keys, key) != keys.end();
}

bool HasKey(std::span<const PDEntry> entries, std::string_view key) {
    return std::ranges::find(entries, key, &PDEntry::key) != entries.end();
}

// Readers don't mind forms, fonts or resources that call themselves pages.
bool IsPageOrNode(const PDObj& object) {
    const PDValue& value = object.value;
    // The name alone doesn't count: a dictionary of type Page with none of the four keys below, or
    // with a Subtype, is treated like any other object.
    const bool isCalledSo = value["Type"].IsName("Page") || value["Type"].IsName("Pages");
    return isCalledSo && !object.hasStream && !value["Subtype"] &&
           (value["Parent"] || value["Kids"] || value["Contents"] || value["MediaBox"]);
}

// A key without a group of its own goes to Other. PageTree and Info never come from here, as they
// are filled separately.
PDLGroup GetGroup(std::string_view catalogKey) {
    if (catalogKey == "Threads") return PDLGroup::Threads;
    if (catalogKey == "Outlines") return PDLGroup::Outlines;
    if (catalogKey == "Names") return PDLGroup::Names;
    if (catalogKey == "AcroForm") return PDLGroup::AcroForm;
    if (catalogKey == "PageLabels") return PDLGroup::PageLabels;
    if (catalogKey == "StructTreeRoot") return PDLGroup::StructTreeRoot;
    return PDLGroup::Other;
}

} // namespace

bool PDLInput::ClassifyObjects() {
    // Kept before the page tree is read, because that adds objects and GetSize then grows.
    m_ownSize = GetSize();
    m_records.resize(m_ownSize);
    ReadPageTree();
    if (m_pageNumbers.empty()) return false;
    OrderPages();
    OrderCatalogObjects();
    OrderUpwardObjects();
    return true;
}

// ---- The page tree

void PDLInput::ReadPageTree() {
    const PDObj* catalog = GetObject(GetRoot());
    const PDObj* root = catalog ? GetObject(catalog->value["Pages"].GetReference()) : nullptr;
    // Without a usable root no page is found, and ClassifyObjects returns false.
    if (!root || root == catalog || !root->value["Kids"]) return;

    struct Level {
        std::size_t node;
        std::span<const PDValue> kids;
    };
    // A stack of its own instead of recursion, so that a deep tree doesn't use up the call stack.
    // Each level keeps the kids that are still to be read.
    std::vector<Level> levels;
    const auto descend = [&](const PDObj& object, std::size_t parent) {
        AddNode(object, parent);
        const PDValue& kids = object.value["Kids"];
        const bool isList = Resolve(kids).GetType() == PDType::Array;
        // A single kid that isn't in an array is read as a list of one.
        levels.push_back({m_nodes.size() - 1, isList ? Resolve(kids).GetElements() : std::span(&kids, 1)});
    };
    descend(*root, 0);
    while (!levels.empty()) {
        if (levels.back().kids.empty()) {
            levels.pop_back();
            continue;
        }
        const PDValue& kid = levels.back().kids.front();
        // The kid is taken off before descend adds a level, which may move the levels in memory.
        levels.back().kids = levels.back().kids.subspan(1);
        const std::size_t parent = levels.back().node;
        // A kid written in place has no number, but records and references need one, so it becomes
        // an object first.
        const PDObj* object = kid.IsDictionary()
                                  ? GetObject(NewObject(*GetObject(m_nodes[parent].number), kid))
                                  : FindOwnObject(kid.GetReference());
        if (!object || object == catalog || !object->value.IsDictionary()) continue;
        const Kind kind = m_records[object->number].kind;
        // Some pages call themselves nodes, but have no count.
        const bool isNode = object->value["Kids"] || (object->value["Type"].IsName("Pages") &&
                                                      object->value["Count"] && !object->value["Contents"]);
        if (!isNode)
            AddPage(*object, parent);
        else if (kind == Kind::Ordinary) // else the tree leads back to itself
            descend(*object, parent);
    }
    WriteNodes();
}

// One that pages need. If it is lost, a new object may have its number.
const PDObj* PDLInput::FindOwnObject(std::uint32_t number) {
    const PDObj* object = number < m_ownSize ? GetObject(number) : nullptr;
    if (!object) MissObject(number);
    return object;
}

// A page that shows nothing any more is as good as lost.
void PDLInput::CheckContents(const PDValue& contents) {
    std::span<const PDValue> streams = contents.GetElements();
    // The object is looked up for each page, its list only once: 500 pages that share a list of
    // 1,000 streams cause 1,000 lookups of streams, not 500,000.
    if (const std::uint32_t number = contents.GetReference(); number != 0) {
        const PDObj* object = FindOwnObject(number);
        // Many pages may share a long list.
        if (object && !std::exchange(m_records[number].isChecked, true))
            streams = object->value.GetElements();
    }
    for (const PDValue& stream : streams)
        if (stream.GetReference() != 0) (void)FindOwnObject(stream.GetReference());
}

// Sorts the entries three ways: what pages inherit goes to the attributes, what makes the tree is
// dropped because WriteNodes writes it anew, and the rest is kept for the node.
void PDLInput::AddNode(const PDObj& object, std::size_t parent) {
    m_records[object.number].kind = Kind::PagesNode;
    Node node;
    node.number = object.number;
    node.parent = parent;
    for (const PDEntry& entry : object.value.GetEntries()) {
        // ISO 32000-1, 7.7.3.4.
        if (Contains({"Resources", "MediaBox", "CropBox", "Rotate"}, entry.key)) {
            if (!IsNull(entry.value)) node.attributes.push_back({entry.key, ShareValue(object, entry.value)});
        } else if (!Contains({"Type", "Parent", "Kids", "Count"}, entry.key)) {
            node.ownEntries.push_back(entry);
        }
    }
    if (!m_nodes.empty()) {
        // The node's own attributes are already there and win: Rotate 90 here beats Rotate 0
        // above. The parent's list includes those of its own ancestors, so one step up is enough.
        for (const PDEntry& entry : m_nodes[parent].attributes)
            if (!HasKey(node.attributes, entry.key)) node.attributes.push_back(entry);
        m_nodes[parent].kids.push_back(PDValue::Reference(node.number));
    }
    m_nodes.push_back(std::move(node));
}

// Such an entry doesn't keep a page from inheriting another one.
bool PDLInput::IsNull(const PDValue& value) {
    const PDValue& resolved = Resolve(value);
    return !resolved || resolved.IsNull();
}

// What goes to many pages and may be large becomes an object of its own.
PDValue PDLInput::ShareValue(const PDObj& origin, const PDValue& value) {
    // An array of numbers such as [0 0 612 792] is small and is repeated in each page. A
    // dictionary of resources becomes one object, and the pages get a reference to it.
    const auto isSmall = [](const PDValue& part) {
        return !part.IsDictionary() && part.GetType() != PDType::Array && part.GetType() != PDType::String;
    };
    if (isSmall(value) ||
        (value.GetType() == PDType::Array && std::ranges::all_of(value.GetElements(), isSmall)))
        return value;
    return PDValue::Reference(NewObject(origin, value));
}

std::uint32_t PDLInput::NewObject(const PDObj& origin, const PDValue& value) {
    const std::uint32_t number = AddObject(origin, value);
    // The records must cover the new number. Resizing may move them, so no reference to a record
    // may be held across a call of this function.
    m_records.resize(GetSize());
    return number;
}

// Makes a page complete in itself: its own entries come first, then what its node hands down, then
// defaults. An earlier value is replaced only if it is null, so the order of the steps decides
// which one wins.
void PDLInput::AddPage(const PDObj& object, std::size_t parent) {
    std::uint32_t number = object.number;
    // A page that the tree shows twice counts twice.
    if (m_records[number].kind != Kind::Ordinary)
        number = NewObject(object, object.value);
    else
        CheckContents(object.value["Contents"]);
    m_records[number].kind = Kind::PageObject;
    m_pageNumbers.push_back(number);
    m_nodes[parent].kids.push_back(PDValue::Reference(number));
    // Counts only the pages directly below; WriteNodes adds those of the nodes further down.
    ++m_nodes[parent].pageCount;

    std::vector<PDEntry> entries;
    for (const PDEntry& entry : object.value.GetEntries())
        if (entry.key != "Parent")
            entries.push_back({entry.key, entry.key == "Type" ? PDValue::Name("Page") : entry.value});
    const auto add = [&](std::string_view key, const PDValue& value) {
        const auto known = std::ranges::find(entries, key, &PDEntry::key);
        if (known == entries.end())
            entries.push_back({key, value});
        else if (IsNull(known->value))
            known->value = value;
    };
    add("Type", PDValue::Name("Page"));
    entries.push_back({"Parent", PDValue::Reference(m_nodes[parent].number)});
    for (const PDEntry& entry : m_nodes[parent].attributes) add(entry.key, entry.value);
    // Comes after the inherited attributes, which would otherwise lose to the default.
    add("Rotate", PDValue::Integer(0));
    const auto mediaBox = std::ranges::find(entries, "MediaBox", &PDEntry::key);
    // The crop box falls back to the media box, so this must wait until both could be inherited.
    if (mediaBox != entries.end()) add("CropBox", PDValue(mediaBox->value));
    ReplaceValue(number, PDValue::Dictionary(m_arena.Keep(std::span<const PDEntry>(entries))));
}

// Without what the pages have inherited.
void PDLInput::WriteNodes() {
    // Children stand behind their parents, so going backwards each count is complete before it is
    // added: a root with 2 pages and a node of 3 gets 5. The root is left out, being its own
    // parent.
    for (std::size_t i = m_nodes.size(); i-- > 1;) {
        Node& node = m_nodes[i];
        Node& parent = m_nodes[node.parent];
        parent.pageCount += node.pageCount;
    }
    for (std::size_t i = 0; i < m_nodes.size(); ++i) {
        const Node& node = m_nodes[i];
        std::vector<PDEntry> entries = {
            {"Type", PDValue::Name("Pages")},
            {"Count", PDValue::Integer(node.pageCount)},
            {"Kids", PDValue::Array(m_arena.Keep(std::span<const PDValue>(node.kids)))},
        };
        if (i > 0) entries.push_back({"Parent", PDValue::Reference(m_nodes[node.parent].number)});
        entries.insert(entries.end(), node.ownEntries.begin(), node.ownEntries.end());
        ReplaceValue(node.number, PDValue::Dictionary(m_arena.Keep(std::span<const PDEntry>(entries))));
    }
}

// ---- The walk

void PDLInput::OrderPages() {
    // The catalog is written apart from all lists.
    m_records[GetRoot()].isClaimed = m_records[GetRoot()].isListed = true;
    for (const Node& node : m_nodes) {
        m_records[node.number].isClaimed = true;
        List(node.number, m_groups[static_cast<std::size_t>(PDLGroup::PageTree)]);
    }
    m_pages.reserve(m_pageNumbers.size());
    for (const std::uint32_t number : m_pageNumbers) {
        // Must come before ClaimObject, which takes the size of m_pages as the present page: the
        // first is 1, and 0 stands for no page.
        m_pages.push_back({m_pageObjects.size(), 0});
        (void)ClaimObject(number, true);
        ReadLinks(*GetObject(number));
        // The page is claimed and read here because Visit turns away whatever is marked as a page.
        // Its upward links, such as the one to its parent, are left out.
        Push(m_records[number].links, m_records[number].upwardLinks);
        Walk(true);
        m_pages.back().count = m_pageObjects.size() - m_pages.back().first;
    }
}

void PDLInput::OrderCatalogObjects() {
    for (const PDEntry& entry : GetObject(GetRoot())->value.GetEntries()) {
        if (entry.key == "Pages") continue;
        if (entry.key == "PageMode") m_outlinesFirst = Resolve(entry.value).IsName("UseOutlines");
        // ClaimObject files what the walk finds under m_group, so it must be set first.
        m_group = GetGroup(entry.key);
        Walk(entry.value);
    }
    PDObj trailer;
    trailer.hasPlainStrings = true;
    const PDValue value = GetInfo();
    const PDObj* info = GetObject(value.IsDictionary() ? NewObject(trailer, value) : value.GetReference());
    if (!info) return;
    m_infoNumber = info->number;
    // Only the dictionary itself goes to this group; what it refers to goes to Other. If a page or
    // the catalog has already reached it, its references have been followed too.
    m_group = PDLGroup::Info;
    if (!ClaimObject(info->number, false)) return;
    m_group = PDLGroup::Other;
    Walk(info->value);
}

// Nobody may have come by what only the objects below refer to.
void PDLInput::OrderUpwardObjects() {
    m_group = PDLGroup::Other;
    // The nodes were listed without ReadLinks, so their records hold no links and the loop below
    // finds nothing for them.
    for (const Node& node : m_nodes)
        for (const PDEntry& entry : node.ownEntries) Walk(entry.value);
    // The walk may list more objects, which are added to m_unchecked. It still ends, because each
    // object is listed only once.
    while (!m_unchecked.empty()) {
        const std::uint32_t number = m_unchecked.back();
        m_unchecked.pop_back();
        Push(m_records[number].upwardLinks, m_records[number].linksEnd);
        Walk(false);
    }
}

// Follows the upward references as well, since no record keeps them for later.
void PDLInput::Walk(const PDValue& value) {
    const std::size_t first = m_links.size();
    AddLinks(value);
    for (const Link& link : m_upwardLinks) m_links.push_back(link);
    m_upwardLinks.clear();
    Push(first, m_links.size());
    // The links were only needed for Push, which has copied them. They must go before the walk
    // starts: ReadLinks appends to m_links and records positions there, which a later cut would
    // destroy.
    m_links.resize(first);
    Walk(false);
}

void PDLInput::Walk(bool isPage) {
    while (!m_pending.empty()) {
        const Link link = m_pending.back();
        // Removed before the visit, which puts further links on the stack.
        m_pending.pop_back();
        Visit(link, isPage);
    }
}

void PDLInput::Visit(Link link, bool isPage) {
    if (link.number >= m_records.size() || m_records[link.number].kind != Kind::Ordinary) return;
    PDLObjectRecord& record = m_records[link.number];
    if (link.part == static_cast<std::uint32_t>(Part::XObjects)) {
        // The mark is set only when the dictionary was newly claimed, so its XObjects are followed
        // once for each claim.
        if (std::exchange(record.waitsForXObjects, false)) Push(record.xobjectLinks, record.upwardLinks);
        return;
    }
    const PDObj* object = GetObject(link.number);
    if (!object) return;
    // Pages outside the tree aren't part of the document.
    if (IsPageOrNode(*object) || !ClaimObject(link.number, isPage)) return;
    // Read at the first visit only; later pages use the same range of m_links.
    if (!record.hasLinks) ReadLinks(*object);
    record.waitsForXObjects = link.part == static_cast<std::uint32_t>(Part::WithoutXObjects);
    // Upward links are never pushed here; OrderUpwardObjects returns to them.
    Push(record.links, record.waitsForXObjects ? record.xobjectLinks : record.upwardLinks);
}

// Whether the walk goes on from there.
bool PDLInput::ClaimObject(std::uint32_t number, bool isPage) {
    PDLObjectRecord& record = m_records[number];
    // The catalog is claimed from the start, so a page that refers to it doesn't pull in the whole
    // document.
    if (record.isClaimed) return false;
    const auto share = [&] {
        // A font on pages 2, 3 and 4 enters m_shared once, when page 3 reaches it. One on pages 1
        // and 3 is marked as shared, but stays out of that list.
        if (!record.isOnFirstPage && !record.isShared) m_shared.push_back(number);
        record.isShared = true;
    };
    if (!isPage) {
        record.isClaimed = true;
        if (record.isOnPage)
            share();
        else
            List(number, m_groups[static_cast<std::size_t>(m_group)]);
        // What is on a page has had its references followed from there, so the walk needn't go on.
        return !record.isOnPage;
    }
    const auto page = static_cast<std::uint32_t>(m_pages.size());
    // Already reached from this page; this also ends cycles of references.
    if (record.page == page) return false;
    if (record.page != 0) {
        share();
        // It is in the list of each page that needs it, but List was called for the first one
        // only.
        m_pageObjects.push_back(number);
    } else {
        record.isOnFirstPage = page == 1;
        List(number, m_pageObjects);
    }
    record.isOnPage = true;
    record.page = page;
    return true;
}

void PDLInput::List(std::uint32_t number, Numbers& list) {
    list.push_back(number);
    m_records[number].isListed = true;
    m_unchecked.push_back(number);
}

// ---- References

void PDLInput::Push(std::size_t first, std::size_t end) {
    while (end > first) m_pending.push_back(m_links[--end]);
}

// Stores the links as three ranges that follow one another. If they start at 10, with 3 ordinary
// links, 1 of XObjects and 1 upward, the four positions are 10, 13, 14 and 15.
void PDLInput::ReadLinks(const PDObj& object) {
    const auto getEnd = [this] { return static_cast<std::uint32_t>(m_links.size()); };
    PDLObjectRecord& record = m_records[object.number];
    record.hasLinks = true;
    record.links = getEnd();
    if (object.hasStream)
        AddDictionaryLinks(object.value, {"XObject", "Length"}); // the length is written in place
    else if (object.value.IsDictionary())
        AddDictionaryLinks(object.value, {"XObject"});
    else
        AddLinks(object.value);
    record.xobjectLinks = getEnd();
    AddLinks(object.value["XObject"]);
    record.upwardLinks = getEnd();
    m_links.insert(m_links.end(), m_upwardLinks.begin(), m_upwardLinks.end());
    m_upwardLinks.clear();
    record.linksEnd = getEnd();
}

// Goes down through nested arrays and dictionaries but stops at references, which the walk follows
// later. Numbers without a record are dropped.
void PDLInput::AddLinks(const PDValue& value) {
    if (const std::uint32_t number = value.GetReference(); number != 0 && number < m_records.size())
        m_links.push_back({number, static_cast<std::uint32_t>(Part::All)});
    for (const PDValue& element : value.GetElements()) AddLinks(element);
    if (value.IsDictionary()) AddDictionaryLinks(value, {});
}

// The order of the calls is the order in which objects are written for a page: resources without
// XObjects, contents, XObjects, then the other entries.
void PDLInput::AddDictionaryLinks(const PDValue& dictionary,
                                  std::initializer_list<std::string_view> without) {
    const PDValue& resources = dictionary["Resources"];
    const std::uint32_t number = resources.GetReference() < m_records.size() ? resources.GetReference() : 0;
    // The same object is linked twice, before and after the contents; the part tells Visit which
    // of its links to follow.
    if (number != 0) m_links.push_back({number, static_cast<std::uint32_t>(Part::WithoutXObjects)});
    if (resources.IsDictionary()) AddDictionaryLinks(resources, {"XObject"});
    AddLinks(dictionary["Contents"]);
    if (number != 0) m_links.push_back({number, static_cast<std::uint32_t>(Part::XObjects)});
    AddLinks(resources["XObject"]);

    // The beads of an article lead from page to page, all through the document.
    const bool isBead =
        dictionary["N"].GetReference() != 0 && dictionary["V"].GetReference() != 0 && dictionary["R"];
    for (const PDEntry& entry : dictionary.GetEntries()) {
        if (Contains({"Resources", "Contents", "Next"}, entry.key) || Contains(without, entry.key)) continue;
        if (Contains({"Parent", "Prev"}, entry.key) || (isBead && Contains({"N", "V", "T"}, entry.key))) {
            // AddLinks can only append to m_links, so the new tail is moved to m_upwardLinks and
            // cut off again.
            const std::size_t first = m_links.size();
            AddLinks(entry.value);
            m_upwardLinks.insert(m_upwardLinks.end(), m_links.begin() + static_cast<std::ptrdiff_t>(first),
                                 m_links.end());
            m_links.resize(first);
        } else {
            AddLinks(entry.value);
        }
    }
    AddLinks(dictionary["Next"]); // an item of an outline comes before the one behind it, with all below it
}

} // namespace PDL
