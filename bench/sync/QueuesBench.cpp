/*
 * Times a million int32 values passed through a queue that is addressed by refnum, against a
 * std::deque behind a mutex. Both sides fill in a thousand elements and then take out a thousand
 * on the same thread, so a read finds an element waiting and at most 1000 are held. The service is
 * acquired before the queue is obtained, and released after it.
 */
#include <deque>
#include <mutex>

#include "Bench.h"
#include "TestApp.h"
#include "mgcore/ServiceRegistry.h"
#include "sync/SyncObjects.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/DSTM.h"

namespace {
constexpr int32_t kMillion = 1000000;
}

// Ours is slower: each call looks up the refnum, and is given the type of the elements.
BENCH(QueueElements, "a million integers through a queue, a thousand at a time") {
    TestApp app;
    GetQueuesAndNotifiersService()->Acquire();
    DSTM types;
    uint32_t type, queue;
    types.AddTD(GetInt32TDR(), 0, &type);
    QueueObtain(nullptr, nullptr, &types, static_cast<int32_t>(type), 1, nullptr, &queue, -1, 0);
    RelaunchData record = {};
    // One record serves all two million calls, so its setup stays outside the measured time.
    InitRelaunchData(
        &record, nullptr, queue, 0, [](void*) {}, nullptr, 0, 0);
    bench.Ours([&] {
        for (int32_t i = 0; i < kMillion; i += 1000) {
            for (int32_t k = 0; k < 1000; k++) {
                int32_t value = i + k;
                QueueEnqueue(nullptr, queue, 2, &value, -1, &record);
            }
            for (int32_t k = 0; k < 1000; k++) {
                int32_t value = 0;
                QueueDequeue(nullptr, queue, &value, -1, &record, 0);
                Keep(value);
            }
        }
    });
    bench.Against("std::deque under a std::mutex", [] {
        std::mutex mutex;
        std::deque<int32_t> elements;
        for (int32_t i = 0; i < kMillion; i += 1000) {
            for (int32_t k = 0; k < 1000; k++) {
                // The lock is taken for each element and not for each batch, as the queue is also
                // called for each element.
                const std::lock_guard lock(mutex);
                elements.push_back(i + k);
            }
            for (int32_t k = 0; k < 1000; k++) {
                const std::lock_guard lock(mutex);
                Keep(elements.front());
                elements.pop_front();
            }
        }
    });
    UninitRelaunchData(&record);
    QueueRelease1(nullptr, queue, 0, nullptr, nullptr, -1, nullptr, 0);
    GetQueuesAndNotifiersService()->Release();
}
