#include "wuq_shared/FlexElements.h"

#include <string>

using namespace std::string_literals;

TEST(FlexElementsTest, MeasuresEveryKind) {
    const std::string range = "\0\0\x10\0\0\0\0\0ww"s;  // one part with 16 bits
    const struct {
        const char* what;
        std::string bytes;
        int32_t size;
    } cases[] = {
        {"number", "\0\x03"s, 2},
        {"marker", "\x01\x88"s, 2},
        {"attribute", "\x02\x40\x06\0\0\0ab"s, 8},
        {"attribute beyond the packet", "\x02\x40\x07\0\0\0ab"s, 0},
        {"attribute of a negative length", "\x02\x40\xFE\xFF\xFF\xFF"s, 0},
        {"attribute without a length", "\x02\x40\x06\0"s, 0},
        {"array", "\0\x08\x01\0\x06\0\0\0\0\x03"s, 10},
        {"list of two", "\x01\x08\x02\0\x06\0\0\0\0\x03\x08\0\0\0abcd"s, 18},
        {"list with an entry of no size", "\x01\x08\x02\0\0\0\0\0\0\0\0\0"s, 0},
        {"list with an entry that leads back", "\x01\x08\x03\0\x06\0\0\0\0\x03\xFA\xFF\xFF\xFF\0\0\0\0"s, 0},
        {"list beyond the packet", "\x01\x08\x09\0\x04\0\0\0\x04\0\0\0"s, 0},
        {"fixed point", "\x02\x08\0\0\0\0\0\0\0\0"s, 10},
        {"fixed point with its range", "\x03\x08\0\0\0\0\0\0\0\0"s + range + range + "\0\0\x08\0\0\0\0\0w\0"s, 40},
        {"too long a word", "\x03\x08\0\0\0\0\0\0\0\0"s + "\0\0\x01\x80"s + std::string(9999, 'w'), 0},
        {"unknown class", "\0\x20"s, 0},
        {"half a tag", "\0"s, 0},
    };
    for (const auto& c : cases) {
        const std::string exact(c.bytes);
        EXPECT_EQ(c.size, FlexElementSize(exact.data(), exact.data() + exact.size())) << c.what;
    }
    const struct {
        uint16_t bits;
        int32_t bytes;
    } words[] = {{0, 1}, {8, 1}, {9, 2}, {16, 2}, {17, 4}, {64, 8}, {32768, 4096}, {32769, 0}};
    for (const auto& w : words) EXPECT_EQ(w.bytes, FlexWordLengthToBytes(w.bits)) << w.bits;
}

TEST(FlexElementsTest, WalksOverAttributes) {
    const std::string packet =
        "head"s + "\x01\x40\x04\0\0\0"s + "\x03\x40\x05\0\0\0x"s + "\0\x03"s + "\x02\x40\x04\0\0\0"s;
    const auto* begin = reinterpret_cast<const uint8_t*>(packet.data());
    const uint8_t* end = begin + packet.size();
    EXPECT_EQ(begin + 17, FlexSkipAttributes(begin, end));
    EXPECT_EQ(begin + 10, FlexFindAttribute(begin + 4, end, 3));
    EXPECT_EQ(begin + 12, FlexFindAttributePayload(begin + 4, end, 3));
    EXPECT_EQ(nullptr, FlexFindAttribute(begin + 4, end, 2));   // behind the type
    EXPECT_EQ(nullptr, FlexFindAttribute(begin + 17, end, 2));  // the type itself
    EXPECT_EQ(nullptr, FlexSkipAttributes(begin, begin + 17));  // nothing but attributes
    EXPECT_EQ(nullptr, FlexFindAttributePayload(begin + 4, begin + 16, 3));
    uint16_t tag;
    EXPECT_EQ(begin + 10, FlexNextElement(begin + 4, end, &tag));
    EXPECT_EQ(0x4003, tag);
    EXPECT_EQ(end, FlexNextElement(begin + 19, end, &tag));
    EXPECT_EQ(0, tag);
    EXPECT_EQ(nullptr, FlexNextElement(begin, end));  // "he" is of no class
}
