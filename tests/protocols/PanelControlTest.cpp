// One viewer at a time operates a panel, and others wait.
#include "controls/Array.h"
#include "controls/Boolean.h"
#include "events/EventRecords.h"
#include "heapobjs/Cluster.h"
#include "panel/EventPanel.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelControl.h"
#include "protocols/ServedPanels.h"
#include "tdcore/TDArray.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"

namespace {

using PanelControlThreadTest = ServedPanelsThreadTest;

// Both viewers attach to the same VI, and control passes on in four ways: it is given up, taken
// back on this side, freed by a toggle, or lost with a connection. A request that meets a busy
// panel is answered with 1, and with 2 once the panel is the asker's, so one request can bring two
// answers.
TEST_F(PanelControlThreadTest, ControlGoesFromOneToTheNext) {
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    ASSERT_NE(adas, bobs);
    AskForControl(ada, adas, bob, bobs);
    bob.Send(kFPClientRelinquishControllerPriv, bobs);  // he doesn't want to wait any more
    EXPECT_TRUE(PumpFor([&] { return !FindNextWaitingViewer(*vi); }));
    bob.Send(kFPClientRequestControllerPriv, bobs);
    EXPECT_EQ(1u, Answer(bob));
    ada.Send(kFPClientRelinquishControllerPriv, adas);
    // Bob sends nothing new here: the second answer belongs to his request that was still waiting.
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
    // The engine's own observer outlasts the viewers and is expected to end in the state kYields.
    EXPECT_EQ(kYields, FindOwnObserver(*vi)->GetState());
}

// Whether he may have it is asked elsewhere, and the answer can come later.
TEST_F(PanelControlThreadTest, WhoHasGivenUpGetsNoControl) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    RemoteFPObserver& its = *FindRemoteFPObserver(*vi, *viewer.connection);
    // Both calls are made directly, with no pumping between them, so an answer that comes later
    // finds a viewer who has already given up.
    RequestControl(*viewer.connection, *vi);
    RelinquishControl(its, *vi);
    // Waiting for the acknowledgement pumps the engine and gives a late answer time to arrive.
    // Without it the check of HasControl could pass too early.
    viewer.Send(kFPSync);
    EXPECT_EQ(kFPSyncAck, viewer.ReadUntil(kFPSyncAck).opCode);
    EXPECT_FALSE(its.HasControl());
    TakeControl(viewer, viKey);
}

TEST_F(PanelControlThreadTest, ASilentViewerLosesControlWhenHisTimeIsUp) {
    // The 1 of the second list is what ada is told as the control time below.
    Allow({"c+*"}, {"1+*"});
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    TakeControl(ada, adas);
    bob.Send(kFPClientRequestControllerPriv, bobs);
    EXPECT_EQ(1u, Next<FPNumber>(ada, kFPServerSetControlTime).value);
    EXPECT_EQ(1u, Answer(bob));
    EXPECT_EQ(2u, Answer(bob));
    EXPECT_EQ(0u, Next<FPPair>(ada, kFPServerChangeClientStatus).first);
    // Giving up after the loss must leave bob's control alone. If it freed the panel, the next
    // request would be granted with 2 at once; the 1 shows that ada waits behind bob.
    ada.Send(kFPClientRelinquishControllerPriv, adas);  // he has no more to give up
    ada.Send(kFPClientRequestControllerPriv, adas);
    EXPECT_EQ(1u, Answer(ada));
}

TEST_F(PanelControlThreadTest, AcknowledgementsGiveAViewerNoMoreTime) {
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
    // If acknowledgements bought time, ada would keep control until they stop after 6000 ms, later
    // than the 5000 ms allowed here. Because they do stop, such an engine would fail this check
    // instead of holding up the wait.
    EXPECT_LT(MilliSecs() - first, 5000u);
}

// Only this end knows whose subpanel shows a VI.
TEST_F(PanelControlThreadTest, ControlOfOnePanelGivesNoneOfOthers) {
    const uint32_t other = Open("other.vi");
    VirtualInstrument& kept = *ResolveVIRef(other)->VI();
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("other.vi"));
    const uint32_t others = viewer.ReadUntil(kFPDownloadVI).viKey;
    EnsureOwnObserver(kept)->SetKeepControl(true);
    // The viewer names viKey as the panel around other.vi. Nothing has put other.vi into a
    // subPanelVIs list here, so control of viKey must not spread to it, and its own observer keeps
    // control.
    viewer.Send(kFPClientSubPanelVIAck, others, std::make_shared<FPReserved>(viKey));
    TakeControl(viewer, viKey);
    EXPECT_TRUE(FindOwnObserver(kept)->HasControl());
    EXPECT_FALSE(IsControlledElsewhere(&kept));
    EXPECT_EQ(0, VIRefRelease(other));
}

TEST_F(PanelControlThreadTest, ControlReachesSubPanelsOfSubPanels) {
    OpenTable table;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    // innermost walks down the chain: it begins at the observer of vi and moves to that of the VI
    // just shown. So the observer of vi lists inner.vi, and that of inner.vi lists innermost.vi;
    // control has to follow both lists to reach the end.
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
    // ReadUntil drops the messages it passes, so a registration sent before this point is gone,
    // and the one read below comes after it.
    viewer.Send(kFPSync);
    EXPECT_EQ(kFPSyncAck, viewer.ReadUntil(kFPSyncAck).opCode);
    TakeControl(viewer, viKey);
    EXPECT_TRUE(innermost->HasControl());
    EXPECT_EQ(innermost->viKey, viewer.ReadUntil(kFPServerEventRegister).viKey);
    viewer.Send(kFPClientRelinquishControllerPriv, viKey);
    EXPECT_TRUE(PumpFor([&] { return !innermost->HasControl(); }));
    // events works on the data block of innermost.vi, so it is stopped before the references are
    // released.
    events.Stop();
    for (const uint32_t one : opened) EXPECT_EQ(0, VIRefRelease(one));
}

// A control of its first element alone, as deep as the type goes.
DDO* MakeControl(VirtualInstrument& vi, const TDImpPtr& type, BasicObject* owner) {
    // Whatever is neither an array nor a cluster becomes a button, so the innermost type has to be
    // Boolean.
    const int32_t kind = type.IsArray() ? kArrayClass : type.IsCluster() ? kClusterClass : kBooleanClass;
    auto* const control = static_cast<DDO*>(NewObject(vi.GetFPHeap(), 0, kind));
    control->owner = owner;
    EXPECT_EQ(0, gTypeManager->AddType(vi.Settings(), type, &control->typeDesc));
    if (type.IsArray()) {
        static_cast<IndexArray*>(control)->element = MakeControl(vi, GetEltTDRFromContainer(type), control);
    } else if (type.IsCluster()) {
        // elements is a reference, so the new list and the insertion both act on the control's own
        // ddoList.
        ObjList*& elements = static_cast<StdCluster*>(control)->ddoList;
        elements = NewObjList(control->heap, 0);
        EXPECT_EQ(0, ObjListInsert(&elements, MakeControl(vi, GetEltTDR(type, 0), control), ObjList::kAtEnd));
    } else {
        control->objFlags |= StdBool::kBackOnRelease;
    }
    return control;
}
// Goes down the same way as MakeControl and gives nullptr if it ends at anything but a Boolean
// control. For axes.vi it passes an array and a cluster before it reaches the button. The test
// takes nullptr as the sign that a panel still needs its control made.
BasicObject* ButtonIn(BasicObject* control) {
    if (ObjIsKindOf(control, kArrayClass)) return ButtonIn(static_cast<IndexArray*>(control)->element);
    if (ObjIsKindOf(control, kClusterClass)) return ButtonIn(static_cast<StdCluster*>(control)->ddoList->At(0));
    return ObjIsKindOf(control, kBooleanClass) ? control : nullptr;
}

// It may move a machine for as long as it is held.
TEST_F(PanelControlThreadTest, AButtonGoesBackWhenItsViewerIsLost) {
    const TDImpPtr button = GetBooleanTDR(), buttons = MakeArrayTD(1, button).Canonical();
    const struct {
        const char* name;
        TDImpPtr type;
    } cases[] = {{"jog.vi", button},
                 {"jogs.vi", buttons},
                 {"box.vi", (MakeClusterTD() << buttons).Canonical()},
                 {"axes.vi", MakeArrayTD(1, (MakeClusterTD() << button).Canonical()).Canonical()}};
    // The arrays begin with their count of 3 in four bytes, then comes one byte for each button.
    // kSecondPressed has the first two down and kFirstPressed just the first, so they differ in
    // the one button that the viewer presses.
    const FPBytes kPressed = {1}, kSecondPressed = {0, 0, 0, 3, 1, 1, 0};
    const FPBytes kReleased = {0}, kFirstPressed = {0, 0, 0, 3, 1, 0, 0};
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
        // all is captured by reference because it is filled further down, anew for each viewer.
        const auto its = [&] { return static_cast<uint8_t*>(isInArray ? all.Element(1).data : all.data); };
        const auto isPressed = [&] { return *its() != 0; };
        // The order matters, as the ways are compared with < and >=. From kHasJustReleased on the
        // viewer says that he holds nothing; from kIsPressedByProgram on he also sends the
        // released value, and no event is expected. A new way must stand where these comparisons
        // fit it.
        enum Way {
            kHangsUp,
            kLosesControl,
            kLosesPanelAround,
            kHasJustReleased,
            kPressesAgain,
            kIsPressedByProgram,
            kReleasesDisabled
        };
        for (const Way way : {kHangsUp, kLosesControl, kLosesPanelAround, kHasJustReleased, kPressesAgain,
                              kIsPressedByProgram, kReleasesDisabled}) {
            PanelViewer viewer(PumpFor);
            const uint32_t viKey = Attach(viewer, name);
            ASSERT_TRUE(jog.GetFPHeap());
            all = jog.FPData().GetDCORecord(0)->operate;
            // The array is the cluster's sole element and lies at its start, so the same address
            // can be read as the array.
            if (type.IsCluster()) all = {buttons, all.data};
            if (isInArray) {
                ASSERT_EQ(0, all.SetArraySize(3));
                *static_cast<uint8_t*>(all.Element(0).data) = 1;
            }
            auto* const panel = static_cast<SuperCluster*>(HeapExtension(jog.GetFPHeap())->root);
            auto* const controller = static_cast<FPDCO*>(panel->ddoList->At(0));
            // The loop comes back to the same VI, so a control is made just when ButtonIn finds no
            // button. The new one is in place before the old one is disposed of.
            if (!ButtonIn(controller->ddo))
                DisposeObject(std::exchange(controller->ddo, MakeControl(jog, type, controller)));
            jog.Execution().SetExecState(kVIRuns);
            // 7 stands for the whole control, 8 for the button inside. For a plain button both
            // name the same object, and then 7 alone is expected.
            EventStructure events(jog.Execution().DataBlock()->Header(),
                                  {{7, 0, kValueChangeEvent, kOfControl, controller->ddo->uid},
                                   {8, 0, kValueChangeEvent, kOfControl, ButtonIn(controller->ddo)->uid}});
            if (way == kLosesPanelAround) {  // a subpanel of it shows the buttons
                viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("loop.vi"));
                const uint32_t around = viewer.ReadUntil(kFPDownloadVI).viKey;
                viewer.Send(kFPClientDownloadVIAck, around);
                EXPECT_EQ(kFPServerSetVIState, viewer.ReadUntil(kFPServerSetVIState).opCode);
                // Control of loop.vi reaches the buttons through this list, and taking loop.vi
                // back has to reach them the same way.
                FindRemoteFPObserver(*vi, *viewer.connection)->subPanelVIs.push_back(&jog);
                TakeControl(viewer, around);
            } else {
                TakeControl(viewer, viKey);
            }
            const uint32_t uid = ButtonIn(controller->ddo)->uid;
            viewer.Send(kFPClientSetTrackingObj, viKey, std::make_shared<FPNumber>(uid));
            auto pressed = std::make_shared<FPControlValue>();
            pressed->value = isInArray ? kSecondPressed : kPressed;
            viewer.Send(kFPClientUserUpdateDCODisplay, viKey, pressed);
            ASSERT_TRUE(PumpFor(isPressed)) << name;
            // 0 says that nothing is held any more. In kHasJustReleased no released value follows,
            // so the button is still down when control is lost and must be put back all the same.
            if (way >= kHasJustReleased) viewer.Send(kFPClientSetTrackingObj, viKey, std::make_shared<FPNumber>(0));
            if (way == kPressesAgain) {  // the value of the second press overtakes the note of it
                viewer.Send(kFPClientUserUpdateDCODisplay, viKey, pressed);
                viewer.Send(kFPClientSetTrackingObj, viKey, std::make_shared<FPNumber>(uid));
            }
            if (way == kReleasesDisabled) controller->ddo->objFlags |= kObjDisabled;  // no keys while the machine moves
            if (way >= kIsPressedByProgram) {
                auto released = std::make_shared<FPControlValue>();
                released->value = isInArray ? kFirstPressed : kReleased;
                viewer.Send(kFPClientUserUpdateDCODisplay, viKey, released);
            }
            // The acknowledgement shows that the messages sent before have been dealt with, so the
            // viewer's release cannot undo the program's press that follows.
            viewer.Send(kFPSync);
            EXPECT_EQ(kFPSyncAck, viewer.ReadUntil(kFPSyncAck).opCode);
            const bool stays = way == kIsPressedByProgram;
            if (stays) *its() = 1;
            if (way == kHangsUp) viewer.HangUp();
            // A hang-up is itself the loss, and a disabled button has to go back by the viewer's
            // own release, so control is not taken back in these two ways.
            if (way != kHangsUp && way != kReleasesDisabled)
                FPServerTakeBackControl(way == kLosesPanelAround ? *vi : jog, false, true);
            EXPECT_TRUE(PumpFor([&] { return isPressed() == stays; })) << name << ' ' << way;
            // The viewer's own event of the release comes no more, but for a button that was only disabled.
            const bool isTold = way < kIsPressedByProgram;
            // Where the engine puts the button back, the whole control's event comes first and
            // then that of the button in an array. -43 is expected where no event is left.
            EXPECT_EQ(isTold ? 7 : -43, events.TakeAndFinish()) << name << ' ' << way;
            EXPECT_EQ(isTold && isInArray ? 8 : -43, events.TakeAndFinish()) << name << ' ' << way;
            *its() = 0;
            EXPECT_TRUE(!isInArray || *static_cast<const uint8_t*>(all.Element(0).data)) << "nobody held that one";
        }
        jog.Execution().SetExecState(kVIIsIdle);
        EXPECT_EQ(0, VIRefRelease(request.ref->refnum));
    }
}

}  // namespace
