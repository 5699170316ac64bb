/*
 * Lists, makes, deletes, copies and moves files and folders in a scratch folder, then checks how
 * paths are built and what they tell about files. Most copies and moves go through one helper,
 * which keeps the resulting path and the path that failed for the checks that follow. The expected
 * numbers are error codes, such as 7 where something is missing and 10 where something is in the
 * way. Steps within a test build on the files that earlier steps left, so their order matters.
 * Parts that mount something or change the user need root and are left out otherwise.
 */
#include <grp.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "DiskWatch.h"
#include "execsupp/Files.h"
#include "qxrt/Time.h"
#include "tdcore/TDSubString.h"

using namespace std::string_literals;

namespace {

// Adds to the common fixture what tests of whole folders need. The two texts at its end describe
// the latest Run only.
class FileFolders : public FileRoutines {
protected:
    // Missing parents are made as well, and a folder that is already there is no error.
    void Folder(const std::string& name) const { std::filesystem::create_directories(m_folder / name); }
    // The status is that of the link itself, so a link that leads nowhere still exists here.
    bool Exists(const std::string& name) const {
        return std::filesystem::exists(std::filesystem::symlink_status(m_folder / name));
    }
    using Change = MgErr (*)(Path, Path, Path*, uint8_t, Path*);
    // FPCopy and FPMove have the same signature, so either can be passed. The resulting path is
    // read after failures too, so both must set it whatever they answer, while the failed path may
    // stay unset.
    MgErr Run(Change change, const std::string& source, const std::string& target, uint8_t replace = 0) {
        // Without this a success would still show the path of an earlier failure.
        m_failed.clear();
        AutoPath now, failed;
        const MgErr err = change(At(source), At(target), now.Var(), replace, failed.Var());
        m_now = TextOf(*now.Get());
        if (failed.Get()) m_failed = TextOf(*failed.Get());
        return err;
    }
    std::string m_now, m_failed;
};

TEST_F(FileFolders, AreListed) {
    // The names are written out of order, so the expected lists also show that the result is
    // sorted.
    for (const char* name : {"b.txt", "a.txt", "c"}) m_folder.Write(name, "");
    // The folder has a name like a text file, which shows below that the pattern picks among
    // folders as well as files.
    Folder("d.txt");
    Folder("e");
    // The same arrays serve all calls, so each call has to replace what the one before has put
    // there.
    TextArray files({0}), folders({0});
    EXPECT_EQ(0, FPListFolder(At(""), nullptr, nullptr, 0, files.Var(), folders.Var()));
    EXPECT_EQ((std::vector<std::string>{"a.txt", "b.txt", "c"}), files.Texts());
    EXPECT_EQ((std::vector<std::string>{"d.txt", "e"}), folders.Texts());
    const LongText pattern("*.txt");
    EXPECT_EQ(0, FPListFolder(At(""), pattern.Get(), nullptr, 0, files.Var(), folders.Var()));
    EXPECT_EQ((std::vector<std::string>{"a.txt", "b.txt"}), files.Texts());
    EXPECT_EQ((std::vector<std::string>{"d.txt"}), folders.Texts());

    // Listing by type has to look into files, and opening a pipe for reading normally waits for a
    // writer. The listings below must pass it by without hanging.
    ASSERT_EQ(0, mkfifo((m_folder / "pipe").c_str(), 0600));  // nobody waits for its writer
    MagicCookie log;
    EXPECT_EQ(0, RTFPOpen(At("log"), kFileCreate, 0, kDenyNeither, &m_map, Type("i16"), &log, 0, nullptr));
    EXPECT_EQ(0, RTFPClose(log));
    EXPECT_EQ(0, FPListFolder(At(""), nullptr, &m_map, Type("i16"), files.Var(), folders.Var()));
    EXPECT_EQ((std::vector<std::string>{"log"}), files.Texts());
    // The log holds records of i16, so asking for i32 finds nothing, not even the log.
    EXPECT_EQ(0, FPListFolder(At(""), nullptr, &m_map, Type("i32"), files.Var(), folders.Var()));
    EXPECT_TRUE(files.Texts().empty());

    // The lists are emptied on an error too and don't keep the result of an earlier call.
    EXPECT_EQ(7, FPListFolder(At("none"), nullptr, nullptr, 0, files.Var(), folders.Var()));
    EXPECT_TRUE(folders.Texts().empty());
    // A file in place of the folder has its own error, different from that of a missing one.
    EXPECT_EQ(13, FPListFolder(At("c"), nullptr, nullptr, 0, files.Var(), folders.Var()));
}

TEST_F(FileFolders, AreMadeAndDeleted) {
    // The parents a and a/b are made on the way. Only the last folder has to be new, as the second
    // call shows.
    EXPECT_EQ(0, FPCreateFolder(At("a/b/c")));
    EXPECT_EQ(10, FPCreateFolder(At("a/b/c")));
    m_folder.Write("file", "");
    EXPECT_EQ(10, FPCreateFolder(At("file")));
    // Without the last argument a folder that isn't empty is refused, and nothing in it may be
    // gone.
    EXPECT_EQ(6, FPDeleteWithContents(At("a"), 0));
    EXPECT_TRUE(Exists("a/b/c"));
    Folder("outside");
    m_folder.Write("outside/kept", "");
    // Deleting must remove the link and not follow it, or the file outside would be lost.
    std::filesystem::create_directory_symlink(m_folder / "outside", m_folder / "a/link");
    EXPECT_EQ(0, FPDeleteWithContents(At("a"), 1));
    EXPECT_FALSE(Exists("a"));
    EXPECT_TRUE(Exists("outside/kept"));
    EXPECT_EQ(0, FPDeleteWithContents(At("file"), 0));
    EXPECT_EQ(7, FPDeleteWithContents(At("file"), 0));
}

TEST_F(FileFolders, FilesAreCopiedAndMoved) {
    m_folder.Write("f", "new");
    Folder("d");
    // The target is a folder, so the file goes into it under its own name, and the resulting path
    // is d/f instead of d.
    EXPECT_EQ(0, Run(FPCopy, "f", "d"));
    EXPECT_EQ(m_folder / "d/f", m_now);
    EXPECT_EQ("new", m_folder.Read("d/f"));
    EXPECT_EQ(10, Run(FPCopy, "f", "d"));
    EXPECT_EQ(m_folder / "d/f", m_failed);
    // The old text is longer than the new one, so a file overwritten in place without being cut
    // would show a rest of it.
    m_folder.Write("d/f", "old and longer");
    EXPECT_EQ(0, Run(FPMove, "f", "d/f", 1));
    EXPECT_EQ("new", m_folder.Read("d/f"));
    EXPECT_FALSE(Exists("f"));
    // One entry means that no temporary file has stayed beside the replaced one.
    EXPECT_EQ(1, std::distance(std::filesystem::directory_iterator(m_folder / "d"), {}));
    for (const uint8_t replace : {0, 1}) {  // onto itself, by name and through its folder
        EXPECT_EQ(10, Run(FPMove, "d/f", "d/f", replace));
        EXPECT_EQ(10, Run(FPCopy, "d/f", "d", replace));
        EXPECT_EQ("new", m_folder.Read("d/f"));
    }
    EXPECT_EQ(7, Run(FPCopy, "none", "d"));
    EXPECT_EQ(7, Run(FPCopy, "d/f", "none/f"));
    EXPECT_EQ(7, Run(FPMove, "d", "none/d"));
    // The target lies within the folder that is to move, which is refused with 1.
    EXPECT_EQ(1, Run(FPMove, "d", "d/f/d"));
    // Only the case of the name changes. The steps below rely on the new name d/F.
    EXPECT_EQ(0, Run(FPMove, "d/f", "d/F"));

    // In the first round the file d/F meets the folder full/F directly. In the second, d is merged
    // into full/d and the same clash comes one level deeper.
    for (const char* folder : {"full/F", "full/d/F"}) {  // which no file replaces
        Folder(folder);
        m_folder.Write(folder + "/kept"s, "1");
        // The suffix s makes this a comparison of texts; two plain literals would be compared by
        // their addresses.
        EXPECT_EQ(6, Run(FPMove, folder == "full/F"s ? "d/F" : "d", "full", 1));
        EXPECT_EQ("1", m_folder.Read(folder + "/kept"s));
    }
    // The link leads to the folder it lies in. As a target full/self is therefore a folder, and
    // the file goes to full/self/self, which is the place of the link itself.
    std::filesystem::create_directory_symlink(".", m_folder / "full/self");
    m_folder.Write("self", "2");
    EXPECT_EQ(0, Run(FPMove, "self", "full/self", 1)) << "the way to the link leads through it";
    EXPECT_EQ("2", m_folder.Read("full/self"));
    EXPECT_EQ("new", m_folder.Read("d/F"));
}

TEST_F(FileFolders, NoFileIsReplacedByALinkToItself) {
    for (const Change change : {FPCopy, FPMove}) {
        m_folder.Write("f", "only");
        std::filesystem::create_symlink("f", m_folder / "link");
        // The source leads to the very file it would replace, so taking the target away first
        // would destroy the only text.
        EXPECT_EQ(10, Run(change, "link", "f", 1));
        EXPECT_EQ("only", m_folder.Read("f"));
        // The other way round is allowed, and the text must be readable under the name of the link
        // afterwards.
        EXPECT_EQ(0, Run(change, "f", "link", 1));
        EXPECT_EQ("only", m_folder.Read("link"));
        std::filesystem::remove(m_folder / "link");
    }
    m_folder.Write("f", "only");
    // Both names belong to one file, and rename does nothing in that case but reports success. The
    // old name has to go nevertheless.
    std::filesystem::create_hard_link(m_folder / "f", m_folder / "same");
    EXPECT_EQ(0, Run(FPMove, "f", "same", 1));
    EXPECT_EQ("only", m_folder.Read("same"));
    EXPECT_FALSE(Exists("f"));
    EXPECT_EQ(1, m_folder.Count());

    Folder("here");
    Folder("there");
    m_folder.Write("here/f", "only");
    const std::string there = m_folder / "there";
    // The folder now appears at two places, so here/f and there/f are one directory entry with two
    // paths. Removing the source after a move would remove the target with it.
    if (mount((m_folder / "here").c_str(), there.c_str(), nullptr, MS_BIND, nullptr))
        GTEST_SKIP() << "only root can have a folder at two places";
    EXPECT_EQ(0, Run(FPMove, "here/f", "there/f", 1));
    EXPECT_EQ(10, Run(FPMove, "here/f", "there/f"));
    EXPECT_EQ("only", m_folder.Read("here/f"));
    // A second hard link raises the link count to 2. The count then looks like that of two
    // separate names, but here/f and there/f are still the same entry and the file must stay.
    ASSERT_EQ(0, link((m_folder / "here/f").c_str(), (m_folder / "copy").c_str()));  // as backups have
    EXPECT_EQ(0, Run(FPMove, "here/f", "there/f", 1));
    EXPECT_EQ("only", m_folder.Read("here/f"));
    // The mount has to go before the scratch folder can be cleared away.
    EXPECT_EQ(0, umount2(there.c_str(), MNT_DETACH));
}

// Programs read a file while another one replaces it.
TEST_F(FileFolders, ThereIsAlwaysAWholeFile) {
    // The texts differ in letter and in length, so a mixed, cut or empty file is equal to neither.
    const std::string texts[] = {std::string(200000, 'a'), std::string(100000, 'b')};
    for (int i = 0; i < 2; i++) m_folder.Write(std::to_string(i), texts[i]);
    m_folder.Write("f", texts[0]);
    std::atomic<bool> ends{false};
    std::thread writer([&] {
        for (int i = 0; i < 300; i++) EXPECT_EQ(0, FPCopy(At(std::to_string(i % 2)), At("f"), nullptr, 1, nullptr));
        ends = true;
    });
    int broken = 0;
    while (!ends) {
        const std::string text = m_folder.Read("f");
        // Bad reads are counted and checked once at the end, which gives one failure instead of
        // thousands.
        broken += text != texts[0] && text != texts[1];
    }
    writer.join();
    EXPECT_EQ(0, broken);
}

// Who may not look into a folder may still leave something there.
// A program saves safely: it writes a new file, which then takes the place of the old one.
TEST_F(FileFolders, AReplacedFileIsWholeAfterAPowerFailure) {
    for (const char* const name : {"copied", "moved", "old"}) m_folder.Write(name, name);
    // The watch starts after the three files are written, so it is there for the two replacements
    // only.
    const DiskWatch disk;
    EXPECT_EQ(0, Run(FPCopy, "copied", "old", 1));
    EXPECT_EQ(0, Run(FPMove, "moved", "old", 1));
    EXPECT_EQ("moved", m_folder.Read("old"));
    // Both the copy and the move have to appear, each as a replacement of the same name.
    EXPECT_EQ((std::vector<std::string>{"old", "old"}), disk.Replaced());
}

TEST_F(FileFolders, FilesGoWhereNobodyMayList) {
    if (geteuid()) GTEST_SKIP() << "only root can be two users";
    // The other user must be able to pass through the parent folder to reach the files by their
    // full paths.
    std::filesystem::permissions(m_folder.Path().parent_path(), std::filesystem::perms::others_exec,
                                 std::filesystem::perm_options::add);
    chmod(m_folder.Path().c_str(), 0777);
    m_folder.Write("f", "1");
    m_folder.Write("g", "2");
    Folder("box");
    // Others may enter the box and write to it but not read it. Anything that has to open this
    // folder for reading fails for them, and copying must succeed all the same.
    chmod((m_folder / "box").c_str(), 0733);
    // Rights that are given up can't be taken back, so a child process does it and the test goes
    // on as root.
    const pid_t child = fork();
    if (!child) {
        // The groups go first and the user last, because after setuid the process may no longer
        // change the others.
        const bool isOther = !setgroups(0, nullptr) && !setgid(23456) && !setuid(23456);
        // The exit code tells the parent which step failed: 99 for changing the user, 1 for the
        // copy, 2 for the move. _exit leaves out the exit handlers, which belong to the parent.
        _exit(!isOther ? 99 : Run(FPCopy, "f", "box") ? 1 : Run(FPMove, "g", "box/h") ? 2 : 0);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, WEXITSTATUS(status));
    EXPECT_EQ("1", m_folder.Read("box/f"));
    EXPECT_EQ("2", m_folder.Read("box/h"));
}

TEST_F(FileFolders, FoldersAreCopiedAndMoved) {
    Folder("a/inner");
    m_folder.Write("a/f", "1");
    m_folder.Write("a/inner/g", "2");
    std::filesystem::create_directory_symlink("..", m_folder / "a/inner/up");  // leads around in a circle
    std::filesystem::create_symlink("nowhere", m_folder / "a/lost");
    // The folder can't be written to, and neither can its copy once it has the same permissions.
    // They have to be set after the contents are in, or g could not be copied by an ordinary user.
    std::filesystem::permissions(m_folder / "a/inner", std::filesystem::perms(0500));
    EXPECT_EQ(0, Run(FPCopy, "a", "b"));
    EXPECT_EQ("2", m_folder.Read("b/inner/g"));
    EXPECT_EQ("..", std::filesystem::read_symlink(m_folder / "b/inner/up"));
    EXPECT_EQ(std::filesystem::perms(0500), std::filesystem::status(m_folder / "b/inner").permissions());
    EXPECT_EQ("nowhere", std::filesystem::read_symlink(m_folder / "b/lost"));
    EXPECT_EQ(1, Run(FPCopy, "a", "a/inner"));
    // The name doesn't show that this leads into a, so a comparison of the path texts alone would
    // miss that the copy goes into its own source.
    std::filesystem::create_directory_symlink("a/inner", m_folder / "into");
    EXPECT_EQ(1, Run(FPCopy, "a", "into/again"));
    EXPECT_EQ(10, Run(FPCopy, "a/inner", "b"));
    // The permissions are opened again so that users other than root can write the next two files.
    std::filesystem::permissions(m_folder / "b/inner", std::filesystem::perms(0700));
    std::filesystem::permissions(m_folder / "a/inner", std::filesystem::perms(0700));
    m_folder.Write("a/inner/g", "3");
    m_folder.Write("b/inner/kept", "4");
    // Both folders exist, so they are merged: g is replaced, while kept, which only the target
    // has, stays.
    EXPECT_EQ(0, Run(FPMove, "a/inner", "b", 1));
    EXPECT_EQ("3", m_folder.Read("b/inner/g"));
    EXPECT_EQ("4", m_folder.Read("b/inner/kept"));
    EXPECT_FALSE(Exists("a/inner"));
    EXPECT_EQ(0, Run(FPMove, "a", "moved"));
    EXPECT_EQ("1", m_folder.Read("moved/f"));

    // The folder n/n/n is merged into its own parent n/n. Its file z with "6" goes up to n/n/z,
    // and the file with "5" moves to n/n/n/z, the place where the "6" was. Doing this in the wrong
    // order would overwrite one of them.
    Folder("n/n/n/n");
    m_folder.Write("n/n/n/n/z", "5");
    m_folder.Write("n/n/n/z", "6");
    EXPECT_EQ(0, Run(FPMove, "n/n/n", "n", 1));
    EXPECT_EQ("5", m_folder.Read("n/n/n/z")) << "what it has got itself stays in it";
    EXPECT_EQ("6", m_folder.Read("n/n/z"));
    EXPECT_FALSE(Exists("n/n/n/n"));
    // The same with two levels in between: "8" goes from o/p/o/f to o/f, and "7" takes the place
    // that it leaves.
    Folder("o/p/o/p/o");
    m_folder.Write("o/p/o/p/o/f", "7");
    m_folder.Write("o/p/o/f", "8");
    EXPECT_EQ(0, Run(FPMove, "o/p/o", "", 1));
    EXPECT_EQ("7", m_folder.Read("o/p/o/f"));
    EXPECT_EQ("8", m_folder.Read("o/f"));

    // Files can't be renamed from one disk to another, so the moves from here on have to copy and
    // then delete.
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) return;  // only root can mount one
    EXPECT_EQ(0, Run(FPMove, "moved", "disk"));
    EXPECT_EQ("1", m_folder.Read("disk/moved/f"));
    EXPECT_FALSE(Exists("moved"));
    // The target of the link is an absolute path, so it leads to the same folder from the other
    // disk.
    std::filesystem::create_directory_symlink(m_folder / "b", m_folder / "way");
    EXPECT_EQ(0, Run(FPMove, "way", "disk"));
    EXPECT_EQ("3", m_folder.Read("b/inner/g")) << "only the link goes";
    EXPECT_EQ("3", m_folder.Read("disk/way/inner/g"));
    EXPECT_FALSE(Exists("way"));
    // This is more than the small disk can take. The move has to fail with 9 before it deletes
    // anything at the source.
    m_folder.Write("b/large", std::string(100000, 'x'));
    EXPECT_EQ(9, Run(FPMove, "b", "disk"));
    EXPECT_EQ(100000u, m_folder.Read("b/large").size());
}

TEST_F(FileFolders, WhatALinkLeadsToStaysWhenItMoves) {
    Folder("data");
    m_folder.Write("data/f", "only");
    // The folder to/way is a real one and stands where the link way would go, while to/links will
    // be merged with links.
    for (const char* const folder : {"links", "to/links", "to/way"}) Folder(folder);
    for (const char* const link : {"way", "links/way"})
        std::filesystem::create_directory_symlink(m_folder / "data", m_folder / link);
    EXPECT_NE(0, Run(FPMove, "way", "to", 1)) << "a link replaces no folder";
    EXPECT_TRUE(Exists("way"));
    EXPECT_TRUE(std::filesystem::is_empty(m_folder / "to/way"));
    EXPECT_EQ("only", m_folder.Read("data/f"));
    // Merging takes links/way along as a link. Going through it would empty the folder data.
    EXPECT_EQ(0, Run(FPMove, "links", "to", 1));
    EXPECT_EQ("only", m_folder.Read("data/f"));
    // By now to/links/way is a link, brought there by the move before, so here a link meets a
    // link.
    EXPECT_EQ(0, Run(FPMove, "way", "to/links", 1)) << "but another link";
    EXPECT_FALSE(Exists("way"));
    EXPECT_EQ("only", m_folder.Read("data/f"));
    EXPECT_EQ("only", m_folder.Read("to/links/way/f"));
    // The folder to/way refused the moved link above but accepts a copy, after which f can be read
    // through it.
    EXPECT_EQ(0, Run(FPCopy, "to/links/way", "to", 1));
    EXPECT_EQ("only", m_folder.Read("to/way/f"));
    EXPECT_EQ("only", m_folder.Read("data/f"));

    Folder("deep/a/a/a");
    Folder("to/deep");
    // Merging deep/a into to/deep/a goes through this link to deep/a/a/a, which lies in the
    // source. Each level copied there would be a further level to copy.
    std::filesystem::create_directory_symlink(m_folder / "deep/a/a/a", m_folder / "to/deep/a");
    EXPECT_EQ(1, Run(FPCopy, "deep", "to", 1)) << "would come into itself, without an end";
    // The refusal has to come before the first folder is made, not after some rounds.
    EXPECT_TRUE(std::filesystem::is_empty(m_folder / "deep/a/a/a"));
}

// A program goes on writing into a folder while another moves it, file by file.
TEST_F(FileFolders, WhatComesMeanwhileIsNotLost) {
    Folder("from");
    // The target exists already, so the folder can't be renamed in one step and has to be merged.
    Folder("to/from");
    std::atomic<bool> ends{false};
    int written = 0;
    std::thread writer([&] {
        // Only files that could be opened are counted, as the loop ends before the increment once
        // the folder is gone. The plain int is read after the join, so it needs no atomic.
        for (; !ends; written++) {
            std::ofstream file(m_folder / ("from/" + std::to_string(written)));
            if (!file) break;
        }
    });
    while (!Exists("from/500")) std::this_thread::yield();
    // At least 500 files are waiting by now, so the move takes long enough for the writer to add
    // more meanwhile.
    const MgErr err = Run(FPMove, "from", "to", 1);
    ends = true;
    writer.join();
    // Either answer is right, as a late file can keep the folder from being deleted. But success
    // must mean that the folder is gone, and an error that it is still there.
    EXPECT_EQ(err != 0, Exists("from"));
    int lost = 0;
    for (int i = 0; i < written; i++)
        lost += !Exists("from/" + std::to_string(i)) && !Exists("to/from/" + std::to_string(i));
    EXPECT_EQ(0, lost) << "of " << written;
}

using FilePaths = FileRoutines;

TEST_F(FilePaths, AreMadeOfNamesAndBack) {
    using Names = std::vector<std::string>;
    // An empty name goes up one level, so a, b, "" and c give /a/c. A relative path may start with
    // such steps, but an absolute one can't go above its root and becomes no path, which is kind
    // 2.
    const struct { Names names; uint8_t relative; MgErr expected; std::string path; uint16_t kind; } cases[] = {
        {{"a", "b", "", "c"}, 0, 0, "/a/c", 0}, {{""}, 1, 0, "..", 1}, {{"", "", "a"}, 1, 0, "../../a", 1},
        {{""}, 0, 1, "", 2},                    {{"a", "", ""}, 0, 1, "", 2}, {{}, 0, 0, "/", 0},
    };
    for (const auto& c : cases) {
        TextArray names({static_cast<int32_t>(c.names.size())}, c.names), back({0});
        AutoPath path;
        uint16_t kind;
        uint8_t relative;
        EXPECT_EQ(c.expected, FPArrToPath(*names.Var(), c.relative, path.Var())) << c.path;
        FPPathType(path, &kind);
        EXPECT_EQ(c.kind, kind) << c.path;
        if (c.expected) continue;
        EXPECT_EQ(c.path, TextOf(*path.Get()));
        EXPECT_EQ(0, FPPathToArr(path, &relative, back.Var()));
        EXPECT_EQ(c.relative, relative);
        // Names that cancelled each other don't come back: /a/c gives two names, though it was
        // made of four.
        EXPECT_EQ(path.Get()->Depth(), back.Texts().size());
    }
    // The first name holds server and share together. The path gets a root of its own kind but
    // still counts as absolute, kind 0.
    TextArray share({2}, {"\\\\server\\share", "f"});
    AutoPath path;
    uint16_t kind;
    EXPECT_EQ(0, FPArrToPath(*share.Var(), 0, path.Var()));
    EXPECT_TRUE(path.Get()->IsOfRootKind(PathRef::kUNC));
    FPPathType(path, &kind);
    EXPECT_EQ(0, kind);
}

TEST_F(FilePaths, AreBuiltAndStripped) {
    // A text may hold several levels at once, and a leading tilde stays an ordinary character
    // instead of leading to a home folder.
    const LongText name("b/c"), likeHome("~root");
    const LStrHandle text = name.Get(), home = likeHome.Get();
    const SubStringRec view = {reinterpret_cast<const uint8_t*>("d"), 1, 1};
    const AutoPath base(P("/a")), relative(P("e")), absolute(P("/f"));
    const Path paths[] = {relative.Get(), absolute.Get()};
    const int32_t number = 1;
    // An absolute path can't be appended to the base, and a number is no name. Both give no path,
    // which the empty text stands for.
    const struct { const char* type; const void* name; std::string expected; } cases[] = {
        {"string", &text, "/a/b/c"}, {"string", &home, "/a/~root"}, {"path", &paths[0], "/a/e"},
        {"path", &paths[1], ""}, {"i32", &number, ""},
    };
    for (const auto& c : cases) {
        AutoPath path;
        FPBuildPath(base, c.name, &m_map, Type(c.type), path.Var());
        EXPECT_EQ(c.expected, FIsAPath(path) ? TextOf(*path.Get()) : "") << c.type;
    }
    AutoPath path, parent;
    FPBuildPath(base, &view, &m_map, AddType(m_map, GetSubStringTDR()), path.Var());
    EXPECT_EQ("/a/d", TextOf(*path.Get()));
    LongText last;
    EXPECT_EQ(0, FPStripPath(path, parent.Var(), last.Var()));
    EXPECT_EQ("/a", TextOf(*parent.Get()));
    EXPECT_EQ("d", last.Str());
    // The root has no last name to strip. Both results still hold "/a" and "d" from the call
    // before and must be cleared.
    EXPECT_EQ(1, FPStripPath(AutoPath(P("/")), parent.Var(), last.Var()));
    EXPECT_FALSE(FIsAPath(parent) || last.Get());
}

TEST_F(FilePaths, TellWhatTheyLeadTo) {
    m_folder.Write("f", "12345");
    symlink("f", (m_folder / "link").c_str());
    uint8_t isFolder, isShortcut;
    uint64_t size, total, used, available;
    uint32_t sector;
    ATime128 time;
    AutoPath canonical, volume;
    EXPECT_EQ(0, FPInfo(At("link"), &isFolder, &size, &time, canonical.Var(), &isShortcut));
    // Size and kind are those of the file behind the link, and only the last flag tells of the
    // link itself.
    EXPECT_TRUE(!isFolder && isShortcut && size == 5 && !time.fraction);
    EXPECT_NEAR(TimeInSecs(), static_cast<double>(time.seconds), 60);
    for (const int64_t seconds : {int64_t{0}, int64_t{2300000000}}) {  // in 1970 and 2042, where 32 bits have ended
        const timespec times[] = {{seconds, 0}, {seconds, 0}};
        ASSERT_EQ(0, utimensat(AT_FDCWD, (m_folder / "f").c_str(), times, 0));
        EXPECT_EQ(0, FPInfo(At("f"), nullptr, nullptr, &time, nullptr, nullptr));
        // File times here count from another start than those of utimensat, so the value is
        // converted back before it is compared.
        StdToT(&time.seconds);
        EXPECT_EQ(seconds, time.seconds);
    }
    // The calls in the loop passed no canonical path, so this is still the one of the link, and it
    // names the file that the link leads to.
    EXPECT_EQ("f", canonical.Get()->ElementName());
    EXPECT_EQ(7, FPInfo(At("none"), nullptr, nullptr, nullptr, canonical.Var(), &isShortcut));
    EXPECT_FALSE(FIsAPath(canonical) || isShortcut);

    LongText owner, group, type, creator;
    uint16_t permissions = 0;
    const int16_t wanted = 0640;
    const LongText nobody("");
    EXPECT_EQ(0, FPAccessRights(At("f"), nobody.Get(), nobody.Get(), &wanted, owner.Var(), group.Var(), &permissions));
    EXPECT_EQ(0640, permissions);
    EXPECT_NE("", owner.Str());
    EXPECT_EQ(0, FPTypeAndCreator(At("f"), nullptr, nullptr, type.Var(), creator.Var()));
    EXPECT_EQ("????", type.Str());
    // A type needs exactly four characters. With three the answer is 1, with four it is 12, and a
    // missing file is reported as 7.
    EXPECT_EQ(1, FPTypeAndCreator(At("f"), LongText("abc").Get(), nullptr, nullptr, nullptr));
    EXPECT_EQ(12, FPTypeAndCreator(At("f"), LongText("abcd").Get(), nullptr, nullptr, nullptr));
    EXPECT_EQ(7, FPTypeAndCreator(At("none"), nullptr, LongText("abcd").Get(), nullptr, nullptr));
    // The volume can be told for a path that doesn't exist yet, as a program may ask for room
    // before it creates a file.
    for (const char* name : {"f", "not/yet/there"}) {
        EXPECT_EQ(0, FPGetVolumeInfo(At(name), volume.Var(), &total, &used, &available, &sector)) << name;
        EXPECT_TRUE(total == used + available && sector && FExists(volume) == 2) << name;
    }
    // A relative path belongs to no volume. The total still holds the number from the loop and has
    // to become 0.
    EXPECT_EQ(1430, FPGetVolumeInfo(AutoPath(P("f")), nullptr, &total, nullptr, nullptr, nullptr));
    EXPECT_EQ(0u, total);

    AutoPath temporary(FTmpFilePath("x%ld.tmp", nullptr));
    EXPECT_EQ("x" + std::to_string(getpid()) + ".tmp", temporary.Get()->ElementName());
}

TEST_F(FilePaths, SizesAndPositionsOfFiles) {
    m_folder.Write("f", "0123456789");
    const uint32_t none = DSTM::kNoValue;
    // The 10 bytes are cut to 4, then 2 are added to make 6. Three before the end of these 6 is
    // position 3.
    int64_t size = 4, position = -3;
    EXPECT_EQ(0, FPGetOrSetFileSize(AsFile(At("f")), 1, nullptr, none, 0, 1, &size, nullptr));
    EXPECT_EQ("0123", m_folder.Read("f"));
    size = 2;
    EXPECT_EQ(0, FPGetOrSetFileSize(AsFile(At("f")), 1, nullptr, none, 1, 1, &size, nullptr));
    EXPECT_EQ(0, FPGetOrSetFileSize(AsFile(At("f")), 1, nullptr, none, 0, 0, &size, nullptr));
    EXPECT_EQ(6, size);
    const MagicCookie refnum = Open("f", kFileOpen);
    EXPECT_EQ(0, FPSeek(refnum, nullptr, none, 1, nullptr, &position, 0));
    EXPECT_EQ(0, FPSeek(refnum, nullptr, none, 0, nullptr, &position, 1));
    EXPECT_EQ(3, position);
    position = 7;
    // Position 7 lies behind the 6 bytes, which is refused with 4.
    EXPECT_EQ(4, FPSeek(refnum, nullptr, none, 0, nullptr, &position, 0));
    EXPECT_EQ(0, RTFPClose(refnum));
    // The refnum is closed, so the size must not keep its old 6.
    EXPECT_EQ(1, FPGetOrSetFileSize(refnum, 0, nullptr, none, 0, 0, &size, nullptr));
    EXPECT_EQ(0, size);
}

}  // namespace
