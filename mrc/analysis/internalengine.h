#pragma once

#include "mrc/analysis/engine.h"

#include <optional>
#include <span>
#include <utility>

namespace TIFF {

// The built-in engine. It recognises no text; it finds what is needed to split a scan into layers: a mask of
// everything dark, and the photographs.
//
// Parameters, all "false" at first: RecognizePictures, RecognizeDrawings (maps, diagrams and tables with
// coloured cells are pictures as well), RecognizeBlankPages (a blank page gets neither pictures nor a mask),
// DisableMaskEmbedding.
class CInternalEngine final : public COCREngine {
public:
    bool SetParameters(std::string_view parameters) override;
    // That it has overlooked on the present page.
    void AddPictures(std::span<const CRegion> pictures);
    bool SetPage(const COCRImage& page) override;
    bool Recognize() override;
    [[nodiscard]] const COCRImage* GetMask() const override { return m_mask ? &*m_mask : nullptr; }
    // Pictures that are added later have to be filled in by whoever has taken it.
    [[nodiscard]] std::optional<COCRImage> TakeMask() { return std::exchange(m_mask, std::nullopt); }

private:
    const COCRImage* m_page = nullptr;
    std::optional<COCRImage> m_mask;
    bool m_findsPictures = false;
    bool m_findsDrawings = false;
    bool m_findsBlankPages = false;
    bool m_makesNoMask = false;
};

} // namespace TIFF
