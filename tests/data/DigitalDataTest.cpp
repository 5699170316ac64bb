/*
 * Tests CmpDigitalTableData, which returns 0 for equal and 1 for different digital data or
 * Booleans. Digital builds the pair of handles that the function expects from readable row strings
 * and frees them at the end. The first test compares compressed tables with their expanded forms,
 * the second compares tables with a single Boolean.
 */
#include <string>
#include <vector>

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/TypedData.h"

namespace {

constexpr int32_t kDigital = 84, kBoolean = 33;

// Owns its two handles, and the implicit copy would share them and free them twice, so objects are
// built in place and passed by reference.
struct Digital {
    Digital(const std::vector<uint32_t>& starts, const std::vector<std::string>& rows) {
        if (!starts.empty()) {
            // A count comes first, then the starts: {0, 3} takes 4 + 2 * 4 = 12 bytes. Without
            // starts the handle stays null, meaning an uncompressed table.
            handles[0] = DSNewHClr(4 + 4 * starts.size());
            auto* const words = reinterpret_cast<uint32_t*>(*handles[0]);
            words[0] = static_cast<uint32_t>(starts.size());
            std::copy(starts.begin(), starts.end(), words + 1);
        }
        if (rows.empty()) return;
        // Row and column counts take 8 bytes, then each state takes one. The first row sets the
        // width, so all rows must be equally long or the loop below would leave the block.
        handles[1] = DSNewHClr(8 + rows.size() * rows[0].size());
        auto* const words = reinterpret_cast<uint32_t*>(*handles[1]);
        words[0] = static_cast<uint32_t>(rows.size());
        words[1] = static_cast<uint32_t>(rows[0].size());
        uint8_t* state = *handles[1] + 8;
        for (const std::string& row : rows)
            for (const char c : row) *state++ = static_cast<uint8_t>(c - '0');
    }
    ~Digital() {
        for (const UHandle handle : handles)
            if (handle) DSDisposeHandle(handle);
    }
    UHandle handles[2] = {};
};

TEST(DigitalDataTest, CompressedDataEqualWhatTheyStandFor) {
    const struct {
        const char* what;
        Digital a, b;
        uint32_t expected;
    } cases[] = {
        {"both empty", {{}, {}}, {{}, {}}, 0},
        {"one empty", {{}, {}}, {{}, {"1"}}, 1},
        {"plain", {{}, {"10", "01"}}, {{}, {"10", "01"}}, 0},
        {"other states", {{}, {"10", "01"}}, {{}, {"10", "11"}}, 1},
        {"other signals", {{}, {"10"}}, {{}, {"100"}}, 1},
        {"compressed", {{0, 3}, {"10", "01"}}, {{}, {"10", "10", "10", "01"}}, 0},
        {"compressed in two ways", {{0, 3}, {"1", "0"}}, {{0, 1, 3}, {"1", "1", "0"}}, 0},
        {"ends elsewhere", {{0, 3}, {"1", "0"}}, {{0, 2}, {"1", "0"}}, 1},
        {"starts elsewhere", {{1, 3}, {"1", "0"}}, {{0, 3}, {"1", "0"}}, 1},
        {"changes elsewhere", {{0, 1, 3}, {"1", "0", "0"}}, {{0, 2, 3}, {"1", "0", "0"}}, 1},
    };
    // Starts {0, 3} make the first row last for samples 0 to 2 and the second begin at 3. Each
    // pair is compared in both directions, as the order must not matter.
    for (const auto& c : cases) {
        EXPECT_EQ(c.expected, CmpDigitalTableData(kDigital, c.a.handles, kDigital, c.b.handles)) << c.what;
        EXPECT_EQ(c.expected, CmpDigitalTableData(kDigital, c.b.handles, kDigital, c.a.handles)) << c.what;
    }
}

TEST(DigitalDataTest, ABooleanIsEveryState) {
    DebugCapture messages;
    // States 1 and 4 count as true, 0 and 3 as false. A mixed table matches neither, and one
    // without states does not equal true.
    const Digital high({}, {"14", "41"}), low({}, {"03"}), mixed({}, {"10"}), none({}, {});
    const uint8_t yes = 1, no = 0;
    EXPECT_EQ(0u, CmpDigitalTableData(kDigital, high.handles, kBoolean, &yes));
    EXPECT_EQ(0u, CmpDigitalTableData(kBoolean, &no, kDigital, low.handles));
    for (const Digital* one : {&mixed, &none, &low})
        EXPECT_EQ(1u, CmpDigitalTableData(kDigital, one->handles, kBoolean, &yes));
    EXPECT_EQ(1u, CmpDigitalTableData(kDigital, high.handles, 3, &yes));
    EXPECT_TRUE(messages.Has(3, "CmpDigitalTableData : type combination not supported!!!"));
}

}  // namespace
