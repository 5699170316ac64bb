/*
 * Checks what is concluded from the flag words and states of a VI: whether it is broken, whether
 * it may be reserved and which bits others get to see. The tests write the words straight into a
 * VI and ask. The first one asks two VIs that differ in whether their context ignores libraries.
 */
#include "vi/VIState.h"

#include <gtest/gtest.h>

#include <memory>

#include "context/Contexts.h"
#include "vi/BadVI.h"
#include "vi/VIKinds.h"

namespace {

TEST(VIStateTest, SomeFlagsSayThatItIsBroken) {
    const TestContext context, withoutLibraries(kContextIgnoresLibraries);
    const std::unique_ptr<VirtualInstrument> vi(NewTestVI("A.vi", context)), other(NewTestVI("A.vi", withoutLibraries));
    // 0x4 and 0x2000000 count only where libraries do; 0x2000001 is bad in both contexts because
    // of its lowest bit.
    const struct {
        uint32_t flags;
        bool isBad, isBadWithoutLibraries;
    } cases[] = {{0x1, true, true},    {0x4, true, false},     {0x2000000, true, false}, {0x2000001, true, true},
                 {0x20, false, false}, {0x1000, false, false}, {0x10000, true, true},    {0x80000000, true, true}};
    for (const auto& c : cases) {
        vi->flags = other->flags = MakeVIFlags(c.flags);
        EXPECT_EQ(c.isBad, IsVIBad(*vi, kAnyBadReason)) << c.flags;
        EXPECT_EQ(c.isBadWithoutLibraries, IsVIBad(*other, kAnyBadReason)) << c.flags;
    }
}

TEST(VIStateTest, WhoRunsIsReservedOnlyWhenItsCallsRunInClones) {
    const std::unique_ptr<VirtualInstrument> vi(NewTestVI("A.vi", 0));
    EXPECT_TRUE(IsReservable(*vi));
    vi->SetExecState(kVIRuns);
    EXPECT_FALSE(IsReservable(*vi));
    vi->flags = viCallsRunInClones;
    EXPECT_TRUE(IsReservable(*vi));
    // Even a VI whose calls run in clones is refused with this state.
    vi->SetInstrState(0x800);
    EXPECT_FALSE(IsReservable(*vi));
}

TEST(VIStateTest, BitsForOthers) {
    const std::unique_ptr<VirtualInstrument> vi(NewTestVI("A.vi", 0));
    EXPECT_EQ(0u, GetVIStateBits(*vi));
    vi->flags4 = MakeVIFlags4(0x20);
    EXPECT_EQ(0x2u, GetVIStateBits(*vi));
    vi->flags6 = MakeVIFlags6(0x280);
    EXPECT_EQ(0xA2u, GetVIStateBits(*vi));
    vi->flags5 = MakeVIFlags5(0x120000);
    vi->flags = MakeVIFlags(0x2000);
    // The words add up: 0x2 from flags4, 0xA0 from flags6, and 0x10C from flags5 and flags
    // together.
    EXPECT_EQ(0x1AEu, GetVIStateBits(*vi));
}

}  // namespace
