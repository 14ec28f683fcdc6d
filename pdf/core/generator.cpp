/*
 * Turns PDF objects into the bytes of a file and records where each one landed.
 * WriteIndirectObject follows the references below an object and passes each changed one to
 * WriteAlone, after those that it refers to. WriteAlone sends a value through WriteObject or a
 * stream through WriteStream, then gives the object a content that reads its data back from the
 * output. Strings and data are encrypted on the way, under the id of the object around them.
 * Errors gather in the failed state of the one buffered output. Without a file, values can be
 * written but no indirect objects.
 */
#include "pdf/core/generator.h"

#include "base/encoding.h"
#include "base/format.h"
#include "base/numbertext.h"
#include "base/streams/memory.h"
#include "common/hexdigit.h"
#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"
#include "pdf/core/securityhandler.h"
#include "pdf/core/streamobject.h"
#include "pdf/core/xref.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <vector>

namespace PDF {
namespace {

// Each UTF-16 unit gives one byte. What the encoding lacks becomes a bullet, so a character made
// of a surrogate pair leaves two of them.
std::string ToWinAnsi(std::u16string_view text) {
    constexpr char bullet = '\x95';
    std::string bytes;
    for (const char16_t unit : text) {
        const int code = BSE::kWinAnsiEncoding.FindCode(unit);
        bytes += code < 0 ? bullet : static_cast<char>(code);
    }
    return bytes;
}

constexpr BSE::FormatDialect kPdfFormat{"cCdixXeEfgGsS", true, "(null)", &ToWinAnsi};

// The letter that stands for a byte behind a backslash, or 0.
char GetEscape(unsigned char byte) {
    switch (byte) {
    case '\b':
        return 'b';
    case '\t':
        return 't';
    case '\n':
        return 'n';
    case '\f':
        return 'f';
    case '\r':
        return 'r';
    // Parentheses are escaped even where they are balanced, so nobody has to count their nesting.
    case '(':
    case ')':
    case '\\':
        return static_cast<char>(byte);
    default:
        return 0;
    }
}

bool IsPrintable(unsigned char byte) {
    return byte >= 0x20 && byte < 0x7F;
}

// Looks for indirect objects inside a value, in the order in which they are written there.
class CReferenceWalk {
public:
    explicit CReferenceWalk(const CObjectPtr& value) : m_value(value) {}
    // The next indirect object or container; empty at the end.
    CObjectPtr GetNext() {
        CObject* value = m_value.Get();
        if (m_value.GetType() == ObjectType::Array)
            return Find(static_cast<CArrayObject*>(value)->GetElements(), std::identity());
        if (m_value.GetType() == ObjectType::Dictionary)
            return Find(static_cast<CDictionaryObject*>(value)->GetEntries(),
                        &CDictionaryObject::Entry::value);
        return {};
    }

private:
    template <typename Places, typename Projection>
    CObjectPtr Find(const Places& places, Projection getValue) {
        // The index outlives the call: a walk can rest while deeper levels are written and then go
        // on behind the last place it gave.
        while (m_next < places.size()) {
            CObjectPtr value = std::invoke(getValue, places[m_next++]);
            // This rests on the order of ObjectType: simple values come before Array, containers
            // and references from there on. A new kind must be put on the right side.
            if (value.GetType() >= ObjectType::Array) return value;
        }
        return {};
    }

    CObjectPtr m_value;
    std::size_t m_next = 0;
};

} // namespace

CGenerator::CGenerator(BSE::CByteStreamPtr output)
    : m_output(BSE::MakeObject<BSE::CBufferedOutputStream>(std::move(output))) {}

CGenerator::CGenerator(CFile& file, BSE::CByteStreamPtr output) : CGenerator(std::move(output)) {
    m_file = &file;
    // Writing goes on behind what the output already has; from any other position an update would
    // overwrite the file it belongs to.
    m_output->SetPos(m_output->GetLength());
}

// Positions in a file count from its header, which other bytes may precede. With the header at 12,
// an output position of 1012 is given as 1000.
std::int64_t CGenerator::Tell() {
    return m_output->GetPos() - (m_file ? m_file->GetParts().header.position : 0);
}

void CGenerator::WriteHeader(FileMarker marker) {
    const bool isFDF = marker == FileMarker::FDF; // whose only version is 1.2
    const CVersion::Number version = isFDF    ? CVersion::Number{1, 2}
                                     : m_file ? m_file->GetFileVersion()
                                              : CVersion::Number{1, 4};
    // Four bytes above 127 tell transfer programs that the file isn't text.
    m_output->WriteString(
        Format("%%%s-%d.%d\n%%\xE2\xE3\xCF\xD3\n", isFDF ? "FDF" : "PDF", version.major, version.minor));
}

// Each object comes after all that it refers to, depth first. The lock keeps an object from being written
// again through a circle of references. References can form chains as long as the document: they are followed
// on a stack of our own.
bool CGenerator::WriteIndirectObject(const CObjectPtr& root) {
    if (!m_file) return false;
    struct Level {
        CReferenceWalk walk;
        CObjectLock owner; // written when the walk through its value ends
    };
    std::vector<Level> levels;
    const auto enter = [&](const CObjectPtr& object) {
        if (!object.IsIndirect()) {
            // A direct container gets a level without an owner: it is searched for references, but
            // its text is written as part of the object around it.
            levels.push_back({CReferenceWalk(object), {}});
        } else if (CIndirectPtr indirect = object.GetIndirect();
                   indirect->IsDirty() && !indirect->IsLocked()) {
            // An object that isn't dirty, or is locked because it waits further down on the stack,
            // is passed over; a reference to it needs only its number. If A refers to B and B back
            // to A, then A is entered, B is entered, the way back is refused, B is written, and A
            // follows.
            levels.push_back({CReferenceWalk(object.GetDirect()), CObjectLock(std::move(indirect))});
        }
    };
    if (root) enter(root);
    while (!levels.empty()) {
        if (const CObjectPtr next = levels.back().walk.GetNext()) {
            enter(next);
            continue;
        }
        // Taken before the level goes, since the level's lock is what names the object.
        const CIndirectPtr owner = levels.back().owner.GetObject();
        levels.pop_back();
        if (owner) WriteAlone(*owner);
    }
    return !m_output->HasFailed();
}

void CGenerator::WriteAlone(CIndirectObject& object) {
    // Must be read before the first byte of the object goes out: the table has to point at its
    // number.
    const std::int64_t position = Tell();
    WriteInteger(object.GetId().number);
    m_output->WriteByte(' ');
    WriteInteger(object.GetId().generation);
    m_output->WriteString(" obj\n");

    CObjectPtr value = object.GetValueObject();
    CObjectPtr stream = object.GetStreamObject();
    CIndirectPtr length;
    if (stream) {
        // A stream needs a dictionary even if it has none yet, as Length must be entered there.
        if (!value) value = Make<CDictionaryObject>();
        stream = WriteStream(object, value, stream, length);
    } else {
        WriteObject(value, GetOwner(object, value));
        WriteNewLine();
    }
    m_output->WriteString("endobj\n");
    object.SetLoaded(value, stream);
    object.SetStored();
    m_file->GetParts().table.SetPosition(object.GetId().number, position);
    // One object can't stand inside another, so the length waits for the end of this one. The
    // recursion stops after that step, because the length is a plain integer.
    if (length) WriteAlone(*length);
}

// The object that strings and data are encrypted under. None when nothing is: what describes the encryption
// must stay readable, and so must cross-reference streams.
CObjectId CGenerator::GetOwner(CIndirectObject& object, const CObjectPtr& value) const {
    const bool isPlain = !m_file->GetSecurityHandler() || m_file->GetEncrypt() == CObjectPtr(&object) ||
                         GetStreamKind(value) == StreamKind::CrossReference;
    // An id with the number 0 means unencrypted; WriteObject and WriteStream both test for it. A
    // number other than 0 is given only when there is a security handler, so they use the handler
    // without another test.
    return isPlain ? CObjectId() : object.GetId();
}

// Data are encoded and encrypted on their way out. Where that leaves their length open until the end, it
// becomes an object of its own, to be written next. Returns the stream that reads back what was written.
CObjectPtr CGenerator::WriteStream(CIndirectObject& object, const CObjectPtr& dictionary,
                                   const CObjectPtr& stream, CIndirectPtr& lengthObject) {
    const StreamKind kind = GetStreamKind(dictionary);
    const CObjectId owner = GetOwner(object, dictionary);
    CSecurityHandler* handler = owner.number != 0 ? m_file->GetSecurityHandler() : nullptr;
    auto& source = static_cast<CStreamDataObject&>(*stream.Get());
    BSE::CByteStreamPtr data = source.GetStoredStream();
    if (!data.IsValid()) data = BSE::MakeObject<BSE::CMemoryStream>();

    // The chain is built from its far end: data pass the encoder first, then the encryption, then
    // reach the output. Readers decrypt before they decode, so the order can't be changed.
    BSE::CByteStreamPtr target = m_output;
    if (handler) target = handler->CreateEncryptFilter(target, owner, kind);
    std::int64_t length = data->GetLength();
    if (BSE::CByteStreamPtr encoder = source.CreateEncodeFilter(target, CObjectPtr(&object))) {
        target = std::move(encoder);
        length = -1;
    }
    // Encryption can make data longer by an amount known beforehand. With AES, 20 bytes become 48:
    // 16 for the initialization vector and 32 for two padded blocks.
    if (length >= 0 && handler) length = handler->GetEncryptedLength(length, kind);
    if (length < 0) lengthObject = m_file->NewObject();
    // The dictionary goes out before the data, so it needs either the final number now or a
    // reference to an object that gets the number later.
    dictionary.AddEntry("Length", lengthObject ? CObjectPtr(lengthObject) : Make<CIntegerObject>(length));

    WriteObject(dictionary, owner);
    m_output->WriteString("\nstream\n");
    // A position in the output itself, not counted from the header as Tell does, because the data
    // are read back from there.
    const std::int64_t start = m_output->GetPos();
    data->Rewind();
    const std::int64_t toCopy = data->GetLength();
    if (!target->CopyFrom(data.Get(), toCopy < 0 ? BSE::kToEnd : static_cast<std::uint64_t>(toCopy)))
        m_output->SetFailed();
    // The number of bytes can be measured only after this: encoders may hold data back until they
    // are released.
    target.Reset(); // completes the encoders
    const std::int64_t written = m_output->GetPos() - start;
    // Length is already in the output and can't be corrected any more. If 100 bytes were promised
    // and 90 came, the whole output counts as failed.
    if (length >= 0 && written != length) m_output->SetFailed(); // the source couldn't be read
    m_output->WriteString("\nendstream\n");

    if (lengthObject) lengthObject->SetValueObject(Make<CIntegerObject>(written));
    return Make<CEmbeddedStreamObject>(m_file->GetParts().source, object.GetId(), kind, start, written);
}

// The owner is passed down unchanged through nested containers, since a string at any depth is
// encrypted under the indirect object that holds it. References are written and not followed, so
// the recursion goes only as deep as direct containers are nested.
void CGenerator::WriteObject(const CObjectPtr& object, CObjectId owner) {
    switch (object.GetType()) {
    case ObjectType::None:
        m_output->WriteString("null");
        return;
    case ObjectType::Indirect:
        return WriteReference(object);
    case ObjectType::Boolean:
        m_output->WriteString(object.GetBoolean() ? "true" : "false");
        return;
    case ObjectType::Integer:
        return WriteInteger(object.GetInteger64());
    case ObjectType::Real:
        return WriteReal(static_cast<const CRealObject&>(*object.Get()));
    case ObjectType::String:
        if (owner.number != 0)
            WriteString(m_file->GetSecurityHandler()->EncryptString(object.GetString(), owner).GetBytes());
        else
            WriteString(object.GetString().GetBytes());
        return;
    case ObjectType::Name:
        return WriteName(object.GetName());
    case ObjectType::Dictionary:
        return WriteDictionary(object, owner);
    case ObjectType::Array:
        return WriteArray(object, owner);
    case ObjectType::Stream: // only an indirect object can be one
        return;
    }
}

void CGenerator::WriteDictionary(const CObjectPtr& dictionary, CObjectId owner) {
    m_output->WriteString("<<\n");
    for (const auto& [key, value] : Entries(dictionary)) {
        WriteName(key);
        m_output->WriteByte(' ');
        WriteObject(value, owner);
        WriteNewLine();
    }
    m_output->WriteString(">>");
}

void CGenerator::WriteArray(const CObjectPtr& array, CObjectId owner) {
    m_output->WriteByte('[');
    for (int i = 0; i < array.GetSize(); ++i) {
        if (i > 0) m_output->WriteByte(' ');
        WriteObject(array[i], owner);
    }
    m_output->WriteByte(']');
}

void CGenerator::WriteReference(const CObjectPtr& object) {
    const CIndirectPtr indirect = object.GetIndirect();
    if (!indirect) return;
    WriteInteger(indirect->GetId().number);
    m_output->WriteByte(' ');
    WriteInteger(indirect->GetId().generation);
    m_output->WriteString(" R");
}

void CGenerator::WriteName(std::string_view name) {
    m_output->WriteByte('/');
    SpellName(name, [this](char character) { m_output->WriteByte(static_cast<unsigned char>(character)); });
}

void CGenerator::WriteString(std::string_view bytes) {
    m_output->WriteString(FormatString(bytes));
}

void CGenerator::WriteInteger(std::int64_t value) {
    // The longest value, -9223372036854775808, takes 20 characters.
    char buffer[24];
    m_output->WriteString(BSE::IntToDec(value, buffer, sizeof buffer));
}

void CGenerator::WriteReal(double value) {
    char buffer[400]; // the largest double has 309 digits
    WriteDigits(BSE::DoubleToText(value, buffer, sizeof buffer));
}

void CGenerator::WriteReal(const CRealObject& real) {
    if (!m_file || real.GetOrigin() == CRealObject::Origin::Computed) return WriteReal(real.GetValue());
    // A number read with a point keeps one even if it is whole: the limit of 0 digits turns 5 into
    // 5.0. One read without a point gets it only when it has more digits than the integer limit.
    const bool keepsPoint = real.GetOrigin() == CRealObject::Origin::ReadWithPoint;
    WriteExactReal(real.GetValue(), keepsPoint ? 0 : kMostIntegerDigits);
}

// Takes the usual short text if that reads back as the same value, and otherwise all the digits
// the value needs. If rounding made 0.12346 of 0.123456789, the longer text is written, so saving
// doesn't change numbers that came from a file.
void CGenerator::WriteExactReal(double value, std::size_t mostDigits) {
    char buffer[400];
    const std::string_view rounded = BSE::DoubleToText(value, buffer, sizeof buffer);
    double read = 0;
    std::from_chars(rounded.data(), rounded.data() + rounded.size(), read);
    // The second test is needed for NaN, which doesn't equal even itself, and keeps infinity away
    // from the exact conversion.
    if (read == value || !std::isfinite(value)) return WriteDigits(rounded, mostDigits);
    // This reuses the buffer that holds the rounded text, which must not be used from here on.
    const auto end = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::fixed);
    if (end.ec != std::errc()) return WriteReal(value); // something like 1e-300
    WriteDigits(std::string_view(buffer, end.ptr), mostDigits);
}

// Without a point readers take it for an integer, and some have none beyond 32 bits.
void CGenerator::WriteDigits(std::string_view real, std::size_t mostDigits) {
    // The minus isn't a digit. A decimal point is counted as one, but does no harm: a text that
    // has a point gets nothing added.
    const std::size_t digits = real.size() - (real.starts_with('-') ? 1 : 0);
    m_output->WriteString(real);
    if (digits > mostDigits && real.find('.') == real.npos) m_output->WriteString(".0");
}

void CGenerator::WriteNewLine() {
    m_output->WriteByte('\n');
}

// Computes the length of both notations and takes the shorter. Two bytes 00 01 cost 10 characters
// as a literal and 6 as hex; `ab` costs 4 against 6. A tie goes to hex, so an empty string becomes
// `<>`.
std::string FormatString(std::string_view bytes) {
    const std::size_t hexLength = 2 * bytes.size() + 2;
    std::size_t literalLength = 2;
    for (const char character : bytes) {
        const auto byte = static_cast<unsigned char>(character);
        literalLength += GetEscape(byte) ? 2 : IsPrintable(byte) ? 1 : 4;
    }
    std::string text;
    text.reserve(std::min(literalLength, hexLength));
    if (literalLength >= hexLength) {
        text += '<';
        for (const char character : bytes) {
            // The cast comes before the shift because char may be signed: the byte E2 would be
            // negative and give an index outside the digits.
            text += common::kHexDigits[static_cast<unsigned char>(character) >> 4];
            text += common::kHexDigits[character & 15];
        }
        return text += '>';
    }
    text += '(';
    for (const char character : bytes) {
        const auto byte = static_cast<unsigned char>(character);
        if (const char escape = GetEscape(byte)) {
            text += '\\';
            text += escape;
        } else if (IsPrintable(byte)) {
            text += character;
        } else {
            // Three octal digits are written even for small values, or a digit that follows in the
            // text would be read as part of the escape. E2 splits into 3, 4 and 2 and becomes
            // \342.
            text += {'\\', common::kHexDigits[byte >> 6], common::kHexDigits[byte >> 3 & 7],
                     common::kHexDigits[byte & 7]};
        }
    }
    return text += ')';
}

void AppendFormat(std::string& to, std::string_view format, BSE::FormatArguments arguments) {
    BSE::AppendFormat(to, kPdfFormat, format, arguments);
}

} // namespace PDF
