/*
 * Builds the list of layers with their initial states, then answers from it whether content shows.
 * Reading collects the groups, puts them in the order of the configuration, and only then notes
 * their positions by object number, because sorting moves them. The base state comes next, and the
 * ON and OFF lists override it. Visibility is decided by finding groups through those positions
 * and, for a membership dictionary, by counting how many are on and off.
 */
#include "pdf/document/optionalcontent.h"

#include "base/trace.h"
#include "common/depthguard.h"

#include <functional>

namespace PDF {
namespace {

constexpr int kDeepestOrder = 100;

} // namespace

// A group starts off until the configuration turns it on; a label is its own text and is on from
// the start.
COCG::COCG(const CObjectPtr& object)
    : m_object(object), m_name(object.IsDictionary() ? object["Name"].GetString() : object.GetString()),
      m_isOn(!object.IsDictionary()) {}

void COptionalContent::Read(const CObjectPtr& properties) {
    Clear();
    const CObjectPtr all = properties["OCGs"];
    for (int i = 0; i < all.GetSize(); ++i)
        if (const CObjectPtr group = all[i]) m_groups.emplace_back(group);
    const CObjectPtr configuration = properties["D"];
    Sort(configuration["Order"]);
    for (std::size_t i = 0; i < m_groups.size(); ++i)
        if (const std::uint32_t number = m_groups[i].GetObject().GetObjNumber()) m_places.emplace(number, i);

    // Any other base state leaves the groups off, as they were constructed.
    const CObjectPtr base = configuration["BaseState"];
    if (!base || base.IsName("ON"))
        for (COCG& group : m_groups) group.SetState(true);
    // OFF is applied after ON, so a group in both lists ends up off.
    const auto set = [&](const CObjectPtr& groups, bool isOn) {
        for (int i = 0; i < groups.GetSize(); ++i)
            if (const auto place = m_places.find(groups[i].GetObjNumber()); place != m_places.end())
                m_groups[place->second].SetState(isOn);
    };
    set(configuration["ON"], true);
    set(configuration["OFF"], false);
}

void COptionalContent::Clear() {
    m_groups.clear();
    m_places.clear();
}

// Layers that Order doesn't list follow those that it does.
void COptionalContent::Sort(const CObjectPtr& order) {
    std::unordered_map<std::uint32_t, COCG*> unlisted;
    // The map points into m_groups, which must stay untouched until the sorted list replaces it.
    // Of groups with the same number the first is kept.
    for (COCG& group : m_groups) unlisted.emplace(group.GetObject().GetObjNumber(), &group);
    std::vector<COCG> sorted;
    std::unordered_set<std::uint32_t> visited; // arrays that contain themselves
    int depth = 0;
    const std::function<void(const CObjectPtr&)> visit = [&](const CObjectPtr& entries) {
        const common::DepthGuard level(depth, kDeepestOrder);
        // The set stops loops through indirect arrays; the depth limit also bounds direct ones,
        // which have no number to remember.
        if (!level.Ok() || (entries.IsIndirect() && !visited.insert(entries.GetObjNumber()).second)) return;
        for (int i = 0; i < entries.GetSize(); ++i) {
            const CObjectPtr entry = entries[i];
            if (entry.IsArray()) {
                visit(entry);
            } else if (entry.IsDictionary()) {
                const auto found = unlisted.find(entry.GetObjNumber());
                if (found == unlisted.end()) continue;
                sorted.push_back(*found->second);
                // Erased so that a group which Order lists twice appears once, at its first place.
                unlisted.erase(found);
            } else if (entry.IsString()) {
                sorted.emplace_back(entry);
            } else if (entry) {
                BSE::Trace(BSE::TraceSeverity::Error, "PDF OCG", "Invalid object of type %d in OCG order.",
                           static_cast<int>(entry.GetType()));
            }
        }
    };
    visit(order);
    // Comparing addresses leaves out repeats of a group. With groups 5, 6, 7, 8 and an Order of 7,
    // 5 the result is 7, 5, 6, 8.
    for (const COCG& group : m_groups)
        if (const auto found = unlisted.find(group.GetObject().GetObjNumber());
            found != unlisted.end() && found->second == &group)
            sorted.push_back(group);
    m_groups = std::move(sorted);
}

const COCG* COptionalContent::Find(const CObjectPtr& object) const {
    const auto place = m_places.find(object.GetObjNumber());
    return place != m_places.end() ? &m_groups[place->second] : nullptr;
}

// A group that isn't one of the document's doesn't hide anything: it counts as on, except where all must be
// on.
bool COptionalContent::IsVisible(const CObjectPtr& membership) const {
    if (m_groups.empty()) return true;
    if (!membership["Type"].IsName("OCMD")) {
        const COCG* group = Find(membership);
        return !group || group->GetState();
    }
    const CObjectPtr entry = membership["OCGs"];
    // A single group may stand in the place of the array. Without OCGs the one object looked at is
    // null, and the content is visible.
    const int count = entry.IsArray() ? entry.GetSize() : 1;
    int on = 0;
    int off = 0;
    for (int i = 0; i < count; ++i) {
        const CObjectPtr object = entry.IsArray() ? entry[i] : entry;
        if (!object) return true;
        const COCG* group = Find(object);
        ++(group && !group->GetState() ? off : on);
    }
    const CObjectPtr policy = membership["P"];
    // With one group on and one off, AnyOn and AnyOff show the content, AllOn and AllOff hide it.
    // An unknown policy shows it.
    if (!policy || policy.IsName("AnyOn")) return on > 0;
    if (policy.IsName("AllOn") || policy.IsName("AllOff")) return policy.IsName("AllOn") ? off == 0 : on == 0;
    return !policy.IsName("AnyOff") || off > 0;
}

} // namespace PDF
