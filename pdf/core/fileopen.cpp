// Opening a file, and finding its objects when its cross-reference table can't be relied on.
#include "base/errorcodes.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "pdf/core/filestate.h"

#include <algorithm>
#include <set>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF File";

// Errors of attempts that may fail don't leave the file while this lives.
class CSilence {
public:
    explicit CSilence(BSE::CBasicErrorContext& context)
        : m_context(context), m_parent(context.GetParentContext()) {
        context.SetParentContext(nullptr);
    }
    ~CSilence() { m_context.SetParentContext(m_parent); }
    CSilence(const CSilence&) = delete;
    CSilence& operator=(const CSilence&) = delete;

private:
    BSE::CBasicErrorContext& m_context;
    BSE::IErrorContext* m_parent;
};

} // namespace

struct CFile::Section {
    std::int64_t position = 0;
    CObjectPtr stream;       // none for a classic table
    CObjectPtr hiddenStream; // what a hybrid file shows only to readers that know such streams
    std::int64_t hiddenPosition = 0;
};

bool CFile::Open(BSE::CByteStreamPtr stream, bool writable) {
    if (!SetStream(std::move(stream), writable)) {
        Report(std::make_unique<CError>(PDF_E_FILEOPEN));
        return false;
    }
    if (ReadStructure() && CheckInput()) return true;
    Abandon();
    return false;
}

bool CFile::ReadStructure() {
    State& s = *m_state;
    s.parser = std::make_unique<CFileParser>(*this);
    const auto header = s.parser->ReadHeader(false);
    if (!header) return false;
    s.headerOffset = header->position;
    s.fileVersion = header->version;
    s.hasBinaryComment = header->hasBinaryComment;
    s.isHeaderWritten = true;
    s.isAtLineStart = !s.writable;
    s.originalEnd = s.stream->GetLength() - s.headerOffset;

    std::vector<Section> sections;
    const bool areAllRead = ReadSections(sections);
    const bool areAllApplied = ApplySections(sections);
    for (const Section& section : sections) s.sectionPositions.push_back(section.position);
    for (const Section& section : sections)
        if (section.position < s.lastSection) s.lastUpdate = std::max(s.lastUpdate, section.position);
    s.hasWrongNumbers = !s.table.HasObjectZero();
    if (s.hasWrongNumbers) Report(std::make_unique<CError>(PDF_E_TRAILER));
    DropUndefinedObjects();
    s.isTableComplete = true;
    const bool isIntact = areAllRead && areAllApplied && !s.hasWrongNumbers && CanReadRoot();
    if (!isIntact && !RebuildTable(!sections.empty())) return false;
    ReadCatalogVersion();
    return true;
}

// Follows the chain from the newest section to the oldest. False when it breaks off, or doesn't begin at the
// file's last update.
bool CFile::ReadSections(std::vector<Section>& sections) {
    State& s = *m_state;
    const std::int64_t linearizedLength = GetLinearizedLength();
    const bool isLinearized = linearizedLength == s.stream->GetLength();
    const auto fail = [&](std::uint32_t code, std::int64_t position, std::string_view reason) {
        ReportDamage(code, position, reason);
        return false;
    };
    const auto start = s.parser->FindStartXRef();
    if (!start) return false;
    s.lastSection = *start;
    bool isNewest = true;
    std::set<std::int64_t> visited;
    for (std::int64_t position = *start; position > 0 || isNewest;) {
        if (!visited.insert(position).second)
            return fail(PDF_E_XREF, position, "the chain leads in a circle");
        const CFileParser::Trailer trailer = s.parser->ReadTrailer(position);
        if (!trailer.dictionary) return fail(PDF_E_XREF, position, "no section there");
        const CObjectPtr& dictionary = trailer.dictionary;
        const bool isPlausible = dictionary["Root"] || (isLinearized ? static_cast<bool>(s.root)
                                                                     : dictionary["Size"].IsNumber() ||
                                                                           dictionary["Prev"].IsNumber());
        if (!dictionary.IsDictionary() || !isPlausible)
            return fail(PDF_E_TRAILER, position, "neither Root, Size nor Prev");
        if (isNewest && !isLinearized) {
            // A damaged `startxref` or end-of-file marker leads to that of an older revision.
            s.parser->GetScanner().SetPos(std::max(s.parser->GetScanner().GetPos(), linearizedLength));
            if (s.parser->GetScanner().FindLiteral("obj") >= 0)
                return fail(PDF_W_CORRUPT, position, "objects behind the last section");
        }
        TakeTrailer(dictionary, isLinearized);

        Section section{position, trailer.isStream ? dictionary : CObjectPtr(), {}, 0};
        const State::XRefKind kind = trailer.isStream ? State::XRefKind::Stream : State::XRefKind::Table;
        if (isNewest)
            s.kind = kind;
        else if ((s.kind == State::XRefKind::Stream) != trailer.isStream)
            BSE::Trace(BSE::TraceSeverity::Information, kComponent, "File XRef type %d contains XRef %s.",
                       static_cast<int>(s.kind), trailer.isStream ? "stream" : "table");
        if (const std::int64_t hidden = dictionary["XRefStm"].GetInteger64();
            hidden > 0 && visited.insert(hidden).second) {
            if (s.kind == State::XRefKind::Stream)
                BSE::Trace(BSE::TraceSeverity::Information, kComponent,
                           "File XRef type %d contains XRefStm entry.", static_cast<int>(s.kind));
            const CFileParser::Trailer stream = s.parser->ReadTrailer(hidden);
            if (stream.isStream && stream.dictionary) {
                section.hiddenStream = stream.dictionary;
                section.hiddenPosition = hidden;
                if (s.kind == State::XRefKind::Table) s.kind = State::XRefKind::Hybrid;
            }
        }
        sections.push_back(std::move(section));
        position = dictionary["Prev"].GetInteger64(-1);
        isNewest = false;
    }
    return true;
}

// The length that a linearized file had when it was made; 0 for other files.
std::int64_t CFile::GetLinearizedLength() {
    const CSilence silence(*this);
    const CObjectPtr first = m_state->parser->ReadIndirectObjectAt(0);
    const std::int64_t length = first["Linearized"].GetReal() >= 1 ? first["L"].GetInteger64() : 0;
    return length <= m_state->stream->GetLength() ? std::max<std::int64_t>(length, 0) : 0;
}

void CFile::TakeTrailer(const CObjectPtr& trailer, bool isLinearized) {
    State& s = *m_state;
    if (!s.root) s.root = trailer["Root"];
    if (!s.encrypt) s.encrypt = trailer["Encrypt"];
    if (!s.info) s.info = trailer["Info"];
    const CObjectPtr id = trailer["ID"];
    if (id.GetSize() != 2 || !id.IsArray()) return;
    const std::array<CString, 2> itsId{id[0].GetString(), id[1].GetString()};
    if (s.id[0].IsEmpty())
        s.id = itsId;
    else if (s.version.GetPart() == 1 && isLinearized && s.id != itsId)
        Report(std::make_unique<CError>(PDF_W_LINEARID));
}

// Oldest first: newer rows replace older ones. A damaged section doesn't keep the newer ones from being read.
bool CFile::ApplySections(const std::vector<Section>& sections) {
    State& s = *m_state;
    bool areAllRead = true;
    for (auto section = sections.rbegin(); section != sections.rend(); ++section) {
        bool isRead = false;
        if (section->stream) {
            isRead = s.parser->ReadXRefStream(section->stream, section->position, s.table);
        } else {
            CXRefTable hidden(*this);
            if (section->hiddenStream)
                s.parser->ReadXRefStream(section->hiddenStream, section->hiddenPosition, hidden);
            TakeObjects(hidden, [](std::uint32_t, const CXRefTable::Entry&) { return true; });
            isRead = s.parser->ReadXRefSection(section->position, s.table);
            // The table lists hidden objects as free (ISO 32000-1, 7.5.8.4).
            TakeObjects(hidden, [&](std::uint32_t, const CXRefTable::Entry& known) {
                return known.kind == CXRefTable::Kind::Free && known.position == section->position;
            });
        }
        if (isRead) continue;
        ReportDamage(PDF_E_XREF, section->position, "the rows can't be read");
        areAllRead = false;
    }
    return areAllRead;
}

template <typename Replaces>
void CFile::TakeObjects(const CXRefTable& from, Replaces replaces) {
    CXRefTable& table = m_state->table;
    for (std::uint32_t number = 1; number < from.GetCount(); ++number) {
        const CXRefTable::Entry& entry = from.GetEntry(number);
        const bool isObject =
            entry.kind == CXRefTable::Kind::Used || entry.kind == CXRefTable::Kind::Compressed;
        if (isObject && replaces(number, table.GetEntry(number))) table.SetEntry(number, entry);
    }
}

// References in trailers make entries before the sections are read. Those that no section defined lead
// nowhere.
void CFile::DropUndefinedObjects() {
    State& s = *m_state;
    for (std::uint32_t number = 1; number < s.table.GetCount(); ++number) {
        const CXRefTable::Entry& entry = s.table.GetEntry(number);
        if (entry.kind == CXRefTable::Kind::Used && entry.position < 0) s.table.DeleteEntry(number);
    }
    for (CObjectPtr* object : {&s.root, &s.info, &s.encrypt})
        if (object->IsIndirect() && !object->GetFile()) object->Reset();
}

// A catalog among encrypted compressed objects can't be read before there is a password.
bool CFile::CanReadRoot() {
    State& s = *m_state;
    if (!s.root) return false;
    const bool isCompressed = s.table.GetEntry(s.root.GetObjNumber()).kind == CXRefTable::Kind::Compressed;
    return (isCompressed && IsLocked()) || s.root.IsDictionary();
}

void CFile::ReadCatalogVersion() {
    State& s = *m_state;
    const auto version = CVersion::ParseNumber(s.root["Version"].GetName());
    if (version && *version >= s.fileVersion) s.fileVersion = *version;

    const bool isKnown = s.fileVersion.major == 1 && s.fileVersion.minor <= 7;
    const bool isAsClaimed = s.version.GetCode() == 0 || s.version.GetVersion() >= s.fileVersion;
    const BSE::CErrorHandler* handler = GetErrorHandler();
    if ((!isKnown || !isAsClaimed) && handler && handler->GetReportLevel() == BSE::ReportLevel::Everything)
        Report(std::make_unique<CError>(PDF_I_VERSION));
}

void CFile::ReportDamage(std::uint32_t code, std::int64_t position, std::string_view reason) {
    auto error = std::make_unique<CError>(code);
    error->GetProperties().SetInt64("Offset", position);
    error->GetProperties().SetText("Reason", reason);
    Report(std::move(error));
}

// A section lists an object as free that an older one had. Where the very first word on an object is that it
// is free, its row is wrong: somebody refers to it, and it is there.
bool CFile::WasDeleted(std::uint32_t number) const {
    const State& s = *m_state;
    const CXRefTable::Entry& entry = s.table.GetEntry(number);
    if (entry.kind != CXRefTable::Kind::Free || s.hasWrongNumbers) return false;
    return std::ranges::any_of(s.sectionPositions, [&](std::int64_t section) {
        return section > s.recovered.GetAge(number) && section < entry.position;
    });
}

// One object that isn't where the table has it.
bool CFile::RecoverObject(std::uint32_t number) {
    State& s = *m_state;
    if (!s.isTableComplete) return false;
    const CScannerMark mark(s.parser->GetScanner()); // a reference may be asked for while it is read
    if (!s.isScanned) ScanForObjects();
    EnterObjectStreams();
    const CXRefTable::Entry& known = s.table.GetEntry(number);
    const CXRefTable::Entry& found = s.recovered.GetEntry(number);
    const bool isNew = found.kind != known.kind || found.position != known.position ||
                       found.streamNumber != known.streamNumber || found.streamIndex != known.streamIndex;
    if (found.kind == CXRefTable::Kind::Unknown || !isNew || WasDeleted(number)) return false;
    // What an update replaced must not come back because the new object is damaged.
    const bool isReplaced =
        !s.isRebuilt && s.table.GetAge(number) > s.lastUpdate && s.recovered.GetAge(number) < s.lastUpdate;
    if (isReplaced) return false;
    s.table.SetEntry(number, found);
    return true;
}

void CFile::ScanForObjects() {
    BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Recover XRef table.");
    State& s = *m_state;
    s.isScanned = true;
    CRecoveryScan scan(s.stream, s.headerOffset);
    scan.Run(s.recovered);
    s.foundTrailers = scan.GetTrailers();
    s.foundObjectStreams = scan.GetObjectStreams();
}

// Objects in object streams are as new as the stream that holds them.
void CFile::EnterObjectStreams() {
    State& s = *m_state;
    if (IsLocked()) return;
    const CSilence silence(*this);
    for (const CRecoveryScan::Place& place : std::exchange(s.foundObjectStreams, {})) {
        if (s.recovered.GetPosition(place.number) != place.position) continue; // replaced by a later object
        const CObjectPtr stream = s.parser->ReadIndirectObjectAt(place.position);
        std::uint32_t index = 0;
        for (const std::uint32_t number : CObjectStream::ReadNumbers(stream)) {
            if (s.recovered.GetAge(number) < place.position)
                s.recovered.SetCompressedEntry(number, place.number, index);
            ++index;
        }
    }
}

// For a file whose sections are damaged: whatever stands later in the file holds, be it known from a section
// that could be read or found by the scan.
bool CFile::RebuildTable(bool hasSections) {
    State& s = *m_state;
    s.isRebuilt = true;
    s.isTableComplete = false;
    s.lastSection = 0;
    // The marker that was found may be that of an embedded file, the real one lost.
    if (!hasSections && !s.isScanned) s.headerOffset = 0;
    if (!s.isScanned) ScanForObjects();
    TakeRecoveredObjects();
    TakeRecoveredTrailers();
    EnterObjectStreams(); // now that it is known whether they are encrypted
    TakeRecoveredObjects();
    DropUndefinedObjects();
    s.table.UnloadObjects();
    s.isTableComplete = true;
    if (CanReadRoot() || FindCatalog()) return true;
    Report(std::make_unique<CError>(s.foundTrailers.empty() ? PDF_E_TRAILER : PDF_E_ROOT));
    return false;
}

void CFile::TakeRecoveredObjects() {
    const State& s = *m_state;
    TakeObjects(s.recovered, [&](std::uint32_t number, const CXRefTable::Entry& known) {
        const bool isDistrusted = s.hasWrongNumbers && known.kind != CXRefTable::Kind::Compressed;
        return isDistrusted || s.recovered.GetAge(number) > s.table.GetAge(number);
    });
}

// Root, Encrypt and ID belong together: they come from one trailer, the last that has a Root.
void CFile::TakeRecoveredTrailers() {
    State& s = *m_state;
    CObjectPtr info;
    CObjectPtr rootTrailer;
    for (auto range = s.foundTrailers.rbegin(); range != s.foundTrailers.rend(); ++range) {
        std::vector<unsigned char> bytes(static_cast<std::size_t>(range->end - range->begin));
        if (!s.stream->SetPos(range->begin)) continue;
        bytes.resize(s.stream->ReadAll(bytes.data(), bytes.size()));
        const auto memory = BSE::MakeObject<BSE::CMemoryStream>(std::span(bytes));
        CParser parser(this, BSE::MakeObject<BSE::CMemoryInputStream>(memory));
        parser.GetScanner().GetToken();
        const CObjectPtr trailer = parser.ParseDictionary();
        if (!info) info = trailer["Info"];
        if (!trailer["Root"].IsIndirect()) continue;
        rootTrailer = trailer;
        break;
    }
    if (rootTrailer) {
        s.root.Reset();
        if (rootTrailer["Encrypt"]) s.encrypt.Reset();
        if (rootTrailer["ID"]) s.id = {};
        TakeTrailer(rootTrailer, false);
    }
    if (info) s.info = info;
}

// The last resort when no trailer is left. Without one nobody knows the key to an encrypted file.
bool CFile::FindCatalog() {
    State& s = *m_state;
    if (s.encrypt) return false;
    const CSilence silence(*this);
    CObjectPtr catalog;
    std::int64_t age = -1;
    for (std::uint32_t number = 1; number < s.table.GetCount(); ++number) {
        const CObjectPtr object = s.table.GetObject(number, 0);
        if (!object.IsDictionary()) continue;
        if (object["Filter"].IsName("Standard") && object["O"].IsString() && object["U"].IsString())
            return false;
        if (!object["Type"].IsName("Catalog") || !object["Pages"] || s.table.GetAge(number) < age) continue;
        catalog = object;
        age = s.table.GetAge(number);
    }
    s.root = catalog;
    return static_cast<bool>(catalog);
}

} // namespace PDF
