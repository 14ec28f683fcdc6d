/*
 * Opens a TIFF stream for reading or writing and keeps the chain of its pages. For reading, the
 * header gives the byte order and the first directory, and FindPage follows the links only as far
 * as a caller needs. For writing, the header starts with an empty link, and LinkPage fills in the
 * link of the page before. Whether m_output is set tells the two modes apart.
 */
#include "imaging/tiff/document.h"

#include <array>

namespace TIFF {
namespace {

// Both bytes of each mark are equal, so it reads the same before the byte order is known.
constexpr std::uint16_t kLittleEndian = 0x4949, kBigEndian = 0x4D4D;
constexpr std::uint16_t kVersion = 42;
constexpr std::uint64_t kHeaderSize = 8;

} // namespace

CDocument::CDocument(BSE::CByteStreamPtr file, Mode mode, BSE::IErrorContext* context)
    : m_input(mode == Mode::Read ? file : nullptr), m_context(context) {
    if (!file.IsValid()) return;
    if (mode == Mode::Read) {
        OpenInput();
        return;
    }
    m_output = BSE::MakeObject<BSE::CBufferedOutputStream>(std::move(file), BSE::ByteOrder::Little);
    m_output->WriteUInt16(kLittleEndian);
    m_output->WriteUInt16(kVersion);
    // The link to the first page, at position 4 where m_linkPosition starts. LinkPage fills it in.
    m_output->WriteInt32(0);
}

bool CDocument::OpenInput() {
    std::array<std::uint8_t, kHeaderSize> header;
    if (!m_input.Read(0, header)) return false;
    const std::uint16_t order = m_input.GetShort(header.data());
    if (order != kLittleEndian && order != kBigEndian) return false;
    m_input.SetBigEndian(order == kBigEndian);
    if (m_input.GetShort(&header[2]) != kVersion) return false;
    m_next = m_input.GetLong(&header[4]);
    return FindPage(1);
}

bool CDocument::IsValid() const {
    return m_output ? m_output->IsValid() : !m_pages.empty();
}

bool CDocument::FindPage(std::uint32_t number) {
    while (m_pages.size() < number && m_next != 0) {
        // Cleared first, so that a failure below ends the chain for good. An offset seen before
        // does the same: 8, 200, 8 gives two pages.
        const std::uint64_t offset = std::exchange(m_next, 0);
        CDictionary directory;
        if (!m_known.insert(offset).second || !directory.Read(m_input, offset, nullptr)) return false;
        m_pages.push_back(offset);
        m_next = directory.GetNextOffset();
    }
    return number > 0 && number <= m_pages.size();
}

std::uint32_t CDocument::GetPageCount() {
    FindPage(UINT32_MAX);
    return static_cast<std::uint32_t>(m_pages.size());
}

BSE::CObjectPtr<CPage> CDocument::GetPage(std::uint32_t number) {
    if (m_output || !FindPage(number)) return nullptr;
    auto page = BSE::MakeObject<CPage>(*this);
    if (!page->ReadIFD(m_pages[number - 1])) return nullptr;
    return page;
}

BSE::CObjectPtr<CPage> CDocument::CreatePage() {
    return BSE::MakeObject<CPage>(*this);
}

bool CDocument::LinkPage(std::uint32_t offset, std::uint32_t linkPosition) {
    if (!m_output) return false;
    const std::int64_t end = m_output->GetPos();
    // With a first page at 5000 whose link is at 5122, 5000 goes to position 4, and the second
    // page's offset will go to 5122. Output then continues at the old end.
    if (!m_output->SetPos(m_linkPosition) || !m_output->WriteInt32(offset) || !m_output->SetPos(end))
        return false;
    m_linkPosition = linkPosition;
    m_pages.push_back(offset);
    return true;
}

} // namespace TIFF
