// The threads of instruments' drivers know nothing of the engine's end: they go on telling what they have.
#include <atomic>
#include <filesystem>
#include <thread>
#include <vector>

#include "IO/Instruments.h"
#include "appcore/EngineCore.h"
#include "mgcore/MGAppInterface.h"
#include "qxrt/DataValueReferences.h"
#include "qxrt/Events.h"
#include "qxrt/Occurrences.h"
#include "qxrt/RealTimeFIFOs.h"
#include "qxrt/Synchronization.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "sync/DataValueStores.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/DSTM.h"

namespace {

struct Known {  // what the library's threads have been given
    std::atomic<uint32_t> occurrence, event, queue, notifier, fifo, samples;
};
using Tell = void (*)(const Known& known, int32_t value);
constexpr Tell kWays[] = {
    [](const Known& known, int32_t) { Occur(known.occurrence); },
    [](const Known& known, int32_t) { InterruptSafeOccur(known.occurrence); },
    [](const Known& known, int32_t value) { PostQXUserEvent(known.event, &value); },
    [](const Known& known, int32_t value) { QueueLossyEnqueue(nullptr, known.queue, &value, nullptr, 0); },
    [](const Known& known, int32_t value) { NotifierSend(nullptr, known.notifier, &value, nullptr, -1, 0); },
    [](const Known& known, int32_t value) {
        const uint32_t fifo = known.fifo;
        uint8_t losesOldest = value % 2;
        RTFIFOWrite(&fifo, &value, 0, &losesOldest, 1, 0, 0);
    },
    [](const Known& known, int32_t) {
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
        while (threads.size() < std::size(kWays))
            threads.emplace_back([&, tell = kWays[threads.size()]] {
                for (; !ends; told++) tell(known, 5);
            });
        for (const int64_t before = told; told < before + 100;) ThSleep(1);
        StopEngineCore();
    }
    ends = true;
    for (std::thread& thread : threads) thread.join();
    MGSetAppPath(nullptr);
}

// Nobody waits for an instrument that hangs; what was to be read may come when the engine has gone.
TEST(DriversThreadTest, MayHangWhileTheEngineEnds) {
    LoadTestLibrary("libvisa.so");
    void* const library = dlopen("libvisa.so", RTLD_NOW | RTLD_NOLOAD);
    ASSERT_TRUE(library);
    auto* const closeHangs = static_cast<bool*>(dlsym(library, "visaCloseHangs"));
    auto* const written = static_cast<uint32_t*>(dlsym(library, "visaWrittenLate"));
    ASSERT_TRUE(closeHangs && written);
    for (const uint32_t round : {1, 2, 3}) {
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        {
            const TDImpPtr type = NewRefnumTDOfKind(kRefnumVisa);
            DSTM types;
            uint32_t index = 0, count = 0;
            EXPECT_EQ(0, types.AddTD(type.Canonical(), 0, &index));
            RefObject* instrument = nullptr;
            EXPECT_EQ(0, FindOrAddRefObjForTD(*LongText("TCPIP0::mute::INSTR"), &instrument, type, false, true, nullptr,
                                              0, kCaseOfClass));
            LStrHandle data = nullptr;
            VisaAsyncRecord record{0, 1, 0, 0};
            if (round < 3) {
                EXPECT_EQ(0, VisaRead(instrument, &data, 100000, &count, &record, &types, 0));
                EXPECT_EQ(1u, record.pending);
            } else {  // left to the library, which closes it at last
                EXPECT_EQ(0, VisaOpen(instrument, 0, 0, &types, 0, &instrument, 0));
                EXPECT_EQ(0, VDisposeSesn(instrument));
            }
        }
        __atomic_store_n(closeHangs, true, __ATOMIC_RELAXED);
        const uint32_t start = MilliSecs();
        StopEngineCore();
        EXPECT_GT(10000u, MilliSecs() - start);
        __atomic_store_n(closeHangs, false, __ATOMIC_RELAXED);
        while (__atomic_load_n(written, __ATOMIC_ACQUIRE) < round) ThSleep(1);
    }
    dlclose(library);
}

}  // namespace
