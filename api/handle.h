// What stands behind a host's handle: one optimizer with its documents, and the code of the last report.
#pragma once

#include "api/include/kalvex.h"
#include "base/errorhandlers.h"
#include "optimizer/optimizer.h"

#include <map>
#include <string>
#include <string_view>
#include <type_traits>

// The bytes of a document where hosts read them. The storage stays until the object dies.
class CHostBuffer {
public:
    CHostBuffer() = default;
    ~CHostBuffer();
    CHostBuffer(const CHostBuffer&) = delete;
    CHostBuffer& operator=(const CHostBuffer&) = delete;

    // Throws, and holds nothing, when there isn't enough memory.
    void Read(BSE::IByteStream& stream);
    [[nodiscard]] const CByteBuffer* GetRecord() const { return &m_record; }

private:
    CByteBuffer m_record{};
};

// Used by one thread at a time. Its operations may throw: only Call lets a host near them.
struct CAPIHandle final : BSE::CAPIErrorHandler {
public:
    CAPIHandle() : m_optimizer(this) { SetReportLevel(BSE::ReportLevel::RecordOnly); }

    [[nodiscard]] PDF::COptimizer& GetOptimizer() { return m_optimizer; }
    [[nodiscard]] PDF::COptions& GetOptions() { return m_optimizer.GetOptions(); }

    // Null stands for what couldn't be opened.
    bool Open(const BSE::CByteStreamPtr& stream, const PDF::CTextString& password);
    bool Close();
    bool SaveAs(std::u16string_view path, const PDF::CProtection& protection);
    bool SaveInMemory();
    [[nodiscard]] const CByteBuffer* TakeDocument();

    // Null when nothing was reported. Valid until the next call.
    [[nodiscard]] const char* DescribeLastReport();
    void ReportException() noexcept;

private:
    // Nothing passes the level, and everything may have to be described.
    void Drop(BSE::CErrorPtr error) override;
    void ForgetReports();

    PDF::COptimizer m_optimizer;
    BSE::CByteStreamPtr m_savedDocument; // until the host fetches it
    CHostBuffer m_buffer;
    // The first of each code, errors included. A save that succeeds may have more to tell than its last code.
    std::map<std::uint32_t, BSE::CErrorPtr> m_warnings;
    bool m_hasSaved = false;
    std::string m_description;
};

// Runs an operation for a host. Whatever is thrown ends here, as a code on the handle and an answer of 0.
template <typename Operation>
auto Call(CAPIHandle* handle, Operation operation) noexcept -> std::invoke_result_t<Operation, CAPIHandle&> {
    if (!handle) return {};
    try {
        return operation(*handle);
    } catch (...) {
        handle->ReportException();
        return {};
    }
}
