#include "platform/module.h"

#include "platform/descriptor.h"

#include <dlfcn.h>

namespace platform {

void* LoadModule(std::u16string_view absolutePath, Code& code) {
    const std::optional<std::string> name = SystemPath(absolutePath, code);
    if (!name) return nullptr;
    void* module = name->starts_with('/') ? dlopen(name->c_str(), RTLD_NOW | RTLD_LOCAL) : nullptr;
    if (!module) code = ModuleNotFound;
    return module;
}

void* ModuleSymbol(void* module, const char* name) {
    return dlsym(module, name);
}

void UnloadModule(void* module) {
    dlclose(module);
}

} // namespace platform
