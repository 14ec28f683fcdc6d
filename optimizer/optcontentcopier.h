// Writes content again as the optimizer's other passes need it.
#pragma once

#include "optimizer/options.h"
#include "optimizer/usedresources.h"
#include "pdf/content/contentcopier.h"

#include <array>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

class CContentPass;

// Draws images the way that the image pass has left them, leaves out what can't be seen, and converts colours
// when the options ask for it.
class COptContentCopier final : public CContentCopier {
public:
    COptContentCopier(CContentPass& pass, CUsedResources& resources, BSE::CByteStreamPtr content,
                      const BSE::CRect& box);

    // Converts none. Before Parse.
    void KeepColors() { m_conversion = eConvNone; }
    // Between Parse and Finish: ends what the content has left open. Other content may then follow.
    void CloseAll();
    // The old operators would show the same as the new ones.
    [[nodiscard]] bool IsExact() const { return m_isExact; }

private:
    void SaveGraphicsState() override;
    void RestoreGraphicsState() override;
    void SetExtGState(std::string_view name) override;
    void SetStrokeColorSpace(std::string_view name) override;
    void SetFillColorSpace(std::string_view name) override;
    void SetStrokeColor(const CColorValue& color, std::string_view pattern) override;
    void SetFillColor(const CColorValue& color, std::string_view pattern) override;
    void Stroke() override;
    void Fill() override;
    void FillStroke() override;
    void ShowText(std::string_view text) override;
    void ShowTextArray(COperands elements) override;
    void DrawInlineImage(const CObjectPtr& image) override;
    void DoXObject(std::string_view name) override { CContentParser::DoXObject(name); }
    void DoForm(std::string_view name, const CObjectPtr& form) override;
    void DoImage(std::string_view name, const CObjectPtr& image) override;
    void CopyResource(std::string_view category, std::string_view name) override;

    struct CDeviceColor {
        std::string_view space;
        CColorValue color;
    };
    // Empty where the options leave them as they are.
    [[nodiscard]] CDeviceColor Convert(const CPaint& paint);
    // Both for the current colour. False where it stays as it is.
    bool WriteConverted(bool isStroke);
    void WriteSource(bool isStroke); // in the space that the source has chosen
    // Before something is painted with these.
    void ChooseOverprintMode(std::initializer_list<const CPaint*> paints);
    void ChooseOverprintModeForText();
    void SwitchOverprintMode(bool isOff);
    [[nodiscard]] std::string FindOverprintMode(int mode);
    void DrawWithin(const BSE::CRect& area, std::string_view name);

    CContentPass& m_pass;
    CUsedResources& m_resources;
    std::int32_t m_conversion;
    bool m_isExact = true;
    // The source is in overprint mode 1, but the new content is in mode 0 for now.
    bool m_isOverprintModeOff = false;
    std::vector<bool> m_savedModes;         // the same at each q
    std::array<std::string, 2> m_modeNames; // of either mode in the resources
};

} // namespace PDF
