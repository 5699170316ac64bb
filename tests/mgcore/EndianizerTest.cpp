/*
 * Checks how numbers are stored in the byte orders that an Endianizer offers. Extended numbers go
 * out and back through a 16-byte form in either order and through the processor's own 10 bytes,
 * and runs of 1 to 16 byte wide elements are copied with or without swapping.
 */
#include "mgcore/Endianizer.h"

#include <cstring>
#include <string>

#include "mgcore/FloatingPointSupport.h"

using namespace std::string_literals;

namespace {

std::string Stored(const Endianizer* order, long double value) {
    std::string stored(order->ExtendedSize(), '?');
    order->ExtendedOut(&value, stored.data());
    return stored;
}

// The 10-byte form keeps the leading 1 of the number as a bit, the 0x80; the 16-byte forms imply
// it. For -3 = -1.5 * 2^1 the exponent is 16383 + 1 = 0x4000, the sign makes it 0xC000, and the
// fraction .5 is the 0x80 after it.
TEST(EndianizerTest, StoresExtendedNumbersInEachForm) {
    const std::string zeros(14, '\0');
    EXPECT_EQ("\x3F\xFF"s + zeros, Stored(GetSwappingEndianizer(), 1.0L));
    EXPECT_EQ(zeros + "\xFF\x3F"s, Stored(GetNonSwappingEndianizer(), 1.0L));
    EXPECT_EQ("\0\0\0\0\0\0\0\x80\xFF\x3F"s, Stored(GetNativeEndianizer(), 1.0L));
    EXPECT_EQ("\xC0\x00\x80\0\0\0\0\0\0\0\0\0\0\0\0\0"s, Stored(GetSwappingEndianizer(), -3.0L));
}

TEST(EndianizerTest, ExtendedNumbersSurviveEveryForm) {
    // Both zeros, a fraction that fills all bits, a number beyond the range of double, the
    // smallest numbers of either sign, and infinity.
    const long double values[] = {0.0L, -0.0L, 1.0L / 3, -1e4000L, 3.6e-4951L, -3.6e-4951L, __builtin_infl()};
    for (const Endianizer* order : {GetSwappingEndianizer(), GetNonSwappingEndianizer(), GetNativeEndianizer()}) {
        for (long double value : values) {
            long double back = 42;
            order->ExtendedIn(Stored(order, value).data(), &back);
            // Comparing bytes tells -0.0 from 0.0, which == doesn't. Only 10 bytes count; the rest
            // of a long double is padding.
            EXPECT_EQ(0, std::memcmp(&value, &back, 10)) << value << " became " << back;
        }
    }
}

TEST(EndianizerTest, IgnoresTheLastSixStoredBytes) {
    long double value = 0;
    UnflattenExtended("\x3F\xFF\0\0\0\0\0\0\0\0\xFF\xFF\xFF\xFF\xFF\xFF", &value);
    EXPECT_EQ(1.0L, value);
}

TEST(EndianizerTest, CopiesRunsOfEveryWidth) {
    const std::string bytes = "0123456789ABCDEFabcdefghijklmnop";
    const struct {
        size_t width;
        const char* swapped;
    } cases[] = {
        {1, "0123456789ABCDEFabcdefghijklmnop"},  {2, "1032547698BADCFEbadcfehgjilknmpo"},
        {4, "32107654BA98FEDCdcbahgfelkjiponm"},  {8, "76543210FEDCBA98hgfedcbaponmlkji"},
        {16, "FEDCBA9876543210ponmlkjihgfedcba"},
    };
    for (const auto& c : cases) {
        std::string out(32, '?');
        GetSwappingEndianizer()->CopyRun(bytes.data(), out.data(), 32 / c.width, c.width);
        EXPECT_EQ(c.swapped, out) << c.width;
        // Source and target are the same here, so an element must be read whole before it is
        // written. Swapping twice restores the text.
        GetSwappingEndianizer()->CopyRun(out.data(), out.data(), 32 / c.width, c.width);
        EXPECT_EQ(bytes, out) << "in place, " << c.width;
        GetNonSwappingEndianizer()->CopyRun(bytes.data(), out.data(), 32 / c.width, c.width);
        EXPECT_EQ(bytes, out) << c.width;
    }
}

}  // namespace
