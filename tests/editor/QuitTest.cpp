/*
 * Exercises how an application comes to its end: a quit request is posted, the main loop runs, and
 * whoever registered for the close question or the close event can hold the end up. The fixture
 * owns one event queue that stands for a user's program. A test registers that queue, posts a
 * request, and then alternates between running the loop and answering what lies at the front of
 * the queue. Whether the loop ended with the application or merely ran out of work is told by its
 * return value.
 */
#include "editor/Quit.h"

#include "actions/RunningPanel.h"
#include "context/AppState.h"
#include "context/Contexts.h"
#include "controls/String.h"
#include "editor/AppEvents.h"
#include "events/EventRecords.h"
#include "mgcore/StringUtils.h"
#include "panel/KeyFocus.h"
#include "panel/TextOnPanel.h"
#include "qxrt/Main.h"
#include "qxrt/Occurrences.h"
#include "vi/Above.h"
#include "vi/VISet.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

// Programs that handle the end of the application, as far as its events go.
class QuitThreadTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        PanelProgramsTest::SetUp();
        // The application's events are installed before the queue is made, and TearDown goes the
        // other way round.
        InstallAppEvents();
        EXPECT_EQ(0, AllocEventQueue(0, &m_queue));
    }
    void TearDown() override {
        DestroyEventQueue(m_queue);
        RemoveAppEvents();
        // The quit state lives outside the fixture, so a test that really quits would leave it set
        // for the next one.
        SetAppQuitState(0);
        PanelProgramsTest::TearDown();
    }
    void Register(uint32_t type) {
        const EventRegistration one{m_queue, InterfaceEvent(EventSource{}, type), true};
        EXPECT_EQ(0, ChangeEventRegistrations({&one, 1}));
    }
    EventQueue& Queue() { return *FindEventQueue(m_queue); }
    // Looks without taking the event, so it can be called repeatedly. An empty queue gives 0.
    uint32_t Front() {
        const EventD* const event = Queue().Look(false).data;
        return event ? event->type : 0;
    }
    // Look(true) takes the front event, and Done finishes it. Front() is evaluated before Done
    // runs, so it still sees the event that is being answered.
    void Answer(bool discard) {
        Queue().Look(true);
        Queue().Done(discard, discard || Front() == kAppInstanceCloseQuestion);
    }
    // The loop ends when the application does, or at the end of what was posted before.
    static bool Quits() {
        // The marker comes after 300 ms, which gives earlier events their turn. If the application
        // ends first, RunMainLoop returns something other than 77 and the answer is true.
        PostUserProcAfterDelay(
            300, [](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(77); }, 0);
        return RunMainLoop() != 77;
    }
    uint32_t m_queue = 0;
};

TEST_F(QuitThreadTest, ProgramsMayRefuse) {
    Register(kAppInstanceCloseQuestion);
    uint32_t refused = 0;
    const MagicCookie other = AllocOccur();
    // A 1 installs the notification and a 0 removes it, so removing it a second time is answered
    // with 42. It must be gone before the request below, because an installed one would be told in
    // place of the quit.
    EXPECT_EQ(0, InstallQuitNotification(other, 1, &refused));
    EXPECT_EQ(0, InstallQuitNotification(other, 0, nullptr));
    EXPECT_EQ(42, InstallQuitNotification(other, 0, nullptr));
    // The handler is a plain function without captures, so its counter is static and has to be
    // cleared for a repeated run.
    static int32_t told;
    told = 0;
    const MagicCookie handler = AllocOccurHdlr(
        refused, [](void*) { told++; }, nullptr);
    OnOccurrence(handler, 1);

    PostQuitRequest();
    EXPECT_FALSE(Quits());
    ASSERT_EQ(uint32_t{kAppInstanceCloseQuestion}, Front());
    Answer(true);
    // The discarded question takes effect only when the loop runs again: then the occurrence in
    // refused is set, told becomes 1 and the quit state is back at 0.
    EXPECT_FALSE(Quits());
    EXPECT_EQ(1, told);
    EXPECT_EQ(0u, GetAppQuitState());

    PostQuitRequest();
    EXPECT_FALSE(Quits());
    Answer(false);
    EXPECT_TRUE(Quits()) << "now they agree";
    DeallocOccurHdlr(handler);
    DeallocOccur(other);
}

TEST_F(QuitThreadTest, ExternalCodePostsEventsWithANumber) {
    const Rect place = {10, 10, 60, 60};
    static WEvent seen;
    const WindowProc note = [](WEvent* event, uint64_t, Wind_t*) {
        if (event->what == weUserNoPort) seen = *event;
        return 0;
    };
    const WindHandle window = WCreate(0, nullptr, note, &place, 0, 0, 0);
    EXPECT_EQ(1, PostUserEvent(window, 21, 1, 2, 3, 4, 5, 0, 99, -1, 6, 7, 8)) << "there is no such loop";
    // The 21 arrives in data[0]. The values 1 to 5 and 6 to 8 stand on both sides of the loop's
    // arguments, yet arrive side by side in data[1] to data[8].
    EXPECT_EQ(0, PostUserEvent(window, 21, 1, 2, 3, 4, 5, 0, 0, 1, 6, 7, 8));
    EXPECT_FALSE(Quits());
    EXPECT_EQ(21u, seen.data[0]);
    for (uint64_t i = 1; i <= 8; i++) EXPECT_EQ(i, seen.data[i]);
    WDestroy(window);
}

// All of them, and for as long as it takes.
TEST_F(QuitThreadTest, ProgramsThatAreToldComeToAnEndFirst) {
    Register(kAppInstanceCloseEvent);
    uint32_t other = 0;
    EXPECT_EQ(0, AllocEventQueue(0, &other));
    const EventRegistration one{other, InterfaceEvent(EventSource{}, kAppInstanceCloseEvent), true, 12345};
    EXPECT_EQ(0, ChangeEventRegistrations({&one, 1}));
    const auto takesDocuments = [] {
        return XProperty(DefaultRootWindow(gDisplay), XInternAtom(gDisplay, "_QXRT_TOP_LEV", 0)).count > 0;
    };
    // The property on the root window shows other processes that this engine accepts documents. It
    // has to vanish as soon as the quit begins, although two programs are still busy.
    EXPECT_TRUE(takesDocuments());
    PostQuitRequest();
    EXPECT_FALSE(Quits());
    EXPECT_FALSE(takesDocuments()) << "they would go with this engine";
    for (EventQueue* const queue : {&Queue(), FindEventQueue(other)}) {
        const EventD* const event = queue->Look(true).data;
        ASSERT_TRUE(event && event->type == kAppInstanceCloseEvent);
        // Asked while the event is taken but not done. In the second round the first queue has
        // already finished, so this shows that one remaining program is enough to hold the end up.
        EXPECT_FALSE(Quits());
        queue->Done();
    }
    EXPECT_TRUE(Quits());
    DestroyEventQueue(other);
}

// Else the text would be missing in what they save then.
TEST_F(QuitThreadTest, ProgramsHaveWhatWasTypedBeforeTheyAreAsked) {
    constexpr Rect kPlace = {10, 10, 30, 110};
    const TestContext context;
    VirtualInstrument* const vi = NewTestVI("Typed.vi", context);
    auto* const text = AddControl<StdString>(MakeFullPanel(*vi), kStringClass, GetStringTDR(), kPlace);
    AddText(text, kTextPart, kPlace);
    ASSERT_TRUE(OpenFrontPanel(vi, true));
    WindowsFixture::Pump();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    WSetFocus(window);
    SetKeyFocus(vi->GetFPHeap(), text, 0, nullptr);
    SendKey(window, XK_a);
    WindowsFixture::Pump();
    const auto value = [&] { return LStrHandleToStdString(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0))); };
    // The typed letter is still in the text being edited and not yet in the control's data. The
    // quit request has to move it there before the question is posted.
    EXPECT_EQ("", value());

    Register(kAppInstanceCloseQuestion);
    PostQuitRequest();
    EXPECT_FALSE(Quits());
    EXPECT_EQ(uint32_t{kAppInstanceCloseQuestion}, Front());
    EXPECT_EQ("a", value());
    Answer(true);
    EXPECT_FALSE(Quits());
}

TEST_F(QuitThreadTest, WhoIsToldInsteadKeepsTheApplication) {
    const MagicCookie occurrence = AllocOccur();
    EXPECT_EQ(0, InstallQuitNotification(occurrence, 1, nullptr));
    // With a notification installed the request goes to its occurrence and the application stays.
    // Once it is removed and no queue is registered, the same request ends the loop.
    PostQuitRequest();
    EXPECT_FALSE(Quits());
    EXPECT_EQ(0, InstallQuitNotification(occurrence, 0, nullptr));
    PostQuitRequest();
    EXPECT_TRUE(Quits());
    DeallocOccur(occurrence);
}

TEST_F(QuitThreadTest, ARequestWaitsForTheEndOfADialog) {
    PostQuitRequest();
    const auto dialog = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        PostQuitRequest();
        // Five turns of a nested loop give the request its chance to be handled too early. The
        // state must stay 0 until this procedure returns, and the outer loop then ends.
        for (int i = 0; i < 5; i++) WMainLoop(0, 1);
        EXPECT_EQ(0u, GetAppQuitState());
    };
    FlushQueuedEvents([](const WEvent&, uint64_t) { return true; }, 0);
    PostUserProcEvent(dialog, 0, 0, 0, 0);
    EXPECT_TRUE(Quits());
}

// A program has let go of a panel that helps with others.
TEST_F(QuitThreadTest, HelpersCloseWithTheLastOtherPanel) {
    const TestContext context;
    VirtualInstrument* const vis[] = {NewTestVI("Main.vi", context), NewTestVI("Helper.vi", context)};
    for (VirtualInstrument* const vi : vis) {
        MakeFullPanel(*vi);
        SetPurgeability(*vi, false);
        ASSERT_EQ(0, TestSetInsert(*vi));
        ASSERT_TRUE(OpenFrontPanel(vi, true));
    }
    LetPanelGoWithOthers(*vis[1]);
    EXPECT_FALSE(Quits());
    EXPECT_TRUE(IsPanelOpen(*vis[1]));
    ClosePanel(vis[0]->GetFPHeap());
    // The helper isn't closed by ClosePanel itself but is checked after the loop has run. The
    // application goes on although no panel is left.
    EXPECT_FALSE(Quits());
    EXPECT_FALSE(IsPanelOpen(*vis[1]));
}

}  // namespace
