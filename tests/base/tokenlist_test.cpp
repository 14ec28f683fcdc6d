/*
 * Runs CTokenList both ways: it splits a text into tokens under rules for separator, quote, empty
 * tokens and direction, and joins added tokens into a text under the same rules. The separator
 * defaults to a space.
 */
#include "base/tokenlist.h"

#include "base/unicode.h"

#include <gtest/gtest.h>

#include <vector>

using BSE::CTokenList;

TEST(TokenList, Reads) {
    const CTokenList::Rules plain{};
    const CTokenList::Rules skipping{.skipEmpty = true};
    const CTokenList::Rules quoting{.quote = u'q'};
    const CTokenList::Rules backwards{.quote = u'q', .reverse = true};
    const struct {
        CTokenList::Rules rules;
        std::u16string_view text;
        std::vector<std::u16string> tokens;
    } cases[] = {
        {plain, u"", {}},
        {plain, u"a b", {u"a", u"b"}},
        {plain, u"a b ", {u"a", u"b", u""}},
        {plain, u"a  b", {u"a", u"", u"b"}},
        {skipping, u" a  b ", {u"a", u"b"}},
        {skipping, u"  ", {}},
        {quoting, u"qx yq z", {u"x y", u"z"}},
        {quoting, u"qaqqbq", {u"aqb"}},
        {quoting, u"qab", {}},
        {backwards, u"one qt woq x", {u"x", u"t wo", u"one"}},
    };
    // An empty text has no tokens, yet a separator at the end adds an empty one. A doubled quote
    // inside quotes stands for one, so qaqqbq gives aqb; an unclosed quote yields no token.
    for (const auto& c : cases) {
        std::vector<std::u16string> tokens;
        for (CTokenList list(c.text, c.rules); list.HasToken(); list.Next())
            tokens.push_back(list.GetToken());
        EXPECT_EQ(tokens, c.tokens) << BSE::ToUtf8(c.text);
    }
}

TEST(TokenList, Builds) {
    const auto build = [](CTokenList::Rules rules) {
        CTokenList list(rules);
        // Tokens holding the separator or the quote get quoted, with inner quotes doubled: dqe
        // becomes qdqqeq. With reverse, each token goes in front of the earlier ones.
        for (const char16_t* token : {u"", u"a", u"b,c", u"dqe"}) list.Add(token);
        return list.GetText();
    };
    EXPECT_EQ(build({.separator = u',', .quote = u'q'}), u",a,qb,cq,qdqqeq");
    EXPECT_EQ(build({.separator = u',', .quote = u'q', .skipEmpty = true}), u"a,qb,cq,qdqqeq");
    EXPECT_EQ(build({.separator = u',', .quote = u'q', .quoteEmpty = true}), u"qq,a,qb,cq,qdqqeq");
    EXPECT_EQ(build({.separator = u',', .quote = u'q', .reverse = true, .skipEmpty = true}),
              u"qdqqeq,qb,cq,a");
}
