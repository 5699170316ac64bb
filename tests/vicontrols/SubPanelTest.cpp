/*
 * Tests a control that shows the front panel of one VI inside the panel of another. The fixture
 * builds an outer panel with such a subpanel, opens it in a window and keeps a second VI with one
 * text at hand. Tests put that VI in with Insert, act on it through clicks, keys, menus or program
 * calls, and compare pixels, bounds, key focus and values. Insert joins the two heaps, so that the
 * inner one reports the outer window and takes the size of the subpanel; Remove gives it back its
 * own bounds and no window. Drawing and posted events wait for the event loop, hence the Pump
 * before pixels are read.
 */
#include "heapobjs/Above.h"
#include "vicontrols/SubPanel.h"

#include <atomic>

#include "AppTexts.h"
#include "QXManager/Images.h"
#include "TempFolder.h"
#include "actions/MouseDispatch.h"
#include "controls/Boolean.h"
#include "controls/IOName.h"
#include "controls/Numeric.h"
#include "controls/Refnum.h"
#include "controls/Slide.h"
#include "controls/String.h"
#include "controls/TabControl.h"
#include "execsys/CleanupProcs.h"
#include "execsys/LoadedVI.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/ObjectTips.h"
#include "panel/PanelCursors.h"
#include "panel/PanelEvents.h"
#include "panel/PanelOpening.h"
#include "panel/TextOnPanel.h"
#include "panel/Toolbar.h"
#include "panel/VIPanelImage.h"
#include "panel/VIPrinting.h"
#include "panel/WindowAreas.h"
#include "panel/WindowPicture.h"
#include "panel/WindowState.h"
#include "panelmenus/MenuDefinitions.h"
#include "panes/Pane.h"
#include "qxrt/Cursors.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "server/MethodCalls.h"
#include "server/References.h"
#include "server/VIMethods.h"
#include "server/VIProperties.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDContainerRefnum.h"
#include "vi/Notifications.h"
#include "vi/VIDisposal.h"
#include "vi/VIState.h"
#include "windows/Input.h"
#include "windows/TipStrips.h"

namespace {

// The base class brings the outer VI with its panel and window, and the helpers that click and
// type there. Points for ClickAt are column first, then row, while Rect and Point begin with the
// row.
class SubPanelThreadTest : public TextOnPanelTest {
protected:
    // The subpanel is added before Open, so the window shows it from the start. If the base set-up
    // fails, this returns at once and other stays null, which TearDown can bear.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        other = MakeOther();
        subPanel = AddSubPanel(panel, {20, 30, 90, 160});
        Open();
    }
    // The outer panel goes first, while the other VI may still be shown in it. So each test that
    // leaves it inserted also ends with the subpanel letting go of a VI that lives on.
    void TearDown() override {
        TextOnPanelTest::TearDown();
        other.reset();
    }
    // With a text at (10, 10) of a panel that begins at (5, 10).
    static std::unique_ptr<VirtualInstrument> MakeOther() {
        // The panel is 50 high and 100 wide, smaller than the inside of the subpanel in both
        // directions, so Insert has to enlarge it. Its corner isn't at (0, 0), which brings out
        // mistakes between panel and window coordinates.
        std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        SuperCluster* const its = MakeFullPanel(*vi, {5, 10, 55, 110});
        const Rect place = {10, 20, 30, 70};
        auto* const text = AddControl<StdString>(its, kStringClass, GetStringTDR(), place);
        AddText(text, kTextPart, place);
        SetPurgeability(*vi, false);  // this test has it
        return vi;
    }
    // The subpanel gets a group of its own as owner, and two parts: a frame over the whole place
    // and a content 3 pixels further in. For {20, 30, 90, 160} the content is {23, 33, 87, 157},
    // thus 64 high and 124 wide; the pixel positions in the tests follow from this.
    static StdSubPanel* AddSubPanel(SuperCluster* panel, Rect place) {
        auto* const group = AddToPane<Grouper>(panel->GetPane(), kGrouperClass, place);
        auto* const made = AddPart<StdSubPanel>(group, kSubPanelClass, 0, place);
        AddPart<Cosmetic>(made, kCosmeticClass, kFramePart, place);
        DInsetRect(&place, 3, 3);
        AddPart<Cosmetic>(made, kCosmeticClass, kContentPart, place);
        return made;
    }
    // Takes the first control in the list of the root, which is the text that MakeOther adds.
    // Controls that a test adds to the same panel have to come after it in that list. The list
    // holds FPDCOs, and the text itself is the ddo of one.
    static StdString* StringOf(const VirtualInstrument& vi) {
        auto* const root = static_cast<SuperCluster*>(HeapExtension(vi.GetFPHeap())->root);
        return static_cast<StdString*>(static_cast<FPDCO*>(root->ddoList->At(0))->ddo);
    }

    // Sends the event straight to the window instead of queueing it, so the command has been
    // carried out on return. The expected 1 tells that somebody has handled it.
    void ChooseCommand(uint32_t command) const {  // in the window's menu
        WEvent event = {};
        event.what = weMenuSelect;
        event.window = window;
        MenuEventOf(event).command = command;
        EXPECT_EQ(1, WSendEvent(&event));
    }
    // Looks at the content part only, not at the frame, and judges by the lowest byte of a pixel:
    // white (0xFF) doesn't count, black does. Even the square colour 0x8000FF counts as light,
    // since its lowest byte is 0xFF.
    int DarkPixels() const {  // in the subpanel
        int dark = 0;
        for (int y = 23; y < 87; y++)
            for (int x = 33; x < 157; x++) dark += (WindowsFixture::PixelAt(window, x, y) & 0xFF) < 0x60;
        return dark;
    }

    std::unique_ptr<VirtualInstrument> other;
    // Belongs to the heap of the panel it was added to, so it mustn't be used once that VI is
    // gone. One test points it at a subpanel in another panel.
    StdSubPanel* subPanel = nullptr;
};

// An aborted program can't allow updates any more.
TEST_F(SubPanelThreadTest, WhatAProgramHoldsBackShowsOnceItEnds) {
    constexpr uint32_t kDefers = 0x6348805, kValue = 0x6332012;
    ASSERT_EQ(0, subPanel->Insert(*other));
    PropRequest defers(GetBooleanTDR()), value(GetStringTDR());
    *static_cast<uint8_t*>(defers.value.data) = true;
    // Updates are held back at the root of the inner panel, and the value is written after that.
    // The write itself succeeds; only its drawing waits, so no dark pixel may appear until
    // ShowRunState is called for the VI.
    defers.Write(HeapExtension(other->GetFPHeap())->root, {kDefers});
    value.value.SetString("new");
    value.Write(StringOf(*other), {kValue});
    EXPECT_EQ(0, value.error);
    WindowsFixture::Pump();
    EXPECT_EQ(0, DarkPixels());
    ShowRunState(*other);
    WindowsFixture::Pump();
    EXPECT_NE(0, DarkPixels());
}

TEST_F(SubPanelThreadTest, ThePanelInItWorksAndKeepsItsPlaceForItsOwnWindow) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    ObjectHeap* const inner = other->GetFPHeap();
    EXPECT_EQ(window, HeapGetWindow(inner));
    // The corner stays at (5, 10) and the size becomes that of the content part: 5 + 64 = 69 and
    // 10 + 124 = 134.
    const Rect fitted = {5, 10, 69, 134};
    EXPECT_EQ(0, std::memcmp(&fitted, &HeapExtension(inner)->pBounds, sizeof fitted));
    EXPECT_EQ(0, DarkPixels());
    Rect seen = {0, 0, 100, 200};  // of the window
    // The rectangle goes in as the whole window and comes back clipped to the subpanel, in the
    // coordinates of the inner panel. So nothing of it can draw beside the content part.
    HeapExtension(inner)->root->CalcCoordSystemClipRect(nullptr, &seen);
    EXPECT_EQ(0, std::memcmp(&fitted, &seen, sizeof fitted)) << seen.top << ' ' << seen.left;

    ClickAt(60, 40);  // its corner is at column 53 and row 33
    Type("ab");
    EXPECT_GT(DarkPixels(), 20);
    EXPECT_EQ(0xFFFFFFu, WindowsFixture::PixelAt(window, 95, 45)) << "the text has the place of its control";
    // Each heap has a focus of its own. The inner one names the text, and the outer one names the
    // subpanel as the object through which the keys go in.
    EXPECT_EQ(StringOf(*other), HeapExtension(inner)->keyFocus);
    EXPECT_EQ(subPanel, HeapExtension(panel->heap)->keyFocus);
    uint32_t ref = 0, focus = 0;
    ASSERT_EQ(0, QXObjGetThisVIRef(vi.get(), &ref));
    // The outer VI is asked, yet the answer is the text of the inner one: the method follows the
    // focus through the subpanel.
    CalledMethod ask(1124, {{GetUInt32TDR(), &focus}});
    const Held<VIRef> asked = ResolveVIRef(ref);
    EXPECT_EQ(0, VIDoMethod(*asked, ask));
    EXPECT_EQ(StringOf(*other), ObjectOfRefnum(focus)) << "where the user types";
    auto* const slide = AddControl<StdSlide>(panel, kSlideClass, GetFloat64TDR(), {90, 10, 99, 60});
    // Sets the focus by hand to a part of a control. The method has to go up from the part to the
    // control that owns it, as a program can do nothing with a reference to the digits.
    HeapExtension(panel->heap)->keyFocus =
        AddPart<StdNumeric>(slide, kNumericClass, kValueDisplayPart, {90, 10, 99, 30});
    EXPECT_EQ(0, VIDoMethod(*asked, ask));
    EXPECT_EQ(slide, ObjectOfRefnum(focus)) << "its digits are no control";
    auto* const device = AddControl<StdRefNum>(panel, kRefNumClass, MakeQXObjRefnumTD().Canonical(), {90, 70, 99, 110});
    HeapExtension(panel->heap)->keyFocus = AddPart<StdTag>(device, kTagClass, kRefnumNamePart, {90, 70, 99, 110});
    EXPECT_EQ(0, VIDoMethod(*asked, ask));
    EXPECT_EQ(device, ObjectOfRefnum(focus)) << "nor is the name in it";
    // Puts the focus back where the click had left it, so that Remove finds the subpanel with the
    // focus and has to clear it.
    HeapExtension(panel->heap)->keyFocus = subPanel;
    subPanel->Remove();
    WindowsFixture::Pump();
    // Remove takes over the text that was still being typed before it lets the panel go; otherwise
    // the user's input would be lost.
    EXPECT_EQ("ab", TextIn(StringOf(*other)));
    EXPECT_EQ(0, DarkPixels());
    EXPECT_EQ(nullptr, HeapExtension(panel->heap)->keyFocus);
    const Rect own = {5, 10, 55, 110};
    // The bounds from before Insert come back, 50 by 100 again, and the heap has no window.
    // Without that the panel would open in its own window with the size of the subpanel.
    EXPECT_EQ(0, std::memcmp(&own, &HeapExtension(inner)->pBounds, sizeof own));
    EXPECT_EQ(nullptr, HeapGetWindow(inner));
    EXPECT_TRUE(OpenFrontPanel(other.get(), true));
    EXPECT_NE(window, HeapGetWindow(inner));
}

// The panel is larger than the subpanel, and than its own window.
TEST_F(SubPanelThreadTest, PicturesAndPagesHaveAllOfAPanelWhereverItShows) {
    auto* const its = static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root);
    // One note lies above and to the left of the panel's corner at (5, 10), the other far beyond
    // its lower right corner. A picture of the visible part alone would miss the second one
    // altogether.
    for (const Rect& place : {Rect{0, 0, 20, 20}, Rect{300, 400, 320, 460}}) {
        auto* const note = AddToPane<Label>(its->GetPane(), kLabelClass, place);
        note->textRec = TNew(&note->bounds, kOneLine, reinterpret_cast<const uint8_t*>("far"), 3,
                             gStandardFonts.application, 0, 0xFFFFFF);
    }
    const TempFolder folder;
    const AutoPath page(PathRef(folder / "page.ps", PathRefFormatUnix()));
    // Returns the raw pixels as a string, so that two pictures can be compared with ==. They are
    // copied out of the handle before the image data and the image are released.
    const auto picture = [&] {
        PanelImageOptions whole;
        whole.isWhole = true;
        int32_t image = 0;
        ImageData data = {};
        EXPECT_EQ(0, GetVIPanelImage(*other, whole, &image));
        EXPECT_EQ(0, IImageToImageData(image, 24, &data));
        const std::string pixels(reinterpret_cast<const char*>(*data.image), DSGetHandleSize(data.image));
        IDisposeImageData(&data);
        IRelease(image);
        return pixels;
    };
    // The picture of the panel while it shows nowhere is the measure for all later ones: neither
    // the subpanel, nor scrolling, nor a window may change a pixel of it.
    const std::string closed = picture();
    const auto isWhole = [&](const char* where) {
        EXPECT_TRUE(picture() == closed) << where;
        EXPECT_EQ(0, PrintPanelToPostScriptFile(other.get(), true, page, false));
        // PostScript writes texts in parentheses, so the note is on the page if "(far)" is in the
        // file.
        EXPECT_NE(std::string::npos, folder.Read("page.ps").find("(far)")) << where;
    };
    isWhole("nowhere");
    ASSERT_EQ(0, subPanel->Insert(*other));
    isWhole("in the subpanel");
    SetPaneOrigin(its->GetPane(), {-100, -50});
    isWhole("scrolled there");
    subPanel->Remove();
    ASSERT_TRUE(OpenFrontPanel(other.get(), true));
    isWhole("in its window");
}

// Programs lay out their controls by it.
TEST_F(SubPanelThreadTest, ItsProgramLearnsWhichPartOfTheWindowItHas) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    uint32_t ref = 0;
    ASSERT_EQ(0, QXObjGetThisVIRef(other.get(), &ref));
    const Held<VIRef> its = ResolveVIRef(ref);
    int16_t sides[4] = {};
    PropEntry bounds;
    bounds.flags = PropEntry::kRead;
    bounds.id = 556;
    // Four 16-bit numbers lie in the cluster without gaps, so the property can be read straight
    // into the array.
    bounds.type = (MakeClusterTD() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR()).Canonical();
    bounds.data = sides;
    // The answer is the content part in the window, as left, top, right, bottom. Scrolling the
    // inner pane must not move it: at both origins it is 33, 23, 157, 87.
    for (const Point& scrolled : {Point{0, 0}, Point{-20, -10}}) {
        SetPaneOrigin(static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root)->GetPane(), scrolled);
        EXPECT_EQ(0, AccessVIProperty(*its, bounds));
        EXPECT_EQ((std::vector<int16_t>{33, 23, 157, 87}), std::vector<int16_t>(sides, std::end(sides)));
    }
}

TEST_F(SubPanelThreadTest, TheToolbarsButtonEntersItsTexts) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    vi->windowFlags = kFrameStatePanel;
    SetVIWindowState(panel->heap, kRefreshLook);
    WindowsFixture::Pump();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(panel->heap, &toolbar, &band));
    // The toolbar pushes the panel down by its height, so the usual row 40 has to be moved by as
    // much to hit the text.
    ClickAt(60, 40 + RectHeight(&toolbar));
    Type("ab");
    WEvent press = {};
    press.what = weMouseUp;
    press.window = window;
    press.input.where = {int16_t(band.top + 10), int16_t(band.left + 15)};
    // The release is queued before the press is handled. The button follows the mouse until it is
    // let go, and finds the release waiting there; without it the call would have nothing to end
    // on.
    PostEventToQueue(press, false);
    press.what = weMouseDown;
    EXPECT_TRUE(ToolbarMouseDown(panel->heap, press));
    EXPECT_EQ("ab", TextIn(StringOf(*other)));
    // The toolbar belongs to the outer panel, but its button ends the typing in the inner one: the
    // text becomes the value and the inner focus is cleared. After that a press at the same place
    // finds no button.
    EXPECT_EQ(nullptr, HeapExtension(other->GetFPHeap())->keyFocus);
    EXPECT_FALSE(ToolbarMouseDown(panel->heap, press)) << "it has gone";
}

TEST_F(SubPanelThreadTest, TheEditMenuWorksOnItsTexts) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    ClickAt(60, 40);
    Type("ab");
    // Selects from the end of the text back to its start, so that Cut has "ab" to take.
    Key(XK_Home, ShiftMask);
    const auto choose = [&](uint32_t command) {
        ChooseCommand(command);
        return StrOf(static_cast<Label*>(FindPart(StringOf(*other), kTextPart))->GetText());
    };
    constexpr uint32_t kCut = 667, kPaste = 669;
    EXPECT_EQ("", choose(kCut));
    EXPECT_EQ("ab", choose(kPaste));
    // After the first Paste the cursor stands behind the text, and the second one adds to it
    // instead of replacing it.
    EXPECT_EQ("abab", choose(kPaste));
}

// The window has one Edit menu but two panels, each with a history of its own. The typing goes a,
// x, b, with x in the outer text; Undo with the focus inside takes back b and then a, and leaves
// the x in between alone.
TEST_F(SubPanelThreadTest, UndoIsThatOfThePanelWithTheFocus) {
    const Rect place = {2, 20, 18, 70};
    auto* const outer = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
    AddText(outer, kTextPart, place);
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    const auto textsAfter = [&](uint32_t command) {
        ChooseCommand(command);
        return TextIn(outer) + '|' + TextIn(StringOf(*other));
    };
    constexpr uint32_t kUndoCommand = 665, kRedoCommand = 666;
    ClickAt(60, 40);
    Type("a");
    ClickAt(40, 10);
    Type("x");
    ClickAt(60, 40);
    Type("b");
    EXPECT_EQ("x|a", textsAfter(kUndoCommand));
    EXPECT_EQ("x|", textsAfter(kUndoCommand));
    EXPECT_EQ("x|a", textsAfter(kRedoCommand));
    ClickAt(40, 10);
    // Only the click into the outer text changes whose history is used. The same command now takes
    // back the x, and the inner "a" stays.
    EXPECT_EQ("|a", textsAfter(kUndoCommand));
    EXPECT_EQ("x|a", textsAfter(kRedoCommand));
}

TEST_F(SubPanelThreadTest, ItsPanelHearsOfClicksBesideItsControls) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    uint32_t queue = 0;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventRegistration wanted[] = {
        {queue, InterfaceEvent(EventsOfPanel(other->GetFPHeap()), kMouseDownEvent), true}};
    ASSERT_EQ(0, ChangeEventRegistrations(wanted));
    other->SetExecState(kVIRuns);
    // Inside the content part, which ends at column 157 and row 87, but right of and below the
    // text, so no control takes the click.
    ClickAt(140, 80);
    EXPECT_TRUE(FindEventQueue(queue)->Look(true).data);
    other->SetExecState(kVIIsIdle);
    DestroyEventQueue(queue);
}

TEST_F(SubPanelThreadTest, ItsProgramHearsOfKeysAndMayRefuseThem) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    uint32_t queue = 0;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventSource inner = EventsOfPanel(other->GetFPHeap()), text = EventsOfControl(StringOf(*other));
    const EventRegistration wanted[] = {{queue, InterfaceEvent(inner, kKeyDownQuestion), true},
                                        {queue, InterfaceEvent(text, kKeyDownQuestion), true},
                                        {queue, InterfaceEvent(text, kKeyDownEvent), true}};
    ASSERT_EQ(0, ChangeEventRegistrations(wanted));
    // No diagram runs here; the states are set by hand for both VIs and put back before the queue
    // is destroyed.
    for (VirtualInstrument* const one : {vi.get(), other.get()}) one->SetExecState(kVIRuns);
    ClickAt(60, 40);
    // Plays the part of the program: takes the event at the front, checks its type and reports it
    // as done. Handling of the key goes on only after a question has been answered, hence the Pump
    // at the end.
    const auto next = [&](uint32_t expected, bool discard = false) {
        EventQueue* const events = FindEventQueue(queue);
        const EventQueue::Front front = events->Look(true);
        ASSERT_TRUE(front.data);
        EXPECT_EQ(expected, front.data->type);
        events->Done(discard, expected & kIsQuestion);
        WindowsFixture::Pump();
    };
    for (const bool refused : {true, false}) {
        Type("a");
        next(kKeyDownQuestion);
        // There is one question for each of the two registrations. The first is let through, and
        // refusing the second is enough: no key event follows and the text stays empty. In the
        // second round nothing is refused, so the event comes and the "a" arrives.
        next(kKeyDownQuestion, refused);
        if (!refused) next(kKeyDownEvent);
        EXPECT_FALSE(FindEventQueue(queue)->Look(false).data);
        EXPECT_EQ(refused ? "" : "a", StrOf(static_cast<Label*>(FindPart(StringOf(*other), kTextPart))->GetText()));
    }
    for (VirtualInstrument* const one : {vi.get(), other.get()}) one->SetExecState(kVIIsIdle);
    DestroyEventQueue(queue);
}

// As programs have it follow the panel's size: it lies there in a group of its own, which never grows by itself.
TEST_F(SubPanelThreadTest, ItGrowsWithThePane) {
    Pane* const pane = panel->GetPane();
    subPanel->owner->objFlags |= 0xC0800;
    uint32_t refnum = 0, answer = 0;
    // The first call sets which object follows the pane and how, the second reads it back. The
    // answer must be the same refnum, not merely another one for the same object.
    int32_t mode = 2;
    ASSERT_EQ(0, GetObjRefnum(subPanel, 0, -1, 0, nullptr, &refnum));
    const QXDataPtr howTo = {GetInt32TDR(), &mode};
    ASSERT_EQ(0, CallMethod(pane, 0x64AFA408, {{}, howTo, {GetUInt32TDR(), &refnum}}));
    ASSERT_EQ(0, CallMethod(pane, 0x64AFA409, {{}, howTo, {GetUInt32TDR(), &answer}}));
    EXPECT_EQ(refnum, answer);

    // Holds the upper left corner in place, so the 30 pixels that the pane gains can only go to
    // the right edge of the subpanel.
    pane->paneFlags |= Pane::kKeepsTop | Pane::kKeepsLeft;
    Rect larger = pane->bounds;
    larger.right = int16_t(larger.right + 30);
    const Part* const content = FindPart(subPanel, kContentPart);
    const Rect before = content->bounds;
    pane->Size(&larger, 0);
    EXPECT_EQ(before.left, content->bounds.left);
    EXPECT_EQ(before.right + 30, content->bounds.right);
    // The group has to grow along with the subpanel, or it would no longer enclose its member.
    EXPECT_EQ(subPanel->bounds.right, static_cast<Grouper*>(subPanel->owner)->bounds.right);
}

constexpr int32_t kSquareClass = 386;
// A plain object that paints its whole bounds in one colour, so a single pixel tells whether it
// lies on top. The registration below must exist before AddToPane can make one by its class
// number.
struct Square final : DDO {
    void Draw(void*, int32_t) override {
        DSelectNormPen(0x8000FF, 0);
        DPaintRect(&bounds);
    }
};
HeapClassRegistration<Square> gSquareClass(kSquareClass, "Square", kDDOClass, "DDO ");

TEST_F(SubPanelThreadTest, NewValuesShowWithoutHarmToWhatLiesOverThem) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    StdString* const text = StringOf(*other);
    // Changes the value as a running program does: the new string takes the place of the old
    // handle, which is disposed of, and the control is told to display it. WUpdate draws at once,
    // so the returned count belongs to this value.
    const auto show = [&](const char* value) {
        auto* const now = static_cast<LStrHandle*>(text->owner->DataPtr(text, 0));
        DSDisposeHandle(reinterpret_cast<UHandle>(std::exchange(*now, StdStringToLStrHandle(value))));
        oDisplayVal(text->owner, nullptr, now, 0);
        WUpdate(window);
        return DarkPixels();
    };
    const int32_t little = show("i");
    EXPECT_LT(0, little);
    EXPECT_LT(2 * little, show("MMMM"));
    // The same count as at first shows that the wider "MMMM" has been erased completely before the
    // shorter text was drawn.
    EXPECT_EQ(little, show("i"));
    AddToPane<Square>(panel->GetPane(), kSquareClass, {25, 50, 60, 80});
    // The square has to be in front of the group with the subpanel. It covers columns 50 to 80, so
    // it hides the beginning of the text at column 53 but not its right part.
    ObjListBringToFront(panel->GetPane()->zPlaneList, panel->GetPane()->zPlaneList->At(1));
    WInvalRect(window, nullptr);
    WindowsFixture::Pump();
    show("MMMM");
    EXPECT_EQ(0x8000FFu, WindowsFixture::PixelAt(window, 60, 40));
    // Right of the square, where the text can still be clicked. Typing then redraws the text
    // beneath the square, and afterwards the window must look as if it had been drawn afresh.
    ClickAt(90, 40);
    Type("mmmmm");
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(SubPanelThreadTest, WhatLiesBehindATransparentOneShows) {
    auto* const its = static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root);
    // Fills the panel's own area with green behind its text, so that the colour at (45, 60) tells
    // whether this ground was drawn.
    auto* const ground = AddPart<Cosmetic>(its->GetPane(), kCosmeticClass, kContentPart, {5, 10, 55, 110});
    ground->image = GetPanelImage(346);
    ground->fgColor = ground->bgColor = 0x00FF00;
    ASSERT_EQ(0, subPanel->Insert(*other));
    for (const bool transparent : {false, true}) {
        subPanel->subPanelFlags = transparent ? StdSubPanel::kTransparent : 0u;
        WInvalRect(window, nullptr);
        WindowsFixture::Pump();
        // The pixel is left of the text, on the ground. An opaque subpanel shows the green there
        // and a transparent one doesn't, while the controls of the panel are drawn in both cases.
        EXPECT_EQ(!transparent, WindowsFixture::PixelAt(window, 45, 60) == 0x00FF00);
        EXPECT_EQ(0xFFFFFFu, WindowsFixture::PixelAt(window, 95, 45)) << "its controls are there";
    }
}

TEST_F(SubPanelThreadTest, APanelShowsInOnePlaceAndNeverInItself) {
    // Insert answers 1042 for the VI that the subpanel itself lies in, and also for one further
    // out. Otherwise a panel would have to draw itself within itself without end.
    EXPECT_EQ(1042, subPanel->Insert(*vi));
    StdSubPanel* const within = AddSubPanel(static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root), {});
    const auto third = MakeOther();
    ASSERT_TRUE(OpenFrontPanel(third.get(), true));
    // A panel open in a window of its own is refused with 1144. Once that window is closed the
    // same VI may go in.
    EXPECT_EQ(1144, subPanel->Insert(*third));
    ClosePanel(third->GetFPHeap());
    ASSERT_EQ(0, subPanel->Insert(*other));
    EXPECT_EQ(0, subPanel->Insert(*other)) << "it is there already";
    EXPECT_EQ(1042, within->Insert(*vi)) << "which is around it";
    ASSERT_EQ(0, within->Insert(*third));
    // Two levels deep the panel still reports the outermost window, so the search for it goes up
    // through each host.
    EXPECT_EQ(window, HeapGetWindow(third->GetFPHeap()));
    StdSubPanel* const beside = AddSubPanel(panel, {20, 170, 90, 190});
    const auto fourth = MakeOther();
    ASSERT_EQ(0, beside->Insert(*fourth));
    // The third panel is visible elsewhere, so it is refused with 1145. The fourth one, which was
    // there before, has been taken out all the same.
    EXPECT_EQ(1145, beside->Insert(*third)) << "and nothing is left there";
    EXPECT_EQ(nullptr, SubPanelGetVI(beside));
    subPanel->Remove();
    // With the other panel removed, the subpanel in it is no longer visible. Its VI may then be
    // taken by another subpanel, and the former one forgets it.
    EXPECT_EQ(0, subPanel->Insert(*third)) << "nobody sees the panel that has shown it, as when a dialog has closed";
    EXPECT_EQ(nullptr, SubPanelGetVI(within));
    subPanel->Remove();
}

// A program may show another panel there at any time.
TEST_F(SubPanelThreadTest, ATipGoesWithItsPanel) {
    XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, 0, 0);  // the real mouse may end the tip
    // Has the layout of an LStr, a 32-bit length followed by the characters, so that its address
    // can be passed as one.
    const struct {
        int32_t cnt = 4;
        uint8_t str[4] = {'N', 'a', 'm', 'e'};
    } tip;
    for (BasicObject* const tipped :
         {static_cast<BasicObject*>(subPanel), static_cast<BasicObject*>(StringOf(*other))}) {
        ASSERT_EQ(0, subPanel->Insert(*other));
        WindowsFixture::Pump();
        ASSERT_EQ(0, SetObjDescriptionString(tipped, reinterpret_cast<const LStr*>(&tip), kTipStripText));
        WEvent move = {};
        move.what = weMouseMove;
        move.window = window;
        move.input.where = {40, 60};
        WSendEvent(&move);
        ShowObjectTip(panel->heap);  // as the timer does
        EXPECT_EQ(window, WTipStripOwner());
        subPanel->Remove();
        // The tip of the subpanel itself stays, as the subpanel is still there. The tip of the
        // inner text has to go, because what it describes is no longer in the window.
        EXPECT_EQ(tipped == subPanel ? window : nullptr, WTipStripOwner());
    }
}

TEST_F(SubPanelThreadTest, AProgramLeavesNoWindowClosedToClicksWhenItsPanelHasGoneFirst) {
    ASSERT_EQ(0, InitCleanupProcManager());
    // The diagram is a lambda without captures, passed as a plain function, so it can share these
    // only as statics. They are set back first, since statics would keep their values if the test
    // ran again.
    static std::atomic<bool> isClosed, ends;
    isClosed = ends = false;
    // Stands for a diagram that closes the window to clicks and then keeps running. Disabling is
    // tried on each call until it has worked once; returning -state asks for another call, and
    // kEndOfDiagram ends the program.
    const auto closesWindow = [](DSHeader* header, QE*, int64_t state) -> int64_t {
        uint32_t ref = 0;
        const uint8_t disable = 1;
        if (!isClosed) isClosed = !QXObjGetThisVIRef(header->vi, &ref) && !DisableCursorClick(&disable, &ref);
        return ends ? kEndOfDiagram : -state;
    };
    program = std::make_unique<LoadedVI>(closesWindow, std::vector<Terminal>{});
    program->Init();
    SetPurgeability(program->vi, false);
    MakeFullPanel(program->vi);
    ASSERT_EQ(0, subPanel->Insert(program->vi));
    ASSERT_EQ(0, program->vi.Execution().Go());
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return isClosed.load(); }));
    EXPECT_TRUE((*window)->flags & kClicksDisabled);
    // The panel leaves the window while the program still runs, so the window can no longer be
    // found through the VI when the program ends. The clean-up has to know by itself which window
    // it disabled.
    subPanel->Remove();
    ends = true;
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    WindowsFixture::Pump();
    EXPECT_FALSE((*window)->flags & kClicksDisabled);
    // The program goes before the manager of the clean-up procedures that its run has used.
    program.reset();
    DisposeCleanupProcManager();
}

TEST_F(SubPanelThreadTest, WhoTypesBesideItGoesOnWhenItsPanelGoes) {
    const Rect place = {2, 30, 18, 160};
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
    AddText(text, kTextPart, place);
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    ClickAt(60, 10);
    Type("a");
    // The focus is in a text of the outer panel, not in the subpanel, so Remove mustn't touch it.
    // The "b" lands behind the "a" only if typing wasn't interrupted.
    subPanel->Remove();
    Type("b");
    EXPECT_EQ(0, FinishKeyFocusEdit(panel->heap));
    EXPECT_EQ("ab", TextIn(text));
}

// The new value of the text has its panel taken out.
TEST_F(SubPanelThreadTest, TheWheelDoesNothingInAPanelThatGoesWhenTheTypedTextIsTakenOver) {
    LoadedVI program(nullptr, std::vector<Terminal>{{GetStringTDR(), true}});
    program.Init();
    SuperCluster* const around = MakeFullPanel(program.vi, {0, 0, 120, 200});
    constexpr Rect kText = {2, 30, 18, 160}, kNumber = {12, 20, 40, 90};
    auto* const text = AddControl<StdString>(around, kStringClass, GetStringTDR(), kText);
    AddText(text, kTextPart, kText);
    subPanel = AddSubPanel(around, {20, 30, 90, 160});
    auto* const its = static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root);
    auto* const number = AddControl<StdNumeric>(its, kNumericClass, GetInt32TDR(), kNumber);
    AddText(number, kNumberTextPart, kNumber);
    number->mouseWheelSupport = 3;
    ASSERT_TRUE(OpenFrontPanel(&program.vi, true));
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    // ClickAt and Type work on the fixture's window, which therefore has to be that of the panel
    // built here.
    window = HeapGetWindow(around->heap);
    ClickAt(60, 10);
    Type("a");

    // Runs whatever is put into take when the notification comes, in the middle of the code that
    // sends it.
    struct Taker final : INotificationEventHandler {
        void HandleEvent(const NotificationEvent&) override { take(); }
        std::function<void()> take;
    };
    const auto taker = std::make_shared<Taker>();
    // Removes the panel and destroys its VI too, so the number under the mouse no longer exists
    // when the notifier returns. Whoever was handling the mouse must not use it after that.
    taker->take = [&] {
        subPanel->Remove();
        other.reset();
    };
    constexpr NotificationKind kKinds[] = {kDCOOperateValueChanged};
    const MagicCookie notifier = CreateNotifier(taker, kKinds);
    WEvent wheel = {};
    wheel.window = window;
    // Over the number in the inner panel, while the outer text still has the typed "a". Turning
    // the wheel there first takes over that text, which sets off the notification above.
    wheel.input.where = {55, 55};
    wheel.input.wheelDelta = 1;
    for (const int32_t what : {weMouseMove, weMouseWheel}) {
        wheel.what = what;
        DoMouse(&wheel, around->heap, false);
    }
    EXPECT_EQ(nullptr, other);
    EXPECT_EQ("a", TextIn(text));
    EXPECT_EQ(0, DestroyNotifier(notifier));
    ClosePanel(around->heap);
}

TEST_F(SubPanelThreadTest, ATextInItIsTakenOverWhenAKeyLeadsToAnother) {
    const Rect place = {32, 20, 50, 70};
    auto* const its = static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root);
    auto* const second = AddControl<StdString>(its, kStringClass, GetStringTDR(), place);
    AddText(second, kTextPart, place);
    ASSERT_EQ(0, subPanel->Insert(*other));
    ASSERT_EQ(0, KeyMap(second->heap).bind({vkF5, 0, 0}, second, KeyAction::Focus));
    WindowsFixture::Pump();
    ClickAt(60, 40);
    Type("a");
    // The focus moves by a bound key, without a click. The text that loses it must take over its
    // "a" on the way, just as it does for a click.
    Key(XK_F5);
    EXPECT_EQ("a", TextIn(StringOf(*other)));
    EXPECT_EQ(second, HeapExtension(second->heap)->keyFocus);
    Type("b");
    PropRequest hasKeys(GetBooleanTDR());
    *static_cast<uint8_t*>(hasKeys.value.data) = 1;
    // The same move made by a program: giving the keys to the first text has the second one take
    // over its "b".
    hasKeys.Write(StringOf(*other), {0x6332002});  // by a program
    EXPECT_EQ(0, hasKeys.error);
    EXPECT_EQ("b", TextIn(second));
    EXPECT_EQ(StringOf(*other), HeapExtension(second->heap)->keyFocus);
}

// Those of the panel around it come first.
TEST_F(SubPanelThreadTest, KeysOfThePanelInItWork) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    StdString* const text = StringOf(*other);
    ASSERT_EQ(0, KeyMap(text->heap).bind({vkF5, 0, 0}, text, KeyAction::Focus));
    // Nothing was clicked before, so the outer panel receives the key and passes it on to the
    // inner one. After Remove the same key has no way in, and the focus there stays empty.
    Key(XK_F5);
    EXPECT_EQ(text, HeapExtension(text->heap)->keyFocus);
    Type("a");
    subPanel->Remove();
    EXPECT_EQ("a", TextIn(text));
    Key(XK_F5);
    EXPECT_EQ(nullptr, HeapExtension(text->heap)->keyFocus);
}

TEST_F(SubPanelThreadTest, NobodyWorksInOneThatAProgramDisablesOrHides) {
    enum : uint32_t { kVisible = 0x6332000, kDisabled = 0x6332001, kKeyFocus = 0x6332002 };
    constexpr Rect kPlace = {32, 20, 50, 70};
    auto* const its = static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root);
    auto* const button = AddControl<StdBool>(its, kBooleanClass, GetBooleanTDR(), kPlace);
    AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, kPlace);
    StdString* const text = StringOf(*other);
    ASSERT_EQ(0, subPanel->Insert(*other));
    ASSERT_EQ(0, KeyMap(its->heap).bind({vkF5, 0, 0}, text, KeyAction::Focus));
    ASSERT_EQ(0, KeyMap(its->heap).bind({vkF6, 0, 0}, button, KeyAction::Toggle));
    WindowsFixture::Pump();
    const auto write = [](BasicObject* object, uint32_t property, int32_t value) {
        PropRequest request(GetInt32TDR());
        request.value.SetInt32(value);
        request.Write(object, {property});
        EXPECT_EQ(0, request.error);
    };
    const auto isOn = [button] { return *static_cast<uint8_t*>(button->owner->DataPtr(button, 0)) != 0; };
    static constexpr struct {
        // The property to write to the subpanel, the value that locks it, and the one that was
        // there before and is written back after each round.
        uint32_t property;
        int32_t value, before;
    } kCases[] = {{kDisabled, 1, 0}, {kDisabled, 2, 0}, {kVisible, 0, 1}};
    for (const auto& [property, value, before] : kCases) {
        ClickAt(60, 40);
        Type("a");
        // Locking it ends the typing: the "a" is kept, and the b, c and d that follow are lost.
        // Clicks and the bound keys F5 and F6 must do nothing either, so the button stays off and
        // no control gets the focus.
        write(subPanel, property, value);
        Type("b");
        ClickAt(60, 40);
        Type("c");
        Key(XK_F5);
        Type("d");
        Key(XK_F6);
        ClickAt(68, 59);
        EXPECT_FALSE(isOn()) << property << ' ' << value;
        EXPECT_EQ(nullptr, HeapExtension(its->heap)->keyFocus) << property << ' ' << value;
        write(subPanel, property, before);
    }
    // One "a" from each of the three rounds. As the letters are all the same, it doesn't matter
    // where a click has put the cursor.
    EXPECT_EQ("aaa", TextIn(text));
    ClickAt(68, 59);
    EXPECT_TRUE(isOn());

    // But a program may choose who gets the keys once it shows.
    write(subPanel, kVisible, 0);
    // The focus is given while the subpanel is hidden. It has to be in place when the panel shows
    // again, although users couldn't have chosen it themselves.
    write(text, kKeyFocus, 1);
    write(subPanel, kVisible, 1);
    EXPECT_EQ(text, HeapExtension(its->heap)->keyFocus);
}

// It may move a machine for as long as it is held.
TEST_F(SubPanelThreadTest, AHeldButtonGoesBackWhenItsPanelIsTakenOut) {
    constexpr Rect kPlace = {32, 20, 50, 70};
    auto* const its = static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root);
    auto* const button = AddControl<StdBool>(its, kBooleanClass, GetBooleanTDR(), kPlace);
    button->objFlags |= StdBool::kBackOnRelease;
    AddPart<Cosmetic>(button, kCosmeticClass, kButtonPart, kPlace);
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    SendButton(window, ButtonPress, 68, 59);
    // Runs from the event queue while the button is tracking the mouse. It sees the value still
    // true, removes the panel and only then lets the button go. Having no captures, it gets its
    // objects as numbers.
    const auto meanwhile = [](uint64_t held, uint64_t around, uint64_t panelWindow, uint64_t) {
        auto* const its = reinterpret_cast<StdBool*>(held);
        EXPECT_TRUE(*static_cast<uint8_t*>(its->owner->DataPtr(its, 0)));
        reinterpret_cast<StdSubPanel*>(around)->Remove();
        SendButton(reinterpret_cast<WindHandle>(panelWindow), ButtonRelease, 68, 59);
    };
    // Queued after the press, so it comes up when that is already being handled.
    PostUserProcEvent(meanwhile, reinterpret_cast<uint64_t>(button), reinterpret_cast<uint64_t>(subPanel),
                      reinterpret_cast<uint64_t>(window), 0);
    WindowsFixture::Pump();
    // The release came after the panel had left the window, yet the value must not stay true: it
    // goes back when the panel is taken out.
    EXPECT_FALSE(*static_cast<uint8_t*>(button->owner->DataPtr(button, 0)));
}

// Whichever panel the key belongs to.
TEST_F(SubPanelThreadTest, AKeyThatTogglesLeavesTheFocusInIt) {
    const auto addButton = [](SuperCluster* to, Rect place) {
        auto* const button = AddControl<StdBool>(to, kBooleanClass, GetBooleanTDR(), place);
        AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, place);
        return button;
    };
    StdBool* const outside = addButton(panel, {5, 5, 15, 25});
    StdBool* const inside =
        addButton(static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root), {35, 20, 45, 50});
    const auto isOn = [](BasicObject* button) {
        return *static_cast<uint8_t*>(button->owner->DataPtr(button, 0)) != 0;
    };
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    ASSERT_EQ(0, KeyMap(outside->heap).bind({vkF5, 0, 0}, outside, KeyAction::Toggle));
    ASSERT_EQ(0, KeyMap(inside->heap).bind({vkF6, 0, 0}, inside, KeyAction::Toggle));
    ASSERT_EQ(0, KeyMap(inside->heap).bind({vkF7, 0, 0}, inside, KeyAction::ToggleAndFocus));
    ASSERT_EQ(0, KeyMap(outside->heap).bind({vkReturn, 0, 0}, outside, KeyAction::Focus));
    ClickAt(60, 40);
    Type("a");
    // Toggling by a key, whether bound in the outer or the inner panel, leaves the text with the
    // focus. That the letters end up as "abc" proves it was never interrupted; only F7, which
    // toggles and focuses, moves on to the button.
    Key(XK_F5);
    EXPECT_TRUE(isOn(outside));
    Type("b");
    Key(XK_F6);
    EXPECT_TRUE(isOn(inside));
    Type("c");
    Key(XK_F7);
    EXPECT_FALSE(isOn(inside));
    EXPECT_EQ("abc", TextIn(StringOf(*other)));
    EXPECT_EQ(inside, HeapExtension(inside->heap)->keyFocus);
    Key(XK_KP_Enter);  // the button there has the focus, and takes it
    EXPECT_EQ(inside, HeapExtension(inside->heap)->keyFocus);
}

TEST_F(SubPanelThreadTest, AHiddenFirstPageOfItsPanelDoesNotShow) {
    auto* const its = static_cast<SuperCluster*>(HeapExtension(other->GetFPHeap())->root);
    auto* const tabs = AddControl<TabControl>(its, kTabControlClass, GetUInt32TDR(), {30, 10, 55, 110});
    // Builds two pages by hand and hides the first. The value of the control is the index of the
    // page on show, so Insert must turn it from 0 to 1.
    tabs->pageList = NewObjList(tabs->heap, 0);
    for (int32_t i = 0; i < 2; i++) {
        BasicObject* const page = NewObject(tabs->heap, 0, kPageClass);
        page->owner = tabs;
        ASSERT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
    }
    tabs->Pages()[0].flags = PageInfo::kHidden;
    ASSERT_EQ(0, subPanel->Insert(*other));
    EXPECT_EQ(1, *static_cast<int32_t*>(tabs->owner->DataPtr(tabs, 0)));
}

TEST_F(SubPanelThreadTest, EitherPanelMayGoFirst) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    ClickAt(60, 40);
    Type("a");
    EXPECT_GT(DarkPixels(), 0);
    // Destroys the inner VI while its text is being typed in. The subpanel must forget it, and a
    // click at the same place has to find nothing there.
    other.reset();
    WindowsFixture::Pump();
    EXPECT_EQ(0, DarkPixels());
    EXPECT_EQ(nullptr, SubPanelGetVI(subPanel));
    ClickAt(60, 40);
    other = MakeOther();
    ASSERT_EQ(0, subPanel->Insert(*other));
    // Now the outer VI goes first. The inner one must be left without a host, as only then can it
    // open in a window of its own.
    vi.reset();
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, HeapGetHost(other->GetFPHeap()));
    EXPECT_TRUE(OpenFrontPanel(other.get(), true));
}

// A program can ask for the reference that the control has of the VI.
TEST_F(SubPanelThreadTest, ProgramsMayCloseItsReference) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    // The subpanel holds its VI by a reference that others may release. Showing, typing, Remove
    // and destroying the outer VI must all still work without it, and the inner heap must lose its
    // host in the end.
    ASSERT_EQ(0, VIRefRelease(subPanel->viRefnum));
    WindowsFixture::Pump();
    ClickAt(60, 40);
    Type("a");
    subPanel->Remove();
    EXPECT_EQ(nullptr, HeapGetHost(other->GetFPHeap()));
    ASSERT_EQ(0, subPanel->Insert(*other));
    ASSERT_EQ(0, VIRefRelease(subPanel->viRefnum));
    vi.reset();
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, HeapGetHost(other->GetFPHeap()));
    EXPECT_TRUE(OpenFrontPanel(other.get(), true));
}

TEST_F(SubPanelThreadTest, WindowsOpenAndCloseAroundIt) {
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    ObjectHeap* const inner = other->GetFPHeap();
    OpenFrontPanel(other.get(), true);
    WindowsFixture::Pump();
    // Opening the front panel of a VI in a subpanel makes no second window, and closing it leaves
    // the outer window alone, whether it is done directly or by a method.
    EXPECT_EQ(window, HeapGetWindow(inner)) << "it has no window of its own";
    ClosePanel(inner);
    WindowsFixture::Pump();
    EXPECT_EQ(window, HeapGetWindow(panel->heap)) << "which could be closed";
    uint32_t refnum;
    ASSERT_EQ(0, QXObjGetThisVIRef(other.get(), &refnum));
    CalledMethod close(1061, {});
    EXPECT_EQ(0, VIDoMethod(*ResolveVIRef(refnum), close));
    WindowsFixture::Pump();
    EXPECT_EQ(window, HeapGetWindow(panel->heap)) << "a program in a subpanel closes only its own panel";
    ClickAt(60, 40);
    Type("a");
    EXPECT_EQ(StringOf(*other), HeapExtension(inner)->keyFocus);
    ClosePanel(panel->heap);
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, HeapGetWindow(panel->heap));
    // With the outer window closed, the inner panel may open by itself although the subpanel still
    // has its VI. When the outer panel opens again it takes the panel back into its own window.
    OpenFrontPanel(other.get(), true);
    WindowsFixture::Pump();
    Open();
    WindowsFixture::Pump();
    EXPECT_EQ(other.get(), SubPanelGetVI(subPanel));
    EXPECT_EQ(HeapGetWindow(panel->heap), HeapGetWindow(inner));
    subPanel->Remove();
    WindowsFixture::Pump();
}

TEST_F(SubPanelThreadTest, ProgramsInsertVIsWhileTheyRun) {
    uint32_t ref;
    ASSERT_EQ(0, QXObjGetThisVIRef(other.get(), &ref));
    // The way a program does it, by method and VI reference rather than by a direct Insert. It
    // depends on the VI around the subpanel: idle gives 1319, running works.
    const auto insert = [&] { return CallMethod(subPanel, 0x72583C00, {{}, {GetUInt32TDR(), &ref}}); };
    vi->SetExecState(kVIIsIdle);
    EXPECT_EQ(1319, insert());
    vi->SetExecState(kVIRuns);
    EXPECT_EQ(0, insert());
    EXPECT_EQ(other.get(), SubPanelGetVI(subPanel));
    // A number that isn't the reference of a VI, which gives 1026.
    ref = 12345;
    EXPECT_EQ(1026, insert());
    // Ends the run of the outer VI, and the panel that its program has inserted is taken out with
    // it.
    vi->Execution().SetVIIdle();
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, SubPanelGetVI(subPanel)) << "it went with the program";
    EXPECT_EQ(nullptr, HeapGetHost(other->GetFPHeap()));
}

// Nothing there wants the keys any more.
TEST_F(SubPanelThreadTest, TabLeadsOutOfAPanelWithoutControlsToUse) {
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {2, 5, 18, 60});
    AddText(text, kTextPart, {2, 5, 18, 60});
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    StdString* const inner = StringOf(*other);
    ClickAt(60, 40);
    Key(XK_Tab);
    // The text is the only control in there, so Tab comes back to it. Once it is disabled the
    // inner panel has nobody to take the keys, and Tab goes on to the text outside.
    EXPECT_EQ(inner, FindKeyNavigationOwner(panel->heap)) << "it goes round in there";
    inner->objFlags |= kObjDisabled;
    Key(XK_Tab);
    EXPECT_EQ(text, FindKeyNavigationOwner(panel->heap));
}

TEST_F(SubPanelThreadTest, ItsMenuIsForWhoEditsThePanel) {
    // Calls the menu handler in its two ways: with no item chosen it fills the menu, whose items
    // are counted, and with an item it carries out that choice. The menu is made anew and disposed
    // of each time.
    const auto menu = [&](int32_t item) {  // 0: builds it; how many items there are
        BaseMenu* items = nullptr;
        EXPECT_EQ(0, NewListMenu(&items, nullptr, 0));
        ActionRecord record;
        record.popUp.menus[0] = items;
        if (item) record.popUp = {{items}, 0, -1, kItemChosen, 0, item, nullptr};
        subPanel->InternalPopUp(record);
        const int32_t count = MenuCountItems(items);
        DisposeMenu(items);
        return count;
    };
    const AppTexts texts;
    ShutDownQXMenuMgr();  // other tests have menus without texts
    // Without the edit state the subpanel adds nothing to the menu; with it there are four items.
    EXPECT_EQ(0, menu(0));
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    EXPECT_EQ(4, menu(0));
    menu(543);
    menu(581);
    menu(542);
    // The three choices together have set both flags and hidden the frame.
    EXPECT_EQ(uint32_t{StdSubPanel::kTransparent | StdSubPanel::kHasOwnMenu}, subPanel->subPanelFlags);
    EXPECT_TRUE(PartIsHidden(subPanel, kFramePart));
    ASSERT_EQ(0, subPanel->Insert(*other));
    menu(540);
    // The last item takes the VI out, and no reference to it remains.
    EXPECT_EQ(0u, subPanel->viRefnum);
    ShutDownQXMenuMgr();
}

}  // namespace
