// Values by URL, with the stand-in library of the tests.
#include <gtest/gtest.h>

#include <deque>

#include "Bench.h"
#include "kelvast/VelkasFixture.h"

namespace {

constexpr int32_t kMillion = 1000000;

class VelkasBench : WithoutServices, public VelkasThreadTest {
public:
    void TestBody() override {}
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
