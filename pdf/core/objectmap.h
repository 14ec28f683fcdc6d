// Which object of one file became which object of another.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace PDF {

// Object numbers to object numbers; 0 stands for none. Takes room only for the numbers in use.
class CObjectMap {
public:
    [[nodiscard]] std::uint32_t Get(std::uint32_t number) const {
        const std::size_t page = number / kPageSize;
        return page < m_pages.size() && m_pages[page] ? (*m_pages[page])[number % kPageSize] : 0;
    }
    void Set(std::uint32_t number, std::uint32_t target) {
        const std::size_t page = number / kPageSize;
        if (page >= m_pages.size()) m_pages.resize(page + 1);
        if (!m_pages[page]) m_pages[page] = std::make_unique<Page>();
        (*m_pages[page])[number % kPageSize] = target;
    }

private:
    static constexpr std::size_t kPageSize = 2048;
    using Page = std::array<std::uint32_t, kPageSize>;
    std::vector<std::unique_ptr<Page>> m_pages;
};

} // namespace PDF
