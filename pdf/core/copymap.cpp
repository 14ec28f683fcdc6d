/*
 * Keeps, for each source file, a table from its object numbers to those of the target, so that
 * asking again for a source object gives the same counterpart. A source has to be added before its
 * objects can be mapped. Each link is held on both sides, in m_sources here and in m_receivers of
 * the source's map, and has to be removed from both.
 */
#include "pdf/core/copymap.h"

#include "base/trace.h"
#include "pdf/core/file.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF File";

} // namespace

std::uint32_t CCopyMap::CNumberMap::Get(std::uint32_t number) const {
    // Number 5000 is slot 904 of page 2. A page that was never made reads as 0, like an unused
    // slot.
    const std::size_t page = number / kPageSize;
    return page < m_pages.size() && m_pages[page] ? (*m_pages[page])[number % kPageSize] : 0;
}

void CCopyMap::CNumberMap::Set(std::uint32_t number, std::uint32_t target) {
    const std::size_t page = number / kPageSize;
    if (page >= m_pages.size()) m_pages.resize(page + 1);
    // make_unique zeroes the page, so its other slots read as unmapped.
    if (!m_pages[page]) m_pages[page] = std::make_unique<Page>();
    (*m_pages[page])[number % kPageSize] = target;
}

void CCopyMap::AddSourceFile(CFile& source) {
    const auto isSource = [&](const Source& entry) { return entry.file == &source; };
    if (std::ranges::any_of(m_sources, isSource)) return;
    m_sources.push_back({&source, {}});
    source.GetCopyMap().m_receivers.push_back(&m_target);
}

void CCopyMap::RemoveSourceFile(CFile& source) {
    std::erase_if(m_sources, [&](const Source& entry) { return entry.file == &source; });
    std::erase(source.GetCopyMap().m_receivers, &m_target);
}

void CCopyMap::Clear() {
    for (const Source& source : std::exchange(m_sources, {}))
        std::erase(source.file->GetCopyMap().m_receivers, &m_target);
    // RemoveSourceFile erases from the m_receivers of this very map, so the loop has to run over a
    // list that was moved out first.
    for (CFile* receiver : std::exchange(m_receivers, {})) receiver->GetCopyMap().RemoveSourceFile(m_target);
}

bool CCopyMap::AreSourcesWhole() {
    // Stops at the first source that fails, so later ones aren't checked or reported. True without
    // sources.
    return std::ranges::all_of(m_sources, [](const Source& source) { return source.file->CheckInput(); });
}

// Null, with a trace, for a file that nothing is copied from.
CCopyMap::CNumberMap* CCopyMap::FindNumbers(const CFile* source) {
    if (!source) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Invalid file.");
        return nullptr;
    }
    for (Source& entry : m_sources)
        if (entry.file == source) return &entry.numbers;
    BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Input file not found.");
    return nullptr;
}

CIndirectPtr CCopyMap::FindMappedObject(CFile* source, std::uint32_t number) {
    const CNumberMap* numbers = FindNumbers(source);
    if (!numbers) return {};
    if (number == 0) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Invalid object number %d.", number);
        return {};
    }
    const std::uint32_t target = numbers->Get(number);
    // The target object may be gone although its number is still in the table; the result is then
    // empty, and MapObject makes a new counterpart.
    return target != 0 ? m_target.GetInputObject(target) : CIndirectPtr();
}

CCopyMap::Mapped CCopyMap::MapObject(CFile* source, std::uint32_t number) {
    if (const CIndirectPtr known = FindMappedObject(source, number)) return {known, false};
    CNumberMap* numbers = number != 0 ? FindNumbers(source) : nullptr;
    if (!numbers) return {};
    const CIndirectPtr object = m_target.NewObject();
    // Entered before the caller fills the object, so that a reference back to it during the copy
    // finds this one instead of making another.
    numbers->Set(number, object.GetObjNumber());
    return {object, true};
}

void CCopyMap::SetMappedNumber(CFile* source, std::uint32_t number, std::uint32_t target) {
    if (CNumberMap* numbers = source && number != 0 ? FindNumbers(source) : nullptr)
        numbers->Set(number, target);
}

void CCopyMap::UnmapObject(CFile* source, const CObjectPtr& object) {
    // Only the link goes: the counterpart stays in the target, and the next MapObject makes a new
    // one.
    SetMappedNumber(source, object.GetObjNumber(), 0);
}

} // namespace PDF
