// Counted objects: streams, PDF objects, fonts and documents live as long as somebody points at them.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace BSE {

// What every counted object answers. IsValid tells whether it can be used, e.g. whether a stream's file is
// open.
class IObject {
public:
    virtual IObject* AddRef() = 0;
    virtual std::int32_t Release() = 0;
    [[nodiscard]] virtual bool IsValid() const = 0;

protected:
    virtual ~IObject() = default;
};

// The one implementation of the count. A new object counts 0 and is handed to a CObjectPtr at once; the
// Release that brings the count back to 0 deletes it. Counts are plain integers: an object and all that point
// at it are used by one thread at a time.
class CObject : public IObject {
public:
    CObject() = default;
    CObject(const CObject&) : IObject() {} // a copy is a new object that nobody points at yet
    CObject& operator=(const CObject&) { return *this; }

    CObject* AddRef() override {
        ++m_refCount;
        return this;
    }
    std::int32_t Release() override;
    [[nodiscard]] bool IsValid() const override;

protected:
    ~CObject() override;
    [[nodiscard]] std::int32_t GetRefCount() const { return m_refCount; }
    // For classes that replace Release: counts down without deleting.
    std::int32_t CountDown() { return --m_refCount; }

private:
    std::int32_t m_refCount = 0;
};

// Holds one reference. Getters hand out a CObjectPtr, or a plain pointer that the caller must not release; a
// pointer back to a parent is plain.
template <typename T>
class CObjectPtr {
public:
    CObjectPtr() = default;
    CObjectPtr(std::nullptr_t) {}
    CObjectPtr(T* object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    CObjectPtr(const CObjectPtr& other) : CObjectPtr(other.m_object) {}
    CObjectPtr(CObjectPtr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    template <typename U>
    requires std::convertible_to<U*, T*> CObjectPtr(const CObjectPtr<U>& other) : CObjectPtr(other.Get()) {}
    ~CObjectPtr() {
        if (m_object) m_object->Release();
    }

    // Takes the new reference before the old one goes: assigning what is held already is safe.
    CObjectPtr& operator=(const CObjectPtr& other) {
        CObjectPtr(other).Swap(*this);
        return *this;
    }
    CObjectPtr& operator=(CObjectPtr&& other) noexcept {
        if (this != &other) CObjectPtr(std::move(other)).Swap(*this);
        return *this;
    }

    void Swap(CObjectPtr& other) noexcept { std::swap(m_object, other.m_object); }
    void Reset() { CObjectPtr().Swap(*this); }

    [[nodiscard]] T* Get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    // Present and usable.
    [[nodiscard]] bool IsValid() const { return m_object && m_object->IsValid(); }

    friend bool operator==(const CObjectPtr& a, const CObjectPtr& b) { return a.m_object == b.m_object; }
    friend bool operator==(const CObjectPtr& a, std::nullptr_t) { return !a.m_object; }

private:
    T* m_object = nullptr;
};

template <typename T, typename... Arguments>
[[nodiscard]] CObjectPtr<T> MakeObject(Arguments&&... arguments) {
    return CObjectPtr<T>(new T(std::forward<Arguments>(arguments)...));
}

} // namespace BSE
