// XML documents as small trees of our own: libxml2 parses, the tree holds what metadata consist of, and
// Serialize writes elements again.
//
// Names are compared by namespace URI and local name; prefixes only matter to the eye. All text is UTF-8.
// Nodes belong to their document. They are error contexts: what is reported on one gets the property "XPath".
#pragma once

#include "base/errorcontext.h"
#include "base/map.h"
#include "base/streams/stream.h"
#include "metadata/xml/uri.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace XML {

inline constexpr std::string_view kXmlNamespace = "http://www.w3.org/XML/1998/namespace";

class CDocument;
class CElement;

class CNode : public BSE::IErrorContext {
public:
    ~CNode() override = default;
    CNode(const CNode&) = delete;
    CNode& operator=(const CNode&) = delete;

    [[nodiscard]] CDocument& GetDocument() const { return m_document; }
    // Null for the nodes at the top.
    [[nodiscard]] CElement* GetParentElement() const { return m_parent; }
    // The text of an attribute or a text node, an instruction's data, and all text below an element.
    [[nodiscard]] virtual std::string GetTextContent() const = 0;

    [[nodiscard]] BSE::CErrorHandler* GetErrorHandler() override;
    void Report(BSE::CErrorPtr error) override;
    void ReportMessage(std::uint32_t code, BSE::FormatArguments arguments) override;
    void AddContext(BSE::IError& error) override;

    // From the root, such as /x:xmpmeta/rdf:RDF/rdf:Description[2]/@rdf:about. Very long ones are cut.
    [[nodiscard]] std::string GetPath() const;

protected:
    CNode(CDocument& document, CElement* parent) : m_document(document), m_parent(parent) {}

private:
    // What the node adds to the path of its parent.
    [[nodiscard]] virtual std::string GetStep() const { return {}; }

    CDocument& m_document;
    CElement* m_parent;
};

using CNodePtr = std::unique_ptr<CNode>;

class CText final : public CNode {
public:
    CText(CDocument& document, CElement* parent, std::string_view text)
        : CNode(document, parent), m_text(text) {}

    [[nodiscard]] std::string GetTextContent() const override { return m_text; }
    [[nodiscard]] const std::string& GetText() const { return m_text; }
    void Append(std::string_view text) { m_text += text; }

private:
    std::string m_text;
};

class CProcessingInstruction final : public CNode {
public:
    CProcessingInstruction(CDocument& document, CElement* parent, std::string_view target,
                           std::string_view data)
        : CNode(document, parent), m_target(target), m_data(data) {}

    [[nodiscard]] std::string GetTextContent() const override { return m_data; }
    [[nodiscard]] const std::string& GetTarget() const { return m_target; }

private:
    std::string m_target;
    std::string m_data;
};

// What elements and attributes have in common: a name in a namespace.
class CNSNode : public CNode {
public:
    // Empty for none.
    [[nodiscard]] std::string_view GetNamespace() const { return m_namespace; }
    [[nodiscard]] const std::string& GetPrefix() const { return m_prefix; }
    [[nodiscard]] const std::string& GetLocalName() const { return m_localName; }
    // With the prefix, as it is written.
    [[nodiscard]] std::string GetNodeName() const;
    [[nodiscard]] bool Is(std::string_view ns, std::string_view localName) const {
        return m_localName == localName && m_namespace == ns;
    }

    // The value of the nearest attribute xml:lang or xml:base, this node's element included; empty for none.
    [[nodiscard]] std::string_view GetLanguage() const;
    [[nodiscard]] std::string_view GetBaseUri() const;

protected:
    CNSNode(CDocument& document, CElement* parent, std::string_view ns, std::string_view prefix,
            std::string_view localName);
    // The name, cut where it is longer than anybody reads.
    [[nodiscard]] std::string GetShownName() const;

private:
    friend class CDocument;
    friend class CElement;

    [[nodiscard]] const CElement* GetElement() const;

    std::string_view m_namespace; // in the document's URI pool
    std::string m_prefix;
    std::string m_localName;
};

class CAttr final : public CNSNode {
public:
    CAttr(CElement& element, std::string_view ns, std::string_view prefix, std::string_view localName,
          std::string_view value);

    [[nodiscard]] std::string GetTextContent() const override { return m_value; }
    [[nodiscard]] const std::string& GetValue() const { return m_value; }

private:
    [[nodiscard]] std::string GetStep() const override;

    std::string m_value;
};

// Its attributes are added before its children, which inherit some of them.
class CElement final : public CNSNode {
public:
    CElement(CDocument& document, CElement* parent, std::string_view ns, std::string_view prefix,
             std::string_view localName);

    [[nodiscard]] std::string GetTextContent() const override;
    [[nodiscard]] const std::vector<CNodePtr>& GetChildren() const { return m_children; }
    [[nodiscard]] std::vector<CElement*> GetChildElements() const;
    [[nodiscard]] const std::vector<std::unique_ptr<CAttr>>& GetAttributes() const { return m_attributes; }
    // Null when there is none.
    [[nodiscard]] CAttr* GetAttributeNode(std::string_view ns, std::string_view localName) const;
    // Namespaces by the prefixes declared here; null for none. The default namespace has an empty prefix.
    using Declarations = BSE::CBasicMap<std::string, std::string>;
    [[nodiscard]] const Declarations* GetDeclarations() const {
        return m_declarations ? &m_declarations->byPrefix : nullptr;
    }

    // Makes sure that the namespace has a prefix here and returns it. The one asked for is replaced by "ns1",
    // "ns2" … when it is none or means something else in this place.
    std::string DeclareNamespace(std::string_view ns, std::string_view prefix);
    // Both declare the namespace on the new element, or on the attribute's, unless it is in scope.
    CElement& AppendElement(std::string_view ns, std::string_view prefix, std::string_view localName);
    // The element must not have the attribute yet.
    void AppendAttribute(std::string_view ns, std::string_view prefix, std::string_view localName,
                         std::string_view value);
    void AppendText(std::string_view text);

private:
    friend class CNSNode;
    friend class CParser;

    [[nodiscard]] std::string GetStep() const override;
    void AddAttribute(std::string_view ns, std::string_view prefix, std::string_view localName,
                      std::string_view value);
    void NumberChildren();
    void Declare(std::string_view prefix, std::string_view ns);
    // What is in force here; null for none.
    [[nodiscard]] const std::string* FindNamespace(std::string_view prefix) const;
    [[nodiscard]] const std::string* FindPrefix(std::string_view ns) const;

    struct DeclaredNames {
        Declarations byPrefix;
        Declarations byNamespace;
    };
    std::unique_ptr<DeclaredNames> m_declarations;
    std::size_t m_lastNumber = 0; // of a prefix made up here
    std::vector<std::unique_ptr<CAttr>> m_attributes;
    // The nearest xml:lang and xml:base, here or further up; null for none.
    const CAttr* m_language = nullptr;
    const CAttr* m_base = nullptr;
    std::vector<CNodePtr> m_children;
    std::uint32_t m_position = 0; // among siblings of the same name, from 1 on; 0 for the only one
    bool m_areChildrenNumbered = false;
};

class CDocument {
public:
    // Only long histories of edited pictures come near this.
    static constexpr std::size_t kMostNodes = std::size_t{1} << 20;

    // An empty document. The context may be null.
    explicit CDocument(BSE::IErrorContext* context = nullptr) : m_context(context) {}
    CDocument(const CDocument&) = delete;
    CDocument& operator=(const CDocument&) = delete;

    // Reads UTF-8, whatever encoding the document says it has. What isn't well-formed is reported and read as
    // far as it makes sense; false when that leaves no element. Declarations of entities and nesting deeper
    // than anything that metadata need are refused: both are only met in files made to do harm. So are more
    // elements, attributes and declarations than `mostNodes`.
    bool Parse(BSE::IByteStream& input, std::size_t mostNodes = kMostNodes);
    // Whether mistakes in the text may have cost some of it.
    [[nodiscard]] bool HasGaps() const { return m_hasGaps; }

    [[nodiscard]] CUriPool& GetUriPool() { return m_uris; }
    [[nodiscard]] BSE::IErrorContext* GetErrorContext() const { return m_context; }
    // Instructions and the one element, in order.
    [[nodiscard]] const std::vector<CNodePtr>& GetChildren() const { return m_children; }
    [[nodiscard]] CElement* GetDocumentElement() const;
    CElement& AppendElement(std::string_view ns, std::string_view prefix, std::string_view localName);

private:
    friend class CParser;

    CUriPool m_uris;
    BSE::IErrorContext* m_context;
    std::vector<CNodePtr> m_children;
    bool m_hasGaps = false;
};

// Indented by two blanks a level, but for elements with text, where blanks would count. What XML can't hold
// becomes a blank, and damaged text U+FFFD.
[[nodiscard]] std::string Serialize(const CElement& element);

// Whether the text can stand as a prefix or a local name.
[[nodiscard]] bool IsNCName(std::string_view text);

} // namespace XML
