/*
 * Checks that the values of a panel are logged to a file as records and can be read back, also
 * when files, disks, other processes or the user interfere. The fixture's program writes its run
 * count to its indicators, so a record tells which run it came from. Bind sets the log, Run starts
 * the program and waits until it is idle, and Read gets one record as text. Tests change something
 * between these steps and compare the records. The later ones use the panel's view of old records
 * and the dialogs for choosing a log.
 */
#include "panel/PanelLog.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <thread>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "TempFolder.h"
#include "Texts.h"
#include "UDClass/MadeClasses.h"
#include "actions/RunningPanel.h"
#include "context/Above.h"
#include "controls/Numeric.h"
#include "controls/String.h"
#include "debugger/ErrorTools.h"
#include "dialogs/DialogUser.h"
#include "dialogs/FileDialog.h"
#include "execsupp/Datalog.h"
#include "mgcore/FilesForTests.h"
#include "panel/PanelOfVI.h"
#include "panel/Retrieval.h"
#include "panel/TextOnPanel.h"
#include "panel/Toolbar.h"
#include "panel/UpdateQueue.h"
#include "panel/WindowAreas.h"
#include "panelmenus/Above.h"
#include "qxrt/KeyboardHook.h"
#include "saveload/Above.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/Values.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/Table.h"
#include "vi/FPDCODataInterface.h"
#include "windows/Input.h"

namespace {

// Its indicators show how often it has run, as a number and as a text.
class PanelLogThreadTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        // A fatal failure in a called function only leaves that function, so without this macro
        // the set-up would go on after the base class had failed.
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        ASSERT_EQ(0, GetFileIOService()->Acquire());
        gDebugSwitches.unattended = true;  // nobody answers alerts
        ServePanelsOfPrograms();
        // The count is static, because the diagram is a plain function without an object. It has
        // to start over for each test, or the expected run numbers would be wrong.
        s_runs = 0;
        program =
            std::make_unique<LoadedVI>(Count, std::vector<Terminal>{{GetInt32TDR(), true}, {GetStringTDR(), true}});
        constexpr uint64_t kLogs = 0x20;
        program->vi.SetInstrState(program->vi.GetInstrState() | kLogs);
        program->Init();
    }
    void TearDown() override {
        gDebugSwitches.unattended = false;
        // The program goes first, while the file service that its log needs is still held.
        program.reset();
        EXPECT_EQ(0, GetFileIOService()->Release());
        PanelProgramsTest::TearDown();
    }
    // Go only starts the program. Its end, and the logging that comes with it, need the event loop
    // to be pumped.
    void Run() {
        ASSERT_EQ(0, program->vi.Execution().Go());
        ASSERT_TRUE(WindowsFixture::PumpUntil([this] { return program->vi.GetExecState() == kVIIsIdle; }));
    }
    void Bind(const std::string& path) {
        ASSERT_EQ(0, SetLogPath(program->vi, AutoPath(PathRef(path, PathRefFormatUnix()))));
    }
    // The record is copied into this struct as raw memory, so its fields must have the types and
    // the order of the program's terminals.
    struct Values {
        int32_t number = -1;
        LStrHandle text = nullptr;
    };
    std::string Read(int32_t record) {  // the number and the text, or "-"
        struct {
            uint32_t seconds;
            uint16_t milliseconds;
        } time = {};
        // The text may stay null, and then nothing follows the blank: a record with the number 101
        // and no text reads as "101 ".
        Values values;
        uint8_t invalid = 0;
        ProgRetrieveRun(&program->vi, &time, &record, &values, &invalid);
        const std::string found =
            invalid ? "-" : std::to_string(values.number) + " " + (values.text ? StrOf(values.text) : "");
        EXPECT_TRUE(invalid || (TimeInSecs() - time.seconds < 100 && time.milliseconds < 1000));
        // The retrieved text belongs to the caller, who has to free it.
        if (values.text) DSDisposeHandle(reinterpret_cast<UHandle>(values.text));
        return found;
    }
    static int64_t Count(DSHeader* running, QE*, int64_t) {
        s_runs++;
        QXLocalValue text(GetStringTDR());
        text.SetString("run " + std::to_string(s_runs));
        // Index 0 is the number and 1 the text, in the order in which SetUp lists the terminals.
        EXPECT_EQ(0, WriteDCOTransferData(running, 0, &s_runs, kWriteFromDiagram, nullptr, nullptr, false));
        EXPECT_EQ(0, WriteDCOTransferData(running, 1, text.data, kWriteFromDiagram, nullptr, nullptr, false));
        return kEndOfDiagram;
    }
    static inline int32_t s_runs;
    const StartTypes start;
    TempFolder folder;
    const AppTexts texts;
};

TEST_F(PanelLogThreadTest, EachRunIsARecordThatProgramsRead) {
    Bind(folder / "runs.log");
    for (int i = 0; i < 3; i++) Run();
    EXPECT_EQ("1 run 1", Read(0));
    EXPECT_EQ("3 run 3", Read(2));
    // Negative numbers count from the end. Of three records -1 is the last and -3 the first, while
    // 3 and -4 are both outside and give no record.
    EXPECT_EQ("3 run 3", Read(-1));
    EXPECT_EQ("1 run 1", Read(-3));
    EXPECT_EQ("-", Read(3));
    EXPECT_EQ("-", Read(-4));

    Bind(folder / "runs.log");      // anew
    EXPECT_EQ("1 run 1", Read(0));  // before this panel has written
    Run();
    EXPECT_EQ("4 run 4", Read(3));

    std::filesystem::remove(folder / "runs.log");
    // The log was deleted while in use. The run has to create a new file, in which it is record 0,
    // rather than append to the deleted one.
    Run();
    EXPECT_EQ("5 run 5", Read(0)) << "not in a file that nobody sees any more";

    // First the old file is deleted altogether, then it lives on under another name. Both times
    // the next record must go to a new file at the path. No run comes between, so the values are
    // still those of run 5.
    for (const bool isKept : {false, true}) {
        EXPECT_EQ(0, LogFrontPanelData(program->vi, true));  // in the middle of a run
        std::filesystem::rename(folder / "runs.log", folder / "old.log");
        if (!isKept) std::filesystem::remove(folder / "old.log");
        EXPECT_EQ(0, LogFrontPanelData(program->vi, true));
        Bind(folder / "runs.log");
        EXPECT_EQ("5 run 5", Read(0)) << "in the new file";
    }
}

TEST_F(PanelLogThreadTest, TheProgramStillGetsWhatWasLogged) {
    Bind(folder / "runs.log");
    const int32_t typed = 101;
    int32_t taken = 0;
    // The value is set as if typed into the panel, and no diagram has read it yet.
    EXPECT_EQ(0, WriteDCOTransferData(program->Get(), 0, &typed, kWriteFromPanel, nullptr, nullptr, false));
    EXPECT_EQ(0, LogFrontPanelData(program->vi, false));
    EXPECT_EQ("101 ", Read(0));
    // Logging reads the same terminal, but must not use up the new value, which the diagram still
    // has to receive.
    EXPECT_EQ(0, ReadDCOTransferData(program->Get(), 0, &taken, kReadForDiagram, nullptr, nullptr));
    EXPECT_EQ(101, taken);
}

// As compiled code does, it asks what its caller wants, and at its end what is left to do.
int64_t RunAndAsk(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kComesBack = 2, kEntry = 3;
    // At entry the result of the diagram is dropped and the call options are asked for first. At
    // the end only the request about memory is left. All other states pass on what the diagram
    // returns.
    if (state != kEndOfDiagram) {
        const int64_t next = LoadedVI::Run(program, element, state);
        if (state != kEntry) return next;
    }
    element->stage = state == kEntry ? kCallOptions : kGiveBackMemory;
    // The state to resume with and the returned one have to agree, so one value serves for both.
    return element->resumeState = kComesBack;
}
TEST_F(PanelLogThreadTest, EachCallIsARecord) {
    Bind(folder / "runs.log");
    program->code->runProcs[0] = RunAndAsk;
    // The state counts the calls: kDiagram and kDiagram + 1 each make one, and kDiagram + 2 ends
    // the caller.
    const Diagram callsTwice = [](DSHeader* own, QE* element, int64_t state) -> int64_t {
        return state < kDiagram + 2 ? Call(own, element, 0, state + 1) : int64_t{kEndOfDiagram};
    };
    LoadedVI caller(callsTwice, {}, {program.get()}, {}, "Caller.vi");
    caller.Init({program.get()});
    ASSERT_EQ(0, caller.vi.Execution().Go());
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return caller.vi.GetExecState() == kVIIsIdle; }));
    const auto isOpen = [&] {
        // A descriptor may be closed between listing and reading it. With the error code such an
        // entry gives an empty path instead of an exception.
        std::error_code gone;
        for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd"))
            if (std::filesystem::read_symlink(file.path(), gone) == folder / "runs.log") return true;
        return false;
    };
    // The log is closed a while after the last call rather than at once, so this waits for it.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !isOpen(); })) << "for other processes";
    EXPECT_EQ("1 run 1", Read(0)) << "before the next one";
    EXPECT_EQ("2 run 2", Read(1));
    Run();
    EXPECT_EQ("3 run 3", Read(2));
    EXPECT_EQ("-", Read(3));
}

TEST_F(PanelLogThreadTest, LogsThatMayOnlyBeReadAreRead) {
    std::filesystem::create_directory(folder / "disk");
    const std::string disk = folder / "disk";
    Bind(disk + "/runs.log");
    Run();
    // Mounting the folder onto itself gives it a mount of its own, which alone can be made
    // read-only. That takes a second call, since Linux ignores the read-only flag in the one that
    // binds.
    if (mount(disk.c_str(), disk.c_str(), nullptr, MS_BIND, nullptr)) GTEST_SKIP() << "only root can have such a disk";
    EXPECT_EQ(0, mount(disk.c_str(), disk.c_str(), nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr));
    EXPECT_EQ("1 run 1", Read(0));
    // Writing fails with 6, and that must not spoil reading, which is tried once more after it.
    EXPECT_EQ(6, LogFrontPanelData(program->vi, false));
    EXPECT_EQ("1 run 1", Read(0));
    // Detaching works even if a file on the mount is still open.
    EXPECT_EQ(0, umount2(disk.c_str(), MNT_DETACH));
    Run();
    EXPECT_EQ("2 run 2", Read(-1)) << "it can be written again";
}

// Two applications may log the same VI, or one show what the other logs.
TEST_F(PanelLogThreadTest, ItLetsOtherProcessesLog) {
    const std::string log = folder / "runs.log";
    const auto othersMayWrite = [&log] {
        // A process never conflicts with its own fcntl locks, so another process has to try.
        // F_SETLK fails at once instead of waiting, and a zeroed start and length cover the whole
        // file.
        const pid_t child = fork();
        if (!child) {
            struct flock whole = {};
            whole.l_type = F_WRLCK;
            const int file = open(log.c_str(), O_RDWR | O_CLOEXEC);
            // _exit ends the child without running the exit handlers and buffered output it has
            // copied from the test.
            _exit(file < 0 || fcntl(file, F_SETLK, &whole) ? 1 : 0);
        }
        int status = -1;
        return waitpid(child, &status, 0) == child && !status;
    };
    Bind(log);
    EXPECT_EQ(0, LogFrontPanelData(program->vi, true));
    EXPECT_TRUE(othersMayWrite()) << "while it runs";
    Run();
    // Record 0 came from the direct call before the first run, so run 1 is record 1.
    EXPECT_EQ("1 run 1", Read(1));
    EXPECT_TRUE(othersMayWrite()) << "between two reads";
    LoadedVI other(Count, std::vector<Terminal>{{GetInt32TDR(), true}, {GetStringTDR(), true}});
    other.Init();
    ASSERT_EQ(0, SetLogPath(other.vi, AutoPath(PathRef(log, PathRefFormatUnix()))));
    // This VI has never run, so it logs 0 and an empty text as record 2. The first program must
    // see that through its own view of the file.
    EXPECT_EQ(0, LogFrontPanelData(other.vi, false));
    EXPECT_EQ("0 ", Read(-1)) << "it is seen at once";
    // The copy has three records. Run 2 then goes to the original as record 3, and is gone again
    // once the copy takes the file's place.
    std::filesystem::copy_file(log, folder / "new");
    Run();
    EXPECT_EQ("2 run 2", Read(3));
    std::filesystem::rename(folder / "new", log);  // as when others delete records
    EXPECT_EQ("0 ", Read(-1));

    std::filesystem::copy_file(log, folder / "new");
    const int file = open(log.c_str(), O_RDWR | O_CLOEXEC);
    // Holding this lock is how another process keeps writers out while it replaces the file.
    EXPECT_EQ(0, flock(file, LOCK_EX));
    std::thread deletes([&] {
        usleep(200000);
        std::filesystem::rename(folder / "new", log);
        // Closing the descriptor lets go of the lock, after the new file is already in place.
        close(file);
    });
    EXPECT_EQ(0, LogFrontPanelData(program->vi, true)) << "it has waited for them";
    deletes.join();
    // The replacement ended with the record of the other VI. Run 2 at its end shows that the
    // waiting writer noticed the exchange and did not append to the file that was replaced.
    EXPECT_EQ("2 run 2", Read(-1));
}

TEST_F(PanelLogThreadTest, ADiskWithRoomAgainGetsTheNextRuns) {
    const SmallDisk disk(folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    // The filler takes up the small disk, so the first run finds no room for its record.
    folder.Write("disk/filler", std::string(65536, 'x'));
    Bind(folder / "disk/runs.log");
    Run();
    std::filesystem::remove(folder / "disk/filler");
    Run();
    EXPECT_EQ("2 run 2", Read(-1));
    std::ofstream(folder / "disk/filler") << std::string(65536, 'x');
    // Most of these runs are lost. The program must keep running all the same, and the log must
    // stay readable.
    for (int i = 0; i < 200; i++) Run();  // until its last page is full, too
    std::filesystem::remove(folder / "disk/filler");
    Run();
    // Two runs, 200 more and this one make 203.
    EXPECT_EQ("203 run 203", Read(-1));
    // Run 1 was lost and run 2 is record 0, so run 3 is record 1. It still found room in the file
    // when the disk was full again.
    EXPECT_EQ("3 run 3", Read(1));
}

TEST_F(PanelLogThreadTest, AFolderThatComesBackGetsTheNextRuns) {
    Bind(folder / "share/runs.log");
    Run();
    std::filesystem::create_directory(folder / "share");
    Run();
    // The first run had no folder to write to and is lost, so the second one is record 0.
    EXPECT_EQ("2 run 2", Read(0));
}

TEST_F(PanelLogThreadTest, ProgramsInAnArchiveLogBesideIt) {
    // The path of the program leads through an ordinary file, as it does for a program inside an
    // archive. No log can be created in there, so the relative path has to be resolved from the
    // folder that holds the archive.
    const PathRef inside(folder.Write("application", "an archive") + "/parts/Test.vi", PathRefFormatUnix());
    program->vi.SetIdentity(LinkIdentity::InitFromPath(AutoPath(inside), program->vi.Identity().GetContext()));
    BindToSavedLog(program->vi, PathRef("runs.log", PathRefFormatUnix()));
    Run();
    EXPECT_TRUE(std::filesystem::exists(folder / "runs.log"));
    EXPECT_EQ("1 run 1", Read(0));
}

// Nothing reaches it from here, and the program runs as without a folder.
TEST_F(PanelLogThreadTest, ALogMayHaveBeenSavedWithANetworkShare) {
    BindToSavedLog(program->vi, PathRef("\\\\server\\share\\runs.log", PathRefFormatDos()));
    Run();
    EXPECT_EQ("-", Read(0));
}

TEST_F(PanelLogThreadTest, FilesOfOthersStayAsTheyAre) {
    const std::string text = "no log at all, but somebody's text";
    Bind(folder.Write("other.txt", text));
    EXPECT_EQ(71, LogFrontPanelData(program->vi, false));
    EXPECT_EQ(text, folder.Read("other.txt"));

    // A log of another panel.
    AutoPath path(PathRef(folder / "other.log", PathRefFormatUnix()));
    // The types are those of the program's indicators, but in the other order, text before number.
    // That alone makes it the log of another panel.
    const TDImpPtr time = (MakeClusterTD() << GetUInt32TDR() << GetUInt16TDR()).Canonical();
    const TDImpPtr values = (MakeClusterTD() << GetStringTDR() << GetInt32TDR()).Canonical();
    MagicCookie refnum;
    ASSERT_EQ(0, CreateFileForRefnum(path, {false, kOpenReadWrite, kDenyWriteOnly},
                                     (MakeClusterTD() << time << values).Canonical(), &refnum));
    QXLocalValue record((MakeClusterTD() << time << values).Canonical());
    record.Element(1).Element(0).SetString("no number");
    ASSERT_EQ(0, WriteDatalogRecords(refnum, record.type, record.data, record.type));
    CloseFileRefNum(refnum);
    // Read after the file was closed, so that the comparisons below have all that was written to
    // it.
    const std::string empty = folder.Read("other.log");
    Bind(folder / "other.log");
    EXPECT_EQ("-", Read(0));
    EXPECT_EQ(71, LogFrontPanelData(program->vi, false));
    EXPECT_EQ(empty, folder.Read("other.log"));

    // Nobody answers alerts here, so the end of a run can only report the wrong file as a message.
    // The capture has to exist before the run.
    const DebugCapture log;
    Run();
    EXPECT_EQ(empty, folder.Read("other.log"));
    EXPECT_TRUE(std::ranges::any_of(DebugCapture::Messages(), [](const auto& one) {
        return one.text.find("that of another panel") != one.text.npos;
    }));
}

TEST_F(PanelLogThreadTest, ObjectsOfTheApplicationsClassesAreLogged) {
    const OpenTable table;
    const StartClasses classes;
    constexpr uint64_t kApplication = 1;
    MadeClass pump("Pump.qxclass", {.data = (MakeClusterTD() << GetInt64TDR()).Canonical(), .context = kApplication});
    LoadedVI station(Count, {{pump->InstanceTD(), true}}, {}, {}, "Station.vi", kApplication);
    station.Init();
    ASSERT_EQ(0, SetLogPath(station.vi, AutoPath(PathRef(folder / "pumps.log", PathRefFormatUnix()))));
    Inst value(*pump), logged(*pump);
    for (const int64_t speed : {7, 8}) {
        // The number in the object is the only thing that differs between the two records, 7 in
        // the first and 8 in the second.
        value.At<int64_t>(0) = speed;
        ASSERT_EQ(0, WriteDCOTransferData(station.space->Header(), 0, &value, kWriteFromDiagramAlways, nullptr, nullptr,
                                          false));
        EXPECT_EQ(0, LogFrontPanelData(station.vi, false));
    }
    // This removes the first record, the one with 7, so that the object with 8 moves to index 0.
    EXPECT_EQ(0, PurgeLog(station.vi, {1}));
    const int32_t first = 0;
    uint8_t invalid = 1;
    ProgRetrieveRun(&station.vi, nullptr, &first, &logged, &invalid);
    EXPECT_FALSE(invalid);
    EXPECT_EQ(8, logged.At<int64_t>(0));
}

// The log has the oldest format that will do, which doesn't keep the names in such refnums.
TEST_F(PanelLogThreadTest, NamesOfTasksAreLogged) {
    const OpenTable table;
    LoadedVI station(Count, {{MakeClassRefnumTDR("Task", "Measurements"), true}}, {}, {}, "Station.vi");
    station.Init();
    ASSERT_EQ(0, SetLogPath(station.vi, AutoPath(PathRef(folder / "tasks.log", PathRefFormatUnix()))));
    // The first call creates the file. The second has to recognise it as the log of this panel,
    // although the names are missing from the type in it.
    for (int i = 0; i < 2; i++) EXPECT_EQ(0, LogFrontPanelData(station.vi, false));
}

TEST_F(PanelLogThreadTest, PasswordsStayInTheirControls) {
    Bind(folder / "runs.log");
    SuperCluster* const panel = MakeFullPanel(program->vi, {0, 0, 100, 100});
    AddControl<StdNumeric>(panel, kNumericClass, GetInt32TDR(), {0, 0, 20, 40});
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {20, 0, 40, 40});
    Label* const shown = AddText(text, kTextPart, {20, 0, 40, 40});
    Run();
    // The flag is set between two runs, so the first record keeps its text and the second has an
    // empty one.
    TSetFlags(shown->textRec, TGetFlags(shown->textRec) | kPasswordText, false);
    Run();
    EXPECT_EQ("1 run 1", Read(0));
    EXPECT_EQ("2 ", Read(1));
    // The bytes of the file are searched as well, since an empty text from Read would not prove
    // that the password was never written.
    EXPECT_EQ(std::string::npos, folder.Read("runs.log").find("run 2"));

    // A clone's panel isn't loaded before it is needed.
    SetPanelTypes(program->vi, {GetInt32TDR(), GetStringTDR()});
    ASSERT_EQ(0, program->vi.FPData().Init(program->vi));
    const std::unique_ptr<VirtualInstrument> clone(program->vi.Clone(1));
    ASSERT_EQ(2, clone->FPData().GetCount());
    QXLocalValue secret(GetStringTDR());
    secret.SetString("secret");
    EXPECT_EQ(0, clone->FPData().SetOperateDataPtr(1, secret));
    ASSERT_EQ(0, SetLogPath(*clone, AutoPath(PathRef(folder / "runs.log", PathRefFormatUnix()))));
    // The clone has values but has not loaded a panel of its own. The text must be left out here
    // too, although the flag is only on the panel of the original.
    EXPECT_EQ(0, LogFrontPanelData(*clone, false));
    EXPECT_EQ("0 ", Read(2));
    EXPECT_EQ(std::string::npos, folder.Read("runs.log").find("secret"));
}

TEST_F(PanelLogThreadTest, ThePanelShowsRecordsAndDeletesMarkedOnes) {
    Bind(folder / "runs.log");
    for (int i = 0; i < 4; i++) Run();
    VirtualInstrument& vi = program->vi;
    SetPanelTypes(vi, {GetInt32TDR(), GetStringTDR()});
    ASSERT_EQ(0, vi.FPData().Init(vi));
    ObjectHeap* const heap = LoadPanelOf(vi, 1);
    HeapExtension(heap)->winFlags |= kFrameStatePanel;
    ASSERT_TRUE(OpenFrontPanel(&vi, true));
    WindowsFixture::Pump();
    const auto shown = [&vi] { return *static_cast<int32_t*>(vi.FPData().GetOperateDataPtr(0)); };
    LoadedVI caller(Count, {});
    caller.Init({program.get()});
    StartRetrieval(vi);
    ASSERT_TRUE(IsRetrieving(vi));
    // While records show, a caller that needs this program is refused with 1000, but the program
    // itself may still be run, as happens below.
    EXPECT_EQ(1000, caller.vi.Execution().Go()) << "it would write over what is shown";
    EXPECT_EQ(1, shown());
    // Numbers past the end are limited to the last record: of four records that is number 3, from
    // run 4.
    ShowRecord(vi, 99);
    EXPECT_EQ(3, RetrievedRecord(vi));
    EXPECT_EQ(4, shown());
    // This run adds record 4, so the log now holds runs 1 to 5.
    ASSERT_EQ(0, vi.Execution().Go()) << "a program of others, meanwhile";
    ASSERT_TRUE(WindowsFixture::PumpUntil([&vi] { return vi.GetExecState() == kVIIsIdle; }));

    WEvent key = {};
    key.what = weKey;
    key.window = HeapGetWindow(heap);
    const auto typeOneAnd = [&](uint16_t last) {
        for (const uint16_t code : {uint16_t{vkAscii}, last}) {
            key.input.virtualKey = code;
            key.input.character = code == vkAscii ? '1' : 0;
            WSendEvent(&key);
        }
    };
    // Typing 1 alone shows nothing yet. The arrow goes one further, to record 2, which came from
    // run 3, while Return below takes the typed number itself, record 1 from run 2.
    typeOneAnd(vkUp);
    EXPECT_EQ(3, shown()) << "the one after that which was typed";
    int32_t next = 0;
    EXPECT_EQ(0, ReadDCOTransferData(program->Get(), 0, &next, kReadAlways, nullptr, nullptr));
    EXPECT_EQ(3, next) << "with which a run would begin";
    typeOneAnd(vkReturn);
    EXPECT_EQ(2, shown());
    // The handler below is a plain function pointer and can't capture anything, so its counter is
    // static.
    static int32_t offered;
    offered = 0;
    EXPECT_EQ(0, SetKeyboardHandlerProc(
                     1, [](const KeyboardHookRecord*, uint32_t) { return ++offered; }, 0, 0));
    key.input.virtualKey = vkPageDown;
    WSendEvent(&key);
    EXPECT_EQ(1, offered) << "what is no use there may be for somebody else";
    EXPECT_EQ(0, SetKeyboardHandlerProc(0, nullptr, 0, 0));
    EXPECT_FALSE(AnyRecordMarked(vi));
    ShowRecord(vi, 0);
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(heap, &toolbar, &band));
    WEvent press = {};
    press.what = weMouseDown;
    press.window = key.window;
    press.input.where = {int16_t(band.top + 10), int16_t(band.left + 83)};
    key.input.virtualKey = vkAscii;
    // The log has records 0 to 4. Typing 9 and clicking marks nothing, while 1 is shown and marked
    // by the same click.
    for (const char digit : {'9', '1'}) {
        key.input.character = uint32_t(digit);
        WSendEvent(&key);
        EXPECT_TRUE(ToolbarMouseDown(heap, press));
        EXPECT_EQ(digit == '1', AnyRecordMarked(vi)) << "there is no record 9";
    }
    EXPECT_EQ(2, shown()) << "the record that was typed is marked";
    // Record 1, from run 2, goes. Runs 1, 3, 4 and 5 remain, so run 3 moves to the number that was
    // shown.
    PurgeMarkedRecords(vi);
    EXPECT_EQ("3 run 3", Read(1));
    EXPECT_EQ("5 run 5", Read(-1));
    EXPECT_EQ(3, shown()) << "what follows";
    ClosePanel(heap);
    WindowsFixture::Pump();
    EXPECT_FALSE(IsRetrieving(vi));
    EXPECT_EQ(kVIIsIdle, caller.vi.GetExecState());
    EXPECT_EQ("5 run 5", Read(3));
    // The caller ends with this test, but the program lives until TearDown and must not keep it in
    // its list.
    program->vi.Settings().callers.Remove(&caller.vi);
}

// The caller would write over them, and couldn't run again.
TEST_F(PanelLogThreadTest, NoRecordsShowWhileACallerRuns) {
    constexpr uint32_t kRetrieveItem = 844;
    Bind(folder / "runs.log");
    Run();
    VirtualInstrument& vi = program->vi;
    SetPanelTypes(vi, {GetInt32TDR(), GetStringTDR()});
    ASSERT_EQ(0, vi.FPData().Init(vi));
    ObjectHeap* const heap = LoadPanelOf(vi, 1);
    ASSERT_TRUE(OpenFrontPanel(&vi, true));
    WindowsFixture::Pump();
    // The diagram gives back -state instead of its end, so this caller is still running when the
    // menu item is chosen, until it is aborted below.
    LoadedVI caller([](DSHeader*, QE*, int64_t state) { return -state; }, {}, {program.get()});
    caller.Init({program.get()});
    ASSERT_EQ(0, caller.vi.Execution().Go());
    DoAppMenuCommand(0, 0, kRetrieveItem, heap);
    EXPECT_FALSE(IsRetrieving(vi));
    vi.flags |= viReentrant;  // calls run in clones, which have panels of their own
    // The same item starts the view and ends it again, hence true and then false.
    for (const bool shows : {true, false}) {
        DoAppMenuCommand(0, 0, kRetrieveItem, heap);
        EXPECT_EQ(shows, IsRetrieving(vi));
    }
    vi.flags &= ~viReentrant;
    // The program is no longer reentrant, so the view is possible again only once the caller has
    // stopped.
    EXPECT_EQ(0, caller.vi.Execution().Abort());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&caller] { return caller.vi.GetExecState() == kVIIsIdle; }));
    DoAppMenuCommand(0, 0, kRetrieveItem, heap);
    EXPECT_TRUE(IsRetrieving(vi));
    ClosePanel(heap);
    WindowsFixture::Pump();
    vi.Settings().callers.Remove(&caller.vi);
}

class PanelLogWithoutDisplayThreadTest : public ExecSystemThreadTest {};
// Without a display nobody can be asked about a log that fails. The completion must neither wait
// for an answer nor give up logging for the runs that follow.
TEST_F(PanelLogWithoutDisplayThreadTest, AFailedLogIsNotTheLast) {
    ASSERT_FALSE(WStartUserInterface());
    ASSERT_FALSE(gDebugSwitches.unattended) << "nobody has said so";
    const StartTypes start;
    const TempFolder folder;
    ASSERT_EQ(0, GetFileIOService()->Acquire());
    ASSERT_EQ(0, NewTypeManager());
    Start();
    {
        LoadedVI program([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; }, {{GetInt32TDR(), true}});
        program.Init();
        ASSERT_EQ(0, SetLogPath(program.vi, AutoPath(PathRef(folder / "share/runs.log", PathRefFormatUnix()))));
        // The folder is missing, so this record is lost. The next two are written once the folder
        // is there, which makes the count 2.
        LogAtCompletion(program.vi);
        std::filesystem::create_directory(folder / "share");
        LogAtCompletion(program.vi);
        LogAtCompletion(program.vi);
        int32_t count = 0;
        EXPECT_EQ(0, CountLogRecords(program.vi, &count));
        EXPECT_EQ(2, count);
    }
    FinishExec();
    DisposeTypeManager();
    EXPECT_EQ(0, GetFileIOService()->Release());
}

class LogChoiceThreadTest : public DialogUserTest {};
TEST_F(LogChoiceThreadTest, AWrongFileIsNoticedBeforeARunIsLost) {
    const AppTexts texts;
    const TempFolder folder;
    program = std::make_unique<LoadedVI>([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; });
    program->Init();
    const PathRef notes(folder.Write("notes.txt", "no log"), PathRefFormatUnix());
    ASSERT_EQ(0, SetLogPath(program->vi, AutoPath(notes)));
    int32_t questions = 0;
    // Each answer is set up before the key that opens the next window, because the press may not
    // return until that window is done. The first dialog is confirmed with the text file, the
    // question about it is dismissed, and the dialog that comes back is cancelled.
    AnswerNext(nullptr, [&](WindHandle dialog) {
        AnswerNext(dialog, [&](WindHandle question) {
            questions++;
            AnswerNext(question, [](WindHandle again) { Press(again, vkEscape); });
            Press(question, vkEscape);
        });
        Press(dialog, vkReturn);
    });
    // Cancelling in the end gives 43, after a single question about the wrong file.
    EXPECT_EQ(43, ChooseLogFile(program->vi));
    EXPECT_EQ(1, questions);
}

// The user reads what is wrong, chooses the same file, reads it again, and chooses a new one.
TEST_F(LogChoiceThreadTest, TheNextVersionOfAPanelGetsALogOfItsOwn) {
    const AppTexts texts;
    const StartTypes types;
    const TempFolder folder;
    ASSERT_EQ(0, GetFileIOService()->Acquire());
    const AutoPath log(PathRef(folder / "runs.log", PathRefFormatUnix()));
    const Diagram ends = [](DSHeader*, QE*, int64_t) -> int64_t { return kEndOfDiagram; };
    LoadedVI former(ends, {{GetInt32TDR(), true}});
    former.Init();
    // Both programs get the same path, but one logs a number and the other a text, so the existing
    // file does not fit the second.
    ASSERT_EQ(0, SetLogPath(former.vi, log));
    EXPECT_EQ(0, LogFrontPanelData(former.vi, false));
    program = std::make_unique<LoadedVI>(ends, std::vector<Terminal>{{GetStringTDR(), true}});
    program->Init();
    ASSERT_EQ(0, SetLogPath(program->vi, log));
    int32_t choices = 0;
    // It has to be a std::function with a name, because it hands itself in again to answer the
    // next window.
    std::function<void(WindHandle)> user = [&](WindHandle window) {
        if (!window || !WIsVisible(window)) return Answer(user);
        // The count goes up only while a file dialog is open, so message windows are simply
        // confirmed with Return. The first choice keeps the same file, and the second types "new"
        // before confirming.
        if (FileDialogIsOpen() && ++choices == 2) {
            for (const KeySym letter : {XK_n, XK_e, XK_w}) SendKey(window, letter);
            WindowsFixture::Pump();
        }
        Press(window, vkReturn);
        // After the second choice nobody answers any more, so a further window would not be
        // confirmed.
        if (choices < 2) Answer(user);
    };
    Answer(user);
    LogAtCompletion(program->vi);
    EXPECT_TRUE(std::filesystem::exists(folder / "new"));
    int32_t count = 0;
    for (VirtualInstrument* const vi : {&former.vi, &program->vi}) {
        EXPECT_EQ(0, CountLogRecords(*vi, &count));
        // One record in each shows that the new program wrote to its own file and left that of the
        // former one alone.
        EXPECT_EQ(1, count);
        // The logs are closed while the file service is still held. The program belongs to the
        // fixture and outlives this test.
        CloseLog(*vi);
    }
    EXPECT_EQ(0, GetFileIOService()->Release());
}

}  // namespace
