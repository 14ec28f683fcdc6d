// Colour spaces spelled out as in a file.
#pragma once

#include "base/streams/memory.h"
#include "pdf/color/colorspace.h"
#include "pdf/core/indirect.h"
#include "pdf/core/library.h"
#include "pdf/core/parser.h"
#include "pdf/core/streamobject.h"

#include <string>
#include <string_view>
#include <vector>

namespace PDF {

using CBytes = std::vector<unsigned char>;

// Turns PDF syntax such as "[/Pattern]" into an object. The parser is given no file, so the text
// has to stand on its own.
[[nodiscard]] inline CObjectPtr Read(std::string_view text) {
    const auto input = BSE::MakeObject<BSE::CMemoryStream>(
        std::span(reinterpret_cast<const unsigned char*>(text.data()), text.size()));
    CParser parser(nullptr, BSE::MakeObject<BSE::CBufferedInputStream>(input));
    // ParseObject starts from the token the scanner already holds, so the first one is fetched
    // here.
    parser.GetScanner().GetToken();
    return parser.ParseObject();
}

[[nodiscard]] inline CObjectPtr MakeStream(std::string_view dictionary, std::span<const unsigned char> data) {
    const CIndirectPtr object(new CIndirectObject(CObjectId(), nullptr, true));
    object->SetValueObject(Read(dictionary));
    object->SetStreamObject(Make<CStreamObject>(BSE::MakeObject<BSE::CMemoryStream>(data)));
    return object;
}

// Documents that are opened from now on convert with this engine.
inline void SelectEngine(std::string_view name) {
    CLibrary::GetLibrary().SetServices({.createCMS = &CCMS::Create});
    CLibrary::GetLibrary().SetCMSEngine(name);
}

// The number of pixels is the number of bytes divided by the components of the space: 6 bytes in a
// space of three components are 2 pixels, and bytes left over are dropped. An empty result stands
// for a null space as well as for a conversion that failed.
[[nodiscard]] inline CBytes Convert(const CColorSpace* space, CBytes pixels, TPixelFormat format) {
    if (!space) return {};
    const std::size_t count = pixels.size() / static_cast<std::size_t>(space->GetNComponents());
    CBytes converted(count * GetPixelSize(format));
    if (!space->ConvertRow(pixels.data(), converted.data(), count, format)) return {};
    return converted;
}

} // namespace PDF
