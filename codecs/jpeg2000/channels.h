// Which output channel shows which component, and what each channel means.
#pragma once

#include "codecs/jpeg2000/boxes.h"

// Output channels come in the order colour, opacity, the rest. The channels that a palette makes of its index
// component stand first and are delivered as one: the index itself, as channel 0.
struct JP2_Channels {
    explicit JP2_Channels(std::pmr::memory_resource* memory) : roles(memory), components(memory) {}

    JP2_Vector<JP2_Channel_Role> roles;
    JP2_Vector<uint16_t> components; // the component that feeds each delivered channel
};

// How many colours a colour space has; 0 for an ICC profile, which tells itself, and for unknown ones.
uint32_t JP2_Color_Channels(uint32_t colorSpace);
// Also reorders the palette's columns to the order of the roles.
int32_t JP2_Channel_Mapping_Build(JP2_File_Info& info, uint32_t componentCount, JP2_Channels& channels);
