// Image files of every format behind one face: rows of samples go in and come out.
//
//     const auto codec = CCodec::Create(context, u"scan.png");
//     if (!codec || !codec->OpenWrite(target)) ... no such format ...
//     codec->image.width = 100, codec->image.height = ...
//     bool isGood = codec->StartImage();
//     for (...) isGood = isGood && codec->WriteRow(row);
//     isGood = isGood && codec->EndImage();
//     isGood = codec->Close() && isGood;
//
//     if (!codec->OpenRead(file) || !codec->ReadImage(1)) ... can't be read ...
//     std::vector<unsigned char> row(codec->GetRowSize());
//     for (...) codec->ReadRow(row.data()) ...
#pragma once

#include "base/errorcontext.h"
#include "base/streams/buffered.h"
#include "pdf/core/compression.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace PDF {

// What the samples of a pixel are, in this order.
enum TCodecColorModel : std::uint32_t {
    eCodecGray = 0, // 0 is black, as in all of them but CMYK
    eCodecGrayAlpha = 1,
    eCodecRGB = 2,
    eCodecRGBAlpha = 3,
    eCodecCMYK = 4, // 0 is no ink
    eCodecYCbCr = 5,
    eCodecPalette = 7, // an index
    eCodecLab = 8,     // a* and b* as signed numbers
    eCodecCMYKAlpha = 10,
    eCodecUnknown = 11, // any number of samples
};

// Samples of a pixel; 0 where any number is possible.
[[nodiscard]] std::uint32_t GetComponentCount(TCodecColorModel model);

struct CCodecImage {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t bitsPerComponent = 0; // 1 to 16
    std::uint32_t components = 0;       // of a pixel, alpha included
    TCodecColorModel colorModel = eCodecGray;
    std::vector<unsigned char> palette; // red, green and blue of each entry
    std::int32_t transparentIndex = -1; // an entry of the palette; -1 for none
    bool isAlphaAssociated = false;     // the colours are multiplied with alpha already
    double resolutionX = 0;             // dots per inch; 0 when writing: not known
    double resolutionY = 0;
    std::uint32_t orientation = 1; // as in TIFF's tag, of images that were read
    std::uint32_t quality = 75;    // 1 to 100, of lossy compressions
    // Writing: what is asked for; formats without a choice ignore it. Reading: of GetEncodedData.
    Compression compression = eComprRaw;
    // Of JPEG data that were read, which GetEncodedData gives without the marker that tells it.
    std::uint32_t colorTransform = 0; // 0 none, 1 YCbCr, 2 YCCK
    bool isCMYKInverted = false;

    // Black for an index without an entry.
    [[nodiscard]] std::array<unsigned char, 3> GetPaletteColor(std::uint32_t index) const;
};

// One object reads or writes one file at a time. Rows are packed, the high bit first, and each begins at a
// byte; samples of 16 bits have the high byte first. Errors that have a text go to the context, which may be
// null and must outlive the codec.
class CCodec {
public:
    // By the last known ending in the file's name, whatever the case of its letters: .bmp, .dib, .jpg, .jpe
    // (and so .jpeg), .jb2, .jpx, .jp2, .tif, .png, .gif, .jif, .eps, .pbm, .pgm, .pnm, .ppm. Null for other
    // names.
    [[nodiscard]] static std::unique_ptr<CCodec> Create(BSE::IErrorContext* context,
                                                        std::u16string_view fileName);
    explicit CCodec(BSE::IErrorContext* context) : m_context(context) {}
    virtual ~CCodec();
    CCodec(const CCodec&) = delete;
    CCodec& operator=(const CCodec&) = delete;

    // "JPEG", "BMP", "DIB", "TIFF", "JBIG2", "JPEG2000", "PNG", "GIF", "EPS" or "PBM".
    [[nodiscard]] virtual std::string_view GetName() const = 0;

    // Reading: the image that ReadImage selected. Writing: the one that StartImage begins; EndImage clears
    // it.
    CCodecImage image;
    // Bytes of a row of the image; 0 when its numbers make no image.
    [[nodiscard]] std::uint64_t GetRowSize() const;
    // Reading: of the file. Writing: those that are complete.
    [[nodiscard]] std::uint32_t GetImageCount() const { return m_imageCount; }

    // False for a file that isn't of this format.
    bool OpenRead(BSE::CByteStreamPtr file);
    // Images count from 1.
    bool ReadImage(std::uint32_t number);
    // The next row. Fails where data are damaged or missing.
    bool ReadRow(unsigned char* to);
    // Back to the first row.
    bool Rewind();
    // The data of the image as they are stored, where a PDF image can take them as they are; else null.
    [[nodiscard]] virtual BSE::CByteStreamPtr GetEncodedData() { return nullptr; }
    // Whether the image looks like a radiograph; only BMP, PNG and TIFF files are looked at. May read all
    // rows, and begins them anew.
    [[nodiscard]] bool IsXRayImage();

    bool OpenWrite(BSE::CByteStreamPtr file);
    // False for images that the format can't hold. Only TIFF and JBIG2 take more than one.
    bool StartImage();
    bool WriteRow(const unsigned char* row);
    // False when rows are missing.
    bool EndImage();

    // Ends reading or writing; when writing, false unless all that was begun is complete and has arrived.
    bool Close();

protected:
    // Reading. The file stands at its beginning.
    virtual bool OnOpenRead() { return false; }
    // Describes the image and gives its rows, as GetRowSize says; null when it can't be read.
    virtual BSE::CByteStreamPtr OnReadImage(std::uint32_t) { return nullptr; }
    virtual bool OnTestXRay() { return false; }

    // Writing. The image makes sense in itself, and a palette has an entry for every index.
    virtual bool OnOpenWrite() { return true; }
    virtual bool OnStartImage() { return false; }
    virtual bool OnWriteRow(const unsigned char*) { return false; }
    virtual bool OnEndImage() { return true; }
    // What ends the file.
    virtual bool OnFinishFile() { return true; }
    [[nodiscard]] virtual bool HoldsManyImages() const { return false; }

    // Frees what belongs to one file.
    virtual void OnClose() {}

    BSE::IErrorContext* m_context;
    BSE::CObjectPtr<BSE::CBufferedInputStream> m_input;
    BSE::CObjectPtr<BSE::CBufferedOutputStream> m_output;
    std::uint32_t m_imageCount = 0;

private:
    BSE::CByteStreamPtr m_samples;
    std::optional<bool> m_isXRayImage;
    bool m_isInImage = false;
    bool m_hasFailed = false;
    std::uint32_t m_rowsLeft = 0; // of the image that is written
};

} // namespace PDF
