/*
 * Replays the operators that the parser reads from one document on a generator that writes them
 * for another. Resources are copied when an operator first names them. Path segments are gathered
 * until a painting operator arrives, so a change of state between them is written ahead of the
 * whole path. SetTarget makes the generator that the operators write to, so it comes before Parse,
 * and Finish adds the clip that a form may still be waiting to write.
 */
#include "pdf/content/contentcopier.h"

#include "pdf/content/inlineimage.h"

namespace PDF {

CContentCopier::CContentCopier(IContentDocument& source, BSE::CByteStreamPtr content, const BSE::CRect& box,
                               int rotation, IContentDocument& target, CObjectCopier& objects)
    : CContentParser(source, std::move(content), box, rotation), m_target(target), m_objects(objects) {
    CheckNumbers();
    SetIgnoreOptionalContent(true);
}

void CContentCopier::SetTarget(const CObjectPtr& resources, BSE::CByteStreamPtr output) {
    m_resources = resources;
    // What was copied into the dictionary of the last stream says nothing about this one.
    for (Names& names : m_copied) names.clear();
    m_generator = std::make_unique<CContentGeneratorEx>(m_target, resources, std::move(output));
    // The BT and ET of the source are passed on, so the generator shouldn't end text objects on
    // its own.
    m_generator->KeepTextObjects();
    if (m_isForm) m_generator->ResetStates();
}

bool CContentCopier::Parse(CParserContext& context) {
    // Without a space here, nothing takes the form to start in the initial one of a page.
    if (m_isForm) context.state.stroke.space = context.state.fill.space = nullptr;
    // Coordinates that come before the first cm need the right number of decimals too.
    m_generator->SetScale(context.state.ctm);
    return CContentParser::Parse(context);
}

// The last W of a form clips by the path that its page paints next. Behind that of a page comes nothing.
bool CContentCopier::Finish() {
    if (!m_generator) return false;
    if (m_isForm) WritePendingClip();
    return m_generator->Finish();
}

// The keys stand in the order of TCategory, which indexes them. A name is entered before it is
// copied, so one that the source lacks is looked up only once as well.
void CContentCopier::UseResource(TCategory category, std::string_view name) {
    constexpr std::array<std::string_view, kCategoryCount> keys{"ColorSpace", "ExtGState",  "Font",
                                                                "Pattern",    "Properties", "Shading"};
    Names& copied = m_copied[category];
    if (copied.find(name) != copied.end()) return;
    copied.emplace(name);
    CopyResource(keys[category], name);
}

// A name without an object in the source stays one without an object.
void CContentCopier::CopyResource(std::string_view category, std::string_view name) {
    const CObjectPtr source = GetContext().resources.GetResource(category, name);
    if (!source) return;
    CObjectPtr entries = m_resources[category];
    if (!entries) {
        entries = Make<CDictionaryObject>();
        m_resources.AddEntry(category, entries);
    }
    // An entry that the target already has under this name is kept, and the object of the source
    // isn't copied then.
    if (!entries[name]) entries.AddEntry(name, m_objects.Copy(source));
}

void CContentCopier::CopyColorSpace(std::string_view name) {
    // Device spaces are known by name and need no resource. A name that only begins like one, and
    // that GetDevice doesn't find, is copied like others.
    const bool isDevice = name.starts_with("Device") && GetDocument().GetColorSpaces().GetDevice(name);
    if (!isDevice) UseResource(ColorSpace, name);
}

void CContentCopier::CopyProperties(COperands properties) {
    // Only a lone name refers to the resources. A dictionary written in place arrives as several
    // operands, which the generator spells out itself.
    if (properties.size() == 1 && properties[0].type == TTokenType::Name)
        UseResource(Properties, properties[0].text);
}

void CContentCopier::RestoreGraphicsState() {
    m_generator->RestoreGraphicsState();
    // The generator holds a single scale and doesn't save it with q, so it is set again from the
    // state of the parser.
    m_generator->SetScale(GetState().ctm);
}

void CContentCopier::ConcatMatrix(const BSE::CTransformMatrix& matrix) {
    m_generator->ConcatMatrix(matrix);
    // Only after the matrix is written: its own numbers are measured in the space that was valid
    // before it.
    m_generator->SetScale(GetState().ctm);
}

void CContentCopier::SetExtGState(std::string_view name) {
    UseResource(ExtGState, name);
    m_generator->SetExtGState(name, GetContext().resources.GetExtGState(name));
}

void CContentCopier::SetStrokeColorSpace(std::string_view name) {
    CopyColorSpace(name);
    m_generator->SetStrokeColorSpace(name);
}

void CContentCopier::SetFillColorSpace(std::string_view name) {
    CopyColorSpace(name);
    m_generator->SetFillColorSpace(name);
}

void CContentCopier::SetStrokeColor(const CColorValue& color, std::string_view pattern) {
    if (!pattern.empty()) UseResource(Pattern, pattern);
    m_generator->SetStrokeColor(color, pattern);
}

void CContentCopier::SetFillColor(const CColorValue& color, std::string_view pattern) {
    if (!pattern.empty()) UseResource(Pattern, pattern);
    m_generator->SetFillColor(color, pattern);
}

// The state may change between the segments of a path, which all follow the state at its end.
void CContentCopier::WritePath() {
    // The segments go first, as the generator ignores Clip while it has no open path.
    m_path.Generate(*m_generator);
    m_path.Clear();
    if (m_isClipPending) m_generator->Clip();
    m_isClipPending = false;
}

void CContentCopier::WritePendingClip() {
    // With segments at hand the clip goes on waiting, and WritePath writes it behind them.
    if (!m_isClipPending || !m_path.IsEmpty()) return;
    m_generator->ClipByNextPath();
    m_isClipPending = false;
    SetPainted();
}

void CContentCopier::Stroke() {
    WritePath();
    m_generator->Stroke();
}

void CContentCopier::Fill() {
    WritePath();
    m_generator->Fill();
}

void CContentCopier::FillStroke() {
    WritePath();
    m_generator->FillAndStroke();
}

void CContentCopier::EndPath() {
    // A path that is neither painted nor clips is dropped: "0 0 m 9 9 l n" hands no segment to the
    // generator.
    if (!m_isClipPending) m_path.Clear();
    WritePath();
    m_generator->EndPath();
}

void CContentCopier::PaintShading(std::string_view name) {
    UseResource(Shading, name);
    m_generator->PaintShading(name);
}

void CContentCopier::DrawInlineImage(const CObjectPtr& image) {
    const CObjectPtr dictionary = image.GetDirect();
    if (const std::string_view name = GetColorSpaceName(image); !name.empty()) CopyColorSpace(name);
    if (m_target.GetVersion().IsPDFA()) dictionary.DeleteEntry("I"); // no interpolation there
    m_generator->DrawInlineImage(dictionary, image.GetStream());
}

void CContentCopier::DoXObject(std::string_view name) {
    SetPainted();
    m_generator->DrawXObject(name);
}

void CContentCopier::SetFont(std::string_view name, double size) {
    UseResource(Font, name);
    m_generator->SetFont(name, size);
}

void CContentCopier::BeginMarkedContent(std::string_view tag, COperands properties) {
    CopyProperties(properties);
    m_generator->BeginMarkedContent(tag, properties);
}

void CContentCopier::MarkPoint(std::string_view tag, COperands properties) {
    CopyProperties(properties);
    m_generator->MarkPoint(tag, properties);
}

} // namespace PDF
