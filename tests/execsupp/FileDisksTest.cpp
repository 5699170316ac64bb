// What programs do with files, on disks that take it and on others: what was answered with 0 is there, what isn't there
// was answered with an error, and nothing else has changed.
#include <functional>
#include <map>

#include "execsupp/Files.h"
#include "mgcore/ConfigOperations.h"

namespace {

using Contents = std::map<std::string, std::string>;  // of files by their names; folders end with a slash

// Each case runs once for every value here. Failure traces show the value as a number, so "another
// name, 2" is the read-only round.
enum Disk { kHasRoom, kIsFull, kIsReadOnly };

// Found takes a snapshot of the whole folder, and Change and WriteText are the two ways in which
// the cases below append or write text.
class FileDisks : public FileRoutines {
protected:
    // A folder gets a key with a slash and no text, so an empty folder that appears or vanishes
    // shows up too. The filler is left out because it is only there to take up room.
    Contents Found() const {
        Contents found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(m_folder.Path())) {
            const std::string name = std::filesystem::relative(entry.path(), m_folder.Path());
            if (entry.is_directory())
                found[name + "/"];
            else if (name != "disk/filler")
                found[name] = m_folder.Read(name);
        }
        return found;
    }
    // The file is closed even if the change failed, and the error of the change goes before that
    // of closing. An error that comes only at closing still counts, as a full disk may not be
    // noticed earlier.
    MgErr Change(const std::string& name, const std::function<MgErr(MagicCookie)>& change) {
        MagicCookie refnum = 0;
        if (const MgErr err = FPOpenFilePrim(At(name), kFileOpenOrCreate, kOpenReadWrite, &refnum, 0)) return err;
        int64_t end = 0;
        // Mode 1 counts from the end, so an offset of 0 puts the next write behind what is there.
        EXPECT_EQ(0, FPSeek(refnum, nullptr, DSTM::kNoValue, 1, nullptr, &end, 0));
        const MgErr err = change(refnum);
        const MgErr closed = RTFPClose(refnum);
        return err ? err : closed;
    }
    MgErr WriteText(uint64_t file, int32_t isPath, const std::string& text) {
        const LongText value(text);
        const LStrHandle handle = value.Get();
        return FPWriteText(file, isPath, &handle, &m_map, Type("string"), nullptr, 0);
    }
};

TEST_F(FileDisks, KeepWhatWasAnsweredWithSuccessAndNothingElse) {
    const std::string large(30001, 'l'), line = "a line\n";
    const auto write = [&](const std::string& text) {
        // The text is copied because the returned function outlives the parameter; a reference to
        // it would dangle by the time Change calls it.
        return [&, text](MagicCookie refnum) { return WriteText(refnum, 0, text); };
    };
    const struct {
        const char* name;
        std::function<MgErr()> act;
        std::function<void(Contents&)> done;
        // A refused action changes nothing unless the case says otherwise. Two cases do: a file
        // written anew, and a folder that goes to another disk.
        std::function<void(Contents&, Disk)> refused = [](Contents&, Disk) {};
    } cases[] = {
        {"a line at the end", [&] { return Change("disk/log", write(line)); },
         [&](Contents& all) { all["disk/log"] += line; }},
        {"a large text at the end", [&] { return Change("disk/log", write(large)); },
         [&](Contents& all) { all["disk/log"] += large; }},
        {"numbers at the end",
         [&] {
             return Change("disk/log", [&](MagicCookie refnum) {
                 // These are the same 30001 bytes as in the large text, so both cases expect the
                 // same contents, with no array length in front.
                 PlainArray<uint8_t> numbers({30001}, std::vector<uint8_t>(30001, 'l'));
                 return FPWriteBinary(refnum, 0, numbers.Var(), &m_map, Type("array u8"), nullptr, 0, 0);
             });
         },
         [&](Contents& all) { all["disk/log"] += large; }},
        {"a file written anew", [&] { return WriteText(AsFile(At("disk/log")), 1, large); },
         [&](Contents& all) { all["disk/log"] = large; },
         [](Contents& all, Disk disk) {
             // The old text is gone before the new one meets the full disk. A read-only disk
             // refuses earlier, and there the old text stays.
             if (disk == kIsFull) all["disk/log"].clear();
         }},
        {"a copy over a file", [&] { return FPCopy(At("large"), At("disk/log"), nullptr, 1, nullptr); },
         [&](Contents& all) { all["disk/log"] = large; }},
        {"a copy in a folder", [&] { return FPCopy(At("large"), At("disk/folder"), nullptr, 0, nullptr); },
         [&](Contents& all) { all["disk/folder/large"] = large; }},
        {"a file from another disk", [&] { return FPMove(At("large"), At("disk/new"), nullptr, 0, nullptr); },
         [&](Contents& all) { all.extract("large"), all["disk/new"] = large; }},
        {"one that replaces another", [&] { return FPMove(At("large"), At("disk/log"), nullptr, 1, nullptr); },
         [&](Contents& all) { all.extract("large"), all["disk/log"] = large; }},
        {"a file to another disk", [&] { return FPMove(At("disk/log"), At("new"), nullptr, 0, nullptr); },
         [&](Contents& all) { all["new"] = all.extract("disk/log").mapped(); }},
        {"one that replaces another there", [&] { return FPMove(At("disk/log"), At("large"), nullptr, 1, nullptr); },
         [&](Contents& all) { all["large"] = all.extract("disk/log").mapped(); }},
        {"a folder to another disk", [&] { return FPMove(At("disk/folder"), At("new"), nullptr, 0, nullptr); },
         [&](Contents& all) {
             // Taking the entry out of the map yields its text for the new name, so one expression
             // removes the old file and adds the new one.
             all["new/"], all["new/inner"] = all.extract("disk/folder/inner").mapped();
             all.erase("disk/folder/");
         },
         [](Contents& all, Disk) { all["new/"]; }},
        {"another name", [&] { return FPMove(At("disk/log"), At("disk/new"), nullptr, 0, nullptr); },
         [&](Contents& all) { all["disk/new"] = all.extract("disk/log").mapped(); }},
        {"a folder that goes", [&] { return FPDeleteWithContents(At("disk/folder"), 1); },
         [&](Contents& all) { all.erase("disk/folder/"), all.erase("disk/folder/inner"); }},
        {"a cut file",
         [&] {
             // Of "what was there" the first 3 bytes stay, "wha".
             int64_t size = 3;
             return FPGetOrSetFileSize(AsFile(At("disk/log")), 1, nullptr, DSTM::kNoValue, 0, 1, &size, nullptr);
         },
         [&](Contents& all) { all["disk/log"].resize(3); }},
        {"a setting", [&] { return ZDINIConfigOperations(m_folder / "disk/settings", "a").Write("text", large); },
         [&](Contents& all) { all["disk/settings"] += "text=" + large + "\n"; }},
    };
    for (const Disk disk : {kHasRoom, kIsFull, kIsReadOnly}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(c.name) + ", " + std::to_string(disk));
            // What the last round left goes before the next disk is mounted, so each case starts
            // from the same files. The unqualified remove_all is found through the type of its
            // argument.
            for (const auto& left : std::filesystem::directory_iterator(m_folder.Path())) remove_all(left.path());
            const SmallDisk mounted(m_folder / "disk");
            if (!mounted.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
            std::filesystem::create_directory(m_folder / "disk/folder");
            for (const char* name : {"disk/log", "disk/folder/inner"}) m_folder.Write(name, "what was there\n");
            // The section is the last one in the file, so the key that the setting case adds
            // becomes the last line.
            m_folder.Write("disk/settings", "[a]\nkept=1\n");
            // This one lies beside the disk and not on it, so moving it to the disk or back can't
            // be a mere renaming.
            m_folder.Write("large", large);
            if (disk == kIsFull) m_folder.Write("disk/filler", std::string(65536, 'f'));
            // The disk becomes read-only after its files are written, as none could be put there
            // later.
            if (disk == kIsReadOnly) mount("", (m_folder / "disk").c_str(), "", MS_REMOUNT | MS_RDONLY, "");
            Contents expected = Found();
            const MgErr err = c.act();
            err ? c.refused(expected, disk) : c.done(expected);
            // Comparing inside EXPECT_TRUE keeps the texts of 30001 letters out of the failure
            // message.
            EXPECT_TRUE(expected == Found()) << err;
            // With room an error is wrong, and on a read-only disk a success is. The full disk may
            // answer either way, since cutting or renaming a file needs no more room.
            EXPECT_TRUE(disk == kIsFull || (disk == kIsReadOnly) == (err != kErrNone)) << err;
        }
    }
}

}  // namespace
