/*
 * Checks that runtime_ueh calls the implementation registered under a number with the three
 * arguments that follow. It gives 1072 where there is none.
 */
#include "execsupp/UniversalEscapeHatch.h"

#include <stdexcept>

#include <gtest/gtest.h>

#include "Texts.h"

namespace {

TEST(UniversalEscapeHatch, CallsWhatHasTheNumber) {
    EXPECT_EQ(1072, runtime_ueh(1000, 0, 0, 0));
    EXPECT_EQ(0, runtime_ueh(0, 0, 0, 0));
    uint32_t version = 0;
    EXPECT_EQ(0, runtime_ueh(2, 0, 0, reinterpret_cast<uint64_t>(&version)));
    EXPECT_EQ(20u, version);
    LongText text;
    EXPECT_EQ(0, runtime_ueh(1, 0xAB, 0x123456789A, reinterpret_cast<uint64_t>(text.Var())));
    EXPECT_TRUE(text.Str().starts_with("TestEcho (1); flags=0xAB; input=0x123456789A; output=0x")) << text.Str();
    UniversalEscapeHatch::RegisterImplementation(1000,
                                                 [](uint64_t a, uint64_t b, uint64_t c) { return int64_t(a + b * c); });
    EXPECT_EQ(7, runtime_ueh(1000, 1, 2, 3));
    // An exception doesn't reach the caller: it ends in the same 1072 as a missing implementation.
    UniversalEscapeHatch::RegisterImplementation(
        1000, [](uint64_t, uint64_t, uint64_t) -> int64_t { throw std::runtime_error(""); });
    EXPECT_EQ(1072, runtime_ueh(1000, 1, 2, 3));
    // Registering null takes the implementation away again.
    UniversalEscapeHatch::RegisterImplementation(1000, nullptr);
    EXPECT_EQ(1072, runtime_ueh(1000, 1, 2, 3));
}

}  // namespace
