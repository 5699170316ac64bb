/*
 * Runs a chart that reports its states while a host connects, and checks the news that is sent and
 * what is left afterwards. Chart passes its state codes to SCDbgNotify, and the news comes out
 * through Hear into gNews. The refnum and the news are globals because the diagram and the send
 * function are plain functions. The send function must be set before the chart starts.
 */
#include "server/StatechartSessions.h"

#include "DebugCapture.h"
#include "qxrt/Statecharts.h"
#include "server/CalledVIs.h"

namespace {

// The same instance in the two forms that the calls take; they have to match.
constexpr uint8_t kInstance[16] = {1};
const char* const kInstanceText = "00000001-0000-0000-0000-000000000000";
std::vector<StatechartNews> gNews;
uint32_t gRefnum;

MgErr Hear(const LinkIdentity&, const std::string&, StatechartNews news, uint32_t, uint32_t, uint32_t*) {
    gNews.push_back(news);
    return kErrNone;
}

// A chart enters two states, and leaves one, while a host connects.
int64_t Chart(DSHeader* program, QE*, int64_t) {
    const LinkIdentity& vi = program->vi->Identity();
    uint32_t wait;
    MagicCookie occurrence;
    // The host connects after 1, so 3 has someone to wait for. Then 2 closes the scope that 1
    // opened, and 3 alone stays open.
    for (const uint32_t code : {1u, 3u, 2u}) {
        EXPECT_EQ(0, SCDbgNotify(&gRefnum, kInstance, 7, code, &wait, &occurrence));
        EXPECT_EQ(code == 3, wait == 1) << "until the host has seen it";
        EXPECT_NE(0u, occurrence);
        if (code == 1) HandleStatechartRTOp(vi, kInstanceText, kStatechartConnect);
    }
    std::vector<StatechartScope> open;
    EXPECT_EQ(0, GetStatechartDebugState(vi, kInstanceText, &open, nullptr));
    EXPECT_EQ(1u, open.size());
    EXPECT_EQ(3u, open.back().code);
    gDone++;
    return kEndOfDiagram;
}

using StatechartSessionsThreadTest = CallsThreadTest;
TEST_F(StatechartSessionsThreadTest, AHostSeesWhatAChartDoes) {
    CalledVI chart(Chart, *context, {}, "Chart.vi", {});
    gRefnum = Open(chart, 0);
    SetStatechartSend(Hear);
    gNews.clear();
    EXPECT_EQ(0, chart.vi.Execution().Go());
    EXPECT_TRUE(PumpUntil([&] { return chart.vi.GetExecState() == kVIIsIdle; }));
    SetStatechartSend(nullptr);
    EXPECT_EQ(1, gDone);
    using enum StatechartNews;
    EXPECT_EQ((std::vector{kAttached, kReconnected, kSynchronise, kScope}), gNews);
    EXPECT_EQ(1, GetStatechartDebugState(chart.vi.Identity(), kInstanceText, nullptr, nullptr))
        << "it ended with the VI";
    EXPECT_EQ(0, VIRefRelease(gRefnum));
    uint32_t wait;
    MagicCookie occurrence;
    DebugCapture capture;
    EXPECT_EQ(1, SCDbgNotify(&gRefnum, kInstance, 7, 1, &wait, &occurrence));
}

}  // namespace
