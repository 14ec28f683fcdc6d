#include "pdf/core/indirect.h"

#include "base/trace.h"
#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"

#include <new>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF Object";

} // namespace

CIndirectObject::CIndirectObject(CObjectId id, CFile* file, bool isNew)
    : CObject(ObjectType::Indirect), m_file(file), m_id(id), m_isDirty(isNew) {}

CIndirectObject::~CIndirectObject() {
    if (m_file) m_file->GetParts().recentValues.Remove(*this);
}

// The table's own reference is the last one: nobody uses the value then.
std::int32_t CIndirectObject::Release() {
    if (GetRefCount() <= 0) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Reference count <= 0");
        return 0;
    }
    const std::int32_t count = CountDown();
    if (count == 0)
        delete this;
    else if (count == 1 && m_isLoaded && !IsDirty() && m_file)
        m_file->GetParts().recentValues.Add(*this);
    return count;
}

void CIndirectObject::Resolve() {
    Read();
    if (m_value && m_value->GetType() == ObjectType::Indirect) TakeReferencedValue();
}

// A value may ask for itself while it is being read: a stream whose Length is the stream.
void CIndirectObject::Read() {
    if (m_isLoaded || m_isLoading || IsDirty() || !m_file) return;
    struct CEnd {
        bool& isLoading;
        ~CEnd() { isLoading = false; }
    };
    m_isLoading = true;
    const CEnd end{m_isLoading}; // whatever is thrown: what wasn't read can be tried again
    m_file->GetParts().reader.LoadObject(*this);
    m_isLoaded = true; // what can't be read isn't tried again and again
}

// Some files hold objects that are nothing but a reference, even to themselves.
void CIndirectObject::TakeReferencedValue() {
    constexpr int mostSteps = 100;
    const auto isReference = [this] { return m_value && m_value->GetType() == ObjectType::Indirect; };
    for (int i = 0; i < mostSteps && isReference(); ++i) {
        const CObjectRef next = m_value;
        auto& object = static_cast<CIndirectObject&>(*next);
        object.Read();
        m_value = object.m_value;
        m_stream = object.m_stream;
    }
    if (isReference()) m_value.Reset();
}

CObjectPtr CIndirectObject::GetValueObject() {
    Resolve();
    return CObjectPtr(this).GetInside(m_value.Get());
}

// Dirty first: once it is, what is stored is no longer read.
void CIndirectObject::SetValueObject(const CObjectPtr& value) {
    SetDirty();
    m_value = value.m_object;
}

CObjectPtr CIndirectObject::GetStreamObject() {
    Resolve();
    return m_stream;
}

void CIndirectObject::SetStreamObject(const CObjectPtr& stream) {
    SetDirty();
    m_stream = stream.m_object;
}

void CIndirectObject::SetDirty() {
    if (m_isDirty) return;
    Resolve();
    m_isDirty = true;
}

// The written value is dropped at once; who needs it again reads it back from the output.
bool CIndirectObject::Store() {
    if (!IsDirty()) return true;
    if (IsLocked() || !m_file || !m_file->GetParts().writer.WriteObject(*this)) return false;
    Unload();
    return true;
}

void CIndirectObject::Lock() {
    Resolve();
    ++m_lockCount;
}

void CIndirectObject::Unload() {
    if (IsDirty() || IsLocked() || m_holdCount > 0) return;
    m_isLoaded = false;
    // Moved out first: what the value refers to may come back here while it goes.
    const CObjectRef value = std::move(m_value);
    const CObjectRef stream = std::move(m_stream);
}

void CIndirectObject::SetLoaded(const CObjectPtr& value, const CObjectPtr& stream) {
    m_value = value.m_object;
    m_stream = stream.m_object;
    m_isLoaded = true;
}

void CIndirectObject::SetMoved(bool isNew) {
    m_isDirty = isNew;
    Unload();
}

void CIndirectObject::Detach() {
    if (m_file) m_file->GetParts().recentValues.Remove(*this);
    m_file = nullptr;
    const CObjectRef value = std::move(m_value);
    const CObjectRef stream = std::move(m_stream);
}

BSE::CErrorHandler* CIndirectObject::GetErrorHandler() {
    return BSE::GetErrorHandler(m_file);
}

void CIndirectObject::Report(BSE::CErrorPtr error) {
    if (!error) return;
    AddContext(*error);
    BSE::ReportError(m_file, std::move(error));
}

void CIndirectObject::ReportMessage(std::uint32_t code, BSE::FormatArguments arguments) {
    if (m_file)
        m_file->ReportMessage(code, arguments);
    else
        BSE::Trace(BSE::TraceSeverity::Information, "BSE Reporting", "Message %d not reported.", code);
}

void CIndirectObject::AddContext(BSE::IError& error) {
    if (m_id.number != 0) error.GetProperties().SetInt("Object No.", static_cast<std::int32_t>(m_id.number));
}

void CRecentValues::Add(CIndirectObject& object) {
    if (object.m_recentSlot != CIndirectObject::kNotRecent) return;
    try {
        m_waiting.push_back(&object);
    } catch (const std::bad_alloc&) {
        return;
    }
    object.m_recentSlot = CIndirectObject::kWaiting;
    if (m_isBusy) return;
    m_isBusy = true;
    while (!m_waiting.empty()) {
        CIndirectObject& next = *m_waiting.back();
        m_waiting.pop_back();
        Place(next);
    }
    m_isBusy = false;
}

void CRecentValues::Place(CIndirectObject& object) {
    object.m_recentSlot = static_cast<std::int32_t>(m_next);
    CIndirectObject* oldest = std::exchange(m_ring[m_next], &object);
    m_next = (m_next + 1) % kCount;
    if (!oldest) return;
    oldest->m_recentSlot = CIndirectObject::kNotRecent;
    if (oldest->GetRefCount() <= 1) oldest->Unload();
}

void CRecentValues::Remove(CIndirectObject& object) {
    if (object.m_recentSlot == CIndirectObject::kWaiting)
        std::erase(m_waiting, &object);
    else if (object.m_recentSlot != CIndirectObject::kNotRecent)
        m_ring[object.m_recentSlot] = nullptr;
    object.m_recentSlot = CIndirectObject::kNotRecent;
}

} // namespace PDF
