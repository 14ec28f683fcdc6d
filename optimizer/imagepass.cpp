#include "optimizer/imagepass.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "common/checked.h"
#include "optimizer/datasize.h"
#include "optimizer/earliersaves.h"
#include "optimizer/storeddata.h"
#include "pdf/color/specialspaces.h"
#include "pdf/core/streamobject.h"
#include "pdf/core/values.h"
#include "pdf/images/bitonal.h"
#include "pdf/images/samplefilters.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <utility>

namespace PDF {
namespace {

// In bytes. Small images of two colours are often bar codes, whose bars must keep their widths: they are
// scaled only to save this much.
constexpr std::uint64_t kLeastSaving = 1024;
// A scanned page or a photograph that still takes this much when it is scaled has surely saved enough, and
// isn't read and coded a second time to find out.
constexpr std::uint64_t kLargeImage = 8 * kLeastSaving;
// Samples that are read of all images together: some at least, and so many for each byte of the document. A
// few kilobytes can hold billions of them. Hundreds of pages that were scanned with 600 dpi need half as
// many, even if every other one is blank.
constexpr std::uint64_t kLeastSamples = std::uint64_t{1} << 28;
constexpr std::uint64_t kSamplesPerByte = 1 << 13;

constexpr std::uint32_t GetBit(Compression compression) {
    return compression < eComprUnknown ? std::uint32_t{1} << compression : 0;
}

// For an image that came like this and has to change.
std::uint32_t GetUsualCoding(Compression source) {
    return GetBit(IsLossy(source) ? source : eComprFlate);
}

// With the entries that say how to decode the data.
std::uint64_t GetSizeWithEntries(const CObjectPtr& stream) {
    return static_cast<std::uint64_t>(GetDataSize(stream)) +
           GetEntrySize(stream["Filter"], stream["DecodeParms"]);
}

bool HasPalette(CImage& image) {
    const CColorSpace* space = image.GetColorSpace();
    return space && space->GetFamily() == TColorSpaceFamily::Indexed;
}

// Of the colours, or else of the colour space around them; 0 where the image has both for itself.
std::uint32_t GetPaletteNumber(const CObjectPtr& image) {
    const CObjectPtr space = CImageInfo(image).Get("ColorSpace", "CS");
    const std::uint32_t colors = space[3].GetObjNumber();
    return colors != 0 ? colors : space.GetObjNumber();
}

// The compressions that the options allow for images of this kind.
std::uint32_t GetAllowed(const COptions& options, CImage& image) {
    if (!image.GetColorSpace()) return 0;
    return image.IsBitonal()   ? options.bitonalCompressions
           : HasPalette(image) ? options.indexedCompressions
                               : options.continuousCompressions;
}

// Images lose a little more each time that they are coded again. That has to save at least this share of
// them: of photographs a twentieth; half of what an earlier save may have weighed, like the pages with
// kPriceAsWeighed in mrc/scan.cpp, as a smaller gain would only undo its choice; and all of what it has
// surely made, which therefore stays. What else is done to scans has its prices there, too.
constexpr double kLeastGainOfPhotograph = 0.05;
constexpr double kLeastGainOfWeighed = 0.5;
constexpr double kLeastGainOfEarlierWork = 1;

// Coordinates on a map, and other versions to be printed in its place, count on the unit square that it fills
// (ISO 32000-2, table 87). They would be wrong for a part of it, or for one of its layers, unless they go.
bool MustStayWhole(const CObjectPtr& image, std::uint32_t strip) {
    const bool hasAlternates = image["Alternates"] && (strip & eStripAlternates) == 0;
    return hasAlternates || image["Measure"] || image["PtData"] || image["OPI"];
}

// Single bits take half as long as others, even in the finest pattern.
std::uint64_t CountSamples(CImage& image) {
    constexpr std::uint64_t most = std::uint64_t{1} << 62;
    if (!image) return 0;
    const CColorSpace* space = image.GetColorSpace();
    const auto toCount = [](int value) { return static_cast<std::uint64_t>(std::max(value, 0)); };
    const std::uint64_t samples =
        common::BoundedProduct(most, toCount(image.GetWidth()), toCount(image.GetHeight()),
                               toCount(space ? space->GetNComponents() : 1))
            .value_or(most);
    return image.GetBitsPerComponent() == 1 ? samples / 2 : samples;
}

// What is left of it as a part of the whole; nothing when it wasn't cropped. A mask covers an image whatever
// size that has.
std::optional<BSE::CRect> Crop(CImage& image, const CImageRecord& use) {
    if (!use.IsVisible() || !image.Crop(use.x0, use.y1, use.y0, use.x1)) return {};
    const double width = use.width;
    const double height = use.height;
    return BSE::CRect{use.x0 / width, use.y0 / height, use.x1 / width, use.y1 / height};
}

bool ReduceResolution(CImage& image, const CImage& mask, const CImageRecord& use, const COptions& options) {
    double resolution = options.bitonalResolutionDPI;
    double threshold = options.bitonalThresholdDPI;
    if (image.HasColor()) {
        resolution = options.colorResolutionDPI;
        threshold = options.colorThresholdDPI;
    } else if (image.IsGray()) {
        resolution = options.monochromeResolutionDPI;
        threshold = options.monochromeThresholdDPI;
    } else if (!image.IsBitonal()) {
        return false;
    }
    const auto isTooHigh = [&](double present) { return present >= threshold && present > resolution; };
    const bool isKnown = std::isfinite(use.resolutionX) && std::isfinite(use.resolutionY);
    if (threshold < 0 || !isKnown || (!isTooHigh(use.resolutionX) && !isTooHigh(use.resolutionY)))
        return false;
    image.SetResolutionX(use.resolutionX);
    image.SetResolutionY(use.resolutionY);
    return image.Resample(resolution / use.resolutionX, resolution / use.resolutionY,
                          static_cast<TDitheringMode>(options.ditheringMode), mask);
}

bool ConvertColors(CImage& image, std::optional<TColorSpaceFamily> device) {
    const CColorSpace* const space = image.GetColorSpace();
    const CColorSpace* const base = space->GetBaseColorSpace();
    return device && (base ? base : space)->GetFamily() != *device && image.ConvertTo(*device);
}

// Whatever space they are in, if it shows them as they print.
bool HasOnlyGrays(CImage image) {
    if (image.IsTiedToSamples() || IsPaleBlackInk(*image.GetColorSpace()) || !image.ConvertToRGB())
        return false;
    const auto [count, first, second] = image.GetDistinctColors();
    const auto isGray = [](const CColorValue& color) {
        return color.GetCount() == 0 || color.IsAll(color[0]);
    };
    const bool isKnown = count == TColorCount::One || count == TColorCount::Two;
    return count == TColorCount::Grays || (isKnown && isGray(first) && isGray(second));
}

void TraceCrop(std::uint32_t number, const CImageRecord& use) {
    constexpr auto kDetail = BSE::TraceSeverity::Detail;
    BSE::Trace(kDetail, "Kalvexor", "Image %d: %d x %d", number, use.width, use.height);
    BSE::Trace(kDetail, "Kalvexor", " - clipped to: %d x %d", use.x1 - use.x0, use.y1 - use.y0);
}

} // namespace

// An image on its way to the output.
struct CImagePass::CWork {
    CImage image;
    const CImageRecord& use;
    Compression source = eComprRaw; // of the data that came: those of a changed image are raw
    std::uint32_t allowed = 0;      // compressions
    // Whose colours it gets; nothing where it keeps its own, like the content that draws it.
    std::optional<TColorSpaceFamily> device = {};
    std::optional<BSE::CRect> area = {}; // what is left of it, as a part of the whole
    // Of the output, in place of the image's own; the key says which kind.
    std::string_view maskKey = {};
    CObjectPtr mask = {};
    CImage sourceMask = {}; // hides the same, whatever stands for it in the output
    bool hasOtherMasks = false;
    bool isStoredAnew = false;
    bool hasNewPalette = false;
    bool hasLostProfile = false;
    bool isChanged = false;
    bool isOneColor = false;
    bool isConverted = false; // scaled, or in other colours: the user wants that even where it saves little
    EarlierSave earlierSave = EarlierSave::None;
    double leastGain = kLeastGainOfPhotograph; // by another loss that isn't wanted
    CImage scan = {};                          // at its full resolution, if it may be split into layers

    [[nodiscard]] bool HasWantedColors(CImage& version) const {
        return !device || version.HasColorsOf(*device);
    }
};

CImagePass::CImagePass(CObjectCopier& objects, CDocument& input, CDocument& output, const COptions& options,
                       const CAnalysis& analysis)
    : m_objects(objects), m_input(input), m_output(output), m_options(options), m_analysis(analysis),
      m_samples(kLeastSamples + kSamplesPerByte * input.GetFile().GetLength()) {}

const CImageResult* CImagePass::FindResult(const CObjectPtr& image) const {
    const auto found = m_results.find(image.GetObjNumber());
    return found != m_results.end() ? &found->second : nullptr;
}

CObjectPtr CImagePass::OptimizeImage(const CObjectPtr& source) {
    CCopyMap& copies = m_output.GetFile().GetCopyMap();
    const std::uint32_t number = source.GetObjNumber();
    if (copies.FindMappedObject(source.GetFile(), number) || !source["Subtype"].IsName("Image")) return {};
    if (m_options.removeImages) return WriteEmptyForm(source);
    const CImageRecord* const use = m_analysis.FindImage(source);
    // Opacity within the data would be lost.
    if (!use || use->isDrawnByCopies || source["SMaskInData"].GetInteger() != 0 || HasCryptFilter(source))
        return {};

    CWork work{MakeCopy(source), *use};
    work.source = work.image.GetCompression();
    work.allowed = GetAllowed(m_options, work.image);
    if (use->isDrawnAnew) work.device = m_options.GetTargetColors();
    if (!MayNameColors(source, work)) return {};
    work.hasLostProfile = DropInkProfile(work);
    const bool needsColors = !work.HasWantedColors(work.image);
    // The content around it changes its colours even where the options allow images no coding.
    if (needsColors && work.allowed == 0 && m_options.RewritesContent())
        work.allowed = GetUsualCoding(work.source);
    work.sourceMask = work.image.GetMaskImage();
    if (!CanAfford(work)) return {};
    if (work.allowed != 0) StoreAsItWouldStay(work);
    work.hasNewPalette = needsColors && work.allowed != 0 && ConvertPalette(work);
    SimplifyMasks(work);
    CWork changed = work;
    COutcome outcome;
    if (work.allowed != 0) {
        changed.image = MakeCopy(work.image.GetObject());
        Simplify(changed);
        outcome = ScaleAndEncode(work.image, changed);
    }
    const bool staysAsItCame = std::holds_alternative<std::monostate>(outcome);
    if (staysAsItCame && !work.hasOtherMasks && !work.isStoredAnew && !work.hasNewPalette &&
        !work.hasLostProfile)
        return {};

    const auto [target, isNew] = copies.MapObject(source.GetFile(), number);
    if (!isNew) return target; // a mask led back here
    if (!staysAsItCame && changed.area) {
        TraceCrop(number, *use);
        m_results[number].area = *changed.area;
    }
    if (const CImageLayers* const layers = std::get_if<CImageLayers>(&outcome))
        WriteLayers(target, *layers, m_results[number]);
    else if (const CLayer* const coded = std::get_if<CLayer>(&outcome))
        Write(target, coded->image, coded->data, changed.maskKey, changed.mask);
    else // but for its masks, its palette or its filter
        Write(target, work.image, {}, work.maskKey, work.mask);
    return target;
}

// JPEG 2000 data may say themselves what their colours are. Coded anew, these stand in the dictionary as
// those of a device, which an output intent has to describe in PDF/A.
bool CImagePass::MayNameColors(const CObjectPtr& source, CWork& work) const {
    const bool areNamed = work.source != eComprJPEG2000 || source["ColorSpace"];
    if (areNamed || !work.image.GetColorSpace() || !m_output.GetVersion().IsPDFA()) return true;
    CImage converted = MakeCopy(source); // unless its colours are tied to a colour key, for instance
    const bool isConverted = ConvertColors(converted, work.device);
    const TColorSpaceFamily colors = isConverted ? *work.device : work.image.GetColorSpace()->GetFamily();
    return m_input.HasOutputIntentFor(colors);
}

// One that is too large leaves the others what they need.
bool CImagePass::CanAfford(CWork& work) {
    const bool isRead = work.allowed != 0;
    const bool isMaskRead = isRead || m_options.reduceColorComplexity;
    const std::uint64_t samples =
        (isRead ? CountSamples(work.image) : 0) + (isMaskRead ? CountSamples(work.sourceMask) : 0);
    if (samples <= m_samples.GetRest()) return m_samples.Take(samples);
    m_isIncomplete = true;
    return false;
}

// Plain data and weak filters don't stay: whatever is made of the image has to be smaller than what the copy
// pass would make of them. Photographs keep theirs for now. They are larger without loss in any case, and it
// takes long to find out how much.
void CImagePass::StoreAsItWouldStay(CWork& work) {
    constexpr std::uint64_t mostGrowth = 2; // of JPEG data, when the colours are converted for print
    CImage& image = work.image;
    if (work.source != eComprRaw && work.source != eComprLZW && work.source != eComprUnknown)
        return UndoWeakFilters(image.GetObject().GetIndirect(), m_samples);
    // In Flate where JPEG can't hold it.
    std::optional<CCodedImage> stored = EncodeSmallest(image, GetCodings(work.use, GetBit(eComprJPEG)),
                                                       std::numeric_limits<std::uint64_t>::max());
    if (stored && stored->compression == eComprJPEG)
        stored =
            EncodeSmallest(image, GetCodings(work.use, GetBit(eComprFlate)), mostGrowth * stored->GetSize());
    if (!stored || stored->GetSize() >= GetSizeWithEntries(image.GetObject())) return;
    // The copy pass would leave LZW behind a predictor, or within another filter.
    work.isStoredAnew = work.source != eComprRaw && !m_options.imageStratConserv;
    EnterCoding(image, *stored);
}

bool CImagePass::ConvertPalette(CWork& work) {
    CImage& image = work.image;
    const std::uint32_t number = GetPaletteNumber(image.GetObject());
    const CColorSpace* const original = image.GetColorSpace();
    if (!image.ConvertPalette(*work.device)) return false;
    if (number == 0 || !IsSharedPalette(number)) return true;
    CIndirectPtr& shared = m_palettes[original];
    if (!shared) {
        shared = m_input.GetFile().NewObject();
        shared->SetValueObject(image.GetObject()["ColorSpace"]);
    }
    image.SetColorSpace(shared);
    return true;
}

// The numbers stay, like those of the page around it.
bool CImagePass::DropInkProfile(CWork& work) {
    if (work.device != TColorSpaceFamily::DeviceCMYK || !work.image.HasInkProfile()) return false;
    if (HasPalette(work.image)) return ConvertPalette(work);
    work.image.SetColorSpace(TColorSpaceFamily::DeviceCMYK);
    return true;
}

bool CImagePass::IsSharedPalette(std::uint32_t number) {
    if (m_paletteUses.empty())
        for (const auto& [image, use] : m_analysis.images)
            ++m_paletteUses[GetPaletteNumber(m_input.GetFile().GetInputObject(image))];
    return m_paletteUses[number] > 1;
}

// A form takes no space on the page, and whatever refers to the image finds something to draw.
CObjectPtr CImagePass::WriteEmptyForm(const CObjectPtr& image) {
    const CIndirectPtr form =
        m_output.GetFile().GetCopyMap().MapObject(image.GetFile(), image.GetObjNumber()).object;
    if (!form) return {};
    const CObjectPtr entries = Make<CDictionaryObject>();
    entries.AddEntry("Subtype", Make<CNameObject>("Form"));
    entries.AddEntry("BBox", CRect(0, 0, 1, 1).ToObject());
    form->SetValueObject(entries);
    form->SetStreamObject(Make<CStreamObject>(BSE::MakeObject<BSE::CMemoryStream>()));
    form->Store();
    return form;
}

// It belongs to no file, so nobody hears of the faults of data that stay as they are.
CImage CImagePass::MakeCopy(const CObjectPtr& image) const {
    const CIndirectPtr copy(new CIndirectObject({}, nullptr, true));
    copy->SetValueObject(CopyDictionary(image));
    copy->SetStreamObject(image.GetIndirect()->GetStreamObject());
    return {copy, m_input.GetColorSpaces()};
}

void CImagePass::SimplifyMasks(CWork& work) {
    CImage& image = work.image;
    const CObjectPtr mask = image.GetMask();
    CImage softMask = image.GetSMask();
    if (softMask && mask) {
        image.SetMask({}); // readers pass over it
        work.hasOtherMasks = true;
    }
    if (!m_options.reduceColorComplexity) return;
    // Readers disagree about a stencil in the place of a soft mask.
    if (softMask && !softMask.IsImageMask() && !image.IsTiedToSamples())
        return SimplifySoftMask(work, softMask);
    if (softMask || !mask.IsStream()) return;
    const CDistinctColors& colors = GetMaskColors({mask, m_input.GetColorSpaces()});
    if (colors.count != TColorCount::One || !colors.first.IsAll(0)) return;
    image.SetMask({}); // it lets everything through
    work.hasOtherMasks = work.isChanged = true;
}

// Thousands of images may share one.
const CDistinctColors& CImagePass::GetMaskColors(CImage mask) {
    const auto [known, isNew] = m_maskColors.try_emplace(mask.GetObject().GetObjNumber());
    if (isNew) known->second = mask.GetDistinctColors();
    return known->second;
}

void CImagePass::SimplifySoftMask(CWork& work, CImage& softMask) {
    const CDistinctColors& colors = GetMaskColors(softMask);
    const auto isOpaqueOrClear = [](const CColorValue& color) { return color.IsAll(0) || color.IsAll(1); };
    const bool isOpaque = colors.count == TColorCount::One && colors.first.IsAll(1);
    if (colors.count == TColorCount::Two && isOpaqueOrClear(colors.first) && isOpaqueOrClear(colors.second))
        work.mask = FindStencil(softMask, work.use);
    if (!isOpaque && !work.mask) return;
    if (isOpaque) work.sourceMask = {};
    work.image.SetSMask({});
    work.maskKey = "Mask";
    work.hasOtherMasks = work.isChanged = true;
}

// A soft mask that is either opaque or clear says the same with one bit a pixel. Other images may need it as
// it is, and others again the same stencil.
CObjectPtr CImagePass::FindStencil(CImage& softMask, const CImageRecord& use) {
    const auto [known, isNew] = m_stencils.try_emplace(softMask.GetObject().GetObjNumber());
    if (!isNew) return known->second;
    CImage stencil = MakeCopy(softMask.GetObject());
    if (!stencil.ConvertToBitonal(TDitheringMode::None)) return {};
    // Stencils paint where a soft mask is clear.
    stencil.SetData(BSE::MakeObject<CStoredRowsFilter>(stencil.GetSampleStream(), stencil.GetFormat(), true));
    stencil.GetObject().DeleteEntry("ColorSpace");
    stencil.SetImageMask(true);
    const std::uint32_t allowed = m_options.bitonalCompressions | GetBit(eComprFlate);
    const std::optional<CCodedImage> coded =
        EncodeSmallest(stencil, GetCodings(use, allowed), GetSizeWithEntries(softMask.GetObject()));
    if (!coded) return {};
    const CIndirectPtr target = m_output.GetFile().NewObject();
    Write(target, stencil, coded);
    return m_stencils[softMask.GetObject().GetObjNumber()] = target;
}

void CImagePass::Simplify(CWork& work) {
    CImage& image = work.image;
    // A mask covers an image whatever size that has.
    const bool mayBeCut =
        !work.mask && !work.use.isUncut && !MustStayWhole(image.GetObject(), m_options.strip);
    if (m_options.clipImages && mayBeCut) work.area = Crop(image, work.use);
    TColorCount colors = TColorCount::Unknown;
    if (MayReduceColors()) {
        work.isChanged |= image.ConvertBlackAndWhitePalette(); // indexes can't be scaled
        const bool isReduced = image.ReduceColors(colors);
        work.isOneColor = isReduced && colors == TColorCount::One;
        work.isChanged |= isReduced;
        // With one bit a pixel there are better ones.
        if (const std::uint32_t allowed = GetAllowed(m_options, image); allowed != 0) work.allowed = allowed;
    }
    // Like the page around them, grays are printed with black ink alone.
    if (work.device == TColorSpaceFamily::DeviceCMYK && colors != TColorCount::Many &&
        !work.HasWantedColors(image) && HasOnlyGrays(MakeCopy(image.GetObject())))
        work.device = TColorSpaceFamily::DeviceGray;
    work.isChanged |= work.area.has_value();
    work.earlierSave = JudgeEarlierSave(work.use, work.source, work.area, m_options);
    const bool staysAsMade = work.earlierSave == EarlierSave::Made;
    if (staysAsMade) work.leastGain = kLeastGainOfEarlierWork;
    if ((GetAllowed(m_options, image) & kSplitIntoLayers) == 0) return;
    const TIFF::ScanKind kind = GetScanKind(image, work.use.resolutionX, work.use.resolutionY, m_options);
    if (kind == TIFF::ScanKind::Other && !staysAsMade) return;
    // Layers are never CMYK.
    const bool isForCMYK = image.HasColor() && work.device == TColorSpaceFamily::DeviceCMYK;
    const bool isSplit = kind == TIFF::ScanKind::Page && mayBeCut && !work.use.isBlended && !staysAsMade &&
                         work.earlierSave != EarlierSave::Cropped && !isForCMYK;
    if (!isSplit) {
        work.allowed |= GetBit(static_cast<Compression>(m_options.mrcPictCompression));
        if (work.earlierSave == EarlierSave::Weighed) work.leastGain = kLeastGainOfWeighed;
        return;
    }
    work.scan = MakeCopy(image.GetObject());
    if (image.HasColor()) ConvertColors(work.scan, work.device);
}

CImagePass::COutcome CImagePass::ScaleAndEncode(CImage& original, CWork& work) {
    CWork unscaled = work;
    unscaled.image = MakeCopy(work.image.GetObject());
    unscaled.scan = {};
    const bool isScaled = ReduceResolution(work.image, work.sourceMask, work.use, m_options);
    work.isConverted = isScaled;
    Convert(work);
    COutcome scaled = Encode(original, work);
    if (!isScaled || std::holds_alternative<CImageLayers>(scaled)) return scaled;

    const std::uint64_t originalSize = GetSizeWithEntries(original.GetObject());
    const CLayer* const coded = std::get_if<CLayer>(&scaled);
    const std::uint64_t worthwhile = coded ? coded->data.GetSize() + kLeastSaving : originalSize;
    const bool isLarge = coded && coded->data.GetSize() >= kLargeImage && originalSize >= worthwhile;
    if (isLarge && (work.image.IsBitonal() || IsLossy(work.source))) return scaled;
    if (!unscaled.image.HasTwoColors()) return scaled;
    COutcome whole = EncodeTwoColors(original, unscaled);
    const CLayer* const codedWhole = std::get_if<CLayer>(&whole);
    return (codedWhole ? codedWhole->data.GetSize() : originalSize) < worthwhile ? whole : scaled;
}

// With one bit a pixel where the options allow it: at 8 bits a component, scaling nearly always seems to pay.
CImagePass::COutcome CImagePass::EncodeTwoColors(CImage& original, CWork& work) {
    Convert(work);
    if (MayReduceColors() && m_options.bitonalCompressions != 0 && work.image.ConvertToTwoColorPalette()) {
        work.allowed = m_options.bitonalCompressions;
        work.isChanged = true;
    }
    return Encode(original, work);
}

void CImagePass::Convert(CWork& work) {
    CImage& image = work.image;
    if ((image.HasColor() || !work.HasWantedColors(image)) && !image.HasDecode())
        work.isConverted |= ConvertColors(image, work.device) || ConvertMattedToGray(work);
    work.isChanged |= work.isConverted;
}

// The colours of such an image are mixed with the matte, which has to be converted as well.
bool CImagePass::ConvertMattedToGray(CWork& work) {
    CImage& image = work.image;
    const CObjectPtr softMask = image.GetObject()["SMask"];
    const CObjectPtr matte = softMask["Matte"];
    const CColorSpace& space = *image.GetColorSpace();
    if (work.device != TColorSpaceFamily::DeviceGray || !matte.IsArray() ||
        space.GetFamily() != TColorSpaceFamily::DeviceRGB)
        return false;
    image.SetSMask({});
    if (!image.ConvertToGray()) {
        image.SetSMask(softMask);
        return false;
    }
    work.maskKey = "SMask";
    work.mask = FindMaskWithGrayMatte(softMask, space);
    return true;
}

CObjectPtr CImagePass::FindMaskWithGrayMatte(const CObjectPtr& softMask, const CColorSpace& colors) {
    CObjectPtr& known = m_masksWithGrayMatte[softMask.GetObjNumber()];
    if (known) return known;
    const CColorValue gray = colors.ConvertColor(CColorValue(softMask["Matte"]), TPixelFormat::Gray);
    if (gray.GetCount() == 0)
        BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", "Unable to convert matte color.");
    CImage copy = MakeCopy(softMask);
    copy.SetMatte(gray.GetCount() > 0 ? gray.ToArray() : CObjectPtr());
    const CIndirectPtr target = m_output.GetFile().NewObject();
    Write(target, copy, {});
    return known = target;
}

CImageCodings CImagePass::GetCodings(const CImageRecord& use, std::uint32_t allowed) const {
    const CVersion& version = m_output.GetVersion();
    const std::optional<CVersion::Number> print = m_output.GetMetadata().GetPrintVersion();
    if (version.IsPDFA() || print) allowed &= ~GetBit(eComprLZW);
    if (version.GetPart() == 1) allowed &= ~GetBit(eComprJPEG2000);
    // PDF/X-1a and X-3 forbid JBIG2 even where they rest on PDF 1.4, which has it.
    if (print && *print < CVersion::Number{1, 5}) allowed &= ~(GetBit(eComprJPEG2000) | GetBit(eComprJBIG2));
    // Where nobody asked for CMYK, it may be all that there is of a picture made for print.
    return {allowed,         m_options.imageQuality, m_options.jpegOuterCompression,
            use.resolutionX, use.resolutionY,        m_options.colorConversion == eConvCMYK};
}

CImagePass::COutcome CImagePass::Encode(CImage& original, CWork& work) {
    std::uint32_t allowed = work.allowed;
    const bool isKept = (allowed & kKeepCompression) != 0;
    const bool isCodingAllowed =
        isKept || !m_options.forceCompressionTypes || (allowed & GetBit(work.source)) != 0;
    const bool mayStay = !m_options.forceRecompression && isCodingAllowed;
    if (mayStay && !work.isChanged && m_options.imageStratConserv) return {};
    if (isKept) allowed |= GetBit(original.GetCompression());
    // Who asks for other colours gets them, whatever they take.
    const bool hasNewColors = !work.HasWantedColors(original) && work.HasWantedColors(work.image);
    if (hasNewColors && isCodingAllowed) allowed |= GetUsualCoding(work.source);
    if (work.isOneColor) allowed = GetBit(eComprRaw);
    // Some readers pass over a matte there.
    if (original.GetObject()["SMask"]["Matte"]) allowed &= ~GetBit(eComprJPEG2000);
    constexpr std::uint64_t most = std::numeric_limits<std::uint64_t>::max();
    const std::uint64_t originalSize = mayStay ? GetSizeWithEntries(original.GetObject()) : most;
    const std::uint64_t limit = hasNewColors ? most : originalSize;
    CImageCodings codings = GetCodings(work.use, allowed);
    const bool isLossWanted = !mayStay || work.isConverted || hasNewColors;
    const double leastSaving = work.leastGain * static_cast<double>(originalSize);
    // Otherwise drawings would blur only because four colours take more than three.
    codings.lossyLimit = !IsLossy(work.source) ? originalSize
                         : isLossWanted        ? limit
                                               : limit - static_cast<std::uint64_t>(leastSaving);
    const auto encode = [&] {
        return HasPalette(work.image) ? EncodePalette(work, codings, limit)
                                      : EncodeSmallest(work.image, codings, limit);
    };
    std::optional<CCodedImage> coded = encode();
    if (!IsLossy(work.source) && coded && coded->GetSize() > originalSize) {
        // It grows without loss. For less than a third of that, text in pictures would blur.
        codings.lossyLimit = coded->GetSize() / 3 * 2;
        coded = encode();
    }
    if (coded && m_options.forceCompressionTypes && (allowed & GetBit(coded->compression)) == 0)
        BSE::Trace(BSE::TraceSeverity::Detail, "Kalvexor",
                   "No compression for image available although force re-compression is set, using flate.");
    if (work.scan)
        if (std::optional<CImageLayers> layers = SplitIntoLayers(
                work.scan, m_input.GetColorSpaces(), m_options, GetCodings(work.use, ~std::uint32_t{0}),
                coded ? coded->GetSize() : limit, work.earlierSave == EarlierSave::Weighed))
            return *std::move(layers);
    if (coded) return CLayer{work.image, *std::move(coded)};
    if (!mayStay)
        BSE::Trace(BSE::TraceSeverity::Detail, "Kalvexor",
                   "No candidate image, adding input image as candidate.");
    return {};
}

// Neighbouring indexes have nothing in common, but their colours may.
std::optional<CCodedImage> CImagePass::EncodePalette(CWork& work, CImageCodings codings,
                                                     std::uint64_t limit) {
    std::optional<CCodedImage> coded = EncodeSmallest(work.image, codings, limit);
    // Other colours may be smaller without a palette.
    codings.allowed &=
        GetBit(eComprJPEG) | (work.hasNewPalette ? GetBit(eComprFlate) | GetUsualCoding(work.source) : 0);
    if (codings.allowed == 0 || work.image.GetBitsPerComponent() != 8) return coded;
    CImage colors = MakeCopy(work.image.GetObject());
    if (!colors.ConvertToBaseColorSpace()) return coded;
    std::optional<CCodedImage> photograph = EncodeSmallest(colors, codings, coded ? coded->GetSize() : limit);
    if (!photograph || (codings.allowed & GetBit(photograph->compression)) == 0) return coded;
    work.image = colors;
    return photograph;
}

void CImagePass::WriteLayers(const CIndirectPtr& target, const CImageLayers& layers, CImageResult& result) {
    const auto write = [&](const CLayer& layer) {
        const CIndirectPtr object = m_output.GetFile().NewObject();
        Write(object, layer.image, layer.data);
        return object;
    };
    const CObjectPtr mask = layers.mask ? write(*layers.mask) : CObjectPtr();
    Write(target, layers.foreground.image, layers.foreground.data, "Mask", mask);

    const BSE::CRect& whole = result.area;
    const auto place = [&](const BSE::CRect& area) {
        const double width = whole.x2 - whole.x1, height = whole.y2 - whole.y1;
        return BSE::CRect{whole.x1 + area.x1 * width, whole.y1 + area.y1 * height, whole.x1 + area.x2 * width,
                          whole.y1 + area.y2 * height};
    };
    if (layers.background) result.background = write(*layers.background);
    for (const auto& [layer, area] : layers.pictures) result.pictures.push_back({write(layer), place(area)});
}

void CImagePass::Write(const CIndirectPtr& target, CImage image, const std::optional<CCodedImage>& coded,
                       std::string_view maskKey, const CObjectPtr& mask) {
    CObjectLock lock(target);
    const CIndirectPtr source = image.GetObject().GetIndirect();
    if (coded) EnterCoding(image, *coded);
    target->SetValueObject(m_objects.Copy(source->GetValueObject()));
    if (mask) target.AddEntry(maskKey, mask);
    target->SetStreamObject(source->GetStreamObject());
    if (coded && coded->compression == eComprJBIG2) m_output.SetMinVersion(1, 4);
    if (coded && coded->compression == eComprJPEG2000) m_output.SetMinVersion(1, 5);
    lock.Release();
    target->Store();
}

} // namespace PDF
