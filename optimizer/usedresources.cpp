/*
 * Builds smaller resource dictionaries for rewritten content by copying entries as they are used.
 * CSharedResources counts the pages that refer to each dictionary and decides whether its
 * counterpart is a direct dictionary or a shared object; CUsedResources fills the counterpart of
 * one source. The pages have to be counted before the first counterpart is asked for, and Finish
 * comes after the last use, since it stores the shared ones and forgets them.
 */
#include "optimizer/usedresources.h"

#include "pdf/core/file.h"

namespace PDF {

void CSharedResources::AddPage(const CPage& page) {
    const CObjectPtr resources = page.GetResources();
    const auto add = [&](const CObjectPtr& dictionary) {
        // Direct dictionaries have number 0 and aren't counted: no one else can refer to them.
        if (const std::uint32_t number = dictionary.GetObjNumber()) ++m_pages[number];
    };
    add(resources);
    for (const auto& [category, entries] : Entries(resources)) add(entries);
}

CObjectPtr CSharedResources::GetCounterpart(const CObjectPtr& dictionary) {
    const std::uint32_t number = dictionary.GetObjNumber();
    if (number == 0) return Make<CDictionaryObject>();
    if (const auto found = m_pages.find(number); found != m_pages.end() && found->second == 1) {
        m_pages.erase(found); // forms that the page draws may refer to it as well
        return Make<CDictionaryObject>();
    }
    // Numbers get here with two or more pages, or without a count, as when the branch above has
    // erased it. The first request creates the object, and later ones get the same.
    CObjectLock& lock = m_open[number];
    if (!lock.GetObject()) {
        lock = CObjectLock(m_objects.GetTarget().NewObject());
        lock.GetObject()->SetValueObject(Make<CDictionaryObject>());
    }
    return lock.GetObject();
}

bool CSharedResources::IsNewToAll(const CObjectPtr& counterpart) {
    return !counterpart.IsIndirect() || m_whole.insert(counterpart.GetObjNumber()).second;
}

void CSharedResources::Finish() {
    for (auto& [number, lock] : m_open) {
        const CIndirectPtr dictionary = lock.GetObject();
        lock.Release();
        dictionary->Store();
    }
    m_open.clear();
}

CUsedResources::CUsedResources(CSharedResources& shared, const CObjectPtr& source)
    : m_shared(shared), m_source(source), m_target(shared.GetCounterpart(source)) {
    for (const std::string_view name : {"DefaultGray", "DefaultRGB", "DefaultCMYK"}) Use("ColorSpace", name);
}

CObjectPtr CUsedResources::GetEntries(std::string_view category) {
    CObjectPtr entries = m_target[category];
    if (!entries) {
        // Where the source lacks the category, this gives a new direct dictionary, so Add can
        // bring in a category of its own.
        entries = m_shared.GetCounterpart(m_source[category]);
        m_target.AddEntry(category, entries);
    }
    return entries;
}

void CUsedResources::Use(std::string_view category, std::string_view name) {
    const CObjectPtr object = m_source[category][name];
    if (!object) return;
    if (const CObjectPtr entries = GetEntries(category); !entries[name])
        entries.AddEntry(name, m_shared.GetObjectCopier().Copy(object));
}

void CUsedResources::UseAll() {
    if (!m_shared.IsNewToAll(m_target)) return;
    for (const auto& [category, entries] : Entries(m_source)) {
        const bool isEmpty = !entries.IsDictionary() || entries.GetSize() == 0;
        // The test for emptiness comes first because GetEntries would enter an empty dictionary
        // into the target. It also skips arrays such as ProcSet.
        if (isEmpty || !m_shared.IsNewToAll(GetEntries(category))) continue;
        for (const auto& [name, object] : Entries(entries)) Use(category, name);
    }
}

// The source's names stay free: content that shares the dictionary may still use them.
std::string CUsedResources::Add(std::string_view category, std::string_view prefix,
                                const CObjectPtr& object) {
    const CObjectPtr entries = GetEntries(category);
    // With 2 entries and the prefix "X", X2 is tried first, then X3 if either dictionary has X2.
    int number = entries.GetSize();
    std::string name;
    do {
        name = std::string(prefix) + std::to_string(number++);
    } while (entries[name] || m_source[category][name]);
    entries.AddEntry(name, object);
    return name;
}

} // namespace PDF
