// Encodings of composite fonts.
#pragma once

#include "fonts/formats/cjktables.h"
#include "pdf/fonts/encoding.h"
#include "pdf/fonts/sharedparts.h"

#include <memory>

namespace PDF {

class CCMapEncoding final : public CEncoding {
public:
    // A predefined CMap with its character collection. One that isn't known falls into codes like Identity-H,
    // but has CIDs for none of them.
    explicit CCMapEncoding(std::string_view name);
    // An embedded CMap, null when it can't be read. Its collection is that of the font, by SetOrdering.
    explicit CCMapEncoding(std::shared_ptr<const CCodeMap> map);

    [[nodiscard]] const CCodeMap& GetCodeMap() const { return *m_map; }

    [[nodiscard]] bool HasUnicode() const override { return m_ordering && m_ordering->HasUnicode(); }
    [[nodiscard]] std::u16string GetUnicode(std::uint16_t cid) const override;
    bool GetUnicodes(std::span<char16_t> unicodes) const override;
    [[nodiscard]] std::bitset<128> GetUnicodeRanges() const override;
    [[nodiscard]] std::optional<std::uint16_t> GetCode(char16_t character) const override; // a CID

    [[nodiscard]] std::string_view GetName() const override { return m_map->name; }
    [[nodiscard]] bool IsIdentity() const override { return m_map->IsIdentity(); }
    [[nodiscard]] bool IsVertical() const override { return m_map->isVertical; }
    [[nodiscard]] CCharacterCode ReadCode(std::string_view text) const override {
        return m_map->ReadCode(text);
    }
    [[nodiscard]] std::optional<std::uint16_t> GetCID(CCharacterCode code) const override {
        return m_isKnown ? m_map->GetCID(code) : std::nullopt;
    }
    [[nodiscard]] bool HasCharacter(CCharacterCode code) const override { return m_map->HasCharacter(code); }
    [[nodiscard]] std::string GetBytes(std::uint16_t cid) const override;
    [[nodiscard]] int GetCodeLength() const override { return m_map->GetCodeLength(); }
    [[nodiscard]] std::uint32_t GetCodeCount() const override;
    void SetOrdering(std::string_view name) override { m_ordering = FindCJKOrdering(name); }
    [[nodiscard]] std::string_view GetOrdering() const override;

private:
    std::shared_ptr<const CCodeMap> m_map;
    bool m_isKnown = true;
    const CCJKOrdering* m_ordering = nullptr;
};

// The CMap in a stream with all that it builds on; null when the stream can't be read.
[[nodiscard]] std::shared_ptr<const CCodeMap> ReadCMap(const CObjectPtr& stream, CSharedParts& shared);

} // namespace PDF
