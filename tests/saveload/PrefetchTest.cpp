/*
 * Checks that the compiled code and library texts a load will need can be fetched before they are
 * asked for, and that stale or absent ones are handled. A test writes small VIs or libraries into
 * a folder and hands them to a database of kept code, then makes a LoadState and starts the
 * reading ahead from one file. Afterwards it deletes the database, alters a file or locks the
 * database, and looks at what a load still finds. Files must be saved before the reading ahead
 * starts, and the LoadState must exist by then, since it holds the results.
 */
#include "saveload/Prefetch.h"

#include <filesystem>
#include <fstream>

#include "execsys/LoadedVI.h"
#include "execsys/LoadingPrograms.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkObj.h"
#include "linker/LoadState.h"
#include "linker/ProgramFileTypes.h"
#include "linker/VILoad.h"
#include "saveload/Above.h"
#include "saveload/KeptCode.h"
#include "saveload/SavedVI.h"
#include "vi/VISet.h"

namespace {

// Set by the running program and read by the test. The fixture resets it to 0, so a number left by
// an earlier test cannot pass for a new one.
std::atomic<int32_t> gFound;

// Stands in for a VI's compiled code: at its diagram it copies the saved number out of its data
// space and ends, and every other state goes to LoadedVI::Run.
int64_t TellsItsNumber(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gFound = *reinterpret_cast<const int32_t*>(program->dataSpace->Value(kSavedNumber));
    return kEndOfDiagram;
}

class PrefetchThreadTest : public LoadingProgramsThreadTest {
protected:
    PrefetchThreadTest() {
        gFound = 0;
        Put("[testRT]\n" + kept.Settings());
        Config().Remove(0, std::string("no setting"), false);  // which reads the file anew
        EXPECT_EQ(0, InitDefaultPaths());
    }
    // This body runs before the members are destroyed, so the context is closed while kept still
    // exists.
    ~PrefetchThreadTest() override { CloseContext(); }
    LinkIdentity Id(const char* name) { return LinkId(name, *context, (folder / name).c_str()); }
    void Save(const char* name, uint8_t number, const char* callee = nullptr) {
        SaveVI<TellsItsNumber>(folder, name, number, callee);
        kept.TakeCodeOf(folder / name);
    }
    // The same text goes to the folder and to the kept database. A test that later writes only the
    // file thereby makes the kept text outdated.
    void SaveLibrary(const std::string& name, const std::string& kind, const std::string& items) {
        const std::string text = "<?xml version='1.0' encoding='UTF-8'?>\n<" + kind + " QXVersion=\"22308000\">\n" +
                                 items + "</" + kind + ">";
        folder.Write(name, text);
        kept.TakeTextOf(folder / name, text);
    }
    // The URL counts from the library file itself, so ".." leaves the file's name and leads to a
    // neighbour in the same folder.
    static std::string Item(const std::string& name, const std::string& type) {
        return "<Item Name=\"" + name + "\" Type=\"" + type + "\" URL=\"../" + name + "\"/>\n";
    }
    bool HasRead(const char* name) {  // its code, once
        CompiledObject code;
        const bool isKnown = TakePrefetchedVI(Id(name), &code);
        const AutoDSHandle<> bytes(code.bytes);
        // A VI that was looked for in vain is known too, but has no bytes, so both are needed to
        // say that its code was read.
        return isKnown && bytes;
    }
    // From now on only what has been read ahead is there.
    void ForgetDatabase() {
        // Both users of the database are closed before the file is removed, as some systems refuse
        // to delete an open file.
        kept.Close();
        CloseVIObjCache();
        std::filesystem::remove(kept.File());
    }
    VirtualInstrument* Load(const char* name) {
        MgErr err = -1;
        return LoadVIByIdentity(Id(name), kLoadQuietly | kLoadSearchesNot, &err);
    }
    const ProgramFileTypes extensions;
    StartTypes types;
    // Needs folder, which the base class has already made, and must itself exist before the
    // constructor body asks for its settings.
    KeptCode kept{folder / "kept"};
};

TEST_F(PrefetchThreadTest, AProgramFindsTheCodeThatWasReadAhead) {
    Save("a.vi", 42, "b.vi");
    Save("b.vi", 2, "without extension");
    Save("without extension", 3);
    LoadState load(Id("a.vi"));
    PrefetchAllVIImagesForLoad(Id("a.vi"), nullptr, load);
    ForgetDatabase();
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    // The last VI of the chain a, b, "without extension" is in memory although the database is
    // gone, so the reading ahead followed callees of callees.
    EXPECT_TRUE(FindVIByIdentity(Id("without extension")));
    RunUntilIdle(*vi);
    EXPECT_EQ(42, gFound);
}

TEST_F(PrefetchThreadTest, TheFirstVIOfALoadBringsTheCodeOfTheOthers) {
    Save("a.vi", 42, "b.vi");
    Save("b.vi", 2, "c.vi");
    Save("c.vi", 3);
    // Load is not given this state, yet its prefetched flag is expected to be set afterwards, so
    // it has to be made first.
    LoadState load(Id("a.vi"));
    ASSERT_TRUE(Load("a.vi"));
    CompiledObject code;
    EXPECT_FALSE(TakePrefetchedVI(Id("c.vi"), &code)) << "it has its code";
    EXPECT_TRUE(load.prefetched);
}

TEST_F(PrefetchThreadTest, CodeOfAFileThatHasChangedMeanwhileIsNotUsed) {
    Save("a.vi", 42, "b.vi");
    Save("b.vi", 2);
    LoadState load(Id("a.vi"));
    PrefetchAllVIImagesForLoad(Id("a.vi"), nullptr, load);
    std::ofstream(folder / "a.vi", std::ios::app) << "more";
    uint32_t file = 0, date = 0;
    EXPECT_EQ(0, OpenCompiledFile(Id("a.vi"), &file, &date));
    // Outdated code is no error: the call returns 0 and leaves no file open. The unchanged b.vi
    // still gets one, which has to be closed.
    EXPECT_EQ(0u, file);
    EXPECT_EQ(0, OpenCompiledFile(Id("b.vi"), &file, &date));
    EXPECT_EQ(0, RCloseFile(file));
}

// What nobody has compiled is not looked for twice.
TEST_F(PrefetchThreadTest, TheLoadKnowsWhatHasNoCode) {
    Save("a.vi", 1, "b.vi");
    LoadState load(Id("a.vi"));
    PrefetchAllVIImagesForLoad(Id("a.vi"), nullptr, load);
    CompiledObject code;
    EXPECT_FALSE(TakePrefetchedVI(Id("other.vi"), &code));
    // b.vi was never saved but a.vi calls it, so it is known to have no code: true with null
    // bytes. Taking that answer uses it up, while other.vi, which nothing names, was never known.
    EXPECT_TRUE(TakePrefetchedVI(Id("b.vi"), &code));
    EXPECT_FALSE(code.bytes);
    EXPECT_FALSE(TakePrefetchedVI(Id("b.vi"), &code)) << "from now on the database is asked";
}

TEST_F(PrefetchThreadTest, CodeInABusyDatabaseIsAskedForAgain) {
    Save("a.vi", 1);
    sqlite3* other = nullptr;
    ASSERT_EQ(SQLITE_OK, sqlite3_open(kept.File().c_str(), &other));
    EXPECT_EQ(SQLITE_OK, sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr));
    LoadState load(Id("a.vi"));
    PrefetchAllVIImagesForLoad(Id("a.vi"), nullptr, load);
    // Closing the connection ends its open transaction and with it the lock. A database that was
    // busy must not count as one without the code.
    sqlite3_close(other);
    uint32_t file = 0, date = 0;
    EXPECT_EQ(0, OpenCompiledFile(Id("a.vi"), &file, &date));
    EXPECT_EQ(0, RCloseFile(file));
}

TEST_F(PrefetchThreadTest, InstancesInTheFileOfAVILeadOn) {
    SaveVI<TellsItsNumber>(folder, "owner.vi", 1);
    std::filesystem::create_directory(folder / "in");  // as far from the callee as within the file
    SaveVI<TellsItsNumber>(folder, "in/instance.vi", 2, "b.vi");
    Save("b.vi", 3);
    uint32_t file = 0;
    PathRef path = P(folder / "owner.vi");
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    // Four bytes, high byte first, hold the count 1, then come the length 3 and the name: 4 + 1 +
    // 3 = 8. The length is passed because the text would otherwise end at its first zero byte. The
    // resize pads the name's part to 256 bytes with zeros.
    std::string list("\0\0\0\1\3One", 8);
    list.resize(4 + 256);
    EXPECT_EQ(0, RAdd(HandleOf(list), file, FourCC("VINS"), 0, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(folder.Read("in/instance.vi")), file, FourCC("VINS"), 1, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
    // Taken only now, with VINS among the types, because code taken before the two RAdd calls
    // would lack the instance that names b.vi.
    kept.TakeCodeOf(folder / "owner.vi", {"VCDD", "TM8D", "DFDD", "VINS"});
    LoadState load(Id("owner.vi"));
    PrefetchAllVIImagesForLoad(Id("owner.vi"), nullptr, load);
    EXPECT_TRUE(HasRead("b.vi"));
}

// Of a class the methods come, too, of a plain library only the libraries in it; these may lie in each other.
TEST_F(PrefetchThreadTest, LibrariesLeadOn) {
    // A and B contain each other, so the reading must stop at a library it already has.
    SaveLibrary("A.qxlib", "Library", Item("B.qxlib", "Library") + Item("C.qxclass", "QXClass") + Item("a.vi", "VI"));
    SaveLibrary("B.qxlib", "Library", Item("A.qxlib", "Library"));
    SaveLibrary("C.qxclass", "QXClass", Item("method.vi", "VI"));
    Save("a.vi", 1);
    Save("method.vi", 2);
    LoadState load(Id("A.qxlib"));
    PrefetchLibraryImagesForLoad(Id("A.qxlib"), load);
    for (const char* const name : {"A.qxlib", "B.qxlib", "C.qxclass"})
        EXPECT_TRUE(load.FindCachedDom(P(folder / name))) << name;
    EXPECT_TRUE(HasRead("method.vi"));
    EXPECT_FALSE(HasRead("a.vi"));
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
}

TEST_F(PrefetchThreadTest, OnlyLibrariesThatHaveChangedAreReadAgain) {
    SaveLibrary("A.qxlib", "Library", Item("a.vi", "VI"));
    SaveLibrary("B.qxlib", "Library", Item("b.vi", "VI"));
    folder.Write("B.qxlib", "<?xml version='1.0'?>\n<Library QXVersion=\"22308000\"></Library>");
    LoadState load(Id("A.qxlib"));
    for (const char* const name : {"A.qxlib", "B.qxlib"}) PrefetchLibraryImagesForLoad(Id(name), load);
    // With its file gone, A's one child can only come from what was read ahead, whereas B must
    // show the newer, empty text.
    std::filesystem::remove(folder / "A.qxlib");
    MgErr err = -1;
    const QXLibrary* const same = LoadQXLibraryFile(&err, Id("A.qxlib"), load);
    ASSERT_TRUE(same) << err;
    EXPECT_EQ(1u, same->root.GetChildren().size());
    const QXLibrary* const changed = LoadQXLibraryFile(&err, Id("B.qxlib"), load);
    ASSERT_TRUE(changed) << err;
    EXPECT_TRUE(changed->root.GetChildren().empty());
    CloseUnusedLibraries();
}

TEST_F(PrefetchThreadTest, ProjectsAndLibrariesOfControlsBringWhatTheyReferTo) {
    SaveLibrary("A.qxlib", "Library", Item("a.vi", "VI"));
    SaveLibrary("Dial.qxctl", "DIdereda", Item("value.vi", "Ability VI"));
    Save("a.vi", 1);
    Save("value.vi", 2);
    LoadState load(Id("A.qxlib"));
    MgErr err = -1;
    const QXLibrary* const library = LoadQXLibraryFile(&err, Id("A.qxlib"), load);
    ASSERT_TRUE(library) << err;
    PrefetchAllProjectLinkRefRefees(*library, load);
    // Reading ahead from a plain library leaves its VIs out, but following the references of a
    // loaded one brings them.
    EXPECT_TRUE(HasRead("a.vi"));
    QXLibrary* const dial = ReadQXLibraryFile(&err, Id("Dial.qxctl"), load);
    ASSERT_TRUE(dial) << err;
    PrefetchGIRefsForLoad(*dial, load);
    EXPECT_TRUE(HasRead("value.vi"));
    dial->Remove();
    CloseUnusedLibraries();
}

}  // namespace
