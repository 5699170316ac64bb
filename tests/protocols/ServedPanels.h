// Panels of programs that run here, for tests with viewers on other machines.
#pragma once
#include "context/ContextService.h"
#include "execsys/LoadingPrograms.h"
#include "protocols/PanelViewer.h"
#include "saveload/SavedVI.h"
#include "server/CalledVIs.h"
#include "tdcore/QXDataPtr.h"
#include "windows/WindowManager.h"

// Written into control 0, this number ends the loop.
constexpr int32_t kStop = 42;
constexpr uint32_t kNumber = 11;  // the UID of the control that it is written into

// A loop that ends when its control says so, asks what it has to ask, and then writes its indicator.
inline std::function<int64_t(DSHeader* program, QE* element, int64_t next)> gAsk;
// Called again with the state that it returned last. It begins with kDiagram, and gAsk is told to
// come back with kHasAnswer, so that nothing is asked twice. States other than these two are left
// to LoadedVI::Run.
inline int64_t RunsUntilItIsToldToStop(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kHasAnswer = kDiagram + 1;
    if (state != kDiagram && state != kHasAnswer) return LoadedVI::Run(program, element, state);
    int32_t wanted = 0;
    EXPECT_EQ(0, ReadDCOTransferData(program, 0, &wanted, kReadAlways, nullptr, nullptr));
    // The negative state gives way to others and brings the program back to the same place. An
    // rAction that is set ends the loop as well, whatever the control says.
    if (wanted != kStop && !element->rAction) return -state;  // lets others run
    if (gAsk && state == kDiagram) return gAsk(program, element, kHasAnswer);
    QXLocalValue text(GetStringTDR());
    EXPECT_EQ(0, text.SetString("stopped"));
    // Control 1 is the indicator. Viewers are sent this text as the result of the run.
    EXPECT_EQ(0, WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0));
    return kEndOfDiagram;
}

class ServedPanelsThreadTest : public LoadingProgramsThreadTest {
protected:
    // The services are acquired in this order and released in the opposite one. Machines and VIs
    // are allowed before any viewer can come.
    ServedPanelsThreadTest() {
        EXPECT_EQ(0, GetWindowManagerService()->Acquire());
        EXPECT_EQ(0, GetContextService()->Acquire());
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetFPProtocolService()->Acquire());
        Allow({"c+*"}, {"+*"});
        refnum = Open("loop.vi");
        vi = ResolveVIRef(refnum)->VI();
    }
    ~ServedPanelsThreadTest() override {
        EXPECT_EQ(0, VIRefRelease(refnum));
        GetFPProtocolService()->Release();
        GetConnectionManagerService()->Release();
        // What is still queued runs now, while the context service and the window manager are
        // still held.
        Pump();
        GetContextService()->Release();
        GetWindowManagerService()->Release();
        // It is shared by all tests of the program, and what it holds may refer to variables of
        // the test that has just ended.
        gAsk = nullptr;
    }
    // Saves the VI into the test's folder and opens it from there. The reference belongs to the
    // caller, who has to release it.
    uint32_t Open(const char* name, const char* callee = nullptr, const SavedMore& more = {}) {
        SaveVI<RunsUntilItIsToldToStop>(folder, name, 1, callee, 0, true, false, more);
        OpenRequest request;
        request.open = kOpenTrusted;
        EXPECT_EQ(0, ApplicationOf(QXContextGetDefault())->OpenVIRefByPath(AutoPath(P(folder / name)), request));
        request.ref->VI()->windowKind = 0xC;
        return request.ref->refnum;
    }
    // Both lists are replaced as a whole, and the other settings stay. With "c+*" a machine may
    // take control, with "+*" it may only look.
    static void Allow(const std::vector<std::string>& machines, const std::vector<std::string>& vis) {
        WebServerSettings settings = *GetWebServerSettings();
        settings.tcpTexts = machines;
        settings.viTexts = vis;
        SetWebServerSettings(std::move(settings));
    }
    // The event that ends the loop is queued before the loop starts, so RunMainLoop handles what
    // is waiting and returns instead of blocking.
    static void Pump() {
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    // The condition is tested before the first turn, so one that already holds costs nothing.
    // After 20 seconds it gives up and returns false, which the caller has to check.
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
        // A refusal comes under another opCode.
        if (answer.opCode != kFPDownloadVI) return 0;
        // Copied first, as the answer may be moved away in the next line.
        const uint32_t viKey = answer.viKey;
        if (image) *image = std::move(answer);
        viewer.Send(kFPClientDownloadVIAck, viKey);
        // The state follows the acknowledgement, so whoever gets a key from here can count on the
        // VI being attached.
        EXPECT_EQ(kFPServerSetVIState, viewer.ReadUntil(kFPServerSetVIState).opCode);
        return viKey;
    }
    // Highest byte first: kStop, 42, becomes 0, 0, 0, 0x2A. The control isn't named, and tests
    // change control 0 with it.
    static std::shared_ptr<FPControlValue> Number(int32_t value) {
        auto message = std::make_shared<FPControlValue>();
        message->value = {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)};
        return message;
    }
    // Without a message it returns an empty Content, so that the caller's expectation fails and
    // nothing is read through a null pointer.
    template <class Content>
    static Content Next(PanelViewer& viewer, uint32_t opCode) {
        const FPMsgInfo message = viewer.ReadUntil(opCode);
        return message.content ? message.As<Content>() : Content();
    }
    // 2 means that he has control, 1 that he waits for it, and 0 that he may only look.
    static uint32_t Answer(PanelViewer& viewer) {  // to a request for control
        return Next<FPPair>(viewer, kFPServerReplyControllerPriv).first;
    }
    static void TakeControl(PanelViewer& viewer, uint32_t viKey) {
        viewer.Send(kFPClientRequestControllerPriv, viKey);
        EXPECT_EQ(2u, Answer(viewer));
    }
    // The first one gets it, and the other one waits.
    static void AskForControl(PanelViewer& first, uint32_t firsts, PanelViewer& other, uint32_t others) {
        TakeControl(first, firsts);
        other.Send(kFPClientRequestControllerPriv, others);
        EXPECT_EQ(1u, Answer(other));
    }

    StartTypes types;
    uint32_t refnum = 0;
    VirtualInstrument* vi = nullptr;
};
