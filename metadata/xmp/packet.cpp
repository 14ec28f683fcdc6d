/*
 * Reads an XMP packet into a tree and writes a tree as a packet. Reading decodes the bytes to
 * UTF-8, parses them as XML, checks the processing instructions around the metadata, looks for
 * rdf:RDF and passes its graph on to ReadRdf. Mistakes in the frame are reported but don't stop
 * the reading, whereas a failed parse gives no tree at all. Writing puts the serialised XML
 * between a fixed header and trailer.
 */
#include "metadata/xmp/packet.h"

#include "base/charset.h"
#include "base/errorcodes.h"
#include "base/product.h"
#include "metadata/rdf/xmlparser.h"

#include <algorithm>
#include <variant>

namespace XMP {

namespace {

constexpr std::string_view kMetaNamespace = "adobe:ns:meta/";
constexpr std::string_view kPacketId = "W5M0MpCehiHzreSzNTczkc9d";
// One form is enough for the comparison, because ReadGraph has turned the text into UTF-8 before
// the header is looked at.
constexpr std::string_view kByteOrderMark = "\uFEFF";

// The texts are views into the reader's m_data and mustn't outlive it. The index counts from 0 in
// the order of writing.
struct Attribute {
    std::string_view name;
    std::string_view value;
    std::size_t index;
};

bool IsBlank(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

// The attributes of a packet's header or trailer. Whoever writes by hand gets them wrong in many ways.
class CFrameReader {
public:
    // `part` is "header" or "trailer".
    CFrameReader(XML::CProcessingInstruction& instruction, std::string_view part)
        : m_instruction(instruction), m_part(part), m_data(instruction.GetTextContent()) {}

    void ReadHeader();
    void ReadTrailer();

private:
    void ReadAttributes();
    const Attribute* Find(std::string_view name) const;
    // The one attribute `name` at its place, or null.
    const Attribute* FindAt(std::string_view name, std::size_t index);
    void Report(std::uint32_t code, std::string_view attribute) {
        BSE::ReportError(&m_instruction, code, {{"packet", m_part}, {"attr", attribute}});
    }
    void ReportContent(std::uint32_t code, const Attribute& attribute) {
        BSE::ReportError(&m_instruction, code,
                         {{"packet", m_part}, {"attr", attribute.name}, {"content", attribute.value}});
    }

    XML::CProcessingInstruction& m_instruction;
    std::string_view m_part;
    std::string m_data;
    // Find and FindAt return pointers into this vector, so nothing may be added while one is in
    // use. ReadAttributes therefore runs first and once.
    std::vector<Attribute> m_attributes;
};

void CFrameReader::ReadHeader() {
    ReadAttributes();
    // An empty value is merely noted, while anything else but the byte order mark earns a warning.
    if (const Attribute* begin = FindAt("begin", 0); begin && begin->value != kByteOrderMark)
        ReportContent(begin->value.empty() ? XMP_I_PACKET_ATTRCONT : XMP_W_PACKET_ATTRCONT, *begin);
    if (const Attribute* id = FindAt("id", 1); id && id->value != kPacketId)
        ReportContent(XMP_W_PACKET_ATTRCONT, *id);
    // Asks for the name at any place, so that a misplaced attribute isn't called missing too. With
    // id before begin, FindAt reports the order of both, and nothing is reported here.
    for (std::string_view required : {"id", "begin"})
        if (!Find(required)) Report(XMP_W_PACKET_ATTRMISS, required);
    for (std::string_view deprecated : {"bytes", "encoding"})
        if (Find(deprecated)) Report(XMP_I_PACKET_ATTR, deprecated);
}

void CFrameReader::ReadTrailer() {
    ReadAttributes();
    const Attribute* end = FindAt("end", 0);
    if (end && end->value != "w" && end->value != "r") ReportContent(XMP_W_PACKET_ATTRCONT, *end);
    if (!Find("end")) Report(XMP_W_PACKET_ATTRMISS, "end");
}

// Stops at the first that isn't written as name='value', and when there are more than anybody writes.
void CFrameReader::ReadAttributes() {
    std::string_view rest = m_data;
    for (std::size_t index = 0; index < 100; ++index) {
        // Take "begin='' id='x'": '=' is at 5 and the quote at 6, so 7 characters go. The closing
        // quote is then at 0, which makes the value empty, and " id='x'" remains for the next
        // round.
        const std::size_t blanks = std::ranges::find_if_not(rest, IsBlank) - rest.begin();
        rest.remove_prefix(blanks);
        const std::size_t equals = rest.find('=');
        const std::size_t nameEnd = std::ranges::find_if(rest, IsBlank) - rest.begin();
        // Also the normal end, when no '=' is left. A blank between name and '=' stops the reading
        // as well. The test for npos must come first, as adding 1 to it would wrap to 0.
        if (equals == rest.npos || equals + 1 >= rest.size() || nameEnd < equals) return;
        const char quote = rest[equals + 1];
        const std::string_view name = rest.substr(0, equals);
        if ((quote != '"' && quote != '\'') || name.find_first_of("\"'") != name.npos) return;
        rest.remove_prefix(equals + 2);
        // Looking for '=' and both quotes reveals a value that was never closed: in "begin='x
        // id='y'" the next hit is '=', so reading stops instead of taking "x id=" for the value. A
        // value can't hold any of the three.
        const std::size_t end = rest.find_first_of("\"'=");
        if (end == rest.npos || rest[end] != quote) return;

        // Blanks before the first attribute don't matter. Between two there must be exactly one,
        // so none is reported just like several.
        if (index > 0 && blanks != 1) Report(XMP_W_PACKET_ATTRSPACE, m_part);
        // Must come before the attribute is added, or it would find itself. A duplicate is stored
        // all the same, and Find then returns the first.
        if (Find(name)) Report(XMP_I_PACKET_ATTRDUP, name);
        m_attributes.push_back({name, rest.substr(0, end), index});
        rest.remove_prefix(end + 1);
    }
}

const Attribute* CFrameReader::Find(std::string_view name) const {
    const auto found = std::ranges::find(m_attributes, name, &Attribute::name);
    return found == m_attributes.end() ? nullptr : &*found;
}

const Attribute* CFrameReader::FindAt(std::string_view name, std::size_t index) {
    const Attribute* found = nullptr;
    // Goes through all of them even after a match, so that each duplicate at another place is
    // reported.
    for (const Attribute& attribute : m_attributes) {
        if (attribute.name != name) continue;
        if (attribute.index == index)
            found = &attribute;
        else
            Report(XMP_W_PACKET_ATTRORD, name);
    }
    return found;
}

// The element that holds the metadata: the first one between header and trailer.
XML::CElement* ReadFrame(XML::CDocument& document) {
    std::vector<XML::CProcessingInstruction*> frame;
    XML::CElement* between = nullptr;
    for (const XML::CNodePtr& node : document.GetChildren()) {
        auto* instruction = dynamic_cast<XML::CProcessingInstruction*>(node.get());
        if (instruction && instruction->GetTarget() == "xpacket") frame.push_back(instruction);
        if (auto* element = dynamic_cast<XML::CElement*>(node.get()); element && frame.size() == 1)
            between = element;
    }
    // More than two instructions don't count as a frame: header and trailer are both reported as
    // missing, and the document's element is used.
    const bool isFramed = frame.size() == 1 || frame.size() == 2;
    if (isFramed)
        CFrameReader(*frame[0], "header").ReadHeader();
    else
        BSE::ReportError(document.GetErrorContext(), XMP_W_PACKET_NOHEAD);
    if (frame.size() == 2) {
        CFrameReader(*frame[1], "trailer").ReadTrailer();
        // Null if the element stands outside the two instructions. With a header alone the
        // document's element is taken instead.
        return between;
    }
    BSE::ReportError(document.GetErrorContext(), XMP_W_PACKET_NOTRAIL);
    return document.GetDocumentElement();
}

// The rdf:RDF element in or at `element`, or null.
XML::CElement* FindRdf(XML::CElement* element) {
    BSE::IErrorContext* context = element->GetDocument().GetErrorContext();
    const bool isOldName = element->Is(kMetaNamespace, "xapmeta");
    if (isOldName) BSE::ReportError(context, XMP_I_META_XAPMETA);
    // The wrapper is optional: an element that is rdf:RDF itself goes straight to the test below.
    // Of several children in the wrapper only the first is considered.
    if (isOldName || element->Is(kMetaNamespace, "xmpmeta")) {
        const auto children = element->GetChildElements();
        if (children.size() > 1) BSE::ReportError(context, XMP_E_META_ADDCONT);
        element = children.empty() ? nullptr : children.front();
    }
    if (element && element->Is(RDF::kNamespace, "RDF")) return element;
    // A wrong namespace is forgiven if the name is written with the usual prefix.
    if (element && element->GetNodeName() == "rdf:RDF") {
        BSE::ReportError(context, XMP_W_META_INVRDFNS, {{"ns", element->GetNamespace()}});
        return element;
    }
    BSE::ReportError(context, XMP_W_META_NORDFELEM);
    return nullptr;
}

// The graph, which needs nothing more of the XML document, or the result without one.
std::variant<RDF::CGraph, CReadResult> ReadGraph(const BSE::CByteStreamPtr& input,
                                                 BSE::IErrorContext* context, std::size_t mostNodes) {
    // What the text says about its encoding is often wrong: the bytes themselves decide.
    input->Rewind();
    const BSE::CCharset charset = BSE::DetectCharset(input.Get(), 1024);
    // The detection has read from the stream, and decoding must begin at the first byte again.
    input->Rewind();
    constexpr BSE::CCharset utf8{BSE::CCharset::Kind::Utf8};
    // Decoded even when it is UTF-8: a damaged character mustn't cost the packet.
    const BSE::CByteStreamPtr text =
        BSE::CreateEncodeReader(BSE::CreateDecodeReader(input, charset, utf8, context), utf8, context);
    XML::CDocument document(context);
    if (!text || !document.Parse(*text, mostNodes)) return CReadResult{nullptr, false};

    XML::CElement* element = ReadFrame(document);
    XML::CElement* rdf = element ? FindRdf(element) : nullptr;
    // No RDF still gives a tree, though an empty one. The second value is true only if ReadFrame
    // found no element, not if there was one without RDF.
    if (!rdf) return CReadResult{std::make_unique<CMeta>(context), element == nullptr};
    RDF::CGraph graph = RDF::ParseXml(*rdf);
    // The document ends with this function, so the graph has to carry the knowledge that parts are
    // lacking.
    if (document.HasGaps()) graph.SetHasGaps();
    return graph;
}

} // namespace

CReadResult ReadPacket(const BSE::CByteStreamPtr& input, BSE::IErrorContext* context, std::size_t mostNodes) {
    auto read = ReadGraph(input, context, mostNodes);
    if (auto* result = std::get_if<CReadResult>(&read)) return std::move(*result);
    return ReadRdf(std::get<RDF::CGraph>(read), context);
}

std::string WritePacket(const CMeta& meta) {
    XML::CDocument document;
    XML::CElement& root = document.AppendElement(kMetaNamespace, "x", "xmpmeta");
    root.AppendAttribute(kMetaNamespace, "x", "xmptk",
                         std::string(BSE::kXmpLibraryName) + " " + BSE::kLibraryVersion +
                             " (" KALVEX_WEB_ADDRESS ")");
    WriteRdf(meta, root);
    // The frame is added as text around the serialised root. It has begin and id at the places 0
    // and 1, where ReadHeader expects them, and an end that ReadTrailer accepts.
    std::string text = "<?xpacket begin='";
    text.append(kByteOrderMark).append("' id='").append(kPacketId).append("'?>\n");
    text.append(XML::Serialize(root)).append("\n<?xpacket end='w'?>\n");
    return text;
}

} // namespace XMP
