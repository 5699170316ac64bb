// Panels come to their end for those who see them on other machines.
#include <thread>

#include "XServer.h"
#include "dialogs/DialogService.h"
#include "execsys/VIProgram.h"
#include "heapobjs/Above.h"
#include "network/SilentNameServer.h"
#include "panel/Above.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOpening.h"
#include "panel/PanelUnloading.h"
#include "protocols/AskedQuestion.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelClosing.h"
#include "protocols/ServedPanels.h"
#include "qxrt/ObjectReferences.h"
#include "vi/Above.h"
#include "vi/Clones.h"
#include "vi/VIDisposal.h"

namespace {

using PanelClosingThreadTest = ServedPanelsThreadTest;

// The one who operates it goes while the program waits for his answer, and another one waits for control.
TEST_F(PanelClosingThreadTest, ViewersGoInEveryWay) {
    ASSERT_EQ(0, GetDialogService()->Acquire());
    enum Way { kHangsUp, kCloses, kIsDismissed, kAllAreDismissed, kServiceEnds };
    for (const Way way : {kHangsUp, kCloses, kIsDismissed, kAllAreDismissed, kServiceEnds}) {
        AskedQuestion question("More?");
        // The global gAsk refers to a variable of this turn, so it is reset below before the
        // question goes out of scope.
        gAsk = std::bind_front(&AskedQuestion::Ask, &question);
        PanelViewer ada(PumpFor), bob(PumpFor);
        const uint32_t adas = Attach(ada), bobs = Attach(bob);
        AskForControl(ada, adas, bob, bobs);
        ada.Send(kFPClientUserUpdateDCODisplay, adas, Number(kStop));
        ada.Send(kFPClientRunButtonClick, adas);
        // Only when the alert has arrived is the program sure to be waiting. If ada left earlier,
        // the turn wouldn't test an open question.
        EXPECT_EQ(kFPServerTwoButtonAlert, ada.ReadUntil(kFPServerTwoButtonAlert).opCode);
        switch (way) {
            case kHangsUp:
                ada.HangUp();
                break;
            case kCloses:
                ada.Send(kFPClientCloseInstrument, adas);
                break;
            case kIsDismissed:
                // Both viewers have the same address and number, and each call dismisses one of
                // them. The third finds nobody and gives 1.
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
        // Without its operator the program must not wait forever: the question ends as if it
        // weren't answered with yes, and the run comes to its end.
        EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); })) << way;
        EXPECT_FALSE(question.isYes);
        gAsk = nullptr;
        // The order of the enum matters here. The first two ways take only ada away and leave bob,
        // whose request for control is then answered. The other three take both. A new way belongs
        // on the proper side of kIsDismissed.
        EXPECT_EQ(way < kIsDismissed, VIHasRemoteClients(vi)) << way;
        if (way < kIsDismissed) {
            EXPECT_EQ(2u, Answer(bob)) << way;
        }
    }
    GetDialogService()->Release();
}

// All windows would wait, too.
TEST_F(PanelClosingThreadTest, WhoDismissesAViewerWaitsBrieflyForHisName) {
    int server = -1;
    std::thread other([&] {  // in a network of its own
        // The resolver may try once, for five seconds, and gets no answer. The call gives 56 when
        // it has no name to compare.
        server = BeSilentNameServer(folder, "timeout:5 attempts:1");
        if (server < 0) return;
        EXPECT_EQ(56, FPServerCloseInstrumentForPeer(*vi, "office.example", 4711));
        close(server);
    });
    // The result may be read only after the join, as the other thread writes it. The skip stands
    // here because GTEST_SKIP returns from the function around it, which in the thread would be
    // just the lambda.
    other.join();
    if (server < 0) GTEST_SKIP() << "only root can have one";
}

// Nobody is there to answer the question: it would keep the panel open.
TEST_F(PanelClosingThreadTest, APanelOfAProgramThatIsInUseClosesWithoutAQuestion) {
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    ASSERT_TRUE(VIHasRemoteClients(vi));
    EXPECT_EQ(CountViewers(*vi) + 1, CountVIReferences(*vi)) << "the program's own is there, too";
    EXPECT_TRUE(MayClosePanelForViewers(*vi));
}

// The viewer gets a clone, so his leaving must dispose of that clone only and leave the window of
// the VI itself open. The flag has to be set before he attaches.
TEST_F(PanelClosingThreadTest, AViewerWhoLeavesAReentrantVIClosesNoWindowHere) {
    ASSERT_TRUE(StartXServer());
    vi->flags |= viCallsRunInClones;
    ASSERT_TRUE(OpenFrontPanel(vi, true));
    PanelViewer viewer(PumpFor);
    const VirtualInstrument* const clone = ResolveVIRef(Attach(viewer))->VI();
    viewer.HangUp();
    // The clone may be gone by now, so its pointer is only checked and not followed.
    EXPECT_TRUE(PumpFor([&] { return !IsValidVI(clone); }));
    EXPECT_TRUE(IsPanelOpen(*vi));
    CloseOpenPanel(*vi, false);
}

// VIHasRemoteClients answers for the VI with its clones, while closing concerns just the given
// clone. So closing succeeds with nobody to dismiss, and the viewer of the other clone stays.
TEST_F(PanelClosingThreadTest, ACloneClosesAloneWithoutAQuestion) {
    vi->flags |= viCallsRunInClones;
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    MgErr err = kErrNone;
    VirtualInstrument* const own = vi->Program()->NewClone(&err, {vi->Identity(), 0, 1});
    ASSERT_EQ(0, err);
    EXPECT_TRUE(MayClosePanelForViewers(*own));
    EXPECT_EQ(0, FPCloseRemoteInstrumentsOfVI(*own));
    EXPECT_TRUE(VIHasRemoteClients(own)) << "they see another clone";
    vi->Program()->DisposeClone(*own);
}

TEST_F(PanelClosingThreadTest, AnIdlePanelStaysWhileAProgramRefersToItsControls) {
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    BasicObject* const control = VIUIDToObj(vi, kNumber);
    ASSERT_TRUE(control);
    uint32_t refnum = 0;
    EXPECT_EQ(0, QXObjUIDGetImplicitControlRef(vi, kNumber, 0, -1, 0, &refnum));
    EXPECT_FALSE(HasReferencesToControls(*vi)) << "the engine has made that one";
    // Marks the panel as closed and not referred to before it asks, so that only references to its
    // controls can still keep the heap. The implicit one doesn't, the one from GetObjRefnum does.
    const auto mayGo = [this] {
        vi->SetInstrState(vi->GetInstrState() | viIsClosed);
        vi->flags6 &= ~vi6PanelIsReferred;
        return DisposableHeap(vi->GetFPHeap());
    };
    EXPECT_TRUE(mayGo());
    EXPECT_EQ(0, GetObjRefnum(control, 0, -1, 0, nullptr, &refnum));
    EXPECT_FALSE(mayGo());
}

TEST_F(PanelClosingThreadTest, AVIThatGoesLeavesItsViewers) {
    const uint32_t other = Open("other.vi");
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer, "other.vi");
    TakeControl(viewer, viKey);
    // The VI is disposed of while both the viewer and the test still refer to it. The viewer must
    // be told with his own key, and the test gives its reference back afterwards.
    EXPECT_TRUE(DisposeInstrument(*ResolveVIRef(other)->VI()));
    EXPECT_EQ(viKey, viewer.ReadUntil(kFPServerCloseInstrument).viKey);
    EXPECT_TRUE(PumpFor([&] { return viewer.IsClosed(); })) << "it was the only one that he saw";
    VIRefRelease(other);
}

}  // namespace
