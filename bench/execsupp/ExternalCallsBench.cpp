#include "execsupp/ExternalCalls.h"

#include "Bench.h"

static MgErr Twice(void*, int32_t, int32_t, void*, int32_t, uint64_t extra) {
    return static_cast<MgErr>(2 * extra);
}

BENCH(ExternalCall, "a million calls of an external function") {
    constexpr uint64_t kCalls = 1000000;
    static DSHeader header{};
    static ExtThunk volatile function = Twice;
    bench.Ours([] {
        for (uint64_t i = 0; i < kCalls; i++)
            Keep(ExtFuncWrapper(function, 0, 0, reinterpret_cast<uint8_t*>(&header), offsetof(DSHeader, topQE), i));
    });
    // Ours also checks whether exceptions have to be caught, and whether the caller is a thread of the engine: 2 ns. It
    // reads the thread's rounding mode before and after the call, since the function may change that: 12 ns.
    bench.Against("through a pointer, in a try block", [] {
        for (uint64_t i = 0; i < kCalls; i++) {
            try {
                Keep(function(&header, 0, 0, &header, 0, i));
            } catch (...) {
                Keep(i);
            }
        }
    });
}
