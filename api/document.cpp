// The functions of a handle that open, close and save documents.
#include "api/handle.h"
#include "api/text.h"
#include "base/errorcodes.h"
#include "base/net/inputstream.h"
#include "base/streams/memory.h"

#include <cstdint>
#include <span>

namespace {

// Keeps the first error: what follows from it says less.
class CCause final : public BSE::CErrorHandler {
public:
    // Null when all went well.
    [[nodiscard]] BSE::CErrorPtr Take();

protected:
    void Handle(BSE::CErrorPtr error) override {
        if (!m_error) m_error = std::move(error);
    }

private:
    BSE::CErrorPtr m_error;
};

BSE::CErrorPtr CCause::Take() {
    const auto* const status =
        m_error && m_error->GetCode() == BSE_E_HTTP_RESP ? m_error->GetProperties().Find("code") : nullptr;
    // The server was willing, but sent no data or didn't say how many.
    if (status && status->GetInt() / 100 == 2) return std::make_unique<BSE::CError>(BSE_E_STREAM_LENGTH);
    return std::move(m_error);
}

template <typename Character>
bool Open(CAPIHandle* handle, const Character* path, const Character* password) {
    return Call(handle, [&](CAPIHandle& api) {
        // The document that was open lets go of its file before the next one is opened.
        api.Close();
        const std::u16string name = GetPath(path);
        // Without a name the stream would be the standard input.
        if (name.empty()) return api.Open(nullptr, GetPassword(password));
        CCause cause;
        const BSE::CByteStreamPtr stream = BSE::OpenInputStream(name, &cause);
        if (api.Open(stream, GetPassword(password))) return true;
        // Of files there is nothing to tell but that they couldn't be opened.
        if (name.starts_with(u"http:") && !stream.IsValid())
            if (BSE::CErrorPtr error = cause.Take()) api.Report(std::move(error));
        return false;
    });
}

template <typename Character>
bool OpenMem(CAPIHandle* handle, const void* data, std::uint64_t length, const Character* password) {
    return Call(handle, [&](CAPIHandle& api) {
        api.Close();
        BSE::CByteStreamPtr stream;
        // No buffer is larger; a host that couldn't tell the length of a file gives -1.
        if (data && length <= PTRDIFF_MAX)
            stream = BSE::MakeObject<BSE::CMemoryStream>(
                std::span(static_cast<const unsigned char*>(data), length));
        return api.Open(stream, GetPassword(password));
    });
}

template <typename Character>
bool SaveAs(CAPIHandle* handle, const Character* path, const Character* userPassword,
            const Character* ownerPassword, std::int32_t permissions) {
    return Call(handle, [&](CAPIHandle& api) {
        PDF::CProtection protection;
        protection.userPassword = GetPassword(userPassword);
        protection.ownerPassword = GetPassword(ownerPassword);
        protection.permissions = static_cast<std::uint32_t>(permissions);
        return api.SaveAs(GetPath(path), protection);
    });
}

} // namespace

KalvexHandle KalvexCreateObject() {
    try {
        return new CAPIHandle;
    } catch (...) {
        return nullptr;
    }
}

void KalvexDestroyObject(KalvexHandle handle) {
    delete handle;
}

KalvexBOOL KalvexOpenW(KalvexHandle handle, const char16_t* path, const char16_t* password) {
    return Open(handle, path, password);
}

KalvexBOOL KalvexOpenA(KalvexHandle handle, const char* path, const char* password) {
    return Open(handle, path, password);
}

KalvexBOOL KalvexOpenMemW(KalvexHandle handle, const void* data, uint64_t length, const char16_t* password) {
    return OpenMem(handle, data, length, password);
}

KalvexBOOL KalvexOpenMemA(KalvexHandle handle, const void* data, uint64_t length, const char* password) {
    return OpenMem(handle, data, length, password);
}

KalvexBOOL KalvexClose(KalvexHandle handle) {
    return Call(handle, [](CAPIHandle& api) { return api.Close(); });
}

int32_t KalvexGetPageCount(KalvexHandle handle) {
    return Call(handle, [](CAPIHandle& api) { return api.GetOptimizer().GetInput().GetPageCount(); });
}

KalvexBOOL KalvexSaveAsW(KalvexHandle handle, const char16_t* path, const char16_t* userPassword,
                         const char16_t* ownerPassword, int32_t permissions) {
    return SaveAs(handle, path, userPassword, ownerPassword, permissions);
}

KalvexBOOL KalvexSaveAsA(KalvexHandle handle, const char* path, const char* userPassword,
                         const char* ownerPassword, int32_t permissions) {
    return SaveAs(handle, path, userPassword, ownerPassword, permissions);
}

KalvexBOOL KalvexSaveInMemory(KalvexHandle handle) {
    return Call(handle, [](CAPIHandle& api) { return api.SaveInMemory(); });
}

const CByteBuffer* KalvexGetPdf(KalvexHandle handle) {
    return Call(handle, [](CAPIHandle& api) { return api.TakeDocument(); });
}

uint32_t KalvexGetErrorCode(KalvexHandle handle) {
    return handle ? handle->GetLastCode() : std::uint32_t{PDF_E_FATAL};
}

const char* KalvexGetErrorTextA(KalvexHandle handle) {
    return Call(handle, [](CAPIHandle& api) { return api.DescribeLastReport(); });
}
