/*
 * Feeds keys to a panel and follows where they go: to the control with the focus, to one that is
 * bound to the key, or to none. KeyFocusTest uses three FocusTakers that note what they get in
 * gNoted, so that a string of notes shows the order of the calls. KeysOnPanelThreadTest uses real
 * Booleans in a window and looks at their values. The takers share their globals, of which the
 * fixture's constructor resets gNoted and gOnKey.
 */
#include "heapobjs/Above.h"
#include "panel/KeyFocus.h"

#include <functional>
#include <memory>

#include "DebugCapture.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "actions/PanelClick.h"
#include "heapobjs/Label.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/Selection.h"
#include "panel/BooleansOnPanel.h"
#include "panel/KeyMap.h"
#include "vi/VIFactory.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

// Takes the focus unless it is told not to, and notes what it gets: "a39 a27".
constexpr int32_t kTakerClass = 404;
std::string gNoted, gSelected;
// Runs at the next key that a taker gets, for tests in which objects go in the middle of a call.
std::function<void()> gOnKey;
class FocusTaker final : public DDO {
public:
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override {
        if (!at || at->part != kObjectItself) return 0;
        const uint16_t key = record.event.input.virtualKey;
        // The letter is the taker's index and the number is the key, or the action if it is no
        // key: key 27 at index 1 gives "b27 ". The note is made first, so that each early return
        // below leaves its trace.
        gNoted += char('a' + ddoIndex) + std::to_string(action == kEventAction ? int(key) : int(action)) + " ";
        if (action != kEventAction) return kReplyValueChanged;
        // std::exchange empties gOnKey before the function runs, so it runs once, and no member is
        // used after it.
        if (gOnKey) return std::exchange(gOnKey, nullptr)(), 1;  // it may have gone
        if (key == vkFinish) return 0;
        if (key == vkAttrFocus) gSelected = std::to_string(record.text.start) + "-" + std::to_string(record.text.end);
        const bool isFocusKey = key >= vkFocusForward && key <= vkAttrFocus;
        if (!isFocusKey) return 1;
        const bool hasFocus = HeapExtension(heap)->keyFocus == this;
        // A taker that has the focus and is asked to move it declines, which sends the search on
        // to the next control.
        if (hasFocus && (key == vkFocusForward || key == vkFocusBackward)) return kReplyNotTaken;
        // Takes the focus if it does not have it yet; if SetKeyFocus reports an error, the key
        // counts as not taken.
        return !hasFocus && SetKeyFocus(heap, this, 0, nullptr) ? uint32_t{kReplyNotTaken} : 1;
    }
};
// Lets NewObject and AddControl make takers by their class number.
const HeapClassRegistration<FocusTaker> gTakerClass(kTakerClass, "FocusTaker", kDDOClass, "DDO ");

class KeyFocusTest : public testing::Test {
protected:
    KeyFocusTest() {
        for (int16_t i = 0; i < 3; i++) {
            auto* const controller = AddToPane<FPDCO>(panel->GetPane(), kFPDCOClass);
            // The controller goes into the panel's ddoList as well as into the pane. It and its
            // taker point to each other, and ddoIndex follows the order in the list.
            EXPECT_EQ(0, ObjListInsert(&panel->ddoList, controller, ObjList::kAtEnd));
            takers[i] = static_cast<FocusTaker*>(NewObject(heap, 0, kTakerClass));
            takers[i]->owner = controller;
            takers[i]->ddoIndex = i;
            controller->ddo = takers[i];
        }
        gNoted.clear();
        gOnKey = nullptr;
    }
    bool Press(uint16_t key, uint32_t character = 0, uint32_t modifiers = 0) {
        WEvent event = {};
        event.what = weKey;
        event.input.virtualKey = key;
        event.input.character = character;
        event.input.modifiers = modifiers;
        return HandlePanelKey(event, heap);
    }
    bool Tab(uint32_t modifiers = 0) { return Press(vkAscii, '\t', modifiers); }
    char Focus() const {  // '-' for none
        const BasicObject* const focus = HeapExtension(heap)->keyFocus;
        for (int i = 0; i < 3; i++) {
            if (focus == takers[i]) return char('a' + i);
        }
        return focus ? '?' : '-';
    }

    // Initialised in the order of declaration: the panel is made from the VI and the heap is taken
    // from the panel, so these three must keep their order.
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    SuperCluster* panel = MakeFullPanel(*vi);
    ObjectHeap* heap = panel->heap;
    FocusTaker* takers[3];
    DebugCapture reports;
};

TEST_F(KeyFocusTest, TabGoesRoundTheControlsThatTakeTheFocus) {
    std::string way;
    for (int i = 0; i < 4; i++) {
        EXPECT_TRUE(Tab());
        way += Focus();
    }
    EXPECT_EQ("abca", way);
    EXPECT_TRUE(Tab(kShiftModifier));
    EXPECT_EQ('c', Focus());
    // With the first hidden and the second refusing, a Tab from the third goes all the way round
    // and ends where it began.
    takers[0]->objFlags |= kObjHidden;
    takers[1]->objFlags |= 0x400;  // refuses it
    EXPECT_TRUE(Tab());
    EXPECT_EQ('c', Focus());
    // Now none is left: the Tab is not taken, and the third loses the focus as well.
    takers[2]->objFlags |= kObjDisabled;
    EXPECT_FALSE(Tab());
    EXPECT_EQ('-', Focus());
    EXPECT_FALSE(Tab(kShiftModifier));
}

TEST_F(KeyFocusTest, KeysGoToTheFocusUntilItIsFinished) {
    EXPECT_FALSE(Press(vkAscii, 'x'));
    EXPECT_EQ("", gNoted);
    Tab();
    gNoted.clear();
    EXPECT_TRUE(Press(vkAscii, 'x'));
    EXPECT_TRUE(Press(vkCopy));
    EXPECT_EQ("a27 a45 ", gNoted);
    // The old focus is told that it is over, noted as "a35 "; the new one notes nothing, as it is
    // not asked.
    EXPECT_EQ(0, SetKeyFocus(heap, takers[2], 0, nullptr));  // as a program does
    EXPECT_EQ("a27 a45 a35 ", gNoted);
    EXPECT_EQ('c', Focus());
    Press(vkAscii, 'x');
    EXPECT_EQ(0, FinishKeyFocusEdit(heap));
    EXPECT_EQ("a27 a45 a35 c27 c35 ", gNoted);
    EXPECT_EQ('-', Focus());
}

TEST_F(KeyFocusTest, KeysFindTheFocusWhereverItIsNow) {
    Pane* const pane = panel->GetPane();
    auto* const controller = static_cast<FPDCO*>(takers[0]->owner);
    Tab();
    gNoted.clear();
    // The controller changes its place in the list, so the focus must not be found by a remembered
    // position.
    EXPECT_TRUE(ObjListSendToBack(pane->zPlaneList, controller));
    EXPECT_TRUE(Press(vkAscii, 'x'));
    auto* const other = AddToPane<FPDCO>(pane, kFPDCOClass);
    // The taker moves to another controller. The old one gives it up and leaves both lists before
    // it is disposed of, so that nothing points to it and the taker lives on.
    other->ddo = std::exchange(controller->ddo, nullptr);
    other->ddo->owner = other;
    for (ObjList* list : {pane->zPlaneList, panel->ddoList}) ObjListRemove(list, controller);
    EXPECT_EQ(0, DisposeObject(controller));
    EXPECT_TRUE(Press(vkAscii, 'x'));
    EXPECT_EQ("a27 a27 ", gNoted);
}

TEST_F(KeyFocusTest, ABoundKeyReachesItsControlWhateverHasTheFocus) {
    KeyMap(heap).bind({vkF5, 0, 0}, takers[1], KeyAction::Focus);
    Tab();
    EXPECT_TRUE(Press(vkF5));
    EXPECT_EQ('b', Focus());
    EXPECT_TRUE(Press(vkAscii, 'x'));
    // Tab reaches the first as 39 and F5 the second as 43. The second then takes the focus itself,
    // which finishes the first with 35, and x goes to the new focus as 27.
    EXPECT_EQ("a39 b43 a35 b27 ", gNoted);
    KeyMap(heap).bind({vkF6, 0, 0}, takers[1], KeyAction::Toggle);
    EXPECT_FALSE(Press(vkF6));
    EXPECT_TRUE(reports.Has(kDWarnInternal, "Toggle only works on boolean or ternary controls"));
}

TEST_F(KeyFocusTest, FunctionKeysAreLeftToHelpAndMenusUnlessTheyAreBound) {
    Tab();
    // These keys are not taken even though a control has the focus; a binding, as made below for
    // F10, changes that.
    for (const uint16_t key : {vkHelp, vkF1, vkF10}) EXPECT_FALSE(Press(key));
    KeyMap(heap).bind({vkF10, 0, 0}, takers[0], KeyAction::Focus);
    EXPECT_TRUE(Press(vkF10));
    EXPECT_EQ('a', Focus());
}

TEST_F(KeyFocusTest, ControlsAndPanelsMayGoWhileTheyHandleAKey) {
    Tab();
    gOnKey = [this] {
        // The controller must let go of the taker first, or it would keep a pointer to an object
        // that is gone.
        static_cast<FPDCO*>(takers[0]->owner)->ddo = nullptr;
        DisposeObject(takers[0]);
    };
    Press(vkAscii, 'x');
    EXPECT_EQ('-', Focus());
    // The first controller is still in the list but has no control, so the search has to pass over
    // it to the second.
    Tab();
    EXPECT_EQ('b', Focus());
    // The whole panel goes while its control handles the key, so HandlePanelKey must not touch the
    // heap afterwards. The fixture's panel and heap must not be used from here on either.
    gOnKey = [this] { vi.reset(); };
    EXPECT_NO_FATAL_FAILURE(Tab());
}

// As the user has it.
using KeysOnPanelThreadTest = BooleansOnPanelTest;
TEST_F(KeysOnPanelThreadTest, TabAndSpacePressOneAfterTheOther) {
    const auto focus = [this] { return HeapExtension(vi->GetFPHeap())->keyFocus; };
    std::string seen;
    for (int i = 0; i < 3; i++) {
        Key(XK_Tab);
        EXPECT_EQ(booleans[i], focus());
        Key(XK_space);
        seen += Values() + " ";
    }
    // Goes back from the third to the second, where f switches off: "111" becomes "101".
    Key(XK_Tab, ShiftMask);
    Key(XK_f);
    EXPECT_EQ("100 110 111 ", seen);
    EXPECT_EQ("101", Values());
    KeyMap(vi->GetFPHeap()).bind({vkF5, 0, 0}, booleans[0], KeyAction::Toggle);
    Key(XK_F5);
    EXPECT_EQ("001", Values());
    KeyMap(vi->GetFPHeap()).bind({vkReturn, 0, 0}, booleans[2], KeyAction::Toggle);
    Key(XK_Return);
    EXPECT_EQ("000", Values());
    EXPECT_EQ(booleans[1], focus());
}

TEST_F(KeysOnPanelThreadTest, ShortcutsSwitchNothing) {
    Key(XK_Tab);
    // Tried in both states, since a t that got through would show only on a Boolean that is off,
    // and an f only on one that is on.
    for (const bool isOn : {false, true}) {
        if (isOn) Key(XK_t);
        for (const unsigned held : {ControlMask, Mod1Mask})
            for (const KeySym key : {XK_t, XK_f, XK_1, XK_0, XK_space}) {
                Key(key, held);
                EXPECT_EQ(isOn ? "100" : "000", Values()) << key;
            }
    }
}

TEST_F(KeysOnPanelThreadTest, TheFrameOfTheFocusDiffersFromThePanel) {
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
    auto* const back = AddPart<Cosmetic>(panel->GetPane(), kCosmeticClass, kContentPart, {0, 0, 100, 200});
    back->image = GetPanelImage(346);
    Key(XK_Tab);
    // One light and one dark panel: the frame must be black on the first and white on the second.
    // It is sampled at 4, just above the Boolean's top of 5, while the pixel at 2 lies outside it
    // and keeps the panel's color.
    for (const uint32_t color : {0xE0E0E0u, 0x202020u}) {
        back->fgColor = back->bgColor = color;
        WInvalRect(window, nullptr);
        WindowsFixture::Pump();
        EXPECT_EQ(color, WindowsFixture::PixelAt(window, 30, 2));
        EXPECT_EQ(color == 0x202020u ? 0xFFFFFFu : 0u, WindowsFixture::PixelAt(window, 30, 4));
    }
}

TEST_F(KeysOnPanelThreadTest, AHeldKeySwitchesOnce) {
    ObjectHeap* const heap = vi->GetFPHeap();
    KeyMap(heap).bind({vkF5, 0, 0}, booleans[0], KeyAction::Toggle);
    ASSERT_EQ(0, SetKeyFocus(heap, booleans[1], 0, nullptr));
    for (int i = 0; i < 4; i++) {
        WEvent key = {};
        // One press and then three repeats. F5 switches the first Boolean and the space the
        // second; if repeats counted, the second round would already turn "110" back into "000".
        key.what = i ? weKeyRepeat : weKey;
        key.input.virtualKey = vkF5;
        EXPECT_TRUE(HandlePanelKey(key, heap));
        key.input.virtualKey = vkAscii;
        key.input.character = ' ';
        HandlePanelKey(key, heap);
        EXPECT_EQ("110", Values());
        EXPECT_EQ(booleans[1], HeapExtension(heap)->keyFocus);
    }
}

TEST_F(KeysOnPanelThreadTest, AClickBesideTheFocusPressesNothing) {
    Key(XK_Tab);
    ASSERT_EQ(booleans[0], HeapExtension(vi->GetFPHeap())->keyFocus);
    // The Booleans end at 60 on the right, so this click misses them all.
    Click(window, 150, 80);
    WindowsFixture::Pump();
    EXPECT_EQ("000", Values());
}

TEST_F(KeysOnPanelThreadTest, AKeyThatTogglesLeavesTheFocusAndWhatIsSelectedThere) {
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
    auto* const taker = AddControl<FocusTaker>(panel, kTakerClass, GetInt32TDR(), {5, 100, 25, 150});
    auto* const label = AddPart<Label>(taker, kLabelClass, kTextPart, {5, 100, 25, 150});
    const char text[] = "hello";
    label->textRec = TNew(&label->bounds, kWrapWords | kEditable, reinterpret_cast<const uint8_t*>(text), 5,
                          gStandardFonts.application, 0, 0xFFFFFF);
    TSetSelection(label->textRec, 1, 3);
    // The label is passed along as the text that has the focus, with characters 1 to 3 selected in
    // it.
    ASSERT_EQ(0, SetKeyFocus(panel->heap, taker, 0, label));
    KeyMap(panel->heap).bind({vkF5, 0, 0}, booleans[0], KeyAction::Toggle);
    Key(XK_F5);
    EXPECT_EQ("100", Values());
    // gSelected is written just on vkAttrFocus, so this shows that the taker got that key together
    // with the selection it had before the toggle.
    EXPECT_EQ("1-3", gSelected);
    EXPECT_EQ(taker, HeapExtension(panel->heap)->keyFocus);
}

}  // namespace
