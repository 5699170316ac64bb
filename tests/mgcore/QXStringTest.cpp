/*
 * Tests string editing over four kinds of storage: a caller's buffer, a Pascal string, a handle
 * and the object's own memory. An edit returns 0, or 1 when it is refused, and the tests then look
 * at the storage itself to see that a refused edit changed nothing. Objects made from plain text
 * are views and refuse to be edited.
 */
#include "mgcore/qxstring.h"

#include "DebugCapture.h"
#include "Texts.h"

namespace {

using std::string;

string Str(const QXSubString& text) {
    string result;
    EXPECT_EQ(0, text.ToStdString(&result));
    return result;
}

TEST(QXSubStringTest, StaysWithinItsStorage) {
    ShortText p("abc");
    QXSubString shortText(QXSubString::kResizable, p);
    // 254 is the most that fits: byte 0 is the length, bytes 1 to 254 the text and byte 255 the
    // closing zero.
    EXPECT_EQ(0, shortText.SetCStr(string(254, 'x').c_str()));
    EXPECT_EQ(0, static_cast<PStr>(p)[255]);
    EXPECT_EQ(1, shortText.AppendCStr("y"));
    EXPECT_EQ(string(254, 'x'), p.Str());

    // The string is told of 10 bytes; the eleventh holds a mark that shows a write past the end.
    // Ten digits need 11 bytes with the zero and are refused, nine just fit.
    char c[11] = "start";
    c[10] = '-';
    QXSubString buffer(10, c);
    EXPECT_EQ(1, buffer.SetCStr("0123456789"));
    EXPECT_EQ("start", Str(buffer));
    EXPECT_EQ(0, buffer.SetCStr("012345678"));
    EXPECT_STREQ("012345678", c);
    EXPECT_EQ('-', c[10]);

    DebugCapture capture;
    QXSubString view("view");
    EXPECT_EQ(1, view.AppendCStr("x"));
    EXPECT_TRUE(capture.Has(0, "Can't Change Fixed Strings!"));
    EXPECT_EQ(1, view.ReplaceAll("v", "w"));
    EXPECT_EQ(1, QXSubString(*LongText("lstr")).Replace("", 0, 1));
}

TEST(QXSubStringTest, OwnTextMovesToAHandleAndBack) {
    QXSubString text;
    ASSERT_EQ(0, text.SetCStr("0123456789"));
    ASSERT_EQ(0, text.AppendCStr(string(290, 'x').c_str()));
    EXPECT_EQ("0123456789" + string(290, 'x'), Str(text));
    // Cuts the 290 added characters off again, so the text is short once more.
    ASSERT_EQ(0, text.Replace("", 10, 290));
    EXPECT_EQ("0123456789", Str(text));
    ASSERT_EQ(0, text.Resize(300));  // the leak checker sees whether the handle goes with the object
}

TEST(QXSubStringTest, EditsALongString) {
    LongText text;
    QXSubString edit(QXSubString::kResizable, text.Var());
    EXPECT_EQ(0, edit.Printf("%d %s", 42, "items"));
    EXPECT_EQ("42 items", text.Str());
    EXPECT_EQ(0, edit.Replace("several", 0, 2));
    // Position -1 means the end of the text.
    EXPECT_EQ(0, edit.Insert("!", -1));
    EXPECT_EQ(0, edit.AppendPrintf("%c", '?'));
    EXPECT_EQ("several items!?", text.Str());
    // The source lies in the very handle that the edit may move or overwrite. The text is now
    // doubled, and the 5 bytes from offset 8 are "items".
    EXPECT_EQ(0, edit.Append(edit));
    EXPECT_EQ(0, edit.Set(edit.Data() + 8, 5)) << "a part of itself";
    EXPECT_EQ("items", text.Str());
    DebugCapture capture;
    // 3 + 3 is beyond the size of 5.
    EXPECT_EQ(1, edit.Replace("", 3, 3));
    EXPECT_TRUE(capture.Has(3, "BadParams"));
    EXPECT_TRUE(capture.Has(0, "Bad Params:at:3\tdstLen:3\tSize:5 \n"));

    EXPECT_EQ(0, LStrHandleAppendPrintf(text.Var(), "%d", 7));
    EXPECT_EQ("items7", text.Str());
    EXPECT_EQ(0, LStrHandlePrintf(text.Var(), ""));
    EXPECT_EQ(nullptr, text.Get());
}

TEST(QXSubStringTest, EditsAShortStringWithinABlock) {
    // The string starts at offset 1, with a byte before it and "tail" behind. Growing from 3 to 6
    // characters must move the tail and make the block 12 bytes; emptying it leaves 1 + 1 + 4 = 6.
    AutoDSHandle<> block(DSNewHandle(9));
    std::memcpy(*block, "#\3abctail", 9);
    QXSubString text(QXSubString::kResizable, block.Var(), 1);
    EXPECT_EQ(0, text.SetCStr("longer"));
    EXPECT_EQ(0, std::memcmp(*block, "#\6longertail", 12));
    EXPECT_EQ(0, text.SetCStr(""));
    EXPECT_EQ(0, std::memcmp(*block, "#\0tail", 6));
    EXPECT_EQ(6, DSGetHandleSize(block.Get()));
}

TEST(QXSubStringTest, ReplacesAll) {
    const struct { const char *text, *find, *replacement, *result; int32_t count; } cases[] = {
        {"aaa", "a", "aa", "aaaaaa", 3}, {"a.b.c", ".", "", "abc", 2}, {"abc", "", "x", "abc", 0},
        {"abc", "d", "x", "abc", 0},
    };
    for (const auto& c : cases) {
        QXSubString text;
        int32_t count = 9;
        ASSERT_EQ(0, text.SetCStr(c.text));
        EXPECT_EQ(0, text.ReplaceAll(c.find, c.replacement, &count));
        EXPECT_EQ(c.result, Str(text));
        EXPECT_EQ(c.count, count);
    }
    // Three times "bb" and the zero need 7 bytes, so not even the first match is replaced.
    char c[5] = "aaa";
    QXSubString text(5, c);
    EXPECT_EQ(1, text.ReplaceAll("a", "bb")) << "no room for all of them";
    EXPECT_STREQ("aaa", c);
}

TEST(QXSubStringTest, ComparesAndFinds) {
    const QXSubString text("Hello");
    EXPECT_EQ('c' - 'd', QXSubString("ABC").CaseCompare(QXSubString("abd")));
    EXPECT_EQ(0, QXSubString("").Compare(""));
    EXPECT_EQ(-1, QXSubString("").Compare("xyz"));
    EXPECT_EQ(2, text.Compare("Hel"));
    EXPECT_EQ(2, text.Find("l"));
    EXPECT_EQ(3, text.Find("l", 3));
    EXPECT_EQ(-1, text.Find("l", 4));
    EXPECT_EQ(3, text.Find("", 3));
    // An empty text is found at a start within the string, but not at its end.
    EXPECT_EQ(-1, text.Find("", 5));
    EXPECT_EQ(3, text.CaseFind("LO"));
    EXPECT_EQ(1, text.FindFirstOf("xloe"));
    EXPECT_EQ(-1, text.FindFirstOf("", 0));
    char c[4] = "xxx";
    text.ToCStr(c, 1);
    EXPECT_STREQ("", c);
    text.ToCStr(c, 4);
    EXPECT_STREQ("Hel", c);
}

}  // namespace
