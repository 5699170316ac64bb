// Programs that write values to their panels.
#include <sys/eventfd.h>
#include <unistd.h>

#include <deque>
#include <memory>
#include <mutex>
#include <thread>

#include "../../tests/execsys/LoadedVI.h"
#include "../execsys/ExecServices.h"
#include "Bench.h"
#include "panel/UpdateQueue.h"
#include "windows/MainLoop.h"

namespace {

constexpr int32_t kChanges = 1000000;

// A loaded program with a single Int32 terminal whose writes are shown, and which is followed from
// the start.
struct FollowedProgram {
    FollowedProgram() {
        GetMainLoopService()->Acquire();
        program = std::make_unique<LoadedVI>(nullptr, std::vector<Terminal>{{GetInt32TDR(), true}});
        program->Init();
        GetFPDCOInfo(program->Get(), 0)->copyProcIdx = 3;
        program->Get()->showsWrites = 1;
        FollowProgram(program->vi);
    }
    ~FollowedProgram() {
        // Without this, the program would be destroyed with the other members, after the main loop
        // service was released.
        program.reset();
        GetMainLoopService()->Release();
    }
    void Follow(bool on) const {
        if (on) FollowProgram(program->vi);
        else StopFollowingProgram(program->vi);
    }
    // Declared before the program, so that the services outlive it.
    const ExecServices services;
    std::unique_ptr<LoadedVI> program;
};

// The simplest queue that can wake a reader: records under a mutex, and an eventfd to wait for.
struct PlainQueue {
    struct Record {
        void* owner;
        uint32_t kind, a, b;
    };
    std::mutex mutex;
    std::deque<Record> records;
    const int event = eventfd(0, 0);
    ~PlainQueue() { close(event); }
    void Add(const Record& record) {
        const std::lock_guard lock(mutex);
        records.push_back(record);
        const uint64_t one = 1;
        // Signals only when the queue was empty, as a reader that takes all records needs no more
        // than one signal. Nothing reads here, so a million records cause a single write. An
        // eventfd takes its number as 8 bytes.
        if (records.size() == 1) Keep(write(event, &one, sizeof one));
    }
};

// Runs the work on so many threads, of which the caller is one: a count of 1 starts no thread. It
// returns when all have finished, so the work may refer to local variables of the caller.
template <class Work>
void OnThreads(int32_t count, Work work) {
    std::vector<std::thread> threads;
    for (int32_t i = 1; i < count; i++) threads.emplace_back(work);
    work();
    for (std::thread& thread : threads) thread.join();
}

void QueueChanges(Bench& bench, int32_t threads) {
    const auto followed = std::make_shared<FollowedProgram>();
    bench.Ours([=] {
        DSHeader* const program = followed->program->Get();
        OnThreads(threads, [=] {
            // The threads share the changes: with eight, each queues 125000. A count that doesn't
            // divide a million would lose the remainder.
            for (int32_t i = 0; i < kChanges / threads; i++) QueueUpdate(program, 0, 0, kUQValueChanged);
        });
        // Empties the queue once all threads have been joined, so that each round starts with none
        // of the previous changes.
        DiscardUpdateQueue(program);
    });
    bench.Against("a deque with an eventfd", [=] {
        PlainQueue queue;
        OnThreads(threads, [&] {
            for (int32_t i = 0; i < kChanges / threads; i++) queue.Add({&queue, kUQValueChanged, 0, 0});
        });
    });
}

}  // namespace

BENCH(QueueValues, "a million changes of a value, from one thread") {
    QueueChanges(bench, 1);
}
BENCH(QueueValuesOf8, "the same from eight threads") {
    QueueChanges(bench, 8);
}

// Whether the panel counts as open depends here on whether the program is followed; the benchmark
// opens no window itself. The switch is made once per round, so its cost is spread over a million
// writes.
BENCH(WriteIndicator, "a million values for an indicator whose panel is open") {
    const auto followed = std::make_shared<FollowedProgram>();
    const auto write = [=](bool isOpen) {
        followed->Follow(isOpen);
        for (int32_t i = 0; i < kChanges; i++)
            WriteDCOTransferData(followed->program->Get(), 0, &i, kWriteFromDiagram, nullptr, nullptr, false);
    };
    bench.Ours([=] { write(true); });
    bench.Against("while it is closed", [=] { write(false); });
}
