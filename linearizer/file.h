// Reads PDF files of any origin.
#pragma once

#include "base/streams/literalsearch.h"
#include "linearizer/filters.h"
#include "linearizer/security.h"
#include "linearizer/source.h"
#include "linearizer/value.h"

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace PDL {

// An indirect object. Its strings and stream data are as stored, maybe encrypted.
struct PDObj {
    std::uint32_t number = 0;
    // What its strings and data were encrypted for: the object that they stood in.
    std::uint32_t keyNumber = 0;
    std::uint32_t keyGeneration = 0;
    bool hasPlainStrings = false; // it came out of an object stream, which was decrypted as a whole
    bool hasStream = false;
    PDValue value;
    std::string_view data; // of its stream
};

// A PDF file in memory. Objects are parsed when they are first asked for, once, and live as long as the file.
// Nothing of it is written; the bytes must outlive it.
class PDFile {
public:
    // False when the bytes hold no PDF file with a catalog that can be found.
    [[nodiscard]] bool Open(const PDSource& source);
    [[nodiscard]] bool IsEncrypted() const { return m_encrypt.IsDictionary(); }
    // Objects of encrypted files can't be read before this succeeds.
    [[nodiscard]] bool Authenticate(std::string_view password);

    // Null when the file doesn't hold the object, or nothing that can be read in its place.
    [[nodiscard]] const PDObj* GetObject(std::uint32_t number);
    // Through all references; none for a missing object.
    [[nodiscard]] const PDValue& Resolve(const PDValue& value);
    // There are objects in streams that can't be decoded here, though others may know how.
    [[nodiscard]] bool HasLostObjects() const { return m_hasLostObjects; }
    // So much of the file is taken for several objects that reading it would take forever.
    [[nodiscard]] bool IsTangled() const { return m_isTangled || m_arena.lookAhead.IsOverdrawn(); }
    // A page needs an object that isn't there. Whole files have such references, too: it is lost only where
    // the cross-references that could tell of it are.
    void MissObject(std::uint32_t number);
    // One more than the highest number in use.
    [[nodiscard]] std::uint32_t GetSize() const { return static_cast<std::uint32_t>(m_entries.size()); }

    [[nodiscard]] std::string_view GetVersion() const { return m_version; }
    [[nodiscard]] std::uint32_t GetRoot() const { return m_trailer["Root"].GetReference(); }
    // A reference, or the dictionary itself where the writer has put it into the trailer.
    [[nodiscard]] PDValue GetInfo() const { return m_trailer["Info"]; }
    // Null for a file that isn't encrypted.
    [[nodiscard]] PDSecurity* GetSecurity() const { return m_security.get(); }

    // What a string and the data of a stream say, decrypted where needed. `storage` may hold the result.
    [[nodiscard]] std::string DecodeString(const PDObj& object, std::string_view source) const;
    [[nodiscard]] std::string_view GetData(const PDObj& object, std::string& storage);
    // What the data of a stream are encrypted as; nothing where they aren't.
    [[nodiscard]] std::optional<PDDataKind> GetEncryption(const PDObj& object);
    // What encryption takes the data of a stream for, by its dictionary.
    [[nodiscard]] PDDataKind GetKind(const PDObj& stream);

protected:
    // A new object that the file doesn't hold, with the strings of `origin`.
    std::uint32_t AddObject(const PDObj& origin, PDValue value);
    // The object's value is to be another one from now on.
    void ReplaceValue(std::uint32_t number, PDValue value) { m_entries[number].object->value = value; }

    PDArena m_arena;

private:
    // Found ones are plain, too, but no cross-reference that could be read tells of them.
    enum class Place : std::uint8_t { Unknown, Free, Plain, Found, Compressed };
    enum class State : std::uint8_t { Unread, Reading, Read, Missing };
    struct Entry {
        std::uint64_t position = 0; // in the file, or the number of the object stream
        std::uint32_t index = 0;    // in the object stream
        Place place = Place::Unknown;
        State state = State::Unread;
        PDObj* object = nullptr;
    };
    struct ObjectStream {
        std::string text;
        std::vector<std::pair<std::uint32_t, std::size_t>> places; // number and position of each object
    };

    // Cross-reference sections, from the newest to the oldest: what is known already stays.
    [[nodiscard]] bool ReadSections();
    void TakeTrailer(const PDValue& trailer);
    [[nodiscard]] PDValue ReadSection(std::uint64_t position);
    [[nodiscard]] PDValue ReadTable(std::size_t position);
    [[nodiscard]] PDValue ReadXRefStream(std::size_t position);
    void ReadRows(const PDValue& dictionary, std::string_view data);
    void AddEntry(std::uint64_t number, Place place, std::uint64_t position, std::uint32_t index = 0);

    // For damaged files: finds all objects without the help of cross-references.
    void FindObjects();
    [[nodiscard]] std::size_t SkipStream(std::size_t keyword);
    [[nodiscard]] bool IsData(std::size_t position) const;
    [[nodiscard]] std::size_t FindCutUpdate();
    void DropReplaced();
    [[nodiscard]] bool Rebuild();
    [[nodiscard]] bool FillGaps();
    [[nodiscard]] bool HasPages();
    [[nodiscard]] bool FindCatalog();
    void FindCompressedObjects();
    [[nodiscard]] std::vector<std::int64_t> FindTables(std::size_t position) const;

    [[nodiscard]] PDValue FindEncrypt();
    [[nodiscard]] BSE::EncryptDictionary ReadEncryption();
    [[nodiscard]] const PDValue& ResolveFirst(const PDValue& value);

    [[nodiscard]] PDObj* ReadObject(std::uint32_t number);
    [[nodiscard]] std::optional<PDObj> ReadPlain(std::uint32_t number, std::uint64_t position);
    // The object that stands there; nothing when it has another number than the one given.
    [[nodiscard]] std::optional<PDObj> ParseObjectAt(std::size_t position,
                                                     std::optional<std::uint32_t> number = {});
    [[nodiscard]] std::size_t FindDataStart(std::size_t start) const;
    [[nodiscard]] std::string_view FindData(std::size_t start, const PDValue& length);
    [[nodiscard]] std::optional<PDObj> ReadCompressed(std::uint32_t number, std::uint32_t stream,
                                                      std::uint32_t index);
    [[nodiscard]] const ObjectStream* GetObjectStream(std::uint32_t number);
    [[nodiscard]] std::optional<std::int64_t> ReadInteger(std::uint32_t number);
    [[nodiscard]] bool CountRead(std::size_t size);
    [[nodiscard]] PDResolver GetResolver();

    const PDSource* m_source = nullptr;
    std::string_view m_bytes; // its own
    std::optional<BSE::CStreamEndSearch> m_streamEnds;
    bool m_isRebuilt = false;     // no section told where the newest objects are
    bool m_hasFilledGaps = false; // objects were looked for that no section told of
    bool m_hasLostObjects = false;
    bool m_isTangled = false;
    std::uint64_t m_readSize = 0; // of all objects, as they are written
    int m_depth = 0;              // of objects whose reading needs another one
    std::size_t m_headerPosition = 0;
    std::string_view m_version;
    PDValue m_trailer;
    PDValue m_encrypt;
    std::unique_ptr<PDSecurity> m_security;
    std::vector<Entry> m_entries;
    std::deque<PDObj> m_objects;
    std::unordered_map<std::uint32_t, std::unique_ptr<ObjectStream>> m_objectStreams;
    std::size_t m_decodedSize = 0;                           // of their texts
    std::unordered_set<std::uint64_t> m_hiddenStreams;       // where hybrid files have cross-references
    std::unordered_map<std::uint32_t, std::size_t> m_found;  // by FindObjects
    std::size_t m_cutUpdate = std::string_view::npos;        // where one begins that lost its section
    std::uint32_t m_cutObject = 0;                           // lost its end with that of the file
    std::vector<std::pair<std::size_t, std::size_t>> m_data; // what it skipped
};

} // namespace PDL
