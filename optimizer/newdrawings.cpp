#include "optimizer/newdrawings.h"

#include "pdf/content/contentparser.h"

namespace PDF {
namespace {

class CDrawingReader final : public CContentParser {
public:
    CDrawingReader(IContentDocument& document, BSE::CByteStreamPtr content, const BSE::CRect& box,
                   CNewDrawings& drawings)
        : CContentParser(document, std::move(content), box, 0), m_drawings(drawings) {}

private:
    std::unique_ptr<CContentParser> CreateParser(BSE::CByteStreamPtr content,
                                                 const BSE::CRect& box) override {
        return std::make_unique<CDrawingReader>(GetDocument(), std::move(content), box, m_drawings);
    }
    void Stroke() override { Add(GetState().stroke); }
    void Fill() override { Add(GetState().fill); }
    void FillStroke() override {
        Stroke();
        Fill();
    }
    void ShowString(std::string_view) override {
        Fill();
        const CFont* const font = GetState().font;
        m_drawings.useForeignFonts |= !font || !font->IsEmbedded();
        m_drawings.useUnlistedFonts |=
            font && font->IsComposite() && font->IsSubset() && !font->GetDescriptor()->GetObject()["CIDSet"];
    }
    void SetExtGState(std::string_view) override {
        const CRareState& state = GetState().GetRare();
        m_drawings.areBlended |=
            state.fillAlpha < 1 || state.strokeAlpha < 1 || state.blendMode != TBlendMode::Normal;
    }

    void Add(const CPaint& paint) {
        if (paint.space && paint.space->IsDevice()) m_drawings.deviceColors.insert(paint.space->GetFamily());
    }

    CNewDrawings& m_drawings;
};

} // namespace

void CNewDrawings::Add(CDocument& document, const CObjectPtr& form) {
    CDrawingReader reader(document, form.GetDecodedStream(), CRect(form["BBox"]), *this);
    CParserContext context(document, form["Resources"]);
    (void)reader.Parse(context);
}

} // namespace PDF
