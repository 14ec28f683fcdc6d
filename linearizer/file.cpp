#include "linearizer/file.h"

#include "common/characters.h"
#include "common/depthguard.h"
#include "linearizer/parser.h"

#include <algorithm>
#include <array>
#include <functional>
#include <utility>

namespace PDL {
namespace {

constexpr std::size_t kHeaderRange = 1000; // readers accept that much in front of a file
constexpr std::size_t kXRefTolerance = 9;  // offsets are often wrong by a line end or a space
constexpr std::size_t kLongestTail = 4096; // how far from the end of a file readers look for `startxref`
constexpr int kDeepest = 8;

// Of all object streams together. Text packs well, but a few bytes can unpack to any size.
std::size_t GetMostDecoded(std::size_t fileSize) {
    return std::min<std::uint64_t>(1 << 30, (128 << 20) + 100 * std::uint64_t{fileSize});
}

// Numbers stand in tables. Sparse ones are real, but a small file must not ask for gigabytes.
std::uint64_t GetNumberLimit(std::size_t fileSize) {
    return std::min<std::uint64_t>(10'000'000, 1'000'000 + std::uint64_t{fileSize});
}

std::uint64_t ReadField(std::string_view bytes) {
    std::uint64_t value = 0;
    for (const char byte : bytes) value = value << 8 | static_cast<unsigned char>(byte);
    return value;
}

} // namespace

bool PDFile::Open(const PDSource& source) {
    m_source = &source;
    m_bytes = source.GetBytes();
    m_streamEnds.emplace(std::make_shared<BSE::CFileWindow>(m_bytes));
    m_headerPosition = m_bytes.substr(0, kHeaderRange + 4).find("%PDF-");
    if (m_headerPosition == m_bytes.npos) return false;
    m_version = m_bytes.substr(m_headerPosition + 5, 3);
    const bool isNumber = m_version.size() == 3 && m_version[1] == '.' &&
                          common::IsDigit(static_cast<unsigned char>(m_version[0])) &&
                          common::IsDigit(static_cast<unsigned char>(m_version[2]));
    if (!isNumber) m_version = "1.7";
    m_cutUpdate = FindCutUpdate();
    const bool areSectionsRead = ReadSections();
    if (m_cutUpdate != m_bytes.npos) DropReplaced();
    if (areSectionsRead && m_cutUpdate == m_bytes.npos) {
        m_encrypt = FindEncrypt();
        // The catalog of an encrypted file may not be readable yet.
        if (IsEncrypted() || HasPages()) return true;
    } else if (GetRoot() != 0 && FillGaps() && (IsEncrypted() || HasPages())) {
        return true;
    }
    return Rebuild();
}

bool PDFile::Authenticate(std::string_view password) {
    auto security = PDSecurity::Read(ReadEncryption());
    if (!security || !security->Authenticate(password)) return false;
    m_security = std::move(security);
    // Object streams were of no use before, nor what needed them.
    m_objectStreams.clear();
    m_hasLostObjects = false;
    for (Entry& entry : m_entries) entry.state = State::Unread;
    if (m_hasFilledGaps) (void)FindCatalog();
    if (!HasPages()) (void)Rebuild();
    return true;
}

// A wrong row must not make an encrypted file pass for a plain one.
PDValue PDFile::FindEncrypt() {
    const PDValue& encrypt = m_trailer["Encrypt"];
    if (const PDValue& known = Resolve(encrypt); known || encrypt.GetReference() == 0) return known;
    FindObjects();
    const auto found = m_found.find(encrypt.GetReference());
    const auto object = found == m_found.end() ? std::nullopt : ParseObjectAt(found->second);
    return object ? object->value : PDValue();
}

BSE::EncryptDictionary PDFile::ReadEncryption() {
    BSE::EncryptDictionary dictionary;
    const auto getText = [this](const PDValue& value) { return std::string(Resolve(value).GetText()); };
    const auto readName = [&](std::string_view key, auto& to) {
        if (const PDValue& value = m_encrypt[key]) to = getText(value);
    };
    const auto readBytes = [&](std::string_view key, std::string& to) {
        const PDValue& value = Resolve(m_encrypt[key]);
        if (value.GetType() == PDType::String) to = PDDecodeString(value.GetText());
    };
    const auto readInteger = [&](std::string_view key, std::int64_t& to) {
        to = Resolve(m_encrypt[key]).GetInteger(to);
    };
    readName("Filter", dictionary.handler);
    readInteger("V", dictionary.version);
    readInteger("R", dictionary.revision);
    readInteger("Length", dictionary.length);
    readInteger("P", dictionary.permissions);
    dictionary.encryptsMetadata = getText(m_encrypt["EncryptMetadata"]) != "false";
    readBytes("O", dictionary.ownerValue);
    readBytes("U", dictionary.userValue);
    readBytes("OE", dictionary.ownerKey);
    readBytes("UE", dictionary.userKey);
    readBytes("Perms", dictionary.permissionsValue);
    for (const PDEntry& entry : Resolve(m_encrypt["CF"]).GetEntries()) {
        const PDValue& filter = Resolve(entry.value);
        dictionary.cryptFilters.push_back(
            {std::string(entry.key), getText(filter["CFM"]), Resolve(filter["Length"]).GetInteger(16)});
    }
    readName("StrF", dictionary.stringFilter);
    readName("StmF", dictionary.streamFilter);
    readName("EFF", dictionary.attachmentFilter);
    dictionary.fileId = PDDecodeString(ResolveFirst(m_trailer["ID"]).GetText());
    return dictionary;
}

const PDObj* PDFile::GetObject(std::uint32_t number) {
    if (number == 0 || number >= m_entries.size()) return nullptr;
    const Entry& entry = m_entries[number];
    if (entry.state == State::Read) return entry.object;
    // A section that isn't read yet may still tell where the object is.
    if (entry.state != State::Unread || entry.place == Place::Unknown) return nullptr;
    m_entries[number].state = State::Reading;
    PDObj* const object = ReadObject(number);
    m_entries[number].object = object;
    m_entries[number].state = object ? State::Read : State::Missing;
    return object;
}

const PDValue& PDFile::Resolve(const PDValue& value) {
    static constexpr PDValue kNone{};
    const PDValue* resolved = &value;
    for (int i = 0; resolved->GetType() == PDType::Reference; ++i) {
        const PDObj* object = i < kDeepest ? GetObject(resolved->GetReference()) : nullptr;
        if (!object) return kNone;
        resolved = &object->value;
    }
    return *resolved;
}

std::string PDFile::DecodeString(const PDObj& object, std::string_view source) const {
    std::string bytes = PDDecodeString(source);
    if (!m_security || object.hasPlainStrings) return bytes;
    return m_security->Decrypt(bytes, PDDataKind::String, object.keyNumber, object.keyGeneration);
}

std::string_view PDFile::GetData(const PDObj& object, std::string& storage) {
    const auto kind = GetEncryption(object);
    if (!kind) return object.data;
    return storage = m_security->Decrypt(object.data, *kind, object.keyNumber, object.keyGeneration);
}

std::optional<PDDataKind> PDFile::GetEncryption(const PDObj& object) {
    if (!m_security) return std::nullopt;
    PDDataKind kind = GetKind(object);
    if (!m_security->EncryptsMetadata()) {
        const bool isOfDocument =
            object.number == Resolve(m_trailer["Root"])["Metadata"].GetReference() && object.number != 0;
        if (isOfDocument) return std::nullopt;
        if (kind == PDDataKind::Metadata && !BSE::StartsLikeXml(object.data)) kind = PDDataKind::Stream;
    }
    return m_security->Encrypts(kind) ? std::optional(kind) : std::nullopt;
}

PDDataKind PDFile::GetKind(const PDObj& stream) {
    if (ResolveFirst(stream.value["Filter"]).IsName("Crypt")) {
        const PDValue& name = Resolve(ResolveFirst(stream.value["DecodeParms"])["Name"]);
        return !name || name.IsName("Identity") ? PDDataKind::Identity : PDDataKind::Named;
    }
    const PDValue& type = Resolve(stream.value["Type"]);
    return type.IsName("Metadata")       ? PDDataKind::Metadata
           : type.IsName("EmbeddedFile") ? PDDataKind::Attachment
                                         : PDDataKind::Stream;
}

// The value itself, or the first element of an array.
const PDValue& PDFile::ResolveFirst(const PDValue& value) {
    const PDValue& resolved = Resolve(value);
    const auto elements = resolved.GetElements();
    return elements.empty() ? resolved : Resolve(elements.front());
}

void PDFile::MissObject(std::uint32_t number) {
    const Entry entry = number < m_entries.size() ? m_entries[number] : Entry();
    // Some writers' rows say that a deleted object is at 0.
    const bool isDeleted =
        number == 0 || entry.place == Place::Free || (entry.place == Place::Plain && entry.position == 0);
    const bool isRowLost = m_hasFilledGaps && number < m_trailer["Size"].GetInteger();
    m_hasLostObjects |= m_isRebuilt || (!isDeleted && (entry.place != Place::Unknown || isRowLost));
}

std::uint32_t PDFile::AddObject(const PDObj& origin, PDValue value) {
    PDObj& object = m_objects.emplace_back(origin);
    object.number = GetSize();
    object.hasStream = false;
    object.data = {};
    object.value = value;
    Entry& entry = m_entries.emplace_back();
    entry.state = State::Read;
    entry.object = &object;
    return GetSize() - 1;
}

// False when some of them can't be read: what these tell is found only by looking for the objects themselves.
bool PDFile::ReadSections() {
    const std::size_t start = m_bytes.rfind("startxref");
    if (start == m_bytes.npos) return false;
    const auto first = PDParser(m_bytes, start + 9, m_arena).ParseNumber();
    std::unordered_set<std::uint64_t> visited;
    for (std::uint64_t next = first.value_or(0); next != 0 && visited.insert(next).second;) {
        const PDValue trailer = ReadSection(next);
        const PDValue& previous = trailer["Prev"];
        if (!trailer.IsDictionary() || (previous && previous.GetType() != PDType::Integer)) return false;
        TakeTrailer(trailer);
        next = static_cast<std::uint64_t>(std::max<std::int64_t>(previous.GetInteger(), 0));
    }
    return GetRoot() != 0;
}

// An update may leave out what an older trailer says, above all that the file is encrypted. Its title and
// author are gone, though, where the newest trailer with a catalog doesn't name them.
void PDFile::TakeTrailer(const PDValue& trailer) {
    const auto known = m_trailer.GetEntries();
    std::vector<PDEntry> entries(known.begin(), known.end());
    const auto take = [&](const char* key) {
        if (!m_trailer[key] && trailer[key]) entries.push_back({key, trailer[key]});
    };
    if (!m_trailer["Root"]) take("Info");
    for (const char* key : {"Root", "Encrypt", "ID", "Size"}) take(key);
    if (entries.size() > known.size())
        m_trailer = PDValue::Dictionary(m_arena.Keep(std::span<const PDEntry>(entries)));
}

PDValue PDFile::ReadSection(std::uint64_t position) {
    if (position >= m_bytes.size() - m_headerPosition) return {};
    const std::size_t start = m_headerPosition + position;
    const std::size_t before = start - std::min<std::size_t>(start, 1);
    const std::size_t table = m_bytes.substr(before, kXRefTolerance + 5).find("xref");
    return table == m_bytes.npos ? ReadXRefStream(start) : ReadTable(before + table + 4);
}

// ISO 32000-1, 7.5.4.
PDValue PDFile::ReadTable(std::size_t position) {
    PDParser parser(m_bytes, position, m_arena);
    // A hybrid file calls objects free that its cross-reference stream knows.
    std::vector<std::uint64_t> freeNumbers;
    while (!parser.SkipWord("trailer")) {
        auto number = parser.ParseNumber();
        const auto count = parser.ParseNumber();
        if (!number || !count) return {};
        for (std::uint64_t i = 0; i < *count; ++i, ++*number) {
            const auto offset = parser.ParseNumber();
            const auto generation = offset ? parser.ParseNumber() : std::nullopt;
            if (!generation) return {}; // fewer rows than announced
            // A table that starts one too high shows by the head of the free list, which is object 0.
            if (i == 0 && *number == 1 && *offset == 0 && *generation == 65535) *number = 0;
            if (parser.SkipWord("n"))
                AddEntry(*number, Place::Plain, *offset);
            else if (parser.SkipWord("f"))
                freeNumbers.push_back(*number);
            else
                return {};
        }
    }
    const PDValue trailer = parser.ParseValue();
    if (const std::int64_t stream = trailer["XRefStm"].GetInteger();
        stream > 0 && m_hiddenStreams.insert(static_cast<std::uint64_t>(stream)).second)
        (void)ReadXRefStream(m_headerPosition + static_cast<std::size_t>(stream));
    for (const std::uint64_t number : freeNumbers) AddEntry(number, Place::Free, 0);
    return trailer;
}

// ISO 32000-1, 7.5.8.
PDValue PDFile::ReadXRefStream(std::size_t position) {
    auto object = ParseObjectAt(position);
    if (!object && position > 0) object = ParseObjectAt(position - 1);
    if (!object || !object->hasStream) return {};
    ReadRows(object->value, object->data);
    return object->value;
}

void PDFile::ReadRows(const PDValue& dictionary, std::string_view data) {
    const auto fields = Resolve(dictionary["W"]).GetElements();
    if (fields.size() < 3) return;
    std::array<std::size_t, 3> widths;
    for (std::size_t i = 0; i < widths.size(); ++i) {
        const std::int64_t width = Resolve(fields[i]).GetInteger(-1);
        if (width < 0 || width > 8) return;
        widths[i] = static_cast<std::size_t>(width);
    }
    const std::size_t rowWidth = widths[0] + widths[1] + widths[2];
    if (rowWidth == 0) return;
    // A few bytes can spell any number of rows, but each object has no more than one.
    const std::size_t mostRows = GetNumberLimit(m_bytes.size());
    const auto decoded = PDDecodeBeginning(dictionary, data, mostRows * rowWidth, GetResolver());
    if (!decoded) return;

    std::string_view rows = *decoded;
    const PDValue whole[] = {PDValue::Integer(0), PDValue::Integer(Resolve(dictionary["Size"]).GetInteger())};
    std::span<const PDValue> index = Resolve(dictionary["Index"]).GetElements();
    if (index.empty()) index = whole;
    for (; index.size() >= 2; index = index.subspan(2)) {
        const std::int64_t first = Resolve(index[0]).GetInteger(-1);
        if (first < 0) return;
        auto number = static_cast<std::uint64_t>(first);
        for (std::int64_t i = Resolve(index[1]).GetInteger(); i > 0 && rows.size() >= rowWidth;
             --i, ++number) {
            const std::uint64_t type = widths[0] == 0 ? 1 : ReadField(rows.substr(0, widths[0]));
            const std::uint64_t second = ReadField(rows.substr(widths[0], widths[1]));
            const std::uint64_t third = ReadField(rows.substr(widths[0] + widths[1], widths[2]));
            if (type == 0) AddEntry(number, Place::Free, 0);
            if (type == 1) AddEntry(number, Place::Plain, second);
            if (type == 2) AddEntry(number, Place::Compressed, second, static_cast<std::uint32_t>(third));
            rows.remove_prefix(rowWidth);
        }
    }
}

void PDFile::AddEntry(std::uint64_t number, Place place, std::uint64_t position, std::uint32_t index) {
    if (number >= GetNumberLimit(m_bytes.size())) return;
    if (number >= m_entries.size()) m_entries.resize(number + 1);
    Entry& entry = m_entries[number];
    if (entry.place != Place::Unknown) return;
    entry.place = place;
    entry.position = position;
    entry.index = index;
}

void PDFile::FindObjects() {
    if (!m_found.empty()) return;
    m_found.emplace(0, 0);
    std::uint32_t last = 0;
    std::size_t replaced = 0; // by the last one
    for (std::size_t at = m_bytes.find("obj"); at != m_bytes.npos; at = m_bytes.find("obj", at + 3)) {
        std::size_t start = at;
        const auto skipBack = [&](auto isPart) {
            const std::size_t end = start;
            while (start > 0 && isPart(static_cast<unsigned char>(m_bytes[start - 1]))) --start;
            return end > start;
        };
        skipBack(common::IsWhiteSpace);
        if (!skipBack(common::IsDigit) || !skipBack(common::IsWhiteSpace) || !skipBack(common::IsDigit))
            continue;
        const auto number = PDParser(m_bytes, start, m_arena).ParseNumber();
        if (number && *number < GetNumberLimit(m_bytes.size())) {
            last = static_cast<std::uint32_t>(*number);
            replaced = std::exchange(m_found[last], start); // the newest stands last
        }
        at = SkipStream(at);
    }
    // One that the end of the file cuts off gives way to a whole one.
    const bool areDataCut = !m_data.empty() && m_data.back().second == m_bytes.size();
    const std::string_view rest = m_bytes.substr(m_found[last]);
    const auto has = [&](std::string_view word) { return rest.find(word) != rest.npos; };
    if (!areDataCut && (has("endobj") || has("endstream") || has("trailer"))) return;
    if (replaced != 0)
        m_found[last] = replaced;
    else
        m_cutObject = last;
}

// From the keyword that begins an object to the end of its stream, if that is where it should be. What looks
// like an object or a trailer in the data is that of an attached document.
std::size_t PDFile::SkipStream(std::size_t keyword) {
    constexpr std::size_t mostWhiteSpace = 8;
    const std::string_view text = m_bytes.substr(0, m_bytes.find("obj", keyword + 3));
    PDParser parser(text, keyword + 3, m_arena);
    const PDValue length = parser.ParseValue()["Length"];
    if (length.GetType() != PDType::Integer || !parser.SkipWord("stream")) return keyword;
    const std::size_t start = FindDataStart(parser.GetPosition());
    const auto size = static_cast<std::uint64_t>(std::max<std::int64_t>(length.GetInteger(), 0));
    if (size > m_bytes.size() - start) {
        if (keyword < m_cutUpdate) return keyword; // the length is wrong; else the data end with the file
        m_data.emplace_back(start, m_bytes.size());
        return m_bytes.size();
    }
    const std::size_t end = start + static_cast<std::size_t>(size);
    const std::string_view behind = m_bytes.substr(end, mostWhiteSpace + 9);
    if (behind.find("endstream") == behind.npos) return keyword;
    m_data.emplace_back(start, end);
    return end;
}

bool PDFile::IsData(std::size_t position) const {
    const auto next =
        std::ranges::upper_bound(m_data, position, {}, [](const auto& data) { return data.first; });
    return next != m_data.begin() && position < std::prev(next)->second;
}

// Without usable cross-references the objects themselves tell where everything is.
bool PDFile::Rebuild() {
    m_entries.clear();
    m_objectStreams.clear();
    m_trailer = {};
    m_isRebuilt = true;
    return FillGaps();
}

// Where an update begins that lost its end, and so its section. Near the end of the file it may also be what
// a longer one has left.
std::size_t PDFile::FindCutUpdate() {
    constexpr std::string_view marker = "%%EOF";
    const std::size_t last = m_bytes.rfind("startxref");
    if (last == m_bytes.npos || m_bytes.size() - last <= kLongestTail) return m_bytes.npos;
    const std::size_t end = m_bytes.find(marker, last);
    if (end == m_bytes.npos) return m_bytes.npos;
    PDParser parser(m_bytes, end + marker.size(), m_arena);
    return parser.SkipWord("xref") || parser.ParseHeader() ? end : m_bytes.npos;
}

// What the sections say holds for all that the update hasn't replaced.
void PDFile::DropReplaced() {
    FindObjects();
    for (const auto& [number, position] : m_found)
        if (position > m_cutUpdate && number != m_cutObject && number < GetSize()) m_entries[number] = {};
    m_isRebuilt = true;
}

// What newer sections say holds, even when older ones can't be read: it is there that objects were replaced.
bool PDFile::FillGaps() {
    FindObjects();
    std::vector<std::pair<std::uint32_t, std::size_t>> found(m_found.begin(), m_found.end());
    std::ranges::sort(found, {}, [](const auto& place) { return place.second; });
    for (const auto& [number, position] : found)
        if (number != 0) AddEntry(number, Place::Found, position - std::min(position, m_headerPosition));
    // One with another identifier is that of another file, which stood here before.
    const auto takeOfThisFile = [this](const PDValue& trailer, const PDValue& known) {
        const PDValue& id = ResolveFirst(known["ID"]);
        const PDValue& other = ResolveFirst(trailer["ID"]);
        if (!id || !other || PDDecodeString(id.GetText()) == PDDecodeString(other.GetText()))
            TakeTrailer(trailer);
    };
    std::string_view bytes = m_bytes;
    for (std::size_t at = bytes.rfind("trailer"); at != bytes.npos; at = bytes.rfind("trailer")) {
        if (!IsData(at)) takeOfThisFile(PDParser(bytes, at + 7, m_arena).ParseValue(), m_trailer);
        bytes = bytes.substr(0, at); // none reaches into the next one, or many would take forever
    }
    std::vector<PDValue> streams;
    for (const auto& [number, position] : found)
        if (const PDObj* object = GetObject(number); object && object->value["Type"].IsName("XRef"))
            streams.push_back(object->value);
    // The newest one stands last, but the first one is surely of this file.
    for (auto stream = streams.rbegin(); stream != streams.rend(); ++stream)
        takeOfThisFile(*stream, m_trailer["ID"] ? m_trailer : streams.front());
    m_hasFilledGaps = true;
    m_encrypt = FindEncrypt();
    // Compressed objects can't be read before the password is known.
    return (IsEncrypted() && !m_security) || FindCatalog();
}

bool PDFile::HasPages() {
    return Resolve(Resolve(m_trailer["Root"])["Pages"]).IsDictionary();
}

// The trailer may be lost, or name something else.
bool PDFile::FindCatalog() {
    FindCompressedObjects();
    if (HasPages()) return true;
    std::uint32_t catalog = 0;
    for (std::uint32_t number = 1; number < GetSize(); ++number) {
        const PDObj* object = GetObject(number);
        if (!object) continue;
        const PDValue& value = object->value;
        // Encrypted data can't be told from damaged ones without the trailer.
        if (!IsEncrypted() && value["Filter"].IsName("Standard") && value["O"] && value["U"]) return false;
        if (value["Type"].IsName("Catalog") && value["Pages"]) catalog = number;
    }
    if (catalog == 0) return false;
    std::vector<PDEntry> trailer = {{"Root", PDValue::Reference(catalog)}};
    for (const PDEntry& entry : m_trailer.GetEntries())
        if (entry.key != "Root") trailer.push_back(entry);
    m_trailer = PDValue::Dictionary(m_arena.Keep(std::span<const PDEntry>(trailer)));
    return true;
}

void PDFile::FindCompressedObjects() {
    const auto getAge = [this](std::uint32_t number) {
        return number == m_cutObject ? 0 : m_found.at(number); // a whole object is newer than half of one
    };
    std::vector<std::pair<std::size_t, std::uint32_t>> streams;
    std::size_t newestXRefStream = 0;
    for (const auto& [number, position] : m_found) {
        const PDObj* object = GetObject(number);
        if (!object) continue;
        if (object->value["Type"].IsName("ObjStm")) streams.emplace_back(getAge(number), number);
        if (object->value["Type"].IsName("XRef")) newestXRefStream = std::max(newestXRefStream, position);
    }
    BSE::CFileWindow window(m_bytes);
    const std::vector<std::int64_t> plain =
        BSE::FindPlainObjects(window, FindTables(newestXRefStream), GetSize());
    std::ranges::sort(streams, std::greater()); // the newest stands last
    std::unordered_set<std::uint32_t> updated;
    for (const auto& [position, number] : streams) {
        const ObjectStream* stream = GetObjectStream(number);
        for (std::uint32_t i = 0; stream && i < stream->places.size(); ++i) {
            const std::uint32_t packed = stream->places[i].first;
            // They are as new as the stream that holds them, unless this was left behind.
            const auto isReplaced = [&] {
                if (m_entries[packed].place != Place::Found)
                    return position > m_cutUpdate && updated.insert(packed).second;
                return getAge(packed) < position && std::cmp_greater(position, plain[packed]);
            };
            if (packed < GetSize() && isReplaced()) m_entries[packed] = {};
            AddEntry(packed, Place::Compressed, number, i);
        }
    }
}

// Where the rows begin of those behind this position.
std::vector<std::int64_t> PDFile::FindTables(std::size_t position) const {
    std::vector<std::int64_t> tables;
    for (std::size_t at = m_bytes.find("xref", position + 1); at != m_bytes.npos;
         at = m_bytes.find("xref", at + 4)) {
        const bool isStart = m_bytes[at - 1] == 't'; // `startxref` ends in the same letters
        if (!isStart && !IsData(at)) tables.push_back(static_cast<std::int64_t>(at) + 4);
    }
    return tables;
}

PDObj* PDFile::ReadObject(std::uint32_t number) {
    const common::DepthGuard level(m_depth, kDeepest);
    if (!level.Ok() || IsTangled()) return nullptr;
    m_source->CountObject();
    const Entry entry = m_entries[number];
    std::optional<PDObj> object;
    if (entry.place == Place::Plain || entry.place == Place::Found)
        object = ReadPlain(number, entry.position);
    else if (entry.place == Place::Compressed && entry.position < m_entries.size())
        object = ReadCompressed(number, static_cast<std::uint32_t>(entry.position), entry.index);
    if (!object) return nullptr;
    // An object that only refers to another one stands for it.
    if (const std::uint32_t other = object->value.GetReference(); other != 0) {
        const PDObj* target = GetObject(other);
        if (!target) return nullptr;
        object = *target;
        object->number = number;
    }
    return &m_objects.emplace_back(*object);
}

std::optional<PDObj> PDFile::ReadPlain(std::uint32_t number, std::uint64_t position) {
    auto object = ParseObjectAt(m_headerPosition + position, number);
    // Some count from the start of the file whatever precedes the header.
    if (!object && m_headerPosition > 0) object = ParseObjectAt(position, number);
    if (object) return object;
    FindObjects();
    const auto found = m_found.find(number);
    return found == m_found.end() ? std::nullopt : ParseObjectAt(found->second, number);
}

std::optional<PDObj> PDFile::ParseObjectAt(std::size_t position, std::optional<std::uint32_t> number) {
    if (position >= m_bytes.size()) return std::nullopt;
    PDParser parser(m_bytes, position, m_arena, [this](std::uint32_t other) { return ReadInteger(other); });
    const auto header = parser.ParseHeader();
    const bool isAsked = header && header->number == number.value_or(header->number);
    if (!CountRead(parser.GetPosition() - position) || !isAsked) return std::nullopt;
    PDObj object;
    object.number = object.keyNumber = header->number;
    object.keyGeneration = header->generation;
    const std::size_t start = parser.GetPosition();
    object.value = parser.ParseValue();
    if (!CountRead(parser.GetPosition() - start) || parser.HasFailed()) return std::nullopt;
    if (!object.value.IsDictionary() || !parser.SkipWord("stream")) return object;
    object.hasStream = true;
    object.data = FindData(FindDataStart(parser.GetPosition()), object.value["Length"]);
    return CountRead(object.data.size()) ? std::optional(object) : std::nullopt;
}

// An object has its bytes for itself. Damage may give some to several, but a small file could hold thousands
// of large objects in one place.
bool PDFile::CountRead(std::size_t size) {
    constexpr std::uint64_t least = 8 << 20;
    m_readSize += size;
    m_isTangled |= m_readSize > least + 4 * (std::uint64_t{m_bytes.size()} + m_decodedSize);
    return !m_isTangled;
}

// The end of the line belongs to the keyword (ISO 32000-1, 7.3.8.1).
std::size_t PDFile::FindDataStart(std::size_t start) const {
    while (start < m_bytes.size() && (m_bytes[start] == ' ' || m_bytes[start] == '\t')) ++start;
    if (m_bytes.substr(start).starts_with('\r')) ++start;
    if (m_bytes.substr(start).starts_with('\n')) ++start;
    return start;
}

// The declared length counts when the stream ends there; else the keyword that ends it.
std::string_view PDFile::FindData(std::size_t start, const PDValue& length) {
    constexpr std::size_t longestTail = 1024; // thousands of streams may have the same blanks behind them
    const std::string_view rest = m_bytes.substr(start);
    const std::int64_t declared = Resolve(length).GetInteger(-1);
    if (declared >= 0 && static_cast<std::uint64_t>(declared) <= rest.size()) {
        const auto size = static_cast<std::size_t>(declared);
        PDParser parser(rest.substr(size, longestTail), 0, m_arena);
        if (parser.SkipWord("endstream") || parser.SkipWord("endobj")) return rest.substr(0, size);
    }
    return rest.substr(
        0, static_cast<std::size_t>(m_streamEnds->FindLength(static_cast<std::int64_t>(start), declared)));
}

std::optional<PDObj> PDFile::ReadCompressed(std::uint32_t number, std::uint32_t streamNumber,
                                            std::uint32_t index) {
    const ObjectStream* stream = GetObjectStream(streamNumber);
    if (!stream) return std::nullopt;
    const auto& places = stream->places;
    if (index >= places.size() || places[index].first != number) {
        const auto found = std::ranges::find(places, number, [](const auto& place) { return place.first; });
        if (found == places.end()) return std::nullopt;
        index = static_cast<std::uint32_t>(found - places.begin());
    }
    const std::size_t start = places[index].second;
    PDParser parser(stream->text, start, m_arena, [this](std::uint32_t other) { return ReadInteger(other); });
    PDObj object;
    object.number = number;
    object.hasPlainStrings = true;
    object.value = parser.ParseValue();
    m_hasLostObjects |= parser.HasFailed();
    const bool isRead = CountRead(parser.GetPosition() - start) && !parser.HasFailed();
    return isRead ? std::optional(object) : std::nullopt;
}

// ISO 32000-1, 7.5.7.
const PDFile::ObjectStream* PDFile::GetObjectStream(std::uint32_t number) {
    if (const auto known = m_objectStreams.find(number); known != m_objectStreams.end())
        return known->second.get();
    const PDObj* object = GetObject(number);
    std::unique_ptr<ObjectStream>& stream = m_objectStreams[number];
    if (!object || !object->hasStream) return nullptr;
    std::string storage;
    const std::size_t most = GetMostDecoded(m_bytes.size());
    auto text = PDDecodeStream(object->value, GetData(*object, storage), most - std::min(most, m_decodedSize),
                               GetResolver());
    m_hasLostObjects |= !text;
    if (!text) return nullptr;
    m_decodedSize += text->size();
    stream = std::make_unique<ObjectStream>();
    stream->text = *std::move(text);
    const auto first =
        static_cast<std::uint64_t>(std::max<std::int64_t>(Resolve(object->value["First"]).GetInteger(), 0));
    PDParser parser(stream->text, 0, m_arena);
    for (std::int64_t i = Resolve(object->value["N"]).GetInteger(); i > 0; --i) {
        const auto itsNumber = parser.ParseNumber();
        const auto position = itsNumber ? parser.ParseNumber() : std::nullopt;
        if (!position || *itsNumber > UINT32_MAX) break;
        // The stream of a damaged file may end before its objects do.
        m_hasLostObjects |= *position > stream->text.size() || first + *position > stream->text.size();
        if (*position > stream->text.size()) break;
        stream->places.emplace_back(static_cast<std::uint32_t>(*itsNumber),
                                    std::min<std::uint64_t>(first + *position, stream->text.size()));
    }
    return stream.get();
}

PDResolver PDFile::GetResolver() {
    return [this](const PDValue& value) -> const PDValue& { return Resolve(value); };
}

std::optional<std::int64_t> PDFile::ReadInteger(std::uint32_t number) {
    const PDObj* object = GetObject(number);
    if (!object || object->value.GetType() != PDType::Integer) return std::nullopt;
    return object->value.GetInteger();
}

} // namespace PDL
