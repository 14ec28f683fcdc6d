/*
 * Works out the output channels of a file from its channel definitions, component mapping and
 * palette. Repeated definitions are dropped first, then a Builder makes one pass in one of two
 * ways, with or without a palette. Both ways take the colours first, then the opacity channels,
 * then what is left, and flags for used components and columns keep anything from being taken
 * twice. Results are appended to the caller's JP2_Channels, while the palette way also fills an
 * empty mapping and reorders the palette in the file info.
 */
#include "codecs/jpeg2000/channels.h"

#include <optional>

namespace {

// The channel type of whatever is neither a colour nor opacity; it goes with association 0.
constexpr uint32_t unspecified = 65535;

uint32_t ColorChannelCount(const JP2_File_Info& info) {
    return info.colorSpace == JP2_COLOR_ICC ? info.profileChannels : JP2_Color_Channels(info.colorSpace);
}

// The channel that "cdef" gives a role; of several, the first.
std::optional<uint32_t> FindChannel(const JP2_File_Info& info, uint32_t type, uint32_t association) {
    // Type 0 is a colour, and types 1 and 2 are opacity. Association 0 means the whole image,
    // while 1 and up number the colours.
    for (const JP2_Channel_Definition& definition : info.definitions)
        if (definition.role.type == type && definition.role.association == association)
            return definition.channel;
    return std::nullopt;
}

// "cdef" without the later definitions of a channel that has one already.
void DropRepeatedDefinitions(JP2_Vector<JP2_Channel_Definition>& definitions) {
    // The sort must be stable, because unique keeps the first of equal neighbours and that has to
    // be the one that came first in the file. It also puts the definitions in channel order for
    // FindChannel.
    std::stable_sort(definitions.begin(), definitions.end(),
                     [](const auto& a, const auto& b) { return a.channel < b.channel; });
    const auto same = [](const auto& a, const auto& b) { return a.channel == b.channel; };
    definitions.erase(std::unique(definitions.begin(), definitions.end(), same), definitions.end());
}

// Good for one Build call, since the flags and the column order are never reset.
class Builder {
public:
    Builder(JP2_File_Info& info, uint32_t componentCount, JP2_Channels& channels)
        : m_info(info), m_channels(channels), m_colors(ColorChannelCount(info)),
          m_componentUsed(componentCount, false, channels.roles.get_allocator()),
          m_columnUsed(info.palette.depths.size(), false, channels.roles.get_allocator()),
          m_columns(channels.roles.get_allocator()) {}

    int32_t Build_With_Palette() {
        JP2_Vector<JP2_Channel_Source>& mapping = m_info.mapping;
        // Without a mapping, every column becomes a channel made from component 0.
        if (mapping.empty())
            for (uint32_t column = 0; column < m_columnUsed.size(); ++column)
                mapping.push_back({0, true, column});
        const auto index =
            std::find_if(mapping.begin(), mapping.end(), [](const auto& s) { return s.throughPalette; });
        // The range check also covers the use of index->component as an index into m_componentUsed
        // further down.
        if (index == mapping.end() || index->component >= m_componentUsed.size())
            return JP2_Invalid_Component_Mapping;

        for (uint32_t color = 1; color <= m_colors; ++color) {
            // Without definitions the channels are the colours in order: colour 1 is channel 0,
            // colour 2 is channel 1.
            const auto channel =
                m_info.definitions.empty() ? std::optional(color - 1) : FindChannel(m_info, 0, color);
            if (!channel) return JP2_Invalid_Channel_Definition;
            // A colour has to come out of the palette here; one that is mapped directly, or whose
            // column is missing or already used, fails the build.
            if (*channel >= mapping.size() || !Take_Column(mapping[*channel], {0, color}))
                return JP2_Invalid_Component_Mapping;
        }
        // A refusal is no error at this point, because opacity that bypasses the palette is picked
        // up by the second pass below.
        For_Each_Opacity([&](uint32_t channel, JP2_Channel_Role role) {
            if (channel < mapping.size()) Take_Column(mapping[channel], role);
        });
        // Appends the columns that nothing has claimed, so that m_columns names each column
        // exactly once. Reorder_Palette relies on that to fill every place.
        for (uint32_t column = 0; column < m_columnUsed.size(); ++column)
            Take_Column({index->component, true, column}, {unspecified, 0});
        Reorder_Palette();

        m_componentUsed[index->component] = true;
        // The columns have added one role each, but their index component is delivered once and so
        // gets a single entry. It is marked as used so that the steps below don't add it again.
        m_channels.components.push_back(static_cast<uint16_t>(index->component));
        For_Each_Opacity([&](uint32_t channel, JP2_Channel_Role role) {
            if (channel < mapping.size() && !mapping[channel].throughPalette)
                Take_Component(mapping[channel].component, role);
        });
        Take_Other_Components(false);
        return JP2_Success;
    }

    void Build_Without_Palette() {
        uint32_t colorsFound = 0;
        for (uint32_t color = 1; color <= m_colors; ++color)
            if (const auto channel = FindChannel(m_info, 0, color))
                colorsFound += Take_Component(*channel, {0, color});
        For_Each_Opacity([&](uint32_t channel, JP2_Channel_Role role) { Take_Component(channel, role); });
        // Without definitions the first components serve as colours: of four components in sRGB, 0
        // to 2 become colours 1 to 3 and component 3 stays unspecified. If there are definitions,
        // a colour they leave out is not made up.
        Take_Other_Components(m_info.definitions.empty() && colorsFound < m_colors);
    }

private:
    template <typename Visitor>
    void For_Each_Opacity(Visitor visit) {
        // Opacity for the whole image comes before that of single colours, and type 1 before type
        // 2.
        for (uint32_t association = 0; association <= m_colors; ++association)
            for (uint32_t type : {1, 2})
                if (const auto channel = FindChannel(m_info, type, association))
                    visit(*channel, {type, association});
    }

    bool Take_Component(uint32_t component, JP2_Channel_Role role) {
        if (component >= m_componentUsed.size() || m_componentUsed[component]) return false;
        m_componentUsed[component] = true;
        m_channels.components.push_back(static_cast<uint16_t>(component));
        m_channels.roles.push_back(role);
        return true;
    }

    void Take_Other_Components(bool asColors) {
        for (uint32_t component = 0; component < m_componentUsed.size(); ++component) {
            // Colours are handed out this way only when no definitions exist, so no opacity has
            // been added and the number of roles is the number of colours so far.
            const bool isColor = asColors && m_channels.roles.size() < m_colors;
            Take_Component(component,
                           isColor ? JP2_Channel_Role{0, component + 1} : JP2_Channel_Role{unspecified, 0});
        }
    }

    bool Take_Column(const JP2_Channel_Source& source, JP2_Channel_Role role) {
        if (!source.throughPalette || source.column >= m_columnUsed.size() || m_columnUsed[source.column])
            return false;
        m_columnUsed[source.column] = true;
        m_columns.push_back(source.column);
        m_channels.roles.push_back(role);
        return true;
    }

    void Reorder_Palette() {
        JP2_Palette_Copy& palette = m_info.palette;
        const auto allocator = palette.depths.get_allocator();
        // Works from copies, since moving columns in place would overwrite some that are still
        // needed. If m_columns is 2, 0, 1, the old column 2 moves to the front.
        const JP2_Vector<uint8_t> depths(palette.depths, allocator),
            signedFlags(palette.signedFlags, allocator);
        const JP2_Vector<uint32_t> values(palette.values, allocator);
        for (std::size_t i = 0; i < m_columns.size(); ++i) {
            palette.depths[i] = depths[m_columns[i]];
            palette.signedFlags[i] = signedFlags[m_columns[i]];
            std::copy_n(values.begin() + std::ptrdiff_t{m_columns[i]} * palette.entryCount,
                        palette.entryCount,
                        palette.values.begin() + static_cast<std::ptrdiff_t>(i) * palette.entryCount);
        }
    }

    JP2_File_Info& m_info;
    JP2_Channels& m_channels;
    uint32_t m_colors;
    JP2_Vector<bool> m_componentUsed;
    JP2_Vector<bool> m_columnUsed;
    JP2_Vector<uint32_t> m_columns; // of the palette, in their new order
};

} // namespace

uint32_t JP2_Color_Channels(uint32_t colorSpace) {
    switch (colorSpace) {
    case JP2_COLOR_GRAY:
        return 1;
    case JP2_COLOR_SRGB:
    case JP2_COLOR_SYCC:
    case JP2_COLOR_LAB:
        return 3;
    case JP2_COLOR_CMYK:
        return 4;
    default:
        return 0;
    }
}

int32_t JP2_Channel_Mapping_Build(JP2_File_Info& info, uint32_t componentCount, JP2_Channels& channels) {
    // A mapping can't be followed without the palette it refers to.
    if (info.palette.Empty() && !info.mapping.empty()) return JP2_Missing_Palette;
    DropRepeatedDefinitions(info.definitions);
    Builder builder(info, componentCount, channels);
    if (!info.palette.Empty()) return builder.Build_With_Palette();
    builder.Build_Without_Palette();
    return JP2_Success;
}
