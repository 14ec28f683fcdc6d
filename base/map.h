#pragma once

#include "base/object.h"

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace BSE {

// Turns a key type into what lookups take: strings are found by views, without a copy.
template <typename K>
struct MapKey {
    using View = K;
};
template <typename Char>
struct MapKey<std::basic_string<Char>> {
    using View = std::basic_string_view<Char>;
};

// A hash map that remembers the order of insertion, so that what is written from it comes out the same every
// time. Keys are copied in; K is a string, a number or a pointer.
//
// Positions count from 0 to GetEndPosition. They stay valid while entries are added and removed: a removed
// entry leaves a gap that iteration skips, until RemoveAll. Setting a removed key again puts it last.
template <typename K, typename V>
class CBasicMap {
public:
    using KeyView = typename MapKey<K>::View;
    using Position = std::size_t;

    // Inserts, or replaces the value at its old place.
    void SetAt(KeyView key, V value) {
        const std::size_t hash = std::hash<KeyView>{}(key);
        if (const Position found = Probe(key, hash); found != kNone) {
            m_entries[found].value = std::move(value);
            return;
        }
        m_entries.push_back({K(key), std::move(value), hash, true});
        ++m_count;
        if (m_entries.size() > kUnindexed) AddToIndex();
    }
    void Reserve(std::size_t count) { m_entries.reserve(count); }
    // Null when the key is absent.
    [[nodiscard]] const V* Find(KeyView key) const {
        const Position found = Probe(key, std::hash<KeyView>{}(key));
        return found == kNone ? nullptr : &m_entries[found].value;
    }
    [[nodiscard]] V* Find(KeyView key) { return const_cast<V*>(std::as_const(*this).Find(key)); }
    // An empty value when the key is absent.
    [[nodiscard]] const V& Lookup(KeyView key) const {
        static const V nothing{};
        const V* value = Find(key);
        return value ? *value : nothing;
    }
    // Hands the value over to the caller; an empty one when the key is absent.
    V RemoveKey(KeyView key) {
        const Position found = Probe(key, std::hash<KeyView>{}(key));
        if (found == kNone) return V{};
        Entry& entry = m_entries[found];
        entry.isLive = false;
        entry.key = K{};
        --m_count;
        return std::exchange(entry.value, V{});
    }
    void RemoveAll() {
        m_entries = {};
        m_index = {};
        m_count = 0;
    }
    [[nodiscard]] std::size_t GetCount() const { return m_count; }

    [[nodiscard]] Position GetStartPosition() const { return SkipGaps(0); }
    [[nodiscard]] Position GetNextPosition(Position position) const { return SkipGaps(position + 1); }
    [[nodiscard]] Position GetEndPosition() const { return m_entries.size(); }
    [[nodiscard]] const K& GetKey(Position position) const { return m_entries[position].key; }
    [[nodiscard]] const V& GetValue(Position position) const { return m_entries[position].value; }
    [[nodiscard]] V& GetValue(Position position) { return m_entries[position].value; }

    // for (const auto& [key, value] : map), in the order of insertion. Entries added on the way are visited.
    class Iterator {
    public:
        Iterator(const CBasicMap& map, Position position) : m_map(&map), m_position(position) {}
        std::pair<const K&, const V&> operator*() const {
            return {m_map->GetKey(m_position), m_map->GetValue(m_position)};
        }
        Iterator& operator++() {
            m_position = m_map->GetNextPosition(m_position);
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return m_position >= m_map->GetEndPosition(); }

    private:
        const CBasicMap* m_map;
        Position m_position;
    };
    [[nodiscard]] Iterator begin() const { return {*this, GetStartPosition()}; }
    [[nodiscard]] std::default_sentinel_t end() const { return {}; }

private:
    struct Entry {
        K key;
        V value;
        std::size_t hash;
        bool isLive;
    };
    static constexpr Position kNone = ~Position{0};
    // Most maps are dictionaries of a few entries: comparing hashes one after the other beats an index.
    static constexpr std::size_t kUnindexed = 8;
    static constexpr std::uint32_t kFree = 0;

    [[nodiscard]] bool Matches(const Entry& entry, const KeyView& key, std::size_t hash) const {
        return entry.isLive && entry.hash == hash && KeyView(entry.key) == key;
    }

    [[nodiscard]] Position Probe(const KeyView& key, std::size_t hash) const {
        if (m_index.empty()) {
            for (Position i = 0; i < m_entries.size(); ++i)
                if (Matches(m_entries[i], key, hash)) return i;
            return kNone;
        }
        for (std::size_t slot = Home(hash); m_index[slot] != kFree; slot = (slot + 1) & (m_index.size() - 1))
            if (Matches(m_entries[m_index[slot] - 1], key, hash)) return m_index[slot] - 1;
        return kNone;
    }

    // Numbers and pointers hash to themselves; the multiplication spreads them over the slots.
    [[nodiscard]] std::size_t Home(std::size_t hash) const {
        return (hash * 0x9E3779B97F4A7C15u >> 32) & (m_index.size() - 1);
    }

    // The index holds entry numbers plus one and stays at most half full.
    void AddToIndex() {
        if (m_entries.size() * 2 <= m_index.size()) {
            AddToIndex(m_entries.size() - 1);
            return;
        }
        m_index.assign(std::max<std::size_t>(32, m_index.size() * 2), kFree);
        for (Position i = 0; i < m_entries.size(); ++i)
            if (m_entries[i].isLive) AddToIndex(i);
    }
    void AddToIndex(Position entry) {
        std::size_t slot = Home(m_entries[entry].hash);
        while (m_index[slot] != kFree) slot = (slot + 1) & (m_index.size() - 1);
        m_index[slot] = static_cast<std::uint32_t>(entry + 1);
    }

    [[nodiscard]] Position SkipGaps(Position position) const {
        while (position < m_entries.size() && !m_entries[position].isLive) ++position;
        return position;
    }

    std::vector<Entry> m_entries;
    std::vector<std::uint32_t> m_index;
    std::size_t m_count = 0;
};

// Values belong to others.
template <typename K, typename V>
using CPtrMap = CBasicMap<K, V*>;

// Holds a reference to each of its objects.
template <typename K, typename V>
using CObjectMap = CBasicMap<K, CObjectPtr<V>>;

template <typename K>
using CIObjectMap = CObjectMap<K, IObject>;

using CStringMap = CBasicMap<std::u16string, std::u16string>;

} // namespace BSE
