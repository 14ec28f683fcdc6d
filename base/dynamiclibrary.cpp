#include "base/dynamiclibrary.h"

#include "base/trace.h"
#include "platform/module.h"

namespace BSE {

CDynamicLibrary::CDynamicLibrary(std::u16string_view path) {
    Trace(TraceSeverity::Detail, "Module", "Loading \"%S\"...", path);
    platform::Code code = platform::NoError;
    m_module = platform::LoadModule(path, code);
    if (!m_module) Trace(TraceSeverity::Error, "Module", "Error %d loading \"%S\"", code, path);
}

void* CDynamicLibrary::GetProcAddress(const char* name) const {
    return m_module ? platform::ModuleSymbol(m_module, name) : nullptr;
}

void CDynamicLibrary::Free() {
    if (m_module) platform::UnloadModule(std::exchange(m_module, nullptr));
}

} // namespace BSE
