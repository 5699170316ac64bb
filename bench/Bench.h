// Ours against the alternative, in one run:
//
//     BENCH(HandleNew, "a million 64-byte handles against malloc") {
//         bench.Ours([&] { ... });
//         bench.Against("malloc", [&] { ... });
//     }
//
// Both take turns, so that a busy or a warm machine treats them alike; the printed ratio is the median of ours over
// the median of the other: below 1 ours is faster.
#pragma once
#include <functional>

class Bench {
public:
    Bench(const char* name, const char* about) : m_name(name), m_about(about) {}
    void Ours(std::function<void()> run) { m_ours = std::move(run); }
    void Against(const char* what, const std::function<void()>& run);  // can be called for several alternatives

private:
    const char* m_name;
    const char* m_about;
    std::function<void()> m_ours;
};

// The first base of a struct that is derived from a test fixture: it starts the services that the fixture expects,
// which benchmarks find running.
struct WithoutServices {
    WithoutServices();
};

// Keeps the compiler from optimising away a result that isn't used.
template <class T>
inline void Keep(const T& value) {
    asm volatile("" : : "r,m"(value) : "memory");
}

struct BenchEntry {
    BenchEntry(const char* name, const char* about, void (*run)(Bench&));
    const char* name;
    const char* about;
    void (*run)(Bench&);
    BenchEntry* next;
};

#define BENCH(name, about)                                  \
    static void Bench##name(Bench& bench);                  \
    static BenchEntry entry##name(#name, about, Bench##name); \
    static void Bench##name([[maybe_unused]] Bench& bench)
