/*
 * Opens, creates and finishes one PDF document on top of a CFile. Open and Create both begin with
 * Close; reading then goes through ReadCatalog and perhaps into a document embedded in a
 * collection, while writing goes through CreateCatalog and ends in Complete. m_file is the file in
 * use: the document's own, one lent by the caller, or the embedded one. m_isNew marks a document
 * that still has something to finish, which Flush or Close does once and Abandon gives up. What
 * was made from a file is released before that file is closed.
 */
#include "pdf/document/document.h"

#include "base/errorcodes.h"
#include "base/streams/filestream.h"
#include "pdf/core/error.h"
#include "pdf/core/standardsecurityhandler.h"
#include "pdf/core/streamobject.h"
#include "pdf/document/fdf.h"
#include "pdf/document/filespec.h"

#include <algorithm>
#include <unordered_set>

namespace PDF {
namespace {

// All permissions of ISO 32000-1, table 22.
constexpr std::uint32_t kAllPermissions = 0xF3C;

// Nearly every object can have files associated with it (ISO 32000-2, 14.13), and a file specification may
// hold several, and related ones (7.11.4).
bool ReachesOtherFiles(const CObjectPtr& catalog, const CObjectPtr& file) {
    // A stack of its own instead of recursion, so deep nesting in a file can't exhaust the call
    // stack.
    std::vector<CObjectPtr> pending{catalog};
    std::unordered_set<std::uint32_t> seen;
    while (!pending.empty()) {
        const CObjectPtr object = std::move(pending.back());
        pending.pop_back();
        // Indirect objects may refer back to each other, as a page does to its parent. Noting
        // their numbers ends such cycles and visits a shared object once.
        if (object.IsIndirect() && !seen.insert(object.GetObjNumber()).second) continue;
        if (object["RF"]) return true;
        // One file may stand under several platform keys; only a different one counts.
        for (const auto& [platform, embedded] : Entries(object["EF"]))
            if (embedded != file) return true;
        for (const auto& [key, value] : Entries(object)) pending.push_back(value);
        for (const CObjectPtr& element : Elements(object)) pending.push_back(element);
    }
    return false;
}

} // namespace

CDocument::CDocument(BSE::IErrorContext* errors)
    : m_ownFile(std::make_unique<CFile>(errors)), m_file(m_ownFile.get()), m_colorSpaces(m_file) {}

// m_ownFile stays null, which is how Close and Abandon know that they must leave the file open.
// Without a root the document counts as closed.
CDocument::CDocument(CFile& file) : m_file(&file), m_colorSpaces(m_file) {
    if (file.GetRoot()) ReadCatalog();
}

// Abandon, not Close: a new document that nobody closed isn't finished here.
CDocument::~CDocument() {
    Abandon();
}

bool CDocument::Open(BSE::CByteStreamPtr stream, const CTextString& password) {
    Close();
    m_isVersionKnown = false;
    m_wasEncrypted = false;
    if (FDF::CFile::IsFDF(stream)) {
        const FDF::CMerger::CResult merged = FDF::CMerger::Merge(stream, password, *m_file);
        if (!merged.document) return false;
        stream = merged.document;
        m_wasEncrypted = merged.wasEncrypted;
    }
    // The catalog is read only after authentication. On failure nothing has been made from the
    // file yet, so abandoning the file alone is enough.
    if (!m_file->Open(std::move(stream)) || !m_file->Authenticate(password)) {
        m_file->Abandon();
        return false;
    }
    ReadCatalog();
    OpenInitialDocument();
    // Judges the page tree of the embedded document if one has just taken over. Some lost pages
    // only draw a report; losing all of them makes Open fail.
    if (!m_pages->HasLostAllPages()) {
        if (m_pages->HasLostPages()) m_file->Report(std::make_unique<CError>(PDF_E_PAGE));
        return true;
    }
    m_file->Report(std::make_unique<CError>(PDF_E_CORRUPT));
    Abandon();
    return false;
}

void CDocument::ReadCatalog() {
    // Combined with the old value, because this runs a second time for an embedded document, and
    // encryption of the collection or FDF file around it has to stay known.
    m_wasEncrypted |= m_file->GetSecurityHandler() != nullptr;
    constexpr std::uint64_t perByte = 4;
    // Grows with the file: 1,000,000 bytes give 5,000,000 + 4,000,000 = 9,000,000.
    m_drawingBudget = common::Budget(kLeastDrawingBudget + m_file->GetLength() * perByte);
    RenewContentBudget();
    m_colorSpaces.LimitCost(m_file->GetLength());
    m_catalog = m_file->GetRoot();
    m_layers.Read(m_catalog["OCProperties"]);
    m_pages = std::make_unique<CBTree>(*m_file);
}

// Content that is compressed to a thousandth, or drawn by thousands of pages, must not keep anybody busy for
// minutes.
void CDocument::RenewContentBudget() {
    constexpr std::uint64_t perByte = 64;
    // A file of 1,000,000 bytes gets 32,000,000 + 64,000,000 = 96,000,000. Each call starts a
    // fresh budget, whatever was left of the old one.
    m_contentBudget = common::Budget(kLeastContentBudget + m_file->GetLength() * perByte);
}

// A collection that can't be opened at its initial document is opened as itself, and nobody is told. Only a
// document that unpacks to far more than any file is worth mentioning: what options ask for isn't done to it.
void CDocument::OpenInitialDocument() {
    // Its own signature would vanish unseen (ISO 32000-1, tables 219 and 258).
    if (m_catalog["Perms"] || (GetAcroForm()["SigFlags"].GetInteger() & 1) != 0) return;
    const CObjectPtr name = m_catalog["Collection"]["D"];
    const CObjectPtr embedded = name ? CFileSpec(ReadEmbeddedFiles(name)).GetEmbeddedFile() : CObjectPtr();
    // Whoever sees only the embedded document would never learn of the other files, so the
    // collection stays open as itself if there are any.
    if (!embedded || ReachesOtherFiles(m_catalog, embedded)) return;
    const BSE::CByteStreamPtr data = embedded.GetDecodedStream();
    if (!data.IsValid()) return;
    const auto copy = BSE::MakeObject<BSE::CTempFileStream>();
    auto file = std::make_unique<CFile>();
    constexpr std::uint64_t least = 1 << 25, perByte = 1 << 6;
    // For a collection of 1 MiB this is 32 MiB + 64 MiB = 96 MiB.
    const std::uint64_t most = least + perByte * m_file->GetLength();
    // One byte more than allowed is asked for, so that a stream of exactly the permitted length
    // can be told from one that goes on.
    if (!copy->CopyFrom(data.Get(), most + 1) || !copy->Rewind()) return;
    if (static_cast<std::uint64_t>(copy->GetLength()) > most) return NoteTooCostlyStream(*m_file);
    if (!file->Open(copy) || !file->Authenticate({})) return;
    // Set only now, so that a failed attempt to open the embedded file reports nothing to the
    // outer one. From here on its errors go there.
    file->SetParentContext(m_file);
    m_initialFile = std::move(file);
    // The collection stays open in m_ownFile. ReadCatalog then replaces catalog, layers, page tree
    // and budgets with those of the embedded document.
    m_file = m_initialFile.get();
    ReadCatalog();
}

bool CDocument::Create(BSE::CByteStreamPtr stream, const CProtection& protection, bool unbuffered) {
    Close();
    // The version set by the caller stands; GetVersion must not replace it by what metadata say.
    m_isVersionKnown = true;
    if (protection.IsWanted() && m_version.IsPDFA()) {
        m_file->Report(std::make_unique<CError>(PDF_W_NOENCRYPTION));
        return false;
    }
    if (!m_file->Create(std::move(stream), unbuffered)) return false;
    SetVersion(m_version);
    // Comes before the catalog, so that encryption is in place before the first object is made.
    if (protection.IsWanted() && !Protect(protection)) {
        m_file->Report(std::make_unique<CError>(PDF_E_ENCPARAM));
        m_file->Abandon();
        return false;
    }
    CreateCatalog();
    return true;
}

bool CDocument::Protect(const CProtection& protection) {
    // With passwords alone this becomes 0xF3C, which sets bits 3 to 6 and 9 to 12.
    const std::uint32_t permissions =
        protection.permissions == CProtection::kNoPermissionsGiven ? kAllPermissions : protection.permissions;
    auto handler = std::make_unique<CStandardSecurityHandler>(
        *m_file, protection.userPassword, protection.ownerPassword, static_cast<std::int32_t>(permissions),
        protection.keyBits, protection.stringFilter, protection.streamFilter);
    if (!handler->IsValid() || !handler->HasKey()) return false;
    const CVersion::Number needed = handler->GetRequiredVersion();
    // The chosen encryption may need a later PDF version than the caller set; the version is only
    // raised if so.
    SetMinVersion(needed.major, needed.minor);
    return m_file->SetEncryption(std::move(handler));
}

void CDocument::CreateCatalog() {
    m_catalogLock = CObjectLock(m_file->NewObject());
    m_catalog = m_catalogLock.GetObject();
    m_catalog.AddEntry("Type", Make<CNameObject>("Catalog"));
    m_file->SetRoot(m_catalog);
    m_pages = std::make_unique<CBTree>(*m_file, &m_version);
    m_pages->CreateRoot();
    // Set last: if Create fails earlier, Complete finds nothing to write.
    m_isNew = true;
}

// Level A of PDF/A asks for one (ISO 19005-1, 6.8), even if it has nothing to tell.
void CDocument::CompleteStructureTree() {
    if (m_version.GetConformance() != CVersion::Conformance::A) return;
    if (!m_catalog["MarkInfo"]) {
        const CObjectPtr markInfo = Make<CDictionaryObject>();
        markInfo.AddEntry("Marked", Make<CBooleanObject>(true));
        m_catalog.AddEntry("MarkInfo", markInfo);
    }
    // An existing tree is kept as it is; only the missing MarkInfo has been added to it by then.
    if (m_catalog["StructTreeRoot"]) return;

    const CIndirectPtr paragraph = m_file->NewObject();
    paragraph.AddEntry("O", Make<CNameObject>("Layout"));
    for (const char* key : {"StartIndent", "EndIndent", "SpaceBefore", "SpaceAfter", "TextIndent"})
        paragraph.AddEntry(key, Make<CIntegerObject>(0));
    paragraph.AddEntry("TextAlign", Make<CNameObject>("Start"));
    paragraph.AddEntry("WritingMode", Make<CNameObject>("LrTb"));
    const CObjectPtr classes = Make<CDictionaryObject>();
    classes.AddEntry("P", paragraph);

    const CIndirectPtr parents = m_file->NewObject();
    parents.AddEntry("Nums", Make<CArrayObject>());
    const CIndirectPtr root = m_file->NewObject();
    root.AddEntry("Type", Make<CNameObject>("StructTreeRoot"));
    root.AddEntry("K", Make<CArrayObject>());
    root.AddEntry("ParentTree", parents);
    root.AddEntry("ParentTreeNextKey", Make<CIntegerObject>(0));
    root.AddEntry("ClassMap", classes);
    m_catalog.AddEntry("StructTreeRoot", root);
}

// The new tree takes the place of one that was copied, so it has to hold its files as well.
void CDocument::StoreEmbeddedFiles() {
    if (m_embeddedFiles.IsEmpty()) return;
    CObjectPtr names = m_catalog["Names"];
    if (!names) {
        names = Make<CDictionaryObject>();
        m_catalog.AddEntry("Names", names);
    }
    // Takes the names already in the catalog into the new tree before the next line replaces the
    // old one.
    CNameTree(names["EmbeddedFiles"]).CopyTo(m_embeddedFiles);
    names.AddEntry("EmbeddedFiles", m_embeddedFiles.Store(*m_file));
    m_embeddedFiles.Clear();
}

// Writes what had to wait for the end.
bool CDocument::Complete() {
    // Does its work once per new document, so Flush followed by Close doesn't write the end twice.
    // Opened documents have nothing to complete.
    if (!std::exchange(m_isNew, false)) return true;
    CMetadata& metadata = GetMetadata();
    metadata.PrepareSave();
    m_file->SetInfo(metadata.GetInfoDictionary(true));
    if (const CObjectPtr xmp = metadata.StoreXMP()) m_catalog.AddEntry("Metadata", xmp);
    StoreEmbeddedFiles();
    CompleteStructureTree();
    // Fonts come first, and the pages are stored only if they succeeded.
    const bool hasPages = FinishFonts() && m_pages->Store();
    // Everything that adds entries to the catalog must have run before its lock is released and it
    // is stored.
    m_catalogLock.Release();
    // hasPages stands last so that catalog and info are still written when fonts or pages failed;
    // the result is false all the same.
    return m_catalog.GetIndirect()->Store() && m_file->GetInfo().GetIndirect()->Store() && hasPages;
}

bool CDocument::Flush() {
    return Complete() && m_file->Save();
}

bool CDocument::Close() {
    // Needs the catalog, metadata and pages that ReleaseObjects drops, so it comes first. If it
    // fails, the rest is closed nevertheless.
    const bool isComplete = Complete();
    ReleaseObjects();
    if (!m_ownFile) return isComplete;
    // This may be the embedded file; CloseInitialDocument then returns to the collection and
    // abandons that too.
    const bool isClosed = m_file->Close();
    CloseInitialDocument();
    return isComplete && isClosed;
}

void CDocument::Abandon() {
    // Keeps a later Close from trying to finish this document.
    m_isNew = false;
    ReleaseObjects();
    if (!m_ownFile) return;
    m_file->Abandon();
    CloseInitialDocument();
}

void CDocument::Unload() {
    // m_textFonts stay, since FinishFonts still has to embed what was shown with them.
    m_fonts.Clear();
    m_file->UnloadObjects();
}

// Before the file: none of them may outlive its objects.
void CDocument::ReleaseObjects() {
    m_fonts.Clear();
    m_textFonts.clear();
    m_sharedObjects.clear();
    m_colorSpaces.Clear();
    m_layers.Clear();
    m_embeddedFiles.Clear();
    m_resourceNumber = 0; // the same document gets the same names every time
    m_metadata.reset();
    m_pages.reset();
    m_catalogLock.Release();
    m_catalog.Reset();
}

void CDocument::CloseInitialDocument() {
    if (!m_initialFile) return;
    // The embedded file goes first, as its parent context is the outer file.
    m_initialFile.reset();
    m_file = m_ownFile.get();
    m_file->Abandon();
}

const CVersion& CDocument::GetVersion() {
    // While the document is closed the flag isn't touched, so asking early doesn't prevent the
    // metadata from being read later. A file of version 1.4 that claims PDF/A keeps the claim; one
    // of version 2.0 is reported as plain 2.0.
    if (IsOpen() && !std::exchange(m_isVersionKnown, true)) {
        m_version = GetMetadata().GetIdentification();
        const CVersion::Number number = m_file->GetFileVersion();
        // The parts of PDF/A that we know rest on PDF 1.
        if (m_version.IsPDFA() && number.major < 2)
            m_file->SetClaim(m_version);
        else
            m_version = CVersion::OfFile(number);
    }
    return m_version;
}

void CDocument::SetVersion(const CVersion& version) {
    m_isVersionKnown = true;
    m_version = version;
    // A version with code 0 is remembered, but the file isn't told.
    if (m_version.GetCode() == 0) return;
    const CVersion::Number number = m_version.GetVersion();
    m_file->SetVersion(number.major, number.minor);
}

void CDocument::MergeVersion(std::uint32_t code) {
    CVersion version = GetVersion();
    version.Combine(CVersion(code));
    SetVersion(version);
}

void CDocument::SetMinVersion(std::uint32_t major, std::uint32_t minor) {
    CVersion version = GetVersion();
    version.SetMinVersion(major, minor);
    SetVersion(version);
}

// Only the first intent of PDF/A counts. The profile's header says it (ICC.1:2010, 7.2).
std::optional<TColorSpaceFamily> CDocument::GetOutputIntent() const {
    const CObjectPtr intents = m_catalog["OutputIntents"];
    int i = 0;
    while (i < intents.GetSize() && !intents[i]["S"].IsName("GTS_PDFA1")) ++i;
    // Without a matching intent, i has run past the last one; the lookup then yields no valid
    // stream and the result is none.
    const BSE::CByteStreamPtr profile = intents[i]["DestOutputProfile"].GetDecodedStream();
    std::array<unsigned char, 128> header{};
    if (!profile.IsValid() || profile->ReadAll(header.data(), header.size()) != header.size()) return {};
    const std::string_view text(reinterpret_cast<const char*>(header.data()), header.size());
    // Every ICC profile carries this signature at offset 36; without it the colour space field at
    // offset 16 means nothing.
    if (text.substr(36, 4) != "acsp") return {};
    const std::string_view space = text.substr(16, 4);
    if (space == "GRAY") return TColorSpaceFamily::DeviceGray;
    if (space == "RGB ") return TColorSpaceFamily::DeviceRGB;
    if (space == "CMYK") return TColorSpaceFamily::DeviceCMYK;
    return {};
}

bool CDocument::HasOutputIntentFor(TColorSpaceFamily device) const {
    const auto intent = GetOutputIntent();
    return intent && (device == TColorSpaceFamily::DeviceGray || device == intent);
}

CMetadata& CDocument::GetMetadata() {
    // Made on first request and kept until ReleaseObjects, so references to it end with Close or
    // Abandon.
    if (!m_metadata)
        m_metadata =
            std::make_unique<CMetadata>(*m_file, m_version, m_file->GetInfo(), m_catalog["Metadata"]);
    return *m_metadata;
}

CObjectPtr CDocument::ReadEmbeddedFiles(const CObjectPtr& name) {
    if (!name.IsString()) return {};
    // Files waiting to be written are looked up here alone. StoreEmbeddedFiles empties this tree,
    // and from then on the catalog's answers.
    if (!m_embeddedFiles.IsEmpty()) return m_embeddedFiles.Lookup(name.GetString());
    return CNameTree(m_catalog["Names"]["EmbeddedFiles"]).Lookup(name.GetString());
}

} // namespace PDF
