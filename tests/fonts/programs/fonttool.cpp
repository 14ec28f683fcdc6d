// Reads, changes and writes font programs from the command line. A font is a file, or a stream of a PDF file:
// FILE.pdf#NUMBER.
//
//     fonttool info FONT
//     fonttool rewrite IN OUT
//     fonttool subset IN OUT GLYPHS     such as 0,3,7-12
//     fonttool merge A B OUT
//     fonttool convert IN OUT           to the Compact Font Format
//     fonttool export IN OUT            a font file to install: .otf, .ttf or .pfb
//     fonttool find FOLDER TEXT FONT... which of its fonts draw a text in place of standard fonts
//     fonttool judge FILE...            subsets each font, or all fonts of a PDF file, and tells which glyphs
//                                       FreeType draws otherwise than before
#include "fontjudge.h"
#include "programfont.h"

#include "base/unicode.h"
#include "fonts/programs/fontfile.h"
#include "fonts/programs/fontprogram.h"
#include "fonts/programs/installedfontcollection.h"
#include "pdf/core/file.h"
#include "tests/toolsupport.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <fstream>
#include <map>
#include <string>

namespace {

using namespace PDF;
using TBytes = std::vector<std::uint8_t>;
using TArguments = std::span<const std::string>;

// Opens the file at its end, so that the position gives the size. A file that can't be opened
// gives no bytes, the same as an empty one.
TBytes ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    TBytes data(file ? static_cast<std::size_t>(file.tellg()) : 0);
    file.seekg(0);
    file.read(reinterpret_cast<char*>(data.data()), static_cast<std::streamsize>(data.size()));
    return data;
}

bool WriteFile(const std::string& path, std::span<const std::uint8_t> data) {
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(data.data()), static_cast<std::streamsize>(data.size()));
    return file.good();
}

bool OpenPdf(CFile& file, const std::string& path) {
    return file.Open(OpenFile(path, BSE::FileMode::Read, &file)) && file.Authenticate(CTextString(u""));
}

// Reads until a call gives nothing, as the decoded size isn't known before. An object without a
// valid stream gives no bytes.
TBytes ReadStream(const CObjectPtr& object) {
    TBytes data;
    const BSE::CByteStreamPtr stream = object.GetDecodedStream();
    unsigned char buffer[8192];
    while (stream.IsValid()) {
        const std::uint64_t count = stream->Read(buffer, sizeof buffer);
        if (count == 0) break;
        data.insert(data.end(), buffer, buffer + count);
    }
    return data;
}

TBytes ReadFont(const std::string& path) {
    // The last # counts, so folders and names may contain others: "a#b.pdf#12" is stream 12 of
    // "a#b.pdf". A path without one is read as a plain font file.
    const std::size_t mark = path.rfind('#');
    if (mark == std::string::npos) return ReadFile(path);
    std::uint32_t number = 0;
    std::from_chars(path.data() + mark + 1, path.data() + path.size(), number);
    CFile file;
    if (!OpenPdf(file, path.substr(0, mark))) return {};
    return ReadStream(file.GetInputObject(number));
}

// Gives null after telling the user, so callers only have to return their exit code.
std::unique_ptr<CFontProgram> OpenFont(const std::string& path) {
    auto program = CFontProgram::Create(ReadFont(path));
    if (!program) std::fprintf(stderr, "%s: not understood, to be left as it is\n", path.c_str());
    return program;
}

// The result is an exit code, which the commands hand on to main.
int Save(const CFontProgram& program, const std::string& path) {
    const auto font = program.Write();
    if (font && WriteFile(path, font->data)) return 0;
    std::fprintf(stderr, "%s: can't be written\n", path.c_str());
    return 1;
}

const char* GetFormat(const CFontProgram& program) {
    // Indexed by the value of OutlineFormat, so the order has to follow that enumeration.
    static constexpr const char* kNames[] = {"", "Type 1", "TrueType", "CFF"};
    return kNames[static_cast<int>(program.GetOutlineFormat())];
}

int Show(TArguments arguments) {
    const auto program = OpenFont(arguments[0]);
    if (!program) return 1;
    const CFontMetrics metrics = program->GetMetrics();
    std::printf("%s: %s outlines, %d glyphs, selected by %s\n", BSE::ToUtf8(program->GetFontName()).c_str(),
                GetFormat(*program), program->GetGlyphCount(), program->IsCIDKeyed() ? "number" : "name");
    std::printf("weight %d, flags %#x, angle %g, ascent %g, descent %g, box %g %g %g %g\n", metrics.weight,
                metrics.flags, metrics.italicAngle, metrics.ascent, metrics.descent, metrics.box.x1,
                metrics.box.y1, metrics.box.x2, metrics.box.y2);
    const std::vector<double> widths = program->GetWidths();
    const std::vector<std::string> names = program->GetGlyphNames();
    const std::vector<char16_t> unicodes = program->GetUnicodes();
    // The lists may be shorter than the number of glyphs, so each is checked on its own; a missing
    // entry shows as "-", 0000 or 0.
    for (std::size_t glyph = 0; glyph < program->GetGlyphCount(); ++glyph) {
        std::printf("%zu\t%s\t%04X\t%g%s\n", glyph, glyph < names.size() ? names[glyph].c_str() : "-",
                    glyph < unicodes.size() ? static_cast<unsigned>(unicodes[glyph]) : 0,
                    glyph < widths.size() ? widths[glyph] : 0,
                    program->HasOutline(static_cast<std::uint16_t>(glyph)) ? "" : "\tblank");
    }
    return 0;
}

int Rewrite(TArguments arguments) {
    const auto program = OpenFont(arguments[0]);
    return program ? Save(*program, arguments[1]) : 1;
}

// A list such as 0,3,7-12.
void MarkGlyphs(CFontProgram& program, std::string_view list) {
    std::vector<bool>& used = program.GetUsedGlyphs();
    // Each round takes one entry and the comma behind it: "0,3,7-12" becomes "3,7-12", then
    // "7-12", then nothing. At least one character goes each time, so the loop ends even where no
    // number stands.
    while (!list.empty()) {
        std::size_t first = 0;
        auto [end, error] = std::from_chars(list.begin(), list.end(), first);
        // A single number is a range of one. This also holds for "7-", where no second number can
        // be read, while "12-7" marks nothing.
        std::size_t last = first;
        if (end != list.end() && *end == '-') end = std::from_chars(end + 1, list.end(), last).ptr;
        for (std::size_t glyph = first; glyph <= last && glyph < used.size(); ++glyph) used[glyph] = true;
        list.remove_prefix(std::min(list.size(), static_cast<std::size_t>(end - list.begin()) + 1));
    }
}

int Subset(TArguments arguments) {
    const auto program = OpenFont(arguments[0]);
    if (!program) return 1;
    MarkGlyphs(*program, arguments[2]);
    // The glyphs have to be marked by now. The parts of composed glyphs are added before anything
    // is removed, and if that fails, Subset isn't called at all. The font is written in either
    // case, so OUT exists even when no glyph could go.
    program->Optimize(kUsedByComposite);
    if (!program->AddComponentGlyphs() || !program->Subset(kUsedByComposite))
        std::fputs("nothing removed\n", stderr);
    return Save(*program, arguments[1]);
}

int Merge(TArguments arguments) {
    const auto program = OpenFont(arguments[0]);
    const auto other = OpenFont(arguments[1]);
    if (!program || !other) return 1;
    // In the order of MergeResult. Only a refusal ends without a file; with nothing to add, the
    // first font is still written.
    static constexpr const char* kResults[] = {"refused", "merged", "nothing to add"};
    const MergeResult result = program->Merge(*other, kUsedBySimple);
    std::puts(kResults[static_cast<int>(result)]);
    return result == MergeResult::Refused ? 1 : Save(*program, arguments[2]);
}

int Convert(TArguments arguments) {
    const auto program = OpenFont(arguments[0]);
    const auto converted = program ? program->ConvertToCFF() : nullptr;
    if (!converted) return 1;
    return Save(*converted, arguments[1]);
}

int Export(TArguments arguments) {
    const auto program = OpenFont(arguments[0]);
    if (!program) return 1;
    const std::string& path = arguments[1];
    // The ending decides, in lower case only; any other than .pfb and .ttf gives OpenType. The
    // metrics that come with a Type 1 file are not written.
    const FontFileFormat format = path.ends_with(".pfb")   ? FontFileFormat::Type1
                                  : path.ends_with(".ttf") ? FontFileFormat::TrueType
                                                           : FontFileFormat::OpenType;
    const auto file = MakeFontFile(*program, CProgramFont(*program), format);
    return file && WriteFile(path, file->data) ? 0 : 1;
}

int Find(TArguments arguments) {
    const auto fonts = CInstalledFontCollection::Create();
    fonts->AddFolder(BSE::ToUtf16(arguments[0]));
    // The names start behind the folder and the text. One that is no standard font ends the
    // command with 1, after the results of those before it have been printed.
    for (const std::string& name : arguments.subspan(2)) {
        const CStandardFont* wanted = FindStandardFont(BSE::ToUtf16(name));
        if (!wanted) return 1;
        const auto found = fonts->FindSubstitutes(BSE::ToUtf16(arguments[1]), *wanted);
        std::printf("%s: %s\n", name.c_str(),
                    found.empty() ? "none" : BSE::ToUtf8(found.front()->displayName).c_str());
    }
    return 0;
}

// The place in the list is the glyph's number in this program. Subsetting and merging may change
// numbers, so Compare finds a glyph again by its id.
std::vector<std::string> GetGlyphIds(const CFontProgram& program) {
    std::vector<std::string> ids;
    for (std::uint16_t glyph = 0; glyph < program.GetGlyphCount(); ++glyph)
        ids.push_back(program.GetGlyphId(glyph));
    return ids;
}

// Subsets fonts, merges subsets, and counts by format what became of them.
class CJudgement {
public:
    // Each step that fails ends the judgement under a heading of its own, so the counts tell how
    // far fonts got. Merging is tried only when the subset alone is drawn as before, as otherwise
    // a fault couldn't be put down to the merge.
    void Judge(const std::string& name, std::span<const std::uint8_t> data) {
        const CFontJudge before(data);
        const auto program = CFontProgram::Create(data);
        // There is no program to ask for its format here, so FreeType's word for it is used; "no
        // font" means that FreeType can't open the data either.
        if (!program) return Count(before.GetFormat() + std::string(": not understood"), name);
        const std::string format = GetFormat(*program);
        const std::vector<std::string> ids = GetGlyphIds(*program);
        const auto subset = MakeSubset(data, 1);
        if (!subset) return Count(format + ": left whole", name);
        const auto font = subset->program->Write();
        if (!font) return Count(format + ": not written", name);
        // Without FreeType's view of the original there is nothing to compare with.
        if (!before.IsOpen()) return Count(format + ": opened by us alone", name);
        const std::string fault = Compare(before, ids, subset->kept, *subset->program, font->data);
        if (!fault.empty()) return Count(format + ": drawn otherwise", name + fault);
        // Only fonts whose subset is drawn as before enter the sums, so that a damaged subset
        // can't pass for a saving.
        m_before += data.size();
        m_after += font->data.size();
        Count(format + ": subset equal", {});
        JudgeMerge(name, format + " by code", data, kUsedBySimple);
        // TrueType fonts are merged a second time under the other kind of use, so one such font
        // can add to several counts.
        if (program->GetOutlineFormat() == OutlineFormat::TrueType)
            JudgeMerge(name, format + " by number", data, kUsedByComposite);
    }
    void Print() const {
        for (const auto& [what, count] : m_counts) std::printf("%5zu %s\n", count, what.c_str());
        std::printf("%zu bytes became %zu\n", m_before, m_after);
    }

private:
    struct TSubset {
        std::unique_ptr<CFontProgram> program;
        // Indexed by the glyph numbers of the font before subsetting, with the parts of composed
        // glyphs included.
        std::vector<bool> kept;
    };

    // Merges two subsets that overlap.
    void JudgeMerge(const std::string& name, const std::string& kind, std::span<const std::uint8_t> data,
                    unsigned use) {
        // The first lacks glyphs 1, 4, 7 and so on, the second 2, 5, 8 and so on, unless a
        // composed glyph needs them. They share 0, 3, 6, and each has glyphs the other lacks, so
        // the merge has something to add.
        const auto first = MakeSubset(data, 1);
        const auto second = MakeSubset(data, 2);
        if (!first || !second || first->program->Merge(*second->program, use) == MergeResult::Refused)
            return Count(kind + ": merge refused", name);
        const auto merged = first->program->Write();
        if (!merged) return Count(kind + ": merged, not written", name);
        // Both lists come from the same data and so have the same length and numbering. The merged
        // font has to draw what either of them kept.
        std::vector<bool> kept = first->kept;
        for (std::size_t glyph = 0; glyph < kept.size(); ++glyph)
            kept[glyph] = kept[glyph] || second->kept[glyph];
        const CFontJudge before(data);
        // The ids are taken from the untouched font, because kept counts by its numbers; the
        // merged program supplies the new places inside Compare.
        const std::string fault =
            Compare(before, GetGlyphIds(*CFontProgram::Create(data)), kept, *first->program, merged->data);
        Count(kind + (fault.empty() ? ": merged equal" : ": merged, drawn otherwise"),
              fault.empty() ? fault : name + fault);
    }

    // Without every third glyph.
    static std::optional<TSubset> MakeSubset(std::span<const std::uint8_t> data, std::size_t removed) {
        // The data must be that of a font which could be opened before; Judge makes sure of it.
        TSubset subset{CFontProgram::Create(data), {}};
        std::vector<bool>& used = subset.program->GetUsedGlyphs();
        // With removed = 1, glyphs 0, 2, 3, 5 and 6 stay, and 1 and 4 go.
        for (std::size_t glyph = 0; glyph < used.size(); ++glyph) used[glyph] = glyph % 3 != removed;
        if (!subset.program->AddComponentGlyphs()) return std::nullopt;
        // A copy, taken after the parts of composed glyphs are marked and before Subset runs,
        // since used is the program's own list.
        subset.kept = used;
        subset.program->Optimize(kUsedBySimple | kUsedBySymbolic);
        // A subset that was refused leaves a program that can still be written and compared, so
        // the result doesn't matter here.
        static_cast<void>(subset.program->Subset(kUsedBySimple));
        return subset;
    }

    // The first kept glyph that isn't drawn as before; empty when all are.
    static std::string Compare(const CFontJudge& before, std::span<const std::string> ids,
                               const std::vector<bool>& kept, const CFontProgram& program,
                               std::span<const std::uint8_t> font) {
        const CFontJudge after(font);
        // The faults start with a space because they are appended to the name of the font.
        if (!after.IsOpen()) return " can't be opened";
        std::map<std::string, unsigned> places;
        // The size before the insertion is the glyph's new number: 0 for the first id, 1 for the
        // second. That needs ids that differ from each other.
        for (const std::string& id : GetGlyphIds(program))
            places.try_emplace(id, static_cast<unsigned>(places.size()));
        for (unsigned glyph = 0; glyph < kept.size(); ++glyph) {
            if (!kept[glyph]) continue;
            const auto place = places.find(ids[glyph]);
            // A kept glyph that has gone missing is a fault too. One that FreeType can draw
            // neither before nor after gives two empty lists and counts as equal.
            if (place == places.end() || before.Draw(before.FindGlyph(place->first, glyph)) !=
                                             after.Draw(after.FindGlyph(place->first, place->second)))
                return " glyph " + std::to_string(glyph);
        }
        return {};
    }

    // An empty name counts without printing a line, which is how good results stay out of the list
    // of faults.
    void Count(const std::string& what, const std::string& name) {
        ++m_counts[what];
        if (!name.empty()) std::printf("%s: %s\n", name.c_str(), what.c_str());
    }

    std::map<std::string, std::size_t> m_counts;
    std::size_t m_before = 0;
    std::size_t m_after = 0;
};

int Judge(TArguments arguments) {
    CJudgement judgement;
    for (const std::string& path : arguments) {
        // "FILE.pdf#12" doesn't end in .pdf and so is judged as a single font, while "FILE.pdf"
        // stands for all of its fonts.
        if (!path.ends_with(".pdf")) {
            judgement.Judge(path, ReadFont(path));
            continue;
        }
        CFile file;
        // A PDF file that can't be opened is passed over, so that the rest of a long list is still
        // judged.
        if (!OpenPdf(file, path)) continue;
        // Serves as a sorted set; the bool is not used. A font program that several descriptors
        // share is judged once.
        std::map<std::uint32_t, bool> fonts;
        // Object 0 of a PDF file is the head of the list of free objects and holds nothing.
        for (std::uint32_t number = 1; number < file.GetObjectCount(); ++number) {
            const CObjectPtr object = file.GetInputObject(number);
            if (!object.IsDictionary()) continue;
            // A font descriptor keeps its program under one of these keys: the first for Type 1,
            // the second for TrueType, the third for compact and OpenType fonts.
            for (const char* key : {"FontFile", "FontFile2", "FontFile3"}) {
                const CObjectPtr font = object[key];
                // Streams are indirect objects in PDF, and the number is needed to read the font
                // later and to name it in the output.
                if (font.IsIndirect()) fonts.try_emplace(font.GetObjNumber());
            }
        }
        for (const auto& [number, isFont] : fonts)
            judgement.Judge(path + '#' + std::to_string(number), ReadStream(file.GetInputObject(number)));
    }
    judgement.Print();
    // Differences show in the printed counts, not in the exit code.
    return 0;
}

struct TCommand {
    std::string_view name;
    // The least number of arguments behind the name. The commands index their arguments without a
    // check and rely on it; find and judge take more.
    std::size_t arguments;
    int (*run)(TArguments);
};
constexpr TCommand kCommands[] = {{"info", 1, Show},   {"rewrite", 2, Rewrite}, {"subset", 3, Subset},
                                  {"merge", 3, Merge}, {"convert", 2, Convert}, {"export", 2, Export},
                                  {"find", 3, Find},   {"judge", 1, Judge}};

} // namespace

int main(int count, char** values) {
    const std::vector<std::string> arguments(values + 1, values + count);
    // Checked first because an empty span has no part from 1 on. The span only refers to the
    // strings in arguments, which live until the command has returned.
    const TArguments rest = arguments.empty() ? TArguments() : TArguments(arguments).subspan(1);
    for (const TCommand& command : kCommands) {
        // Too few arguments count like an unknown command and lead to the usage text and exit code
        // 2, which keeps them apart from a command that failed with 1.
        if (!arguments.empty() && command.name == arguments[0] && rest.size() >= command.arguments)
            return command.run(rest);
    }
    std::fputs("usage: fonttool info|rewrite|subset|merge|convert|export|find|judge FONT...\n", stderr);
    return 2;
}
