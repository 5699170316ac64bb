/*
 * Checks the translation between paths that begin with a name in angle brackets and real paths
 * below the application's folder, in both directions, and the file that sends such names
 * elsewhere. The fixture first clears the application path and then asks for the resulting folder,
 * so that expectations can be built from it on whatever machine the tests run. Lookups change the
 * path they are given, so each helper or loop works on a fresh one.
 */
#include "archives/PseudoPaths.h"

#include "DebugCapture.h"
#include "TempFolder.h"
#include "mgcore/FileManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathTexts.h"

namespace {

class PseudoPathsTest : public testing::Test {
protected:
    PseudoPathsTest() {
        MGSetAppPath("");  // no resource folder, whatever other tests have set
        EXPECT_EQ(0, FAppPath(&m_app));
    }
    // What one test has looked up or remapped must not be found by the next.
    ~PseudoPathsTest() override { ClearPseudoPathCaches(); }
    // Puts the result and the path in one text: "1/dest/a" is a known name with its folder, "1
    // none" a known name that leads nowhere, and "0" before an unchanged path means it was no
    // pseudo path.
    static std::string Resolved(const std::string& text) {
        PathRef path = P(text);
        const int32_t known = PseudoPathToPath(&path, nullptr);
        return std::to_string(known) + (path.IsAPath() ? TextOf(path) : " none");
    }
    std::string App(const std::string& rest) { return TextOf(m_app) + rest; }

    PathRef m_app{PathRef::kAbsolute};
};

TEST_F(PseudoPathsTest, LeadToRealFolders) {
    // The name must be the first part of an absolute path. Exactness also asks for a known name in
    // its own spelling, so VILIB and nobody pass the loose check but fail the strict one.
    const struct {
        const char* path;
        bool is, isExact;
        std::string resolved;
    } cases[] = {
        {"/<vilib>/a/x.vi", true, true, "1" + App("/vi.lib/a/x.vi")},
        {"/<VILIB>/x.vi", true, false, "1" + App("/vi.lib/x.vi")},
        {"/<libdir>", true, true, "1" + App("")},
        {"/<foundvi>/x.vi", true, true, "1 none"},
        {"/<nobody>/x.vi", true, false, "0 none"},
        {"/a/<vilib>", false, false, "0/a/<vilib>"},
        {"<vilib>/x.vi", false, false, "0<vilib>/x.vi"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.is, PathIsPseudoPath(AutoPath(P(c.path)), 0)) << c.path;
        EXPECT_EQ(c.isExact, PathIsPseudoPath(AutoPath(P(c.path)), 1)) << c.path;
        EXPECT_EQ(c.resolved, Resolved(c.path));
    }
    EXPECT_EQ(0, PathIsPseudoPath(nullptr, 0));
    EXPECT_TRUE(PathsEqualAfterPseudoLookup(P("/<vilib>/x"), P(App("/vi.lib/x")), 0));
    EXPECT_FALSE(PathsEqualAfterPseudoLookup(P("/<vilib>/x"), P(App("/vi.lib/y")), 0));
    EXPECT_FALSE(PathsEqualAfterPseudoLookup(P("/<foundvi>/x"), P("/<nobody>/y"), 0));
}

TEST_F(PseudoPathsTest, AreMadeOfRealPaths) {
    // The closest name wins, so a file in vi.lib is not written from libdir. Mask 1 rules libdir
    // out and leaves the path as it was. The reference counts as a folder: from /no where/a/b it
    // takes two steps up to reach /no where, hence ../../x.vi.
    const struct {
        std::string path, reference, made;
        uint32_t mask;
    } cases[] = {
        {App("/vi.lib/x.vi"), "", "/<vilib>/x.vi", 0},
        {App("/x.vi"), "", "/<libdir>/x.vi", 0},
        {App("/x.vi"), "", App("/x.vi"), 1},
        {App("/vi.lib/x.vi"), "/elsewhere/a.vi", "/<vilib>/x.vi", 0},
        {App("/vi.lib/x.vi"), App("/vi.lib"), "x.vi", 0},
        {"/no where/x.vi", "/else where", "/no where/x.vi", 0},
        {"/no where/x.vi", "/no where/a/b", "../../x.vi", 0},
    };
    for (const auto& c : cases) {
        PathRef path = P(c.path), reference = P(c.reference);
        // The result is 1 even where the path stays unchanged, so the text has to be compared as
        // well.
        EXPECT_EQ(1, PathToPseudoOrRelPath(&path, c.reference.empty() ? nullptr : &reference, c.mask, nullptr));
        EXPECT_EQ(c.made, TextOf(path)) << c.path << " " << c.reference;
    }
}

TEST_F(PseudoPathsTest, CanBeSentElsewhere) {
    const TempFolder folder;
    const DebugCapture messages;
    EXPECT_EQ(7, ReadPseudoPathRemapFile(P(folder / "none")));
    EXPECT_EQ(0, ReadPseudoPathRemapFile(P(folder.Write("map",
                                                        "# comment\n\n<vilib>/KEY/==>/dest\r\n<vilib>/KEY/a==>/b\n"
                                                        "<vilib>==>/b\n<nobody>/x==>/b\n<vilib>/y==>b\nno arrow"))));
    // Refused are the key below one already mapped, the bare vilib, the unknown name, the relative
    // target and the line without an arrow. The comment, the empty line and the first mapping,
    // with its carriage return, pass silently.
    EXPECT_EQ(5u, messages.Messages().size());  // the lines that are refused
    EXPECT_EQ("1/dest/f.vi", Resolved("/<vilib>/KEY/f.vi"));
    EXPECT_EQ("1/dest/a", Resolved("/<vilib>/KEY/a"));
    EXPECT_EQ("1" + App("/vi.lib/y"), Resolved("/<vilib>/y"));
    // The mapping also works backwards, from the target to the key.
    PathRef path = P("/dest/f.vi");
    EXPECT_EQ(1, PathToPseudoOrRelPath(&path, nullptr, 0, nullptr));
    EXPECT_EQ("/<vilib>/KEY/f.vi", TextOf(path));
}

}  // namespace
