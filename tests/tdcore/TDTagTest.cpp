/*
 * Checks tag types: the record that each version writes, the repair of damaged tag types, and how
 * tags compare and sort. A tag has a length class like a string, a tag type, a class name if it is
 * user-defined, and optional user data in a variant. The tests build tags through Tag and Task,
 * then save and load them or compare them in pairs.
 */
#include "tdcore/TDTag.h"

#include "DebugCapture.h"
#include "Texts.h"
#include "Values.h"
#include "tdcore/QxVariant.h"

using namespace std::string_literals;

namespace {

class TDTagTest : public testing::Test {
protected:
    static TDImpPtr Tag(uint32_t type, int32_t strlen = -1) { return TDImpPtr(new TDTagImp(type, strlen)); }
    static TDImpPtr Task(int32_t number) {  // a tag with that number as user data
        const TDImpPtr tag = Tag(3);
        QxVariant data;
        EXPECT_EQ(0, data.SetContents(&number, GetInt32TDR()));
        EXPECT_EQ(0, SetTagUserData(tag, &data));
        return tag;
    }
    StartTypes m_types;
};

TEST_F(TDTagTest, RecordsKeepClassNameAndUserData) {
    DebugCapture capture;
    // The size 10 is made up of the size word, the type code 0x37, the length -1 in four bytes and
    // the tag type.
    EXPECT_EQ("\0\0\0\1" "\0\x0A\0\x37\xFF\xFF\xFF\xFF\0\4" "\0\1\0\0"s, SavedType(Tag(4), 0x08212000));
    const struct {
        const char* name;
        std::string field;
    } names[] = {{"", "\0\0"s}, {"abc", "\3abc"s}, {"abcd", "\4abcd\0"s}};
    for (const auto& c : names) {
        const TDImpPtr tag = NewUserDefinedTagTD(ShortText(c.name));
        // The name field is filled up to an even size, so the three records take 12, 14 and 16
        // bytes.
        const std::string size(1, static_cast<char>(10 + c.field.size()));
        const std::string flat = SavedType(tag, 0x08212000);
        EXPECT_EQ("\0\0\0\1\0"s + size + "\0\x37\xFF\xFF\xFF\xFF\0\5"s + c.field + "\0\1\0\0"s, flat);
        EXPECT_TRUE(LoadType(flat, 0x08212000).IsSame(tag.Canonical())) << c.name;
        EXPECT_EQ(*c.name != 0, HasTagClassName(tag));
    }
    const TDImpPtr task = Task(77);
    for (const uint32_t version : {0x08208003u, 0x08502031u, kRunningVersion}) {
        const TDImpPtr read = LoadType(SavedType(task, version), version);
        EXPECT_TRUE(read.IsSame(task.Canonical())) << version;
        EXPECT_TRUE(TagUserData(read));
    }
    // A later version does not imply user data: 0x08208003 keeps them, 0x08502030 drops them and
    // 0x08502031 has them again.
    EXPECT_FALSE(TagUserData(LoadType(SavedType(task, 0x08502030), 0x08502030)));
    EXPECT_EQ(99u, LoadType(SavedType(task), kRunningVersion, 99)->GetContext());
    // The text is evaluated only on failure, so an empty list is not indexed.
    EXPECT_TRUE(capture.Messages().empty()) << capture.Messages()[0].text;  // sizes were right
}

TEST_F(TDTagTest, SwappedTagTypesAreRepaired) {
    DebugCapture capture;
    const auto read = [](const std::string& type) {
        return TagType(LoadType("\0\0\0\1\0\x0A\0\x37\xFF\xFF\xFF\xFF"s + type + "\0\1\0\0"s, 0x08212000));
    };
    // 0x0300 is 768, and with its bytes swapped it is 3, a known tag type. 0x1800 swapped would be
    // 24, which is not accepted, so that value stays and is only reported.
    EXPECT_EQ(3u, read("\3\0"s));
    EXPECT_EQ(0x1800u, read("\x18\0"s));
    EXPECT_TRUE(capture.Has(kDPrintf, "replacing invalid tag type:768 with:3"));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "invalid tag type:6144"));
}

TEST_F(TDTagTest, TagTypesChangeExceptToUserDefined) {
    const TDImpPtr tag = Tag(3);
    SetTagType(tag, 4);
    EXPECT_EQ(4u, TagType(tag));
    DebugCapture capture;
    // Type 5 is the one whose record has a class name; the refused call leaves 4 in place.
    SetTagType(tag, 5);
    EXPECT_EQ(4u, TagType(tag));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "Illegal SetTagType setting!"));
}

TEST_F(TDTagTest, TypesCompare) {
    const int32_t fixed4 = INT32_MIN + 4, fixed2 = INT32_MIN + 2;
    const ShortText name("a");
    // Types 1 and 2 are close and give 0x10, types 1 and 3 give 0x100. A different length adds 8,
    // as in 0x108, but with option 0x2000 the pair of 1 and 2 gives 0x80008 without the 0x10.
    const struct { TDImpPtr a, b; uint32_t options, expected; } cases[] = {
        {Tag(3), Tag(3), 0, 0},
        {Tag(1), Tag(2), 0, 0x10},
        {Tag(1), Tag(3), 0, 0x100},
        {Tag(3), Tag(3, 10), 0, 8},
        {Tag(1, fixed2), Tag(2, fixed4), 0x2000, 0x80008},
        {Tag(1, fixed2), Tag(3, fixed4), 0, 0x108},
        {Tag(3), GetStringTDR(), 0, 2},
        {Tag(3), GetInt32TDR(), 0, 0x100},
        {NewUserDefinedTagTD(ShortText("a")), NewUserDefinedTagTD(ShortText("a")), 0, 0},
        {NewUserDefinedTagTD(ShortText("a")), NewUserDefinedTagTD(ShortText("b")), 0, 0x100},
        {Task(1), Task(1), 0, 0},
        {Task(1), Task(2), 0, 0x10},
        {Task(1), Tag(3), 1, 0x10},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, c.a.CmpTD(c.b, c.options)) << &c - cases;
}

TEST_F(TDTagTest, OrderFollowsContentsNotAddresses) {
    const TDImpPtr one = Task(1), two = Task(2);
    EXPECT_EQ(0, one.Compare(Task(1)));
    EXPECT_EQ(-1, one.Compare(two));
    EXPECT_EQ(1, two.Compare(one));
    // A tag without user data sorts before one that has them.
    EXPECT_GT(one.Compare(Tag(3)), 0);
}

TEST_F(TDTagTest, TypesInsideUserDataNestOnlySoDeep) {
    // A tag whose user data are of the type of a tag with user data, and so on.
    std::string type = "\0\0\0\1\0\4\0\0\0\1\0\0"s;  // void
    const std::string variant = "\x22\x30\x80\0"s;
    for (int i = 0; i < 12; i++) {
        // The innermost type is void and has no value bytes; each further level holds a tag, whose
        // empty text is a length of four zero bytes.
        const std::string value(i ? 4 : 0, '\0'), noAttributes(4, '\0');
        // The size word stays 16 while the record grows, so a reader has to find the end from the
        // contents.
        type = "\0\0\0\1\0\x10\0\x37\xFF\xFF\xFF\xFF\0\3"s + variant + type + value + noAttributes + "\0\1\0\0"s;
        const TDImpPtr read = LoadType(type);
        // Up to eight levels load, i from 0 to 7. The bytes are built on even after a refusal, so
        // the deeper ones are tried too.
        EXPECT_EQ(i < 8, static_cast<bool>(read)) << i;
        EXPECT_TRUE(!read || LoadType(SavedType(read)).IsSame(read)) << i;
    }
}

}  // namespace
