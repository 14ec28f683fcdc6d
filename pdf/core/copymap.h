// Which object of one file became which object of another.
#pragma once

#include "pdf/core/indirect.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace PDF {

// Kept by the file that receives the copies. Each object of a source has one counterpart there, made on first
// request. Either file may be closed first: both then forget each other.
class CCopyMap {
public:
    struct Mapped {
        CIndirectPtr object;
        bool isNew = false;
    };

    explicit CCopyMap(CFile& target) : m_target(target) {}
    CCopyMap(const CCopyMap&) = delete;
    CCopyMap& operator=(const CCopyMap&) = delete;

    void AddSourceFile(CFile& source);
    void RemoveSourceFile(CFile& source);
    // Empty for objects of files that were never added.
    [[nodiscard]] Mapped MapObject(CFile* source, std::uint32_t number);
    [[nodiscard]] CIndirectPtr FindMappedObject(CFile* source, std::uint32_t number);
    void SetMappedNumber(CFile* source, std::uint32_t number, std::uint32_t target);
    void UnmapObject(CFile* source, const CObjectPtr& object);

    // False, and reported by the source, when one of them couldn't be read whole: copies may lack something.
    [[nodiscard]] bool AreSourcesWhole();
    // Forgets the sources, and makes the files that copy from this one forget it.
    void Clear();

private:
    // Object numbers to object numbers; 0 stands for none. Takes room only for the numbers in use.
    class CNumberMap {
    public:
        [[nodiscard]] std::uint32_t Get(std::uint32_t number) const;
        void Set(std::uint32_t number, std::uint32_t target);

    private:
        static constexpr std::size_t kPageSize = 2048;
        using Page = std::array<std::uint32_t, kPageSize>;
        std::vector<std::unique_ptr<Page>> m_pages;
    };
    struct Source {
        CFile* file = nullptr;
        CNumberMap numbers;
    };
    [[nodiscard]] CNumberMap* FindNumbers(const CFile* source);

    CFile& m_target;
    std::vector<Source> m_sources;
    std::vector<CFile*> m_receivers; // the files that copy from this one
};

} // namespace PDF
