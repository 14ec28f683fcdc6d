/*
 * Reads and writes JBIG2 files of one or more bilevel pages. For reading, a decode filter on the
 * input tells the number of pages, and a new one decodes each page asked for. For writing, each
 * image goes through an encode filter of its own into a memory stream, which is then opened as a
 * document of one page; the first such document is kept and takes in the later pages. The class
 * sends nothing to the output before OnFinishFile, which exports that document.
 */
#include "base/filters/jbig2.h"
#include "base/streams/memory.h"
#include "codecs/jbig2/jb2.h"
#include "imaging/codecs/formats.h"

#include <cstdlib>

namespace PDF {
namespace {

constexpr std::array<unsigned char, 8> kSignature = {0x97, 'J', 'B', '2', 0x0D, 0x0A, 0x1A, 0x0A};

// Each page is coded by itself; the file is put together from them at the end.
class CCodecJBIG2 final : public CCodec {
public:
    using CCodec::CCodec;
    // Called here because the base class's destructor can no longer reach this override; without
    // it the library's document would stay open.
    ~CCodecJBIG2() override { OnClose(); }

    [[nodiscard]] std::string_view GetName() const override { return "JBIG2"; }

private:
    bool OnOpenRead() override;
    BSE::CByteStreamPtr OnReadImage(std::uint32_t number) override;
    bool OnStartImage() override;
    bool OnWriteRow(const unsigned char* row) override { return m_encoder->WriteAll(row, GetRowSize()); }
    bool OnEndImage() override;
    bool OnFinishFile() override;
    [[nodiscard]] bool HoldsManyImages() const override { return true; }
    void OnClose() override;

    using CPage = BSE::CObjectPtr<BSE::CMemoryStream>;
    static JB2_Document_Handle* OpenPage(const CPage& page);

    BSE::CObjectPtr<BSE::CJBIG2EncodeFilter> m_encoder;
    CPage m_page;
    CPage m_firstPage;                         // which the document goes on reading
    JB2_Document_Handle* m_document = nullptr; // all pages so far
};

bool CCodecJBIG2::OnOpenRead() {
    std::array<unsigned char, kSignature.size()> start{};
    if (m_input->ReadAll(start.data(), start.size()) < start.size() || start != kSignature) return false;
    BSE::CJBIG2Parameters parameters;
    // Made only to have the page count filled in. Unlike the filter in OnReadImage, it gets no
    // error context.
    const auto decoder = BSE::MakeObject<BSE::CJBIG2DecodeFilter>(m_input, &parameters, nullptr);
    m_imageCount = parameters.PageCount;
    return m_imageCount > 0;
}

BSE::CByteStreamPtr CCodecJBIG2::OnReadImage(std::uint32_t number) {
    BSE::CJBIG2Parameters parameters;
    parameters.Page = number;
    auto decoder = BSE::MakeObject<BSE::CJBIG2DecodeFilter>(m_input, &parameters, m_context);
    image.width = parameters.Width;
    image.height = parameters.Height;
    image.components = image.bitsPerComponent = 1;
    image.colorModel = eCodecGray;
    image.resolutionX = parameters.XResolution;
    image.resolutionY = parameters.YResolution;
    if (!decoder->IsValid()) return nullptr;
    return decoder;
}

bool CCodecJBIG2::OnStartImage() {
    // Pages hold one bit per pixel, so other images are refused before an encoder is made.
    if (image.colorModel != eCodecGray || image.bitsPerComponent != 1) return false;
    BSE::CJBIG2Parameters parameters;
    parameters.Width = image.width;
    parameters.Height = image.height;
    parameters.XResolution = image.resolutionX;
    parameters.YResolution = image.resolutionY;
    m_page = BSE::MakeObject<BSE::CMemoryStream>();
    m_encoder = BSE::MakeObject<BSE::CJBIG2EncodeFilter>(m_page, parameters, m_context);
    return m_encoder->IsValid();
}

bool CCodecJBIG2::OnEndImage() {
    // The encoder has to be finished first, since OpenPage reads what it has put into m_page.
    if (!m_encoder->Finish()) return false;
    JB2_Document_Handle* page = OpenPage(m_page);
    if (!page) return false;
    // The first page's document becomes that of the whole file. Its stream must be kept in
    // m_firstPage, because the library holds a bare pointer to it and the next image replaces
    // m_page.
    if (!m_document) {
        m_document = page;
        m_firstPage = m_page;
        return true;
    }
    const std::int32_t result = JB2_Document_Insert_Page(m_document, GetImageCount(), page, 0);
    // A later page's document is closed whether or not the insertion worked. Its stream is still
    // held by m_page at this point.
    JB2_Document_End(&page);
    return result >= 0;
}

// The handle reads from the stream through a pointer that owns nothing: whoever calls this must
// keep the stream as long as the handle is open. Gives null on failure.
JB2_Document_Handle* CCodecJBIG2::OpenPage(const CPage& page) {
    const auto allocate = [](std::uint32_t size, void*) { return std::malloc(size); };
    const auto release = [](void* block, void*) -> std::int32_t {
        std::free(block);
        return JB2_SUCCESS;
    };
    const auto read = [](void* to, std::uint32_t offset, std::uint32_t count, void* page) noexcept {
        auto* from = static_cast<BSE::CMemoryStream*>(page);
        // The library asks by offset, so the position is set for each call. One that can't be
        // reached counts as 0 bytes read.
        const bool isThere = from->SetPos(offset);
        return isThere ? static_cast<std::uint32_t>(from->ReadAll(static_cast<unsigned char*>(to), count))
                       : 0;
    };
    JB2_Document_Handle* document = nullptr;
    if (JB2_Document_Start(&document, allocate, nullptr, release, nullptr, read, page.Get(), nullptr,
                           nullptr) >= 0)
        return document;
    // A failed start may have left a handle behind, which is closed here.
    if (document) JB2_Document_End(&document);
    return nullptr;
}

bool CCodecJBIG2::OnFinishFile() {
    const auto write = [](const void* from, std::uint32_t, std::uint32_t count,
                          void* output) noexcept -> std::uint32_t {
        auto* to = static_cast<BSE::CBufferedOutputStream*>(output);
        // A write that fails counts as 0 bytes, which tells the library that the output is broken.
        return to->WriteAll(static_cast<const unsigned char*>(from), count) ? count : 0;
    };
    return JB2_Document_Export_Document(m_document, write, m_output.Get(), cJB2_Export_Format_File) >= 0;
}

void CCodecJBIG2::OnClose() {
    // The document goes before the streams, since it still refers to the first one.
    if (m_document) JB2_Document_End(&m_document);
    m_encoder.Reset();
    m_page.Reset();
    m_firstPage.Reset();
}

} // namespace

CCodecPtr CreateJBIG2Codec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecJBIG2>(context);
}

} // namespace PDF
