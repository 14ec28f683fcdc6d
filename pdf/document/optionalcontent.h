// Optional content (ISO 32000-1, 8.11): which layers are on when a document is opened.
#pragma once

#include "pdf/core/object.h"

#include <string_view>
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
    void Clear() { m_groups.clear(); }

    [[nodiscard]] const std::vector<COCG>& GetGroups() const { return m_groups; }
    // Of a group or a membership dictionary. What names no layer of this document is visible.
    [[nodiscard]] bool IsVisible(const CObjectPtr& membership) const;

private:
    [[nodiscard]] COCG* Find(const CObjectPtr& object, std::size_t from = 0);
    [[nodiscard]] const COCG* Find(const CObjectPtr& object) const;
    void Sort(const CObjectPtr& order, std::size_t& position, int depth);

    std::vector<COCG> m_groups;
};

} // namespace PDF
