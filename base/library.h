// What the process shares: where the library lies, the product that hosts it, random bytes, and the other
// libraries that come to life on first use.
#pragma once

#include "base/dynamiclibrary.h"

#include <cstddef>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace BSE {

// A library that is created on first use and torn down when this one is unloaded. Make it a constinit object
// with static storage: it is needed until the very end.
class CLibraryHandle {
public:
    // `initialize` creates the library and tells whether that worked; `uninitialize` may be null.
    constexpr CLibraryHandle(bool (*initialize)(), void (*uninitialize)())
        : m_initialize(initialize), m_uninitialize(uninitialize) {}

    // True when the library is there. After a failure the next call tries again.
    bool GetLibrary();
    void Release();

private:
    friend class CLibrary;

    bool (*m_initialize)();
    void (*m_uninitialize)();
    bool m_isAcquired = false;
};

// All functions may be called from any thread.
class CLibrary {
public:
    static CLibrary& GetInstance();
    // Releases all handles, the last acquired first.
    ~CLibrary();

    [[nodiscard]] const std::u16string& GetExecutableFile() const { return m_executableFile; }
    [[nodiscard]] const std::u16string& GetModuleFile() const { return m_moduleFile; }
    [[nodiscard]] std::u16string_view GetModuleDirectory() const;
    // Not valid when there is no such library beside this one.
    [[nodiscard]] CObjectPtr<CDynamicLibrary> LoadLibraryFromModuleDirectory(std::u16string_view name) const;

    // The product that written documents name as their producer; empty when the host gave none.
    void SetProductName(std::u16string_view name);
    [[nodiscard]] std::u16string GetProductName() const;

    // Fit for keys. Throws when the system has none to give.
    static bool GetRandomBytes(void* to, std::size_t count);

private:
    friend class CLibraryHandle;

    CLibrary();

    // Recursive: the functions of a handle run under it and use this object.
    mutable std::recursive_mutex m_lock;
    std::vector<CLibraryHandle*> m_handles;
    std::u16string m_executableFile;
    std::u16string m_moduleFile;
    std::u16string m_productName;
};

// 36 characters in lower case, for annotations and metadata.
[[nodiscard]] std::u16string CreateUuidString();

} // namespace BSE
