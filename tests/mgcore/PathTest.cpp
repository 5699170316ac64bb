/*
 * Tests the path functions that report by error code or count, along with pattern matching and
 * file types told by extension. AutoPath wraps a path for these functions, and TextOf reads the
 * result back. FAddPath and FDirName are given the same path as input and output here, so they
 * must cope with overwriting their own argument. Names go in as length-prefixed strings made by
 * the _p literal.
 */
#include "mgcore/Path.h"

#include <cstring>

#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathTexts.h"

namespace {

// Eight buffers take turns, so a string lasts until eight more literals are made, and the
// FMakePath call below needs three at once. Byte 0 holds the length, which limits a literal to 255
// characters.
ConstPStr operator""_p(const char* text, size_t length) {
    static uint8_t buffers[8][256];
    static int next;
    uint8_t* buffer = buffers[next++ % 8];
    buffer[0] = static_cast<uint8_t>(length);
    memcpy(buffer + 1, text, length);
    return buffer;
}

TEST(PathTest, AddsRelativePaths) {
    // Climbing past the root makes the result relative: /a plus ../../c is ../c. An absolute path
    // can be added to /, which has no names, but not to /a.
    const struct {
        const char *base, *relative, *expected;
    } cases[] = {
        {"/a/b", "../c", "/a/c"},       {"/a", "../../c", "../c"}, {"/a", ".", "/a"},     {"/", "x", "/x"},
        {"../a", "../../c", "../../c"}, {"/", "/x/y", "/x/y"},     {"/", "../x", "../x"},
    };
    for (const auto& c : cases) {
        const AutoPath base(P(c.base)), relative(P(c.relative));
        EXPECT_EQ(0, FAddPath(base, relative, base));
        EXPECT_EQ(c.expected, TextOf(*base)) << c.base << " + " << c.relative;
    }
    const AutoPath base(P("/a")), absolute(P("/b"));
    EXPECT_EQ(1, FAddPath(base, absolute, base));
}

TEST(PathTest, ChangesTheKindButKeepsTheNames) {
    const AutoPath path(P("/a/b"));
    EXPECT_EQ(1, FSetPathType(path, kNotAPathType));
    EXPECT_EQ(0, FSetPathType(path, kRelPathType));
    EXPECT_EQ("a/b", TextOf(*path));
    EXPECT_EQ(0, FSetPathType(path, kUNCPathType));
    uint32_t type;
    EXPECT_EQ(0, FGetPathType(path, &type));
    EXPECT_EQ(uint32_t{kUNCPathType}, type);
    EXPECT_EQ(0, FSetPathType(path, kAbsPathType));
    EXPECT_EQ("/a/b", TextOf(*path));
}

TEST(PathTest, ComparesFromBothEnds) {
    // For /a/b and /a/c the counts are one more than the names that agree, 2 from the start and 1
    // from the end. Different kinds give -1, and so does an empty first path when counted from the
    // start.
    const struct {
        const char *a, *b;
        int32_t fromStart, fromEnd;
    } cases[] = {
        {"/a/b", "/a/b", 0, 0}, {"/a/b", "/a/c", 2, 1}, {"/x/b", "/a/b", 1, 2},
        {"/a", "a", -1, -1},    {"/", "/a", -1, 1},     {"/a", "/", 1, 1},
    };
    for (const auto& c : cases) {
        const AutoPath a(P(c.a)), b(P(c.b));
        EXPECT_EQ(c.fromStart, FPathCmp(a, b)) << c.a << " " << c.b;
        EXPECT_EQ(c.fromEnd, FPathTailMatchCount(a, b)) << c.a << " " << c.b;
    }
    const AutoPath a(P("/a"));
    // A null path comes first in one order and last in the other.
    EXPECT_EQ(-1, FPathCmpOrdered(nullptr, a));
    EXPECT_EQ(1, FPathCmpLexical(nullptr, a));
}

TEST(PathTest, TakesNamesApartAndPutsThemTogether) {
    AutoPath path(PathRef{});
    EXPECT_EQ(1, FAppendName(path, "a"_p));
    EXPECT_EQ(path, FMakePath(path, kAbsPathType, "a"_p, "."_p, "b"_p, nullptr));
    // Unlike PathRef::Append, this function refuses an empty name.
    EXPECT_EQ(1, FAppendName(path, ""_p));
    EXPECT_EQ(0, FAppendName(path, "c"_p));
    uint8_t name[256];
    EXPECT_EQ(0, FNameAtIndex(path, -3, name));
    EXPECT_EQ(0, memcmp("a"_p, name, 2));
    EXPECT_EQ(0, FReplaceNameAtIndex(path, "x"_p, 1));
    EXPECT_NE(0, FReplaceNameAtIndex(path, "x"_p, 9));
    EXPECT_EQ("/a/x/c", TextOf(*path));
    // Three calls take off c, x and a, and the fourth fails because no name is left.
    EXPECT_EQ(0, FDirName(path, path));
    EXPECT_EQ(0, FDirName(path, path));
    EXPECT_EQ(0, FDirName(path, path));
    EXPECT_EQ(1, FDirName(path, path));
    EXPECT_NE(0, FNamePtr(path, name));
    EXPECT_EQ(0, name[0]);
    EXPECT_EQ(nullptr, FMakePath(nullptr, 4, nullptr));
}

TEST(PathTest, MatchesPatterns) {
    const struct {
        const char *pattern, *name;
        int32_t expected;
    } cases[] = {
        {"*.vi", "a.vi", 1},       {"*.vi", "d/a.vi", 0}, {"**.vi", "d/a.vi", 1},
        {"**.vi", "a.vi", 1},      {"a?c", "abc", 1},     {"a?c", "a/c", 0},
        {"a?c", "ac", 0},          {"a*", "a", 1},        {"a*", "a/b", 0},
        {"a**", "a/b/c", 1},       {"", "", 1},           {"", "a", 0},
        {"abc", "abc", 1},         {"abc", "abcd", 0},    {"*", "", 1},
        {"a*b*c", "aXbXbXc", 1},   {"a*b*c", "aXbXb", 0}, {"**/x*y", "p/xa/xby", 1},
        {"**x/*y", "x/a/x/by", 1}, {"*a*", "bcd", 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.expected, FStrFitsPat(c.pattern, c.name, static_cast<int32_t>(strlen(c.pattern)),
                                          static_cast<int32_t>(strlen(c.name))))
            << c.pattern << " " << c.name;
    }
}

TEST(PathTest, ManyWildcardsTakeNoLongTime) {
    std::string pattern;
    // The name holds no b, so no way of sharing out its 4000 letters among the wildcards can
    // match. Trying each of them would take far too long.
    for (int i = 0; i < 100; i++) pattern += "*a**a";
    const std::string name(4000, 'a');
    EXPECT_EQ(0, FStrFitsPat((pattern + "b").c_str(), name.c_str(), 501, 4000));
}

TEST(PathTest, TextTellsItsLengthFirst) {
    const AutoPath path(P("/usr/lib"));
    AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHClr(64)));
    (*text)->cnt = -1;
    // With a count of -1 just the length is stored and the text is left alone. The second call
    // finds 8 there and fills in the characters.
    EXPECT_EQ(0, FPathToText(path, *text));
    EXPECT_EQ(8, (*text)->cnt);
    EXPECT_EQ(0, (*text)->str[0]);
    EXPECT_EQ(0, FPathToText(path, *text));
    EXPECT_EQ(0, memcmp("/usr/lib", (*text)->str, 8));
    EXPECT_EQ(0, FPathToDSString(path, text.Var()));
    EXPECT_EQ(13, DSGetHandleSize(*text.UVar()));
    char* block;
    // The caller owns the block and has to dispose of it. When the path is too long, as below, the
    // pointer is set to null.
    EXPECT_EQ(0, FPathToCStrPtr(path, &block));
    EXPECT_STREQ("/usr/lib", block);
    DSDisposePtr(reinterpret_cast<UPtr>(block));
    EXPECT_EQ(2, FPathToCStrPtr(AutoPath(P(std::string(4097, 'a'))), &block));
    EXPECT_EQ(nullptr, block);
}

TEST(PathTest, ExtensionsTellFileTypes) {
    const auto makeList = [](std::initializer_list<std::pair<const char*, const char*>> entries) {
        // A list is a 4-byte count followed by 12 bytes for each entry: 4 for the type and 8 for
        // the extension with its null, so 7 characters are the limit.
        UHandle list = DSNewHClr(4 + 12 * entries.size());
        uint8_t* at = *list;
        const int32_t count = static_cast<int32_t>(entries.size());
        memcpy(at, &count, 4);
        at += 4;
        for (const auto& [type, extension] : entries) {
            memcpy(at, type, 4);
            strcpy(reinterpret_cast<char*>(at + 4), extension);
            at += 12;
        }
        return list;
    };
    SetExtensionLists(makeList({{"QXIN", "vi"}, {"QXCC", "ctl"}}), makeList({{"QXAR", "vi"}, {"TEXT", "txt"}}));
    // The extension vi is in both lists, and the first list wins. Case is ignored, and version
    // numbers may follow .so, but an empty part as in libx.so..1 leaves the name without a type.
    const struct {
        const char *name, *type;
    } cases[] = {
        {"a.VI", "QXIN"},       {"a.b.txt", "TEXT"},     {"libx.so", "shlb"}, {"libx.so.1.2", "shlb"},
        {"libx.so.a", nullptr}, {"libx.so..1", nullptr}, {"so", nullptr},     {"a.", nullptr},
        {"a.other", nullptr},   {"libx.so.", nullptr},
    };
    for (const auto& c : cases) {
        uint32_t type = 0;
        if (c.type) memcpy(&type, c.type, 4);
        EXPECT_EQ(type, PathStringTypeFromExtension(c.name)) << c.name;
        EXPECT_EQ(c.type != nullptr, PathStringHasTypeExtension(c.name, type)) << c.name;
    }
    std::string name = "b";
    PathStringAppendTypeExtension(&name, FourCC("QXCC"));
    EXPECT_EQ("b.ctl", name);
    DisposeExtensionLists();
}

}  // namespace
