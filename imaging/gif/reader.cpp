/*
 * Decodes the images of a GIF in file order and draws each onto one canvas of palette indexes.
 * Open comes first: it reads the header, then runs over the blocks without decoding pixels, to
 * count the images and find the canvas size. ReadImage goes on from the last image drawn, or back
 * to m_start. What an extension says waits in m_next until its image is drawn, then moves to
 * m_shown, which tells the image after it whether to erase that area.
 */
#include "imaging/gif/reader.h"

#include "base/filters/flate.h"
#include "base/filters/rows.h"
#include "base/streams/memory.h"
#include "common/byteorder.h"
#include "imaging/gif/lzw.h"

#include <algorithm>
#include <string_view>

namespace GIF {
namespace {

constexpr int kExtension = 0x21, kImage = 0x2C;
constexpr int kGraphicControl = 0xF9;
constexpr int kHasPalette = 0x80, kIsInterlaced = 0x40;
constexpr int kEraseAfterwards = 2; // a disposal method

std::uint32_t LoadShort(const std::uint8_t* from) {
    return common::LoadLittleEndian<std::uint16_t>(from);
}

} // namespace

bool CReader::Open(BSE::CBufferedInputStream& input) {
    *this = {};
    m_input = &input;
    return ReadHeader() && CountImages();
}

bool CReader::ReadHeader() {
    std::array<std::uint8_t, 13> header;
    if (m_input->ReadAll(header.data(), header.size()) < header.size()) return false;
    const std::string_view signature(reinterpret_cast<const char*>(header.data()), 6);
    m_isDeflated = signature == "JIF99a";
    if (!m_isDeflated && signature != "GIF87a" && signature != "GIF89a") return false;
    m_width = LoadShort(&header[6]);
    m_height = LoadShort(&header[8]);
    // The palette follows these 13 bytes directly, so nothing may be read in between.
    return ReadPalette(header[10], m_globalPalette);
}

bool CReader::ReadPalette(int flags, std::vector<std::uint8_t>& palette) {
    // Leaving `palette` untouched is what lets ReadDescriptor fall back to the global one.
    if (!(flags & kHasPalette)) return true;
    // The low three bits n stand for 2^(n+1) entries of 3 bytes: 0 gives 6 bytes, 7 gives 768.
    palette.resize(std::size_t{3} << ((flags & 7) + 1));
    return m_input->ReadAll(palette.data(), palette.size()) == palette.size();
}

// Images may reach beyond the screen that the header describes: it grows.
bool CReader::CountImages() {
    m_start = m_input->GetPos();
    CArea area;
    while (FindImage() && ReadDescriptor(area)) {
        ++m_imageCount;
        // An image at left 10 with width 100 widens a screen of 80 to 110. Erase and Draw index
        // the canvas unchecked and rely on this.
        m_width = std::max(m_width, area.left + area.width);
        m_height = std::max(m_height, area.top + area.height);
        m_input->ReadByte(); // the size of the first code
        if (!CBlockReader(*m_input).Skip()) break;
    }
    return m_imageCount > 0 && m_width > 0 && m_height > 0 &&
           std::uint64_t{m_width} * m_height <= BSE::ComputeMemoryLimit(m_input->GetLength());
}

bool CReader::ReadImage(std::uint32_t number) {
    // The canvas can't be taken back to an earlier state. After image 3, a call for 5 decodes 4
    // and 5, but a call for 3 or less starts over.
    if (number <= m_imagesRead || m_canvas.empty()) {
        if (!m_input->SetPos(m_start)) return false;
        m_imagesRead = 0;
        m_canvas.clear();
        m_shown = m_next = {};
    }
    for (; m_imagesRead < number; ++m_imagesRead) {
        if (ReadNextImage()) continue;
        // The input may stand inside a damaged image now. An empty canvas makes the next call
        // start from m_start.
        m_canvas.clear();
        return false;
    }
    return true;
}

bool CReader::ReadNextImage() {
    CArea area;
    std::vector<std::uint8_t> pixels;
    if (!FindImage() || !ReadDescriptor(area) || !ReadPixels(area, pixels)) return false;
    const auto nothing = static_cast<std::uint8_t>(std::max(m_next.transparentIndex, 0));
    if (m_canvas.empty()) m_canvas.assign(std::size_t{m_width} * m_height, nothing);
    // This concerns the image before, so it must come before m_shown and m_shownArea are replaced.
    // Draw in turn needs the new m_shown.
    if (m_shown.isErased) Erase(m_shownArea, nothing);
    m_shown = m_next;
    m_shownArea = area;
    m_next = {};
    Draw(area, pixels);
    return true;
}

bool CReader::FindImage() {
    int block = m_input->ReadByte();
    for (; block == kExtension; block = m_input->ReadByte())
        if (!ReadExtension()) return false;
    // Whatever else comes here, the trailer included, ends the search.
    return block == kImage;
}

bool CReader::ReadExtension() {
    const int label = m_input->ReadByte();
    CBlockReader blocks(*m_input);
    if (label == kGraphicControl) {
        const int flags = blocks.ReadByte();
        blocks.ReadByte(); // the delay
        blocks.ReadByte();
        const int index = blocks.ReadByte();
        // Flags of 0x09 give a transparent index (bit 0) and disposal 2 (bits 2 to 4). A block
        // that ends early leaves m_next as it was.
        if (index >= 0) m_next = {flags & 1 ? index : -1, (flags >> 2 & 7) == kEraseAfterwards};
    }
    return blocks.Skip();
}

bool CReader::ReadDescriptor(CArea& area) {
    std::array<std::uint8_t, 9> descriptor;
    if (m_input->ReadAll(descriptor.data(), descriptor.size()) < descriptor.size()) return false;
    area = {LoadShort(&descriptor[0]), LoadShort(&descriptor[2]), LoadShort(&descriptor[4]),
            LoadShort(&descriptor[6]), (descriptor[8] & kIsInterlaced) != 0};
    m_palette = m_globalPalette;
    if (!ReadPalette(descriptor[8], m_palette)) return false;
    if (m_palette.empty()) // then readers may take any
        for (int i = 0; i < 256; ++i) m_palette.insert(m_palette.end(), 3, static_cast<std::uint8_t>(i));
    return true;
}

bool CReader::ReadPixels(const CArea& area, std::vector<std::uint8_t>& pixels) {
    pixels.resize(std::size_t{area.width} * area.height);
    // The variant has this byte too, so it is consumed before the formats part.
    const int pixelBits = m_input->ReadByte();
    if (m_isDeflated) return Inflate(pixels);
    CBlockReader blocks(*m_input);
    return pixelBits >= 0 && DecodeLZW(blocks, static_cast<std::uint32_t>(pixelBits), pixels) &&
           blocks.Skip();
}

bool CReader::Inflate(std::vector<std::uint8_t>& pixels) {
    const auto data = BSE::MakeObject<BSE::CBufferStream>();
    CBlockReader blocks(*m_input);
    // The loop itself runs through the empty block, so no Skip is needed.
    for (int byte = blocks.ReadByte(); byte >= 0; byte = blocks.ReadByte())
        data->GetBuffer().push_back(static_cast<unsigned char>(byte));
    const auto decoder = BSE::MakeObject<BSE::CFlateDecodeFilter>(data, nullptr);
    return decoder->ReadAll(pixels.data(), pixels.size()) == pixels.size();
}

void CReader::Erase(const CArea& area, std::uint8_t nothing) {
    for (std::uint64_t y = 0; y < area.height; ++y)
        std::fill_n(&m_canvas[(area.top + y) * m_width + area.left], area.width, nothing);
}

void CReader::Draw(const CArea& area, const std::vector<std::uint8_t>& pixels) {
    const std::uint8_t* from = pixels.data();
    // `from` moves on through all calls: pixels are taken in stored order, whatever row they go
    // to. An index of -1 equals no byte, so then every pixel is drawn.
    const auto drawRow = [&](std::uint64_t y) {
        std::uint8_t* const to = &m_canvas[(area.top + y) * m_width + area.left];
        for (std::uint32_t x = 0; x < area.width; ++x, ++from)
            if (*from != m_shown.transparentIndex) to[x] = *from;
    };
    if (!area.isInterlaced || m_isDeflated) {
        for (std::uint64_t y = 0; y < area.height; ++y) drawRow(y);
        return;
    }
    // Ten rows come in the order 0, 8, 4, 2, 6, 1, 3, 5, 7, 9.
    constexpr std::uint64_t passes[][2] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}}; // first row and step
    for (const auto& [first, step] : passes)
        for (std::uint64_t y = first; y < area.height; y += step) drawRow(y);
}

} // namespace GIF
