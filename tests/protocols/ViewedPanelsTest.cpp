// A panel of another machine in a window here. Both machines are this one: the program runs in the application's
// context, and its panel shows in that of the connection.
#include "protocols/ViewedPanels.h"

#include "XServer.h"
#include "context/ContextService.h"
#include "data/PanelBytes.h"
#include "execsys/LoadingPrograms.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelNews.h"
#include "protocols/PanelViewer.h"
#include "saveload/SavedVI.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "windows/WindowManager.h"

namespace {

constexpr int32_t kStop = 42;

int64_t WaitsForItsControl(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    int32_t wanted = 0;
    EXPECT_EQ(0, ReadDCOTransferData(program, 0, &wanted, kReadAlways, nullptr, nullptr));
    if (wanted != kStop && !element->rAction) return -state;  // lets others run
    QXLocalValue text(GetStringTDR());
    EXPECT_EQ(0, text.SetString("stopped"));
    EXPECT_EQ(0, WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0));
    return kEndOfDiagram;
}

class Requester final : public AsyncRef {
public:
    Requester() : AsyncRef(nullptr) {}
    const char* GetClassName() const override { return "Requester"; }
    void Finish(MgErr err, const std::string&) override { result = err; }
    MgErr result = -1;
};

class ViewedPanelsThreadTest : public LoadingProgramsThreadTest {
protected:
    ViewedPanelsThreadTest() {
        EXPECT_TRUE(StartXServer());
        EXPECT_EQ(0, GetWindowManagerService()->Acquire());
        EXPECT_EQ(0, GetContextService()->Acquire());
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetFPProtocolService()->Acquire());
        SetWebServerSettings({});
        SaveVI<WaitsForItsControl>(folder, "loop.vi", 1, nullptr, 0, true);
        OpenRequest request;
        request.open = kOpenTrusted;
        EXPECT_EQ(0, ApplicationOf(QXContextGetDefault())->OpenVIRefByPath(AutoPath(P(folder / "loop.vi")), request));
        refnum = request.ref->refnum;
        program = request.ref->VI();
        program->windowKind = 0xC;
    }
    ~ViewedPanelsThreadTest() override {
        EXPECT_EQ(0, VIRefRelease(refnum));
        GetFPProtocolService()->Release();
        GetConnectionManagerService()->Release();
        PumpFor([turns = 0]() mutable { return ++turns > 3; });
        GetContextService()->Release();
        GetWindowManagerService()->Release();
    }
    template <class Condition>
    static bool PumpFor(Condition condition) {
        for (const uint32_t start = MilliSecs(); !condition();) {
            if (MilliSecs() - start > 20000) return false;
            PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
            RunMainLoop();
        }
        return true;
    }

    StartTypes types;
    uint32_t refnum = 0;
    VirtualInstrument* program = nullptr;
};

TEST_F(ViewedPanelsThreadTest, WhoSeesAPanelHereStopsItsLoopThere) {
    int ends[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends));
    uint32_t sockets[2] = {};
    for (int i = 0; i < 2; i++) ASSERT_EQ(0, NCAcceptConn(new QXSocket(ends[i]), &sockets[i]));
    NCAddr peer = {};
    peer.ip = INADDR_LOOPBACK;
    const Held<FPServerConnection> server =
        FPServerConnection::Make(GetFPProtocolGlobals(), peer, "viewer", sockets[0]);
    server->ReadOn();
    MgErr err = kErrNone;
    Held<FPClientConnection> viewer = FPClientConnection::Make(GetFPProtocolGlobals(), peer, "server", &err);
    ASSERT_EQ(0, err);
    viewer->shown.push_back(std::make_unique<FPClientVIRec>());
    FPClientVIRec& record = *viewer->shown.back();
    record.name = "loop.vi";
    record.takesControl = true;
    const auto requester = Held<Requester>::Adopt(new Requester);
    record.waiting.emplace_back(requester.get());
    viewer->Connected(sockets[1]);
    ASSERT_TRUE(PumpFor([&] { return requester->result >= 0; }));
    ASSERT_EQ(0, requester->result);
    EXPECT_TRUE(PumpFor([&] { return IsControlledElsewhere(program); }));
    ASSERT_TRUE(record.vi);
    VirtualInstrument& shown = *record.vi;
    EXPECT_NE(program, &shown);
    EXPECT_EQ("qxfpp0.vi", shown.Identity().GetName());
    EXPECT_TRUE(IsPanelOpen(shown));
    const RemoteFPObserver* const own = FindRemoteFPObserver(shown, *viewer);
    ASSERT_TRUE(own);
    EXPECT_TRUE(PumpFor([&] { return own->HasControl(); }));

    EXPECT_EQ(0, FPSendRunButtonClick(*own));
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() & kVIRuns; }));
    EXPECT_TRUE(PumpFor([&] { return shown.GetExecState() & kVIRuns; })) << "its panel says so";
    const uint8_t stop[] = {0, 0, 0, kStop};
    DSHeader* const space = shown.Execution().DataBlock()->Header();
    EXPECT_EQ(0, SetControlFromBytes(space, 0, stop, sizeof stop, kRunningVersion));  // as a user does it
    const auto indicator = [&shown] {
        std::string text;
        EXPECT_EQ(0, shown.FPData().GetDCORecord(1)->operate.GetString(&text));
        return text;
    };
    EXPECT_TRUE(PumpFor([&] { return indicator() == "stopped"; }));
    EXPECT_TRUE(PumpFor([&] { return program->GetExecState() == kVIIsIdle; }));

    viewer->Close();
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(program); }));
    EXPECT_TRUE(PumpFor([&] { return AllFPServerConnections().empty() && AllFPClientConnections().empty(); }));
    EXPECT_TRUE(ResolveVIRef(refnum)->IsOpen());
}

}  // namespace
