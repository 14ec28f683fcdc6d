#pragma once

#include "platform/errorcode.h"

#include <string_view>

namespace platform {

// Loads a shared library by its absolute path. A bare name is refused (code 126): it would be searched for in
// folders that others may write to. Null on failure.
[[nodiscard]] void* LoadModule(std::u16string_view absolutePath, Code& code);
// Null when the module has no such symbol.
[[nodiscard]] void* ModuleSymbol(void* module, const char* name);
void UnloadModule(void* module);

} // namespace platform
