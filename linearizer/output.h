// Writes a linearized file (ISO 32000-1, annex F).
#pragma once

#include "base/streams/stream.h"
#include "linearizer/buffer.h"
#include "linearizer/classification.h"
#include "linearizer/hints.h"
#include "linearizer/streamdata.h"
#include "linearizer/writer.h"

#include <array>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace PDL {

// The two parts of a file's identifier (ISO 32000-1, 14.4).
using PDFileId = std::array<std::string, 2>;

// The order of the file is: the linearization dictionary; the cross-references of all that the first page
// needs, the catalog, the hint tables and the first page itself; then the other pages, what they share, and
// the rest of the document; last the cross-references of these.
//
// Nearly everything tells positions of what follows it. So the objects are laid out first, with positions of
// their own; then their place in the file is known, and the file is written from front to back. The output
// need not be seekable.
class PDLOutput {
public:
    // The input is classified already. A null `security` writes a plain file. Who wrote a fresh input has
    // compressed what can be: large data that are plain all the same are judged by their beginning.
    PDLOutput(PDLInput& input, const PDSource& source, const PDSecurity* security, PDFileId fileId,
              bool isFresh);

    // False when not everything arrived, or when the file is too large for the format.
    [[nodiscard]] bool Write(BSE::IByteStream& stream);

private:
    struct Span {
        std::uint64_t start = 0;
        std::uint64_t end = 0;
        [[nodiscard]] std::uint64_t GetLength() const { return end - start; }
    };

    void RenumberObjects();
    void Number(std::uint32_t number);
    void Number(std::span<const std::uint32_t> numbers);

    // The body: all objects but the catalog. Positions count from its start.
    void LayOutBody();
    void LayOutList(std::span<const std::uint32_t> numbers);
    void CopyObject(std::uint32_t number, PDBuffer& to);
    [[nodiscard]] std::vector<PDEntry> EncodeData(const PDObj& object, PDStreamData& data);
    [[nodiscard]] bool LosesCryptFilter(PDDataKind kind) const;
    void DropCryptFilter(std::vector<PDEntry>& entries);

    void WriteValue(const PDValue& value, const PDObj& origin);
    void WriteDictionary(std::span<const PDEntry> entries, const PDObj& origin);
    void WriteArray(std::span<const PDValue> elements, const PDObj& origin, bool isEntry);
    void WriteString(std::string_view source, const PDObj& origin);
    [[nodiscard]] bool IsMissing(const PDValue& value) const;

    [[nodiscard]] PDHints CollectHints(std::uint64_t bodyPosition) const;
    [[nodiscard]] PDHints::Group MakeGroup(std::span<const std::uint32_t> numbers,
                                           std::uint64_t bodyPosition) const;
    [[nodiscard]] std::string MakeHintObject(const PDHints& hints);
    [[nodiscard]] std::string MakeEncryptObject();
    [[nodiscard]] std::string MakeLinearizationDictionary(std::uint64_t fileLength,
                                                          std::uint64_t hintPosition, std::size_t hintLength,
                                                          std::uint64_t bodyPosition,
                                                          std::uint64_t tablePosition);
    [[nodiscard]] std::string MakeFirstXRef(std::uint64_t mainXRef);
    [[nodiscard]] std::string MakeMainXRef(std::uint64_t firstXRef) const;
    [[nodiscard]] std::string MakeIdEntry() const;

    PDLInput& m_input;
    const PDSource& m_source; // the bytes of the input
    const PDSecurity* m_security;
    PDFileId m_fileId;
    const bool m_isFresh;
    PDArena m_arena;

    // Output numbers by input number, 0 for objects that aren't written, and positions by output number.
    std::vector<std::uint32_t> m_numbers;
    std::uint32_t m_nextNumber = 1;
    std::uint32_t m_current = 0; // the object that is being written
    std::uint32_t m_dictionaryNumber = 0;
    std::uint32_t m_hintNumber = 0;
    std::uint32_t m_encryptNumber = 0;      // 0 for a plain file
    std::vector<Span> m_spans;              // in the body
    std::vector<std::uint64_t> m_positions; // in the file
    std::vector<std::uint64_t> m_pageLengths;
    PDBuffer m_body;
    PDWriter m_writer;
};

} // namespace PDL
