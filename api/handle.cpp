/*
 * Opens, saves and hands out documents for a host's handle and keeps what was reported meanwhile.
 * Opening, closing, saving and fetching each forget the earlier reports first; new ones pass
 * through Drop, and DescribeLastReport puts them into words. SaveInMemory leaves its stream in
 * m_savedDocument, from which TakeDocument fills the buffer that the host reads.
 */
#include "api/handle.h"

#include "base/streams/memory.h"
#include "base/streams/outputfile.h"
#include "base/unicode.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <new>

namespace {

// In one line, whatever a document has put into the properties.
std::string Describe(BSE::IError& error) {
    std::u16string text = error.GetMessage(); // marks the properties that it shows
    for (const auto& property : error.GetProperties().GetAll())
        if (!property.used) text += u" " + BSE::ToUtf16(property.name) + u": " + property.GetText() + u".";
    // DescribeLastReport separates its entries by line feeds, so one inside a text would look like
    // a new entry.
    std::ranges::replace(text, u'\n', u' ');
    return BSE::ToUtf8(text);
}

} // namespace

CHostBuffer::~CHostBuffer() {
    std::free(m_record.data);
}

void CHostBuffer::Read(BSE::IByteStream& stream) {
    m_record.size = 0;
    const std::int64_t length = stream.GetLength();
    if (length <= 0 || !stream.Rewind()) return;
    const auto needed = static_cast<std::uint64_t>(length);
    // The buffer only grows. Its old bytes aren't needed, so it is freed and allocated anew; when
    // that fails, the capacity has to be 0, or a later Read would write to null.
    if (needed > m_record.capacity) {
        std::free(m_record.data);
        m_record.data = static_cast<unsigned char*>(std::malloc(needed));
        m_record.capacity = m_record.data ? needed : 0;
        if (!m_record.data) throw std::bad_alloc();
    }
    m_record.size = stream.ReadAll(m_record.data, needed);
}

bool CAPIHandle::Open(const BSE::CByteStreamPtr& stream, const PDF::CTextString& password) {
    ForgetReports();
    return m_optimizer.Open(stream, password);
}

bool CAPIHandle::Close() {
    ForgetReports();
    return m_optimizer.Close();
}

bool CAPIHandle::SaveAs(std::u16string_view path, const PDF::CProtection& protection) {
    ForgetReports();
    m_savedDocument.Reset();
    if (!m_optimizer.GetInput().IsOpen() || !m_optimizer.CanProtect(protection)) return false;
    BSE::COutputFile file(path);
    if (file.IsValid() && !m_optimizer.SaveAs(file.GetStream(), protection)) {
        // An error that the optimizer has already recorded says more than the file's, which would
        // replace it as the last code.
        const bool isExplained = BSE::GetSeverity(GetLastCode()) == BSE::Severity::Error;
        if (!isExplained && file.GetStream()->HasFailed())
            BSE::ReportUnwrittenFile(this, file.GetErrorCode());
        return false;
    }
    m_hasSaved = file.IsValid() && file.Commit();
    if (!m_hasSaved) BSE::ReportUnwrittenFile(this, file.GetErrorCode());
    return m_hasSaved;
}

bool CAPIHandle::SaveInMemory() {
    ForgetReports();
    m_savedDocument.Reset();
    const auto stream = BSE::MakeObject<BSE::CMemoryStream>();
    // Assigned after the save, because each report during it makes Drop set the flag to false.
    m_hasSaved = m_optimizer.SaveAs(stream, {});
    if (m_hasSaved) m_savedDocument = stream;
    return m_hasSaved;
}

const CByteBuffer* CAPIHandle::TakeDocument() {
    ForgetReports();
    if (!m_savedDocument) return nullptr;
    m_buffer.Read(*m_savedDocument);
    // Released only after the copy: if Read throws, the document is still waiting.
    m_savedDocument.Reset();
    return m_buffer.GetRecord();
}

const char* CAPIHandle::DescribeLastReport() {
    BSE::IError* const last = GetLastCode() != 0 ? GetLastError() : nullptr;
    if (!last) return nullptr;
    m_description = Describe(*last);
    for (const auto& [code, warning] : m_warnings) {
        if (!m_hasSaved || code == last->GetCode()) continue;
        // Room for exactly 12 characters and the final null; a code of 32 bits never needs more
        // than eight digits.
        char start[sizeof "\n0x12345678 "];
        std::snprintf(start, sizeof start, "\n0x%08X ", code);
        m_description += start + Describe(*warning);
    }
    return m_description.c_str();
}

void CAPIHandle::Drop(BSE::CErrorPtr error) {
    // Read first, as the error is moved away in the next step.
    const std::uint32_t code = error->GetCode();
    Handle(std::move(error));
    m_hasSaved = false; // a list, for instance, reports without forgetting first
    if (GetLastError()->GetSeverity() != BSE::Severity::Information && !m_warnings.contains(code))
        m_warnings.emplace(code, GetLastError()->Clone());
}

// Leaves m_savedDocument alone, so a document can still be fetched after Close.
void CAPIHandle::ForgetReports() {
    ClearRecord();
    m_warnings.clear();
    m_hasSaved = false;
}

void CAPIHandle::ReportException() noexcept {
    try {
        Report(BSE::ErrorFromException(std::current_exception()));
    } catch (...) {
        // Not even an error object could be made; the answer of the call has to do.
    }
}
