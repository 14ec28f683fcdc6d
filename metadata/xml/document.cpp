/*
 * Builds the tree of an XML document, answers questions about it and gives errors on its nodes a
 * path. Elements are appended from the top down, and each finds or declares its namespace through
 * DeclareNamespace, which searches the element and its ancestors. A new child copies its parent's
 * pointers to the nearest xml:lang and xml:base, so attributes have to be there before children.
 * Errors go to the document's error context with an XPath that GetPath puts together from the
 * steps of the node and its ancestors.
 */
#include "metadata/xml/document.h"

#include "common/utf.h"

#include <algorithm>
#include <unordered_map>

namespace XML {

namespace {

// Names and paths can be as long as a file likes, which may have a fault in each of its nodes, and every
// report tells a path.
constexpr std::size_t kLongestShownName = 200;
// Tested before a step is added, so a path can exceed it by one step.
constexpr std::size_t kLongestPath = 1000;

} // namespace

BSE::CErrorHandler* CNode::GetErrorHandler() {
    return BSE::GetErrorHandler(m_document.GetErrorContext());
}

// The path has to be added before the error is moved on to the document's context, which isn't
// told the node.
void CNode::Report(BSE::CErrorPtr error) {
    if (!error) return;
    AddContext(*error);
    BSE::ReportError(m_document.GetErrorContext(), std::move(error));
}

// Messages get no path, and are dropped when the document has no context.
void CNode::ReportMessage(std::uint32_t code, BSE::FormatArguments arguments) {
    if (m_document.GetErrorContext()) m_document.GetErrorContext()->ReportMessage(code, arguments);
}

// Text nodes and instructions add no step of their own, so they show their parent's path. An
// instruction at the top has none, and the property is left out.
void CNode::AddContext(BSE::IError& error) {
    if (const std::string path = GetPath(); !path.empty()) error.GetProperties().SetText("XPath", path);
}

// Climbs to the root, putting each step in front. When that gets too long, the end nearest the
// node is kept and "..." stands for the rest.
std::string CNode::GetPath() const {
    std::string path;
    for (const CNode* node = this; node; node = node->m_parent) {
        if (path.size() > kLongestPath) return "..." + path;
        path.insert(0, node->GetStep());
    }
    return path;
}

CNSNode::CNSNode(CDocument& document, CElement* parent, std::string_view ns, std::string_view prefix,
                 std::string_view localName)
    : CNode(document, parent), m_prefix(prefix), m_localName(localName) {
    // Interned so that the view doesn't depend on the caller's text; it holds as long as the
    // document's pool.
    if (!ns.empty()) m_namespace = document.GetUriPool().Intern(ns);
}

std::string CNSNode::GetNodeName() const {
    return m_prefix.empty() ? m_localName : m_prefix + ':' + m_localName;
}

std::string CNSNode::GetShownName() const {
    const std::string_view prefix = m_prefix, name = m_localName;
    std::string shown(prefix.substr(0, kLongestShownName));
    if (!shown.empty()) shown += ':';
    return shown.append(name.substr(0, kLongestShownName));
}

// Not null: the node is an element itself, or an attribute, whose parent is the element it was
// made for. GetLanguage and GetBaseUri rely on that.
const CElement* CNSNode::GetElement() const {
    const auto* element = dynamic_cast<const CElement*>(this);
    return element ? element : GetParentElement();
}

std::string_view CNSNode::GetLanguage() const {
    const CAttr* language = GetElement()->m_language;
    return language ? std::string_view(language->GetValue()) : std::string_view();
}

std::string_view CNSNode::GetBaseUri() const {
    const CAttr* base = GetElement()->m_base;
    return base ? std::string_view(base->GetValue()) : std::string_view();
}

CAttr::CAttr(CElement& element, std::string_view ns, std::string_view prefix, std::string_view localName,
             std::string_view value)
    : CNSNode(element.GetDocument(), &element, ns, prefix, localName), m_value(value) {}

std::string CAttr::GetStep() const {
    return "/@" + GetShownName();
}

CElement::CElement(CDocument& document, CElement* parent, std::string_view ns, std::string_view prefix,
                   std::string_view localName)
    : CNSNode(document, parent, ns, prefix, localName) {
    // Copied once: an xml:lang that the parent gets later doesn't reach this child.
    if (!parent) return;
    m_language = parent->m_language;
    m_base = parent->m_base;
}

std::string CElement::GetTextContent() const {
    std::string text;
    for (const CNodePtr& child : m_children)
        if (!dynamic_cast<const CProcessingInstruction*>(child.get())) text += child->GetTextContent();
    return text;
}

std::vector<CElement*> CElement::GetChildElements() const {
    std::vector<CElement*> elements;
    for (const CNodePtr& child : m_children)
        if (auto* element = dynamic_cast<CElement*>(child.get())) elements.push_back(element);
    return elements;
}

CAttr* CElement::GetAttributeNode(std::string_view ns, std::string_view localName) const {
    for (const auto& attribute : m_attributes)
        if (attribute->Is(ns, localName)) return attribute.get();
    return nullptr;
}

std::string CElement::DeclareNamespace(std::string_view ns, std::string_view prefix) {
    if (ns.empty()) return {};
    if (const std::string* known = FindPrefix(ns)) return *known;
    std::string chosen(prefix);
    const std::size_t count = m_declarations ? m_declarations->byPrefix.GetCount() : 0;
    // With three declarations here and no prefix made up yet, the first try is "ns4". Keeping the
    // last number spares later calls those already tried.
    m_lastNumber = std::max(m_lastNumber, count);
    // An empty prefix is no NCName, so the default namespace isn't chosen. FindNamespace looks at
    // the ancestors too, so the new prefix doesn't hide one from further up.
    while (!IsNCName(chosen) || chosen.starts_with("xml") || FindNamespace(chosen))
        chosen = "ns" + std::to_string(++m_lastNumber);
    Declare(chosen, ns);
    return chosen;
}

CElement& CElement::AppendElement(std::string_view ns, std::string_view prefix, std::string_view localName) {
    m_children.push_back(std::make_unique<CElement>(GetDocument(), this, ns, prefix, localName));
    auto& element = static_cast<CElement&>(*m_children.back());
    // The element must exist first, since the declaration is stored on it. The prefix can differ
    // from the one asked for.
    element.m_prefix = element.DeclareNamespace(ns, prefix);
    return element;
}

void CElement::AppendAttribute(std::string_view ns, std::string_view prefix, std::string_view localName,
                               std::string_view value) {
    AddAttribute(ns, DeclareNamespace(ns, prefix), localName, value);
}

void CElement::AddAttribute(std::string_view ns, std::string_view prefix, std::string_view localName,
                            std::string_view value) {
    m_attributes.push_back(std::make_unique<CAttr>(*this, ns, prefix, localName, value));
    const CAttr* const attribute = m_attributes.back().get();
    // This element and its descendants keep plain pointers to the attribute. They survive growth
    // of the vector, which owns each attribute through a unique_ptr.
    if (attribute->Is(kXmlNamespace, "lang")) m_language = attribute;
    if (attribute->Is(kXmlNamespace, "base")) m_base = attribute;
}

void CElement::AppendText(std::string_view text) {
    if (text.empty()) return;
    // Text that follows text is joined to it, so two text nodes never stand side by side through
    // this method.
    if (auto* last = m_children.empty() ? nullptr : dynamic_cast<CText*>(m_children.back().get()))
        last->Append(text);
    else
        m_children.push_back(std::make_unique<CText>(GetDocument(), this, text));
}

// Both maps are filled together: FindPrefix takes a prefix from byNamespace and relies on byPrefix
// having it.
void CElement::Declare(std::string_view prefix, std::string_view ns) {
    if (!m_declarations) m_declarations = std::make_unique<DeclaredNames>();
    m_declarations->byPrefix.SetAt(prefix, std::string(ns));
    m_declarations->byNamespace.SetAt(ns, std::string(prefix));
}

const std::string* CElement::FindNamespace(std::string_view prefix) const {
    for (const CElement* element = this; element; element = element->GetParentElement())
        if (element->m_declarations)
            if (const std::string* ns = element->m_declarations->byPrefix.Find(prefix)) return ns;
    return nullptr;
}

const std::string* CElement::FindPrefix(std::string_view ns) const {
    static const std::string xml = "xml";
    if (ns == kXmlNamespace) return &xml;
    for (const CElement* element = this; element; element = element->GetParentElement()) {
        if (!element->m_declarations) continue;
        const std::string* prefix = element->m_declarations->byNamespace.Find(ns);
        // The prefix may mean something else by now. If an outer element binds "a" to U1 and an
        // inner one binds "a" to U2, a search for U1 from the inner one finds "a" but must pass it
        // over.
        if (prefix && *FindNamespace(*prefix) == ns) return prefix;
    }
    return nullptr;
}

std::string CElement::GetStep() const {
    if (GetParentElement()) GetParentElement()->NumberChildren();
    return '/' + GetShownName() + (m_position ? '[' + std::to_string(m_position) + ']' : std::string());
}

// All at once: counting for each report would take forever in a long list full of faults.
void CElement::NumberChildren() {
    // Runs once for each parent; the numbers stay as they were then.
    if (std::exchange(m_areChildrenNumbered, true)) return;
    std::unordered_map<std::string, std::vector<CElement*>> byName;
    for (CElement* child : GetChildElements()) byName[child->GetNodeName()].push_back(child);
    // Three rdf:li get 1, 2 and 3, while a single rdf:Seq keeps 0 and shows no number in the path.
    for (const auto& [name, elements] : byName)
        for (std::uint32_t i = 0; elements.size() > 1 && i < elements.size(); ++i)
            elements[i]->m_position = i + 1;
}

CElement* CDocument::GetDocumentElement() const {
    for (const CNodePtr& child : m_children)
        if (auto* element = dynamic_cast<CElement*>(child.get())) return element;
    return nullptr;
}

CElement& CDocument::AppendElement(std::string_view ns, std::string_view prefix, std::string_view localName) {
    m_children.push_back(std::make_unique<CElement>(*this, nullptr, ns, prefix, localName));
    auto& element = static_cast<CElement&>(*m_children.back());
    element.m_prefix = element.DeclareNamespace(ns, prefix);
    return element;
}

// XML 1.0, 2.3, in its fifth edition, which libxml2 reads by. Its own check for names keeps to the fourth.
bool IsNCName(std::string_view text) {
    struct Range {
        char32_t first, last;
    };
    // The colon is missing here and below, so "x:y" fails.
    static constexpr Range starts[] = {
        {'A', 'Z'},       {'_', '_'},       {'a', 'z'},       {0xC0, 0xD6},     {0xD8, 0xF6},
        {0xF8, 0x2FF},    {0x370, 0x37D},   {0x37F, 0x1FFF},  {0x200C, 0x200D}, {0x2070, 0x218F},
        {0x2C00, 0x2FEF}, {0x3001, 0xD7FF}, {0xF900, 0xFDCF}, {0xFDF0, 0xFFFD}, {0x10000, 0xEFFFF},
    };
    // Allowed from the second character on: "a-1" passes, "1a" doesn't.
    static constexpr Range others[] = {
        {'-', '.'}, {'0', '9'}, {0xB7, 0xB7}, {0x300, 0x36F}, {0x203F, 0x2040}};
    if (text.empty()) return false;
    bool isStart = true;
    while (!text.empty()) {
        const auto [character, valid, length] = common::DecodeUtf8(text);
        const auto holds = [character = character](Range range) {
            return character >= range.first && character <= range.last;
        };
        // Damaged UTF-8 in any place makes the whole text fail.
        if (!valid ||
            (std::ranges::none_of(starts, holds) && (isStart || std::ranges::none_of(others, holds))))
            return false;
        isStart = false;
        text.remove_prefix(length);
    }
    return true;
}

} // namespace XML
