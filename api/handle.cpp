#include "api/handle.h"

#include "base/errorcodes.h"
#include "base/streams/memory.h"
#include "base/streams/outputfile.h"
#include "base/unicode.h"

#include <cstdlib>
#include <new>

CHostBuffer::~CHostBuffer() {
    std::free(m_record.data);
}

void CHostBuffer::Read(BSE::IByteStream& stream) {
    m_record.size = 0;
    const std::int64_t length = stream.GetLength();
    if (length <= 0 || !stream.Rewind()) return;
    const auto needed = static_cast<std::uint64_t>(length);
    if (needed > m_record.capacity) {
        std::free(m_record.data);
        m_record.data = static_cast<unsigned char*>(std::malloc(needed));
        m_record.capacity = m_record.data ? needed : 0;
        if (!m_record.data) throw std::bad_alloc();
    }
    m_record.size = stream.ReadAll(m_record.data, needed);
}

bool CAPIHandle::Open(const BSE::CByteStreamPtr& stream, const PDF::CTextString& password) {
    ClearRecord();
    return m_optimizer.Open(stream, password);
}

bool CAPIHandle::Close() {
    ClearRecord();
    return m_optimizer.Close();
}

bool CAPIHandle::SaveAs(std::u16string_view path, const PDF::CProtection& protection) {
    ClearRecord();
    m_savedDocument.Reset();
    if (!m_optimizer.GetInput().IsOpen() || !m_optimizer.CanProtect(protection)) return false;
    BSE::COutputFile file(path);
    if (file.IsValid() && !m_optimizer.SaveAs(file.GetStream(), protection)) {
        const bool isExplained = GetLastCode() >> 31;
        if (!isExplained && file.GetStream()->HasFailed()) BSE::ReportError(this, PDF_E_FILECREATE);
        return false;
    }
    if (file.IsValid() && file.Commit()) return true;
    BSE::ReportError(this, PDF_E_FILECREATE);
    return false;
}

bool CAPIHandle::SaveInMemory() {
    ClearRecord();
    m_savedDocument.Reset();
    const auto stream = BSE::MakeObject<BSE::CMemoryStream>();
    if (!m_optimizer.SaveAs(stream, {})) return false;
    m_savedDocument = stream;
    return true;
}

const CByteBuffer* CAPIHandle::TakeDocument() {
    ClearRecord();
    if (!m_savedDocument) return nullptr;
    m_buffer.Read(*m_savedDocument);
    m_savedDocument.Reset();
    return m_buffer.GetRecord();
}

const char* CAPIHandle::DescribeLastReport() {
    BSE::IError* const error = GetLastCode() != 0 ? GetLastError() : nullptr;
    if (!error) return nullptr;
    std::u16string text = error->GetMessage(); // marks the properties that it shows
    for (const auto& property : error->GetProperties().GetAll())
        if (!property.used) text += u" " + BSE::ToUtf16(property.name) + u": " + property.GetText() + u".";
    m_description = BSE::ToUtf8(text);
    return m_description.c_str();
}

void CAPIHandle::ReportException() noexcept {
    try {
        Report(BSE::ErrorFromException(std::current_exception()));
    } catch (...) {
        // Not even an error object could be made; the answer of the call has to do.
    }
}
