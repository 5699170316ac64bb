/*
 * Checks strings held in handles: comparing, converting to and from C and short strings, growing
 * in place, and arrays of such handles. LongText owns one handle; Var() passes its address to
 * functions that may make, replace or clear the handle, and Get() passes the handle itself. A null
 * handle stands for the empty string, so several cases check for null where a text has no bytes.
 */
#include "DebugCapture.h"
#include "Texts.h"
#include "mgcore/Strings.h"

namespace {

const uint8_t* Bytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }

TEST(StringLStrTest, ANullHandleIsTheEmptyString) {
    const LongText empty(""), a("a");
    // Null and an allocated empty text have to compare alike from either side, and both sort
    // before "a".
    const struct { LStrHandle x, y; int32_t cmp; bool equal; } cases[] = {
        {nullptr, empty.Get(), 0, true}, {nullptr, a.Get(), -1, false}, {a.Get(), nullptr, 1, false},
        {nullptr, nullptr, 0, true},     {empty.Get(), a.Get(), -1, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.cmp, LHStrCmp(c.x, c.y));
        EXPECT_EQ(c.cmp, LHStrCaseCmp(c.x, c.y));
        EXPECT_EQ(c.equal, LHStrEqual(c.x, c.y));
    }
}

TEST(StringLStrTest, Compares) {
    // The shorter text is a prefix of the other, so the length decides.
    EXPECT_EQ(-1, LHStrCmp(LongText("ab").Get(), LongText("abc").Get()));
    EXPECT_EQ(1, LHStrCmp(LongText("z").Get(), LongText("abc").Get())) << "its sign only";
    EXPECT_EQ('c' - 'd', LHStrCaseCmp(LongText("ABC").Get(), LongText("abd").Get()));
    const uint8_t* same = Bytes("abcdef");
    // With equal common bytes the result is the difference of the lengths, 3 - 5 = -2.
    EXPECT_EQ(-2, PtrLenStrCmp(same, 3, same, 5));
    // A null pointer counts as empty whatever length comes with it: 0 against no bytes, and -1,
    // not a length difference, against five.
    EXPECT_EQ(0, PtrLenStrCmp(nullptr, 3, same, 0));
    EXPECT_EQ(-1, PtrLenStrCmp(nullptr, 3, same, 5));
    EXPECT_EQ('a' - 'b', PtrLenStrCaseCmp(same, 1, Bytes("Bx"), 2));
    EXPECT_EQ(0, PStrLStrCaseCmp(ShortText("aBc"), *LongText("AbC")));
}

TEST(StringLStrTest, ConvertsToCAndShortStrings) {
    char c[8];
    int32_t length = 9;
    // A size of 1 has room for the terminator alone, so the result is "" and no text byte is
    // copied.
    EXPECT_EQ(0, LToCStrN(*LongText("abc"), c, 1));
    EXPECT_STREQ("", c);
    // A NUL inside the text gives 124, since a C reader would stop there; the length is still
    // reported as 3.
    EXPECT_EQ(124, LToCStrNoNul(*LongText(std::string("a\0b", 3)), c, 8, &length));
    EXPECT_EQ(3, length);
    EXPECT_EQ(0, LToCStrNoNul(*LongText(std::string("a\0b", 3)), c, 2, &length)) << "the NUL is beyond the copy";

    DebugCapture capture;
    ShortText p;
    // One length byte can say no more than 255, so 45 of the 300 bytes are dropped and a message
    // tells of it.
    EXPECT_EQ(255, LToPStr(*LongText(std::string(300, 'x')), p));
    EXPECT_TRUE(capture.Has(2, "LStr truncated when converting to PStr. Original LStr length=300"));
}

TEST(StringLStrTest, AnEmptyTextMakesANullHandle) {
    LongText text;
    ASSERT_EQ(0, CToLHStr("abc", text.Var()));
    EXPECT_EQ("abc", text.Str());
    ASSERT_EQ(0, PToLHStr(ShortText("de"), text.Var()));
    EXPECT_EQ("de", text.Str());
    // Zero bytes clear the handle that held "de" instead of leaving an allocated empty text.
    ASSERT_EQ(0, LStrFromPtr(text.Var(), 0, "x"));
    EXPECT_EQ(nullptr, text.Get());
    EXPECT_EQ(1, LStrFromPtr(nullptr, 1, "x"));
}

TEST(StringLStrTest, Grows) {
    LongText text;
    // Prepending to a null handle reports success and leaves it null, while the append that
    // follows makes the handle.
    EXPECT_EQ(0, LHStrPrependCStr(text.Var(), "x"));
    EXPECT_EQ(nullptr, text.Get());
    EXPECT_EQ(0, LHStrAppendCStr(text.Var(), "b"));
    EXPECT_EQ(0, LHStrAppendPStr(text.Var(), ShortText("cd")));
    EXPECT_EQ(0, LHStrAppendChar(text.Get(), 'e'));
    EXPECT_EQ(0, LHStrPrependCStr(text.Var(), "a"));
    EXPECT_EQ("abcde", text.Str());
    // The source lies in the handle that grows, so it can move during the append. Twelve doublings
    // turn 5 bytes into 5 * 4096 = 20480.
    for (int i = 0; i < 12; i++) ASSERT_EQ(0, LHStrAppendLStr(text.Get(), *text.Get())) << "to itself";
    EXPECT_EQ(5 << 12, (*text)->cnt);
    EXPECT_EQ("abcdeabcde", text.Str().substr((5 << 12) - 10));
    // The added NUL is counted as text: 20481.
    EXPECT_EQ(0, LHStrAppendNul(text.Get()));
    EXPECT_EQ((5 << 12) + 1, (*text)->cnt);
}

TEST(StringLStrTest, TakesAPartOfItsOwnText) {
    const std::string text = std::string(5000, 'x') + "tail";
    LongText whole(text);
    // The four source bytes lie at the end of the very handle that is to shrink, so they have to
    // be moved before the size is cut.
    EXPECT_EQ(0, LStrFromPtr(whole.Var(), 4, (*whole.Get())->str + 5000));
    EXPECT_EQ("tail", whole.Str());
}

TEST(StringLStrTest, RefusesToGrowPast2GB) {
    LongText text("abc");
    (*text)->cnt = INT32_MAX;  // as if it were that long
    // The count claims far more than is allocated, so the limit must be checked before any byte is
    // moved; otherwise the copy would run outside the handle.
    EXPECT_EQ(2, LHStrAppendChar(text.Get(), 'x'));
    EXPECT_EQ(2, LHStrAppendCStr(text.Var(), "x"));
    EXPECT_EQ(2, LHStrPrependCStr(text.Var(), "x"));
    EXPECT_EQ(INT32_MAX, (*text)->cnt);
    // The 4 bytes of the count and the 3 of "abc": the refused calls have not resized it.
    EXPECT_EQ(7, DSGetHandleSize(reinterpret_cast<UHandle>(text.Get())));
}

TEST(StringLStrArrayTest, ConvertsFromAndToLists) {
    // Four zero bytes are a list whose count is 0.
    AutoDSHandle<CPStrHandle> list(reinterpret_cast<CPStrHandle>(DSNewHClr(4)));
    // Position 9 lies behind the end, so each text is appended.
    for (const char* text : {"a", "", "ccc"}) ASSERT_EQ(0, CPStrInsert(list.Get(), ShortText(text), 9));
    LStrArrayHandle array = nullptr;
    ASSERT_EQ(0, CPStrToLStrArray(list.Get(), &array));
    ASSERT_EQ(3, (*array)->cnt);
    // The empty string of the list becomes a null element, not an allocated one.
    EXPECT_EQ(nullptr, (*array)->elt[1]);
    ASSERT_EQ(0, CToLHStr(std::string(300, 'x').c_str(), &(*array)->elt[0]));

    // Asking for 4 of 3 elements is an error.
    EXPECT_EQ(1, LStrArrayToCPStr(&array, 4, list.Var()));
    ASSERT_EQ(0, LStrArrayToCPStr(&array, 3, list.Var()));
    // The element of 300 bytes is cut to what a short string holds.
    EXPECT_EQ(std::string(255, 'x'), StrOf(CPStrIndex(list.Get(), 0)));
    EXPECT_EQ("ccc", StrOf(CPStrIndex(list.Get(), 2)));

    ASSERT_EQ(0, LStrArraySetSize(&array, 2));  // the leak checker sees whether the element goes
    ASSERT_EQ(0, LStrArraySetSize(&array, 5));
    EXPECT_EQ(nullptr, (*array)->elt[4]);
    // What lies in the room behind the elements, as of an array that grew in steps, is none.
    (*array)->elt[3] = (*array)->elt[4] = reinterpret_cast<LStrHandle>(&array);
    (*array)->cnt = 3;
    // The array grows from 3 to 4 within room it already has, so the new element must be cleared
    // even where no memory is added.
    ASSERT_EQ(0, LStrArraySetSize(&array, 4));
    EXPECT_EQ(nullptr, (*array)->elt[3]);
    // Size 0 gives up the array itself and sets the variable to null.
    ASSERT_EQ(0, LStrArraySetSize(&array, 0));
    EXPECT_EQ(nullptr, array);
    // A null array is accepted with a count of 3 and leaves the list null as well.
    ASSERT_EQ(0, LStrArrayToCPStr(&array, 3, list.Var()));
    EXPECT_EQ(nullptr, list.Get());
}

}  // namespace
