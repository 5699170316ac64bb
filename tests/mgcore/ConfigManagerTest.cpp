/*
 * Reads, writes and removes typed settings and compares the resulting file byte for byte. A value
 * becomes text by its type code, the text becomes a line in the [testRT] section, and a write
 * merges that line into what the file holds at that moment. Settings kept only in memory are
 * looked up before those of the file. Several tests open a second ZDINIConfigOperations or fork,
 * to act as another program on the same file. Others break the file, the disk or the path and
 * check that the old settings survive.
 */
#include "mgcore/ConfigManager.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "DiskWatch.h"
#include "FilesForTests.h"
#include "Texts.h"
#include "mgcore/ConfigOperations.h"
#include "mgcore/PathRef.h"

using namespace std::string_literals;

namespace {

constexpr uint32_t kNStr = FourCC("NStr");
constexpr uint32_t kI32 = FourCC("I32 ");

class ConfigManagerTest : public ConfigTest {
protected:
    // Gives -1 when the setting is missing or can't be read, because a failed CfgGetDefault leaves
    // the value alone. A test that uses this can't store -1 itself.
    int32_t Number(const char* name) {
        int32_t value = -1;
        CfgGetDefault(kI32, name, &value);
        return value;
    }
    MgErr WriteNumber(const std::string& name, int32_t value, bool memoryOnly = false) {
        return Config().Write(kI32, name, &value, memoryOnly);
    }
    MgErr WriteText(const std::string& name, const std::string& text) {
        return Config().Write(kNStr, name, &text, false);
    }
};

}  // namespace

TEST_F(ConfigManagerTest, ASettingThatIsMissingKeepsItsDefault) {
    int32_t value = 7;
    EXPECT_EQ(kErrNoSetting, CfgGetDefault(kI32, "Limit", &value));
    EXPECT_EQ(7, value);
    // Removing what isn't there succeeds, and it must not create a file.
    EXPECT_EQ(0, CfgRemove(kI32, ShortText("Limit")));  // there is no file yet
    EXPECT_EQ(0, folder.Count());

    Put("[testRT]\nLimit=12\nText=abc\nEmpty=\n");
    // Blanks around a name and the case of its letters don't count, so " limit\t" finds Limit.
    EXPECT_EQ(0, CfgGetDefault(kI32, " limit\t", &value));
    EXPECT_EQ(12, value);
    EXPECT_EQ(kErrBadSettingText, CfgGetDefault(kI32, "Text", &value));
    // A line without a text counts as missing for a number, and not as a bad text.
    EXPECT_EQ(kErrNoSetting, CfgGetDefault(kI32, "Empty", &value));
    EXPECT_EQ(kErrBadArg, CfgGetDefault(kI32, " \t", &value));
    EXPECT_EQ(12, value);
    DebugCapture capture;
    EXPECT_EQ(kErrUnknownSettingType, CfgGetDefault(FourCC("What"), ShortText("Text"), &value));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "Unknown config type 'What'."));
}

TEST_F(ConfigManagerTest, AFileNamedFromTheCurrentFolderStaysTheSameOne) {
    const std::string before = std::filesystem::current_path();
    ASSERT_EQ(0, chdir((folder / "").c_str()));
    // The relative path is bound to the folder that is current here. The write below happens after
    // the way back and must still land in the test folder, where it also creates "own".
    ConfigManager settings(PathRef("own/my.conf", PathRefFormatCommandLine()));
    ASSERT_EQ(0, chdir(before.c_str()));
    const int32_t value = 3;
    EXPECT_EQ(0, settings.Write(kI32, "Limit"s, &value, false));
    EXPECT_EQ("[testRT]\nLimit=3\n", folder.Read("own/my.conf"));
}

TEST_F(ConfigManagerTest, AWriteChangesOneLineOfTheFile) {
    Put("; mine\n[other]\nLimit=1\n[testRT]\n# odd\nLimit = 2\nText: \"x\"\n\n; end\n");
    // Only Limit in [testRT] changes, not the one in [other]. Comments and empty lines stay, but
    // the lines of the section are written in one form: Text: "x" becomes Text="x".
    EXPECT_EQ(0, WriteNumber("Limit", 3));
    EXPECT_EQ("; mine\n[other]\nLimit=1\n[testRT]\n# odd\nLimit=3\nText=\"x\"\n\n; end\n", Text());
    EXPECT_EQ(0, Config().Remove(kI32, "Limit"s, false));
    EXPECT_EQ("; mine\n[other]\nLimit=1\n[testRT]\n# odd\nText=\"x\"\n\n; end\n", Text());
    EXPECT_EQ(0, Config().Remove(kI32, "Limit"s, false));
}

TEST_F(ConfigManagerTest, AnEmptyListLeavesNoLineInTheFile) {
    Put("[testRT]\na=1\nList=1:2\n");
    AutoDSHandle<int32_t**> list(reinterpret_cast<int32_t**>(DSNewHClr(4)));
    // An empty list has an empty text, which removes the line. The second call finds no line and
    // succeeds as well.
    EXPECT_EQ(0, Config().Write(FourCC("I32L"), "List"s, list.Get(), false));
    EXPECT_EQ(0, Config().Write(FourCC("I32L"), "List"s, list.Get(), false));
    EXPECT_EQ("[testRT]\na=1\n", Text());
    EXPECT_EQ(kErrNoSetting, Config().Read(FourCC("I32L"), "List"s, list.Get()));
}

TEST_F(ConfigManagerTest, AWriteKeepsWhatOthersWroteMeanwhile) {
    Put("[testRT]\na=1\n");
    EXPECT_EQ(1, Number("a"));  // it is fresh from now on
    Put("[testRT]\na=2\n");
    // Still the old value: a read shortly after another doesn't look at the file. The write below
    // does, and so it keeps a=2 and doesn't put back a=1.
    EXPECT_EQ(1, Number("a"));
    EXPECT_EQ(0, WriteNumber("b", 3));
    EXPECT_EQ("[testRT]\na=2\nb=3\n", Text());
    EXPECT_EQ(2, Number("a"));
    Put("[testRT]\na=4\nb=3\n");
    // A removal also starts from the current file, or a=4 would be lost.
    Config().Remove(kI32, "b"s, false);
    EXPECT_EQ("[testRT]\na=4\n", Text());
}

TEST_F(ConfigManagerTest, ProgramsThatWriteAtOnceLoseNothing) {
    constexpr int kPrograms = 3, kSettings = 40;
    pid_t children[kPrograms];
    for (int program = 0; program < kPrograms; program++) {
        // The parent goes on to the next fork, while the child, which gets 0, does its writes and
        // leaves.
        children[program] = fork();
        if (children[program]) continue;
        ZDINIConfigOperations settings(folder / "test.conf", "testRT");
        int failed = 0;
        for (int i = 0; i < kSettings; i++)
            failed += settings.Write("p" + std::to_string(program) + "k" + std::to_string(i), "1") != 0;
        // Skips destructors and the test framework's own end, which belong to the parent. The
        // number of failed writes, at most 40, fits into an exit status.
        _exit(failed);
    }
    for (const pid_t child : children) {
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(0, status);
    }
    const std::string text = Text();
    // Three programs with 40 settings each and the header make 121 lines. A lost update would make
    // it fewer.
    EXPECT_EQ(kPrograms * kSettings + 1, std::count(text.begin(), text.end(), '\n'));
    // No lock file or temporary file may stay behind.
    EXPECT_EQ(1, folder.Count());
}

// The second of two quick replacements may get the inode number that the first has freed.
TEST_F(ConfigManagerTest, AWriteSeesChangesOfTheSameSizeAndTime) {
    const std::string file = folder / "test.conf";
    ZDINIConfigOperations ours(file, "testRT"), theirs(file, "testRT");
    ASSERT_EQ(0, theirs.Write("theirs", "0"));
    for (const char* last : {"1", "2", "3", "4"}) {
        ASSERT_EQ(0, ours.Write("ours", last));
        struct stat before;
        ASSERT_EQ(0, stat(file.c_str(), &before));
        // Two replacements, so that the second file may get the inode number seen by ours. The
        // text keeps its length, since one digit replaces another.
        ASSERT_EQ(0, theirs.Write("theirs", "x"));
        ASSERT_EQ(0, theirs.Write("theirs", last));
        // Puts the old times back. Size and modification time now equal those that ours left, and
        // a write that trusted them would bring back the previous digit.
        const timespec times[2] = {before.st_atim, before.st_mtim};
        ASSERT_EQ(0, utimensat(AT_FDCWD, file.c_str(), times, 0));
        ASSERT_EQ(0, ours.Write("ours", "y"));
        EXPECT_EQ("[testRT]\ntheirs=" + std::string(last) + "\nours=y\n", Text());
    }
}

TEST_F(ConfigManagerTest, DeletedSettingsStayDeleted) {
    Put("[testRT]\na=1\nb=2\n");
    EXPECT_EQ(1, Number("a"));
    unlink((folder / "test.conf").c_str());
    // Starts from the file as it is now, which is gone, so a and b from the earlier read must not
    // return.
    EXPECT_EQ(0, WriteNumber("c", 3));
    EXPECT_EQ("[testRT]\nc=3\n", Text());
}

TEST_F(ConfigManagerTest, AFileMayBeMissingWhileItIsReplaced) {
    Put("[testRT]\na=1\n");
    unlink((folder / "test.conf").c_str());
    EXPECT_EQ(0, CfgRemove(kI32, ShortText("b")));  // looks at once, and sees none
    EXPECT_EQ(-1, Number("a"));
    // A missing file isn't remembered as a fresh one: the next read looks again and finds a=2
    // without a write in between.
    folder.Write("test.conf", "[testRT]\na=2\n");
    EXPECT_EQ(2, Number("a"));
}

TEST_F(ConfigManagerTest, APowerFailureTakesNoSettingsAway) {
    // The zero bytes at the end must neither hide a=1 nor come through the next write.
    Put("[testRT]\na=1\n"s + std::string(50, '\0'));  // as older ones have left it
    const DiskWatch disk;
    EXPECT_EQ(0, WriteNumber("b", 3));
    EXPECT_EQ("[testRT]\na=1\nb=3\n", Text());
    EXPECT_EQ(0, WriteNumber("b", 3));  // nothing new, so nobody waits for the disk
    // One entry for two writes: the second had the same value and didn't replace the file.
    EXPECT_EQ((std::vector<std::string>{"test.conf"}), disk.Replaced());
}

TEST_F(ConfigManagerTest, DisksThatCannotSyncKeepSettings) {
    const DiskWatch disk(false);
    EXPECT_EQ(0, WriteNumber("a", 1));
    EXPECT_EQ(0, WriteNumber("a", 2));
    EXPECT_EQ("[testRT]\na=2\n", Text());
}

TEST_F(ConfigManagerTest, AFullDiskTakesNoSettingsAway) {
    const SmallDisk disk(folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    // The old file of 20010 bytes and the filler of 30000 leave no room for a second copy of the
    // old one. The new file has to fit beside the old, so the write fails and the old text stays
    // whole.
    const std::string old = "[a]\nkept=" + std::string(20000, 'x') + "\n";
    folder.Write("disk/s.conf", old);
    folder.Write("disk/filler", std::string(30000, 'x'));
    ZDINIConfigOperations settings(folder / "disk/s.conf", "a");
    EXPECT_EQ(kErrDiskFull, settings.Write("more", "1"));
    EXPECT_EQ(old, folder.Read("disk/s.conf"));
    unlink((folder / "disk/filler").c_str());
    // The same object works again once there is room, and the refused "1" doesn't turn up.
    EXPECT_EQ(kErrNone, settings.Write("more", "2"));
    EXPECT_EQ(old + "more=2\n", folder.Read("disk/s.conf"));
}

TEST_F(ConfigManagerTest, SettingsBeforeAnyHeaderGetTheSection) {
    Put("a=1\n; last\n");
    // The read alone is enough to put the header into the file.
    EXPECT_EQ(1, Number("a"));
    EXPECT_EQ("[testRT]\na=1\n; last\n", Text());
}

TEST_F(ConfigManagerTest, ASectionMayHaveABracketInItsName) {
    // The name of the section ends at the last bracket of the line. Cut at the first one it would
    // be "My [old", and the setting would not be found under the whole name.
    Put("[My [old] App]\na=1\n");
    for (const char* before : {"1", "2"}) {  // two starts of a built application of that name
        ZDINIConfigOperations settings(folder / "test.conf", "My [old] App");
        std::string text;
        EXPECT_EQ(0, settings.Read("a", &text));
        EXPECT_EQ(before, text);
        EXPECT_EQ(0, settings.Write("a", "2"));
    }
    EXPECT_EQ("[My [old] App]\na=2\n", Text()) << "programs may look for the whole name";
}

TEST_F(ConfigManagerTest, TextsComeBackWithTheirQuotesAndBlanks) {
    for (const char* text : {"", " a ", "\"a\"", "'a'", "\"", "a=b;c", "\\n", "[x]"}) {
        EXPECT_EQ(0, WriteText("t", text));
        // A new object has to read the file, so the text can't come from what Config() remembers.
        // It still has its quotes, which ParseValue takes off.
        ZDINIConfigOperations reloaded(folder / "test.conf", "testRT");
        std::string stored;
        std::string value = "?";
        EXPECT_EQ(0, reloaded.Read("t", &stored));
        EXPECT_EQ(0, Config().ParseValue(kNStr, stored, &value));
        EXPECT_EQ(text, value);
    }
}

TEST_F(ConfigManagerTest, WhatWouldReadBackAsSomethingElseIsRefused) {
    Put("[testRT]\na=1\n");
    // A line break would start a new line, here a setting b=2. The s suffix keeps the zero byte in
    // the last text, which would otherwise end before it.
    for (const std::string& text : {"1\nb=2"s, "1\r[x]"s, "1\0"s}) EXPECT_EQ(kErrBadSettingText, WriteText("a", text));
    // Each of these names would be read back as another name, a header, a comment or two lines.
    for (const std::string& name : {"a=b"s, "a:b"s, "[a"s, ";a"s, "a\nb"s}) EXPECT_EQ(kErrBadArg, WriteNumber(name, 2));
    EXPECT_EQ("[testRT]\na=1\n", Text());
    const std::string lines = "1\n2";
    std::string value;
    EXPECT_EQ(0, Config().Write(kNStr, "a=b"s, &lines, true));  // memory takes any
    EXPECT_EQ(0, Config().Read(kNStr, "a=b"s, &value));
    EXPECT_EQ(lines, value);
}

TEST_F(ConfigManagerTest, MemoryComesFirst) {
    Put("[testRT]\na=1\n");
    EXPECT_EQ(0, WriteNumber("a", 2, true));
    EXPECT_EQ(2, Number("a"));
    EXPECT_EQ("[testRT]\na=1\n", Text());

    DebugCapture capture;
    // The name is also held in memory, so this write is reported, but it does reach the file.
    EXPECT_EQ(0, WriteNumber("a", 3));
    EXPECT_TRUE(capture.Has(kDPrintf, "In Memory Config Token (a) is now asked to persist in file! Not recommended."));
    EXPECT_EQ("[testRT]\na=3\n", Text());

    WriteNumber("sec.b", 4, true);
    AutoDSHandle<LStrArrayHandle> names;
    AutoDSHandle<LStrArrayHandle> texts;
    int32_t count = 0;
    EXPECT_EQ(0, Config().GetMemoryTokens(names.Var(), texts.Var(), &count));
    // The setting a is still in memory after it was written to the file, next to sec.b. The two
    // arrays run in parallel: the same index gives a name and its text.
    ASSERT_EQ(2, count);
    EXPECT_EQ("sec.b", StrOf((*names)->elt[1]));
    EXPECT_EQ("4", StrOf((*texts)->elt[1]));
    LStrArraySetSize(names.Var(), 0);
    LStrArraySetSize(texts.Var(), 0);

    // Takes away only the copy in memory, and the value from the file shows again.
    EXPECT_EQ(0, Config().Remove(kI32, "a"s, true));
    EXPECT_EQ(3, Number("a"));
}

TEST_F(ConfigManagerTest, AFileThatCannotBeReadIsNeverReplaced) {
    // UTF-16 text with its byte order mark; the s suffix keeps the zero bytes. Reads find nothing
    // in it, and writes and removals are refused, so the bytes stay as they are.
    const std::string wide = "\xFF\xFE[\0a\0]\0"s;
    Put(wide);
    EXPECT_EQ(-1, Number("a"));
    EXPECT_EQ(kErrNotSupported, WriteNumber("a", 1));
    EXPECT_EQ(kErrNotSupported, Config().Remove(kI32, "a"s, false));
    EXPECT_EQ(wide, Text());
}

// Nobody would know why his settings don't work.
TEST_F(ConfigManagerTest, SettingsThatCannotBeReadAreToldOnce) {
    // A link whose target doesn't exist. It is reported, unlike new.conf, which is merely a file
    // that isn't there yet.
    std::filesystem::create_symlink(folder / "gone.conf", folder / "link.conf");
    folder.Write("wide.conf", "\xFF\xFE[\0a\0]\0"s);
    folder.Write("good.conf", "[testRT]\na=1\n");
    for (const char* const name : {"link.conf", "wide.conf", "good.conf", "new.conf"}) {
        // The services are let go in the reverse order of their start. The path has to be set
        // before the manager is acquired, and stderr is captured from before that point, as the
        // message may come at any time from then on.
        GetConfigCoreTypesService()->Release();
        GetConfigManagerService()->Release();
        SetPrefFilePath((folder / name).c_str());
        testing::internal::CaptureStderr();
        EXPECT_EQ(0, GetConfigManagerService()->Acquire());
        EXPECT_EQ(0, GetConfigCoreTypesService()->Acquire());
        EXPECT_EQ(name == "good.conf"s ? 1 : -1, Number("a"));
        // A second read must not repeat the message, so one line is expected and not two.
        Number("b");
        const std::string told = testing::internal::GetCapturedStderr();
        const bool isIgnored = name == "link.conf"s || name == "wide.conf"s;
        EXPECT_EQ(isIgnored ? 1 : 0, std::ranges::count(told, '\n')) << told;
        EXPECT_EQ(isIgnored, told.find(folder / name) != told.npos) << told;
    }
}

using ConfigManagerThreadTest = ConfigManagerTest;

TEST_F(ConfigManagerThreadTest, ReadersSeeWholeValues) {
    std::thread writer([&] {
        // Each value is one letter a hundred times, so a mix of two writes would show up as two
        // letters.
        for (int i = 0; i < 50; i++) WriteText("t", std::string(100, static_cast<char>('a' + i % 20)));
    });
    for (int i = 0; i < 2000; i++) {
        std::string text;
        // Until the first write is done there is no setting, and such rounds are passed over.
        if (CfgGetDefault(kNStr, "t", &text)) continue;
        ASSERT_EQ(std::string(100, text[0]), text);
    }
    writer.join();
    EXPECT_EQ(1, folder.Count());
}

TEST_F(ConfigManagerTest, OtherFilesHaveManagersOfTheirOwn) {
    // Neither of the two folders exists; the write below creates them.
    PathRef other(folder / "new/folder/other.conf", PathRefFormatUnix());
    ConfigManager* manager = nullptr;
    ASSERT_EQ(0, CfgOpenConfigFile(&other, &manager));
    int32_t value = 5;
    EXPECT_EQ(0, manager->Write(kI32, "a"s, &value, false));
    EXPECT_EQ(0, manager->Release());
    EXPECT_EQ(-1, Number("a"));
    // Cleared so that the 5 below can only come from the file.
    value = 0;
    EXPECT_EQ(0, CfgGetDefaultFrom(&other, kI32, ShortText("a"), &value));
    EXPECT_EQ(5, value);

    PathRef none;
    EXPECT_EQ(0, CfgGetDefaultFrom(&none, kI32, ShortText("a"), &value));
    // An empty path gives success and a null manager, so a caller has to check the pointer as well
    // as the status.
    EXPECT_EQ(0, CfgOpenConfigFile(&none, &manager));
    EXPECT_EQ(nullptr, manager);
    Path own = nullptr;
    EXPECT_EQ(0, CfgGetConfigFilePath(&own));
    EXPECT_EQ(folder / "test.conf", own->ToString());
    FDestroyPath(&own);
}

TEST_F(ConfigManagerTest, ListsOfPathsGoIntoTheCallersHandle) {
    Put("[testRT]\nfolders=\"/a:/b/c\"\n");
    // Zero bytes of this size are an empty list, which the call fills in place.
    const AutoDSHandle<> list(DSNewHClr(sizeof(PathList)));
    const auto paths = reinterpret_cast<PathListHandle>(list.Get());
    EXPECT_EQ(kErrBadArg, CfgGetPathList(ShortText("folders"), nullptr));
    EXPECT_EQ(kErrNoSetting, CfgGetPathList(ShortText("none"), paths));
    ASSERT_EQ(0, CfgGetPathList(ShortText("folders"), paths));
    ASSERT_EQ(2, (*paths)->cnt);
    EXPECT_EQ("/b/c", (*paths)->elt[1]->ToString());
    // The paths in the list now belong to the caller, who destroys each of them.
    for (int32_t i = 0; i < 2; i++) FDestroyPath(&(*paths)->elt[i]);
}

TEST_F(ConfigManagerTest, TheDefaultFileLiesBesideTheProgram) {
    const PathRef program(std::filesystem::read_symlink("/proc/self/exe"), PathRefFormatUnix());
    // The braces matter: with round ones the line would declare a function. An empty path selects
    // the default file.
    ConfigManager manager{PathRef()};
    Path path = nullptr;
    EXPECT_EQ(0, manager.GetFilePath(&path));
    EXPECT_EQ(program.Parent().Append("test.conf").ToString(), path->ToString());
    FDestroyPath(&path);
}

// Uses no fixture, so that the services have not been started.
TEST(ConfigManagerServiceTest, ThereAreNoSettingsBeforeTheStart) {
    int32_t value = 0;
    EXPECT_EQ(kErrGeneric, CfgGetDefault(kI32, "a", &value));
    EXPECT_EQ(kErrGeneric, CfgWrite(kI32, ShortText("a"), &value));
    EXPECT_EQ(kErrGeneric, CfgRemove(kI32, ShortText("a")));
    // An empty path makes the start fail. The path is set back to null afterwards, because it
    // would stay for later tests.
    SetPrefFilePath("");
    EXPECT_EQ(kErrBadArg, GetConfigManagerService()->Acquire());
    GetConfigManagerService()->Release();
    SetPrefFilePath(nullptr);
    char name[32];
    // The name is cut at the extension .so, and neither at ".soft" nor at ".source", which begin
    // the same way. The result has 24 characters and fits into the buffer.
    CfgFileNameFromLibName("/my.soft/foo.source.so.1", name);
    EXPECT_STREQ("/my.soft/foo.source.conf", name);
    CfgFileNameFromLibName("foo", name);
    EXPECT_STREQ("foo.conf", name);
}
