// Programs that run already when their panels come into memory.
#include <atomic>
#include <optional>

#include "events/Above.h"
#include "execsys/CleanupProcs.h"
#include "heapobjs/Invalidation.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "panel/EventPanel.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOfVI.h"
#include "panel/WindowDrawing.h"
#include "saveload/SavedVI.h"
#include "vi/FPDCODataInterface.h"

namespace {

// Puts the size in front of the stream, packs it and loads it from a file that ends with this
// function. A failed ASSERT leaves just this function, so callers wrap it in
// ASSERT_NO_FATAL_FAILURE.
void LoadFromFile(VirtualInstrument& vi, const std::string& panel) {
    OpenResFile resources;
    ASSERT_EQ(0, resources.Add("FPHb", 7, Packed(HeapStream::Number(int32_t(panel.size())) + panel)));
    ASSERT_EQ(0, resources.Add("DTHP", 7, std::string(6, '\0')));
    RFReader file(resources.operator->());
    vi.Settings().savedVersion = 0x22308000;
    ASSERT_EQ(0, LoadPanelHeap(vi, file, 7));
}
// True if an event structure was there to get the event. The VI must have its panel in memory.
bool Raise(const VirtualInstrument& vi) {
    return RaiseEvent<PlainEventD>(EventsOfPanel(vi.GetFPHeap()), kMouseEnterEvent);
}

using LoadedPanelEventsThreadTest = PanelProgramsTest;

TEST_F(LoadedPanelEventsThreadTest, AProgramHearsItsPanelWheneverThatIsThere) {
    program = std::make_unique<LoadedVI>([](DSHeader*, QE*, int64_t state) { return -state; },
                                         std::vector<Terminal>{{GetInt32TDR(), false}});
    program->Init();
    VirtualInstrument& vi = program->vi;
    SetPanelTypes(vi, {GetInt32TDR()});
    ASSERT_EQ(0, vi.FPData().Init(vi));
    // The program starts before there is a panel, so its event structure has to find the panel
    // when it is loaded later.
    ASSERT_EQ(0, vi.Execution().Go());
    constexpr uint32_t kNumber = 11;  // its UID
    // The first number is what the structure returns for that case. A mouse entering the control
    // gives 2, one entering the panel gives 3.
    const std::vector<KnownCase> cases = {{1, 0, kKeyDownEvent, kOfVI, 0},
                                          {2, 0, kMouseEnterEvent, kOfControl, kNumber},
                                          {3, 0, kMouseEnterEvent, kOfVI, 0},
                                          {4, 0, kPanelCloseEvent, kOfVI, 0}};
    EventStructure events(program->Get(), cases);
    // The second round shows that a panel loaded again is heard like the first. It breaks off
    // before closing, because the clone below needs this panel in memory.
    for (int i = 0; i < 2; i++) {
        ASSERT_NO_FATAL_FAILURE(LoadFromFile(vi, StreamOfPanel(1)));
        ObjectHeap* const panel = vi.GetFPHeap();
        EXPECT_EQ(4u, EventRegistrationsOfPanel(panel).size()) << "viewers are told, too";
        EXPECT_FALSE(HasDynamicRegistrations(panel)) << "the panel may leave memory, and come back";
        ASSERT_TRUE(OpenFrontPanel(&vi, true));
        WindowsFixture::Pump();
        // A negative result means that nothing is waiting. Events from opening the window have to
        // go first, or the key would not be the next one.
        while (events.HandleNext() >= 0) {
        }  // the mouse may be there
        WEvent key = {};
        key.what = weKey;
        key.window = HeapGetWindow(panel);
        key.input.character = 'a';
        key.input.virtualKey = 27;
        WSendEvent(&key);
        EXPECT_EQ(1, events.TakeAndFinish());
        EXPECT_TRUE(RaiseControlNotifyEvent(panel, HeapUIDToObj(panel, kNumber), kMouseEnterEvent));
        // Take leaves the event unfinished, so its data can be read until Done.
        ASSERT_EQ(2, events.Take());
        EXPECT_EQ(RefOfPanelObject(&vi, kNumber), events.Event<PlainEventD>().ref);
        events.Done();
        if (i) break;
        // The event is raised while the panel exists but handled after it has gone: case 4 must
        // come out of the queue all the same.
        EXPECT_TRUE(RaiseEvent<FPClosingD>(EventsOfPanel(panel), kPanelCloseEvent));
        ClosePanel(panel);
        EXPECT_EQ(0, vi.SetFPHeap(nullptr));
        EXPECT_EQ(4, events.HandleNext()) << "the program was busy meanwhile";
        EXPECT_TRUE(EventRegistrationsOfPanel(panel).empty());
    }

    // A clone has a panel of its own.
    const std::unique_ptr<VirtualInstrument> clone(vi.Clone(1));
    const Program ofClone({nullptr});
    ofClone->vi = clone.get();
    {
        // The block ends this structure before the last Raise on the clone, which then finds no
        // listener.
        EventStructure others(ofClone.Get(), cases);
        DeferPanelDrawing(vi.GetFPHeap(), true);
        ASSERT_EQ(0, LoadPanelHeap(*clone));
        EXPECT_FALSE(PanelDrawingSuspended(clone->GetFPHeap())) << "its own program hasn't asked for that";
        const int32_t right = HeapExtension(clone->GetFPHeap())->origin.h - HeapExtension(vi.GetFPHeap())->origin.h;
        EXPECT_EQ(60, right) << "the panels don't cover each other";
        EXPECT_TRUE(Raise(*clone));
        // Both structures have the same cases, but each hears its own VI: the other one gets -43,
        // for nothing there.
        EXPECT_EQ(-43, events.HandleNext());
        EXPECT_EQ(3, others.HandleNext());
        EXPECT_TRUE(Raise(vi));
        EXPECT_EQ(-43, others.HandleNext());
        EXPECT_EQ(3, events.HandleNext());
    }
    EXPECT_FALSE(Raise(*clone));
    vi.Execution().Abort();
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return vi.GetExecState() == kVIIsIdle; }));
}

// Its event structure starts and stops all the time.
struct Listener {
    std::unique_ptr<LoadedVI> program;
    std::optional<EventStructure> events;
    std::atomic<uint32_t> phase{0};  // odd while the event structure waits
    std::atomic<int32_t> heard{0};
    // Touched by Listen alone, so it needs no atomic. It isn't reset by an abort, so the first
    // structure of a new run may end before 20 turns.
    int32_t turns = 0;
};
// Listen gets no pointer to its Listener and searches here by VI. The search looks into program of
// the listeners it passes, so all programs must exist before one starts, and none may go before
// all have stopped.
Listener* gListeners;
constexpr int kListeners = 4;
int64_t Listen(DSHeader* program, QE*, int64_t state) {
    Listener& its = *std::find_if(gListeners, gListeners + kListeners,
                                  [&](const Listener& one) { return &one.program->vi == program->vi; });
    if (!its.events) {
        its.events.emplace(program, std::vector<KnownCase>{{3, 0, kMouseEnterEvent, kOfVI, 0}});
        // Counted up after the structure is there, and below before it goes. An odd phase
        // therefore promises a waiting structure.
        its.phase++;
    }
    its.heard += its.events->HandleNext() == 3;
    // On turn 20 the structure ends; turn 21 makes a new one and the phase is odd again.
    if (++its.turns % 20 == 0) {
        its.phase++;
        its.events.reset();
    }
    return -state;
}

TEST_F(LoadedPanelEventsThreadTest, PanelsComeAndGoWhileProgramsStartEndAndAreAborted) {
    ASSERT_EQ(0, InitCleanupProcManager());
    Listener listeners[kListeners];
    gListeners = listeners;
    for (Listener& one : listeners) {
        one.program = std::make_unique<LoadedVI>(Listen);
        one.program->Init();
    }
    for (Listener& one : listeners) ASSERT_EQ(0, one.program->vi.Execution().Go());
    const std::string panel = HeapStream().Object(kRootObjectTag, 201, 1).Int(172, 2).Close(kRootObjectTag).Bytes();
    const auto abort = [](Listener& one) {
        VirtualInstrument& vi = one.program->vi;
        vi.Execution().Abort();
        // Once the program is idle, its thread no longer uses the Listener, and the test may
        // change events and phase.
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return vi.GetExecState() == kVIIsIdle; }));
        EXPECT_TRUE(!vi.GetFPHeap() || !Raise(vi)) << "nobody waits any more";
        if (one.events) one.events->queue = 0;  // which has ended with the program
        one.events.reset();
        // An abort can leave the phase odd. Counting on from there would make it even while the
        // next structure waits.
        one.phase = 0;
    };
    int32_t sure = 0;
    const auto isEnough = [&] {
        return sure > 50 &&
               std::all_of(listeners, listeners + kListeners, [](const Listener& one) { return one.heard > 0; });
    };
    // Runs 1000 rounds at least, and up to 100000 on a machine where the threads seldom meet. A
    // listener's panel is loaded in one of its rounds and removed in the next.
    for (int round = 0; round < 1000 || (!isEnough() && round < 100000); round++) {
        Listener& one = listeners[round % kListeners];
        VirtualInstrument& vi = one.program->vi;
        if (vi.GetFPHeap())
            vi.SetFPHeap(nullptr);
        else
            ASSERT_NO_FATAL_FAILURE(LoadFromFile(vi, panel));
        if (vi.GetFPHeap()) {
            const uint32_t before = one.phase;
            const bool isHeard = Raise(vi);
            // The same odd phase before and after means that the structure waited throughout, so
            // the event must have been heard. In other rounds either answer is right.
            if (before % 2 && before == one.phase) {
                EXPECT_TRUE(isHeard) << round;
                sure++;
            }
        }
        // Aborts in rounds 0, 97, 194 and 291, which belong to listeners 0, 1, 2 and 3: as 97 and
        // 4 share no divisor, each gets its turn.
        if (round % 97) continue;
        ASSERT_NO_FATAL_FAILURE(abort(one));
        ASSERT_EQ(0, vi.Execution().Go());
    }
    // Without this the test could pass although hardly any round had checked something.
    EXPECT_TRUE(isEnough());
    for (Listener& one : listeners) ASSERT_NO_FATAL_FAILURE(abort(one));
    for (Listener& one : listeners) one.program.reset();
    DisposeCleanupProcManager();
}

}  // namespace
