/*
 * Tests that drive the KVS file calls as a caller would, through refnums, paths and handles, and
 * compare error codes and contents. Most tests share a fixture that opens files in a folder of its
 * own, makes a named library call fail on request and counts calls and open files. The usual path
 * is to open, write one number to a channel, close, open again and read the number back. Refnums
 * are the state that matters: a close that succeeds ends one, a close that fails must leave it
 * usable. The last tests do without the fixture and check how the library is found and how file
 * names get their extension.
 */
#include <atomic>
#include <thread>

#include "KvrfFixture.h"
#include "execsupp/TextResults.h"
#include "kvrf/KvsNode.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDAttributes.h"

namespace {

class KvrfFilesTest : public KvrfFixture {
protected:
    // Asks the code under test for the work file it used last and cuts off the file name, so the
    // answer changes with each operation that makes a work folder.
    std::filesystem::path WorkFolder() const {
        return std::filesystem::path(Function<decltype(KvrfWorkFile)>("KvrfWorkFile")()).parent_path();
    }
    // Reads a whole channel. A failed read is recorded with EXPECT, since ASSERT cannot be used in
    // a function that returns a value, and the test then goes on with whatever was read.
    std::vector<double> Numbers(uint32_t file, const std::string& channel) {
        PlainArray<double> read;
        EXPECT_EQ(0, Read(file, GetFloat64ArrayTDR(), read.Var(), {{channel}}));
        return read.Elements();
    }
    // Hands the error back unchecked, so each test decides whether a failure should stop it.
    MgErr WriteNumber(uint32_t file, double number, const std::string& channel) {
        PlainArray<double> written({1}, {number});
        return Write(file, GetFloat64ArrayTDR(), written.Var(), {channel});
    }
};

TEST_F(KvrfFilesTest, NothingIsLostWhenTheDiskIsFull) {
    const uint32_t file = Open("full");
    ASSERT_EQ(0, WriteNumber(file, 7, "a"));
    // The failure holds for one call only: the first close returns 9, the second succeeds. In
    // between, the refnum must still read 7, or the caller would have lost data that never reached
    // the disk.
    Fail("KvsFileClose", 9);
    EXPECT_EQ(9, KVSFileClose(file));
    EXPECT_EQ(std::vector<double>{7}, Numbers(file, "a")) << "still open";
    EXPECT_EQ(0, KVSFileClose(file)) << "once there is room";

    const AutoPath dump(PathRef(folder / "dumped.kvrf", PathRefFormatUnix()));
    uint32_t memory = 0;
    ASSERT_EQ(0, KVSFileOpenInMem(nullptr, 0, &memory));
    ASSERT_EQ(0, WriteNumber(memory, 8, "a"));
    // The same rule for a file in memory, where the dump to disk is what fails. The second close
    // repeats the dump, and opening the dumped file shows that the 8 arrived.
    Fail("KvsFileInMemDumpToDiskA", 9);
    EXPECT_EQ(9, KVSFileCloseInMem(memory, dump, 0));
    EXPECT_EQ(0, KVSFileCloseInMem(memory, dump, 0));
    const uint32_t again = Open("dumped.kvrf", 0);
    EXPECT_EQ(std::vector<double>{8}, Numbers(again, "a"));
    KVSFileClose(again);
}

// Leaves one file of each kind open, on disk, in memory and advanced, so that stopping the service
// has to deal with all three.
TEST_F(KvrfFilesTest, FilesThatAreOpenAtTheEndAreWritten) {
    ASSERT_EQ(0, WriteNumber(Open("left"), 7, "a"));
    uint32_t other = 0, advanced = 0;
    ASSERT_EQ(0, KVSFileOpenInMem(nullptr, 0, &other));
    const AutoPath path(PathRef(folder / "fast", PathRefFormatUnix()));
    ASSERT_EQ(0, KVSAdvFileOpen(path, &advanced, 1, nullptr));
    StopService();
    EXPECT_EQ(0u, OpenFiles());
    // The service has to run again before the file can be opened. This start is balanced by the
    // Release at the end of the test.
    ASSERT_EQ(0, StartService(GetKVSFileAPIService()));
    const uint32_t file = Open("left", 0);
    EXPECT_EQ(std::vector<double>{7}, Numbers(file, "a"));
    GetKVSFileAPIService()->Release();
}

TEST_F(KvrfFilesTest, WhatCannotOpenLeavesNothingOpen) {
    EXPECT_EQ(0u, Open("version", 1, -2510, 2));
    // A count of zero shows that the open was refused before the library was asked.
    EXPECT_EQ(0, Calls("KvsFileOpenExA"));
    EXPECT_EQ(0u, Open("missing", 0, -6205));
    uint32_t refnum = 0;
    EXPECT_EQ(118, KVSFileOpen(AutoPath(FEmptyPath(nullptr)), &refnum, 1, 0, 0, 0, 0));
    EXPECT_EQ(6, KVSFileOpen(AutoPath(FNotAPath(nullptr)), &refnum, 1, 0, 0, 0, 0));
    EXPECT_EQ(0u, OpenFiles());
    // Must come before the first open that succeeds, because it shows that none of the refused
    // opens loaded the library.
    EXPECT_FALSE(IsKVRFLibraryLoaded());
    AutoPath path;
    // An unknown refnum is no error here: the call returns 0 and the path becomes "not a path".
    EXPECT_EQ(0, KVSRefNumToPath(77, path.Var()));
    EXPECT_EQ(PathRef::kNotAPath, PathRef(path).GetRootKind());

    const uint32_t file = Open("a b.kvrf");
    EXPECT_EQ(0, KVSRefNumToPath(file, path.Var()));
    EXPECT_EQ(folder / "a b.kvrf", PathRef(path).ToString(PathRefFormatUnix()));
    uint64_t fileId = 0, object = 0;
    LongText group("g"), channel("c");
    EXPECT_EQ(0, KVSFileRefnumToFileID(file, group.Var(), channel.Var(), &fileId, &object));
    // An id above 32 bits would show up any place that cuts it down to the size of a refnum.
    EXPECT_GT(fileId, 0xFFFFFFFFu);
    EXPECT_NE(kKvsNone, object);
    EXPECT_EQ(0, KVSFileClose(file));
    // After the close the refnum is unknown, and both outputs must be reset rather than keep the
    // ids from the successful call above.
    EXPECT_EQ(-2501, KVSFileRefnumToFileID(file, group.Var(), channel.Var(), &fileId, &object));
    EXPECT_EQ(kKvsNone, fileId);
    EXPECT_EQ(kKvsNone, object);
}

TEST_F(KvrfFilesTest, WorkFilesLieWhereNobodyElseCanPutThem) {
    const uint32_t file = Open("data.kvrf");
    for (const char* name : {"a", "b", "c"}) ASSERT_EQ(0, WriteNumber(file, 1, name));
    ASSERT_EQ(0, KVSFileClose(file));
    const AutoPath path(PathRef(folder / "data.kvrf", PathRefFormatUnix()));
    EXPECT_EQ(0, KVSFileDefragment(path));
    // The folder is named after the operation but must no longer exist: success cleans up after
    // itself.
    const std::filesystem::path first = WorkFolder();
    EXPECT_FALSE(first.empty());
    EXPECT_FALSE(std::filesystem::exists(first));
    LongText group("group"), none, one("a");
    EXPECT_EQ(0, KVSFileDeleteData(path, &types, group.Var(), one.Var(), Index(GetStringTDR()), 0, nullptr, 0));
    EXPECT_EQ(-2532, KVSFileDeleteData(path, &types, none.Var(), one.Var(), Index(GetStringTDR()), 0, nullptr, 0));
    // Each operation gets a new folder, so no name can be foreseen from the one before.
    EXPECT_NE(first, WorkFolder());
    EXPECT_FALSE(std::filesystem::exists(WorkFolder()));
    // When defragmenting fails, the work folder stays, open to its owner alone. The test therefore
    // has to remove it itself.
    Fail("KvsFileDefragmentA", -9);
    EXPECT_EQ(-9, KVSFileDefragment(path));
    ASSERT_TRUE(std::filesystem::exists(WorkFolder())) << "it may hold the only copy";
    EXPECT_EQ(std::filesystem::perms::owner_all, std::filesystem::status(WorkFolder()).permissions());
    std::filesystem::remove_all(WorkFolder());

    const uint32_t again = Open("data.kvrf", 0);
    UHandle groups = nullptr, names = nullptr;
    TextArray allGroups({0}), all({0, 0});
    // The handle value 0xFFFFFFFF is a marker, not a string, and must not be dereferenced. It asks
    // for the contents of every group.
    EXPECT_EQ(
        0, KVSFileListContents(again, reinterpret_cast<LStrHandle>(uintptr_t{0xFFFFFFFF}), allGroups.Var(), all.Var()));
    EXPECT_EQ(std::vector<std::string>{"group"}, allGroups.Texts());
    // Two rows of three, written one after the other: groups first, then channels. The first
    // column is the group itself with an empty channel name, then come b and c; a was deleted
    // above.
    EXPECT_EQ((std::vector<std::string>{"group", "group", "group", "", "b", "c"}), all.Texts());
    const LongText other("other");
    EXPECT_EQ(-2532, KVSFileListContents(again, other.Get(), &groups, &names));
    EXPECT_EQ(nullptr, names);
    KVSFileClose(again);
}

TEST_F(KvrfFilesTest, PropertiesOfAllKinds) {
    const uint32_t file = Open("properties");
    PlainArray<int16_t> values({10}, std::vector<int16_t>(10, 3));
    ASSERT_EQ(0, Write(file, GetInt16ArrayTDR(), values.Var(), {"c"}));
    LongText group("group"), channel("c"), none;
    // Sets a property on the one channel and returns the error, so that refusals can be tested as
    // well.
    const auto set = [&](const std::string& name, const TDImpPtr& type, const void* value) {
        LongText text(name);
        return KVSFileSetProperties(file, group.Var(), channel.Var(), nullptr, nullptr, text.Var(),
                                    const_cast<void*>(value), &types, Index(type), Index(GetStringTDR()));
    };
    // Starts as neither 0 nor 1, so that an answer can be told from a flag nobody wrote.
    uint8_t found = 7;
    // The channel is a parameter, unlike in set, because some properties are found only when the
    // channel name is empty.
    const auto get = [&](const std::string& name, const TDImpPtr& type, void* value, LStrHandle* of) {
        LongText text(name);
        return KVSFileGetProperties(file, group.Var(), of, &found, value, text.Var(), &types, Index(type));
    };
    const double gain = 2.5;
    // One second plus 2^63 / 2^64 of a second, which is 1.5 and has an exact double.
    const ATime128 start{uint64_t{1} << 63, 1};
    const uint8_t yes = 1;
    // The length is given because a plain literal would end at the NUL.
    LongText frequency("f"), withNul(std::string("a\0b", 3));
    const TDImpPtr amperes = MakeNumericTD(kTCFloat64);
    const TDUnitsImpPtr units = amperes.GetUnits();
    units->SetUnit(5, 1);
    ASSERT_EQ(0, amperes.SetUnits(units));
    EXPECT_EQ(0, set("gain", GetFloat64TDR(), &gain));
    EXPECT_EQ(0, set("limit", amperes, &gain));
    EXPECT_EQ(0, set("wf_start_time", GetTimestampTDR(), &start));
    EXPECT_EQ(0, set("ZD_ExpXDimension", GetStringTDR(), frequency.Var()));
    EXPECT_EQ(0, set("ZD_ExpIsRelativeTime", GetBooleanTDR(), &yes));
    // Three refusals: a name that may not be set, a type that cannot be stored and a text with a
    // NUL inside. None of them may leave a trace in the full list further down.
    EXPECT_EQ(-2526, set("ZD_DataType", GetFloat64TDR(), &gain));
    EXPECT_EQ(-2513, set("array", GetEmptyClusterTDR(), &gain));
    EXPECT_EQ(124, set("text", GetStringTDR(), withNul.Var()));

    double number = 0;
    int32_t whole = 0;
    EXPECT_EQ(0, get("gain", GetFloat64TDR(), &number, channel.Var()));
    EXPECT_EQ(2.5, number);
    // Both properties hold 2.5, so without this reset a get that wrote nothing would pass.
    number = 0;
    EXPECT_EQ(0, get("limit", amperes, &number, channel.Var()));
    EXPECT_EQ(2.5, number) << "what has a unit comes back";
    EXPECT_EQ(1, found);
    EXPECT_EQ(0, get("wf_start_offset", GetFloat64TDR(), &number, channel.Var()));
    EXPECT_EQ(1.5, number) << "where the axis is not time, the start is a number";
    EXPECT_EQ(0, get("ZD_ChannelLength", GetInt32TDR(), &whole, channel.Var()));
    EXPECT_EQ(10, whole);
    EXPECT_EQ(1, found);
    LongText text;
    EXPECT_EQ(0, get("wf_xunit_string", GetStringTDR(), text.Var(), channel.Var()));
    EXPECT_EQ("Hz", text.Str());
    // Asking for a number as a string is not an error: found becomes 0 and the "Hz" left in the
    // text is cleared.
    EXPECT_EQ(0, get("gain", GetStringTDR(), text.Var(), channel.Var()));
    EXPECT_EQ(0, found);
    EXPECT_EQ("", TextOf(text.Get()));
    EXPECT_EQ(0, get("ZD_DiskCacheSize", GetInt32TDR(), &whole, channel.Var()));
    EXPECT_EQ(0, found);
    EXPECT_EQ(0, get("ZD_DiskCacheSize", GetInt32TDR(), &whole, none.Var()));
    EXPECT_EQ(1, found);
    LongText nowhere("nowhere");
    // A missing channel is an error, whereas a missing property only sets found to 0.
    EXPECT_EQ(-2507, get("gain", GetFloat64TDR(), &number, nowhere.Var()));

    // All of them, with the two that every channel has.
    const TDImpPtr variants = MakeArrayTD(1, GetVariantTDR());
    // An empty property name asks for all properties. Names and values come back as two arrays
    // with matching indexes.
    Value all(variants);
    TextArray names({0});
    ASSERT_EQ(0, KVSFileGetProperties(file, group.Var(), channel.Var(), names.Var(), all.Data(), none.Var(), &types,
                                      Index(variants)));
    // Order counts in this comparison. Five names were set, two exist on every channel, and four
    // wf_ names were derived from the ones set, which makes eleven.
    const std::vector<std::string> expected = {
        "ZD_ChannelLength", "ZD_DataType",          "gain",        "limit",
        "wf_start_time",    "ZD_ExpXDimension",     "wf_xname",    "wf_xunit_string",
        "wf_start_offset",  "ZD_ExpIsRelativeTime", "wf_time_pref"};
    EXPECT_EQ(expected, names.Texts());
    // Element 2 belongs to "gain", the third of the names.
    auto* const elements = reinterpret_cast<QxVariant**>(ArrayElts(variants, *static_cast<UHandle*>(all.Data())));
    EXPECT_EQ(0, elements[2]->GetContents(&number, GetFloat64TDR()));
    EXPECT_EQ(2.5, number);

    // Differs from every result expected below, so a call that leaves it alone is noticed.
    int32_t type = 9;
    LongText length("ZD_ChannelLength"), gainName("gain");
    EXPECT_EQ(0, KVSFileReturnPropertyDataType(&file, group.Get(), channel.Get(), gainName.Var(), &type));
    EXPECT_EQ(10, type);
    EXPECT_EQ(0, KVSFileReturnPropertyDataType(&file, group.Get(), channel.Get(), length.Var(), &type));
    EXPECT_EQ(8, type);
    EXPECT_EQ(0, KVSFileReturnPropertyDataType(&file, group.Get(), nullptr, length.Var(), &type));
    EXPECT_EQ(0, type);

    // The numbers 1 to 9 are all different, so two swapped arguments would change the text.
    EXPECT_EQ(0, KVSScaleCreateRTD(1, 2, &file, group.Var(), channel.Var(), 3, 4, 5, 6, 7, 8, 9));
    EXPECT_EQ(0, get("ZD_Scale[0]", GetStringTDR(), text.Var(), channel.Var()));
    EXPECT_EQ("rtd 1 2 3 4 5 6 7 8 9", text.Str());
    KVSFileClose(file);
}

TEST_F(KvrfFilesTest, BytesOfAFileInMemoryMakeAnother) {
    uint32_t file = 0, copy = 0;
    ASSERT_EQ(0, KVSFileOpenInMem(nullptr, 0, &file));
    ASSERT_EQ(0, WriteNumber(file, 4, "a"));
    // The close for files on disk refuses a file in memory and leaves it open, as the reads below
    // rely on.
    EXPECT_EQ(-68020, KVSFileClose(file));
    PlainArray<uint8_t> all, part;
    ASSERT_EQ(0, KVSFileInMemReadBytes(file, all.Var(), nullptr, nullptr));
    // The offset plus 2^30 lies far past the end, so the count is cut to what is there. An offset
    // equal to the size gives an empty array, a negative one error 1.
    const int64_t offset = 10, much = 1 << 30, negative = -1, size = all.Sizes()[0];
    EXPECT_EQ(0, KVSFileInMemReadBytes(file, part.Var(), &offset, &much));
    EXPECT_EQ(std::vector<uint8_t>(all.Elts() + 10, all.Elts() + size), part.Elements());
    EXPECT_EQ(0, KVSFileInMemReadBytes(file, part.Var(), &size, nullptr));
    EXPECT_TRUE(part.Elements().empty());
    EXPECT_EQ(1, KVSFileInMemReadBytes(file, part.Var(), &negative, nullptr));
    EXPECT_EQ(0, KVSFileCloseInMem(file, nullptr, 0));

    // The first file is already closed, so the copy can only come from the bytes.
    ASSERT_EQ(0, KVSFileOpenInMemTyped(all.Var(), 0, &types, Index(GetUInt8ArrayTDR()), &copy));
    EXPECT_EQ(std::vector<double>{4}, Numbers(copy, "a"));
    EXPECT_EQ(0, KVSFileCloseInMem(copy, nullptr, 0));
    const uint32_t onDisk = Open("disk");
    EXPECT_EQ(-68019, KVSFileCloseInMem(onDisk, nullptr, 0));
    EXPECT_EQ(0, KVSFileClose(onDisk));
}

TEST_F(KvrfFilesTest, AdvancedFilesHoldRawNumbersOnly) {
    const AutoPath path(PathRef(folder / "fast", PathRefFormatUnix()));
    uint32_t file = 0;
    ASSERT_EQ(0, KVSAdvFileOpen(path, &file, 1, nullptr));
    TextArray names({2}, {"a", "b"});
    const LongText group("g"), b("b");
    const int32_t strings = Index(MakeArrayTD(1, GetStringTDR())), doubles = Index(GetFloat64ArrayTDR());
    EXPECT_EQ(0, KVSAdvSetChannelInfo(file, group.Get(), names.Var(), strings, &types, Index(GetFloat64TDR()), 2, 1));
    // The same channels cannot be described twice.
    EXPECT_EQ(-2529,
              KVSAdvSetChannelInfo(file, group.Get(), names.Var(), strings, &types, Index(GetFloat64TDR()), 2, 1));
    PlainArray<double> written({4}, {1, 2, 3, 4}), read;
    EXPECT_EQ(0, KVSAdvWrite(file, written.Var(), &types, doubles));
    // An array of strings holds handles, which mean nothing outside this process, so writing and
    // reading both refuse it.
    EXPECT_EQ(-2514, KVSAdvWrite(file, names.Var(), &types, strings));
    const int64_t position = 1, two = 2, negative = -2;
    // Position 1 skips the value 1. Reading two gives 2 and 3 without reaching the end; reading
    // without a count gives the remaining 4 and sets the end flag.
    EXPECT_EQ(0, KVSAdvSetNextFilePosA(file, &position, 0, b.Get(), group.Get()));
    uint8_t end = 7;
    EXPECT_EQ(0, KVSAdvRead(file, read.Var(), &types, doubles, &end, &two));
    EXPECT_EQ((std::vector<double>{2, 3}), read.Elements());
    EXPECT_EQ(0, end);
    EXPECT_EQ(0, KVSAdvRead(file, read.Var(), &types, doubles, &end, nullptr));
    EXPECT_EQ(std::vector<double>{4}, read.Elements());
    EXPECT_EQ(1, end);
    EXPECT_EQ(1, KVSAdvRead(file, read.Var(), &types, doubles, &end, &negative));
    EXPECT_EQ(-2514, KVSAdvRead(file, names.Var(), &types, strings, &end, nullptr)) << "no handles out of files";
    EXPECT_EQ(-2545, KVSAdvCheckAsync(file));
    // Each kind of file has its own close. A refusal leaves the file open, so the right close
    // still succeeds afterwards.
    EXPECT_EQ(-68004, KVSFileClose(file));
    EXPECT_EQ(0, KVSAdvFileClose(file, nullptr, 0));
    const uint32_t standard = Open("slow");
    EXPECT_EQ(-68001, KVSAdvFileClose(standard, nullptr, 0));
    KVSFileClose(standard);
}

// The same fixture under a second suite name, so that the tests with threads can be selected by
// filter.
class KvrfThreadTest : public KvrfFilesTest {};

TEST_F(KvrfThreadTest, ClosedFilesAreNotMistakenForOthers) {
    // Ids are used again at once: who waits for a file that is being closed must not get the next one.
    const int32_t strings = Index(MakeArrayTD(1, GetStringTDR())), doubles = Index(GetFloat64ArrayTDR());
    // Only the main thread stores here. Readers take a copy, which may be stale by the time they
    // use it.
    std::atomic<uint32_t> current{Open("file0")};
    std::atomic<bool> done{false};
    std::atomic<int> reads{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; i++) {
        threads.emplace_back([&] {
            while (!done) {
                const uint32_t file = current;
                AutoPath path;
                // The result is not checked, since the file may be closed at any moment. The call
                // just adds another user of the refnum.
                KVSRefNumToPath(file, path.Var());
                PlainArray<double> read;
                LongText group("group"), name("n");
                const MgErr err = KVSFileRead(file, read.Var(), &types, doubles, group.Var(), nullptr, nullptr, nullptr,
                                              strings, 0, nullptr, nullptr, nullptr, 0);
                // The file was closed after the refnum was copied, which is expected. Any other
                // error is a failure.
                if (err == -2501) continue;
                EXPECT_EQ(0, err);
                // The number in the file is its refnum.
                for (const double number : read.Elements()) EXPECT_EQ(file, number);
                reads++;
            }
        });
    }
    // Runs at least 200 rounds and goes on until the readers have managed 50 reads, but stops
    // before round 20000 so that starved readers cannot hang the test.
    for (int i = 1; i <= 200 || (reads < 50 && i < 20000); i++) {
        const uint32_t file = current;
        PlainArray<double> number({1}, {static_cast<double>(file)});
        LongText group("group");
        EXPECT_EQ(0, KVSFileWrite(file, number.Var(), &types, doubles, nullptr, nullptr, strings, group.Var(), 0));
        EXPECT_EQ(0, KVSFileClose(file));
        // Three names take turns, so files are opened anew over old ones. Numbers written under an
        // earlier refnum must not survive, or the readers' comparison would fail.
        current = Open("file" + std::to_string(i % 3), 2);
    }
    done = true;
    // The readers must have ended before the last file is closed and the open files are counted.
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(0, KVSFileClose(current));
    EXPECT_EQ(0u, OpenFiles());
}

TEST_F(KvrfThreadTest, AFileThatIsBeingClosedIsNoOther) {
    // Static because the hook is a lambda without captures and can reach nothing local.
    static uint32_t closing, next;
    static MgErr err;
    static Path path;
    closing = Open("closing");
    const AutoPath other(PathRef(folder / "next", PathRefFormatUnix()));
    path = other;
    // The hook runs while the first file is being closed. It opens a second file and then flushes
    // the old refnum from another thread; the join makes sure that both results are there when the
    // close returns.
    Function<decltype(KvrfWhenClosed)>("KvrfWhenClosed")([] {
        std::thread([] {
            EXPECT_EQ(0, KVSFileOpen(path, &next, 1, 0, 0, 0, 0));  // gets the id
            err = KVSFileFlush(closing);
        }).join();
    });
    EXPECT_EQ(0, KVSFileClose(closing));
    // The flush must fail as for an unknown refnum and not reach the file opened meanwhile.
    EXPECT_EQ(-2501, err);
    EXPECT_EQ(0, KVSFileClose(next));
}

// Opening reports that the library is missing, but closing an unknown refnum still gives the usual
// -2501.
TEST(KvrfLibraryTest, WithoutTheLibraryNodesSaySo) {
    ASSERT_EQ(0, StartService(GetKVSFileAPIService()));
    uint32_t refnum = 0;
    const AutoPath path(PathRef("/tmp/none.kvrf", PathRefFormatUnix()));
    EXPECT_EQ(-2519, KVSFileOpen(path, &refnum, 1, 0, 0, 0, 0));
    EXPECT_EQ(-2501, KVSFileClose(7));
    GetKVSFileAPIService()->Release();
}

TEST(KvrfLibraryTest, FoldersWithADotCountFromTheProgram) {
    // The running program serves as the file to look for, since it surely exists and its folder is
    // known.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string name = std::filesystem::path(program).filename(),
                      folder = std::filesystem::path(program).parent_path();
    EXPECT_EQ(program, FindLibraryInPathList(("/nowhere:.:/" + folder).c_str(), name.c_str()));
    // The leading dot is replaced by the program's folder and the rest is kept unsimplified: for
    // /x/bin/t, "./../bin" gives "/x/bin/../bin/t".
    EXPECT_EQ(
        folder + "/../" + std::filesystem::path(folder).filename().string() + "/" + name,
        FindLibraryInPathList(("./../" + std::filesystem::path(folder).filename().string()).c_str(), name.c_str()));
    // Empty entries do not stand for the program's folder, where the name would have been found.
    EXPECT_EQ("", FindLibraryInPathList("/nowhere::", name.c_str()));
    EXPECT_EQ("", FindLibraryInPathList(nullptr, name.c_str()));
}

TEST(KvrfPathTest, NamesGetTheExtensionOfTheLibrary) {
    // A dot in a folder name is no extension, a trailing dot is not doubled, and a foreign
    // extension is kept with the new one added. Case does not matter, and index files keep their
    // name.
    const char* const cases[][2] = {
        {"results", "results.kvrf"}, {"a.b/results", "a.b/results.kvrf"}, {"x.", "x.kvrf"}, {"x.txt", "x.txt.kvrf"},
        {"X.KVRF", "X.KVRF"},        {"x.kvrf_index", "x.kvrf_index"}};
    for (const auto& [path, expected] : cases) {
        std::string text = path;
        NormaliseKVRFPath(&text);
        EXPECT_EQ(expected, text);
    }
}

}  // namespace
