/*
 * Checks that a panel may be unloaded by a program that is called for one of its own events: a new
 * size, the mouse, a moved bar or a written value. UnloadAt() registers a callback VI whose
 * diagram is UnloadPanel; that counts the call, runs a hook if there is one, and disposes of the
 * panel of gUnloads. Tests then compare the number of calls and look whether the heap has gone.
 * The diagram is a plain function, so it shares its state with the tests through globals that
 * SetUp and TearDown set and clear.
 */
#include <functional>

#include "events/Above.h"
#include "events/DynamicEvents.h"
#include "events/UserEvents.h"
#include "heapobjs/Above.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCall.h"
#include "panel/EventPanel.h"
#include "panel/PanelUnloading.h"
#include "panes/PaneSizing.h"
#include "panes/Splitter.h"
#include "server/Application.h"

namespace {

// A VI that is called for each new size of a pane, and unloads the panel.
VirtualInstrument* gUnloads;
int32_t gCalls;
std::function<void()> gInCall;
int64_t UnloadPanel(DSHeader*, QE*, int64_t) {
    gCalls++;
    if (gInCall) gInCall();
    // Captures nothing, because it is also posted as a plain function. It looks at gUnloads only
    // when it runs: by then the test may have cleared it, or an earlier call may have taken the
    // heap.
    const auto unload = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        if (gUnloads && gUnloads->GetFPHeap()) DisposeHeapAndWindows(gUnloads->GetFPHeap());
    };
    // The heap and its windows are disposed of on the UI thread. If the call is already there,
    // this happens at once, beneath the code that raised the event, which is the case that the
    // tests are after.
    if (IsUIThreadContext())
        unload(0, 0, 0, 0);
    else
        PostUserProcEvent(unload, 0, 0, 0, 0);
    return kEndOfDiagram;
}

class PaneEventsThreadTest : public EventPanelTest {
protected:
    void SetUp() override {
        EventPanelTest::SetUp();
        ASSERT_EQ(0, GetEventService()->Acquire());
        pane = static_cast<SuperCluster*>(HeapExtension(Panel())->root)->GetPane();
        AddPart<Cosmetic>(pane, kCosmeticClass, kContentPart, pane->bounds);
        const Rect& all = pane->bounds;
        // Both bars lie just outside the content, 16 wide at its right and 16 high below it, and
        // are hidden.
        Rect upright = all, level = all;
        upright.left = all.right;
        upright.right = int16_t(all.right + 16);
        level.top = all.bottom;
        level.bottom = int16_t(all.bottom + 16);
        AddPart<Cosmetic>(pane, kCosmeticClass, kVerticalBarPart, upright)->objFlags |= kObjHidden;
        AddPart<Cosmetic>(pane, kCosmeticClass, kHorizontalBarPart, level)->objFlags |= kObjHidden;
        const TDImpPtr nothing = GetVoidTDR();
        const TDImpPtr common = (MakeClusterTD() << GetUInt32TDR() << GetUInt32TDR() << GetUInt32TDR()).Canonical();
        callback = std::make_unique<LoadedVI>(UnloadPanel, std::vector<Terminal>{{GetBooleanTDR(), true},
                                                                                 {nothing, true},
                                                                                 {nothing, true},
                                                                                 {nothing, true},
                                                                                 {nothing, false},
                                                                                 {nothing, false},
                                                                                 {GetUInt32TDR(), false},
                                                                                 {common, false}});
        callback->Init();
        gUnloads = &program->vi;
        gCalls = 0;
    }
    // Has the callback called for one type of event of one object, which is named by a reference
    // made from its uid. The registration stays until TearDown, so a test that uses this twice
    // would lose the first number.
    void UnloadAt(uint32_t type, const BasicObject* of) {
        DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
        DynEventEntry& entry = (*record)->entries[0];
        entry.type = type;
        entry.flags = kOfControl;
        entry.parameterType = -1;
        entry.callback = RefOfPanelObject(&callback->vi, 0);
        entry.value = reinterpret_cast<void*>(uintptr_t{RefOfPanelObject(&program->vi, of->uid)});
        ASSERT_EQ(0, DynEventRegister(Header(), registration, record, 1, 0));
    }
    // The globals go first, so that a late call neither unloads anything nor runs a hook that
    // refers to the test. Then the registration is freed and the loop pumped, and only after that
    // may the callback VI be destroyed.
    void TearDown() override {
        gUnloads = nullptr;
        gInCall = nullptr;
        DynEventFreeRegInfo(nullptr, 1, &registration, 0, 0, 0);
        WindowsFixture::Pump();
        callback.reset();
        EXPECT_EQ(0, GetEventService()->Release());
        EventPanelTest::TearDown();
    }
    // Writes the value as a program does that wants others to hear of it.
    MgErr SignalValue(int32_t times, VectorRequest* request) {
        uint32_t refnum = 0;
        EXPECT_EQ(0, GetObjRefnum(boolean, 0, -1, 0, nullptr, &refnum));
        uint8_t on = 0;
        PropEntry entries[2];
        // Both entries write the same property from the same byte, and count says how many of them
        // are used, so times may be 1 or 2. They live only as long as this call; afterwards
        // callers read just errorIndex.
        for (PropEntry& entry : entries) {
            entry.flags = PropEntry::kHasOwnFlags;
            entry.descFlags = kPropStateFlags;
            entry.id = 0x6332024;
            entry.type = GetBooleanTDR();
            entry.data = &on;
        }
        request->entries = entries;
        request->count = times;
        ThisApp application(0);
        return application.ObjAttrVector(*ResolveQXObjRef(refnum), *request);
    }
    Pane* pane = nullptr;
    std::unique_ptr<LoadedVI> callback;
    uint32_t registration = 0;
};

TEST_F(PaneEventsThreadTest, APanelMayGoWhenItIsResized) {
    UnloadAt(kPaneSizeEvent, pane);
    const Rect r = {0, 0, 150, 260};
    {
        const PanelStateScope moved(gBarIsMoving, true);  // by a program, which moves the bar beside it
        HeapExtension(Panel())->root->Size(&r, 0);
    }
    // The event was raised inside Size(), but the VI is called only from the loop. Otherwise the
    // panel would vanish beneath its own layout.
    EXPECT_EQ(0, gCalls) << "not while it is being laid out";
    WindowsFixture::Pump();
    EXPECT_EQ(1, gCalls);
    EXPECT_FALSE(program->vi.GetFPHeap());
    EndProgram();
}

TEST_F(PaneEventsThreadTest, APanelMayGoWhenTheMouseEntersIt) {
    UnloadAt(kMouseEnterEvent, pane);
    MoveTo({15, 25});
    WindowsFixture::Pump();
    EXPECT_EQ(1, gCalls);
    EXPECT_FALSE(program->vi.GetFPHeap());
    EndProgram();
}

TEST_F(PaneEventsThreadTest, ProgramsHearOfThePanesWhoseBarTheyMove) {
    // Splits the panel by hand: the bar takes 4 from the middle on, the pane keeps what is left of
    // it, and a second pane gets the rest. Both panes have to be owned by the bar and linked to
    // it.
    auto* const root = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const bar = static_cast<Splitter*>(NewObject(Panel(), 0, kSplitterClass));
    auto* const second = static_cast<Pane*>(NewObject(Panel(), 0, kPaneClass));
    const Rect all = pane->bounds;
    const auto middle = int16_t(all.right / 2);
    AddPart<Cosmetic>(bar, kCosmeticClass, 102, {all.top, middle, all.bottom, int16_t(middle + 4)});
    bar->splitterFlags = Splitter::kIsVertical;
    bar->bounds = all;
    bar->owner = root;
    root->paneHierarchy = bar;
    bar->topOrLeft = pane;
    bar->botOrRight = second;
    pane->owner = second->owner = bar;
    const Rect left = {all.top, all.left, all.bottom, middle};
    pane->Size(&left, 0);
    second->bounds = {all.top, int16_t(middle + 4), all.bottom, all.right};

    UnloadAt(kPaneSizeEvent, pane);
    // The bar goes 10 to the right, so the pane at its left ends at middle + 10. Only that pane is
    // registered, hence the single call.
    EXPECT_EQ(0u, MoveSplitter(bar, 10) & kReplyFailed);
    EXPECT_EQ(middle + 10, pane->bounds.right);
    WindowsFixture::Pump();
    EXPECT_EQ(1, gCalls);
    EndProgram();
}

TEST_F(PaneEventsThreadTest, APanelMayGoWhenAProgramWritesAValue) {
    UnloadAt(kValueChangeEvent, boolean);
    VectorRequest request;
    // The VI is called within the first write and takes the panel away, so the second entry finds
    // nothing to write to: one call, and an error at entry 2.
    EXPECT_NE(0, SignalValue(2, &request));
    EXPECT_EQ(1, gCalls);
    EXPECT_EQ(2, request.errorIndex) << "there is no panel any more";
    EndProgram();
}

// It would wait for its own end.
TEST_F(PaneEventsThreadTest, AVIThatIsCalledForAValueMayWriteItAgain) {
    // Nothing is to be unloaded here, as the panel is needed for the next write.
    gUnloads = nullptr;
    UnloadAt(kValueChangeEvent, boolean);
    gInCall = [this] {
        EXPECT_TRUE(IsUIThreadContext());
        VectorRequest request;
        EXPECT_EQ(0, SignalValue(1, &request));
    };
    VectorRequest request;
    for (int32_t i = 1; i < 3; i++) {
        EXPECT_EQ(0, SignalValue(1, &request));
        // The write from within the call succeeds without calling the VI again, so each round adds
        // one. The second round shows that the VI is called again once its first call is over.
        EXPECT_EQ(i, gCalls);
    }
    EndProgram();
}

}  // namespace
