// Values by URL, with the library that takes the place of the real one in tests.
#include <gtest/gtest.h>

#include <condition_variable>
#include <deque>

#include "Bench.h"
#include "kelvast/VelkasFixture.h"
#include "sync/SyncObjects.h"

namespace {

constexpr int32_t kMillion = 1000000, kRounds = 2000;

class VelkasBench : public VelkasThreadTest {
public:
    void TestBody() override {}
    static void Connect() {  // the UI thread does it
        RunLoopOnce();
        ThSleep(100);
    }
    using VelkasThreadTest::number;
    using VelkasThreadTest::types;
};

}  // namespace

BENCH(KelvastBuffer, "a million values through the buffer of a connection, a hundred at a time") {
    VelkasBench fixture;
    const std::unique_ptr<KelvastBuffer> buffer = NewKelvastBuffer();
    buffer->Configure(kKelvastUsualBytes, 100, false);
    QxVariant sent, got;
    int32_t number = 42;
    sent.SetContents(&number, GetInt32TDR());
    bench.Ours([&] {
        for (int32_t i = 0; i < kMillion; i += 100) {
            for (int32_t k = 0; k < 100; k++) buffer->Enqueue(&sent);
            for (int32_t k = 0; k < 100; k++) buffer->Dequeue(&got);
        }
    });
    bench.Against("std::deque", [&] {
        std::deque<std::unique_ptr<QxVariant>> values;
        for (int32_t i = 0; i < kMillion; i += 100) {
            for (int32_t k = 0; k < 100; k++) values.push_back(std::make_unique<QxVariant>(sent));
            for (int32_t k = 0; k < 100; k++) {
                got.Copy(values.front().get());
                values.pop_front();
            }
        }
    });
}

// The other side waits until the program sleeps.
BENCH(KelvastRead, "two thousand reads that sleep until their value comes") {
    VelkasBench fixture;
    GetQueuesAndNotifiersService()->Acquire();
    const auto type = static_cast<int32_t>(fixture.number);
    int32_t in = 0, out = 42;
    VelkasNode reader(fixture.types, type, &in, 3);
    const auto run = [&reader](const VelkasNode::Call& call, auto sleeps, auto send) {
        for (int32_t i = 0; i < kRounds; i++) {
            reader.Start(call);
            while (!sleeps()) {
            }
            send();
            while (!reader.isDone) {
            }
        }
    };

    const LongText url("kvtp://rig/speed");
    const LStrHandle text = url.Get();
    const VelkasNode::Call read = [&text](KelvastNodeBlock* block) {
        return RTVelkasRefRead(&text, kKelvastURL, -1, 1, block);
    };
    QxVariant value;
    value.SetContents(&out, GetInt32TDR());
    reader.Start(read);
    while (!__atomic_load_n(&reader.block.occurrence, __ATOMIC_ACQUIRE)) {
    }
    fixture.Connect();
    DiagramVelkas::Ref connection;
    {
        const VelkasLock lock;
        connection = DiagramVelkas::Find(reader.block.refnum);
    }
    connection->OnDataUpdated(nullptr, &value);
    bench.Ours([&] {
        run(
            read, [&] { return __atomic_load_n(&reader.block.occurrence, __ATOMIC_ACQUIRE) != 0; },
            [&] { connection->OnDataUpdated(nullptr, &value); });
    });

    uint32_t notifier = 0, seen = 0;
    const LStrHandle none = nullptr;
    NotifierObtain(nullptr, &none, &fixture.types, type, 1, nullptr, &notifier, 0);
    RelaunchData record = {};
    InitRelaunchData(
        &record, nullptr, notifier, 1, [](void*) {}, nullptr, 0, 0);
    const VelkasNode::Call wait = [&](KelvastNodeBlock* block) {
        return NotifierWait(block->element, notifier, &in, -1, &record, 1, 1, &seen) ? MgErr{kErrNone} : kKelvastSleeps;
    };
    bench.Against("a notifier", [&] {
        run(
            wait,
            [&] {
                int32_t waiting = 0;
                NotifierStatus(nullptr, notifier, nullptr, &waiting, nullptr, -1, nullptr, 0);
                return waiting != 0;
            },
            [&] { NotifierSend(nullptr, notifier, &out, &fixture.types, -1, 0); });
    });
    UninitRelaunchData(&record);
    NotifierRelease1(nullptr, notifier, 0, nullptr, nullptr, -1, nullptr, 0);
    GetQueuesAndNotifiersService()->Release();
}
