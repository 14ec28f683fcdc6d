// The colour spaces that colour management converts: those of devices, the calibrated ones and those with an
// ICC profile.
#pragma once

#include "pdf/color/colorspace.h"

namespace PDF {

// Makes a transform for each target when it is first needed. Single colours go through the same transforms as
// rows of pixels.
class CManagedColorSpace : public CColorSpace {
public:
    [[nodiscard]] TPixelFormat GetPixelFormat() const override;
    // Reads one byte a component and writes whole pixels of the target format, so the caller has
    // to provide room for count of those. The result says whether the pixels can be used.
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override;
    [[nodiscard]] CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const override;

protected:
    // The object goes on to the base class, while the cache is kept as a reference and so has to
    // outlive the space.
    CManagedColorSpace(TColorSpaceFamily family, int components, CObjectPtr object, CColorSpaceCache& cache)
        : CColorSpace(family, components, std::move(object)), m_cache(cache) {}

    [[nodiscard]] CColorSpaceCache& GetCache() const { return m_cache; }
    // The pointer is borrowed: the space keeps its own profile in m_profile. The method is virtual
    // because CDeviceColorSpace answers in its own way, so a caller mustn't assume that the
    // profile came through SetProfile.
    [[nodiscard]] virtual const CColorProfile* GetProfile() const { return m_profile.get(); }
    void SetProfile(CColorProfilePtr profile) { m_profile = std::move(profile); }
    // The colour as one pixel for the engine.
    virtual void Quantize(const CColorValue& color, unsigned char* pixel) const;
    // Null when the engine can't make it.
    [[nodiscard]] const CColorTransform* GetTransform(TPixelFormat format) const;

private:
    struct CTarget {
        // Needed beside the pointer, because a null transform alone couldn't tell a target that
        // hasn't been tried from one that the engine can't make.
        bool isKnown = false;
        CColorTransformPtr transform;
    };

    CColorSpaceCache& m_cache;
    CColorProfilePtr m_profile;
    // Mutable because conversions are const and yet fill it on first use. The number of the format
    // is the index, so a sixth format would need a sixth place.
    mutable std::array<CTarget, 5> m_targets; // by pixel format
};

// Gray, RGB and CMYK share this class and differ in the format given to the constructor. The gray
// class replaces both conversions, the RGB class that of rows alone, and the CMYK class neither.
class CDeviceColorSpace : public CManagedColorSpace {
public:
    CDeviceColorSpace(TColorSpaceFamily family, TPixelFormat format, CColorSpaceCache& cache);
    [[nodiscard]] std::string GetComponentName(int index) const override;
    [[nodiscard]] TPixelFormat GetPixelFormat() const override { return m_format; }
    // The format decides, not the values: CMYK isn't gray here even where black is the one ink in
    // use.
    [[nodiscard]] bool IsGray() const override { return m_format == TPixelFormat::Gray; }
    [[nodiscard]] bool HasColor() const override { return !IsGray(); }
    // Within the device's own colours nothing is managed.
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override;
    [[nodiscard]] CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const override;

protected:
    [[nodiscard]] const CColorProfile* GetProfile() const override;

private:
    // Fixed for the life of the space, since the answers about gray and colour follow from it.
    const TPixelFormat m_format;
};

class CDeviceGrayColorSpace final : public CDeviceColorSpace {
public:
    explicit CDeviceGrayColorSpace(CColorSpaceCache& cache)
        : CDeviceColorSpace(TColorSpaceFamily::DeviceGray, TPixelFormat::Gray, cache) {}
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override;
    [[nodiscard]] CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const override;
};

class CDeviceRGBColorSpace final : public CDeviceColorSpace {
public:
    explicit CDeviceRGBColorSpace(CColorSpaceCache& cache)
        : CDeviceColorSpace(TColorSpaceFamily::DeviceRGB, TPixelFormat::RGB, cache) {}
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override;
};

class CDeviceCMYKColorSpace final : public CDeviceColorSpace {
public:
    explicit CDeviceCMYKColorSpace(CColorSpaceCache& cache)
        : CDeviceColorSpace(TColorSpaceFamily::DeviceCMYK, TPixelFormat::CMYK, cache) {}
};

class CCalGrayColorSpace final : public CManagedColorSpace {
public:
    CCalGrayColorSpace(CObjectPtr array, CColorSpaceCache& cache);
    [[nodiscard]] std::string GetComponentName(int index) const override;
    [[nodiscard]] bool IsGray() const override { return true; }
};

class CCalRGBColorSpace final : public CManagedColorSpace {
public:
    CCalRGBColorSpace(CObjectPtr array, CColorSpaceCache& cache);
    [[nodiscard]] std::string GetComponentName(int index) const override;
    [[nodiscard]] bool HasColor() const override { return true; }
};

class CLabColorSpace final : public CManagedColorSpace {
public:
    CLabColorSpace(CObjectPtr array, CColorSpaceCache& cache);
    [[nodiscard]] std::string GetComponentName(int index) const override;
    // The span points into m_range, so it is good for as long as the space lives.
    [[nodiscard]] std::span<const CInterval> GetDefaultDecode() const override { return m_range; }
    [[nodiscard]] bool HasColor() const override { return true; }
    // Rows go their own way here because samples first have to be brought from m_range to the
    // scale of the engine.
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override;

protected:
    // Does for a single colour what the byte tables do for rows. Both have to agree, or a filled
    // area and an image of the same colour would differ.
    void Quantize(const CColorValue& color, unsigned char* pixel) const override;

private:
    // In the order L*, a*, b*. With these limits a sample of 0 for a* stands for -100, 51 for -60
    // and 255 for 100.
    std::array<CInterval, 3> m_range{{{0, 100}, {-100, 100}, {-100, 100}}};
    // Samples cover the range of the space, the engine's bytes always the same one.
    std::array<std::array<unsigned char, 256>, 2> m_engineBytes; // of a* and b*
};

// Without a profile that the engine can use, its alternate space takes over.
class CICCBasedColorSpace final : public CManagedColorSpace {
public:
    CICCBasedColorSpace(CObjectPtr array, CColorSpaceCache& cache);
    [[nodiscard]] std::string GetComponentName(int index) const override;
    [[nodiscard]] std::span<const CInterval> GetDefaultDecode() const override;
    // Borrowed and possibly null: the space holds a plain pointer and doesn't delete what it
    // points to.
    [[nodiscard]] const CColorSpace* GetAlternateColorSpace() const override { return m_alternate; }
    [[nodiscard]] TPixelFormat GetPixelFormat() const override;
    // The number of components decides, without a look at the profile: one is gray, three or four
    // are colour.
    [[nodiscard]] bool IsGray() const override { return GetNComponents() == 1; }
    [[nodiscard]] bool HasColor() const override { return GetNComponents() > 1; }
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override;
    [[nodiscard]] CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const override;

private:
    // DeviceCMYK for inks that are to be inks; otherwise null.
    [[nodiscard]] const CColorSpace* GetSameInks(TPixelFormat format) const;

    const CColorSpace* m_alternate = nullptr;
};

} // namespace PDF
