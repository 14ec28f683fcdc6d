/*
 * Turns an RDF graph into the XMP tree. The constructor counts what the graph holds and sets
 * budgets from it; Read then goes through the resources, named ones first, and merges their
 * properties into one CMeta. ReadValue and ReadResource call each other down the graph and decide
 * between literal, qualified value, array and structure. What doesn't fit is reported, marked in
 * m_result and left out or simplified. An object serves for one reading, since Read moves the
 * result out.
 */
#include "metadata/xmp/rdf.h"

#include "base/errorcodes.h"
#include "common/budget.h"
#include "common/depthguard.h"
#include "metadata/xmp/compare.h"

#include <map>

namespace XMP {

namespace {

// Resources may refer to each other in a line as long as the file likes.
constexpr int kDeepest = 100;

// A resource counts as nothing here; its properties are charged when it is entered.
std::size_t GetTextSize(const RDF::CProperty& property) {
    const RDF::CLiteral* literal = property.GetLiteral();
    return literal ? literal->text.size() + literal->language.size() : 0;
}

class CRdfReader {
public:
    CRdfReader(const RDF::CGraph& graph, BSE::IErrorContext* context);

    CReadResult Read();

private:
    void ReadTopLevel(const RDF::CResource& resource);
    // False when the file has asked for more than it may.
    bool Spend(common::Budget& budget, std::size_t amount);
    CNodePtr ReadValue(const RDF::CProperty& property);
    CNodePtr ReadResource(const RDF::CResource& resource);
    CNodePtr ReadQualifiedValue(const RDF::CResource& resource, const RDF::CProperty& value);
    CNodePtr ReadArray(const RDF::CResource& resource, ArrayKind kind);
    CNodePtr ReadStructure(const RDF::CResource& resource);
    void ReadFields(const RDF::CResource& resource, CStructure& to);
    void StoreField(CStructure& to, const RDF::CUriNamespacePool::Name& name, CNodePtr node);
    std::optional<ArrayKind> GetArrayKind(const RDF::CResource& resource);

    const RDF::CUriNamespacePool::Name& GetName(const XML::CUri& uri) const;
    void Report(std::uint32_t code) { BSE::ReportError(m_context, code); }
    void ReportName(std::uint32_t code, const RDF::CUriNamespacePool::Name& name);
    void Break(std::uint32_t code) {
        m_result.isConforming = false;
        Report(code);
    }

    const RDF::CGraph& m_graph;
    BSE::IErrorContext* m_context;
    // URIs are compared as pointers in this class, which relies on the graph handing out one
    // object for each URI. An equal URI made elsewhere would not match.
    const XML::CUri* m_type;
    const XML::CUri* m_value;
    CReadResult m_result;
    std::unordered_map<const RDF::CResource*, int> m_open; // how often each is being read
    int m_depth = 0;
    // Properties, and bytes of their texts, that may still be read.
    common::Budget m_properties{0};
    common::Budget m_text{0};
};

CRdfReader::CRdfReader(const RDF::CGraph& graph, BSE::IErrorContext* context)
    : m_graph(graph), m_context(context), m_type(graph.MakeRdfUri("type")),
      m_value(graph.MakeRdfUri("value")) {
    m_result.meta = std::make_unique<CMeta>(context);
    m_result.hasGaps = graph.HasGaps();
    // Resources that many properties share are copied for each. A few that share each other in turn would
    // fill any memory.
    std::size_t properties = 0, text = 0;
    for (const auto& resource : graph.GetResources()) {
        properties += resource->GetProperties().size();
        for (const RDF::CProperty& property : resource->GetProperties()) text += GetTextSize(property);
    }
    // Four times the graph's own size leaves room for some sharing: with 10 properties in the
    // graph, 40 may be read, and a resource counts again each time it is entered.
    m_properties = common::Budget(4 * properties);
    m_text = common::Budget(4 * text);
}

CReadResult CRdfReader::Read() {
    // This is a remark and no more: isConforming stays as it is.
    for (const auto& [ns, prefix] : m_graph.GetNames().GetPrefixes())
        if (!ns->GetText().ends_with('/') && !ns->GetText().ends_with('#'))
            BSE::ReportError(m_context, XMP_I_META_INVNSURI, {{"uri", *ns}});
    // Named resources go first, so that the about URI comes from one of them before anything
    // without a name is merged in.
    for (const auto& resource : m_graph.GetResources())
        if (resource->GetUri()) ReadTopLevel(*resource);
    // A nameless resource that is the object of a property is skipped, since it is read where the
    // property refers to it.
    for (const auto& resource : m_graph.GetResources())
        if (!resource->GetUri() && !resource->IsObject()) ReadTopLevel(*resource);
    return std::move(m_result);
}

void CRdfReader::ReadTopLevel(const RDF::CResource& resource) {
    if (resource.GetProperties().empty() || !Spend(m_properties, resource.GetProperties().size())) return;
    // Marks the resource as open, so that ReadResource notices a property further down that leads
    // back to it. The guard refers to a counter inside m_open while other resources are added;
    // that works because an unordered_map doesn't move its elements when it grows.
    const common::DepthGuard turn(m_open[&resource], 1);
    CMeta& meta = *m_result.meta;
    // The first named resource gives the tree its URI. A further one breaks conformance once the
    // tree holds something, yet its properties are merged in all the same, as are those of a
    // resource without a name.
    if (!resource.GetUri())
        Report(XMP_W_META_ANONRES);
    else if (meta.IsEmpty())
        meta.SetAboutUri(*resource.GetUri());
    else
        Break(XMP_W_META_MULTRES);
    // A type has no place in the tree at this level: it is reported here, and ReadFields then
    // passes over it.
    for (const RDF::CProperty& property : resource.GetProperties())
        if (const RDF::CResource* type = property.GetResource();
            type && type->GetUri() && property.predicate == m_type)
            ReportName(XMP_W_META_MAINTYPED, GetName(*type->GetUri()));
    ReadFields(resource, meta);
}

bool CRdfReader::Spend(common::Budget& budget, std::size_t amount) {
    // Both budgets are looked at, whichever is asked: when one is overdrawn, texts and properties
    // are refused alike. Taking the state from before the call keeps the error from being reported
    // with each refusal.
    const bool wasOverdrawn = m_properties.IsOverdrawn() || m_text.IsOverdrawn();
    if (!wasOverdrawn && budget.Take(amount)) return true;
    if (!wasOverdrawn) Break(XMP_E_META_LOOP);
    m_result.hasGaps = true;
    return false;
}

CNodePtr CRdfReader::ReadValue(const RDF::CProperty& property) {
    // Charged before the text is copied. For a resource the amount is zero, but an overdrawn
    // budget still ends the descent here.
    if (!Spend(m_text, GetTextSize(property))) return nullptr;
    if (const RDF::CResource* resource = property.GetResource()) return ReadResource(*resource);
    const RDF::CLiteral& literal = *property.GetLiteral();
    // The text is kept and its datatype dropped.
    if (literal.datatype) Break(XMP_W_META_DATATYPE);
    return m_result.meta->NewLiteral(literal.text, literal.language);
}

// Null when it lies too deep.
CNodePtr CRdfReader::ReadResource(const RDF::CResource& resource) {
    // A name without properties is a simple value: <cc:license rdf:resource="http://…"/>.
    if (resource.GetUri() && resource.GetProperties().empty())
        return m_result.meta->NewLiteral(*resource.GetUri());

    // The first guard limits the nesting of resources as a whole, the second how often this one is
    // open. If A refers to B and B back to A, the inner A fails the second guard and becomes a
    // literal with its URI, while the outer one is read to its end.
    const common::DepthGuard level(m_depth, kDeepest);
    const common::DepthGuard turn(m_open[&resource], 1);
    if (!level.Ok() || !turn.Ok()) Break(XMP_E_META_LOOP);
    if (!level.Ok()) {
        m_result.hasGaps = true;
        return nullptr;
    }
    // Within itself, a resource is no more than its name. One without a name can't be there.
    if (!turn.Ok()) return m_result.meta->NewLiteral(*resource.GetUri());
    // Charged on every entry, also for a resource that was read elsewhere before, because its
    // nodes are made anew.
    if (!Spend(m_properties, resource.GetProperties().size())) return nullptr;
    // The value is looked for before the type, so a resource that has both is read as a qualified
    // value and its type is ignored.
    if (const RDF::CProperty* value = resource.FindProperty(m_value))
        return ReadQualifiedValue(resource, *value);
    if (const auto kind = GetArrayKind(resource)) return ReadArray(resource, *kind);
    return ReadStructure(resource);
}

std::optional<ArrayKind> CRdfReader::GetArrayKind(const RDF::CResource& resource) {
    const RDF::CProperty* property = resource.FindProperty(m_type);
    const RDF::CResource* type = property ? property->GetResource() : nullptr;
    if (!type || !type->GetUri()) return std::nullopt;
    if (type->GetUri() == m_graph.MakeRdfUri("Bag")) return ArrayKind::Bag;
    if (type->GetUri() == m_graph.MakeRdfUri("Seq")) return ArrayKind::Seq;
    if (type->GetUri() == m_graph.MakeRdfUri("Alt")) return ArrayKind::Alt;
    // Any other type breaks conformance, and the caller goes on to read the resource as a
    // structure.
    m_result.isConforming = false;
    ReportName(XMP_W_META_INVTYPE, GetName(*type->GetUri()));
    return std::nullopt;
}

CNodePtr CRdfReader::ReadQualifiedValue(const RDF::CResource& resource, const RDF::CProperty& value) {
    // Without the value there is nothing that qualifiers could belong to, so they are dropped with
    // it. A qualifier that can't be read is skipped alone.
    CNodePtr node = ReadValue(value);
    if (!node) return nullptr;
    for (const RDF::CProperty& property : resource.GetProperties()) {
        if (property.predicate == m_value || property.predicate == m_type) continue;
        CNodePtr qualifier = ReadValue(property);
        if (!qualifier) continue;
        const auto& name = GetName(*property.predicate);
        node->SetQualifier(*name.ns, name.local, std::move(qualifier));
        m_result.meta->SetPrefix(*name.ns, m_graph.GetNames().GetPrefix(*name.ns));
    }
    return node;
}

CNodePtr CRdfReader::ReadArray(const RDF::CResource& resource, ArrayKind kind) {
    std::map<std::uint32_t, CNodePtr> items; // numbers may come in any order and leave gaps
    // Bounds the numbers that a file may use. A type and three items make 4 properties, so rdf:_16
    // is still accepted and rdf:_17 is refused.
    const std::size_t highest = 4 * resource.GetProperties().size();
    for (const RDF::CProperty& property : resource.GetProperties()) {
        if (property.predicate == m_type) continue;
        CNodePtr item = ReadValue(property);
        if (!item) continue;
        const auto& name = GetName(*property.predicate);
        // Zero stands for a property that is no item at all, such as one from another namespace.
        const std::uint32_t number = *name.ns == RDF::kNamespace ? RDF::GetItemNumber(name.local) : 0;
        if (number > 0 && number <= highest) {
            // When a number is repeated, the later item replaces the earlier one.
            items[number] = std::move(item);
        } else {
            m_result.isConforming = false;
            m_result.hasGaps = true;
            ReportName(XMP_E_META_INVARRELEM, name);
        }
    }
    auto array = m_result.meta->NewArray(kind);
    // The map yields the items by number, and gaps close: rdf:_2 and rdf:_5 become the first and
    // the second item.
    for (auto& [number, item] : items) array->Append(std::move(item));
    return array;
}

CNodePtr CRdfReader::ReadStructure(const RDF::CResource& resource) {
    auto structure = m_result.meta->NewStructure();
    ReadFields(resource, *structure);
    return structure;
}

void CRdfReader::ReadFields(const RDF::CResource& resource, CStructure& to) {
    for (const RDF::CProperty& property : resource.GetProperties())
        if (property.predicate != m_type)
            if (CNodePtr node = ReadValue(property))
                StoreField(to, GetName(*property.predicate), std::move(node));
}

void CRdfReader::StoreField(CStructure& to, const RDF::CUriNamespacePool::Name& name, CNodePtr node) {
    // The later value takes the place of the former. A repetition with an equal value is reported
    // but still conforms. The comparison has to come before SetProperty, after which the former
    // node may be gone.
    if (const CNode* former = to.GetProperty(*name.ns, name.local)) {
        if (!AreEqual(*former, *node)) m_result.isConforming = false;
        ReportName(XMP_W_META_MULTPROP, name);
    }
    to.SetProperty(*name.ns, name.local, std::move(node));
    m_result.meta->SetPrefix(*name.ns, m_graph.GetNames().GetPrefix(*name.ns));
}

const RDF::CUriNamespacePool::Name& CRdfReader::GetName(const XML::CUri& uri) const {
    // A type may be any URI; predicates always have a name.
    static const XML::CUri none("");
    // Static because the function returns a reference. It points to the URI above, so that callers
    // can follow the namespace pointer without a check.
    static const RDF::CUriNamespacePool::Name unknown{&none, ""};
    const auto* name = m_graph.GetNames().GetName(uri);
    return name ? *name : unknown;
}

void CRdfReader::ReportName(std::uint32_t code, const RDF::CUriNamespacePool::Name& name) {
    BSE::ReportError(m_context, code,
                     {{"prefix", m_graph.GetNames().GetPrefix(*name.ns)}, {"name", name.local}});
}

} // namespace

CReadResult ReadRdf(const RDF::CGraph& graph, BSE::IErrorContext* context) {
    return CRdfReader(graph, context).Read();
}

} // namespace XMP
