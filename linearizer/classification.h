// Decides which objects of a document belong to its first page, to other pages, to several, or to none.
#pragma once

#include "linearizer/file.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

namespace PDL {

// What the document consists of apart from its pages, in the order in which it is written.
enum class PDLGroup : std::uint8_t {
    PageTree,
    Outlines,
    Threads,
    Names,
    Info, // the trailer leads to it
    AcroForm,
    PageLabels,
    Other,
    StructTreeRoot,
};
inline constexpr std::size_t kGroupCount = 9;

// An input whose objects are sorted for a linearized file.
//
// The page tree is read first: it alone says what is a page, how many there are and what they inherit. Then
// the walk goes from each page along all references but those that lead up or to other pages; an object that
// a second page reaches is shared. What the pages don't need belongs to the entry of the catalog that leads
// to it.
class PDLInput : public PDFile {
public:
    using Numbers = std::vector<std::uint32_t>;

    // False when the document has no pages.
    [[nodiscard]] bool ClassifyObjects();

    // The objects of a page, counted from 0: the page itself, then what it needs in the order in which it
    // needs it, shared objects included.
    [[nodiscard]] std::span<const std::uint32_t> GetPageList(std::size_t page) const {
        return std::span(m_pageObjects).subspan(m_pages[page].first, m_pages[page].count);
    }
    [[nodiscard]] std::size_t GetPageCount() const { return m_pages.size(); }
    // Objects that several pages need, but not the first.
    [[nodiscard]] const Numbers& GetSharedList() const { return m_shared; }
    [[nodiscard]] const Numbers& GetGroupList(PDLGroup group) const {
        return m_groups[static_cast<std::size_t>(group)];
    }
    // The document opens with its outlines, so they are to arrive with the first page.
    [[nodiscard]] bool OutlinesFirst() const { return m_outlinesFirst; }
    // The number of the document information dictionary, in whichever list it is; 0 when there is none.
    [[nodiscard]] std::uint32_t GetInfoNumber() const { return m_infoNumber; }
    [[nodiscard]] bool IsShared(std::uint32_t number) const { return m_records[number].isShared; }
    // Whether the object is in one of the lists.
    [[nodiscard]] bool IsListed(std::uint32_t number) const {
        return number < m_records.size() && m_records[number].isListed;
    }

private:
    enum class Kind : std::uint8_t { Ordinary, PageObject, PagesNode };
    // The references of a dictionary's XObjects wait for its owner's content streams: a page shows text
    // first.
    enum class Part : std::uint8_t { All, WithoutXObjects, XObjects };
    struct Link {
        std::uint32_t number : 30;
        std::uint32_t part : 2;
    };
    struct PDLObjectRecord {
        std::uint32_t page = 0; // the last one that claimed the object, counted from 1
        // References in the order of the walk, in m_links: ordinary ones, those of XObjects, and those that
        // the walk doesn't follow.
        std::uint32_t links = 0;
        std::uint32_t xobjectLinks = 0;
        std::uint32_t upwardLinks = 0;
        std::uint32_t linksEnd = 0;
        Kind kind = Kind::Ordinary;
        bool hasLinks = false;
        bool isClaimed = false; // by a group of the catalog, for good
        bool isShared = false;
        bool isOnFirstPage = false;
        bool isOnPage = false;
        bool isListed = false;
        bool waitsForXObjects = false;
        bool isChecked = false; // as the contents of a page
    };
    struct Page {
        std::size_t first = 0; // in m_pageObjects
        std::size_t count = 0;
    };
    struct Node {
        std::uint32_t number = 0;
        std::size_t parent = 0;          // index of its node; the root is its own
        std::vector<PDEntry> attributes; // for the pages below, those of the nodes above included
        std::vector<PDEntry> ownEntries; // that neither make the tree nor are inherited
        std::vector<PDValue> kids;
        std::int64_t pageCount = 0;
    };

    // The page tree.
    void ReadPageTree();
    [[nodiscard]] const PDObj* FindOwnObject(std::uint32_t number);
    void AddNode(const PDObj& object, std::size_t parent);
    void AddPage(const PDObj& object, std::size_t parent);
    void CheckContents(const PDValue& contents);
    void WriteNodes();
    [[nodiscard]] bool IsNull(const PDValue& value);
    [[nodiscard]] PDValue ShareValue(const PDObj& origin, const PDValue& value);
    std::uint32_t NewObject(const PDObj& origin, const PDValue& value);

    // The walk.
    void OrderPages();
    void OrderCatalogObjects();
    void OrderUpwardObjects();
    void Visit(Link link, bool isPage);
    void Walk(const PDValue& value);
    void Walk(bool isPage); // along m_pending
    [[nodiscard]] bool ClaimObject(std::uint32_t number, bool isPage);
    void List(std::uint32_t number, Numbers& list);

    // References.
    void ReadLinks(const PDObj& object);
    void AddLinks(const PDValue& value);
    void AddDictionaryLinks(const PDValue& dictionary, std::initializer_list<std::string_view> without);
    void Push(std::size_t first, std::size_t end);

    std::uint32_t m_ownSize = 0;            // of the document, before objects were added
    std::vector<PDLObjectRecord> m_records; // by object number
    std::vector<Link> m_links;
    std::vector<Link> m_upwardLinks; // of the object that is being read
    std::vector<Link> m_pending;     // a stack: what comes first is last
    std::vector<Node> m_nodes;       // each behind its parent
    std::vector<Page> m_pages;
    Numbers m_pageNumbers;
    Numbers m_pageObjects;
    Numbers m_shared;
    Numbers m_unchecked; // listed objects whose upward references nobody has looked at
    std::array<Numbers, kGroupCount> m_groups;
    PDLGroup m_group = PDLGroup::PageTree;
    std::uint32_t m_infoNumber = 0;
    bool m_outlinesFirst = false;
};

} // namespace PDL
