/*
 * Links metadata nodes to what holds them and turns those links into the paths that error reports
 * carry. Arrays and structures take a node over and write themselves into it as holder, with an
 * index or a name; GetPath climbs from there to the root. An error reported on a node gets its
 * path and goes on to the parent context of the CMeta. Names are pointers from that CMeta's pool,
 * so nodes and keys make sense only in their own tree.
 */
#include "metadata/xmp/tree.h"

namespace XMP {

CNode::~CNode() = default;

std::optional<BSE::CDate> CNode::GetDate() const {
    const auto text = GetValue();
    BSE::CDate date;
    if (!text || !date.Parse(*text, BSE::DateStyle::Xmp)) return std::nullopt;
    return date;
}

CNode* CNode::GetQualifier(std::string_view ns, std::string_view name) const {
    return m_qualifiers ? m_qualifiers->GetProperty(ns, name) : nullptr;
}

CNode* CNode::SetQualifier(std::string_view ns, std::string_view name, CNodePtr node) {
    if (!m_qualifiers) {
        m_qualifiers = m_meta.NewStructure();
        // The qualifiers are in no container, so this link is set by hand; without it GetPath
        // would stop here and lose everything above.
        m_qualifiers->m_holder = this;
    }
    return m_qualifiers->SetProperty(ns, name, std::move(node));
}

// Files may have long names in deep nesting, and a fault in each node: every report tells a path.
std::string CNode::GetPath() const {
    constexpr std::size_t kLongest = 1000;
    std::string path;
    for (const CNode* node = this; node->m_holder; node = node->m_holder) {
        // Tested before a step is added, so a path may end up longer than kLongest; what is cut is
        // the part next to the root.
        if (path.size() > kLongest) return "..." + path;
        const bool isLast = path.empty();
        const std::string step = node->GetStep();
        path.insert(0, isLast || step == "@" ? step : step + '/');
    }
    return path;
}

std::string CNode::GetStep() const {
    if (m_holder->m_qualifiers.get() == this) return "@";
    if (!m_name) return "*[" + std::to_string(m_index) + ']';
    constexpr std::size_t kLongest = 200;
    const RDF::CUriNamespacePool& names = m_meta.GetNames();
    const auto* name = names.GetName(*m_name);
    std::string step(names.GetPrefix(*name->ns));
    if (!step.empty()) step += ':';
    return step.append(name->local, 0, kLongest);
}

BSE::CErrorHandler* CNode::GetErrorHandler() {
    return BSE::GetErrorHandler(m_meta.GetParentContext());
}

void CNode::Report(BSE::CErrorPtr error) {
    if (!error) return;
    AddContext(*error);
    BSE::ReportError(m_meta.GetParentContext(), std::move(error));
}

void CNode::ReportMessage(std::uint32_t code, BSE::FormatArguments arguments) {
    if (BSE::IErrorContext* context = m_meta.GetParentContext()) context->ReportMessage(code, arguments);
}

void CNode::AddContext(BSE::IError& error) {
    if (const std::string path = GetPath(); !path.empty()) error.GetProperties().SetText("XmpPath", path);
}

CNode* CArray::Append(CNodePtr node) {
    if (!node) return nullptr;
    node->m_holder = this;
    node->m_index = m_items.size();
    m_items.push_back(std::move(node));
    return m_items.back().get();
}

void CArray::SetAt(std::size_t index, CNodePtr node) {
    if (!node || index >= m_items.size()) return;
    node->m_holder = this;
    node->m_index = index;
    m_items[index] = std::move(node);
}

// The comparison is exact: "en" finds neither "en-US" nor "EN".
CLiteral* CArray::FindLanguage(std::string_view language) const {
    for (const CNodePtr& item : m_items)
        if (auto* literal = dynamic_cast<CLiteral*>(item.get());
            literal && literal->GetLanguage() == language)
            return literal;
    return nullptr;
}

CNode* CStructure::GetProperty(std::string_view ns, std::string_view name) const {
    const XML::CUri* key = GetMeta().GetNames().MakeUri(ns, name);
    return key ? m_properties.Lookup(key).get() : nullptr;
}

CNode* CStructure::SetProperty(std::string_view ns, std::string_view name, CNodePtr node) {
    RDF::CUriNamespacePool& names = GetMeta().GetNames();
    const XML::CUri* key = names.MakeUri(ns, name);
    if (!node || !key) return nullptr;
    const XML::CUri* fieldNamespace = &names.Intern(ns);
    // Has to come before SetAt, while the structure can still be empty. Once a second namespace
    // comes in, the field stays null: with properties from A, B and A in turn it goes A, null,
    // null.
    if (IsEmpty()) m_fieldNamespace = fieldNamespace;
    if (m_fieldNamespace != fieldNamespace) m_fieldNamespace = nullptr;
    node->m_holder = this;
    node->m_name = key;
    CNode* stored = node.get();
    m_properties.SetAt(key, std::move(node));
    return stored;
}

CNodePtr CStructure::RemoveProperty(std::string_view ns, std::string_view name) {
    const XML::CUri* key = GetMeta().GetNames().MakeUri(ns, name);
    CNodePtr node = key ? m_properties.RemoveKey(key) : nullptr;
    if (node) {
        node->m_holder = nullptr;
        // GetStep looks at the name before the index, so a name left behind would show up in paths
        // if the node were put into an array later.
        node->m_name = nullptr;
    }
    return node;
}

// The node pointers in the list own nothing: one dangles as soon as its property is replaced, or
// is removed and then dropped.
std::vector<CStructure::Property> CStructure::GetProperties() const {
    std::vector<Property> properties;
    properties.reserve(m_properties.GetCount());
    for (const auto& [key, node] : m_properties) {
        const auto* name = GetMeta().GetNames().GetName(*key);
        properties.push_back({*name->ns, name->local, node.get()});
    }
    return properties;
}

void CStructure::SetText(std::string_view ns, std::string_view name, std::string_view text) {
    SetProperty(ns, name, GetMeta().NewLiteral(text));
}

// Replaces the whole property, so texts in other languages that were stored there are lost.
void CStructure::SetLocalizedText(std::string_view ns, std::string_view name, std::string_view text) {
    auto alternatives = GetMeta().NewArray(ArrayKind::Alt);
    alternatives->Append(GetMeta().NewLiteral(text, "x-default"));
    SetProperty(ns, name, std::move(alternatives));
}

void CStructure::SetTextSeq(std::string_view ns, std::string_view name, std::string_view text) {
    auto items = GetMeta().NewArray(ArrayKind::Seq);
    items->Append(GetMeta().NewLiteral(text));
    SetProperty(ns, name, std::move(items));
}

std::string_view CStructure::GetFieldNamespace() const {
    return m_fieldNamespace ? std::string_view(*m_fieldNamespace) : std::string_view();
}

// The new node refers to this CMeta but has no holder, and so no path, until it is stored.
std::unique_ptr<CLiteral> CMeta::NewLiteral(std::string_view text, std::string_view language) {
    return std::make_unique<CLiteral>(*this, text, language);
}

std::unique_ptr<CLiteral> CMeta::NewDate(const BSE::CDate& date) {
    return NewLiteral(date.Format(BSE::DateStyle::Xmp));
}

std::unique_ptr<CArray> CMeta::NewArray(ArrayKind kind) {
    return std::make_unique<CArray>(*this, kind);
}

std::unique_ptr<CStructure> CMeta::NewStructure() {
    return std::make_unique<CStructure>(*this);
}

std::string GetText(const CNode* node) {
    return std::string(node ? node->GetValue().value_or("") : "");
}

} // namespace XMP
