/*
 * Tests the functions that work on resource files by number and on resources by handle. The
 * fixture holds the service for the length of a test, and files are mostly made, opened, changed
 * and closed through the public calls. A handle belongs to its file once it is added, and to the
 * caller again once it is removed or detached; many tests follow this change of owner. Others
 * check that a failed call leaves the file as it was, and that threads can use shared files at the
 * same time.
 */
#include "mgcore/ResourceManager.h"

#include <thread>

#include "DebugCapture.h"
#include "FilesForTests.h"
#include "ResFiles.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Errors.h"

using namespace std::string_literals;

namespace {

constexpr uint32_t kCreator = FourCC("QRNX"), kType = FourCC("test"), kData = FourCC("Data");

// Acquires the service before a test and releases it after. The destructor's body runs before the
// members go, so the service is released while the folder still exists.
class ResourceManagerTest : public testing::Test {
protected:
    ResourceManagerTest() { EXPECT_EQ(kErrNone, GetResourceManagerService()->Acquire()); }
    ~ResourceManagerTest() override { EXPECT_EQ(kErrNone, GetResourceManagerService()->Release()); }

    AutoPath At(const std::string& name) const { return AutoPath(P(m_folder / name)); }
    // Makes a file with the resource Data 1.
    void Make(const std::string& name, const std::string& data) {
        // Leaves the file closed, so what a test opens afterwards comes from the disk. RAdd takes
        // over the new handle, which is why it isn't disposed of here.
        uint32_t file;
        ASSERT_EQ(kErrNone, RCreateFile(At(name), 0, kCreator, kType, 0600));
        ASSERT_EQ(kErrNone, ROpenFile(At(name), 0, &file, nullptr, nullptr));
        ASSERT_EQ(kErrNone, RAdd(HandleOf(data), file, kData, 1, ShortText("name")));
        ASSERT_EQ(kErrNone, RCloseFile(file));
    }
    // Permission 1 opens for reading, 0 for changes too. If opening fails the number stays 0,
    // which later calls refuse.
    uint32_t Open(const std::string& name, uint32_t permission = 1) {
        uint32_t file = 0;
        EXPECT_EQ(kErrNone, ROpenFile(At(name), permission, &file, nullptr, nullptr)) << name;
        return file;
    }
    static uint32_t InMemory() {
        uint32_t file = 0;
        EXPECT_EQ(kErrNone, RCreateMemFile(&file, kCreator, kType));
        return file;
    }
    static std::string Get(uint32_t file, int32_t id = 1, uint32_t type = kData) {  // the bytes, or "error n"
        UHandle data = nullptr;
        const MgErr err = RGet(file, type, id, &data);
        // An error and a null handle must come together: no handle with an error, and no success
        // without one.
        EXPECT_EQ(err != 0, data == nullptr);
        return err ? "error " + std::to_string(err) : BytesOf(data);
    }
    static UHandle Handle(uint32_t file) {
        UHandle data = nullptr;
        EXPECT_EQ(kErrNone, RGet(file, kData, 1, &data));
        return data;
    }

    TempFolder m_folder;
};

TEST_F(ResourceManagerTest, OpensFilesAndClosesThemOnce) {
    Make("f", "data");
    uint32_t file, type, creator;
    // The second argument 0 refuses to replace a file that exists; 1 would make it anew.
    EXPECT_EQ(kErrDuplicatePath, RCreateFile(At("f"), 0, kCreator, kType, 0600));
    EXPECT_EQ(kErrNone, RGetFileTypeCreator(At("f"), &type, &creator));
    EXPECT_EQ(kType, type);
    EXPECT_EQ(kCreator, creator);
    EXPECT_EQ(kErrNone, ROpenFile(At("f"), 1, &file, &type, &creator));
    EXPECT_EQ(kType, type);
    EXPECT_EQ("data", Get(file));
    uint32_t byPath, byFile;
    int32_t readOnly;
    EXPECT_EQ(kErrNone, RGetModDate(At("f"), 0, &byPath, &readOnly));
    // The date must be the same whether the file is asked for by its path or by its open number.
    EXPECT_EQ(kErrNone, RGetModDate(At("f"), file, &byFile, &readOnly));
    EXPECT_EQ(byPath, byFile);
    EXPECT_EQ(0, readOnly);
    EXPECT_EQ(kErrNone, RCloseFile(file));
    // A number is of no use after its file is closed, so closing twice is an error.
    EXPECT_EQ(kErrWrongFileType, RCloseFile(file));
    EXPECT_EQ("error 13", Get(file));
    EXPECT_EQ("error 13", Get(0));

    m_folder.Write("text", std::string(100, 'x'));
    const struct {
        const char* name;
        uint32_t permission;
        MgErr expected;
    } cases[] = {{"missing", 1, kErrNotFound}, {"text", 1, kErrWrongFileType}, {"", 1, kErrIO}, {"f", 2, kErrBadArg}};
    for (const auto& c : cases) {
        // The empty name gives the folder itself. The last case names a good file, so only the
        // permission 2 is at fault.
        EXPECT_EQ(c.expected, ROpenFile(At(c.name), c.permission, &file, nullptr, nullptr)) << c.name;
        // The variable still held a number from before, so this shows that a failed call resets
        // it.
        EXPECT_EQ(0u, file);
    }
}

TEST_F(ResourceManagerTest, SharesReadOnlyTextFiles) {
    Make("texts.rsc", "data");
    Make("other.vi", "data");
    for (const char* name : {"texts.rsc", "other.vi"}) {
        const uint32_t first = Open(name), second = Open(name);
        EXPECT_NE(first, second);
        // Two openings of the .rsc file give the same handle, hence one copy of the data; those of
        // the .vi file have their own. The numbers differ in both cases.
        EXPECT_EQ(name[0] == 't', Handle(first) == Handle(second));
        uint32_t again, type, creator;
        EXPECT_EQ(kErrNone, ROpenFile(At(name), 1, &again, &type, &creator));
        EXPECT_EQ(kType, type);
        EXPECT_EQ(kCreator, creator);
        EXPECT_EQ(kErrNone, RCloseFile(again));
        EXPECT_EQ(kErrNone, RCloseFile(first));
        // Closing one number must not take the data from another that shares them. The third
        // opening joins while only the second is left, and must then outlive it.
        EXPECT_EQ("data", Get(second));
        EXPECT_EQ("error 13", Get(first));
        const uint32_t third = Open(name);
        EXPECT_EQ(kErrNone, RCloseFile(second));
        EXPECT_EQ("data", Get(third));
        EXPECT_EQ(kErrNone, RCloseFile(third));
    }
}

TEST_F(ResourceManagerTest, AChainAsksFileAfterFile) {
    DebugCapture messages;
    const uint32_t empty = InMemory(), full = InMemory();
    RAdd(HandleOf("data"), full, kData, 1, nullptr);
    // The first file lacks the resource and the second number is unknown. The chain drops the
    // unknown one with a warning and goes on to the last.
    const uint32_t files[] = {empty, 12345, full};
    uint32_t chain;
    int32_t has;
    EXPECT_EQ(kErrNone, RChain(&chain, 3, files));
    EXPECT_TRUE(messages.Has(kDWarn, "RChain called with RsrcFile that is not in map."));
    EXPECT_EQ("data", Get(chain));
    EXPECT_EQ("error 15", Get(chain, 2));
    EXPECT_EQ(kErrNone, RHasResource(chain, kData, 1, &has));
    // A chain only searches: it can't be saved, and closing it leaves its files open.
    EXPECT_EQ(kErrWrongFileType, RUpdateFile(chain));
    EXPECT_EQ(kErrNone, RCloseChain(chain));
    EXPECT_EQ("data", Get(full));
    RCloseFile(empty);
    RCloseFile(full);
}

TEST_F(ResourceManagerTest, AFileClosedAsAChainIsWritten) {
    Make("f", "data");
    // Opened for changes. The call that closes chains also takes the number of a single file, and
    // must then write the added resource before it closes.
    const uint32_t file = Open("f", 0);
    EXPECT_EQ(kErrNone, RAdd(HandleOf("more"), file, kData, 2, nullptr));
    EXPECT_EQ(kErrNone, RCloseChain(file));
    const uint32_t again = Open("f");
    EXPECT_EQ("more", Get(again, 2));
    RCloseFile(again);
}

TEST_F(ResourceManagerTest, HandlesStandForTheirResources) {
    Make("f", "data");
    const uint32_t file = Open("f", 0), other = InMemory();
    UHandle data = Handle(file);
    uint32_t size, type, attributes;
    int32_t id;
    ShortText name;
    EXPECT_EQ(kErrNone, RSize(data, &size));
    EXPECT_EQ(4u, size);
    EXPECT_EQ(kErrNone, RGetInfo(data, &id, &type, name));
    EXPECT_EQ(1, id);
    EXPECT_EQ(kData, type);
    EXPECT_EQ("name", name.Str());

    // A refused removal leaves everything as it was.
    EXPECT_EQ(kErrNotInFile, RRemove(data, other));
    EXPECT_EQ(kErrWrongFileType, RRemove(data, 0));
    // While this attribute is set the resource can't be removed. The same handle must still stand
    // for it after the refusal, and clearing the attribute makes the removal possible.
    EXPECT_EQ(kErrNone, RSetAttrs(data, 8));
    EXPECT_EQ(kErrNoPermission, RRemove(data, file));
    EXPECT_EQ(data, Handle(file));
    EXPECT_EQ(kErrNone, RSetAttrs(data, 0));
    EXPECT_EQ(kErrNone, RGetAttrs(data, &attributes));
    EXPECT_EQ(0u, attributes);
    EXPECT_EQ(kErrNone, RRemove(data, file));
    EXPECT_EQ("error 15", Get(file));

    // The removal gave the handle back to the test undisposed, so it can be added once more.
    EXPECT_EQ(kErrNone, RAdd(data, file, kData, 1, nullptr));
    // The data must be on disk before the handle is detached, since the file reads them from there
    // when it is asked again.
    EXPECT_EQ(kErrNone, RUpdateFile(file));
    EXPECT_EQ(kErrNone, RDetach(data));
    EXPECT_EQ(kErrNotInFile, RSize(data, &size));
    // The file has loaded a new handle; the detached one is the test's own and stays good after
    // the file is closed.
    EXPECT_NE(data, Handle(file));
    EXPECT_EQ(kErrNone, RCloseFile(file));
    EXPECT_EQ("data", BytesOf(data));
    DebugCapture messages;
    EXPECT_EQ(kErrNotInFile, RRelease(data));
    EXPECT_TRUE(messages.Has(kDWarnInternal, "Releasing a non-resource"));
    // A pointer to a null pointer looks like a handle but was never allocated as one.
    uint8_t* noHandle = nullptr;
    EXPECT_EQ(kErrBadZone, RAdd(&noHandle, other, kData, 1, nullptr));
    EXPECT_EQ("RAdd of non-DS Handle", messages.Messages().back().text);
    for (const auto& message : messages.Messages()) EXPECT_NE(kDAbort, message.severity) << message.text;
    DSDisposeHandle(data);
    RCloseFile(other);
}

TEST_F(ResourceManagerTest, ReadsTextsAndPaths) {
    const uint32_t file = InMemory();
    // A path is the tag, a length of 8 with the high byte first, and 8 bytes: two for the kind,
    // two for the count 2, then "a" and "b", each behind its length.
    const std::string path = "PTH0\0\0\0\x08\0\0\0\2\1a\1b"s;
    const struct {
        const char* type;
        int32_t id;
        std::string data;
    } resources[] = {
        {"STR ", 1, "\3abc"},
        {"STR ", 2, ""},
        {"STR ", 3, std::string(301, 'x')},
        {"STR#", 1, "\0\2\3one\3two"s},
        {"STR#", 2, "\0\3\3one\4two"s},
        {"LST#", 1, "\0\0\0\2\0\0\0\3one\0\0\0\0\3two"s},
        {"LST#", 2, "\0\0\0\2\0\0\0\3one\0\x7F\xFF\xFF\xFFtwo"s},
        {"PTH#", 1, "\0\0\0\2"s + path + path},
        {"PTH#", 2, "\0\0\0\1PTH1\0\0\0\0"s},
        {"PTH#", 3, "\0\0\0\2PTH2\0\0\0\12abs \0\4\xC3\xBC.v\0\0"s + path},  // letters beyond ASCII
        {"HLPP", 1, path},
    };
    for (const auto& r : resources) {
        uint32_t type;
        std::memcpy(&type, r.type, 4);
        ASSERT_EQ(kErrNone, RAdd(HandleOf(r.data), file, type, r.id, nullptr));
    }
    const auto text = [&](int32_t id) {
        // Starts with old text, so the bare "15" of a failure shows that the text is emptied and
        // not left as it was.
        ShortText out("old");
        const MgErr err = RGetStrResource(file, id, out);
        return std::to_string(err) + out.Str();
    };
    EXPECT_EQ("0abc", text(1));
    EXPECT_EQ("0", text(2));
    // The result has 255 characters, the most a short string can hold. The first byte of the data,
    // an 'x' or 120, doesn't limit it.
    EXPECT_EQ("0" + std::string(255, 'x'), text(3));
    EXPECT_EQ("15", text(4));
    const auto item = [&](int32_t id, int32_t index) {
        ShortText out("old");
        std::string same = "old";
        const MgErr err = RGetIndString(file, out, id, index);
        // Both functions must give the same error and the same text, also when they fail.
        EXPECT_EQ(err, RGetIndStringHandle(file, same, id, index));
        EXPECT_EQ(same, out.Str());
        return std::to_string(err) + same;
    };
    EXPECT_EQ("0one", item(1, 1));
    EXPECT_EQ("0two", item(1, 2));
    // Items count from 1, so 0 is as wrong as 3 in a list of two.
    EXPECT_EQ("15", item(1, 0));
    EXPECT_EQ("15", item(1, 3));
    EXPECT_EQ("15", item(2, 2)) << "longer than the resource";
    const auto longItem = [&](int32_t id, int32_t index) {
        AutoDSHandle<LStrHandle> out;
        const MgErr err = RGetIndLString(file, out.Var(), id, index, FourCC("LST#"));
        return std::to_string(err) + StrOf(out.Get());
    };
    EXPECT_EQ("0two", longItem(1, 2));
    EXPECT_EQ("15(null)", longItem(1, 3));
    // This item claims 0x7FFFFFFF bytes where three follow; the handle must stay null.
    EXPECT_EQ("15(null)", longItem(2, 2));
    const auto pathItem = [&](int32_t id, int32_t index) {
        Path out = nullptr;
        const MgErr err = RGetIndPathResource(file, &out, id, index);
        const std::string shown = std::to_string(err) + (out ? TextOf(*out) : "");
        FDestroyPath(&out);
        return shown;
    };
    EXPECT_EQ("0/a/b", pathItem(1, 2));
    EXPECT_EQ("0/ü.v", pathItem(3, 1));
    // The first path has 10 bytes, written as octal 12, and two zeros that fill it up to 12. The
    // second is found only if these are skipped.
    EXPECT_EQ("0/a/b", pathItem(3, 2));
    DebugCapture messages;
    EXPECT_EQ("15", pathItem(2, 1));
    EXPECT_TRUE(messages.Has(kDWarn, "This doesn't contain a path resource"));
    Path single = nullptr;
    EXPECT_EQ(kErrNone, RGetPathResource(file, FourCC("HLPP"), 1, &single));
    EXPECT_EQ("/a/b", TextOf(*single));
    FDestroyPath(&single);
    RCloseFile(file);
}

TEST_F(ResourceManagerTest, ReadersAndWritersHoldAFile) {
    Make("f", "data");
    const uint8_t* bytes;
    uint32_t size, number;
    UHandle data;
    {
        // The object closes its file at the end of the block, as the unknown number afterwards
        // shows.
        RFReadWrite file;
        EXPECT_EQ(kErrNotFound, file.Close());
        EXPECT_EQ(kErrNone, file.Open(At("f"), 0, nullptr, nullptr));
        EXPECT_EQ(kErrNone, file.AddFromPtr("more", 4, kData, 2, ShortText("More")));
        AutoDSHandle<> copied(HandleOf("copied"));
        // With false the resource gets a copy, so the handle still belongs to the test and is
        // disposed of by its owner.
        EXPECT_EQ(kErrNone, file.AddFromHandle(copied.Get(), false, kData, 3, nullptr));
        number = file.GetRefNum();
        EXPECT_EQ(kErrNone, RUpdateFile(number));
    }
    EXPECT_EQ("error 13", Get(number));
    RFReader file;
    EXPECT_EQ(kErrNone, file.Open(At("f"), 1, nullptr, nullptr));
    EXPECT_EQ(kErrNone, file.GetNamedPtr(kData, ShortText("More"), &bytes, &size));
    // The pointer leads into the file's own data and so is used before the file is closed. The
    // handle from GetHandle is the test's own and lasts longer.
    EXPECT_EQ("more", std::string(reinterpret_cast<const char*>(bytes), size));
    EXPECT_EQ(kErrNone, file.GetHandle(kData, 3, &data));
    EXPECT_EQ(kErrNone, file.Close());
    EXPECT_EQ("copied", BytesOf(data));
    DSDisposeHandle(data);
}

TEST_F(ResourceManagerTest, WhoReadsAFileKeepsItWhenItIsMadeAnew) {
    Make("f", std::string(100000, 'x'));
    const uint32_t reader = Open("f");
    // Replaces the file while it is open. Were the old file cut short in place, the reader could
    // lose the bytes it has yet to load.
    EXPECT_EQ(kErrNone, RCreateFile(At("f"), 1, kCreator, kType, 0640));
    EXPECT_EQ(std::string(100000, 'x'), Get(reader));
    // A new file without resources takes 32 bytes.
    EXPECT_EQ(32u, m_folder.Read("f").size());
    EXPECT_EQ(std::filesystem::perms{0640}, std::filesystem::status(m_folder / "f").permissions());
    EXPECT_EQ(kErrNone, RCloseFile(reader));
}

TEST_F(ResourceManagerTest, AFileThatCannotBeWrittenStaysOpen) {
    SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "needs root";
    Make("disk/f", "data");
    const std::string old = m_folder.Read("disk/f");
    const uint32_t file = Open("disk/f", 0);
    // Far more than the small disk can hold, though adding it succeeds, as nothing is written
    // until the update.
    EXPECT_EQ(kErrNone, RAdd(HandleOf(std::string(100000, 'x')), file, kData, 2, nullptr));
    EXPECT_EQ(kErrDiskFull, RUpdateFile(file));
    // Closing has to write the changes and so fails too. The number stays valid, and the file on
    // disk keeps its old bytes instead of a half-written mix.
    EXPECT_EQ(kErrDiskFull, RCloseFile(file));
    EXPECT_EQ("data", Get(file));
    EXPECT_EQ(old, m_folder.Read("disk/f"));
    uint32_t attributes;
    EXPECT_EQ(kErrNone, RGetFileAttrs(file, &attributes));
    EXPECT_EQ(32u, attributes);
    // Clearing the attributes makes the file count as unchanged, so closing has nothing to write
    // and gives up the added resource.
    EXPECT_EQ(kErrNone, RSetFileAttrs(file, 0));
    EXPECT_EQ(kErrNone, RCloseFile(file)) << "without the changes";
    EXPECT_EQ(old, m_folder.Read("disk/f"));
}

TEST_F(ResourceManagerTest, ABuiltApplicationReadsItsOwnFile) {
    Make("f", "data");
    // The resource file stands behind the 7 bytes of "program", and the last four bytes give that
    // offset, 7, with the high byte first.
    m_folder.Write("app", "program" + m_folder.Read("f") + "\0\0\0\7"s);
    MGSetAppPath((m_folder / "app").c_str());
    uint32_t file;
    EXPECT_EQ(kErrNone, ROpenFileOrApp(nullptr, 1, &file));
    EXPECT_EQ("data", Get(file));
    EXPECT_EQ(kErrNone, RCloseFile(file));
    // The path is global, so it is reset for the tests that follow.
    MGSetAppPath("");
}

TEST_F(ResourceManagerTest, TellsOfFilesThatAreLeftOpen) {
    const uint32_t file = InMemory();
    // Taken before the shutdown, after which the number can no longer be looked up. The pointer
    // deletes the file object that is left open on purpose.
    std::unique_ptr<ResFile> left(FindResFile(file));
    DebugCapture messages;
    EXPECT_EQ(kErrNone, GetResourceManagerService()->Release());
    EXPECT_TRUE(messages.Has(kDWarnInternal, "The Resource Manager is being shut down with open files!"));
    // The fixture's destructor releases the service once more and needs this to match.
    EXPECT_EQ(kErrNone, GetResourceManagerService()->Acquire());
}

// Gives the tests with threads a suite name of their own, by which a test filter can pick them.
class ResourceManagerThreadTest : public ResourceManagerTest {};

TEST_F(ResourceManagerThreadTest, ThreadsShareAFile) {
    Make("texts.rsc", "data");
    std::vector<std::thread> threads;
    for (int32_t t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            // Each thread changes only its own file in memory, but all of them use the manager's
            // common tables and the one shared file.
            const uint32_t own = InMemory();
            for (int32_t i = 0; i < 200; ++i) {
                const uint32_t shared = Open("texts.rsc");
                uint32_t size = 0;
                EXPECT_EQ(kErrNone, RSize(Handle(shared), &size));
                EXPECT_EQ(4u, size);
                EXPECT_EQ(kErrNone, RAdd(HandleOf("own"), own, kData, i, nullptr));
                EXPECT_EQ("own", Get(own, i));
                UHandle data = nullptr;
                // Resource i / 2 is there in every round, as i was just added: round 5 takes out 2
                // and puts the same handle back.
                EXPECT_EQ(kErrNone, RGet(own, kData, i / 2, &data));
                EXPECT_EQ(kErrNone, RRemove(data, own));
                EXPECT_EQ(kErrNone, RAdd(data, own, kData, i / 2, nullptr));
                EXPECT_EQ(kErrNone, RCloseFile(shared));
            }
            EXPECT_EQ(kErrNone, RCloseFile(own)) << t;
        });
    for (std::thread& thread : threads) thread.join();
}

TEST_F(ResourceManagerThreadTest, ThreadsTakeTheSameResource) {
    Make("f", "data");
    const uint32_t file = Open("f");
    std::vector<std::thread> threads;
    for (int32_t t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int32_t i = 0; i < 300; ++i) {
                UHandle data = nullptr;
                // Each call must yield a separate handle, for each thread disposes of the one it
                // got. The reader only borrows the number, which stays open for the next round.
                EXPECT_EQ(kErrNone, RFReader(file).GetHandle(kData, 1, &data));
                EXPECT_EQ("data", BytesOf(data));
                DSDisposeHandle(data);
                ShortText text;
                // A search that fails runs alongside those that load and detach the resource.
                EXPECT_EQ(kErrNotInFile, RGetStrResource(file, 1, text));
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(kErrNone, RCloseFile(file));
}

}  // namespace
