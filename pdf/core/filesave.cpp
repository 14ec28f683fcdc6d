// Writing: a file grows object by object; saving adds what makes them a file.
#include "base/errorcodes.h"
#include "base/library.h"
#include "base/streams/file.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "linearizer/linearizer.h"
#include "pdf/core/filestate.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF File";
// What ten digits of a classic cross-reference table can't hold.
constexpr std::int64_t kFirstLargePosition = 10'000'000'000;

CString MakeId() {
    std::string bytes(16, '\0');
    BSE::CLibrary::GetRandomBytes(bytes.data(), bytes.size());
    return CString(std::move(bytes));
}

// For a file that is finished before its target receives it. It may be too large for the memory.
BSE::CByteStreamPtr MakeBuffer(const BSE::CByteStreamPtr& target) {
    if (target && target->IsFile())
        if (auto file = BSE::MakeObject<BSE::CTempFileStream>(); file->IsValid()) return file;
    return BSE::MakeObject<BSE::CMemoryStream>(0, 65536);
}

} // namespace

// Objects that were written are read back from the output, so it must allow that.
bool CFile::Create(BSE::CByteStreamPtr stream, bool unbuffered) {
    State& s = *m_state;
    if (!unbuffered) {
        if (stream && !stream.IsValid()) {
            Report(std::make_unique<CError>(PDF_E_FILECREATE));
            return false;
        }
        const BSE::CByteStreamPtr buffer = MakeBuffer(stream);
        s.target = std::exchange(stream, buffer);
    }
    if (!SetStream(std::move(stream), true)) {
        Report(std::make_unique<CError>(PDF_E_FILECREATE));
        return false;
    }
    s.parser = std::make_unique<CFileParser>(*this);
    s.id = {MakeId(), MakeId()};
    return true;
}

bool CFile::PrepareWriting() {
    State& s = *m_state;
    if (!s.writable) return false;
    if (!s.generator) {
        s.generator = std::make_unique<CFileGenerator>(*this, s.writable);
        s.source->output = BSE::CObjectPtr<BSE::CBufferedOutputStream>(&s.generator->GetOutput());
    }
    if (!std::exchange(s.isHeaderWritten, true))
        s.generator->WriteHeader();
    else if (!s.isAtLineStart)
        s.generator->WriteNewLine();
    s.isAtLineStart = true;
    return true;
}

bool CFile::WriteObject(CIndirectObject& object) {
    if (!PrepareWriting()) return false;
    m_state->isModified = true;
    return m_state->generator->WriteIndirectObject(CObjectPtr(&object));
}

// A file whose own sections are sound gets an update behind them, any other one a complete section.
bool CFile::Save() {
    State& s = *m_state;
    if (!s.isModified) return true;
    if (!PrepareWriting()) return false;
    const bool isUpdate = s.originalEnd > 0 && s.lastSection > 0;
    StoreChangedObjects();

    const CObjectPtr trailer = Make<CDictionaryObject>();
    trailer.AddEntry("Size", Make<CIntegerObject>(s.table.GetCount()));
    if (s.lastSection > 0) trailer.AddEntry("Prev", Make<CIntegerObject>(s.lastSection));
    if (s.root) trailer.AddEntry("Root", s.root);
    if (s.encrypt) trailer.AddEntry("Encrypt", s.encrypt);
    if (s.info) trailer.AddEntry("Info", s.info);
    const CObjectPtr id = Make<CArrayObject>();
    for (const CString& part : s.id) id.Add(Make<CStringObject>(part));
    trailer.AddEntry("ID", id);

    const std::int64_t newFrom = isUpdate ? s.originalEnd : 0;
    if (s.kind == State::XRefKind::Unknown) s.kind = State::XRefKind::Table;
    const bool needsStream = s.kind == State::XRefKind::Stream ||
                             s.generator->Tell() >= kFirstLargePosition ||
                             (newFrom == 0 && s.table.HasCompressedObjects());
    if (needsStream) {
        s.lastSection = s.generator->WriteXRefStream(s.table, newFrom, trailer);
        s.generator->WriteTrailer({}, s.lastSection);
    } else {
        s.lastSection = s.generator->WriteXRefTable(s.table, newFrom);
        s.generator->WriteTrailer(trailer, s.lastSection);
    }
    s.isModified = false;
    return s.generator->Flush() && !s.generator->GetOutput().HasFailed();
}

// What the output has in an older state. New objects that nobody stored are part of an update only: a new
// file holds what was stored in it.
void CFile::StoreChangedObjects() {
    CXRefTable& table = m_state->table;
    for (std::uint32_t number = 1; number < table.GetCount(); ++number) {
        const CXRefTable::Entry& entry = table.GetEntry(number);
        const BSE::CObjectPtr<CIndirectObject> object = entry.object;
        if (!object || !object->IsDirty() || !object->GetValueObject()) continue;
        if (m_state->originalEnd > 0 || entry.position >= 0) object->Store();
    }
}

bool CFile::Close() {
    State& s = *m_state;
    if (!s.stream) {
        Abandon();
        return true;
    }
    const bool isOutput = s.generator != nullptr; // maybe saved already, but not yet delivered
    const bool linearize = s.linearize && s.isModified;
    bool isComplete = true;
    // A trailer that names an unwritten catalog would make a file without pages.
    for (const CObjectPtr& part : {s.root, s.info}) {
        const CIndirectPtr object = isOutput ? part.GetIndirect() : CIndirectPtr();
        if (object && object->IsDirty() && object->GetValueObject()) isComplete &= object->Store();
    }
    isComplete &= Save();
    if (!isOutput) {
        Abandon();
        return isComplete;
    }

    const BSE::CByteStreamPtr target = s.target;
    BSE::CByteStreamPtr output = s.writable;
    PDL::PDProtection protection;
    if (const CSecurityHandler* handler = GetSecurityHandler())
        protection = {std::string(handler->GetUserPassword()), std::string(handler->GetOwnerPassword()),
                      handler->GetPermissions(), handler->GetKeyLength() * 8};
    // What couldn't be read is missing here without any other sign.
    const bool isSourceWhole =
        std::ranges::all_of(s.sources, [](const State::Source& source) { return source.file->CheckInput(); });
    isComplete = isComplete && output->Finish();
    if (isSourceWhole && !isComplete) ReportWriteError(output);
    Abandon();
    if (!isSourceWhole || !isComplete) return false;
    if (linearize && Linearize(output, target, protection)) return true;
    if (!target) return true;
    if (output->Rewind() && target->CopyFrom(output.Get(), BSE::kToEnd) && target->Finish()) return true;
    ReportWriteError(target);
    return false;
}

void CFile::Abandon() {
    for (const State::Source& source : m_state->sources) std::erase(source.file->m_state->targets, this);
    for (CFile* target : std::exchange(m_state->targets, {})) target->RemoveSourceFile(*this);
    Reset();
}

// With the system's own reason, such as a full disk, where there is one.
void CFile::ReportWriteError(const BSE::CByteStreamPtr& stream) {
    const auto* file = dynamic_cast<const BSE::CFileStream*>(stream.Get());
    if (file && file->GetErrorCode() != platform::NoError)
        Report(std::make_unique<BSE::CFileError>(file->GetErrorCode(), file->GetName()));
    Report(std::make_unique<CError>(PDF_E_FILECREATE));
}

// False when the output is to be delivered as it was written.
bool CFile::Linearize(const BSE::CByteStreamPtr& output, const BSE::CByteStreamPtr& target,
                      const PDL::PDProtection& protection) {
    if (!target) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent,
                   "Memory buffer in file was disabled. Linearization skipped.");
        return false;
    }
    std::vector<unsigned char> bytes;
    bytes.reserve(static_cast<std::size_t>(std::max<std::int64_t>(output->GetLength(), 0)));
    if (output->Rewind() && output->ReadToEnd(bytes) &&
        PDL::LinearizeStream(bytes, protection.userPassword, target, protection, nullptr))
        return true;
    BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Linearization of output file failed.");
    Report(std::make_unique<CError>(PDF_E_LINEARIZATION));
    return false;
}

} // namespace PDF
