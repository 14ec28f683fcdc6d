// Where each object of a file lives, and the one CIndirectObject that stands for it.
#pragma once

#include "pdf/core/indirect.h"

#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <vector>

namespace PDF {

// Numbers are those of the file's objects; entries exist for the numbers that somebody wrote, in pages that
// never move. Numbers beyond the largest that real files use are ignored: one damaged row would otherwise
// make every later loop endless.
//
// The objects are made on first request and live as long as the table, or longer if somebody holds them:
// they are empty then.
class CXRefTable {
public:
    static constexpr std::uint32_t kLargestNumber = 9'999'999;
    static constexpr std::int64_t kNoPosition = -1;
    // For what nobody but the object itself tells.
    static constexpr std::int64_t kNoSection = std::numeric_limits<std::int64_t>::max();
    enum class Kind : std::uint8_t { Unknown, Free, Used, Compressed };

    struct Entry {
        // Used: where the object's header stands, kNoPosition for one in memory. Free: the position of the
        // section that says so, which tells whether an object found elsewhere is newer.
        std::int64_t position = 0;
        std::int64_t section = kNoSection; // the one that gave the row
        std::uint32_t generation = 0;
        std::uint32_t streamNumber = 0; // Compressed: the object stream, and the place in it
        std::uint32_t streamIndex = 0;
        Kind kind = Kind::Unknown;
        BSE::CObjectPtr<CIndirectObject> object;
    };

    explicit CXRefTable(CFile& file) : m_file(file) {}
    ~CXRefTable() { Clear(); }
    CXRefTable(const CXRefTable&) = delete;
    CXRefTable& operator=(const CXRefTable&) = delete;

    void Clear();
    // One more than the highest number written.
    [[nodiscard]] std::uint32_t GetCount() const { return m_count; }
    // An unknown, empty entry for numbers that nobody wrote.
    [[nodiscard]] const Entry& GetEntry(std::uint32_t number) const;
    [[nodiscard]] bool HasObjectZero() const { return GetEntry(0).kind == Kind::Free; }

    [[nodiscard]] bool HasCompressedObjects() const;

    // These let go of a value that was read from another place.
    void SetFreeEntry(std::uint32_t number, std::uint32_t generation, std::int64_t section);
    void SetEntry(std::uint32_t number, std::uint32_t generation, std::int64_t position,
                  std::int64_t section = kNoSection);
    void SetCompressedEntry(std::uint32_t number, std::uint32_t stream, std::uint32_t index,
                            std::int64_t section = kNoSection);
    // Takes over where `from` says the object is.
    void SetEntry(std::uint32_t number, const Entry& from);
    void DeleteEntry(std::uint32_t number);

    [[nodiscard]] std::int64_t GetPosition(std::uint32_t number) const { return GetEntry(number).position; }
    void SetPosition(std::uint32_t number, std::int64_t position);
    // Where in the file the entry's word on the object stands. Of two the later one holds. A row is never
    // newer than its section, however far its position may be off.
    [[nodiscard]] std::int64_t GetAge(std::uint32_t number) const;

    // Empty for free and unknown numbers. A wrong generation only draws a notice.
    [[nodiscard]] CIndirectPtr GetObject(std::uint32_t number, std::uint32_t generation);
    // Forgets all values that can be read again.
    void UnloadObjects();

    // Takes over the objects of another table for which `replaces(number, ourEntry)` says so.
    template <typename Replaces>
    void TakeObjects(const CXRefTable& from, Replaces replaces) {
        for (std::uint32_t number = 1; number < from.GetCount(); ++number) {
            const Entry& entry = from.GetEntry(number);
            const bool isObject = entry.kind == Kind::Used || entry.kind == Kind::Compressed;
            if (isObject && replaces(number, GetEntry(number))) SetEntry(number, entry);
        }
    }

    // Enters the rows of a cross-reference stream that stands at `section`.
    bool ReadXRefStream(const CObjectPtr& stream, std::int64_t section);

private:
    static constexpr std::size_t kPageSize = 256;
    using Page = std::array<Entry, kPageSize>;

    [[nodiscard]] Entry* GetEntryForWrite(std::uint32_t number);
    void EnterRow(std::uint32_t number, const std::array<std::uint64_t, 3>& fields, std::int64_t section);

    CFile& m_file;
    std::vector<std::unique_ptr<Page>> m_pages;
    std::uint32_t m_count = 0;
};

} // namespace PDF
