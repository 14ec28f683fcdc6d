#include "base/errorcodes.h"
#include "base/trace.h"
#include "common/depthguard.h"
#include "pdf/core/filestate.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF File";
// An object that is read may need another one: its Length, its object stream and what describes that.
constexpr int kDeepestLoad = 20;

} // namespace

CFile::CFile(BSE::IErrorContext* parent)
    : BSE::CBasicErrorContext(parent), m_state(std::make_unique<State>(*this)) {}

CFile::~CFile() {
    Abandon();
}

void CFile::AddContext(BSE::IError& error) {
    if (const std::u16string name = GetName(); !name.empty()) error.GetProperties().SetText("File", name);
}

bool CFile::SetStream(BSE::CByteStreamPtr stream, bool writable) {
    if (!stream.IsValid()) return false;
    BSE::CByteStreamPtr reader = writable ? stream->Duplicate() : stream;
    if (!reader.IsValid()) return false;
    State& s = *m_state;
    if (writable) s.writable = std::move(stream);
    s.stream = std::move(reader);
    s.source->input = s.stream;
    s.inputLength = s.stream->GetLength();
    return true;
}

// Copied streams may hold on to the source: it keeps the input, and forgets the rest.
void CFile::Reset() {
    State& s = *m_state;
    s.source->output.Reset();
    s.objectStreams.Clear();
    s.root.Reset();
    s.info.Reset();
    s.encrypt.Reset();
    s.table.Clear();
    s.recovered.Clear();
    auto fresh = std::make_unique<State>(*this);
    fresh->version = s.version;
    fresh->name = std::move(s.name);
    m_state = std::move(fresh);
}

CIndirectPtr CFile::NewObject() {
    return GetObject(std::max(m_state->table.GetCount(), 1u)).GetIndirect();
}

CObjectPtr CFile::GetObject(std::uint32_t number, std::uint32_t generation) {
    CXRefTable& table = m_state->table;
    if (CObjectPtr known = table.GetObject(number, generation)) return known;
    if (number != 0) table.SetEntry(number, generation, CXRefTable::kNoPosition);
    CObjectPtr object = table.GetObject(number, generation);
    if (!object) Report(std::make_unique<CError>(PDF_E_XREF, number));
    return object;
}

CIndirectPtr CFile::GetInputObject(std::uint32_t number, std::uint32_t generation) {
    return m_state->table.GetObject(number, generation);
}

bool CFile::LoadObject(CIndirectObject& object) {
    State& s = *m_state;
    const common::DepthGuard level(s.loadDepth, kDeepestLoad);
    if (!level.Ok() || !s.parser) return false;
    const std::uint32_t number = object.GetId().number;
    const auto isCompressed = [&] { return s.table.GetEntry(number).kind == CXRefTable::Kind::Compressed; };
    if (isCompressed() && IsLocked()) return false; // to be tried again with the password
    const auto read = [&] {
        if (isCompressed()) return ReadCompressedObject(object);
        // What has been written lately may still wait in the generator's buffer.
        if (s.generator && s.table.GetPosition(number) >= s.originalEnd) s.generator->Flush();
        return s.parser->ReadIndirectObject(object);
    };
    if (read()) return true;
    if (!RecoverObject(number) || !read()) return false;
    Report(std::make_unique<CError>(PDF_W_XREFOFF, number));
    return true;
}

bool CFile::ReadCompressedObject(CIndirectObject& object) {
    State& s = *m_state;
    const CXRefTable::Entry& entry = s.table.GetEntry(object.GetId().number);
    const std::uint32_t index = entry.streamIndex;
    // The reader must outlive the cache's interest in it: reading may fetch other object streams.
    const std::shared_ptr<CObjectStream> stream = s.objectStreams.Get(entry.streamNumber, [&] {
        const bool isPlain = s.table.GetEntry(entry.streamNumber).kind == CXRefTable::Kind::Used;
        return isPlain ? s.table.GetObject(entry.streamNumber, 0) : CObjectPtr();
    });
    if (stream && stream->ReadObject(object, index)) return true;
    Report(std::make_unique<CError>(PDF_W_XREFOFF, object.GetId().number));
    return false;
}

// Encrypted, and nobody has given the password yet.
bool CFile::IsLocked() const {
    const CSecurityHandler* handler = GetSecurityHandler();
    return m_state->encrypt && !(handler && handler->HasKey());
}

CObjectPtr CFile::GetRoot() const {
    return m_state->root;
}
CObjectPtr CFile::GetInfo() const {
    return m_state->info;
}
CObjectPtr CFile::GetEncrypt() const {
    return m_state->encrypt;
}
void CFile::SetRoot(const CObjectPtr& root) {
    m_state->root = root;
}
void CFile::SetInfo(const CObjectPtr& info) {
    m_state->info = info;
}
const std::array<CString, 2>& CFile::GetID() const {
    return m_state->id;
}
std::uint32_t CFile::GetObjectCount() const {
    return m_state->table.GetCount();
}

bool CFile::Authenticate(const CTextString& password) {
    State& s = *m_state;
    if (!s.encrypt) return true;
    if (!s.source->handler) s.source->handler = CSecurityHandler::Create(*this);
    if (!s.source->handler) return false;
    if (!s.source->handler->Authenticate(password)) {
        Report(std::make_unique<CError>(PDF_E_PASSWORD));
        return false;
    }
    // What was read until now holds encrypted strings, or couldn't be read at all.
    s.objectStreams.Clear();
    s.table.UnloadObjects();
    if (s.isRebuilt) {
        EnterObjectStreams();
        TakeRecoveredObjects();
        s.table.UnloadObjects();
    }
    if (!CanReadRoot()) {
        Report(std::make_unique<CError>(PDF_E_ROOT));
        return false;
    }
    if (const CIndirectPtr metadata = s.root["Metadata"].GetIndirect())
        s.source->handler->SetMetadataObject(metadata->GetId());
    ReadCatalogVersion();
    return true;
}

// The dictionary that describes the encryption is written before there is any.
bool CFile::SetEncryption(std::unique_ptr<CSecurityHandler> handler) {
    State& s = *m_state;
    if (!handler || !handler->HasKey()) {
        Report(std::make_unique<CError>(PDF_E_ENCPARAM));
        return false;
    }
    s.source->handler.reset();
    if (const CVersion::Number needed = handler->GetRequiredVersion(); s.fileVersion < needed)
        SetVersion(needed.major, needed.minor);
    s.encrypt = handler->GetEncryptDictionary(*this);
    if (!s.encrypt || (s.encrypt.IsIndirect() && !s.encrypt.GetIndirect()->Store())) return false;
    s.source->handler = std::move(handler);
    return true;
}

CSecurityHandler* CFile::GetSecurityHandler() const {
    return m_state->source->handler.get();
}

CVersion::Number CFile::GetFileVersion() const {
    return m_state->fileVersion;
}
bool CFile::HasBinaryComment() const {
    return m_state->hasBinaryComment;
}
CVersion& CFile::GetVersion() {
    return m_state->version;
}

void CFile::SetVersion(std::uint32_t major, std::uint32_t minor) {
    State& s = *m_state;
    if (major != 1 || minor > 7) return;
    const CVersion::Number version{major, minor};
    if (s.isHeaderWritten && s.fileVersion < version) {
        if (s.root)
            s.root.AddEntry("Version", Make<CNameObject>(Format("%u.%u", version.major, version.minor)));
        if (s.fileVersion < CVersion::Number{1, 4})
            BSE::Trace(BSE::TraceSeverity::Information, kComponent, "Upgrading PDF version from %s.",
                       Format("%u.%u", s.fileVersion.major, s.fileVersion.minor));
    }
    s.fileVersion = version;
}

void CFile::SetLinearize(bool linearize) {
    m_state->linearize = linearize;
}

BSE::CByteStreamPtr CFile::GetStream() const {
    return m_state->stream;
}
bool CFile::HasValidStream() const {
    return m_state->stream.IsValid();
}
std::u16string CFile::GetName() const {
    if (!m_state->name.empty() || !m_state->stream) return m_state->name;
    return m_state->stream->GetName();
}
void CFile::SetFileName(std::u16string_view name) {
    m_state->name = name;
}

bool CFile::CheckInput() {
    const BSE::CByteStreamPtr& stream = m_state->stream;
    if (stream && !stream->HasFailed() && stream->GetLength() >= m_state->inputLength) return true;
    Report(std::make_unique<CError>(BSE_E_STREAM_LENGTH));
    return false;
}

CXRefTable& CFile::GetXRefTable() {
    return m_state->table;
}
std::int64_t CFile::GetHeaderOffset() const {
    return m_state->headerOffset;
}
bool CFile::IsTableComplete() const {
    return m_state->isTableComplete;
}
CRecentValues& CFile::GetRecentValues() {
    return m_state->recentValues;
}
const std::shared_ptr<CStreamSource>& CFile::GetStreamSource() const {
    return m_state->source;
}

void CFile::AddSourceFile(CFile& source) {
    const auto isSource = [&](const State::Source& entry) { return entry.file == &source; };
    if (std::ranges::none_of(m_state->sources, isSource)) m_state->sources.push_back({&source, {}});
    std::vector<CFile*>& targets = source.m_state->targets;
    if (std::ranges::find(targets, this) == targets.end()) targets.push_back(this);
}

void CFile::RemoveSourceFile(CFile& source) {
    std::erase_if(m_state->sources, [&](const State::Source& entry) { return entry.file == &source; });
    std::erase(source.m_state->targets, this);
}

// Null, with a trace, for a file that nothing is copied from.
CObjectMap* CFile::FindMap(const CFile* source) {
    if (!source) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Invalid file.");
        return nullptr;
    }
    for (State::Source& entry : m_state->sources)
        if (entry.file == source) return &entry.map;
    BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Input file not found.");
    return nullptr;
}

CIndirectPtr CFile::FindMappedObject(CFile* source, std::uint32_t number) {
    const CObjectMap* map = FindMap(source);
    if (!map) return {};
    if (number == 0) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Invalid object number %d.", number);
        return {};
    }
    const std::uint32_t target = map->Get(number);
    return target != 0 ? GetInputObject(target) : CIndirectPtr();
}

CFile::Mapped CFile::MapObject(CFile* source, std::uint32_t number) {
    if (const CIndirectPtr known = FindMappedObject(source, number)) return {known, false};
    CObjectMap* map = number != 0 ? FindMap(source) : nullptr;
    if (!map) return {};
    const CIndirectPtr object = NewObject();
    map->Set(number, object.GetObjNumber());
    return {object, true};
}

void CFile::SetMappedNumber(CFile* source, std::uint32_t number, std::uint32_t target) {
    if (CObjectMap* map = source && number != 0 ? FindMap(source) : nullptr) map->Set(number, target);
}

void CFile::UnmapObject(CFile* source, const CObjectPtr& object) {
    SetMappedNumber(source, object.GetObjNumber(), 0);
}

} // namespace PDF
