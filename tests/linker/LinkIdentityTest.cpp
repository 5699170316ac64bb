#include "linker/LinkIdentity.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "Texts.h"
#include "mgcore/PathRef.h"
#include "tdcore/QualifiedName.h"

namespace {

LinkIdentity Make(const char* text, uint64_t context = 1, const char* path = "/a/b.vi") {
    QualifiedName name;
    EXPECT_EQ(0, name.SetFromString(text));
    return LinkIdentity::Intern(name, context, AutoPath(PathRef(path, PathRefFormatUnix())));
}

TEST(LinkIdentityTest, TheSameItemHasOneRecord) {
    const LinkIdentity one = Make("Lib.qxlib:Main.vi");
    EXPECT_EQ("Lib.qxlib:Main.vi", one.GetDisplayString());
    EXPECT_EQ("Main.vi", one.GetName());
    EXPECT_EQ("/a/b.vi", PathRef(one.GetPath()).ToString(PathRefFormatUnix()));
    EXPECT_TRUE(one.SameRecord(Make("Lib.qxlib:Main.vi")));
    EXPECT_FALSE(one.SameRecord(Make("Lib.qxlib:main.vi")));
    const LinkIdentity elsewhere = Make("Lib.qxlib:Main.vi", 1, "/c.vi");
    EXPECT_FALSE(one.SameRecord(elsewhere));
    EXPECT_TRUE(one == elsewhere);
    EXPECT_FALSE(one == Make("Lib.qxlib:Main.vi", 2));
    EXPECT_EQ(-1, one.Compare(Make("Lib.qxlib:Main.vi", 2)));
    EXPECT_EQ(1, one.Compare(Make("A:Main.vi")));
}

TEST(LinkIdentityTest, NullEqualsNothingAndAnEmptyNameIsNotNull) {
    const LinkIdentity null, empty = LinkIdentity::Intern(QualifiedName(), 0, nullptr);
    EXPECT_FALSE(null == null);
    EXPECT_EQ(-1, null.Compare(null));
    EXPECT_FALSE(null < empty);
    EXPECT_EQ("", null.GetDisplayString());
    EXPECT_FALSE(empty.IsNull());
    EXPECT_EQ(1, empty.GetQualifiedName().Size());
    EXPECT_EQ(nullptr, empty.GetPath());
}

TEST(LinkIdentityTest, OneThingChanges) {
    const LinkIdentity one = Make("L:x"), null;
    EXPECT_TRUE(one.WithContext(2).SameRecord(Make("L:x", 2)));
    EXPECT_TRUE(one.WithPath(Make("y", 1, "/c").GetPath()).SameRecord(Make("L:x", 1, "/c")));
    EXPECT_EQ(nullptr, one.WithPath(nullptr).GetPath());
    EXPECT_TRUE(one.WithQualifiedName(Make("M:y").GetQualifiedName()).SameRecord(Make("M:y")));
    EXPECT_TRUE(null.WithContext(2).IsNull());
}

TEST(LinkIdentityTest, OwnNamesAndLeadingNames) {
    const LinkIdentity one = Make("L:x"), null;
    EXPECT_TRUE(one.SameNameAndPath(Make("M:x", 2)));
    EXPECT_FALSE(one.SameNameAndPath(Make("L:x", 1, "/c")));
    EXPECT_FALSE(null.SameNameAndPath(null));
    EXPECT_TRUE(one.IsSameItemInOtherContext(Make("M:x", 2)));
    EXPECT_FALSE(one.IsSameItemInOtherContext(one));
    EXPECT_EQ(0, one.CompareOwnNames(Make("M:x")));
    EXPECT_EQ(-1, one.CompareOwnNames(Make("A:y")));
    EXPECT_EQ(1, one.CompareOwnNames(Make("L:x", 0)));
    EXPECT_EQ(-1, null.CompareOwnNames(one));

    EXPECT_TRUE(Make("L").IsPrefixOf(one, true));
    EXPECT_FALSE(Make("L").IsPrefixOf(Make("L:M:x"), true));
    EXPECT_TRUE(Make("L").IsPrefixOf(Make("L:M:x"), false));
    EXPECT_TRUE(one.IsPrefixOf(one, false));
    EXPECT_FALSE(one.IsPrefixOf(Make("L"), false));
    EXPECT_FALSE(Make("L").IsPrefixOf(Make("L:x", 2), false));
    EXPECT_FALSE(Make("M").IsPrefixOf(one, false));
}

TEST(LinkIdentityThreadTest, ManyMakeAndDropThem) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([] {
            for (int round = 0; round < 2000; round++) {
                const LinkIdentity a = Make("x"), b = a;
                ASSERT_TRUE(b.SameRecord(Make("x")));
            }
        });
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
