// The resources of content that is written anew: of each dictionary only what the content uses.
#pragma once

#include "pdf/core/traverser.h"
#include "pdf/document/page.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace PDF {

// Pages often share their resources, or the lists of fonts and such in them. They then share the smaller
// dictionary as well: one for each page would take more room than the whole one. It grows with every page
// until Finish writes it.
class CSharedResources {
public:
    explicit CSharedResources(CObjectCopier& objects) : m_objects(objects) {}

    // For each page, before the first one is written: what only one of them uses becomes a part of it.
    void AddPage(const CPage& page);
    void Finish();

    [[nodiscard]] CObjectCopier& GetObjectCopier() const { return m_objects; }
    // The dictionary in the output for what is used of this one.
    [[nodiscard]] CObjectPtr GetCounterpart(const CObjectPtr& dictionary);
    // False when everything has been put into it before: thousands of pages may use all of a long one.
    [[nodiscard]] bool IsNewToAll(const CObjectPtr& counterpart);

private:
    CObjectCopier& m_objects;
    std::unordered_map<std::uint32_t, int> m_pages; // that use a dictionary, by its number
    std::unordered_map<std::uint32_t, CObjectLock> m_open;
    std::unordered_set<std::uint32_t> m_whole; // counterparts, by their own numbers
};

// The resources of one content stream. They keep their names.
class CUsedResources {
public:
    // Takes the default colour spaces along, which no operator names (ISO 32000-1, 8.6.5.6).
    CUsedResources(CSharedResources& shared, const CObjectPtr& source);

    [[nodiscard]] const CObjectPtr& GetSource() const { return m_source; }
    [[nodiscard]] const CObjectPtr& GetTarget() const { return m_target; }

    void Use(std::string_view category, std::string_view name);
    // For content that is copied, or that lends its resources.
    void UseAll();
    // An object of the output, under a new name that begins with the prefix.
    std::string Add(std::string_view category, std::string_view prefix, const CObjectPtr& object);

private:
    [[nodiscard]] CObjectPtr GetEntries(std::string_view category);

    CSharedResources& m_shared;
    CObjectPtr m_source;
    CObjectPtr m_target;
};

} // namespace PDF
