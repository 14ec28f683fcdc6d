// libxml2 reads the text and tells what it meets; the tree is ours, and nothing global of libxml2 is touched,
// since the host may use it as well.
#include "metadata/xml/document.h"

#include "base/errorcodes.h"
#include "base/memorywatch.h"
#include "base/streams/memory.h"
#include "common/bytes.h"

#include <libxml/SAX2.h>
#include <libxml/parser.h>
#include <libxml/threads.h>

#include <algorithm>
#include <cerrno>
#include <exception>
#include <span>

namespace XML {

namespace {

// Metadata nest some ten levels deep. The code that walks documents calls itself for each.
constexpr int kDeepest = 256;
// In bytes, while a megabyte can unpack to a gigabyte.
constexpr std::size_t kMostText = std::size_t{1} << 27;
// Because of mistakes. The text is kept for that, and again at up to five times its size.
constexpr std::size_t kMostTextReadAgain = std::size_t{1} << 24;
// Different ones. libxml2 takes longer for each the more there are.
constexpr int kMostNames = 50'000;
// What elements have from others, namespaces above all, is spelled out for each when metadata are read. In
// real documents that is hardly more than their own text.
constexpr std::size_t kMostInheritedPerByte = 20;
constexpr std::size_t kLongestMessage = 1000;

std::string_view ToView(const xmlChar* text) {
    return text ? std::string_view(reinterpret_cast<const char*>(text)) : std::string_view();
}

// What one version of libxml2 says in other words than the next. Each keeps something for each thread but the
// first, and ends the process when it gets no memory for that on the way.
#if LIBXML_VERSION >= 21200
constexpr const char* kEncoding = "UTF-8";

xmlParserCtxt* NewContext(const xmlSAXHandler& handler, void* user) {
    return xmlCheckThreadLocalStorage() == 0 ? xmlNewSAXParserCtxt(&handler, user) : nullptr;
}
#else
constexpr const char* kEncoding = nullptr; // UTF-8, too. Named, it would make a byte order mark an error.

xmlParserCtxt* NewContext(const xmlSAXHandler& handler, void* user) {
    if (!xmlIsMainThread()) {
        ::operator delete(::operator new(sizeof(xmlGlobalState)));
        static_cast<void>(xmlGetGlobalState());
    }
    xmlParserCtxt* const context = xmlNewParserCtxt();
    if (!context) return nullptr;
    *context->sax = handler;
    context->userData = user;
    return context;
}
#endif

#if LIBXML_VERSION < 21400
xmlDict* xmlCtxtGetDict(xmlParserCtxt* context) {
    return context->dict;
}
#endif

// Finds elements with more attributes than metadata ever have. libxml2 compares each with all others before
// it shows them to us: a tag of some megabytes would take hours.
class CAttributeCounter {
public:
    // False when there are too many.
    bool Pass(std::string_view text) {
        for (const char c : text) {
            if (c == '<') { // can't occur within a tag, quoted or not
                m_place = Place::TagStart;
                m_count = 0;
            } else if (m_place == Place::TagStart) {
                m_place = c == '!' || c == '?' ? Place::Text : Place::Tag;
            } else if (m_place == Place::Value) {
                if (c == m_quote) m_place = Place::Tag;
            } else if (m_place == Place::Tag && c == '>') {
                m_place = Place::Text;
            } else if (m_place == Place::Tag && (c == '"' || c == '\'')) {
                m_place = Place::Value;
                m_quote = c;
                if (++m_count > kMost) return false;
            }
        }
        return true;
    }

private:
    static constexpr int kMost = 1000;
    enum class Place { Text, TagStart, Tag, Value } m_place = Place::Text;
    char m_quote = 0;
    int m_count = 0;
};

// libxml2 leaves out each bare "&" and, behind any mistake, "&lt;" and the like. Numbers always arrive.
std::string NumberReferences(std::string_view text) {
    struct Pair {
        std::string_view first, second;
    };
    static constexpr Pair references[] = {{"&#", "&#"},      {"&amp;", "&#38;"},  {"&lt;", "&#60;"},
                                          {"&gt;", "&#62;"}, {"&quot;", "&#34;"}, {"&apos;", "&#39;"},
                                          {"&", "&#38;"}};
    static constexpr Pair literals[] = {{"<![CDATA[", "]]>"}, {"<!--", "-->"}, {"<?", "?>"}};
    const auto findNext = [&](std::span<const Pair> pairs) {
        const auto found =
            std::ranges::find_if(pairs, [&](const Pair& pair) { return text.starts_with(pair.first); });
        return found == pairs.end() ? nullptr : &*found;
    };
    std::string numbered;
    while (!text.empty()) {
        if (const Pair* reference = findNext(references)) {
            numbered += reference->second;
            text.remove_prefix(reference->first.size());
            continue;
        }
        const Pair* literal = findNext(literals);
        const std::size_t end =
            literal ? text.find(literal->second, literal->first.size()) : text.find_first_of("&<", 1);
        numbered += text.substr(0, end);
        text.remove_prefix(std::min(end, text.size()));
    }
    return numbered;
}

} // namespace

// One run over one document.
class CParser {
public:
    CParser(CDocument& document, BSE::IByteStream& input, std::size_t mostNodes, BSE::IErrorContext* context)
        : m_document(document), m_input(input), m_mostNodes(mostNodes), m_errors(context) {}

    // False also when there is no element.
    bool Parse();
    [[nodiscard]] bool HasMistake() const { return m_hasMistake; }
    // What was read, when it has mistakes and isn't too long to be read again.
    [[nodiscard]] std::string_view GetFaultyText() const {
        return m_hasMistake && m_textRead <= kMostTextReadAgain ? std::string_view(m_text)
                                                                : std::string_view();
    }

private:
    struct FreeContext {
        void operator()(xmlParserCtxt* context) const { xmlFreeParserCtxt(context); }
    };

    static xmlSAXHandler MakeHandler();
    // No exception may pass through libxml2. The first one is kept; what follows it is not listened to.
    template <typename Step>
    static void Run(void* user, Step step) {
        auto& parser = *static_cast<CParser*>(user);
        if (parser.m_exception) return;
        const int ownError = errno;
        try {
            step(parser);
        } catch (...) {
            parser.m_exception = std::current_exception();
        }
        errno = ownError;
    }

    int Read(char* to, int size);
    void StartElement(std::string_view localName, std::string_view prefix, std::string_view ns,
                      std::span<const xmlChar*> declarations, std::span<const xmlChar*> attributes);
    void EndElement();
    void AddText(std::string_view text);
    void AddInstruction(std::string_view target, std::string_view data);
    void Refuse(std::string_view reason);
    void Stop(std::string_view reason);
    void OnError(const xmlError& error);
    void Report(int level, std::string_view message, int line, int column);

    CDocument& m_document;
    BSE::IByteStream& m_input;
    std::size_t m_mostNodes;
    BSE::IErrorContext* m_errors;
    std::string m_text;
    std::size_t m_textRead = 0;
    std::size_t m_nodeCount = 0;     // with attributes and declarations
    std::size_t m_inherited = 0;     // bytes
    std::size_t m_declaredCount = 0; // namespaces in force
    CAttributeCounter m_attributes;
    CElement* m_element = nullptr; // the one being read
    int m_depth = 0;
    bool m_isRefused = false;
    bool m_hasMistake = false;
    std::exception_ptr m_exception;
    std::unique_ptr<xmlParserCtxt, FreeContext> m_context;
};

bool CDocument::Parse(BSE::IByteStream& input, std::size_t mostNodes) {
    m_children.clear();
    CParser parser(*this, input, mostNodes, m_context);
    if (!parser.Parse()) {
        m_children.clear();
        return false;
    }
    m_hasGaps = parser.HasMistake();
    if (const std::string_view text = parser.GetFaultyText(); !text.empty()) {
        const auto numbered = BSE::MakeObject<BSE::CMemoryStream>(common::ToBytes(NumberReferences(text)));
        std::vector<CNodePtr> first = std::exchange(m_children, {});
        CParser again(*this, *numbered, mostNodes, nullptr); // what is wrong was reported
        if (again.Parse())
            m_hasGaps = again.HasMistake();
        else
            m_children = std::move(first);
    }
    return true;
}

bool CParser::Parse() {
    // libxml2 prepares itself on first use, which two threads must not ask for at once.
    [[maybe_unused]] static const bool isReady = (xmlInitParser(), true);
    m_context.reset(NewContext(MakeHandler(), this));
    if (!m_context) throw std::bad_alloc();
    const auto read = [](void* user, char* to, int size) {
        int count = -1;
        Run(user, [&](CParser& parser) { count = parser.Read(to, size); });
        return count;
    };
    // NOENT makes escaped ampersands in attributes come out plain. HUGE allows texts of any length. RECOVER
    // goes on after an error: one wrong character mustn't cost all that a document says about itself.
    constexpr int options =
        XML_PARSE_HUGE | XML_PARSE_NONET | XML_PARSE_NOENT | XML_PARSE_IGNORE_ENC | XML_PARSE_RECOVER;
    const BSE::CMemoryWatch memory;
    // Declarations may make it begin a tree of its own.
    xmlFreeDoc(xmlCtxtReadIO(m_context.get(), read, nullptr, this, nullptr, kEncoding, options));
    if (m_exception) std::rethrow_exception(m_exception);
    memory.Check(); // names that libxml2 got none for are left out
    return !m_isRefused && m_document.GetDocumentElement();
}

xmlSAXHandler CParser::MakeHandler() {
    xmlSAXHandler handler{};
    handler.initialized = XML_SAX2_MAGIC;
    handler.startElementNs = [](void* user, const xmlChar* localName, const xmlChar* prefix,
                                const xmlChar* ns, int declarationCount, const xmlChar** declarations,
                                int attributeCount, int defaultedCount, const xmlChar** attributes) {
        // Defaults come last. They could blow up a small file, and metadata have none.
        const int givenCount = attributeCount - defaultedCount;
        Run(user, [&](CParser& parser) {
            parser.StartElement(ToView(localName), ToView(prefix), ToView(ns),
                                {declarations, static_cast<std::size_t>(declarationCount) * 2},
                                {attributes, static_cast<std::size_t>(givenCount) * 5});
        });
    };
    handler.endElementNs = [](void* user, const xmlChar*, const xmlChar*, const xmlChar*) {
        Run(user, [&](CParser& parser) { parser.EndElement(); });
    };
    handler.characters = [](void* user, const xmlChar* text, int length) {
        Run(user, [&](CParser& parser) {
            parser.AddText({reinterpret_cast<const char*>(text), static_cast<std::size_t>(length)});
        });
    };
    handler.ignorableWhitespace = handler.characters;
    handler.cdataBlock = handler.characters;
    handler.processingInstruction = [](void* user, const xmlChar* target, const xmlChar* data) {
        Run(user, [&](CParser& parser) { parser.AddInstruction(ToView(target), ToView(data)); });
    };
    handler.entityDecl = [](void* user, const xmlChar*, int, const xmlChar*, const xmlChar*, xmlChar*) {
        Run(user, [&](CParser& parser) { parser.Stop("Declarations of entities are not allowed"); });
    };
    handler.serror = [](void* user, auto* error) { // const since 2.12
        Run(user, [&](CParser& parser) { parser.OnError(*error); });
    };
    return handler;
}

int CParser::Read(char* to, int size) {
    const auto count = static_cast<std::size_t>(
        m_input.Read(reinterpret_cast<unsigned char*>(to), static_cast<std::uint64_t>(size)));
    m_textRead += count;
    if (m_textRead <= kMostTextReadAgain) m_text.append(to, count);
    const bool isTooLong = m_textRead > kMostText || m_nodeCount > m_mostNodes;
    if (!isTooLong && m_attributes.Pass({to, count})) return static_cast<int>(count);
    Refuse(isTooLong ? "The text is too long" : "An element has too many attributes");
    return -1;
}

void CParser::StartElement(std::string_view localName, std::string_view prefix, std::string_view ns,
                           std::span<const xmlChar*> declarations, std::span<const xmlChar*> attributes) {
    if (++m_depth > kDeepest) {
        Stop("Elements are nested too deeply");
        return;
    }
    const std::size_t attributeCount = attributes.size() / 5;
    m_nodeCount += 1 + declarations.size() / 2 + attributeCount;
    // libxml2 compares each prefix with all that are declared.
    m_declaredCount += declarations.size() / 2;
    m_inherited += m_declaredCount * (1 + attributeCount);
    // Without a declaration a prefix is part of the name.
    const auto nameOf = [](std::string_view name, std::string_view before, std::string_view in) {
        return before.empty() || !in.empty() ? std::string(name)
                                             : std::string(before) + ':' + std::string(name);
    };
    auto element = std::make_unique<CElement>(m_document, m_element, ns, ns.empty() ? "" : prefix,
                                              nameOf(localName, prefix, ns));
    for (std::size_t i = 0; i < declarations.size(); i += 2)
        element->Declare(ToView(declarations[i]), ToView(declarations[i + 1]));
    for (std::size_t i = 0; i < attributes.size(); i += 5) {
        const std::string_view attributeNs = ToView(attributes[i + 2]);
        const std::string_view attributePrefix = ToView(attributes[i + 1]);
        const std::string_view value(reinterpret_cast<const char*>(attributes[i + 3]),
                                     static_cast<std::size_t>(attributes[i + 4] - attributes[i + 3]));
        element->AddAttribute(attributeNs, attributeNs.empty() ? "" : attributePrefix,
                              nameOf(ToView(attributes[i]), attributePrefix, attributeNs), value);
    }
    for (const auto& attribute : element->m_attributes) m_inherited += attribute->GetNamespace().size();
    m_inherited += ns.size() + element->GetLanguage().size() + element->GetBaseUri().size();
    auto& siblings = m_element ? m_element->m_children : m_document.m_children;
    m_element = element.get();
    siblings.push_back(std::move(element));
    if (m_inherited > m_textRead * kMostInheritedPerByte) Stop("Elements inherit too much text");
    if (xmlDictSize(xmlCtxtGetDict(m_context.get())) > kMostNames) Stop("There are too many different names");
}

void CParser::EndElement() {
    --m_depth;
    if (!m_element) return;
    if (const auto* declarations = m_element->GetDeclarations()) m_declaredCount -= declarations->GetCount();
    m_element = m_element->GetParentElement();
}

void CParser::AddText(std::string_view text) {
    if (m_element) m_element->AppendText(text);
}

void CParser::AddInstruction(std::string_view target, std::string_view data) {
    ++m_nodeCount;
    auto& siblings = m_element ? m_element->m_children : m_document.m_children;
    siblings.push_back(std::make_unique<CProcessingInstruction>(m_document, m_element, target, data));
}

// The document is lost. libxml2 may only be stopped while it hands us something, not while it reads.
void CParser::Refuse(std::string_view reason) {
    if (std::exchange(m_isRefused, true)) return;
    Report(XML_ERR_FATAL, reason, xmlSAX2GetLineNumber(m_context.get()),
           xmlSAX2GetColumnNumber(m_context.get()));
}

void CParser::Stop(std::string_view reason) {
    Refuse(reason);
    xmlStopParser(m_context.get());
}

void CParser::OnError(const xmlError& error) {
    if (error.code == XML_ERR_NO_MEMORY) throw std::bad_alloc();
    m_hasMistake |= error.level == XML_ERR_FATAL;
    std::string_view message = error.message ? error.message : "";
    if (message.ends_with('\n')) message.remove_suffix(1);
    // Only names make them long, which each attribute of an element may repeat.
    if (message.size() > kLongestMessage) {
        m_inherited += message.size();
        message = message.substr(0, kLongestMessage);
    }
    Report(error.level, message, error.line, error.int2);
}

void CParser::Report(int level, std::string_view message, int line, int column) {
    const std::uint32_t code = level == XML_ERR_FATAL   ? XML_E_GENERAL
                               : level == XML_ERR_ERROR ? XML_W_GENERAL
                                                        : XML_I_GENERAL;
    auto error = std::make_unique<BSE::CError>(code);
    error->GetProperties().SetText("message", message);
    error->GetProperties().SetInt("line", line);
    error->GetProperties().SetInt("column", column);
    BSE::ReportError(m_errors, std::move(error));
}

} // namespace XML
