/*
 * Executes a decrypted font program token by token and collects what it defines as PDF objects.
 * Parse repeats Step, which runs an operator, handles a name that fonts define, or pushes a
 * literal. Values wait on the operand stack until def, put or their shorthands move them into a
 * container; definefont keeps the finished font. A step starts with the scanner on its token and
 * leaves it on the first one not yet used. Budgets for containers, elements and nesting bound what
 * a program can build, and what they refuse is dropped without ending the run.
 */
#include "pdf/postscript/parser.h"

#include "base/trace.h"
#include "common/depthguard.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

namespace PS {
namespace {

using PDF::CObjectPtr;
using PDF::Make;

constexpr std::size_t kMostOperands = 50;
constexpr std::size_t kMostDictionaries = 20;
constexpr int kDeepestLiteral = 100;
// Programs can nest containers without nesting brackets. A font has some dozens; this many can't exhaust the
// stack of whoever walks or releases them.
constexpr int kMostContainers = 2000;
// Shared by all arrays of one parser, whether sized by an operator or filled from a literal:
// 1,048,576 elements together.
constexpr std::int64_t kMostElements = 1 << 20;

bool IsContainer(const CObjectPtr& object) {
    return object.IsArray() || object.IsDictionary();
}

// A container that holds itself would never be released.
bool Reaches(const CObjectPtr& from, const CObjectPtr& to) {
    // A list instead of recursion, so deep nesting costs no stack. The set lets each container in
    // once; without it, 30 levels of arrays that each hold the next one twice would mean 2^30
    // paths.
    std::vector<CObjectPtr> waiting{from};
    std::unordered_set<const PDF::CObject*> seen{from.Get()};
    while (!waiting.empty()) {
        const CObjectPtr object = std::move(waiting.back());
        waiting.pop_back();
        if (object == to) return true;
        const auto visit = [&](const CObjectPtr& value) {
            if (IsContainer(value) && seen.insert(value.Get()).second) waiting.push_back(value);
        };
        for (const CObjectPtr& element : Elements(object)) visit(element);
        for (const auto& [key, value] : Entries(object)) visit(value);
    }
    return false;
}

// A cycle closes exactly when the container can already be reached from the value. If a holds b,
// putting a into b is refused, because the walk from a finds b. Putting a container into itself is
// refused at the walk's first turn.
bool CanHold(const CObjectPtr& container, const CObjectPtr& value) {
    return !IsContainer(value) || !Reaches(value, container);
}

} // namespace

// The handlers capture nothing, so plain function pointers do and the table can be constexpr.
struct CParser::COperation {
    std::string_view name;
    void (*execute)(CParser&);
};

CParser::CParser(BSE::CByteStreamPtr input, GlyphNames standardEncoding)
    : m_scanner(std::move(input), CScanner::Names::Plain), m_standardEncoding(standardEncoding),
      m_containersLeft(kMostContainers), m_elementsLeft(kMostElements) {}

// Only Fail gives false. The end of the input, closefile and an unknown operator all keep what has
// been built so far.
bool CParser::Parse() {
    m_scanner.Rewind();
    m_scanner.NextToken();
    TStep step = TStep::GoOn;
    while (step == TStep::GoOn && m_scanner.GetType() != TTokenType::End) step = Step();
    // The working references go; the font, with all it holds, lives on in m_font.
    m_operands.clear();
    m_dictionaries.clear();
    m_currentDictionary.Reset();
    m_fontDirectory.Reset();
    return step != TStep::Fail;
}

// The type counts as well as the text: the string (def) and the name /def are spelt alike but must
// not run.
bool CParser::IsAtOperator(std::string_view name) const {
    return m_scanner.GetType() == TTokenType::Operator && m_scanner.GetText() == name;
}

CParser::TStep CParser::Step() {
    // These three stand for values, so they go to PushLiteral even when the scanner calls them
    // operators. Stray closing brackets and damaged tokens go there too, and are consumed, so the
    // loop in Parse advances.
    const bool isValue = IsAtOperator("true") || IsAtOperator("false") || IsAtOperator("null");
    if (m_scanner.GetType() == TTokenType::ExecutableName) return ExecuteName();
    if (m_scanner.GetType() == TTokenType::Operator && !isValue) return ExecuteOperator();
    PushLiteral();
    return TStep::GoOn;
}

void CParser::PushLiteral() {
    CObjectPtr object = MakeObject();
    if (object.IsName("shareddict")) return SkipSharedDictionary();
    Push(std::move(object));
}

// Hybrid fonts choose between two sets of definitions. The one for all devices follows at currentfile.
void CParser::SkipSharedDictionary() {
    while (m_scanner.GetType() != TTokenType::End && !IsAtOperator("currentfile")) m_scanner.NextToken();
    if (!IsAtOperator("currentfile")) return;
    // Has the effect of "currentdict end": the dictionary being built moves to the operand stack
    // and the one outside it becomes current. The scanner stays at currentfile, which the next
    // step runs without effect.
    Push(m_currentDictionary);
    m_currentDictionary = PopDictionary();
}

// Names that only fonts define: shorthands for readonly def and the like, which every font spells its own
// way.
CParser::TStep CParser::ExecuteName() {
    // A view into the scanner's text, good only until the next NextToken; ReadBinary leaves that
    // text alone.
    const std::string_view name = m_scanner.GetText();
    if (name == "RD" || name == "-|") {
        // In "5 RD" the count is on the stack, and the scanner has stopped directly behind the
        // name. ReadBinary drops the one separator and takes five raw bytes, whatever brackets or
        // percent signs they contain. A negative count reads none.
        const std::int32_t count = Pop().GetInteger();
        Push(Make<PDF::CStringObject>(
            PDF::CString(m_scanner.ReadBinary(static_cast<std::size_t>(std::max(count, 0))))));
    } else if (name == "NP" || name == "|") {
        // Operands come off in reverse: the value, its index, then the array. An index of -1 is
        // one that PutElement refuses.
        const CObjectPtr value = Pop();
        const CObjectPtr index = Pop();
        PutElement(Pop(), index.GetInteger(-1), value);
    } else if (name == "ND" || name == "|-") {
        const CObjectPtr value = Pop();
        const CObjectPtr key = Pop();
        // PutEntry drops entries without a key, so a substitute name keeps the value.
        PutEntry(m_currentDictionary, key.GetName().empty() ? "NONAME" : key.GetName(), value);
    } else if (name != "eexec") { // what eexec announces has been decrypted already
        BSE::Trace(BSE::TraceSeverity::Error, "PS Parser", "Unimplemented PS operator %s", name);
        return TStep::Fail;
    }
    // Not earlier: scanning ahead before RD is handled would take its binary data for tokens.
    m_scanner.NextToken();
    return TStep::GoOn;
}

CParser::TStep CParser::ExecuteOperator() {
    // Must stay sorted by bytes for the binary search below, so capitals come before small
    // letters. A handler runs while the scanner is still on its operator; one that moves the
    // scanner must leave it on a token that may be skipped.
    static constexpr COperation operations[] = {
        {"FontDirectory",
         [](CParser& p) {
             // Made at the first use and then shared, so that later uses see what earlier ones
             // have stored.
             if (!p.m_fontDirectory) p.m_fontDirectory = p.MakeDictionary();
             p.Push(p.m_fontDirectory);
         }},
        {"StandardEncoding", [](CParser& p) { p.Push(p.MakeStandardEncoding()); }},
        {"array", [](CParser& p) { p.Push(p.MakeArray(p.Pop().GetInteger())); }},
        {"begin",
         [](CParser& p) {
             // The current dictionary isn't on the stack itself; the stack holds only those
             // outside it, and end brings the last one back.
             p.PushDictionary(p.m_currentDictionary);
             p.m_currentDictionary = p.Pop();
         }},
        {"bind", [](CParser&) {}},
        {"currentdict", [](CParser& p) { p.Push(p.m_currentDictionary); }},
        {"currentfile", [](CParser&) {}},
        {"cvn", [](CParser& p) { p.Push(Make<PDF::CNameObject>(p.Pop().GetString().GetBytes())); }},
        {"cvx", [](CParser&) {}},
        {"def", [](CParser& p) { p.Define(); }},
        {"definefont", [](CParser& p) { p.DefineFont(); }},
        {"dict",
         [](CParser& p) {
             // The size is only a hint in PostScript; dictionaries here grow as entries come.
             p.Pop();
             p.Push(p.MakeDictionary());
         }},
        {"dup", [](CParser& p) { p.Duplicate(); }},
        {"end", [](CParser& p) { p.m_currentDictionary = p.PopDictionary(); }},
        {"exch", [](CParser& p) { p.Exchange(); }},
        {"exec", [](CParser&) {}},
        {"executeonly", [](CParser&) {}},
        {"findfont",
         [](CParser& p) {
             // Whatever name is asked for, the answer is the font of the last definefont, or an
             // empty entry before one.
             p.Pop();
             p.Push(p.m_font);
         }},
        {"for", [](CParser& p) { p.PopAll(4); }},
        {"get", [](CParser& p) { p.Get(); }},
        {"if", [](CParser& p) { p.PopAll(2); }},
        {"ifelse", [](CParser& p) { p.PopAll(3); }},
        {"index", [](CParser& p) { p.Index(); }},
        {"known", [](CParser& p) { p.IsKnown(); }},
        {"mark", [](CParser& p) { p.Push({}); }},
        {"noaccess", [](CParser&) {}},
        {"pop", [](CParser& p) { p.Pop(); }},
        {"put", [](CParser& p) { p.Put(); }},
        {"readonly", [](CParser&) {}},
        {"systemdict", [](CParser& p) { p.SkipSystemDictionary(); }},
        {"userdict", [](CParser& p) { p.Push(p.MakeDictionary()); }},
        {"where", [](CParser& p) { p.FindDefinition(); }},
    };
    static_assert(std::ranges::is_sorted(operations, {}, &COperation::name));

    const std::string_view name = m_scanner.GetText();
    // Checked before the table because it ends the run, which a handler can't do: handlers return
    // nothing.
    if (name == "closefile") return TStep::Stop;
    const auto* operation = std::ranges::lower_bound(operations, name, {}, &COperation::name);
    // The search gives the first name that isn't less, which may be another one, so the name is
    // compared again. Stop rather than Fail keeps the dictionaries filled so far.
    if (operation == std::end(operations) || operation->name != name) {
        BSE::Trace(BSE::TraceSeverity::Error, "PS Parser", "Unimplemented PS operator %s", name);
        return TStep::Stop;
    }
    operation->execute(*this);
    m_scanner.NextToken();
    return TStep::GoOn;
}

// Up to the definition that a test for systemdict surrounds.
void CParser::SkipSystemDictionary() {
    // Moves off systemdict first, then drops tokens unexecuted, brackets included.
    do m_scanner.NextToken();
    while (m_scanner.GetType() != TTokenType::End && m_scanner.GetType() != TTokenType::ExecutableName &&
           !IsAtOperator("def"));
    // Key and value were pushed before the skip. The definition is carried out here, and
    // ExecuteOperator then steps over the def or name at which the skip ended, so it doesn't run a
    // second time.
    const CObjectPtr value = Pop();
    const CObjectPtr key = Pop();
    PutEntry(m_currentDictionary, key.GetName(), value);
}

// Turns the current token, or the whole literal it opens, into an object and moves behind it. An
// empty result means null, the end of the input, or a literal that is nested too deep or over
// budget.
CObjectPtr CParser::MakeObject() {
    // MakeObject, ParseArray and ParseDictionary call each other for nested literals; this bounds
    // that recursion.
    common::DepthGuard level(m_depth, kDeepestLiteral);
    const TTokenType type = m_scanner.GetType();
    CObjectPtr object;
    switch (type) {
    case TTokenType::End:
        return {};
    case TTokenType::ArrayBegin:
    case TTokenType::ProcedureBegin:
        // Before the check, so that a bracket nested too deep is consumed as well. The type was
        // copied above because this call replaces it.
        m_scanner.NextToken();
        if (!level.Ok()) return {};
        return ParseArray(type == TTokenType::ArrayBegin ? TTokenType::ArrayEnd : TTokenType::ProcedureEnd);
    case TTokenType::DictionaryBegin:
        m_scanner.NextToken();
        if (!level.Ok()) return {};
        return ParseDictionary();
    case TTokenType::Integer:
        object = Make<PDF::CIntegerObject>(m_scanner.GetInteger());
        break;
    case TTokenType::Real:
        object = Make<PDF::CRealObject>(m_scanner.GetReal());
        break;
    case TTokenType::String:
        object = Make<PDF::CStringObject>(m_scanner.GetText());
        break;
    // Operators inside a procedure aren't run but kept as names: {dup exec} becomes an array of
    // two names.
    default:
        if (IsAtOperator("true") || IsAtOperator("false"))
            object = Make<PDF::CBooleanObject>(IsAtOperator("true"));
        else if (!IsAtOperator("null"))
            object = Make<PDF::CNameObject>(m_scanner.GetText());
    }
    m_scanner.NextToken();
    return object;
}

CObjectPtr CParser::ParseArray(TTokenType end) {
    const CObjectPtr array = MakeArray(0);
    while (m_scanner.GetType() != end) {
        const CObjectPtr element = MakeObject();
        // At the end of the input MakeObject gives nothing again and again; without this return an
        // unclosed bracket would loop forever.
        if (!element) return array;
        // Elements over budget are still parsed, so that the scanner finds the closing bracket,
        // but not kept. Add needs no test for cycles, since nothing can hold this new array yet.
        if (array && m_elementsLeft-- > 0) array.Add(element);
    }
    m_scanner.NextToken();
    return array;
}

CObjectPtr CParser::ParseDictionary() {
    const CObjectPtr dictionary = MakeDictionary();
    while (m_scanner.GetType() == TTokenType::Name) {
        // A copy, because NextToken clears the text that the scanner's view points to.
        const std::string key(m_scanner.GetText());
        m_scanner.NextToken();
        const CObjectPtr value = MakeObject();
        if (!value) return dictionary;
        PutEntry(dictionary, key, value);
    }
    if (m_scanner.GetType() == TTokenType::DictionaryEnd) m_scanner.NextToken();
    return dictionary;
}

CObjectPtr CParser::MakeArray(std::int64_t size) {
    // The whole size is charged before anything is allocated: "2000000 array" exceeds the budget
    // and gives an empty object. What passes is at most 1 << 20, so the cast to int below loses
    // nothing.
    if (size < 0 || size > m_elementsLeft || m_containersLeft <= 0) return {};
    m_elementsLeft -= size;
    --m_containersLeft;
    CObjectPtr array = Make<PDF::CArrayObject>();
    array.SetSize(static_cast<int>(size));
    return array;
}

CObjectPtr CParser::MakeDictionary() {
    if (m_containersLeft <= 0) return {};
    --m_containersLeft;
    return Make<PDF::CDictionaryObject>();
}

CObjectPtr CParser::MakeStandardEncoding() {
    // A new array at each use, so a font that puts its own names into one doesn't change the next.
    CObjectPtr array = MakeArray(static_cast<std::int64_t>(m_standardEncoding.size()));
    for (int i = 0; i < array.GetSize(); ++i)
        array.SetAt(i, Make<PDF::CNameObject>(m_standardEncoding[static_cast<std::size_t>(i)]));
    return array;
}

void CParser::PutEntry(const CObjectPtr& dictionary, std::string_view key, const CObjectPtr& value) {
    // Entries reach dictionaries only through here, which keeps cycles out. Without a dictionary
    // or a key the value is dropped silently.
    if (dictionary.IsDictionary() && !key.empty() && CanHold(dictionary, value))
        dictionary.AddEntry(key, value);
}

void CParser::PutElement(const CObjectPtr& array, std::int64_t index, const CObjectPtr& value) {
    // The index is compared in 64 bits before it is narrowed. Arrays don't grow: in one of 256
    // elements, index 256 is ignored.
    if (array.IsArray() && index >= 0 && index < array.GetSize() && CanHold(array, value))
        array.SetAt(static_cast<int>(index), value);
}

// Full and empty stacks don't stop a program: an empty entry stands for what is missing.
void CParser::Push(CObjectPtr object) {
    // When 50 operands are waiting, the new one is lost and the older ones stay.
    if (m_operands.size() < kMostOperands) m_operands.push_back(std::move(object));
}

CObjectPtr CParser::Pop() {
    // Callers can't tell a missing operand from a mark or null, which are empty entries too.
    if (m_operands.empty()) return {};
    CObjectPtr top = std::move(m_operands.back());
    m_operands.pop_back();
    return top;
}

// Drops the operands of control operators unread: four for a loop (start, step, limit, body),
// three for ifelse, two for if.
void CParser::PopAll(int count) {
    while (count-- > 0) Pop();
}

void CParser::PushDictionary(CObjectPtr dictionary) {
    if (m_dictionaries.size() < kMostDictionaries) m_dictionaries.push_back(std::move(dictionary));
}

CObjectPtr CParser::PopDictionary() {
    // One end too many leaves no current dictionary, and PutEntry then ignores definitions until
    // the next begin.
    if (m_dictionaries.empty()) return {};
    CObjectPtr top = std::move(m_dictionaries.back());
    m_dictionaries.pop_back();
    return top;
}

void CParser::Define() {
    const CObjectPtr value = Pop();
    const CObjectPtr key = Pop();
    // Both cases are only reported; PutEntry drops the entry and the program goes on.
    if (key.GetName().empty()) BSE::Trace(BSE::TraceSeverity::Error, "PS Parser", "edef: szKey == NULL");
    if (!m_currentDictionary)
        BSE::Trace(BSE::TraceSeverity::Error, "PS Parser", "edef: m_pCurrentDict == NULL");
    PutEntry(m_currentDictionary, key.GetName(), value);
}

void CParser::DefineFont() {
    // The font lies above its name. It is pushed again because definefont returns it, and programs
    // usually pop it.
    m_font = Pop();
    Pop();
    Push(m_font);
}

void CParser::Duplicate() {
    // Both entries refer to the same object, so "dup 5 value put" changes the array that stays
    // below.
    const CObjectPtr top = Pop();
    Push(top);
    Push(top);
}

void CParser::Exchange() {
    CObjectPtr top = Pop();
    CObjectPtr below = Pop();
    Push(std::move(top));
    Push(std::move(below));
}

// "2 index" brings up the font dictionary to take CharStrings. Fonts that do so twice hold a second set for
// other devices, which must not replace the first.
void CParser::Index() {
    const std::int32_t place = Pop().GetInteger(-1);
    // The first time, the flag is still false and is set; afterwards nothing is pushed, not even
    // an empty entry. Other places leave the flag alone.
    if (place == 2 && std::exchange(m_hasCopiedThird, true)) return;
    const bool exists = place >= 0 && static_cast<std::size_t>(place) < m_operands.size();
    // Counts from the top: with three operands, place 2 is entry 3 - 1 - 2 = 0, the lowest.
    Push(exists ? m_operands[m_operands.size() - 1 - static_cast<std::size_t>(place)] : CObjectPtr());
}

void CParser::Get() {
    const CObjectPtr key = Pop();
    Push(Pop()[key.GetName()]);
}

void CParser::Put() {
    // The container isn't pushed back; programs that still need it duplicate it first.
    const CObjectPtr value = Pop();
    const CObjectPtr key = Pop();
    const CObjectPtr container = Pop();
    if (container.IsArray())
        PutElement(container, key.GetInteger(-1), value);
    else
        PutEntry(container, key.GetName(), value);
}

void CParser::IsKnown() {
    const CObjectPtr key = Pop();
    const CObjectPtr dictionary = Pop();
    Push(Make<PDF::CBooleanObject>(dictionary.IsDictionary() && dictionary[key.GetName()]));
}

void CParser::FindDefinition() {
    const CObjectPtr key = Pop();
    // From the back, so the innermost of the stacked dictionaries wins.
    const auto found = std::find_if(m_dictionaries.rbegin(), m_dictionaries.rend(),
                                    [&](const CObjectPtr& dictionary) { return dictionary[key.GetName()]; });
    // The dictionary goes below the answer, and only when found: success leaves two operands,
    // failure just false.
    if (found != m_dictionaries.rend()) Push(*found);
    Push(Make<PDF::CBooleanObject>(found != m_dictionaries.rend()));
}

} // namespace PS
