/*
 * Checks how values are turned into the text of a debug message, where the message goes, and how
 * messages share a pool of buffers. A DebugStream collects what is appended and delivers it when
 * it is destroyed, so the tests end its scope before they look at the result. DebugCapture gathers
 * what is delivered. The pool exists between Acquire and Release of the service, and Release
 * reports the messages that found no free buffer.
 */
#include "mgcore/DebugStream.h"

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "DebugCapture.h"
#include "TestApp.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"

namespace {

// The inner block ends the stream, and so delivers the message, before the captured messages are
// read. A plain function pointer is enough because the lambdas passed in capture nothing.
std::string Shown(void (*append)(DebugStream&)) {
    DebugCapture capture;
    { DebugStream stream("a", 1, kDPrintf); append(stream); }
    return capture.Messages().at(0).text;
}

TEST(DebugStreamTest, RendersEachKindOfValue) {
    // A null text adds nothing, and uint8_t is shown as a number where char is shown as a
    // character. The quad char is read from its lowest byte up, with a space for each unprintable
    // byte: 'a', 1, 'b', 0x7F give "a b ". The Pascal string's length byte 3 leaves the "d" out.
    // DbgFmtHex widens -1 with its sign to 64 bits, hence sixteen f. A format with two conversions
    // is not carried out but replaced by a notice.
    const struct {
        std::string expected;
        void (*append)(DebugStream&);
    } cases[] = {
        {"x", [](DebugStream& s) { s << static_cast<const char*>(nullptr) << "x"; }},
        {"65 -3 true", [](DebugStream& s) { s << uint8_t{65} << ' ' << int16_t{-3} << ' ' << true; }},
        {"-9223372036854775808", [](DebugStream& s) { s << INT64_MIN; }},
        {"1.500000", [](DebugStream& s) { s << 1.5; }},
        {"0x000000000000abcd", [](DebugStream& s) { s << DbgFmtPtr(reinterpret_cast<void*>(0xabcd)); }},
        {"a b ", [](DebugStream& s) { s << DbgFmtQuadChar('a' | 1 << 8 | 'b' << 16 | 0x7Fu << 24); }},
        {"abc", [](DebugStream& s) { s << DbgFmtPStr(reinterpret_cast<ConstPStr>("\3abcd")); }},
        {"0x00ff", [](DebugStream& s) { s << DbgFmtNum("0x%04x", 255); }},
        {"0xffffffffffffffff", [](DebugStream& s) { s << DbgFmtHex("0x%016llx", int32_t{-1}); }},
        {"2.5000ms", [](DebugStream& s) { s << DbgFmtNum("%.4fms", 2.5f); }},
        {"__DbgFmtType: Bad Format__", [](DebugStream& s) { s << DbgFmtNum("%d%d", 255); }},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, Shown(c.append));
}

TEST(DebugStreamTest, KeepsTheFirst2047Bytes) {
    // The text is cut within one long value, and what is appended after that is dropped as well.
    const std::string text = Shown([](DebugStream& s) { s << std::string(3000, 'a').c_str() << "end"; });
    EXPECT_EQ(std::string(2047, 'a'), text);
}

TEST(DebugStreamTest, ShowsLongStringsAndNullOnes) {
    AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHandle(7)));
    (*text)->cnt = 3;
    std::memcpy((*text)->str, "abc", 3);
    DebugCapture capture;
    // A handle, a null handle and a plain pointer to the string: the null one adds nothing, so
    // "abc" appears twice.
    DebugStream("a", 1, kDPrintf) << text.Get() << LStrHandle{} << *text;
    EXPECT_EQ("abcabc", capture.Messages().at(0).text);
}

TEST(DebugStreamDeathTest, DefaultSinkEndsTheProcessOnlyAfterSeverity4) {
    testing::internal::CaptureStderr();
    // Nothing of this message may reach stderr: the captured text below holds the second one
    // alone.
    DebugStream("file", 7, kDWarnInternal) << "quiet";
    DebugStream("file", 7, kDWarn).SetHash(0xAB) << "loud";
    EXPECT_EQ("ERR ab: file(7): loud", testing::internal::GetCapturedStderr());
    // The statement runs in a child process, so its end leaves the test running. The expected text
    // is a regular expression, hence the escaped parentheses. Without SetHash the hash is shown as
    // 0.
    EXPECT_DEATH(DebugStream("file", 8, kDAbort) << "over", "ERR 0: file\\(8\\): over");
}

TEST(DebugStreamTest, AcceptsFormatsWithOneConversion) {
    // "%%" stands for a percent sign and doesn't count as a conversion, so this format has just
    // one, the %d.
    EXPECT_TRUE(DbgFmtCheckFormat("%%a%d%%"));
    for (const char* bad : {"", "a", "%d%d", "%%", "%"}) EXPECT_FALSE(DbgFmtCheckFormat(bad)) << bad;
    EXPECT_FALSE(DbgFmtCheckFormat(nullptr));
}

TEST(DebugStreamTest, StopHereReportsAndGoesOn) {
    DebugCapture capture;
    EXPECT_EQ(0, StopHere(nullptr));
    EXPECT_TRUE(capture.Has(kDPrintf, "StopHere: "));
}

// Four messages find a buffer in the pool; the fifth at the same time does not.
TEST(DebugStreamServiceTest, ReportsWhereTheBuffersRanOut) {
    // The process id keeps test programs that run at the same time from sharing a report, which is
    // written to the working folder.
    const std::string appName = "clash" + std::to_string(getpid());
    const std::string reportName = "DebugStreamClash." + appName + ".txt";
    TestApp app;
    app.appName = appName.c_str();
    app.editorVersion = 0x22304001;  // not a release
    DebugCapture capture;
    ASSERT_EQ(0, GetDebugStreamService()->Acquire());
    {
        // Optionals let the streams start one by one and stay alive together, which is what
        // empties the pool. The end of the block delivers all five.
        std::optional<DebugStream> messages[5];
        for (int i = 0; i < 5; i++) messages[i].emplace("a", 1, kDPrintf);
        for (int i = 0; i < 5; i++) *messages[i] << "message " << i;
    }
    ASSERT_EQ(0, GetDebugStreamService()->Release());
    // "message 4" is the one without a pool buffer; it must still arrive complete.
    for (const char* text : {"message 0", "message 3", "message 4"}) EXPECT_TRUE(capture.Has(kDPrintf, text)) << text;
    // The count of failures comes from Release and is therefore the last message. Finding the text
    // at 0 means that the message begins with it.
    EXPECT_EQ(0u, capture.Messages().back().text.find("1 failed checkouts in CheckOutDebugStreamBuffer"));

    std::ifstream report(reportName);
    std::string line;
    std::getline(report, line);
    EXPECT_EQ("=== DebugStream CLASH nFailed=1", line);
    std::getline(report, line);
    EXPECT_EQ(0u, line.find("0x"));
    std::remove(reportName.c_str());
}

TEST(DebugStreamServiceTest, LeavesBuffersToMessagesThatOutliveIt) {
    DebugCapture capture;
    GetDebugStreamService()->Acquire();
    {
        // The service ends and starts again while this message is alive. The old message must keep
        // its buffer, and the young one must not be given the same, or their texts would mix.
        DebugStream old("a", 1, kDPrintf);
        GetDebugStreamService()->Release();
        GetDebugStreamService()->Acquire();
        DebugStream young("a", 1, kDPrintf);
        old << "old";
        young << "young";
    }
    GetDebugStreamService()->Release();
    EXPECT_TRUE(capture.Has(kDPrintf, "old"));
    EXPECT_TRUE(capture.Has(kDPrintf, "young"));
}

TEST(DebugStreamThreadTest, MessagesNeverShareABuffer) {
    // The output procedure is a plain function without captures, so it can reach the counter only
    // if that is static. It is set to 0 separately because a repeated test doesn't initialize it
    // again.
    static std::atomic<int> whole;
    whole = 0;
    SetDebugOutputProc([](const char*, int32_t line, int32_t severity, uint32_t, const char* text, void*) {
        // The line number carries the number of the thread, which tells the letter to expect. One
        // foreign character in the 500 makes the message not count.
        if (severity == kDPrintf && std::string(500, static_cast<char>('a' + line)) == text) whole++;
    });
    GetDebugStreamService()->Acquire();
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; t++) {
        threads.emplace_back([t] {
            for (int i = 0; i < 200; i++) {
                DebugStream message("a", t, kDPrintf);
                // Appending single characters keeps each message open for long, which gives the
                // threads many chances to collide.
                for (int n = 0; n < 500; n++) message << static_cast<char>('a' + t);
            }
        });
    }
    // The threads must have finished before the procedure is taken away and the 8 * 200 = 1600
    // messages are counted.
    for (std::thread& thread : threads) thread.join();
    GetDebugStreamService()->Release();
    SetDebugOutputProc(nullptr);
    EXPECT_EQ(1600, whole);
}

}  // namespace
