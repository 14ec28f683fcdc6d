/*
 * Turns JBIG2 pages into rows of samples and rows into JBIG2 data, with a codec that works through
 * callbacks. The decoder opens the document and decodes a first block in its constructor, so
 * damage there shows at once; DecodeRow then copies rows out of the block and has DecodeBlock
 * fetch the next one when needed. The codec's callbacks get the filter as their context and share
 * its memory budget, its input and its block. The encoder passes each row to the codec, and
 * EndImage collects the result and writes it. Samples are inverted in both directions, as the
 * codec takes ones for black.
 */
#include "base/filters/jbig2.h"

#include "base/errorcodes.h"
#include "base/memorywatch.h"
#include "codecs/jbig2/jb2.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>

namespace BSE {
namespace {

constexpr double kInchesPerMetre = 39.37007874015748;
constexpr std::uint64_t kBlockSize = 65536;
// A few bytes can ask for any number of symbols of any size. Real ones have room in memory for the page, a
// region of its size and as much again.
constexpr std::uint64_t kFreeMemory = 64 << 20;
constexpr std::uint64_t kPagesInMemory = 3;
// In front of each block that a decoder takes: how large it is.
constexpr std::size_t kBlockHead = alignof(std::max_align_t);

void* Allocate(std::uint32_t size, void*) {
    return std::malloc(size);
}

std::int32_t Free(void* block, void*) {
    std::free(block);
    return block ? JB2_SUCCESS : JB2_ERROR_NOTHING_TO_FREE;
}

// Nothing may be thrown through the codec; a report that fails is a report less.
void Report(const char* text, std::int32_t severity, void* context) noexcept try {
    const bool isError = severity == JB2_SEVERITY_ERROR;
    // Empty texts are dropped, and so is whatever is neither an error nor a warning.
    if (!*text || (!isError && severity != JB2_SEVERITY_WARNING)) return;
    ReportError(static_cast<IErrorContext*>(context),
                std::make_unique<CJBIG2Error>(isError ? BSE_ERROR_JB2 : BSE_WARNING_JB2, text));
} catch (...) {
}

// Rounds to the nearest whole number: 300 dots per inch give 11811.02, with the half 11811.52, and
// so 11811. The clamp keeps the conversion within 32 bits. 0 stays 0, which Start takes for no
// resolution.
std::uint32_t ToDotsPerMetre(double dotsPerInch) {
    return static_cast<std::uint32_t>(std::clamp(dotsPerInch * kInchesPerMetre + 0.5, 0.0, 4294967295.0));
}

} // namespace

CJBIG2Error::CJBIG2Error(std::uint32_t code, std::string_view text) : CError(code) {
    m_properties.SetText("msg", text);
}

// Nested in the filter so that the functions can reach its private members through the context
// pointer.
struct CJBIG2DecodeFilter::Callbacks {
    static void* Allocate(std::uint32_t size, void* context) {
        std::uint64_t& free = static_cast<CJBIG2DecodeFilter*>(context)->m_freeMemory;
        // The head is charged as well: with a head of 16 bytes, a request for 100 takes 116 from
        // the budget. Free gives back the same number.
        const std::uint64_t needed = size + kBlockHead;
        // A request beyond the budget looks to the codec like a failed malloc.
        auto* block = needed <= free ? static_cast<unsigned char*>(std::malloc(needed)) : nullptr;
        if (!block) return nullptr;
        std::memcpy(block, &needed, sizeof needed);
        free -= needed;
        // The head is as long as the strictest alignment, so the codec's part of the block is
        // aligned as malloc would have it.
        return block + kBlockHead;
    }

    static std::int32_t Free(void* block, void* context) {
        if (!block) return JB2_ERROR_NOTHING_TO_FREE;
        // The codec knows only the address behind the head; malloc's own address lies in front of
        // it.
        unsigned char* const start = static_cast<unsigned char*>(block) - kBlockHead;
        std::uint64_t size = 0;
        std::memcpy(&size, start, sizeof size);
        static_cast<CJBIG2DecodeFilter*>(context)->m_freeMemory += size;
        std::free(start);
        return JB2_SUCCESS;
    }

    // The codec sees the shared segments and the page's own as one piece of data.
    static std::uint32_t Read(void* buffer, std::uint32_t offset, std::uint32_t count, void* context) noexcept
        try {
        const auto* filter = static_cast<CJBIG2DecodeFilter*>(context);
        auto* to = static_cast<unsigned char*>(buffer);
        // Offsets below this length belong to the shared segments, the rest to the page. With 100
        // shared bytes, a read of 30 at offset 90 takes 10 from Globals, then 20 from the source
        // at position 90 + 10 - 100 = 0.
        const std::uint64_t globals = filter->m_parameters.GlobalsLength;
        std::uint64_t total = 0;
        if (offset < globals) {
            if (!filter->m_parameters.Globals->SetPos(offset)) return 0;
            total =
                filter->m_parameters.Globals->ReadAll(to, std::min<std::uint64_t>(count, globals - offset));
            // If the shared segments end sooner than their length says, the read stops short.
            // Going on would put page data where the missing bytes belong.
            if (offset + total < globals) return static_cast<std::uint32_t>(total);
        }
        const auto position = static_cast<std::int64_t>(offset + total - globals);
        if (total < count && filter->m_input->SetPos(position))
            total += filter->m_input->ReadAll(to + total, count - total);
        return static_cast<std::uint32_t>(total);
    } catch (...) {
        // An exception must not pass through the codec, so it becomes a read of nothing.
        return 0;
    }

    static std::int32_t TakeLine(const std::uint8_t* line, std::uint32_t row, std::uint32_t, std::uint32_t,
                                 void* context) {
        auto* filter = static_cast<CJBIG2DecodeFilter*>(context);
        // The row is taken as counted from the top of the region asked for, not of the page, since
        // m_block holds no more than that region.
        InvertSamples(line, filter->m_block.data() + row * filter->m_rowSize, filter->m_rowSize);
        return JB2_SUCCESS;
    }
};

CJBIG2DecodeFilter::CJBIG2DecodeFilter(CByteStreamPtr source, IErrorContext* context)
    : CRowDecodeFilter(std::move(source), context), m_freeMemory(kFreeMemory) {}

CJBIG2DecodeFilter::CJBIG2DecodeFilter(CByteStreamPtr source, CJBIG2Parameters* parameters,
                                       IErrorContext* context)
    : CJBIG2DecodeFilter(std::move(source), context) {
    // The filter works on its own copy, because Read needs Globals and GlobalsLength for as long
    // as the document is open.
    if (parameters) m_parameters = *parameters;
    // With a length of 0, Read never touches the missing stream.
    if (!m_parameters.Globals.IsValid()) m_parameters.GlobalsLength = 0;
    // Zeros are black: whoever got none for rows that can't be decoded would show a picture all the same.
    const CMemoryWatch memory;
    const bool isDecoded = m_input && Open() && DecodeBlock();
    std::uint32_t work = 0;
    // This must be asked before the document is closed below. The codec's number is scaled by
    // 1024: 3 becomes 3072 pixels.
    if (m_document && JB2_Document_Get_Property(m_document, JB2_PROP_WORK, &work) >= 0)
        m_parameters.Work = std::uint64_t{work} << 10;
    if (m_input && !isDecoded) {
        // If this throws, the destructor still runs and closes the document, since the delegated
        // constructor has already finished.
        memory.Check();
        m_rowSize = 0;
        if (m_document) JB2_Document_End(&m_document);
    }
    // Failures are written back too, so the caller gets the work done and whatever Open had found
    // by then.
    if (parameters) *parameters = m_parameters;
}

CJBIG2DecodeFilter::~CJBIG2DecodeFilter() {
    // Closing gives blocks back through Callbacks::Free, which updates m_freeMemory; it has to
    // happen while the filter's members still exist.
    if (m_document) JB2_Document_End(&m_document);
}

bool CJBIG2DecodeFilter::Open() {
    // The codec counts in 32 bits.
    const auto length = static_cast<std::uint64_t>(std::max<std::int64_t>(m_inner->GetLength(), 0));
    if (m_parameters.GlobalsLength > UINT32_MAX || length > UINT32_MAX) return false;
    // Must come before the start, where the codec may already allocate. 1 MiB of coded data raises
    // the budget from 64 to 68 MiB.
    m_freeMemory += 4 * (m_parameters.GlobalsLength + length);
    if (JB2_Document_Start(&m_document, Callbacks::Allocate, this, Callbacks::Free, this, Callbacks::Read,
                           this, Report, m_context) < 0)
        return false;
    const auto get = [this](std::uint32_t key) {
        std::uint32_t value = 0;
        // A property the codec can't supply reads as 0.
        return JB2_Document_Get_Property(m_document, key, &value) < 0 ? 0 : value;
    };
    // Read before the page is chosen, so that the caller learns the count even if the wanted page
    // doesn't exist.
    m_parameters.PageCount = get(JB2_PROP_PAGE_COUNT);
    // Pages count from 1 here and from 0 in the codec, which starts out on the first one. The
    // properties below describe the chosen page, so the choice comes first.
    if (m_parameters.Page != 1 && JB2_Document_Set_Page(m_document, m_parameters.Page - 1) < 0) return false;
    m_parameters.Width = get(JB2_PROP_WIDTH);
    m_parameters.Height = get(JB2_PROP_HEIGHT);
    // From dots per metre to dots per inch: 11811 * 0.0254 = 299.9994.
    m_parameters.XResolution = get(JB2_PROP_X_RESOLUTION) * 0.0254;
    m_parameters.YResolution = get(JB2_PROP_Y_RESOLUTION) * 0.0254;
    if (get(JB2_PROP_DECODABLE) == 0) {
        // The codec would leave out what it can't decode and call the rest a page.
        Report("The page holds regions that can't be decoded.", JB2_SEVERITY_ERROR, m_context);
        return false;
    }
    m_height = m_parameters.Height;
    // A page without rows gets row size 0, and Open fails on it.
    m_rowSize = m_height > 0 ? ComputeRowSize(m_parameters.Width, 1, 1) : 0;
    // The page's share can be added only now that its size is known. For 3508 rows of 310 bytes
    // that is 3 * 310 * 3508 = 3262440 bytes.
    m_freeMemory += kPagesInMemory * m_rowSize * m_parameters.Height;
    return m_rowSize > 0;
}

bool CJBIG2DecodeFilter::Rewind() {
    // The block is kept. If it still begins with row 0, as in an image that fits into one block,
    // the codec isn't called again for it.
    m_nextRow = 0;
    return CRowDecodeFilter::Rewind();
}

bool CJBIG2DecodeFilter::DecodeRow(unsigned char* to) {
    if (m_nextRow == m_height) {
        m_atEnd = true;
        return false;
    }
    const auto blockRows = static_cast<std::int64_t>(m_block.size() / m_rowSize);
    // Also false for a block that was cleared after a failure, because it has no rows.
    const bool isHeld = m_nextRow >= m_blockStart && m_nextRow < m_blockStart + blockRows;
    if (!isHeld && !DecodeBlock()) return false;
    // With a block that starts at row 211 and rows of 310 bytes, row 250 lies at 39 * 310 = 12090.
    std::copy_n(m_block.data() + static_cast<std::uint64_t>(m_nextRow - m_blockStart) * m_rowSize, m_rowSize,
                to);
    ++m_nextRow;
    return true;
}

// The codec keeps the decoded page: blocks only spare calls.
bool CJBIG2DecodeFilter::DecodeBlock() {
    if (!m_document) return false;
    // Rows of 310 bytes make blocks of 65536 / 310 = 211 rows. A row longer than kBlockSize still
    // gets a block of its own, and the last block holds what is left: 132 rows of 3508.
    const auto rows = std::min(static_cast<std::int64_t>(std::max<std::uint64_t>(kBlockSize / m_rowSize, 1)),
                               m_height - m_nextRow);
    // The codec fills the block through TakeLine during the call below, so it must have its full
    // size before that.
    m_block.resize(static_cast<std::uint64_t>(rows) * m_rowSize);
    m_blockStart = m_nextRow;
    // The right and lower bounds lie just behind the last column and row.
    const JB2_Region region{0, m_parameters.Width, static_cast<std::uint32_t>(m_nextRow),
                            static_cast<std::uint32_t>(m_nextRow + rows)};
    const CMemoryWatch memory;
    const std::int32_t result =
        JB2_Document_Decompress_Page(m_document, {1, 1}, region, Callbacks::TakeLine, this);
    if (result >= 0) return true;
    memory.Check();
    if (result == JB2_ERROR_OUT_OF_MEMORY)
        ReportError(m_context, kErrorOutOfMemory); // the codec may be silent
    // Rows of a block that broke off half-way must not count as held.
    m_block.clear();
    SetFailed();
    return false;
}

CJBIG2EncodeFilter::CJBIG2EncodeFilter(CByteStreamPtr target, IErrorContext* context)
    : CRowEncodeFilter(std::move(target), context) {}

CJBIG2EncodeFilter::CJBIG2EncodeFilter(CByteStreamPtr target, const CJBIG2Parameters& parameters,
                                       IErrorContext* context)
    : CJBIG2EncodeFilter(std::move(target), context) {
    const CMemoryWatch memory;
    if (!Start(parameters)) {
        memory.Check();
        return;
    }
    m_rowSize = ComputeRowSize(parameters.Width, 1, 1);
    m_height = parameters.Height;
    // Room for one inverted row, used again for each: the caller's row is const and stays as it
    // is.
    m_line.resize(m_rowSize);
}

bool CJBIG2EncodeFilter::Start(const CJBIG2Parameters& parameters) {
    if (JB2_Compress_Start(&m_compression, Allocate, nullptr, Free, nullptr, Report, m_context) < 0)
        return false;
    const std::pair<std::uint32_t, std::uint32_t> properties[] = {
        {JB2_PROP_WIDTH, parameters.Width},
        {JB2_PROP_HEIGHT, parameters.Height},
        {JB2_PROP_X_RESOLUTION, ToDotsPerMetre(parameters.XResolution)},
        {JB2_PROP_Y_RESOLUTION, ToDotsPerMetre(parameters.YResolution)},
        {JB2_PROP_BITMAP_CODER, 20},
        {JB2_PROP_GENERIC_TEMPLATE, 0},
        {JB2_PROP_SYMBOL_MATCHING, 1},
        {JB2_PROP_TEXT_TEMPLATE, 0},
        {JB2_PROP_MATCHING_QUALITY, 10},
        {JB2_PROP_ENCODING_MODE, 0},
    };
    // Stops at the first property that the codec refuses, and Start fails with it.
    return std::ranges::all_of(properties, [this](const auto& property) {
        const auto& [key, value] = property;
        const bool isResolution = key == JB2_PROP_X_RESOLUTION || key == JB2_PROP_Y_RESOLUTION;
        // None, which the codec only knows as not set.
        if (isResolution && value == 0) return true;
        return JB2_Compress_Set_Property(m_compression, key, value) >= 0;
    });
}

CJBIG2EncodeFilter::~CJBIG2EncodeFilter() {
    // Comes first, while m_compression and the overrides of this class can still be used.
    Close();
    // Only a compression that EndImage hasn't ended is left here; the null says that its document
    // isn't wanted.
    if (m_compression) JB2_Compress_End(&m_compression, nullptr);
}

bool CJBIG2EncodeFilter::EncodeRow(const unsigned char* row) {
    InvertSamples(row, m_line.data(), m_rowSize);
    const CMemoryWatch memory;
    if (JB2_Compress_Line(m_compression, m_line.data()) >= 0) return true;
    memory.Check();
    return false;
}

// The data are gathered first: a failure half-way leaves the target as it was.
bool CJBIG2EncodeFilter::EndImage() {
    const CMemoryWatch memory;
    JB2_Document_Handle* document = nullptr;
    const std::int32_t compressed = JB2_Compress_End(&m_compression, &document);
    // The handle is used up even if ending failed. The destructor would otherwise end it a second
    // time.
    m_compression = nullptr;
    std::vector<unsigned char> coded;
    const auto write = [](const void* bytes, std::uint32_t, std::uint32_t count,
                          void* to) noexcept -> std::uint32_t {
        try {
            const auto* from = static_cast<const unsigned char*>(bytes);
            auto& data = *static_cast<std::vector<unsigned char>*>(to);
            // Pieces are appended as they arrive; the number that comes with each is ignored.
            data.insert(data.end(), from, from + count);
            return count;
        } catch (...) {
            // Fewer bytes than were offered tell the codec that the write failed.
            return 0;
        }
    };
    bool isCoded = compressed >= 0 && document;
    // Runs even if the compression reported a failure, because a document handed out must be
    // closed. The &= keeps that earlier failure.
    if (document) {
        isCoded &=
            JB2_Document_Export_Document(document, write, &coded, cJB2_Export_Format_Stream_For_PDF) >= 0;
        JB2_Document_End(&document);
    }
    if (!isCoded) memory.Check();
    // An empty result counts as a failure too, and the target isn't touched.
    return isCoded && !coded.empty() && m_output->WriteAll(coded.data(), coded.size());
}

} // namespace BSE
