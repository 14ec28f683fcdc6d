// The pass that decides what stands in the output for each image.
#pragma once

#include "base/geometry.h"
#include "common/budget.h"
#include "optimizer/analysis.h"
#include "optimizer/imagecodings.h"
#include "optimizer/imagelayers.h"
#include "optimizer/options.h"
#include "pdf/core/traverser.h"
#include "pdf/document/document.h"

#include <optional>
#include <unordered_map>
#include <variant>
#include <vector>

namespace PDF {

// How content has to draw a new image that doesn't simply take the place of the old one. Areas are parts of
// the unit square that the old one filled.
struct CImageResult {
    BSE::CRect area{0, 0, 1, 1}; // its own; less than all when it was cropped
    CObjectPtr background;       // drawn before it, at the same place; empty for none
    struct CPicture {
        CObjectPtr image;
        BSE::CRect area;
    };
    std::vector<CPicture> pictures; // drawn after it, in this order
};

// Made for one save, by the copy pass, which comes here with every image before it copies it.
//
// An image stays as it was when its use isn't known, when something that is copied draws it as well, when it
// can't be decoded whole or would cost too much, or when nothing that the options allow makes it smaller.
class CImagePass {
public:
    CImagePass(CObjectCopier& objects, CDocument& input, CDocument& output, const COptions& options,
               const CAnalysis& analysis);

    // The object of the output that stands for the image from now on; empty for everything that is to be
    // copied as it is.
    [[nodiscard]] CObjectPtr OptimizeImage(const CObjectPtr& image);
    // For an image of the input that has been copied; null when its copy is drawn like itself.
    [[nodiscard]] const CImageResult* FindResult(const CObjectPtr& image) const;
    // Some images would have cost too much.
    [[nodiscard]] bool IsIncomplete() const { return m_isIncomplete; }

private:
    struct CWork;
    // An image stays as it came, is coded anew in one piece, or gives way to layers.
    using COutcome = std::variant<std::monostate, CLayer, CImageLayers>;

    [[nodiscard]] bool MayNameColors(const CObjectPtr& source, CWork& work) const;
    [[nodiscard]] bool CanAfford(CWork& work);
    void StoreAsItWouldStay(CWork& work);
    [[nodiscard]] bool ConvertPalette(CWork& work);
    [[nodiscard]] bool DropInkProfile(CWork& work);
    [[nodiscard]] bool IsSharedPalette(std::uint32_t number);
    [[nodiscard]] CObjectPtr WriteEmptyForm(const CObjectPtr& image);
    [[nodiscard]] CImage MakeCopy(const CObjectPtr& image) const;
    void SimplifyMasks(CWork& work);
    void SimplifySoftMask(CWork& work, CImage& softMask);
    [[nodiscard]] const CDistinctColors& GetMaskColors(CImage mask);
    [[nodiscard]] CObjectPtr FindStencil(CImage& softMask, const CImageRecord& use);
    // In PDF/A, an output intent or a default colour space has to say what gray is.
    [[nodiscard]] bool MayReduceColors() const {
        const bool needsRGB = m_analysis.lacksDefaultGray && m_output.GetVersion().IsPDFA() &&
                              !m_input.HasOutputIntentFor(TColorSpaceFamily::DeviceGray);
        return m_options.reduceColorComplexity && !m_analysis.needsItsColors && !needsRGB;
    }
    void Simplify(CWork& work);
    [[nodiscard]] COutcome ScaleAndEncode(CImage& original, CWork& work);
    void Convert(CWork& work);
    [[nodiscard]] COutcome EncodeTwoColors(CImage& original, CWork& work);
    bool ConvertMattedToGray(CWork& work);
    [[nodiscard]] CObjectPtr FindMaskWithGrayMatte(const CObjectPtr& softMask, const CColorSpace& colors);
    [[nodiscard]] CImageCodings GetCodings(const CImageRecord& use, std::uint32_t allowed) const;
    [[nodiscard]] COutcome Encode(CImage& original, CWork& work);
    [[nodiscard]] std::optional<CCodedImage> EncodePalette(CWork& work, CImageCodings codings,
                                                           std::uint64_t limit);
    void WriteLayers(const CIndirectPtr& target, const CImageLayers& layers, CImageResult& result);
    void Write(const CIndirectPtr& target, CImage image, const std::optional<CCodedImage>& coded,
               std::string_view maskKey = {}, const CObjectPtr& mask = {});

    CObjectCopier& m_objects;
    CDocument& m_input;
    CDocument& m_output;
    const COptions& m_options;
    const CAnalysis& m_analysis;
    std::unordered_map<std::uint32_t, CImageResult> m_results; // by the number of the source
    std::unordered_map<std::uint32_t, CObjectPtr> m_stencils;  // by the soft mask; empty where there is none
    std::unordered_map<std::uint32_t, CDistinctColors> m_maskColors;
    std::unordered_map<std::uint32_t, CObjectPtr> m_masksWithGrayMatte; // the same with a gray matte
    // Those that images share: how many do, and what became of them, by the original colour space.
    std::unordered_map<std::uint32_t, int> m_paletteUses;
    std::unordered_map<const CColorSpace*, CIndirectPtr> m_palettes;
    common::Budget m_samples; // that may be read of all images together
    bool m_isIncomplete = false;
};

} // namespace PDF
