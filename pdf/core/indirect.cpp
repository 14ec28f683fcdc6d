#include "pdf/core/indirect.h"

#include "base/trace.h"
#include "pdf/core/file.h"
#include "pdf/core/recentvalues.h"
#include "pdf/core/xref.h"

namespace PDF {
namespace {

constexpr std::string_view kComponent = "PDF Object";

} // namespace

CIndirectObject::CIndirectObject(CObjectId id, CFile* file, std::int64_t position)
    : m_position(position), m_file(file), m_id(id) {}

CIndirectObject::~CIndirectObject() {
    if (m_file) m_file->GetRecentValues().Remove(*this);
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
        m_file->GetRecentValues().Add(*this);
    return count;
}

CObject* CIndirectObject::LoadedValue() {
    Read();
    if (m_value && m_value->GetType() == ObjectType::Indirect) TakeReferencedValue();
    return m_value.Get();
}

// A value may ask for itself while it is being read: a stream whose Length is the stream.
void CIndirectObject::Read() {
    if (m_isLoaded || m_isLoading || IsDirty() || !m_file) return;
    m_isLoading = true;
    m_file->LoadObject(*this);
    m_isLoading = false;
    m_isLoaded = true; // what can't be read isn't tried again and again
}

// Some files hold objects that are nothing but a reference, even to themselves.
void CIndirectObject::TakeReferencedValue() {
    constexpr int mostSteps = 100;
    for (int i = 0; i < mostSteps && m_value.GetType() == ObjectType::Indirect; ++i) {
        const CObjectPtr next = m_value;
        auto& object = static_cast<CIndirectObject&>(*next);
        object.Read();
        m_value = object.m_value;
        m_stream = object.m_stream;
    }
    if (m_value.GetType() == ObjectType::Indirect) m_value.Reset();
}

template <typename T>
CObject& CIndirectObject::EditValue() {
    if (!LoadedValue()) m_value = Make<T>();
    SetDirty(true);
    return *m_value.Get();
}

bool CIndirectObject::IsBoolean() {
    return LoadedValue() && m_value->IsBoolean();
}
bool CIndirectObject::IsInteger() {
    return LoadedValue() && m_value->IsInteger();
}
bool CIndirectObject::IsReal() {
    return LoadedValue() && m_value->IsReal();
}
bool CIndirectObject::IsString() {
    return LoadedValue() && m_value->IsString();
}
bool CIndirectObject::IsName() {
    return LoadedValue() && m_value->IsName();
}
bool CIndirectObject::IsArray() {
    return LoadedValue() && m_value->IsArray();
}
bool CIndirectObject::IsDictionary() {
    return LoadedValue() && m_value->IsDictionary();
}
bool CIndirectObject::IsStream() {
    LoadedValue();
    return m_stream != nullptr;
}

bool CIndirectObject::GetBooleanValue() {
    return LoadedValue() && m_value->GetBooleanValue();
}
std::int32_t CIndirectObject::GetIntegerValue() {
    return LoadedValue() ? m_value->GetIntegerValue() : 0;
}
double CIndirectObject::GetRealValue() {
    return LoadedValue() ? m_value->GetRealValue() : 0;
}
const CString& CIndirectObject::GetStringValue() {
    return LoadedValue() ? m_value->GetStringValue() : CString::EmptyString;
}
std::string_view CIndirectObject::GetName() {
    return LoadedValue() ? m_value->GetName() : std::string_view();
}

CObjectPtr CIndirectObject::operator[](std::string_view key) {
    return LoadedValue() ? (*m_value)[key] : CObjectPtr();
}
int CIndirectObject::GetBegin() {
    return LoadedValue() ? m_value->GetBegin() : 0;
}
int CIndirectObject::GetNext(int position) {
    return LoadedValue() ? m_value->GetNext(position) : 0;
}
int CIndirectObject::GetEnd() {
    return LoadedValue() ? m_value->GetEnd() : 0;
}
std::string_view CIndirectObject::GetKey(int position) {
    return LoadedValue() ? m_value->GetKey(position) : std::string_view();
}
CObjectPtr CIndirectObject::GetValue(int position) {
    return LoadedValue() ? m_value->GetValue(position) : CObjectPtr();
}
void CIndirectObject::AddEntry(std::string_view key, const CObjectPtr& value) {
    EditValue<CDictionaryObject>().AddEntry(key, value);
}
void CIndirectObject::DeleteEntry(std::string_view key) {
    EditValue<CDictionaryObject>().DeleteEntry(key);
}

int CIndirectObject::GetSize() {
    return LoadedValue() ? m_value->GetSize() : 0;
}
CObjectPtr CIndirectObject::operator[](int index) {
    return LoadedValue() ? (*m_value)[index] : CObjectPtr();
}
void CIndirectObject::SetAt(int index, const CObjectPtr& value) {
    EditValue<CArrayObject>().SetAt(index, value);
}
void CIndirectObject::Add(const CObjectPtr& value) {
    EditValue<CArrayObject>().Add(value);
}
void CIndirectObject::SetSize(int count) {
    EditValue<CArrayObject>().SetSize(count);
}
void CIndirectObject::Insert(int index) {
    EditValue<CArrayObject>().Insert(index);
}
void CIndirectObject::Delete(int index) {
    EditValue<CArrayObject>().Delete(index);
}

BSE::CByteStreamPtr CIndirectObject::GetStream() {
    LoadedValue();
    return m_stream ? m_stream->GetStream() : BSE::CByteStreamPtr();
}
BSE::CByteStreamPtr CIndirectObject::GetStoredStream() {
    LoadedValue();
    return m_stream ? m_stream->GetStoredStream() : BSE::CByteStreamPtr();
}

void CIndirectObject::Seek(std::int64_t position) {
    m_position = position;
    if (m_file) m_file->GetXRefTable().SetPosition(m_id.number, position);
}

CObjectPtr CIndirectObject::GetValueObject() {
    LoadedValue();
    return m_value;
}

// Both load first: the other half of a stream object must survive.
bool CIndirectObject::SetValueObject(const CObjectPtr& value) {
    SetDirty(true);
    m_value = value;
    return true;
}

CObjectPtr CIndirectObject::GetStreamObject() {
    LoadedValue();
    return m_stream;
}

bool CIndirectObject::SetStreamObject(const CObjectPtr& stream) {
    SetDirty(true);
    m_stream = stream;
    return true;
}

void CIndirectObject::SetDirty(bool dirty) {
    if (dirty) {
        LoadedValue(); // once dirty, the object no longer finds what is stored
        m_position = kNoPosition;
    } else if (IsDirty()) {
        m_position = m_file && m_id.number > 0 ? m_file->GetXRefTable().GetPosition(m_id.number) : 0;
    }
}

// The written value is dropped at once; who needs it again reads it back from the output.
bool CIndirectObject::Store(bool referencedFirst) {
    if (!IsDirty()) return true;
    if (IsLocked() || !m_file || !m_file->WriteObject(*this, referencedFirst)) return false;
    Unload();
    return true;
}

bool CIndirectObject::Lock() {
    LoadedValue();
    ++m_lockCount;
    return true;
}

bool CIndirectObject::Unlock() {
    --m_lockCount;
    return true;
}

bool CIndirectObject::Load() {
    return !IsDirty() && m_file && m_file->LoadObject(*this);
}

void CIndirectObject::Unload() {
    if (IsDirty() || IsLocked()) return;
    m_isLoaded = false;
    // Moved out first: what the value refers to may come back here while it goes.
    const CObjectPtr value = std::move(m_value);
    const CObjectPtr stream = std::move(m_stream);
}

void CIndirectObject::SetLoaded(CObjectPtr value, CObjectPtr stream) {
    m_value = std::move(value);
    m_stream = std::move(stream);
    m_isLoaded = true;
}

void CIndirectObject::Detach() {
    if (m_file) m_file->GetRecentValues().Remove(*this);
    m_file = nullptr;
    const CObjectPtr value = std::move(m_value);
    const CObjectPtr stream = std::move(m_stream);
}

bool CIndirectObject::IsSameObject(const CObjectPtr& other) {
    return other && other->GetObjNumber() == m_id.number && other->GetFile() == m_file;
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
    object.m_recentSlot = CIndirectObject::kWaiting;
    m_waiting.push_back(&object);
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
    if (m_ring.empty()) m_ring.resize(kCount);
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
