/*
 * Gives views of the constant tables that the included .inc file defines, so nothing is copied.
 */
#include "fonts/formats/cfftables.h"

namespace CFF {

namespace {

#include "fonts/formats/cfftables.inc"

} // namespace

std::span<const std::string_view> GetStandardStrings() {
    return kStandardStrings;
}

std::span<const std::uint16_t> GetPredefinedCharset(std::uint64_t offset) {
    // Any other offset gets an empty span, which makes the reader look for a custom charset.
    switch (offset) {
    case 0:
        return kISOAdobeCharset;
    case 1:
        return kExpertCharset;
    case 2:
        return kExpertSubsetCharset;
    default:
        return {};
    }
}

std::span<const std::uint16_t, 256> GetStandardEncoding() {
    return kStandardEncoding;
}

std::span<const std::uint16_t, 256> GetExpertEncoding() {
    return kExpertEncoding;
}

} // namespace CFF
