// Builds objects from tokens, for files, object streams and content streams alike.
#pragma once

#include "base/errorcontext.h"
#include "pdf/core/indirect.h"
#include "pdf/core/object.h"
#include "pdf/core/scanner.h"

#include <memory>
#include <vector>

namespace PDF {

class CFile;

// All Parse operations share one rule: the scanner's current token is the first one of the value; afterwards
// it is the first one behind it. An empty result stands for null and for a token that starts no value.
//
// Lenient where files are often damaged: a container without its end closes at the first token that can't
// continue it, stray words in a file's objects are passed over, and what nests deeper than anybody writes is
// skipped.
//
// Errors gain the number of the object being read and go on to the file.
class CParser : public BSE::CBasicErrorContext {
public:
    // Over the file's own stream: positions count from the file's header.
    explicit CParser(CFile& file);
    // Over an object stream or a content stream; the latter may have no file, and then no references.
    CParser(CFile* file, BSE::CObjectPtr<BSE::CBufferedInputStream> input);

    bool Seek(std::int64_t position);
    [[nodiscard]] std::int64_t Tell();

    // Strings are decrypted as those of `owner`; without one they are taken as they stand (trailers,
    // compressed objects, content streams).
    [[nodiscard]] CObjectPtr ParseObject(CObjectId owner = {});
    [[nodiscard]] CObjectPtr ParseArray(CObjectId owner = {});
    [[nodiscard]] CObjectPtr ParseDictionary(CObjectId owner = {});
    // The current integer must be followed by a generation and R.
    [[nodiscard]] CObjectPtr ParseReference();

    // The value of an object in an object stream, over which this parser stands. False when there is none.
    bool ReadCompressedObject(CIndirectObject& object, std::int64_t offset);

    void AddContext(BSE::IError& error) override;

    [[nodiscard]] CScanner& GetScanner() { return *m_scanner; }
    [[nodiscard]] CFile* GetFile() const { return m_file; }
    // The object that errors are reported for; returns the one before, to be put back after a nested read.
    std::uint32_t SetObjectNumber(std::uint32_t number) { return std::exchange(m_objectNumber, number); }

protected:
    // References to objects that the file doesn't have are dropped, or read as empty names where it matters
    // that something was said.
    void KeepLostReferences(bool keep) { m_keepsLostReferences = keep; }
    // Tells hosts that want everything that an object has no value.
    void ReportNull(std::uint32_t number);

private:
    [[nodiscard]] CObjectPtr ParseString(CObjectId owner);
    bool ParseElements(CObjectId owner);
    [[nodiscard]] bool IsAtKey(CObjectId owner);
    void SkipContainer();
    void CheckNameEncoding(std::string_view name);
    [[nodiscard]] bool LimitsContainers() const;

    CFile* m_file;
    std::unique_ptr<CScanner> m_scanner;
    std::uint32_t m_objectNumber = 0;
    std::vector<CObjectRef> m_elements; // of all arrays that aren't complete yet
    int m_depth = 0;
    int m_openArrays = 0;
    bool m_countsFromHeader;
    bool m_keepsLostReferences = false;
};

} // namespace PDF
