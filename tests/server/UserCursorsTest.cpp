/*
 * Checks the cursor and the lock on clicks that a program can put on its panel. While a program's
 * cursor is set, what SetObjCursor asks for has no effect; setting -1 gives the window back to the
 * panel. The first fixture works on an open panel through a reference to its VI. The second has
 * programs of its own, to see that their settings go when they end and appear on the right clone.
 * The tests look at the cursor and flags fields of the window itself.
 */
#include "qxrt/Cursors.h"

#include <algorithm>
#include <atomic>

#include "TempFolder.h"
#include "actions/RunningPanel.h"
#include "context/Contexts.h"
#include "controls/Boolean.h"
#include "execsys/CleanupProcs.h"
#include "mgcore/PathRef.h"
#include "panel/PanelCursors.h"
#include "panel/TextOnPanel.h"
#include "qxrt/ImageFiles.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "windows/Windows.h"

namespace {

class UserCursorsThreadTest : public TextOnPanelTest {};

TEST_F(UserCursorsThreadTest, APanelKeepsTheCursorThatItsProgramHasSet) {
    Open();
    constexpr int32_t kIBeam = 11, kArrow = -1;
    SetObjCursor(kIBeam, window);
    const int32_t text = (*window)->cursor;
    EXPECT_EQ(PanelCursorImage(kIBeam), text);
    EXPECT_GT(text, 0);
    SetObjCursor(-3, window);
    EXPECT_EQ(kArrow, (*window)->cursor);
    for (const int32_t drawn : {56, 57, 70}) EXPECT_GT(PanelCursorImage(drawn), 0) << drawn;
    EXPECT_EQ(0, PanelCursorImage(86));

    uint32_t ref;
    ASSERT_EQ(0, QXObjGetThisVIRef(vi.get(), &ref));
    int32_t wait, previous;
    // Without a reference there is no panel to set it on, which gives 26; a number that is no
    // cursor gives 16.
    EXPECT_EQ(26, UserSetCursor(text, &previous, nullptr));
    EXPECT_EQ(16, UserSetCursor(12345, &previous, &ref));
    ASSERT_EQ(0, CreateSystemCursor(2, &wait, &previous, &ref));
    EXPECT_EQ(kArrow, previous);
    // The panel's wish has no effect while the program's cursor is on. After kArrow the same call
    // works again.
    SetObjCursor(kIBeam, window);
    EXPECT_EQ(wait, (*window)->cursor);
    EXPECT_EQ(0, UserSetCursor(kArrow, &previous, &ref));
    EXPECT_EQ(wait, previous);
    SetObjCursor(kIBeam, window);
    EXPECT_EQ(text, (*window)->cursor);
    EXPECT_EQ(1, CreateSystemCursor(6, &wait, &previous, &ref));

    constexpr int32_t kBusy = 34;
    EXPECT_EQ(0, UserSetCursor(kBusy, &previous, &ref)) << "the panels' own cursors go by their numbers";
    // The window shows the image that belongs to 34, but previous later gives back 34 itself, so a
    // program can restore what it had set.
    EXPECT_EQ(PanelCursorImage(kBusy), (*window)->cursor);
    EXPECT_EQ(0, UserSetCursor(kArrow, &previous, &ref));
    EXPECT_EQ(kBusy, previous);
    SetObjCursor(kIBeam, window);
    EXPECT_EQ(0, UserSetCursor(3, &previous, &ref));
    EXPECT_EQ(kArrow, (*window)->cursor) << "the panels have no such cursor";
}

TEST_F(UserCursorsThreadTest, CursorsOfFilesAreSharedAndPinTheirHotSpot) {
    Open();
    const TempFolder folder;
    // 4 by 4 pixels of 4 bytes each, so the hot spot below lies outside the picture on both axes.
    uint8_t pixels[4 * 4 * 4];
    std::fill(std::begin(pixels), std::end(pixels), uint8_t{0xFF});
    const AutoPath path(PathRef(folder / "cursor.png", PathRefFormatUnix()));
    ASSERT_EQ(0, QXImageDataToPNG(path, -1, 4, 4, 32, pixels, nullptr, 0));
    int32_t first, second;
    constexpr uint32_t kFarAway = 0xFFFD0028;  // column 40, row -3
    ASSERT_EQ(0, CreatePremadeFileCursor(path, 0, kFarAway, &first));
    ASSERT_EQ(0, CreatePremadeFileCursor(path, 0, kFarAway, &second));
    // With the same file and arguments the second call returns the first cursor and counts one
    // more use. It takes two releases before the image is gone.
    EXPECT_EQ(first, second);
    EXPECT_EQ(0, ReleaseCursor(first));
    EXPECT_TRUE(IIsImageInUse(first));
    EXPECT_EQ(0, ReleaseCursor(first));
    EXPECT_FALSE(IIsImageInUse(first));
    EXPECT_EQ(1, CreatePremadeFileCursor(nullptr, 0, 0, &first));
}

TEST_F(UserCursorsThreadTest, NoClickReachesAPanelThatIsClosedToThem) {
    auto* const button = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {0, 0, 20, 20});
    AddPart<Cosmetic>(button, kCosmeticClass, kButtonPart, {0, 0, 20, 20});
    Open();
    uint32_t ref;
    ASSERT_EQ(0, QXObjGetThisVIRef(vi.get(), &ref));
    const auto* const value = static_cast<const uint8_t*>(button->owner->DataPtr(button, 0));
    // The closed case comes first, while the button is still false: with 1 the click leaves it at
    // 0, and with 0 the click turns it to 1. In the other order the button would already be 1 when
    // the closed case expects 0.
    for (const uint8_t disable : {1, 0}) {
        EXPECT_EQ(0, DisableCursorClick(&disable, &ref));
        ClickAt(10, 10);
        EXPECT_EQ(!disable, *value);
    }
}

class CursorsOfProgramsThreadTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        ASSERT_EQ(0, InitCleanupProcManager());
    }
    void TearDown() override {
        // The program goes first, while the cleanup manager and the panel fixture are still there.
        program.reset();
        DisposeCleanupProcManager();
        PanelProgramsTest::TearDown();
    }
};

TEST_F(CursorsOfProgramsThreadTest, GoWithTheProgram) {
    // Static because a diagram is a plain function and can't capture; atomic because the program
    // may run on another thread than the test.
    static std::atomic<MgErr> set;
    static std::atomic<bool> hasCursor, takesBack;
    set = -1;
    hasCursor = true;
    takesBack = false;
    const auto setsWaitCursor = [](DSHeader* header, QE*, int64_t) -> int64_t {
        constexpr int32_t kWait = 2;
        uint32_t ref = 0;
        int32_t cursor, previous;
        const uint8_t disable = 1, enable = 0;
        MgErr err = QXObjGetThisVIRef(header->vi, &ref);
        if (!err && hasCursor) err = CreateSystemCursor(kWait, &cursor, &previous, &ref);
        set = err ? err : DisableCursorClick(&disable, &ref);
        if (takesBack) {
            // The program takes back the cursor, or without one the lock on clicks. After that
            // nothing is left to undo at its end, so the flag that the next line sets must outlast
            // the run.
            set = hasCursor ? UserSetCursor(-1, &previous, &ref) : DisableCursorClick(&enable, &ref);
            (*HeapGetWindow(header->vi->GetFPHeap()))->flags |= kClicksDisabled;  // as another program does
        }
        return kEndOfDiagram;
    };
    program = std::make_unique<LoadedVI>(setsWaitCursor, std::vector<Terminal>{});
    program->Init();
    MakeFullPanel(program->vi);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    ASSERT_EQ(0, program->vi.Execution().Go());
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(0, set);
    const WindHandle window = HeapGetWindow(program->vi.GetFPHeap());
    // The first run took nothing back itself, so its end has to clear both flags and put the
    // cursor back to -1.
    EXPECT_FALSE((*window)->flags & (kProgramCursor | kClicksDisabled));
    EXPECT_EQ(-1, (*window)->cursor);
    takesBack = true;
    for (const bool with : {true, false}) {
        hasCursor = with;
        ASSERT_EQ(0, program->vi.Execution().Go());
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
        EXPECT_TRUE((*window)->flags & kClicksDisabled) << "another program has closed it meanwhile: " << with;
    }
}

TEST_F(CursorsOfProgramsThreadTest, ShowOnTheCloneThatTheReferenceIsTo) {
    const TestContext context;
    program = std::make_unique<LoadedVI>(nullptr, std::vector<Terminal>{}, std::vector<LoadedVI*>{}, viCallsRunInClones,
                                         "Clones.vi", context);
    program->Init();
    MakeFullPanel(program->vi);
    OpenRequest request;
    request.open = kOpenForCalls;
    ASSERT_EQ(0, OpenVIRefCore(program->vi, request));
    // The reference leads to a clone with a window of its own, and the cursor must appear there.
    const uint32_t ref = request.ref->refnum;
    VirtualInstrument* const clone = request.ref->TargetVI();
    ASSERT_TRUE(OpenFrontPanel(clone, true));
    const WindHandle window = HeapGetWindow(clone->GetFPHeap());
    constexpr int32_t kWait = 2;
    int32_t cursor, previous;
    ASSERT_EQ(0, CreateSystemCursor(kWait, &cursor, &previous, &ref));
    EXPECT_EQ(cursor, (*window)->cursor);
    EXPECT_EQ(0, VIRefRelease(ref));
    // The held reference and the program must go before context, which is a local. The fixture
    // would keep program until TearDown, after context has gone.
    request.ref = {};
    program.reset();
}

}  // namespace
