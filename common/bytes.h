/*
 * Views text as unsigned bytes without copying, so the text must outlive the view.
 */
#pragma once

#include <span>
#include <string_view>

namespace common {

[[nodiscard]] inline std::span<const unsigned char> ToBytes(std::string_view text) {
    return {reinterpret_cast<const unsigned char*>(text.data()), text.size()};
}

} // namespace common
