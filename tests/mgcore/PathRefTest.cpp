/*
 * Checks how PathRef builds, compares, orders and moves paths by their names. P makes a path from
 * text and TextOf writes it back, so the tables can give inputs and results as text, while ErrorOf
 * turns a raised error into a code to compare. Paths of the same kind and names share one element,
 * so equal Element pointers mean equal paths.
 */
#include "mgcore/PathRef.h"

#include <thread>

#include "mgcore/PathTexts.h"
#include "mgcore/QXExcept.h"

namespace {

template <class Work>
MgErr ErrorOf(Work work) {
    return TryMgErr([&] { work(); });
}

TEST(PathRefTest, AppendClimbsOverNamesAndKeepsLeadingUpLevels) {
    // An empty name climbs just as .. does: a, a dot, b and an empty name leave /a. With no name
    // to climb over, the up level is stored, and a later .. removes b but not the up levels before
    // it.
    const struct {
        PathRef::RootKind root;
        std::vector<const char*> names;
        const char* expected;
    } cases[] = {
        {PathRef::kAbsolute, {"a", ".."}, "/"},
        {PathRef::kAbsolute, {".."}, "/.."},
        {PathRef::kAbsolute, {"a", ".", "b", ""}, "/a"},
        {PathRef::kRelative, {"..", ".."}, "../.."},
        {PathRef::kRelative, {"..", "..", "b", ".."}, "../.."},
    };
    for (const auto& c : cases) {
        PathRef path(c.root);
        for (const char* name : c.names) path.Append(name);
        EXPECT_EQ(c.expected, TextOf(path));
    }
}

TEST(PathRefTest, NothingCanBeAppendedToWhatIsNoPath) {
    for (const PathRef::RootKind kind : {PathRef::kNotAPath, PathRef::kNull}) {
        PathRef path(kind);
        // A dot adds nothing and is accepted even here. A real name fails with 1 and leaves a null
        // path as not a path, too.
        path.Append(".");
        EXPECT_EQ(kind, path.GetRootKind());
        EXPECT_EQ(1, ErrorOf([&] { path.Append("a"); }));
        EXPECT_EQ(PathRef::kNotAPath, path.GetRootKind());
    }
}

TEST(PathRefTest, PathsMadeApartShareTheirElement) {
    const PathRef made = P("/usr").Append("lib");
    EXPECT_EQ(P("/usr/lib").Element(), made.Element());
    EXPECT_NE(P("usr/lib").Element(), made.Element());
    EXPECT_TRUE(P("/Usr/LIB").Compare(made, PathRef::kIgnoreCase));
    EXPECT_FALSE(P("/Usr/LIB").Compare(made, PathRef::kExact));
    EXPECT_FALSE(P("Usr/LIB").Compare(made, PathRef::kIgnoreCase));
}

TEST(PathRefTest, OrderingTellsHowManyNamesAgree) {
    // The size of the result is one more than the number of leading names that agree, and its sign
    // is the order: /a/b and /a/c share one name, hence -2. Equal paths give 0, and / against /a/b
    // gives -2 although no name agrees. Between absolute and relative, kExact gives -1 in the case
    // shown, where kExactOrdered gives 1 because it puts absolute paths first.
    const struct {
        const char *a, *b;
        PathRef::ComparePolicy policy;
        int32_t expected;
    } cases[] = {
        {"/a/b", "/a/c", PathRef::kExact, -2},     {"/a", "/a/b", PathRef::kExact, -2},
        {"/a/b", "/a", PathRef::kExact, 2},        {"/a/b", "/a/b", PathRef::kExact, 0},
        {"/x/b", "/a/b/c", PathRef::kExact, 1},    {"/", "/a/b", PathRef::kExact, -2},
        {"/a/B", "/A/b", PathRef::kIgnoreCase, 0}, {"/a/B/d", "/A/b/C", PathRef::kIgnoreCase, 3},
        {"/z", "a", PathRef::kExactOrdered, -1},   {"a", "/z", PathRef::kExactOrdered, 1},
        {"a", "/z", PathRef::kExact, -1},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, P(c.a).Ordering(P(c.b), c.policy)) << c.a << " " << c.b;
    EXPECT_EQ(1, PathRef().Ordering(P("/"), PathRef::kExact));
}

TEST(PathRefTest, FindsTheWayFromOnePathToAnother) {
    // From /a/b/c to /a/d one name is shared, so the way climbs over c and b and then enters d.
    const struct {
        const char *from, *to, *expected;
    } cases[] = {
        {"/a/b/c", "/a/d", "../../d"},
        {"/a", "/a", "."},
        {"/", "/a/b", "a/b"},
        {"a/b", "a", ".."},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.expected, TextOf(P(c.from).GetRelativePathFromThisToThat(P(c.to), PathRef::kExact)));
    EXPECT_EQ(1, ErrorOf([] { P("/a").GetRelativePathFromThisToThat(P("a"), PathRef::kExact); }));
}

TEST(PathRefTest, IndicesCountFromEitherEnd) {
    const PathRef path = P("/a/b/c");
    EXPECT_EQ("a", path.ItemAt(0));
    EXPECT_EQ("c", path.ItemAt(-1));
    // With three names, 3 and -4 are the first indices out of range at either end. ItemAt raises
    // an error for them, whereas ComponentAt returns one.
    EXPECT_EQ(74, ErrorOf([&] { path.ItemAt(3); }));
    EXPECT_EQ(74, ErrorOf([&] { path.ItemAt(-4); }));
    std::string name;
    EXPECT_EQ(0, path.ComponentAt(1, &name));
    EXPECT_EQ("b", name);
    EXPECT_EQ(1, path.ComponentAt(3, &name));
    EXPECT_EQ("/a/x/c", TextOf(PathRef(path).Replace(-2, "x")));
    EXPECT_EQ(1, ErrorOf([&] { PathRef(path).Replace(3, "x"); }));
}

TEST(PathRefTest, ExtensionsComeAndGo) {
    EXPECT_EQ("gz", P("/a.b/c.tar.gz").Extension());
    // A dot in a folder's name does not count, and in c.tar.gz just the part behind the last dot
    // does.
    EXPECT_EQ("", P("/a.b/c").Extension());
    EXPECT_EQ("/a.b/c.tar", TextOf(P("/a.b/c.tar.gz").RemoveExtension()));
    EXPECT_EQ("/home/.profile", TextOf(P("/home/.profile").RemoveExtension())) << "not the folder above";
    EXPECT_EQ("/a/b.txt", TextOf(P("/a/b").AppendExtension("txt")));
    EXPECT_EQ(1, ErrorOf([] { P("/").RemoveExtension(); }));
}

TEST(PathRefTest, MovesFromOneBaseToAnother) {
    PathRef path = P("/old/base/x/y");
    EXPECT_TRUE(path.Rebase(P("/old/base"), P("/new"), PathRef::kExact));
    EXPECT_EQ("/new/x/y", TextOf(path));
    // A refused move leaves the path as it was, and the next step starts from that.
    EXPECT_FALSE(path.Rebase(P("/old"), P("/new"), PathRef::kExact));
    EXPECT_TRUE(path.Rebase(P("/NEW/X"), P("rel"), PathRef::kIgnoreCase));
    EXPECT_EQ("rel/y", TextOf(path));
    EXPECT_TRUE(P("/a/b").IsWithin(P("/a")));
    EXPECT_TRUE(P("/a").IsWithin(P("/a")));
    EXPECT_FALSE(P("/ab").IsWithin(P("/a")));
}

TEST(PathRefTest, ALocationIsNamedOnce) {
    EXPECT_EQ(0, PathRef::SetStandardLocation("test_place", P("/a/place")));
    // A name that is taken keeps its first path and the call fails. It must be cleared with an
    // empty PathRef before it can be set anew.
    EXPECT_EQ(1, PathRef::SetStandardLocation("test_place", P("/b")));
    EXPECT_EQ(P("/a/place").Element(), PathRef::FromStandardLocation("test_place").Element());
    EXPECT_EQ(0, PathRef::SetStandardLocation("test_place", PathRef())) << "forgets it";
    EXPECT_EQ(1, ErrorOf([] { PathRef::FromStandardLocation("test_place"); }));
}

TEST(PathRefThreadTest, ThreadsMakeAndDropTheSamePaths) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; t++) {
        threads.emplace_back([] {
            for (int i = 0; i < 2000; i++) {
                // Seven names for four threads make them create and release the same elements at
                // once. The copy must keep its text while the path it came from moves on.
                PathRef path = P("/thread/" + std::to_string(i % 7) + "/x/y");
                const PathRef copy = path;
                path.Append("..").Append("z");
                EXPECT_EQ("/thread/" + std::to_string(i % 7) + "/x/y", TextOf(copy));
                EXPECT_EQ("z", path.ElementName());
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
