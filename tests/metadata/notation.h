// Metadata for tests in a short notation:
//
//     dc:title=alt(Titel@de; title@en); xmpTPg:MaxPageSize={stDim:w=1; stDim:h=2}; xmp:Label=text
//
// Shown text has qualifiers behind the value they belong to: text<xmpidq:Scheme=x>
#pragma once

#include "base/unicode.h"
#include "metadata/xmp/namespaces.h"
#include "metadata/xmp/tree.h"
#include "tests/errorrecorder.h"

#include <stdexcept>
#include <vector>

namespace XMP {

// The reading methods take what they have read off the front of m_text, so that the caller goes on
// where they stopped. ReadProperties and ReadValue call each other, which is how structures and
// arrays nest.
class NotationReader {
public:
    NotationReader(CMeta& meta, std::string_view text) : m_meta(meta), m_text(text) {}

    // Stops at the end of the text or before a '}', which is left for ReadValue to skip. One loop
    // thus serves the document as well as the structures in it.
    void ReadProperties(CStructure& to) {
        while (!m_text.empty() && m_text[0] != '}') {
            const std::string_view prefix = TakeUntil(":"), name = TakeUntil("=");
            // The prefix is kept as written: xap leads to the namespace of xmp, but is shown as
            // xap again.
            m_meta.SetPrefix(FindNamespace(prefix), prefix);
            to.SetProperty(FindNamespace(prefix), name, ReadValue());
            Skip("; ");
        }
    }

private:
    // An unknown prefix throws, so a slip in a notation ends the test instead of giving other
    // metadata.
    static std::string_view FindNamespace(std::string_view prefix) {
        static constexpr std::pair<std::string_view, std::string_view> namespaces[] = {
            {"dc", Ns::dc},
            {"xmp", Ns::xmp},
            {"xap", Ns::xmp},
            {"xmpMM", Ns::xmpMM},
            {"xmpTPg", Ns::xmpTPg},
            {"xmpRights", Ns::xmpRights},
            {"xmpidq", Ns::xmpidq},
            {"exif", Ns::exif},
            {"tiff", Ns::tiff},
            {"pdf", Ns::pdf},
            {"stDim", Ns::stDim},
            {"stRef", Ns::stRef},
            {"pdfaid", Ns::pdfaid},
            {"pdfuaid", Ns::pdfuaid},
            {"pdfaExtension", Ns::pdfaExtension},
            {"pdfaSchema", Ns::pdfaSchema},
            {"pdfaProperty", Ns::pdfaProperty},
            {"pdfaType", Ns::pdfaType},
            {"pdfaField", Ns::pdfaField},
            {"own", "http://example.com/own#"},
            {"type", "http://example.com/type#"},
        };
        for (const auto& [known, ns] : namespaces)
            if (known == prefix) return ns;
        throw std::invalid_argument(std::string(prefix));
    }

    CNodePtr ReadValue() {
        if (Skip("{")) {
            auto structure = m_meta.NewStructure();
            ReadProperties(*structure);
            Skip("}");
            return structure;
        }
        // The bracket belongs to what is matched, so a text such as bagel stays a text.
        for (const ArrayKind kind : {ArrayKind::Seq, ArrayKind::Bag, ArrayKind::Alt}) {
            if (!Skip(std::string(GetArrayKindName(kind)) + '(')) continue;
            auto array = m_meta.NewArray(kind);
            while (!Skip(")")) {
                array->Append(ReadValue());
                Skip("; ");
            }
            return array;
        }
        // A text ends before ';', ')' or '}' or with the notation, and so can't hold any of these.
        // It may hold ':' and '=', as namespaces do.
        const std::string_view text = m_text.substr(0, m_text.find_first_of(";)}"));
        m_text.remove_prefix(text.size());
        // Titel@de is split at 5 into Titel and de. Without '@' both positions are held at the
        // size, which gives an empty language; substr would throw for a start behind the end.
        const std::size_t at = std::min(text.find('@'), text.size());
        return m_meta.NewLiteral(text.substr(0, at), text.substr(std::min(at + 1, text.size())));
    }

    bool Skip(std::string_view expected) {
        if (!m_text.starts_with(expected)) return false;
        m_text.remove_prefix(expected.size());
        return true;
    }

    std::string_view TakeUntil(std::string_view end) {
        const std::string_view taken = m_text.substr(0, m_text.find(end));
        // When the end is missing, all the text has been taken, and the smaller size keeps
        // remove_prefix within it.
        m_text.remove_prefix(std::min(taken.size() + end.size(), m_text.size()));
        return taken;
    }

    CMeta& m_meta;
    std::string_view m_text;
};

inline std::unique_ptr<CMeta> ReadNotation(std::string_view notation, BSE::IErrorContext* context = nullptr) {
    auto meta = std::make_unique<CMeta>(context);
    NotationReader(*meta, notation).ReadProperties(*meta);
    return meta;
}

// Declared ahead, as Show, ShowValue and ShowNotation call each other in a circle.
[[nodiscard]] inline std::string Show(const CNode& node);

inline std::string ShowNotation(const CStructure& structure) {
    std::string text;
    for (const CStructure::Property& property : structure.GetProperties()) {
        if (!text.empty()) text += "; ";
        text += std::string(structure.GetMeta().GetPrefix(property.ns)) + ':' + std::string(property.name) +
                '=' + Show(*property.node);
    }
    return text;
}

// What is neither a literal nor an array is taken to be a structure, without a further check.
inline std::string ShowValue(const CNode& node) {
    if (const auto* literal = dynamic_cast<const CLiteral*>(&node))
        return std::string(*literal->GetValue()) +
               (literal->GetLanguage().empty() ? "" : '@' + literal->GetLanguage());
    const auto* array = dynamic_cast<const CArray*>(&node);
    if (!array) return '{' + ShowNotation(static_cast<const CStructure&>(node)) + '}';
    std::string items;
    for (const CNodePtr& item : array->GetItems()) items += (items.empty() ? "" : "; ") + Show(*item);
    return std::string(GetArrayKindName(array->GetKind())) + '(' + items + ')';
}

// Qualifiers are shown like a structure, but in angle brackets. NotationReader has no rule for
// them and would read them as part of the text.
inline std::string Show(const CNode& node) {
    const CStructure* qualifiers = node.GetQualifiers();
    return ShowValue(node) + (qualifiers ? '<' + ShowNotation(*qualifiers) + '>' : "");
}

} // namespace XMP
