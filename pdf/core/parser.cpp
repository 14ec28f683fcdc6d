/*
 * Builds objects by recursive descent: ParseObject looks at the scanner's current token, makes
 * plain values itself and hands strings, containers and references on; the containers call it
 * again for what they hold. Nested containers share the depth counters and the stack m_elements.
 * References are looked up while parsing, so reading one object can lead into the recovery of
 * another. Without a file there are no references, shared values or decryption, and a stray word
 * ends a container. After Seek a token must be fetched before parsing starts, as
 * ReadCompressedObject does.
 */
#include "pdf/core/parser.h"

#include "base/errorcodes.h"
#include "base/unicode.h"
#include "common/depthguard.h"
#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"
#include "pdf/core/securityhandler.h"

#include <tuple>

namespace PDF {
namespace {

constexpr int kDeepest = 250;
constexpr std::uint32_t kFirstAbsurdNumber = 0x7FFFFF;

// Must list the types whose token ParseObject consumes. ParseElements and IsAtKey loop on this
// answer and would not end if the token stayed where it is.
bool StartsValue(TTokenType type) {
    switch (type) {
    case TTokenType::Null:
    case TTokenType::False:
    case TTokenType::True:
    case TTokenType::Integer:
    case TTokenType::Real:
    case TTokenType::String:
    case TTokenType::Name:
    case TTokenType::ArrayBegin:
    case TTokenType::DictionaryBegin:
        return true;
    default:
        return false;
    }
}

// A word that means nothing where a file holds an object.
bool IsStrayWord(TTokenType type) {
    return type == TTokenType::Unlisted || type == TTokenType::Reference || type > TTokenType::End;
}

} // namespace

CParser::CParser(CFile& file)
    : BSE::CBasicErrorContext(&file), m_file(&file),
      m_scanner(std::make_unique<CScanner>(BSE::MakeObject<BSE::CBufferedInputStream>(file.GetStream()), this,
                                           file.GetVersion())),
      m_countsFromHeader(true) {}

CParser::CParser(CFile* file, BSE::CObjectPtr<BSE::CBufferedInputStream> input)
    : BSE::CBasicErrorContext(file), m_file(file),
      m_scanner(std::make_unique<CScanner>(std::move(input), this, file ? file->GetVersion() : CVersion())),
      m_countsFromHeader(false) {}

// The file's version may have become known since the last object was read.
bool CParser::Seek(std::int64_t position) {
    if (m_file) m_scanner->SetVersion(m_file->GetVersion());
    const std::int64_t start = m_countsFromHeader ? m_file->GetParts().header.position : 0;
    // A negative position is refused before the header's is added: with the header at 10, -4 would
    // otherwise land at 6, in front of it.
    if (position >= 0 && m_scanner->SetPos(start + position)) return true;
    Report(std::make_unique<BSE::CError>(PDF_E_SETPOS));
    return false;
}

std::int64_t CParser::Tell() {
    return m_scanner->GetPos() - (m_countsFromHeader ? m_file->GetParts().header.position : 0);
}

CObjectPtr CParser::ParseObject(CObjectId owner) {
    CObjectPtr value;
    switch (m_scanner->GetType()) {
    case TTokenType::Null:
        // The value stays empty but the token is consumed below, unlike one that starts no value.
        break;
    case TTokenType::False:
    case TTokenType::True:
        value = Make<CBooleanObject>(m_scanner->GetType() == TTokenType::True);
        break;
    case TTokenType::Integer:
        // Has to be asked first: "12 0 R" and the number 12 begin with the same token.
        if (m_file && m_scanner->IsReferenceAhead()) return ParseReference();
        value = m_file ? m_file->GetParts().sharedValues.GetInteger(m_scanner->GetInteger())
                       : Make<CIntegerObject>(m_scanner->GetInteger());
        break;
    case TTokenType::Real:
        value = m_file ? m_file->GetParts().sharedValues.GetReal(m_scanner->GetReal())
                       : Make<CRealObject>(m_scanner->GetReal(), CRealObject::Origin::Read);
        break;
    case TTokenType::String:
        value = ParseString(owner);
        break;
    case TTokenType::Name:
        CheckNameEncoding(m_scanner->GetText());
        value = m_file ? m_file->GetParts().sharedValues.GetName(m_scanner->GetText())
                       : Make<CNameObject>(m_scanner->GetText());
        break;
    case TTokenType::ArrayBegin:
        return ParseArray(owner);
    case TTokenType::DictionaryBegin:
        return ParseDictionary(owner);
    default:
        // The token stays current, so that the container around can see its own end in it.
        return {};
    }
    m_scanner->GetToken();
    return value;
}

CObjectPtr CParser::ParseString(CObjectId owner) {
    CString bytes(m_scanner->GetText());
    CSecurityHandler* handler = m_file && owner.number != 0 ? m_file->GetSecurityHandler() : nullptr;
    if (handler && handler->HasKey()) bytes = handler->DecryptString(bytes, owner);
    return Make<CStringObject>(std::move(bytes));
}

CObjectPtr CParser::ParseArray(CObjectId owner) {
    const common::DepthGuard level(m_depth, kDeepest);
    if (!level.Ok()) {
        SkipContainer();
        return Make<CArrayObject>();
    }
    // Inner arrays put their elements on the same stack. In "[1 [2 3] 4]" the inner one starts at
    // 1, takes 2 and 3 off again and leaves the stack at size 1, where the outer one adds it and
    // then the 4. The iterators are made after the elements are read, as growth invalidates them.
    const std::size_t first = m_elements.size();
    const bool isClosed = ParseElements(owner);
    const auto begin = m_elements.begin() + static_cast<std::ptrdiff_t>(first);
    CObjectPtr array = Make<CArrayObject>(
        std::vector<CObjectRef>(std::make_move_iterator(begin), std::make_move_iterator(m_elements.end())));
    m_elements.resize(first);
    // The token that broke the array off is left to the caller; it may be the ">>" of a dictionary
    // around it.
    if (!isClosed) return array;
    if (array.GetSize() >= 8192 && LimitsContainers()) Report(std::make_unique<BSE::CError>(PDF_W_ARRAYSIZE));
    m_scanner->GetToken();
    return array;
}

// False when the array never ends.
bool CParser::ParseElements(CObjectId owner) {
    // Tells IsAtKey whether a "]" can belong to an array further out.
    const common::DepthGuard open(m_openArrays, kDeepest);
    m_scanner->GetToken();
    while (m_scanner->GetType() != TTokenType::ArrayEnd) {
        if (StartsValue(m_scanner->GetType())) {
            // A null keeps its place: in "[null 5]" the 5 stays at index 1.
            const CObjectPtr element = ParseObject(owner);
            m_elements.emplace_back(element.Get());
        } else if (m_file && IsStrayWord(m_scanner->GetType())) {
            m_elements.emplace_back(); // what follows keeps its place
            m_scanner->GetToken();
        } else {
            return false;
        }
    }
    return true;
}

CObjectPtr CParser::ParseDictionary(CObjectId owner) {
    const common::DepthGuard level(m_depth, kDeepest);
    const CObjectPtr dictionary = Make<CDictionaryObject>();
    if (m_scanner->GetType() != TTokenType::DictionaryBegin) return dictionary;
    if (!level.Ok()) {
        SkipContainer();
        return dictionary;
    }
    m_scanner->GetToken();
    std::string key;
    int count = 0;
    while (IsAtKey(owner)) {
        // Copied, because reading the value overwrites the scanner's text.
        key = m_scanner->GetText();
        CheckNameEncoding(key);
        m_scanner->GetToken();
        // An entry with a null value is the same as none. In "/A >>" the value is empty, too, and
        // the ">>" then closes the dictionary.
        if (const CObjectPtr value = ParseObject(owner)) {
            dictionary.AddEntry(key, value);
            ++count;
        }
    }
    if (count >= 4096 && LimitsContainers()) Report(std::make_unique<BSE::CError>(PDF_W_DICTCAPACITY));
    if (m_scanner->GetType() == TTokenType::DictionaryEnd) m_scanner->GetToken();
    return dictionary;
}

// "/FontName /Arial Unicode": the rest of such a dictionary is as good as ever. In a content stream the next
// word is an operator, and a dictionary without an end must not swallow it.
bool CParser::IsAtKey(CObjectId owner) {
    // Values without a key are read and dropped: in "/W 5 6 /H 7" the 6 is lost and H kept. A "]"
    // is passed over only while no array is open; in "[<</A 1 ]" it ends the dictionary and then
    // closes the array.
    while (m_file && m_scanner->GetType() != TTokenType::Name) {
        if (StartsValue(m_scanner->GetType()))
            std::ignore = ParseObject(owner);
        else if (IsStrayWord(m_scanner->GetType()) ||
                 (m_scanner->GetType() == TTokenType::ArrayEnd && m_openArrays == 0))
            m_scanner->GetToken();
        else
            return false;
    }
    return m_scanner->GetType() == TTokenType::Name;
}

// To the token behind the end of the container that the current token begins.
void CParser::SkipContainer() {
    int open = 0;
    // The next token is fetched before the count is tested, so the closing one is passed, too.
    // Both kinds of brackets share one count, as in damaged containers they may not match.
    do {
        switch (m_scanner->GetType()) {
        case TTokenType::ArrayBegin:
        case TTokenType::DictionaryBegin:
            ++open;
            break;
        case TTokenType::ArrayEnd:
        case TTokenType::DictionaryEnd:
            --open;
            break;
        // The object is over although brackets are open; going on would swallow the objects behind
        // it.
        case TTokenType::EndObj:
        case TTokenType::Stream:
            return;
        default:
            break;
        }
    } while (m_scanner->GetToken() && open > 0);
}

bool CParser::LimitsContainers() const {
    const std::uint32_t code = m_file ? m_file->GetVersion().GetCode() : 0;
    return code != 0 && code < 0x1600;
}

void CParser::CheckNameEncoding(std::string_view name) {
    if (m_file && m_file->GetVersion().GetPart() >= 2 && !BSE::Utf8ToUtf32(name))
        Report(std::make_unique<BSE::CError>(PDF_W_NAMEENC));
}

// All three tokens are consumed before the number is judged, so a reference out of range, such as
// "0 0 R", is null and parsing goes on behind it.
CObjectPtr CParser::ParseReference() {
    const std::int64_t number = m_scanner->GetInteger();
    m_scanner->GetToken();
    const auto generation = static_cast<std::uint32_t>(m_scanner->GetInteger());
    m_scanner->GetToken(); // R
    m_scanner->GetToken();
    if (number <= 0 || number > INT32_MAX) return {};
    const auto objectNumber = static_cast<std::uint32_t>(number);
    if (CObjectPtr known = m_file->GetInputObject(objectNumber, generation)) return known;
    // While the table is incomplete, a missing object may still turn up, and no recovery is tried
    // yet.
    if (!m_file->GetParts().reader.IsTableComplete())
        return objectNumber < kFirstAbsurdNumber ? m_file->GetObject(objectNumber, generation) : CObjectPtr();
    // An empty name keeps the dictionary entry that a null would drop.
    if (!m_file->GetParts().reader.RecoverObject(objectNumber))
        return m_keepsLostReferences ? Make<CNameObject>("") : CObjectPtr();
    CObjectPtr found = m_file->GetInputObject(objectNumber, generation);
    if (found) Report(std::make_unique<BSE::CError>(PDF_W_XREFOFF));
    return found;
}

bool CParser::ReadCompressedObject(CIndirectObject& object, std::int64_t offset) {
    // Put back at the end: this read may be nested in that of another object.
    const std::uint32_t outer = SetObjectNumber(object.GetId().number);
    CObjectPtr value;
    if (Seek(offset)) {
        m_scanner->GetToken();
        value = ParseObject(); // the object stream was decrypted as a whole
    }
    if (!value) ReportNull(object.GetId().number);
    SetObjectNumber(outer);
    const bool found = value != nullptr;
    object.SetLoaded(std::move(value), {});
    return found;
}

void CParser::ReportNull(std::uint32_t number) {
    if (!BSE::IsReportWanted(this, PDF_I_NULL)) return;
    auto notice = std::make_unique<BSE::CError>(PDF_I_NULL);
    notice->GetProperties().SetInt("obj", static_cast<std::int32_t>(number));
    Report(std::move(notice));
}

void CParser::AddContext(BSE::IError& error) {
    // An offset that was set before is kept; the object number is overwritten.
    if (!error.GetProperties().Find("Offset")) error.GetProperties().SetInt64("Offset", Tell());
    if (m_objectNumber != 0)
        error.GetProperties().SetInt("Object No.", static_cast<std::int32_t>(m_objectNumber));
}

} // namespace PDF
