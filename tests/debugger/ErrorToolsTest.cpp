/*
 * Runs messages through the debug sink and checks what arrives in the log, on stderr, in the cache
 * and in the exit signal. The fixture writes settings, acquires the debug service, reads the
 * switches and installs the sink; Stop undoes this, so a test can play several runs of the
 * program. Tests that call Start log into their own folder, and the others log into /tmp under a
 * user name made for the test. Messages that end the process run in a child, whose log the parent
 * reads afterwards. The last tests look at how log times and zone offsets are made.
 */
#include "debugger/ErrorTools.h"

#include <csignal>
#include <cstring>
#include <thread>
#include <vector>

#include "ConfigFixture.h"
#include "QXManager/LStrOutput.h"
#include "Texts.h"
#include "debugger/CrashHandler.h"
#include "debugger/LogText.h"
#include "linker/LinkIdentityBreadCrumb.h"
#include "linker/LinkIds.h"
#include "mgcore/BreadCrumbs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringOutput.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"

namespace fs = std::filesystem;
using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

namespace {

// The engine's sink, with settings of the test's own and a user whose logs nobody else has.
class ErrorToolsTest : public ConfigTest {
protected:
    // The folder's name serves as the user name, which ends up in the names of the logs in /tmp.
    // OwnLogs finds them by it. The old value is copied, since setenv may invalidate what getenv
    // returned.
    ErrorToolsTest() {
        if (const char* former = getenv("USER")) m_formerUser = former;
        setenv("USER", folder.Path().filename().c_str(), 1);
    }
    // The service is released before its logs are removed. An empty m_formerUser means that USER
    // was not set, so it is unset again.
    ~ErrorToolsTest() override {
        Stop();
        for (const fs::path& log : OwnLogs()) fs::remove(log);
        m_formerUser.empty() ? unsetenv("USER") : setenv("USER", m_formerUser.c_str(), 1);
    }
    // The settings go into the section that is opened here, one to a line, and each needs its own
    // line end.
    void Start(const std::string& settings) {
        Put("[testRT]\nDWarnLogPath=" + (folder / "log") + "\n" + settings);
        StartAsIs();
    }
    // Starts with whatever settings are there: none gives a log in /tmp, and after a Stop those of
    // the former run still hold. A failing ASSERT leaves only this method, with m_started still
    // false, so that Stop won't release what was not acquired.
    void StartAsIs() {
        ASSERT_EQ(0, GetDBGService()->Acquire());
        ReadDebugSwitches();
        SetDebugOutputProc(DBDebugSink);
        m_started = true;
    }
    // Can be called twice, as happens when a test stops by itself and the destructor does so
    // again: m_started lets only the first call release the service. Clearing the switches also
    // undoes what a test has set by hand.
    void Stop() {
        if (m_started) GetDBGService()->Release();
        m_started = false;
        SetDebugOutputProc(nullptr);
        gDebugSwitches = {};
    }
    std::string LogText() { return folder.Read("log"); }
    int CountInLog(const std::string& text) {
        const std::string log = LogText();
        int count = 0;
        // The search goes on one character after each match, so overlapping matches would count
        // too.
        for (size_t at = 0; (at = log.find(text, at)) != log.npos; at++) count++;
        return count;
    }
    std::vector<fs::path> OwnLogs() {
        std::vector<fs::path> logs;
        for (const auto& entry : fs::directory_iterator("/tmp")) {
            const std::string name = entry.path().filename();
            // The test's folder bears the same name and must not be taken for a log, because the
            // destructor removes all that is returned.
            if (name.find(folder.Path().filename()) != name.npos && entry.path() != folder.Path())
                logs.push_back(entry);
        }
        return logs;
    }

private:
    std::string m_formerUser;
    bool m_started = false;
};

}  // namespace

TEST_F(ErrorToolsTest, AWarningIsABlockWithItsStack) {
    Start("");
    DebugStream("mgcore/File", 7, kDWarn).SetHash(0xAB) << "it broke";
    // DPrintfLogging isn't set here, so a plain trace message must leave nothing in the log.
    DebugStream("mgcore/File", 8, kDPrintf) << "not logged";
    const std::string log = LogText();
    // Position 0 means that the log begins with the header of the block.
    EXPECT_EQ(0u, log.find("####\n#Date: 20")) << log;
    EXPECT_NE(log.npos, log.find("\n#AppName: test\n#Version: 22.3\n#AppKind: AppLib\n")) << log;
    EXPECT_NE(log.npos,
              log.find("\nDWarn 0x000000AB: it broke\nmgcore/File(7) : DWarn 0x000000AB: it broke\n[ExecSys:none]\n"
                       "</DEBUG_OUTPUT>\n\n0x0000"))
        << log;
    EXPECT_EQ(log.npos, log.find("not logged"));
}

namespace {

// A crumb counts from its construction to its destruction. It keeps only the pointer to its label,
// so the text must outlive it; the tests pass literals.
struct Crumb final : DbgInfoBreadCrumb {
    explicit Crumb(const char* what) : label(what) {}
    void DumpCrumb(StringOutput& out) const override { FormatBreadCrumbLine(out, nullptr, nullptr, label); }
    const char* const label;
};

}  // namespace

TEST_F(ErrorToolsTest, AWarningTellsWhatTheUserInterfaceWasDoing) {
    // The crumbs are those of the start-up thread, so the test's thread has to register as such
    // before it makes any.
    ThRegisterStartUpThread();
    Start("");
    const Crumb opening("opening a panel");
    { const Crumb over("what is over"); }
    const Crumb loading("loading its images");
    // Without a path the line shows the name in parentheses, with one it shows the quoted path.
    const LinkIdentityBreadCrumb ofVI("Loading", LinkId("a.vi", 1, nullptr));
    const LinkIdentityBreadCrumb ofFile("Loading", LinkId("b.vi", 1, "/x/b.vi"));
    DebugStream("a", 1, kDWarn) << "it broke";
    std::thread([] { DebugStream("a", 2, kDWarn) << "elsewhere"; }).join();
    // The newest crumb comes first, and the one whose block has ended is missing. The count stays
    // at one because the warning of the other thread doesn't repeat these crumbs.
    EXPECT_EQ(1, CountInLog("*** Dumping Bread Crumb Stack ***\n"
                            "#** Loading: \"/x/b.vi\"\n#** Loading: (a.vi)\n"
                            "#   loading its images\n#   opening a panel\n*** End Dump ***\n"))
        << LogText();
}

TEST_F(ErrorToolsTest, LimitsAndSkipListsKeepTheLogShort) {
    Start("MaxDWarnsLogged=2\nMaxDPrintfsLogged=1\nDPrintfLogging=True\nDebugLogSkipList=\"file(7):noise\"\n");
    // "some NOISE" comes second, when one warning of two is logged, so it is the list and not the
    // limit that drops it. The third and not the fourth text then fills the limit.
    for (const char* text : {"warning", "some NOISE", "warning", "warning"}) DebugStream("a/File", 8, kDWarn) << text;
    DebugStream("a/File", 7, kDWarn) << "warning";
    // Internal warnings are held to MaxDPrintfsLogged, so one of two remains. Dumps fall under
    // neither limit, and all three are logged.
    for (int i = 0; i < 2; i++) DebugStream("a/File", 8, kDWarnInternal) << "internal";
    for (int i = 0; i < 3; i++) DebugStream("a/File", 8, kDDump) << "dump";
    EXPECT_EQ(2, CountInLog("<DEBUG_OUTPUT>"));
    EXPECT_EQ(0, CountInLog("NOISE"));
    EXPECT_EQ(1, CountInLog("internal\n"));
    EXPECT_EQ(3, CountInLog("dump\n"));
}

TEST_F(ErrorToolsTest, InternalWarningsCanBePromoted) {
    Start("debugkeys=True\n");
    DebugStream("a", 1, kDWarnInternal) << "internal";
    EXPECT_EQ(1, CountInLog("<DEBUG_OUTPUT>"));
    Stop();
    // With debugkeys an internal warning was treated as a full one. This setting turns that off,
    // and as DPrintfLogging is not set either, nothing is logged.
    const int32_t promote = 0;
    CfgWrite(FourCC("Bool"), ShortText("promoteDWarnInternals"), &promote);
    StartAsIs();
    DebugStream("a", 1, kDWarnInternal) << "internal";
    // Zero also shows that the second run began a new log, since the first had put the same word
    // into the old one.
    EXPECT_EQ(0, CountInLog("internal"));
}

TEST_F(ErrorToolsTest, AlertsComeOncePerLocationAndNeverUnattended) {
    Start("DWarnDialog=True\n");
    CaptureStderr();
    for (int32_t line : {7, 7, 8}) DebugStream("a/File", line, kDWarn).SetHash(0xAB) << "it broke";
    gDebugSwitches.unattended = 1;
    DebugStream("a/File", 9, kDWarn) << "it broke";
    const std::string alerts = GetCapturedStderr();
    EXPECT_EQ(0u, alerts.find("Internal Warning 0x000000AB :  \"File\", line 7\nQarnix version 22.3\n")) << alerts;
    EXPECT_NE(alerts.npos, alerts.find("line 8\n"));
    EXPECT_EQ(alerts.npos, alerts.find("line 7\n", 80));
    EXPECT_EQ(alerts.npos, alerts.find("line 9\n"));
}

TEST_F(ErrorToolsTest, DebuggingEchoesAndPrints) {
    Start("debugging=True\n");
    GetDebugPrintMirror()->SetOn(true);
    CaptureStderr();
    DebugStream("a", 1, kDPrintf) << "trace";
    DebugStream("a", 1, kDWarn).SetHash(1) << "warning";
    const uint32_t lines = DBPrintf("%d %s", 5, "five");
    // A message is cut to 4096 characters, and the line end is added after the cut.
    DBPrintf("%s", std::string(5000, 'x').c_str());
    const std::string echoed = GetCapturedStderr();
    EXPECT_EQ("trace\na(1) : DWarn 0x00000001: warning [ExecSys:none]\n5 five\n" + std::string(4096, 'x') + "\n",
              echoed);
    // The mirror holds the same text as stderr, including the cut.
    EXPECT_EQ(echoed, StrOf(GetDebugPrintMirror()->Text()));
    // Three messages had been echoed when DBPrintf returned, hence at least 3. With debugging off
    // it returns 0.
    EXPECT_LE(3u, lines);
    gDebugSwitches.debugging = 0;
    EXPECT_EQ(0u, DBPrintf("silent"));
}

TEST_F(ErrorToolsTest, AStoppedTerminalStopsNobody) {
    Start("debugging=True\n");
    int ends[2];
    // Nobody reads this pipe while it stands in for stderr. The 200 messages make 200,000 bytes,
    // more than the 64 KiB a Linux pipe usually holds, so a plain blocking write would wait
    // forever.
    ASSERT_EQ(0, pipe(ends));
    const int terminal = dup(2);
    dup2(ends[1], 2);
    const uint32_t start = MilliSecs();
    for (int i = 0; i < 200; i++) DebugStream("a", 1, kDPrintf) << std::string(1000, 'x').c_str();
    const uint32_t took = MilliSecs() - start;
    // The real stderr is put back before the check, so that a failure can be seen.
    dup2(terminal, 2);
    for (const int end : {terminal, ends[0], ends[1]}) close(end);
    EXPECT_GT(3000u, took);
    gDebugSwitches.debugging = 0;
}

TEST_F(ErrorToolsTest, TheCacheGivesWarningsOnce) {
    Start("");
    EXPECT_STREQ("", GetDbgCache(0));
    DebugStream("a", 1, kDWarn).SetHash(1) << "one";
    EXPECT_STREQ("a(1) : DWarn 0x00000001: one\n", GetDbgCache(0));
    // Reading empties the cache, so the same warning isn't given twice.
    EXPECT_STREQ("", GetDbgCache(0));
    DebugStream("a", 1, kDWarn) << "two";
    // An argument of 1 gives nothing and ends the collecting: "two" is dropped, and "three" isn't
    // there for the next call either. The call at the end leaves the cache in this state for later
    // tests.
    EXPECT_STREQ("", GetDbgCache(1));
    DebugStream("a", 1, kDWarn) << "three";
    EXPECT_STREQ("", GetDbgCache(0));
    GetDbgCache(1);
}

TEST_F(ErrorToolsTest, TheLogOfTheLastRunIsKept) {
    // No log path is set, so both runs use the log in /tmp. The start of the second run puts the
    // first log aside, and GetLogFilePath names that one. Hence two files at the end.
    StartAsIs();
    DebugStream("a", 1, kDWarn) << "first run";
    Stop();
    StartAsIs();
    PathRef last;
    EXPECT_EQ(0, GetLogFilePath(&last));
    EXPECT_EQ(kErrBadArg, GetLogFilePath(nullptr));
    std::ifstream stream(last.ToString());
    const std::string text(std::istreambuf_iterator<char>(stream), {});
    EXPECT_NE(text.npos, text.find("first run"));
    EXPECT_EQ(2u, OwnLogs().size());
}

TEST_F(ErrorToolsTest, ALogIsNeverWrittenThroughSomebodysLink) {
    const std::string victim = folder.Write("victim", "precious");
    StartAsIs();
    Stop();
    ASSERT_EQ(1u, OwnLogs().size());
    const fs::path log = OwnLogs()[0];
    // A hard link is an ordinary file to open(), so refusing symbolic links would not be enough.
    // Both kinds must be refused whether or not an old log is to be kept.
    for (const bool hard : {false, true}) {
        const std::string trap = folder / (hard ? "hard" : "soft");
        hard ? fs::create_hard_link(victim, trap) : fs::create_symlink(victim, trap);
        EXPECT_EQ(-1, OpenOwnLog(trap.c_str(), false));
        EXPECT_EQ(-1, OpenOwnLog(trap.c_str(), true));
    }
    EXPECT_EQ("precious", folder.Read("victim"));
}

TEST_F(ErrorToolsTest, LogsOfManyRunsDoNotFillTheDisk) {
    const std::string log = folder.Write("log", "first");
    // The rounds build on each other. Five bytes are kept and the log is continued. At 4 MiB,
    // 4194304 bytes, the file moves to ".old" and an empty one begins. In the last round the log
    // is empty already and must not replace the ".old" file.
    for (const off_t size : {off_t{5}, off_t{4} << 20, off_t{0}}) {
        if (size) fs::resize_file(log, static_cast<uintmax_t>(size));
        const int file = OpenOwnLog(log.c_str(), true);
        ASSERT_LE(0, file);
        close(file);
        EXPECT_EQ(size == 5 ? 5u : 0u, fs::file_size(log));
        EXPECT_EQ(size != 5, fs::exists(log + ".old"));
    }
    // Growing the file kept its first five bytes, which shows that ".old" is still the big log of
    // the second round.
    EXPECT_EQ("first", folder.Read("log.old").substr(0, 5));
}

TEST_F(ErrorToolsTest, FatalMessagesEndTheProcessAfterTheyAreLogged) {
    // The statement runs in a child process, so the fixture of the parent was never started and
    // has nothing to release.
    EXPECT_EXIT(
        {
            Start("");
            DebugStream("a/File", 7, kDAbort).SetHash(1) << "the end";
        },
        testing::KilledBySignal(SIGABRT), "Internal Warning 0x00000001 :  \"File\", line 7");
    // The parent reads the child's log, so the message must have reached the file before the
    // abort.
    EXPECT_EQ(1, CountInLog("\nDAbort 0x00000001: the end\n"));
    EXPECT_EXIT(  // from within the sink
        {
            struct BadCrumb final : DbgInfoBreadCrumb {
                // The sink calls this while it is busy with the outer warning, so the inner
                // message enters the sink again on the same thread. It must neither wait for
                // itself nor get lost.
                void DumpCrumb(StringOutput&) const override { DebugStream("inner", 1, kDAbort) << "inside"; }
            };
            ThRegisterStartUpThread();
            Start("");
            const BadCrumb crumb;
            DebugStream("a", 1, kDWarn) << "outside";
        },
        testing::KilledBySignal(SIGABRT), "inner\\(1\\): inside");
}

TEST_F(ErrorToolsTest, BrokenPromisesAreReportedAndEndTheProcess) {
    // Error 0 means success: it is handed back and the process goes on, or the test would end
    // here.
    EXPECT_EQ(0, DBMgErr("a/File.cpp", 7, 0, "open", nullptr));
    EXPECT_EXIT(DBMgErr("a/File.cpp", 7, 42, "open", nullptr), testing::KilledBySignal(SIGABRT),
                "Error #42: open \"File.cpp\" line 7\n\n");
    EXPECT_EXIT(DBAssert("a/File.cpp", 7, "a < b", "r5"), testing::KilledBySignal(SIGABRT),
                "Failure a < b: \"File.cpp\" line 7\n\n");
    // Nothing was started, yet both children have logged. They share one file, and the entry of
    // the first is still there after the second.
    ASSERT_EQ(1u, OwnLogs().size());
    std::ifstream stream(OwnLogs()[0]);
    const std::string log(std::istreambuf_iterator<char>(stream), {});
    EXPECT_NE(log.npos, log.find("#Desc: Error #42: open")) << log;
    EXPECT_NE(log.npos, log.find("\n#RCS: r5\n#OSName: Linux\n")) << log;
}

TEST_F(ErrorToolsTest, ACrashLeavesAReportAndEndsWithItsSignal) {
    const auto crash = [](int signal) {
        // InstallCrashHandler leaves foreign handlers in place, so those of a sanitizer must go
        // first, or the report would not be ours.
        for (int handled : {SIGSEGV, SIGBUS, SIGILL}) std::signal(handled, SIG_DFL);  // not the sanitizer's
        InstallCrashHandler();
        if (signal == SIGSEGV)
            *reinterpret_cast<volatile int*>(uintptr_t{4096}) = 1;
        else
            raise(signal);
    };
    EXPECT_EXIT(crash(SIGSEGV), testing::KilledBySignal(SIGSEGV),
                "\nQarnix caught fatal signal\n22.3 - Received SIGSEGV\nReason: address not mapped to object\n"
                "Attempt to reference address: 0x1000\n");
    EXPECT_EXIT(crash(SIGBUS), testing::KilledBySignal(SIGBUS),
                "Received SIGBUS\nSent by pid [0-9]+, user [0-9]+\nType: unknown\n");
    std::ifstream stream(OwnLogs().at(0));
    const std::string log(std::istreambuf_iterator<char>(stream), {});
    EXPECT_NE(log.npos, log.find("#Desc: Qarnix caught fatal signal\n22.3 - Received SIGSEGV\n")) << log;
    EXPECT_NE(log.npos, log.find("\n#RCS: unspecified\n")) << log;
    EXPECT_NE(log.npos, log.find("\n0x0000")) << log;
    // The crashing lambda has no exported symbol, so its stack line gives the program and an
    // offset.
    EXPECT_NE(log.npos, log.find(std::string(" - ") + program_invocation_name + " + ")) << "a hidden function: " << log;
}

TEST_F(ErrorToolsTest, AHostsSignalHandlersStay) {
    struct sigaction sanitizers, now;
    const auto handler = [&now](int signal) {
        sigaction(signal, nullptr, &now);
        return now.sa_handler;
    };
    // The handler found here is put back at the end, whatever the test has installed meanwhile.
    sigaction(SIGSEGV, nullptr, &sanitizers);
    const auto own = [](int) {};
    std::signal(SIGSEGV, own);
    std::signal(SIGXCPU, SIG_DFL);
    // Only signals with the default action are taken over: SIGSEGV keeps the host's handler and
    // SIGXCPU gets one. Removal gives back the default and again leaves the host's alone.
    InstallCrashHandler();
    EXPECT_EQ(own, handler(SIGSEGV));
    EXPECT_NE(SIG_DFL, handler(SIGXCPU));
    RemoveCrashHandler();
    EXPECT_EQ(own, handler(SIGSEGV));
    EXPECT_EQ(SIG_DFL, handler(SIGXCPU));
    sigaction(SIGSEGV, &sanitizers, nullptr);
}

using ErrorToolsThreadTest = ErrorToolsTest;

TEST_F(ErrorToolsThreadTest, EachMessageIsWrittenWhole) {
    Start("DPrintfLogging=True\nMaxDWarnsLogged=20\n");
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([] {
            for (int n = 0; n < 50; n++) {
                DebugStream("a", 1, kDPrintf) << "<one line>";
                DebugStream("a", 1, kDWarn) << "warning";
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // Four threads write 50 lines each. Counting the text with its line end finds only lines that
    // no other message has split. Of the 200 warnings the limit lets 20 through.
    EXPECT_EQ(200, CountInLog("<one line>\n"));
    EXPECT_EQ(20, CountInLog("<DEBUG_OUTPUT>"));
}

// A process runs for years.
TEST(LogTextTest, KnowsWhenClocksWillBeChanged) {
    const char* const former = getenv("TZ");
    // A copy is needed because the pointer from getenv may not survive the setenv that follows.
    const std::string kept = former ? former : "";
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    PrepareLogText();
    // PrepareLogText ran once, before the loop, so its offsets must hold for clock changes to
    // come. Steps of half an hour over three years meet each change on both sides.
    for (time_t at = time(nullptr); at < time(nullptr) + 3 * 366 * 86400; at += 1800) {
        tm local;
        ASSERT_EQ(localtime_r(&at, &local)->tm_gmtoff, LogUTCOffset(at)) << at;
    }
    setenv("TZ", "EST5", 1);  // the user travels
    // The new zone has to be noticed without a call of tzset or PrepareLogText here. EST5 is five
    // hours behind UTC, so the offset is -18000 seconds.
    FollowLogZone();
    EXPECT_EQ(-5 * 3600, LogUTCOffset(time(nullptr)));
    former ? setenv("TZ", kept.c_str(), 1) : unsetenv("TZ");
    tzset();
    PrepareLogText();
}

TEST(LogTextTest, TellsTheTimeAsTheCLibraryDoes) {
    PrepareLogText();
    char before[32], after[32];
    const auto format = [](char(&text)[32]) {
        timespec now;  // time() may be a little behind
        clock_gettime(CLOCK_REALTIME, &now);
        tm local;
        strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", localtime_r(&now.tv_sec, &local));
    };
    // The second may change between the calls, so the time is taken before and after, and either
    // may match.
    format(before);
    LogTextBuffer<32> text;
    AppendLogTime(text, false);
    format(after);
    EXPECT_TRUE(!strcmp(before, text.Begin()) || !strcmp(after, text.Begin())) << text.Begin();
}
