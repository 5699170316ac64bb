// Runs the benchmarks whose names contain the first argument, or all of them. Those that draw use the display named by
// the environment, or a display of their own.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

#include "Bench.h"
#include "XServer.h"
#include "appcore/QXMGAppInterface.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/CoreServices.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/TrackedMallocFree.h"

namespace {

BenchEntry* gFirst = nullptr;

double Seconds(const std::function<void()>& run) {
    const auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double Median(std::vector<double> times) {
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    return times[times.size() / 2];
}

void RunOne(const BenchEntry& entry) {
    MGSetApp(GetQXMGAppInterface());
    StartCoreServices();
    GetConfigManagerService()->Acquire();
    GetConfigCoreTypesService()->Acquire();
    Bench bench(entry.name, entry.about);
    entry.run(bench);
}

}  // namespace

WithoutServices::WithoutServices() {
    GetConfigCoreTypesService()->Release();
    GetConfigManagerService()->Release();
    StopCoreServices();
}

BenchEntry::BenchEntry(const char* n, const char* a, void (*r)(Bench&)) : name(n), about(a), run(r), next(gFirst) {
    gFirst = this;
}

void Bench::Against(const char* what, const std::function<void()>& run) {
    constexpr int kLeastTurns = 5, kMostTurns = 51;
    constexpr double kSeconds = 1.5;  // short benchmarks are repeated more often
    m_ours();
    run();
    std::vector<double> ours, others;
    for (double spent = 0; ours.size() < kLeastTurns || (spent < kSeconds && ours.size() < kMostTurns);) {
        ours.push_back(Seconds(m_ours));
        others.push_back(Seconds(run));
        spent += ours.back() + others.back();
    }
    const double mine = Median(ours), other = Median(others);
    std::printf("%-28s %9.3f ms   %-30s %9.3f ms   ratio %.2f   (%s)\n", m_name, mine * 1e3, what, other * 1e3,
                mine / other, m_about);
    std::fflush(stdout);
}

int main(int argc, char** argv) {
    KeepFreedMemory();          // as applications do
    std::thread([] {}).join();  // locks and counts would be cheaper in a process that has never had a second thread
    std::vector<BenchEntry*> entries;
    for (BenchEntry* entry = gFirst; entry; entry = entry->next)
        if (argc < 2 || std::strstr(entry->name, argv[1])) entries.push_back(entry);
    std::sort(entries.begin(), entries.end(), [](auto* a, auto* b) { return std::strcmp(a->name, b->name) < 0; });
    setenv("XSERVER_SCREEN", "1280x1024", 1);
    if (!getenv("DISPLAY")) StartXServer();
    int failed = 0;
    for (BenchEntry* entry : entries) {
        // Each benchmark runs in a process of its own, so that its remains, such as threads or an engine that has
        // ended, don't influence the next one.
        std::fflush(stdout);
        const pid_t child = fork();
        if (child == 0) {
            alarm(60);
            RunOne(*entry);
            std::fflush(stdout);
            _exit(0);
        }
        int status = 1;
        if (child < 0 || waitpid(child, &status, 0) != child || status != 0) {
            const bool isLate = WIFSIGNALED(status) && WTERMSIG(status) == SIGALRM;
            std::printf("%-28s %s\n", entry->name, isLate ? "ended, since it took more than a minute" : "failed");
            ++failed;
        }
    }
    if (entries.empty()) std::puts("no such benchmark");
    return entries.empty() || failed;
}
