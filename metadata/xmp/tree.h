// XMP metadata as a tree: a root with properties; their values are texts, arrays and structures.
//
// A node belongs to what holds it (CNodePtr is its owner) and to the tree of the CMeta that made it: it is
// never put into another tree. Namespaces are given as texts; those that come out live as long as the
// tree. Whoever walks a tree does so with IVisitor or over GetProperties and GetItems.
//
// Every node is an error context: what is reported on it reaches the owner of the tree with the property
// "XmpPath" that names the place, such as dc:title/*[0]/@xml:lang.
#pragma once

#include "base/date.h"
#include "base/errorcontext.h"
#include "base/map.h"
#include "metadata/rdf/namespacepool.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace XMP {

class CArray;
class CLiteral;
class CMeta;
class CNode;
class CStructure;

using CNodePtr = std::unique_ptr<CNode>;

class IVisitor {
public:
    virtual ~IVisitor() = default;
    virtual void VisitLiteral(CLiteral& literal) = 0;
    virtual void VisitArray(CArray& array) = 0;
    virtual void VisitStructure(CStructure& structure) = 0;
    virtual void VisitMeta(CMeta& meta) = 0;
};

class CNode : public BSE::IErrorContext {
public:
    ~CNode() override;
    CNode(const CNode&) = delete;
    CNode& operator=(const CNode&) = delete;

    // Calls the visitor's operation for this kind of node. Children are the visitor's business.
    virtual void Accept(IVisitor& visitor) = 0;
    [[nodiscard]] CMeta& GetMeta() const { return m_meta; }

    // The text of a literal; nothing for other nodes.
    [[nodiscard]] virtual std::optional<std::string_view> GetValue() const { return std::nullopt; }
    [[nodiscard]] std::optional<BSE::CDate> GetDate() const;

    // A literal's language is no qualifier here.
    [[nodiscard]] CNode* GetQualifier(std::string_view ns, std::string_view name) const;
    CNode* SetQualifier(std::string_view ns, std::string_view name, CNodePtr node);
    // Null when there are none.
    [[nodiscard]] CStructure* GetQualifiers() const { return m_qualifiers.get(); }

    // Empty for the root and for what no container holds. Very long ones are cut.
    [[nodiscard]] std::string GetPath() const;

    [[nodiscard]] BSE::CErrorHandler* GetErrorHandler() override;
    void Report(BSE::CErrorPtr error) override;
    void ReportMessage(std::uint32_t code, BSE::FormatArguments arguments) override;
    void AddContext(BSE::IError& error) override;

protected:
    explicit CNode(CMeta& meta) : m_meta(meta) {}

private:
    friend class CArray;
    friend class CStructure;

    [[nodiscard]] std::string GetStep() const;

    CMeta& m_meta;
    CNode* m_holder = nullptr;
    const XML::CUri* m_name = nullptr; // in a structure
    std::size_t m_index = 0;           // in an array
    std::unique_ptr<CStructure> m_qualifiers;
};

class CLiteral final : public CNode {
public:
    CLiteral(CMeta& meta, std::string_view value, std::string_view language)
        : CNode(meta), m_value(value), m_language(language) {}

    void Accept(IVisitor& visitor) override { visitor.VisitLiteral(*this); }
    [[nodiscard]] std::optional<std::string_view> GetValue() const override { return m_value; }
    // Empty for none.
    [[nodiscard]] const std::string& GetLanguage() const { return m_language; }
    void SetLanguage(std::string_view language) { m_language = language; }

private:
    std::string m_value;
    std::string m_language;
};

enum class ArrayKind { Seq = 0, Bag = 1, Alt = 2 };
// As value types and messages call it.
[[nodiscard]] constexpr std::string_view GetArrayKindName(ArrayKind kind) {
    return kind == ArrayKind::Seq ? "seq" : kind == ArrayKind::Bag ? "bag" : "alt";
}

class CArray final : public CNode {
public:
    CArray(CMeta& meta, ArrayKind kind) : CNode(meta), m_kind(kind) {}

    void Accept(IVisitor& visitor) override { visitor.VisitArray(*this); }
    [[nodiscard]] ArrayKind GetKind() const { return m_kind; }

    // None of them is null.
    [[nodiscard]] const std::vector<CNodePtr>& GetItems() const { return m_items; }
    [[nodiscard]] std::size_t GetCount() const { return m_items.size(); }
    // Null outside the array.
    [[nodiscard]] CNode* GetAt(std::size_t index) const {
        return index < m_items.size() ? m_items[index].get() : nullptr;
    }
    // A null node is not stored.
    CNode* Append(CNodePtr node);
    // Replaces an item; does nothing outside the array.
    void SetAt(std::size_t index, CNodePtr node);

    // The first literal in exactly this language, or null.
    [[nodiscard]] CLiteral* FindLanguage(std::string_view language) const;

private:
    ArrayKind m_kind;
    std::vector<CNodePtr> m_items;
};

// Its properties keep the order in which their names were first stored; one removed and stored again is the
// last.
class CStructure : public CNode {
public:
    struct Property {
        std::string_view ns;
        std::string_view name;
        CNode* node;
    };

    explicit CStructure(CMeta& meta) : CNode(meta) {}

    void Accept(IVisitor& visitor) override { visitor.VisitStructure(*this); }

    [[nodiscard]] CNode* GetProperty(std::string_view ns, std::string_view name) const;
    // Replaces what was stored under the name. A null node is not stored.
    CNode* SetProperty(std::string_view ns, std::string_view name, CNodePtr node);
    // Hands the property over; null when there is none.
    CNodePtr RemoveProperty(std::string_view ns, std::string_view name);
    // The list is a snapshot: the structure may change while it is walked.
    [[nodiscard]] std::vector<Property> GetProperties() const;
    [[nodiscard]] bool IsEmpty() const { return m_properties.GetCount() == 0; }

    void SetText(std::string_view ns, std::string_view name, std::string_view text);
    // An alternative with the text in language "x-default".
    void SetLocalizedText(std::string_view ns, std::string_view name, std::string_view text);
    void SetTextSeq(std::string_view ns, std::string_view name, std::string_view text);

    // The namespace that all properties share; empty when they don't.
    [[nodiscard]] std::string_view GetFieldNamespace() const;

private:
    BSE::CBasicMap<const XML::CUri*, CNodePtr> m_properties;
    const XML::CUri* m_fieldNamespace = nullptr;
};

// The root. Makes all nodes of its tree and must outlive them.
class CMeta final : public CStructure {
public:
    explicit CMeta(BSE::IErrorContext* context = nullptr) : CStructure(*this), m_context(context) {}

    void Accept(IVisitor& visitor) override { visitor.VisitMeta(*this); }

    [[nodiscard]] std::unique_ptr<CLiteral> NewLiteral(std::string_view text, std::string_view language = {});
    [[nodiscard]] std::unique_ptr<CLiteral> NewDate(const BSE::CDate& date);
    [[nodiscard]] std::unique_ptr<CArray> NewArray(ArrayKind kind);
    [[nodiscard]] std::unique_ptr<CStructure> NewStructure();

    // Of a namespace; empty when it has none.
    [[nodiscard]] std::string_view GetPrefix(std::string_view ns) const {
        return m_names.GetPrefix(m_names.Intern(ns));
    }
    void SetPrefix(std::string_view ns, std::string_view prefix) { m_names.SetPrefix(ns, prefix); }
    [[nodiscard]] RDF::CUriNamespacePool& GetNames() const { return m_names; }

    // What the metadata describe (rdf:about); empty for the document that holds them.
    [[nodiscard]] const std::string& GetAboutUri() const { return m_about; }
    void SetAboutUri(std::string_view uri) { m_about = uri; }

    [[nodiscard]] BSE::IErrorContext* GetParentContext() const { return m_context; }

private:
    mutable RDF::CUriNamespacePool m_names; // whoever asks for a name makes it known
    std::string m_about;
    BSE::IErrorContext* m_context;
};

// Of a literal; empty for any other node, and for null.
[[nodiscard]] std::string GetText(const CNode* node);

} // namespace XMP
