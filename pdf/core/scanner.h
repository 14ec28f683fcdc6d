// The lowest layer of reading PDF syntax: bytes of a file or an object stream become tokens.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/buffered.h"
#include "pdf/core/version.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace PDF {

enum class TTokenType : std::uint8_t {
    Null = 1,
    False,
    True,
    Integer,
    Real,
    String,
    Name,
    ArrayBegin,
    ArrayEnd,
    DictionaryBegin,
    DictionaryEnd,
    Stream,
    EndStream,
    Reference, // R
    Obj,
    EndObj,
    XRef,
    Trailer,
    StartXRef,
    Unlisted, // a run of regular characters that is no keyword
    End,
    Invalid,
    FreeEntry, // f and n, in the rows of cross-reference tables
    UsedEntry,
};

// How the white space before a token looked. Only kept for files that claim PDF/A.
struct CWhiteSpace {
    bool isOneSpace = false;
    bool isOneEndOfLine = false;
    bool endsWithEndOfLine = false;
};

struct CScannerState {
    TTokenType type = TTokenType::Invalid;
    std::int64_t integer = 0;
    double real = 0;
    std::string text;
    std::int64_t tokenPosition = 0;
    std::int64_t position = 0;
    CWhiteSpace whiteSpace;
};

// Up to here a number's digits fit into 64 bits, and a double shows no more of them.
inline constexpr std::uint64_t kEnoughDigits = 100'000'000'000'000'000;
// For the digits behind its point.
inline constexpr double kPowersOfTen[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8, 1e9,
                                          1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18};

// Reads one token at a time and keeps it until the next GetToken. It never fails: what starts no token comes
// out as Invalid or Unlisted, and the reader decides. Warnings about limits and PDF/A rules go to the
// context, which may be null and must outlive the scanner.
//
// All positions are those of the input.
class CScanner {
public:
    CScanner(BSE::CObjectPtr<BSE::CBufferedInputStream> input, BSE::IErrorContext* context,
             const CVersion& version);
    // Decides what is checked from here on.
    void SetVersion(const CVersion& version);

    // False, with type End, at the end of the input.
    bool GetToken();

    [[nodiscard]] TTokenType GetType() const { return m_type; }
    // Of a real number the digits before its point, for readers of positions.
    [[nodiscard]] std::int64_t GetInteger() const { return m_integer; }
    [[nodiscard]] double GetReal() const { return m_real; }
    // The bytes of a string or a name.
    [[nodiscard]] std::string_view GetText() const { return m_text; }
    // Where the token's first byte stands.
    [[nodiscard]] std::int64_t GetTokenPosition() const { return m_tokenPosition; }
    [[nodiscard]] const CWhiteSpace& GetWhiteSpace() const { return m_whiteSpace; }
    // The line end after the last `stream` was CR LF or LF.
    [[nodiscard]] bool HasStreamEOL() const { return m_hasStreamEOL; }

    // Whether an integer and the keyword R follow the current token, which stays.
    [[nodiscard]] bool IsReferenceAhead();

    // Both leave the input on the first byte of the text and return that position; -1 when there is none.
    std::int64_t FindLiteral(std::string_view text);
    std::int64_t FindLiteralBackward(std::string_view text);
    // Takes a line and all line ends behind it; what is longer than `longest` is dropped.
    bool ReadLine(std::string& line, std::size_t longest);
    // Behind the keyword `stream`: to the first byte of the data.
    std::int64_t SkipStreamEOL();

    [[nodiscard]] std::int64_t GetPos() { return m_input->GetPos(); }
    bool SetPos(std::int64_t position) { return m_input->SetPos(position); }
    bool Rewind() { return m_input->Rewind(); }
    bool SeekToEnd() { return m_input->SetPos(-1); }
    [[nodiscard]] BSE::CBufferedInputStream& GetInput() { return *m_input; }

    void SaveState(CScannerState& state);
    void RestoreState(const CScannerState& state);

private:
    bool SkipWhiteSpace();
    void SkipComment();
    void DoubtEarlier();
    void SkipRegular();
    void ReadNumber();
    void ReadLiteralString();
    [[nodiscard]] bool IsClosedAhead(int depth);
    void ReadHexString();
    void ReadName();
    void ReadKeyword();
    void CheckStringLength();

    BSE::CObjectPtr<BSE::CBufferedInputStream> m_input;
    BSE::IErrorContext* m_context;
    std::size_t m_maxStringLength;
    bool m_isPDFA;

    TTokenType m_type = TTokenType::Invalid;
    CWhiteSpace m_whiteSpace;
    bool m_hasStreamEOL = false;
    std::int64_t m_integer = 0;
    double m_real = 0;
    std::string m_text;
    std::int64_t m_tokenPosition = 0;
    // A string or comment that lost its end runs over all objects behind it. In a damaged file each of them
    // could have one: beyond this length they end where another object begins, and sooner with each that did.
    std::size_t m_doubtedLength = 32768;
    std::int64_t m_lookAhead = std::int64_t{1} << 28; // bytes left to look for the ends of such strings
};

// Looks ahead for as long as it lives, then puts the scanner back where it was.
class CScannerMark {
public:
    explicit CScannerMark(CScanner& scanner) : m_scanner(scanner) { scanner.SaveState(m_state); }
    ~CScannerMark() { m_scanner.RestoreState(m_state); }
    CScannerMark(const CScannerMark&) = delete;
    CScannerMark& operator=(const CScannerMark&) = delete;

private:
    CScanner& m_scanner;
    CScannerState m_state;
};

} // namespace PDF
