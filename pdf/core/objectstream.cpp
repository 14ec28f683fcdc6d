/*
 * Reads objects that are packed together in a compressed object stream, and keeps recently used
 * streams in memory. The constructor decodes the whole stream once and reads its table of numbers
 * and positions; ReadObject then goes through that table to let the parser read one object at its
 * place. ReadNumbers needs the table alone and reads it without that copy. CObjectStreamCache
 * limits what stays decoded, by total size and by number of streams.
 */
#include "pdf/core/objectstream.h"

#include "base/streams/memory.h"
#include "base/trace.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "libpdf";
constexpr std::int64_t kCacheSize = 32 << 20;
constexpr std::int64_t kLargeCacheSize = 256 << 20;
constexpr std::size_t kMostCached = 64;

// Text packs well, but nothing like this. What goes beyond was made to fill the memory.
std::uint64_t GetMostDecoded(const CObjectPtr& stream) {
    // A stream with a Length of 1,000,000 may give 67,108,864 + 100,000,000 bytes; a missing or
    // negative Length leaves the base alone.
    constexpr std::uint64_t base = 64 << 20;
    return base +
           100 * static_cast<std::uint64_t>(std::max(stream["Length"].GetInteger64(), std::int64_t{0}));
}

} // namespace

CObjectStream::CObjectStream(const CObjectPtr& stream) : m_number(stream.GetObjNumber()) {
    const BSE::CByteStreamPtr data = stream.GetDecodedStream();
    // Without data there are no records and no parser. ReadObject then fails at its index check,
    // before it would use the parser.
    if (!data.IsValid()) return;
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>(0, 65536);
    memory->CopyFrom(data.Get(), GetMostDecoded(stream)); // a damaged end leaves what comes before it
    m_size = memory->GetLength();
    m_records = ReadRecords(stream, memory);
    // A sorted copy for FindOverlap. The records themselves must stay in table order, since
    // ReadObject is given an index into them.
    for (const Record& record : m_records) m_places.push_back(record.position);
    std::ranges::sort(m_places);
    m_parser = std::make_unique<CParser>(stream.GetFile(), BSE::MakeObject<BSE::CMemoryInputStream>(memory));
}

std::vector<std::uint32_t> CObjectStream::ReadNumbers(const CObjectPtr& stream) {
    std::vector<std::uint32_t> numbers;
    for (const Record& record : ReadRecords(stream, stream.GetDecodedStream()))
        numbers.push_back(record.number);
    return numbers;
}

// Pairs of number and position, positions counted from First.
std::vector<CObjectStream::Record> CObjectStream::ReadRecords(const CObjectPtr& stream,
                                                              const BSE::CByteStreamPtr& data) {
    std::vector<Record> records;
    const std::int64_t count = stream["N"].GetInteger64();
    // Without First the limit is -1, so the loop below reads no pair.
    const std::int64_t first = stream["First"].GetInteger64(-1);
    if (!data.IsValid() || !data->Rewind()) return records;
    CScanner scanner(BSE::MakeObject<BSE::CBufferedInputStream>(data), nullptr, CVersion());
    const auto readInteger = [&](std::int64_t& value) {
        scanner.GetToken();
        value = scanner.GetInteger();
        return scanner.GetType() == TTokenType::Integer && value >= 0;
    };
    Record record;
    std::int64_t number = 0;
    while (static_cast<std::int64_t>(records.size()) < count && scanner.GetPos() < first &&
           readInteger(number) && readInteger(record.position)) {
        // Capped, not cut: 4294967297 would otherwise turn into object 1.
        record.number = static_cast<std::uint32_t>(std::min<std::int64_t>(number, UINT32_MAX));
        // With First 50, the pair "12 30" puts object 12 at 80.
        record.position += first;
        records.push_back(record);
    }
    return records;
}

bool CObjectStream::ReadObject(CIndirectObject& object, std::uint32_t index) {
    if (index >= m_records.size()) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent,
                   "Invalid object position in compressed object stream");
        return false;
    }
    const Record& record = m_records[index];
    if (record.number != object.GetId().number) {
        BSE::Trace(BSE::TraceSeverity::Information, kComponent,
                   "Object number mismatch in compressed object stream: %d %d", object.GetId().number,
                   record.number);
        return false;
    }
    m_parser->ReadCompressedObject(object, record.position); // null is a value too
    m_overlap = FindOverlap(record.position);
    return true;
}

// How far the object just read runs into the next one. With places 80, 100 and 140, reading from
// 80 to 110 gives 10, and reading to 95 gives 0. If two records share place 80, all 30 bytes
// count.
std::int64_t CObjectStream::FindOverlap(std::int64_t position) const {
    const std::int64_t end = std::max(m_parser->GetScanner().GetTokenPosition(), position);
    const auto [first, next] = std::ranges::equal_range(m_places, position);
    if (next - first > 1) return end - position;
    return next == m_places.end() ? 0 : std::max<std::int64_t>(end - *next, 0);
}

void CObjectStreamCache::Add(std::shared_ptr<CObjectStream> stream) {
    m_streams.push_front(std::move(stream));
    std::int64_t size = 0;
    std::size_t kept = 0;
    for (auto i = m_streams.begin(); i != m_streams.end();) {
        const std::uint32_t number = (*i)->GetNumber();
        // A stream that was dropped before and has come back is measured against the larger limit,
        // so that it isn't decoded over and over.
        const std::int64_t room = m_dropped.contains(number) ? kLargeCacheSize : kCacheSize;
        // The newest stream stays whatever its size. The walk goes on after a drop, so a smaller,
        // older stream may still fit: after 20 MiB, another 20 MiB goes but 10 MiB stays.
        if (kept > 0 && (size + (*i)->GetSize() > room || kept >= kMostCached)) {
            m_dropped.insert(number);
            i = m_streams.erase(i);
        } else {
            size += (*i)->GetSize();
            ++kept;
            ++i;
        }
    }
}

} // namespace PDF
