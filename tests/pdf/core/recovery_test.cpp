/*
 * Builds small PDF files as strings, breaks one place in them and checks what CFile still reads.
 * Text goes from SpellFile through Update, which appends a revision, and Replace, which does the
 * damage, into MakeMemory and CFile::Open; the value of object 2 or of the catalog's key Deleted
 * then tells which revision or copy was used. Where a CErrorRecorder is passed along, its codes
 * show whether the reader noticed the damage. Update computes positions from the text it is given,
 * so it matters whether damage comes before or after it. The tests on hostile files bound counts,
 * lengths and time instead.
 */
#include "base/errorcodes.h"
#include "linearizer/linearizer.h"
#include "tests/errorrecorder.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace PDF;

namespace {

// Swaps one occurrence, the first or, with `last`, the final one. If `from` isn't found, the
// expectation fails and std::string::replace then throws std::out_of_range, so a case can't
// quietly run on undamaged text. When `from` and `to` differ in length, what stands behind them
// moves and positions written earlier no longer fit it.
std::string Replace(std::string text, std::string_view from, std::string_view to, bool last = false) {
    const std::size_t position = last ? text.rfind(from) : text.find(from);
    EXPECT_NE(position, std::string::npos) << from;
    return text.replace(position, from.size(), to);
}

// Appends an update that gives object 2 another value and deletes object 3.
std::string Update(std::string text, std::string_view value) {
    // Takes the digits between the last `startxref` and the last `%%EOF`: 10 skips the word and
    // its line feed, 11 also leaves out the line feed before the marker. Searching from the back
    // lets updates be stacked, each /Prev naming the section before it. Both words must still be
    // whole here, so damage to them has to come after this call.
    const std::string previous =
        text.substr(text.rfind("startxref") + 10, text.rfind("%%EOF") - text.rfind("startxref") - 11);
    // Rows of a table have a fixed width, so position 123 is written as 0000000123.
    const auto digits = [](std::size_t position) {
        const std::string number = std::to_string(position);
        return std::string(10 - number.size(), '0') + number;
    };
    // This position and that of the section are taken from the length so far, right before the
    // piece they name is appended. They therefore count whatever precedes the header too.
    const std::size_t object = text.size();
    text += "2 0 obj\n" + std::string(value) + "\nendobj\n";
    const std::size_t section = text.size();
    // Object 0 heads the list of free objects and names 3 as the next. The second part puts object
    // 2 at its new place and marks 3 as free with generation 1.
    text += "xref\n0 1\n0000000003 65535 f \n2 2\n" + digits(object) + " 00000 n \n0000000000 00001 f \n";
    return text + "trailer\n<</Size 4/Root 1 0 R/Prev " + previous + ">>\nstartxref\n" +
           std::to_string(section) + "\n%%EOF\n";
}

// Object 2 shows by its value which revision was read. Object 3 can be asked for by number or
// reached through the catalog, which matters once an update has deleted it.
const std::string kFile = SpellFile({"<</Type/Catalog/Pages 2 0 R/Deleted 3 0 R>>", "(old)", "(deleted)"});
// Makes what is appended so long that no reader finds the `startxref` before it.
const std::string kLong = "%" + std::string(4096, 'x');

// A file that doesn't open gets a text of its own, because an object of which nothing is left is
// expected to read as an empty string.
std::string ReadObject(const std::string& text, std::uint32_t number) {
    CFile file;
    if (!file.Open(MakeMemory(text))) return "(not opened)";
    return std::string(file.GetObject(number).GetString().GetBytes());
}

} // namespace

TEST(DamagedFiles, NeverFallBackToAnOlderRevision) {
    const std::string updated = Update(kFile, "(new)" + kLong);
    const std::size_t section = updated.rfind("xref\n0 1");
    // Words that kFile contains too are replaced from the back, so that the update is hit. The row
    // needs no such care: only the update has a row with position zero and generation 1 behind a
    // used one. The upload's first lines are 10 bytes long, so the positions in kFile are 10 too
    // low there while those of the update are right. In the last case the second file counts from
    // its own header instead.
    const struct {
        const char* what;
        std::string text;
    } cases[] = {
        {"intact", updated},
        {"end-of-file marker", Replace(updated, "%%EOF", "%#EOF", true)},
        {"startxref", Replace(updated, "startxref", "startxrex", true)},
        {"position of the section", Replace(updated, "startxref\n", "startxref\n9", true)},
        {"section", Replace(updated, "xref\n0 1", "xrxf\n0 1", true)},
        {"row", Replace(updated, " 00000 n \n0000000000 00001", " 0x000 n \n0000000000 00001")},
        {"trailer", Replace(updated, "trailer", "trbiler", true)},
        {"cut before the section", updated.substr(0, section)},
        {"cut in the trailer", updated.substr(0, updated.rfind("/Root"))},
        {"two updates, the last one damaged",
         Replace(Update(Update(kFile, "(x)"), "(new)"), "%%EOF", "", true)},
        {"the lines of an upload, and an update that counts them",
         Update("--upload\n\n" + kFile + "--upload--\n", "(new)")},
        {"those lines, and another file", kFile + "--upload--\n" + SpellFile({"<<>>", "(new)", "3", "4"})},
    };
    for (const auto& c : cases) EXPECT_EQ(ReadObject(c.text, 2), "new") << c.what;
    // With its own header broken, the newest object 2 can't be found. The result must be empty and
    // not "old", since an outdated value would pass for the current one.
    EXPECT_EQ(ReadObject(Replace(updated, "2 0 obj", "2 0 oxj", true), 2), "") << "nothing is left of it";
}

TEST(DamagedFiles, DoNotBringBackATitleThatAnUpdateRemoved) {
    // Object 1 serves as catalog and as document information here. The trailer that Update writes
    // has no /Info, which is how the title gets removed; reading the older trailer for want of a
    // key would bring it back.
    const std::string updated =
        Update(SpellFile({"<</Title(Secret)/Pages 2 0 R>>", "(old)", "3"}, "/Info 1 0 R"), "(new)");
    // The 9 put before the digits makes a position such as 300 into 9300, far behind the end, so
    // the second text has to be read without its startxref.
    for (const std::string& text : {updated, Replace(updated, "startxref\n", "startxref\n9", true)}) {
        CFile file;
        ASSERT_TRUE(file.Open(MakeMemory(text)));
        EXPECT_FALSE(file.GetInfo());
    }
}

// Programs write over longer files and leave their ends; saves and transfers break off.
TEST(DamagedFiles, AreNotChangedByLeftovers) {
    const std::string updated = Update(kFile, "(new)");
    // Only the word is taken out, the table stays. Together with a tail that is cut off, this
    // leaves the reader to choose between a whole older object and an unfinished newer one.
    const std::string lost = Replace(kFile, "startxref", "");
    const std::string compressed = Replace(SpellCompressedFile(), "startxref", "");
    // The defaults describe the usual outcome: the tail is ignored and no error is recorded.
    // Several tails start in the middle of an object or a row, as the rest of an overwritten file
    // does. That sets "many of them" apart from the update cut before its section in
    // NeverFallBackToAnOlderRevision, which follows the end marker with a whole object and must
    // win. In the cases that aren't sound, the newer object 2 has no end, so the older value is
    // kept but an error must be recorded.
    const struct {
        const char* what;
        std::string text;
        std::string value = "old";
        bool isSound = true;
    } cases[] = {
        {"whole objects", kFile + "/X 1>>\nendobj\n2 0 obj\n(left over)\nendobj\n1 0 obj\n<</Type"},
        {"an update without its section", updated.substr(0, updated.rfind("xref\n0 1"))},
        {"many of them", kFile + "/X 1>>\nendobj\n2 0 obj\n(left over)" + kLong + "\nendobj\n"},
        {"the end of a longer file", kFile + "00 n \ntrailer\n<</Root 2 0 R>>\nstartxref\n99\n%%EOF\n"},
        {"most of a longer, linearized file",
         kFile + "/Prev 999>>\nstartxref\n0\n%%EOF\n2 0 obj\n<</Prev 1 0 R>>\nendobj\n"
                 "xref\n0 1\n0000000000 65535 f \ntrailer\n<</Size 4>>\nstartxref\n99\n%%EOF\n"},
        {"a long update that is cut in its object", kFile + "2 0 obj\n(cut" + kLong, "old", false},
        {"no table, and a cut object", lost + "2 0 obj\n(cut", "old", false},
        {"no table, and a cut stream", lost + "2 0 obj\n<</Length 9>>stream\ncut", "old", false},
        {"no table, and a cut object that was compressed", compressed + "2 0 obj\n(cut", "compressed", false},
    };
    for (const auto& c : cases) {
        CErrorRecorder errors;
        CFile file(&errors);
        ASSERT_TRUE(file.Open(MakeMemory(c.text))) << c.what;
        // Compares both ways: a sound file must record nothing, and a damaged one must record
        // something.
        EXPECT_EQ(errors.codes.empty(), c.isSound) << c.what;
        EXPECT_EQ(file.GetObject(2).GetString().GetBytes(), c.value) << c.what;
    }
}

TEST(DamagedFiles, AreReadAsTheirWritersMeantThem) {
    // The text " 7 0 obj " looks like the start of an object but belongs to a string. With 40,000
    // characters on either side it is far from both ends of that string, and the 80,009 characters
    // must come back whole.
    const std::string script = std::string(40'000, 'x') + " 7 0 obj " + std::string(40'000, 'y');
    // With the first number raised to 1, the row of object 3 counts for object 4, so trusting the
    // table would give "3" instead of "4"; the update lists only 0, 2 and 3 and corrects nothing
    // about 4. In the third case the last position that starts with eight zeros is changed, for
    // example from 0000000077 to 0000009977. The root that names a stream must be passed over in
    // favour of the object that has /Type/Catalog.
    const struct {
        const char* what;
        std::string text;
        std::string value; // of the object that Deleted leads to
    } cases[] = {
        {"first number one too high, corrected by no update",
         Update(Replace(SpellFile({"<</Deleted 4 0 R>>", "2", "3", "(4)"}), "xref\n0", "xref\n1"), "(new)"),
         "4"},
        {"a row that calls an object free", Replace(kFile, " 00000 n \ntrailer", " 00000 f \ntrailer"),
         "deleted"},
        {"a row that points behind its table, and an update",
         Update(Replace(SpellFile({"<</Deleted 4 0 R>>", "2", "3", "(4)"}), "00000000", "00000099", true),
                "(new)"),
         "4"},
        {"a root that names a stream",
         Replace(SpellFile({"<</Type/Catalog/Pages 2 0 R/Deleted 2 0 R>>", "(2)", SpellStream("", "x")}),
                 "/Root 1", "/Root 3"),
         "2"},
        {"a string about objects", SpellFile({"<</Deleted 2 0 R>>", "(" + script + ")"}), script},
        {"a space in the header", Replace(kFile, "%PDF-1.7", "%PDF- 1.7"), "deleted"},
    };
    for (const auto& c : cases) {
        CFile file;
        const bool isOpen = file.Open(MakeMemory(c.text));
        EXPECT_EQ(isOpen ? file.GetRoot()["Deleted"].GetString().GetBytes() : "(not opened)", c.value)
            << c.what;
    }
    // The data are 3 bytes long. A length of 5 ends inside `endstream`, 12 one letter before its
    // end, 13 exactly behind it and 14 one byte further, yet each must give "abc".
    for (const char* length : {"5", "12", "13", "14"}) {
        CFile file;
        ASSERT_TRUE(file.Open(MakeMemory(
            SpellFile({"<<>>", "<</Length " + std::string(length) + ">>\nstream\nabc\nendstream"}))));
        EXPECT_EQ(ReadText(file.GetInputObject(2).GetStream()), "abc") << length;
    }
}

TEST(DamagedFiles, KeepWhatWasDeletedAway) {
    const std::string head = "0 4\n0000000000 65535 f \n";
    const std::string newHead = "0 1\n0000000003 65535 f \n";
    const std::string updated = Update(kFile, "(new)");
    const std::string twice = Update(updated, "(newest)" + kLong);
    // Object 3 still stands in the bytes of these files, and the catalog still refers to it, so
    // only the free row of an update keeps it away. Both row heads that the third case takes out
    // stand behind the `xref` of their section; the first goes before Update measures the text, so
    // the positions stay right. In the last case the newest section is lost, and the deletion has
    // to come from the section before it.
    const struct {
        const char* what;
        std::string text;
        bool isSound = true;
    } cases[] = {
        {"intact", updated},
        {"a web page behind the end", updated + "<object data='x'></object>"},
        {"no row for object 0", Replace(Update(Replace(kFile, head, "1 3\n"), "(new)"), newHead, "")},
        {"no end-of-file marker", updated.substr(0, updated.rfind("%%EOF")), false},
        {"a newer update without its end", twice.substr(0, twice.rfind("xref\n0 1")), false},
    };
    for (const auto& c : cases) {
        CErrorRecorder errors;
        CFile file(&errors);
        ASSERT_TRUE(file.Open(MakeMemory(c.text))) << c.what;
        EXPECT_EQ(errors.codes.empty(), c.isSound) << c.what;
        // Asked by number and through the catalog, as a reader that looks up a reference could
        // find the object by another way.
        EXPECT_FALSE(file.GetInputObject(3)) << c.what;
        EXPECT_FALSE(file.GetRoot()["Deleted"]) << c.what;
    }
}

// Their newest section stands in front of most objects, and their length is written into them.
TEST(LinearizedFiles, AreSoundWhateverTheirLength) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    ASSERT_TRUE(PDL::LinearizeStream(
        MakeMemory(SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                              "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                              SpellStream("", "q")})),
        "", memory, {}, nullptr));
    const std::string text = ReadText(memory);
    // Ends the file right behind the 5 letters of the marker, without a line end. The written
    // length may then no longer agree with the real one, nor does it with junk in front or line
    // feeds behind.
    const std::string cut = text.substr(0, text.rfind("%%EOF") + 5);
    for (const std::string& variant : {text, cut, "junk\n" + text, "junk\n" + cut, text + "\n\n\n"}) {
        CErrorRecorder errors;
        CFile file(&errors);
        ASSERT_TRUE(file.Open(MakeMemory(variant)));
        EXPECT_EQ(ReadText(file.GetRoot()["Pages"]["Kids"][0]["Contents"].GetStream()), "q");
        // Comparing with an empty list, not just asking whether it is empty, makes a failure print
        // the codes.
        EXPECT_EQ(errors.codes, std::vector<std::uint32_t>()) << variant;
    }
}

TEST(DamagedFiles, FindObjectsWhereverTheyStand) {
    // The data are 28 bytes up to the line end before `endstream`, so a length of 50 reaches
    // beyond the stream. Skipping by length would go wrong, and taking the inner "2 0 obj" for an
    // object would give the wrong value.
    const std::string stream = "<</Length 50>>\nstream\n2 0 obj\n(in a stream)\nendobj\nendstream";
    // A whole file as data has an object 2, a table and an `endstream` of its own. A search for
    // the first `endstream` would stop inside the attachment.
    const std::string embedded = SpellFile({"(x)", "(embedded)", "<</Length 3>>\nstream\nabc\nendstream"});
    const std::string attachment = SpellStream("", embedded);
    const auto spell = [](const std::string& third) {
        return SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "(old)", third});
    };
    // The extra space makes one row 21 bytes long instead of 20, so rows can't be found by
    // multiplying. For the attached file the last `startxref` is removed, because the first one
    // belongs to the attachment.
    const struct {
        const char* what;
        std::string text;
    } cases[] = {
        {"bytes before the header", "\x1B%junk\n" + kFile},
        {"position into a number", Replace(kFile, "startxref\n", "startxref\n1")},
        {"no table", Replace(kFile, "xref\n0 4", "\n")},
        {"rows under the wrong numbers", Replace(kFile, "xref\n0 4", "xref\n1 4")},
        {"no trailer", kFile.substr(0, kFile.find("trailer"))},
        {"two spaces in a row", Replace(kFile, " 00000 n", "  00000 n")},
        {"objects in streams", Replace(spell(stream), "startxref", "")},
        {"an attached file", Replace(spell(attachment), "startxref", "", true)},
    };
    for (const auto& c : cases) EXPECT_EQ(ReadObject(c.text, 2), "old") << c.what;
}

TEST(DamagedFiles, ReportOneWrongRow) {
    CErrorRecorder errors;
    CFile file(&errors);
    // Changes the last position that begins with eight zeros, which makes it 100 too high:
    // 0000000089 would become 0000000189. Each object must still be found, with a warning about
    // the position.
    ASSERT_TRUE(file.Open(MakeMemory(Replace(kFile, "00000000", "00000001", true))));
    for (std::uint32_t number = 1; number < 4; ++number) EXPECT_TRUE(file.GetObject(number)) << number;
    EXPECT_EQ(file.GetObject(3).GetString().GetBytes(), "deleted");
    EXPECT_TRUE(std::ranges::count(errors.codes, std::uint32_t{PDF_W_XREFOFF}) > 0);
}

TEST(DamagedFiles, SayWhereAndWhyTheirTableIsWrong) {
    CErrorRecorder errors;
    CFile file(&errors);
    const std::string text = Replace(kFile, " 00000 n", " 00000 x");
    ASSERT_TRUE(file.Open(MakeMemory(text)));
    // Uses at(), so an empty list throws instead of being read out of bounds.
    ASSERT_EQ(errors.codes.at(0), PDF_E_XREF);
    const BSE::CErrorProperties& properties = errors.errors[0]->GetProperties();
    ASSERT_TRUE(properties.Find("Offset") && properties.Find("Reason"));
    // The offset expected is the one right behind the wrong letter: " x" is two characters long.
    EXPECT_EQ(properties.Find("Offset")->GetInt(), static_cast<int>(text.find(" x") + 2));
    EXPECT_EQ(properties.Find("Reason")->GetText(), u"a row is neither used nor free");
}

TEST(DamagedFiles, GiveUpTheirCompressedObjects) {
    const std::string text = SpellCompressedFile();
    // Object 2 has no header of its own in this file, so a scan for "2 0 obj" can't find it; it
    // has to be unpacked from the object stream. That must work without the cross-reference
    // stream, which is object 4, and with a count /N of 9 where there are 2.
    const struct {
        const char* what;
        std::string text;
    } cases[] = {
        {"intact", text},
        {"startxref", Replace(text, "startxref", "startxxxx")},
        {"cross-reference stream", Replace(text, "4 0 obj", "4 0 oxj")},
        {"cut", text.substr(0, text.find("4 0 obj"))},
        {"index", Replace(text, "/N 2", "/N 9")},
    };
    for (const auto& c : cases) EXPECT_EQ(ReadObject(c.text, 2), "compressed") << c.what;
}

// Some programs write all objects plainly when they save a file again, and leave its object streams behind
// them.
TEST(DamagedFiles, KeepPlainObjectsThatTheNewestTablesList) {
    // The numbers "2 0 " take 4 bytes, hence /First 4: object 2 stands at offset 0 behind them.
    // The file then has it twice, plainly and in the object stream 3.
    const std::string packed = SpellStream("/Type/ObjStm/N 1/First 4", "2 0 (packed)");
    const std::string file = SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "(plain)", packed});
    const std::string position = std::to_string(file.find("2 0 obj"));
    // Stops before the letter, so that the same text can be found as a used row and turned into a
    // free one.
    const std::string row = std::string(10 - position.size(), '0') + position + " 00000 ";
    // Neither /Prev 17 nor startxref 0 leads to a section. The update lists only object 6 and must
    // not decide anything about object 2.
    const std::string update = "6 0 obj\n6\nendobj\nxref\n6 1\n0000000000 00000 n \ntrailer\n"
                               "<</Root 1 0 R/Prev 17>>\nstartxref\n0\n%%EOF\n";
    const std::string stray = "trailer\n<</Root 1 0 R>>\nstartxref\n0\n%%EOF\n";
    const std::string section = "5 0 obj\n" + SpellStream("/Type/XRef/Root 1 0 R", "") + "\nendobj\n";
    const std::string replaced = SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "(plain)"}) + "3 0 obj\n" +
                                 packed + "\nendobj\n" + section;
    const std::string attached = "7 0 obj\n" + SpellStream("", SpellFile({"1", "2"})) + "\nendobj\n";
    // The newest usable table decides between the copies. A plain row for object 2 means "plain",
    // even when rows around it are damaged. If that row is free, or a cross-reference stream
    // follows the table, the packed copy counts. Trailers without a table and the table inside an
    // attachment must change nothing.
    const struct {
        const char* what;
        std::string text;
        std::string value;
    } cases[] = {
        {"a table of all objects", file, "plain"},
        {"a row too many", Replace(file, "xref\n0 4", "xref\n0 5"), "plain"},
        {"rows too few", Replace(file, "xref\n0 4", "xref\n0 2"), "plain"},
        {"a row that can't be read", Replace(file, " 00000 n", " 0x000 x"), "plain"},
        {"several parts", Replace(file, "xref\n0 4\n", "xref\n7 0\n0 4\n"), "plain"},
        {"an older section that isn't there", Replace(file, "/Size 4", "/Size 4/Prev 9999"), "plain"},
        {"a trailer without a table", file + stray, "plain"},
        {"a hybrid file", Replace(file, row + "n", row + "f"), "packed"},
        {"an update of another object", file + update, "plain"},
        {"packed by an update", replaced, "packed"},
        {"and one of another object", replaced + update, "packed"},
        {"and a trailer without a table", replaced + update + stray, "packed"},
        {"and the table of an attached file", replaced + update + attached, "packed"},
        {"a cross-reference stream", file + section, "packed"},
        {"a lost section behind the newest", file + "5 0 obj\n" + packed + "\nendobj\n" + kLong, "packed"},
    };
    // The 9 before the last position spoils it in each case, so the tables have to be found
    // without it. The two checks below leave the position as it is or cut it off.
    for (const auto& c : cases)
        EXPECT_EQ(ReadObject(Replace(c.text, "startxref\n", "startxref\n9", true), 2), c.value) << c.what;
    EXPECT_EQ(ReadObject(Replace(file, row, "0000000099 00000 "), 2), "plain") << "one wrong row";
    EXPECT_EQ(ReadObject(file.substr(0, file.rfind(">>")), 2), "plain") << "a trailer without its end";
}

// ISO 32000-1, 7.5.8.4: readers that know cross-reference streams find what the table hides from others.
TEST(HybridFiles, ShowTheirHiddenObjects) {
    std::string text = "%PDF-1.5\n1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n";
    // These positions go into the table and the trailer, so each is taken before its piece is
    // appended. Object 3 must start at a position of two digits, here 54, because the row below
    // supplies just eight zeros.
    const std::size_t objects = text.size();
    text += "3 0 obj\n<</Type/ObjStm/N 1/First 4/Length 12>>\nstream\n2 0 (hidden)\nendstream\nendobj\n";
    const std::size_t hidden = text.size();
    // Describes only object 2: a row of type 2 says that it is in object stream 3, at index 0.
    text += SpellXRefStream(4, "/Size 5/Index[2 1]", SpellRow(2, 3, 0));
    const std::size_t section = text.size();
    text += "xref\n0 2\n0000000002 65535 f \n0000000009 00000 n \n2 2\n0000000000 00000 f \n00000000" +
            std::to_string(objects) + " 00000 n \ntrailer\n<</Size 5/Root 1 0 R/XRefStm " +
            std::to_string(hidden) + ">>\nstartxref\n" + std::to_string(section) + "\n%%EOF\n";
    // Here neither the key nor a used row leads to the object stream, and object 2 must be found
    // all the same. Both changes are behind `xref`, so the position of the section stays right.
    const std::string unlisted = Replace(Replace(text, "/XRefStm", "/X"), " n \ntrailer", " f \ntrailer");
    for (const std::string& variant : {text, unlisted}) {
        CFile file;
        ASSERT_TRUE(file.Open(MakeMemory(variant)));
        EXPECT_EQ(file.GetRoot()["Pages"].GetString().GetBytes(), "hidden") << variant;
    }
}

TEST(FilesWithoutSections, OpenByAScan) {
    // A subclass is needed to replace Open by the scan for the FDF marker. The same object is
    // opened twice below, and the second time a file with a PDF header must be refused.
    struct CFormData : CFile {
        bool Open(BSE::CByteStreamPtr stream, bool) override {
            return OpenByScan(std::move(stream), FileMarker::FDF);
        }
    } file;
    const std::string text = "%FDF-1.2\n1 0 obj\n<</FDF<</F(a.pdf)/Annots[2 0 R]>>>>\nendobj\n"
                             "2 0 obj\n<</Page 3>>\nendobj\ntrailer\n<</Root 1 0 R>>\n%%EOF\n";
    ASSERT_TRUE(file.Open(MakeMemory(text), false));
    EXPECT_EQ(file.GetRoot()["FDF"]["Annots"][0]["Page"].GetInteger(), 3);
    EXPECT_FALSE(file.Open(MakeMemory(kFile), false));
}

TEST(HostileFiles, EndInTime) {
    const std::string compressed = SpellCompressedFile();
    const std::size_t section = kFile.rfind("xref\n0 4");
    // Each text asks for endless or enormous work: a section that names itself as the previous
    // one, 2,000,000,000 rows, two ranges that add up to 4,000,000,000 and so exceed 31 bits, or
    // rows of a billion bytes. The /X behind the replaced /Length takes up the old number, so the
    // dictionary stays well-formed.
    const std::string cases[] = {
        Replace(kFile, "/Root", "/Prev " + std::to_string(section) + "/Root"),
        Replace(kFile, "xref\n0 4", "xref\n0 2000000000"),
        Replace(compressed, "/Size 5", "/Size 5/Index[0 2000000000 0 2000000000]"),
        Replace(compressed, "/W[1 2 1]", "/W[1 2 1000000000]"),
        Replace(compressed, "/First 9", "/First 4000000000000000000/N 2000000000"),
        Replace(compressed, "/Length", "/Length 3 0 R/X"),
        Replace(kFile, "2 0 obj", "2000000000 0 obj"),
    };
    for (const std::string& text : cases) {
        CFile file;
        // Refusing such a file is as good as reading it; what is opened must have a bounded count
        // and a real root.
        if (!file.Open(MakeMemory(text))) continue;
        EXPECT_LE(file.GetObjectCount(), 10'000'000u);
        EXPECT_TRUE(file.GetRoot().IsDictionary());
    }
}

// Deflate packs a thousand of these rows into a byte.
TEST(HostileFiles, SpendNoMemoryOnRowsWithoutObjects) {
    std::string text = "%PDF-1.5\n1 0 obj\n<</Type/Catalog>>\nendobj\n";
    const std::size_t section = text.size();
    // Two rows and 1000 free ones make up /Size 1002. The last object that exists is the
    // cross-reference stream, number 2, so a count above 3 would mean that free rows took up room.
    std::string rows = SpellRow(0, 0, 0) + SpellRow(1, 9, 0);
    for (int i = 0; i < 1000; ++i) rows += SpellRow(0, 0, 0);
    text += SpellXRefStream(2, "/Size 1002/Root 1 0 R", rows);
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(text + "startxref\n" + std::to_string(section) + "\n%%EOF\n")));
    EXPECT_LE(file.GetObjectCount(), 3u);
}

// Each string, comment or gap of such a file could run to its end: half an hour for this one.
TEST(HostileFiles, DontMultiply) {
    const int count = 50'000;
    // The openings are strings, comments, letters stuck to numbers and a hex string with a wrong
    // digit. In the first case an object takes about 13 bytes; if each of the 50,000 strings ran
    // to the end, they would add up to some 16 billion bytes.
    const struct {
        const char* begin; // between an object's number and the next object
        bool pointToGap = false;
    } cases[] = {{" 0 obj ("},  {" %c\n0 %)\n obj ("}, {"x 0y obj ("},
                 {" 0 obj <z"}, {" 0 obj %"},          {" 0 obj ", true}};
    for (const auto& c : cases) {
        std::string text = "%PDF-1.4\n1 0 obj\n<</Type/Catalog>>\nendobj\n";
        std::string rows = "0000000000 65535 f \n0000000009 00000 n \n";
        if (c.pointToGap) text.append(2'000'000, ' ');
        for (int number = 2; number < count; ++number) {
            // The text before the gap is 42 bytes long, so 60 lies within the 2,000,000 spaces.
            // Every row then points there, and skipping the gap anew for each object would be the
            // slow way.
            const std::string position = std::to_string(c.pointToGap ? 60 : text.size());
            rows += std::string(10 - position.size(), '0') + position + " 00000 n \n";
            text += std::to_string(number) + c.begin;
        }
        text += "\n)>\n";
        const std::string section = std::to_string(text.size());
        text += "xref\n0 " + std::to_string(count) + '\n' + rows + "trailer\n<</Size " +
                std::to_string(count) + "/Root 1 0 R>>\nstartxref\n" + section + "\n%%EOF\n";
        CFile file;
        ASSERT_TRUE(file.Open(MakeMemory(text))) << c.begin;
        std::size_t length = 0;
        for (std::uint32_t number = 2; number < file.GetObjectCount(); ++number)
            length += file.GetObject(number).GetString().GetLength();
        // The bound grows with the file, not with its square.
        EXPECT_LT(length, 100 * text.size()) << c.begin;
    }
}

// The last object is as large as it looks, the others begin where it does, or in it.
TEST(HostileFiles, DontHoldAllTheirObjectsInOnePlace) {
    const int count = 200;
    for (const int step : {0, 1}) {
        std::string places;
        // Numbers run from 10 to 209, offsets are all 0 or 0 to 199. There are 200 spaces before
        // the string, so each object begins in front of it and reads as the same 200,000
        // characters: together 40 million from a file of about 200,000.
        for (int i = 0; i < count; ++i)
            places += std::to_string(i + 10) + ' ' + std::to_string(step * i) + ' ';
        const std::string text =
            "%PDF-1.7\n1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n4 0 obj\n" +
            SpellStream("/Type/ObjStm/N 200/First " + std::to_string(places.size()),
                        places + std::string(count, ' ') + '(' + std::string(200'000, 'x') + ')') +
            "\nendobj\ntrailer<</Root 1 0 R>>";
        CFile file;
        ASSERT_TRUE(file.Open(MakeMemory(text)));
        const auto readAll = [&] {
            std::size_t length = 0;
            for (int i = 0; i < count; ++i) length += file.GetObject(i + 10).GetString().GetLength();
            return length;
        };
        // The limit is on the sum, so reading must break off with an error somewhere in the loop.
        EXPECT_THROW((void)readAll(), BSE::CError) << step;
    }
}

TEST(UnreadableFiles, AreRefusedWithTheirCode) {
    // The third text has neither a trailer nor a catalog to use in its place, the fourth has a
    // trailer whose root doesn't exist. The last one does have a catalog, but must be refused
    // because of its encryption dictionary.
    const struct {
        std::string text;
        std::uint32_t code;
    } cases[] = {
        {"", PDF_E_HEADER},
        {Replace(kFile, "%PDF-1.7", "%PDF-1.x"), PDF_E_HEADER},
        {"%PDF-1.4\n1 0 obj\n(x)\nendobj\n", PDF_E_TRAILER},
        {"%PDF-1.4\n1 0 obj\n(x)\nendobj\ntrailer<</Root 7 0 R>>", PDF_E_ROOT},
        // Without the trailer nobody knows which key it was.
        {"%PDF-1.4\n1 0 obj\n<</Type/Catalog/Pages 3 0 R>>\nendobj\n"
         "2 0 obj\n<</Filter/Standard/V 1/R 2/O(o)/U(u)>>\nendobj\n",
         PDF_E_TRAILER},
    };
    for (const auto& c : cases) {
        CErrorRecorder errors;
        CFile file(&errors);
        EXPECT_FALSE(file.Open(MakeMemory(c.text))) << c.text;
        EXPECT_EQ(errors.GetLastCode(), c.code) << c.text;
    }
}
