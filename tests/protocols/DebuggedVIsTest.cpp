// Debuggers on other machines get the VIs that they ask for, and send some.
#include "XServer.h"
#include "context/ContextParts.h"
#include "protocols/ServedPanels.h"
#include "qxrt/MemoryManager.h"
#include "vi/Above.h"
#include "vi/VISet.h"

namespace {

using DebuggedVIsThreadTest = ServedPanelsThreadTest;

TEST_F(DebuggedVIsThreadTest, WhoDebugsALibrarySeesWhatItsHostCalls) {
    ASSERT_TRUE(StartXServer());
    PanelViewer debugger(PumpFor, true);
    // Sends the image of the VI to the debugger and tells whether its panel is open here
    // afterwards.
    const auto send = [&] {
        AutoDSHandle<> packet;
        EXPECT_EQ(0, FPServerBuildVIImage(*debugger.connection, vi, "loop.vi", refnum, &packet));
        Pump();
        return IsPanelOpen(*vi);
    };
    EXPECT_FALSE(send()) << "no host calls it";
    // An entry point of its context is what counts as called by a host. The list is emptied at the
    // end, so that the context doesn't keep naming this VI.
    QXContext::Find(ContextOfVI(vi))->Parts().entryPoints = {vi};
    EXPECT_TRUE(send());
    QXContext::Find(ContextOfVI(vi))->Parts().entryPoints.clear();
}

TEST_F(DebuggedVIsThreadTest, DebuggersGetAllVIsAfterWhatTheyUse) {
    SaveVI<RunsUntilItIsToldToStop>(folder, "used.vi", 1, nullptr, 0, true);
    // Only user.vi is opened here, and used.vi comes along as what it uses. The debugger must get
    // used.vi first, or user.vi would arrive without it.
    const uint32_t other = Open("user.vi", "used.vi");
    PanelViewer debugger(PumpFor, true);
    debugger.Greet();
    EXPECT_EQ(0, debugger.ReadUntil(kFPServerSaysHello).error);
    debugger.Send(kFPClientRequestDbgVIs);
    std::vector<std::string> names;
    uint32_t last = 0;
    for (FPMsgInfo message; (message = debugger.Read()).opCode != kFPServerDbgSentLastVI;) {
        ASSERT_EQ(kFPDownloadVI, message.opCode);
        names.push_back(FPVIImageInfo::Read(*message.As<FPSentVI>().image.Get()).qualifiedName);
        last = message.viKey;
    }
    EXPECT_EQ((std::vector<std::string>{"loop.vi", "used.vi", "user.vi"}), names);
    // The exchange goes on step by step: the answer for the last VI brings the request for its
    // flags, and the answer about control brings the end of the download.
    debugger.Send(kFPClientDownloadVIAck, last);
    EXPECT_EQ(last, debugger.ReadUntil(kFPReqNodeHiliteFlags).viKey);
    TakeControl(debugger, last);
    debugger.Send(kFPClientReceiveControlPrivAck, last);
    EXPECT_EQ(0, debugger.ReadUntil(kFPServerDbgDownloadFinished).error);
    EXPECT_EQ(0, VIRefRelease(other));
}

TEST_F(DebuggedVIsThreadTest, DebuggersSendVIsToRunHere) {
    constexpr uint32_t kBlocks = 10;
    SaveVI<RunsUntilItIsToldToStop>(folder, "probe.vi", 1, nullptr, 0, true);
    const std::string bytes = folder.Read("probe.vi");
    PanelViewer debugger(PumpFor, true);
    debugger.Greet();
    EXPECT_EQ(0, debugger.ReadUntil(kFPServerSaysHello).error);
    const auto send = [&](const std::string& vi, uint32_t probed) {
        auto its = std::make_shared<FPSentVI>();
        // Behind the info come four bytes of size and then the file. Room is made for 4 * 10 bytes
        // there, so 36 cleared bytes stay behind the file.
        its->image = AutoDSHandle<>(DSNewHClr(FPVIImageInfo::kSize + 4 * kBlocks + vi.size()));
        FPVIImageInfo info;
        info.name = info.qualifiedName = "probe.vi";
        info.others[2] = probed;
        info.Write(*its->image);
        uint8_t* const first = *its->image.Get() + FPVIImageInfo::kSize;
        const auto size = uint32_t(vi.size());
        GetSwappingEndianizer()->Copy32Out(&size, first);
        std::copy(vi.begin(), vi.end(), first + 4);
        debugger.Send(kFPClientDownloadProbe, 0, its);
        return debugger.ReadUntil(kFPServerDownloadProbeAck);
    };
    // Both refusals come as answers with an error, and the same connection must still take the
    // good one afterwards.
    EXPECT_NE(0, send("damaged", 0).error);
    EXPECT_NE(0, send(bytes, 77).error) << "there is no such VI to probe";
    const FPMsgInfo answer = send(bytes, 0);
    EXPECT_EQ(0, answer.error);
    const VirtualInstrument* const sent = ResolveVIRef(answer.viKey)->VI();
    ASSERT_TRUE(sent);
    EXPECT_EQ("probe.vi", sent->Identity().GetName());
    debugger.HangUp();
    // The pointer may be stale by now, so it is just looked up and not followed.
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(sent); })) << "it was only here for him";
}

}  // namespace
