#include "optimizer/contentpass.h"

#include "base/filters/flate.h"
#include "common/depthguard.h"
#include "optimizer/datasize.h"
#include "optimizer/optcontentcopier.h"
#include "pdf/core/streamobject.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>

namespace PDF {
namespace {

// Forms below this are copied as they are.
constexpr int kDeepestForm = 30;
// What a stream takes in a file beside its data: dictionary, keywords, and a row of the cross-reference
// table.
constexpr std::int64_t kStreamCost = 80;
constexpr std::int64_t kFilterCost = 20; // of the entry
constexpr unsigned char kSave[] = {'q', ' '};

// New data as they are stored: compressed, unless they are too short for that.
struct CStoredData {
    explicit CStoredData(const BSE::CByteStreamPtr& data) : stream(data) {
        const auto target = BSE::MakeObject<BSE::CMemoryStream>();
        const BSE::CByteStreamPtr encoder = BSE::MakeObject<BSE::CFlateEncodeFilter>(
            target, nullptr, BSE::FlateFormat::Zlib, data->GetLength());
        data->Rewind();
        encoder->CopyFrom(data.Get(), BSE::kToEnd);
        if (!encoder->Finish() || target->GetLength() + kFilterCost >= data->GetLength()) return;
        stream = target;
        isCompressed = true;
    }
    [[nodiscard]] std::int64_t GetSize() const {
        return stream->GetLength() + (isCompressed ? kFilterCost : 0);
    }
    void PutInto(const CIndirectPtr& object) const {
        if (isCompressed) object.AddEntry("Filter", Make<CNameObject>("FlateDecode"));
        object->SetStreamObject(Make<CStreamObject>(stream));
    }

    BSE::CByteStreamPtr stream;
    bool isCompressed = false;
};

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
    constexpr std::string_view ofData[] = {"Filter", "DecodeParms", "F", "DP", "FFilter", "FDecodeParms"};
    const CObjectPtr entries = Make<CDictionaryObject>();
    for (const auto& [key, value] : Entries(form))
        if (key != "Resources" && (hasOldData || std::ranges::find(ofData, key) == std::end(ofData)))
            entries.AddEntry(key, value);
    return entries;
}

// Another reader may make more of the data than is known here.
bool IsDamaged(const CObjectPtr& contents, const BSE::CByteStreamPtr& read) {
    return contents && (!read.IsValid() || read->HasFailed());
}

} // namespace

void CContentPass::AddPage(const CPage& page) {
    m_resources.AddPage(page);
    const CObjectPtr contents = page.GetObject()["Contents"];
    if (contents.IsStream()) ++m_uses[contents.GetObjNumber()];
    for (const CObjectPtr& stream : Elements(contents)) ++m_uses[stream.GetObjNumber()];
}

// Streams that pages share would be written once for each of them.
std::int64_t CContentPass::GetContentSize(const CObjectPtr& contents) const {
    const auto getSize = [this](const CObjectPtr& stream) {
        const auto uses = m_uses.find(stream.GetObjNumber());
        return (GetContentCost(stream) + kStreamCost) / (uses != m_uses.end() ? uses->second : 1);
    };
    if (contents.IsStream()) return getSize(contents);
    std::int64_t size = 0;
    for (const CObjectPtr& stream : Elements(contents)) size += getSize(stream);
    return size;
}

void CContentPass::WritePage(const CPage& source, const CObjectPtr& page,
                             std::span<const CAnnotationPtr> flattened) {
    CUsedResources resources(m_resources, source.GetResources());
    const BSE::CByteStreamPtr overlay = DrawAppearances(flattened, resources);
    const CNewContent content = RewritePage(source, resources, overlay);
    if (!content.isWanted) resources.UseAll();
    page.AddEntry("Resources", resources.GetTarget());

    const CObjectPtr old = source.GetObject()["Contents"];
    if (!content.isWanted && content.canOldStay) return page.AddEntry("Contents", CopyContents(old, overlay));
    const CStoredData stored(content.data);
    const std::int64_t oldCost = GetContentSize(old) + (overlay ? overlay->GetLength() + kStreamCost : 0);
    if (content.canOldStay && stored.GetSize() + kStreamCost >= oldCost)
        page.AddEntry("Contents", CopyContents(old, overlay));
    else if (content.data->GetLength() > 0)
        page.AddEntry("Contents", MakeStream(m_output.GetFile(), stored));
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
    bool isRead = copier.Parse(context) || !contents;
    if (overlay) copier.CloseAll();
    isRead = copier.Finish() && isRead;
    if (overlay) data->CopyFrom(overlay.Get(), BSE::kToEnd);
    return {.data = data,
            // The old content of a damaged page may say more than is known here.
            .isWanted = isRead && m_options.RewritesContent() && !IsDamaged(contents, stream),
            // It has to show the same, and to end in the state that the overlay counts on.
            .canOldStay = !isRead || (copier.IsExact() && (!overlay || copier.IsBalanced()))};
}

// The overlay begins where the page began. Arrays of streams may be shared, so it never goes into one of
// them.
CObjectPtr CContentPass::CopyContents(const CObjectPtr& contents, const BSE::CByteStreamPtr& overlay) {
    if (!overlay) return m_objects.Copy(contents);
    if (!m_save)
        m_save = MakeStream(m_output.GetFile(),
                            CStoredData(BSE::MakeObject<BSE::CMemoryStream>(std::span(kSave))));
    const CObjectPtr all = Make<CArrayObject>();
    all.Add(m_save);
    if (contents.IsStream()) all.Add(m_objects.Copy(contents));
    for (const CObjectPtr& stream : Elements(contents)) all.Add(m_objects.Copy(stream));
    all.Add(MakeStream(m_output.GetFile(), CStoredData(overlay)));
    return all;
}

BSE::CByteStreamPtr CContentPass::DrawAppearances(std::span<const CAnnotationPtr> annotations,
                                                  CUsedResources& resources) {
    const auto data = BSE::MakeObject<BSE::CMemoryStream>();
    CContentGenerator generator(data);
    generator.RestoreGraphicsState();
    std::map<std::uint32_t, std::string> names; // boxes that are checked share an appearance
    for (const CAnnotationPtr& annotation : annotations) {
        const std::optional<CMatrix> place = annotation->GetAppearanceMatrix();
        const CObjectPtr form = place ? CopyAppearance(*annotation) : CObjectPtr();
        if (!form || GetKind(form) == FormKind::Empty) continue;
        std::string& name = names[form.GetObjNumber()];
        if (name.empty()) name = resources.Add("XObject", "X", form);

        const CObjectPtr layer = annotation->GetObject()["OC"];
        if (layer) {
            const std::string layerName = resources.Add("Properties", "MC", m_objects.Copy(layer));
            const COperand operand{TTokenType::Name, 0, 0, 0, layerName};
            generator.BeginMarkedContent("OC", {&operand, 1});
        }
        if (!place->IsIdentity()) generator.SaveGraphicsState();
        generator.ConcatMatrix(*place);
        generator.DrawXObject(name);
        if (!place->IsIdentity()) generator.RestoreGraphicsState();
        if (layer) generator.EndMarkedContent();
    }
    const bool isComplete = generator.Finish();
    data->Rewind();
    return isComplete && !names.empty() ? data : BSE::CByteStreamPtr();
}

CObjectPtr CContentPass::CopyAppearance(const CAnnotation& annotation) {
    const CObjectPtr form = m_redundantObjects.GetRepresentative(annotation.GetAppearanceStream());
    if (!form.IsStream()) return {};
    const CObjectPtr own = form["Resources"];
    const CRect area = annotation.GetRect();
    const CRect box{0, 0, area.x2 - area.x1, area.y2 - area.y1};
    const CObjectPtr copy = CopyForm(form, own ? own : annotation.GetDefaultResources(), box.ToObject());
    return copy ? copy : m_objects.Copy(form);
}

CObjectPtr CContentPass::CopyForm(const CObjectPtr& form) {
    return CopyForm(form, form["Resources"], {});
}

// The counterpart is known before the form is written: one that draws itself finds it.
CObjectPtr CContentPass::CopyForm(const CObjectPtr& form, const CObjectPtr& resources,
                                  const CObjectPtr& defaultBox) {
    const common::DepthGuard level(m_formDepth, kDeepestForm);
    if (!level.Ok() || HasCryptFilter(form)) return {};
    const auto [copy, isNew] = m_output.GetFile().GetCopyMap().MapObject(form.GetFile(), form.GetObjNumber());
    if (isNew) WriteForm(form, copy, resources, defaultBox);
    return copy;
}

void CContentPass::WriteForm(const CObjectPtr& form, const CIndirectPtr& copy, const CObjectPtr& resources,
                             const CObjectPtr& defaultBox) {
    CObjectLock lock(copy);
    CUsedResources used(m_resources, resources);
    const auto data = BSE::MakeObject<BSE::CMemoryStream>();
    const BSE::CByteStreamPtr content = form.GetDecodedStream();
    COptContentCopier copier(*this, used, content, CRect(form["BBox"]));
    copier.SetForm();
    if (IsColorHeir(form)) copier.KeepColors();
    copier.SetTarget(used.GetTarget(), data);
    CParserContext context(m_input, resources);
    const bool isRead = copier.Parse(context) && copier.Finish();
    const bool isDamaged = !isRead || IsDamaged(form, content);
    if (isDamaged) used.UseAll();

    const bool isDependent = !resources && copier.UsesResources();
    if (isDependent)
        m_unusual[copy.GetObjNumber()] = FormKind::Dependent;
    else if (!isDamaged && !copier.HasPainted())
        m_unusual[copy.GetObjNumber()] = FormKind::Empty;

    // As for pages; new content also has no place for the resources of others.
    const bool mustStay =
        !isRead || isDependent || (copier.IsExact() && (isDamaged || !m_options.RewritesContent()));
    std::optional<CStoredData> stored;
    if (!mustStay) stored.emplace(data);
    const bool stays = mustStay || (copier.IsExact() && stored->GetSize() >= GetContentCost(form));

    copy->SetValueObject(m_objects.Copy(GetFormEntries(form, stays)));
    // A form that has none takes the page's, and with them the default colour spaces.
    const bool needsResources =
        resources.IsIndirect() || used.GetTarget().GetSize() > 0 || (resources && m_analysis.needsItsColors);
    if (!isDependent && needsResources) copy.AddEntry("Resources", used.GetTarget());
    if (!form["Subtype"]) copy.AddEntry("Subtype", Make<CNameObject>("Form"));
    if (!form["BBox"]) copy.AddEntry("BBox", defaultBox);
    if (stays)
        copy->SetStreamObject(form.GetIndirect()->GetStreamObject());
    else
        stored->PutInto(copy);
    lock.Release();
    form.GetIndirect()->Unload();
    // Empty ones aren't drawn. They are written when something else refers to them.
    if (GetKind(copy) != FormKind::Empty) copy->Store();
}

CContentPass::FormKind CContentPass::GetKind(const CObjectPtr& form) const {
    if (!form || form.GetIndirect()->IsLocked()) return FormKind::Empty; // one being written draws itself
    const auto found = m_unusual.find(form.GetObjNumber());
    return found != m_unusual.end() ? found->second : FormKind::Usual;
}

bool CContentPass::IsVisible(const CObjectPtr& image) const {
    if (!m_options.clipImages) return true;
    const CImageRecord* record = m_analysis.FindImage(m_redundantObjects.GetRepresentative(image));
    // Readers may find the size in the data when the entries are wrong.
    return !record || record->width <= 0 || record->height <= 0 || record->IsVisible();
}

bool CContentPass::IsColorHeir(const CObjectPtr& form) const {
    return m_analysis.colorHeirs.contains(m_redundantObjects.GetRepresentative(form).GetObjNumber());
}

const CImageResult* CContentPass::FindResult(const CObjectPtr& image) const {
    return m_images.FindResult(m_redundantObjects.GetRepresentative(image));
}

} // namespace PDF
