// A viewer sees the panel of a program that runs here, takes control of it, and operates it.
#include <cstring>
#include <fstream>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "XServer.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "controls/Array.h"
#include "controls/Boolean.h"
#include "controls/TypeDef.h"
#include "data/PanelBytes.h"
#include "debugger/ErrorTools.h"
#include "dialogs/DialogService.h"
#include "editor/Above.h"
#include "events/Above.h"
#include "events/EventRecords.h"
#include "events/FlatEvents.h"
#include "execsupp/Above.h"
#include "execsupp/TextResults.h"
#include "execsys/LoadingPrograms.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/PropCall.h"
#include "menus/MenuItems.h"
#include "menus/Menus.h"
#include "panel/Above.h"
#include "panel/EventPanel.h"
#include "panel/UpdateQueue.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuPrimitives.h"
#include "panelmenus/MenuRefs.h"
#include "panelmenus/RunTimeMenus.h"
#include "protocols/AnyMessages.h"
#include "protocols/AskedQuestion.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelClosing.h"
#include "protocols/PanelControl.h"
#include "protocols/PanelViewer.h"
#include "protocols/PropertyNews.h"
#include "protocols/ServedVIs.h"
#include "saveload/SavedVI.h"
#include "server/Above.h"
#include "server/CalledVIs.h"
#include "server/MethodCalls.h"
#include "server/VIProperties.h"
#include "tdcore/TDArray.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vicontrols/SubPanel.h"
#include "windows/WindowManager.h"

namespace {

constexpr int32_t kStop = 42;
constexpr uint32_t kNumber = 11;  // the UID of the control that it is written into

AskedQuestion* gQuestion;
AskedForFile* gFile;  // to use one that is there

// A loop that ends when its control says so, asks its question if it has one, and then writes its indicator.
int64_t RunsUntilItIsToldToStop(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kHasAnswer = kDiagram + 1;
    if (state != kDiagram && state != kHasAnswer) return LoadedVI::Run(program, element, state);
    int32_t wanted = 0;
    EXPECT_EQ(0, ReadDCOTransferData(program, 0, &wanted, kReadAlways, nullptr, nullptr));
    if (wanted != kStop && !element->rAction) return -state;  // lets others run
    if (gQuestion && state == kDiagram) return gQuestion->Ask(program, element, kHasAnswer);
    constexpr int32_t kUseFile = 13;
    if (gFile && state == kDiagram) return gFile->Ask(program, element, kUseFile, kHasAnswer);
    QXLocalValue text(GetStringTDR());
    EXPECT_EQ(0, text.SetString("stopped"));
    EXPECT_EQ(0, WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0));
    return kEndOfDiagram;
}

class ServedPanelsThreadTest : public LoadingProgramsThreadTest {
protected:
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
        Pump();
        GetContextService()->Release();
        GetWindowManagerService()->Release();
    }
    uint32_t Open(const char* name, const char* callee = nullptr) {
        SaveVI<RunsUntilItIsToldToStop>(folder, name, 1, callee, 0, true);
        OpenRequest request;
        request.open = kOpenTrusted;
        EXPECT_EQ(0, ApplicationOf(QXContextGetDefault())->OpenVIRefByPath(AutoPath(P(folder / name)), request));
        request.ref->VI()->windowKind = 0xC;
        return request.ref->refnum;
    }
    static void Allow(const std::vector<std::string>& machines, const std::vector<std::string>& vis) {
        WebServerSettings settings = *GetWebServerSettings();
        settings.tcpTexts = machines;
        settings.viTexts = vis;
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
    // Takes control and runs the program, which comes to its end at once unless it asks something.
    static uint32_t RunFrom(PanelViewer& viewer) {
        const uint32_t viKey = Attach(viewer);
        viewer.Send(kFPClientRequestControllerPriv, viKey);
        EXPECT_EQ(2u, Answer(viewer));
        viewer.Send(kFPClientUserUpdateDCODisplay, viKey, Number(kStop));
        viewer.Send(kFPClientRunButtonClick, viKey);
        return viKey;
    }
    static std::shared_ptr<FPAlertAnswer> AnswerTo(const FPAlert& asked, int32_t button) {
        auto answer = std::make_shared<FPAlertAnswer>();
        answer->cookie = asked.cookie;
        answer->answer = button;
        return answer;
    }
    template <class Content>
    static Content Next(PanelViewer& viewer, uint32_t opCode) {
        const FPMsgInfo message = viewer.ReadUntil(opCode);
        return message.content ? message.As<Content>() : Content();
    }
    static uint32_t Answer(PanelViewer& viewer) {  // to a request for control
        return Next<FPPair>(viewer, kFPServerReplyControllerPriv).first;
    }
    // The first one gets it, and the other one waits.
    static void AskForControl(PanelViewer& first, uint32_t firsts, PanelViewer& other, uint32_t others) {
        first.Send(kFPClientRequestControllerPriv, firsts);
        EXPECT_EQ(2u, Answer(first));
        other.Send(kFPClientRequestControllerPriv, others);
        EXPECT_EQ(1u, Answer(other));
    }

    StartTypes types;
    uint32_t refnum = 0;
    VirtualInstrument* vi = nullptr;
};

TEST_F(ServedPanelsThreadTest, WhoDebugsALibrarySeesWhatItsHostCalls) {
    PanelViewer debugger(PumpFor, true);
    const auto send = [&] {
        AutoDSHandle<> packet;
        EXPECT_EQ(0, FPServerBuildVIImage(*debugger.connection, vi, "loop.vi", refnum, &packet));
        Pump();
        return IsPanelOpen(*vi);
    };
    EXPECT_FALSE(send()) << "no host calls it";
    QXContext::Find(ContextOfVI(vi))->Parts().entryPoints = {vi};
    EXPECT_TRUE(send());
    QXContext::Find(ContextOfVI(vi))->Parts().entryPoints.clear();
}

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
    EXPECT_EQ(kFPServerDrawSetVIIdle, viewer.ReadUntil(kFPServerDrawSetVIIdle).opCode);
    const auto display = Next<FPControlDisplay>(viewer, kFPServerScheduleUpdateDCODisplay);
    EXPECT_EQ(1u, display.control);
    EXPECT_EQ(std::string("\0\0\0\7stopped", 11), std::string(display.bytes.begin(), display.bytes.end()));

    viewer.Send(kFPClientReleaseServerVIRef, viKey);
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(vi); }));
    EXPECT_FALSE(IsControlledElsewhere(vi));
    EXPECT_TRUE(ResolveVIRef(refnum)->IsOpen());
}

TEST_F(ServedPanelsThreadTest, AProgramAsksWhoOperatesIt) {
    ASSERT_EQ(0, GetDialogService()->Acquire());
    for (const bool answers : {true, false}) {
        AskedQuestion question("More?");
        gQuestion = &question;
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = RunFrom(viewer);
        const auto asked = Next<FPAlert>(viewer, kFPServerTwoButtonAlert);
        EXPECT_EQ("More?", asked.text);
        EXPECT_TRUE(vi->Execution().IsRunning());
        if (answers)
            viewer.Send(kFPClientTwoButtonAlertAck, viKey, AnswerTo(asked, 5));
        else
            viewer.HangUp();
        EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
        EXPECT_EQ(answers, question.isYes);
        gQuestion = nullptr;
    }
    GetDialogService()->Release();
}

// Nobody sits here who could say whether it may be replaced.
TEST_F(ServedPanelsThreadTest, AProgramAsksWhoOperatesItForItsFiles) {
    const AppTexts texts;
    ASSERT_EQ(0, GetDialogService()->Acquire());
    constexpr int32_t kReplace = 6;
    const AutoPath there(P(folder / "loop.vi"));
    for (const bool isWanted : {true, false}) {
        AskedForFile file;
        AutoPath chosen{PathRef()};
        file.start = there;
        file.chosen = chosen.Var();
        file.operation = kReplace;
        file.err = -1;
        gFile = &file;
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = RunFrom(viewer);
        const auto asked = Next<FPAlert>(viewer, kFPServerTwoButtonAlert);
        EXPECT_NE(std::string::npos, asked.text.find("loop.vi")) << asked.text;
        viewer.Send(kFPClientTwoButtonAlertAck, viKey, AnswerTo(asked, isWanted));
        EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
        EXPECT_EQ(isWanted ? 0 : kErrCancelled, file.err);
        EXPECT_EQ(isWanted ? "loop.vi" : "", PathRef(chosen).ElementName());
        gFile = nullptr;
    }
    GetDialogService()->Release();
}

TEST_F(ServedPanelsThreadTest, ControlGoesFromOneToTheNext) {
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    ASSERT_NE(adas, bobs);
    AskForControl(ada, adas, bob, bobs);
    bob.Send(kFPClientRelinquishControllerPriv, bobs);  // he doesn't want to wait any more
    EXPECT_TRUE(PumpFor([&] { return !FindNextWaitingViewer(*vi); }));
    bob.Send(kFPClientRequestControllerPriv, bobs);
    EXPECT_EQ(1u, Answer(bob));
    ada.Send(kFPClientRelinquishControllerPriv, adas);
    EXPECT_EQ(2u, Answer(bob));

    FPServerTakeBackControl(*vi, true, true);  // who sits here wants it
    EXPECT_EQ(kFPServerTakeBackControl, bob.ReadUntil(kFPServerTakeBackControl).opCode);
    EXPECT_FALSE(IsControlledElsewhere(vi));
    ada.Send(kFPClientRequestControllerPriv, adas);
    EXPECT_EQ(1u, Answer(ada));
    FPServerToggleControl(*vi, false);
    EXPECT_EQ(2u, Answer(ada));
    bob.Send(kFPClientRequestControllerPriv, bobs);
    EXPECT_EQ(1u, Answer(bob));
    ada.HangUp();
    EXPECT_EQ(2u, Answer(bob));
    bob.HangUp();
    EXPECT_TRUE(PumpFor([&] { return !VIHasRemoteClients(vi); }));
    EXPECT_EQ(kYields, FindOwnObserver(*vi)->GetState());
}

// A control of its first element alone, as deep as the type goes.
DDO* MakeControl(VirtualInstrument& vi, const TDImpPtr& type, BasicObject* owner) {
    const int32_t kind = type.IsArray() ? kArrayClass : type.IsCluster() ? kClusterClass : kBooleanClass;
    auto* const control = static_cast<DDO*>(NewObject(vi.GetFPHeap(), 0, kind));
    control->owner = owner;
    EXPECT_EQ(0, gTypeManager->AddType(vi.Settings(), type, &control->typeDesc));
    if (type.IsArray()) {
        static_cast<IndexArray*>(control)->element = MakeControl(vi, GetEltTDRFromContainer(type), control);
    } else if (type.IsCluster()) {
        ObjList*& elements = static_cast<StdCluster*>(control)->ddoList;
        elements = NewObjList(control->heap, 0);
        EXPECT_EQ(0, ObjListInsert(&elements, MakeControl(vi, GetEltTDR(type, 0), control), ObjList::kAtEnd));
    } else {
        control->objFlags |= StdBool::kBackOnRelease;
    }
    return control;
}
BasicObject* ButtonIn(BasicObject* control) {
    if (ObjIsKindOf(control, kArrayClass)) return ButtonIn(static_cast<IndexArray*>(control)->element);
    if (ObjIsKindOf(control, kClusterClass)) return ButtonIn(static_cast<StdCluster*>(control)->ddoList->At(0));
    return ObjIsKindOf(control, kBooleanClass) ? control : nullptr;
}

// It may move a machine for as long as it is held.
TEST_F(ServedPanelsThreadTest, AButtonGoesBackWhenItsViewerIsLost) {
    const TDImpPtr button = GetBooleanTDR(), buttons = MakeArrayTD(1, button).Canonical();
    const struct {
        const char* name;
        TDImpPtr type;
    } cases[] = {{"jog.vi", button},
                 {"jogs.vi", buttons},
                 {"box.vi", (MakeClusterTD() << buttons).Canonical()},
                 {"axes.vi", MakeArrayTD(1, (MakeClusterTD() << button).Canonical()).Canonical()}};
    const FPBytes kPressed = {1}, kSecondPressed = {0, 0, 0, 3, 1, 1, 0};
    for (const auto& [name, type] : cases) {
        const bool isInArray = !type.IsBoolean();
        SavedMore more;
        more.terminals = {{type, false}};
        SaveVI<RunsUntilItIsToldToStop>(folder, name, 1, nullptr, 0, true, false, more);
        OpenRequest request;
        request.open = kOpenTrusted;
        ASSERT_EQ(0, ApplicationOf(QXContextGetDefault())->OpenVIRefByPath(AutoPath(P(folder / name)), request));
        VirtualInstrument& jog = *request.ref->VI();
        jog.windowKind = 0xC;
        QXDataPtr all;
        const auto isPressed = [&] {
            return *static_cast<const uint8_t*>(isInArray ? all.Element(1).data : all.data) != 0;
        };
        enum Way { kHangsUp, kLosesControl };
        for (const Way way : {kHangsUp, kLosesControl}) {
            PanelViewer viewer(PumpFor);
            const uint32_t viKey = Attach(viewer, name);
            ASSERT_TRUE(jog.GetFPHeap());
            all = jog.FPData().GetDCORecord(0)->operate;
            if (type.IsCluster()) all = {buttons, all.data};
            if (isInArray) {
                ASSERT_EQ(0, all.SetArraySize(3));
                *static_cast<uint8_t*>(all.Element(0).data) = 1;
            }
            auto* const panel = static_cast<SuperCluster*>(HeapExtension(jog.GetFPHeap())->root);
            auto* const controller = static_cast<FPDCO*>(panel->ddoList->At(0));
            if (!ButtonIn(controller->ddo))
                DisposeObject(std::exchange(controller->ddo, MakeControl(jog, type, controller)));
            viewer.Send(kFPClientRequestControllerPriv, viKey);
            EXPECT_EQ(2u, Answer(viewer));
            const uint32_t uid = ButtonIn(controller->ddo)->uid;
            viewer.Send(kFPClientSetTrackingObj, viKey, std::make_shared<FPNumber>(uid));
            auto pressed = std::make_shared<FPControlValue>();
            pressed->value = isInArray ? kSecondPressed : kPressed;
            viewer.Send(kFPClientUserUpdateDCODisplay, viKey, pressed);
            ASSERT_TRUE(PumpFor(isPressed)) << name;
            if (way == kHangsUp) viewer.HangUp();
            if (way == kLosesControl) FPServerTakeBackControl(jog, true, true);
            EXPECT_TRUE(PumpFor([&] { return !isPressed(); })) << name;
            EXPECT_TRUE(!isInArray || *static_cast<const uint8_t*>(all.Element(0).data)) << "nobody held that one";
        }
        EXPECT_EQ(0, VIRefRelease(request.ref->refnum));
    }
}

// The one who operates it goes while the program waits for his answer, and another one waits for control.
TEST_F(ServedPanelsThreadTest, ViewersGoInEveryWay) {
    ASSERT_EQ(0, GetDialogService()->Acquire());
    enum Way { kHangsUp, kCloses, kIsDismissed, kAllAreDismissed, kServiceEnds };
    for (const Way way : {kHangsUp, kCloses, kIsDismissed, kAllAreDismissed, kServiceEnds}) {
        AskedQuestion question("More?");
        gQuestion = &question;
        PanelViewer ada(PumpFor), bob(PumpFor);
        const uint32_t adas = Attach(ada), bobs = Attach(bob);
        AskForControl(ada, adas, bob, bobs);
        ada.Send(kFPClientUserUpdateDCODisplay, adas, Number(kStop));
        ada.Send(kFPClientRunButtonClick, adas);
        EXPECT_EQ(kFPServerTwoButtonAlert, ada.ReadUntil(kFPServerTwoButtonAlert).opCode);
        switch (way) {
            case kHangsUp:
                ada.HangUp();
                break;
            case kCloses:
                ada.Send(kFPClientCloseInstrument, adas);
                break;
            case kIsDismissed:
                for (const MgErr expected : {0, 0, 1})
                    EXPECT_EQ(expected, FPServerCloseInstrumentForPeer(*vi, "127.0.0.1", 4711));
                break;
            case kAllAreDismissed:
                EXPECT_EQ(0, FPCloseRemoteInstrumentsOfVI(*vi));
                break;
            case kServiceEnds:
                GetFPProtocolService()->Release();
                EXPECT_EQ(0, GetFPProtocolService()->Acquire());
        }
        EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); })) << way;
        EXPECT_FALSE(question.isYes);
        gQuestion = nullptr;
        EXPECT_EQ(way < kIsDismissed, VIHasRemoteClients(vi)) << way;
        if (way < kIsDismissed) {
            EXPECT_EQ(2u, Answer(bob)) << way;
        }
    }
    GetDialogService()->Release();
}

// Nobody is there to answer the question: it would keep the panel open.
TEST_F(ServedPanelsThreadTest, APanelOfAProgramThatIsInUseClosesWithoutAQuestion) {
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    ASSERT_TRUE(VIHasRemoteClients(vi));
    EXPECT_EQ(CountViewers(*vi) + 1, CountVIReferences(*vi)) << "the program's own is there, too";
    EXPECT_TRUE(MayClosePanelForViewers(*vi));
}

TEST_F(ServedPanelsThreadTest, AVIThatGoesLeavesItsViewers) {
    const uint32_t other = Open("other.vi");
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer, "other.vi");
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    EXPECT_TRUE(DisposeInstrument(*ResolveVIRef(other)->VI()));
    EXPECT_EQ(viKey, viewer.ReadUntil(kFPServerCloseInstrument).viKey);
    EXPECT_TRUE(PumpFor([&] { return viewer.IsClosed(); })) << "it was the only one that he saw";
    VIRefRelease(other);
}

// Its controls may be others than those whose values he would get.
TEST_F(ServedPanelsThreadTest, NobodyIsSentTheFileThatReplacedThatOfTheVI) {
    PanelViewer early(PumpFor), late(PumpFor);
    EXPECT_NE(0u, Attach(early));
    uint32_t file = 0;
    UHandle record = nullptr;
    PathRef path = P(folder / "loop.vi");
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    ASSERT_EQ(0, RGet(file, FourCC("QXSR"), 0, &record));
    (*record)[52]++;  // its signature
    RChanged(record);
    ASSERT_EQ(0, RCloseFile(file));
    late.Greet();
    late.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("loop.vi"));
    EXPECT_EQ(1348, late.ReadUntil(kFPDownloadVIFailed).error);
}

TEST_F(ServedPanelsThreadTest, ASilentViewerLosesControlWhenHisTimeIsUp) {
    Allow({"c+*"}, {"1+*"});
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    ada.Send(kFPClientRequestControllerPriv, adas);
    EXPECT_EQ(2u, Answer(ada));
    bob.Send(kFPClientRequestControllerPriv, bobs);
    EXPECT_EQ(1u, Next<FPNumber>(ada, kFPServerSetControlTime).value);
    EXPECT_EQ(1u, Answer(bob));
    EXPECT_EQ(2u, Answer(bob));
    EXPECT_EQ(0u, Next<FPPair>(ada, kFPServerChangeClientStatus).first);
    ada.Send(kFPClientRelinquishControllerPriv, adas);  // he has no more to give up
    ada.Send(kFPClientRequestControllerPriv, adas);
    EXPECT_EQ(1u, Answer(ada));
}

TEST_F(ServedPanelsThreadTest, ViewersReachOnlyWhatIsServedToThem) {
    const struct {
        const char *what, *name, *vis;
        bool asksForReference;
        MgErr answer;
    } cases[] = {
        {"a VI that isn't shown", "loop.vi", "-loop*", false, 1349},
        {"the same by another name", "a/b/loop.vi", "-loop*", false, 1349},
        {"half of such a name", "b/loop.vi", "+loop*", false, 1352},
        {"none", "none.vi", "+none*", false, 1352},
        {"a reference of a program", "loop.vi", "+loop*", true, 1352},
    };
    for (const auto& one : cases) {
        Allow({"+*"}, {"+*", one.vis});
        PanelViewer viewer(PumpFor);
        viewer.Greet();
        viewer.Send(kFPClientRequestVI, one.asksForReference ? refnum : 0, std::make_shared<FPName>(one.name));
        const FPMsgInfo answer = viewer.ReadUntil(kFPDownloadVIFailed);
        ASSERT_TRUE(answer.content) << one.what;
        EXPECT_EQ(one.answer, answer.error) << one.what;
        EXPECT_EQ(one.name, answer.As<FPName>().name);
    }
    Allow({"+*"}, {"+*"});
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    for (const uint32_t opCode : {kFPClientReleaseServerVIRef, kFPClientCloseInstrument, kFPClientRunButtonClick})
        viewer.Send(opCode, refnum);
    viewer.Send(kFPClientDownloadVIAck, refnum, nullptr, 0, 1);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(0u, Answer(viewer)) << "his machine may only look";
    EXPECT_TRUE(ResolveVIRef(refnum)->IsOpen());
    EXPECT_EQ(kVIIsIdle, vi->GetExecState());
}

// What he asks for again he has already.
TEST_F(ServedPanelsThreadTest, AViewerWhoAsksForEverGetsOneOfEach) {
    for (const bool isReentrant : {false, true}) {
        if (isReentrant) vi->flags |= viCallsRunInClones;
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = Attach(viewer);
        for (int i = 0; i < 20; i++) viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("loop.vi"));
        for (int i = 0; i < 20; i++) EXPECT_EQ(viKey, viewer.ReadUntil(kFPDownloadVI).viKey);
        EXPECT_EQ(1u, viewer.connection->NumInstruments()) << isReentrant;
    }
}

TEST_F(ServedPanelsThreadTest, AViewerWhoHasGoneKeepsNothingFromOthers) {
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada);
    Attach(bob);
    bob.connection->CloseNow(kErrConnectionClosed);  // and has not been forgotten yet
    uint8_t text[] = "\0\0\0\4news";
    EXPECT_EQ(0, SetControlFromBytes(vi->Execution().DataBlock()->Header(), 1, text, 8, kRunningVersion));
    const FPMsgInfo news = ada.ReadUntil(kFPServerScheduleUpdateDCODisplay);
    EXPECT_EQ(adas, news.viKey);
}

TEST_F(ServedPanelsThreadTest, AcknowledgementsGiveAViewerNoMoreTime) {
    Allow({"c+*"}, {"2+*"});
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    AskForControl(ada, adas, bob, bobs);
    uint32_t last = MilliSecs();
    const uint32_t first = last;
    EXPECT_TRUE(PumpFor([&] {
        if (MilliSecs() - last > 100 && MilliSecs() - first < 6000) {
            ada.Send(kFPClientReceiveControlPrivAck, adas);
            last = MilliSecs();
        }
        return FindRemoteFPObserver(*vi, *bob.connection)->HasControl();
    }));
    EXPECT_LT(MilliSecs() - first, 5000u);
}

// Only this end knows whose subpanel shows a VI.
TEST_F(ServedPanelsThreadTest, ControlOfOnePanelGivesNoneOfOthers) {
    const uint32_t other = Open("other.vi");
    VirtualInstrument& kept = *ResolveVIRef(other)->VI();
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("other.vi"));
    const uint32_t others = viewer.ReadUntil(kFPDownloadVI).viKey;
    EnsureOwnObserver(kept)->SetKeepControl(true);
    viewer.Send(kFPClientSubPanelVIAck, others, std::make_shared<FPReserved>(viKey));
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    EXPECT_TRUE(FindOwnObserver(kept)->HasControl());
    EXPECT_FALSE(IsControlledElsewhere(&kept));
    EXPECT_EQ(0, VIRefRelease(other));
}

// The program is faster than the viewer, who hasn't told yet that the panel has gone where it was, and what is in it.
TEST_F(ServedPanelsThreadTest, APanelThatGoesToAnotherSubPanelGoesThereForViewers) {
    ASSERT_TRUE(StartXServer());
    OpenTable table;
    const uint32_t other = Open("other.vi"), innermost = Open("innermost.vi");
    VirtualInstrument &inside = *ResolveVIRef(other)->VI(), &within = *ResolveVIRef(innermost)->VI();
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    const auto add = [](const VirtualInstrument& owner) {
        auto* const root = static_cast<SuperCluster*>(HeapExtension(owner.GetFPHeap())->root);
        return AddPart<StdSubPanel>(AddToPane<Grouper>(root->GetPane(), kGrouperClass), kSubPanelClass, 0,
                                    {0, 0, 50, 50});
    };
    const auto tell = [](StdSubPanel* of, uint32_t method) {
        uint32_t refnum = 0;
        ASSERT_EQ(0, GetObjRefnum(of, 0, -1, 0, nullptr, &refnum));
        CalledMethod request(method, {{}});
        TellViewersOfMethod(*ResolveQXObjRef(refnum), request);
    };
    const auto expectIn = [&](const StdSubPanel* place, uint32_t owner) {
        const FPMsgInfo sent = viewer.ReadUntil(kFPServerSendSubPanelVI);
        if (!sent.content) return uint32_t{0};
        EXPECT_EQ(place->uid, sent.As<FPSubPanelVI>().control);
        EXPECT_EQ(owner, sent.As<FPSubPanelVI>().argument);
        viewer.Send(kFPClientSubPanelVIAck, sent.viKey, std::make_shared<FPReserved>(owner));
        return sent.viKey;
    };
    StdSubPanel *const first = add(*vi), *const second = add(*vi);
    for (StdSubPanel* const one : {first, second, second}) {
        ASSERT_EQ(0, one->Insert(inside));
        StdSubPanel* const inner = add(inside);
        ASSERT_EQ(0, inner->Insert(within));
        tell(one, 0x72583C00);
        const uint32_t insideKey = expectIn(one, viKey);
        ASSERT_TRUE(insideKey);
        ASSERT_TRUE(expectIn(inner, insideKey)) << "what it shows itself";
        EXPECT_TRUE(PumpFor([&] { return FindRemoteFPObserver(within, *viewer.connection); }));
        if (one == first) {
            one->Remove();
            tell(one, 0x72583C01);
        } else {
            one->SetRunMode(0);  // its program has ended, and the next run is as fast
        }
        EXPECT_FALSE(FindRemoteFPObserver(inside, *viewer.connection));
        inner->Remove();
    }
    for (const uint32_t one : {other, innermost}) EXPECT_EQ(0, VIRefRelease(one));
}

TEST_F(ServedPanelsThreadTest, ControlReachesSubPanelsOfSubPanels) {
    OpenTable table;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    RemoteFPObserver* innermost = FindRemoteFPObserver(*vi, *viewer.connection);
    std::vector<uint32_t> opened;
    for (const char* const name : {"inner.vi", "innermost.vi"}) {
        opened.push_back(Open(name));
        viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>(name));
        viewer.Send(kFPClientDownloadVIAck, viewer.ReadUntil(kFPDownloadVI).viKey);
        EXPECT_EQ(kFPServerSetVIState, viewer.ReadUntil(kFPServerSetVIState).opCode);
        VirtualInstrument& inside = *ResolveVIRef(opened.back())->VI();
        innermost->subPanelVIs.push_back(&inside);
        innermost = FindRemoteFPObserver(inside, *viewer.connection);
        ASSERT_TRUE(innermost);
    }
    EventStructure events(ResolveVIRef(opened.back())->VI()->Execution().DataBlock()->Header(),
                          {{7, 0, kMouseDownQuestion, kOfControl, kNumber}});
    viewer.Send(kFPSync);
    EXPECT_EQ(kFPSyncAck, viewer.ReadUntil(kFPSyncAck).opCode);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    EXPECT_TRUE(innermost->HasControl());
    EXPECT_EQ(innermost->viKey, viewer.ReadUntil(kFPServerEventRegister).viKey);
    viewer.Send(kFPClientRelinquishControllerPriv, viKey);
    EXPECT_TRUE(PumpFor([&] { return !innermost->HasControl(); }));
    events.Stop();
    for (const uint32_t one : opened) EXPECT_EQ(0, VIRefRelease(one));
}

TEST_F(ServedPanelsThreadTest, ViewersChangeWhatUsersMayChange) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    BasicObject* const control = HeapUIDToObj(vi->GetFPHeap(), kNumber);
    const auto write = [&](int32_t value) {
        viewer.Send(kFPClientUserUpdateDCODisplay, viKey, Number(value));
        viewer.Send(kFPSync);
        EXPECT_EQ(kFPSyncAck, viewer.ReadUntil(kFPSyncAck).opCode);
        return *static_cast<const int32_t*>(vi->FPData().GetDCORecord(0)->operate.data);
    };
    EXPECT_EQ(5, write(5));
    control->objFlags |= kObjIndicator;
    EXPECT_EQ(5, write(6));
    control->objFlags &= ~uint32_t{kObjIndicator};
    EXPECT_EQ(7, write(7));
}

TEST_F(ServedPanelsThreadTest, ViewersChooseWhatMenusOffer) {
    OpenTable table;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    viewer.Send(kFPClientRunButtonClick, viKey);
    EXPECT_EQ(kFPServerDrawSetVIActive, viewer.ReadUntil(kFPServerDrawSetVIActive).opCode);
    {
        EventStructure events(vi->Execution().DataBlock()->Header(), {{8, 0, kUserMenuSelectionEvent, kOfVI, 0}});
        MenuChange insertion{MenuChange::kInsertion, kAfterMenuTag};
        insertion.count = 3;
        insertion.items = std::string("\0\0\4More\1m\4Less\1l\4List\1s", 23);
        ApplyMenuChange(*vi, insertion);
        insertion.count = 1;
        insertion.items = std::string("\0\1s\3One\1o", 9);
        ApplyMenuChange(*vi, insertion);
        BaseMenu* const bar = GetVIRunTimeMenu(vi);
        BaseMenu* owner = nullptr;
        uint8_t tag[] = "\1m";
        const int32_t position = MenuFindItemByTag(bar, tag, true, &owner);
        ASSERT_TRUE(position);
        MenuDisableItem(owner ? owner : bar, position);
        for (const char* const one : {"m", "s", "l"})
            viewer.Send(kFPClientRTMHandleMenuSelection, viKey, std::make_shared<FPName>(one));
        EXPECT_TRUE(PumpFor([&] { return events.Take() == 8; }));
        EXPECT_EQ("l", TextOf(events.Event<MenuSelectedD>().tag.Get()));
        events.Done();
    }
    vi->Execution().Abort();
    EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
    DisposeMenuRefs();
}

TEST_F(ServedPanelsThreadTest, FuzzedViewersDoNoHarm) {
    OpenTable table;
    Fuzz(60, [&](FuzzRandom& random) {
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = Attach(viewer);
        ASSERT_NE(0u, viKey);
        viewer.Send(kFPClientRequestControllerPriv, viKey);
        EXPECT_EQ(2u, Answer(viewer));
        FPBytes bytes;
        for (int i = 0; i < 40; i++) {
            FPMsgInfo message;
            message.opCode = random() % kFPOpCodes;
            if (message.opCode == kFPClientBye || message.opCode == kFPClientSaysHello) continue;
            message.viKey = random() % 8 ? viKey : random() % 3;
            AppendAnyMessage(message, uint32_t(i) + 3, random, &bytes);
        }
        viewer.SendBytes(bytes);
        for (int i = 0; i < 20; i++) Pump();
        EXPECT_TRUE(PumpFor([&] {  // what a viewer has started may begin late
            const bool isIdle = vi->GetExecState() == kVIIsIdle;
            if (!isIdle) vi->Execution().Abort();
            return isIdle;
        }));
    });
}

TEST_F(ServedPanelsThreadTest, EachViewerOfAReentrantVIHasHisOwn) {
    vi->flags |= viCallsRunInClones;
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    VirtualInstrument* const clones[] = {ResolveVIRef(adas)->VI(), ResolveVIRef(bobs)->VI()};
    ASSERT_NE(clones[0], clones[1]);
    EXPECT_EQ(vi, clones[0]->GetMasterVI());
    EXPECT_TRUE(VIHasRemoteClients(vi));
    ada.Send(kFPClientRequestControllerPriv, adas);
    bob.Send(kFPClientRequestControllerPriv, bobs);
    EXPECT_EQ(2u, Answer(ada));
    EXPECT_EQ(2u, Answer(bob));
    ada.Send(kFPClientRunButtonClick, adas);
    bob.Send(kFPClientRunButtonClick, bobs);
    EXPECT_TRUE(PumpFor([&] { return clones[0]->Execution().IsRunning() && clones[1]->Execution().IsRunning(); }));
    ada.Send(kFPClientUserUpdateDCODisplay, adas, Number(kStop));
    EXPECT_TRUE(PumpFor([&] { return !clones[0]->Execution().IsRunning(); }));
    EXPECT_TRUE(clones[1]->Execution().IsRunning());
    bob.HangUp();  // nobody can end what he has begun
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(clones[1]); }));
    EXPECT_TRUE(IsValidVI(clones[0]));
}

// A click there is a question to the program, which refuses it.
TEST_F(ServedPanelsThreadTest, ProgramsHearOfWhatHappensElsewhere) {
    OpenTable table;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    {
        EventStructure events(vi->Execution().DataBlock()->Header(),
                              {{7, kLocksPanel, kMouseDownQuestion, kOfControl, kNumber}});
        EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
        std::string bytes;
        const EventSource source{vi->GetFPHeap(), kNumber, kOfControl};
        const EventOf<MouseEventD> down(MakeEventD(source, kMouseDownQuestion), Point{3, 4}, 1u, 0u);
        ASSERT_EQ(0, FlattenEvent(down, &bytes));
        auto click = std::make_shared<FPEvent>();
        click->object = kNumber;
        click->event = kMouseDownQuestion;
        click->data.assign(bytes.begin(), bytes.end());
        viewer.Send(kFPClientEventOccur, viKey, click);
        int32_t taken = -1;
        EXPECT_TRUE(PumpFor([&] { return (taken = events.Take()) >= 0; }));
        ASSERT_EQ(7, taken);
        EXPECT_EQ(3, events.Event<MouseEventD>().where.v);
        events.Done(true);
        const auto answer = Next<FPFilteredEvent>(viewer, kFPServerEventDoneProcessingFilter);
        EXPECT_EQ(kMouseDownQuestion, answer.event);
        EXPECT_EQ(1u, answer.result);
        EXPECT_EQ(kFPServerEventUnlock, viewer.ReadUntil(kFPServerEventUnlock).opCode);
    }
    EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventUnregister).object);
}

// Who loses control forgets what programs want to hear of.
TEST_F(ServedPanelsThreadTest, ProgramsHearOfEventsAgainWhenControlComesBack) {
    OpenTable table;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kMouseDownQuestion, kOfControl, kNumber}});
    for (int round = 0; round < 2; round++) {
        viewer.Send(kFPClientRequestControllerPriv, viKey);
        EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object) << round;
        EXPECT_EQ(2u, Answer(viewer));
        viewer.Send(kFPClientRelinquishControllerPriv, viKey);
        EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventUnregister).object) << round;
    }
}

// Each side has references of its own to the control that has the keys.
TEST_F(ServedPanelsThreadTest, KeysFromElsewhereNameTheControlHere) {
    constexpr uint32_t kThere = 12345;
    OpenTable table;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kKeyDownQuestion, kOfControl, kNumber}});
    EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    const EventSource source{vi->GetFPHeap(), kNumber, kOfControl};
    const EventOf<KeyDownD> key(MakeEventD(source, kKeyDownQuestion), InputEvent{}, kThere);
    std::string bytes;
    ASSERT_EQ(0, FlattenEvent(key, &bytes));
    auto event = std::make_shared<FPEvent>();
    event->object = kNumber;
    event->event = kKeyDownQuestion;
    event->data.assign(bytes.begin(), bytes.end());
    viewer.Send(kFPClientEventOccur, viKey, event);
    int32_t taken = -1;
    EXPECT_TRUE(PumpFor([&] { return (taken = events.Take()) >= 0; }));
    ASSERT_EQ(7, taken);
    EXPECT_EQ(RefOfPanelObject(vi, kNumber), events.Event<KeyDownD>().focus);
    events.Done();
    const auto answer = Next<FPFilteredEvent>(viewer, kFPServerEventDoneProcessingFilter);
    const EventPtr back =
        GenerateEvent(source, kKeyDownQuestion, std::string(answer.data.begin(), answer.data.end()), {}, -1);
    ASSERT_TRUE(back);
    EXPECT_EQ(kThere, static_cast<KeyDownD&>(back->Data()).focus);
}

// A viewer could name the menu of another program.
TEST_F(ServedPanelsThreadTest, EventsFromElsewhereLeadToTheMenuOfTheirPanel) {
    OpenTable table;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kUserMenuSelectionEvent, kOfVI, 0}});
    EXPECT_EQ(0u, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    std::string bytes;
    const EventOf<MenuSelectedD> chosen(MakeEventD({vi->GetFPHeap(), 0, kOfVI}, kUserMenuSelectionEvent), 12345u,
                                        EventText("Open", 4), EventText("File:Open", 9));
    ASSERT_EQ(0, FlattenEvent(chosen, &bytes));
    auto event = std::make_shared<FPEvent>();
    event->event = kUserMenuSelectionEvent;
    event->data.assign(bytes.begin(), bytes.end());
    viewer.Send(kFPClientEventOccur, viKey, event);
    int32_t taken = -1;
    EXPECT_TRUE(PumpFor([&] { return (taken = events.Take()) >= 0; }));
    ASSERT_EQ(7, taken);
    uint32_t menu = 0;
    EXPECT_EQ(0, RTMGetCurVIsMenu(vi, &menu));
    EXPECT_NE(0u, menu);
    EXPECT_EQ(menu, events.Event<MenuSelectedD>().menu);
    events.Done();
    CleanUpRTMenus();
}

// Also of controls that lie in others.
TEST_F(ServedPanelsThreadTest, ProgramsHearOfValuesInTypeDefinitions) {
    OpenTable table;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
    auto* const definition = AddControl<TypeDef>(panel, kTypeDefClass, GetBooleanTDR(), {40, 20, 60, 80});
    auto* const inner = AddPart<StdBool>(definition, kBooleanClass, kTypeDefControlPart, {40, 20, 60, 80});
    inner->typeDesc = definition->typeDesc;
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kValueChangeEvent, kOfControl, inner->uid}});
    EXPECT_EQ(inner->uid, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    *static_cast<uint8_t*>(definition->owner->DataPtr(definition, 0)) = 1;
    const uint8_t before = 0, now = 1;
    std::string bytes;
    const EventSource source{vi->GetFPHeap(), inner->uid, kOfControl};
    const EventOf<ValueChangedD> changed(MakeEventD(source, kValueChangeEvent), &before, &now, GetBooleanTDR());
    ASSERT_EQ(0, FlattenEvent(changed, &bytes));
    auto event = std::make_shared<FPEvent>();
    event->object = inner->uid;
    event->event = kValueChangeEvent;
    event->data.assign(bytes.begin(), bytes.end() - 1);  // without the new value
    viewer.Send(kFPClientEventOccur, viKey, event);
    int32_t taken = -1;
    EXPECT_TRUE(PumpFor([&] { return (taken = events.Take()) >= 0; }));
    ASSERT_EQ(7, taken);
    EXPECT_EQ(1, *static_cast<const uint8_t*>(events.Event<ValueChangedD>().newValue));
    events.Done();
}

// What comes at once is more than a viewer may leave waiting.
TEST_F(ServedPanelsThreadTest, ManyEventsAreNoReasonToDismissAViewer) {
    uint32_t& most = GetFPProtocolGlobals().mostQueued;
    const uint32_t usual = std::exchange(most, 20);
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    std::vector<KnownCase> cases;
    for (uint32_t i = 1; i <= 60; i++) cases.push_back({i, 0, i, kOfControl, kNumber});
    {
        EventStructure events(vi->Execution().DataBlock()->Header(), cases);
        viewer.Send(kFPClientRequestControllerPriv, viKey);
        EXPECT_EQ(2u, Answer(viewer));
        viewer.Send(kFPClientRunButtonClick, viKey);
        EXPECT_EQ(kFPServerDrawSetVIActive, viewer.ReadUntil(kFPServerDrawSetVIActive).opCode);
    }
    vi->Execution().Abort();
    most = usual;
}

// Who operates a program sees the panels that its calls open, as long as they run.
TEST_F(ServedPanelsThreadTest, CallsShowTheirPanelsToWhoHasControl) {
    const uint32_t other = Open("called.vi");
    VirtualInstrument& called = *ResolveVIRef(other)->VI();
    DSHeader* const program = called.Execution().DataBlock()->Header();
    QE call = {};
    call.owner = vi->Execution().DataBlock()->Header();
    program->caller = &call;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    EXPECT_FALSE(ShowPanelToViewer(called)) << "nobody has control";
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    EXPECT_TRUE(ShowPanelToViewer(called));
    const FPMsgInfo shown = viewer.ReadUntil(kFPServerExecOpenFP);
    ASSERT_TRUE(shown.content);
    EXPECT_EQ("called.vi", FPVIImageInfo::Read(*shown.As<FPSentVI>().image.Get()).qualifiedName);
    EXPECT_EQ(1u, shown.As<FPSentVI>().toFront);
    auto answer = std::make_shared<FPCookie>();
    answer->cookie = shown.As<FPSentVI>().cookie;
    viewer.Send(kFPClientExecOpenFPAck, shown.viKey, answer);
    EXPECT_EQ(shown.viKey, viewer.ReadUntil(kFPServerSetVIState).viKey);
    viewer.Send(kFPClientRequestControllerPriv, shown.viKey);
    EXPECT_EQ(2u, Answer(viewer));
    HidePanelFromViewers(called);
    EXPECT_EQ(shown.viKey, viewer.ReadUntil(kFPOpCloseSubVI).viKey);
    EXPECT_FALSE(VIHasRemoteClients(&called));
    program->caller = nullptr;
    EXPECT_EQ(0, VIRefRelease(other));
}

// A dialog that a program opens by a reference is called by nobody.
TEST_F(ServedPanelsThreadTest, WhoHasControlSeesWhatTheProgramOpens) {
    ASSERT_TRUE(StartXServer());
    const uint32_t other = Open("dialog.vi");
    const Held<VIRef> dialog = ResolveVIRef(other);
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    const auto call = [&](uint32_t method) {
        CalledMethod request(method, {{}});
        request.program = vi;
        return dialog->owner->VIDoMethod(*dialog, request);
    };
    const auto setState = [&](PanelWindowState state) {
        auto number = uint32_t{state};
        PropEntry entry = {};
        entry.flags = 0;  // it is written
        entry.id = 608;
        entry.type = GetUInt32TDR();
        entry.data = &number;
        VectorRequest request;
        request.program = vi;
        request.entries = &entry;
        request.count = 1;
        EXPECT_EQ(0, dialog->owner->VIAttrVector(*dialog, request));
        EXPECT_EQ(0, request.error);
    };
    ASSERT_EQ(0, call(1080));
    const FPMsgInfo shown = viewer.ReadUntil(kFPServerSendDynamicVI);
    ASSERT_TRUE(shown.content);
    EXPECT_EQ("dialog.vi", FPVIImageInfo::Read(*shown.As<FPSentVI>().image.Get()).qualifiedName);
    EXPECT_EQ(0, call(1061));
    EXPECT_EQ(shown.viKey, viewer.ReadUntil(kFPServerCloseDynamicVI).viKey);

    PanelWindowState hidden = kPanelHidden;  // until the program shows it
    CalledMethod opening(1080, {{}, {}, {GetUInt32TDR(), &hidden}});
    opening.program = vi;
    ASSERT_EQ(0, dialog->owner->VIDoMethod(*dialog, opening));
    EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, dialog->VI()));
    for (const PanelWindowState gone : {kPanelHidden, kPanelClosed}) {
        setState(kPanelNormal);
        EXPECT_TRUE(FPServerVIRefOfVI(*viewer.connection, dialog->VI())) << gone;
        setState(gone);
        EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, dialog->VI())) << gone;
    }
    ASSERT_EQ(0, call(1080));
    EXPECT_EQ(0, call(1061));
    EXPECT_EQ(0, VIRefRelease(other));
}

// His dialogs go to who operates their program now.
TEST_F(ServedPanelsThreadTest, WhoLosesControlAnswersNoMore) {
    constexpr uint8_t kShowsAndCloses = 3;
    ASSERT_TRUE(StartXServer());
    ServePanelsOfPrograms();
    const uint32_t refs[] = {Open("called.vi"), Open("opened.vi")};
    DSHeader* const program = ResolveVIRef(refs[0])->VI()->Execution().DataBlock()->Header();
    QE call = {};
    call.owner = vi->Execution().DataBlock()->Header();
    program->caller = &call;
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    AskForControl(ada, adas, bob, bobs);
    ada.Send(kFPClientRunButtonClick, adas);
    ASSERT_TRUE(PumpFor([&] { return vi->Execution().IsRunning(); }));
    GetFrontPanelExec()->ShowForCall(program, kShowsAndCloses);
    const uint32_t calledKey = ada.ReadUntil(kFPServerExecOpenFP).viKey;
    const Held<VIRef> opened = ResolveVIRef(refs[1]);
    CalledMethod opening(1080, {{}});
    opening.program = vi;
    ASSERT_EQ(0, opened->owner->VIDoMethod(*opened, opening));
    const uint32_t openedKey = ada.ReadUntil(kFPServerSendDynamicVI).viKey;

    FPServerTakeBackControl(*vi, false, true);
    EXPECT_EQ(calledKey, ada.ReadUntil(kFPOpCloseSubVI).viKey);
    EXPECT_EQ(openedKey, ada.ReadUntil(kFPServerCloseDynamicVI).viKey);
    EXPECT_EQ(2u, Answer(bob));
    EXPECT_EQ(kFPServerSendDynamicVI, bob.ReadUntil(kFPServerSendDynamicVI).opCode);
    EXPECT_EQ(kFPServerExecOpenFP, bob.ReadUntil(kFPServerExecOpenFP).opCode);

    GetFrontPanelExec()->CallEnded(program, kShowsAndCloses);
    bob.Send(kFPClientUserUpdateDCODisplay, bobs, Number(kStop));
    EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
    program->caller = nullptr;
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
    SetFrontPanelExec(nullptr);
}

// The first one has lost his connection, and the program waits for an answer.
TEST_F(ServedPanelsThreadTest, DialogsReachWhoOperatesTheirProgramNext) {
    constexpr uint8_t kShowsAndCloses = 3;
    ASSERT_TRUE(StartXServer());
    ServePanelsOfPrograms();
    const uint32_t refs[] = {Open("called.vi"), Open("opened.vi"), Open("itself.vi")};
    VirtualInstrument& called = *ResolveVIRef(refs[0])->VI();
    DSHeader* const program = called.Execution().DataBlock()->Header();
    QE call = {};
    call.owner = vi->Execution().DataBlock()->Header();
    program->caller = &call;
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    AskForControl(ada, adas, bob, bobs);
    ada.Send(kFPClientRunButtonClick, adas);
    ASSERT_TRUE(PumpFor([&] { return vi->Execution().IsRunning(); }));
    GetFrontPanelExec()->ShowForCall(program, kShowsAndCloses);
    EXPECT_EQ(kFPServerExecOpenFP, ada.ReadUntil(kFPServerExecOpenFP).opCode);
    EXPECT_FALSE(IsPanelOpen(called));
    const Held<VIRef> opened = ResolveVIRef(refs[1]);
    CalledMethod opening(1080, {{}});
    opening.program = vi;
    ASSERT_EQ(0, opened->owner->VIDoMethod(*opened, opening));
    EXPECT_EQ(kFPServerSendDynamicVI, ada.ReadUntil(kFPServerSendDynamicVI).opCode);
    const Held<VIRef> itself = ResolveVIRef(refs[2]);  // called, too, and opens its own panel
    itself->VI()->Execution().DataBlock()->Header()->caller = &call;
    itself->VI()->Execution().SetVIRunning();
    opening.program = itself->VI();
    ASSERT_EQ(0, itself->owner->VIDoMethod(*itself, opening));
    EXPECT_EQ(kFPServerSendDynamicVI, ada.ReadUntil(kFPServerSendDynamicVI).opCode);

    ada.HangUp();
    EXPECT_EQ(2u, Answer(bob));
    for (int i = 0; i < 2; i++) EXPECT_EQ(kFPServerSendDynamicVI, bob.ReadUntil(kFPServerSendDynamicVI).opCode) << i;
    const uint32_t calledKey = bob.ReadUntil(kFPServerExecOpenFP).viKey;
    EXPECT_NE(0u, calledKey);
    EXPECT_TRUE(IsPanelOpen(called)) << "who sits here may answer, too";
    GetFrontPanelExec()->CallEnded(program, kShowsAndCloses);
    EXPECT_EQ(calledKey, bob.ReadUntil(kFPOpCloseSubVI).viKey);
    EXPECT_TRUE(PumpFor([&] { return !IsPanelOpen(called); }));

    ShowPanelOf(called);
    GetFrontPanelExec()->ShowForCall(program, kShowsAndCloses);
    const uint32_t nextKey = bob.ReadUntil(kFPServerExecOpenFP).viKey;
    EXPECT_EQ(0, FPServerReleaseVIRef(*AllFPServerConnections().front(), nextKey));
    static bool isPast;
    isPast = false;
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { isPast = true; }, 0, 0, 0, 0);
    EXPECT_TRUE(PumpFor([] { return isPast; }));
    GetFrontPanelExec()->CallEnded(program, kShowsAndCloses);

    bob.Send(kFPClientUserUpdateDCODisplay, bobs, Number(kStop));
    EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
    EXPECT_TRUE(IsPanelOpen(called)) << "it was before the call";
    itself->VI()->Execution().SetExecState(kVIIsIdle);
    itself->VI()->Execution().DataBlock()->Header()->caller = nullptr;
    program->caller = nullptr;
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
    SetFrontPanelExec(nullptr);
}

// Nobody here might ever close the report, and the program would wait for that.
TEST_F(ServedPanelsThreadTest, ErrorsOfWhatIsOperatedElsewhereArentReportedHere) {
    const DebugCapture messages;
    gDebugSwitches.unattended = 1;
    const auto isReported = [&] {
        DebugCapture::Messages().clear();
        ShowAutomaticErrorReport({vi, 7, "Open File", "loop.vi"});
        for (const DebugCapture::Message& message : DebugCapture::Messages())
            if (message.text.find("Should not be putting up") != std::string::npos) return true;
        return false;
    };
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    EXPECT_TRUE(isReported()) << "he only looks on";
    viewer.Send(kFPClientRequestControllerPriv, viKey);
    EXPECT_EQ(2u, Answer(viewer));
    EXPECT_FALSE(isReported());
    gDebugSwitches.unattended = 0;
}

TEST_F(ServedPanelsThreadTest, DebuggersGetAllVIsAfterWhatTheyUse) {
    SaveVI<RunsUntilItIsToldToStop>(folder, "used.vi", 1, nullptr, 0, true);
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
    debugger.Send(kFPClientDownloadVIAck, last);
    EXPECT_EQ(last, debugger.ReadUntil(kFPReqNodeHiliteFlags).viKey);
    debugger.Send(kFPClientRequestControllerPriv, last);
    EXPECT_EQ(2u, Answer(debugger));
    debugger.Send(kFPClientReceiveControlPrivAck, last);
    EXPECT_EQ(0, debugger.ReadUntil(kFPServerDbgDownloadFinished).error);
    EXPECT_EQ(0, VIRefRelease(other));
}

TEST_F(ServedPanelsThreadTest, DebuggersSendVIsToRunHere) {
    constexpr uint32_t kBlocks = 10;
    SaveVI<RunsUntilItIsToldToStop>(folder, "probe.vi", 1, nullptr, 0, true);
    std::ifstream file(folder / "probe.vi", std::ios::binary);
    const std::string bytes((std::istreambuf_iterator<char>(file)), {});
    PanelViewer debugger(PumpFor, true);
    debugger.Greet();
    EXPECT_EQ(0, debugger.ReadUntil(kFPServerSaysHello).error);
    const auto send = [&](const std::string& vi, uint32_t probed) {
        auto its = std::make_shared<FPSentVI>();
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
    EXPECT_NE(0, send("damaged", 0).error);
    EXPECT_NE(0, send(bytes, 77).error) << "there is no such VI to probe";
    const FPMsgInfo answer = send(bytes, 0);
    EXPECT_EQ(0, answer.error);
    const VirtualInstrument* const sent = ResolveVIRef(answer.viKey)->VI();
    ASSERT_TRUE(sent);
    EXPECT_EQ("probe.vi", sent->Identity().GetName());
    debugger.HangUp();
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(sent); })) << "it was only here for him";
}

// The panel here stands for that of the viewer, too.
TEST_F(ServedPanelsThreadTest, WhatAProgramChangesShowsElsewhere) {
    constexpr uint32_t kVisible = 0x6332000;
    OpenTable table;
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    BasicObject* const control = HeapUIDToObj(vi->GetFPHeap(), kNumber);
    uint32_t controlRef = 0;
    ASSERT_EQ(0, GetObjRefnum(control, 0, -1, 0, nullptr, &controlRef));
    const auto ask = [&](uint32_t flags, uint8_t value) {
        PropEntry entry;
        entry.id = kVisible;
        entry.flags = flags;
        entry.type = GetBooleanTDR();
        entry.data = &value;
        VectorRequest request;
        request.options = kLocalRequest;
        request.entries = &entry;
        request.count = 1;
        const Held<QXObjRef> ref = ResolveQXObjRef(controlRef);
        EXPECT_EQ(0, ref->owner->ObjAttrVector(*ref, request));
        return value;
    };
    ask(0, 0);
    const auto told = Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall);
    ask(0, 1);
    EXPECT_EQ(1, ask(PropEntry::kRead, 0));
    EXPECT_EQ(0, RunPropertyCall(*vi, told));
    EXPECT_EQ(0, ask(PropEntry::kRead, 1));
    for (const uint32_t method : {0x6339400u, 0x6337C03u, 0x6342800u, 0x6327407u}) {  // files here are not theirs
        FPPropertyCall call = told;
        call.call.assign(8, 0);
        for (int i = 0; i < 4; i++) call.call[size_t(i)] = uint8_t(method >> (24 - 8 * i));
        EXPECT_EQ(kErrForbidden, RunPropertyCall(*vi, call)) << method;
    }
    ReleaseServerRef(controlRef);
}

}  // namespace
