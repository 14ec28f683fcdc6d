#include "pdf/core/object.h"

#include "base/trace.h"
#include "base/unicode.h"
#include "common/checked.h"

#include <limits>

namespace PDF {
namespace {

// Asking an object for what it isn't is no error, but worth a look when something goes wrong.
void TraceMismatch(const char* question, const char* kind) {
    BSE::Trace(BSE::TraceSeverity::Detail, "PDF Object", "%s: object must be %s", question, kind);
}

// Dictionaries up to this size are searched in order.
constexpr std::size_t kSmallDictionary = 24;

} // namespace

const CObjectPtr CObjectPtr::NullObject;

bool CObject::GetBooleanValue() {
    TraceMismatch("GetBooleanValue()", "boolean");
    return false;
}
std::int32_t CObject::GetIntegerValue() {
    TraceMismatch("GetIntegerValue()", "integer");
    return 0;
}
double CObject::GetRealValue() {
    TraceMismatch("GetRealValue()", "real");
    return 0;
}
std::int64_t CObject::Tell() {
    TraceMismatch("Tell()", "indirect");
    return 0;
}
const CString& CObject::GetStringValue() {
    TraceMismatch("GetStringValue()", "string");
    return CString::EmptyString;
}

CObjectPtr CObject::operator[](std::string_view) {
    TraceMismatch("operator[]", "dictionary");
    return {};
}
int CObject::GetBegin() {
    TraceMismatch("GetBegin()", "dictionary");
    return 0;
}
int CObject::GetNext(int) {
    TraceMismatch("GetNext()", "dictionary");
    return 0;
}
int CObject::GetEnd() {
    TraceMismatch("GetEnd()", "dictionary");
    return 0;
}
std::string_view CObject::GetKey(int) {
    TraceMismatch("GetKey()", "dictionary");
    return {};
}
CObjectPtr CObject::GetValue(int) {
    TraceMismatch("GetValue()", "dictionary");
    return {};
}
void CObject::AddEntry(std::string_view, const CObjectPtr&) {
    TraceMismatch("AddEntry()", "dictionary");
}
void CObject::DeleteEntry(std::string_view) {
    TraceMismatch("DeleteEntry()", "dictionary");
}

int CObject::GetSize() {
    TraceMismatch("GetSize()", "array");
    return 0;
}
CObjectPtr CObject::operator[](int) {
    TraceMismatch("operator[]", "array");
    return {};
}
void CObject::SetAt(int, const CObjectPtr&) {
    TraceMismatch("SetAt()", "array");
}
void CObject::Add(const CObjectPtr&) {
    TraceMismatch("Add()", "array");
}
void CObject::SetSize(int) {
    TraceMismatch("SetSize()", "array");
}
void CObject::Insert(int) {
    TraceMismatch("Insert()", "array");
}
void CObject::Delete(int) {
    TraceMismatch("Delete()", "array");
}

BSE::CByteStreamPtr CObject::GetStream() {
    TraceMismatch("GetStream()", "stream");
    return {};
}
CObjectPtr CObject::GetValueObject() {
    TraceMismatch("GetValueObject()", "indirect");
    return {};
}
bool CObject::SetValueObject(const CObjectPtr&) {
    TraceMismatch("SetValueObject()", "indirect");
    return false;
}
CObjectPtr CObject::GetStreamObject() {
    TraceMismatch("GetStreamObject()", "indirect");
    return {};
}
bool CObject::SetStreamObject(const CObjectPtr&) {
    TraceMismatch("SetStreamObject()", "indirect");
    return false;
}
BSE::CByteStreamPtr CObject::OnGetDecodedStream() {
    TraceMismatch("OnGetDecodedStream()", "indirect");
    return {};
}
BSE::CByteStreamPtr CObject::OnGetEncodeFilter(std::string_view, const CObjectPtr&) {
    TraceMismatch("OnGetEncodeFilter()", "indirect");
    return {};
}
bool CObject::Encode(BSE::CByteStreamPtr, std::string_view, const CObjectPtr&) {
    TraceMismatch("Encode()", "indirect");
    return false;
}

std::int32_t CRealObject::GetIntegerValue() {
    return common::ToInt32(m_value);
}

std::int64_t CRealObject::Tell() {
    constexpr double limit = 9223372036854775808.0;
    return m_value >= -limit && m_value < limit ? static_cast<std::int64_t>(m_value)
                                                : std::numeric_limits<std::int64_t>::min();
}

CNameObject::CNameObject(std::u16string_view name) : m_name(BSE::ToUtf8(name)) {}

CObjectPtr CArrayObject::operator[](int index) {
    return index >= 0 && index < GetSize() ? m_elements[index] : CObjectPtr();
}

void CArrayObject::SetAt(int index, const CObjectPtr& value) {
    if (index >= 0 && index < GetSize()) m_elements[index] = value;
}

void CArrayObject::SetSize(int count) {
    if (count >= 0) m_elements.resize(count);
}

void CArrayObject::Insert(int index) {
    if (index >= 0 && index <= GetSize()) m_elements.emplace(m_elements.begin() + index);
}

void CArrayObject::Delete(int index) {
    if (index >= 0 && index < GetSize()) m_elements.erase(m_elements.begin() + index);
}

int CDictionaryObject::Find(std::string_view key) const {
    if (m_index) {
        const auto found = m_index->find(key);
        return found == m_index->end() ? -1 : found->second;
    }
    for (std::size_t i = 0; i < m_entries.size(); ++i)
        if (m_entries[i].key == key && !m_entries[i].isHole) return static_cast<int>(i);
    return -1;
}

CObjectPtr CDictionaryObject::operator[](std::string_view key) {
    const int position = Find(key);
    return position < 0 ? CObjectPtr() : m_entries[position].value;
}

int CDictionaryObject::GetNext(int position) {
    do ++position;
    while (position < GetEnd() && !m_entries[position].value);
    return position;
}

std::string_view CDictionaryObject::GetKey(int position) {
    return position >= 0 && position < GetEnd() ? std::string_view(m_entries[position].key)
                                                : std::string_view();
}

CObjectPtr CDictionaryObject::GetValue(int position) {
    return position >= 0 && position < GetEnd() ? m_entries[position].value : CObjectPtr();
}

void CDictionaryObject::AddEntry(std::string_view key, const CObjectPtr& value) {
    if (const int position = Find(key); position >= 0) {
        m_entries[position].value = value;
        return;
    }
    m_entries.push_back({std::string(key), value});
    ++m_count;
    if (m_index)
        m_index->emplace(key, GetEnd() - 1);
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
    Entry& entry = m_entries[position];
    entry.value.Reset();
    entry.isHole = true;
    --m_count;
}

void CDictionaryObject::Clear() {
    m_entries.clear();
    m_index.reset();
    m_count = 0;
}

} // namespace PDF
