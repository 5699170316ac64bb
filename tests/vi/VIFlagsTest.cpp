/*
 * Tests the typed flag words, whose masks can't be mixed between words, and AutoFlag, a guard that
 * sets bits for the length of a scope.
 */
#include "vi/VIFlags.h"

#include <gtest/gtest.h>

#include <functional>
#include <type_traits>

#include "DebugCapture.h"
#include "vi/AutoFlag.h"

namespace {

struct Owner {
    VIFlags6 word;
};
// The unnamed parameter only picks the overload by the type of the flag word.
VIFlags6& GetFlagWord(Owner* owner, VIFlags6) {
    return owner->word;
}
using AutoOwnerFlag = AutoFlag<VIFlags6, Owner*>;

TEST(VIFlagsTest, MasksFitTheirOwnWordOnly) {
    EXPECT_FALSE(MakeVIFlags(0) & ~VIFlags());
    EXPECT_FALSE(viCallsRunInClones & viHasClones);
    EXPECT_TRUE(viReentrant & viHasClones);
    EXPECT_EQ(0xFFFFFFDFu, (~viCallsRunInClones).GetBits());
    // The extra parentheses keep the commas of the template arguments from splitting the macro's
    // argument.
    EXPECT_TRUE((std::is_invocable_v<std::bit_and<>, VIFlags, VIFlags>));
    EXPECT_FALSE((std::is_invocable_v<std::bit_and<>, VIFlags, VIFlags2>));
}

TEST(VIFlagsTest, GuardsGiveTheFlagsBackAsTheyWere) {
    Owner owner{MakeVIFlags6(0x2000001)};
    {
        AutoOwnerFlag guard(&owner, MakeVIFlags6(0x12000000));
        EXPECT_EQ(MakeVIFlags6(0x12000001), owner.word);
        owner.word |= MakeVIFlags6(0x40);  // by somebody else
    }
    // Only 0x10000000 is cleared: 0x2000000 was set before the guard came, and 0x40 was added by
    // others meanwhile.
    EXPECT_EQ(MakeVIFlags6(0x2000041), owner.word);
}

TEST(VIFlagsTest, AGuardTakesEachBitOnce) {
    Owner owner;
    DebugCapture messages;
    {
        AutoOwnerFlag guard(&owner);
        guard.Set(MakeVIFlags6(0x3));
        // Bit 0x2 is already held, so the whole call is refused and 0x4 isn't set either. Saving
        // 0x1 again is the second misuse.
        guard.Set(MakeVIFlags6(0x6));
        EXPECT_EQ(MakeVIFlags6(0x3), owner.word);
        guard.Save(MakeVIFlags6(0x1));
    }
    EXPECT_EQ(VIFlags6(), owner.word);
    EXPECT_EQ(2u, messages.Messages().size());
    EXPECT_TRUE(messages.Has(kDWarn, "misuse of AutoFlag"));
}

}  // namespace
