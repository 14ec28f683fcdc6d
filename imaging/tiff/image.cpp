/*
 * Turns a TIFF directory into a usable image and hands out its data as streams. ReadIFD fills the
 * dictionary, then `format`, then `m_storage`, and refuses images whose claimed size the file
 * can't justify. GetSampleStream and GetEncodedStream work from these two members, so they give
 * null until blocks are known. On the writing side, SetColorModel and CopyFrom fill in `format`,
 * while SetSamples and SetEncodedData share `m_source` and a flag that tells which kind it holds.
 * `m_offset` links both sides: 0 means that the image has no place in a file yet.
 */
#include "imaging/tiff/image.h"

#include "base/filters/dct.h"
#include "base/filters/rows.h"
#include "base/streams/memory.h"
#include "common/checked.h"
#include "imaging/tiff/document.h"
#include "imaging/tiff/jpegdata.h"
#include "imaging/tiff/samplestreams.h"

#include <algorithm>
#include <utility>

namespace TIFF {
namespace {

// Limits both the list that ReadIFD takes over and the one that AddSubImage extends.
constexpr std::uint32_t kMostSubImages = 20;
constexpr std::uint32_t kMostPlanes = 36;
constexpr double kCentimetresPerInch = 2.54;
constexpr std::uint32_t kFloatingPoint = 3; // as kSampleFormat
// Of decoded samples: what any file may claim, and what each stored byte justifies.
constexpr std::uint64_t kFreeSize = std::uint64_t{4} << 30, kLargestExpansion = 4096;

bool IsBitonalCompression(Compression compression) {
    return compression == Compression::Huffman || compression == Compression::Group3 ||
           compression == Compression::Group4 || compression == Compression::JBIG2;
}

// Some writers don't tell the lengths: a block ends where the next one begins, or the file ends.
std::vector<std::uint32_t> FindLengths(const std::vector<std::uint32_t>& offsets, std::uint64_t fileLength) {
    // The sorted copy finds the neighbour, while the result keeps the order of `offsets`. Offsets
    // 8, 100 and 50 in a file of 200 bytes give the lengths 42, 100 and 50.
    std::vector<std::uint32_t> ends = offsets, lengths;
    ends.push_back(static_cast<std::uint32_t>(std::min<std::uint64_t>(fileLength, UINT32_MAX)));
    std::sort(ends.begin(), ends.end());
    for (const std::uint32_t offset : offsets) {
        // The first end that is greater, not equal: two blocks with the same offset both reach to
        // the next different one instead of getting length 0. Where nothing greater exists, the
        // length is 0.
        const auto end = std::upper_bound(ends.begin(), ends.end(), offset);
        lengths.push_back(end == ends.end() ? 0 : *end - offset);
    }
    return lengths;
}

} // namespace

std::array<std::uint8_t, 3> CImageFormat::GetPaletteColor(std::uint32_t index) const {
    // The map is three lists of equal length. With 48 values `size` is 16, and entry 5 takes red
    // from 5, green from 21 and blue from 37. An index past the end gives black.
    const std::size_t size = colorMap.size() / 3;
    if (index >= size) return {};
    const auto high = [](std::uint16_t value) { return static_cast<std::uint8_t>(value >> 8); };
    return {high(colorMap[index]), high(colorMap[size + index]), high(colorMap[2 * size + index])};
}

bool CImage::IsValid() const {
    if (format.width == 0 || format.height == 0 || GetRowSize() == 0) return false;
    const std::uint32_t bits = format.bitsPerSample, samples = format.samplesPerPixel;
    // Extra samples are part of samplesPerPixel, so RGB with one alpha channel must have exactly 3
    // + 1 = 4.
    const auto hasColors = [&](std::size_t count) { return samples == count + format.extraSamples.size(); };
    switch (format.photometric) {
    case Photometric::WhiteIsZero:
    case Photometric::BlackIsZero:
        if (!hasColors(1)) return false;
        break;
    case Photometric::RGB:
        if (!hasColors(3)) return false;
        break;
    case Photometric::Palette:
        // ReadPalette loads no map for more than 8 bits, so such an image would have no colours.
        if (bits > 8 || !hasColors(1)) return false;
        break;
    case Photometric::Mask:
        if (bits != 1 || samples != 1) return false;
        break;
    case Photometric::Separated:
        break;
    case Photometric::YCbCr:
    case Photometric::Lab:
        if (bits != 8 || !hasColors(3)) return false;
        break;
    default:
        return false;
    }
    // These codings describe runs or shapes of black and white pixels, so neither a second sample
    // nor a deeper one fits in.
    if (IsBitonalCompression(format.compression)) return bits == 1 && samples == 1;
    if (IsJPEG(format.compression)) return bits == 8;
    // The value may come straight from a tag through a cast and needn't be one that the
    // enumeration names; the default branch refuses those.
    switch (format.compression) {
    case Compression::None:
    case Compression::LZW:
    case Compression::Deflate:
    case Compression::OldDeflate:
    case Compression::PackBits:
    case Compression::JPEG2000:
        return true;
    default:
        return false;
    }
}

ColorModel CImage::GetColorModel() const {
    switch (format.photometric) {
    case Photometric::WhiteIsZero:
    case Photometric::BlackIsZero:
        return format.bitsPerSample == 1 ? ColorModel::Bitonal : ColorModel::Gray;
    case Photometric::RGB:
        return ColorModel::RGB;
    case Photometric::Palette:
        return ColorModel::Palette;
    case Photometric::Mask:
        return ColorModel::Bitonal;
    case Photometric::Separated:
        return ColorModel::CMYK;
    case Photometric::YCbCr:
        return ColorModel::YCbCr;
    case Photometric::Lab:
        return ColorModel::Lab;
    }
    // Reached by photometric values from a file that the enumeration doesn't name.
    return ColorModel::Unknown;
}

// Size, resolution and extra samples stay as they are. Extra samples aren't counted in either:
// with one of them, an RGB format needs samplesPerPixel raised from 3 to 4 afterwards, or IsValid
// refuses it.
void CImage::SetColorModel(ColorModel model) {
    const auto set = [this](Photometric photometric, std::uint32_t samples) {
        format.photometric = photometric;
        format.samplesPerPixel = samples;
        format.bitsPerSample = 8;
        format.compression = Compression::LZW;
    };
    switch (model) {
    case ColorModel::Unknown:
        return;
    case ColorModel::Bitonal:
        set(Photometric::WhiteIsZero, 1);
        // Must follow set(), which has just put in 8 bits and LZW; Group 4 is valid with 1 bit
        // only.
        format.bitsPerSample = 1;
        format.compression = Compression::Group4;
        return;
    case ColorModel::Gray:
        return set(Photometric::BlackIsZero, 1);
    case ColorModel::Lab:
        return set(Photometric::Lab, 3);
    case ColorModel::Palette:
        return set(Photometric::Palette, 1);
    case ColorModel::RGB:
        return set(Photometric::RGB, 3);
    case ColorModel::CMYK:
        return set(Photometric::Separated, 4);
    case ColorModel::YCbCr:
        return set(Photometric::YCbCr, 3);
    }
}

std::uint64_t CImage::GetRowSize() const {
    // Counts all samples of a pixel, also when the file stores them in separate planes, because
    // callers get them interleaved.
    return BSE::ComputeRowSize(format.width, format.samplesPerPixel, format.bitsPerSample);
}

// The order of the steps matters: ReadColors needs the compression, ReadPalette needs the
// photometric value and depth from ReadColors, and ReadBlocks needs the height and the plane
// count. After false, `format` may be partly filled, so the image shouldn't be used.
bool CImage::ReadIFD(std::uint64_t offset) {
    CFileReader& file = m_document.GetInput();
    if (!m_dictionary.Read(file, offset, m_document.GetErrorContext())) return false;
    const CDictionary& tags = m_dictionary;
    format = {};
    format.width = tags.GetNumber(kImageWidth);
    format.height = tags.GetNumber(kImageLength);
    format.compression = static_cast<Compression>(tags.GetNumber(kCompression, 1));
    format.predictor = tags.GetNumber(kPredictor);
    format.fillOrder = tags.GetNumber(kFillOrder, 1);
    format.t4Options = tags.GetNumber(kT4Options);
    format.t6Options = tags.GetNumber(kT6Options);
    format.orientation = tags.GetNumber(kOrientation);
    format.newSubfileType = tags.GetNumber(kNewSubfileType);
    // A page number counts only when both values are there; otherwise it stays -1, for not given.
    if (const auto values = tags.GetNumbers(kPageNumber, 2); values.size() == 2) {
        format.pageNumber = static_cast<std::int32_t>(values[0]);
        format.pageTotal = values[1];
    }
    if (const auto values = tags.GetNumbers(kImageLayer, 2); values.size() == 2)
        format.imageLayer = {values[0], values[1]};
    m_subImages = tags.GetNumbers(kSubIFDs, kMostSubImages);
    ReadColors();
    ReadPalette();
    ReadResolution();
    ReadBlocks();
    // From here on the image counts as one that stands in a file: AddSubImage, SetNextImage and
    // WriteCopy test for a nonzero offset.
    m_offset = static_cast<std::uint32_t>(offset);
    // With three components, the JPEG data overrule the tag if they call for a colour transform.
    // Without such an answer the tag's value stays. DecodeOldJPEG later tells the decoder the same
    // through `photometric`.
    if (format.compression == Compression::OldJPEG && format.samplesPerPixel == 3) {
        const BSE::CByteStreamPtr jpeg = CJPEGExtractor(*this).Extract();
        if (!jpeg) return false;
        if (FindJPEGColorTransform(jpeg).value_or(0) != 0) format.photometric = Photometric::YCbCr;
    }
    return HasBearableSize();
}

void CImage::ReadColors() {
    const std::vector<std::uint32_t> depths = m_dictionary.GetNumbers(kBitsPerSample);
    // A missing or zero depth counts as 1 bit, the default of TIFF. Depths of 8, 8, 8 give 8, but
    // 8, 8, 16 end up as 0 below.
    format.bitsPerSample = depths.empty() || depths[0] == 0 ? 1 : depths[0];
    // Samples of different depths can't be read: 0 makes the image invalid.
    if (std::any_of(depths.begin(), depths.end(), [&](std::uint32_t bits) { return bits != depths[0]; }))
        format.bitsPerSample = 0;
    // Nor can floating-point numbers whose range nobody knows.
    if (m_dictionary.GetNumber(kSampleFormat) == kFloatingPoint && format.bitsPerSample != 64)
        format.bitsPerSample = 0;
    format.samplesPerPixel = std::max(m_dictionary.GetNumber(kSamplesPerPixel, 1), 1u);
    if (format.samplesPerPixel > 1) format.planarConfiguration = m_dictionary.GetNumber(kPlanarConfiguration);
    format.extraSamples = m_dictionary.GetNumbers(kExtraSamples, format.samplesPerPixel);

    std::uint32_t photometric = m_dictionary.GetNumber(kPhotometricInterpretation);
    const bool isGray = photometric <= 1;
    // Some writers call RGB images gray.
    if (isGray && format.samplesPerPixel == 3 && format.extraSamples.empty()) photometric = 2;
    // Gray JPEG data are taken as black at zero whatever the tag says, so callers don't invert
    // them.
    if (photometric == 0 && IsJPEG(format.compression)) photometric = 1;
    // Without the limit the cast to 16 bits would wrap: 65538 would become 2 and pass for RGB.
    // Limited to 65535, it is refused by IsValid.
    format.photometric = static_cast<Photometric>(std::min(photometric, 0xFFFFu));
    if (format.photometric == Photometric::Mask) format.bitsPerSample = format.samplesPerPixel = 1;
    if (format.photometric != Photometric::RGB) return;
    // Some don't count the extra samples, others don't declare them.
    if (format.samplesPerPixel == format.extraSamples.size()) format.samplesPerPixel += 3;
    // Four samples with none declared as extra give one extra sample of value 0, unspecified.
    // After this the sum that IsValid checks for RGB comes out right.
    if (format.samplesPerPixel > format.extraSamples.size() + 3)
        format.extraSamples.resize(format.samplesPerPixel - 3);
}

void CImage::ReadPalette() {
    // The limit on the depth also keeps the shifts below small: the largest map has 3 * 256 = 768
    // values.
    if (format.photometric != Photometric::Palette || format.bitsPerSample > 8) return;
    const std::vector<std::uint32_t> values = m_dictionary.GetNumbers(kColorMap, 3u << format.bitsPerSample);
    format.colorMap.assign(values.begin(), values.end());
    // A map that is too short is filled up with zeros, because GetPaletteColor finds green and
    // blue by dividing the length by three.
    format.colorMap.resize(std::size_t{3} << format.bitsPerSample);
    // Some writers fill in 8 bits instead of 16.
    const auto isSmall = [](std::uint16_t value) { return value < 256; };
    // Multiplying by 257 repeats the byte: 18 (0x12) becomes 0x1212 and 255 becomes 65535. The
    // high byte that GetPaletteColor takes is then the number in the file. One value of 256 or
    // more leaves the whole map unchanged.
    if (std::all_of(format.colorMap.begin(), format.colorMap.end(), isSmall))
        for (std::uint16_t& value : format.colorMap) value = static_cast<std::uint16_t>(value * 257);
}

void CImage::ReadResolution() {
    const CDictionary& tags = m_dictionary;
    const auto read = [&tags](std::uint16_t tag) { return tags.Find(tag) ? tags.GetRational(tag) : 0; };
    format.resolutionX = read(kXResolution);
    format.resolutionY = read(kYResolution);
    format.positionX = read(kXPosition);
    format.positionY = read(kYPosition);
    const std::uint32_t unit = tags.GetNumber(kResolutionUnit);
    if (unit == 1) { // the numbers only tell the shape of the pixels
        // Guards the division: without two positive numbers, square pixels at 72 per inch are
        // assumed.
        const bool hasShape = format.resolutionX > 0 && format.resolutionY > 0;
        // Comes before resolutionX is overwritten, since the ratio needs the old value. Numbers 1
        // and 2 give 72 across and 144 down.
        format.resolutionY = hasShape ? 72 * (format.resolutionY / format.resolutionX) : 72;
        format.resolutionX = 72;
    } else if (unit == 3) {
        // Densities are multiplied and lengths divided: 100 pixels per centimetre are 254 per
        // inch, while a position of 5.08 centimetres is 2 inches. Other units are left as inches.
        format.resolutionX *= kCentimetresPerInch;
        format.resolutionY *= kCentimetresPerInch;
        format.positionX /= kCentimetresPerInch;
        format.positionY /= kCentimetresPerInch;
    }
}

void CImage::ReadBlocks() {
    const CDictionary& tags = m_dictionary;
    m_storage = {};
    m_storage.blockWidth = tags.GetNumber(kTileWidth);
    m_storage.blockHeight = tags.GetNumber(kTileLength);
    // A tile needs both sides. If one is missing, both become 0, so that IsTiled says no and the
    // blocks are read as strips.
    if (m_storage.blockWidth == 0 || m_storage.blockHeight == 0)
        m_storage.blockWidth = m_storage.blockHeight = 0;
    // Some writers list tiles as strips.
    const bool hasTileTags = m_storage.IsTiled() && tags.Find(kTileOffsets) && tags.Find(kTileByteCounts);
    const auto offsets = tags.GetNumbers(hasTileTags ? kTileOffsets : kStripOffsets);
    auto lengths = tags.GetNumbers(hasTileTags ? kTileByteCounts : kStripByteCounts);
    // A zero in the first place discredits the whole list, and all lengths are worked out from the
    // offsets.
    if (lengths.empty() || lengths[0] == 0) lengths = FindLengths(offsets, m_document.GetInput().GetLength());
    // Offsets without a length, or lengths without an offset, are dropped.
    const std::size_t count = std::min(offsets.size(), lengths.size());
    m_storage.blocks.reserve(count);
    for (std::size_t i = 0; i < count; ++i) m_storage.blocks.push_back({offsets[i], lengths[i]});
    if (m_storage.IsTiled()) return;
    // With no more than one strip for each plane, the strip spans the full height and the tag for
    // rows per strip isn't consulted.
    m_storage.blockHeight = format.height;
    if (count <= GetPlaneCount()) return;
    const auto perPlane = static_cast<std::uint32_t>(count / GetPlaneCount());
    m_storage.blockHeight = tags.GetNumber(kRowsPerStrip);
    // Rounds up so that the strips cover all rows: 100 rows in 3 strips give 34. `perPlane` is at
    // least 1 here, because there are more blocks than planes.
    if (m_storage.blockHeight == 0) m_storage.blockHeight = (format.height + perPlane - 1) / perPlane;
}

// The tags of a small file can claim an image of any size: refuse what its length can't justify.
bool CImage::HasBearableSize() const {
    if (m_storage.blocks.empty()) return false;
    const std::uint64_t length = m_document.GetInput().GetLength();
    const std::uint64_t rowSize = std::max<std::uint64_t>(GetRowSize(), 1);
    // The free 4 GiB decide for files up to 1 MiB. Beyond that the factor does: a file of 10 MiB
    // may claim 40 GiB of samples.
    const std::uint64_t largest = std::max(kFreeSize, length * kLargestExpansion);
    const std::uint64_t memory = BSE::ComputeMemoryLimit(static_cast<std::int64_t>(length));
    if (!common::BoundedProduct(largest, rowSize, std::uint64_t{format.height})) return false;
    // For strips a single row is held against the memory limit; tiles are measured by a whole row
    // of them, as high as a block.
    if (!m_storage.IsTiled()) return rowSize <= memory;
    const std::uint64_t tileRow =
        BSE::ComputeRowSize(m_storage.blockWidth, format.samplesPerPixel, format.bitsPerSample);
    // The width in bits must fill whole bytes, so that neighbouring tiles meet at a byte: at 1
    // bit, 16 pixels pass and 12 don't. The larger row size counts because a tile may be wider
    // than the image.
    return tileRow > 0 && std::uint64_t{m_storage.blockWidth} * format.bitsPerSample % 8 == 0 &&
           common::BoundedProduct(memory, std::max(rowSize, tileRow), std::uint64_t{m_storage.blockHeight});
}

BSE::CByteStreamPtr CImage::GetSampleStream() {
    if (!IsValid() || m_storage.blocks.empty()) return nullptr;
    if (format.compression == Compression::OldJPEG) return DecodeOldJPEG();
    // Only 2, horizontal differencing, is undone, and below only for samples of 8, 16 or 32 bits.
    if (format.predictor > 2) return nullptr;
    if (format.predictor == 2 &&
        (format.bitsPerSample != 8 && format.bitsPerSample != 16 && format.bitsPerSample != 32))
        return nullptr;
    const CFileReader& input = m_document.GetInput();
    // Block offsets count from the start of the file, so the window covers all of it.
    const BSE::CByteStreamPtr file = input.OpenWindow(0, input.GetLength());
    if (GetPlaneCount() > 1) {
        if (!HasReadablePlanes()) return nullptr;
        return BSE::MakeObject<CPlanarStream>(this, file);
    }
    if (m_storage.IsTiled()) return BSE::MakeObject<CTiledStream>(this, 0, file);
    return BSE::MakeObject<CStripedStream>(this, 0, file);
}

BSE::CByteStreamPtr CImage::DecodeOldJPEG() {
    BSE::CDCTParameters parameters;
    parameters.ColorTransform = format.photometric == Photometric::YCbCr;
    BSE::CByteStreamPtr jpeg = CJPEGExtractor(*this).Extract();
    if (!jpeg) return nullptr;
    BSE::CByteStreamPtr decoder =
        BSE::MakeObject<BSE::CDCTDecodeFilter>(std::move(jpeg), &parameters, m_document.GetErrorContext());
    // Width and Components aren't set here: the filter has filled them in on construction. Both
    // must agree with the tags, or the decoded rows wouldn't have the size that GetRowSize
    // promises.
    const bool fits = parameters.Width == format.width && parameters.Components == format.samplesPerPixel;
    return fits ? decoder : nullptr;
}

// All planes are decoded at the same time.
bool CImage::HasReadablePlanes() const {
    if (GetPlaneCount() > kMostPlanes || format.bitsPerSample > 32) return false;
    const bool isYCbCr = format.photometric == Photometric::YCbCr;
    // Subsampled colour planes would be smaller than the first one, so only full-size planes are
    // taken.
    if (isYCbCr && (GetPlaneCount() != 3 || GetYCbCrSubsampling(m_dictionary) != std::array{1u, 1u}))
        return false;
    // Planes need equal shares: 12 blocks in 3 planes are 4 each, 13 are refused.
    return m_storage.blocks.size() % GetPlaneCount() == 0;
}

BSE::CByteStreamPtr CImage::GetEncodedStream() {
    const bool isTurned = format.fillOrder == 2;
    // Several blocks are separate streams and can't be passed on as one. Old JPEG is exempt, since
    // the extractor makes a single stream of it.
    if (m_storage.blocks.size() != 1 && format.compression != Compression::OldJPEG) return nullptr;
    switch (format.compression) {
    case Compression::OldJPEG: {
        const BSE::CByteStreamPtr jpeg = CJPEGExtractor(*this).Extract();
        const auto copy = BSE::MakeObject<BSE::CMemoryStream>();
        const auto output = BSE::MakeObject<BSE::CBufferedOutputStream>(copy);
        // Finish has to come before Rewind, so that buffered bytes reach the copy before it is
        // read from the start.
        if (!jpeg || !CopyJPEG(jpeg, *output) || !output->Finish() || !copy->Rewind()) return nullptr;
        return copy;
    }
    case Compression::JPEG:
        // With its tables kept in a tag, the stream can't be decoded on its own.
        if (m_dictionary.Find(kJPEGTables)) return nullptr;
        break;
    case Compression::Group4:
    case Compression::JPEG2000:
    case Compression::JBIG2:
        break;
    default:
        return nullptr;
    }
    // A tile may be larger than the image.
    if (m_storage.IsTiled() &&
        (m_storage.blockWidth != format.width || m_storage.blockHeight != format.height))
        return nullptr;
    const auto [offset, length] = m_storage.blocks[0];
    BSE::CByteStreamPtr data = m_document.GetInput().OpenWindow(offset, length);
    const bool hasBitOrder = IsBitonalCompression(format.compression);
    // Fill order concerns only the bitonal codings; JPEG and JPEG 2000 bytes pass unchanged even
    // if the tag is 2.
    return isTurned && hasBitOrder ? BSE::MakeObject<CSwapBitsFilter>(std::move(data)) : data;
}

BSE::CByteStreamPtr CImage::GetTag(std::uint16_t tag) {
    const CDictionary::Entry* entry = m_dictionary.Find(tag);
    // OpenWindow would cut a value that runs past the end of the file; this check gives null
    // instead of a shortened one.
    if (!entry || !m_document.GetInput().Contains(entry->position, entry->GetSize())) return nullptr;
    return m_document.GetInput().OpenWindow(entry->position, entry->GetSize());
}

BSE::CByteStreamPtr CImage::CreateIntegerSampleStream(BSE::CByteStreamPtr samples) const {
    return BSE::MakeObject<CIntegerSampleStream>(std::move(samples), format);
}

BSE::CObjectPtr<CImage> CImage::OpenImage(std::uint64_t offset) {
    auto image = BSE::MakeObject<CImage>(m_document);
    // Offset 0 marks the end of the chain of directories, so GetNextImage gives null after the
    // last image.
    if (offset == 0 || !image->ReadIFD(offset)) return nullptr;
    return image;
}

BSE::CObjectPtr<CImage> CImage::GetSubImage(std::size_t index) {
    return index < m_subImages.size() ? OpenImage(m_subImages[index]) : nullptr;
}

BSE::CObjectPtr<CImage> CImage::GetNextImage() {
    return OpenImage(m_dictionary.GetNextOffset());
}

bool CImage::CopyFrom(CImage& source, Data data) {
    const CImageFormat own = std::exchange(format, source.format);
    // The bit order described the stored bytes of the source; GetEncodedStream has already turned
    // them where needed.
    format.fillOrder = 0;
    format.quality = own.quality;
    format.pageNumber = own.pageNumber;
    format.pageTotal = own.pageTotal;
    format.positionX = own.positionX;
    format.positionY = own.positionY;
    if (data == Data::Encoded) {
        if (const BSE::CByteStreamPtr encoded = source.GetEncodedStream()) {
            SetEncodedData(encoded);
            return true;
        }
    }
    SetSamples(source.GetSampleStream());
    // Decoded samples have no differences or planes left and come as RGB instead of YCbCr, so the
    // format must stop describing the stored form. Encoded data returned earlier and keep it.
    format.predictor = 0;
    format.planarConfiguration = 0;
    if (format.photometric == Photometric::YCbCr) format.photometric = Photometric::RGB;
    return m_source.IsValid();
}

void CImage::SetSamples(BSE::CByteStreamPtr samples) {
    m_source = std::move(samples);
    m_isSourceEncoded = false;
}

void CImage::SetEncodedData(BSE::CByteStreamPtr data) {
    // Replaces samples set before: the last call of SetSamples or this one counts.
    m_source = std::move(data);
    m_isSourceEncoded = true;
}

bool CImage::AddSubImage(const CImage& image) {
    if (image.m_offset == 0 || m_subImages.size() == kMostSubImages) return false;
    m_subImages.push_back(image.m_offset);
    return true;
}

bool CImage::SetNextImage(const CImage& image) {
    // For an image without a place in a file this resets the link to 0, the end of the chain, and
    // returns false.
    m_nextImage = image.m_offset;
    return m_nextImage != 0;
}

} // namespace TIFF
