// One image of a TIFF file (TIFF 6.0): its format, its samples as rows, and the data as they are stored.
#pragma once

#include "base/streams/stream.h"
#include "imaging/tiff/dictionary.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace TIFF {

class CDocument;
struct CJPEGLayout;

enum class Compression : std::uint16_t {
    None = 1,
    Huffman = 2, // Group 3 without end-of-line codes
    Group3 = 3,
    Group4 = 4,
    LZW = 5,
    OldJPEG = 6,
    JPEG = 7,
    Deflate = 8,
    PackBits = 32773,
    OldDeflate = 32946, // the same data as Deflate
    JPEG2000 = 34712,
    JBIG2 = 34715,
};
constexpr bool IsJPEG(Compression compression) {
    return compression == Compression::JPEG || compression == Compression::OldJPEG;
}

enum class Photometric : std::uint16_t {
    WhiteIsZero = 0,
    BlackIsZero = 1,
    RGB = 2,
    Palette = 3,
    Mask = 4,
    Separated = 5, // CMYK
    YCbCr = 6,
    Lab = 8,
};

// Values of ExtraSamples; 0 is unspecified.
inline constexpr std::uint32_t kAssociatedAlpha = 1, kUnassociatedAlpha = 2;

// Values of NewSubfileType. The last two are the parts of a page in layers.
inline constexpr std::uint32_t kPageOfSeveral = 2, kTransparencyMask = 4, kLayer = 16, kMaskOfLayers = 18;

// Names a whole format, for SetColorModel.
enum class ColorModel {
    Unknown = 0,
    Bitonal = 2,
    Gray = 5,
    Lab = 6,
    Palette = 7,
    RGB = 8,
    CMYK = 9,
    YCbCr = 10
};

// What the tags say, in the units that callers want.
struct CImageFormat {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t samplesPerPixel = 0; // extra samples included
    std::uint32_t bitsPerSample = 0;
    Photometric photometric = Photometric::WhiteIsZero;
    Compression compression{};
    std::uint32_t quality = 80; // of JPEG and JPEG 2000, when writing
    std::vector<std::uint32_t> extraSamples;
    std::vector<std::uint16_t> colorMap;     // of palette images: all reds, all greens, all blues
    double resolutionX = 0, resolutionY = 0; // pixels per inch, 0 when not known
    double positionX = 0, positionY = 0;     // inches
    std::uint32_t orientation = 0;           // 0 when not given
    std::uint32_t predictor = 0;
    std::uint32_t planarConfiguration = 0; // 2: each sample has a plane of its own
    std::uint32_t fillOrder = 0;           // 2: the low bit comes first in stored bytes
    std::uint32_t t4Options = 0, t6Options = 0;
    std::uint32_t newSubfileType = 0;
    std::int32_t pageNumber = -1; // -1: not given
    std::uint32_t pageTotal = 0;
    std::array<std::uint32_t, 2> imageLayer{}; // number and order

    // The colour of a palette entry.
    [[nodiscard]] std::array<std::uint8_t, 3> GetPaletteColor(std::uint32_t index) const;
};

// How the data lie in the file. Images with planes have all blocks of the first plane first.
struct CStorage {
    struct Block {
        std::uint64_t offset;
        std::uint64_t length;
    };
    std::vector<Block> blocks;     // strips or tiles
    std::uint32_t blockWidth = 0;  // of tiles
    std::uint32_t blockHeight = 0; // rows

    [[nodiscard]] bool IsTiled() const { return blockWidth > 0; }
};

// Reading: CDocument::GetPage, GetSubImage and GetNextImage give images that are ready to use.
//
// Writing: fill in `format`, give the samples or the coded data, add tags, then Write. Samples are pulled as
// rows while they are written: an image of any size needs memory for some rows only.
//
// Samples are packed rows from the top, each beginning at a byte; 16 bits and more have the high byte first,
// whatever the file's byte order is. The document must outlive its images and all their streams; one thread
// at a time uses a document and what belongs to it.
class CImage : public BSE::CObject {
public:
    explicit CImage(CDocument& document);
    ~CImage() override;

    CImageFormat format;

    // Whether the format makes sense as a whole, so that the samples can be read or written.
    [[nodiscard]] bool IsValid() const override;
    [[nodiscard]] ColorModel GetColorModel() const;
    // Sets the colours, depth and the usual compression of the model.
    void SetColorModel(ColorModel model);
    // Bytes of a row of samples.
    [[nodiscard]] std::uint64_t GetRowSize() const;

    bool ReadIFD(std::uint64_t offset);

    // The decoded samples; YCbCr comes as RGB. Null for data that can't be decoded. The stream fails, and
    // ends, where rows are damaged or missing.
    [[nodiscard]] virtual BSE::CByteStreamPtr GetSampleStream();
    // The data as they are stored, when another format can take them as a whole: one JPEG, JPEG 2000, JBIG2
    // or Group 4 stream. Else null.
    [[nodiscard]] virtual BSE::CByteStreamPtr GetEncodedStream();
    // The bytes of a tag's values, or null.
    [[nodiscard]] virtual BSE::CByteStreamPtr GetTag(std::uint16_t tag);
    [[nodiscard]] BSE::CByteStreamPtr GetXMP() { return GetTag(kXMP); }
    [[nodiscard]] BSE::CByteStreamPtr GetICCProfile() { return GetTag(kICCProfile); }
    // Samples of any depth as 16-bit values, high byte first, from a stream of this image's rows.
    [[nodiscard]] BSE::CByteStreamPtr CreateIntegerSampleStream(BSE::CByteStreamPtr samples) const;

    [[nodiscard]] BSE::CObjectPtr<CImage> GetSubImage(std::size_t index);
    [[nodiscard]] BSE::CObjectPtr<CImage> GetNextImage();

    void SetSamples(BSE::CByteStreamPtr samples);
    // Data that are coded already, as the format's compression says.
    void SetEncodedData(BSE::CByteStreamPtr data);
    // Writes the bytes at once; before Write.
    bool SetTag(std::uint16_t tag, Type type, const BSE::CByteStreamPtr& bytes);
    bool SetXMP(const BSE::CByteStreamPtr& xmp) { return SetTag(kXMP, Type::Byte, xmp); }
    bool SetICCProfile(const BSE::CByteStreamPtr& profile) {
        return SetTag(kICCProfile, Type::Undefined, profile);
    }
    // Both take images that are written already.
    bool AddSubImage(const CImage& image);
    bool SetNextImage(const CImage& image);
    // Takes over format and data of an image of any document: coded, where GetEncodedStream gives them and
    // Data::Samples doesn't ask for more, else as samples. Page number, position and quality stay.
    enum class Data { Encoded, Samples };
    bool CopyFrom(CImage& source, Data data);

    // Writes data and tags. False, and no page more in the file, when the format isn't valid or rows are
    // missing. An image is written once; calling again changes nothing.
    bool Write();
    // Instead of SetSamples and Write: takes the rows as they come. Nothing else may be written to the
    // document in between.
    bool StartRows();
    bool WriteRows(const unsigned char* rows, std::uint64_t count);
    bool EndRows();
    // Instead of Write: takes data and tags of another image as they are stored, but for tags that point at
    // further directories. `pageNumber` replaces the number that the other one has. Old JPEG data get the
    // compression `oldJPEG`, that or the new one.
    bool WriteCopy(CImage& source, std::int32_t pageNumber, Compression oldJPEG = Compression::OldJPEG);

    // The directory's place in the file; 0 before the image is read or written.
    [[nodiscard]] std::uint32_t GetOffset() const { return m_offset; }
    [[nodiscard]] CDocument& GetDocument() const { return m_document; }
    [[nodiscard]] const CDictionary& GetDictionary() const { return m_dictionary; }
    [[nodiscard]] const CStorage& GetStorage() const { return m_storage; }
    [[nodiscard]] std::uint32_t GetPlaneCount() const {
        return format.planarConfiguration == 2 ? format.samplesPerPixel : 1;
    }

protected:
    // The directory stands in the file now; the link to a next one stands at `linkPosition`.
    virtual bool OnWritten(std::uint32_t) { return true; }

private:
    void ReadColors();
    void ReadBlocks();
    void ReadResolution();
    void ReadPalette();
    [[nodiscard]] bool HasBearableSize() const;
    [[nodiscard]] BSE::CByteStreamPtr DecodeOldJPEG();
    [[nodiscard]] bool HasReadablePlanes() const;
    [[nodiscard]] BSE::CObjectPtr<CImage> OpenImage(std::uint64_t offset);

    struct CRows;
    [[nodiscard]] bool IsWritable() const;
    [[nodiscard]] std::span<const unsigned char> PrepareRows(std::span<const unsigned char> rows);
    bool CopyRows();
    bool WriteEncodedStrip();
    bool StartStrip();
    bool EndStrip();
    [[nodiscard]] std::uint32_t GetLengthFrom(std::uint32_t position) const;
    void AddStripTags(std::span<const std::uint32_t> offsets, std::span<const std::uint32_t> lengths,
                      std::uint64_t height);
    [[nodiscard]] BSE::CByteStreamPtr CreateEncodeFilter(BSE::CByteStreamPtr target) const;
    [[nodiscard]] BSE::CByteStreamPtr CreateJPEGEncoder();
    bool WriteJPEG(const BSE::CByteStreamPtr& jpeg);
    void AddJPEGTags(const CJPEGLayout& layout);
    void AddFormatTags();
    void AddCommonTags();

    bool WriteTags();
    bool WriteDirectory();
    bool CopyMetadata(CImage& source);
    bool CopyBlocks(const CImage& source);
    void CopyTags(const CImage& source, bool isDataCopied);

    CDocument& m_document;
    CDictionary m_dictionary;  // of an image that was read
    CDictionaryBuilder m_tags; // of one that is written
    CStorage m_storage;

    BSE::CByteStreamPtr m_source;
    bool m_isSourceEncoded = false;
    std::unique_ptr<CRows> m_rows;          // while rows are written
    std::vector<std::uint32_t> m_subImages; // their offsets
    std::uint32_t m_nextImage = 0;
    std::uint32_t m_offset = 0;
};

// An image of the document's chain of pages, where writing adds it.
class CPage : public CImage {
public:
    using CImage::CImage;

private:
    bool OnWritten(std::uint32_t linkPosition) override;
};

} // namespace TIFF
