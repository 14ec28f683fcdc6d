#pragma once

#include "base/map.h"
#include "base/object.h"
#include "base/streams/stream.h"
#include "base/streams/textstream.h"

#include <string>
#include <string_view>

namespace BSE {

// Sections in brackets, lines of key=value, comments behind a semicolon at the start of a line. Names are
// found whatever their case (A to Z); of two sections with the same name the later one counts.
class CIniFile final : public CObject {
public:
    struct Entry {
        std::u16string key; // as written
        std::u16string value;
    };

    class CSection final : public CObject {
    public:
        [[nodiscard]] bool IsValid() const override { return true; }
        // By lower-case key, in the order of the file.
        [[nodiscard]] const CBasicMap<std::u16string, Entry>& GetEntries() const { return m_entries; }

    private:
        friend class CIniFile;
        CBasicMap<std::u16string, Entry> m_entries;
    };

    [[nodiscard]] static CObjectPtr<CIniFile> Load(CByteStreamPtr stream,
                                                   TextEncoding encoding = TextEncoding::Detect);

    [[nodiscard]] bool IsValid() const override { return true; }
    // Null when there is none; lives as long as this object.
    [[nodiscard]] const CSection* GetSection(std::u16string_view name) const;

private:
    void AddSection(std::u16string_view line);
    void AddEntry(std::u16string_view line);

    CObjectMap<std::u16string, CSection> m_sections;
    CObjectPtr<CSection> m_current; // while loading
};

} // namespace BSE
