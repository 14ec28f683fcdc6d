#pragma once

#include "base/object.h"

#include <cstdint>
#include <string_view>

namespace BSE {

// Converts pixels of interleaved 8-bit components. Counts are in pixels.
class IColorSpace : public CObject {
public:
    [[nodiscard]] virtual std::string_view GetName() const = 0;
    [[nodiscard]] virtual int GetComponentCount() const = 0;
    // Empty for an index that doesn't exist.
    [[nodiscard]] virtual std::string_view GetComponentName(int index) const = 0;
    virtual bool ToRGB(const unsigned char* from, unsigned char* to, std::int64_t count) const = 0;
    virtual bool FromRGB(const unsigned char* from, unsigned char* to, std::int64_t count) const = 0;
};

// Full-range YCbCr as in JFIF. Results are cut, not rounded.
class CColorSpaceYCC final : public IColorSpace {
public:
    [[nodiscard]] std::string_view GetName() const override { return "YCbCr"; }
    [[nodiscard]] int GetComponentCount() const override { return 3; }
    [[nodiscard]] std::string_view GetComponentName(int index) const override;
    bool ToRGB(const unsigned char* from, unsigned char* to, std::int64_t count) const override;
    bool FromRGB(const unsigned char* from, unsigned char* to, std::int64_t count) const override;
};

} // namespace BSE
