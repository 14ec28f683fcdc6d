/*
 * Writes the linearized file: a dictionary with the key positions, a first cross-reference
 * section, the catalog, the hint stream, the first page, the remaining objects and the main
 * cross-reference section. Objects get new numbers first, because references and encryption use
 * them. Then the body is laid out in a buffer, and the lengths found there give the positions that
 * the parts before it have to state. Those parts therefore have lengths that are fixed or known
 * before their final numbers are. CopyObject takes each object through decryption, compression and
 * encryption on the way.
 */
#include "linearizer/output.h"

#include "common/hexdigit.h"
#include "linearizer/filters.h"

#include <algorithm>
#include <cstdio>

namespace PDL {
namespace {

constexpr std::size_t kDictionaryLength = 161;        // room for every number that its entries may hold
constexpr std::uint64_t kLargestFile = 9'999'999'999; // ten digits are all that a cross-reference has
// Has 20 bytes like every other entry, which lets readers compute where an entry stands.
constexpr std::string_view kFreeHead = "0000000000 65535 f\r\n";

// Fills up with blanks before a final line break, so that numbers of any width leave the length
// the same. A text of 100 bytes gets 59 blanks and the break to reach 161. One with less than two
// bytes to spare comes back unchanged.
std::string Pad(std::string text, std::size_t length) {
    if (text.size() + 2 <= length) {
        text.append(length - text.size() - 2, ' ');
        text += "\r\n";
    }
    return text;
}

// Position 1234 becomes 0000001234. The limit on the digits keeps the subtraction from wrapping
// around for a position that has more than ten; Write gives up on such a file afterwards.
void AddEntry(std::string& table, std::uint64_t position) {
    std::string digits = std::to_string(position);
    table.append(10 - std::min<std::size_t>(digits.size(), 10), '0');
    table += digits;
    table += " 00000 n\r\n";
}

std::uint32_t ToHint(std::uint64_t value) {
    return static_cast<std::uint32_t>(value); // the tables have 32 bits
}

} // namespace

// Without security the output is plain. When it is the input's own, the protection is kept, which
// LosesCryptFilter finds out by comparing the pointers.
PDLOutput::PDLOutput(PDLInput& input, const PDSource& source, const PDSecurity* security, PDFileId fileId,
                     bool isFresh)
    : m_input(input), m_source(source), m_security(security), m_fileId(std::move(fileId)),
      m_isFresh(isFresh) {}

// False for a file that is too large, before the stream has received anything, or when writing to
// it fails.
bool PDLOutput::Write(BSE::IByteStream& stream) {
    RenumberObjects();
    LayOutBody();

    std::string start = "%PDF-";
    start.append(m_input.GetVersion()).append("\r\n%\xE2\xE3\xCF\xD3\r\n");
    // The dictionary comes first but can only be made last, so its room is set aside here.
    const std::uint64_t firstXRef = start.size() + kDictionaryLength;
    // All numbers in it have their full width already.
    const std::uint64_t encryptPosition = firstXRef + MakeFirstXRef(0).size();
    const std::string encrypt = MakeEncryptObject();
    const std::uint64_t catalogPosition = encryptPosition + encrypt.size();
    // The catalog stands before the body and so has a buffer of its own. CopyObject notes no span
    // for it; its position is set below.
    PDBuffer catalog;
    CopyObject(m_input.GetRoot(), catalog);
    const std::uint64_t hintPosition = catalogPosition + catalog.GetLength();
    // Hints count positions as if the hint stream weren't there, so the body begins for them where
    // that stream does. Its own length isn't needed this way, and couldn't be known yet.
    const std::string hints = MakeHintObject(CollectHints(hintPosition));
    const std::uint64_t bodyPosition = hintPosition + hints.size();
    const std::uint64_t mainXRef = bodyPosition + m_body.GetLength();

    // An end of 0 marks numbers that have nothing in the body. Those in use get their positions
    // one by one below.
    for (std::size_t i = 0; i < m_spans.size(); ++i)
        if (m_spans[i].end > 0) m_positions[i] = bodyPosition + m_spans[i].start;
    m_positions[m_dictionaryNumber] = start.size();
    // Without encryption this only touches the place of number 0, which neither section reads.
    m_positions[m_encryptNumber] = m_encryptNumber != 0 ? encryptPosition : 0;
    m_positions[m_numbers[m_input.GetRoot()]] = catalogPosition;
    m_positions[m_hintNumber] = hintPosition;

    const std::string end = MakeMainXRef(firstXRef);
    const std::uint64_t fileLength = mainXRef + end.size();
    if (fileLength > kLargestFile) return false;
    // The last value is the position of the line feed just before the first entry of the main
    // section. With "0 12" as its second line that is 11 bytes after the section's start, and the
    // entry begins at 12.
    start += MakeLinearizationDictionary(fileLength, hintPosition, hints.size(), bodyPosition,
                                         mainXRef + end.find('\n', end.find('\n') + 1));
    // The same call as above, now with the real positions. Had it another length, all that follows
    // would be misplaced.
    start += MakeFirstXRef(mainXRef);
    start += encrypt;

    PDBuffer file;
    file.Append(start);
    file.Append(catalog);
    file.Append(hints);
    file.Append(m_body);
    file.Append(end);
    return file.WriteTo(stream);
}

// ---- Numbers

// What is written last gets the lowest numbers, so that the first page has one block of its own at the top.
void PDLOutput::RenumberObjects() {
    // Indexed by the input's numbers; 0 means that an object has no new one yet.
    m_numbers.resize(m_input.GetSize());
    // The order within each section must be the one that LayOutBody uses: hints give just the
    // first number and a count, so a reader takes the numbers to be consecutive.
    for (std::size_t page = 1; page < m_input.GetPageCount(); ++page)
        for (const std::uint32_t number : m_input.GetPageList(page))
            if (!m_input.IsShared(number)) Number(number);
    Number(m_input.GetSharedList());
    for (std::size_t i = 0; i < kGroupCount; ++i) {
        const auto group = static_cast<PDLGroup>(i);
        // Outlines go either here or to the first page, never to both.
        if (group != PDLGroup::Outlines || !m_input.OutlinesFirst()) Number(m_input.GetGroupList(group));
    }
    // Divides the numbers: all below it are in the main section, it and all above in the first
    // one.
    m_dictionaryNumber = m_nextNumber++;
    Number(m_input.GetRoot());
    Number(m_input.GetPageList(0));
    if (m_input.OutlinesFirst()) Number(m_input.GetGroupList(PDLGroup::Outlines));
    m_hintNumber = m_nextNumber++;
    if (m_security) m_encryptNumber = m_nextNumber++;
    // Only now is the highest number known, and both lists are indexed by new numbers.
    m_spans.resize(m_nextNumber);
    m_positions.resize(m_nextNumber);
}

// An object that stands in several lists keeps the number it got first.
void PDLOutput::Number(std::uint32_t number) {
    if (m_numbers[number] == 0) m_numbers[number] = m_nextNumber++;
}

void PDLOutput::Number(std::span<const std::uint32_t> numbers) {
    for (const std::uint32_t number : numbers) Number(number);
}

// ---- The body

void PDLOutput::LayOutBody() {
    // The length of a page is what the body grows by while its objects are copied, so nothing else
    // may be added meanwhile.
    const auto layOutPage = [&](const auto& layOut) {
        const std::uint64_t start = m_body.GetLength();
        layOut();
        m_pageLengths.push_back(m_body.GetLength() - start);
    };
    // Outlines that come first count as part of the first page, for its length as well as in
    // CollectHints.
    layOutPage([&] {
        LayOutList(m_input.GetPageList(0));
        if (m_input.OutlinesFirst()) LayOutList(m_input.GetGroupList(PDLGroup::Outlines));
    });
    for (std::size_t page = 1; page < m_input.GetPageCount(); ++page)
        layOutPage([&] {
            // Shared objects are left to the list after all pages; copying them here would put
            // them into the body several times.
            for (const std::uint32_t number : m_input.GetPageList(page))
                if (!m_input.IsShared(number)) CopyObject(number, m_body);
        });
    LayOutList(m_input.GetSharedList());
    for (std::size_t i = 0; i < kGroupCount; ++i) {
        const auto group = static_cast<PDLGroup>(i);
        if (group != PDLGroup::Outlines || !m_input.OutlinesFirst()) LayOutList(m_input.GetGroupList(group));
    }
}

void PDLOutput::LayOutList(std::span<const std::uint32_t> numbers) {
    for (const std::uint32_t number : numbers) CopyObject(number, m_body);
}

// Takes a number of the input, which must have got its new one already. The object has to exist,
// as the pointer is used without a check.
void PDLOutput::CopyObject(std::uint32_t number, PDBuffer& to) {
    const PDObj& object = *m_input.GetObject(number);
    const std::uint64_t start = to.GetLength();
    m_source.CountObject();
    // EncodeData and WriteString encrypt for this number.
    m_current = m_numbers[number];
    m_writer.Clear();
    m_writer.Integer(m_current);
    m_writer.Token("0 obj");
    m_writer.NewLine();
    if (object.hasStream) {
        PDStreamData data(object.data, m_source);
        // The data must be finished before the dictionary is written, because their filter and
        // length are entries of it.
        WriteDictionary(EncodeData(object, data), object);
        m_writer.EndLine();
        m_writer.Lines("stream\r\n");
        to.Append(m_writer.GetText());
        data.AppendTo(to);
        // The text so far is in the buffer already and would be added a second time.
        m_writer.Clear();
        m_writer.Lines("\r\nendstream");
        m_writer.NewLine();
    } else {
        WriteValue(object.value, object);
        m_writer.EndLine();
    }
    m_writer.Lines("endobj\r\n");
    to.Append(m_writer.GetText());
    // Spans are relative to the body, so an object that goes to another buffer must not leave one.
    if (&to == &m_body) m_spans[m_current] = {start, to.GetLength()};
}

// Compresses what isn't, decrypts and encrypts. Returns the entries that fit the data.
std::vector<PDEntry> PDLOutput::EncodeData(const PDObj& object, PDStreamData& data) {
    // Decryption needs the number and generation under which the data were stored, not the new
    // number.
    if (const auto kind = m_input.GetEncryption(object))
        data.Decrypt(*m_input.GetSecurity(), *kind, object.keyNumber, object.keyGeneration);
    // Changes go into a copy, so the input's object stays as it was read.
    const auto entries = object.value.GetEntries();
    std::vector<PDEntry> changed(entries.begin(), entries.end());
    const auto set = [&](std::string_view key, PDValue value) {
        const auto found = std::ranges::find(changed, key, &PDEntry::key);
        if (found == changed.end())
            changed.push_back({key, value});
        else
            found->value = value;
    };
    // Metadata are for readers that know nothing of filters. Parameters without a filter would change the
    // data.
    const bool isPlain = !object.value["Filter"] && !object.value["DecodeParms"] && !object.value["F"];
    // For a fresh file the data are compressed only if MayShrink agrees; for others it is always
    // tried.
    const bool isTried =
        isPlain && !object.value["Type"].IsName("Metadata") && (!m_isFresh || data.MayShrink());
    // The filter may be named only if the data really were compressed, or readers would fail to
    // decode them.
    if (isTried && data.Compress()) set("Filter", PDValue::Name("FlateDecode"));
    PDDataKind kind = m_input.GetKind(object);
    // With its crypt filter gone, the stream is encrypted like any ordinary one.
    if (LosesCryptFilter(kind)) {
        DropCryptFilter(changed);
        kind = PDDataKind::Stream;
    }
    // Comes after compression, since encrypted data hardly shrink, and before the length is taken,
    // since encryption can add bytes.
    if (m_security && m_security->Encrypts(kind)) data.Encrypt(*m_security, kind, m_current);
    set("Length", PDValue::Integer(static_cast<std::int64_t>(data.GetSize())));
    return changed;
}

// Its name means something only where the file has such a filter, and most readers stop at one in a file
// without encryption.
bool PDLOutput::LosesCryptFilter(PDDataKind kind) const {
    // The same object, not just an equal one: only then are the filters of the input defined in
    // the output, too.
    const bool isKept = m_security && m_security == m_input.GetSecurity();
    // Identity is a name that the standard itself defines, so it also works under a new
    // protection, provided that this one has crypt filters.
    const bool isKnown = kind == PDDataKind::Identity && m_security && m_security->HasCryptFilters();
    return (kind == PDDataKind::Named || kind == PDDataKind::Identity) && !isKept && !isKnown;
}

// It is always the first one.
void PDLOutput::DropCryptFilter(std::vector<PDEntry>& entries) {
    // Filters and parameters match by place, so both lose their first element. Crypt and
    // FlateDecode in an array leave an array with FlateDecode; Crypt alone leaves nothing, and the
    // entry goes.
    for (PDEntry& entry : entries) {
        if (entry.key != "Filter" && entry.key != "DecodeParms") continue;
        const auto elements = m_input.Resolve(entry.value).GetElements();
        entry.value = elements.size() > 1 ? PDValue::Array(elements.subspan(1)) : PDValue();
    }
    std::erase_if(entries, [](const PDEntry& entry) { return !entry.value; });
}

// ---- Values

void PDLOutput::WriteValue(const PDValue& value, const PDObj& origin) {
    switch (value.GetType()) {
    case PDType::None:
        m_writer.Token("null");
        break;
    case PDType::Token:
        m_writer.Token(value.GetText());
        break;
    case PDType::Name:
        m_writer.Name(value.GetText());
        break;
    case PDType::Integer:
        m_writer.Integer(value.GetInteger());
        break;
    case PDType::Reference:
        // A reference to an object that doesn't exist means null in PDF, but its old number could
        // now belong to another object.
        if (IsMissing(value))
            m_writer.Token("null");
        else
            m_writer.Reference(m_numbers[value.GetReference()]);
        break;
    case PDType::String:
        WriteString(value.GetText(), origin);
        break;
    case PDType::Array:
        WriteArray(value.GetElements(), origin, false);
        break;
    case PDType::Dictionary:
        WriteDictionary(value.GetEntries(), origin);
        break;
    }
}

// One that begins a line has a line for each entry.
void PDLOutput::WriteDictionary(std::span<const PDEntry> entries, const PDObj& origin) {
    // Has to be asked before the brackets are written, as the line has begun after them.
    // Dictionaries inside others thus stay on one line.
    const bool hasLines = m_writer.IsAtLineStart();
    // The value of a signature is never encrypted (ISO 32000-2, 7.6.2).
    const bool isSignature = std::ranges::find(entries, "ByteRange", &PDEntry::key) != entries.end();
    m_writer.Token("<<");
    if (hasLines) m_writer.NewLine();
    for (const PDEntry& entry : entries) {
        // Leaving out an entry means the same as giving it the value null.
        if (IsMissing(entry.value)) continue;
        m_writer.Name(entry.key);
        // Only arrays that are directly an entry's value may lose elements. Those inside other
        // arrays come through WriteValue and keep their places.
        if (entry.value.GetType() == PDType::Array)
            WriteArray(entry.value.GetElements(), origin, true);
        else if (isSignature && entry.key == "Contents" && entry.value.GetType() == PDType::String)
            m_writer.Token(entry.value.GetText());
        else
            WriteValue(entry.value, origin);
        if (hasLines) m_writer.NewLine();
    }
    m_writer.Token(">>");
}

// A list of objects, such as the annotations of a page, loses those that are missing. Where the place counts,
// as in destinations and in the arrays that number trees hold, they leave null.
void PDLOutput::WriteArray(std::span<const PDValue> elements, const PDObj& origin, bool isEntry) {
    // With object 9 missing, [5 0 R 9 0 R] becomes [5 0 R], but [9 0 R /Fit] becomes [null /Fit],
    // because the name shows that it isn't a mere list.
    const bool isList = isEntry && std::ranges::all_of(elements, [](const PDValue& element) {
                            return element.GetType() == PDType::Reference;
                        });
    m_writer.Token("[");
    for (const PDValue& element : elements)
        if (!isList || !IsMissing(element)) WriteValue(element, origin);
    m_writer.Token("]");
}

void PDLOutput::WriteString(std::string_view source, const PDObj& origin) {
    const bool isEncrypted = m_input.GetSecurity() && !origin.hasPlainStrings;
    // With no encryption on either side the string is copied as it is written, escapes included.
    if (!isEncrypted && !m_security) return m_writer.Token(source);
    std::string bytes = m_input.DecodeString(origin, source);
    // Needed even where the protection is kept, as the key can depend on the object's number,
    // which has changed.
    if (m_security) bytes = m_security->Encrypt(bytes, PDDataKind::String, m_current);
    m_writer.Token(PDEncodeString(bytes, GetStringForm(source)));
}

// What the input doesn't list isn't written either. Asking this first also keeps such numbers from
// being looked up in m_numbers.
bool PDLOutput::IsMissing(const PDValue& value) const {
    return value.GetType() == PDType::Reference && !m_input.IsListed(value.GetReference());
}

// ---- What precedes and follows the body

PDHints PDLOutput::CollectHints(std::uint64_t bodyPosition) const {
    PDHints hints;
    // The first page's objects, then the shared ones: pages name them by their place in this order.
    std::vector<std::uint32_t> order(m_input.GetPageList(0).begin(), m_input.GetPageList(0).end());
    const auto append = [&](const PDLInput::Numbers& numbers) {
        order.insert(order.end(), numbers.begin(), numbers.end());
    };
    if (m_input.OutlinesFirst()) append(m_input.GetGroupList(PDLGroup::Outlines));
    hints.firstPageCount = static_cast<std::uint32_t>(order.size());
    append(m_input.GetSharedList());
    // Leads from an input number to its place in the order. With three objects on the first page
    // and two shared ones, the latter have the places 3 and 4.
    std::vector<std::uint32_t> places(m_numbers.size());
    for (std::size_t i = 0; i < order.size(); ++i) {
        places[order[i]] = static_cast<std::uint32_t>(i);
        hints.sharedLengths.push_back(ToHint(m_spans[m_numbers[order[i]]].GetLength()));
    }

    for (std::size_t i = 0; i < m_input.GetPageCount(); ++i) {
        PDHints::Page& page = hints.pages.emplace_back();
        page.length = ToHint(m_pageLengths[i]);
        // The first page counts all its objects as its own and names no shared ones; the others
        // count only what isn't shared.
        page.objectCount = i == 0 ? hints.firstPageCount : 0;
        if (i == 0) continue;
        for (const std::uint32_t number : m_input.GetPageList(i)) {
            if (m_input.IsShared(number))
                page.sharedObjects.push_back(places[number]);
            else
                ++page.objectCount;
        }
    }
    // Relies on the first page having at least one object.
    hints.firstPagePosition = ToHint(bodyPosition + m_spans[m_numbers[order.front()]].start);
    hints.shared = MakeGroup(m_input.GetSharedList(), bodyPosition);
    hints.outlines = MakeGroup(m_input.GetGroupList(PDLGroup::Outlines), bodyPosition);
    return hints;
}

// Measures from the start of the first object to the end of the last, which is right because
// LayOutList puts a list into the body in one piece. An empty list gives zeros, and for outlines
// that means no table.
PDHints::Group PDLOutput::MakeGroup(std::span<const std::uint32_t> numbers,
                                    std::uint64_t bodyPosition) const {
    if (numbers.empty()) return {};
    const std::uint32_t first = m_numbers[numbers.front()];
    const std::uint64_t start = m_spans[first].start;
    return {first, ToHint(bodyPosition + start), static_cast<std::uint32_t>(numbers.size()),
            ToHint(m_spans[m_numbers[numbers.back()]].end - start)};
}

std::string PDLOutput::MakeHintObject(const PDHints& hints) {
    const PDHintStream stream = MakeHintStream(hints);
    std::string data = PDEncodeFlate(stream.data);
    // Encrypted after it was compressed, and for its own number, as any other stream is.
    if (m_security) data = m_security->Encrypt(data, PDDataKind::Stream, m_hintNumber);
    const auto line = [&](std::string_view key, std::size_t value) {
        m_writer.Name(key);
        m_writer.Integer(static_cast<std::int64_t>(value));
        m_writer.NewLine();
    };
    m_writer.Clear();
    m_writer.Integer(m_hintNumber);
    m_writer.Lines(" 0 obj\r\n<<\r\n");
    // Both offsets count in the tables before compression, since a reader uses them after
    // decoding.
    line("S", stream.sharedObjectTable);
    if (stream.outlineTable > 0) line("O", stream.outlineTable);
    m_writer.Lines("/Filter /FlateDecode\r\n");
    line("Length", data.size());
    m_writer.Lines(">>\r\nstream\r\n");
    return m_writer.GetText() + data + "\r\nendstream\r\nendobj\r\n";
}

std::string PDLOutput::MakeEncryptObject() {
    // Empty without protection, so the catalog moves up to where this object would begin.
    if (!m_security) return {};
    m_writer.Clear();
    m_writer.Integer(m_encryptNumber);
    m_writer.Lines(" 0 obj\r\n");
    // Its own strings are never encrypted.
    const PDSecurity* const security = std::exchange(m_security, nullptr);
    // With no security set and its strings marked as plain, WriteString copies them untouched.
    PDObj plain;
    plain.hasPlainStrings = true;
    WriteValue(security->MakeDictionary(m_arena), plain);
    // The catalog and the hint stream are still to be encrypted.
    m_security = security;
    m_writer.Lines("\r\nendobj\r\n");
    return m_writer.GetText();
}

std::string PDLOutput::MakeLinearizationDictionary(std::uint64_t fileLength, std::uint64_t hintPosition,
                                                   std::size_t hintLength, std::uint64_t bodyPosition,
                                                   std::uint64_t tablePosition) {
    const auto firstPage = m_input.GetPageList(0);
    m_writer.Clear();
    m_writer.Integer(m_dictionaryNumber);
    m_writer.Lines(" 0 obj\r\n<<\r\n/Linearized 1\r\n");
    const auto line = [&](std::string_view key, std::initializer_list<std::uint64_t> values) {
        m_writer.Name(key);
        // Only the position and length of the hint stream are a pair and need brackets.
        if (values.size() > 1) m_writer.Token("[");
        for (const std::uint64_t value : values) m_writer.Integer(static_cast<std::int64_t>(value));
        if (values.size() > 1) m_writer.Token("]");
        m_writer.NewLine();
    };
    line("L", {fileLength});
    line("H", {hintPosition, hintLength});
    line("O", {m_numbers[firstPage.front()]});
    // The end of the first page, where a reader may stop loading to show it.
    line("E", {bodyPosition + m_pageLengths.front()}); // with the outlines that belong to it
    line("N", {m_input.GetPageCount()});
    line("T", {tablePosition});
    m_writer.Lines(">>\r\nendobj\r\n");
    // Write has already counted on exactly this length for all later positions.
    return Pad(m_writer.GetText(), kDictionaryLength);
}

// Has the same length whatever the positions in it.
std::string PDLOutput::MakeFirstXRef(std::uint64_t mainXRef) {
    // If the dictionary has number 40 and the next free one is 52, the section covers 12 objects
    // and begins with "40 12".
    std::string text = "xref\r\n" + std::to_string(m_dictionaryNumber) + ' ' +
                       std::to_string(m_nextNumber - m_dictionaryNumber) + "\r\n";
    for (std::uint32_t i = m_dictionaryNumber; i < m_nextNumber; ++i) AddEntry(text, m_positions[i]);
    const std::string head = "trailer\r\n<<\r\n/Size " + std::to_string(m_nextNumber) + "\r\n/Prev ";
    std::string entries;
    const auto addReference = [&](std::string_view key, std::uint32_t number) {
        // Leaves out entries that have no object in the output, such as Encrypt in a plain file.
        if (number == 0) return;
        entries.append("/").append(key).append(" ") += std::to_string(number) + " 0 R\r\n";
    };
    addReference("Info", m_numbers[m_input.GetInfoNumber()]);
    addReference("Encrypt", m_encryptNumber);
    addReference("Root", m_numbers[m_input.GetRoot()]);
    const std::string tail = "\r\n" + entries + MakeIdEntry() + ">>\r\nstartxref\r\n0\r\n%%EOF\r\n";
    // Makes room for ten digits of the main section's position and for the line break that Pad
    // adds. The position 0 of the first call has one digit and gets nine blanks, one of ten digits
    // gets none.
    const std::size_t length = text.size() + head.size() + 10 + tail.size() + 2;
    return Pad(text + head + std::to_string(mainXRef) + tail, length);
}

std::string PDLOutput::MakeMainXRef(std::uint64_t firstXRef) const {
    // Covers the numbers from 0 up to the dictionary's, which is the first one of the other
    // section.
    std::string text = "xref\r\n0 " + std::to_string(m_dictionaryNumber) + "\r\n";
    text.reserve(text.size() + 20 * std::size_t{m_dictionaryNumber} + 256);
    text += kFreeHead;
    for (std::uint32_t i = 1; i < m_dictionaryNumber; ++i) AddEntry(text, m_positions[i]);
    text +=
        "trailer\r\n<<\r\n/Size " + std::to_string(m_dictionaryNumber) + "\r\n" + MakeIdEntry() + ">>\r\n";
    // The end of the file leads to the first section, whose Prev entry leads back to this one.
    return text + "startxref\r\n" + std::to_string(firstXRef) + "\r\n%%EOF\r\n";
}

// Stands in the trailer, outside all objects, so it isn't encrypted. Both sections need the same
// one.
std::string PDLOutput::MakeIdEntry() const {
    std::string entry = "/ID [";
    for (const std::string& part : m_fileId) {
        entry += '<';
        for (const char byte : part) {
            // Without the cast, a byte above 127 could be negative and so would be the index. The
            // byte 0x42 gives the digits 4 and 2.
            entry += common::kHexDigits[static_cast<unsigned char>(byte) >> 4];
            entry += common::kHexDigits[byte & 15];
        }
        entry += '>';
    }
    return entry + "]\r\n";
}

} // namespace PDL
