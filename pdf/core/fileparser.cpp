/*
 * Reads the framework of a PDF file: header, `startxref`, cross-reference sections, trailers and
 * indirect objects. FindStartXRef yields the place of the newest section, ReadTrailer gets the
 * dictionary there, and ReadXRefSection or ReadXRefStream fills the table, from which
 * ReadIndirectObject later takes the position of an object. The methods share one scanner and move
 * it, so whoever needs the old place must keep a mark or set it again. Positions from Tell go to
 * Seek, those from the scanner's GetPos to its SetPos. Departures from PDF/A are reported through
 * Expect and don't stop the reading.
 */
#include "pdf/core/fileparser.h"

#include "base/errorcodes.h"
#include "common/characters.h"
#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"
#include "pdf/core/securityhandler.h"
#include "pdf/core/streamobject.h"

#include <algorithm>

namespace PDF {
namespace {

// Bounds what IsNumberNear and HasEndBehind skip, so that a long run of blanks can't make each
// object costly.
constexpr int kMostWhiteSpace = 1024;
constexpr std::size_t kMarkerLength = 5; // "%PDF-"
constexpr std::string_view kEndOfFile = "%%EOF";

} // namespace

CFileParser::CFileParser(CFile& file)
    : CParser(file), m_streamEnds(std::make_shared<BSE::CFileWindow>(file.GetStream())) {}

bool CFileParser::IsPDFA() const {
    return GetFile()->GetVersion().IsPDFA();
}

void CFileParser::ReportCode(std::uint32_t code) {
    Report(std::make_unique<BSE::CError>(code));
}

void CFileParser::ReportDamage(std::uint32_t code, std::int64_t position, std::string_view reason) {
    auto error = std::make_unique<BSE::CError>(code);
    error->GetProperties().SetInt64("Offset", position);
    error->GetProperties().SetText("Reason", reason);
    Report(std::move(error));
}

// The condition is evaluated for every file, and only the report depends on PDF/A. Calls such as
// Expect(SkipRowEnd(true), ...) rely on this, since they also move the input.
void CFileParser::Expect(bool isRight, std::uint32_t warning) {
    if (IsPDFA() && !isRight) ReportCode(warning);
}

std::optional<CFileParser::Header> CFileParser::ReadHeader(FileMarker marker) {
    CScanner& scanner = GetScanner();
    if (!scanner.Rewind()) return {};
    Header header;
    // Bytes in front of the marker are accepted. The position is returned because CFile::Open
    // takes it as the offset of the header.
    header.position = scanner.FindLiteral(marker == FileMarker::FDF ? "%FDF-" : "%PDF-");
    std::string line;
    std::optional<CVersion::Number> version;
    if (header.position >= 0 && scanner.ReadLine(line, 256)) {
        const std::size_t number = line.find_first_not_of(' ', kMarkerLength); // "%PDF- 1.4" occurs
        if (number != line.npos) version = CVersion::ParseNumber(std::string_view(line).substr(number));
    }
    if (!version) {
        ReportCode(PDF_E_HEADER);
        return {};
    }
    header.version = *version;
    // Where char is signed, a byte like 0xE2 is negative, and without the cast it would count as
    // less than 128.
    const auto isBinary = [](char byte) { return static_cast<unsigned char>(byte) >= 128; };
    // Only the line right behind the header counts, and it needs four high bytes after the percent
    // sign. Its absence doesn't make the header invalid.
    header.hasBinaryComment = scanner.ReadLine(line, 256) && line.size() >= 5 && line[0] == '%' &&
                              std::all_of(line.begin() + 1, line.begin() + 5, isBinary);
    return header;
}

std::optional<CFileParser::StartXRef> CFileParser::FindStartXRef() {
    CScanner& scanner = GetScanner();
    if (!scanner.SeekToEnd()) return {};
    const std::int64_t end = scanner.GetPos();
    const std::int64_t marker = scanner.FindLiteralBackward(kEndOfFile);
    // In PDF/A nothing may follow the marker but its line end, so reading this one line has to
    // arrive at the end of the input.
    if (marker >= 0 && IsPDFA()) {
        std::string line;
        scanner.ReadLine(line, 20);
        Expect(scanner.GetPos() == end, PDF_W_EOFDATA);
    }
    const auto last = ReadStartXRef(end);
    // Either the marker is missing, or the file stops between `startxref` and its marker. Both are
    // reported, and the position is used all the same.
    if (marker < 0 || (last && last->begin > marker)) ReportCode(PDF_E_EOF);
    // The older position is taken only if it leads somewhere and no update lies between the two.
    // Otherwise the last one is returned although it leads nowhere, so callers still have to check
    // what they find there.
    if (last && !HasObjectOrSection(last->section)) {
        // A longer file that stood here before may have left it. A linearized one has another, which says 0.
        auto older = ReadStartXRef(last->begin);
        if (older && older->section == 0) older = ReadStartXRef(older->begin);
        if (older && HasObjectOrSection(older->section) && !HasUpdateBetween(*older, *last)) return older;
    }
    if (!last) ReportCode(PDF_E_STARTXREF);
    return last;
}

// The last one in front of a position in the input.
std::optional<CFileParser::StartXRef> CFileParser::ReadStartXRef(std::int64_t before) {
    // Handing in the `begin` of one result finds the one in front of it, which is how
    // FindStartXRef steps back through the file. A negative number counts as none.
    CScanner& scanner = GetScanner();
    const std::int64_t begin = scanner.SetPos(before) ? scanner.FindLiteralBackward("startxref") : -1;
    if (begin >= 0 && scanner.GetToken() && scanner.GetType() == TTokenType::StartXRef &&
        scanner.GetToken() &&
        (scanner.GetType() == TTokenType::Integer || scanner.GetType() == TTokenType::Real) &&
        scanner.GetInteger() >= 0)
        return StartXRef{scanner.GetInteger(), begin, scanner.GetPos()};
    return {};
}

bool CFileParser::HasObjectOrSection(std::int64_t position) {
    // A mere probe: with isKnown false ReadObjectHeader reports nothing and accepts any object
    // number, and the id is thrown away. The input is left wherever the probe ended.
    CObjectId id;
    if (!Seek(position) || !GetScanner().GetToken()) return false;
    return GetScanner().GetType() == TTokenType::XRef || ReadObjectHeader(position, false, id);
}

bool CFileParser::HasUpdateBehind(std::int64_t position) {
    CScanner& scanner = GetScanner();
    const std::int64_t marker = scanner.SetPos(position) ? scanner.FindLiteral(kEndOfFile) : -1;
    // Here the scanner's position has to be turned into one for Seek, hence Tell.
    return marker >= 0 && scanner.SetPos(marker + static_cast<std::int64_t>(kEndOfFile.size())) &&
           HasObjectOrSection(Tell());
}

// An update begins with an object or, behind foreign words, refers to an older section in its trailer; a
// whole file has a header. What is left of a linearized file has neither: its last section is its oldest.
bool CFileParser::HasUpdateBetween(const StartXRef& older, const StartXRef& last) {
    if (HasUpdateBehind(older.end)) return true;
    CScanner& scanner = GetScanner();
    const auto find = [&](std::string_view text) {
        return scanner.SetPos(last.begin) ? scanner.FindLiteralBackward(text) : -1;
    };
    // A header behind the older `startxref` means that a whole file was written there.
    if (find("%PDF-") > older.end) return true;
    // The order matters: the search for "/Prev" comes last because it leaves the scanner on that
    // name, from where the tokens are read on. The name must stand behind the last " obj", or it
    // would belong to an object and not to a trailer.
    const std::int64_t object = find(" obj");
    if (find("/Prev") < std::max(older.end, object) || !scanner.GetToken()) return false;
    const auto isInteger = [&] { return scanner.GetToken() && scanner.GetType() == TTokenType::Integer; };
    // "/Prev 4711 >>" has one integer and counts as an update. "/Prev 12 0 R" has two and doesn't.
    return isInteger() && !isInteger(); // that of an outline is a reference
}

bool CFileParser::ReadXRefSection(std::int64_t position, CXRefTable& table) {
    if (!Seek(position)) return false;
    CScanner& scanner = GetScanner();
    BSE::CBufferedInputStream& input = scanner.GetInput();
    scanner.GetToken();
    // A number here is the beginning of an object, possibly a cross-reference stream, which is the
    // business of ReadXRefStream. That is no damage, so nothing is reported.
    if (scanner.GetType() == TTokenType::Integer) return false;
    if (scanner.GetType() != TTokenType::XRef) {
        ReportDamage(PDF_E_XREF, position, "no section there");
        return false;
    }
    // PDF/A wants exactly one line end behind `xref`, and CR with LF counts as one. For other
    // files the loop below skips whatever white space there is.
    if (IsPDFA()) {
        const int byte = input.PeekByte();
        Expect(common::IsEndOfLine(byte), PDF_W_XREFEOL);
        if (common::IsEndOfLine(byte)) input.ReadByte();
        if (byte == '\r' && input.PeekByte() == '\n') input.ReadByte();
        Expect(!common::IsWhiteSpace(input.PeekByte()), PDF_W_XREFEOL);
    }
    while (common::IsWhiteSpace(input.PeekByte())) input.ReadByte();
    if (input.PeekByte() < 0) {
        ReportDamage(PDF_E_XREF, position, "the file ends before the rows");
        return false;
    }
    // The fast reader may give up in the middle of the rows. The reader of tokens then starts
    // again from here and goes over the rows that were already entered.
    const std::int64_t rows = scanner.GetPos();
    if (ReadXRefTableFast(position, table)) return true;
    return scanner.SetPos(rows) && ReadXRefTable(position, table);
}

// Rows of exactly 20 bytes (ISO 32000-1, 7.5.4), with any separators. What is looser is left to the reader of
// tokens.
bool CFileParser::ReadXRefTableFast(std::int64_t section, CXRefTable& table) {
    BSE::CBufferedInputStream& input = GetScanner().GetInput();
    const auto giveUp = [&] {
        ReportCode(PDF_W_CORRUPT);
        return false;
    };
    while (common::IsDigit(input.PeekByte())) {
        const auto first = ReadDigits(0);
        Expect(input.PeekByte() == ' ', PDF_W_XREFSPACE);
        input.ReadByte();
        const auto count = ReadDigits(0);
        if (!first || !count) return giveUp();
        Expect(SkipRowEnd(true), PDF_W_XREFSEP);
        // Done before any row is entered, because it can shift the numbers of the whole subsection
        // by one.
        const std::int64_t firstNumber = GetTrueFirst(*first, *count);
        for (std::int64_t i = 0; i < *count; ++i) {
            // Without the limit a huge number would wrap round in the cast to 32 bits and could
            // hit the entry of a real object.
            const auto number = static_cast<std::uint32_t>(
                std::min<std::int64_t>(firstNumber + i, CXRefTable::kLargestNumber + 1));
            if (!ReadRowFast(number, section, table)) return giveUp();
        }
    }
    CScanner& scanner = GetScanner();
    // Only the keyword `trailer` proves that the counts were right. If a subsection has more rows
    // than it announces, they are taken for the header of another one, and reading ends up here or
    // in a failed row.
    if (!scanner.GetToken() || scanner.GetType() != TTokenType::Trailer) return giveUp();
    return true;
}

bool CFileParser::ReadRowFast(std::uint32_t number, std::int64_t section, CXRefTable& table) {
    BSE::CBufferedInputStream& input = GetScanner().GetInput();
    // Takes a row like "0000004711 00000 n" apart by its fixed widths. Between the columns any
    // single byte passes, though PDF/A hears of it when it isn't a space.
    const auto position = ReadDigits(10);
    if (!position) return false;
    Expect(input.PeekByte() == ' ', PDF_W_XREFSEP);
    input.ReadByte();
    const auto generation = ReadDigits(5);
    if (!generation) return false;
    Expect(input.PeekByte() == ' ', PDF_W_XREFSEP);
    input.ReadByte();
    const int type = input.ReadByte();
    if (type == 'f') {
        // A free entry has no offset, so it carries the position of its section.
        // CFile::ApplySections compares that to see whether this very section declared the object
        // free.
        table.SetFreeEntry(number, static_cast<std::uint32_t>(*generation), section);
    } else if (type == 'n') {
        table.SetEntry(number, static_cast<std::uint32_t>(*generation), *position, section);
    } else {
        ReportDamage(PDF_E_XREF, Tell(), "a row is neither used nor free");
        return false;
    }
    Expect(SkipRowEnd(false), PDF_W_XREFSEP);
    return true;
}

// Some producers begin the only section with "1 7" although its first row is that of object 0. A real
// deletion of object 1 looks the same: the first object that the rows lead to tells.
std::int64_t CFileParser::GetTrueFirst(std::int64_t first, std::int64_t count) {
    // For rows under "1 7" that begin with "0000000000 65535 f", the second row has i = 1. If it
    // leads to "1 0 obj", the rows really start at 0; if it leads to "2 0 obj", 1 is right.
    if (first != 1) return first;
    CScanner& scanner = GetScanner();
    // The rows are only looked at here. The mark brings the scanner back to the first of them,
    // from where the caller reads them.
    const CScannerMark mark(scanner);
    bool startsWithHead = false;
    for (std::int64_t i = 0; i < count; ++i) {
        scanner.GetToken();
        const std::int64_t position = scanner.GetInteger();
        scanner.GetToken();
        const std::int64_t generation = scanner.GetInteger();
        scanner.GetToken();
        const bool isFree = scanner.GetType() == TTokenType::FreeEntry;
        if (i == 0) startsWithHead = isFree && position == 0 && generation == 65535;
        if (isFree) continue;
        // Seek leaves the rows for the object itself. That does no harm, because the loop returns
        // right after the first used row.
        const bool isObject = scanner.GetType() == TTokenType::UsedEntry && Seek(position) &&
                              scanner.GetToken() && scanner.GetType() == TTokenType::Integer;
        const std::int64_t number = isObject ? scanner.GetInteger() : -1;
        if (startsWithHead && number == i) return 0;
        // The object there has neither number that would fit, or there is none, in which case -1
        // differs from every expected number.
        m_hasMisnumberedRows |= number != first + i;
        return first;
    }
    return first;
}

// As many digits as asked for, or all there are for 0.
std::optional<std::int64_t> CFileParser::ReadDigits(int count) {
    // The limit leaves room for callers to add two such values, as in `firstNumber + i`, without
    // overflowing 64 bits.
    constexpr std::int64_t most = std::int64_t{1} << 58;
    BSE::CBufferedInputStream& input = GetScanner().GetInput();
    if (!common::IsDigit(input.PeekByte())) return {};
    std::int64_t value = 0;
    for (int read = 0; count == 0 ? common::IsDigit(input.PeekByte()) : read < count; ++read) {
        // Tested before multiplying, so the value can't overflow. With a fixed count a shorter run
        // of digits fails too: "123 " is nothing for a count of 10. The digits read so far are
        // gone then, and the caller has to go back itself.
        if (!common::IsDigit(input.PeekByte()) || value > most / 10) return {};
        value = value * 10 + input.ReadByte() - '0';
    }
    return value;
}

// Up to and including the first end of line. Tells whether it is as PDF/A has it.
bool CFileParser::SkipRowEnd(bool isHeader) {
    BSE::CBufferedInputStream& input = GetScanner().GetInput();
    int skipped = 0;
    bool hasEnd = false;
    // Stops behind the first line end, so blank lines are not swallowed with it.
    while (!hasEnd && common::IsWhiteSpace(input.PeekByte())) {
        const int byte = input.ReadByte();
        ++skipped;
        hasEnd = common::IsEndOfLine(byte);
        if (byte == '\r' && input.PeekByte() == '\n') {
            input.ReadByte();
            ++skipped;
        }
    }
    // The line end of a row has two bytes: a space with CR or LF, or CR with LF. A space followed
    // by CR and LF makes three and is wrong for a row, but not for the header of a subsection.
    return hasEnd && (isHeader || skipped == 2);
}

bool CFileParser::ReadXRefTable(std::int64_t section, CXRefTable& table) {
    CScanner& scanner = GetScanner();
    const auto readInteger = [&](std::int64_t& value) {
        scanner.GetToken();
        value = scanner.GetInteger();
        return scanner.GetType() == TTokenType::Integer;
    };
    while (true) {
        std::int64_t first = 0;
        std::int64_t count = 0;
        // The rows are complete when `trailer` stands where the next subsection would begin. Any
        // other token there makes the section unreadable.
        if (!readInteger(first)) return scanner.GetType() == TTokenType::Trailer;
        if (!readInteger(count) || first < 0) return false;
        first = GetTrueFirst(first, count);
        for (std::int64_t i = 0; i < count; ++i) {
            std::int64_t position = 0;
            std::int64_t generation = 0;
            if (!readInteger(position) && scanner.GetType() != TTokenType::Real) break;
            if (!readInteger(generation)) break;
            scanner.GetToken();
            const TTokenType type = scanner.GetType();
            if (type != TTokenType::FreeEntry && type != TTokenType::UsedEntry) {
                ReportDamage(PDF_E_XREF, Tell(), "a row is neither used nor free");
                return false;
            }
            // The row has been read by now, so skipping it keeps the rows that follow in step. The
            // test must come before the cast, which would cut the number.
            if (first + i > CXRefTable::kLargestNumber) continue;
            const auto number = static_cast<std::uint32_t>(first + i);
            if (type == TTokenType::FreeEntry)
                table.SetFreeEntry(number, static_cast<std::uint32_t>(generation), section);
            else if (position >= 0)
                table.SetEntry(number, static_cast<std::uint32_t>(generation), position, section);
        }
    }
}

bool CFileParser::ReadXRefStream(const CObjectPtr& stream, std::int64_t position, CXRefTable& table) {
    // PDF/A-1 doesn't allow cross-reference streams. It is reported, and the stream is read
    // nevertheless.
    if (GetFile()->GetVersion().GetPart() == 1)
        GetFile()->Report(std::make_unique<BSE::CError>(PDF_E_XREFSTREAM));
    return table.ReadXRefStream(stream, position);
}

CFileParser::Trailer CFileParser::ReadTrailer(std::int64_t position) {
    if (!Seek(position)) return {};
    CScanner& scanner = GetScanner();
    scanner.GetToken();
    // An object at this place should be a cross-reference stream, whose dictionary is also the
    // trailer. If it is something else, the dictionary stays empty while isStream is set, so
    // callers must test both.
    if (scanner.GetType() == TTokenType::Integer || scanner.GetType() == TTokenType::Real) {
        CObjectPtr stream = ReadIndirectObjectAt(position);
        return {stream.IsStream() ? stream : CObjectPtr(), true};
    }
    if (scanner.GetType() != TTokenType::XRef) return {};
    // Jumps over the rows without reading them, so damaged rows don't hide the trailer.
    if (scanner.FindLiteral("trailer") < 0) return {};
    return {ReadTrailerDictionary(), false};
}

CObjectPtr CFileParser::ReadTrailerDictionary() {
    CScanner& scanner = GetScanner();
    // Works whether the input stands in front of the keyword, as after the search in ReadTrailer,
    // or already behind it.
    scanner.GetToken();
    if (scanner.GetType() == TTokenType::Trailer) scanner.GetToken();
    return ParseDictionary();
}

bool CFileParser::ReadIndirectObject(CIndirectObject& object) {
    // Reading a value can lead to another object, for example an indirect Length. Each call
    // therefore puts back the number that it found.
    const std::uint32_t outer = SetObjectNumber(object.GetId().number);
    // A copy, since ReadObjectHeader replaces it with the id in the header. If the table says 12 0
    // and the header 12 1, the value is read under 12 1.
    CObjectId id = object.GetId();
    const bool isFound = ReadObjectHeader(GetFile()->GetParts().table.GetPosition(id.number), true, id);
    if (isFound) ReadValue(object, id, true);
    SetObjectNumber(outer);
    return isFound;
}

// The object doesn't enter the file's table: an older section may give its number to another one. The lock
// keeps the value although nobody could read it again.
CObjectPtr CFileParser::ReadIndirectObjectAt(std::int64_t position) {
    CObjectId id;
    if (!Seek(position) || !MoveBackToNumber()) return {};
    // Taken after moving back, so that the header is read from the first digit of the number.
    const std::int64_t start = Tell();
    if (!ReadObjectHeader(start, false, id)) return {};
    const std::uint32_t outer = SetObjectNumber(id.number);
    const auto object = BSE::MakeObject<CIndirectObject>(id, GetFile(), false);
    ReadValue(*object, id, false);
    object->Lock();
    SetObjectNumber(outer);
    return CObjectPtr(object.Get());
}

// Positions that point into the object's number are common.
bool CFileParser::MoveBackToNumber() {
    CScanner& scanner = GetScanner();
    const std::int64_t position = scanner.GetPos();
    // If the position is that of the 3 in "123 0 obj", two digits stand before it and the scanner
    // moves back by two. Where no digit stands there, it stays.
    if (!common::IsDigit(scanner.GetInput().PeekByte())) return true;
    unsigned char before[9];
    // Looks back over at most nine bytes, and not beyond the beginning of the input.
    const std::int64_t count = std::min<std::int64_t>(position, sizeof before);
    if (!scanner.SetPos(position - count)) return false;
    scanner.GetInput().ReadAll(before, static_cast<std::uint64_t>(count));
    std::int64_t digits = 0;
    while (digits < count && common::IsDigit(before[count - 1 - digits])) ++digits;
    return scanner.SetPos(position - digits);
}

// A damaged table can send every object to the same place: what lies there must not be read at length.
bool CFileParser::IsNumberNear() {
    // Moves the input, so ReadObjectHeader seeks again afterwards. A plus sign is let through
    // because a number may begin with one.
    BSE::CBufferedInputStream& input = GetScanner().GetInput();
    for (int i = 0; i < kMostWhiteSpace && common::IsWhiteSpace(input.PeekByte()); ++i) input.ReadByte();
    return common::IsDigit(input.PeekByte()) || input.PeekByte() == '+';
}

// A generation that differs from the table's is only reported: the object is there all the same. Strings are
// encrypted under the one in the header.
bool CFileParser::ReadObjectHeader(std::int64_t position, bool isKnown, CObjectId& id) {
    // With isKnown, `id` says which object is expected and failures are reported. Without it any
    // object will do and failures are silent, which lets other methods probe a place. On success
    // `id` holds what the header says and the scanner stands behind `obj`.
    CScanner& scanner = GetScanner();
    const bool isChecked = IsPDFA() && isKnown;
    const auto fail = [&](std::uint32_t code) {
        if (isKnown) ReportCode(code);
        return false;
    };
    if (!Seek(position)) return false;
    if (isKnown && !(IsNumberNear() && Seek(position))) return fail(PDF_E_OBJNO);
    if (isChecked && position > 0) {
        Seek(position - 1);
        const int before = scanner.GetInput().ReadByte();
        const bool isRight = common::IsWhiteSpace(before) && common::IsDigit(scanner.GetInput().PeekByte());
        Expect(isRight, PDF_W_XREFOFF);
        // Starting one byte early lets the scanner see the white space in front of the number,
        // which the check for a line end below looks at. If the position is not exact, reading
        // starts at the position itself.
        Seek(isRight ? position - 1 : position);
    }
    scanner.GetToken();
    if (scanner.GetType() != TTokenType::Integer) return fail(PDF_E_OBJNO);
    if (isChecked) Expect(scanner.GetWhiteSpace().endsWithEndOfLine, PDF_W_EOLOBJNUM);
    const std::int64_t number = scanner.GetInteger();
    scanner.GetToken();
    if (scanner.GetType() != TTokenType::Integer) return fail(PDF_E_GENNO);
    if (isChecked) Expect(scanner.GetWhiteSpace().isOneSpace, PDF_W_NUMSPACEGEN);
    const std::int64_t generation = scanner.GetInteger();
    scanner.GetToken();
    if (scanner.GetType() != TTokenType::Obj) return fail(PDF_E_OBJ);
    if (isKnown && (number != id.number || generation != id.generation)) {
        auto error = std::make_unique<BSE::CError>(PDF_E_IDENTITY);
        error->GetProperties().SetInt("n1", static_cast<std::int32_t>(number));
        error->GetProperties().SetInt("n2", static_cast<std::int32_t>(id.number));
        Report(std::move(error));
        // Another object's value must not be taken for this one, whereas a different generation
        // passes.
        if (number != id.number) return false;
    }
    if (isChecked) {
        Expect(scanner.GetWhiteSpace().isOneSpace, PDF_W_GENSPACEOBJ);
        Expect(common::IsEndOfLine(scanner.GetInput().PeekByte()), PDF_W_OBJEOL);
    }
    id = {static_cast<std::uint32_t>(number), static_cast<std::uint32_t>(generation)};
    return number >= 0;
}

void CFileParser::ReadValue(CIndirectObject& object, CObjectId id, bool isKnown) {
    CScanner& scanner = GetScanner();
    const bool isChecked = IsPDFA() && isKnown;
    const std::int64_t start = scanner.GetPos();
    // The encryption dictionary has to be readable before there is a key, so its strings are taken
    // as they stand, under an empty id.
    const bool isPlain = id.number == GetFile()->GetEncrypt().GetObjNumber();
    KeepLostReferences(isPlain); // what says that something is encrypted must not go unnoticed
    scanner.GetToken();
    CObjectPtr value = ParseObject(isPlain ? CObjectId() : id);
    KeepLostReferences(false);
    // That it is a cross-reference stream shows only once its dictionary has been parsed, and by
    // then its strings were treated as encrypted. So it is parsed a second time without an id,
    // which ends at `stream` again.
    if (!isPlain && scanner.GetType() == TTokenType::Stream && IsCrossReference(value)) {
        scanner.SetPos(start); // these are never encrypted
        scanner.GetToken();
        value = ParseObject();
    }
    if (!value) ReportNull(id.number);

    CObjectPtr stream;
    if (scanner.GetType() == TTokenType::Stream) stream = ReadStream(id, value, isKnown);
    // ReadStream has moved on to the token behind `endstream`, so this test serves objects with
    // and without a stream. If `endobj` is missing, the value is kept.
    if (scanner.GetType() != TTokenType::EndObj) {
        ReportCode(PDF_E_ENDOBJ);
    } else if (isChecked) {
        Expect(scanner.GetWhiteSpace().endsWithEndOfLine, PDF_W_EOLENDOBJ);
        Expect(common::IsEndOfLine(scanner.GetInput().PeekByte()), PDF_W_ENDOBJEOL);
    }
    object.SetLoaded(value, stream);
}

// Following the references in the dictionary moves the input.
bool CFileParser::IsCrossReference(const CObjectPtr& dictionary) {
    // Without a security handler nothing is decrypted, and the second parsing in ReadValue would
    // change nothing.
    if (!GetFile()->GetSecurityHandler()) return false;
    const CScannerMark mark(GetScanner());
    return GetStreamKind(dictionary) == StreamKind::CrossReference;
}

// Behind the keyword `stream`. Ends on the token behind `endstream`.
CObjectPtr CFileParser::ReadStream(CObjectId id, const CObjectPtr& dictionary, bool isKnown) {
    CScanner& scanner = GetScanner();
    const bool isChecked = IsPDFA() && isKnown;
    const std::int64_t start = scanner.SkipStreamEOL();
    if (isChecked) Expect(scanner.HasStreamEOL(), PDF_W_STREAMEOL);

    // Reading an indirect Length moves the input.
    std::int64_t length = dictionary["Length"].GetInteger64(-1);
    // The stated length is believed only if `endstream` follows it. A missing Length gives -1 and
    // fails as well.
    if (!HasEndBehind(start, length)) {
        if (isKnown) ReportCode(PDF_E_LENGTH);
        length = m_streamEnds.FindLength(start, length);
        // The dictionary gets the length that was found, so that it agrees with the stream object
        // made below.
        if (dictionary) dictionary.AddEntry("Length", Make<CIntegerObject>(length));
    }
    CObjectPtr stream = Make<CEmbeddedStreamObject>(GetFile()->GetParts().source, id,
                                                    GetStreamKind(dictionary), start, length);
    scanner.SetPos(start + length);
    scanner.GetToken();
    if (scanner.GetType() != TTokenType::EndStream) {
        // The stream is kept. The scanner stays on the token found instead, which ReadValue then
        // compares with `endobj`.
        ReportCode(PDF_E_ENDSTREAM);
        return stream;
    }
    if (isChecked) {
        Expect(scanner.GetWhiteSpace().endsWithEndOfLine, PDF_W_EOLENDSTREAM);
        const bool isExternal = dictionary["F"] || dictionary["FFilter"] || dictionary["FDecodeParms"];
        Expect(!isExternal, PDF_W_EXTSTM);
    }
    scanner.GetToken();
    return stream;
}

// Looks at the bytes: a token read at a wrong place could be a string that runs to the end of the file.
bool CFileParser::HasEndBehind(std::int64_t start, std::int64_t length) {
    BSE::CBufferedInputStream& input = GetScanner().GetInput();
    // The length is compared with what is left of the input, because adding a huge Length to
    // `start` first could overflow. The negative case is excluded before that.
    if (length < 0 || length > GetFile()->GetParts().inputLength - start || !input.SetPos(start + length))
        return false;
    for (int i = 0; i < kMostWhiteSpace && common::IsWhiteSpace(input.PeekByte()); ++i) input.ReadByte();
    // Reads byte by byte and stops at the first difference, which the end of the input is too.
    for (const char character : std::string_view("endstream"))
        if (input.ReadByte() != character) return false;
    return true;
}

} // namespace PDF
