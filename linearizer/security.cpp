#include "linearizer/security.h"

#include "common/wipe.h"

#include <algorithm>
#include <vector>

namespace PDL {
namespace {

std::string GetBytes(const PDValue& value) {
    return value.GetType() == PDType::String ? PDDecodeString(value.GetText()) : std::string();
}

// In bytes. Writers count in bits, or in bytes.
std::size_t ToKeyLength(std::int64_t length) {
    return static_cast<std::size_t>(std::clamp<std::int64_t>(length < 40 ? length : length / 8, 5, 16));
}

// Empty for streams or strings that stay plain.
std::string GetMethod(const PDValue& encrypt, std::string_view name) {
    const PDValue& method = encrypt["CF"][name]["CFM"];
    return method.IsName("None") ? std::string() : std::string(method.GetText());
}

// Key lengths of 5 to 8 are modes rather than lengths; hosts hand them through.
struct Mode {
    std::int64_t version;
    std::int32_t revision;
    std::size_t keyLength;
    const char* method;
};

Mode GetMode(int keyBits) {
    if (keyBits == 5) return {2, 3, 16, "V2"};
    if (keyBits == 8 || (keyBits > 128 && keyBits <= 256)) return {5, 5, 32, "AESV3"};
    if (keyBits == 6 || keyBits == 7 || (keyBits > 40 && keyBits <= 128)) return {4, 4, 16, "AESV2"};
    return {1, 2, 5, "V2"};
}

} // namespace

PDSecurity::~PDSecurity() {
    common::Wipe(m_key.data(), m_key.size());
}

std::unique_ptr<PDSecurity> PDSecurity::Read(const PDValue& encrypt, std::string fileId) {
    if (!encrypt["Filter"].IsName("Standard")) return nullptr;
    std::unique_ptr<PDSecurity> security(new PDSecurity);
    BSE::PasswordProtection& protection = security->m_protection;
    protection.fileId = std::move(fileId);
    protection.revision =
        static_cast<std::int32_t>(std::clamp<std::int64_t>(encrypt["R"].GetInteger(2), 0, 99));
    // Some writers store it unsigned.
    protection.permissions = static_cast<std::int32_t>(static_cast<std::uint32_t>(encrypt["P"].GetInteger()));
    protection.ownerValue = GetBytes(encrypt["O"]);
    protection.userValue = GetBytes(encrypt["U"]);
    protection.ownerKey = GetBytes(encrypt["OE"]);
    protection.userKey = GetBytes(encrypt["UE"]);
    protection.permissionsValue = GetBytes(encrypt["Perms"]);
    protection.encryptsMetadata = protection.revision < 4 || encrypt["EncryptMetadata"].GetText() != "false";

    security->m_version = encrypt["V"].GetInteger();
    if (security->m_version < 4) {
        security->m_keyLength = security->m_version < 2 ? 5 : ToKeyLength(encrypt["Length"].GetInteger(40));
        protection.keyLength = security->m_keyLength;
        security->m_methods.fill("V2");
    } else {
        const std::string_view streams = encrypt["StmF"].GetText();
        const std::string_view attachments = encrypt["EFF"] ? encrypt["EFF"].GetText() : streams;
        security->m_methods = {GetMethod(encrypt, encrypt["StrF"].GetText()), GetMethod(encrypt, streams),
                               GetMethod(encrypt, attachments)};
        security->m_keyLength = security->m_version == 4 ? 16 : 32;
        // Only RC4 leaves a choice, which stands with the crypt filter. Zeros fill up the key then.
        const PDValue& length = encrypt["CF"][streams]["Length"];
        protection.keyLength = security->m_methods[1] == "V2" ? ToKeyLength(length.GetInteger(16)) : 16;
    }
    // One cipher, and some kinds of data may stay plain: nobody writes anything else.
    const std::string& cipher = std::ranges::max(security->m_methods);
    const bool isKnown = std::ranges::all_of(security->m_methods, [&](const std::string& method) {
        return method.empty() || (method == cipher && BSE::CCryptAlgorithm::CreateByName(method));
    });
    const bool fits = (protection.revision >= 5) == (security->m_version == 5);
    return isKnown && fits && protection.IsComplete() ? std::move(security) : nullptr;
}

std::unique_ptr<PDSecurity> PDSecurity::Create(const PDProtection& wanted, std::string fileId) {
    const Mode mode = GetMode(wanted.keyBits);
    std::unique_ptr<PDSecurity> security(new PDSecurity);
    security->m_version = mode.version;
    security->m_keyLength = mode.keyLength;
    security->m_methods.fill(mode.method);
    BSE::PasswordProtection& protection = security->m_protection;
    protection.fileId = std::move(fileId);
    protection.revision = mode.revision;
    protection.keyLength = std::min<std::size_t>(mode.keyLength, 16);
    // What ISO 32000-1, table 22, reserves: bits 1 and 2 are 0, all others 1.
    protection.permissions =
        static_cast<std::int32_t>((static_cast<std::uint32_t>(wanted.permissions) & ~3u) | 0xFFFFF0C0u);
    auto user = BSE::PreparePassword(wanted.userPassword, mode.revision);
    auto owner = BSE::PreparePassword(wanted.ownerPassword, mode.revision);
    const bool isUsable = user && owner;
    if (isUsable) protection.Protect(*user, *owner, security->m_key);
    if (user) common::Wipe(*user);
    if (owner) common::Wipe(*owner);
    return isUsable ? std::move(security) : nullptr;
}

bool PDSecurity::Authenticate(std::string_view password) {
    auto bytes = BSE::PreparePassword(password, m_protection.revision);
    const bool isRight = bytes && m_protection.Open(*bytes, m_key);
    if (bytes) common::Wipe(*bytes);
    return isRight;
}

PDDataKind PDSecurity::GetKind(const PDValue& dictionary) const {
    const PDValue& filter = dictionary["Filter"];
    const bool isList = !filter.GetElements().empty();
    if ((isList ? filter.GetElements().front() : filter).IsName("Crypt")) {
        const PDValue& parameters = dictionary["DecodeParms"];
        const auto list = parameters.GetElements();
        const PDValue& name = (list.empty() ? parameters : list.front())["Name"];
        if (!name || name.IsName("Identity")) return PDDataKind::Plain;
    }
    const PDValue& type = dictionary["Type"];
    if (type.IsName("Metadata") && !m_protection.encryptsMetadata) return PDDataKind::Plain;
    return type.IsName("EmbeddedFile") ? PDDataKind::Attachment : PDDataKind::Stream;
}

PDSecurity::AlgorithmPtr PDSecurity::MakeAlgorithm(PDDataKind kind) const {
    if (kind == PDDataKind::Plain) return nullptr;
    const std::string& method = m_methods[static_cast<std::size_t>(kind)];
    return method.empty() ? nullptr : BSE::CCryptAlgorithm::CreateByName(method);
}

std::string PDSecurity::Decrypt(std::string_view stored, PDDataKind kind, std::uint32_t number,
                                std::uint32_t generation) const {
    const AlgorithmPtr algorithm = MakeAlgorithm(kind);
    if (!algorithm) return std::string(stored);
    algorithm->InitDecrypt(GetKey(), number, generation);
    return BSE::DecryptBytes(*algorithm, stored);
}

std::string PDSecurity::Encrypt(std::string_view plain, PDDataKind kind, std::uint32_t number) const {
    const AlgorithmPtr algorithm = MakeAlgorithm(kind);
    if (!algorithm) return std::string(plain);
    algorithm->InitEncrypt(GetKey(), number, 0);
    return BSE::EncryptBytes(*algorithm, plain);
}

PDValue PDSecurity::MakeDictionary(PDArena& arena) const {
    std::vector<PDEntry> entries;
    const auto add = [&](std::string_view key, PDValue value) { entries.push_back({key, value}); };
    const auto addBytes = [&](std::string_view key, std::string_view bytes) {
        add(key, PDValue::String(arena.Keep(PDEncodeString(bytes, StringForm::Hexadecimal))));
    };
    const auto makeDictionary = [&](std::initializer_list<PDEntry> items) {
        return PDValue::Dictionary(arena.Keep(std::span<const PDEntry>(items.begin(), items.size())));
    };
    add("Filter", PDValue::Name("Standard"));
    add("V", PDValue::Integer(m_version));
    add("R", PDValue::Integer(m_protection.revision));
    add("Length", PDValue::Integer(static_cast<std::int64_t>(m_keyLength * 8)));
    addBytes("O", m_protection.ownerValue);
    addBytes("U", m_protection.userValue);
    add("P", PDValue::Integer(m_protection.permissions));
    if (m_protection.revision >= 4) {
        if (!m_protection.encryptsMetadata) add("EncryptMetadata", PDValue::Token("false"));
        const std::string& cipher = std::ranges::max(m_methods);
        const std::string_view method = cipher.empty() ? "None" : std::string_view(cipher);
        const auto length = static_cast<std::int64_t>(method == "V2" ? m_protection.keyLength : m_keyLength);
        add("CF", makeDictionary({{"StdCF", makeDictionary({{"Type", PDValue::Name("CryptAlgorithm")},
                                                            {"CFM", PDValue::Name(arena.Keep(method))},
                                                            {"AuthEvent", PDValue::Name("DocOpen")},
                                                            {"Length", PDValue::Integer(length)}})}}));
        const std::string_view keys[] = {"StrF", "StmF", "EFF"};
        for (std::size_t i = 0; i < m_methods.size(); ++i)
            if (i < 2 || m_methods[2] != m_methods[1])
                add(keys[i], PDValue::Name(m_methods[i].empty() ? "Identity" : "StdCF"));
    }
    if (m_protection.revision >= 5) {
        addBytes("OE", m_protection.ownerKey);
        addBytes("UE", m_protection.userKey);
        addBytes("Perms", m_protection.permissionsValue);
    }
    return PDValue::Dictionary(arena.Keep(std::span<const PDEntry>(entries)));
}

} // namespace PDL
