// The PDF object model (ISO 32000-1, 7.3).
//
// Objects are held and used through CObjectPtr. It answers every question: callers ask a dictionary's
// question of whatever they hold and get an empty answer when it is none. A reference and the object it
// stands for are handled alike; only what the indirect object itself can do (be stored, locked, replaced)
// stands in CIndirectObject.
//
//     page.AddEntry("Rotate", Make<CIntegerObject>(90));
//     for (const auto& [key, value] : Entries(page["Resources"]["Font"])) ...
//     for (const CObjectPtr& kid : Elements(node["Kids"])) ...
//
// There is no null object: null is an empty pointer. Dictionary entries with an empty value don't exist for
// readers.
#pragma once

#include "base/errorcontext.h"
#include "base/object.h"
#include "base/streams/stream.h"
#include "pdf/core/text.h"

#include <cstdint>
#include <functional>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace PDF {

class CFile;
class CIndirectObject;
class CIndirectPtr;
class CObjectPtr;

// Number and generation, as a reference names an object. Strings and streams are encrypted under them.
struct CObjectId {
    std::uint32_t number = 0;
    std::uint32_t generation = 0;
    friend bool operator==(const CObjectId&, const CObjectId&) = default;
};

enum class ObjectType : std::uint8_t {
    None,
    Boolean,
    Integer,
    Real,
    String,
    Name,
    Array,
    Dictionary,
    Stream,
    Indirect
};

// What CObjectPtr points at. The classes below only keep their values; use them through the pointer.
class CObject : public BSE::CObject {
public:
    [[nodiscard]] bool IsValid() const final { return true; }
    [[nodiscard]] ObjectType GetType() const { return m_type; }

protected:
    explicit CObject(ObjectType type) : m_type(type) {}

private:
    const ObjectType m_type;
};

using CObjectRef = BSE::CObjectPtr<CObject>;

// The indirect object in whose value something stands. As long as one of these lives, that value stays in
// memory.
class CHolder {
public:
    CHolder() = default;
    explicit CHolder(CIndirectObject* object) : m_object(object) {
        if (m_object) Take();
    }
    CHolder(const CHolder& other) : CHolder(other.m_object) {}
    CHolder(CHolder&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    CHolder& operator=(CHolder other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~CHolder() {
        if (m_object) LetGo();
    }
    [[nodiscard]] CIndirectObject* Get() const { return m_object; }

private:
    void Take() const;
    void LetGo() const;

    CIndirectObject* m_object = nullptr;
};

// Points at an object or at nothing. An array or dictionary that was reached through an indirect object
// remembers it: an edit anywhere in its value marks the indirect object as changed, and its value isn't
// unloaded while somebody points into it.
class CObjectPtr {
public:
    CObjectPtr() = default;
    CObjectPtr(std::nullptr_t) {}
    CObjectPtr(CObject* object) : m_object(object) {}
    template <typename T>
    requires std::convertible_to<T*, CObject*> CObjectPtr(const BSE::CObjectPtr<T>& object)
        : m_object(object) {}

    // The same object, not an equal one. All references to a number of a file point at one object.
    friend bool operator==(const CObjectPtr& a, const CObjectPtr& b) { return a.m_object == b.m_object; }
    friend bool operator==(const CObjectPtr& a, std::nullptr_t) { return !a.m_object; }
    explicit operator bool() const { return static_cast<bool>(m_object); }
    void Reset() { *this = CObjectPtr(); }
    // Tells objects apart. Edits made through it go unnoticed.
    [[nodiscard]] CObject* Get() const { return m_object.Get(); }

    [[nodiscard]] ObjectType GetType() const { return m_object ? m_object->GetType() : ObjectType::None; }
    [[nodiscard]] bool IsBoolean() const { return Is(ObjectType::Boolean); }
    [[nodiscard]] bool IsInteger() const { return Is(ObjectType::Integer); }
    [[nodiscard]] bool IsReal() const { return Is(ObjectType::Real); }
    [[nodiscard]] bool IsNumber() const;
    [[nodiscard]] bool IsString() const { return Is(ObjectType::String); }
    [[nodiscard]] bool IsName() const { return Is(ObjectType::Name); }
    [[nodiscard]] bool IsName(std::string_view name) const { return !name.empty() && GetName() == name; }
    [[nodiscard]] bool IsArray() const { return Is(ObjectType::Array); }
    [[nodiscard]] bool IsDictionary() const { return Is(ObjectType::Dictionary); }
    [[nodiscard]] bool IsStream() const;
    [[nodiscard]] bool IsIndirect() const { return GetType() == ObjectType::Indirect; }

    // Values; numbers convert into each other. GetInteger gives the low 32 bits.
    [[nodiscard]] bool GetBoolean(bool absent = false) const;
    [[nodiscard]] std::int32_t GetInteger(std::int32_t absent = 0) const;
    [[nodiscard]] std::int64_t GetInteger64(std::int64_t absent = 0) const;
    [[nodiscard]] double GetReal(double absent = 0) const;
    [[nodiscard]] const CString& GetString() const;
    [[nodiscard]] std::string_view GetName() const;

    // Dictionaries keep their keys in the order in which they were first added. Replacing a value keeps the
    // place; a deleted key that comes back goes last.
    [[nodiscard]] CObjectPtr operator[](std::string_view key) const;
    void AddEntry(std::string_view key, const CObjectPtr& value) const;
    void DeleteEntry(std::string_view key) const;

    // Arrays. GetSize also counts a dictionary's keys.
    [[nodiscard]] int GetSize() const;
    [[nodiscard]] CObjectPtr operator[](int index) const;
    void SetAt(int index, const CObjectPtr& value) const;
    void Add(const CObjectPtr& value) const;
    void SetSize(int count) const;
    void Insert(int index) const; // an empty element
    void Delete(int index) const;

    // Streams: the stored bytes (decrypted, still encoded), and the data through all decode filters; empty
    // when one of them is unknown.
    [[nodiscard]] BSE::CByteStreamPtr GetStream() const;
    [[nodiscard]] BSE::CByteStreamPtr GetDecodedStream() const;
    // Replaces the data: write the plain bytes into the result, then finish it.
    [[nodiscard]] BSE::CByteStreamPtr GetEncodeFilter(std::string_view filter,
                                                      const CObjectPtr& parameters = {}) const;

    // References. A direct object has number 0 and no file.
    [[nodiscard]] std::uint32_t GetObjNumber() const;
    [[nodiscard]] CFile* GetFile() const;
    // Where errors about this object go; null for direct ones.
    [[nodiscard]] BSE::IErrorContext* GetErrorContext() const;
    // The value behind a reference; anything else is its own value.
    [[nodiscard]] CObjectPtr GetDirect() const;
    // Empty for a direct object.
    [[nodiscard]] CIndirectPtr GetIndirect() const;

private:
    friend CIndirectObject;
    friend class CEntryRange;

    [[nodiscard]] CObject* GetValuePointer() const;
    [[nodiscard]] bool Is(ObjectType type) const;
    template <typename T>
    [[nodiscard]] T* GetAs(const char* question) const;
    template <typename T>
    [[nodiscard]] T* Edit(const char* question) const;
    [[nodiscard]] CObjectPtr GetInside(CObject* element) const;

    CObjectRef m_object;
    CHolder m_holder;
};

class CBooleanObject final : public CObject {
public:
    explicit CBooleanObject(bool value) : CObject(ObjectType::Boolean), m_value(value) {}
    [[nodiscard]] bool GetValue() const { return m_value; }

private:
    bool m_value;
};

class CIntegerObject final : public CObject {
public:
    explicit CIntegerObject(std::int64_t value) : CObject(ObjectType::Integer), m_value(value) {}
    [[nodiscard]] std::int64_t GetValue() const { return m_value; }

private:
    std::int64_t m_value;
};

// Numbers that were computed are written with six digits, those read from a file as they stood there: a
// coordinate on a map needs them all. A point with nothing but zeros behind it goes, unless the number would
// mean something else as an integer.
class CRealObject final : public CObject {
public:
    enum class Origin : std::uint8_t { Computed, Read, ReadWithPoint };
    explicit CRealObject(double value, Origin origin = Origin::Computed)
        : CObject(ObjectType::Real), m_origin(origin), m_value(value) {}
    [[nodiscard]] double GetValue() const { return m_value; }
    [[nodiscard]] Origin GetOrigin() const { return m_origin; }

private:
    Origin m_origin;
    double m_value;
};

class CStringObject final : public CObject {
public:
    explicit CStringObject(CString value) : CObject(ObjectType::String), m_value(std::move(value)) {}
    explicit CStringObject(std::string_view bytes) : CStringObject(CString(bytes)) {}
    [[nodiscard]] const CString& GetValue() const { return m_value; }

private:
    CString m_value;
};

class CNameObject final : public CObject {
public:
    explicit CNameObject(std::string_view name) : CObject(ObjectType::Name), m_name(name) {}
    explicit CNameObject(std::u16string_view name); // as UTF-8
    [[nodiscard]] std::string_view GetValue() const { return m_name; }

private:
    std::string m_name;
};

class CArrayObject final : public CObject {
public:
    static constexpr ObjectType kType = ObjectType::Array;
    CArrayObject() : CObject(kType) {}
    explicit CArrayObject(std::vector<CObjectRef> elements)
        : CObject(kType), m_elements(std::move(elements)) {}
    [[nodiscard]] std::vector<CObjectRef>& GetElements() { return m_elements; }

private:
    std::vector<CObjectRef> m_elements;
};

class CDictionaryObject final : public CObject {
public:
    static constexpr ObjectType kType = ObjectType::Dictionary;
    CDictionaryObject() : CObject(kType) {}

    // Places of entries don't change; those of deleted ones stay empty.
    struct Entry {
        std::string key;
        CObjectRef value;
        bool isHole = false;
    };
    [[nodiscard]] const std::vector<Entry>& GetEntries() const { return m_entries; }
    [[nodiscard]] CObject* Get(std::string_view key) const;
    void AddEntry(std::string_view key, CObjectRef value);
    void DeleteEntry(std::string_view key);
    [[nodiscard]] int GetCount() const { return m_count; } // keys with an empty value included

private:
    struct KeyHash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Index = std::unordered_map<std::string, int, KeyHash, std::equal_to<>>;

    [[nodiscard]] int Find(std::string_view key) const;
    void BuildIndex();

    std::vector<Entry> m_entries;
    // Most dictionaries are small and searched in order; a large one (a list of resources) gets an index.
    std::unique_ptr<Index> m_index;
    int m_count = 0;
};

// Walks a dictionary's entries in their order; see Entries. The range holds the dictionary and each step its
// key and value: the walker may change the dictionary, or unload the object that it belongs to. Entries that
// are added on the way aren't visited.
class CEntryRange {
public:
    struct Entry {
        std::string key;
        CObjectPtr value;
    };
    class Iterator {
    public:
        explicit Iterator(const CEntryRange& range) : m_range(range) { Find(); }
        [[nodiscard]] const Entry& operator*() const { return m_entry; }
        Iterator& operator++() {
            ++m_position;
            Find();
            return *this;
        }
        friend bool operator==(const Iterator& a, std::default_sentinel_t) { return a.m_position == kEnd; }

    private:
        static constexpr std::size_t kEnd = static_cast<std::size_t>(-1);
        void Find();

        const CEntryRange& m_range;
        std::size_t m_position = 0;
        Entry m_entry;
    };

    explicit CEntryRange(const CObjectPtr& dictionary);
    [[nodiscard]] Iterator begin() const { return Iterator(*this); }
    [[nodiscard]] std::default_sentinel_t end() const { return {}; }

private:
    CObjectPtr m_dictionary;
    std::size_t m_end = 0;
};

// The same for an array, empty elements included.
class CElementRange {
public:
    class Iterator {
    public:
        explicit Iterator(const CObjectPtr& array) : m_array(array), m_element(array[0]) {}
        [[nodiscard]] const CObjectPtr& operator*() const { return m_element; }
        Iterator& operator++() {
            m_element = m_array[++m_index];
            return *this;
        }
        friend bool operator==(const Iterator& a, std::default_sentinel_t) {
            return a.m_index >= a.m_array.GetSize();
        }

    private:
        const CObjectPtr& m_array;
        int m_index = 0;
        CObjectPtr m_element;
    };

    explicit CElementRange(const CObjectPtr& array)
        : m_array(array.IsArray() ? array.GetDirect() : nullptr) {}
    [[nodiscard]] Iterator begin() const { return Iterator(m_array); }
    [[nodiscard]] std::default_sentinel_t end() const { return {}; }

private:
    CObjectPtr m_array;
};

// Whatever isn't a dictionary or an array has none.
[[nodiscard]] inline CEntryRange Entries(const CObjectPtr& dictionary) {
    return CEntryRange(dictionary);
}
[[nodiscard]] inline CElementRange Elements(const CObjectPtr& array) {
    return CElementRange(array);
}

template <typename T, typename... Arguments>
[[nodiscard]] CObjectPtr Make(Arguments&&... arguments) {
    return CObjectPtr(new T(std::forward<Arguments>(arguments)...));
}
// A new dictionary with the same entries, whose values both share.
[[nodiscard]] CObjectPtr CopyDictionary(const CObjectPtr& dictionary);

} // namespace PDF
