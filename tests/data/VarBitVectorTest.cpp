/*
 * Checks bit vectors of 1 to 128 bits against the compiler's 128-bit integers: random values go to
 * both, and shifts, subtraction, comparison and assignment must agree. Results are read from the
 * raw words beneath the vector, so a bit that strays past its width shows as well. A second test
 * reaches out of range and counts the messages this leaves.
 */
#include "data/VarBitVector.h"

#include <random>

#include "DebugCapture.h"

namespace {

struct Number {  // of up to 128 bits
    explicit Number(uint32_t bits, unsigned __int128 value = 0) : vector(words, bits) {
        for (uint32_t i = 0; i < bits; i++) vector[i] = value >> i & 1;
    }
    unsigned __int128 Value() const {
        unsigned __int128 value = 0;
        for (uint32_t i = 4; i--;) value = value << 32 | words[i];
        return value;
    }
    uint32_t words[4] = {};
    VarBitVector vector;
};

TEST(VarBitVectorTest, ComputesLikeWideIntegers) {
    std::mt19937_64 random(1);
    for (int i = 0; i < 20000; i++) {
        const auto bits = static_cast<uint32_t>(1 + random() % 128),
                   otherBits = static_cast<uint32_t>(1 + random() % 128);
        const auto mask = [](uint32_t n) {
            // A shift by 128 would be undefined, so the full width has a case of its own; mask(3)
            // is 7.
            return n == 128 ? ~static_cast<unsigned __int128>(0) : (static_cast<unsigned __int128>(1) << n) - 1;
        };
        const auto value = (static_cast<unsigned __int128>(random()) << 64 | random()) & mask(bits);
        const auto other =
            (static_cast<unsigned __int128>(random()) << 64 | random()) >> random() % 128 & mask(otherBits);
        // count reaches bits + 39, so shifts by the width and beyond, which must give 0, come up
        // too.
        const auto count = static_cast<uint32_t>(random() % (bits + 40));
        // difference starts with its low bits set, so Subtract has to overwrite what is there.
        Number right(bits, value), left(bits, value), a(bits, value), b(otherBits, other),
            difference(bits, ~uint64_t{0}), assigned(bits, value);
        right.vector >>= count;
        left.vector <<= count;
        EXPECT_TRUE(right.Value() == (count < bits ? value >> count : 0)) << bits << ' ' << count;
        EXPECT_TRUE(left.Value() == (count < bits ? value << count & mask(bits) : 0)) << bits << ' ' << count;
        VarBitVector::Subtract(a.vector, b.vector, difference.vector);
        EXPECT_TRUE(difference.Value() == ((value - other) & mask(bits)));
        EXPECT_EQ(value < other, a.vector < b.vector);
        EXPECT_EQ(value == 0, a.vector.IsZero());
        EXPECT_EQ(static_cast<uint64_t>(value), a.vector.Low64());
        assigned.vector = b.vector;
        // The narrower width decides how many low bits are replaced: 0x5 of 4 bits assigned to
        // 0xF0 of 8 bits gives 0xF5.
        const auto replaced = mask(bits) & mask(otherBits);
        EXPECT_TRUE(assigned.Value() == ((value & ~replaced) | (other & replaced)));
    }
}

TEST(VarBitVectorTest, BitsOutOfRangeAreReported) {
    DebugCapture capture;
    Number number(33, 1);
    EXPECT_FALSE(number.vector.GetBit(33));
    // Bit 64 lies past the 33 bits but still inside words, so a stray write would change Value().
    number.vector.SetBit(64, true);
    EXPECT_TRUE(number.Value() == 1);
    EXPECT_EQ(2u, capture.Messages().size());
    EXPECT_FALSE(VarBitVector().IsZero());
}

}  // namespace
