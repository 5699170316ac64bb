/*
 * Decides by example when the heap of a VI's front panel may be freed and when it has to stay. The
 * fixture gives each test a VI with a panel heap but no window. The tests open and close the
 * window, put the VI or its clone into some state, ask for disposal, and then look at GetFPHeap,
 * which is null once the panel is gone.
 */
#include "panel/PanelUnloading.h"

#include <memory>

#include "DebugCapture.h"
#include "TempFolder.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PreserveData.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResourceManager.h"
#include "panel/PanelEvents.h"
#include "panel/PanelOfVI.h"
#include "panel/PanelOpening.h"
#include "panel/VIWindows.h"
#include "panel/WindowState.h"
#include "vi/VIDisposal.h"
#include "vi/VIFactory.h"
#include "windows/WindowsFixture.h"

namespace {

struct PanelUnloadingTest : WindowsFixture {
    void SetUp() override {
        WindowsFixture::SetUp();
        ASSERT_TRUE(WStartUserInterface());
        const AutoPath path(PathRef("/tests/a.vi", PathRefFormatUnix()));
        vi.reset(CreateVI(kStandardVI, LinkIdentity::InitFromPath(path, 0), nullptr));
        // Without 0x800000 the panel would count as not saved and could not be freed, as the last
        // row of kNeeded shows.
        vi->SetInstrState(0x800000);  // it was loaded, and can be again
        vi->SetExecState(1);
        EXPECT_EQ(0, vi->SetFPHeap(NewObjHeap(kPanelHeap, kExtensionClass, 0)));
        HeapExtension(vi->GetFPHeap())->root = NewObject(vi->GetFPHeap(), 0, kPaneClass);
    }
    std::unique_ptr<VirtualInstrument> vi;
};

TEST_F(PanelUnloadingTest, APanelGoesWhenNobodyNeedsIt) {
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    EXPECT_FALSE(DisposeHeapIfClosed(*vi)) << "it shows";
    EXPECT_FALSE(DisposeHeapIfIdle(*vi));
    ClosePanel(vi->GetFPHeap());
    // One reason in each row, which alone must keep the closed panel. The third row has no flag at
    // all: it lacks 0x800000.
    const struct {
        const char* what;
        VIFlags3 flags;
        uint64_t state;
    } kNeeded[] = {
        {"edited", vi3InTransaction, 0x800000}, {"reserved", {}, 0x800000 | viReserved}, {"not saved", {}, 0}};
    for (const auto& c : kNeeded) {
        // Both are written in each round, so that the reason of the row before doesn't hold the
        // panel in this one.
        vi->flags3 = c.flags;
        vi->SetInstrState(c.state);
        EXPECT_FALSE(DisposeHeapIfClosed(*vi)) << c.what;
    }
    // From here on nothing holds the panel but the one condition under test, and each is taken
    // away again before the next.
    vi->flags3 = {};
    vi->SetInstrState(0x800000);
    BasicObject* const root = HeapExtension(vi->GetFPHeap())->root;
    EXPECT_EQ(0, AddTransactInfo(root, root, kDataSource));
    EXPECT_FALSE(DisposeHeapIfClosed(*vi)) << "another control takes its value from there";
    EXPECT_EQ(0, ProcessTransactions(vi.get()));
    uint32_t queue;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    // The registration is for the VI as a whole, not for one control. It ends with its queue, or
    // the disposal below would still be refused.
    const EventRegistration keys = {queue, InterfaceEvent({vi->GetFPHeap(), 0, kOfVI}, kKeyDownEvent), true};
    ASSERT_EQ(0, ChangeEventRegistrations({&keys, 1}));
    EXPECT_FALSE(DisposeHeapIfClosed(*vi)) << "a program has registered for its keys, and may open it again";
    DestroyEventQueue(queue);
    vi->SetExecState(kVIRuns);
    EXPECT_FALSE(DisposeHeapIfIdle(*vi)) << "its controls look as programs have set them for this run";
    vi->SetExecState(kVIIsIdle);
    EXPECT_TRUE(DisposeHeapIfClosed(*vi));
    EXPECT_FALSE(vi->GetFPHeap());
    // True means that this call has freed a heap. With none left the answer is false.
    EXPECT_FALSE(DisposeHeapIfClosed(*vi));
}

TEST_F(PanelUnloadingTest, APanelThatItsUserClosesStaysForTheNextCall) {
    for (const bool hasCaller : {true, false}) {
        // The second round takes back the count of the first, and opens again the heap that the
        // first one left.
        vi->Execution().IncDecReservedCount(hasCaller ? 1 : -1);
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        ClosePanelFromCloseBox(vi->GetFPHeap(), false);
        // In the second round the heap is gone, so it must be tested before it is asked for its
        // window.
        EXPECT_FALSE(vi->GetFPHeap() && HeapGetWindow(vi->GetFPHeap()));
        EXPECT_EQ(hasCaller, vi->GetFPHeap() != nullptr);
    }
}

TEST_F(PanelUnloadingTest, WhatProgramsHaveChangedGoesWithTheirRun) {
    const TempFolder folder;
    const AutoPath path(PathRef(folder / "a.vi", PathRefFormatUnix()));
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    ASSERT_EQ(0, RCreateFile(path, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
    vi->SetIdentity(LinkIdentity::InitFromPath(path, 0));
    const std::unique_ptr<VirtualInstrument> clone(vi->Clone(1));
    EXPECT_EQ(0, clone->SetFPHeap(NewObjHeap(kPanelHeap, kExtensionClass, 0)));
    HeapExtension(clone->GetFPHeap())->root = NewObject(clone->GetFPHeap(), 0, kPaneClass);
    // The clone has to come first: a master's panel stays as long as its clone has one.
    for (VirtualInstrument* const one : {clone.get(), vi.get()}) {
        const VIHold hold(*one);
        one->Execution().VIIsReserved(false);
        ASSERT_TRUE(OpenFrontPanel(one, true));
        ClosePanelFromCloseBox(one->GetFPHeap(), true);
        ShowRunState(*one);
        EXPECT_TRUE(one->GetFPHeap()) << "the next call in this run";
        one->Execution().VIIsReservedClear();
        ShowRunState(*one);
        EXPECT_FALSE(one->GetFPHeap()) << "the next run begins with the panel as saved";
    }
    EXPECT_EQ(0, GetResourceManagerService()->Release());
}

TEST_F(PanelUnloadingTest, AMastersPanelStaysAsLongAsAClonesDoes) {
    const std::unique_ptr<VirtualInstrument> clone(vi->Clone(1));
    EXPECT_EQ(0, clone->SetFPHeap(NewObjHeap(kPanelHeap, kExtensionClass, 0)));
    // The VI has no window here, so nothing but the clone's heap can be what refuses.
    EXPECT_FALSE(DisposeHeapIfClosed(*vi));
    EXPECT_EQ(0, clone->SetFPHeap(nullptr));
    EXPECT_TRUE(DisposeHeapIfClosed(*vi));
}

TEST_F(PanelUnloadingTest, AnOpenPanelGoesWithItsWindow) {
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    // Fetched now, since there is no heap to ask for it afterwards.
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    DisposeHeapAndWindows(vi->GetFPHeap());
    EXPECT_FALSE(vi->GetFPHeap());
    Pump();
    EXPECT_FALSE(WIsWindow(window));
    DebugCapture messages;
    EXPECT_FALSE(DisposableHeap(nullptr));
    EXPECT_TRUE(messages.Has(kDWarnInternal, "NULL heap passed to DisposableHeap"));
}

}  // namespace
