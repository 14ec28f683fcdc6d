// A numbered object of one file. All references to a number share one CIndirectObject, which the file's
// cross-reference table holds.
#pragma once

#include "pdf/core/object.h"

namespace PDF {

class CRecentValues;

// Reads its value when somebody asks for it, and lets go of it when only the table still holds the object.
// Any edit in its value makes it dirty, as a new object is: the value then lives in memory alone until Store
// writes it.
class CIndirectObject final : public CObject, public BSE::IErrorContext {
public:
    // `isNew`: it has no place in its file yet.
    CIndirectObject(CObjectId id, CFile* file, bool isNew);
    ~CIndirectObject() override;

    std::int32_t Release() override;

    [[nodiscard]] CObjectId GetId() const { return m_id; }
    // Null once the file has been closed.
    [[nodiscard]] CFile* GetFile() const { return m_file; }

    // What the object is, or describes; and the data, if it is a stream.
    [[nodiscard]] CObjectPtr GetValueObject();
    void SetValueObject(const CObjectPtr& value);
    [[nodiscard]] CObjectPtr GetStreamObject();
    void SetStreamObject(const CObjectPtr& stream);

    [[nodiscard]] BSE::CByteStreamPtr GetDecodedStream();
    [[nodiscard]] BSE::CByteStreamPtr GetEncodeFilter(std::string_view filter, const CObjectPtr& parameters);
    // Replaces the data by those of a stream, encoded when the file is written.
    void Encode(BSE::CByteStreamPtr data, std::string_view filter, const CObjectPtr& parameters);

    // New or changed: the file doesn't have it as it is here.
    [[nodiscard]] bool IsDirty() const { return m_isDirty; }
    void SetDirty();
    // Appends a dirty object to the file, behind the new ones that it refers to. A locked one stays in
    // memory.
    bool Store();
    // See CObjectLock.
    [[nodiscard]] bool IsLocked() const { return m_lockCount > 0; }
    // Forgets a value that can be read again and that nobody is using.
    void Unload();

    // The error context: to the file, with the object's number added.
    [[nodiscard]] BSE::CErrorHandler* GetErrorHandler() override;
    void Report(BSE::CErrorPtr error) override;
    void ReportMessage(std::uint32_t code, BSE::FormatArguments arguments) override;
    void AddContext(BSE::IError& error) override;

    // --- For the file ---
    // Fills the object without making it dirty.
    void SetLoaded(const CObjectPtr& value, const CObjectPtr& stream);
    // The file has the object as it is here.
    void SetStored() { m_isDirty = false; }
    // The object was found to be elsewhere in the file, or nowhere yet: what was read doesn't hold.
    void SetMoved(bool isNew);
    // When the file closes: drops the value and forgets the file. Whoever still holds the object finds it
    // empty.
    void Detach();
    // The value, read if need be. For CObjectPtr.
    [[nodiscard]] CObject* GetLoadedValue() {
        Resolve();
        return m_value.Get();
    }
    [[nodiscard]] bool IsLoaded() const { return m_isLoaded; }

    void Lock();
    void Unlock() { --m_lockCount; }

private:
    friend CHolder;
    friend CRecentValues;
    static constexpr std::int32_t kNotRecent = -1;
    static constexpr std::int32_t kWaiting = -2;

    void Hold() { ++m_holdCount; }
    void LetGo() { --m_holdCount; }
    [[nodiscard]] BSE::CByteStreamPtr Decode();
    void Resolve();
    void Read();
    void TakeReferencedValue();
    [[nodiscard]] CObjectPtr DropStreamEntries();

    CFile* m_file;
    CObjectRef m_value;
    CObjectRef m_stream;
    CObjectId m_id;
    std::int32_t m_lockCount = 0;
    std::int32_t m_decodeDepth = 0;
    std::int32_t m_holdCount = 0;           // see CHolder
    std::int32_t m_recentSlot = kNotRecent; // among the file's recent values
    bool m_isDirty;
    bool m_isLoaded = false; // a null value has been read too
    bool m_isLoading = false;
};

// Points at an indirect object or at nothing. Its value is asked and edited with a point, as through any
// CObjectPtr; the arrow leads to what only indirect objects can do.
class CIndirectPtr : public CObjectPtr {
public:
    CIndirectPtr() = default;
    explicit CIndirectPtr(CIndirectObject* object) : CObjectPtr(object) {}
    [[nodiscard]] CIndirectObject* Get() const { return static_cast<CIndirectObject*>(CObjectPtr::Get()); }
    CIndirectObject* operator->() const { return Get(); }
    CIndirectObject& operator*() const { return *Get(); }
};

// Keeps an object from being written before it is complete, for as long as this lives. References to it can
// be written all the same.
class CObjectLock {
public:
    CObjectLock() = default;
    explicit CObjectLock(CIndirectPtr object) : m_object(std::move(object)) {
        if (m_object) m_object->Lock();
    }
    CObjectLock(CObjectLock&& other) noexcept : m_object(std::exchange(other.m_object, {})) {}
    CObjectLock& operator=(CObjectLock&& other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~CObjectLock() { Release(); }
    void Release() {
        if (m_object) std::exchange(m_object, {})->Unlock();
    }
    [[nodiscard]] const CIndirectPtr& GetObject() const { return m_object; }

private:
    CIndirectPtr m_object;
};

} // namespace PDF
