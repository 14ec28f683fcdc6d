/*
 * Encrypts and decrypts the strings and streams of PDF files with RC4 or with AES in CBC mode.
 * InitEncrypt or InitDecrypt derives an object's key from the file key and loads it into the
 * cipher; EncryptBytes and DecryptBytes then handle a whole string, the two filters a stream piece
 * by piece. With a block cipher the stored form is the initialisation vector, then cipher blocks,
 * the last of which ends in padding; RC4 stores as many bytes as it gets. Ciphers carry their
 * state from call to call, so pieces must come in order.
 */
#include "base/cryptalgorithm.h"

#include "base/hash.h"
#include "base/library.h"
#include "base/trace.h"
#include "common/bytes.h"
#include "common/wipe.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace BSE {
namespace {

// Caps the share of CDecryptFilter's buffer that follows the stored length, and stands in for that
// length when it is unknown.
constexpr std::size_t kReadSize = 65536;

// ISO 32000-1, 7.6.2, algorithm 1. The salt tells AES keys from RC4 keys.
std::size_t HashObjectKey(CCryptAlgorithm::Key fileKey, std::uint32_t objectNumber, std::uint32_t generation,
                          std::string_view salt, unsigned char* key) {
    // Low bytes first, three of the object number and two of the generation: object 258,
    // generation 0 gives 02 01 00 00 00. Higher bits don't enter the key.
    const unsigned char id[] = {
        static_cast<unsigned char>(objectNumber),       static_cast<unsigned char>(objectNumber >> 8),
        static_cast<unsigned char>(objectNumber >> 16), static_cast<unsigned char>(generation),
        static_cast<unsigned char>(generation >> 8),
    };
    CHashMD5 hash;
    hash.Update(fileKey.data(), fileKey.size());
    hash.Update(id, sizeof id);
    hash.Update(salt.data(), salt.size());
    hash.Final(key);
    // The key is five bytes longer than the file key but no longer than the digest: 5 bytes give
    // 10, 16 bytes give 16. Final writes the whole digest all the same, so `key` needs room for
    // it.
    return std::min(fileKey.size() + 5, CHashMD5::kLength);
}

// Every byte of the padding tells its length.
void FillPadding(unsigned char* block, std::size_t used) {
    // With 16-byte blocks, 4 used bytes are followed by twelve bytes of value 12. A block with
    // nothing used becomes sixteen bytes of 16, so there is a length to read even behind data that
    // fill their blocks. `used` must be less than a block.
    std::memset(block + used, static_cast<int>(kAESBlockSize - used), kAESBlockSize - used);
}

} // namespace

std::unique_ptr<CCryptAlgorithm> CCryptAlgorithm::CreateByName(std::string_view name) {
    if (name.empty() || name == "V2" || name == "RC4") return std::make_unique<CRC4CryptAlgorithm>();
    if (name == "AESV2") return std::make_unique<CAESCryptAlgorithm>();
    if (name == "AESV3") return std::make_unique<CAESV3CryptAlgorithm>();
    return nullptr;
}

void CCryptAlgorithm::InitEncrypt(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation) {
    // DeriveKey fills the array and returns how much of it counts. The array is wiped right after,
    // so SetEncryptKey has to expand or copy the key and must not keep the span.
    ObjectKey key;
    SetEncryptKey({key.data(), DeriveKey(fileKey, objectNumber, generation, key)});
    common::Wipe(key.data(), key.size());
}

void CCryptAlgorithm::InitDecrypt(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation) {
    ObjectKey key;
    SetDecryptKey({key.data(), DeriveKey(fileKey, objectNumber, generation, key)});
    common::Wipe(key.data(), key.size());
}

CRC4CryptAlgorithm::~CRC4CryptAlgorithm() {
    // Both states hold a permutation shuffled by the key, so both are wiped.
    common::Wipe(&m_start, sizeof m_start);
    common::Wipe(&m_state, sizeof m_state);
}

std::unique_ptr<CCryptAlgorithm> CRC4CryptAlgorithm::Clone() const {
    return std::make_unique<CRC4CryptAlgorithm>();
}

std::size_t CRC4CryptAlgorithm::DeriveKey(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation,
                                          ObjectKey& key) const {
    return HashObjectKey(fileKey, objectNumber, generation, {}, key.data());
}

void CRC4CryptAlgorithm::SetEncryptKey(Key key) {
    // Starts from the identity permutation and shuffles it with the key, which is repeated as
    // often as needed: `k` goes back to 0 at its end. The key must not be empty, as key[0] is read
    // in the first round.
    auto& permutation = m_start.permutation;
    for (std::size_t i = 0; i < permutation.size(); ++i) permutation[i] = static_cast<unsigned char>(i);
    unsigned char j = 0;
    for (std::size_t i = 0, k = 0; i < permutation.size(); ++i, ++k) {
        if (k == key.size()) k = 0;
        j = static_cast<unsigned char>(j + permutation[i] + key[k]);
        std::swap(permutation[i], permutation[j]);
    }
    // The shuffled state stays untouched in m_start; Encrypt works on the copy in m_state. That
    // lets Reset restart the key stream without the key.
    Reset();
}

void CRC4CryptAlgorithm::Reset() {
    m_state = m_start;
}

void CRC4CryptAlgorithm::Encrypt(const unsigned char* from, unsigned char* to, std::size_t count) {
    unsigned char* const permutation = m_state.permutation.data();
    // The indices are taken from the state and put back at the end, so a second call goes on in
    // the key stream where the first stopped. As unsigned chars they wrap from 255 to 0, which
    // keeps them inside the permutation.
    unsigned char i = m_state.i;
    unsigned char j = m_state.j;
    for (std::size_t n = 0; n < count; ++n) {
        const unsigned char a = permutation[++i];
        j = static_cast<unsigned char>(j + a);
        const unsigned char b = permutation[j];
        permutation[i] = b;
        permutation[j] = a;
        // XOR with the key stream undoes itself, which is why Decrypt can call this method. Each
        // input byte is read before its output is written, so both may share a buffer.
        to[n] = from[n] ^ permutation[static_cast<unsigned char>(a + b)];
    }
    m_state.i = i;
    m_state.j = j;
}

CAESCryptAlgorithm::~CAESCryptAlgorithm() {
    common::Wipe(m_roundKeys.data(), sizeof m_roundKeys);
}

std::unique_ptr<CCryptAlgorithm> CAESCryptAlgorithm::Clone() const {
    return std::make_unique<CAESCryptAlgorithm>();
}

std::int64_t CAESCryptAlgorithm::GetEncryptedLength(std::int64_t length) const {
    // One block for the vector, and one more than the whole blocks of data for the padding: with
    // 16-byte blocks, 20 bytes take (1 + 2) * 16 = 48, and so do 16 bytes; 0 bytes take 32.
    return (length / kAESBlockSize + 2) * kAESBlockSize;
}

std::size_t CAESCryptAlgorithm::DeriveKey(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation,
                                          ObjectKey& key) const {
    return HashObjectKey(fileKey, objectNumber, generation, "sAlT", key.data());
}

void CAESCryptAlgorithm::SetEncryptKey(Key key) {
    // The round keys serve one direction at a time: setting a decryption key replaces the
    // encryption key. Reset also zeroes the vector, so SetIV has to come after the key, not before
    // it.
    m_rounds = AESSetEncryptKey(m_roundKeys, key.data(), static_cast<int>(key.size()) * 8);
    Reset();
}

void CAESCryptAlgorithm::SetDecryptKey(Key key) {
    m_rounds = AESSetDecryptKey(m_roundKeys, key.data(), static_cast<int>(key.size()) * 8);
    Reset();
}

void CAESCryptAlgorithm::SetIV(const unsigned char* vector) {
    std::copy_n(vector, m_vector.size(), m_vector.begin());
}

void CAESCryptAlgorithm::Encrypt(const unsigned char* from, unsigned char* to, std::size_t count) {
    // Bytes beyond the last whole block are left alone; callers pad or cut to whole blocks first.
    // m_vector ends as the last cipher block, so the next call continues the chain.
    for (; count >= kAESBlockSize; count -= kAESBlockSize, from += kAESBlockSize, to += kAESBlockSize) {
        for (std::size_t i = 0; i < m_vector.size(); ++i) m_vector[i] ^= from[i];
        AESEncryptBlock(m_roundKeys, m_rounds, m_vector.data(), m_vector.data());
        std::copy(m_vector.begin(), m_vector.end(), to);
    }
}

void CAESCryptAlgorithm::Decrypt(const unsigned char* from, unsigned char* to, std::size_t count) {
    for (; count >= kAESBlockSize; count -= kAESBlockSize, from += kAESBlockSize, to += kAESBlockSize) {
        std::array<unsigned char, kAESBlockSize> stored; // `to` may overwrite it
        std::copy_n(from, stored.size(), stored.begin());
        // Undoes the chaining after the cipher: the decrypted block is XORed with the cipher block
        // before it, or with the initialisation vector for the first one.
        AESDecryptBlock(m_roundKeys, m_rounds, stored.data(), to);
        for (std::size_t i = 0; i < m_vector.size(); ++i) to[i] ^= m_vector[i];
        m_vector = stored;
    }
}

std::unique_ptr<CCryptAlgorithm> CAESV3CryptAlgorithm::Clone() const {
    return std::make_unique<CAESV3CryptAlgorithm>();
}

std::size_t CAESV3CryptAlgorithm::DeriveKey(Key fileKey, std::uint32_t, std::uint32_t, ObjectKey& key) const {
    // The file key is used as it is, for whichever object. It must fit the 32 bytes of ObjectKey.
    std::ranges::copy(fileKey, key.begin());
    return fileKey.size();
}

std::string EncryptBytes(CCryptAlgorithm& algorithm, std::string_view plain) {
    std::string stored(
        static_cast<std::size_t>(algorithm.GetEncryptedLength(static_cast<std::int64_t>(plain.size()))),
        '\0');
    auto* to = reinterpret_cast<unsigned char*>(stored.data());
    if (const std::size_t block = algorithm.GetBlockSize()) {
        // The random vector goes in front of the cipher blocks, since DecryptBytes needs it to
        // undo the first one.
        CLibrary::GetRandomBytes(to, block);
        algorithm.SetIV(to);
        to += block;
        // For 20 bytes and 16-byte blocks, `whole` is 16: the padding fills the second block from
        // its fifth byte, and 32 bytes are encrypted in place.
        const std::size_t whole = plain.size() / block * block;
        std::ranges::copy(plain, to);
        FillPadding(to + whole, plain.size() - whole);
        algorithm.Encrypt(to, to, whole + block);
    } else {
        algorithm.Encrypt(common::ToBytes(plain).data(), to, plain.size());
    }
    return stored;
}

std::string DecryptBytes(CCryptAlgorithm& algorithm, std::string_view stored) {
    const std::size_t block = algorithm.GetBlockSize();
    if (block > 0) {
        // Vector and one padded block are the least that can be stored; anything shorter reads as
        // empty. This also ensures that there is a last byte to take the padding from.
        if (stored.size() < 2 * block) return {};
        algorithm.SetIV(common::ToBytes(stored).data());
        stored.remove_prefix(block);
        // A broken block at the end is dropped: of 50 stored bytes, 16 are the vector and 32 of
        // the other 34 are decrypted.
        stored = stored.substr(0, stored.size() / block * block);
    }
    std::string plain(stored.size(), '\0');
    auto* to = reinterpret_cast<unsigned char*>(plain.data());
    algorithm.Decrypt(common::ToBytes(stored).data(), to, stored.size());
    if (block == 0) return plain;
    const std::size_t padding = to[plain.size() - 1];
    if (padding > block)
        Trace(TraceSeverity::Error, "PDF Security Handler", "Error in AES decrypt of string");
    // A padding byte larger than a block is reported and costs the whole last block, no more.
    plain.resize(plain.size() - std::min(padding, block));
    return plain;
}

CDecryptFilter::CDecryptFilter(CByteStreamPtr source, std::unique_ptr<CCryptAlgorithm> algorithm)
    : CDecodeFilter(std::move(source), nullptr), m_algorithm(std::move(algorithm)) {}

std::int64_t CDecryptFilter::GetLength() {
    return m_algorithm->GetBlockSize() == 0 ? m_knownLength : -1;
}

bool CDecryptFilter::Rewind() {
    // RC4 has to restart its key stream. A block cipher gets its vector again from FillBuffer,
    // because m_hasStarted is cleared; the buffer itself is kept for reuse.
    m_algorithm->Reset();
    m_next = m_end = 0;
    m_hasStarted = false;
    return CDecodeFilter::Rewind();
}

std::uint64_t CDecryptFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!IsValid()) return 0;
    std::uint64_t got = 0;
    // A stream cipher needs no buffer of its own: the bytes are read into the caller's memory and
    // decrypted there.
    if (m_algorithm->GetBlockSize() == 0) {
        got = m_inner->Read(to, count);
        m_algorithm->Decrypt(to, to, got);
        if (got == 0) m_atEnd = true;
    } else if (m_next != m_end || FillBuffer()) {
        // Hands out what the buffer still has, at most, so a block cipher may return less than
        // `count` before the end.
        got = std::min<std::uint64_t>(count, m_end - m_next);
        std::copy_n(m_buffer.get() + m_next, got, to);
        m_next += got;
    }
    m_position += static_cast<std::int64_t>(got);
    return got;
}

// The last block tells how much of it is padding: one stored block is held back until it is known whether
// more follow. It stands at the end of the buffer, behind the plain bytes.
bool CDecryptFilter::FillBuffer() {
    if (m_atEnd) return false;
    const std::size_t block = m_algorithm->GetBlockSize();
    std::size_t held = block;
    if (!m_hasStarted) {
        m_hasStarted = true;
        if (!m_buffer) {
            const std::uint64_t known =
                m_knownLength < 0 ? kReadSize : static_cast<std::uint64_t>(m_knownLength);
            // Two blocks more than the data need: 48 stored bytes give a buffer of 80, and the 32
            // behind the vector arrive in one short read that also shows the end. At least two
            // blocks are needed, for one is held back.
            m_capacity = (std::min<std::uint64_t>(known, kReadSize) / block + 2) * block;
            m_buffer = std::make_unique_for_overwrite<unsigned char[]>(m_capacity);
        }
        if (m_inner->ReadAll(m_buffer.get(), block) < block) {
            m_atEnd = true;
            return false;
        }
        m_algorithm->SetIV(m_buffer.get());
        held = 0;
    }
    // Moves the block held back last time, still encrypted, to the front, and reads on behind it.
    // Directly after the vector there is none, and `held` is 0.
    std::copy_n(m_buffer.get() + m_end, held, m_buffer.get());
    const std::uint64_t got = m_inner->ReadAll(m_buffer.get() + held, m_capacity - held);
    m_atEnd = got < m_capacity - held;
    m_next = 0;
    m_end = (held + got) / block * block;
    // A full buffer doesn't show whether more follows, so its last block stays undecrypted at
    // m_end for the next call.
    if (!m_atEnd) m_end -= block;
    m_algorithm->Decrypt(m_buffer.get(), m_buffer.get(), m_end);
    if (m_atEnd && m_end > 0) {
        const std::size_t padding = m_buffer[m_end - 1];
        // A last byte larger than a block can't be a padding length; the data then stay uncut. If
        // padding was all there was, m_end becomes 0 and the caller sees the end.
        if (padding <= block) m_end -= padding;
    }
    return m_end > 0;
}

CEncryptFilter::CEncryptFilter(CByteStreamPtr target, std::unique_ptr<CCryptAlgorithm> algorithm)
    : CEncodeFilter(std::move(target), nullptr), m_algorithm(std::move(algorithm)) {}

std::uint64_t CEncryptFilter::Encode(const unsigned char* from, std::uint64_t count) {
    if (!Start()) return 0;
    for (std::uint64_t taken = 0; taken < count;) {
        const std::size_t part = std::min<std::uint64_t>(m_buffer.size() - m_filled, count - taken);
        std::copy_n(from + taken, part, m_buffer.data() + m_filled);
        m_filled += part;
        taken += part;
        // A full buffer goes out at once, so OnFinish finds room for padding. The buffer's size
        // has to be a multiple of the block size, or Encrypt would leave its tail plain. On
        // failure the count leaves out the part just copied.
        if (m_filled == m_buffer.size() && !EncryptBuffer(m_filled)) return taken - part;
    }
    return count;
}

bool CEncryptFilter::OnFinish() {
    // Needed when nothing was ever written: with a block cipher, even empty data are stored as a
    // vector and a block of padding.
    if (!Start()) return false;
    if (const std::size_t block = m_algorithm->GetBlockSize()) {
        const std::size_t whole = m_filled / block * block;
        FillPadding(m_buffer.data() + whole, m_filled - whole);
        m_filled = whole + block;
    }
    return EncryptBuffer(m_filled);
}

bool CEncryptFilter::Start() {
    if (m_hasStarted) return true;
    m_hasStarted = true;
    const std::size_t block = m_algorithm->GetBlockSize();
    if (block == 0) return true;
    // Borrows the front of m_buffer for the vector, so it has to run before any plain bytes are
    // put there.
    CLibrary::GetRandomBytes(m_buffer.data(), block);
    m_algorithm->SetIV(m_buffer.data());
    return m_inner->WriteAll(m_buffer.data(), block);
}

bool CEncryptFilter::EncryptBuffer(std::size_t count) {
    m_algorithm->Encrypt(m_buffer.data(), m_buffer.data(), count);
    m_filled = 0;
    return m_inner->WriteAll(m_buffer.data(), count);
}

} // namespace BSE
