/*
 * Implements CObjectPtr, through which PDF values are read and edited alike whether they are
 * direct or indirect. Questions go through GetValuePointer, which loads an indirect object's value
 * when needed, and get a default or an empty pointer when the kind is wrong. Edits go through
 * Edit, which marks the indirect object around the value as dirty; GetInside passes that owner on
 * to nested dictionaries and arrays. The rest is the storage of dictionaries, whose entries keep
 * their positions, and the iteration that depends on it.
 */
#include "pdf/core/object.h"

#include "base/trace.h"
#include "base/unicode.h"
#include "common/checked.h"
#include "pdf/core/indirect.h"
#include "pdf/core/streamobject.h"

#include <limits>

namespace PDF {
namespace {

// Dictionaries up to this size are searched in order.
constexpr std::size_t kSmallDictionary = 24;

// The limit is 2^63, which a double holds exactly but int64 doesn't, hence < above and >= below.
// NaN fails both comparisons and gives the minimum, like all that is out of range; casting such
// values would be undefined.
std::int64_t ToInt64(double value) {
    constexpr double limit = 9223372036854775808.0;
    return value >= -limit && value < limit ? static_cast<std::int64_t>(value)
                                            : std::numeric_limits<std::int64_t>::min();
}

} // namespace

// The reference keeps the object alive, the hold keeps its value: Unload does nothing while there
// is one. Otherwise Store could drop the value while somebody still works inside it.
void CHolder::Take() const {
    m_object->AddRef();
    m_object->Hold();
}

// In this order, because Release may delete the object.
void CHolder::LetGo() const {
    m_object->LetGo();
    m_object->Release();
}

// The value that questions are about: that of an indirect object, or the object itself.
CObject* CObjectPtr::GetValuePointer() const {
    return IsIndirect() ? static_cast<CIndirectObject*>(Get())->GetLoadedValue() : Get();
}

bool CObjectPtr::Is(ObjectType type) const {
    const CObject* value = GetValuePointer();
    return value && value->GetType() == type;
}

// Asking an object for what it isn't is no error, but worth a look when something goes wrong.
template <typename T>
T* CObjectPtr::GetAs(const char* question) const {
    // No value at all is passed over in silence; only a value of another kind leaves a trace. Both
    // give null.
    CObject* value = GetValuePointer();
    if (value && value->GetType() == T::kType) return static_cast<T*>(value);
    if (value)
        BSE::Trace(BSE::TraceSeverity::Detail, "PDF Object", "%s: object must be %s", question,
                   T::kType == ObjectType::Array ? "array" : "dictionary");
    return nullptr;
}

// An indirect object without a value gets one of the kind that the edit needs.
template <typename T>
T* CObjectPtr::Edit(const char* question) const {
    // A reference owns its own value; for a direct object it is the holder that GetInside noted. A
    // direct object that belongs to no indirect one has no owner, and is edited without anything
    // to mark.
    CIndirectObject* owner = IsIndirect() ? static_cast<CIndirectObject*>(Get()) : m_holder.Get();
    // Only a missing value is replaced. One of another kind stays as it is, and the edit comes to
    // nothing.
    if (IsIndirect() && !owner->GetLoadedValue()) owner->SetValueObject(Make<T>());
    T* value = GetAs<T>(question);
    // Marked before the caller changes anything: Unload leaves dirty objects alone, so the edit
    // can't be lost with the value.
    if (value && owner) owner->SetDirty();
    return value;
}

// Of what can be edited it remembers whose value it is.
CObjectPtr CObjectPtr::GetInside(CObject* element) const {
    // The holder is handed down unchanged through direct values. If object 5 is a page, an entry
    // added to page["Resources"]["Font"], both direct, marks object 5 as dirty.
    CObjectPtr result(element);
    if (result.GetType() == ObjectType::Dictionary || result.GetType() == ObjectType::Array)
        result.m_holder = IsIndirect() ? CHolder(static_cast<CIndirectObject*>(Get())) : m_holder;
    return result;
}

bool CObjectPtr::IsNumber() const {
    const CObject* value = GetValuePointer();
    return value && (value->GetType() == ObjectType::Integer || value->GetType() == ObjectType::Real);
}

// Stream data are either the object itself or kept by an indirect object beside its dictionary.
bool CObjectPtr::IsStream() const {
    return GetType() == ObjectType::Stream ||
           (IsIndirect() && static_cast<CIndirectObject*>(Get())->GetStreamObject());
}

bool CObjectPtr::GetBoolean(bool absent) const {
    const CObject* value = GetValuePointer();
    if (!value || value->GetType() != ObjectType::Boolean) return absent;
    return static_cast<const CBooleanObject*>(value)->GetValue();
}

std::int32_t CObjectPtr::GetInteger(std::int32_t absent) const {
    // Reals don't take the way through GetInteger64, where the cast to 32 bits would turn
    // 4294967297.0 into 1.
    const CObject* value = GetValuePointer();
    if (value && value->GetType() == ObjectType::Real)
        return common::ToInt32(static_cast<const CRealObject*>(value)->GetValue());
    return static_cast<std::int32_t>(GetInteger64(absent));
}

std::int64_t CObjectPtr::GetInteger64(std::int64_t absent) const {
    const CObject* value = GetValuePointer();
    if (value && value->GetType() == ObjectType::Integer)
        return static_cast<const CIntegerObject*>(value)->GetValue();
    // The fraction is cut off towards zero: 2.9 gives 2 and -2.9 gives -2.
    if (value && value->GetType() == ObjectType::Real)
        return ToInt64(static_cast<const CRealObject*>(value)->GetValue());
    return absent;
}

double CObjectPtr::GetReal(double absent) const {
    const CObject* value = GetValuePointer();
    if (value && value->GetType() == ObjectType::Integer)
        return static_cast<double>(static_cast<const CIntegerObject*>(value)->GetValue());
    if (value && value->GetType() == ObjectType::Real)
        return static_cast<const CRealObject*>(value)->GetValue();
    return absent;
}

const CString& CObjectPtr::GetString() const {
    const CObject* value = GetValuePointer();
    if (!value || value->GetType() != ObjectType::String) return CString::EmptyString;
    return static_cast<const CStringObject*>(value)->GetValue();
}

// The view points into the object and must not outlive its value.
std::string_view CObjectPtr::GetName() const {
    const CObject* value = GetValuePointer();
    if (!value || value->GetType() != ObjectType::Name) return {};
    return static_cast<const CNameObject*>(value)->GetValue();
}

// A missing entry or a value that is no dictionary gives an empty pointer, which can be asked
// further. Chains of look-ups therefore need no tests in between.
CObjectPtr CObjectPtr::operator[](std::string_view key) const {
    const auto* dictionary = GetAs<CDictionaryObject>("operator[]");
    return dictionary ? GetInside(dictionary->Get(key)) : CObjectPtr();
}

// The pointer is stored as it is: an indirect object goes in as a reference, not as its value.
void CObjectPtr::AddEntry(std::string_view key, const CObjectPtr& value) const {
    if (auto* dictionary = Edit<CDictionaryObject>("AddEntry()")) dictionary->AddEntry(key, value.m_object);
}

void CObjectPtr::DeleteEntry(std::string_view key) const {
    if (auto* dictionary = Edit<CDictionaryObject>("DeleteEntry()")) dictionary->DeleteEntry(key);
}

int CObjectPtr::GetSize() const {
    CObject* value = GetValuePointer();
    // Dictionaries are dealt with first, so that GetAs doesn't report them as wrong.
    if (value && value->GetType() == ObjectType::Dictionary)
        return static_cast<CDictionaryObject*>(value)->GetCount();
    auto* array = GetAs<CArrayObject>("GetSize()");
    return array ? static_cast<int>(array->GetElements().size()) : 0;
}

CObjectPtr CObjectPtr::operator[](int index) const {
    auto* array = GetAs<CArrayObject>("operator[]");
    const bool isInside = array && index >= 0 && index < std::ssize(array->GetElements());
    return isInside ? GetInside(array->GetElements()[index].Get()) : CObjectPtr();
}

// An index outside the array changes nothing, and the array doesn't grow. The owner is marked as
// dirty even then, since Edit comes before the test.
void CObjectPtr::SetAt(int index, const CObjectPtr& value) const {
    auto* array = Edit<CArrayObject>("SetAt()");
    if (array && index >= 0 && index < std::ssize(array->GetElements()))
        array->GetElements()[index] = value.m_object;
}

void CObjectPtr::Add(const CObjectPtr& value) const {
    if (auto* array = Edit<CArrayObject>("Add()")) array->GetElements().push_back(value.m_object);
}

// New places at the end are null; a smaller count drops the last elements.
void CObjectPtr::SetSize(int count) const {
    if (auto* array = Edit<CArrayObject>("SetSize()"); array && count >= 0)
        array->GetElements().resize(count);
}

void CObjectPtr::Insert(int index) const {
    auto* array = Edit<CArrayObject>("Insert()");
    // An index equal to the size is allowed and appends. The new place is null until SetAt fills
    // it.
    if (array && index >= 0 && index <= std::ssize(array->GetElements()))
        array->GetElements().emplace(array->GetElements().begin() + index);
}

void CObjectPtr::Delete(int index) const {
    auto* array = Edit<CArrayObject>("Delete()");
    if (array && index >= 0 && index < std::ssize(array->GetElements()))
        array->GetElements().erase(array->GetElements().begin() + index);
}

BSE::CByteStreamPtr CObjectPtr::GetStream() const {
    // The data as they are stored, still encoded. GetDecodedStream needs an indirect object, this
    // one also takes bare stream data.
    const CObjectPtr stream = IsIndirect() ? static_cast<CIndirectObject*>(Get())->GetStreamObject() : *this;
    if (stream.GetType() != ObjectType::Stream) return {};
    return static_cast<CStreamDataObject*>(stream.Get())->GetStream();
}

BSE::CByteStreamPtr CObjectPtr::GetDecodedStream() const {
    return IsIndirect() ? static_cast<CIndirectObject*>(Get())->GetDecodedStream() : BSE::CByteStreamPtr();
}

BSE::CByteStreamPtr CObjectPtr::GetEncodeFilter(std::string_view filter, const CObjectPtr& parameters) const {
    if (!IsIndirect()) return {};
    return static_cast<CIndirectObject*>(Get())->GetEncodeFilter(filter, parameters);
}

std::uint32_t CObjectPtr::GetObjNumber() const {
    return IsIndirect() ? static_cast<CIndirectObject*>(Get())->GetId().number : 0;
}

CFile* CObjectPtr::GetFile() const {
    return IsIndirect() ? static_cast<CIndirectObject*>(Get())->GetFile() : nullptr;
}

BSE::IErrorContext* CObjectPtr::GetErrorContext() const {
    return IsIndirect() ? static_cast<CIndirectObject*>(Get()) : nullptr;
}

CObjectPtr CObjectPtr::GetDirect() const {
    // The value still knows its owner, because GetValueObject goes through GetInside. Edits of the
    // result thus mark the indirect object.
    return IsIndirect() ? static_cast<CIndirectObject*>(Get())->GetValueObject() : *this;
}

CIndirectPtr CObjectPtr::GetIndirect() const {
    return IsIndirect() ? CIndirectPtr(static_cast<CIndirectObject*>(Get())) : CIndirectPtr();
}

CNameObject::CNameObject(std::u16string_view name) : CNameObject(std::string_view(BSE::ToUtf8(name))) {}

int CDictionaryObject::Find(std::string_view key) const {
    // Once there is an index it alone decides; it holds no holes, which the search in order has to
    // skip.
    if (m_index) {
        const auto found = m_index->find(key);
        return found == m_index->end() ? -1 : found->second;
    }
    for (std::size_t i = 0; i < m_entries.size(); ++i)
        if (m_entries[i].key == key && !m_entries[i].isHole) return static_cast<int>(i);
    return -1;
}

CObject* CDictionaryObject::Get(std::string_view key) const {
    const int position = Find(key);
    return position < 0 ? nullptr : m_entries[position].value.Get();
}

void CDictionaryObject::AddEntry(std::string_view key, CObjectRef value) {
    // A known key keeps its place and only changes its value. A deleted key isn't found, so it
    // comes back at the end rather than in its old hole.
    if (const int position = Find(key); position >= 0) {
        m_entries[position].value = std::move(value);
        return;
    }
    m_entries.push_back({std::string(key), std::move(value)});
    ++m_count;
    // Holes count towards the limit. With 24 places of which 10 are holes, the next new key makes
    // 25 and builds an index of 15 entries.
    if (m_index)
        m_index->emplace(key, static_cast<int>(m_entries.size()) - 1);
    else if (m_entries.size() > kSmallDictionary)
        BuildIndex();
}

void CDictionaryObject::BuildIndex() {
    m_index = std::make_unique<Index>();
    for (std::size_t i = 0; i < m_entries.size(); ++i)
        if (!m_entries[i].isHole) m_index->emplace(m_entries[i].key, static_cast<int>(i));
}

void CDictionaryObject::DeleteEntry(std::string_view key) {
    const int position = Find(key);
    if (position < 0) return;
    if (m_index) m_index->erase(m_index->find(key));
    // The place stays as a hole. Erasing it would shift all later entries, and both the positions
    // in m_index and those of running iterators would be wrong.
    Entry& entry = m_entries[position];
    entry.value.Reset();
    entry.isHole = true;
    --m_count;
}

CEntryRange::CEntryRange(const CObjectPtr& dictionary) {
    if (!dictionary.IsDictionary()) return;
    // The value itself is kept, not the reference: the iterator casts it without asking again, and
    // its holder keeps an indirect object from unloading it meanwhile.
    m_dictionary = dictionary.GetDirect();
    // The end is fixed here, so entries added during a loop aren't visited.
    m_end = static_cast<const CDictionaryObject*>(m_dictionary.Get())->GetEntries().size();
}

void CEntryRange::Iterator::Find() {
    const CObjectPtr& dictionary = m_range.m_dictionary;
    while (m_position < m_range.m_end) {
        // Fetched by position each time, since adding entries may move the vector's storage.
        const auto& entry = static_cast<const CDictionaryObject*>(dictionary.Get())->GetEntries()[m_position];
        // This skips holes as well, because DeleteEntry resets their values, and entries that were
        // added with a null value.
        if (entry.value) {
            m_entry.key = entry.key;
            m_entry.value = dictionary.GetInside(entry.value.Get());
            return;
        }
        ++m_position;
    }
    m_position = kEnd;
}

// A shallow copy: nested direct arrays and dictionaries are shared with the original. Null entries
// are left out, and what is no dictionary gives an empty one. The copy has no owner until it is
// stored somewhere.
CObjectPtr CopyDictionary(const CObjectPtr& dictionary) {
    const CObjectPtr copy = Make<CDictionaryObject>();
    for (const auto& [key, value] : Entries(dictionary)) copy.AddEntry(key, value);
    return copy;
}

} // namespace PDF
