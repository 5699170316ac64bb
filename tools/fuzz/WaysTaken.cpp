// Counts the paths through the code: pairs of blocks that have run one after the other. Each pair counts once in the
// life of the process.
#include <cstdint>

static uint8_t gTaken[1 << 22];
static uint32_t gCount;

extern "C" uint32_t QXWaysTaken() {
    return __atomic_load_n(&gCount, __ATOMIC_RELAXED);
}

// The compiler inserts a call of this function into each block of the engine's code.
extern "C" [[gnu::no_sanitize_coverage, gnu::no_sanitize("address", "undefined")]] void __sanitizer_cov_trace_pc() {
    static thread_local uintptr_t last;
    const uintptr_t here = reinterpret_cast<uintptr_t>(__builtin_return_address(0));
    uint8_t& taken = gTaken[(here ^ last) % sizeof gTaken];
    last = here >> 1;
    if (taken) return;
    taken = 1;
    __atomic_fetch_add(&gCount, 1, __ATOMIC_RELAXED);
}
