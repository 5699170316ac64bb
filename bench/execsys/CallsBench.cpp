#include <functional>
#include <mutex>

#include "Bench.h"
#include "ExecServices.h"
#include "execsys/DataSpace.h"
#include "execsys/ExecObservers.h"
#include "execsys/LoadedVI.h"
#include "execsys/MarkedPanes.h"
#include "execsys/ProxyCaller.h"
#include "tracing/VIProfiler.h"
#include "windows/MainLoop.h"

namespace {

constexpr int32_t kCalls = 1000000, kHostCalls = 20000;
std::vector<Terminal> InAndOut() {
    return {{GetInt32TDR(), false}, {GetInt32TDR(), true}};
}

int64_t Next(DSHeader* program, QE*, int64_t) {
    Param<int32_t>(program, 1) = Param<int32_t>(program, 0) + 1;
    return kEndOfDiagram;
}
int64_t CallsMany(DSHeader* program, QE* element, int64_t state) {
    int32_t& number = Wire<int32_t>(program, 0, 0);
    number = state == kDiagram ? 0 : Wire<int32_t>(program, 0, 1);
    return number < kCalls ? Call(program, element, 0, kDiagram + 1) : kEndOfDiagram;
}

// Compares a million calls on the calling thread; flags: the kind of callee.
void CompareCalls(Bench& bench, VIFlags flags) {
    const ExecServices services;
    GetMainLoopService()->Acquire();
    {
        LoadedVI callee(Next, InAndOut(), {}, flags);
        LoadedVI caller(CallsMany, {}, {&callee});
        callee.Init();
        caller.Init({&callee});
        MgErr err = 0;
        const auto proxy = ProxyCaller::Make(&err, &caller.vi);
        bench.Ours([&] { MustBe(!proxy->Call()); });
        // Plain functions that can't wait, also with only one caller at a time.
        std::mutex mutex;
        std::function<void(const int32_t*, int32_t*)> next = [](const int32_t* in, int32_t* out) { *out = *in + 1; };
        bench.Against("std::function under a mutex", [&] {
            int32_t in = 0, out = 0;
            for (; in < kCalls; in = out) {
                const std::lock_guard lock(mutex);
                next(&in, &out);
                Keep(out);
            }
        });
    }
    GetMainLoopService()->Release();
}

}  // namespace

// Ours is slower than a plain call: the callee can wait, be aborted and be observed, and gets the addresses of its
// terminals.
BENCH(CallsOfAProgram, "a million calls from one program to another") {
    CompareCalls(bench, {});
}
// Ours is even slower here: each call also takes a clone out of the pool, and gives it back.
BENCH(CallsInSharedClones, "a million calls to a program whose calls share clones") {
    CompareCalls(bench, viCallsRunInClones | viUsesClonePool);
}

// Ours is slower: the clock is read four times in each call, so that the work of the profiler itself isn't counted;
// that takes a third of the time. Sums of memory take some, too.
BENCH(CallsWhileProfiled, "a million calls from one program to another while both are measured") {
    const ExecServices services;
    GetMainLoopService()->Acquire();
    {
        LoadedVI callee(Next, InAndOut());
        LoadedVI caller(CallsMany, {}, {&callee});
        callee.Init();
        caller.Init({&callee});
        MgErr err = 0;
        const auto proxy = ProxyCaller::Make(&err, &caller.vi);
        ExecObserverDispatcher::Instance().Initialize();
        bench.Ours([&] {
            MustBe(!SetProfilingState(0, true, false));
            for (const LoadedVI* const one : {&callee, &caller})
                InitAllocProfStats(one->vi.Execution().DataBlock()->Header());
            MustBe(!proxy->Call());
            SetProfilingState(0, false, false);
        });
        bench.Against("the same calls while nobody measures", [&] { MustBe(!proxy->Call()); });
    }
    GetMainLoopService()->Release();
}

// Ours is much slower: each call is a separate run, for which the host's thread becomes a thread of the engine. A third
// of the time goes into the locks of its run queue, and of the program that represents the host.
BENCH(CallsFromOutside, "20000 calls of a program by its host's thread") {
    const ExecServices services;
    GetMainLoopService()->Acquire();
    {
        LoadedVI callee(Next, InAndOut());
        callee.Init();
        MgErr err = 0;
        const auto proxy = ProxyCaller::Make(&err, &callee.vi);
        bench.Ours([&] {
            for (int32_t i = 0; i < kHostCalls; i++) MustBe(!proxy->Call());
        });
        std::mutex mutex;
        std::function<int32_t()> next = [] { return 1; };
        bench.Against("std::function under a mutex", [&] {
            for (int32_t i = 0; i < kHostCalls; i++) {
                const std::lock_guard lock(mutex);
                Keep(next());
            }
        });
    }
    GetMainLoopService()->Release();
}
// Callers of VIs with many terminals mostly give few of them; the others have the values of the panel.
BENCH(CallsFromOutsideWithoutInputs, "20000 calls that give none of 24 inputs") {
    const ExecServices services;
    GetMainLoopService()->Acquire();
    {
        constexpr int32_t kInputs = 24;
        LoadedVI callee([](DSHeader*, QE*, int64_t) -> int64_t { return kEndOfDiagram; },
                        std::vector<Terminal>(kInputs, {GetInt32TDR(), false}));
        MarkTerminals(callee, std::vector<uint32_t>(kInputs));
        callee.Init();
        MgErr err = 0;
        const auto proxy = ProxyCaller::Make(&err, &callee.vi);
        const auto call = [&](bool gives) {
            for (int32_t i = 0; i < kInputs; i++) proxy->SetGiven(i, gives);
            for (int32_t i = 0; i < kHostCalls; i++) MustBe(!proxy->Call());
        };
        bench.Ours([&] { call(false); });
        bench.Against("calls that give all", [&] { call(true); });
    }
    GetMainLoopService()->Release();
}
