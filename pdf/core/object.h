// The PDF object model (ISO 32000-1, 7.3). Every class answers every question: callers ask a dictionary's
// question of whatever they hold and get an empty answer when it is none. A reference and the object it
// stands for are handled alike.
//
// There is no null object: null is an empty pointer. Iteration skips dictionary entries with an empty value.
#pragma once

#include "base/errorcontext.h"
#include "base/object.h"
#include "base/streams/stream.h"
#include "pdf/core/text.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace PDF {

class CFile;
class CObject;
class CObjectPtr;

// Number and generation, as a reference names an object. Strings and streams are encrypted under them.
struct CObjectId {
    std::uint32_t number = 0;
    std::uint32_t generation = 0;
    friend bool operator==(const CObjectId&, const CObjectId&) = default;
};

// The document-level object (a page, a font, a colour space) that wraps a PDF object at the moment. It
// registers itself and takes itself off when it dies; PDF objects neither own nor call it.
class ISemanticObject {
public:
    virtual ~ISemanticObject() = default;
};

enum class ObjectType { None, Boolean, Integer, Real, String, Name, Array, Dictionary, Stream, Indirect };

// Points at an object or at nothing; asks nothing the same questions and gets empty answers.
class CObjectPtr : public BSE::CObjectPtr<CObject> {
public:
    using BSE::CObjectPtr<CObject>::CObjectPtr;
    CObjectPtr(BSE::CObjectPtr<CObject> other) : BSE::CObjectPtr<CObject>(std::move(other)) {}

    [[nodiscard]] inline ObjectType GetType() const;
    [[nodiscard]] inline bool IsDictionary() const;
    [[nodiscard]] inline bool IsArray() const;
    [[nodiscard]] inline bool IsStream() const;
    [[nodiscard]] inline bool IsIndirect() const;
    [[nodiscard]] inline bool IsString() const;
    [[nodiscard]] inline bool IsNumber() const;
    [[nodiscard]] inline bool IsName() const;
    [[nodiscard]] inline bool IsName(std::string_view name) const;

    [[nodiscard]] inline CObjectPtr operator[](std::string_view key) const;
    [[nodiscard]] inline CObjectPtr operator[](int index) const;
    [[nodiscard]] inline int GetSize() const;
    [[nodiscard]] inline std::string_view GetName() const;
    [[nodiscard]] inline bool GetBoolean(bool absent = false) const;
    [[nodiscard]] inline std::int32_t GetInteger(std::int32_t absent = 0) const;
    [[nodiscard]] inline std::int64_t GetInteger64(std::int64_t absent = 0) const;
    [[nodiscard]] inline double GetReal(double absent = 0) const;
    [[nodiscard]] inline const CString& GetString() const;
    [[nodiscard]] inline std::uint32_t GetObjNumber() const;
    [[nodiscard]] inline CObjectPtr GetValueObject() const;
    [[nodiscard]] inline CObjectPtr GetStreamObject() const;
    // The value behind a reference; anything else is its own value.
    [[nodiscard]] inline CObjectPtr GetDirect() const;
    [[nodiscard]] inline BSE::CByteStreamPtr GetDecodedStream() const;
    [[nodiscard]] inline BSE::CByteStreamPtr GetEncodeFilter(std::string_view filter,
                                                             const CObjectPtr& parameters = {}) const;

    static const CObjectPtr NullObject;
};

class CObject : public BSE::CObject {
public:
    [[nodiscard]] bool IsValid() const final { return true; }
    [[nodiscard]] virtual ObjectType GetType() const = 0;
    // Where errors about this object go; only an indirect object has a place, all others answer null.
    [[nodiscard]] virtual BSE::IErrorContext* GetErrorContext() { return nullptr; }

    [[nodiscard]] virtual bool IsBoolean() { return false; }
    [[nodiscard]] virtual bool IsInteger() { return false; }
    [[nodiscard]] virtual bool IsReal() { return false; }
    [[nodiscard]] virtual bool IsString() { return false; }
    [[nodiscard]] virtual bool IsName() { return false; }
    [[nodiscard]] virtual bool IsArray() { return false; }
    [[nodiscard]] virtual bool IsDictionary() { return false; }
    [[nodiscard]] virtual bool IsStream() { return false; }
    [[nodiscard]] virtual bool IsIndirect() const { return false; }

    // Values. Numbers convert into each other; GetIntegerValue is the low 32 bits, Tell the whole number.
    [[nodiscard]] virtual bool GetBooleanValue();
    [[nodiscard]] virtual std::int32_t GetIntegerValue();
    [[nodiscard]] virtual double GetRealValue();
    [[nodiscard]] virtual std::int64_t Tell();
    [[nodiscard]] virtual const CString& GetStringValue();
    [[nodiscard]] virtual std::string_view GetName() { return {}; }

    // Dictionaries. Positions are those of the entries in the order in which keys were first added:
    //     for (int p = d->GetBegin(); p != d->GetEnd(); p = d->GetNext(p)) Use(d->GetKey(p), d->GetValue(p));
    [[nodiscard]] virtual CObjectPtr operator[](std::string_view key);
    [[nodiscard]] virtual int GetBegin();
    [[nodiscard]] virtual int GetNext(int position);
    [[nodiscard]] virtual int GetEnd();
    [[nodiscard]] virtual std::string_view GetKey(int position);
    [[nodiscard]] virtual CObjectPtr GetValue(int position);
    virtual void AddEntry(std::string_view key, const CObjectPtr& value);
    virtual void DeleteEntry(std::string_view key);

    // Arrays; GetSize also counts a dictionary's keys.
    [[nodiscard]] virtual int GetSize();
    [[nodiscard]] virtual CObjectPtr operator[](int index);
    virtual void SetAt(int index, const CObjectPtr& value);
    virtual void Add(const CObjectPtr& value);
    virtual void SetSize(int count);
    virtual void Insert(int index);
    virtual void Delete(int index);

    // Stream objects: the stored bytes (decrypted, still encoded), and what is to be written for them.
    [[nodiscard]] virtual BSE::CByteStreamPtr GetStream();
    [[nodiscard]] virtual BSE::CByteStreamPtr GetStoredStream() { return GetStream(); }
    // What the stored bytes must go through on their way to the output; empty for bytes that are written as
    // they are. `holder` is the indirect object whose dictionary names the filter.
    [[nodiscard]] virtual BSE::CByteStreamPtr CreateEncodeFilter(BSE::CByteStreamPtr /*output*/,
                                                                 const CObjectPtr& /*holder*/) {
        return nullptr;
    }

    // Indirect objects.
    [[nodiscard]] virtual std::uint32_t GetObjNumber() { return 0; }
    [[nodiscard]] virtual std::uint32_t GetGenNumber() { return 0; }
    [[nodiscard]] virtual CFile* GetFile() { return nullptr; }
    [[nodiscard]] virtual CObjectPtr GetValueObject();
    virtual bool SetValueObject(const CObjectPtr& value);
    [[nodiscard]] virtual CObjectPtr GetStreamObject();
    virtual bool SetStreamObject(const CObjectPtr& stream);
    [[nodiscard]] virtual bool IsDirty() const { return false; }
    virtual void SetDirty(bool) {}
    virtual bool Store(bool /*referencedFirst*/) { return false; }
    virtual bool Lock() { return false; }
    virtual bool Unlock() { return false; }
    [[nodiscard]] virtual bool IsLocked() const { return false; }
    virtual bool Load() { return true; }
    virtual void Unload() {}
    // The data through all decode filters; empty when one of them is unknown.
    [[nodiscard]] virtual BSE::CByteStreamPtr OnGetDecodedStream();
    // Replaces the data: write the plain bytes into the result, then finish it.
    [[nodiscard]] virtual BSE::CByteStreamPtr OnGetEncodeFilter(std::string_view filter,
                                                                const CObjectPtr& parameters);
    // Replaces the data by those of a stream, encoded when the file is written.
    virtual bool Encode(BSE::CByteStreamPtr data, std::string_view filter, const CObjectPtr& parameters);

    [[nodiscard]] virtual ISemanticObject* GetSemanticObject() { return nullptr; }
    virtual void SetSemanticObject(ISemanticObject*) {}

    // The same object of the same file. Direct objects are never equal in this sense.
    [[nodiscard]] virtual bool IsSameObject(const CObjectPtr&) { return false; }
};

class CBooleanObject final : public CObject {
public:
    explicit CBooleanObject(bool value) : m_value(value) {}
    [[nodiscard]] ObjectType GetType() const override { return ObjectType::Boolean; }
    [[nodiscard]] bool IsBoolean() override { return true; }
    [[nodiscard]] bool GetBooleanValue() override { return m_value; }

private:
    bool m_value;
};

class CIntegerObject final : public CObject {
public:
    explicit CIntegerObject(std::int64_t value) : m_value(value) {}
    [[nodiscard]] ObjectType GetType() const override { return ObjectType::Integer; }
    [[nodiscard]] bool IsInteger() override { return true; }
    [[nodiscard]] std::int32_t GetIntegerValue() override { return static_cast<std::int32_t>(m_value); }
    [[nodiscard]] double GetRealValue() override { return static_cast<double>(m_value); }
    [[nodiscard]] std::int64_t Tell() override { return m_value; }

private:
    std::int64_t m_value;
};

class CRealObject final : public CObject {
public:
    explicit CRealObject(double value) : m_value(value) {}
    [[nodiscard]] ObjectType GetType() const override { return ObjectType::Real; }
    [[nodiscard]] bool IsReal() override { return true; }
    [[nodiscard]] std::int32_t GetIntegerValue() override;
    [[nodiscard]] double GetRealValue() override { return m_value; }
    [[nodiscard]] std::int64_t Tell() override;

private:
    double m_value;
};

class CStringObject final : public CObject {
public:
    explicit CStringObject(CString value) : m_value(std::move(value)) {}
    explicit CStringObject(std::string_view bytes) : m_value(bytes) {}
    [[nodiscard]] ObjectType GetType() const override { return ObjectType::String; }
    [[nodiscard]] bool IsString() override { return true; }
    [[nodiscard]] const CString& GetStringValue() override { return m_value; }

private:
    CString m_value;
};

class CNameObject final : public CObject {
public:
    explicit CNameObject(std::string_view name) : m_name(name) {}
    explicit CNameObject(std::u16string_view name); // as UTF-8
    [[nodiscard]] ObjectType GetType() const override { return ObjectType::Name; }
    [[nodiscard]] bool IsName() override { return true; }
    [[nodiscard]] std::string_view GetName() override { return m_name; }

private:
    std::string m_name;
};

class CArrayObject final : public CObject {
public:
    [[nodiscard]] ObjectType GetType() const override { return ObjectType::Array; }
    [[nodiscard]] bool IsArray() override { return true; }
    [[nodiscard]] int GetSize() override { return static_cast<int>(m_elements.size()); }
    [[nodiscard]] CObjectPtr operator[](int index) override;
    using CObject::operator[];
    void SetAt(int index, const CObjectPtr& value) override;
    void Add(const CObjectPtr& value) override { m_elements.push_back(value); }
    void SetSize(int count) override;
    void Insert(int index) override;
    void Delete(int index) override;

    [[nodiscard]] const std::vector<CObjectPtr>& GetElements() const { return m_elements; }

private:
    std::vector<CObjectPtr> m_elements;
};

// Keeps its keys in the order in which they were first added; replacing a value keeps the place, a deleted
// key that comes back goes last.
class CDictionaryObject final : public CObject {
public:
    [[nodiscard]] ObjectType GetType() const override { return ObjectType::Dictionary; }
    [[nodiscard]] bool IsDictionary() override { return true; }
    [[nodiscard]] CObjectPtr operator[](std::string_view key) override;
    using CObject::operator[];
    [[nodiscard]] int GetBegin() override { return GetNext(-1); }
    [[nodiscard]] int GetNext(int position) override;
    [[nodiscard]] int GetEnd() override { return static_cast<int>(m_entries.size()); }
    [[nodiscard]] std::string_view GetKey(int position) override;
    [[nodiscard]] CObjectPtr GetValue(int position) override;
    void AddEntry(std::string_view key, const CObjectPtr& value) override;
    void DeleteEntry(std::string_view key) override;
    [[nodiscard]] int GetSize() override { return m_count; } // keys with an empty value included
    void Clear();

    [[nodiscard]] ISemanticObject* GetSemanticObject() override { return m_semanticObject; }
    void SetSemanticObject(ISemanticObject* object) override { m_semanticObject = object; }

private:
    struct Entry {
        std::string key;
        CObjectPtr value;
        bool isHole = false;
    };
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
    ISemanticObject* m_semanticObject = nullptr;
};

template <typename T, typename... Arguments>
[[nodiscard]] CObjectPtr Make(Arguments&&... arguments) {
    return CObjectPtr(new T(std::forward<Arguments>(arguments)...));
}

inline ObjectType CObjectPtr::GetType() const {
    return Get() ? Get()->GetType() : ObjectType::None;
}
inline bool CObjectPtr::IsDictionary() const {
    return Get() && Get()->IsDictionary();
}
inline bool CObjectPtr::IsArray() const {
    return Get() && Get()->IsArray();
}
inline bool CObjectPtr::IsStream() const {
    return Get() && Get()->IsStream();
}
inline bool CObjectPtr::IsIndirect() const {
    return Get() && Get()->IsIndirect();
}
inline bool CObjectPtr::IsString() const {
    return Get() && Get()->IsString();
}
inline bool CObjectPtr::IsNumber() const {
    return Get() && (Get()->IsInteger() || Get()->IsReal());
}
inline bool CObjectPtr::IsName() const {
    return Get() && Get()->IsName();
}
inline bool CObjectPtr::IsName(std::string_view name) const {
    return Get() && !name.empty() && Get()->GetName() == name;
}
inline CObjectPtr CObjectPtr::operator[](std::string_view key) const {
    return Get() ? (*Get())[key] : CObjectPtr();
}
inline CObjectPtr CObjectPtr::operator[](int index) const {
    return Get() ? (*Get())[index] : CObjectPtr();
}
inline int CObjectPtr::GetSize() const {
    return Get() ? Get()->GetSize() : 0;
}
inline std::string_view CObjectPtr::GetName() const {
    return Get() ? Get()->GetName() : std::string_view();
}
inline bool CObjectPtr::GetBoolean(bool absent) const {
    return Get() && Get()->IsBoolean() ? Get()->GetBooleanValue() : absent;
}
inline std::int32_t CObjectPtr::GetInteger(std::int32_t absent) const {
    return IsNumber() ? Get()->GetIntegerValue() : absent;
}
inline CObjectPtr CObjectPtr::GetDirect() const {
    return IsIndirect() ? Get()->GetValueObject() : *this;
}
inline std::int64_t CObjectPtr::GetInteger64(std::int64_t absent) const {
    if (!IsNumber()) return absent;
    const CObjectPtr direct = GetDirect(); // Tell of a reference is its place
    return direct ? direct->Tell() : absent;
}
inline double CObjectPtr::GetReal(double absent) const {
    return IsNumber() ? Get()->GetRealValue() : absent;
}
inline const CString& CObjectPtr::GetString() const {
    return Get() ? Get()->GetStringValue() : CString::EmptyString;
}
inline std::uint32_t CObjectPtr::GetObjNumber() const {
    return Get() ? Get()->GetObjNumber() : 0;
}
inline CObjectPtr CObjectPtr::GetValueObject() const {
    return Get() ? Get()->GetValueObject() : CObjectPtr();
}
inline CObjectPtr CObjectPtr::GetStreamObject() const {
    return Get() ? Get()->GetStreamObject() : CObjectPtr();
}
inline BSE::CByteStreamPtr CObjectPtr::GetDecodedStream() const {
    return Get() ? Get()->OnGetDecodedStream() : BSE::CByteStreamPtr();
}
inline BSE::CByteStreamPtr CObjectPtr::GetEncodeFilter(std::string_view filter,
                                                       const CObjectPtr& parameters) const {
    return Get() ? Get()->OnGetEncodeFilter(filter, parameters) : BSE::CByteStreamPtr();
}

} // namespace PDF
