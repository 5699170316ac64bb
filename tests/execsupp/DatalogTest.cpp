/*
 * Writes logs of typed records and reads them back, both through the calls and by looking at the
 * bytes of the file. A log starts with 16 big-endian bytes: tag, format, number of records and the
 * offset of the index root, followed by the type. Records of one size lie one after the other,
 * while others are found through a tree of blocks with 128 offsets each. Further tests let
 * refnums, threads and processes share a log, and cut, damage or convert one, or let the disk run
 * full. Most work on the file "log" in the fixture's folder.
 */
#include "execsupp/Datalog.h"

#include <sys/resource.h>

#include <barrier>
#include <csignal>
#include <thread>

#include "DebugCapture.h"
#include "DiskWatch.h"
#include "execsupp/Files.h"
#include "mgcore/Endianizer.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/Slices.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDExtData.h"

using namespace std::string_literals;

namespace {

class Datalog : public FileRoutines {
protected:
    MgErr OpenLog(const char* type, uint16_t operation, uint16_t access, MagicCookie* refnum) {
        return RTFPOpen(At("log"), operation, access, kDenyNeither, &m_map, Type(type), refnum, 0, nullptr);
    }
    uint32_t LogType(const char* type) { return AddType(m_map, MakeDataLogRefnumTD(TypeFromText(type))); }
    static std::vector<std::string> Names(size_t first, size_t count) {
        std::vector<std::string> names;
        for (size_t i = first; i < first + count; i++) names.push_back("record " + std::to_string(i));
        return names;
    }
    // The 1 at the end says that the data is an array whose elements are the records, so several
    // are added by one call. With 0, as elsewhere, the data is a single record, even when that
    // record is an array itself.
    MgErr Append(MagicCookie refnum, const std::vector<std::string>& texts) {
        TextArray records({static_cast<int32_t>(texts.size())}, texts);
        return FPWriteDatalog(refnum, &m_map, LogType("string"), Type("array string"), records.Var(), 1);
    }
    // The record that comes next, or the error.
    std::string Next(MagicCookie refnum) {
        // An error is returned as its number in text. That is why the tests expect "4" where a log
        // has ended, and why they use no record with such a text.
        Value text(GetStringTDR());
        const MgErr err = FPReadDatalog(refnum, nullptr, text.Data(), &m_map, m_string, -1, m_log, 0, nullptr);
        return err ? std::to_string(err) : StrOf(text.As<LStrHandle>());
    }
    // Mode 0 counts from the start, 1 from the end and 2 from where the refnum stands. `position`
    // is input and output: it holds the record number reached afterwards, so it must be set anew
    // before each call.
    MgErr Seek(MagicCookie refnum, uint16_t mode, int64_t* position) {
        return FPSeek(refnum, &m_map, m_log, mode, nullptr, position, 0);
    }
    const uint32_t m_string = Type("string"), m_log = LogType("string");
    // Reads the file from disk each time, so it shows what was written up to now. Offset 4 is the
    // format, 8 the number of records and 12 the root of the index.
    uint32_t Word(size_t offset) const { return GetSwappingEndianizer()->Get32(m_folder.Read("log").data() + offset); }
};

TEST_F(Datalog, RecordsOfOneSizeFollowEachOther) {
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("cluster { i16, u8 }", kFileCreate, kOpenReadWrite, &refnum));
    const struct {
        int16_t number;
        uint8_t byte;
    } records[] = {{1, 2}, {3, 4}};
    const uint32_t log = LogType("cluster { i16, u8 }"), type = Type("cluster { i16, u8 }");
    for (const auto& record : records) EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, log, type, &record, 0));
    int64_t count = 0;
    EXPECT_EQ(0, FPEOF(refnum, &m_map, log, 0, 0, nullptr, &count));
    EXPECT_EQ(2, count);
    EXPECT_EQ(0, RTFPClose(refnum));
    const std::string file = m_folder.Read("log");
    // The count is 2 and the root is 0, as records of one size need no index: their place follows
    // from their number.
    EXPECT_EQ("DTLG\x08\x00\x80\x05\0\0\0\2\0\0\0\0"s, file.substr(0, 16));
    // A record takes three bytes in the file, an i16 and a u8 without the padding that the struct
    // has in memory. Two of them make the last six bytes.
    EXPECT_EQ("\0\1\2\0\3\4"s, file.substr(file.size() - 6));

    EXPECT_EQ(71, OpenLog("string", kFileOpen, kOpenReadWrite, &refnum));
    EXPECT_EQ(0, refnum);
    EXPECT_EQ(0, OpenLog("cluster { i16, u8 }", kFileOpen, kOpenReadOnly, &refnum));
    const int32_t all = -1;
    Value array(TypeFromText("array cluster { i16, u8 }"));
    EXPECT_EQ(0,
              FPReadDatalog(refnum, &all, array.Data(), &m_map, Type("array cluster { i16, u8 }"), 0, log, 0, nullptr));
    EXPECT_EQ("\0\0\0\2\0\1\2\0\3\4"s, Saved(array.Type(), array.Data()));
    EXPECT_EQ(0, RTFPClose(refnum));
}

TEST_F(Datalog, RecordsThatAreArraysComeInAClusterEach) {
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("array u8", kFileCreate, kOpenReadWrite, &refnum));
    const uint32_t log = LogType("array u8");
    for (const std::string& bytes : {"ab"s, "c"s})
        EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, log, Type("array u8"), LongText(bytes).Var(), 0));
    const int32_t all = -1;
    // An array cannot have arrays as elements, so each record arrives wrapped in a cluster. Asking
    // for i32 instead of u8 must fail with 1 and leave an empty array. Both rounds seek back to
    // the start first, as the position is at the end after writing.
    for (const char* const wanted : {"array cluster { array u8 }", "array cluster { array i32 }"}) {
        int64_t start = 0;
        EXPECT_EQ(0, FPSeek(refnum, &m_map, log, 0, nullptr, &start, 0));
        Value records(TypeFromText(wanted));
        const bool fits = records.Type().IsSame(TypeFromText("array cluster { array u8 }"));
        const DebugCapture messages;
        EXPECT_EQ(fits ? 0 : 1, FPReadDatalog(refnum, &all, records.Data(), &m_map, Type(wanted), 0, log, 0, nullptr));
        EXPECT_EQ(fits ? "\0\0\0\2\0\0\0\2ab\0\0\0\1c"s : "\0\0\0\0"s, Saved(records.Type(), records.Data()));
    }
    EXPECT_EQ(0, RTFPClose(refnum));
}

TEST_F(Datalog, PartsOfTextsAreWritten) {
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &refnum));
    char text[] = "one record";
    // Three characters from offset 4 of "one record", which is "rec". The slice points into the
    // text, and the log gets just that part.
    const SubStringRec part = {reinterpret_cast<uint8_t*>(text) + 4, 3, 1};
    EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, m_log, AddType(m_map, GetSliceTDR(GetStringTDR())), &part, 0));
    int64_t start = 0;
    EXPECT_EQ(0, Seek(refnum, 0, &start));
    EXPECT_EQ("rec", Next(refnum));
    EXPECT_EQ(0, RTFPClose(refnum));
}

TEST_F(Datalog, TheIndexFindsRecordsOfAnySize) {
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &refnum));
    EXPECT_EQ("4", Next(refnum));
    EXPECT_EQ(0, Append(refnum, Names(0, 1)));
    const uint32_t first = Word(12);
    // The first record brings the first index block, to which the header points. Its 512 bytes
    // hold 128 offsets of four bytes.
    EXPECT_EQ(first + 512, Word(first));  // the block, then its record
    EXPECT_EQ(0, Append(refnum, Names(1, 127)));
    EXPECT_EQ(first, Word(12));
    EXPECT_EQ(0, Append(refnum, Names(128, 1)));
    // The first block is full after 128 records, so record 128 needs a second one and a new root
    // above both. The old block becomes entry 0 of that root, and entry 1 is the new block, which
    // follows the root directly.
    const uint32_t root = Word(12);
    EXPECT_EQ(first, Word(root));
    EXPECT_EQ(root + 512, Word(root + 4));
    // Two levels reach 128 * 128 = 16384 records. With 17129 the tree needs a third, and the cases
    // below look at both sides of each border: 127 and 128, 16383 and 16384.
    EXPECT_EQ(0, Append(refnum, Names(129, 17000)));
    const struct {
        int64_t offset;
        uint16_t mode;
        MgErr expected;
        std::string record;
    } cases[] = {
        {0, 0, 0, "record 0"},
        {127, 0, 0, "record 127"},
        {128, 0, 0, "record 128"},
        {0, 2, 0, "record 129"},
        {16383, 0, 0, "record 16383"},
        {16384, 0, 0, "record 16384"},
        {-1, 1, 0, "record 17128"},
        {0, 1, 0, "4"},
        {1, 1, 4, "4"},
        {-5, 0, 4, "record 0"},
    };
    // The order of the cases matters, as each starts where the one before stopped: mode 2 with
    // offset 0 finds record 129 because 128 has just been read. A seek outside the log gives error
    // 4 and stops at the nearer end, so 1 behind the end is followed by "4" and -5 by record 0.
    for (const auto& c : cases) {
        int64_t position = c.offset;
        EXPECT_EQ(c.expected, Seek(refnum, c.mode, &position)) << c.offset;
        EXPECT_EQ(c.record, Next(refnum)) << c.offset;
    }

    const int32_t offset = -3;
    int64_t position = 0;
    // The offset may also come as an int32_t by pointer. Three before the end of 17129 records is
    // 17126, which is returned in `position`.
    EXPECT_EQ(0, FPSeek(refnum, &m_map, m_log, 1, &offset, &position, 0));
    EXPECT_EQ(17126, position);
    EXPECT_EQ("record 17126", Next(refnum));

    position = 100;
    EXPECT_EQ(0, Seek(refnum, 0, &position));
    const int32_t count = 300;
    Value records(TypeFromText("array string"));
    EXPECT_EQ(0, FPReadDatalog(refnum, &count, records.Data(), &m_map, Type("array string"), 0, LogType("string"), 0,
                               nullptr));
    // `read` borrows the handle that belongs to `records` in order to compare the texts. It has to
    // let go of it by Take, or both would dispose of the same handle.
    TextArray read({0});
    *read.Var() = records.As<UHandle>();
    EXPECT_EQ(Names(100, 300), read.Texts());
    read.Take();
    EXPECT_EQ("record 400", Next(refnum));
    EXPECT_EQ(0, RTFPClose(refnum));
}

TEST_F(Datalog, TwoRefnumsShareALog) {
    MagicCookie first, second, reader;
    EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &first));
    EXPECT_EQ(0, OpenLog("string", kFileOpen, kOpenReadWrite, &second));
    EXPECT_EQ(0, OpenLog("string", kFileOpen, kOpenReadOnly, &reader));
    // Having met the end must not stick: the same refnum finds the records that the two others add
    // later.
    EXPECT_EQ("4", Next(reader));
    for (int i = 0; i < 10; i++) {
        EXPECT_EQ(0, Append(first, {"a" + std::to_string(i)}));
        // The second refnum knows nothing of the write before, so its record lands behind that one
        // only if the end is looked up anew for each write.
        EXPECT_EQ(0, Append(second, {"b" + std::to_string(i)}));
    }
    for (int i = 0; i < 10; i++) {
        EXPECT_EQ("a" + std::to_string(i), Next(reader));
        EXPECT_EQ("b" + std::to_string(i), Next(reader));
    }
    for (const MagicCookie refnum : {first, second, reader}) EXPECT_EQ(0, RTFPClose(refnum));
}

TEST_F(Datalog, WhoHasALogOpenGoesOnWhenItIsWrittenAnewOrIsTold) {
    for (const bool hasTwoNames : {false, true}) {  // such a file keeps its place
        MagicCookie first, second;
        EXPECT_EQ(0, OpenLog("string", kFileReplaceOrCreate, kOpenReadWrite, &first));
        // With a second name the file is rewritten where it lies, and the other refnum can go on.
        // With one name the log is replaced by a new file; the other refnum then still has the
        // former one, and its write must fail with 7 instead of being lost.
        if (hasTwoNames) std::filesystem::create_hard_link(m_folder / "log", m_folder / "same");
        EXPECT_EQ(0, OpenLog("string", kFileOpen, kOpenReadWrite, &second));
        EXPECT_EQ(0, Append(second, Names(0, 3)));
        // Takes away records 0 and 2 and keeps "record 1", which becomes the first.
        const uint8_t marks[] = {1, 0, 1};
        EXPECT_EQ(0, RemoveDatalogRecords(first, marks, 3));
        EXPECT_EQ(hasTwoNames ? 0 : 7, Append(second, {"later"}));
        EXPECT_EQ("record 1", Next(first));
        EXPECT_EQ(hasTwoNames ? "later" : "4", Next(first));
        for (const MagicCookie refnum : {first, second}) EXPECT_EQ(0, RTFPClose(refnum));
    }
}

TEST_F(Datalog, TwoProcessesShareALog) {
    constexpr int kEach = 300;
    for (const bool isRemote : {false, true}) {
        const RemoteDisk disk(isRemote);
        MagicCookie refnum;
        EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &refnum));
        EXPECT_EQ(0, RTFPClose(refnum));
        const auto write = [&](const char* text) {
            MgErr err = OpenLog("string", kFileOpen, kOpenReadWrite, &refnum);
            for (int i = 0; i < kEach && !err; i++) err = Append(refnum, {text});
            return err ? err : RTFPClose(refnum);
        };
        const pid_t child = fork();
        // Each process opens the log itself after the fork, so they share the file but no refnum.
        // The child leaves by _exit, since a normal return would run the rest of the tests and the
        // clean-up of the folder a second time.
        if (!child) _exit(write("theirs") != 0);
        EXPECT_EQ(0, write("ours"));
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(0, status);
        EXPECT_EQ(0, OpenLog("string", kFileOpen, kOpenReadOnly, &refnum));
        int counts[2] = {};
        // Whatever is not "theirs" counts as ours, errors included. The two equal counts therefore
        // need the "4" that follows, which shows that the log holds exactly 600 records.
        for (int i = 0; i < 2 * kEach; i++) counts[Next(refnum) == "theirs"]++;
        EXPECT_EQ(kEach, counts[0]);
        EXPECT_EQ(kEach, counts[1]);
        EXPECT_EQ("4", Next(refnum));
        EXPECT_EQ(0, RTFPClose(refnum));
        std::filesystem::remove(m_folder / "log");
    }
}

TEST_F(Datalog, NoRecordIsLostWhileAnotherProcessWritesTheLogAnew) {
    constexpr int kRecords = 300;
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &refnum));
    std::filesystem::create_hard_link(m_folder / "log", m_folder / "same");  // so it keeps its place
    const pid_t child = fork();
    if (!child) {
        MagicCookie own;
        MgErr err = OpenLog("string", kFileOpen, kOpenReadWrite, &own);
        // With no marks nothing is removed, but the whole log is written anew, 40 times while the
        // parent appends. A record that the parent adds during such a rewrite must be part of its
        // result.
        for (int i = 0; i < 40 && !err; i++) err = RemoveDatalogRecords(own, nullptr, 0);
        _exit(err);
    }
    for (int i = 0; i < kRecords; i++) EXPECT_EQ(0, Append(refnum, Names(i, 1)));
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
    EXPECT_EQ(0, RTFPClose(refnum));
    EXPECT_EQ(0, OpenLog("string", kFileOpen, kOpenReadOnly, &refnum));
    for (int i = 0; i < kRecords; i++) ASSERT_EQ("record " + std::to_string(i), Next(refnum));
    EXPECT_EQ("4", Next(refnum));
    EXPECT_EQ(0, RTFPClose(refnum));
}

using DatalogThread = Datalog;
// The alias gives the tests with threads a suite name of their own while they use the same
// fixture. Texts go through the index and numbers don't, so both ways to find the place of a new
// record are raced by three refnums with 200 records each.
TEST_F(DatalogThread, NoRecordTakesThePlaceOfAnother) {
    constexpr int kEach = 200;
    for (const char* type : {"string", "i32"}) {
        MagicCookie refnums[3];
        EXPECT_EQ(0, OpenLog(type, kFileReplaceOrCreate, kOpenReadWrite, &refnums[0]));
        for (int i = 1; i < 3; i++) EXPECT_EQ(0, OpenLog(type, kFileOpen, kOpenReadWrite, &refnums[i]));
        const uint32_t log = LogType(type), element = Type(type);
        const bool isText = type == std::string("string");
        std::vector<std::thread> writers;
        for (const MagicCookie refnum : refnums)
            writers.emplace_back([&, refnum] {
                const LongText text("record");
                const LStrHandle handle = text.Get();
                const int32_t number = 7;
                // For a text the data is the address of the handle, for a number the address of
                // the number itself.
                const void* const data = isText ? static_cast<const void*>(&handle) : &number;
                for (int i = 0; i < kEach; i++) EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, log, element, data, 0));
            });
        for (std::thread& writer : writers) writer.join();
        int64_t count = 0;
        EXPECT_EQ(0, FPEOF(refnums[0], &m_map, log, 0, 0, nullptr, &count));
        EXPECT_EQ(3 * kEach, count);
        int64_t start = 0;
        EXPECT_EQ(0, FPSeek(refnums[0], &m_map, log, 0, nullptr, &start, 0));
        for (int i = 0; isText && i < 3 * kEach; i++) ASSERT_EQ("record", Next(refnums[0])) << i;
        for (const MagicCookie refnum : refnums) EXPECT_EQ(0, RTFPClose(refnum));
    }
}

TEST_F(DatalogThread, AllWhoBeginALogAtOnceWriteToIt) {
    constexpr int kWriters = 4;
    const LongText text("record");
    for (int round = 0; round < 50; round++) {
        std::barrier start(kWriters);
        std::vector<std::thread> writers;
        for (int i = 0; i < kWriters; i++)
            writers.emplace_back([&] {
                MagicCookie refnum;
                const LStrHandle record = text.Get();
                // Lets the four threads go at the same moment, so that one creates the file while
                // others open it. None may see a log with half a header, and none may create it a
                // second time over the records of another. The file is removed after each round,
                // as only the first opening is of interest.
                start.arrive_and_wait();
                EXPECT_EQ(0, RTFPOpen(At("log"), kFileOpenOrCreate, kOpenReadWrite, kDenyNeither, &m_map, m_string,
                                      &refnum, 0, nullptr));
                EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, m_log, m_string, &record, 0));
                EXPECT_EQ(0, RTFPClose(refnum));
            });
        for (std::thread& writer : writers) writer.join();
        MagicCookie refnum;
        int64_t count = 0;
        EXPECT_EQ(0, OpenLog("string", kFileOpen, kOpenReadOnly, &refnum));
        EXPECT_EQ(0, FPEOF(refnum, &m_map, m_log, 0, 0, nullptr, &count));
        EXPECT_EQ(kWriters, count);
        EXPECT_EQ(0, RTFPClose(refnum));
        std::filesystem::remove(m_folder / "log");
    }
}

TEST_F(Datalog, CutLogsGoOn) {
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &refnum));
    EXPECT_EQ(0, Append(refnum, Names(0, 300)));
    const uint32_t log = LogType("string");
    // A log can be cut but not made longer this way, so 301 of 300 records is refused.
    EXPECT_EQ(1, FPSetNumRecords(refnum, &m_map, log, 301));
    // The counts must fall, because each round leaves just `count` of the records with their
    // numbers, followed by three others. 129, 128 and 127 lie around the border of the first index
    // block, where the tree loses a level; 0 leaves nothing at all.
    for (const int32_t count : {300, 200, 129, 128, 127, 1, 0}) {
        EXPECT_EQ(0, FPSetNumRecords(refnum, &m_map, log, count));
        EXPECT_EQ(0, Append(refnum, {"new"}));
        EXPECT_EQ(0, Append(refnum, Names(0, 2)));
        int64_t position = 0;
        EXPECT_EQ(0, Seek(refnum, 0, &position));
        for (int32_t i = 0; i < count; i++) EXPECT_EQ("record " + std::to_string(i), Next(refnum)) << count;
        EXPECT_EQ("new", Next(refnum)) << count;
        EXPECT_EQ("record 0", Next(refnum)) << count;
        EXPECT_EQ("record 1", Next(refnum)) << count;
        EXPECT_EQ("4", Next(refnum)) << count;
    }
    EXPECT_EQ(0, RTFPClose(refnum));
}

TEST_F(Datalog, EachBlockOfRecordsGetsToTheDisk) {
    const DiskWatch disk;
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &refnum));
    for (size_t i = 0; i < 140; i++) EXPECT_EQ(0, Append(refnum, Names(i, 1)));
    // Is asked before the log is closed, so that closing cannot add a state.
    const std::vector<std::string> states = disk.Synced();
    EXPECT_EQ(0, RTFPClose(refnum));
    ASSERT_FALSE(states.empty());
    EXPECT_GE(5u, states.size()) << "single records are no matter of the disk";
    // The last state on the disk has 129 records: the one that begins the second block brings the
    // first 128 there. The eleven after it have not been synced, which is the price of so few
    // waits.
    EXPECT_EQ(129u, GetSwappingEndianizer()->Get32(states.back().data() + 8));
}

// Such logs once got a root when they were cut, which leads nowhere.
TEST_F(Datalog, RecordsOfOneSizeNeedNoRoot) {
    const uint32_t numbers = LogType("i32");
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("i32", kFileCreate, kOpenReadWrite, &refnum));
    EXPECT_EQ(0, RTFPClose(refnum));
    std::string log = m_folder.Read("log") + std::string(4 * 129, '\0');
    // Sets the count to 129 and puts a meaningless offset where the root belongs. The literal is
    // in two parts because the D of "DTLG" is a hex digit and would otherwise become part of \x81.
    // The 129 records themselves are the zeros added above.
    log.replace(8, 8,
                "\0\0\0\x81"
                "DTLG"s);
    m_folder.Write("log", log);
    EXPECT_EQ(0, OpenLog("i32", kFileOpen, kOpenReadWrite, &refnum));
    EXPECT_EQ(0, FPSetNumRecords(refnum, &m_map, numbers, 1));
    int64_t count = 0;
    EXPECT_EQ(0, FPEOF(refnum, &m_map, numbers, 0, 0, nullptr, &count));
    EXPECT_EQ(1, count);
    EXPECT_EQ(0, RTFPClose(refnum));
    EXPECT_EQ(0u, Word(12));
}

TEST_F(Datalog, ReadersFindWholeRecordsWhileAnotherProcessWrites) {
    constexpr int kRecords = 1500;
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &refnum));
    const pid_t child = fork();
    if (!child) {
        MgErr err = kErrNone;
        for (int i = 0; i < kRecords && !err; i++) err = Append(refnum, Names(i, 1));
        _exit(err);
    }
    int status = -1;
    for (bool isLast = false; !isLast;) {
        // Must be asked before the log is read. If the child has ended by now, this round sees the
        // final file, and the count has to be complete; asking afterwards could miss the last
        // records.
        isLast = waitpid(child, &status, WNOHANG) != 0;
        MagicCookie reader;
        EXPECT_EQ(0, OpenLog("string", kFileOpen, kOpenReadOnly, &reader));
        int64_t count = 0;
        // Going to the end with offset 0 returns the number of records.
        EXPECT_EQ(0, Seek(reader, 1, &count));
        int64_t last = count - 1;
        // The count must not be ahead of the data: the last record it promises has to be readable
        // in full, even while the next is being written.
        if (count) {
            EXPECT_EQ(0, Seek(reader, 0, &last));
            EXPECT_EQ("record " + std::to_string(count - 1), Next(reader));
        }
        if (isLast) {
            EXPECT_EQ(kRecords, count);
        }
        EXPECT_EQ(0, RTFPClose(reader));
    }
    EXPECT_EQ(0, status);
    EXPECT_EQ(0, RTFPClose(refnum));
}

// Files above 4 GB; nothing but the ends is on the disk.
TEST_F(Datalog, LargeLogsGoOn) {
    MagicCookie refnum;
    const uint32_t type = Type("i64"), log = LogType("i64");
    EXPECT_EQ(0, OpenLog("i64", kFileCreate, kOpenReadWrite, &refnum));
    EXPECT_EQ(0, RTFPClose(refnum));
    std::string start = m_folder.Read("log");
    // 2^30 records of eight bytes are 8 GB. The shift needs 64 bits, as the result doesn't fit in
    // an int.
    const uint64_t size = start.size() + (uint64_t{8} << 30);
    start[8] = 0x40;  // 2 ^ 30 records
    m_folder.Write("log", start);
    // Extends the file without writing the bytes between, so it takes hardly any room. The new
    // record must then land exactly at the end and add eight bytes, which fails if an offset is
    // kept in 32 bits.
    std::filesystem::resize_file(m_folder / "log", size);
    EXPECT_EQ(0, OpenLog("i64", kFileOpenOrCreate, kOpenReadWrite, &refnum));
    int64_t number = 7, count = 0;
    EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, log, type, &number, 0));
    EXPECT_EQ(0, FPEOF(refnum, &m_map, log, 0, 0, nullptr, &count));
    EXPECT_EQ((1 << 30) + 1, count);
    EXPECT_EQ(size + 8, std::filesystem::file_size(m_folder / "log"));
    EXPECT_EQ(0, RTFPClose(refnum));
}

// What a full disk refuses is no record, and the log goes on when there is room again.
TEST_F(Datalog, AFullDiskTakesNoRecordsAway) {
    const SmallDisk disk(m_folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    for (const bool oneSize : {true, false}) {
        // Takes up room that can be given back later by removing the file. Both rounds need it
        // anew.
        m_folder.Write("disk/filler", std::string(40000, 'x'));
        const uint32_t type = Type(oneSize ? "i64" : "string"), log = LogType(oneSize ? "i64" : "string");
        const std::string text(300, 'y');
        const auto append = [&](MagicCookie refnum, int64_t number) {
            const LongText name(std::to_string(number) + text);
            const LStrHandle string = name.Get();
            const void* const value = oneSize ? static_cast<const void*>(&number) : &string;
            return FPWriteDatalog(refnum, &m_map, log, type, value, 0);
        };
        MagicCookie refnum;
        EXPECT_EQ(0,
                  RTFPOpen(At("disk/log"), kFileReplaceOrCreate, 0, kDenyNeither, &m_map, type, &refnum, 0, nullptr));
        int64_t count = 0;
        MgErr err = kErrNone;
        // Ends with error 9 when the disk is full. The limit on the count keeps the loop finite
        // should that error fail to come.
        while (!err && count < 100000) {
            err = append(refnum, count);
            if (!err) count++;
        }
        EXPECT_EQ(9, err);
        // A second refusal must leave no trace either: -1 may not turn up below. After the filler
        // is gone, the same `count` is tried again, so the numbers run from 0 to `count` without a
        // gap.
        EXPECT_EQ(9, append(refnum, -1));
        unlink((m_folder / "disk/filler").c_str());
        EXPECT_EQ(0, append(refnum, count));
        EXPECT_EQ(0, RTFPClose(refnum));

        EXPECT_EQ(0,
                  RTFPOpen(At("disk/log"), kFileOpen, kOpenReadOnly, kDenyNeither, &m_map, type, &refnum, 0, nullptr));
        int64_t records = 0;
        EXPECT_EQ(0, FPEOF(refnum, &m_map, log, 0, 0, nullptr, &records));
        EXPECT_EQ(count + 1, records);
        for (int64_t i = 0; i < records; i++) {
            int64_t number = -1;
            if (oneSize) {
                EXPECT_EQ(0, FPReadDatalog(refnum, nullptr, &number, &m_map, type, -1, log, 0, nullptr));
            }
            ASSERT_EQ(std::to_string(i) + text, oneSize ? std::to_string(number) + text : Next(refnum));
        }
        EXPECT_EQ(0, RTFPClose(refnum));
    }
}

TEST_F(Datalog, RecordsThatWereRefusedAreWrittenOnceWhenAProgramTriesAgain) {
    MagicCookie refnum;
    rlimit former;
    getrlimit(RLIMIT_FSIZE, &former);
    // A process may not raise its limit above the hard one, hence the minimum.
    const auto limit = [&former](rlim_t size) {  // fails as a full disk does
        const rlimit now{std::min(size, former.rlim_max), former.rlim_max};
        setrlimit(RLIMIT_FSIZE, &now);
    };
    // By default, writing beyond the limit ends the process with SIGXFSZ. When the signal is
    // ignored, the write fails with an error instead. Both the limit and the handler hold for the
    // whole process, so they are put back before the test goes on.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    // Four bytes are less than the header, so creating the log fails halfway, and the file that
    // was begun must be gone.
    limit(4);
    EXPECT_NE(0, OpenLog("string", kFileOpenOrCreate, kOpenReadWrite, &refnum));
    EXPECT_EQ(0, m_folder.Count()) << "which would be no log";
    limit(former.rlim_cur);
    EXPECT_EQ(0, OpenLog("string", kFileOpenOrCreate, kOpenReadWrite, &refnum));
    EXPECT_EQ(0, Append(refnum, Names(0, 3)));
    limit(6000);  // for some 300
    // The records of one call are added together or not at all. Some 300 would have fitted, but
    // the count stays 3; otherwise the second attempt would add those twice.
    EXPECT_EQ(6, Append(refnum, Names(3, 500)));
    int64_t count = 0;
    EXPECT_EQ(0, FPEOF(refnum, &m_map, m_log, 0, 0, nullptr, &count));
    EXPECT_EQ(3, count);
    limit(former.rlim_cur);
    signal(SIGXFSZ, handler);
    EXPECT_EQ(0, Append(refnum, Names(3, 500)));
    EXPECT_EQ(0, FPEOF(refnum, &m_map, m_log, 0, 0, nullptr, &count));
    EXPECT_EQ(503, count);
    // Looks at records from before the refusal, at the first and last of the second attempt, and
    // on both sides of the border between index blocks.
    for (const int64_t record : {0, 2, 3, 127, 128, 300, 502}) {
        int64_t position = record;
        EXPECT_EQ(0, Seek(refnum, 0, &position));
        EXPECT_EQ("record " + std::to_string(record), Next(refnum));
    }
    EXPECT_EQ(0, RTFPClose(refnum));
}

// Values whose saved form has changed since the oldest format.
TEST_F(Datalog, RecordsAreReadAsTheyWereWritten) {
    const TDImpPtr record =
        (MakeClusterTD() << MakeExtDataTD(TDExtDataImp::kOleVariant).Canonical() << GetStringTDR()).Canonical();
    const uint32_t type = AddType(m_map, record), log = AddType(m_map, MakeDataLogRefnumTD(record));
    MagicCookie refnum;
    ASSERT_EQ(0, RTFPOpen(At("log"), kFileCreate, kOpenReadWrite, kDenyNeither, &m_map, type, &refnum, 0, nullptr));
    Value written(record), read(record);
    // The text stands behind the variant in the record. It is found only if reading takes exactly
    // as many bytes for the variant as writing has produced, so it shows that both use the same
    // format.
    QXDataPtr{record, written.Data()}.Element(1).SetString("behind it");
    EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, log, type, written.Data(), 0));
    int64_t start = 0;
    EXPECT_EQ(0, Seek(refnum, 0, &start));
    EXPECT_EQ(0, FPReadDatalog(refnum, nullptr, read.Data(), &m_map, type, -1, log, 0, nullptr));
    std::string text;
    EXPECT_EQ(0, (QXDataPtr{record, read.Data()}.Element(1).GetString(&text)));
    EXPECT_EQ("behind it", text);
    EXPECT_EQ(0, RTFPClose(refnum));
}

// A log has the oldest format that knows them.
TEST_F(Datalog, RefnumsOfEachAgeAreLogged) {
    constexpr struct {
        TDRefnumKind kind;
        uint32_t format;
    } kKinds[] = {
        {kRefnumTCPNetConn, 0x08008005},    {kRefnumKVRFFile, 0x08208002},     {kRefnumPythonSession, 0x18008000},
        {kRefnumMATLABSession, 0x21008000}, {kRefnumPythonObject, 0x22308000},
    };
    for (const auto& [kind, format] : kKinds) {
        const TDImpPtr record = NewRefnumTDOfKind(kind).Canonical();
        const uint32_t type = AddType(m_map, record), log = AddType(m_map, MakeDataLogRefnumTD(record));
        MagicCookie refnum;
        const uint32_t written = 7;
        ASSERT_EQ(0, RTFPOpen(At("log"), kFileReplaceOrCreate, kOpenReadWrite, kDenyNeither, &m_map, type, &refnum, 0,
                              nullptr));
        EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, log, type, &written, 0));
        EXPECT_EQ(0, RTFPClose(refnum));
        // Word 4 is the format. It depends on the type of the records: the first kind has the same
        // as the plain logs above, and the later ones need a higher one.
        EXPECT_EQ(format, Word(4));

        uint32_t read = 0;
        ASSERT_EQ(0, RTFPOpen(At("log"), kFileOpen, kOpenReadOnly, kDenyNeither, &m_map, type, &refnum, 0, nullptr));
        EXPECT_EQ(0, FPReadDatalog(refnum, nullptr, &read, &m_map, type, -1, log, 0, nullptr));
        EXPECT_EQ(written, read);
        EXPECT_EQ(0, RTFPClose(refnum));
    }
}

// Two I16 as programs of version 5 wrote them: header | size and code of the type | records.
const std::string kOldLog =
    "DTLG\0\0\0\3\0\0\0\2\0\0\0\0"
    "\0\4\0\2"
    "\0\7\0\x8"s;

TEST_F(Datalog, OldLogsAreConvertedBeforeTheyAreWritten) {
    m_folder.Write("log", kOldLog);
    MagicCookie refnum;
    const uint32_t type = Type("i16"), logType = LogType("i16");
    // Reading needs no conversion, so an old log opens at once. Opening it to write gives -1, and
    // the call after that finishes the job with the refnum from the first and no path.
    EXPECT_EQ(0, OpenLog("i16", kFileOpen, kOpenReadOnly, &refnum));
    EXPECT_EQ(0, RTFPClose(refnum));
    EXPECT_EQ(-1, OpenLog("i16", kFileOpen, kOpenWriteOnly, &refnum));
    EXPECT_EQ(0, RTFPOpen(nullptr, 0, kOpenWriteOnly, kDenyNeither, &m_map, type, &refnum, 1, nullptr));
    const int16_t nine = 9;
    int16_t value = 0;
    EXPECT_EQ(0, FPReadDatalog(refnum, nullptr, &value, &m_map, type, -1, logType, 0, nullptr));
    EXPECT_EQ(7, value);
    // Reading has moved the position behind the first record, yet the 9 goes to the end and not
    // over the 8.
    EXPECT_EQ(0, FPWriteDatalog(refnum, &m_map, logType, type, &nine, 0));
    EXPECT_EQ(0, RTFPClose(refnum));
    const std::string converted = m_folder.Read("log");
    EXPECT_EQ("DTLG\x08\x00\x80\x05\0\0\0\3"s, converted.substr(0, 12));
    EXPECT_EQ("\0\7\0\x8\0\x9"s, converted.substr(converted.size() - 6));
    EXPECT_EQ(1, m_folder.Count());
}

TEST_F(Datalog, NothingIsConvertedUnlessTheUserWantsIt) {
    const TDImpPtr& type = GetInt16TDR();
    m_folder.Write("log", kOldLog);
    MagicCookie refnum;
    EXPECT_EQ(0, OpenDatalogWithConversion(At("log"), kOpenReadOnly, kDenyNeither, type, &refnum, 0));
    EXPECT_EQ(0, CloseFileRefNum(refnum));
    // The 0 at the end forbids to convert without asking. Opening therefore fails with 43, sets
    // the refnum to 0 and leaves the bytes of the log as they were, whereas opening to read works.
    EXPECT_EQ(43, OpenDatalogWithConversion(At("log"), kOpenReadWrite, kDenyNeither, type, &refnum, 0))
        << "nobody can be asked";
    EXPECT_EQ(0u, refnum);
    EXPECT_EQ(kOldLog, m_folder.Read("log"));
}

TEST_F(Datalog, RefusesWhatIsNone) {
    // An empty file, a tag without the rest of the header, a wrong tag, and a sound header whose
    // type consists of 0xFF bytes. Each is opened for writing, so comparing the file afterwards
    // shows that a refusal changes nothing.
    const struct {
        std::string file;
        MgErr expected;
    } cases[] = {
        {"", 71},
        {"DTLG", 71},
        {"DTLX\x08\0\x80\5\0\0\0\0\0\0\0\0"s, 71},
        {"DTLG\x08\0\x80\5\0\0\0\1\0\0\0\0\xFF\xFF\xFF\xFF"s, 71},
    };
    DebugCapture capture;
    for (const auto& c : cases) {
        m_folder.Write("log", c.file);
        MagicCookie refnum;
        EXPECT_EQ(c.expected, OpenLog("i16", kFileOpen, kOpenReadWrite, &refnum)) << c.file.size();
        EXPECT_EQ(c.file, m_folder.Read("log"));
    }
}

// An index that leads nowhere, and a count that the file cannot hold.
TEST_F(Datalog, SurvivesDamagedIndexes) {
    MagicCookie refnum;
    EXPECT_EQ(0, OpenLog("string", kFileCreate, kOpenReadWrite, &refnum));
    EXPECT_EQ(0, Append(refnum, Names(0, 3)));
    EXPECT_EQ(0, RTFPClose(refnum));
    std::string log = m_folder.Read("log");
    // Sets both the count and the root to 0xFFFFFFF0, far beyond the end of the file. The log
    // still opens; the next record is then reported as the end, and reading all must not reserve
    // memory for the count that the header claims.
    log.replace(8, 8, "\xFF\xFF\xFF\xF0\xFF\xFF\xFF\xF0");
    m_folder.Write("log", log);
    DebugCapture capture;
    EXPECT_EQ(0, OpenLog("string", kFileOpen, kOpenReadWrite, &refnum));
    EXPECT_EQ("4", Next(refnum));
    const int32_t all = -1;
    Value records(TypeFromText("array string"));
    EXPECT_EQ(
        0, FPReadDatalog(refnum, &all, records.Data(), &m_map, Type("array string"), 0, LogType("string"), 0, nullptr));
    EXPECT_EQ(0, RTFPClose(refnum));
}

}  // namespace
