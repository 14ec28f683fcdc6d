// Numbers and names that a file holds many times over, kept once.
#pragma once

#include "pdf/core/object.h"

#include <array>
#include <cstddef>
#include <functional>

namespace PDF {

// Documents consist of few different numbers and names: the widths of fonts, coordinates, types. Nobody edits
// such a value, so whoever reads one equal to one read lately gets the same object. Each value has one place,
// where the last one read stays: the memory that this takes is bounded, whatever the file holds.
class CSharedValues {
public:
    [[nodiscard]] CObjectPtr GetInteger(std::int64_t value) {
        return Get(m_integers[static_cast<std::uint64_t>(value) % kPlaces], value);
    }
    // As a file has it, see CRealObject.
    [[nodiscard]] CObjectPtr GetReal(double value) {
        return Get(m_reals[std::hash<double>()(value) % kPlaces], value, CRealObject::Origin::Read);
    }
    [[nodiscard]] CObjectPtr GetName(std::string_view value) {
        return Get(m_names[std::hash<std::string_view>()(value) % kPlaces], value);
    }

private:
    static constexpr std::size_t kPlaces = 1024;
    template <typename T>
    using Places = std::array<BSE::CObjectPtr<T>, kPlaces>;

    template <typename T, typename TValue, typename... More>
    [[nodiscard]] static CObjectPtr Get(BSE::CObjectPtr<T>& place, TValue value, More... more) {
        if (!place || place->GetValue() != value) place = BSE::MakeObject<T>(value, more...);
        return place;
    }

    Places<CIntegerObject> m_integers;
    Places<CRealObject> m_reals;
    Places<CNameObject> m_names;
};

} // namespace PDF
