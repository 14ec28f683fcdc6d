#include "pdf/document/fdf.h"

#include "base/errorcodes.h"
#include "base/net/inputstream.h"
#include "base/streams/filestream.h"
#include "base/trace.h"
#include "base/unicode.h"
#include "pdf/document/filespec.h"

#include <algorithm>
#include <string>
#include <unordered_map>

namespace FDF {

using PDF::CObjectPtr;

// PDF files may have others embedded, and the other way round: the first marker counts.
bool CFile::IsFDF(const BSE::CByteStreamPtr& stream) {
    unsigned char head[1024];
    if (!stream.IsValid() || !stream->IsSeekable() || !stream->Rewind()) return false;
    const std::string_view text(reinterpret_cast<const char*>(head), stream->ReadAll(head, sizeof head));
    return stream->Rewind() && text.find("%FDF-") < text.find("%PDF-");
}

bool CFile::Open(BSE::CByteStreamPtr stream, bool) {
    return OpenByScan(std::move(stream), PDF::FileMarker::FDF);
}

bool CFile::CreateFDF(BSE::CByteStreamPtr stream) {
    return CreateAs(std::move(stream), PDF::FileMarker::FDF);
}

namespace {

constexpr std::string_view kComponent = "FDF File";

// Only files with an end: what the system shows as files of no length may wait for ever to be read.
BSE::CByteStreamPtr OpenFile(const std::u16string& path) {
    const auto file = BSE::MakeObject<BSE::CFileStream>(path, BSE::FileMode::ReadRegular, nullptr);
    return file->GetLength() > 0 ? file : BSE::CByteStreamPtr();
}

// Files are passed on together, and rarely with the folders that they came from.
BSE::CByteStreamPtr OpenBeside(const std::u16string& path, std::u16string_view name) {
    const std::u16string folder = path.substr(0, path.rfind(u'/') + 1);
    return OpenFile(folder + std::u16string(name.substr(name.find_last_of(u"/\\") + 1)));
}

// Relative names are meant from where the FDF file lies. One that comes from the web may name nothing on this
// machine, and what has no scheme of the web is a file, even where it is said to be a URL.
BSE::CByteStreamPtr OpenDocument(const CObjectPtr& specification, const std::u16string& path,
                                 std::u16string& name) {
    PDF::CFileSpec document(specification);
    if (!path.empty()) document.ResolveAll(PDF::CFileSpec(path));
    name = document.GetFileName().value_or(u"");
    if (BSE::IsWebAddress(name)) return BSE::OpenInputStream(name, nullptr);
    if (BSE::IsWebAddress(path)) return nullptr;
    const BSE::CByteStreamPtr file = OpenFile(name);
    return file ? file : OpenBeside(path, name);
}

// Some programs write names in UTF-8, as if it were PDFDocEncoding.
BSE::CByteStreamPtr FindDocument(const CObjectPtr& specification, const std::u16string& path,
                                 std::u16string& name) {
    const CObjectPtr copy = PDF::CopyDictionary(specification);
    if (specification.IsString()) copy.AddEntry("F", specification);
    const PDF::CTextString given(PDF::CFileSpec(specification).GetNameEntry().GetString());
    BSE::CByteStreamPtr file = OpenDocument(copy, path, name);
    const auto text = given.IsUnicode() ? std::nullopt : BSE::Utf8ToUtf16(given.GetBytes());
    if (file || !text || *text == given.GetUnicode()) return file;
    copy.AddEntry("UF", PDF::Make<PDF::CStringObject>(PDF::CTextString(*text)));
    return OpenDocument(copy, path, name);
}

// The annotations of a page while others join them. Those that are gone leave an empty place.
struct CAnnotations {
    std::vector<CObjectPtr> list;
    std::unordered_map<std::uint32_t, std::size_t> places; // by object number
    std::unordered_map<std::u16string, std::size_t> names; // places as well

    void Put(const CObjectPtr& annotation, std::size_t place) {
        list.resize(std::max(list.size(), place + 1));
        list[place] = annotation;
        if (const std::uint32_t object = annotation.GetObjNumber()) places[object] = place;
    }
    void EnterName(std::size_t place) {
        const std::u16string name = GetName(list[place]);
        if (!name.empty()) names.try_emplace(name, place);
    }
    [[nodiscard]] static std::u16string GetName(const CObjectPtr& annotation) {
        return PDF::CTextString(annotation["NM"].GetString()).GetUnicode();
    }
    // Replies may answer a note that was replaced, or name it (ISO 32000-1, table 170).
    [[nodiscard]] CObjectPtr FindAnswered(const CObjectPtr& note) const {
        const auto find = [this](const auto& known, const auto& key) {
            const auto found = known.find(key);
            return found == known.end() ? CObjectPtr() : list[found->second];
        };
        return note.IsString() ? find(names, PDF::CTextString(note.GetString()).GetUnicode())
                               : find(places, note.GetObjNumber());
    }
};

} // namespace

CMerger::CResult CMerger::Merge(const BSE::CByteStreamPtr& stream, const PDF::CTextString& password,
                                BSE::IErrorContext& errors) {
    CFile file(&errors);
    if (!file.Open(stream) || !file.Authenticate({})) return {};
    std::u16string name;
    const BSE::CByteStreamPtr source =
        FindDocument(file.GetRoot()["FDF"]["F"], file.GetStream()->GetName(), name);
    PDF::CDocument input(&errors);
    const bool isDocument = source.IsValid() && !CFile::IsFDF(source);
    if (!isDocument || !input.Open(source, password)) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent,
                   "Unable to open source file \"%S\" referenced from FDF file.", name);
        if (isDocument) return {}; // Open has told why
        BSE::ReportError(&errors, PDF_E_FILEOPEN, {{"Document", BSE::ToUtf8(name)}});
        return {};
    }

    const auto merged = BSE::MakeObject<BSE::CTempFileStream>();
    PDF::CDocument output(&errors);
    if (!CMerger(input, output, file).SaveAs(merged) || !file.CheckInput()) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Unable to merge source and FDF file.");
        return {};
    }
    return {BSE::MakeObject<BSE::CDelegateFilter>(merged, source->GetName()), input.WasEncrypted()};
}

CMerger::CMerger(PDF::CDocument& input, PDF::CDocument& output, CFile& file)
    : CDocumentCopier(input, output), m_file(file) {
    for (const CObjectPtr& annotation : PDF::Elements(file.GetRoot()["FDF"]["Annots"]))
        if (annotation.IsDictionary() && !annotation["Subtype"].IsName("Popup")) // they come with others
            m_annotations[annotation["Page"].GetInteger64() + 1].push_back(annotation);
    if (!m_annotations.empty() && m_annotations.rbegin()->first > input.GetPageCount())
        BSE::Trace(BSE::TraceSeverity::Warning, kComponent,
                   "Annotations for pages that the document doesn't have are left out.");
    // They promise neither the fonts and colours of PDF/A nor the structure that PDF/UA asks for.
    const auto first = m_annotations.lower_bound(1);
    m_endsClaims = first != m_annotations.end() && first->first <= input.GetPageCount();
    const PDF::CVersion& version = input.GetVersion();
    if (m_endsClaims && version.IsPDFA()) SetVersion(PDF::CVersion::OfFile(version.GetVersion()));
}

bool CMerger::CopyInfo() {
    if (!CDocumentCopier::CopyInfo()) return false;
    if (m_endsClaims) GetOutput().GetMetadata().DropAccessibilityClaim();
    return true;
}

// What stands in a list itself becomes an object: replies can't refer to it otherwise.
CObjectPtr CMerger::MakeIndirect(const CObjectPtr& annotation) {
    if (annotation.IsIndirect() || !annotation.IsDictionary()) return annotation;
    const PDF::CIndirectPtr object = GetTarget().NewObject();
    object->SetValueObject(annotation);
    return object;
}

CObjectPtr CMerger::CopyAnnotation(PDF::CObjectCopier& copier, const CObjectPtr& source,
                                   const CObjectPtr& page) {
    const CObjectPtr copy = MakeIndirect(copier.Copy(source));
    if (!copy.IsDictionary()) return {};
    copy.DeleteEntry("Page");
    copy.AddEntry("P", page);
    return copy;
}

// They are written when all are complete: replies refer to each other.
void CMerger::CompletePage(int number, const CObjectPtr& page) {
    const auto added = m_annotations.find(number);
    if (added == m_annotations.end()) return;
    CAnnotations annotations;
    auto& [list, places, names] = annotations;
    for (const CObjectPtr& annotation : PDF::Elements(page["Annots"])) {
        annotations.Put(MakeIndirect(annotation), list.size());
        annotations.EnterName(list.size() - 1);
    }

    PDF::CObjectCopier copier(m_file, GetTarget());
    copier.SetStore(false);
    std::vector<PDF::CIndirectPtr> copies;
    for (const CObjectPtr& source : added->second) {
        const CObjectPtr annotation = CopyAnnotation(copier, source, page);
        if (!annotation || places.contains(annotation.GetObjNumber())) continue;
        copies.push_back(annotation.GetIndirect());
        CObjectPtr oldPopup;
        std::size_t place = list.size();
        if (const auto same = names.find(CAnnotations::GetName(annotation)); same != names.end()) {
            place = same->second;
            oldPopup = list[place]["Popup"];
        }
        annotations.Put(annotation, place);

        const CObjectPtr popup = CopyAnnotation(copier, source["Popup"], page);
        const auto old = places.find(oldPopup.GetObjNumber());
        place = old != places.end() ? old->second : list.size();
        if (popup && !places.contains(popup.GetObjNumber())) {
            annotation.AddEntry("Popup", popup);
            copies.push_back(popup.GetIndirect());
            annotations.Put(popup, place);
        } else if (old != places.end()) {
            list[place].Reset();
        }
    }

    const CObjectPtr all = PDF::Make<PDF::CArrayObject>();
    for (std::size_t i = 0; i < list.size(); ++i) {
        if (!list[i]) continue;
        all.Add(list[i]);
        annotations.EnterName(i);
    }
    page.AddEntry("Annots", all);
    for (const CObjectPtr& reply : PDF::Elements(all)) {
        const CObjectPtr answered = reply["IRT"];
        const CObjectPtr note = annotations.FindAnswered(answered);
        if (!note || note == answered || note == reply) continue;
        reply.AddEntry("IRT", note);
        copies.push_back(reply.GetIndirect());
    }
    for (const PDF::CIndirectPtr& copy : copies) copy->Store();
}

} // namespace FDF
