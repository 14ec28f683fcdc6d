/*
 * Feeds a value into an MD5 hash as a run of tagged records and returns the result as hexadecimal
 * text. GetDigest starts the hash, lets the traverser call the override that fits each value, then
 * closes it. Both Write overloads add to the one running hash, so the order of their calls is part
 * of the key. Arrays and dictionaries write their size before the base class goes into them.
 */
#include "pdf/core/objecthasher.h"

#include "common/byteorder.h"
#include "common/hexdigit.h"

#include <bit>

namespace PDF {

std::string CObjectHasher::GetDigest(const CObjectPtr& object) {
    m_hash.Init();
    Traverse(object);
    unsigned char digest[BSE::CHashMD5::kLength];
    m_hash.Final(digest);
    std::string text;
    for (const unsigned char byte : digest) {
        text += common::kHexDigits[byte >> 4];
        text += common::kHexDigits[byte & 15];
    }
    return text;
}

void CObjectHasher::Write(std::string_view tag, std::string_view bytes) {
    m_hash.Update(tag.data(), tag.size());
    m_hash.Update(bytes.data(), bytes.size());
}

void CObjectHasher::Write(std::string_view tag, std::uint64_t number) {
    std::uint8_t bytes[8];
    common::StoreLittleEndian(bytes, number);
    Write(tag, {reinterpret_cast<const char*>(bytes), sizeof bytes});
}

CObjectPtr CObjectHasher::Boolean(const CObjectPtr& object) {
    Write("bool", object.GetBoolean() ? "t" : "f");
    return object;
}
CObjectPtr CObjectHasher::Integer(const CObjectPtr& object) {
    Write("int", static_cast<std::uint64_t>(object.GetInteger64()));
    return object;
}
CObjectPtr CObjectHasher::Real(const CObjectPtr& object) {
    // The exact bits count, so nothing is rounded, but 0.0 and -0.0 get different keys. By its tag
    // a real 1.0 also differs from an integer 1.
    Write("real", std::bit_cast<std::uint64_t>(object.GetReal()));
    return object;
}
// Lengths keep one text from running into the next.
CObjectPtr CObjectHasher::String(const CObjectPtr& object) {
    Write("str", object.GetString().GetLength());
    Write({}, object.GetString().GetBytes());
    return object;
}
CObjectPtr CObjectHasher::Name(const CObjectPtr& object) {
    Write("name", object.GetName().size());
    Write({}, object.GetName());
    return object;
}
CObjectPtr CObjectHasher::Array(const CObjectPtr& object) {
    // The count marks where nesting ends: without it, [[1] 2] and [[1 2]] would both write two
    // array tags and the same two integers.
    Write("arr", static_cast<std::uint64_t>(object.GetSize()));
    return CObjectTraverser::Array(object);
}
CObjectPtr CObjectHasher::Dictionary(const CObjectPtr& object) {
    Write("dict", static_cast<std::uint64_t>(object.GetSize()));
    return CObjectTraverser::Dictionary(object);
}
CObjectPtr CObjectHasher::DictEntry(const CObjectPtr& dictionary, std::string_view key,
                                    const CObjectPtr& value) {
    Write("key", key.size());
    Write({}, key);
    return CObjectTraverser::DictEntry(dictionary, key, value);
}
CObjectPtr CObjectHasher::Indirect(const CObjectPtr& object) {
    Write("ind", std::uint64_t{object.GetObjNumber()});
    return object;
}

} // namespace PDF
