#include "pdf/document/metadata.h"

#include "base/library.h"
#include "base/unicode.h"

#include <algorithm>
#include <array>
#include <string>

namespace PDF {
namespace {

constexpr std::u16string_view kProduct = u"Ostaro(TM) Brevane";
constexpr std::u16string_view kVersion = u" 4.9.25.1";

// The value of an XMP property, which may be an attribute or an element: name="1", <name>1</name>. Up to its
// first character that is no letter or digit.
std::string_view FindProperty(std::string_view packet, std::string_view name) {
    const std::size_t found = packet.find(name);
    if (found == packet.npos) return {};
    packet.remove_prefix(found + name.size());
    packet.remove_prefix(std::min(packet.find_first_not_of(" \t\r\n=\"'>"), packet.size()));
    const auto isValue = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    };
    return packet.substr(0, std::ranges::find_if_not(packet, isValue) - packet.begin());
}

} // namespace

CObjectPtr CMetadata::GetInfoDictionary(bool create) {
    if (!m_info && create) {
        m_info = m_file.GetObject(0);
        m_info->SetValueObject(Make<CDictionaryObject>());
    }
    return m_info;
}

CVersion CMetadata::GetIdentification() const {
    const BSE::CByteStreamPtr data = m_xmp.GetDecodedStream();
    if (!data.IsValid()) return {};
    std::string packet(std::size_t{1} << 20, '\0'); // far more than any packet has before its identification
    packet.resize(data->ReadAll(reinterpret_cast<unsigned char*>(packet.data()), packet.size()));
    const std::string_view part = FindProperty(packet, "pdfaid:part");
    const std::string_view conformance = FindProperty(packet, "pdfaid:conformance");
    CVersion version;
    for (const auto& [name, level] :
         {std::pair("A", CVersion::Conformance::A), std::pair("B", CVersion::Conformance::B),
          std::pair("U", CVersion::Conformance::U)})
        if (conformance == name && part.size() == 1) version.SetPDFA(part[0] - '0', level);
    return version;
}

void CMetadata::ChangeIdentification(std::span<unsigned char> packet, const CVersion& version) {
    const std::string_view text(reinterpret_cast<const char*>(packet.data()), packet.size());
    const auto replace = [&](std::string_view name, char value) {
        for (std::size_t at = text.find(name); at != text.npos; at = text.find(name, at + 1)) {
            const std::string_view old = FindProperty(text.substr(at), name);
            const auto place = packet.begin() + (old.data() - text.data());
            if (!old.empty()) *std::fill_n(place, old.size() - 1, ' ') = static_cast<unsigned char>(value);
        }
    };
    constexpr char levels[] = {' ', 'B', 'U', 'A'};
    replace("pdfaid:part", version.IsPDFA() ? static_cast<char>('0' + version.GetPart()) : ' ');
    replace("pdfaid:conformance", levels[static_cast<std::uint32_t>(version.GetConformance())]);
}

bool CMetadata::SetInfoEntry(std::u16string_view key, std::optional<std::u16string_view> value) {
    const std::string name = BSE::ToUtf8(key);
    if (!value) {
        if (m_info) m_info->DeleteEntry(name);
        return true;
    }
    CTextString text(*value);
    if (name == "CreationDate" || name == "ModDate") {
        const CDate date(text);
        if (!date.IsSet()) return false;
        text = CTextString(date.ToString());
    }
    GetInfoDictionary(true)->AddEntry(name, Make<CStringObject>(text));
    return true;
}

void CMetadata::PrepareSave() {
    const CObjectPtr info = GetInfoDictionary(true);
    if (!info["ModDate"]) {
        BSE::CDate now;
        now.SetLocalTime(std::nullopt, BSE::CDate::Year | BSE::CDate::Month | BSE::CDate::Day |
                                           BSE::CDate::Hour | BSE::CDate::Minute | BSE::CDate::Second |
                                           BSE::CDate::OffsetHours | BSE::CDate::OffsetMinutes);
        info->AddEntry("ModDate", CDate(now).ToObject());
    }
    if (!info["Producer"]) {
        std::u16string producer = BSE::CLibrary::GetInstance().GetProductName();
        if (producer.empty()) producer = kProduct;
        info->AddEntry("Producer", Make<CStringObject>(CTextString(producer + std::u16string(kVersion))));
    }
}

} // namespace PDF
