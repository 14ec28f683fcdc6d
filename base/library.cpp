#include "base/library.h"
#include "base/product.h"

#include "base/trace.h"
#include "base/unicode.h"
#include "platform/path.h"
#include "platform/random.h"

namespace BSE {
namespace {

constexpr std::string_view kComponent = "libbse";

} // namespace

bool CLibraryHandle::GetLibrary() {
    CLibrary& library = CLibrary::GetInstance();
    const std::lock_guard lock(library.m_lock);
    if (!m_isAcquired && m_initialize()) {
        m_isAcquired = true;
        library.m_handles.push_back(this);
    }
    return m_isAcquired;
}

void CLibraryHandle::Release() {
    CLibrary& library = CLibrary::GetInstance();
    const std::lock_guard lock(library.m_lock);
    if (!m_isAcquired) return;
    if (m_uninitialize) m_uninitialize();
    m_isAcquired = false;
    std::erase(library.m_handles, this);
}

CLibrary& CLibrary::GetInstance() {
    static CLibrary library;
    return library;
}

CLibrary::CLibrary() : m_executableFile(platform::ExecutablePath()), m_moduleFile(platform::LibraryPath()) {
    Trace(TraceSeverity::Detail, kComponent, "Module initialized.");
    Trace(TraceSeverity::Detail, kComponent, "Version: %s of %s", kLibraryVersion, __DATE__);
    Trace(TraceSeverity::Detail, kComponent, "Executable file: %S", m_executableFile);
    Trace(TraceSeverity::Detail, kComponent, "Module file:     %S", m_moduleFile);
    Trace(TraceSeverity::Detail, kComponent, "Module platform: %d-bit", sizeof(void*) * 8);
}

CLibrary::~CLibrary() {
    while (!m_handles.empty()) m_handles.back()->Release();
    Trace(TraceSeverity::Detail, kComponent, "Module uninitialized.");
}

std::u16string_view CLibrary::GetModuleDirectory() const {
    return std::u16string_view(m_moduleFile).substr(0, m_moduleFile.rfind(u'/'));
}

CObjectPtr<CDynamicLibrary> CLibrary::LoadLibraryFromModuleDirectory(std::u16string_view name) const {
    return MakeObject<CDynamicLibrary>(std::u16string(GetModuleDirectory()) + u'/' + std::u16string(name));
}

void CLibrary::SetProductName(std::u16string_view name) {
    const std::lock_guard lock(m_lock);
    m_productName = name;
}

std::u16string CLibrary::GetProductName() const {
    const std::lock_guard lock(m_lock);
    return m_productName;
}

bool CLibrary::GetRandomBytes(void* to, std::size_t count) {
    platform::RandomBytes(to, count);
    return true;
}

std::u16string CreateUuidString() {
    return ToUtf16(platform::NewUuid());
}

} // namespace BSE
