// The input is a font in plain text: what stands behind "eexec" gets encrypted here. A font that is read can
// be written and converted.
#include "fonts/formats/type1cipher.h"
#include "fonts/formats/type1converter.h"

#include <cstdlib>
#include <string_view>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr std::string_view kWord = "eexec\n";
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    const std::size_t clear = std::min(text.find(kWord), size - std::min(size, kWord.size())) + kWord.size();
    if (clear > size) return 0;
    std::vector<std::uint8_t> bytes(data, data + clear);
    PFB::Encrypt(bytes, {data + clear, size - clear}, PFB::kEexecKey, 4);

    PFB::CPFB font;
    if (!font.Read(bytes)) return 0;
    CFF::CCFF compact;
    std::vector<std::uint8_t> written;
    if (CFF::ConvertFromType1(font, compact) && compact.Write(written) && !compact.Read(written))
        std::abort();
    PFB::TSectionLengths lengths;
    written.clear();
    if (font.Write(written, false, lengths)) (void)font.Read(written);
    return 0;
}
