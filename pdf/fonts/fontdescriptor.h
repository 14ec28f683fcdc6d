// Font descriptors and the programs embedded through them (ISO 32000-1, 9.8 and 9.9). The document's
// CFontCache owns both.
#pragma once

#include "fonts/programs/fontprogram.h"
#include "pdf/core/object.h"

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

namespace PDF {

// The stream of a font program, and the program in it, for all fonts that use it: large programs can have
// many, each with an encoding of its own.
class CFontFile {
public:
    using TGlyphMap = std::shared_ptr<const std::vector<std::uint16_t>>; // by code, see CFont::GetGlyphMap

    explicit CFontFile(CObjectPtr object, PS::TSteps steps = {})
        : m_object(std::move(object)), m_steps(std::move(steps)) {}

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }

    // Null when it can't be read; it must stay in its stream as it is then.
    [[nodiscard]] CFontProgram* GetProgram();
    void SetProgram(std::unique_ptr<CFontProgram> program);
    // Fonts remember which glyphs their codes show until this changes. Whoever changes the program's glyphs
    // without the two operations below calls OnProgramChanged.
    [[nodiscard]] std::uint64_t GetVersion() const { return m_version; }
    void OnProgramChanged();
    // Thousands of fonts may have the same map, with an entry for each of 65,536 codes: they hold one.
    [[nodiscard]] TGlyphMap ShareGlyphMap(std::vector<std::uint16_t> map);
    // Leaves only the marked glyphs and what they are composed of. False when there is nothing to gain, or it
    // can't be done.
    bool Subset(unsigned use);
    // After this the other file's descriptors use this one, unless it was refused.
    MergeResult Merge(CFontFile& other, unsigned use);

    // Puts the program into its stream, with the entries that describe it. False, and the stream is as it
    // was, when there is no program or its format can't express it.
    bool Write(std::string_view filter = "FlateDecode");

    // As those of CFont.
    std::uint32_t marks = 0;

private:
    friend class CFontDescriptor;

    CObjectPtr m_object;
    PS::TSteps m_steps; // of the document
    std::unique_ptr<CFontProgram> m_program;
    bool m_isLoaded = false;
    std::uint64_t m_version = 0;
    TGlyphMap m_lastGlyphMap;
    CFontFile* m_successor = nullptr; // has taken over the program
};

class CFontDescriptor {
public:
    CFontDescriptor(CObjectPtr object, CFontFile* file) : m_object(std::move(object)), m_file(file) {}

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }

    // See FontFlag.
    [[nodiscard]] unsigned GetFlags() const;
    [[nodiscard]] double GetMissingWidth() const { return m_object["MissingWidth"].GetReal(); }

    // The entry that holds the embedded program: "FontFile", "FontFile2" or "FontFile3"; empty without one.
    [[nodiscard]] std::string_view GetFontFileKey() const;
    [[nodiscard]] CFontFile* GetFontFile() const;
    [[nodiscard]] CFontProgram* GetProgram() const;

private:
    CObjectPtr m_object;
    mutable CFontFile* m_file;
};

} // namespace PDF
