// Who operates a program on another machine sees the panels that it opens.
#include "XServer.h"
#include "actions/PanelClick.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/SuperCluster.h"
#include "panel/Above.h"
#include "panel/EventPanel.h"
#include "panel/PanelOpening.h"
#include "panel/UpdateQueue.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelControl.h"
#include "protocols/ServedPanels.h"
#include "protocols/ServedVIs.h"
#include "server/Above.h"
#include "server/MethodCalls.h"
#include "server/VIProperties.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "vicontrols/SubPanel.h"

namespace {

using DynamicPanelsThreadTest = ServedPanelsThreadTest;

// The engine knows of no screen as long as this lives.
class NoScreen {
public:
    // A display must be set by then, as a string can't be made from null. The tests start their X
    // server first for that. The name is copied, since unsetenv takes it out of the environment.
    NoScreen() : m_display(getenv("DISPLAY")) { unsetenv("DISPLAY"); }
    ~NoScreen() { setenv("DISPLAY", m_display.c_str(), 1); }
    NoScreen(const NoScreen&) = delete;

private:
    const std::string m_display;
};

// Who operates a program sees the panels that its calls open, as long as they run.
TEST_F(DynamicPanelsThreadTest, CallsShowTheirPanelsToWhoHasControl) {
    const uint32_t refs[] = {Open("called.vi"), Open("opened.vi")};
    VirtualInstrument &called = *ResolveVIRef(refs[0])->VI(), &opened = *ResolveVIRef(refs[1])->VI();
    DSHeader* const program = called.Execution().DataBlock()->Header();
    QE call = {};
    call.owner = vi->Execution().DataBlock()->Header();
    // The call is only pretended: an element that belongs to the program of vi becomes the caller.
    // From there the server finds that whoever controls vi operates this program, too. The element
    // lives on the stack, so the caller has to be cleared before the test ends.
    program->caller = &call;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    EXPECT_FALSE(ShowPanelToViewer(called)) << "nobody has control";
    TakeControl(viewer, viKey);
    EXPECT_TRUE(ShowPanelToViewer(called));
    const FPMsgInfo shown = viewer.ReadUntil(kFPServerExecOpenFP);
    ASSERT_TRUE(shown.content);
    EXPECT_EQ("called.vi", FPVIImageInfo::Read(*shown.As<FPSentVI>().image.Get()).qualifiedName);
    EXPECT_EQ(1u, shown.As<FPSentVI>().toFront);
    auto answer = std::make_shared<FPCookie>();
    // The server knows by the cookie which of its openings the answer belongs to, so it goes back
    // as it came.
    answer->cookie = shown.As<FPSentVI>().cookie;
    viewer.Send(kFPClientExecOpenFPAck, shown.viKey, answer);
    EXPECT_EQ(shown.viKey, viewer.ReadUntil(kFPServerSetVIState).viKey);
    TakeControl(viewer, shown.viKey);
    // The last argument is the program that opens the panel. Here it is the called one, so the
    // panel hangs on the call and not on vi itself.
    EXPECT_TRUE(ShowDynamicPanelToViewer(opened, true, &called));
    FPServerTakeBackControl(called, false, true);
    EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, &opened)) << "goes along with control of the call";
    {  // The next call finds its panel still open there.
        // The structure waits for a change of the number, and viewers have to be told of that. Its
        // registration arrives with the key from before, which shows that the panel wasn't closed
        // and sent anew.
        const EventStructure events(program, {{1, 0, kValueChangeEvent, kOfControl, kNumber}});
        Pump();
        EXPECT_TRUE(ShowPanelToViewer(called));
        EXPECT_EQ(shown.viKey, viewer.ReadUntil(kFPServerEventRegister).viKey) << "he has control again";
    }
    EXPECT_TRUE(ShowDynamicPanelToViewer(opened, true, &called));
    // Hiding must therefore find the viewers without going up from the program to its caller.
    program->caller = nullptr;  // its caller may be aborted
    HidePanelFromViewers(called);
    EXPECT_EQ(shown.viKey, viewer.ReadUntil(kFPOpCloseSubVI).viKey);
    EXPECT_FALSE(VIHasRemoteClients(&called));
    EXPECT_TRUE(FPServerVIRefOfVI(*viewer.connection, &opened)) << "stays open, as at the machine";
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
}

// A dialog that a program opens by a reference is called by nobody.
TEST_F(DynamicPanelsThreadTest, WhoHasControlSeesWhatTheProgramOpens) {
    ASSERT_TRUE(StartXServer());
    const uint32_t other = Open("dialog.vi");
    const Held<VIRef> dialog = ResolveVIRef(other);
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    // Methods run on the reference of the dialog, while request.program names vi as the one that
    // calls. Who has control of vi is thus the viewer concerned. In this test 1080 opens the panel
    // and 1061 closes it.
    const auto call = [&](uint32_t method) {
        CalledMethod request(method, {{}});
        request.program = vi;
        return dialog->owner->VIDoMethod(*dialog, request);
    };
    const auto setState = [&](PanelWindowState state) {
        // The entry says that its data is a 32-bit number, so the state is copied into one that
        // lives until the call is over.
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
    // Opening what is open already sends no second image, just the request to bring it to the
    // front, under the same key.
    ASSERT_EQ(0, call(1080));
    EXPECT_EQ(shown.viKey, viewer.ReadUntil(kFPServerBringToFront).viKey) << "it may lie behind others";
    EXPECT_EQ(0, call(1061));
    EXPECT_EQ(shown.viKey, viewer.ReadUntil(kFPServerCloseDynamicVI).viKey);

    // Opened with this state the panel has no window to see, so the viewer must not get it yet.
    PanelWindowState hidden = kPanelHidden;  // until the program shows it
    CalledMethod opening(1080, {{}, {}, {GetUInt32TDR(), &hidden}});
    opening.program = vi;
    ASSERT_EQ(0, dialog->owner->VIDoMethod(*dialog, opening));
    EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, dialog->VI()));
    // Either state takes the panel away from the viewer, and kPanelNormal has to bring it back in
    // the second round. The checks look at the server's own list, so no message needs to be read
    // in between.
    for (const PanelWindowState gone : {kPanelHidden, kPanelClosed}) {
        setState(kPanelNormal);
        EXPECT_TRUE(FPServerVIRefOfVI(*viewer.connection, dialog->VI())) << gone;
        setState(gone);
        EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, dialog->VI())) << gone;
    }
    // After the changes of state the plain methods must still work.
    ASSERT_EQ(0, call(1080));
    EXPECT_EQ(0, call(1061));
    EXPECT_EQ(0, VIRefRelease(other));
}

// Panels are opened first and viewers come later, so the server has to remember what is open and
// for which program. Each block brings a new viewer, and what the earlier ones did decides what
// the next one gets.
TEST_F(DynamicPanelsThreadTest, WithoutAScreenTheNextViewerSeesWhatTheProgramHasOpened) {
    ASSERT_TRUE(StartXServer());
    const NoScreen none;
    const uint32_t refs[] = {Open("dialog.vi"), Open("called.vi")};
    VirtualInstrument& called = *ResolveVIRef(refs[1])->VI();
    QE call = {};
    call.owner = vi->Execution().DataBlock()->Header();
    DSHeader* const program = called.Execution().DataBlock()->Header();
    program->caller = &call;
    ASSERT_EQ(0, vi->Execution().Go());
    // It is only marked as running, as no code of it has to run. The mark is taken back at the
    // end, before its reference is released.
    called.Execution().SetVIRunning();
    ShowDynamicPanelToViewer(*ResolveVIRef(refs[0])->VI(), true, &called);
    // The dialog was opened by called.vi, which vi calls. Control of either one must therefore
    // bring it, first that of the call itself and then that of the program above it.
    for (const char* const viewed : {"called.vi", "loop.vi"}) {
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = Attach(viewer, viewed);
        TakeControl(viewer, viKey);
        EXPECT_EQ(kFPServerSendDynamicVI, viewer.ReadUntil(kFPServerSendDynamicVI).opCode) << viewed;
        EXPECT_TRUE(ShowPanelToViewer(called));
        HidePanelFromViewers(called);  // the call ends, and he goes on operating what he has opened himself
        // Giving up control closes the dialog for this viewer but not for the program, so the
        // second round can expect it again.
        viewer.Send(kFPClientRelinquishControllerPriv, viKey);
        EXPECT_EQ(kFPServerCloseDynamicVI, viewer.ReadUntil(kFPServerCloseDynamicVI).opCode) << viewed;
    }
    constexpr uint8_t kShowsAndCloses = 3;
    // No viewer is connected at this time. The call has to be kept, so that the next one who takes
    // control gets its panel.
    GetFrontPanelExec()->ShowForCall(program, kShowsAndCloses);
    {
        PanelViewer viewer(PumpFor);
        const uint32_t viKey = Attach(viewer);
        TakeControl(viewer, viKey);
        EXPECT_EQ(kFPServerExecOpenFP, viewer.ReadUntil(kFPServerExecOpenFP).opCode) << "called while nobody was there";
        EXPECT_TRUE(ShowDynamicPanelToViewer(called, true, &called));  // to bring it to the front
        // The call is over before control is lost and taken again. Had the server kept the panel
        // for either the call or the request above, the viewer would get it once more.
        GetFrontPanelExec()->CallEnded(program, kShowsAndCloses);
        FPServerTakeBackControl(*vi, false, true);
        TakeControl(viewer, viKey);
        Pump();
        EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, &called)) << "its call has ended";
    }
    {
        PanelViewer viewer(PumpFor);
        TakeControl(viewer, Attach(viewer, "called.vi"));
        // Nothing is expected to arrive, so there is no message to wait for. The messages are
        // handled first, or the check would pass merely by coming too early.
        Pump();
        EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, ResolveVIRef(refs[0])->VI())) << "he may have closed it";
    }
    called.Execution().SetExecState(kVIIsIdle);
    program->caller = nullptr;
    EXPECT_EQ(0, vi->Execution().Abort());
    // An abort takes effect later, so the test waits until the VI is idle before it lets go of the
    // others.
    EXPECT_TRUE(PumpFor([&] { return vi->GetExecState() == kVIIsIdle; }));
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
}

// A viewer who closes a prompt without an answer would leave its program waiting, so it is sent
// again. If he then reports that he can't show it, it must not come a third time, or the two sides
// would go on like that without an end.
TEST_F(DynamicPanelsThreadTest, APromptComesBackToWhoOperatesItsProgramAndCanShowIt) {
    ASSERT_TRUE(StartXServer());
    const uint32_t refs[] = {Open("prompt.vi"), Open("opened.vi")};
    VirtualInstrument &prompt = *ResolveVIRef(refs[0])->VI(), &opened = *ResolveVIRef(refs[1])->VI();
    DSHeader* const program = prompt.Execution().DataBlock()->Header();
    QE call = {};
    call.owner = vi->Execution().DataBlock()->Header();
    program->caller = &call;
    ServePanelsOfPrograms();
    for (const bool hasScreen : {true, false}) {
        // The display is taken away for the second round only, and comes back when that round
        // ends.
        std::optional<NoScreen> none;
        if (!hasScreen) none.emplace();
        PanelViewer viewer(PumpFor);
        TakeControl(viewer, Attach(viewer));
        constexpr uint8_t kShowsAndCloses = 3;
        GetFrontPanelExec()->ShowForCall(program, kShowsAndCloses);
        // The same cookie goes back with or without an error, so both a shown and a refused panel
        // are matched to their opening.
        const auto answer = [&](const FPMsgInfo& shown, MgErr err) {
            auto cookie = std::make_shared<FPCookie>();
            cookie->cookie = shown.As<FPSentVI>().cookie;
            viewer.Send(kFPClientExecOpenFPAck, shown.viKey, cookie, 0, err);
        };
        const FPMsgInfo shown = viewer.ReadUntil(kFPServerExecOpenFP);
        ASSERT_TRUE(shown.content);
        answer(shown, kErrNone);
        TakeControl(viewer, shown.viKey);
        EXPECT_TRUE(ShowDynamicPanelToViewer(opened, true, &prompt));
        const uint32_t openedKey = FPServerVIRefOfVI(*viewer.connection, &opened);
        // This closes the window of the prompt, while the call that it belongs to goes on.
        viewer.Send(kFPClientCloseInstrument, shown.viKey);
        const FPMsgInfo again = viewer.ReadUntil(kFPServerExecOpenFP);
        ASSERT_TRUE(again.content) << "closed without an answer";
        EXPECT_EQ(openedKey, FPServerVIRefOfVI(*viewer.connection, &opened)) << "stays open, as at the machine";
        // The error says that the prompt couldn't be shown. Its reference has to go, although the
        // call still waits.
        answer(again, kErrVINotLoaded);
        EXPECT_TRUE(PumpFor([&] { return !FPServerVIRefOfVI(*viewer.connection, &prompt); }));
        static bool isPast;
        // It is static because the posted function can't capture anything, and so it has to be
        // reset in each round. The event is posted after the refusal, so that the check below
        // comes behind what the refusal has set off and doesn't pass too early.
        isPast = false;
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { isPast = true; }, 0, 0, 0, 0);
        EXPECT_TRUE(PumpFor([] { return isPast; }));
        EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, &prompt)) << "he would refuse it again";
        // The call ends with the options that the program holds by now, which need not be those it
        // was shown with.
        GetFrontPanelExec()->CallEnded(program, program->callOptions);
    }
    program->caller = nullptr;
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
}

// The panel is inserted before anybody looks, and with no screen there is no window that shows it.
// Attaching alone must bring it, as the viewer never asks for control here.
TEST_F(DynamicPanelsThreadTest, WithoutAScreenViewersSeeWhatSubPanelsShow) {
    ASSERT_TRUE(StartXServer());
    const NoScreen none;
    const OpenTable table;
    const uint32_t other = Open("other.vi");
    auto* const root = static_cast<SuperCluster*>(HeapExtension(GetFPHeap(*vi))->root);
    auto* const place =
        AddPart<StdSubPanel>(AddToPane<Grouper>(root->GetPane(), kGrouperClass), kSubPanelClass, 0, {0, 0, 50, 50});
    EXPECT_EQ(0, place->Insert(*ResolveVIRef(other)->VI()));
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    EXPECT_EQ(kFPServerSendSubPanelVI, viewer.ReadUntil(kFPServerSendSubPanelVI).opCode);
    // The sub panel lets go of the VI before the reference is released.
    place->Remove();
    EXPECT_EQ(0, VIRefRelease(other));
}

// Else he would operate a panel that nobody sees any more.
TEST_F(DynamicPanelsThreadTest, ASubPanelThatAFailedInsertionEmptiesIsEmptyForViewers) {
    ASSERT_TRUE(StartXServer());
    const OpenTable table;
    uint32_t other = Open("other.vi"), own = 0, refnum = 0;
    auto* const root = static_cast<SuperCluster*>(HeapExtension(GetFPHeap(*vi))->root);
    auto* const place =
        AddPart<StdSubPanel>(AddToPane<Grouper>(root->GetPane(), kGrouperClass), kSubPanelClass, 0, {0, 0, 50, 50});
    ASSERT_EQ(0, GetObjRefnum(place, 0, -1, 0, nullptr, &refnum));
    ASSERT_EQ(0, QXObjGetThisVIRef(vi, &own));
    ASSERT_EQ(0, vi->Execution().Go());
    // Goes through the reference and the method, as a program does. Calling place->Insert
    // directly, as other tests do, would leave out what the method adds, such as telling the
    // viewers.
    const auto insert = [&](uint32_t* its) {
        CalledMethod request(StdSubPanel::kInsert, {{}, {GetUInt32TDR(), its}});
        const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
        return ref->owner->ObjDoMethod(*ref, request);
    };
    EXPECT_EQ(0, insert(&other));
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    EXPECT_EQ(kFPServerSendSubPanelVI, viewer.ReadUntil(kFPServerSendSubPanelVI).opCode);
    // A panel can't be put into itself, so this fails with 1042. The panel that was there before
    // has gone by then: viRefnum is 0, and the viewers need to be told although the method returns
    // an error.
    EXPECT_EQ(1042, insert(&own));
    EXPECT_EQ(0u, place->viRefnum);
    const FPMsgInfo told = viewer.ReadUntil(kFPServerDoDDOAttrCall);
    ASSERT_TRUE(told.content);
    EXPECT_EQ(viKey, told.viKey);
    const FPBytes& call = told.As<FPPropertyCall>().call;
    const uint8_t removal[] = {0x72, 0x58, 0x3C, 0x01, 0, 0, 0, 1};  // with room for the answer
    // The size is checked first, or the comparison could read past the end of a short call.
    EXPECT_TRUE(call.size() > sizeof removal && std::equal(std::begin(removal), std::end(removal), call.begin()));
    EXPECT_EQ(0, vi->Execution().Abort());
    EXPECT_TRUE(PumpFor([&] { return vi->GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(0, VIRefRelease(other));
}

// A loop has told him more than he has seen yet.
TEST_F(DynamicPanelsThreadTest, PanelsCloseForViewersWhoAreBehind) {
    const uint32_t other = Open("dialog.vi");
    VirtualInstrument& dialog = *ResolveVIRef(other)->VI();
    PanelViewer viewer(PumpFor);
    TakeControl(viewer, Attach(viewer));
    // The first round opens the panel by a reference, the second one as that of a call. They use
    // different functions and messages but must behave the same for a slow viewer.
    for (const bool isCall : {false, true}) {
        QE call = {};
        call.owner = vi->Execution().DataBlock()->Header();
        DSHeader* const program = dialog.Execution().DataBlock()->Header();
        program->caller = isCall ? &call : nullptr;
        const auto open = [&] {
            EXPECT_TRUE(isCall ? ShowPanelToViewer(dialog) : ShowDynamicPanelToViewer(dialog, true, vi));
        };
        const auto close = [&] {
            // Both sides of the condition need the same type, so the result of the second one is
            // cast away.
            isCall ? HidePanelFromViewers(dialog) : void(ShowDynamicPanelToViewer(dialog, false, nullptr));
        };
        open();
        // The first opening is read here, so the viewer has seen this panel, and its closing must
        // reach him later.
        const uint32_t viKey = viewer.ReadUntil(isCall ? kFPServerExecOpenFP : kFPServerSendDynamicVI).viKey;
        // These are posted and not read, so they pile up in front of whatever follows. The close
        // below has to wait behind them.
        for (uint32_t i = 0; i < 30; i++)
            EXPECT_EQ(0, viewer.connection->PostMessage(kFPServerSetControlTime, 0, std::make_shared<FPNumber>(i)));
        close();
        const uint32_t waiting = viewer.connection->CountMessages();
        EXPECT_LT(0u, waiting);
        // Each of these openings still waits when its panel closes again, so the two can cancel
        // each other. If they didn't, 20 rounds would add up to 40 messages for a viewer who is
        // behind already.
        for (int i = 0; i < 20; i++) open(), close();
        EXPECT_EQ(waiting, viewer.connection->CountMessages()) << "he has never seen those";
        // What he has seen still gets its close, under the key of the first opening.
        EXPECT_EQ(viKey, viewer.ReadUntil(isCall ? kFPOpCloseSubVI : kFPServerCloseDynamicVI).viKey);
        program->caller = nullptr;
    }
    EXPECT_EQ(0, VIRefRelease(other));
}

// Else he would read that the connection was lost.
TEST_F(DynamicPanelsThreadTest, WhoClosesThePanelIsToldThatWhatItOpenedCloses) {
    const uint32_t other = Open("dialog.vi");
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    EXPECT_TRUE(ShowDynamicPanelToViewer(*ResolveVIRef(other)->VI(), true, vi));
    const uint32_t opened = viewer.ReadUntil(kFPServerSendDynamicVI).viKey;
    // He closes the panel of the program itself, and the one it opened depends on it. The close of
    // that one has to be read before the goodbye: in the other order the first wait would swallow
    // the goodbye, and the second would find none.
    viewer.Send(kFPClientCloseInstrument, viKey);
    EXPECT_EQ(opened, viewer.ReadUntil(kFPServerCloseDynamicVI).viKey);
    EXPECT_EQ(kFPServerBye, viewer.ReadUntil(kFPServerBye).opCode);
    EXPECT_EQ(0, VIRefRelease(other));
}

// His dialogs go to who operates their program now.
TEST_F(DynamicPanelsThreadTest, WhoLosesControlAnswersNoMore) {
    constexpr uint8_t kShowsAndCloses = 3;
    ASSERT_TRUE(StartXServer());
    ServePanelsOfPrograms();
    const uint32_t refs[] = {Open("called.vi"), Open("opened.vi"), Open("opener.vi")};
    DSHeader* const program = ResolveVIRef(refs[0])->VI()->Execution().DataBlock()->Header();
    QE call = {};
    call.owner = vi->Execution().DataBlock()->Header();
    program->caller = &call;
    PanelViewer ada(PumpFor), bob(PumpFor);
    const uint32_t adas = Attach(ada), bobs = Attach(bob);
    // The first viewer gets control and the second one waits for it. So there is somebody to take
    // over the panels as soon as the first one loses it.
    AskForControl(ada, adas, bob, bobs);
    // The program is started by the viewer's message and not by Go, so it takes some pumping until
    // it runs.
    ada.Send(kFPClientRunButtonClick, adas);
    ASSERT_TRUE(PumpFor([&] { return vi->Execution().IsRunning(); }));
    GetFrontPanelExec()->ShowForCall(program, kShowsAndCloses);
    const uint32_t calledKey = ada.ReadUntil(kFPServerExecOpenFP).viKey;
    const Held<VIRef> opened = ResolveVIRef(refs[1]);
    CalledMethod opening(1080, {{}});
    // The opener's caller is set just for the length of the method and cleared right after it.
    // Later the way from the opener up to vi is gone, yet the panel must still follow control of
    // vi, so the link has to be made when it opens.
    VirtualInstrument* const opener = ResolveVIRef(refs[2])->VI();  // is called for it, and ends at once
    opener->Execution().DataBlock()->Header()->caller = &call;
    opening.program = opener;
    ASSERT_EQ(0, opened->owner->VIDoMethod(*opened, opening));
    opener->Execution().DataBlock()->Header()->caller = nullptr;
    const uint32_t openedKey = ada.ReadUntil(kFPServerSendDynamicVI).viKey;

    // Both kinds of panel leave the first viewer, the call's with one message and the opened one's
    // with another, each under the key it was sent with.
    FPServerTakeBackControl(*vi, false, true);
    EXPECT_EQ(calledKey, ada.ReadUntil(kFPOpCloseSubVI).viKey);
    EXPECT_EQ(openedKey, ada.ReadUntil(kFPServerCloseDynamicVI).viKey);
    // The second viewer has to accept control before he gets any of it. The opened panel is read
    // first and that of the call after it, so this order is required, too.
    EXPECT_EQ(2u, Answer(bob));
    EXPECT_EQ(kFPServerSendDynamicVI, bob.ReadUntil(kFPServerSendDynamicVI).opCode);
    EXPECT_EQ(kFPServerExecOpenFP, bob.ReadUntil(kFPServerExecOpenFP).opCode);

    GetFrontPanelExec()->CallEnded(program, kShowsAndCloses);
    // The loop of vi ends by its stop button, which shows that the new viewer really operates it.
    // The call has been ended before that, as it belongs to this run.
    bob.Send(kFPClientUserUpdateDCODisplay, bobs, Number(kStop));
    EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
    program->caller = nullptr;
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
    // Takes the object out again that the calls above went through, so that the next test starts
    // without it.
    SetFrontPanelExec(nullptr);
}

// The first one has lost his connection, and the program waits for an answer.
TEST_F(DynamicPanelsThreadTest, DialogsReachWhoOperatesTheirProgramNext) {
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
    // As long as a viewer can answer, the panel opens for him and not at this machine.
    EXPECT_FALSE(IsPanelOpen(called));
    const Held<VIRef> opened = ResolveVIRef(refs[1]);
    CalledMethod opening(1080, {{}});
    opening.program = vi;
    ASSERT_EQ(0, opened->owner->VIDoMethod(*opened, opening));
    EXPECT_EQ(kFPServerSendDynamicVI, ada.ReadUntil(kFPServerSendDynamicVI).opCode);
    const Held<VIRef> itself = ResolveVIRef(refs[2]);  // called, too, and opens its own panel
    itself->VI()->Execution().DataBlock()->Header()->caller = &call;
    // Marked as running without a run, so that it counts as a program that is still there when
    // control changes hands. The end of the test sets it back to idle.
    itself->VI()->Execution().SetVIRunning();
    opening.program = itself->VI();
    ASSERT_EQ(0, itself->owner->VIDoMethod(*itself, opening));
    EXPECT_EQ(kFPServerSendDynamicVI, ada.ReadUntil(kFPServerSendDynamicVI).opCode);

    // Nobody gives control back here, the connection just breaks. The server has to notice that,
    // offer control to the next viewer, and hand him the two opened panels and the one of the
    // call.
    ada.HangUp();
    EXPECT_EQ(2u, Answer(bob));
    for (int i = 0; i < 2; i++) EXPECT_EQ(kFPServerSendDynamicVI, bob.ReadUntil(kFPServerSendDynamicVI).opCode) << i;
    // He has a reference of his own, so its key is taken from this message and not from the first
    // viewer's.
    const uint32_t calledKey = bob.ReadUntil(kFPServerExecOpenFP).viKey;
    EXPECT_NE(0u, calledKey);
    // While nobody had control, the call had no viewer to show its panel to, so it opened here. It
    // stays when the next viewer gets it as well, and the end of the call closes both.
    EXPECT_TRUE(IsPanelOpen(called)) << "who sits here may answer, too";
    GetFrontPanelExec()->CallEnded(program, kShowsAndCloses);
    EXPECT_EQ(calledKey, bob.ReadUntil(kFPOpCloseSubVI).viKey);
    EXPECT_TRUE(PumpFor([&] { return !IsPanelOpen(called); }));

    // This time the panel is open at the machine before the call begins. The end of the call may
    // only undo what the call has done, which the last check on IsPanelOpen looks at.
    ShowPanelOf(called);
    GetFrontPanelExec()->ShowForCall(program, kShowsAndCloses);
    const uint32_t nextKey = bob.ReadUntil(kFPServerExecOpenFP).viKey;
    // The first viewer has hung up, so the front connection is the second one's. His reference is
    // released on the server's side, with no message from him, while the call goes on.
    EXPECT_EQ(0, FPServerReleaseVIRef(*AllFPServerConnections().front(), nextKey));
    static bool isPast;
    isPast = false;
    // Waits until an event posted after the release has run, so that the call ends behind whatever
    // the release has set off.
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { isPast = true; }, 0, 0, 0, 0);
    EXPECT_TRUE(PumpFor([] { return isPast; }));
    GetFrontPanelExec()->CallEnded(program, kShowsAndCloses);

    bob.Send(kFPClientUserUpdateDCODisplay, bobs, Number(kStop));
    EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
    EXPECT_TRUE(IsPanelOpen(called)) << "it was before the call";
    // First idle and without a caller, then released: the element that caller points to is gone
    // when the test returns.
    itself->VI()->Execution().SetExecState(kVIIsIdle);
    itself->VI()->Execution().DataBlock()->Header()->caller = nullptr;
    program->caller = nullptr;
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
    SetFrontPanelExec(nullptr);
}

// As at the machine, where the window stays open.
TEST_F(DynamicPanelsThreadTest, WhatAPageHasOpenedStaysUntilControlOfTheProgramIsLost) {
    ASSERT_TRUE(StartXServer());
    const OpenTable table;
    const uint32_t refs[] = {Open("page.vi"), Open("trend.vi"), Open("called.vi")};
    VirtualInstrument &page = *ResolveVIRef(refs[0])->VI(), &trend = *ResolveVIRef(refs[1])->VI();
    VirtualInstrument& called = *ResolveVIRef(refs[2])->VI();  // by the page, opens its own panel, and goes on
    QE call = {};
    call.owner = page.Execution().DataBlock()->Header();
    // The calls form a chain: the called VI belongs to the page, and the page sits in a sub panel
    // of vi. Who controls vi operates all three.
    called.Execution().DataBlock()->Header()->caller = &call;
    called.Execution().SetVIRunning();
    auto* const root = static_cast<SuperCluster*>(HeapExtension(GetFPHeap(*vi))->root);
    auto* const place =
        AddPart<StdSubPanel>(AddToPane<Grouper>(root->GetPane(), kGrouperClass), kSubPanelClass, 0, {0, 0, 50, 50});
    ASSERT_EQ(0, place->Insert(page));
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    const uint32_t pageKey = viewer.ReadUntil(kFPServerSendSubPanelVI).viKey;
    // The answer names the panel that holds the sub panel. The server sees the page as shown only
    // after that, so the test waits for its observer before it goes on.
    viewer.Send(kFPClientSubPanelVIAck, pageKey, std::make_shared<FPReserved>(viKey));
    TakeControl(viewer, viKey);
    ASSERT_TRUE(PumpFor([&] { return GetFirstRemoteFPObserver(&page); }));
    EXPECT_TRUE(ShowPanelToViewer(called));
    FPServerTakeBackControl(*vi, false, true);
    EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, &called)) << "the next one answers the page's dialogs";
    TakeControl(viewer, viKey);
    EXPECT_TRUE(ShowDynamicPanelToViewer(trend, true, &page));
    // Here the called VI is both what is shown and who shows it, unlike the trend, which the page
    // opens.
    EXPECT_TRUE(ShowDynamicPanelToViewer(called, true, &called));
    // The page leaves the sub panel and the viewer closes it, so its reference goes. The two
    // windows that it led to must stay, and no longer depend on the page.
    place->Remove();
    viewer.Send(kFPClientCloseInstrument, pageKey);
    EXPECT_TRUE(PumpFor([&] { return !FPServerVIRefOfVI(*viewer.connection, &page); }));
    for (const VirtualInstrument* one : {&trend, &called}) EXPECT_TRUE(FPServerVIRefOfVI(*viewer.connection, one));
    // Control is taken from vi, which the page isn't part of any more. Both windows must close
    // even so, which needs a link to vi that has outlived the page.
    FPServerTakeBackControl(*vi, false, true);
    for (const VirtualInstrument* one : {&trend, &called}) EXPECT_FALSE(FPServerVIRefOfVI(*viewer.connection, one));
    called.Execution().SetExecState(kVIIsIdle);
    called.Execution().DataBlock()->Header()->caller = nullptr;
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
}

// The program is faster than the viewer, who hasn't told yet that the panel has gone where it was, and what is in it.
TEST_F(DynamicPanelsThreadTest, APanelThatGoesToAnotherSubPanelGoesThereForViewers) {
    ASSERT_TRUE(StartXServer());
    OpenTable table;
    const uint32_t other = Open("other.vi"), innermost = Open("innermost.vi");
    VirtualInstrument &inside = *ResolveVIRef(other)->VI(), &within = *ResolveVIRef(innermost)->VI();
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    // Gives the panel another sub panel while the test runs, in a group of its own. It works for
    // vi and for the inserted panel alike, so one can lie in the other.
    const auto add = [](const VirtualInstrument& owner) {
        auto* const root = static_cast<SuperCluster*>(HeapExtension(owner.GetFPHeap())->root);
        return AddPart<StdSubPanel>(AddToPane<Grouper>(root->GetPane(), kGrouperClass), kSubPanelClass, 0,
                                    {0, 0, 50, 50});
    };
    // Inserting directly changes just the engine's side, so the viewers are told here as the
    // method would do it. The assertion leaves this function only, not the test.
    const auto tell = [](StdSubPanel* of, uint32_t method) {
        uint32_t refnum = 0;
        ASSERT_EQ(0, GetObjRefnum(of, 0, -1, 0, nullptr, &refnum));
        CalledMethod request(method, {{}});
        TellViewersOfMethod(*ResolveQXObjRef(refnum), request);
    };
    // Checks in which sub panel and which panel the viewer is to put it, and answers like a viewer
    // who has done so. The key that it returns serves as the owner of what lies inside, and 0
    // means that nothing came.
    const auto expectIn = [&](const StdSubPanel* place, uint32_t owner) {
        const FPMsgInfo sent = viewer.ReadUntil(kFPServerSendSubPanelVI);
        if (!sent.content) return uint32_t{0};
        EXPECT_EQ(place->uid, sent.As<FPSubPanelVI>().control);
        EXPECT_EQ(owner, sent.As<FPSubPanelVI>().argument);
        viewer.Send(kFPClientSubPanelVIAck, sent.viKey, std::make_shared<FPReserved>(owner));
        return sent.viKey;
    };
    StdSubPanel *const first = add(*vi), *const second = add(*vi);
    // The rounds take the panel to the first place, from there to the second, and to the second
    // once more after its program has ended.
    for (StdSubPanel* const one : {first, second, second}) {
        ASSERT_EQ(0, one->Insert(inside));
        // A new inner sub panel is made in each round, so the viewer's message has to carry the
        // uid of this one and not of the one before.
        StdSubPanel* const inner = add(inside);
        ASSERT_EQ(0, inner->Insert(within));
        tell(one, 0x72583C00);
        const uint32_t insideKey = expectIn(one, viKey);
        ASSERT_TRUE(insideKey);
        // The inner panel is sent with the key that the outer one has just got. An old key would
        // put it into a panel that the viewer has closed.
        ASSERT_TRUE(expectIn(inner, insideKey)) << "what it shows itself";
        EXPECT_TRUE(PumpFor([&] { return FindRemoteFPObserver(within, *viewer.connection); }));
        // Only the first round takes the panel out by a method, as a program does. The others
        // leave it to the end of the run.
        if (one == first) {
            one->Remove();
            tell(one, 0x72583C01);
        } else {
            one->SetRunMode(0);  // its program has ended, and the next run is as fast
        }
        // No messages are pumped before this check, so the viewer can't have confirmed anything.
        // The server has to forget the old place by itself, or the next insertion would meet an
        // observer that belongs there.
        EXPECT_FALSE(FindRemoteFPObserver(inside, *viewer.connection));
        // Emptied by hand, so that the innermost panel is free for the next round's sub panel and
        // for its release at the end.
        inner->Remove();
    }
    for (const uint32_t one : {other, innermost}) EXPECT_EQ(0, VIRefRelease(one));
}

}  // namespace
