// Tokens of PostScript text: Type 1 fonts, CMaps, calculator functions.
#pragma once

#include "base/streams/buffered.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace PS {

enum class TTokenType {
    Integer,
    Real,
    String,         // literal, hexadecimal or ASCII base-85
    Name,           // with a solidus
    Operator,       // an executable name that PostScript defines
    ExecutableName, // any other
    ArrayBegin,
    ArrayEnd,
    ProcedureBegin,
    ProcedureEnd,
    DictionaryBegin,
    DictionaryEnd,
    Invalid, // a damaged string or a stray bracket
    End,
};

// Reads one token at a time and keeps it until the next NextToken. Interprets nothing. Damaged text gives an
// Invalid token, and scanning goes on behind it.
class CScanner {
public:
    static constexpr std::size_t kLongestString = 65535; // what is longer is cut
    static constexpr std::size_t kLongestName = 127;

    // CMaps in PDF files escape bytes of names as PDF does. In fonts a number sign is a plain character.
    enum class Names { Escaped, Plain };

    explicit CScanner(BSE::CByteStreamPtr input, Names names = Names::Escaped);

    // False, with the type End, at the end of the input.
    bool NextToken();

    [[nodiscard]] TTokenType GetType() const { return m_type; }
    // The integer part of a real.
    [[nodiscard]] std::int32_t GetInteger() const { return m_integer; }
    [[nodiscard]] double GetReal() const { return m_real; }
    // The bytes of a string; names and numbers as they are spelt, without the solidus.
    [[nodiscard]] std::string_view GetText() const { return m_text; }

    bool Rewind();
    // Binary data in the middle of the program, behind one separator. Fewer bytes when the input ends.
    [[nodiscard]] std::string ReadBinary(std::size_t count);

private:
    void SkipComment();
    void ReadLiteralString();
    void ReadHexString();
    void ReadBase85String();
    void ReadName();
    void ReadRegular();
    void ReadNumber();
    [[nodiscard]] bool ParseNumber(std::string_view text);
    void Append(int byte, std::size_t longest);

    BSE::CObjectPtr<BSE::CBufferedInputStream> m_input;
    Names m_names;
    TTokenType m_type = TTokenType::Invalid;
    std::int32_t m_integer = 0;
    double m_real = 0;
    std::string m_text;
};

} // namespace PS
