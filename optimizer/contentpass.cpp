/*
 * Writes the content of pages and forms into the output, for each either newly made operators or
 * the old data. AddPage first counts how many pages use each content stream, since those counts
 * decide later what old content costs. WritePage then draws the flattened annotations into an
 * overlay, rewrites or copies the page's content around it, and gathers the resources. Forms met
 * on the way only get a counterpart and a place in a queue, which is emptied after the page's
 * content is done and again in Finish. Failures along the way add up in m_hasFailed, which Finish
 * reports.
 */
#include "optimizer/contentpass.h"

#include "optimizer/datasize.h"
#include "optimizer/optcontentcopier.h"
#include "optimizer/storeddata.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>

namespace PDF {
namespace {

// What a stream takes in a file beside its data: dictionary, keywords, and a row of the cross-reference
// table.
constexpr std::int64_t kStreamCost = 80;
// Pairs with the Q that DrawAppearances puts first. The space keeps the q apart from the page's
// first operator.
constexpr unsigned char kSave[] = {'q', ' '};
constexpr unsigned char kLineEnd[] = {'\n'};

std::int64_t GetContentCost(const CObjectPtr& stream) {
    return GetDataSize(stream) + (stream["Filter"] ? kFilterCost : 0);
}

CObjectPtr MakeStream(CFile& file, const CStoredData& data) {
    const CIndirectPtr stream = file.NewObject();
    stream->SetValueObject(Make<CDictionaryObject>());
    data.PutInto(stream);
    stream->Store();
    return stream;
}

// Of a form, but for its resources; `hasOldData` keeps what says how to decode these.
CObjectPtr GetFormEntries(const CObjectPtr& form, bool hasOldData) {
    // With new data these would describe bytes that are gone: readers would apply the old filter
    // to it, or look for the data in another file.
    constexpr std::string_view ofData[] = {"Filter", "DecodeParms", "F", "DP", "FFilter", "FDecodeParms"};
    const CObjectPtr entries = Make<CDictionaryObject>();
    for (const auto& [key, value] : Entries(form))
        if (key != "Resources" && (hasOldData || std::ranges::find(ofData, key) == std::end(ofData)))
            entries.AddEntry(key, value);
    return entries;
}

} // namespace

void CContentPass::AddPage(const CPage& page) {
    m_resources.AddPage(page);
    const CObjectPtr contents = page.GetObject()["Contents"];
    // Contents may be one stream or an array of them. A stream that an array lists twice counts
    // twice here, and GetContentSize adds its share twice as well.
    if (contents.IsStream()) ++m_uses[contents.GetObjNumber()];
    for (const CObjectPtr& stream : Elements(contents)) ++m_uses[stream.GetObjNumber()];
}

// Streams that pages share would be written once for each of them.
std::int64_t CContentPass::GetContentSize(const CObjectPtr& contents) const {
    const auto getSize = [this](const CObjectPtr& stream) {
        const auto uses = m_uses.find(stream.GetObjNumber());
        // With a content cost of 920 and four pages that use the stream, each page bears (920 +
        // 80) / 4 = 250. This is right only after AddPage has seen all pages.
        return (GetContentCost(stream) + kStreamCost) / (uses != m_uses.end() ? uses->second : 1);
    };
    if (contents.IsStream()) return getSize(contents);
    std::int64_t size = 0;
    for (const CObjectPtr& stream : Elements(contents)) size += getSize(stream);
    return size;
}

void CContentPass::WritePage(int number, const CPage& source, const CObjectPtr& page,
                             std::span<const CAnnotationPtr> flattened) {
    const CContentRecord record = m_analysis.GetPage(number);
    CUsedResources resources(m_resources, source.GetResources());
    // The overlay comes first because its names must be among the resources, and its length is
    // part of the choice that WriteContents makes.
    const BSE::CByteStreamPtr overlay = DrawAppearances(flattened, resources);
    // Old operators may stay in these cases, or other content may rely on what is listed here, so
    // nothing may be left out as unused.
    if (record.isCopied || record.lendsResources || !m_options.RewritesContent()) resources.UseAll();
    page.AddEntry("Resources", resources.GetTarget());
    page.AddEntry("Contents", WriteContents(source, record, resources, overlay));
    WriteWaitingForms();
}

// Empty when nothing is left of them.
CObjectPtr CContentPass::WriteContents(const CPage& source, const CContentRecord& record,
                                       CUsedResources& resources, const BSE::CByteStreamPtr& overlay) {
    const CObjectPtr old = source.GetObject()["Contents"];
    if (record.isCopied) return CopyContents(old, overlay);
    // Needed even when the options ask for no rewriting: only after a run of the copier is it
    // known whether the old content can stay.
    const CNewContent content = RewritePage(source, resources, overlay);
    if (content.canOldStay && !m_options.RewritesContent()) return CopyContents(old, overlay);
    const CStoredData stored(content.data);
    const std::int64_t oldCost = GetContentSize(old) + (overlay ? overlay->GetLength() + kStreamCost : 0);
    // At a tie the old content wins: if it costs 1000, new data of 920 plus 80 for its stream
    // doesn't replace it. Where the old content can't stay, the new one is taken even if it is
    // longer.
    if (content.canOldStay && stored.GetSize() + kStreamCost >= oldCost) return CopyContents(old, overlay);
    return content.data->GetLength() > 0 ? MakeStream(m_output.GetFile(), stored) : CObjectPtr();
}

CContentPass::CNewContent CContentPass::RewritePage(const CPage& source, CUsedResources& resources,
                                                    const BSE::CByteStreamPtr& overlay) {
    const auto data = BSE::MakeObject<BSE::CMemoryStream>();
    if (overlay) data->Write(kSave, sizeof kSave);
    const CObjectPtr contents = source.GetObject()["Contents"];
    const BSE::CByteStreamPtr stream = CPage::GetContentStream(contents);
    COptContentCopier copier(*this, resources, stream, source.GetMediaBox());
    copier.SetTarget(resources.GetTarget(), data);
    CParserContext context(m_input, source.GetResources());
    // A page without contents has nothing to read, which is no failure.
    bool isRead = copier.Parse(context) || !contents;
    // What the page has left open must be closed before the overlay, or its leading Q would match
    // a q of the page instead of the one written above.
    if (overlay) copier.CloseAll();
    // Finish stands first so that it also runs after a failed Parse.
    isRead = copier.Finish() && isRead;
    if (overlay) data->CopyFrom(overlay.Get(), BSE::kToEnd);
    // Take a page that scales, then leaves a q open: the overlay's Q would undo only that q, and
    // the appearances would be scaled too.
    m_hasFailed |= !isRead;
    // It has to show the same, and to end in the state that the overlay counts on.
    return {.data = data, .canOldStay = copier.IsExact() && (!overlay || copier.IsBalanced())};
}

// The overlay begins where the page began, on a line of its own: the page may end with a comment. Arrays of
// streams may be shared, so it never goes into one of them.
CObjectPtr CContentPass::CopyContents(const CObjectPtr& contents, const BSE::CByteStreamPtr& overlay) {
    if (!overlay) return m_objects.Copy(contents);
    // Made when first needed, then shared by all pages whose old content gets an overlay.
    if (!m_save)
        m_save = MakeStream(m_output.GetFile(),
                            CStoredData(BSE::MakeObject<BSE::CMemoryStream>(std::span(kSave))));
    const CObjectPtr all = Make<CArrayObject>();
    all.Add(m_save);
    if (contents.IsStream()) all.Add(m_objects.Copy(contents));
    for (const CObjectPtr& stream : Elements(contents)) all.Add(m_objects.Copy(stream));
    const auto last = BSE::MakeObject<BSE::CMemoryStream>();
    last->Write(kLineEnd, sizeof kLineEnd);
    // RewritePage may have read the overlay to its end already.
    overlay->Rewind();
    last->CopyFrom(overlay.Get(), BSE::kToEnd);
    all.Add(MakeStream(m_output.GetFile(), CStoredData(last)));
    return all;
}

BSE::CByteStreamPtr CContentPass::DrawAppearances(std::span<const CAnnotationPtr> annotations,
                                                  CUsedResources& resources) {
    const auto data = BSE::MakeObject<BSE::CMemoryStream>();
    CContentGenerator generator(data);
    generator.RestoreGraphicsState();
    // PDF/UA allows no content that is neither part of the structure nor an artifact (ISO 14289-1, 7.1).
    const bool isTagged = m_input.GetCatalog()["StructTreeRoot"] && (m_options.strip & eStripStructTree) == 0;
    if (isTagged) generator.BeginMarkedContent("Artifact", {});
    std::map<std::uint32_t, std::string> names; // boxes that are checked share an appearance
    for (const CAnnotationPtr& annotation : annotations) {
        const std::optional<CMatrix> place = annotation->GetAppearanceMatrix();
        const CObjectPtr form = place ? CopyAppearance(*annotation) : CObjectPtr();
        if (!form) continue;
        m_hidesNotes |= isTagged && !annotation->IsLink(); // of which only the frame is drawn
        // The key is the number of the copy, so annotations with the same form draw it under one
        // name. An empty name means that the form is new on this page.
        std::string& name = names[form.GetObjNumber()];
        if (name.empty()) name = resources.Add("XObject", "X", form);

        // The annotation's layer goes around the drawing, so that the appearance can still be
        // shown and hidden with it.
        const CObjectPtr layer = annotation->GetObject()["OC"];
        if (layer) {
            const std::string layerName = resources.Add("Properties", "MC", m_objects.Copy(layer));
            const COperand operand{TTokenType::Name, 0, 0, 0, layerName};
            generator.BeginMarkedContent("OC", {&operand, 1});
        }
        // An identity matrix leaves nothing to undo, so the pair of q and Q can be spared.
        if (!place->IsIdentity()) generator.SaveGraphicsState();
        generator.ConcatMatrix(*place);
        generator.DrawXObject(name);
        if (!place->IsIdentity()) generator.RestoreGraphicsState();
        if (layer) generator.EndMarkedContent();
    }
    if (isTagged) generator.EndMarkedContent();
    const bool isComplete = generator.Finish();
    data->Rewind();
    // Without any appearance there would be only a Q and perhaps an empty artifact; null lets the
    // callers treat the page as one without an overlay.
    return isComplete && !names.empty() ? data : BSE::CByteStreamPtr();
}

CObjectPtr CContentPass::CopyAppearance(const CAnnotation& annotation) {
    const CObjectPtr form = m_redundantObjects.GetRepresentative(annotation.GetAppearanceStream());
    // A form that paints nothing is passed over, and its annotation leaves no trace on the page.
    if (!form.IsStream() || !GetRecord(form).hasPainted) return {};
    const CObjectPtr copy = CopyForm(form);
    // CopyForm gives nothing for forms that are to be copied as they are, so these go to the
    // object copier.
    return copy ? copy : m_objects.Copy(form);
}

CObjectPtr CContentPass::CopyForm(const CObjectPtr& object) {
    if (GetRecord(object).isCopied) return {};
    // The counterpart is in the map before the form is written. Later references find it there and
    // queue nothing, so forms that draw each other in a circle come to an end.
    const auto [copy, isNew] =
        m_output.GetFile().GetCopyMap().MapObject(object.GetFile(), object.GetObjNumber());
    if (isNew) m_waitingForms.push_back({object, CObjectLock(copy)});
    return copy;
}

bool CContentPass::Finish() {
    // Must precede the end of the shared resources, which each form still uses while it is
    // written.
    WriteWaitingForms();
    m_resources.Finish();
    return !m_hasFailed;
}

void CContentPass::WriteWaitingForms() {
    // Writing a form may queue further ones, so this goes on until none is left. The entry leaves
    // the queue before its form is written.
    while (!m_waitingForms.empty()) {
        CWaitingForm next = std::move(m_waitingForms.front());
        m_waitingForms.pop_front();
        WriteForm(next.source, std::move(next.copy));
    }
}

void CContentPass::WriteForm(const CObjectPtr& form, CObjectLock lock) {
    const CContentRecord record = GetRecord(form);
    const CObjectPtr resources = form["Resources"];
    CUsedResources used(m_resources, resources);
    if (record.lendsResources) used.UseAll();
    const auto data = BSE::MakeObject<BSE::CMemoryStream>();
    COptContentCopier copier(*this, used, form.GetDecodedStream(), CRect(form["BBox"]));
    copier.SetForm();
    if (record.isColorHeir) copier.KeepColors();
    copier.SetTarget(used.GetTarget(), data);
    CParserContext context(m_input, resources);
    // Sizes inside the form are thus measured as they are drawn: with an enlargement of 3, one
    // unit counts as three.
    context.state.ctm.Scale(record.enlargement, record.enlargement);
    // A form starts with the graphics state of whatever draws it, so the copier has to begin with
    // the overprint settings that the analysis has recorded.
    if (const auto [isOn, isMode1] = record.overprint; isOn || isMode1) {
        CRareState& state = context.state.EditRare();
        state.strokeOverprint = state.fillOverprint = isOn;
        state.overprintMode = isMode1 ? 1 : 0;
    }
    m_hasFailed |= !copier.Parse(context) || !copier.Finish();

    std::optional<CStoredData> stored;
    if (!copier.IsExact() || m_options.RewritesContent()) stored.emplace(data);
    // Without stored data nothing had to change. Otherwise the old data stay only if they look the
    // same and are no longer than the new: 500 against 500 stays, 500 against 499 goes. Both take
    // one stream, so kStreamCost plays no part.
    const bool stays = !stored || (copier.IsExact() && stored->GetSize() >= GetContentCost(form));

    const CIndirectPtr copy = lock.GetObject();
    // Resources are kept out of this copy, as the object copier would bring along those that the
    // form doesn't use.
    copy->SetValueObject(m_objects.Copy(GetFormEntries(form, stays)));
    // A form that has none takes the page's, and with them the default colour spaces.
    if (resources.IsIndirect() || used.GetTarget().GetSize() > 0 || (resources && m_analysis.needsItsColors))
        copy.AddEntry("Resources", used.GetTarget());
    // The old data are taken over still encoded, which is why the entries about their filters were
    // kept above.
    if (stays)
        copy->SetStreamObject(form.GetIndirect()->GetStreamObject());
    else
        stored->PutInto(copy);
    lock.Release();
    // Only now, when entries and data have been taken from the source.
    form.GetIndirect()->Unload();
    copy->Store();
}

CContentRecord CContentPass::GetRecord(const CObjectPtr& form) const {
    // Duplicates share the record of their representative, so one decision holds for all of them.
    return m_analysis.GetForm(m_redundantObjects.GetRepresentative(form));
}

// Answers true whenever in doubt, since an image that is wrongly taken for hidden would be missing
// from the page.
bool CContentPass::IsVisible(const CObjectPtr& image) const {
    if (!m_options.clipImages) return true;
    const CImageRecord* record = m_analysis.FindImage(m_redundantObjects.GetRepresentative(image));
    if (!record || record->isDrawnByCopies || record->isUncut) return true; // not all places are known
    // Readers may find the size in the data when the entries are wrong.
    return record->width <= 0 || record->height <= 0 || record->IsVisible();
}

const CImageResult* CContentPass::FindResult(const CObjectPtr& image) const {
    return m_images.FindResult(m_redundantObjects.GetRepresentative(image));
}

} // namespace PDF
