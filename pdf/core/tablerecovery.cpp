#include "pdf/core/tablerecovery.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "pdf/core/error.h"
#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"

#include <algorithm>
#include <utility>

namespace PDF {

bool CTableRecovery::RecoverObject(std::uint32_t number, CFileParser& parser) {
    Scan();
    EnterObjectStreams(parser);
    CXRefTable& table = m_file.GetParts().table;
    const CXRefTable::Entry& known = table.GetEntry(number);
    const CXRefTable::Entry& found = m_found.GetEntry(number);
    const bool isNew = found.kind != known.kind || found.position != known.position ||
                       found.streamNumber != known.streamNumber || found.streamIndex != known.streamIndex;
    if (found.kind == CXRefTable::Kind::Unknown || !isNew || WasDeleted(number)) return false;
    // What an update replaced must not come back because the new object is damaged.
    const bool isReplaced = !m_isRebuilt && table.GetAge(number) > m_history.lastUpdate &&
                            m_found.GetAge(number) < m_history.lastUpdate;
    if (isReplaced) return false;
    table.SetEntry(number, found);
    return true;
}

// A section lists an object as free that an older one had. Where the very first word on an object is that it
// is free, its row is wrong: somebody refers to it, and it is there.
bool CTableRecovery::WasDeleted(std::uint32_t number) const {
    const CXRefTable::Entry& entry = m_file.GetParts().table.GetEntry(number);
    if (entry.kind != CXRefTable::Kind::Free || m_history.hasWrongNumbers) return false;
    return std::ranges::any_of(m_history.sections, [&](std::int64_t section) {
        return section > m_found.GetAge(number) && section < entry.position;
    });
}

void CTableRecovery::Scan() {
    if (std::exchange(m_hasScanned, true)) return;
    BSE::Trace(BSE::TraceSeverity::Error, "PDF File", "Recover XRef table.");
    const CFileParts& parts = m_file.GetParts();
    CRecoveryScan scan(parts.source->input, parts.header.position);
    scan.Run(m_found);
    m_trailers = scan.GetTrailers();
    m_objectStreams = scan.GetObjectStreams();
    m_newestTables = scan.GetNewestTables();
}

// Objects in object streams are as new as the stream that holds them, unless this was left behind.
void CTableRecovery::EnterObjectStreams(CFileParser& parser) {
    if (m_file.IsLocked()) return;
    const std::vector<CRecoveryScan::Place> objectStreams = std::exchange(m_objectStreams, {});
    if (objectStreams.empty()) return;
    const CSilence silence(m_file);
    const CFileParts& parts = m_file.GetParts();
    BSE::CFileWindow window(parts.source->input);
    const std::vector<std::int64_t> plain = BSE::FindPlainObjects(window, m_newestTables, m_found.GetCount());
    for (const CRecoveryScan::Place& place : objectStreams) {
        if (m_found.GetPosition(place.number) != place.position) continue; // replaced by a later object
        const CObjectPtr stream = parser.ReadIndirectObjectAt(place.position);
        const std::int64_t age = m_found.GetAge(place.number);
        std::uint32_t index = 0;
        for (const std::uint32_t number : CObjectStream::ReadNumbers(stream)) {
            const bool isKept = m_found.GetEntry(number).kind == CXRefTable::Kind::Used &&
                                place.position + parts.header.position < plain[number];
            if (!isKept && m_found.GetAge(number) < age)
                m_found.SetCompressedEntry(number, place.number, index);
            ++index;
        }
    }
}

void CTableRecovery::TakeObjects() {
    m_isRebuilt = true;
    Scan();
    CXRefTable& table = m_file.GetParts().table;
    table.TakeObjects(m_found, [&](std::uint32_t number, const CXRefTable::Entry& known) {
        const bool isDistrusted = m_history.hasWrongNumbers && known.kind != CXRefTable::Kind::Compressed;
        return isDistrusted || m_found.GetAge(number) > table.GetAge(number);
    });
}

void CTableRecovery::TakeCompressedObjects(CFileParser& parser) {
    EnterObjectStreams(parser);
    TakeObjects();
}

// An update may leave out what an older trailer says, above all that the file is encrypted. A trailer with
// another identifier is that of another file, which stood here before.
CTableRecovery::Trailer CTableRecovery::FindTrailer() {
    Trailer result;
    const BSE::CByteStreamPtr& input = m_file.GetParts().source->input;
    for (auto range = m_trailers.rbegin(); range != m_trailers.rend(); ++range) {
        std::vector<unsigned char> bytes(static_cast<std::size_t>(range->end - range->begin));
        if (!input->SetPos(range->begin)) continue;
        bytes.resize(input->ReadAll(bytes.data(), bytes.size()));
        const auto memory = BSE::MakeObject<BSE::CMemoryStream>(std::span(bytes));
        CParser parser(&m_file, BSE::MakeObject<BSE::CMemoryInputStream>(memory));
        parser.GetScanner().GetToken();
        const CObjectPtr trailer = parser.ParseDictionary();
        const CObjectPtr id = result.dictionary["ID"];
        if (id && trailer["ID"] && id[0].GetString() != trailer["ID"][0].GetString()) break;
        if (!result.dictionary) {
            if (!result.info) result.info = trailer["Info"];
            if (trailer["Root"].IsIndirect()) result.dictionary = trailer;
            continue;
        }
        for (const char* key : {"Encrypt", "ID"})
            if (!result.dictionary[key]) result.dictionary.AddEntry(key, trailer[key]);
    }
    return result;
}

// Without a trailer nobody knows the key to an encrypted file.
CObjectPtr CTableRecovery::FindCatalog() {
    CXRefTable& table = m_file.GetParts().table;
    const CSilence silence(m_file);
    CObjectPtr catalog;
    std::int64_t age = -1;
    for (std::uint32_t number = 1; number < table.GetCount(); ++number) {
        const CObjectPtr object = table.GetObject(number, 0);
        if (!object.IsDictionary()) continue;
        if (!m_file.GetEncrypt() && object["Filter"].IsName("Standard") && object["O"].IsString() &&
            object["U"].IsString())
            return {};
        if (!object["Type"].IsName("Catalog") || !object["Pages"] || table.GetAge(number) < age) continue;
        catalog = object;
        age = table.GetAge(number);
    }
    return catalog;
}

} // namespace PDF
