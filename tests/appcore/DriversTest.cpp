// The threads of instruments' drivers know nothing of the engine's end: they go on telling what they have.
#include <atomic>
#include <filesystem>
#include <thread>
#include <vector>

#include "appcore/EngineCore.h"
#include "mgcore/MGAppInterface.h"
#include "qxrt/DataValueReferences.h"
#include "qxrt/Events.h"
#include "qxrt/Occurrences.h"
#include "qxrt/RealTimeFIFOs.h"
#include "qxrt/Synchronization.h"
#include "qxrt/Threads.h"
#include "sync/DataValueStores.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/DSTM.h"

namespace {

// The main thread replaces these numbers in each round while the others read them, hence the
// atomics. They change one by one, so a thread may well use a number of the round before.
struct Known {  // what the library's threads have been given
    std::atomic<uint32_t> occurrence, event, queue, notifier, fifo, samples;
};
using Tell = void (*)(const Known& known, int32_t value);
// The results are ignored, since a number whose engine has ended may be refused; what counts is
// that the calls return. No way captures anything, so each fits a plain function pointer.
constexpr Tell kWays[] = {
    [](const Known& known, int32_t) { Occur(known.occurrence); },
    [](const Known& known, int32_t) { InterruptSafeOccur(known.occurrence); },
    [](const Known& known, int32_t value) { PostQXUserEvent(known.event, &value); },
    [](const Known& known, int32_t value) { QueueLossyEnqueue(nullptr, known.queue, &value, nullptr, 0); },
    [](const Known& known, int32_t value) { NotifierSend(nullptr, known.notifier, &value, nullptr, -1, 0); },
    [](const Known& known, int32_t value) {
        const uint32_t fifo = known.fifo;
        // With the value 5 that the threads pass, this is 1.
        uint8_t losesOldest = value % 2;
        RTFIFOWrite(&fifo, &value, 0, &losesOldest, 1, 0, 0);
    },
    [](const Known& known, int32_t) {
        // The number is read once, so that the release meets the same reference as the add even
        // when a new round stores another in between.
        const uint32_t samples = known.samples;
        if (!EDVR_AddRefWithContext(samples, 0, nullptr)) EDVR_ReleaseRefWithContext(samples, 0);
    },
};

TEST(DriversThreadTest, MayGoOnTellingWhileTheEngineEnds) {
    Known known = {};
    std::atomic<bool> ends{false};
    std::atomic<int64_t> told{0};
    std::vector<std::thread> threads;
    for (int32_t round = 0; round < 15; round++) {
        const MgErr err = StartEngineCore(0, nullptr, nullptr);
        EXPECT_EQ(0, err);
        // Leaving the loop, and not the test, lets the threads be joined below; destroying them
        // unjoined would terminate the process.
        if (err) break;
        DSTM types;
        uint32_t number = 0, queue = 0, notifier = 0;
        types.AddTD(GetInt32TDR(), 0, &number);
        const auto type = static_cast<int32_t>(number);
        EXPECT_EQ(0, QueueObtain(nullptr, nullptr, &types, type, 1, nullptr, &queue, 10, 0));
        EXPECT_EQ(0, NotifierObtain(nullptr, nullptr, &types, type, 1, nullptr, &notifier, 0));
        known.occurrence = AllocOccur();
        known.event = UserEventCreate(nullptr, &types, number, 0);
        known.queue = queue;
        known.notifier = notifier;
        uint32_t fifo = 0;
        MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "standins/").c_str());
        EXPECT_EQ(0, RTFIFOSysInit());
        EXPECT_EQ(0, RTFIFOCreate(nullptr, 0, 4, 1, 0, nullptr, 1, 4, 0, 0, 1, nullptr, &fifo, nullptr));
        known.fifo = fifo;
        DVRStoreValue<ExternalDataValueReferenceData>* samples = nullptr;
        EXPECT_EQ(0, GetDVRStores(0)->external.New({}, &samples));
        known.samples = samples->Refnum();
        // Only the first round starts the threads, after all numbers are set. They then live
        // through each end and each new start.
        while (threads.size() < std::size(kWays))
            threads.emplace_back([&, tell = kWays[threads.size()]] {
                for (; !ends; told++) tell(known, 5);
            });
        // A hundred more calls show that the threads are at work with this engine before it is
        // stopped under them.
        for (const int64_t before = told; told < before + 100;) ThSleep(1);
        StopEngineCore();
    }
    // Set only after the last stop, so that no end of the engine finds the threads idle.
    ends = true;
    for (std::thread& thread : threads) thread.join();
    MGSetAppPath(nullptr);
}

}  // namespace
