// Copies of stored images: the data as they are, the tags as numbers.
#include "common/checked.h"
#include "imaging/tiff/document.h"

#include <algorithm>
#include <array>

namespace TIFF {
namespace {

// What these point at isn't copied: free space, Exif, GPS and interoperability directories.
constexpr std::array<std::uint16_t, 6> kPointers = {kSubIFDs, 288, 289, 34665, 34853, 40965};

// What describes the stored data.
constexpr std::array<std::uint16_t, 25> kDataTags = {kImageWidth,
                                                     kImageLength,
                                                     kBitsPerSample,
                                                     kCompression,
                                                     kPhotometricInterpretation,
                                                     kFillOrder,
                                                     kStripOffsets,
                                                     kSamplesPerPixel,
                                                     kRowsPerStrip,
                                                     kStripByteCounts,
                                                     kPlanarConfiguration,
                                                     kT4Options,
                                                     kT6Options,
                                                     kPredictor,
                                                     kTileWidth,
                                                     kTileLength,
                                                     kTileOffsets,
                                                     kTileByteCounts,
                                                     kJPEGTables,
                                                     kJPEGQTables,
                                                     kJPEGDCTables,
                                                     kJPEGACTables,
                                                     kJPEGInterchangeFormat,
                                                     kJPEGInterchangeFormatLength,
                                                     kJPEGRestartInterval};

bool Contains(std::span<const std::uint16_t> tags, std::uint16_t tag) {
    return std::find(tags.begin(), tags.end(), tag) != tags.end();
}

// Values go from the file's byte order to the low byte first.
void SwapValues(std::vector<std::uint8_t>& bytes, Type type) {
    // A rational is two numbers of 4 bytes, each turned by itself. Turning all 8 at once would
    // also swap numerator and denominator.
    const bool isPair = type == Type::Rational || type == Type::SRational;
    const std::size_t size = isPair ? 4 : GetTypeSize(type);
    for (std::size_t i = 0; i + size <= bytes.size(); i += size)
        std::reverse(bytes.begin() + static_cast<std::ptrdiff_t>(i),
                     bytes.begin() + static_cast<std::ptrdiff_t>(i + size));
}

// Without decoding, samples of several bytes would keep the wrong order.
bool NeedsNewData(const CImage& image) {
    // Single bytes and packed smaller samples have no byte order, and little-endian data already
    // match what is written. JPEG 2000 is exempt because its code stream doesn't follow the byte
    // order of the TIFF file.
    if (!image.GetDocument().GetInput().IsBigEndian() || image.format.bitsPerSample <= 8) return false;
    return image.format.compression != Compression::JPEG2000;
}

} // namespace

// Takes one of two ways. Images without a place in a file, old JPEG and samples in the wrong byte
// order go through CopyFrom and Write, which make new data tags. The others have their blocks and
// tags copied as they are.
bool CImage::WriteCopy(CImage& source, std::int32_t pageNumber, Compression oldJPEG) {
    if (m_offset != 0) return true;
    if (!m_document.GetOutput()) return false;
    const bool isOldJPEG = source.format.compression == Compression::OldJPEG;
    const bool isInFile = source.m_offset != 0;
    if (!isInFile || isOldJPEG || NeedsNewData(source)) {
        // An image in a file has a directory to copy from, here without the tags that describe the
        // data. For others only XMP and the colour profile can be asked for.
        if (isInFile)
            CopyTags(source, false);
        else if (!CopyMetadata(source))
            return false;
        if (!CopyFrom(source, NeedsNewData(source) ? Data::Samples : Data::Encoded)) return false;
        // This and the next lines must follow CopyFrom, which takes over the source's compression
        // but keeps this image's own page number and position.
        if (isOldJPEG) format.compression = oldJPEG;
        format.pageNumber = source.format.pageNumber >= 0 ? pageNumber : -1;
        format.positionX = source.format.positionX;
        format.positionY = source.format.positionY;
        return Write();
    }
    CopyTags(source, true);
    // Comes after CopyTags, which has brought along the source's own page number. A source without
    // one gets none here either.
    if (source.format.pageNumber >= 0)
        m_tags.AddNumbers(kPageNumber, Type::Short, std::array{static_cast<std::uint32_t>(pageNumber), 0u});
    // The blocks go first, because CopyBlocks adds the tags with their new offsets that the
    // directory must contain.
    return CopyBlocks(source) && WriteDirectory();
}

bool CImage::CopyMetadata(CImage& source) {
    const BSE::CByteStreamPtr xmp = source.GetXMP(), profile = source.GetICCProfile();
    // Missing metadata are no error; only a failed write is.
    return (!xmp || SetXMP(xmp)) && (!profile || SetICCProfile(profile));
}

bool CImage::CopyBlocks(const CImage& source) {
    BSE::CBufferedOutputStream& output = *m_document.GetOutput();
    const CFileReader& input = source.m_document.GetInput();
    std::vector<std::uint32_t> offsets, lengths;
    std::uint64_t total = 0;
    for (const CStorage::Block& block : source.m_storage.blocks) {
        // Blocks that share their bytes could make a small file grow without end.
        total += block.length;
        const auto position = AlignOutput(output);
        // The sum is compared with the whole input: in a file of 1000 bytes, two blocks of 600
        // fail at the second, as they must overlap. Blocks written before a failure stay in the
        // output, but no directory is written for them.
        if (!position || !input.Contains(block.offset, block.length) || total > input.GetLength())
            return false;
        const BSE::CByteStreamPtr data = input.OpenWindow(block.offset, block.length);
        if (!output.CopyFrom(data.Get(), block.length)) return false;
        offsets.push_back(*position);
        // Nothing is lost in the cast, since ReadBlocks fills the lengths from 32-bit numbers.
        lengths.push_back(static_cast<std::uint32_t>(block.length));
    }
    const bool isTiled = source.m_storage.IsTiled();
    // Goes by the storage and not by the source's tags, so tiles that were listed as strips get
    // proper tile tags.
    m_tags.AddNumbers(isTiled ? kTileOffsets : kStripOffsets, Type::Long, offsets);
    m_tags.AddNumbers(isTiled ? kTileByteCounts : kStripByteCounts, Type::Long, lengths);
    return true;
}

void CImage::CopyTags(const CImage& source, bool isDataCopied) {
    CFileReader& input = source.m_document.GetInput();
    for (const auto& [tag, entry] : source.m_dictionary.GetEntries()) {
        const bool isPlace =
            tag == kStripOffsets || tag == kStripByteCounts || tag == kTileOffsets || tag == kTileByteCounts;
        // Offsets of the source mean nothing in the new file; CopyBlocks adds new ones for the
        // data.
        if (isPlace || entry.type == Type::IFD || Contains(kPointers, tag)) continue;
        if (!isDataCopied && Contains(kDataTags, tag)) continue;
        // Checked before memory is reserved, because the count comes from the file and could claim
        // any size. A tag that can't be read is left out and the copy goes on.
        if (!input.Contains(entry.position, entry.GetSize())) continue;
        std::vector<std::uint8_t> bytes(entry.GetSize());
        if (!input.Read(entry.position, bytes)) continue;
        if (input.IsBigEndian()) SwapValues(bytes, entry.type);
        m_tags.AddBytes(tag, entry.type, entry.count, std::move(bytes));
    }
}

} // namespace TIFF
