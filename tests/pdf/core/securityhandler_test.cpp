// Encryption between this library and other programs, both ways.
#include "pdf/core/standardsecurityhandler.h"

#include "base/errorcodes.h"
#include "base/streams/filestream.h"
#include "base/trace.h"
#include "base/unicode.h"
#include "linearizer/linearizer.h"
#include "pdf/core/generator.h"
#include "pdf/core/traverser.h"
#include "tests/errorrecorder.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

using namespace PDF;

namespace {

// Both texts are plain ASCII, so what ReadText gives back can be compared with them byte for byte.
constexpr std::string_view kMetadata = "<?xpacket begin='' id='x'?><x:xmpmeta/><?xpacket end='w'?>";
constexpr std::string_view kContent = "BT /F1 20 Tf 20 50 Td (Judged text) Tj ET";

// The order of the list fixes the object numbers: 1 is the catalog, 2 the page tree, 3 the page, 4
// its content, 5 the metadata, 6 the font. The references inside the strings count on it, so a new
// object belongs at the end. The title sits in the catalog itself, where Describe can read an
// encrypted string straight from the root.
std::string SpellPlainFile() {
    return SpellFile({"<</Type/Catalog/Pages 2 0 R/Metadata 5 0 R/Title(Secret title)>>",
                      "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<</Font<</F1 "
                      "6 0 R>>>>>>",
                      SpellStream("", kContent), SpellStream("/Type/Metadata/Subtype/XML", kMetadata),
                      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"});
}

// A folder of this test's own, gone with it.
class CFolder {
public:
    CFolder() {
        // mkdtemp overwrites the six X in place, so it needs a buffer that can be written to and
        // not a literal.
        std::string pattern = testing::TempDir() + "cryptXXXXXX";
        m_path = mkdtemp(pattern.data());
    }
    // Runs also when a failed ASSERT leaves the test early, so the folder and what other programs
    // wrote into it go in that case too.
    ~CFolder() { std::filesystem::remove_all(m_path); }
    [[nodiscard]] std::string operator/(const std::string& name) const { return m_path + '/' + name; }

private:
    std::string m_path;
};

void WriteFile(const std::string& path, std::string_view text) {
    // The temporary stream is closed at the end of the statement, so the bytes are in the file
    // before a caller starts a program on it.
    std::ofstream(path, std::ios::binary) << text;
}

std::string ReadFile(const std::string& path) {
    // A file that can't be opened reads as an empty string and not as an error. A caller that only
    // looks for the absence of something has to check for emptiness first.
    std::ifstream file(path, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

// 3 is qpdf's word for a warning; a weak cipher is worth one.
int Execute(const std::string& command) {
    // The command passes through a shell, so callers put passwords in single quotes themselves.
    // The program's output is dropped; only its exit code counts.
    const int status = std::system((command + " >/dev/null 2>&1").c_str());
    // system returns a wait status, from which the exit code has to be taken. A program that the
    // shell can't find gives 127, which none of the tests expects, so a missing tool shows as a
    // failure.
    return WEXITSTATUS(status);
}

// Goes through UTF-16, so the password arrives as characters. Handing the UTF-8 bytes to
// CTextString directly would make them bytes of a text string, which is a different password once
// it leaves ASCII.
CTextString MakeText(std::string_view utf8) {
    return CTextString(BSE::ToUtf16(utf8));
}

// What a password gets to see of the file.
std::string Describe(const std::string& path, std::string_view password) {
    // Joins title, page content and metadata with bars, so one comparison covers a string, an
    // ordinary stream and the metadata stream, which can be exempt from encryption. A file that
    // doesn't open and a password that doesn't fit give words of their own, which lets tests
    // compare refusals in the same way.
    CFile file;
    if (!file.Open(MakeMemory(ReadFile(path)))) return "no file";
    if (!file.Authenticate(MakeText(password))) return "refused";
    const CObjectPtr root = file.GetRoot();
    return std::string(root["Title"].GetString().GetBytes()) + '|' +
           ReadText(root["Pages"]["Kids"][0]["Contents"].GetDecodedStream()) + '|' +
           ReadText(root["Metadata"].GetDecodedStream());
}

// What Describe returns for a right password. Parts and bars must stay in the same order as there.
const std::string kDescription = "Secret title|" + std::string(kContent) + '|' + std::string(kMetadata);

// Copies the plain file into a new one that has a security handler, and hands back the memory it
// was written to. The filter serves for strings and streams alike. Problems show as EXPECT
// failures of the calling test, which goes on with whatever was written.
CMemory MakeEncryptedFile(const CTextString& user, const CTextString& owner, int bits, const char* filter) {
    CFile source;
    source.Open(MakeMemory(SpellPlainFile()));
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    CFile target;
    target.Create(memory);
    // Has to come before the copying: the copier writes an object as soon as it is complete, and
    // one written before the handler is set would lie in the file unencrypted. The -4 is the
    // permission value, with all bits set but the lowest two.
    EXPECT_TRUE(target.SetEncryption(
        std::make_unique<CStandardSecurityHandler>(target, user, owner, -4, bits, filter, filter)));
    CObjectCopier copier(source, target);
    target.SetRoot(copier.Copy(source.GetRoot()));
    // The memory holds a complete file only after Close, so it must not be read earlier.
    EXPECT_TRUE(target.Close());
    return memory;
}

} // namespace

TEST(Encryption, OpensFilesOfQpdf) {
    struct Case {
        const char* options;
        const char* user;
        const char* owner;
    };
    // The options lead through revisions 2 to 6 of the standard handler, with RC4 and AES.
    // Passwords outside PDFDocEncoding appear only with 256 bits, where they are UTF-8. The last
    // two rows leave the metadata unencrypted, and it must still come out unchanged.
    const Case cases[] = {
        {"40", "user", "owner"},
        {"128 --use-aes=n", "user", "owner"},
        {"128 --use-aes=n --force-V4", "user", "owner"},
        {"128 --use-aes=y", "user", "owner"},
        {"256 --force-R5", "user", "owner"},
        {"256", "user", "owner"},
        {"256", "p\xC3\xA4ss\xE2\x82\xAC", "\xE4\xB8\xAD\xE6\x96\x87"},
        {"128 --use-aes=y", "p\xC3\xA4ss", ""},
        {"128 --use-aes=y --cleartext-metadata", "user", "owner"},
        {"256 --cleartext-metadata", "user", "owner"},
    };
    const CFolder folder;
    WriteFile(folder / "plain.pdf", SpellPlainFile());
    for (const Case& c : cases) {
        const std::string path = folder / "encrypted.pdf";
        // An ASSERT, because every case writes to the same path: after a failed run the checks
        // below could read the file of the case before. Without the option for weak cryptography
        // qpdf turns down the RC4 rows.
        ASSERT_EQ(Execute("qpdf --allow-weak-crypto --stream-data=preserve --encrypt '" +
                          std::string(c.user) + "' '" + c.owner + "' " + c.options + " -- " +
                          (folder / "plain.pdf") + ' ' + path),
                  0)
            << c.options;
        EXPECT_EQ(Describe(path, c.user), kDescription) << c.options;
        // With an empty owner password the user password stands in for it, so that row tries the
        // same one twice.
        EXPECT_EQ(Describe(path, *c.owner ? c.owner : c.user), kDescription) << c.options;
        EXPECT_EQ(Describe(path, "third"), "refused") << c.options;
        // The empty password must fail in the row with an empty owner password as well. Otherwise
        // leaving out the owner would open the file to everybody.
        EXPECT_EQ(Describe(path, ""), "refused") << c.options;
    }
}

TEST(Encryption, OtherProgramsOpenOurs) {
    struct Case {
        int bits;
        const char* filter;
        const char* user;
        const char* owner;
    };
    const Case cases[] = {
        {40, "", "user", "owner"},       {128, "", "user", "owner"},
        {128, "AESV2", "user", "owner"}, {256, "AESV3", "user", "owner"},
        {128, "AESV2", "user", ""},      {256, "AESV3", "p\xC3\xA4ss\xE2\x82\xAC", ""},
    };
    const CFolder folder;
    const std::string path = folder / "ours.pdf";
    for (const Case& c : cases) {
        // The file goes to disk because qpdf and pdftotext need a path. All cases share it, each
        // overwriting the one before.
        WriteFile(path, ReadText(MakeEncryptedFile(MakeText(c.user), MakeText(c.owner), c.bits, c.filter)));
        // The word occurs only in the title, so finding it would mean that the string was written
        // unencrypted.
        EXPECT_EQ(ReadFile(path).find("Secret"), std::string::npos);
        EXPECT_EQ(Describe(path, c.user), kDescription) << c.bits;
        // With 256 bits a password is UTF-8, so the raw bytes must open the file just as the
        // characters from MakeText do above. Only the last row, which leaves ASCII, can tell the
        // two apart.
        if (c.bits == 256) {
            CFile file;
            ASSERT_TRUE(file.Open(MakeMemory(ReadFile(path))));
            EXPECT_TRUE(file.Authenticate(CTextString(c.user))) << "bytes of UTF-8, as a host has them";
        }
        EXPECT_EQ(Describe(path, ""), "refused") << c.bits;
        const std::string owner = *c.owner ? c.owner : c.user;
        // qpdf ends with 0 only if it finds neither errors nor warnings, and with 2 on errors, a
        // wrong password being one. The line for "third" shows that the file really asks for a
        // password.
        EXPECT_EQ(Execute("qpdf --check --password='" + std::string(c.user) + "' " + path), 0) << c.bits;
        EXPECT_EQ(Execute("qpdf --check --password='" + owner + "' " + path), 0) << c.bits;
        EXPECT_EQ(Execute("qpdf --check --password=third " + path), 2) << c.bits;
        // The options open a quote that they don't close; the command below adds the closing one.
        // So "-upw 'user" becomes "-upw 'user' " followed by the path.
        for (const std::string& option : {"-upw '" + std::string(c.user), "-opw '" + owner}) {
            EXPECT_EQ(Execute("pdftotext " + option + "' " + path + ' ' + (folder / "text")), 0) << option;
            // Compares only the beginning, since pdftotext puts line and page ends after the text.
            EXPECT_TRUE(ReadFile(folder / "text").starts_with("Judged text")) << option;
        }
    }
}

// Up to revision 4 a password is bytes in PDFDocEncoding. Writers agree on what stands in for some characters
// that it lacks.
TEST(Encryption, TakesPasswordsAsOtherWritersDo) {
    // On the left is what a user types, on the right the bytes that the key is made from. A
    // no-break space becomes a space, a soft hyphen a hyphen, and a Greek mu the micro sign B5.
    // Text with tabs, or beginning with the characters FE and FF, is held by CTextString as
    // UTF-16, so these rows show that the preparation goes back to single bytes.
    const std::pair<std::u16string_view, const char*> cases[] = {
        {u"no\u00A0break soft\u00ADhyphen", "no break soft-hyphen"},
        {u"\u03BC\u2219\u2215\u02C9\u0097\u20AC", "\xB5\xB7\x87\xAF\x84\xA0"},
        {u"two\tor\nthree", "two\tor\nthree"},
        {u"\u00FE\u00FFa", "\xFE\xFF\x61"},
    };
    for (const auto& [typed, bytes] : cases) {
        BSE::PasswordProtection protection;
        protection.revision = 4;
        protection.keyLength = 16;
        protection.fileId = "a";
        BSE::FileKey key;
        // Protects with the expected bytes directly, past any preparation. Opening with the
        // prepared password then succeeds only if the preparation arrives at an equivalent of
        // those bytes.
        protection.Protect(bytes, "", key);
        const auto prepared = BSE::PreparePassword(CTextString(typed).GetBytes(), 4);
        EXPECT_TRUE(prepared && protection.Open(*prepared, key)) << bytes;
    }
    EXPECT_FALSE(BSE::PreparePassword(CTextString(u"\u4E2D").GetBytes(), 4));
}

TEST(Encryption, CoversUpdates) {
    for (const char* filter : {"", "AESV2", "AESV3"}) {
        // The length stays at 128 even for AESV3, and MakeEncryptedFile expects the handler to be
        // accepted with it.
        const CMemory memory = MakeEncryptedFile(CTextString("user"), CTextString("owner"), 128, filter);
        CFile file;
        // The order matters: without a password that fits, the title and the content can't be read
        // or replaced.
        ASSERT_TRUE(file.Open(memory, true) && file.Authenticate(CTextString("owner")));
        const CObjectPtr contents = file.GetRoot()["Pages"]["Kids"][0]["Contents"];
        contents.GetIndirect()->Encode(MakeMemory("new data"), "FlateDecode", {});
        file.GetRoot().AddEntry("Title", Make<CStringObject>(std::string_view("Other secret")));
        ASSERT_TRUE(file.GetRoot().GetIndirect()->Store());
        ASSERT_TRUE(file.Close());
        // Looks at the raw bytes: what an update appends must be encrypted like the rest.
        EXPECT_EQ(ReadText(memory).find("Other secret"), std::string::npos) << filter;
        // The update was made with the owner password and is read with the user password, so both
        // must lead to the same file key.
        ASSERT_TRUE(file.Open(memory) && file.Authenticate(CTextString("user")));
        EXPECT_EQ(file.GetRoot()["Title"].GetString().GetBytes(), "Other secret") << filter;
        EXPECT_EQ(ReadText(file.GetRoot()["Pages"]["Kids"][0]["Contents"].GetDecodedStream()), "new data");
        // The update didn't touch the metadata. It is still readable only if the key of the old
        // part of the file also holds after the update.
        EXPECT_EQ(ReadText(file.GetRoot()["Metadata"].GetDecodedStream()), kMetadata) << filter;
    }
}

// Programs that know nothing of encryption leave it out of their trailers, and may count their offsets
// wrongly.
TEST(Encryption, OutlastsUpdatesThatDontMentionIt) {
    const auto readTitle = [](const CMemory& memory, const char* password) {
        CFile file;
        if (!file.Open(memory) || !file.Authenticate(CTextString(password))) return CString("refused");
        return file.GetRoot()["Title"].GetString();
    };
    // Checks a text twice, first as it is and then with a wrong startxref, each time directly and
    // after linearizing. The text is taken by value because the check damages it.
    const auto expectTitle = [&](std::string text, std::string_view title, const std::string& what) {
        for (const char* sections : {"sound", "lost"}) {
            const auto linearized = BSE::MakeObject<BSE::CMemoryStream>();
            EXPECT_EQ(readTitle(MakeMemory(text), "user").GetBytes(), title) << what << sections;
            EXPECT_TRUE(PDL::LinearizeStream(MakeMemory(text), "user", linearized, {}, nullptr)) << what;
            // Linearizing is given the user password, and its result must open with an empty one.
            EXPECT_EQ(readTitle(linearized, "").GetBytes(), title) << what << sections << ", linearized";
            // The word and its line end are 10 characters, so this hits the first digit of the
            // offset: 1234 becomes 9234. The second round then has to find the objects without the
            // cross-reference table. The change after that round has no effect any more.
            text[text.rfind("startxref") + 10] = '9';
        }
    };
    for (const char* filter : {"", "AESV2", "AESV3"}) {
        const CMemory memory = MakeEncryptedFile(CTextString("user"), CTextString("owner"), 128, filter);
        CFile file;
        ASSERT_TRUE(file.Open(memory, true) && file.Authenticate(CTextString("owner")));
        file.GetRoot().AddEntry("Title", Make<CStringObject>(std::string_view("Other secret")));
        ASSERT_TRUE(file.GetRoot().GetIndirect()->Store());
        ASSERT_TRUE(file.Close());
        const std::string updated = ReadText(memory);
        using Keys = std::vector<std::string>;
        // The empty list is the check without damage. The other rows take away one key, both, or
        // the trailer's own keyword.
        for (const Keys& missing : {Keys{}, {"/Encrypt"}, {"/ID"}, {"/Encrypt", "/ID"}, {"trailer"}}) {
            std::string text = updated;
            // Overwrites the second character at the last occurrence, which is that of the update:
            // "/Encrypt" becomes "/Xncrypt", "trailer" becomes "tXailer". The length stays the
            // same, so no offset moves, and the first section of the file keeps its keys.
            for (const std::string& key : missing) text[text.rfind(key) + 1] = 'X';
            expectTitle(text, "Other secret", filter + testing::PrintToString(missing));
        }
        // A whole plain file appended to the encrypted one. Its offsets still count from its own
        // beginning. Its title must be read as it stands, and not be decrypted with the dictionary
        // of the file before it.
        std::string plain = SpellPlainFile();
        plain.insert(plain.find("/Root"), "/ID[(a)(a)]");
        expectTitle(updated + plain, "Secret title", "another file, which is plain");
    }
}

TEST(Encryption, RefusesWhatWouldLockTheFileOrOpenItForAll) {
    CErrorRecorder errors;
    CFile target(&errors);
    target.Create(BSE::MakeObject<BSE::CMemoryStream>());
    struct Case {
        const char16_t* password;
        int bits;
        const char* stringFilter;
        const char* streamFilter;
        bool isUsable;
    };
    // The same Chinese password fails with 128 bits and is fine with 256, where it is UTF-8. The
    // euro sign has a place in PDFDocEncoding. Different filters for strings and streams, an
    // unknown filter and lengths of 136 or 0 bits are turned down.
    const Case cases[] = {
        {u"\u4E2D\u6587", 128, "AESV2", "AESV2", false}, // no place in PDFDocEncoding
        {u"\u4E2D\u6587", 256, "AESV3", "AESV3", true},
        {u"\u20AC", 128, "AESV2", "AESV2", true},
        {u"a", 128, "AESV2", "", false},
        {u"a", 128, "Foo", "Foo", false},
        {u"a", 136, "", "", false},
        {u"a", 0, "", "", false},
    };
    for (const Case& c : cases) {
        // Without this the code of an earlier refused row would still stand when a usable row
        // expects 0.
        errors.ClearRecord();
        EXPECT_EQ(
            target.SetEncryption(std::make_unique<CStandardSecurityHandler>(
                target, CTextString(c.password), CTextString(), -4, c.bits, c.stringFilter, c.streamFilter)),
            c.isUsable)
            << c.bits << c.stringFilter;
        EXPECT_EQ(errors.GetLastCode(), c.isUsable ? 0u : PDF_E_ENCPARAM);
    }
}

TEST(Encryption, ChecksTheDictionary) {
    // 96 hexadecimal digits make 48 bytes, the length that O and U have in revisions 5 and 6.
    // Earlier revisions use 32, so for them the values are longer than needed.
    const std::string value = "<" + std::string(96, '0') + ">";
    const std::string values = "/O" + value + "/U" + value + "/P -4";
    const std::string keys = "/OE" + value + "/UE" + value;
    const std::string aes = "/CF<</A<</CFM/AESV2>>/B<</CFM/AESV3>>>>";
    struct Case {
        std::string entries;
        std::uint32_t code;
    };
    // PDF_E_PASSWORD means that the dictionary was accepted and only the password was wrong; the
    // other codes mean that it was turned down as such. So odd values of Length are no reason to
    // give up, while mixed AES versions, a V that doesn't go with its R, missing OE and UE or an
    // empty O and U are. The public-key handler gets a different code from a name like Foo.
    const Case cases[] = {
        {"/Filter/Standard/V 1/R 2" + values, PDF_E_PASSWORD},
        {"/Filter/Standard/V 2/R 3/Length 128" + values, PDF_E_PASSWORD},
        {"/Filter/Standard/V 2/R 3/Length 16" + values, PDF_E_PASSWORD},
        {"/Filter/Standard/V 2/R 3/Length 256" + values, PDF_E_PASSWORD},
        {"/Filter/Standard/V 2/R 3/Length -8" + values, PDF_E_PASSWORD},
        {"/Filter/Standard/V 3/R 3" + values, PDF_E_UNKSECHANDLER},
        {"/Filter/Standard/V 4/R 4/StmF/A/StrF/A" + aes + values, PDF_E_PASSWORD},
        {"/Filter/Standard/V 4/R 4/StmF/A/StrF/Identity" + aes + values, PDF_E_PASSWORD},
        {"/Filter/Standard/V 4/R 4/StmF/A/StrF/B" + aes + values, PDF_E_UNKSECHANDLER},
        {"/Filter/Standard/V 5/R 4/StmF/B/StrF/B" + aes + values, PDF_E_UNKSECHANDLER},
        {"/Filter/Standard/V 5/R 6/StmF/B/StrF/B" + aes + values, PDF_E_UNKSECHANDLER},
        {"/Filter/Standard/V 5/R 6/StmF/B/StrF/B" + aes + values + keys, PDF_E_PASSWORD},
        {"/Filter/Standard/V 1/R 2/O()/U()/P -4", PDF_E_UNKSECHANDLER},
        {"/Filter/Adobe.PubSec/SubFilter/adbe.pkcs7.s4", PDF_E_SECALGONIMP},
        {"/Filter/Foo", PDF_E_UNKSECHANDLER},
    };
    for (const Case& c : cases) {
        std::string text = SpellFile({"<</Type/Catalog>>"});
        // Before /Root is inside the trailer dictionary, after the cross-reference table, so the
        // insertion shifts no object.
        text.insert(text.find("/Root"), "/Encrypt<<" + c.entries + ">>/ID[(a)(a)]");
        CErrorRecorder errors;
        CFile file(&errors);
        // The result is left unchecked on purpose of the table: what counts is that the password
        // is refused in the end and which code was reported last.
        file.Open(MakeMemory(text));
        EXPECT_FALSE(file.Authenticate(CTextString("x"))) << c.entries;
        EXPECT_EQ(errors.GetLastCode(), c.code) << c.entries;
    }
}

// A crypt filter with a short key: the rest of its 16 bytes is zero.
TEST(Encryption, FillsUpShortKeysOfCryptFilters) {
    // The title is 12 bytes long, like its plain text, since the V2 method is RC4, which keeps
    // lengths. O, P, the file identifier and the object number all go into the key, so changing
    // one of them here means computing U and the title anew.
    std::string text = SpellFile({"<</Title<1A0BCCA41BFB898AD673C67B>>>"});
    text.insert(text.find("/Root"),
                "/ID[(a)(a)]/Encrypt<</Filter/Standard/V 4/R 4/P -4/StmF/F/StrF/F"
                "/CF<</F<</CFM/V2/Length 5>>>>/O(" +
                    std::string(32, 'O') +
                    ")"
                    "/U<EBA9E97483DAB1C549682CD7B4622D2500000000000000000000000000000000>>>");
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(text)));
    // The file was made with an empty user password.
    ASSERT_TRUE(file.Authenticate(CTextString()));
    EXPECT_EQ(file.GetRoot()["Title"].GetString().GetBytes(), "Secret title");
}

// Metadata may lie plain in an encrypted file, told by a crypt filter of its own.
TEST(Encryption, LeavesDataUnderIdentityAlone) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    {
        CFile file;
        file.Create(memory);
        ASSERT_TRUE(file.SetEncryption(std::make_unique<CStandardSecurityHandler>(
            file, CTextString("u"), CTextString("o"), -4, 128, "AESV2", "AESV2")));
        const CIndirectPtr root = file.NewObject();
        const CIndirectPtr stream = file.NewObject();
        root.AddEntry("Plain", stream);
        // Must come before the Filter entry is added, because Encode replaces the filter entries
        // of a stream with its own.
        stream->Encode(MakeMemory(kMetadata), {}, {});
        // A Crypt filter without parameters stands for Identity, which means no encryption,
        // although the handler uses AESV2 for all other streams.
        stream.AddEntry("Filter", Make<CNameObject>("Crypt"));
        file.SetRoot(root);
        ASSERT_TRUE(file.Close());
    }
    // The bytes must be in the file as they are. The reading below then shows that nobody tries to
    // decrypt them.
    EXPECT_NE(ReadText(memory).find(kMetadata), std::string::npos);
    CFile file;
    ASSERT_TRUE(file.Open(memory) && file.Authenticate(CTextString("u")));
    EXPECT_EQ(ReadText(file.GetRoot()["Plain"].GetDecodedStream()), kMetadata);
}

// Files may leave some of their data plain, and say all that through references. What is encrypted with
// something that isn't there must not pass for plain.
TEST(Encryption, CoversWhatCryptFiltersName) {
    const std::string filters = "/CF<</F<</CFM/AESV2>>>>";
    // In the third field s is the title, c the page content and a the attachment. Without StmF or
    // StrF that kind of data is plain, and EFF falls back to StmF. The sixth row encrypts the
    // content only through the stream's own Crypt filter. Objects 7 to 10 hold the parts that rows
    // refer to, and 99 doesn't exist, so rows naming it must be refused.
    const struct {
        std::string entries;       // of the Encrypt dictionary
        std::string streamEntries; // of the page's content
        std::string encrypted;     // strings, content, attachments
        bool isOpen = true;
    } cases[] = {
        {filters + "/StmF/F/StrF/F", "", "sca"},
        {filters + "/StrF/F", "", "s"},
        {filters + "/StmF/F", "", "ca"},
        {filters + "/EFF/F", "", "a"},
        {filters + "/StmF/F/StrF/F/EFF/Identity", "", "sc"},
        {filters + "/StrF/F", "/Filter 10 0 R/DecodeParms[<</Name 9 0 R>>]", "sc"},
        {"/CF 7 0 R/StmF 9 0 R/StrF 9 0 R", "", "sca"},
        {filters + "/StmF/Other/StrF/F", "", "sca", false},
        {filters + "/StmF 99 0 R/StrF/F", "", "sca", false},
        {"/CF<</F<</CFM 99 0 R>>>>/StmF/F/StrF/F", "", "sca", false},
    };
    // Identifier, permissions and key length must agree with the ID, P and filter spelled below,
    // since the key depends on them.
    BSE::PasswordProtection protection;
    protection.revision = 4;
    protection.keyLength = 16;
    protection.permissions = -4;
    protection.fileId = "a";
    BSE::FileKey key;
    protection.Protect("user", "owner", key);
    for (const auto& c : cases) {
        // Gives the text back unchanged if the row leaves its kind plain. The key for AESV2
        // depends on the object number, so the numbers 1, 4 and 5 must match the places in the
        // list below.
        const auto store = [&](std::uint32_t number, char kind, std::string_view plain) {
            if (c.encrypted.find(kind) == c.encrypted.npos) return std::string(plain);
            BSE::CAESCryptAlgorithm cipher;
            cipher.InitEncrypt({key.data(), 16}, number, 0);
            return BSE::EncryptBytes(cipher, plain);
        };
        std::string text = SpellFile(
            {"<</Type/Catalog/Pages 2 0 R/File 5 0 R/Title" + FormatString(store(1, 's', "title")) + ">>",
             "<</Type/Pages/Count 1/Kids[3 0 R]>>",
             "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
             SpellStream(c.streamEntries, store(4, 'c', "0 0 9 9 re f")),
             SpellStream("/Type/EmbeddedFile", store(5, 'a', "attached")),
             "<</Filter/Standard/V 4/R 4/P -4/O" + FormatString(protection.ownerValue) + "/U" +
                 FormatString(protection.userValue) + c.entries + ">>",
             "<</F 8 0 R>>", "<</CFM/AESV2>>", "/F", "[/Crypt]"},
            "/Encrypt 6 0 R/ID[(a)(a)]");
        const auto describe = [](const CMemory& memory) {
            CFile file;
            if (!file.Open(memory) || !file.Authenticate(CTextString("user"))) return std::string("refused");
            const CObjectPtr root = file.GetRoot();
            return std::string(root["Title"].GetString().GetBytes()) + '|' +
                   ReadText(root["Pages"]["Kids"][0]["Contents"].GetDecodedStream()) + '|' +
                   ReadText(root["File"].GetDecodedStream());
        };
        const std::string expected = c.isOpen ? "title|0 0 9 9 re f|attached" : "refused";
        // A wrong row that calls the dictionary free must not make the file a plain one.
        for (const char row : {'n', 'f'}) {
            // Rows of the table have 20 bytes. Starting from row 0, 6 * 20 leads to the row of
            // object 6, the Encrypt dictionary. There 10 digits, a space, 5 digits and a space
            // come first, so the letter is at 17.
            text[text.find("0000000000 65535 f") + 6 * 20 + 17] = row;
            EXPECT_EQ(describe(MakeMemory(text)), expected) << c.entries << row;
            const auto linearized = BSE::MakeObject<BSE::CMemoryStream>();
            EXPECT_EQ(PDL::LinearizeStream(MakeMemory(text), "user", linearized, {}, nullptr), c.isOpen)
                << c.entries;
            // A refused file has no linearized copy to look into, so those rows compare nothing
            // here.
            EXPECT_EQ(c.isOpen ? describe(linearized) : "refused", expected) << c.entries << row;
        }
    }
}

TEST(Encryption, NeverReachesTheTrace) {
    const CFolder folder;
    // Set before the file is made, so that encrypting, opening and the refused password are all
    // traced.
    BSE::CTracer::Get().SetOutput((folder / "trace").c_str());
    WriteFile(folder / "ours.pdf",
              ReadText(MakeEncryptedFile(CTextString("LetMeIn"), CTextString("Boss"), 256, "AESV3")));
    EXPECT_EQ(Describe(folder / "ours.pdf", "LetMeIn"), kDescription);
    EXPECT_EQ(Describe(folder / "ours.pdf", "Guess"), "refused");
    // Ends the tracing to this file before it is read and before its folder is removed.
    BSE::CTracer::Get().SetOutput(static_cast<const char*>(nullptr));
    const std::string trace = ReadFile(folder / "trace");
    // An empty or missing trace would pass the search below without proving anything.
    EXPECT_FALSE(trace.empty());
    for (const char* word : {"LetMeIn", "Boss", "Guess", "Secret", "Judged"})
        EXPECT_EQ(trace.find(word), std::string::npos) << word;
}
