/*
 * Takes a file through its life, with all its state in CFileParts. Open sets the input, lets the
 * reader fill table and trailer, and then has the writer continue from there; CreateAs starts from
 * the output and reads through a duplicate of it. GetObject and NewObject work on the table in
 * between. Close stores what is still unwritten, saves, empties the file through Abandon and only
 * then delivers the target.
 */
#include "pdf/core/file.h"

#include "base/errorcodes.h"
#include "base/library.h"
#include "base/trace.h"
#include "common/bytes.h"
#include "linearizer/security.h"
#include "pdf/core/error.h"
#include "pdf/core/fileparts.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF File";

CString MakeId() {
    std::string bytes(16, '\0');
    BSE::CLibrary::GetRandomBytes(bytes.data(), bytes.size());
    return CString(std::move(bytes));
}

bool IsKnown(CVersion::Number number) {
    CVersion version;
    version.SetVersion(number.major, number.minor);
    return version.GetCode() != 0;
}

} // namespace

CFile::CFile(BSE::IErrorContext* parent)
    : BSE::CBasicErrorContext(parent), m_parts(std::make_unique<CFileParts>(*this)) {}

CFile::~CFile() {
    // Other files' copy maps may point to this file, and Abandon makes them forget it.
    Abandon();
}

void CFile::AddContext(BSE::IError& error) {
    if (const std::u16string name = GetName(); !name.empty()) error.GetProperties().SetText("File", name);
}

bool CFile::SetInput(const BSE::CByteStreamPtr& stream) {
    if (!stream.IsValid()) return false;
    std::shared_ptr<CStreamSource>& source = m_parts->source;
    if (!source) source = std::make_shared<CStreamSource>();
    source->input = stream;
    // The length at this moment is what CheckInput later compares with, to notice a stream that
    // has lost its end.
    m_parts->inputLength = stream->GetLength();
    return true;
}

bool CFile::Open(BSE::CByteStreamPtr stream, bool writable) {
    // Reading must not move what is written to.
    if (!stream.IsValid() || !SetInput(writable ? stream->Duplicate() : stream)) {
        Report(std::make_unique<CError>(PDF_E_FILEOPEN));
        return false;
    }
    if (!m_parts->reader.Open()) {
        Abandon();
        return false;
    }
    ReadCatalogVersion();
    // The reader has to be done by now, since the writer continues from the revision it found.
    // Without `writable` the target gets no stream.
    m_parts->writer.Continue(CFileTarget::WriteTo(writable ? std::move(stream) : nullptr),
                             m_parts->reader.GetRevision());
    // Asked last, because a read that fails on the way may look like nothing more than a missing
    // object.
    if (CheckInput()) return true;
    Abandon();
    return false;
}

bool CFile::OpenByScan(BSE::CByteStreamPtr stream, FileMarker marker) {
    if (!SetInput(stream)) {
        Report(std::make_unique<CError>(PDF_E_FILEOPEN));
        return false;
    }
    // The writer is told nothing here, unlike in Open: this way of opening is for reading.
    if (m_parts->reader.OpenByScan(marker) && CheckInput()) return true;
    Abandon();
    return false;
}

bool CFile::Create(BSE::CByteStreamPtr stream, bool unbuffered) {
    return CreateAs(std::move(stream), FileMarker::PDF, unbuffered);
}

// Objects that were written are read back from the output, so it must allow that.
bool CFile::CreateAs(BSE::CByteStreamPtr stream, FileMarker marker, bool unbuffered) {
    CFileTarget target =
        unbuffered ? CFileTarget::WriteTo(std::move(stream)) : CFileTarget::BuildFor(std::move(stream));
    // Reading through a duplicate leaves the position of the output alone. The length is taken
    // before the writer starts, so it doesn't count what is written later.
    if (!target.IsValid() || !SetInput(target.GetOutput()->Duplicate())) {
        Report(std::make_unique<CError>(PDF_E_FILECREATE));
        return false;
    }
    m_parts->writer.Create(std::move(target), marker);
    m_parts->reader.Create();
    m_parts->trailer.id = {MakeId(), MakeId()};
    return true;
}

bool CFile::Save() {
    return m_parts->writer.Save();
}

bool CFile::Close() {
    CFileWriter& writer = m_parts->writer;
    // Without output there is nothing to save, so closing succeeds at once.
    if (!writer.HasOutput()) {
        Abandon();
        return true;
    }
    // Gathered with &=, which evaluates its right side even after a failure: the info dictionary
    // is still stored and the file still saved when the catalog couldn't be written.
    bool isComplete = true;
    // A trailer that names an unwritten catalog would make a file without pages.
    for (const CObjectPtr& part : {m_parts->trailer.root, m_parts->trailer.info}) {
        const CIndirectPtr object = part.GetIndirect();
        // Objects that are stored already are no longer dirty and aren't written twice.
        if (object && object->IsDirty() && object->GetValueObject()) isComplete &= object->Store();
    }
    isComplete &= Save();

    // Target, flag and protection are copied out here because Abandon below replaces the parts
    // that hold them.
    const CFileTarget target = writer.GetTarget();
    const bool linearize = m_parts->linearize;
    PDL::PDProtection protection;
    // The key length is in bytes and wanted in bits: 16 becomes 128.
    if (const CSecurityHandler* handler = GetSecurityHandler())
        protection = {std::string(handler->GetUserPassword()), std::string(handler->GetOwnerPassword()),
                      handler->GetPermissions(), handler->GetKeyLength() * 8};
    // What couldn't be read is missing here without any other sign.
    const bool isSourceWhole = m_parts->copies.AreSourcesWhole();
    isComplete = isComplete && target.GetOutput()->Finish();
    // A source that isn't whole has reported that itself, so no write error is added to it. The
    // sources had to be asked before Abandon, which clears their list and would make the answer
    // true.
    if (isSourceWhole && !isComplete) CFileTarget::ReportWriteError(GetStream(), *this);
    Abandon();
    // An incomplete file is never delivered, so a buffered target doesn't get a part of it.
    if (!isSourceWhole || !isComplete) return false;
    return linearize ? target.DeliverLinearized(protection, *this) : target.Deliver(*this);
}

// Copied streams may hold on to the source: it keeps the input, and forgets the rest. The new parts take the
// place of the old ones, since destructors end here, and failures for want of memory.
void CFile::Abandon() {
    // Has to come first: it reaches back into this file's own copy map through the other files, so
    // the parts must still be intact.
    m_parts->copies.Clear();
    // Copied streams can keep the source alive beyond this call, so its output is released
    // explicitly.
    if (m_parts->source) m_parts->source->output.Reset();
    m_parts->trailer = {};
    m_parts->table.Clear();
    // A name given by SetFileName survives, so that errors reported after this, such as those of
    // the delivery in Close, can still name the file.
    std::u16string name = std::move(m_parts->name);
    std::destroy_at(m_parts.get());
    std::construct_at(m_parts.get(), *this);
    m_parts->name = std::move(name);
}

CIndirectPtr CFile::NewObject() {
    // The count is one more than the highest number: after object 7 comes 8, and an empty table
    // gives 1, since 0 is no usable number. Gaps below the highest number aren't filled. GetObject
    // enters the number in the table, so the next call gives another one.
    return GetObject(std::max(m_parts->table.GetCount(), 1u)).GetIndirect();
}

CIndirectPtr CFile::NewStream(std::span<const unsigned char> data) {
    const CIndirectPtr object = NewObject();
    const BSE::CByteStreamPtr encoder = object.GetEncodeFilter("FlateDecode");
    // On failure the caller gets nothing, but the number stays taken.
    return encoder->WriteAll(data.data(), data.size()) && encoder->Finish() ? object : CIndirectPtr();
}

CIndirectPtr CFile::NewStream(std::string_view text) {
    return NewStream(common::ToBytes(text));
}

CObjectPtr CFile::GetObject(std::uint32_t number, std::uint32_t generation) {
    CXRefTable& table = m_parts->table;
    if (CObjectPtr known = table.GetObject(number, generation)) return known;
    // An unknown number gets an entry without a position, which the second lookup turns into an
    // object without a value. Number 0 gets no entry, so when the table has nothing for it the
    // call ends in the error below.
    if (number != 0) table.SetEntry(number, generation, CXRefTable::kNoPosition);
    CObjectPtr object = table.GetObject(number, generation);
    if (!object) Report(std::make_unique<CError>(PDF_E_XREF, number));
    return object;
}

CIndirectPtr CFile::GetInputObject(std::uint32_t number, std::uint32_t generation) {
    return m_parts->table.GetObject(number, generation);
}

void CFile::UnloadObjects() {
    m_parts->table.UnloadObjects();
}

CObjectPtr CFile::GetRoot() const {
    return m_parts->trailer.root;
}
CObjectPtr CFile::GetInfo() const {
    return m_parts->trailer.info;
}
CObjectPtr CFile::GetEncrypt() const {
    return m_parts->trailer.encrypt;
}
void CFile::SetRoot(const CObjectPtr& root) {
    m_parts->trailer.root = root;
}
void CFile::SetInfo(const CObjectPtr& info) {
    m_parts->trailer.info = info;
}
const std::array<CString, 2>& CFile::GetID() const {
    return m_parts->trailer.id;
}
std::uint32_t CFile::GetObjectCount() const {
    return m_parts->table.GetCount();
}

bool CFile::Authenticate(const CTextString& password) {
    if (!m_parts->trailer.encrypt) return true;
    std::shared_ptr<CSecurityHandler>& handler = m_parts->source->handler;
    // Made once and kept, so that another password can be tried after a wrong one.
    if (!handler) handler = CSecurityHandler::Create(*this);
    if (!handler) return false;
    if (!handler->Authenticate(password)) {
        Report(std::make_unique<CError>(PDF_E_PASSWORD));
        return false;
    }
    // What was read before had no key, so the file is read again. Metadata and version are taken
    // from the catalog only after that.
    if (!m_parts->reader.ReadAgain()) return false;
    // The standard lets a file leave its metadata unencrypted, so the handler has to know which
    // object they are.
    if (const CIndirectPtr metadata = GetRoot()["Metadata"].GetIndirect())
        handler->SetMetadataObject(metadata->GetId());
    ReadCatalogVersion();
    return true;
}

bool CFile::IsLocked() const {
    const CSecurityHandler* handler = GetSecurityHandler();
    // A missing handler counts as locked too, as before the first call of Authenticate.
    return m_parts->trailer.encrypt && !(handler && handler->HasKey());
}

// The dictionary that describes the encryption is written before there is any.
bool CFile::SetEncryption(std::unique_ptr<CSecurityHandler> handler) {
    if (!handler || !handler->HasKey()) {
        Report(std::make_unique<CError>(PDF_E_ENCPARAM));
        return false;
    }
    // An earlier handler must be gone before the new dictionary is stored below, or it would apply
    // to it.
    m_parts->source->handler.reset();
    // Raises the version where the encryption needs it, and never lowers it.
    if (const CVersion::Number needed = handler->GetRequiredVersion(); m_parts->header.version < needed)
        SetVersion(needed.major, needed.minor);
    m_parts->trailer.encrypt = handler->GetEncryptDictionary(*this);
    // An indirect dictionary is written here, while there is no handler; a direct one is left to
    // the trailer.
    if (!m_parts->trailer.encrypt ||
        (m_parts->trailer.encrypt.IsIndirect() && !m_parts->trailer.encrypt.GetIndirect()->Store()))
        return false;
    m_parts->source->handler = std::move(handler);
    return true;
}

CSecurityHandler* CFile::GetSecurityHandler() const {
    return m_parts->source ? m_parts->source->handler.get() : nullptr;
}

CVersion::Number CFile::GetFileVersion() const {
    return m_parts->header.version;
}
bool CFile::HasBinaryComment() const {
    return m_parts->header.hasBinaryComment;
}
CVersion& CFile::GetVersion() {
    return m_parts->version;
}

void CFile::SetVersion(std::uint32_t major, std::uint32_t minor) {
    const CVersion::Number version{major, minor};
    if (!IsKnown(version)) return;
    // A header that is written can't be changed any more, so a higher version goes into the
    // catalog: with 1.4 in the header, a call for 1.7 adds Version 1.7 there. Before that, or for
    // a lower version, only the record below changes.
    if (m_parts->writer.HasHeader() && m_parts->header.version < version) {
        if (m_parts->trailer.root)
            m_parts->trailer.root.AddEntry("Version",
                                           Make<CNameObject>(Format("%d.%d", version.major, version.minor)));
        // The catalog's Version entry came with PDF 1.4, so readers of older versions may not heed
        // it.
        if (m_parts->header.version < CVersion::Number{1, 4})
            BSE::Trace(BSE::TraceSeverity::Information, kComponent, "Upgrading PDF version from %s.",
                       Format("%d.%d", m_parts->header.version.major, m_parts->header.version.minor));
    }
    // Set last, since the comparisons and the trace above need the old version.
    m_parts->header.version = version;
}

void CFile::SetLinearize(bool linearize) {
    m_parts->linearize = linearize;
}

void CFile::SetClaim(const CVersion& claim) {
    // The claim comes first, since the check and the objects read again afterwards are judged by
    // it.
    m_parts->version = claim;
    m_parts->reader.CheckClaim();
    UnloadObjects();
}

void CFile::ReadCatalogVersion() {
    // Asked before the version is raised: a conformance record that merely mirrors the header
    // follows the new version, while one that was set to something else stays.
    const bool isOwn = m_parts->version.GetCode() == CVersion::OfFile(m_parts->header.version).GetCode();
    const auto version = CVersion::ParseNumber(m_parts->trailer.root["Version"].GetName());
    // The catalog can only raise the version: over a header of 1.4 an entry 1.7 counts, and 1.3 is
    // ignored.
    if (version && *version >= m_parts->header.version) m_parts->header.version = *version;
    if (isOwn) m_parts->version = CVersion::OfFile(m_parts->header.version);

    const bool isKnown = IsKnown(m_parts->header.version);
    // Code 0 stands for no particular claim, so nothing can contradict it. A mismatch is only
    // reported and doesn't stop the opening.
    const bool isAsClaimed =
        m_parts->version.GetCode() == 0 || m_parts->version.GetVersion() >= m_parts->header.version;
    if (BSE::IsReportWanted(this, PDF_I_VERSION) && (!isKnown || !isAsClaimed))
        Report(std::make_unique<CError>(PDF_I_VERSION));
}

BSE::CByteStreamPtr CFile::GetStream() const {
    return m_parts->source ? m_parts->source->input : nullptr;
}
bool CFile::HasValidStream() const {
    return GetStream().IsValid();
}
std::uint64_t CFile::GetLength() const {
    return m_parts->source ? m_parts->source->GetLength() : 0;
}
std::u16string CFile::GetName() const {
    const BSE::CByteStreamPtr stream = GetStream();
    // A name that was set goes before that of the stream.
    return m_parts->name.empty() && stream ? stream->GetName() : m_parts->name;
}
void CFile::SetFileName(std::u16string_view name) {
    m_parts->name = name;
}

bool CFile::CheckInput() {
    const BSE::CByteStreamPtr stream = GetStream();
    // Growth is fine, since a file being written gets longer: of 1000 bytes at the start, 1200 now
    // pass and 900 don't. Having no stream at all fails as well.
    if (stream && !stream->HasFailed() && stream->GetLength() >= m_parts->inputLength) return true;
    Report(std::make_unique<CError>(BSE_E_STREAM_LENGTH));
    return false;
}

CCopyMap& CFile::GetCopyMap() {
    return m_parts->copies;
}

} // namespace PDF
