/*
 * Compares the scheduler and its neighbours with simpler means: joining clumps, waking elements,
 * running parts of a program, transferring control values, posting UI tasks and checking for
 * memory to free. The clump benchmarks build a ProgramWithClumps, whose single function is shared
 * by all its clumps. Global counters carry the progress from those functions to the measuring
 * thread, so they are reset before the first element is queued. Services are acquired first and
 * outlive the programs that use them.
 */
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <latch>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "Bench.h"
#include "ExecServices.h"
#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/LoadedVI.h"
#include "execsys/ProxyCaller.h"
#include "execsys/SelectiveDeallocation.h"
#include "mgcore/Time.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDBlock.h"
#include "windows/MainLoop.h"
#include "windows/UITasks.h"

namespace {

constexpr int32_t kThreads = 8;

// The data space of a program with clumps, whose code is a single function.
struct ProgramWithClumps {
    ProgramWithClumps(RunProc run, uint32_t clumps) : code{{}, {run}}, memory(clumps * kClumpSize) {
        header.cprocs = &code;
        header.tag = DSHeader::kTag;
        header.priority = 1;
        header.execSystem = -1;  // the execution system of the thread that starts it
        header.nClumps = clumps;
        header.clumpQEs = memory.data();
        for (uint32_t i = 0; i < clumps; i++) {
            // Clump i lies i * kClumpSize bytes into the memory, while its index counts from
            // kFirstClumpQE, the number that QEFromIdx expects.
            auto* const clump = new (memory.data() + i * kClumpSize) QE{};
            clump->owner = clump->codeOwner = &header;
            clump->index = kFirstClumpQE + i;
            clump->shortCount = 1;
        }
    }
    QE* Clump(uint32_t i) { return QEFromIdx(&header, kFirstClumpQE + i); }
    CProcs code;
    DSHeader header{};
    std::vector<uint8_t> memory;
};

std::atomic<int32_t> gRounds;
void WaitForRounds(int32_t rounds) {
    while (gRounds < rounds) std::this_thread::yield();
}

// The first clump waits for the others, then starts them again.
constexpr int32_t kJoined = 64, kJoins = 500;
// Of the 65 clumps, number 0 is the one that waits. The others each pass -1 to CondSchedClmp, and
// 64 of these use up its count of 64. The call that gets true returns the first clump's
// resumeState in place of 0.
int64_t JoinStep(DSHeader* program, QE* element, int64_t) {
    QE* const first = QEFromIdx(program, kFirstClumpQE);
    if (element != first) return CondSchedClmp(first, -1, true, true, element) ? first->resumeState : 0;
    // The first clump runs 500 times but restarts the others only 499 times, as the last run
    // returns before it queues them.
    if (++gRounds == kJoins) return 0;
    // Must precede the loop: another thread can run a clump, and count it off, as soon as it is
    // queued.
    first->shortCount = kJoined;
    for (uint32_t i = 1; i <= kJoined; i++) EnqPrRunQ(2, QEFromIdx(program, kFirstClumpQE + i));
    return 0;
}

// Two elements that wake each other in turn.
constexpr int32_t kWakes = 20000;
ProgramWithClumps* gPair;
// At most one of the pair is queued at a time. Calls 1 to 19,999 each queue the other element, and
// call 20,000 ends the chain.
int64_t WakeOther(DSHeader*, QE* element, int64_t) {
    if (++gRounds >= kWakes) return 0;
    EnqPrRunQ(2, gPair->Clump(element->index == kFirstClumpQE ? 1 : 0));
    return 0;
}

// A program starts 80 tasks of 20 ms on its own run queue, and waits for them.
constexpr int32_t kParts = 80;
ProgramWithClumps* gParts;
std::atomic<int32_t> gPartsDone;
// Keeps its thread busy instead of sleeping, so that the elapsed time shows how many threads share
// the parts: 80 * 20 ms is 1.6 s on one thread and at best 200 ms on eight.
int64_t Works(DSHeader*, QE*, int64_t) {
    for (const int64_t end = MonotonicMs() + 20; MonotonicMs() < end;) Keep(end);
    gPartsDone++;
    return 0;
}
// Only the call with state kDiagram queues the parts. Until all are done it returns the negative
// of kDiagram + 1, so later calls come with another state, skip the loop and just look at the
// count again.
int64_t HasParts(DSHeader*, QE* element, int64_t state) {
    for (uint32_t i = 0; state == kDiagram && i < kParts; i++) {
        gParts->Clump(i)->resumeState = 1;
        // The queue is taken from the context that runs the element, so the parts follow the
        // program to wherever it was started.
        EnQOnRunQ(element->context->queue, gParts->Clump(i));
    }
    return gPartsDone < kParts ? -(kDiagram + 1) : kEndOfDiagram;
}

}  // namespace

BENCH(PartsOfAHostsCall, "80 parts of 20 ms in a program that its host calls") {
    const ExecServices services;
    GetMainLoopService()->Acquire();
    {
        // The block destroys the proxy, the program and the clumps before the main loop service is
        // released.
        ProgramWithClumps parts(Works, kParts);
        gParts = &parts;
        LoadedVI program(HasParts);
        program.Init();
        MgErr err = 0;
        const auto proxy = ProxyCaller::Make(&err, &program.vi);
        bench.Ours([&] {
            gPartsDone = 0;
            std::thread([&] { MustBe(!proxy->Call()); }).join();
        });
        bench.Against("the same program when it runs by itself", [&] {
            static std::atomic<bool> hasEnded;
            gPartsDone = 0;
            hasEnded = false;
            // hasEnded is cleared beforehand because the callback may come before Start returns.
            // It is static because the callback captures nothing.
            MustBe(!proxy->Start([](ProxyCaller*, MgErr, void*) { hasEnded = true; }, nullptr));
            while (!hasEnded) ThSleep(1);
        });
    }
    GetMainLoopService()->Release();
}

BENCH(JoinOfClumps, "64 clumps that one waits for, 500 times, on the threads of one run queue") {
    const ExecServices services;
    ProgramWithClumps program(JoinStep, kJoined + 1);
    bench.Ours([&] {
        gRounds = 0;
        for (uint32_t i = 0; i <= kJoined; i++) program.Clump(i)->resumeState = 1;
        EnqPrRunQ(2, program.Clump(0));
        WaitForRounds(kJoins);
    });
    // The alternative's threads know their shares in advance. In ours any thread may take any clump, so that each clump
    // passes the lock of the queue.
    bench.Against("std::latch, with a thread for each eighth", [&] {
        for (int32_t round = 0; round < kJoins; round++) {
            static std::atomic<std::latch*> gate;
            std::latch done(kJoined);
            static std::vector<std::jthread>* threads;
            if (!round) {
                // The counter may still be 500 from ours, and threads started before this reset
                // would pass every round at once.
                gRounds = 0;
                threads = new std::vector<std::jthread>;
                for (int32_t i = 0; i < kThreads; i++)
                    threads->emplace_back([] {
                        for (int32_t seen = 0; seen < kJoins; seen++) {
                            while (gRounds <= seen) gRounds.wait(seen);
                            // Eight threads that each take off 8 make up the 64 of the latch.
                            gate.load()->count_down(kJoined / kThreads);
                        }
                    });
            }
            // The latch is published before the round is counted, since a thread loads gate as
            // soon as it sees the new count. It can't meet a later latch, because this loop first
            // waits for all 64 counts.
            gate = &done;
            gRounds++;
            gRounds.notify_all();
            done.wait();
            if (round + 1 == kJoins) delete threads;
        }
    });
}

BENCH(WakeOfParkedElement, "20,000 times an element makes another one ready") {
    const ExecServices services;
    ProgramWithClumps pair(WakeOther, 2);
    gPair = &pair;
    bench.Ours([&] {
        gRounds = 0;
        pair.Clump(0)->resumeState = pair.Clump(1)->resumeState = 1;
        EnqPrRunQ(2, pair.Clump(0));
        WaitForRounds(kWakes);
    });
    bench.Against("std::condition_variable between two threads", [&] {
        std::mutex mutex;
        std::condition_variable changed;
        int32_t turn = 0;
        const auto run = [&](int32_t own) {
            for (std::unique_lock hold(mutex); turn < kWakes;) {
                // Thread 0 has the even turns and thread 1 the odd ones. Thread 1 raises 19,999 to
                // 20,000 and leaves; thread 0 then wakes, counts once more and leaves too.
                changed.wait(hold, [&] { return turn % 2 == own || turn >= kWakes; });
                turn++;
                changed.notify_one();
            }
        };
        std::thread other(run, 1);
        run(0);
        other.join();
    });
}

// One thread writes a control while another one reads it.
template <size_t kSize>
static void CompareTransfers(Bench& bench) {
    constexpr int32_t kTransfers = 200000;
    const ExecServices services;
    const TDImpPtr type = kSize == 8 ? GetFloat64TDR() : MakeAlignedBlockTD(kSize, 8);
    const auto program = std::make_unique<LoadedVI>([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; },
                                                    std::vector<Terminal>{{type, false}});
    program->Init();
    FPDCOInfo* const control = GetFPDCOInfo(program->Get(), 0);
    control->copyProcIdx = kSize == 8 ? 4 : 6;
    control->atomicValue = kSize == 8;
    alignas(8) static uint8_t given[kSize], taken[kSize];
    bench.Ours([&] {
        std::thread writer([&] {
            for (int32_t i = 0; i < kTransfers; i++) WriteFlatTransferData(program->Get(), 0, given, nullptr, nullptr);
        });
        // Reader and writer aren't paired: a value may be read twice or overwritten unread. Only
        // the 200,000 transfers on each side are fixed.
        for (int32_t i = 0; i < kTransfers; i++) ReadFlatTransferData(program->Get(), 0, taken, nullptr, nullptr);
        writer.join();
    });
    std::mutex mutex;
    static uint8_t shared[kSize];
    bench.Against("a copy under std::mutex", [&] {
        std::thread writer([&] {
            for (int32_t i = 0; i < kTransfers; i++) {
                const std::lock_guard hold(mutex);
                std::memcpy(shared, given, kSize);
                Keep(shared);
            }
        });
        for (int32_t i = 0; i < kTransfers; i++) {
            const std::lock_guard hold(mutex);
            std::memcpy(taken, shared, kSize);
            Keep(taken);
        }
        writer.join();
    });
}
// Ours is slower: it also finds the control, and determines how its type is copied.
BENCH(ControlOf8Bytes, "a program writes a number while its panel reads it, 200,000 times") {
    CompareTransfers<8>(bench);
}
BENCH(ControlOf1KB, "the same with a kilobyte") {
    CompareTransfers<1024>(bench);
}

BENCH(UITasks, "a million tasks for the UI thread, from 8 threads") {
    constexpr int32_t kTasks = 1000000 / kThreads;
    const ExecServices services;
    GetMainLoopService()->Acquire();
    // Needs no atomic, since the posting threads never touch it: the tasks run on the thread that
    // reads it below.
    static int32_t done;
    LimitUITasks(false);  // otherwise the eight threads wait for one task after the other
    bench.Ours([&] {
        done = 0;
        std::vector<std::jthread> posters;
        for (int32_t i = 0; i < kThreads; i++)
            posters.emplace_back([] {
                for (int32_t n = 0; n < kTasks; n++)
                    PostUITask([](VirtualInstrument*, uint64_t, uint64_t) { done++; }, nullptr);
            });
        while (done < kTasks * kThreads) RunUITasks(64);
    });
    std::mutex mutex;
    std::deque<void (*)()> tasks;
    // Most of the time the threads wait for the lock, which ours holds longer: a task also has a VI and two numbers.
    bench.Against("std::deque under a mutex", [&] {
        done = 0;
        std::vector<std::jthread> posters;
        for (int32_t i = 0; i < kThreads; i++)
            posters.emplace_back([&] {
                for (int32_t n = 0; n < kTasks; n++) {
                    const std::lock_guard hold(mutex);
                    tasks.push_back([] { done++; });
                }
            });
        while (done < kTasks * kThreads) {
            void (*task)() = nullptr;
            {
                const std::lock_guard hold(mutex);
                if (tasks.empty()) continue;
                task = tasks.front();
                tasks.pop_front();
            }
            task();
        }
    });
    LimitUITasks(true);
    GetMainLoopService()->Release();
}

BENCH(RunsThatFreeNothing, "10,000 calls of a program with 10,000 small texts, which might be large") {
    constexpr int32_t kCalls = 10000, kItems = 10000;
    DSTM types;
    uint32_t index = 0;
    types.AddTD(GetVoidTDR(), 0, &index);
    for (int32_t i = 0; i < kItems; i++) types.AddTD(GetStringTDR(), 0, &index);
    MgErr err = 0;
    const auto space = DataSpace::Create(&err, nullptr, &types, nullptr);
    std::vector<double> numbers(kItems, 1);
    // Both sides make this same call, so their difference is the cost of Run. The numbers grow
    // from 1 to infinity in about 1750 calls and stay there.
    const auto call = [&] {
        for (double& number : numbers) number *= 1.5;
        Keep(numbers);
    };
    SelectiveDeallocation frees(space->Header(), 65536, {5, 5, 10, 500000});
    bench.Ours([&] {
        for (int32_t i = 0; i < kCalls; i++) {
            call();
            frees.Run(space->Header());
        }
    });
    bench.Against("the calls alone", [&] {
        for (int32_t i = 0; i < kCalls; i++) call();
    });
}
