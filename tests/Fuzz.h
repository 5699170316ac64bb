// Attacks with damaged bytes, seed after seed: some thousand in every run; by hand for as long as wanted, starting
// anywhere:
//
//     QXRT_FUZZ_SECONDS=600 QXRT_FUZZ_SEED=1000000 build/sanitized/qxrt_tests --gtest_filter='*Fuzz*'
#pragma once
#include <gtest/gtest.h>
#include <sanitizer/common_interface_defs.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>

#include "DebugCapture.h"

// Some of the bytes changed, every other one by little.
inline std::string Damaged(std::string bytes, std::mt19937& random) {
    for (uint32_t times = random() % 4 + 1; times; times--) {
        char& byte = bytes[random() % bytes.size()];
        byte = static_cast<char>(random() % 2 ? random() : byte + random() % 5 - 2);
    }
    return bytes;
}

// Calls attack(random), whose random numbers follow from the seed alone. The number of calls.
template <class Attack>
uint32_t Fuzz(uint32_t runs, Attack attack) {
    static uint32_t seed;  // at work: the same one does the same again
    const auto setting = [](const char* name) {
        const char* text = std::getenv(name);
        return text ? static_cast<uint32_t>(std::strtoul(text, nullptr, 10)) : 0;
    };
    __sanitizer_set_death_callback([] { std::fprintf(stderr, "QXRT_FUZZ_SEED=%u\n", seed); });
    DebugCapture messages;
    const uint32_t first = setting("QXRT_FUZZ_SEED"), seconds = setting("QXRT_FUZZ_SECONDS");
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    for (seed = first; seconds ? std::chrono::steady_clock::now() < end : seed - first < runs; ++seed) {
        SCOPED_TRACE("QXRT_FUZZ_SEED=" + std::to_string(seed));
        std::mt19937 random(seed);
        attack(random);
        DebugCapture::Messages().clear();
        if (testing::Test::HasFatalFailure()) break;
    }
    __sanitizer_set_death_callback(nullptr);
    return seed - first;
}
