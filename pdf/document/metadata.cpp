#include "pdf/document/metadata.h"

#include "base/library.h"
#include "base/product.h"
#include "base/streams/memory.h"
#include "base/unicode.h"
#include "common/bytes.h"
#include "metadata/xmp/copier.h"
#include "metadata/xmp/extensionschemas.h"
#include "metadata/xmp/namespaces.h"
#include "metadata/xmp/packet.h"
#include "metadata/xmp/repair.h"
#include "metadata/xmp/schemasets.h"
#include "metadata/xmp/validator.h"
#include "pdf/core/streamobject.h"
#include "pdf/core/values.h"

#include <algorithm>
#include <optional>

namespace PDF {
namespace {

namespace Ns = XMP::Ns;

enum class Kind { Text, Languages, List, Date };

// An entry of the information dictionary and the XMP property that says the same.
struct Entry {
    std::string_view key;
    std::string_view ns;
    std::string_view name;
    Kind kind;
};
// clang-format off
constexpr Entry kEntries[] = {
    {"Title", Ns::dc, "title", Kind::Languages},
    {"Author", Ns::dc, "creator", Kind::List},
    {"Subject", Ns::dc, "description", Kind::Languages},
    {"Creator", Ns::xmp, "CreatorTool", Kind::Text},
    {"CreationDate", Ns::xmp, "CreateDate", Kind::Date},
    {"Keywords", Ns::pdf, "Keywords", Kind::Text},
    {"ModDate", Ns::xmp, "ModifyDate", Kind::Date},
    {"Producer", Ns::pdf, "Producer", Kind::Text},
};
// clang-format on

// A few KB of a compressed packet can hold megabytes of text, which would stand in the copy uncompressed, and
// more than once. None of these limits is ever met in real metadata.
constexpr std::size_t kLargestPlainPacket = 100'000;
constexpr std::size_t kLongestInfoText = 50'000;
constexpr std::size_t kMostKeywords = 10'000;
// Or a million tiny elements, of which each takes hundreds of bytes to read. Real ones take more than one in
// their file, however well they are compressed.
constexpr std::size_t kUsualNodes = 100'000;

const Entry* FindEntry(std::string_view key) {
    const Entry* entry = std::ranges::find(kEntries, key, &Entry::key);
    return entry == std::end(kEntries) ? nullptr : entry;
}

// Readers look for a text in the default language. Where there is none, the first one becomes it.
std::string GetDefaultText(XMP::CArray& languages, const Entry& entry) {
    if (const XMP::CLiteral* text = languages.FindLanguage("x-default")) return GetText(text);
    const std::string text = GetText(languages.GetAt(0));
    if (text.empty()) return {};
    XMP::CMeta& meta = languages.GetMeta();
    auto completed = meta.NewArray(XMP::ArrayKind::Alt);
    completed->Append(meta.NewLiteral(text, "x-default"));
    for (const XMP::CNodePtr& item : languages.GetItems()) completed->Append(XMP::Copy(*item, meta));
    meta.SetProperty(entry.ns, entry.name, std::move(completed));
    return text;
}

// Repaired packets have the default language first.
bool HasText(const XMP::CMeta& xmp, const Entry& entry) {
    const XMP::CNode* node = xmp.GetProperty(entry.ns, entry.name);
    const auto* array = dynamic_cast<const XMP::CArray*>(node);
    return !GetText(array ? array->GetAt(0) : node).empty();
}

// As the information dictionary has it.
std::string GetText(XMP::CMeta& xmp, const Entry& entry) {
    XMP::CNode* node = xmp.GetProperty(entry.ns, entry.name);
    if (!node) return {};
    if (entry.kind == Kind::Text) return GetText(node);
    if (entry.kind == Kind::Date) {
        auto date = node->GetDate();
        if (!date) return {};
        // Some readers refuse times without seconds in the dictionary.
        if (date->precision & BSE::CDate::Hour && !(date->precision & BSE::CDate::Second)) {
            date->precision |= BSE::CDate::Second;
            xmp.SetProperty(entry.ns, entry.name, xmp.NewDate(*date));
        }
        return date->Format(BSE::DateStyle::Pdf);
    }
    auto* array = dynamic_cast<XMP::CArray*>(node);
    if (!array) return {};
    return entry.kind == Kind::Languages ? GetDefaultText(*array, entry) : GetText(array->GetAt(0));
}

// Dictionaries have dates in the form of XML as well: in PDF's form these would end after the year.
std::optional<BSE::CDate> ReadDate(std::string_view text) {
    BSE::CDate date;
    bool isWhole = false;
    if (date.Parse(text, BSE::DateStyle::Lenient, &isWhole) && isWhole) return date;
    if (date.Parse(text, BSE::DateStyle::Pdf)) return date;
    return std::nullopt;
}

void SetText(XMP::CMeta& xmp, const Entry& entry, const std::string& text) {
    // The dictionary has only the first of several texts.
    auto* texts = dynamic_cast<XMP::CArray*>(xmp.GetProperty(entry.ns, entry.name));
    if (texts && texts->GetCount() > 1)
        return texts->SetAt(0, xmp.NewLiteral(text, entry.kind == Kind::Languages ? "x-default" : ""));
    switch (entry.kind) {
    case Kind::Text:
        return xmp.SetText(entry.ns, entry.name, text);
    case Kind::Languages:
        return xmp.SetLocalizedText(entry.ns, entry.name, text);
    case Kind::List:
        return xmp.SetTextSeq(entry.ns, entry.name, text);
    case Kind::Date:
        if (const auto date = ReadDate(text)) xmp.SetProperty(entry.ns, entry.name, xmp.NewDate(*date));
    }
}

// XML can't hold control characters; both places are to say the same.
std::u16string ReplaceControls(std::u16string_view text) {
    std::u16string clean(text);
    for (char16_t& c : clean)
        if (c < 32 && c != '\t' && c != '\n' && c != '\r') c = ' ';
    return clean;
}

std::size_t FindKeywordEnd(std::string_view text) {
    constexpr std::string_view separators = "\t\n\r,;";
    std::size_t end = 0;
    while (end < text.size() && separators.find(text[end]) == separators.npos &&
           !text.substr(end).starts_with("  "))
        ++end;
    return end;
}

// Keywords are separated by commas, semicolons, line ends, tabs or two blanks; quotes hold one together.
std::vector<std::string_view> SplitKeywords(std::string_view text) {
    std::vector<std::string_view> keywords;
    while (true) {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        if (text.empty()) return keywords;
        const bool isQuoted = text[0] == '"';
        if (isQuoted) text.remove_prefix(1);
        const std::size_t end = std::min(isQuoted ? text.find('"') : FindKeywordEnd(text), text.size());
        std::string_view keyword = text.substr(0, end);
        if (!isQuoted) keyword = keyword.substr(0, keyword.find_last_not_of(' ') + 1);
        if (!keyword.empty()) keywords.push_back(keyword);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
}

void SetSubjects(XMP::CMeta& xmp) {
    const std::string text = GetText(xmp.GetProperty(Ns::pdf, "Keywords"));
    const std::vector<std::string_view> keywords = SplitKeywords(text);
    xmp.RemoveProperty(Ns::dc, "subject");
    if (keywords.empty() || keywords.size() > kMostKeywords) return;
    auto subjects = xmp.NewArray(XMP::ArrayKind::Bag);
    for (const std::string_view keyword : keywords) subjects->Append(xmp.NewLiteral(keyword));
    xmp.SetProperty(Ns::dc, "subject", std::move(subjects));
}

// PDF/A wants one author in both places.
void JoinCreators(XMP::CMeta& xmp) {
    const auto* creators = dynamic_cast<XMP::CArray*>(xmp.GetProperty(Ns::dc, "creator"));
    if (!creators || creators->GetCount() < 2) return;
    std::string names;
    for (const XMP::CNodePtr& creator : creators->GetItems())
        names += (names.empty() ? "" : ", ") + GetText(creator.get());
    xmp.SetTextSeq(Ns::dc, "creator", names);
}

void RemoveProperties(XMP::CMeta& xmp, std::string_view ns) {
    for (const XMP::CStructure::Property& property : xmp.GetProperties())
        if (property.ns == ns) xmp.RemoveProperty(ns, property.name);
}

// Those that name the specification, or one of its levels.
void RemoveDeclarations(XMP::CMeta& xmp, std::string_view specification) {
    const auto* declarations = dynamic_cast<XMP::CArray*>(xmp.GetProperty(Ns::pdfd, "declarations"));
    if (!declarations) return;
    auto others = xmp.NewArray(declarations->GetKind());
    for (const XMP::CNodePtr& item : declarations->GetItems()) {
        const auto* fields = dynamic_cast<const XMP::CStructure*>(item.get());
        if (!fields || !GetText(fields->GetProperty(Ns::pdfd, "conformsTo")).starts_with(specification))
            others->Append(XMP::Copy(*item, xmp));
    }
    xmp.RemoveProperty(Ns::pdfd, "declarations");
    if (others->GetCount() > 0) xmp.SetProperty(Ns::pdfd, "declarations", std::move(others));
}

const XMP::CSchemaDescriptionPool& GetSchemaSet(const CVersion& version) {
    constexpr XMP::SchemaSet sets[] = {XMP::SchemaSet::Xmp2005, XMP::SchemaSet::PdfA1, XMP::SchemaSet::PdfA2,
                                       XMP::SchemaSet::PdfA3};
    return XMP::GetSchemaSet(sets[version.GetPart()]);
}

} // namespace

CMetadata::CMetadata(CFile& file, const CVersion& version, CObjectPtr info, const CObjectPtr& xmp)
    : m_file(file), m_version(version), m_info(std::move(info)), m_wasCompressed(xmp["Filter"]) {
    const BSE::CByteStreamPtr packet = xmp.GetDecodedStream();
    if (!packet.IsValid() || packet->GetLength() == 0) return;
    const std::uint64_t mostNodes = std::min(XML::CDocument::kMostNodes, kUsualNodes + file.GetLength());
    XMP::CReadResult read = XMP::ReadPacket(packet, &file, mostNodes);
    m_xmp = std::move(read.meta);
    m_hasGaps = read.hasGaps;
}

void CMetadata::CopyXMP(const CMetadata& source) {
    if (!source.m_xmp) return;
    m_xmp = XMP::Copy(*source.m_xmp, &m_file);
    m_wasCompressed = source.m_wasCompressed;
    m_hasGaps = source.m_hasGaps;
    m_printClaim.reset();
    for (const auto& [ns, name] :
         {std::pair(Ns::xmp, "ModifyDate"), std::pair(Ns::pdf, "ModDate"), std::pair(Ns::pdf, "Producer")})
        m_xmp->RemoveProperty(ns, name);
    RepairXMP();
}

CObjectPtr CMetadata::GetInfoDictionary(bool create) {
    if (!m_info && create) {
        const CIndirectPtr info = m_file.NewObject();
        info->SetValueObject(Make<CDictionaryObject>());
        m_info = info;
    }
    return m_info;
}

CVersion CMetadata::GetIdentification() const {
    CVersion version;
    if (!m_xmp) return version;
    const std::string part = GetText(m_xmp->GetProperty(Ns::pdfaid, "part"));
    const std::string conformance = GetText(m_xmp->GetProperty(Ns::pdfaid, "conformance"));
    for (const auto& [name, level] :
         {std::pair("A", CVersion::Conformance::A), std::pair("B", CVersion::Conformance::B),
          std::pair("U", CVersion::Conformance::U)})
        if (conformance == name && part.size() == 1) version.SetPDFA(part[0] - '0', level);
    return version;
}

void CMetadata::DropAccessibilityClaim() {
    if (!m_xmp) return;
    RemoveProperties(*m_xmp, Ns::pdfuaid);
    RemoveDeclarations(*m_xmp, std::string(Ns::pdfd) + "wtpdf");
}

// The parts of ISO 15930 call themselves "PDF/X-1a:2001", "PDF/X-3:2003", "PDF/X-4p" and so on. The early
// ones do so in the dictionary, the later ones in the XMP, in more than one namespace.
std::optional<CVersion::Number> CMetadata::GetPrintVersion() const {
    constexpr std::string_view kKey = "GTS_PDFXVersion";
    if (!m_printClaim) {
        m_printClaim.emplace();
        if (m_xmp)
            for (const XMP::CStructure::Property& property : m_xmp->GetProperties())
                if (m_printClaim->empty() && property.name == kKey) m_printClaim = GetText(property.node);
    }
    const std::string own = BSE::ToUtf8(GetInfoText(kKey));
    const std::string& claim = own.empty() ? *m_printClaim : own;
    if (claim.empty()) return std::nullopt;
    if (claim.starts_with("PDF/X-6")) return {{2, 0}};
    if (claim.starts_with("PDF/X-4") || claim.starts_with("PDF/X-5")) return {{1, 6}};
    return {{1, claim.ends_with("2003") ? 4u : 3u}};
}

void CMetadata::DropPrintClaim() {
    constexpr std::string_view kClaim = "GTS_PDF";
    m_printClaim.reset();
    if (m_xmp)
        for (const XMP::CStructure::Property& property : m_xmp->GetProperties())
            if (property.name.starts_with(kClaim)) m_xmp->RemoveProperty(property.ns, property.name);
    for (const auto& [key, value] : Entries(m_info))
        if (key.starts_with(kClaim)) m_info.DeleteEntry(key);
}

void CMetadata::SetInfoEntry(std::u16string_view key, std::u16string_view value) {
    const std::string name = BSE::ToUtf8(key);
    const Entry* entry = FindEntry(name);
    if (!entry) {
        GetInfoDictionary(true).AddEntry(name, Make<CStringObject>(CTextString(value)));
        return;
    }
    std::u16string text = ReplaceControls(value);
    if (entry->kind == Kind::Date && !text.empty()) {
        const auto date = ReadDate(BSE::ToUtf8(text));
        if (!date) return;
        text = BSE::ToUtf16(date->Format(BSE::DateStyle::Pdf));
    }
    if (m_xmp) {
        m_xmp->RemoveProperty(entry->ns, entry->name);
        if (!text.empty()) SetText(*m_xmp, *entry, BSE::ToUtf8(text));
        if (name == "Keywords") SetSubjects(*m_xmp);
    }
    SetInfoText(name, text);
}

// Metadata that PDF/A doesn't allow would break the document's claim. The dictionary takes over what it can
// hold of them, so that new ones can be made of it.
void CMetadata::RepairXMP() {
    const XMP::CSchemaDescriptionPool& known = GetSchemaSet(m_version);
    const auto readSchemas = [&] {
        XMP::CSchemaDescriptionPool schemas(&known);
        XMP::ReadExtensionSchemas(*m_xmp, schemas);
        return schemas;
    };
    XMP::CSchemaDescriptionPool schemas = readSchemas();
    const bool isPdfA = m_version.IsPDFA();
    // Many writers claim PDF/UA without describing the schema of the claim, as PDF/A demands.
    if (isPdfA && m_xmp->GetProperty(Ns::pdfuaid, "part") && !schemas.GetSchema(Ns::pdfuaid)) {
        XMP::WriteExtensionSchemas(XMP::GetSchemaSet(XMP::SchemaSet::PdfUA), *m_xmp);
        schemas = readSchemas();
    }
    m_xmp = XMP::Repair(*m_xmp, schemas, isPdfA ? XMP::Unknown::Remove : XMP::Unknown::Keep);
    const bool isValid = !isPdfA || XMP::Validate(*m_xmp, known);
    if (isPdfA) JoinCreators(*m_xmp);
    // At the higher levels of PDF/A the XMP alone counts, if all of it could be read.
    const CVersion::Conformance level = m_version.GetConformance();
    const bool isHigher = level == CVersion::Conformance::U || level == CVersion::Conformance::A;
    Synchronise(isValid && isHigher && !m_hasGaps);
    if (!isValid) m_xmp.reset();
}

void CMetadata::CreateXMP() {
    m_xmp = std::make_unique<XMP::CMeta>(&m_file);
    Synchronise(false);
}

// The dictionary says what the XMP says, and fills in what that doesn't say unless it is complete. Outside
// PDF/A nothing that it says is overruled or deleted: many programs change it and leave the packet as it was.
void CMetadata::Synchronise(bool isXMPComplete) {
    for (const Entry& entry : kEntries) {
        const bool isKept = !m_version.IsPDFA() && !GetInfoText(entry.key).empty();
        if (isKept && HasText(*m_xmp, entry)) continue;
        std::string text = GetText(*m_xmp, entry);
        if (text.empty() && !isXMPComplete) {
            if (const std::u16string info = GetInfoText(entry.key); !info.empty())
                SetText(*m_xmp, entry, BSE::ToUtf8(ReplaceControls(info)));
            text = GetText(*m_xmp, entry);
        }
        if (text.size() > kLongestInfoText && GetInfoText(entry.key).empty()) continue;
        if (!text.empty() || !isKept) SetInfoText(entry.key, BSE::ToUtf16(text));
    }
    if (m_xmp->GetProperty(Ns::pdf, "Keywords") && !m_xmp->GetProperty(Ns::dc, "subject"))
        SetSubjects(*m_xmp);
}

void CMetadata::PrepareSave() {
    (void)GetInfoDictionary(true);
    if (!m_xmp && m_version.IsPDFA()) CreateXMP();
    if (GetInfoText("ModDate").empty()) {
        CDate now;
        now.SetLocalTime(std::nullopt, BSE::CDate::Year | BSE::CDate::Month | BSE::CDate::Day |
                                           BSE::CDate::Hour | BSE::CDate::Minute | BSE::CDate::Second |
                                           BSE::CDate::OffsetHours | BSE::CDate::OffsetMinutes);
        SetInfoEntry(u"ModDate", CTextString(now.ToString()).GetUnicode());
    }
    if (GetInfoText("Producer").empty()) {
        std::u16string producer = BSE::CLibrary::GetInstance().GetProductName();
        if (producer.empty()) producer = BSE::ToUtf16(BSE::kProductName);
        producer += BSE::ToUtf16(std::string(" ") + BSE::kLibraryVersion + " (" KALVEX_WEB_ADDRESS ")");
        SetInfoEntry(u"Producer", producer);
    }
    if (m_xmp) Identify();
}

void CMetadata::Identify() {
    XMP::CMeta& xmp = *m_xmp;
    for (const auto& [ns, prefix] :
         {std::pair(Ns::dc, "dc"), std::pair(Ns::xmp, "xmp"), std::pair(Ns::pdf, "pdf")})
        if (xmp.GetPrefix(ns).empty()) xmp.SetPrefix(ns, prefix);
    xmp.SetText(Ns::dc, "format", "application/pdf");
    if (m_version.GetCode() != 0) {
        const auto [major, minor] = m_version.GetVersion();
        xmp.SetText(Ns::pdf, "PDFVersion", std::to_string(major) + '.' + std::to_string(minor));
    }
    if (m_version.IsPDFA()) {
        constexpr const char* levels[] = {"", "B", "U", "A"};
        xmp.SetPrefix(Ns::pdfaid, "pdfaid");
        xmp.SetText(Ns::pdfaid, "part", std::to_string(m_version.GetPart()));
        xmp.SetText(Ns::pdfaid, "conformance", levels[static_cast<std::size_t>(m_version.GetConformance())]);
    } else {
        RemoveProperties(xmp, Ns::pdfaid);
    }

    const CDate written(m_info["ModDate"]);
    xmp.SetProperty(Ns::xmp, "MetadataDate", xmp.NewDate(written));
    if (m_version.IsPDFA())
        for (XMP::CHistoryEvent& event : m_events)
            if (event.parameters.empty()) event.parameters = "No additional information provided";
    XMP::RecordHistory(xmp, m_version.IsPDFA() ? XMP::HistoryMode::Always : XMP::HistoryMode::Maintain,
                       m_events, BSE::ToUtf8(GetInfoText("Producer")), written);
}

CObjectPtr CMetadata::StoreXMP() const {
    if (!m_xmp) return {};
    const std::string packet = XMP::WritePacket(*m_xmp);
    const auto data = BSE::MakeObject<BSE::CMemoryStream>(common::ToBytes(packet));
    const CIndirectPtr object = m_file.NewObject();
    object.AddEntry("Type", Make<CNameObject>("Metadata"));
    object.AddEntry("Subtype", Make<CNameObject>("XML"));
    // Not compressed as a rule: programs that know nothing of PDF look for packets too.
    const bool isCompressed = m_wasCompressed && packet.size() > kLargestPlainPacket;
    object->Encode(data, isCompressed ? "FlateDecode" : "", {});
    object->Store();
    return object;
}

std::u16string CMetadata::GetInfoText(std::string_view key) const {
    return m_info ? CTextString(m_info[key].GetString()).GetUnicode() : std::u16string();
}

void CMetadata::SetInfoText(std::string_view key, std::u16string_view text) {
    if (!text.empty()) {
        GetInfoDictionary(true).AddEntry(key, Make<CStringObject>(CTextString(text)));
    } else if (m_info) {
        m_info.DeleteEntry(key);
    }
}

} // namespace PDF
