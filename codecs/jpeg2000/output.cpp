/*
 * Turns the rows of one tile component into calls of the output callback. Push_Row takes them from
 * top to bottom and sends each down one of three ways: direct, averaged into fewer rows, or
 * enlarged into more. All three end in Deliver, which clips to m_region, packs the samples and
 * calls back. A nonzero result of the callback stops the current push and is passed up as its
 * result.
 */
#include "codecs/jpeg2000/output.h"

#include "codecs/jpeg2000/samples.h"

#include <bit>

JP2_Component_Output::JP2_Component_Output(std::pmr::memory_resource* memory,
                                           const JP2_Output_Settings& settings,
                                           const JP2_Tile_Component& component, const JP2_Rect& resolution,
                                           const JP2_Rect& bounds, const JP2_Rect& region, uint32_t averaging,
                                           uint16_t channel)
    : m_settings(settings), m_component(component), m_resolution(resolution), m_bounds(bounds),
      m_region(region), m_averaging(averaging), m_channel(channel),
      m_depth(settings.bitonalAsGray && component.component.depth == 1 ? 8 : component.component.depth),
      m_values(memory), m_previous(memory), m_scaled(memory), m_samples(memory) {}

int32_t JP2_Component_Output::Push_Row(const void* row) {
    // Rows that deliver nothing count too, so that later ones keep their place.
    const uint32_t y = m_resolution.y0 + m_row++;
    if (m_bounds.Empty()) return JP2_Success;
    if (!row) {
        // Without this the next row would be blended with one from before the gap.
        m_previous.clear();
        return JP2_Success;
    }
    if (m_settings.enlarge > 1) return Push_Enlarged(row, y + 1 == m_resolution.y1);
    return m_averaging > 1 ? Push_Averaged(row, y) : Push_Direct(row, y);
}

void JP2_Component_Output::Convert(const void* row, uint32_t column, uint32_t count) {
    m_values.resize(count);
    const std::size_t offset = std::size_t{column} * (m_component.wide ? 4 : 2);
    JP2_Convert_Output(m_component, static_cast<const uint8_t*>(row) + offset, m_settings.bitonalAsGray,
                       m_values.data(), count);
}

int32_t JP2_Component_Output::Push_Direct(const void* row, uint32_t y) {
    const JP2_Rect wanted = JP2_Intersect(m_bounds, m_region);
    if (wanted.Empty() || y < wanted.y0 || y >= wanted.y1) return JP2_Success;
    Convert(row, wanted.x0 - m_bounds.x0, wanted.Width());
    return Deliver(m_values.data(), y, wanted.x0, wanted.Width());
}

// Blocks of rows are averaged into one. A block that starts above the tile belongs to the tile there. Of
// palette indexes, which can't be averaged, the block's first row and in it the last index of each column
// count.
int32_t JP2_Component_Output::Push_Averaged(const void* row, uint32_t y) {
    // With an averaging of 4 and m_bounds.y0 at 2, rows 6 and 7 give 1 and are skipped; row 8
    // starts the first block.
    if (y / m_averaging < m_bounds.y0) return JP2_Success;
    if (m_rowsMixed == 0 || !m_settings.hasPalette) {
        Convert(row, 0, m_resolution.Width());
        Mix_Row();
    }
    ++m_rowsMixed;
    // A block ends at a multiple of m_averaging, or early at the last row; the running mean is
    // complete after any number of rows.
    if ((y + 1) % m_averaging != 0 && y + 1 != m_resolution.y1) return JP2_Success;
    m_rowsMixed = 0;
    return Deliver(m_scaled.data(), y / m_averaging, m_bounds.x0, m_bounds.Width());
}

void JP2_Component_Output::Mix_Row() {
    const uint64_t sourceWidth = m_resolution.Width(), width = m_bounds.Width();
    m_scaled.resize(width);
    std::size_t source = 0;
    for (uint64_t x = 0; x < width; ++x) {
        int64_t sum = 0, count = 0;
        // Of 10 columns for 3, columns 0 to 3 go to x = 0, 4 to 6 to x = 1 and 7 to 9 to x = 2.
        // The width must not exceed sourceWidth, or some x would get no column and count would
        // stay 0.
        for (; source < sourceWidth && source * width / sourceWidth == x; ++source, ++count)
            sum += Value(m_values[source]);
        // Otherwise a running mean: rows of 10, 20 and 33 give 10, then 15, then (15 * 2 + 33) / 3
        // = 21. In a block's first row m_rowsMixed is 0, which cancels what the last block left in
        // m_scaled.
        if (m_settings.hasPalette)
            m_scaled[x] = m_values[source - 1];
        else
            m_scaled[x] =
                static_cast<int32_t>((Value(m_scaled[x]) * m_rowsMixed + sum / count) / (m_rowsMixed + 1));
    }
}

int32_t JP2_Component_Output::Push_Enlarged(const void* row, bool isLast) {
    const uint32_t sourceRow = m_row - 1;
    Convert(row, 0, m_resolution.Width());
    if (m_settings.hasPalette) return Deliver_Repeated(sourceRow);
    // A source row is delivered only once its successor is here to blend with, hence one row late
    // and under the number before.
    if (!m_previous.empty())
        if (int32_t result = Deliver_Blended(m_previous, m_values, sourceRow - 1)) return result;
    m_previous.swap(m_values);
    // The last row has no successor, so blending it with itself repeats it.
    return isLast ? Deliver_Blended(m_previous, m_previous, sourceRow) : JP2_Success;
}

int32_t JP2_Component_Output::Deliver_Repeated(uint32_t sourceRow) {
    m_scaled.clear();
    for (int32_t value : m_values) m_scaled.insert(m_scaled.end(), m_settings.enlarge, value);
    for (uint32_t t = 0; t < m_settings.enlarge; ++t)
        if (int32_t result = Deliver_Scaled(sourceRow, t)) return result;
    return JP2_Success;
}

// The rows from one source row up to the next, and in each of them the same between the columns.
int32_t JP2_Component_Output::Deliver_Blended(const JP2_Vector<int32_t>& from, const JP2_Vector<int32_t>& to,
                                              uint32_t sourceRow) {
    const int64_t factor = m_settings.enlarge;
    // From 10 to 20 with a factor of 4, steps 0 to 3 give 10, 12, 15 and 17; b itself opens the
    // next stretch.
    const auto blend = [factor](int64_t a, int64_t b, int64_t step) { return a + (b - a) * step / factor; };
    m_scaled.resize(from.size() * m_settings.enlarge);
    for (uint32_t t = 0; t < m_settings.enlarge; ++t) {
        int32_t* out = m_scaled.data();
        int64_t left = blend(Value(from[0]), Value(to[0]), t);
        for (std::size_t x = 0; x < from.size(); ++x) {
            // The last column is its own neighbour and so stays level to the right edge.
            const std::size_t next = std::min(x + 1, from.size() - 1);
            const int64_t right = blend(Value(from[next]), Value(to[next]), t);
            for (int64_t s = 0; s < factor; ++s) *out++ = static_cast<int32_t>(blend(left, right, s));
            left = right;
        }
        if (int32_t result = Deliver_Scaled(sourceRow, t)) return result;
    }
    return JP2_Success;
}

// The t-th of the rows made from a source row.
int32_t JP2_Component_Output::Deliver_Scaled(uint32_t sourceRow, uint32_t t) {
    return Deliver(m_scaled.data(), m_bounds.y0 + sourceRow * m_settings.enlarge + t, m_bounds.x0,
                   static_cast<uint32_t>(m_scaled.size()));
}

int32_t JP2_Component_Output::Deliver(const int32_t* values, uint32_t y, uint32_t x, uint32_t count) {
    // For values from x = 100 to 150 and a region from 120 to 200, the first 20 are skipped and 30
    // go out at column 0 of the region.
    const uint32_t x0 = std::max(x, m_region.x0), x1 = std::min(x + count, m_region.x1);
    if (y < m_region.y0 || y >= m_region.y1 || x0 >= x1) return JP2_Success;
    m_samples.resize(std::size_t{x1 - x0} * JP2_Sample_Bytes(m_depth));
    const bool swapBytes = m_settings.bigEndian != (std::endian::native == std::endian::big);
    JP2_Pack_Samples(values + (x0 - x), m_depth, swapBytes, m_samples.data(), x1 - x0);
    // The samples stand in a buffer that the next delivery overwrites.
    return m_settings.callback(m_samples.data(), m_channel, y - m_region.y0, x0 - m_region.x0, x1 - x0,
                               m_settings.context);
}

// Unsigned samples of 32 bits only fit the row as a bit pattern.
int64_t JP2_Component_Output::Value(int32_t value) const {
    return m_component.component.isSigned ? int64_t{value} : int64_t{static_cast<uint32_t>(value)};
}
