// The tags of one image: an image file directory (IFD) of a TIFF file (TIFF 6.0, section 2).
#pragma once

#include "base/errorcontext.h"
#include "base/streams/buffered.h"
#include "imaging/tiff/filereader.h"

#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <span>
#include <vector>

namespace TIFF {

enum class Type : std::uint16_t {
    Byte = 1,
    Ascii,
    Short,
    Long,
    Rational,
    SByte,
    Undefined,
    SShort,
    SLong,
    SRational,
    Float,
    Double,
    IFD,
};

enum Tag : std::uint16_t {
    kNewSubfileType = 254,
    kImageWidth = 256,
    kImageLength = 257,
    kBitsPerSample = 258,
    kCompression = 259,
    kPhotometricInterpretation = 262,
    kFillOrder = 266,
    kImageDescription = 270,
    kStripOffsets = 273,
    kOrientation = 274,
    kSamplesPerPixel = 277,
    kRowsPerStrip = 278,
    kStripByteCounts = 279,
    kXResolution = 282,
    kYResolution = 283,
    kPlanarConfiguration = 284,
    kXPosition = 286,
    kYPosition = 287,
    kT4Options = 292,
    kT6Options = 293,
    kResolutionUnit = 296,
    kPageNumber = 297,
    kArtist = 315,
    kPredictor = 317,
    kColorMap = 320,
    kTileWidth = 322,
    kTileLength = 323,
    kTileOffsets = 324,
    kTileByteCounts = 325,
    kSubIFDs = 330,
    kInkSet = 332,
    kExtraSamples = 338,
    kSampleFormat = 339,
    kJPEGTables = 347,
    kJPEGProc = 512,
    kJPEGInterchangeFormat = 513,
    kJPEGInterchangeFormatLength = 514,
    kJPEGRestartInterval = 515,
    kJPEGQTables = 519,
    kJPEGDCTables = 520,
    kJPEGACTables = 521,
    kYCbCrCoefficients = 529,
    kYCbCrSubSampling = 530,
    kYCbCrPositioning = 531,
    kReferenceBlackWhite = 532,
    kXMP = 700,
    kICCProfile = 34675,
    kImageLayer = 34732,
};

// A directory that was read. Values stay in the file until they are asked for.
class CDictionary {
public:
    struct Entry {
        Type type;
        std::uint32_t count;
        std::uint64_t position; // of the values, wherever they are

        [[nodiscard]] std::uint64_t GetSize() const;
    };

    // False when there is no directory at the offset. The reader and the context, which may be null, must
    // outlive the dictionary.
    bool Read(CFileReader& file, std::uint64_t offset, BSE::IErrorContext* context);

    [[nodiscard]] const std::map<std::uint16_t, Entry>& GetEntries() const { return m_entries; }
    [[nodiscard]] const Entry* Find(std::uint16_t tag) const;
    [[nodiscard]] std::uint64_t GetNextOffset() const { return m_nextOffset; }

    [[nodiscard]] std::uint32_t GetNumber(std::uint16_t tag, std::uint32_t otherwise = 0) const;
    // Up to `most` values; none when the tag is missing, of another type or reaches beyond the file.
    [[nodiscard]] std::vector<std::uint32_t> GetNumbers(std::uint16_t tag,
                                                        std::uint32_t most = UINT32_MAX) const;
    [[nodiscard]] double GetRational(std::uint16_t tag) const;
    [[nodiscard]] std::vector<double> GetRationals(std::uint16_t tag, std::uint32_t most) const;

private:
    [[nodiscard]] std::vector<std::uint8_t> GetBytes(const Entry& entry, std::uint32_t most) const;

    CFileReader* m_file = nullptr;
    BSE::IErrorContext* m_context = nullptr;
    std::map<std::uint16_t, Entry> m_entries;
    std::uint64_t m_nextOffset = 0;
};

// Collects the tags of an image that is written, always with the low byte first.
class CDictionaryBuilder {
public:
    // Each replaces an older value of the tag.
    void Add(std::uint16_t tag, Type type, std::uint32_t value) { AddNumbers(tag, type, {&value, 1}); }
    void AddNumbers(std::uint16_t tag, Type type, std::span<const std::uint32_t> values);
    void AddRationals(std::uint16_t tag, std::initializer_list<double> values);
    // Values that are coded already.
    void AddBytes(std::uint16_t tag, Type type, std::uint32_t count, std::vector<std::uint8_t> bytes);
    // Values that stand in the file already.
    void AddWritten(std::uint16_t tag, Type type, std::uint32_t count, std::uint32_t position);

    [[nodiscard]] bool Has(std::uint16_t tag) const { return m_entries.contains(tag); }

    // Writes values and directory, and gives the directory's offset; nothing when that failed, or when the
    // file has grown beyond what 32 bits can address.
    std::optional<std::uint32_t> Write(BSE::CBufferedOutputStream& output, std::uint32_t nextOffset) const;
    // Where the offset of the next directory stands, for one at `offset`.
    [[nodiscard]] std::uint32_t GetLinkPosition(std::uint32_t offset) const;

private:
    struct Entry {
        Type type;
        std::uint32_t count;
        std::vector<std::uint8_t> bytes; // empty: the values are in the file
        std::uint32_t position = 0;
    };

    std::map<std::uint16_t, Entry> m_entries;
};

// Of one value; 1 for types that nobody knows.
[[nodiscard]] std::uint32_t GetTypeSize(Type type);

// Data begin at even offsets (TIFF 6.0, section 2). Gives the position then, or nothing when 32 bits don't
// hold it.
std::optional<std::uint32_t> AlignOutput(BSE::CBufferedOutputStream& output);

} // namespace TIFF
