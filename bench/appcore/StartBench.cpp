// The start of the engine, and the cost of calls from hosts of built libraries. ProgramToPanel needs a display.
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <fstream>
#include <functional>
#include <thread>
#include <unordered_map>

#include "BIMG/SavedImage.h"
#include "Bench.h"
#include "XServer.h"
#include "appcore/EngineCore.h"
#include "appcore/QXMGAppInterface.h"
#include "archives/ArchiveEditing.h"
#include "execsys/ProxyCaller.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/CoreServices.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "qxrt/BuiltLibraries.h"
#include "qxrt/Main.h"

namespace {

// Stops the services that the engine starts itself, but that other benchmarks find running.
void StopServices() {
    GetConfigCoreTypesService()->Release();
    GetConfigManagerService()->Release();
    StopCoreServices();
    MGSetApp(nullptr);
}

int64_t Next(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    return kEndOfDiagram;
}
int64_t Quits(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    WQuit();
    return kEndOfDiagram;
}

constexpr int32_t kCalls = 100000;
int64_t CallsMany(DSHeader* program, QE* element, int64_t state) {
    int32_t& left = Wire<int32_t>(program, 0, 0);
    left = state == kDiagram ? kCalls : left - 1;
    return left ? Call(program, element, 0, kDiagram + 1) : kEndOfDiagram;
}

// Lets one thread in at a time, in the order of their arrival, as programs do.
class Turns {
public:
    void Enter() {
        std::unique_lock lock(m_mutex);
        if (!std::exchange(m_isTaken, true)) return;
        Waits own;
        m_waiting.push_back(&own);
        own.comes.wait(lock, [&own] { return own.isNext; });
    }
    void Leave() {
        const std::lock_guard lock(m_mutex);
        m_isTaken = !m_waiting.empty();
        if (!m_isTaken) return;
        m_waiting.front()->isNext = true;
        m_waiting.front()->comes.notify_one();
        m_waiting.pop_front();
    }

private:
    struct Waits {
        std::condition_variable comes;
        bool isNext = false;
    };
    std::mutex m_mutex;
    std::deque<Waits*> m_waiting;
    bool m_isTaken = false;
};

void OnThreads(int32_t threads, const std::function<void()>& call) {
    std::vector<std::thread> hosts;
    for (int32_t i = 0; i < threads; i++)
        hosts.emplace_back([&] {
            for (int32_t k = 0; k < kCalls / threads; k++) call();
        });
    for (std::thread& host : hosts) host.join();
}

void CompareLibraryCalls(Bench& bench, int32_t threads) {
    StopServices();
    const TempFolder folder;
    const std::string library = folder / "lab.so";
    MustBe(!StartEngineCore(0, nullptr, nullptr));
    SavedMore more;
    more.runsWhereCalled = true;
    SaveVI<Next>(folder, "a.vi", 1, nullptr, 0, true, false, more);
    PathRef inside = P(library + "/a.vi"), vi = P(folder / "a.vi");
    MustBe(!SaveFileIntoArchive(&inside, &vi, 0, nullptr));
    StopEngineCore();
    std::ofstream(library, std::ios::app | std::ios::binary).write("APPB\0\0\0\4\0\0\0\1\0\0\0\0", 16);
    const char* const strings[] = {"a.vi", library.c_str()};
    QXLibraryArguments arguments = {2, strings, 0};
    QXClientRef client = nullptr;
    MustBe(!InitQXClient(&client, kLibraryClient, &arguments));
    char text[100];
    MustBe(!WaitQXDLLReady(client, text, sizeof text));
    bench.Ours([&] {
        OnThreads(threads, [client] {
            QXCallRecord record;
            MustBe(!ReserveEPDS(0, client, &record) && !CallVIFromDll(0, client, &record) &&
                   !ReleaseEPDS(0, client, &record));
        });
    });
    if (threads > 1) {
        Turns turns;
        bench.Against("a function for which they take turns", [&] {
            OnThreads(threads, [&turns] {
                turns.Enter();
                turns.Leave();
            });
        });
    } else {
        LoadedVI callee(Next, {{GetInt32TDR(), false}});
        LoadedVI caller(CallsMany, {}, {&callee});
        callee.Init();
        caller.Init({&callee});
        MgErr err = 0;
        const auto proxy = ProxyCaller::Make(&err, &caller.vi);
        bench.Against("calls by another program", [&] { MustBe(!proxy->Call()); });
    }
    MustBe(!UninitQXClient(client));
    WaitQXShuttingDown(0);
}

void RunInProcess(const std::function<void()>& run) {
    const pid_t child = fork();
    if (!child) {
        run();
        _exit(0);
    }
    int status = 1;
    MustBe(waitpid(child, &status, 0) == child && !status);
}

}  // namespace

// Ours is much slower: each call is a separate run, for which the host's thread becomes a thread of the engine. That
// takes a third of the time; reserving and releasing the program takes a quarter.
BENCH(LibraryCalls, "100000 times a host's thread reserves a program, calls and releases it") {
    CompareLibraryCalls(bench, 1);
}
// The program isn't reentrant, so each call wakes the thread whose turn is next. That takes nearly all of the time.
BENCH(LibraryCallsOnThreads, "the same calls from 8 threads") {
    CompareLibraryCalls(bench, 8);
}

// Ours is slower: the engine runs on a thread of its own for its hosts, and has to register them.
BENCH(EngineOfAClient, "a host gets the engine, and ends it") {
    StopServices();
    bench.Ours([] {
        QXClientRef client = nullptr;
        MustBe(!InitQXClient(&client, kGenericClient, nullptr) && !WaitQXClientReady(client));
        UninitQXClientNoDelay(client);
        WaitQXShuttingDown(0);
    });
    bench.Against("its managers alone", [] {
        MustBe(!StartEngineCore(0, nullptr, nullptr));
        StopEngineCore();
    });
}

BENCH(ProgramToPanel, "a program starts, shows its panel and ends") {
    MustBe(StartXServer());
    StopServices();
    const TempFolder folder;
    MustBe(!StartEngineCore(0, nullptr, nullptr));
    SaveVI<Quits>(folder, "a.vi", 1, nullptr, 0, true, true);
    StopEngineCore();
    bench.Ours([&] {
        RunInProcess([&] {
            std::string words[] = {"/opt/lab/bench", folder / "a.vi"};
            char* pointers[] = {words[0].data(), words[1].data(), nullptr};
            MustBe(!QXRTMain(pointers[0], 2, pointers));
        });
    });
    bench.Against("an empty window of python3 with tkinter", [] {
        RunInProcess([] {
            execlp("python3", "python3", "-c", "import tkinter; tkinter.Tk().update()", nullptr);
            _exit(1);
        });
    });
}

BENCH(SettingsOfFile, "all settings out of a file of 500 lines") {
    const TempFolder folder;
    std::string lines = "[qxrt]\n";
    for (int32_t i = 0; i < 500; i++) lines += "setting" + std::to_string(i) + "=True\n";
    folder.Write("my.conf", lines);
    SetPrefFilePath((folder / "my.conf").c_str());
    StopServices();
    MGSetApp(GetQXMGAppInterface());
    StartCoreServices();
    GetConfigManagerService()->Acquire();
    GetConfigCoreTypesService()->Acquire();
    bench.Ours([] { LoadSettings(); });
    // Ours finds settings without regard to the case of their names, and converts their values to numbers.
    bench.Against("a std::unordered_map", [&] {
        std::ifstream file(folder / "my.conf");
        std::unordered_map<std::string, std::string> map;
        for (std::string line; std::getline(file, line);) {
            const size_t sign = line.find('=');
            if (sign != line.npos) map[line.substr(0, sign)] = line.substr(sign + 1);
        }
        int32_t found = 0;
        for (int32_t i = 0; i < 400; i++) found += map.count("setting" + std::to_string(i * 2)) != 0;
        Keep(found);
    });
}
