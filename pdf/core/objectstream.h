// Objects compressed together in one stream (ISO 32000-1, 7.5.7).
#pragma once

#include "pdf/core/parser.h"

#include <list>
#include <memory>
#include <unordered_set>
#include <vector>

namespace PDF {

// The decoded data of one object stream. Object streams in object streams are refused.
class CObjectStream {
public:
    explicit CObjectStream(const CObjectPtr& stream);

    // Fills the object from its place in the stream; false, with a trace, when it isn't there.
    bool ReadObject(CIndirectObject& object, std::uint32_t index);
    // How much of the object read last belongs to others, too: nothing, in a sound stream.
    [[nodiscard]] std::int64_t GetOverlap() const { return m_overlap; }
    [[nodiscard]] std::uint32_t GetNumber() const { return m_number; }
    [[nodiscard]] std::int64_t GetSize() const { return m_size; }

    // The numbers of the objects inside, in their order. Decodes no more than that takes.
    [[nodiscard]] static std::vector<std::uint32_t> ReadNumbers(const CObjectPtr& stream);

private:
    struct Record {
        std::uint32_t number = 0;
        std::int64_t position = 0;
    };
    [[nodiscard]] static std::vector<Record> ReadRecords(const CObjectPtr& stream,
                                                         const BSE::CByteStreamPtr& data);

    [[nodiscard]] std::int64_t FindOverlap(std::int64_t position) const;

    std::uint32_t m_number;
    std::int64_t m_size = 0;
    std::int64_t m_overlap = 0;
    std::vector<Record> m_records;
    std::vector<std::int64_t> m_places; // of all records, sorted
    std::unique_ptr<CParser> m_parser;
};

// The object streams read last. Their neighbours are mostly asked for next; all of them could be more than
// the memory holds. One that had to be decoded a second time gets more room: a document that goes back and
// forth between large ones would decode them for each object.
class CObjectStreamCache {
public:
    // The stream object comes from `getStream` when it must be decoded.
    template <typename GetStream>
    [[nodiscard]] std::shared_ptr<CObjectStream> Get(std::uint32_t number, GetStream getStream) {
        for (auto i = m_streams.begin(); i != m_streams.end(); ++i) {
            if ((*i)->GetNumber() != number) continue;
            m_streams.splice(m_streams.begin(), m_streams, i);
            return m_streams.front();
        }
        const CObjectPtr stream = getStream();
        if (!stream) return nullptr;
        Add(std::make_shared<CObjectStream>(stream));
        return m_streams.front();
    }
    void Clear() { m_streams.clear(); }

private:
    void Add(std::shared_ptr<CObjectStream> stream);

    std::list<std::shared_ptr<CObjectStream>> m_streams; // the last one used first
    std::unordered_set<std::uint32_t> m_dropped;         // once at least
};

} // namespace PDF
