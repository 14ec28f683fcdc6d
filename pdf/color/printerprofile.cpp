/*
 * Builds the ICC profile of a CMYK printer in memory with Little CMS and turns it into bytes. Both
 * kinds of profile go through MakeProfile, which writes one table from inks to Lab and one from
 * Lab to inks. Little CMS calls a sampler for the points of each table, and CModel carries to it
 * the colours of the inks and the bridge between sRGB and Lab. The two kinds differ in the second
 * table: it is either computed by separation or read from stored bytes. A failed step gives a null
 * profile, which SaveProfile answers with an exception.
 */
#include "pdf/color/printerprofile.h"

#include "pdf/color/colorimetry.h"
#include "pdf/color/defaultcms.h"

#include <new>

namespace PDF {
namespace {

// Points an axis. Lab to inks needs more: gray has to stay gray between them.
constexpr cmsUInt32Number kInkGrid = 9;
// Three axes make 17 * 17 * 17 = 4913 points, against 9 to the fourth, 6561, for the four inks.
constexpr cmsUInt32Number kLabGrid = 17;
constexpr cmsUInt32Number kOffsetGrid = 25;

constexpr unsigned char kOffsetInks[] = {
#include "pdf/color/inktable.inc"
};
// Four bytes a point, 62500 in all. A table made for another grid would otherwise be read at the
// wrong places.
static_assert(std::size(kOffsetInks) == 4 * kOffsetGrid * kOffsetGrid * kOffsetGrid);

struct CPipelineDeleter {
    void operator()(cmsPipeline* pipeline) const { cmsPipelineFree(pipeline); }
};
using CPipelinePtr = std::unique_ptr<cmsPipeline, CPipelineDeleter>;

// Between sRGB and Lab, in doubles.
class CBridge {
public:
    CBridge()
        : m_rgb(cmsCreate_sRGBProfileTHR(GetLcmsContext())),
          m_lab(cmsCreateLab4ProfileTHR(GetLcmsContext(), nullptr)) {
        constexpr cmsUInt32Number flags = cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE;
        // The transforms then stay null, which IsValid reports, and the destructor closes
        // whichever profile was opened.
        if (!m_rgb || !m_lab) return;
        m_toLab =
            cmsCreateTransform(m_rgb, TYPE_RGB_DBL, m_lab, TYPE_Lab_DBL, INTENT_RELATIVE_COLORIMETRIC, flags);
        m_toRGB =
            cmsCreateTransform(m_lab, TYPE_Lab_DBL, m_rgb, TYPE_RGB_DBL, INTENT_RELATIVE_COLORIMETRIC, flags);
    }
    ~CBridge() {
        if (m_toLab) cmsDeleteTransform(m_toLab);
        if (m_toRGB) cmsDeleteTransform(m_toRGB);
        if (m_rgb) cmsCloseProfile(m_rgb);
        if (m_lab) cmsCloseProfile(m_lab);
    }
    // A copy would close the same handles a second time.
    CBridge(const CBridge&) = delete;
    CBridge& operator=(const CBridge&) = delete;

    [[nodiscard]] bool IsValid() const { return m_toLab && m_toRGB; }
    [[nodiscard]] cmsCIELab ToLab(const CTriple& rgb) const {
        cmsCIELab lab;
        cmsDoTransform(m_toLab, rgb.data(), &lab, 1);
        return lab;
    }
    [[nodiscard]] CTriple ToRGB(const cmsCIELab& lab) const {
        CTriple rgb;
        cmsDoTransform(m_toRGB, &lab, rgb.data(), 1);
        // Lab reaches beyond sRGB, so channels can come out below 0 or above 1, which are no
        // amounts of light to separate into inks.
        std::ranges::transform(rgb, rgb.begin(), ClampToUnit);
        return rgb;
    }

private:
    cmsHPROFILE m_rgb;
    cmsHPROFILE m_lab;
    cmsHTRANSFORM m_toLab = nullptr;
    cmsHTRANSFORM m_toRGB = nullptr;
};

// Holds references, so the table and the bridge have to live until the sampling is done.
struct CModel {
    const SNeugebauerTable& inks;
    const CBridge& bridge;
};

// Lab stands in these tables as version 2 has it: white is 0xFF00.
cmsInt32Number FindLab(const cmsUInt16Number in[], cmsUInt16Number out[], void* cargo) {
    const auto& model = *static_cast<const CModel*>(cargo);
    CInks inks;
    for (std::size_t i = 0; i < inks.size(); ++i) inks[i] = in[i] / 65535.0;
    const cmsCIELab lab = model.bridge.ToLab(MixInks(model.inks, inks));
    cmsFloat2LabEncodedV2(out, &lab);
    return 1;
}

// L* has been stretched: see StretchLightness.
cmsInt32Number FindInks(const cmsUInt16Number in[], cmsUInt16Number out[], void* cargo) {
    const auto& model = *static_cast<const CModel*>(cargo);
    // Full scale is L* 100 here, as 65535 / 655.35 = 100. The other two still have the coding of
    // version 2, where 32768 / 256 - 128 = 0 is neutral.
    const cmsCIELab lab{in[0] / 655.35, in[1] / 256.0 - 128, in[2] / 256.0 - 128};
    const CInks inks = SeparateInks(model.bridge.ToRGB(lab));
    for (std::size_t i = 0; i < inks.size(); ++i)
        out[i] = static_cast<cmsUInt16Number>(std::lround(inks[i] * 65535));
    return 1;
}

// The same from the stored table, which has these very points.
cmsInt32Number ReadOffsetInks(const cmsUInt16Number in[], cmsUInt16Number out[], void* /*cargo*/) {
    // Rounds each input to its grid index, 0 to 24, and reads the three as digits in base 25, L*
    // first. Three inputs of 32768 give 12 each and so point 12 * 625 + 12 * 25 + 12 = 7812.
    std::size_t point = 0;
    for (std::size_t i = 0; i < 3; ++i)
        point = point * kOffsetGrid + (in[i] * (kOffsetGrid - 1) + 32767) / 65535;
    // Times 257 widens a byte exactly: 255 becomes 65535.
    for (std::size_t i = 0; i < 4; ++i)
        out[i] = static_cast<cmsUInt16Number>(kOffsetInks[4 * point + i] * 257);
    return 1;
}

// Puts white on the last point of the grid. Between two points it would take a little ink.
cmsStage* StretchLightness() {
    std::array<cmsUInt16Number, 256> stretched;
    std::array<cmsUInt16Number, 256> same;
    for (std::size_t i = 0; i < 256; ++i) {
        same[i] = static_cast<cmsUInt16Number>(i * 257);
        // L* 50, coded as 32640, goes to about 32768. The last entry would come to 65791 and has
        // to be capped to fit 16 bits.
        stretched[i] = static_cast<cmsUInt16Number>(std::min(std::lround(same[i] / 65280.0 * 65535), 65535L));
    }
    cmsToneCurve* curves[] = {cmsBuildTabulatedToneCurve16(GetLcmsContext(), 256, stretched.data()),
                              cmsBuildTabulatedToneCurve16(GetLcmsContext(), 256, same.data()),
                              cmsBuildTabulatedToneCurve16(GetLcmsContext(), 256, same.data())};
    cmsStage* stage = cmsStageAllocToneCurves(GetLcmsContext(), 3, curves);
    // The stage has copies of its own, so the curves are freed whether or not it was made.
    cmsFreeToneCurveTriple(curves);
    return stage;
}

bool AddTable(cmsPipeline* pipeline, cmsUInt32Number grid, cmsUInt32Number inputs, cmsUInt32Number outputs,
              cmsSAMPLER16 sampler, CModel& model) {
    // The pipeline takes over the stage it is given. It gets a duplicate, and the smart pointer
    // frees the sampled one on success and failure alike.
    const std::unique_ptr<cmsStage, void (*)(cmsStage*)> table(
        cmsStageAllocCLut16bit(GetLcmsContext(), grid, inputs, outputs, nullptr), &cmsStageFree);
    return table && cmsStageSampleCLut16bit(table.get(), sampler, &model, 0) &&
           cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageDup(table.get()));
}

// The stretching has to come before the table in toInks, because the samplers expect an L* that
// fills the whole scale. Writing a tag copies the pipeline, so both can be freed on return.
bool WriteTables(cmsHPROFILE profile, CModel model, cmsUInt32Number labGrid, cmsSAMPLER16 findInks) {
    const CPipelinePtr toLab(cmsPipelineAlloc(GetLcmsContext(), 4, 3));
    const CPipelinePtr toInks(cmsPipelineAlloc(GetLcmsContext(), 3, 4));
    return toLab && toInks && AddTable(toLab.get(), kInkGrid, 4, 3, FindLab, model) &&
           cmsPipelineInsertStage(toInks.get(), cmsAT_END, StretchLightness()) &&
           AddTable(toInks.get(), labGrid, 3, 4, findInks, model) &&
           cmsWriteTag(profile, cmsSigAToB1Tag, toLab.get()) &&
           cmsWriteTag(profile, cmsSigBToA1Tag, toInks.get());
}

ClcmsProfilePtr MakeProfile(const SNeugebauerTable& inks, cmsUInt32Number labGrid, cmsSAMPLER16 findInks) {
    const CBridge bridge;
    ClcmsProfilePtr profile(cmsCreateProfilePlaceholder(GetLcmsContext()));
    if (!profile) return nullptr;
    // Set before the tags are written, since Little CMS chooses their type by the version.
    cmsSetProfileVersion(profile.get(), 2.2);
    cmsSetDeviceClass(profile.get(), cmsSigOutputClass);
    cmsSetColorSpace(profile.get(), cmsSigCmykData);
    cmsSetPCS(profile.get(), cmsSigLabData);
    cmsSetHeaderRenderingIntent(profile.get(), INTENT_RELATIVE_COLORIMETRIC);
    const bool isComplete = bridge.IsValid() &&
                            cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, cmsD50_XYZ()) &&
                            WriteTables(profile.get(), {inks, bridge}, labGrid, findInks);
    return isComplete ? std::move(profile) : nullptr;
}

} // namespace

ClcmsProfilePtr CreatePrinterProfile(const SNeugebauerTable& inks) {
    return MakeProfile(inks, kLabGrid, FindInks);
}

ClcmsProfilePtr CreateOffsetProfile() {
    // Grid and sampler belong together: ReadOffsetInks finds its place in the bytes by
    // kOffsetGrid.
    return MakeProfile(CDefaultCMS::kInks, kOffsetGrid, ReadOffsetInks);
}

std::vector<unsigned char> SaveProfile(const ClcmsProfilePtr& profile) {
    CheckLcmsMemory();
    if (!profile) throw std::bad_alloc();
    cmsSetProfileVersion(profile.get(), 2.2);
    cmsUInt32Number size = 0;
    // Without a buffer the call just reports the size. If it fails, the second call is skipped and
    // the exception follows.
    bool isSaved = cmsSaveProfileToMem(profile.get(), nullptr, &size);
    CheckLcmsMemory();
    std::vector<unsigned char> data(size);
    isSaved = isSaved && cmsSaveProfileToMem(profile.get(), data.data(), &size);
    CheckLcmsMemory();
    if (!isSaved) throw std::bad_alloc();
    return data;
}

} // namespace PDF
