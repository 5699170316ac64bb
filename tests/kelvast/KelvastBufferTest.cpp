/*
 * Checks how options are cut out of a URL, how names of variables become network paths, and which
 * values a buffer keeps under limits on bytes and packets. The buffer test puts numbers in and
 * takes them out as text, in which a sign after each number tells whether more is unread. Random
 * texts also go through both parsers, and the options that come out must keep a few rules whatever
 * the input.
 */
#include "kelvast/KelvastBuffer.h"

#include <string>

#include "FuzzTexts.h"
#include "kelvast/VBXPath.h"
#include "kelvast/VelkasFixture.h"

namespace {

TEST(BufferOptionsTest, AreTakenFromTheURL) {
    // An option is known in capitals too and is taken out, while foo=1 stays. 0 and -3 fall back
    // to the usual limits, though hasLimit is set, and 99999999999 becomes INT32_MAX.
    const struct {
        const char *url, *left;
        int32_t maxBytes, maxPackets;
        bool hasLimit, diagnostics, noBlocking;
    } cases[] = {
        {"x://host/item", "x://host/item", kKelvastUsualBytes, 1, false, false, false},
        {"x://host/item?maxbytes=1000&foo=1&MAXPACKETS=5&noblock=TRUE", "x://host/item?foo=1", 1000, 5, true, false,
         true},
        {"x://h?a&&b=2&diag=true", "x://h?a&b=2", kKelvastUsualBytes, 1, false, true, false},
        {"x://h?maxbytes=0&maxpackets=-3", "x://h", kKelvastUsualBytes, 1, true, false, false},
        {"x://h?maxpackets=99999999999", "x://h", kKelvastUsualBytes, INT32_MAX, true, false, false},
        {"??", "", kKelvastUsualBytes, 1, false, false, false},
    };
    for (const auto& c : cases) {
        const BufferOptions options = ParseBufferOptions(c.url);
        EXPECT_EQ(c.left, options.url);
        EXPECT_EQ(c.maxBytes, options.maxBytes) << c.url;
        EXPECT_EQ(c.maxPackets, options.maxPackets) << c.url;
        EXPECT_EQ(c.hasLimit, options.hasLimit) << c.url;
        EXPECT_EQ(c.diagnostics, options.diagnostics) << c.url;
        EXPECT_EQ(c.noBlocking, options.noBlocking) << c.url;
    }
}

TEST(VBXPathTest, VariablesHavePathsOnTheNetwork) {
    // A bare name gets this machine and a library in front, and a dot as the host becomes
    // localhost. What can't be a path gives an empty one, still with the result 0.
    const struct {
        const char *name, *path;
    } cases[] = {
        {"temp", R"(\\localhost\Qarnix\temp)"},
        {R"(\\.\lib\temp)", R"(\\localhost\lib\temp)"},
        {R"(\\plant\lib\temp)", R"(\\plant\lib\temp)"},
        {R"(lib\temp)", R"(lib\temp)"},
        {R"(\\\)", ""},
        {"a..b", ""},
    };
    for (const auto& c : cases) {
        std::string path;
        EXPECT_EQ(0, NameToVBXPath(c.name, 0, &path));
        EXPECT_EQ(c.path, path) << c.name;
    }
}

class KelvastBufferThreadTest : public VelkasThreadTest {
protected:
    void Put(std::initializer_list<int32_t> values) {
        for (const int32_t one : values) {
            QxVariant value;
            value.SetContents(&one, GetInt32TDR());
            buffer->Enqueue(&value);
        }
    }
    // Puts "+" behind a number when more values are unread and "." when none is.
    std::string Take(int32_t count) {
        std::string all;
        while (count--) {
            QxVariant value;
            int32_t number = -1;
            buffer->Dequeue(&value);
            value.GetI32(&number);
            all += std::to_string(number) + (buffer->HasUnread() ? "+" : ".");
        }
        return all;
    }
    std::unique_ptr<KelvastBuffer> buffer = NewKelvastBuffer();
};

TEST_F(KelvastBufferThreadTest, KeepsTheNewestValues) {
    Put({1, 2});
    // Before any limits are set there is room for one, so 2 replaces 1; a second read gives the
    // last value again.
    EXPECT_EQ("2.2.", Take(2));
    buffer->Configure(kKelvastUsualBytes, 3, true);
    Put({1, 2, 3, 4});
    // 1 had to go for 4, as there is room for three.
    EXPECT_EQ("2+3+4.4.", Take(4));
    QxVariant value;
    double used = 0;
    buffer->Configure(kKelvastUsualBytes, 4, true);
    buffer->Dequeue(&value);
    EXPECT_EQ(0, value.GetAttribute("Utilization (Packets)", &used, GetFloat64TDR()));
    // The last value read still counts: one packet of four.
    EXPECT_EQ(0.25, used);
    buffer->Configure(250, 100, false);  // each value has 100 bytes
    Put({1, 2, 3});
    // 250 bytes hold two values of 100, so 1 is dropped.
    EXPECT_EQ("2+3.", Take(2));
    buffer->Configure(50, 100, false);
    Put({1, 2});
    EXPECT_EQ("2.", Take(1)) << "one that is too large is alone";
    buffer->Configure(kKelvastUsualBytes, 3, false);
    Put({1, 2, 3});
    buffer->Configure(kKelvastUsualBytes, 2, false);
    EXPECT_EQ("2+3.", Take(2)) << "other limits cost no more than they must";
    buffer->Clear();
    EXPECT_FALSE(buffer->HasUnread());
}

TEST(VBXPathTest, FuzzedURLsDoNoHarm) {
    constexpr std::string_view kPieces[] = {
        "x://", "host", "/",    "?", "&",  "=", "maxbytes", "maxpackets", "diag", "noblock", "true", "99999999999",
        "-1",   "\\",   "\\\\", ".", "..", "'", "%41",      "%",          "#",    "a",       ":",    "\xC3\xA9"};
    Fuzz(5000, [&](FuzzRandom& random) {
        const std::string text = AnyText(kPieces, 10, random);
        const BufferOptions options = ParseBufferOptions(text);
        EXPECT_LE(options.url.size(), text.size());
        // What is left of a URL has no more options in it, so parsing it again changes nothing.
        EXPECT_EQ(options.url, ParseBufferOptions(options.url).url) << text;
        EXPECT_TRUE(options.maxBytes > 0 && options.maxPackets > 0) << text;
        std::string path;
        NameToVBXPath(text, 0, &path);
    });
}

}  // namespace
