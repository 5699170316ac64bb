/*
 * Checks how an ini object reads, finds, changes and writes settings, first in memory and then
 * with files on disk. Each test gets an object of its own from the fixture. Text goes in through a
 * memory stream, is changed by section and key name, and comes out through another stream to be
 * compared or read once more. Reading replaces what the object held, while its options stay until
 * they are set again, so a test that changes them affects its own later steps. The last test runs
 * the whole round on random text.
 */
#include "inifile/IniFile.h"

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>

#include "DiskWatch.h"
#include "FuzzTexts.h"
#include "TempFolder.h"

using namespace std::string_literals;
namespace fs = std::filesystem;

namespace {

// Empty values aren't asked for, so key= reads as a key without a value, and single quotes stay
// part of the text.
constexpr int32_t kReadAll = kIniReadDoubleQuotes | kIniReadColons | kIniReadComments;
constexpr int32_t kWriteAll = kIniWriteSafely | kIniWriteUniqueTemp | kIniWriteComments;

class IniFileTest : public testing::Test {
protected:
    IniFileTest() {
        IniSetReadOptions(ini, kReadAll);
        IniSetWriteOptions(ini, -1, 0, kWriteAll);
    }
    ~IniFileTest() override { IniFree(ini); }

    // The size is passed along, so zero bytes inside the text reach the reader. Mode r doesn't
    // write to the buffer, which is why the cast from const is allowed.
    int32_t Read(const std::string& text) {
        FILE* stream = fmemopen(const_cast<char*>(text.data()), text.size(), "r");
        const int32_t result = IniReadStream(ini, stream);
        fclose(stream);
        return result;
    }
    std::string Written() {
        char* text = nullptr;
        size_t size = 0;
        FILE* stream = open_memstream(&text, &size);
        EXPECT_GE(IniWriteStream(ini, stream), 0);
        // text and size are valid only once the stream is flushed or closed. The buffer then
        // belongs to the caller, hence the free.
        fclose(stream);
        std::string result(text, size);
        free(text);
        return result;
    }
    std::string Raw(const char* section, const char* key) {
        const char* value;
        return IniGetRaw(ini, section, key, &value) ? value : "(none)";
    }

    // Made before the constructor's body runs, which sets options on it. A test may put another
    // object here if it frees the old one; the destructor frees the last.
    IniObject* ini = IniNew(0);
};

class IniFileOnDiskTest : public IniFileTest {
protected:
    TempFolder folder;
    std::string file = folder / "b.ini";
};

}  // namespace

// One object serves all cases, since reading drops the values of the case before. Names are found
// whatever their case and outer blanks, and keys before any header belong to a section called
// (null). Numbered lines are joined only if they start at Line0001 under the same name: a, b and c
// become abc, while a Line0002 alone stays a key.
TEST_F(IniFileTest, LinesMeanWhatTheFlagsSay) {
    const struct {
        const char* what;
        int32_t flags;
        std::string text;
        const char* section;
        const char* key;
        const char* value;
    } cases[] = {
        {"blanks around everything", kReadAll, "  [ Main ] rest\n  Key = a b \n", "main", " KEY", "a b"},
        {"a colon separates", kReadAll, "[m]\nkey : v=w", "m", "key", "v=w"},
        {"a colon is text", 0, "[m]\nkey:x = v", "m", "key:x", "v"},
        {"both together are one separator", kReadAll, "[m]\nkey:=v", "m", "key", "v"},
        {"double quotes are taken off", kReadAll, "[m]\nkey=\" a b \"", "m", "key", " a b "},
        {"single ones only when asked for", kReadAll, "[m]\nkey='a'", "m", "key", "'a'"},
        {"a lone quote stays", kReadAll, "[m]\nkey=\"", "m", "key", "\""},
        {"no value, no key", kReadAll, "[m]\nkey=", "m", "key", "(none)"},
        {"no value", kIniReadEmptyValues, "[m]\nkey=", "m", "key", ""},
        {"a comment", kReadAll, "[m]\n  ; key=v", "m", "; key", "(none)"},
        {"a header without its end", kReadAll, "[m]\n[key=v", "m", "[key", "(none)"},
        {"keys before any header", kReadAll, "key=v", "(null)", "key", "v"},
        {"the same without the flag", 0, "key=v\n[m]", "(null)", "key", "(none)"},
        {"every line ending", kReadAll, "[m]\r\na=1\n\rb=2\rc=3\0key=v"s, "m", "key", "v"},
        {"a UTF-8 mark", kReadAll, "\xEF\xBB\xBF[m]\nkey=v", "m", "key", "v"},
        {"a second header and a second key", kReadAll, "[m]\nkey=1\n[x]\n[M]\nKEY=2", "m", "key", "2"},
        {"pieces of a long value", kReadAll, "[m]\nkey Line0001=a\nkey Line0002=b\nkey Line0003=c", "m", "key", "abc"},
        {"a lone later piece is a key", kReadAll, "[m]\nkey Line0002=b", "m", "key line0002", "b"},
        {"pieces of two values", kReadAll, "[m]\nx Line0001=a\nkey Line0002=b", "m", "key line0002", "b"},
        {"lines of a device", kReadAll, "[m]\nPort Line1=a\nPort Line2=b", "m", "port line1", "a"},
    };
    for (const auto& c : cases) {
        IniSetReadOptions(ini, c.flags);
        EXPECT_EQ(1, Read(c.text)) << c.what;
        EXPECT_EQ(c.value, Raw(c.section, c.key)) << c.what;
    }
}

TEST_F(IniFileTest, RefusesWideTextAndKeepsItsContents) {
    Read("[m]\nkey=v");
    // The marks of UTF-16 and UTF-32 in both byte orders. The s behind each text keeps its zero
    // bytes.
    for (const std::string& text : {"\xFF\xFE[\0"s, "\xFE\xFF\0["s, "\0\0\xFE\xFF"s, "\xFF\xFE\0\0"s}) {
        EXPECT_EQ(kIniWideText, Read(text));
        EXPECT_EQ("v", Raw("m", "key"));
    }
    for (const std::string name : {"\xFE\xFFk", "\xEF\xBB\xBFk"}) {  // no marks, wherever they come to stand
        // On the second line the odd bytes are no mark. With first gone the name may open the
        // written text, which must still read back as a key of that name.
        Read("first=1\n" + name + "=2\n");
        IniRemoveKey(ini, "(null)", "first");
        EXPECT_EQ(1, Read(Written()));
        EXPECT_EQ("2", Raw("(null)", name.c_str()));
    }
}

TEST_F(IniFileTest, AFileEditedByHandSurvivesARewrite) {
    Read(
        "\n\n; about the file\nloose=1\n\n[First]\n# not understood\na = 1 ; kept\nempty=\nb=\" x \"\n\n"
        "; second\n[Second]\nc=3\n[first]\nA=2\n\n; the end\n");
    IniSetRaw(ini, "First", "d", "4", 0);
    IniSetRaw(ini, "New", "e", "5", 0);
    // The later [first] is merged into First: its A=2 replaces the value of a, which keeps its
    // spelling, and the text behind the old value goes with it. Blank lines at the top go too, d
    // joins the end of its section, and New comes before the closing comment, which stays last.
    EXPECT_EQ(
        "; about the file\nloose=1\n\n[First]\n# not understood\na=2\nempty=\nb=\" x \"\nd=4\n\n; "
        "second\n[Second]\nc=3\n"
        "\n[New]\ne=5\n\n; the end\n",
        Written());
}

TEST_F(IniFileTest, KeysOfNoSectionStayApartWhereverTheyStand) {
    // With a made first, keys of no section written behind it would be read as its own, and x of a
    // would turn into 2.
    IniSetRaw(ini, "a", "x", "1", 0);
    IniSetRaw(ini, "(null)", "x", "2", 0);
    Read(Written());
    EXPECT_EQ("1", Raw("a", "x"));
    EXPECT_EQ("2", Raw("(null)", "x"));
}

TEST_F(IniFileTest, CommentsOfWhatIsRemovedMoveOn) {
    Read("; top\n[a]\n; of x\nx=1\n; of y\ny=1\n[b]\n\n\n; of z\nz=1\n\n\n");
    EXPECT_EQ(1, IniRemoveKey(ini, "a", "x"));
    EXPECT_EQ(0, IniRemoveKey(ini, "a", "x"));
    EXPECT_EQ("; top\n[a]\n; of x\n; of y\ny=1\n[b]\n\n\n; of z\nz=1\n\n\n", Written());
    // z is the last key, so its comment has no later key to move to and stays at the end; of the
    // two blank lines before it one is left.
    IniRemoveKey(ini, "b", "z");
    EXPECT_EQ("; top\n[a]\n; of x\n; of y\ny=1\n[b]\n\n; of z\n\n\n", Written());
    EXPECT_EQ(1, IniRemoveSection(ini, "a"));
    EXPECT_EQ("; top\n; of x\n; of y\n[b]\n\n; of z\n\n\n", Written());
    EXPECT_EQ(1, IniRemoveSection(ini, "b"));
    EXPECT_EQ("; top\n; of x\n; of y\n\n; of z\n\n\n", Written());
}

TEST_F(IniFileTest, LongValuesAreSplitWithoutLosingAByte) {
    // The text begins with a quote of its own and holds a run of blanks, which a reader that takes
    // off quotes and outer blanks could lose at a cut.
    const std::string value = "\"one and two\",three four five six    seven eight nine ten eleven twelve";
    for (const int32_t quoted : {0, 1}) {
        for (const int split : {0, int{' '}, int{'t'}}) {
            IniSetWriteOptions(ini, 26, split, kIniWriteBlanks);
            IniSetString(ini, "m", "k", value.c_str(), quoted, 0);
            const std::string text = Written();
            EXPECT_NE(text.npos, text.find("\nk Line0002 = ")) << text;
            ASSERT_EQ(1, Read(text));
            EXPECT_EQ(value, Raw("m", "k")) << text;
        }
    }
    // The name of a piece with its separator, as in "k Line0002 = ", already has 13 characters. A
    // width of 26 leaves up to 13 for the text; a width of 13 leaves none, and the write is
    // refused.
    IniSetWriteOptions(ini, 13, 0, kIniWriteBlanks);
    EXPECT_EQ(kIniNoRoom, IniWriteStream(ini, stderr));
    EXPECT_EQ(kIniNotInt, IniSetWriteOptions(ini, -1, 128, 0));

    ASSERT_EQ(1, Read("[m]\nk Line0001=a\nk Line0002=\"b \"\n"));  // only some of them with quotes
    // Lifts the width of 13, with which this value couldn't be written. The joined value ends in a
    // blank, so it needs quotes as a whole, though its first piece had none.
    IniSetWriteOptions(ini, -1, 0, kIniWriteBlanks);
    ASSERT_EQ(1, Read(Written()));
    EXPECT_EQ("ab ", Raw("m", "k"));
}

TEST_F(IniFileTest, ASortedObjectFindsAndKeepsTheOrder) {
    Read("[b]\nz=1\n; lost\nA=2\n[a]\n");
    // From here on new names go to their sorted place, case ignored: AB lands between a and b,
    // where byte order would put it first. Renaming moves a section as well: a was at place 1, and
    // as c it is at 3.
    IniSort(ini);
    IniSetRaw(ini, "AB", "m", "3", 0);
    IniSetRaw(ini, "b", "B", "4", 0);
    IniSetWriteOptions(ini, -1, 0, 0);
    EXPECT_EQ("[a]\n\n[AB]\nm=3\n\n[b]\nA=2\nB=4\nz=1\n", Written());
    EXPECT_EQ(1, IniRenameSection(ini, "a", "c"));
    const char* name = nullptr;
    EXPECT_EQ(1, IniSectionNameAt(ini, 3, &name));
    EXPECT_STREQ("c", name);
    EXPECT_EQ(0, IniSectionNameAt(ini, 4, &name));
    EXPECT_EQ(0, IniSectionNameAt(ini, 0, &name));
    EXPECT_EQ(1, IniHasKey(ini, "b", "Z"));
    EXPECT_EQ(0, IniHasKey(ini, "b", "n"));
}

TEST_F(IniFileTest, NumbersAndBooleansAreExact) {
    // Apart from blanks around it the whole text has to be one number, and nothing wraps: cut to
    // 32 bits, 4294967296 would pass as 0 and 2147483648 as the smallest int.
    const struct {
        const char* text;
        int32_t found;
        int32_t value;
    } ints[] = {
        {" -2147483648 ", 1, INT32_MIN}, {"+7", 1, 7},
        {"2147483648", kIniNotInt, 0},   {"4294967296", kIniNotInt, 0},
        {"12 3", kIniNotInt, 0},         {"-", kIniNotInt, 0},
        {"+-1", kIniNotInt, 0},          {"- 1", kIniNotInt, 0},
    };
    for (const auto& c : ints) {
        int32_t value = 0;
        IniSetRaw(ini, "m", "k", c.text, 0);
        EXPECT_EQ(c.found, IniGetInt(ini, "m", "k", &value)) << c.text;
        EXPECT_EQ(c.value, value) << c.text;
    }
    uint32_t number = 0;
    IniSetRaw(ini, "m", "k", "4294967295", 0);
    EXPECT_EQ(1, IniGetUInt(ini, "m", "k", &number));
    EXPECT_EQ(UINT32_MAX, number);
    IniSetRaw(ini, "m", "k", "-1", 0);
    EXPECT_EQ(kIniNotUInt, IniGetUInt(ini, "m", "k", &number));
    int32_t flag = 0;
    EXPECT_EQ(kIniNotBool, IniGetBool(ini, "m", "k", &flag));
    IniSetRaw(ini, "m", "k", "tRUE", 0);
    EXPECT_EQ(1, IniGetBool(ini, "m", "k", &flag));
    EXPECT_EQ(1, flag);
    // A value of blanks counts as none: the getters return 0 for not found, and no error about its
    // type.
    IniSetRaw(ini, "m", "k", " ", 0);
    EXPECT_EQ(0, IniGetBool(ini, "m", "k", &flag));
    EXPECT_EQ(0, IniGetInt(ini, "m", "k", &flag));
    EXPECT_EQ(kIniEmptyName, IniSetInt(ini, "m", " ", 1));
}

TEST_F(IniFileTest, EscapedTextComesBack) {
    const std::string text = " tab\t line\n quote\" slash\\ bell\a \xC3\xA9 ";
    IniSetQuotedString(ini, "m", "k", text.c_str());
    // The stored form has the bell as \x07 and leaves the bytes of UTF-8 alone; IniGetString turns
    // it back. Without quotes in the file the blanks at both ends would be lost.
    EXPECT_EQ(R"( tab\t line\n quote\" slash\\ bell\x07 )"
              "\xC3\xA9 ",
              Raw("m", "k"));
    Read(Written());
    const char* value = nullptr;
    EXPECT_EQ(1, IniGetString(ini, "m", "k", &value));
    EXPECT_EQ(text, value);
    IniSetRaw(ini, "m", "k", "\\q\\x4\\xaF\\", 0);
    IniGetString(ini, "m", "k", &value);
    EXPECT_STREQ("qx4\xAF", value);
}

TEST_F(IniFileOnDiskTest, SavingReplacesTheFileAndKeepsItsPermissions) {
    folder.Write("b.ini", "[m]\nk=1\n");
    fs::permissions(file, fs::perms{0604});
    const std::string link = folder / "link.ini";
    fs::create_symlink("b.ini", link);
    EXPECT_EQ(1, IniLoadFile(ini, link.c_str()));
    IniSetRaw(ini, "m", "k", "2", 0);
    EXPECT_EQ(1, IniSaveFile(ini, link.c_str()));
    EXPECT_EQ("[m]\nk=2\n", folder.Read("b.ini"));
    EXPECT_EQ(fs::perms{0604}, fs::status(file).permissions());
    EXPECT_TRUE(fs::is_symlink(link));
    // The file and the link, with no temporary file left beside them.
    EXPECT_EQ(2, folder.Count());
    EXPECT_EQ(0, IniFileChanged(ini));

    folder.Write("b.ini", "[m]\nk=3\n");  // the same size, and within the same second
    EXPECT_EQ(1, IniFileChanged(ini));
    fs::remove(file);
    EXPECT_EQ(kIniNotFound, IniFileChanged(ini));
    // A link to itself: looking it up fails with ELOOP, not with ENOENT.
    fs::create_symlink("b.ini", file);
    EXPECT_EQ(1, IniFileChanged(ini)) << "what cannot be looked at is not gone";
    // A new file gets the mode that the umask leaves: 0644 for 022 and 0600 for 077. A fixed 0600,
    // as mkstemp gives, would pass with the second mask alone.
    for (const uint32_t mask : {022u, 077u}) {  // settings may hold keys
        fs::remove(file);
        const mode_t former = umask(mask);
        EXPECT_EQ(1, IniSaveFile(ini, file.c_str()));
        umask(former);
        EXPECT_EQ(fs::perms{0666 & ~mask}, fs::status(file).permissions());
    }
}

TEST_F(IniFileOnDiskTest, DisksThatCannotSyncTakeFiles) {
    const DiskWatch disk(false);
    IniSetRaw(ini, "m", "k", "1", 0);
    // kWriteAll has no kIniWriteSync, so it is asked for here. The save has to return 1 with and
    // without kIniWriteSafely.
    for (const int32_t flags : {0, int32_t{kIniWriteSafely}}) {
        IniSetWriteOptions(ini, -1, 0, flags | kIniWriteSync);
        EXPECT_EQ(1, IniSaveFile(ini, file.c_str()));
        EXPECT_EQ("[m]\nk=1\n", folder.Read("b.ini"));
    }
}

TEST_F(IniFileOnDiskTest, AFailedSaveLeavesTheOldFile) {
    folder.Write("b.ini", "[m]\nk=old\n");
    IniSetRaw(ini, "m", "k", std::string(100000, 'x').c_str(), 0);
    rlimit former;
    getrlimit(RLIMIT_FSIZE, &former);
    const rlimit small{4096, former.rlim_max};  // fails as a full disk does
    // Passing the limit raises SIGXFSZ, which would end the test; when it is ignored the write
    // fails with an error instead. Only the soft limit is lowered, so it can be raised again, and
    // that comes before the checks, whose own output may go to a file.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const int32_t result = IniSaveFile(ini, file.c_str());
    setrlimit(RLIMIT_FSIZE, &former);
    signal(SIGXFSZ, handler);
    EXPECT_EQ(kIniWriteFailed, result);
    EXPECT_EQ("[m]\nk=old\n", folder.Read("b.ini"));
    EXPECT_EQ(1, folder.Count());

    EXPECT_EQ(kIniNotWritable, IniSaveFile(ini, (folder / "none/b.ini").c_str()));
    EXPECT_EQ(kIniNotFound, IniSaveFile(ini, ""));
    EXPECT_EQ(kIniNotFound, IniLoadFile(ini, (folder / "none").c_str()));
    // A device must be written to, and not be replaced by a file of its name as a rename would do.
    EXPECT_EQ(1, IniSaveFile(ini, "/dev/null"));
    EXPECT_TRUE(fs::is_character_file("/dev/null"));
}

TEST_F(IniFileOnDiskTest, NobodyWaitsForTheWriterOfAPipe) {
    ASSERT_EQ(0, mkfifo(file.c_str(), 0600));
    // A blocking open for reading would wait for a writer, and none comes, so the test would hang.
    // The result only has to be no error.
    EXPECT_LE(0, IniLoadFile(ini, file.c_str()));
}

TEST_F(IniFileOnDiskTest, SearchesFoldersInOrder) {
    folder.Write("b.ini", "x");
    std::string path;
    // Neither a folder that doesn't exist nor an empty entry stops the search. When nothing is
    // found, path is emptied of the earlier result.
    EXPECT_EQ(1, FindFileInSearchList(("/nowhere::" + folder.Path().string() + ":/").c_str(), &path, "b.ini", R_OK));
    EXPECT_EQ(file, path);
    EXPECT_EQ(0, FindFileInSearchList("/nowhere:here", &path, "b.ini", R_OK));
    EXPECT_EQ("", path);
    EXPECT_EQ(0, FindFileInSearchList(nullptr, &path, "b.ini", R_OK));
}

// What was read and changed is written so that it reads as the same again.
TEST_F(IniFileTest, FuzzedFilesStayWhatTheyWere) {
    // Whole lines stand beside lone signs and parts of names, so that joined pieces can give
    // broken headers, numbered lines out of order and quotes without a partner.
    constexpr std::string_view kPieces[] = {"[a]\n",
                                            "[b]\r\n",
                                            "[",
                                            "]",
                                            "=",
                                            ":",
                                            ";",
                                            "\n",
                                            "\r",
                                            " ",
                                            "\t",
                                            "\"",
                                            "'",
                                            "\\x41",
                                            "\\",
                                            "k",
                                            "K=1\n",
                                            "k Line0001=ab\n",
                                            "k Line0002=c\n",
                                            " Line0003",
                                            "; note\n",
                                            "long.value.with.dots",
                                            "-7",
                                            "True"};
    size_t longest = 0;
    // Puts the sections that have keys, with keys and values in order, into one text, so that two
    // states can be compared. It also leaves the length of the longest key in longest, so it has
    // to run before the width for writing is set.
    const auto all = [&longest](IniObject* from) {
        std::string text;
        longest = 0;
        const char *section, *key, *value;
        for (int32_t i = 1; IniSectionNameAt(from, i, &section); i++) {
            if (!IniKeyCount(from, section)) continue;  // there may be no such section in the file
            text += "[" + std::string(section) + "]";
            for (int32_t j = 1; IniKeyNameAt(from, section, j, &key); j++) {
                text += std::string(key) + "=" + (IniKeyValueAt(from, section, j, &value) ? value : "(none)") + "|";
                longest = std::max(longest, std::strlen(key));
            }
        }
        return text;
    };
    Fuzz(4000, [&](FuzzRandom& random) {
        // Each round starts with a new object, kept in the member so that the fixture frees the
        // last one.
        IniFree(ini);
        ini = IniNew(0);
        IniSetReadOptions(ini, kReadAll);
        const std::string text = AnyText(kPieces, 40, random) + "\n";
        if (Read(text) < 0) return;
        constexpr const char* kNames[] = {"a", "b", "k", "new", "(null)", " "};
        const auto name = [&] { return kNames[random() % std::size(kNames)]; };
        // None to five steps. Getters are among them, as the object has to be written correctly
        // after those too.
        for (uint32_t left = random() % 6; left; left--) {
            const std::string changed = AnyText(kPieces, 4, random);
            const char* value;
            int32_t number;
            switch (random() % 7) {
                case 0:
                    IniSetString(ini, name(), name(), changed.c_str(), 1, 1);
                    break;
                case 1:
                    IniRemoveKey(ini, name(), name());
                    break;
                case 2:
                    IniRemoveSection(ini, name());
                    break;
                case 3:
                    IniSort(ini);
                    break;
                case 4:
                    IniGetString(ini, name(), name(), &value);
                    break;
                case 5:
                    IniGetInt(ini, name(), name(), &number);
                    break;
                default:
                    IniGetBool(ini, name(), name(), &number);
            }
        }
        const std::string before = all(ini);
        // Some lines have hardly more room than for the longest name.
        const bool splits = random() % 2 && before.find("Line") == before.npos;
        // A piece adds " Line0001" and an equals sign to its key, 10 characters, so 20 more than
        // the longest key leave 10 for text: with a key of 5 the width is 25, and 15 are taken.
        // Texts that hold Line already aren't split, since their own names could be mixed up with
        // those of pieces.
        IniSetWriteOptions(ini, splits ? static_cast<int32_t>(longest) + 20 : -1, random() % 2 ? '.' : 0, kWriteAll);
        const std::string written = Written();
        // fmemopen may refuse a buffer of no bytes, so an empty result isn't read again.
        if (written.empty()) return;
        EXPECT_EQ(1, Read(written));
        EXPECT_EQ(before, all(ini)) << text << "\n-----\n" << written;
    });
}
