#include "pdf/core/traverser.h"

#include "base/numbertext.h"
#include "common/byteorder.h"
#include "common/depthguard.h"
#include "pdf/core/file.h"
#include "pdf/core/filterfactory.h"
#include "pdf/core/securityhandler.h"

#include <algorithm>
#include <utility>

namespace PDF {
namespace {

// Levels of containers and references together; a single value adds at most what the parser allows.
constexpr int kDeepest = 200;

// Most readers stop at a crypt filter that the file doesn't have. What the copied data were encrypted with is
// undone when they are read.
bool HasForeignCryptFilter(const CObjectPtr& stream, CFile& source, CFile& target) {
    const StreamKind kind = GetStreamKind(stream);
    const CSecurityHandler* handler = target.GetSecurityHandler();
    return (kind == StreamKind::Identity && !(handler && handler->HasCryptFilters())) ||
           (kind == StreamKind::Named && source.GetSecurityHandler());
}

CObjectPtr WithoutFirstFilter(const CObjectPtr& stream) {
    const CObjectPtr entries = CopyDictionary(stream);
    DropFirstFilters(entries, 1);
    return entries;
}

} // namespace

CObjectPtr CObjectTraverser::Traverse(const CObjectPtr& object) {
    switch (object.GetType()) {
    case ObjectType::None:
        return object;
    case ObjectType::Boolean:
        return Boolean(object);
    case ObjectType::Integer:
        return Integer(object);
    case ObjectType::Real:
        return Real(object);
    case ObjectType::String:
        return String(object);
    case ObjectType::Name:
        return Name(object);
    case ObjectType::Array:
        return Array(object);
    case ObjectType::Dictionary:
        return Dictionary(object);
    case ObjectType::Stream:
        return Stream(object);
    case ObjectType::Indirect:
        return Indirect(object);
    }
    return object;
}

CObjectPtr CObjectTraverser::Array(const CObjectPtr& array) {
    for (int i = 0; i < array.GetSize(); ++i) ArrElement(array, i, array[i]);
    return array;
}

CObjectPtr CObjectTraverser::Dictionary(const CObjectPtr& dictionary) {
    for (const auto& [key, value] : Entries(dictionary)) DictEntry(dictionary, key, value);
    return dictionary;
}

CObjectPtr CObjectTraverser::ArrElement(const CObjectPtr&, int, const CObjectPtr& element) {
    return Traverse(element);
}

CObjectPtr CObjectTraverser::DictEntry(const CObjectPtr&, std::string_view, const CObjectPtr& value) {
    return Traverse(value);
}

void CObjectCopier::SetFiles(CFile& source, CFile& target) {
    m_source = &source;
    m_target = &target;
    m_postponed.clear(); // an exception may have ended the last copy
    target.GetCopyMap().AddSourceFile(source);
}

CObjectPtr CObjectCopier::Traverse(const CObjectPtr& object) {
    const common::DepthGuard level(m_depth, kDeepest);
    CObjectPtr copy = CObjectTraverser::Traverse(object);
    while (m_depth == 1 && !m_postponed.empty()) {
        Postponed next = std::move(m_postponed.back());
        m_postponed.pop_back();
        CopyValue(next.source, std::move(next.target));
    }
    return copy;
}

CObjectPtr CObjectCopier::Array(const CObjectPtr& array) {
    const CObjectPtr copy = Make<CArrayObject>();
    copy.SetSize(array.GetSize());
    for (int i = 0; i < array.GetSize(); ++i) copy.SetAt(i, ArrElement(array, i, array[i]));
    return copy;
}

CObjectPtr CObjectCopier::Dictionary(const CObjectPtr& dictionary) {
    const CObjectPtr copy = Make<CDictionaryObject>();
    for (const auto& [key, value] : Entries(dictionary))
        copy.AddEntry(key, DictEntry(dictionary, key, value));
    return copy;
}

// A stream's Length is rewritten with its data. Copied as the object that it often is, it would stay behind
// unused.
CObjectPtr CObjectCopier::DictEntry(const CObjectPtr& dictionary, std::string_view key,
                                    const CObjectPtr& value) {
    if (key == "Length" && value.IsIndirect() && value.IsNumber()) return value.GetDirect();
    return CObjectTraverser::DictEntry(dictionary, key, value);
}

// The counterpart is known before its value is copied: a circle of references ends there.
CObjectPtr CObjectCopier::Indirect(const CObjectPtr& object) {
    const auto [target, isNew] = m_target->GetCopyMap().MapObject(object.GetFile(), object.GetObjNumber());
    if (!target || !isNew || target->IsLocked()) return target;
    CObjectLock lock(target); // nobody writes it before it has its value
    if (m_depth < kDeepest)
        CopyValue(object.GetIndirect(), std::move(lock));
    else
        m_postponed.push_back({object.GetIndirect(), std::move(lock)});
    return target;
}

// The source's value goes as well: a page tree that is being walked refers to all pages, and would keep them.
void CObjectCopier::CopyValue(const CIndirectPtr& source, CObjectLock lock) {
    const CIndirectPtr target = lock.GetObject();
    // It is always the first one. In the copy, the parameters of the others may have no value yet.
    const bool losesFilter = source.IsStream() && HasForeignCryptFilter(source, *m_source, *m_target);
    target->SetValueObject(Traverse(losesFilter ? WithoutFirstFilter(source) : source->GetValueObject()));
    target->SetStreamObject(Traverse(source->GetStreamObject()));
    if (target.IsStream()) FinishStream(target);
    lock.Release();
    source->Unload();
    if (m_store) target->Store();
}

CObjectPtr CObjectDigestComputer::Traverse(const CObjectPtr& object) {
    const common::DepthGuard level(m_depth, kDeepest);
    return CObjectTraverser::Traverse(object);
}

void CObjectDigestComputer::Write(std::string_view bytes) {
    if (m_output) m_output->Update(bytes.data(), bytes.size());
}

void CObjectDigestComputer::Write(std::uint32_t value) {
    std::uint8_t bytes[4];
    common::StoreLittleEndian(bytes, value);
    if (m_output) m_output->Update(bytes, sizeof bytes);
}

CObjectPtr CObjectDigestComputer::Boolean(const CObjectPtr& object) {
    Write("bool");
    Write(object.GetBoolean() ? 0xFFFFFFFF : 0);
    return object;
}

CObjectPtr CObjectDigestComputer::Integer(const CObjectPtr& object) {
    char buffer[20];
    Write("num");
    Write(BSE::IntToDec(object.GetInteger(), buffer, sizeof buffer));
    return object;
}

CObjectPtr CObjectDigestComputer::Real(const CObjectPtr& object) {
    char buffer[20];
    Write("num");
    Write(BSE::DoubleToText(object.GetReal(), buffer, sizeof buffer));
    return object;
}

CObjectPtr CObjectDigestComputer::String(const CObjectPtr& object) {
    Write("string");
    Write(object.GetString().GetBytes());
    return object;
}

CObjectPtr CObjectDigestComputer::Name(const CObjectPtr& object) {
    Write("name");
    Write(object.GetName());
    return object;
}

CObjectPtr CObjectDigestComputer::Array(const CObjectPtr& array) {
    Write("array");
    Write(static_cast<std::uint32_t>(array.GetSize()));
    return CObjectTraverser::Array(array);
}

// Name only repeats what the resource is called in one place.
CObjectPtr CObjectDigestComputer::Dictionary(const CObjectPtr& dictionary) {
    if (!m_output) return dictionary;
    std::vector<CEntryRange::Entry> entries;
    for (const auto& entry : Entries(dictionary))
        if (entry.key != "Name") entries.push_back(entry);
    std::ranges::sort(entries, {}, &CEntryRange::Entry::key);
    Write("dict");
    Write(static_cast<std::uint32_t>(entries.size()));
    for (const auto& [key, value] : entries) {
        Write("entry");
        Write(key);
        DictEntry(dictionary, key, value);
    }
    return dictionary;
}

CObjectPtr CObjectDigestComputer::Stream(const CObjectPtr& object) {
    Write("stream");
    if (const BSE::CByteStreamPtr data = object.GetStream(); data && m_output) {
        std::vector<unsigned char> block(65536);
        std::uint32_t checksum = 0;
        while (const std::uint64_t got = data->Read(block.data(), block.size()))
            checksum = BSE::ComputeChecksum(block.data(), got, checksum);
        Write(checksum);
    }
    Write("endstream");
    return object;
}

// An object met again while it is being digested counts with the key it has so far. So does one that lies too
// deep: it is digested when its own turn comes.
CObjectPtr CObjectDigestComputer::Indirect(const CObjectPtr& object) {
    Record* record = LookupObject(object.GetObjNumber());
    if (!record) return object;
    if (record->representative == kNone && m_depth < kDeepest) {
        record->representative = object.GetObjNumber();
        BSE::CHashMD5 hash;
        BSE::CHashFunction* outer = std::exchange(m_output, &hash);
        const CIndirectPtr indirect = object.GetIndirect();
        Traverse(indirect->GetValueObject());
        Traverse(indirect->GetStreamObject());
        std::uint8_t digest[BSE::CHashMD5::kLength];
        hash.Final(digest);
        record->key = common::LoadLittleEndian<std::uint32_t>(digest);
        m_output = outer;
        indirect->Unload();
    }
    Write("obj");
    Write(record->key);
    return object;
}

} // namespace PDF
