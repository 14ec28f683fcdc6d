// Reads the skeleton of a PDF file: header, cross-reference sections, trailers, indirect objects.
#pragma once

#include "base/streams/literalsearch.h"
#include "pdf/core/parser.h"
#include "pdf/core/xref.h"

#include <optional>

namespace PDF {

enum class FileMarker;

// Tolerates what real files get wrong: bytes before the header, a wrong Length, missing end keywords, loose
// rows. What can't be read is reported; the file then looks for its objects itself.
//
// While the file's version claims PDF/A, each breach of its syntax rules gets a warning.
//
// All positions count from the header.
class CFileParser : public CParser {
public:
    struct Header {
        std::int64_t position = 0; // in the input
        CVersion::Number version{1, 4};
        bool hasBinaryComment = true;
    };
    struct StartXRef {
        std::int64_t section = 0; // where it leads
        std::int64_t begin = 0;   // its own place in the input
        std::int64_t end = 0;
    };
    struct Trailer {
        CObjectPtr dictionary; // of a cross-reference stream the stream object
        bool isStream = false;
    };

    explicit CFileParser(CFile& file);

    [[nodiscard]] std::optional<Header> ReadHeader(FileMarker marker);
    // The last one that the file's writer meant.
    [[nodiscard]] std::optional<StartXRef> FindStartXRef();
    // Whether one begins right behind the end-of-file marker that follows a position in the input. What
    // longer files have left begins anywhere.
    [[nodiscard]] bool HasUpdateBehind(std::int64_t position);
    // A classic section. False, without a report, when a cross-reference stream stands there.
    bool ReadXRefSection(std::int64_t position, CXRefTable& table);
    bool ReadXRefStream(const CObjectPtr& stream, std::int64_t position, CXRefTable& table);
    // A classic section that begins at 1 had rows that lead to objects of other numbers.
    [[nodiscard]] bool HasMisnumberedRows() const { return m_hasMisnumberedRows; }
    // Leaves the input behind the trailer.
    [[nodiscard]] Trailer ReadTrailer(std::int64_t position);
    // At a `trailer` or at the dictionary itself.
    [[nodiscard]] CObjectPtr ReadTrailerDictionary();

    // Fills a known object from its place. False, with a report, when another object stands there, or none.
    bool ReadIndirectObject(CIndirectObject& object);
    // Whatever object stands at the position; empty when none does.
    [[nodiscard]] CObjectPtr ReadIndirectObjectAt(std::int64_t position);

    void ReportDamage(std::uint32_t code, std::int64_t position, std::string_view reason);

private:
    [[nodiscard]] std::optional<StartXRef> ReadStartXRef(std::int64_t before);
    [[nodiscard]] bool HasObjectOrSection(std::int64_t position);
    [[nodiscard]] bool HasUpdateBetween(const StartXRef& older, const StartXRef& last);
    bool ReadXRefTableFast(std::int64_t section, CXRefTable& table);
    bool ReadXRefTable(std::int64_t section, CXRefTable& table);
    std::int64_t GetTrueFirst(std::int64_t first, std::int64_t count);
    bool ReadRowFast(std::uint32_t number, std::int64_t section, CXRefTable& table);
    std::optional<std::int64_t> ReadDigits(int count);
    bool SkipRowEnd(bool isHeader);

    bool ReadObjectHeader(std::int64_t position, bool isKnown, CObjectId& id);
    void ReadValue(CIndirectObject& object, CObjectId id, bool isKnown);
    [[nodiscard]] bool IsCrossReference(const CObjectPtr& dictionary);
    [[nodiscard]] CObjectPtr ReadStream(CObjectId id, const CObjectPtr& dictionary, bool isKnown);
    [[nodiscard]] bool HasEndBehind(std::int64_t start, std::int64_t length);
    bool MoveBackToNumber();
    bool IsNumberNear();
    [[nodiscard]] bool IsPDFA() const;
    void Expect(bool isRight, std::uint32_t warning);
    void ReportCode(std::uint32_t code);

    bool m_hasMisnumberedRows = false;
    BSE::CStreamEndSearch m_streamEnds;
};

} // namespace PDF
