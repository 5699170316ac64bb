// Many programs at once, with their panels: they share queues, write files, talk over the network and call each other,
// while a user clicks, types, closes panels and opens them again. A few seconds of it in every run of the tests; for as
// long as one likes with
//
//     ENDURANCE_MINUTES=60 build/sanitized/qxrt_tests --gtest_filter='EnduranceThreadTest*'
//
// which prints how much memory is in use, and fails when that keeps growing.
#include <X11/keysym.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <random>
#include <sstream>

#include "Texts.h"
#include "XServer.h"
#include "actions/PanelClick.h"
#include "appcore/EngineCore.h"
#include "appcore/Main.h"
#include "network/NetFixture.h"
#include "qxrt/Files.h"
#include "qxrt/Main.h"
#include "qxrt/NetworkRoutines.h"
#include "qxrt/Synchronization.h"
#include "saveload/SavedVI.h"
#include "vi/VISet.h"
#include "windows/LaunchDocuments.h"

namespace {

// Programs run on several threads, hence the atomics. Two of them also hand out numbers: gSent for
// the next line in the queue, gFiles for the file of the next job.
std::atomic<int64_t> gTurns, gSent, gTaken, gLines, gEchoes, gCalls, gOpened, gFaults, gFiles;
constexpr std::atomic<int64_t>* kTotals[] = {&gTurns, &gTaken, &gLines, &gEchoes, &gCalls};  // of each kind of program
std::string gFolder;

// Faults are counted as well as reported, so that the lines printed during a long run show them.
void Check(bool isRight, const char* what) {
    if (isRight) return;
    gFaults++;
    ADD_FAILURE() << what;
}

// What a run of a program has in hand.
struct Job {
    // The common queue has a name, so each job gets the same one. The other has none and nothing
    // is ever put into it: waiting there until the time is up serves as a pause.
    Job(QE* element, const std::string& path) : path(path) {
        Check(!types.AddTD(GetStringTDR(), 0, &text), "types");
        const LongText name("endurance");
        const LStrHandle handle = name.Get();
        Check(!QueueObtain(element, &handle, &types, int32_t(text), 1, nullptr, &queue, -1, 0), "the common queue");
        Check(!QueueObtain(element, nullptr, &types, int32_t(text), 1, nullptr, &never, -1, 0), "a queue of its own");
        const auto onTime = [](void* record) { QueueTimeoutRead(static_cast<RelaunchData*>(record)); };
        Check(!InitRelaunchData(&take, element, queue, 0, onTime, line.Var(), 0, 0), "a wait");
        Check(!InitRelaunchData(&pause, element, never, 0, onTime, nothing.Var(), 0, 0), "a pause");
        // These nodes point into the job itself, so it must stay where it is; RunProgram keeps it
        // on the heap.
        wait.connectionOut = &far;
        wait.remoteAddress = address.Var();
        read.data = line.Var();
        write.written = &written;
    }
    // The waits refer to the queues, so they are taken down before the queues are released.
    ~Job() {
        CloseConnections();
        UninitRelaunchData(&take);
        UninitRelaunchData(&pause);
        for (const uint32_t refnum : {queue, never})
            QueueRelease1(nullptr, refnum, 0, nullptr, nullptr, -1, nullptr, 0);
    }
    // The numbers become 0, so a second call does nothing, and TalkToItself sees that it has to
    // connect again.
    void CloseConnections() {
        for (uint32_t* const one : {&near, &far, &listener}) {
            if (*one) TCPCloseConCover(*one);
            *one = 0;
        }
    }

    const std::string path;
    DSTM types;
    RelaunchData take = {}, pause = {};
    uint32_t text = 0, queue = 0, never = 0;
    int32_t turns = 0;
    LongText line, nothing, address, host{"127.0.0.1"};
    uint32_t listener = 0, near = 0, far = 0, written = 0;
    uint16_t port = 0;
    NetworkNode listen = {};
    TCPOpenNode open = {};
    TCPWaitNode wait = {};
    TCPReadNode read = {};
    TCPWriteNode write = {};
    ParamTable call = {};
};

// Each is what one kind of program does in a turn: the next state, or 0 when the element goes on by itself.
constexpr int64_t kParked = 0, kTurn = 20, kPause = 40, kNextTurn = 41, kLeaves = 42;

// Puts three lines into the common queue, then takes lines until it finds none for a while. Those
// it takes may come from other programs.
int64_t ShareLines(DSHeader*, QE* element, Job& job, int64_t state) {
    if (state == kTurn) {
        for (int32_t i = 0; i < 3; i++) {
            const std::string number = std::to_string(gSent++);
            LongText sent(number + "=" + number);
            Check(QueueEnqueue(element, job.queue, 2, sent.Var(), -1, &job.take) == kDidNotWait, "there is room");
        }
    }
    // In a new turn nothing has been taken yet. When the element is resumed, the line, the timeout
    // or the release is already in the job and is looked at first.
    for (bool isThere = state != kTurn;; isThere = true) {
        if (isThere) {
            if (job.take.isReleased) return kLeaves;
            if (job.take.hasNoData) return kPause;
            const std::string line = job.line.Str();
            const size_t middle = line.size() / 2;
            Check(line.size() % 2 && line.substr(0, middle) == line.substr(middle + 1), "a line is whole");
            gTaken++;
        }
        // Both are set before the call, because another thread may resume the element as soon as
        // it is parked, and an old timeout must not be taken for a new one.
        element->resumeState = kTurn + 1;
        job.take.hasNoData = 0;
        const MgErr err = QueueDequeue(element, job.queue, job.line.Var(), 5, &job.take, 0);
        // kDidNotWait means that a line is here already and the loop goes on; 0 means that the
        // element is parked until one comes or the time is up.
        if (err != kDidNotWait) return err ? kLeaves : kParked;
    }
}

// It never parks, so it does its whole work in one step, whatever the state.
int64_t WriteLines(DSHeader*, QE*, Job& job, int64_t) {
    const AutoPath path(P(job.path));
    File file = nullptr;
    // Turns 0, 500, 1000 and so on empty the file, which keeps it at 8000 bytes or less.
    MgErr err = FMOpen(&file, path, job.turns % 500 ? kOpenReadWrite : kOpenWriteOnlyTruncate, kDenyWriteOnly);
    if (err) err = FCreate(&file, path, 0600, kOpenReadWrite, kDenyWriteOnly, nullptr);
    Check(!err, "its file");
    if (err) return kPause;
    uint32_t size = 0, count = 0;
    Check(!FGetEOF(file, &size) && size % 16 == 0 && !FMSeek(file, 0, kFromEnd), "the end of its file");
    char line[17];
    // Fifteen digits and the line's end make 16 bytes, and the closing null needs the seventeenth.
    // With 32 bytes in the file, the next line says 2.
    snprintf(line, sizeof line, "%015u\n", size / 16);
    Check(!FMWrite(file, 16, &count, line) && count == 16, "a line into its file");
    Check(!FMClose(file), "its file closes");
    gLines++;
    return kPause;
}

// One element plays both ends of a connection. Each step begins a call and names the next state; a
// call that is still in progress parks the element, and one that is done lets the loop go straight
// on.
int64_t TalkToItself(DSHeader*, QE* element, Job& job, int64_t state) {
    if (state == kTurn && job.far) state = kTurn + 3;  // it is connected
    for (;; state++) {
        element->resumeState = state + 1;
        MgErr err = 0;
        switch (state) {
            case kTurn:
                // The listener reports the port it got, and the open below connects to that one.
                err = TCPCreateListenCover(&job.listen, 0, 0, nullptr, &kLoopback, &job.listener, &job.port);
                job.open.node.clump = element;
                if (!err) err = TCPOpenConCover(&job.open, 20000, nullptr, job.port, &job.near, job.host.Var());
                break;
            case kTurn + 1:
                Check(!TCPFinishWait(&job.open.node), "a connection");
                // Only now does it accept: TCP completes a connection to a listening socket
                // without waiting for that, so one element can do the two in turn.
                job.wait.listener = job.listener;
                job.wait.node.clump = element;
                err = TCPWaitListenCover(&job.wait);
                break;
            case kTurn + 2:
                err = TCPFinishWait(&job.wait.node);
                break;
            case kTurn + 3:
                // The number has seven digits, as in 1000012 for turn 12, and the read below asks
                // for just as many bytes.
                job.line = LongText(std::to_string(1000000 + job.turns));
                job.write.node.clump = element;
                err = TCPWriteCover(job.near, job.line.Var(), 20000, &job.write, 0);
                break;
            case kTurn + 4:
                job.read.node.clump = element;
                err = TCPReadCover(job.far, 7, 20000, &job.read, 0);
                break;
            default:
                Check(job.line.Str() == std::to_string(1000000 + job.turns), "what was sent arrives");
                gEchoes++;
                // After turns 49, 99 and so on everything is closed, so that connecting is
                // exercised over and over.
                if (job.turns % 50 == 49) job.CloseConnections();
                return kPause;
        }
        if (err == kErrInProgress) return kParked;
        Check(!err, "the network");
        if (err) return kLeaves;
    }
}

// The first step hands the element over to the callee: it notes where to go on, puts the callee's
// header in place as the owner of the code and returns 1, which also ends the loop in RunProgram.
// Back from the call, only the pause is left.
int64_t CallOther(DSHeader* program, QE* element, Job& job, int64_t state) {
    if (state != kTurn) return kPause;
    job.call.tag = ParamTable::kTag;
    job.call.site.number = 1;
    element->callSite = &job.call.site;
    element->savedState = kTurn + 1;
    element->codeOwner = (*reinterpret_cast<DataSpace**>(program->dataSpace->Value(kCallee)))->Header();
    return 1;
}
int64_t IsCalled(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gCalls++;
    return kEndOfDiagram;
}

// Drives one program: states before the diagram go to LoadedVI, the others alternate between the
// work of its kind and a pause. The job lives from the first step of a run to its last.
template <int64_t (*work)(DSHeader*, QE*, Job&, int64_t)>
int64_t RunProgram(DSHeader* program, QE* element, int64_t state) {
    if (state < kDiagram) return LoadedVI::Run(program, element, state);
    // The program's own data space keeps the pointer while the element is parked. The value there
    // is an unsigned 64 bit number, wide enough for it.
    Job*& job = *reinterpret_cast<Job**>(program->dataSpace->Value(kMoreValue));
    if (state == kDiagram) {
        job = new Job(element, gFolder + "/" + std::to_string(gFiles++));
        state = kTurn;
    }
    while (state != kParked && state != 1) {
        // Asked before each step, so a program whose panel closes gives up its job wherever it
        // was. The pointer is cleared for the next run.
        if (element->rAction || state == kLeaves) {
            delete std::exchange(job, nullptr);
            return kEndOfDiagram;
        }
        if (state == kPause) {
            gTurns++;
            const int32_t count = ++job->turns;
            // The panel shows the count of turns, so there is something to draw while the user
            // acts.
            WriteDCOTransferData(program, 0, &count, kWriteFromDiagram, nullptr, nullptr, 0);
            element->resumeState = kNextTurn;
            // Nothing ever arrives in this queue, so any result but 0 means that the wait did not
            // begin.
            const MgErr err = QueueDequeue(element, job->never, job->nothing.Var(), 5, &job->pause, 0);
            state = err ? kLeaves : kParked;
        } else {
            state = work(program, element, *job, state == kNextTurn ? kTurn : state);
        }
    }
    return state;
}

// What the user does, a step every few milliseconds.
struct User {
    // The fixed seed gives the same choices in each run; what they meet still depends on timing.
    std::minstd_rand random{1};
    std::vector<std::string> files;

    int32_t UpTo(int32_t end) { return static_cast<int32_t>(random() % static_cast<uint32_t>(end)); }
    void Act() {
        std::vector<WindHandle> windows;
        // The list is made anew for each step, since windows come and go between them.
        for (WindHandle at = WFirstWindow(); at; at = WNextWindow(at))
            if (WGetStyle(at) != kEventHandlerStyle) windows.push_back(at);
        const auto count = static_cast<int32_t>(windows.size());
        const WindHandle window = count ? windows[UpTo(count)] : nullptr;
        // Of a hundred steps with enough windows, about 5 open a panel, 3 close one, 12 press a
        // key and 80 click, 10 of these with button 4 or 5.
        const int32_t what = UpTo(100);
        if (count < 10 || what < 5) {  // the last one that closes would end the application
            gOpened++;
            PostOpenDocument(P(files[UpTo(static_cast<int32_t>(files.size()))]), 0);
        } else if (what < 8) {
            WSendCloseBox(window);
        } else if (what < 20) {
            SendKey(window, std::array{XK_Tab, XK_Return, XK_5, XK_Escape, XK_Up}[UpTo(5)]);
        } else {
            Click(window, UpTo(200), UpTo(90), what < 30 ? 4 + UpTo(2) : 1);
        }
    }
};

// The second number of statm counts resident pages, taken here as 4096 bytes each: 51200 pages are
// 200 MB.
int64_t MemoryInUse() {  // megabytes
    int64_t all = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    return resident * 4096 >> 20;
}

TEST(EnduranceThreadTest, ManyProgramsAndAUser) {
    ASSERT_TRUE(StartXServer());
    const TempFolder folder;
    gFolder = folder.Path();
    // The function posted to the UI thread captures nothing, so it can only reach a user that is
    // static.
    static User user;
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    SavedMore more;
    more.value = GetUInt64TDR();
    more.terminals = {{GetInt32TDR(), true}, {GetInt32TDR(), false}};
    SaveVI<IsCalled>(folder, "callee.vi", 1, nullptr, 0, true, false, more);
    std::vector<std::string> words = {"/opt/lab/bench", "-pref", folder / "my.conf"};
    for (int32_t i = 0; i < 20; i++) {
        const std::string name = "program" + std::to_string(i) + ".vi";
        // The kind of work is a template argument of RunProgram, so each kind is saved with a
        // function of its own. Twenty programs make five of each.
        const auto save = [&]<int64_t (*work)(DSHeader*, QE*, Job&, int64_t)>(const char* callee) {
            SaveVI<RunProgram<work>>(folder, name.c_str(), 1, callee, 0, true, true, more);
        };
        if (i % 4 == 0) save.operator()<ShareLines>(nullptr);
        if (i % 4 == 1) save.operator()<WriteLines>(nullptr);
        if (i % 4 == 2) save.operator()<TalkToItself>(nullptr);
        if (i % 4 == 3) save.operator()<CallOther>("callee.vi");
        words.push_back(folder / name.c_str());
        user.files.push_back(words.back());
    }
    // QXRTMain starts an engine itself, so the one used for saving has to end first.
    StopEngineCore();

    const char* const minutes = getenv("ENDURANCE_MINUTES");
    const int32_t seconds = minutes ? 60 * atoi(minutes) : 3;
    std::vector<int64_t> memory;
    // QXRTMain holds this thread until the application quits, so the user needs another one.
    std::thread hand([&] {
        while (GetEngineState() != EngineState::kRuns) ThSleep(1);
        for (int32_t second = 0; second < seconds; second++) {
            // Fifty steps with 20 ms between them make about a second.
            for (int32_t i = 0; i < 50; i++, ThSleep(20))
                PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { user.Act(); }, 0, 0, 0, 0);
            if (second % 60) continue;
            memory.push_back(MemoryInUse());
            if (minutes)
                std::cerr << second / 60 << " min, " << memory.back() << " MB, " << gTurns << " turns, " << gTaken
                          << "/" << gSent << " lines, " << gLines << " in files, " << gEchoes << " echoes, " << gCalls
                          << " calls, " << gOpened << " opened, " << gFaults << " faults\n";
        }
        // On a busy machine the panels alone may take that long to open, and the programs start after them.
        const auto isIdle = [](const std::atomic<int64_t>* total) { return *total == 0; };
        // Waits for up to a minute more, until each kind of program has done something.
        for (int32_t i = 0; i < 3000 && std::any_of(std::begin(kTotals), std::end(kTotals), isIdle); i++) ThSleep(20);
        WQuit();
    });
    std::vector<char*> pointers;
    for (std::string& word : words) pointers.push_back(word.data());
    pointers.push_back(nullptr);
    EXPECT_EQ(0, QXRTMain(words[0].c_str(), static_cast<int32_t>(words.size()), pointers.data()));
    hand.join();
    for (const auto* const total : kTotals) EXPECT_GT(*total, 0);
    EXPECT_EQ(0, gFaults);
    // Memory is noted once a minute, so only runs of more than ten minutes are judged. The first
    // third counts as warming up: with 200 MB at that point, the last value must stay below 240.
    if (memory.size() > 10) {
        EXPECT_LT(memory.back(), memory[memory.size() / 3] * 11 / 10 + 20) << "it keeps growing";
    }
}

}  // namespace
