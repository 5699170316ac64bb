// Attacks with damaged bytes, seed after seed: some thousand in every run. `make fuzz` runs them for hours, in a build
// that counts the ways through the code: attacks that found new ones are kept and changed further. An attack that
// failed comes again with
//
//     QXRT_FUZZ_SEED=7 build/sanitized/qxrt_tests --gtest_filter='Name.OfTheTest'
//     QXRT_FUZZ_ATTACK=file build/fuzzed/qxrt_tests --gtest_filter='Name.OfTheTest'
#pragma once
#include <gtest/gtest.h>
#include <sanitizer/common_interface_defs.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

#include "data/StartWaveforms.h"
#include "mgcore/DebugStream.h"
#include "tdcore/Above.h"

// The ways through the code that the process has taken so far; only in a build that counts them.
extern "C" __attribute__((weak)) uint32_t QXWaysTaken();
extern "C" __attribute__((weak)) void __sanitizer_set_death_callback(void (*)());  // null in a build without sanitizers

// Random numbers: the given ones first.
class FuzzRandom {
public:
    using result_type = uint32_t;
    explicit FuzzRandom(uint32_t seed, std::vector<uint32_t> first = {}) : m_numbers(std::move(first)), m_state(seed) {}
    static constexpr uint32_t min() { return 0; }
    static constexpr uint32_t max() { return UINT32_MAX; }
    uint32_t operator()() {
        if (m_next == m_numbers.size()) m_numbers.push_back(More());
        return m_numbers[m_next++];
    }
    std::vector<uint32_t> Drawn() const { return {m_numbers.begin(), m_numbers.begin() + m_next}; }

private:
    uint32_t More() {  // SplitMix64, which is quick to seed: each attack has a seed of its own
        uint64_t mixed = m_state += 0x9E3779B97F4A7C15;
        mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9;
        mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
        return static_cast<uint32_t>(mixed >> 32);
    }
    std::vector<uint32_t> m_numbers;
    size_t m_next = 0;
    uint64_t m_state;
};

// The attacks that found new ways through the code, as the numbers that they drew. QXRT_FUZZ_FOLDER keeps them.
class FuzzAttacks {
public:
    FuzzAttacks();
    std::vector<uint32_t> Next(uint32_t seed);  // what the next attack begins with
    void Keep(std::vector<uint32_t> numbers);

private:
    std::string m_folder;
    std::vector<std::vector<uint32_t>> m_kept, m_again;  // the latter come from the folder and go first
};

// Some of the bytes changed, every other one by little.
template <class Random>
std::string Damaged(std::string bytes, Random& random) {
    for (uint32_t times = random() % 4 + 1; times; times--) {
        char& byte = bytes[random() % bytes.size()];
        byte = static_cast<char>(random() % 2 ? random() : byte + random() % 5 - 2);
    }
    return bytes;
}

// Calls attack(random), whose random numbers follow from the seed alone, or from attacks before it if ways through the
// code are counted. The number of calls, of which tests expect that a share gets far: then it is 1.
template <class Attack>
uint32_t Fuzz(uint32_t runs, Attack attack) {
    static uint32_t seed;  // at work: the same one does the same again
    const auto setting = [](const char* name) {
        const char* text = std::getenv(name);
        return text ? static_cast<uint32_t>(std::strtoul(text, nullptr, 10)) : 0;
    };
    if (__sanitizer_set_death_callback)
        __sanitizer_set_death_callback([] { std::fprintf(stderr, "QXRT_FUZZ_SEED=%u\n", seed); });
    const DebugOutputProc output = GetDebugOutputProc();
    if (!std::getenv("QXRT_FUZZ_ATTACK"))  // what comes again tells what the engine says to it
        SetDebugOutputProc([](const char* file, int32_t, int32_t severity, uint32_t, const char* text, void*) {
            if (severity != kDAbort) return;
            std::fprintf(stderr, "%s: %s\nQXRT_FUZZ_SEED=%u\n", file, text, seed);
            std::abort();  // as it does by default
        });
    std::optional<StartWaveforms> waveforms;  // which damaged types may turn into
    if (!GetMDTManager()) waveforms.emplace();
    FuzzAttacks attacks;
    const uint32_t first = setting("QXRT_FUZZ_SEED"), seconds = setting("QXRT_FUZZ_SECONDS");
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    for (seed = first; seconds ? std::chrono::steady_clock::now() < end : seed - first < runs; ++seed) {
        SCOPED_TRACE("QXRT_FUZZ_SEED=" + std::to_string(seed));
        FuzzRandom random(seed, attacks.Next(seed));
        const uint32_t ways = QXWaysTaken ? QXWaysTaken() : 0;
        attack(random);
        if (QXWaysTaken && QXWaysTaken() != ways) attacks.Keep(random.Drawn());
        if (testing::Test::HasFailure()) break;
    }
    if (__sanitizer_set_death_callback) __sanitizer_set_death_callback(nullptr);
    SetDebugOutputProc(output);
    return QXWaysTaken ? 1 : seed - first;
}
