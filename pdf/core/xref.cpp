/*
 * Records where each object of a file lies and holds the objects that have been asked for. Entries
 * sit in pages that are allocated on the first write to one of their numbers. ReadXRefStream
 * decodes the rows of a cross-reference stream and hands them to EnterRow, which picks the setter
 * for the kind. Setters overwrite what is there, so older sections must be read before newer ones.
 * GetObject creates an object on the first request and later returns the same one.
 */
#include "pdf/core/xref.h"

#include "base/errorcodes.h"
#include "base/streams/buffered.h"
#include "base/trace.h"
#include "pdf/core/file.h"

#include <algorithm>
#include <limits>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "XRef Stream";

} // namespace

// Values refer to other objects, often in a circle: they go first.
void CXRefTable::Clear() {
    for (const auto& page : m_pages) {
        if (!page) continue;
        for (Entry& entry : *page)
            if (entry.object) entry.object->Detach();
    }
    m_pages.clear();
    m_count = 0;
}

// Reading never allocates: a number without a page gets the shared default entry.
const CXRefTable::Entry& CXRefTable::GetEntry(std::uint32_t number) const {
    static const Entry unknown;
    const std::size_t page = number / kPageSize;
    return page < m_pages.size() && m_pages[page] ? (*m_pages[page])[number % kPageSize] : unknown;
}

// Null means that the number is too large, and callers must check. Growing the vector moves only
// the pointers to the pages, so references to entries stay valid. m_count is one more than the
// highest number requested here, and deleting an entry doesn't lower it.
CXRefTable::Entry* CXRefTable::GetEntryForWrite(std::uint32_t number) {
    if (number > kLargestNumber) return nullptr;
    const std::size_t page = number / kPageSize;
    if (page >= m_pages.size()) m_pages.resize(page + 1);
    if (!m_pages[page]) m_pages[page] = std::make_unique<Page>();
    m_count = std::max(m_count, number + 1);
    return &(*m_pages[page])[number % kPageSize];
}

bool CXRefTable::HasCompressedObjects() const {
    return std::ranges::any_of(m_pages, [](const auto& page) {
        return page &&
               std::ranges::any_of(*page, [](const Entry& entry) { return entry.kind == Kind::Compressed; });
    });
}

void CXRefTable::SetFreeEntry(std::uint32_t number, std::uint32_t generation, std::int64_t section) {
    Entry* entry = GetEntryForWrite(number);
    if (!entry) return;
    if (entry->object) entry->object->SetMoved(false);
    entry->kind = Kind::Free;
    entry->generation = generation;
    // A free object has no place of its own, so position holds the section instead. GetAge and the
    // copying SetEntry rely on that.
    entry->position = section;
}

void CXRefTable::SetEntry(std::uint32_t number, std::uint32_t generation, std::int64_t position,
                          std::int64_t section) {
    Entry* entry = GetEntryForWrite(number);
    if (!entry) return;
    // A loaded object hears of the entry only if its place changes or it is dirty. A negative
    // position marks it as moved, just as GetObject does for an object that it creates.
    const bool isMoved = entry->kind != Kind::Used || entry->position != position;
    if (entry->object && (isMoved || entry->object->IsDirty())) entry->object->SetMoved(position < 0);
    entry->kind = Kind::Used;
    entry->generation = generation;
    entry->position = position;
    entry->section = section;
}

void CXRefTable::SetCompressedEntry(std::uint32_t number, std::uint32_t stream, std::uint32_t index,
                                    std::int64_t section) {
    // An object stream can't contain itself: finding the object would first need the object.
    Entry* entry = number != stream ? GetEntryForWrite(number) : nullptr;
    if (!entry) return;
    if (entry->object) entry->object->SetMoved(false);
    entry->kind = Kind::Compressed;
    entry->generation = 0;
    // Not negative, or GetObject would create the object as moved. The real place is that of the
    // stream.
    entry->position = 0;
    entry->section = section;
    entry->streamNumber = stream;
    entry->streamIndex = index;
}

// Goes through the setters so that an object already loaded here stays and learns of the change.
// The object of the other entry isn't taken over, and an unknown entry changes nothing.
void CXRefTable::SetEntry(std::uint32_t number, const Entry& from) {
    if (from.kind == Kind::Compressed)
        SetCompressedEntry(number, from.streamNumber, from.streamIndex, from.section);
    else if (from.kind == Kind::Used)
        SetEntry(number, from.generation, from.position, from.section);
    else if (from.kind == Kind::Free)
        SetFreeEntry(number, from.generation, from.position);
}

void CXRefTable::DeleteEntry(std::uint32_t number) {
    // Keeps a delete from allocating a page, and ensures that the pointer below isn't null, since
    // numbers beyond the limit are unknown too.
    if (GetEntry(number).kind == Kind::Unknown) return;
    Entry& entry = *GetEntryForWrite(number);
    if (entry.object) entry.object->Detach();
    entry = Entry();
}

// Unlike SetEntry, this keeps the generation and tells the object nothing.
void CXRefTable::SetPosition(std::uint32_t number, std::int64_t position) {
    Entry* entry = GetEntryForWrite(number);
    if (!entry) return;
    entry->kind = Kind::Used;
    entry->position = position;
    entry->section = kNoSection;
}

std::int64_t CXRefTable::GetAge(std::uint32_t number) const {
    const Entry& entry = GetEntry(number);
    if (entry.kind == Kind::Unknown) return kNoPosition;
    if (entry.kind == Kind::Free) return entry.position;
    // A compressed object is as old as its stream, whose entry has the real position. With the
    // stream at 5000 and both sections at 9000, the age is 5000.
    const Entry& place = entry.kind == Kind::Compressed ? GetEntry(entry.streamNumber) : entry;
    return std::min({place.position, place.section, entry.section});
}

CIndirectPtr CXRefTable::GetObject(std::uint32_t number, std::uint32_t generation) {
    const Entry& known = GetEntry(number);
    if (known.kind != Kind::Used && known.kind != Kind::Compressed) return {};
    // A wrong generation is only reported: the caller still gets the object, under the generation
    // that the table has.
    if (known.kind == Kind::Used && known.generation != generation &&
        BSE::IsReportWanted(&m_file, PDF_I_GENNUMBER)) {
        auto notice = std::make_unique<BSE::CError>(PDF_I_GENNUMBER);
        notice->GetProperties().SetInt("n1", static_cast<std::int32_t>(generation));
        notice->GetProperties().SetInt("n2", static_cast<std::int32_t>(known.generation));
        m_file.Report(std::move(notice));
    }
    // The page exists already, so known still refers to the same entry and sees the new object
    // below.
    if (!known.object)
        GetEntryForWrite(number)->object = BSE::MakeObject<CIndirectObject>(
            CObjectId{number, known.generation}, &m_file, known.position < 0);
    return CIndirectPtr(known.object.Get());
}

void CXRefTable::UnloadObjects() {
    for (const auto& page : m_pages) {
        if (!page) continue;
        for (Entry& entry : *page)
            if (entry.object) entry.object->Unload();
    }
}

// ISO 32000-1, 7.5.8: three big-endian fields a row. The data decide how many rows there are, whatever Index
// says.
bool CXRefTable::ReadXRefStream(const CObjectPtr& stream, std::int64_t section) {
    const std::int64_t size = stream["Size"].GetInteger64();
    if (size == 0) return false;
    std::array<std::int32_t, 3> widths{};
    std::int64_t rowLength = 0;
    const CObjectPtr w = stream["W"];
    for (int i = 0; i < 3; ++i) {
        widths[i] = w[i].GetInteger();
        // A field of up to 8 bytes fits the 64-bit value that readField builds.
        if (widths[i] < 0 || widths[i] > 8) return false;
        rowLength += widths[i];
    }
    const BSE::CByteStreamPtr data = stream.GetDecodedStream();
    // Rows of length 0 would take no bytes, and the end of the data would never stop the loop
    // below.
    if (!data.IsValid() || rowLength == 0) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Stream not readable");
        return false;
    }
    BSE::CBufferedInputStream input(data);
    const auto readField = [&](std::int32_t width, std::uint64_t absent) {
        // A field of width 0 takes its default: type 1, otherwise 0. With width 2, the bytes 01 2C
        // give 1 * 256 + 44 = 300.
        std::uint64_t value = width > 0 ? 0 : absent;
        for (; width > 0; --width) value = value << 8 | static_cast<std::uint8_t>(input.ReadByte());
        return value;
    };
    const CObjectPtr index = stream["Index"];
    // Index holds pairs of first number and count; an odd number at the end is ignored. Without
    // it, one section runs from 0 to Size.
    const int sections = index.IsArray() ? index.GetSize() / 2 : 1;
    // A few bytes can spell millions of rows, but every object costs the file a byte: packed in an object
    // stream, it still has a number and a position there that no other has.
    std::int64_t objectsLeft = m_file.GetStream()->GetLength();
    for (int i = 0; i < sections; ++i) {
        const std::int64_t first = index.IsArray() ? index[2 * i].GetInteger64() : 0;
        const std::int64_t count = index.IsArray() ? index[2 * i + 1].GetInteger64() : size;
        if (first < 0 || first > kLargestNumber) return false;
        // The difference is compared because first + count could overflow with a huge count from
        // the file.
        for (std::int64_t number = first; number - first < count && input.PeekByte() >= 0; ++number) {
            const std::uint64_t type = readField(widths[0], 1);
            const std::uint64_t second = readField(widths[1], 0);
            const std::uint64_t third = readField(widths[2], 0);
            // Free rows don't use up the allowance. In a file of 1000 bytes, the 1001st row of
            // another type ends the reading, which still counts as a success with the rows entered
            // so far.
            if (number > kLargestNumber || (type != 0 && --objectsLeft < 0)) return true;
            EnterRow(static_cast<std::uint32_t>(number), {type, second, third}, section);
        }
    }
    return true;
}

void CXRefTable::EnterRow(std::uint32_t number, const std::array<std::uint64_t, 3>& fields,
                          std::int64_t section) {
    constexpr std::uint64_t largest = std::numeric_limits<std::uint32_t>::max();
    // Limited before it is narrowed: 0x100000001 becomes the largest value instead of 1. It is a
    // generation for types 0 and 1, and an index in the object stream for type 2.
    const auto third = static_cast<std::uint32_t>(std::min(fields[2], largest));
    if (fields[0] == 0) {
        // Those of numbers that no older section knows say nothing, but could fill the memory.
        if (number == 0 || GetEntry(number).kind != Kind::Unknown) SetFreeEntry(number, third, section);
    } else if (fields[0] == 1 && fields[1] <= std::numeric_limits<std::int64_t>::max()) {
        // The condition keeps the cast from giving a negative position, which would mark the
        // object as moved.
        SetEntry(number, third, static_cast<std::int64_t>(fields[1]), section);
    } else if (fields[0] == 2 && fields[1] <= kLargestNumber) {
        SetCompressedEntry(number, static_cast<std::uint32_t>(fields[1]), third, section);
    } else {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Invalid object type %d", fields[0]);
    }
}

} // namespace PDF
