#include "pdf/core/filereader.h"

#include "base/errorcodes.h"
#include "base/trace.h"
#include "common/depthguard.h"
#include "pdf/core/error.h"
#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"

#include <algorithm>
#include <set>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF File";
// An object that is read may need another one: its Length, its object stream and what describes that.
constexpr int kDeepestLoad = 20;
// How far from the end of a file readers look for `startxref`.
constexpr std::int64_t kLongestTail = 4096;

// Damage may give some text to several objects. A few bytes could hold thousands of large ones in one place.
std::int64_t GetMostOverlap(std::int64_t fileSize) {
    return (16 << 20) + 8 * fileSize;
}

} // namespace

void CFileReader::Create() {
    m_parser = std::make_unique<CFileParser>(m_file);
}

bool CFileReader::ReadHeader(FileMarker marker) {
    CFileParts& parts = m_file.GetParts();
    m_parser = std::make_unique<CFileParser>(m_file);
    const auto header = m_parser->ReadHeader(marker);
    if (!header) return false;
    parts.header = *header;
    if (parts.version.GetCode() == 0) parts.version = CVersion::OfFile(header->version);
    m_revision.end = parts.source->input->GetLength() - header->position;
    return true;
}

bool CFileReader::Open() {
    if (!ReadHeader(FileMarker::PDF)) return false;
    std::vector<Section> sections;
    const auto start = m_parser->FindStartXRef();
    const bool areAllRead = start && ReadSections(start->section, sections);
    const bool areAllApplied = ApplySections(sections);

    CTableRecovery::History history;
    for (const Section& section : sections) {
        history.sections.push_back(section.position);
        if (section.position < m_revision.section)
            history.lastUpdate = std::max(history.lastUpdate, section.position);
    }
    const bool hasObjectZero = m_file.GetParts().table.HasObjectZero();
    const bool hasWrongNumbers = !hasObjectZero && m_parser->HasMisnumberedRows();
    history.hasWrongNumbers = hasWrongNumbers;
    m_recovery.SetHistory(std::move(history));
    // Near the end of the file `startxref` is right, and what stands behind it is an update that was never
    // finished, or what a longer file has left. Far from it, only the latter leaves it right.
    const bool isOutdated = start && m_file.GetStream()->GetLength() - start->end > kLongestTail &&
                            m_parser->HasUpdateBehind(start->end);
    if (isOutdated) m_parser->ReportDamage(PDF_W_CORRUPT, start->section, "an update without its section");

    DropUndefinedObjects();
    m_isTableComplete = true;
    TakeLateId();
    if (areAllRead && areAllApplied && !isOutdated && !hasWrongNumbers && CanReadRoot()) return true;
    if (!hasObjectZero) m_file.Report(std::make_unique<CError>(PDF_E_TRAILER));
    // The marker that was found may be that of an embedded file, the real one lost.
    if (sections.empty() && !m_recovery.HasScanned()) m_file.GetParts().header.position = 0;
    return RebuildTable();
}

bool CFileReader::OpenByScan(FileMarker marker) {
    return ReadHeader(marker) && RebuildTable();
}

// Follows the chain from the newest section to the oldest. False when it breaks off.
bool CFileReader::ReadSections(std::int64_t newest, std::vector<Section>& sections) {
    const bool isLinearized = IsLinearized();
    const auto fail = [&](std::uint32_t code, std::int64_t position, std::string_view reason) {
        m_parser->ReportDamage(code, position, reason);
        return false;
    };
    m_revision.section = newest;
    bool isNewest = true;
    std::set<std::int64_t> visited;
    for (std::int64_t position = newest; position > 0 || isNewest;) {
        if (!visited.insert(position).second)
            return fail(PDF_E_XREF, position, "the chain leads in a circle");
        const CFileParser::Trailer trailer = m_parser->ReadTrailer(position);
        if (!trailer.dictionary) return fail(PDF_E_XREF, position, "no section there");
        const CObjectPtr& dictionary = trailer.dictionary;
        const bool hasRoot = dictionary["Root"] || (isLinearized && m_file.GetRoot());
        const bool isPlausible =
            hasRoot || (!isLinearized && (dictionary["Size"].IsNumber() || dictionary["Prev"].IsNumber()));
        if (!dictionary.IsDictionary() || !isPlausible)
            return fail(PDF_E_TRAILER, position, "neither Root, Size nor Prev");
        TakeTrailer(dictionary, isLinearized);

        Section section{position, trailer.isStream ? dictionary : CObjectPtr(), {}, 0};
        if (isNewest)
            m_kind = trailer.isStream ? XRefKind::Stream : XRefKind::Table;
        else if ((m_kind == XRefKind::Stream) != trailer.isStream)
            BSE::Trace(BSE::TraceSeverity::Information, kComponent, "File XRef type %d contains XRef %s.",
                       static_cast<int>(m_kind), trailer.isStream ? "stream" : "table");
        if (const std::int64_t hidden = dictionary["XRefStm"].GetInteger64();
            hidden > 0 && visited.insert(hidden).second)
            ReadHiddenStream(section, hidden);
        sections.push_back(std::move(section));
        position = dictionary["Prev"].GetInteger64(-1);
        isNewest = false;
    }
    CheckId();
    return true;
}

void CFileReader::ReadHiddenStream(Section& section, std::int64_t position) {
    if (m_kind == XRefKind::Stream)
        BSE::Trace(BSE::TraceSeverity::Information, kComponent, "File XRef type %d contains XRefStm entry.",
                   static_cast<int>(m_kind));
    const CFileParser::Trailer trailer = m_parser->ReadTrailer(position);
    if (!trailer.isStream || !trailer.dictionary) return;
    section.hiddenStream = trailer.dictionary;
    section.hiddenPosition = position;
    if (m_kind == XRefKind::Table) m_kind = XRefKind::Hybrid;
}

// As long as the file was when it was made so.
bool CFileReader::IsLinearized() {
    const CSilence silence(m_file);
    const CObjectPtr first = m_parser->ReadIndirectObjectAt(0);
    const std::int64_t length = m_file.GetStream()->GetLength() - m_file.GetParts().header.position;
    return first["Linearized"].GetReal() >= 1 && first["L"].GetInteger64() == length;
}

void CFileReader::TakeTrailer(const CObjectPtr& trailer, bool isLinearized) {
    CFileParts::Trailer& ours = m_file.GetParts().trailer;
    // A title and an author that the newest trailer with a catalog doesn't name were removed.
    if (!ours.info && !ours.root) ours.info = trailer["Info"];
    if (!ours.root) ours.root = trailer["Root"];
    if (!ours.encrypt) ours.encrypt = trailer["Encrypt"];
    const CObjectPtr id = trailer["ID"];
    if (!m_id) m_id = id;
    if (!id.IsArray() || id.GetSize() == 0) return;
    const std::array<CString, 2> itsId{id[0].GetString(), id[1].GetString()};
    if (ours.id[0].IsEmpty())
        ours.id = itsId;
    else if (isLinearized && ours.id != itsId)
        m_hasOtherId = true;
}

void CFileReader::CheckId() {
    if (m_hasOtherId && m_file.GetVersion().GetPart() == 1)
        m_file.Report(std::make_unique<CError>(PDF_W_LINEARID));
}

void CFileReader::CheckClaim() {
    const bool hasSections = !m_tables.empty() || m_hasXRefStreams;
    if (!m_file.GetVersion().IsPDFA() || !hasSections || m_recovery.IsRebuilt()) return;
    const CScannerMark mark(m_parser->GetScanner());
    (void)m_parser->FindStartXRef();
    CXRefTable rows(m_file);
    for (const std::int64_t position : m_tables) (void)m_parser->ReadXRefSection(position, rows);
    if (m_hasXRefStreams && m_file.GetVersion().GetPart() == 1)
        m_file.Report(std::make_unique<CError>(PDF_E_XREFSTREAM));
    CheckId();
}

// An identifier may stand in an object of its own, which can't be found before the sections are read. The
// keys of encrypted files depend on it.
void CFileReader::TakeLateId() {
    CFileParts::Trailer& ours = m_file.GetParts().trailer;
    if (ours.id[0].IsEmpty() && m_id.IsArray()) ours.id = {m_id[0].GetString(), m_id[1].GetString()};
    m_id.Reset();
}

// Oldest first: newer rows replace older ones. A damaged section doesn't keep the newer ones from being read.
bool CFileReader::ApplySections(const std::vector<Section>& sections) {
    CXRefTable& table = m_file.GetParts().table;
    bool areAllRead = true;
    for (auto section = sections.rbegin(); section != sections.rend(); ++section) {
        bool isRead = false;
        m_hasXRefStreams |= section->stream || section->hiddenStream;
        if (section->stream) {
            isRead = m_parser->ReadXRefStream(section->stream, section->position, table);
        } else {
            CXRefTable hidden(m_file);
            if (section->hiddenStream)
                m_parser->ReadXRefStream(section->hiddenStream, section->hiddenPosition, hidden);
            table.TakeObjects(hidden, [](std::uint32_t, const CXRefTable::Entry&) { return true; });
            isRead = m_parser->ReadXRefSection(section->position, table);
            m_tables.push_back(section->position);
            // The table lists hidden objects as free (ISO 32000-1, 7.5.8.4).
            table.TakeObjects(hidden, [&](std::uint32_t, const CXRefTable::Entry& known) {
                return known.kind == CXRefTable::Kind::Free && known.position == section->position;
            });
        }
        if (isRead) continue;
        m_parser->ReportDamage(PDF_E_XREF, section->position, "the rows can't be read");
        areAllRead = false;
    }
    m_revision.hasXRefStreams = m_kind == XRefKind::Stream;
    return areAllRead;
}

// References in trailers make entries before the sections are read. Those that no section defined lead
// nowhere.
void CFileReader::DropUndefinedObjects() {
    CFileParts& parts = m_file.GetParts();
    for (std::uint32_t number = 1; number < parts.table.GetCount(); ++number) {
        const CXRefTable::Entry& entry = parts.table.GetEntry(number);
        if (entry.kind == CXRefTable::Kind::Used && entry.position < 0) parts.table.DeleteEntry(number);
    }
    for (CObjectPtr* object : {&parts.trailer.root, &parts.trailer.info, &parts.trailer.encrypt})
        if (object->IsIndirect() && !object->GetFile()) object->Reset();
}

// A catalog among encrypted compressed objects can't be read before there is a password.
bool CFileReader::CanReadRoot() {
    CFileParts& parts = m_file.GetParts();
    const CObjectPtr& root = parts.trailer.root;
    if (!root) return false;
    const bool isCompressed = parts.table.GetEntry(root.GetObjNumber()).kind == CXRefTable::Kind::Compressed;
    if (isCompressed && m_file.IsLocked()) return true;
    return root.IsDictionary() && !root.IsStream() && (root["Pages"] || root["Type"].IsName("Catalog"));
}

// For a Root that is missing or names something else. The catalog may be among the objects that only a
// password opens; there may also be pages without one.
bool CFileReader::FindRoot() {
    if (m_file.IsLocked()) return true;
    CObjectPtr& root = m_file.GetParts().trailer.root;
    if (const CObjectPtr catalog = m_recovery.FindCatalog()) root = catalog;
    if (root.IsDictionary()) return true;
    root.Reset();
    m_file.Report(std::make_unique<CError>(m_recovery.HasTrailers() ? PDF_E_ROOT : PDF_E_TRAILER));
    return false;
}

// Trailers come before compressed objects: they tell whether these are encrypted.
bool CFileReader::RebuildTable() {
    CFileParts& parts = m_file.GetParts();
    CFileParts::Trailer& ours = parts.trailer;
    m_isTableComplete = false;
    m_revision.section = 0;
    m_recovery.TakeObjects();
    const CTableRecovery::Trailer found = m_recovery.FindTrailer();
    if (found.dictionary) {
        ours.root.Reset();
        if (found.dictionary["Encrypt"]) ours.encrypt.Reset();
        if (found.dictionary["ID"]) {
            ours.id = {};
            m_id.Reset();
        }
        TakeTrailer(found.dictionary, false);
    }
    if (found.info) ours.info = found.info;
    m_recovery.TakeCompressedObjects(*m_parser);
    DropUndefinedObjects();
    parts.table.UnloadObjects();
    m_isTableComplete = true;
    TakeLateId();
    return CanReadRoot() || FindRoot();
}

bool CFileReader::ReadAgain() {
    CXRefTable& table = m_file.GetParts().table;
    m_objectStreams.Clear();
    table.UnloadObjects();
    if (m_recovery.IsRebuilt()) {
        m_recovery.TakeCompressedObjects(*m_parser);
        table.UnloadObjects();
    }
    return CanReadRoot() || FindRoot();
}

bool CFileReader::RecoverObject(std::uint32_t number) {
    if (!m_isTableComplete) return false;
    const CScannerMark mark(m_parser->GetScanner()); // a reference may be asked for while it is read
    return m_recovery.RecoverObject(number, *m_parser);
}

bool CFileReader::LoadObject(CIndirectObject& object) {
    CFileParts& parts = m_file.GetParts();
    const common::DepthGuard level(m_loadDepth, kDeepestLoad);
    if (!level.Ok() || !m_parser) return false;
    const std::uint32_t number = object.GetId().number;
    const auto isCompressed = [&] {
        return parts.table.GetEntry(number).kind == CXRefTable::Kind::Compressed;
    };
    if (isCompressed() && m_file.IsLocked()) return false; // to be tried again with the password
    const auto read = [&] {
        if (isCompressed()) return ReadCompressedObject(object);
        parts.writer.FlushBefore(parts.table.GetPosition(number));
        return m_parser->ReadIndirectObject(object);
    };
    if (read()) return true;
    if (!RecoverObject(number) || !read()) return false;
    m_file.Report(std::make_unique<CError>(PDF_W_XREFOFF, number));
    return true;
}

bool CFileReader::ReadCompressedObject(CIndirectObject& object) {
    const CXRefTable::Entry& entry = m_file.GetParts().table.GetEntry(object.GetId().number);
    const std::uint32_t index = entry.streamIndex;
    // The reader must outlive the cache's interest in it: reading may fetch other object streams.
    const std::shared_ptr<CObjectStream> stream =
        m_objectStreams.Get(entry.streamNumber, [&] { return GetObjectStream(entry.streamNumber); });
    if (stream && stream->ReadObject(object, index)) {
        m_overlap += stream->GetOverlap();
        if (m_overlap > GetMostOverlap(m_file.GetParts().inputLength)) throw BSE::CError(PDF_E_CORRUPT);
        return true;
    }
    m_file.Report(std::make_unique<CError>(PDF_W_XREFOFF, object.GetId().number));
    return false;
}

// Some tables list what is in a stream, but not the stream itself.
CObjectPtr CFileReader::GetObjectStream(std::uint32_t number) {
    CXRefTable& table = m_file.GetParts().table;
    const auto isPlain = [&] { return table.GetEntry(number).kind == CXRefTable::Kind::Used; };
    if (!isPlain() && RecoverObject(number)) m_file.Report(std::make_unique<CError>(PDF_W_XREFOFF, number));
    return isPlain() ? table.GetObject(number, 0) : CObjectPtr();
}

} // namespace PDF
