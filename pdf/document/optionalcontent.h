// Optional content (ISO 32000-1, 8.11): which layers are on when a document is opened.
#pragma once

#include "pdf/core/object.h"

#include <cstdint>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace PDF {

// A layer, or a label among them that only shows in lists.
class COCG {
public:
    explicit COCG(const CObjectPtr& object);

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }
    [[nodiscard]] const CTextString& GetName() const { return m_name; }
    [[nodiscard]] bool IsLabel() const { return !m_object.IsDictionary(); }
    [[nodiscard]] bool GetState() const { return m_isOn; }
    void SetState(bool isOn) { m_isOn = isOn; }

private:
    CObjectPtr m_object;
    CTextString m_name;
    bool m_isOn;
};

// The layers of one document, in the order in which viewers list them. Only the default configuration counts;
// usage dictionaries and visibility expressions play no part.
class COptionalContent {
public:
    // From the catalog's OCProperties.
    void Read(const CObjectPtr& properties);
    void Clear();

    [[nodiscard]] const std::vector<COCG>& GetGroups() const { return m_groups; }
    // Of a group or a membership dictionary. What names no layer of this document is visible.
    [[nodiscard]] bool IsVisible(const CObjectPtr& membership) const;

private:
    [[nodiscard]] const COCG* Find(const CObjectPtr& object) const;
    void Sort(const CObjectPtr& order);

    std::vector<COCG> m_groups;
    std::unordered_map<std::uint32_t, std::size_t> m_places; // in m_groups, by object number
};

} // namespace PDF
