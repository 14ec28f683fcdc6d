/*
 * Picks a codec by file name and leads it through reading or writing, while derived classes do the
 * work of each format in the On... methods. The public methods check the order of calls and the
 * image's numbers first, so these overrides can rely on both. Reading goes from OpenRead over
 * ReadImage to ReadRow; writing goes from OpenWrite over StartImage, WriteRow for each row and
 * EndImage to Close. A failure while writing is remembered until Close, which reports it.
 */
#include "imaging/codec.h"

#include "base/filters/rows.h"
#include "imaging/codecs/formats.h"

#include <algorithm>
#include <string>

namespace PDF {
namespace {

// The ending has to be in lower case, since Create compares it with a lowered name.
struct CFormat {
    std::u16string_view ending;
    CCodecPtr (*create)(BSE::IErrorContext*);
};

constexpr CFormat kFormats[] = {
    {u".bmp", CreateBMPCodec},  {u".dib", CreateDIBCodec},  {u".jpg", CreateJPEGCodec},
    {u".jpe", CreateJPEGCodec}, {u".tif", CreateTIFFCodec}, {u".png", CreatePNGCodec},
    {u".gif", CreateGIFCodec},  {u".jif", CreateGIFCodec},  {u".jb2", CreateJBIG2Codec},
    {u".jpx", CreateJPXCodec},  {u".jp2", CreateJP2Codec},  {u".eps", CreateEPSCodec},
    {u".pbm", CreatePNMCodec},  {u".pgm", CreatePNMCodec},  {u".pnm", CreatePNMCodec},
    {u".ppm", CreatePNMCodec},
};

// Pictures on a screen have this resolution. Nobody means less than the least one.
constexpr double kUsualResolution = 96;
constexpr double kLeastResolution = 12;

} // namespace

// StartImage takes 0 to mean that any number of components is allowed.
std::uint32_t GetComponentCount(TCodecColorModel model) {
    switch (model) {
    case eCodecGray:
    case eCodecPalette:
        return 1;
    case eCodecGrayAlpha:
        return 2;
    case eCodecRGB:
    case eCodecYCbCr:
    case eCodecLab:
        return 3;
    case eCodecRGBAlpha:
    case eCodecCMYK:
        return 4;
    case eCodecCMYKAlpha:
        return 5;
    default:
        return 0;
    }
}

// Index 5 takes bytes 15 to 17, so the palette must have at least 18.
std::array<unsigned char, 3> CCodecImage::GetPaletteColor(std::uint32_t index) const {
    const std::size_t start = std::size_t{index} * 3;
    if (start + 3 > palette.size()) return {};
    return {palette[start], palette[start + 1], palette[start + 2]};
}

std::unique_ptr<CCodec> CCodec::Create(BSE::IErrorContext* context, std::u16string_view fileName) {
    // Only the part after the last separator counts, so an ending in a folder's name has no
    // effect. Without a separator npos + 1 wraps to 0 and the whole name is kept.
    std::u16string name(fileName.substr(fileName.find_last_of(u"/\\") + 1));
    for (char16_t& letter : name)
        if (letter >= u'A' && letter <= u'Z') letter = static_cast<char16_t>(letter - u'A' + u'a');
    const CFormat* found = nullptr;
    std::size_t position = 0;
    for (const CFormat& format : kFormats) {
        const std::size_t last = name.rfind(format.ending);
        // The ending furthest to the right wins: in "scan.png.tif" .png stands at 4 and .tif at 8,
        // so it is a TIFF file.
        if (last == name.npos || (found && last < position)) continue;
        found = &format;
        position = last;
    }
    return found ? found->create(context) : nullptr;
}

// Doesn't finish a file that is being written; Close has to be called for that.
CCodec::~CCodec() = default;

std::uint64_t CCodec::GetRowSize() const {
    return BSE::ComputeRowSize(image.width, image.components, image.bitsPerComponent);
}

bool CCodec::OpenRead(BSE::CByteStreamPtr file) {
    Close();
    if (!file.IsValid() || !file->Rewind()) return false;
    m_input = BSE::MakeObject<BSE::CBufferedInputStream>(std::move(file));
    // One image is assumed; OnOpenRead can set another count.
    m_imageCount = 1;
    if (OnOpenRead()) return true;
    Close();
    return false;
}

bool CCodec::ReadImage(std::uint32_t number) {
    m_samples.Reset();
    m_isXRayImage.reset();
    image = {};
    if (!m_input || number == 0 || number > m_imageCount) return false;
    m_samples = OnReadImage(number);
    // The negated comparison also catches NaN. Resolutions of 0 or 10 become 96, while 72 stays.
    for (double* const resolution : {&image.resolutionX, &image.resolutionY})
        if (!(*resolution >= kLeastResolution)) *resolution = kUsualResolution;
    if (!m_samples.IsValid() || GetRowSize() == 0) m_samples.Reset();
    return m_samples != nullptr;
}

// The buffer must have room for GetRowSize bytes. A row that is cut short counts as a failure.
bool CCodec::ReadRow(unsigned char* to) {
    const std::uint64_t size = GetRowSize();
    return m_samples && m_samples->ReadAll(to, size) == size;
}

bool CCodec::Rewind() {
    return m_samples && m_samples->Rewind();
}

// The answer is kept until ReadImage selects an image again. The test needs the first row, and
// rewinding once more lets the caller read from there too.
bool CCodec::IsXRayImage() {
    if (!Rewind()) return false;
    if (!m_isXRayImage) m_isXRayImage = OnTestXRay();
    return Rewind() && *m_isXRayImage;
}

bool CCodec::OpenWrite(BSE::CByteStreamPtr file) {
    Close();
    if (!file.IsValid()) return false;
    m_output = BSE::MakeObject<BSE::CBufferedOutputStream>(std::move(file));
    if (OnOpenWrite()) return true;
    Close();
    return false;
}

// Refuses a second image where the format holds one, and numbers that contradict each other.
bool CCodec::StartImage() {
    if (!m_output || m_isInImage || (m_imageCount > 0 && !HoldsManyImages())) return false;
    const std::uint32_t components = GetComponentCount(image.colorModel);
    if (GetRowSize() == 0 || image.height == 0 || image.bitsPerComponent > 16 ||
        (components != 0 && components != image.components))
        return false;
    if (image.colorModel == eCodecPalette) {
        if (image.palette.size() < 3 || image.bitsPerComponent > 8) return false;
        // Gives each possible index an entry: 8 bits make 3 << 8 = 768 bytes. Added entries are
        // black, surplus ones are dropped.
        image.palette.resize(std::size_t{3} << image.bitsPerComponent);
    }
    m_isInImage = OnStartImage();
    m_rowsLeft = image.height;
    return m_isInImage;
}

bool CCodec::WriteRow(const unsigned char* row) {
    if (!m_isInImage || m_rowsLeft == 0) return false;
    // A row that fails counts as well, but m_hasFailed then keeps EndImage from succeeding.
    --m_rowsLeft;
    const bool isWritten = OnWriteRow(row);
    m_hasFailed = m_hasFailed || !isWritten;
    return isWritten;
}

bool CCodec::EndImage() {
    if (!m_isInImage || m_rowsLeft > 0 || m_hasFailed) return false;
    m_isInImage = false;
    m_hasFailed = !OnEndImage();
    // The next image has to be described anew before StartImage.
    image = {};
    if (m_hasFailed) return false;
    ++m_imageCount;
    return true;
}

bool CCodec::Close() {
    if (!m_input && !m_output) return false;
    // The order matters: the end of the file is written only if at least one image is complete and
    // nothing failed, and only then is the buffer finished. Reading counts as complete.
    const bool isComplete = !m_output || (m_imageCount > 0 && !m_isInImage && !m_hasFailed &&
                                          OnFinishFile() && m_output->Finish());
    // Runs before the streams are released, so that a codec can let go of what still uses them.
    OnClose();
    m_samples.Reset();
    m_input.Reset();
    m_output.Reset();
    image = {};
    m_imageCount = 0;
    m_isInImage = m_hasFailed = false;
    return isComplete;
}

} // namespace PDF
