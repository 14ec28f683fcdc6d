/*
 * Checks how CFileSpec finds a name in a PDF object, writes one into a new dictionary and resolves
 * relative names against a base. Each object in the tables is spelled as PDF source and goes
 * through Parse first.
 */
#include "pdf/document/filespec.h"

#include "pdf/core/parser.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

CObjectPtr Parse(std::string_view text) {
    CParser parser(nullptr, BSE::MakeObject<BSE::CMemoryInputStream>(MakeMemory(text)));
    // ParseObject is called with the first token already fetched, so this step has to come before
    // it.
    parser.GetScanner().GetToken();
    return parser.ParseObject();
}

} // namespace

// UF goes before F, and also stands in for a DOS entry that is missing. The escapes in the third
// case are the bytes FE FF 00 75, UTF-16BE with its byte order mark for "u". An unknown FS or an F
// that is no string gives no name, which differs from an empty one.
TEST(FileSpec, FindsNames) {
    struct Case {
        const char* object;
        const char* key;
        const char16_t* name; // null for none
    };
    const Case cases[] = {
        {"(sub/file.pdf)", "", u"sub/file.pdf"},
        {"(/a/x.pdf)", "", u"/a/x.pdf"}, // no drive A
        {"<</F(f.pdf)/UF(\\376\\377\\000u)>>", "", u"u"},
        {"<</F(f.pdf)/UF(u.pdf)>>", "DOS", u"u.pdf"},
        {"<</F(f.pdf)/DOS(d.pdf)>>", "DOS", u"d.pdf"},
        {"<</FS/URL/F(http://a/b?c)>>", "", u"http://a/b?c"},
        {"<</FS/Other/F(f.pdf)>>", "", nullptr},
        {"<</F 1>>", "", nullptr},
        {"7", "", nullptr},
    };
    for (const Case& c : cases) {
        const CFileSpec spec(Parse(c.object));
        const std::optional<std::u16string> name = spec.GetFileName(c.key);
        EXPECT_EQ(name, c.name ? std::optional<std::u16string>(c.name) : std::nullopt) << c.object;
    }
}

// After a leading slash, colon and backslash are plain characters and stay. A drive such as C:\dir
// becomes /C/dir, and the space in a URL is not escaped.
TEST(FileSpec, WritesNames) {
    struct Case {
        const char16_t* name;
        const char* written;
        bool isURL;
    };
    const Case cases[] = {
        {u"/home/a:b\\c.pdf", "/home/a:b\\c.pdf", false},
        {u"C:\\dir\\file.pdf", "/C/dir/file.pdf", false},
        {u"\\\\server\\file.pdf", "//server/file.pdf", false},
        {u"https://host/a b", "https://host/a b", true},
    };
    for (const Case& c : cases) {
        const CFileSpec spec(c.name);
        EXPECT_EQ(spec.GetObject()["UF"].GetString().GetBytes(), c.written);
        EXPECT_EQ(spec.GetObject()["F"].GetString().GetBytes(), c.written);
        EXPECT_EQ(spec.IsURL(), c.isURL);
    }
}

// In a file path # is an ordinary character, so "/dir #1/" survives as a base. A URL base loses
// its query, and a name with a leading slash replaces its path but keeps host and port.
TEST(FileSpec, ResolvesAgainstItsBase) {
    struct Case {
        const char16_t* base;
        const char* object;
        const char16_t* name;
    };
    const Case cases[] = {
        {u"/dir #1/a.fdf", "<</F(b#2.pdf)>>", u"/dir #1/b#2.pdf"},
        {u"/dir/sub/a.fdf", "<</F(../b.pdf)>>", u"/dir/b.pdf"},
        {u"/dir/a.fdf", "<</F(/b.pdf)>>", u"/b.pdf"},
        {u"/dir/a.fdf", "<</FS/URL/F(http://host/b)>>", u"http://host/b"},
        {u"http://host/dir/a.fdf?x", "<</F(../b.pdf)>>", u"http://host/b.pdf"},
        {u"http://host:81/dir/a.fdf", "<</F(/b.pdf)>>", u"http://host:81/b.pdf"},
        {u"/dir/a.fdf", "(b.pdf)", u"b.pdf"}, // only dictionaries are changed
    };
    for (const Case& c : cases) {
        CFileSpec spec(Parse(c.object));
        spec.ResolveAll(CFileSpec(c.base));
        EXPECT_EQ(spec.GetFileName(), c.name) << c.object;
    }
}

// Without a key the F entry is found, but a missing key has no fallback here, unlike in
// GetFileName.
TEST(FileSpec, FindsEmbeddedFiles) {
    const CFileSpec spec(Parse("<</EF<</F(f)>>>>"));
    EXPECT_TRUE(spec.GetEmbeddedFile());
    EXPECT_TRUE(spec.GetEmbeddedFile("F"));
    EXPECT_FALSE(spec.GetEmbeddedFile("DOS"));
}
