// Growable arrays that answer any index: what lies outside reads as zero, null or nothing done.
#pragma once

#include "base/object.h"

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace BSE {

template <typename T>
class CBasicArray {
public:
    using Index = std::int64_t;

    // Returns the new element's index.
    Index Add(T element) {
        m_elements.push_back(std::move(element));
        return GetCount() - 1;
    }
    [[nodiscard]] Index GetCount() const { return static_cast<Index>(m_elements.size()); }
    [[nodiscard]] T GetAt(Index index) const { return Has(index) ? m_elements[At(index)] : T{}; }
    void SetAt(Index index, T element) {
        if (Has(index)) m_elements[At(index)] = std::move(element);
    }
    // Puts an empty element before `index`; the count itself appends one.
    void InsertAt(Index index) {
        if (index == GetCount() || Has(index)) m_elements.insert(m_elements.begin() + index, T{});
    }
    void RemoveAt(Index index) {
        if (Has(index)) m_elements.erase(m_elements.begin() + index);
    }
    // Elements gained are zero.
    void SetSize(Index count) { m_elements.resize(count < 0 ? 0 : At(count)); }
    void RemoveAll() { m_elements = {}; }
    // The count when there is no such element.
    [[nodiscard]] Index Find(const T& element) const {
        return std::find(m_elements.begin(), m_elements.end(), element) - m_elements.begin();
    }

    // Unchecked, for loops.
    operator std::span<const T>() const { return m_elements; }
    [[nodiscard]] auto begin() const { return m_elements.begin(); }
    [[nodiscard]] auto end() const { return m_elements.end(); }
    [[nodiscard]] auto begin() { return m_elements.begin(); }
    [[nodiscard]] auto end() { return m_elements.end(); }

private:
    static std::size_t At(Index index) { return static_cast<std::size_t>(index); }
    [[nodiscard]] bool Has(Index index) const { return index >= 0 && index < GetCount(); }

    std::vector<T> m_elements;
};

// Pointers to what others own.
template <typename T>
using CPtrArray = CBasicArray<T*>;

// Holds a reference to each of its objects.
template <typename T>
using CObjectArray = CBasicArray<CObjectPtr<T>>;
using CIObjectArray = CObjectArray<IObject>;

using CStringArray = CBasicArray<std::u16string>;

} // namespace BSE
