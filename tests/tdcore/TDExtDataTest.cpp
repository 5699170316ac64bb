/*
 * Feeds saved variants to the reader of external data and checks how many bytes it passes over.
 * Good input must be consumed to its exact end and leave a null value; damaged input must give an
 * error, however large the sizes it claims.
 */
#include "tdcore/TDExtData.h"

#include <gtest/gtest.h>

#include "tdcore/QXData.h"

using namespace std::string_literals;

namespace {

// Saved where there was automation; here they are passed over, whatever they hold.
TEST(TDExtDataTest, VariantsOfOtherPlatformsArePassedOver) {
    constexpr uint32_t kNew = 0x22308000, kOld = 0x12008000;
    const std::string number = "\0\3\0\0\0\7"s, text = "\0\x8\0\0\0\2\0a\0b"s, within = "\0\xC"s;
    std::string deep;
    // Each of the 300 arrays has one element, the next array. The reader must give an error for
    // such nesting.
    for (int i = 0; i < 300; i++) deep += "\x20\xC\0\1\0\0\0\0\0\0\0\1"s;
    const struct {
        const char* name;
        std::string bytes;
        uint32_t version;
        bool isGood;
    } cases[] = {
        {"empty", "\0\0\0\0"s, kNew, true},
        {"a number", number, kNew, true},
        {"a reference to one", "\x40"s + number.substr(1), kNew, true},
        {"a text", text, kNew, true},
        {"a text in a variant in one", within + within + text, kNew, true},
        {"2 x 1 numbers", "\x20\2\0\2xxxx\0\0\0\2xxxx\0\0\0\1\1\2\3\4"s, kNew, true},
        {"two texts", "\x20\x8\0\1xxxx\0\0\0\2\0\0\0\1\0a\0\0\0\0"s, kNew, true},
        {"a number and a text", "\x20\xC\0\1xxxx\0\0\0\2"s + number + text, kNew, true},
        {"no elements", "\x20\3\0\0"s, kNew, true},
        {"of old programs", std::string(16, 'x'), kOld, true},
        {"more elements than any memory", "\x20\5\0\3xxxx\xFF\xFF\xFF\xFFxxxx\xFF\xFF\xFF\xFFxxxx\xFF\xFF\xFF\xFF"s,
         kNew, false},
        {"a text of 4 GB", "\0\x8\xFF\xFF\xFF\xFFxx"s, kNew, false},
        {"arrays in each other", deep, kNew, false},
        {"cut short", number.substr(0, 4), kNew, false},
    };
    const TDImpPtr type = MakeExtDataTD(1);
    for (const auto& c : cases) {
        // Good input gets extra bytes behind it, so reading too far shows up in the size. Bad
        // input gets none and really ends where it is cut.
        const std::string saved = c.isGood ? c.bytes + "behind" : c.bytes;
        MemInputBuf in(saved.data(), saved.size());
        QXDataReader reader(&in, c.version, 0, GetSwappingEndianizer());
        // Starts as a valid address, so the null found later must have been written by the reader.
        void* value = &in;
        MgErr err = 0;
        const size_t size = type.ReadData(reader, &value, 1, &err);
        EXPECT_EQ(c.isGood, !err) << c.name << ": " << err;
        // After an error neither the size nor the value is checked.
        if (!c.isGood) continue;
        EXPECT_EQ(c.bytes.size(), size) << c.name;
        EXPECT_EQ(nullptr, value) << c.name;
    }
}

}  // namespace
