// The last step of decoding: rows of one tile-component become sample values, are scaled if asked, and the
// part that lies in the requested region goes to the caller.
#pragma once

#include "codecs/jpeg2000/structure.h"

struct JP2_Output_Settings {
    JP2_Output_Callback callback = nullptr;
    void* context = nullptr;
    bool bigEndian = false;
    bool bitonalAsGray = false;
    bool hasPalette = false; // values are indexes: scaling picks one instead of mixing them
    uint32_t enlarge = 1;
};

class JP2_Component_Output {
public:
    // `resolution` is what the rows come in. `bounds` is where the tile-component lies in the output,
    // `region` what the caller wants of it, both before the region's corner becomes the origin. `averaging`
    // is what remains to be scaled down. All references must outlive this object.
    JP2_Component_Output(std::pmr::memory_resource* memory, const JP2_Output_Settings& settings,
                         const JP2_Tile_Component& component, const JP2_Rect& resolution,
                         const JP2_Rect& bounds, const JP2_Rect& region, uint32_t averaging,
                         uint16_t channel);

    // Takes the next row, top to bottom; null for one that was not decoded because the region doesn't need
    // it.
    int32_t Push_Row(const void* row);

private:
    void Convert(const void* row, uint32_t column, uint32_t count);
    int32_t Push_Direct(const void* row, uint32_t y);
    int32_t Push_Averaged(const void* row, uint32_t y);
    void Mix_Row();
    int32_t Push_Enlarged(const void* row, bool isLast);
    int32_t Deliver_Repeated(uint32_t sourceRow);
    int32_t Deliver_Blended(const JP2_Vector<int32_t>& from, const JP2_Vector<int32_t>& to,
                            uint32_t sourceRow);
    int32_t Deliver_Scaled(uint32_t sourceRow, uint32_t t);
    int32_t Deliver(const int32_t* values, uint32_t y, uint32_t x, uint32_t count);
    int64_t Value(int32_t value) const;

    const JP2_Output_Settings& m_settings;
    const JP2_Tile_Component& m_component;
    JP2_Rect m_resolution;
    JP2_Rect m_bounds;
    JP2_Rect m_region;
    uint32_t m_averaging;
    uint16_t m_channel;
    uint32_t m_depth;
    uint32_t m_row = 0;             // rows taken so far
    uint32_t m_rowsMixed = 0;       // into the averaged row
    JP2_Vector<int32_t> m_values;   // the row as sample values
    JP2_Vector<int32_t> m_previous; // enlarging: the row before
    JP2_Vector<int32_t> m_scaled;
    JP2_Vector<uint8_t> m_samples;
};
