#pragma once

#include "base/object.h"

#include <string_view>
#include <utility>

namespace BSE {

// A shared library loaded at run time, by its absolute path. Not valid when loading failed.
class CDynamicLibrary final : public CObject {
public:
    explicit CDynamicLibrary(std::u16string_view path);
    ~CDynamicLibrary() override { Free(); }

    [[nodiscard]] bool IsValid() const override { return m_module != nullptr; }
    // Null when the library has no such function, or isn't loaded.
    [[nodiscard]] void* GetProcAddress(const char* name) const;
    void Free();

private:
    void* m_module;
};

} // namespace BSE
