/*
 * Reads a URL through an optional shared library. The constructor has that library loaded, looks
 * up its five entry points by name and opens the URL only when all of them are there. What the
 * plug-in returns is kept as the stream's handle and passed along with each later call. While it
 * is null, reads and moves return at once without touching the function table.
 */
#include "base/net/inetstream.h"

#include "base/library.h"
#include "base/net/http.h"

#include <algorithm>
#include <limits>

namespace BSE {
namespace {

// Outlives the statics of this file: the library object unloads the plug-in at the very end.
CObjectPtr<CDynamicLibrary>& Plugin() {
    static auto& plugin = *new CObjectPtr<CDynamicLibrary>;
    return plugin;
}

constinit CLibraryHandle pluginHandle(
    [] {
        Plugin() = CLibrary::GetInstance().LoadLibraryFromModuleDirectory(u"inet.so");
        return Plugin().IsValid();
    },
    [] { Plugin().Reset(); });

template <typename Function>
bool FindFunction(Function& function, const char* name) {
    // The type comes from the field being filled and isn't checked against the plug-in, so a field
    // and its name change together.
    function = reinterpret_cast<Function>(Plugin()->GetProcAddress(name));
    return function != nullptr;
}

bool LoadFunctions(InetFunctions& functions) {
    // The library comes first, because FindFunction looks into it. If one name isn't found,
    // nothing is opened, and a half-filled table isn't used.
    return pluginHandle.GetLibrary() && FindFunction(functions.open, "INetOpen") &&
           FindFunction(functions.close, "INetClose") && FindFunction(functions.read, "INetRead") &&
           FindFunction(functions.getPosition, "INetGetFilePointer") &&
           FindFunction(functions.setPosition, "INetSetFilePointer");
}

} // namespace

CInetStream::CInetStream(std::u16string_view url) : m_name(RemoveUserInfo(url)) {
    // The copy supplies the NUL that a view needn't have.
    if (LoadFunctions(m_functions)) m_resource = m_functions.open(std::u16string(url).c_str());
}

CInetStream::~CInetStream() {
    if (m_resource) m_functions.close(m_resource);
}

std::int64_t CInetStream::GetLength() {
    if (!m_resource) return 0;
    const std::uint32_t length = m_functions.getPosition(m_resource, 2);
    return length == 0xFFFFFFFF ? -1 : std::int64_t{length};
}

bool CInetStream::Skip(std::uint64_t count) {
    if (!m_resource) return false;
    m_functions.setPosition(m_resource, static_cast<std::int64_t>(count), 1);
    return true;
}

std::int64_t CInetStream::GetPos() {
    // A move by 0 from the current place tells the position without changing it.
    return m_resource ? m_functions.setPosition(m_resource, 0, 1) : -1;
}

bool CInetStream::SetPos(std::int64_t position) {
    if (!m_resource) return false;
    m_functions.setPosition(m_resource, position, 0);
    return true;
}

std::uint64_t CInetStream::Read(unsigned char* to, std::uint64_t count) {
    if (!m_resource) return 0;
    // The plug-in's result is a signed 32-bit count: of 3000000000 bytes wanted it is asked for
    // 2147483647, and the caller gets a short read.
    const auto wanted = std::min<std::uint64_t>(count, std::numeric_limits<std::int32_t>::max());
    const std::int32_t got = m_functions.read(m_resource, to, static_cast<std::uint32_t>(wanted));
    // The caller sees 0 bytes, as at the end; the mark tells the two apart.
    if (got < 0) SetFailed();
    return std::clamp<std::int64_t>(got, 0, static_cast<std::int64_t>(wanted));
}

} // namespace BSE
