// A viewer sees the panel of a program that runs here, takes control of it, and operates it.
#include "context/ContextService.h"
#include "execsys/LoadingPrograms.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelControl.h"
#include "protocols/PanelViewer.h"
#include "protocols/ServedVIs.h"
#include "saveload/SavedVI.h"
#include "server/CalledVIs.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"

namespace {

constexpr int32_t kStop = 42;

// A loop that ends when its control says so, and then writes its indicator.
int64_t RunsUntilItIsToldToStop(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    int32_t wanted = 0;
    EXPECT_EQ(0, ReadDCOTransferData(program, 0, &wanted, kReadAlways, nullptr, nullptr));
    if (wanted != kStop && !element->rAction) return state;
    QXLocalValue text(GetStringTDR());
    EXPECT_EQ(0, text.SetString("stopped"));
    EXPECT_EQ(0, WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0));
    return kEndOfDiagram;
}

class ServedPanelsThreadTest : public LoadingProgramsThreadTest {
protected:
    ServedPanelsThreadTest() {
        EXPECT_EQ(0, GetContextService()->Acquire());
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetFPProtocolService()->Acquire());
        Allow({"c+*"}, {"+*"});
        SaveVI<RunsUntilItIsToldToStop>(folder, "loop.vi", 1, nullptr, 0, true);
        OpenRequest request;
        request.open = kOpenTrusted;
        EXPECT_EQ(0, ApplicationOf(QXContextGetDefault())->OpenVIRefByPath(AutoPath(P(folder / "loop.vi")), request));
        refnum = request.ref->refnum;
        vi = request.ref->VI();
        vi->windowKind = 0xC;
    }
    ~ServedPanelsThreadTest() override {
        EXPECT_EQ(0, VIRefRelease(refnum));
        GetFPProtocolService()->Release();
        GetConnectionManagerService()->Release();
        Pump();
        GetContextService()->Release();
    }
    static void Allow(const std::vector<std::string>& machines, const std::vector<std::string>& vis) {
        WebServerSettings settings = *GetWebServerSettings();
        settings.tcpAccess = BuildTCPAccessList(machines);
        settings.viAccess = BuildVIAccessList(vis);
        SetWebServerSettings(std::move(settings));
    }
    static void Pump() {
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    static bool PumpFor(const std::function<bool()>& condition) {
        for (const uint32_t start = MilliSecs(); !condition();) {
            if (MilliSecs() - start > 20000) return false;
            Pump();
        }
        return true;
    }
    // Greets, asks for the VI and loads it: the key by which the viewer knows it; 0 when he is refused.
    static uint32_t Attach(PanelViewer& viewer, const char* name = "loop.vi", FPMsgInfo* image = nullptr) {
        viewer.Greet();
        EXPECT_EQ(0, viewer.ReadUntil(kFPServerSaysHello).error);
        viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>(name));
        FPMsgInfo answer = viewer.ReadUntil(kFPDownloadVI);
        if (answer.opCode != kFPDownloadVI) return 0;
        const uint32_t viKey = answer.viKey;
        if (image) *image = std::move(answer);
        viewer.Send(kFPClientDownloadVIAck, viKey);
        EXPECT_EQ(kFPServerSetVIState, viewer.ReadUntil(kFPServerSetVIState).opCode);
        return viKey;
    }
    static std::shared_ptr<FPControlValue> Number(int32_t value) {
        auto message = std::make_shared<FPControlValue>();
        message->value = {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)};
        return message;
    }
    static uint32_t Answer(PanelViewer& viewer) {  // to a request for control
        return viewer.ReadUntil(kFPServerReplyControllerPriv).As<FPPair>().first;
    }

    StartTypes types;
    uint32_t refnum = 0;
    VirtualInstrument* vi = nullptr;
};

TEST_F(ServedPanelsThreadTest, AViewerTakesControlAndStopsALoop) {
    PanelViewer viewer(PumpFor);
    FPMsgInfo image;
    const uint32_t viKey = Attach(viewer, "loop.vi", &image);
    ASSERT_NE(0u, viKey);
    const auto& sent = image.As<FPSentVI>();
    const auto size = static_cast<size_t>(DSGetHandleSize(sent.image.Get()));
    std::vector<FPBlock> blocks;
    ASSERT_TRUE(FPFindImageBlocks(*sent.image.Get(), size, false, &blocks));
    EXPECT_EQ(7u, blocks.size());
    EXPECT_EQ(std::filesystem::file_size(folder / "loop.vi"), blocks[0].size);
    EXPECT_EQ(0u, blocks[3].size) << "all values are those of the file";
    const FPVIImageInfo info = FPVIImageInfo::Read(*sent.image.Get());
    EXPECT_EQ("loop.vi", info.qualifiedName);
    EXPECT_EQ(viKey, info.viKey);
    EXPECT_TRUE(VIHasRemoteClients(vi));
    EXPECT_FALSE(IsControlledElsewhere(vi));

    viewer.Send(kFPClientRunButtonClick, viKey);  // without control
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    EXPECT_EQ(kVIIsIdle, vi->GetExecState());
    EXPECT_TRUE(IsControlledElsewhere(vi));
    viewer.Send(kFPClientRunButtonClick, viKey);
    EXPECT_EQ(kFPServerDrawSetVIActive, viewer.ReadUntil(kFPServerDrawSetVIActive).opCode);
    viewer.Send(kFPClientUserUpdateDCODisplay, viKey, Number(kStop));
    const FPMsgInfo shown = viewer.ReadUntil(kFPServerScheduleUpdateDCODisplay);
    const auto& display = shown.As<FPControlDisplay>();
    EXPECT_EQ(1u, display.control);
    EXPECT_EQ(std::string("\0\0\0\7stopped", 11), std::string(display.bytes.begin(), display.bytes.end()));
    EXPECT_EQ(kFPServerDrawSetVIIdle, viewer.ReadUntil(kFPServerDrawSetVIIdle).opCode);

    viewer.Send(kFPClientReleaseServerVIRef, viKey);
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(vi); }));
    EXPECT_FALSE(IsControlledElsewhere(vi));
    EXPECT_TRUE(ResolveVIRef(refnum)->IsOpen());
}

}  // namespace
