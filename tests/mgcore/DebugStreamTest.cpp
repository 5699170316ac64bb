#include "mgcore/DebugStream.h"

#include <cstring>
#include <string>

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"

namespace {

std::string Shown(void (*append)(DebugStream&)) {
    DebugCapture capture;
    { DebugStream stream("a", 1, kDPrintf); append(stream); }
    return capture.Messages().at(0).text;
}

TEST(DebugStreamTest, RendersEachKindOfValue) {
    const struct { std::string expected; void (*append)(DebugStream&); } cases[] = {
        {"x", [](DebugStream& s) { s << static_cast<const char*>(nullptr) << "x"; }},
        {"65 -3 true", [](DebugStream& s) { s << uint8_t{65} << ' ' << int16_t{-3} << ' ' << true; }},
        {"-9223372036854775808", [](DebugStream& s) { s << INT64_MIN; }},
        {"1.500000", [](DebugStream& s) { s << 1.5; }},
        {"0x000000000000abcd", [](DebugStream& s) { s << DbgFmtPtr(reinterpret_cast<void*>(0xabcd)); }},
        {"a b ", [](DebugStream& s) { s << DbgFmtQuadChar('a' | 1 << 8 | 'b' << 16 | 0x7Fu << 24); }},
        {"abc", [](DebugStream& s) { s << DbgFmtPStr(reinterpret_cast<ConstPStr>("\3abcd")); }},
        {"0x00ff", [](DebugStream& s) { s << DbgFmtNum("0x%04x", 255); }},
        {"__DbgFmtType: Bad Format__", [](DebugStream& s) { s << DbgFmtNum("%d%d", 255); }},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, Shown(c.append));
}

TEST(DebugStreamTest, KeepsTheFirst2047Bytes) {
    const std::string text = Shown([](DebugStream& s) { s << std::string(3000, 'a').c_str() << "end"; });
    EXPECT_EQ(std::string(2047, 'a'), text);
}

TEST(DebugStreamTest, ShowsLongStringsAndNullOnes) {
    AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHandle(7)));
    (*text)->cnt = 3;
    std::memcpy((*text)->str, "abc", 3);
    DebugCapture capture;
    DebugStream("a", 1, kDPrintf) << text.Get() << LStrHandle{} << *text;
    EXPECT_EQ("abcabc", capture.Messages().at(0).text);
}

TEST(DebugStreamDeathTest, DefaultSinkEndsTheProcessOnlyAfterSeverity4) {
    testing::internal::CaptureStderr();
    DebugStream("file", 7, kDWarnInternal) << "quiet";
    DebugStream("file", 7, kDWarn).SetHash(0xAB) << "loud";
    EXPECT_EQ("ERR ab: file(7): loud", testing::internal::GetCapturedStderr());
    EXPECT_DEATH(DebugStream("file", 8, kDAbort) << "over", "ERR 0: file\\(8\\): over");
}

TEST(DebugStreamTest, AcceptsFormatsWithOneConversion) {
    EXPECT_TRUE(DbgFmtCheckFormat("%%a%d%%"));
    for (const char* bad : {"", "a", "%d%d", "%%", "%"}) EXPECT_FALSE(DbgFmtCheckFormat(bad)) << bad;
    EXPECT_FALSE(DbgFmtCheckFormat(nullptr));
}

}  // namespace
