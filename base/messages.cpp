#include "base/error.h"

#include <algorithm>

namespace BSE {
namespace {

struct Message {
    std::uint32_t code;
    std::string_view text;
};

// Sorted by code.
constexpr Message kMessages[] = {
#include "base/messagetable.inc"
};

} // namespace

std::optional<std::string_view> FindMessage(std::uint32_t code) {
    const auto found = std::ranges::lower_bound(kMessages, code, {}, &Message::code);
    if (found == std::end(kMessages) || found->code != code) return std::nullopt;
    return found->text;
}

} // namespace BSE
