/*
 * Drives string controls on a live panel through simulated mouse, wheel and key input, and through
 * property and method calls. The checks compare two places that may differ for a while: the text
 * in a control's label and the value in its data. Typing changes the label first, and the end of
 * the edit carries it into the value; in the other direction, a value written straight into the
 * data reaches the label through Draw or DisplayVal. Events sent singly need a Pump before their
 * effect is read. Controls and parts are mostly set up before the window opens, and several tests
 * end with the panel closed or destroyed in the middle of an event.
 */
#include "controls/String.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "actions/DragMouse.h"
#include "controls/DefinedControl.h"
#include "controls/TypeDef.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/KeyFocus.h"
#include "panel/Leaver.h"
#include "panel/PanelOpening.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowPicture.h"
#include "panes/Pane.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"
#include "tdcore/QXData.h"
#include "windows/Input.h"
#include "windows/Selections.h"
#include "windows/TipStrips.h"

namespace {

// Closes its panel, which stays loaded, when the mouse has pressed its text.
constexpr int32_t kCloserClass = 392;
class Closer final : public StdString {
public:
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override {
        const uint32_t reply = StdString::Doit(at, action, record);
        // The base class handles the press first, so the panel closes while the button is still
        // down and the text is in use. The reply is already in a local by then.
        if (record.event.what == weMouseDown) ClosePanel(heap);
        return reply;
    }
};
const HeapClassRegistration<Closer> gCloserClass(kCloserClass, "Closer", kDDOClass, "DDO ");

// strings[i] and texts[i] belong together: index 0 is the upper control, index 1 the lower one.
class StringThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        // Without the base set-up there would be no panel to add controls to, so a fatal failure
        // there ends this one too.
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        for (int16_t i = 0; i < 2; i++) {
            // The order is top, left, bottom, right. The boxes reach from 5 to 45 and from 50 to
            // 90, so a click at y 15 hits the first and one at y 60 the second. The casts are
            // needed because braces don't allow int to narrow to int16_t.
            const Rect place = {int16_t(45 * i + 5), 10, int16_t(45 * i + 45), 150};
            strings[i] = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
            texts[i] = AddText(strings[i], kTextPart, place);
        }
        Open();
    }
    // What the label holds at the moment, which during an edit may be ahead of Value().
    std::string Shown(int i = 0) const { return StrOf(texts[i]->GetText()); }
    std::string Value(int i = 0) const { return TextIn(strings[i]); }

    StdString* strings[2] = {};
    Label* texts[2] = {};
};

TEST_F(StringThreadTest, TheWheelScrollsLongTexts) {
    // X reports wheel steps as button presses: 4 is up, 5 is down, and 7, used further on, is
    // right.
    constexpr unsigned kWheelUp = 4, kWheelDown = 5;
    strings[0]->mouseWheelSupport = 3;
    std::string lines;
    for (int32_t i = 0; i < 20; i++) lines += std::to_string(i) + "\n";
    // The pair addresses the control's own storage. It is const, so each write goes through a copy
    // that points at the same data, and DisplayVal then brings the label up to date.
    const QXDataPtr value = {GetStringTDR(), strings[0]->owner->DataPtr(strings[0], 0)};
    ASSERT_EQ(0, QXDataPtr(value).SetString(lines));
    strings[0]->DisplayVal(nullptr, value.data, 0);
    TSetFlags(texts[0]->textRec, TGetFlags(texts[0]->textRec) | kVerticalBar, false);
    oUpdate(strings[0], 0);
    WindowsFixture::Pump();
    const auto top = [&] {
        int32_t line = -1;
        TGetTopLine(texts[0]->textRec, &line);
        return line;
    };
    EXPECT_EQ(0, top());
    // The second move ends at 60, 20, which is where the wheel clicks below happen.
    for (const int x : {30, 60}) {  // the wheel counts where the mouse has moved to
        XEvent event = {};
        event.xmotion.type = MotionNotify;
        event.xmotion.window = WGetXWindow(window);
        event.xmotion.x = x;
        event.xmotion.y = 20;
        XSendEvent(gDisplay, event.xmotion.window, 0, 0, &event);
        WindowsFixture::Pump();
    }
    for (int32_t i = 0; i < 3; i++) Click(window, 60, 20, kWheelDown);
    WindowsFixture::Pump();
    const int32_t down = top();
    EXPECT_GE(down, 3);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    Click(window, 60, 20, kWheelUp);
    WindowsFixture::Pump();
    // Three equal steps down and one up leave two thirds of the way. If a click moved 3 lines, 9
    // would become 6.
    EXPECT_EQ(down * 2 / 3, top());
    // Far more clicks than 20 short lines need, so the scrolling has to stop by itself at the end
    // of the text.
    for (int32_t i = 0; i < 40; i++) Click(window, 60, 20, kWheelDown);
    WindowsFixture::Pump();
    EXPECT_GT(top(), 10);
    EXPECT_LT(top(), 20) << "the last lines stay in view";
    EXPECT_EQ(0u, PixelsLeftBehind(window));

    constexpr unsigned kWheelRight = 7;
    constexpr int32_t kFarDown = 4000;
    ASSERT_EQ(0, QXDataPtr(value).SetString(std::string(5000, '\n')));
    strings[0]->DisplayVal(nullptr, value.data, 0);
    TSetFlags(texts[0]->textRec, TGetFlags(texts[0]->textRec) | kHorizontalBar, false);
    TScrollToLine(texts[0]->textRec, kFarDown, kLineToTop, false, 0);
    Click(window, 60, 20, kWheelRight);
    WindowsFixture::Pump();
    EXPECT_EQ(kFarDown, top()) << "the text moves sideways alone";

    ASSERT_EQ(0, QXDataPtr(value).SetString(std::string(200, 'm')));
    strings[0]->DisplayVal(nullptr, value.data, 0);
    // This sets the flags outright instead of adding to them, which drops the vertical bar. One
    // unwrapped line of 200 letters can then move sideways but not down.
    TSetFlags(texts[0]->textRec, kEditable | kUnwrapped | kHorizontalBar, false);
    oUpdate(strings[0], 0);
    WindowsFixture::Pump();
    // The top line stays 0 in a text of one line, so sideways scrolling is seen by comparing
    // pixels.
    const std::vector<uint32_t> before = PictureOf(window);
    Click(window, 60, 20, kWheelDown);
    WindowsFixture::Pump();
    EXPECT_EQ(before, PictureOf(window)) << "only over the bar";
    // y 40 is close to the box's bottom edge at 45, where the horizontal bar lies; y 20 was over
    // the text.
    Click(window, 60, 40, kWheelDown);
    WindowsFixture::Pump();
    EXPECT_NE(before, PictureOf(window));
}

TEST_F(StringThreadTest, ItsScrollBarFollowsTheMouseOnAScrolledPanel) {
    constexpr int kBar = 140, kThumb = 10;
    // Eight digits and seven line breaks make the 15 bytes.
    EXPECT_EQ(0, texts[0]->SetText(reinterpret_cast<const uint8_t*>("1\n2\n3\n4\n5\n6\n7\n8"), 15));
    TSetFlags(texts[0]->textRec, TGetFlags(texts[0]->textRec) | kVerticalBar, false);
    // With a moved origin, window and panel coordinates differ. The press and the moves must be
    // converted alike, or the thumb would jump by the offset.
    SetPaneOrigin(panel->GetPane(), {-10, 0});
    SendMouse(window, ButtonPress, kBar, kThumb);
    for (const int type : {MotionNotify, ButtonRelease}) SendMouse(window, type, kBar, kThumb + 2);
    WindowsFixture::Pump();
    int32_t line = 0;
    TGetTopLine(texts[0]->textRec, &line);
    // The two pixels of the drag come to two of the eight lines.
    EXPECT_EQ(2, line);
}

TEST_F(StringThreadTest, WhatIsTypedBecomesTheValueWhenTheEditEnds) {
    ClickAt(20, 15);
    EXPECT_TRUE(LabelIsEdited(texts[0]));
    Type("hello");
    EXPECT_EQ("hello", Shown());
    // The edit is still open, so the value hasn't changed yet. Enter on the keypad ends the edit
    // and stores the text.
    EXPECT_EQ("", Value());
    Key(XK_KP_Enter);
    EXPECT_EQ("hello", Value());
    EXPECT_FALSE(TIsActive(texts[0]->textRec));

    ClickAt(20, 15);
    Key(XK_End);
    // The main Return key puts a line break into the text here, unlike the keypad's Enter.
    Key(XK_Return);
    Type("you");
    Key(XK_Tab);  // to the other one
    EXPECT_EQ("hello\nyou", Value());
    Type("x");
    // A click into another control ends the edit as Tab does, so "x" is stored in the second
    // string.
    ClickAt(20, 15);
    EXPECT_EQ("x", Value(1));
    Type("y");
    // Escape drops the "y", shows the stored value again and leaves no control with the keys.
    Key(XK_Escape);
    EXPECT_EQ("hello\nyou", Shown());
    EXPECT_EQ(nullptr, HeapExtension(vi->GetFPHeap())->keyFocus);
}
ALSO_WITH_TYPE_DEFS(StringThreadTest, WhatIsTypedBecomesTheValueWhenTheEditEnds);

TEST_F(StringThreadTest, ProgramsAskForItsValueByItsOwnNumber) {
    constexpr uint32_t kValue = 0x6345800;
    PropRequest text(GetStringTDR());
    text.value.SetString("new");
    text.Write(strings[0], {kValue});
    EXPECT_EQ(0, text.error);
    EXPECT_EQ("new", Shown());
    // Emptied first, so that "new" can come back only from the read.
    text.value.SetString("");
    text.Read(strings[0], {kValue});
    EXPECT_EQ("new", TextAt(text.value.data));
}

TEST_F(StringThreadTest, FlagsSayWhatReturnDoesAndWhenTheValueChanges) {
    // With this flag Return ends the edit and stores the text instead of adding a line break.
    texts[0]->objFlags |= kReturnEnds;
    // With this flag each typed character goes into the value at once, while the edit stays open.
    texts[1]->objFlags |= kUpdatesAtOnce;
    ClickAt(20, 15);
    Type("a");
    Key(XK_Return);
    EXPECT_EQ("a", Value());
    ClickAt(20, 60);
    Type("b");
    EXPECT_EQ("b", Value(1));
    Type("c");
    EXPECT_EQ("bc", Value(1));
    EXPECT_TRUE(LabelIsEdited(texts[1]));
}

TEST_F(StringThreadTest, TextGoesThroughTheClipboardButNoPasswords) {
    ClickAt(20, 15);
    Type("abc");
    // The caret stands after "abc", so two steps left select "bc". The cut leaves "a", and pasting
    // twice gives "bcbc".
    Key(XK_Left, ShiftMask);
    Key(XK_Left, ShiftMask);
    Key(XK_x, ControlMask);
    EXPECT_EQ("a", Shown());
    Key(XK_Tab);
    Key(XK_v, ControlMask);
    Key(XK_v, ControlMask);
    EXPECT_EQ("bcbc", Shown(1));
    Key(XK_KP_Enter);
    strings[1]->SetStringDisplayStyle(StringDisplay::kPassword);
    ClickAt(20, 60);
    Key(XK_Home, ShiftMask);
    Key(XK_End, ShiftMask);
    Key(XK_c, ControlMask);
    LongText clipboard("");
    EXPECT_EQ(0, TGetClipboard(*clipboard.Var()));
    // Still the "bc" of the cut: copying from the password display has put nothing on the
    // clipboard.
    EXPECT_EQ("bc", StrOf(*clipboard.Var()));
}

TEST_F(StringThreadTest, ControlMakesShortcutsOfLettersAndTakesWords) {
    ClickAt(20, 15);
    Type("one two");
    // The whole text is selected, so a shortcut wrongly taken as a letter would replace all of it
    // and be noticed.
    Key(XK_Home, ShiftMask);
    Key(XK_q, ControlMask);
    for (const uint32_t modifiers : {uint32_t{kMenuModifier}, 0u}) {  // with a Cyrillic keyboard
        WEvent key = {};
        key.what = weKey;
        key.window = window;
        key.input.virtualKey = vk2ByteChar;
        // The two UTF-8 bytes of the letter, the first one in the low half: 0xD1, then 0x81. With
        // the menu modifier the key leaves the text alone; without it, the letter replaces the
        // selection.
        key.input.character = 0x81D1;
        key.input.modifiers = modifiers;
        WSendEvent(&key);
        EXPECT_EQ(modifiers ? "one two" : "\xD1\x81", Shown());
    }
    Type(" two");
    // Control with Backspace takes the word "two" and leaves the space before it.
    Key(XK_BackSpace, ControlMask);
    EXPECT_EQ("\xD1\x81 ", Shown());
}

TEST_F(StringThreadTest, IndicatorsCanBeReadAndNotChanged) {
    LStrFromPtr(static_cast<LStrHandle*>(strings[0]->owner->DataPtr(strings[0], 0)), 3, "abc");
    strings[0]->owner->SetIndicator(true);
    ClickAt(20, 15);
    // An indicator still accepts the click and starts an edit, but the keys that follow change
    // neither text nor value.
    EXPECT_TRUE(LabelIsEdited(texts[0]));
    Type("x");
    Key(XK_Delete);
    EXPECT_EQ("abc", Shown());
    Key(XK_KP_Enter);
    EXPECT_EQ("abc", Value());
}

TEST_F(StringThreadTest, TheUsersTextStaysWhileTheProgramWritesAnotherValue) {
    LongText now("now"), later("later");
    ClickAt(20, 15);
    // Nothing has been typed in this edit yet, so the program's value is still shown.
    strings[0]->DisplayVal(nullptr, now.Var(), 0);
    EXPECT_EQ("now", Shown());
    Type("x");
    strings[0]->DisplayVal(nullptr, later.Var(), 0);
    // Where the "x" lands depends on the caret that the click has set, so the test only looks for
    // the text that must not appear.
    EXPECT_EQ(std::string::npos, Shown().find("later"));
    Key(XK_KP_Enter);
    strings[0]->DisplayVal(nullptr, later.Var(), 0);
    EXPECT_EQ("later", Shown());
}

TEST_F(StringThreadTest, ADisplayStyleChangesWhatShowsAndIsTyped) {
    const auto set = [&](int32_t style) {
        PropRequest request(GetInt32TDR());
        request.value.SetInt32(style);
        request.Write(strings[0], {0x6345805});
        return request.error;
    };
    LStrFromPtr(static_cast<LStrHandle*>(strings[0]->owner->DataPtr(strings[0], 0)), 4, "a b\n");
    EXPECT_EQ(0, set(1));
    EXPECT_EQ("a\\sb\\n", Shown());
    ClickAt(20, 15);
    Key(XK_Home);
    // The style can't change during an edit: the request fails and the typing below is still read
    // as codes.
    EXPECT_EQ(1190, set(0)) << "while it is edited";
    // In the codes display a backslash and two hex digits make one byte. Typed at the start, \00
    // becomes a zero byte before "a b".
    Key(XK_backslash);
    Type("00");
    Key(XK_KP_Enter);
    // The length is given because the zero byte would otherwise end the literal at once.
    EXPECT_EQ(std::string("\0a b\n", 5), Value());
    EXPECT_EQ("\\00a\\sb\\n", Shown());
    EXPECT_EQ(0, set(3));
    // In the hex display the label holds the bytes themselves, whereas in the codes display the
    // escapes are part of its text.
    EXPECT_EQ(std::string("\0a b\n", 5), Shown());
    // A style out of range is refused, and the hex display chosen before stays.
    EXPECT_EQ(1077, set(4));
    EXPECT_EQ(StringDisplay::kHex, strings[0]->GetStringDisplayStyle());

    PropRequest wraps(GetBooleanTDR());
    EXPECT_EQ(0u, wraps.Write(strings[0], {0x6345812}));
    EXPECT_EQ(1362, wraps.error) << "only in the normal look";
}

TEST_F(StringThreadTest, MethodsAppendToTheValueAndReadItsLines) {
    QXLocalValue text(GetStringTDR()), line(GetInt32TDR()), start(GetInt32TDR()), end(GetInt32TDR());
    text.SetString("one\ntwo");
    uint32_t reply = 0;
    // Both calls append to the value, not to the label alone: "one\ntwo" twice gives
    // "one\ntwoone\ntwo", with no break between.
    for (int i = 0; i < 2; i++) EXPECT_EQ(0, CallMethod(strings[0], 0x6345403, {{}, text}, &reply));
    EXPECT_TRUE(reply & kReplyValueChanged);
    EXPECT_EQ("one\ntwoone\ntwo", Value());
    EXPECT_EQ(Value(), Shown());

    const std::string first = Value();
    auto* const value = static_cast<LStrHandle*>(strings[0]->owner->DataPtr(strings[0], 0));
    const std::string log = first + std::string(5000, '-');
    LStrFromPtr(value, int32_t(log.size()), reinterpret_cast<const uint8_t*>(log.data()));
    // The value was written behind the label's back, so it is drawn first. The append that follows
    // then starts with both in step.
    strings[0]->Draw(nullptr, 4);
    EXPECT_EQ(0, CallMethod(strings[0], 0x6345403, {{}, text}));
    EXPECT_EQ(log + "one\ntwo", Value());
    EXPECT_EQ(Value(), Shown());
    (**value)->str[0] = 'O';  // which nobody has shown yet
    // The label still shows the old first byte. The append must work from the stored value and not
    // write the label's outdated text back over the "O".
    EXPECT_EQ(0, CallMethod(strings[0], 0x6345403, {{}, text}));
    strings[0]->Draw(nullptr, 4);
    EXPECT_EQ("O" + log.substr(1) + "one\ntwoone\ntwo", Value());
    EXPECT_EQ(Value(), Shown());
    // Back to the short text of three lines, which the line numbers below count on.
    LStrFromPtr(value, int32_t(first.size()), reinterpret_cast<const uint8_t*>(first.data()));

    const auto readLine = [&](int32_t number) {
        line.SetInt32(number);
        return CallMethod(strings[0], 0x6345401, {{}, line, text, start, end});
    };
    EXPECT_EQ(0, readLine(1));
    std::string found;
    text.GetString(&found);
    EXPECT_EQ("twoone", found.substr(0, 6));
    EXPECT_EQ(4, start.GetInt32());
    EXPECT_EQ(1088, readLine(7));
}

// A bar beside the text, which follows it, must not make it grow twice.
TEST_F(StringThreadTest, ItsFrameStaysAroundATextOfAnotherSize) {
    constexpr uint32_t kTextSize = 0x6345801, kFitToText = 0x6345400;
    auto* const frame = AddPart<Cosmetic>(strings[0], kCosmeticClass, kFramePart, {3, 8, 47, 152});
    auto* const bar = AddPart<Cosmetic>(strings[0], kCosmeticClass, 119, {5, 140, 45, 150});
    // A chain of masters: the bar follows the text and the text follows the frame. A new text size
    // must reach both neighbours, yet count once for each.
    texts[0]->masterPart = kFramePart;
    bar->masterPart = kTextPart;
    texts[0]->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    bar->howGrow = kMoveWithRight | kStretchTop | kStretchBottom;
    // The frame keeps its margin of 2 pixels at the right and bottom, and the bar keeps to the
    // text's right edge.
    const auto expectAround = [&](int32_t width) {
        const Rect inner = texts[0]->bounds;
        EXPECT_EQ(width, RectWidth(&inner));
        EXPECT_EQ(inner.right + 2, frame->bounds.right);
        EXPECT_EQ(inner.bottom + 2, frame->bounds.bottom);
        EXPECT_EQ(inner.right, bar->bounds.right);
    };
    PropRequest size((MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical());
    size.value.Element(0).SetInt32(30);
    size.value.Element(1).SetInt32(100);
    EXPECT_EQ(0, WriteProperty(strings[0], kTextSize, size.value));
    const int32_t width = RectWidth(&texts[0]->bounds), height = RectHeight(&texts[0]->bounds);
    // The sum, 30 + 100, holds whichever element is the width, so the test doesn't depend on their
    // order.
    EXPECT_EQ(130, width + height);
    expectAround(width);
    QXDataPtr{GetStringTDR(), strings[0]->owner->DataPtr(strings[0], 0)}.SetString("1\n2\n3\n4\n5\n6\n7\n8\n9");
    // Nine lines need more height than the box has. Fitting makes it taller and keeps the width,
    // so the same check is used again.
    EXPECT_EQ(0, CallMethod(strings[0], kFitToText, {}));
    EXPECT_GT(RectHeight(&texts[0]->bounds), height);
    expectAround(width);
}

TEST_F(StringThreadTest, TheMouseSelectsAndTheMiddleButtonPastes) {
    LStrFromPtr(static_cast<LStrHandle*>(strings[0]->owner->DataPtr(strings[0], 0)), 11, "hello world");
    strings[0]->Draw(nullptr, 4);
    const auto drag = [this](int from, int to) {
        SendButton(window, ButtonPress, from, 12);
        SendButton(window, MotionNotify, to, 12);
        SendButton(window, ButtonRelease, to, 12);
        WindowsFixture::Pump();
    };
    drag(12, 140);
    int32_t start, end;
    EXPECT_TRUE(TGetSelection(texts[0]->textRec, &start, &end));
    // The drag covers all 11 characters, although it ends past the last one.
    EXPECT_EQ(11, end - start);
    // The middle button pastes what is selected in the first string, without any copy command.
    Click(window, 20, 60, 2);
    WindowsFixture::Pump();
    EXPECT_EQ("hello world", Shown(1));
    Key(XK_KP_Enter);
    EXPECT_EQ("hello world", Value(1));
}
TEST_F(StringThreadTest, AClickInALongTextLeavesWhatIsBelowTheMouse) {
    std::string lines = "a long line that is wrapped after some of its words";
    for (int32_t i = 0; i < 9; i++) lines += "\n" + std::to_string(i);
    const QXDataPtr value = {GetStringTDR(), strings[0]->owner->DataPtr(strings[0], 0)};
    ASSERT_EQ(0, QXDataPtr(value).SetString(lines));
    strings[0]->Draw(nullptr, 4);
    TextRecord* const text = texts[0]->textRec;
    int32_t start, end, second, top = -1;
    ASSERT_TRUE(TGetLineRange(text, 1, &second, nullptr));

    ClickAt(20, 15);
    Key(XK_End);
    TSetScroll(text, {5, 0});  // the first line is cut
    // Unscrolled, this point would lie in the first line; the 5 pixels of scroll put the second
    // one there. The caret is still in the cut first line, and if the click brought that into
    // view, the text would move away under the mouse.
    ClickAt(12, 6 + TGetLineHeight(text, 0) - 3);
    TGetSelection(text, &start, &end);
    EXPECT_EQ(std::pair(second, second), std::pair(start, end)) << "nothing is selected";

    Key(XK_Home, ControlMask);
    // Three quick clicks select the whole text, but its end must not be scrolled into view.
    for (int click = 0; click < 3; click++) ClickAt(100, 10);
    TGetSelection(text, &start, &end);
    EXPECT_EQ(std::pair(0, int32_t(lines.size())), std::pair(start, end));
    TGetTopLine(text, &top);
    EXPECT_EQ(0, top);
}
TEST_F(StringThreadTest, WhatIsTypedWhileTheMouseSelectsReplacesTheSelection) {
    LStrFromPtr(static_cast<LStrHandle*>(strings[0]->owner->DataPtr(strings[0], 0)), 11, "hello world");
    strings[0]->Draw(nullptr, 4);
    SendButton(window, ButtonPress, 12, 12);
    SendButton(window, MotionNotify, 140, 12);
    // The keys come between press and release, with no Pump before the end. "a" replaces the
    // selection, and "b" must follow it rather than replace it, even though the button is still
    // down.
    SendKey(XK_a);
    SendKey(XK_b);
    SendButton(window, ButtonRelease, 140, 12);
    WindowsFixture::Pump();
    EXPECT_EQ("ab", Shown(0));
}

TEST_F(StringThreadTest, ThePanelMayCloseWhenAnotherControlLosesTheKeys) {
    auto* const leaver = AddControl<Leaver>(panel, kLeaverClass, GetStringTDR(), {90, 10, 95, 20});
    ObjectHeap* const heap = panel->heap;
    EXPECT_EQ(0, SetKeyFocus(heap, leaver, 0, nullptr));
    // The click takes the keys from the leaver, and this then destroys the panel while the string
    // is still handling the press. Nothing of the panel may be touched afterwards.
    gOnLeave = [this] { vi.reset(); };
    ClickAt(20, 15);
    EXPECT_EQ(nullptr, vi.get());
}
TEST_F(StringThreadTest, ThePanelMayCloseWhileItsTextIsPressed) {
    constexpr Rect kPlace = {5, 160, 45, 250};
    auto* const closer = AddControl<Closer>(panel, kCloserClass, GetStringTDR(), kPlace);
    AddText(closer, kTextPart, kPlace);
    ClickAt(170, 15);
    // Closing takes the window away but keeps the heap, so it can still be asked here, unlike in
    // the test before.
    EXPECT_EQ(nullptr, HeapGetWindow(panel->heap));
}
TEST_F(StringThreadTest, ALongTextKeepsAllBytesThatFollowWhatStays) {
    const std::string same(5000, 'a');
    // The two texts share 5000 bytes and then differ by bytes that are not valid UTF-8. The
    // literal is split because a hex escape takes every hex digit after it, so "cd" would become
    // part of \xFE.
    const LongText before(same + "b"), now(same +
                                           "\xFF\xFE"
                                           "cd");
    EXPECT_TRUE(texts[0]->ShowText(**before));
    EXPECT_TRUE(texts[0]->ShowText(**now));
    EXPECT_EQ(same +
                  "\xFF\xFE"
                  "cd",
              Shown());
}
// It is there till the end: the engine's end takes it away.
TEST_F(StringThreadTest, ATipShowsWhatIsCutOff) {
    XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, 0, 0);  // the real mouse would end the tip
    LStrFromPtr(static_cast<LStrHandle*>(strings[0]->owner->DataPtr(strings[0], 0)), 40,
                "a text that is much longer than its box.");
    // Unwrapped, the 40 characters stay on one line and run out of the box at the right.
    TSetFlags(texts[0]->textRec, kUnwrapped | kEditable, false);
    strings[0]->Draw(nullptr, 4);
    SendButton(window, MotionNotify, 70, 15);
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, WTipStripWindow());
    // Over the middle of the text no tip appeared; here, 5 pixels from the right edge, it does.
    SendButton(window, MotionNotify, 145, 15);
    WindowsFixture::Pump();
    EXPECT_NE(nullptr, WTipStripWindow());
}

// The text of an array's element that is being edited, while other elements are drawn with the same control.
TEST_F(StringThreadTest, AnEditedTextWaitsWhileOtherElementsAreDrawn) {
    ClickAt(20, 15);
    Type("mine");
    const LongText other("other");
    {
        // While this holds, the control stands for another element of the array, so its label may
        // show a different text although "mine" is still being edited.
        const PanelStateScope array(gPanelState.arrayElement, static_cast<BasicObject*>(strings[0]));
        EXPECT_TRUE(texts[0]->ShowText(**other));
        EXPECT_EQ("other", Shown());
    }
    // Takes the waiting edit up again: its text is back, it is active, and Enter can store it.
    DoEditText(panel->heap, strings[0]);
    EXPECT_EQ("mine", Shown());
    EXPECT_TRUE(TIsActive(texts[0]->textRec));
    Key(XK_KP_Enter);
    EXPECT_EQ("mine", Value());
}

// A program that waits for a word.
int64_t UntilItIsStop(DSHeader* program, QE*, int64_t state) {
    LStrHandle text = nullptr;
    ReadDCOTransferData(program, 0, &text, kReadAlways, nullptr, nullptr);
    const AutoDSHandle<LStrHandle> owned(text);
    // The null test comes first, since text starts out null and has to be checked before StrOf
    // reads it.
    return text && StrOf(text) == "stop" ? kEndOfDiagram : -state;
}
TEST_F(StringThreadTest, TextReachesTheProgramThatRuns) {
    program = std::make_unique<LoadedVI>(UntilItIsStop, std::vector<Terminal>{{GetStringTDR(), false}});
    program->Init();
    constexpr Rect kPlace = {5, 10, 45, 150};
    auto* const string = AddControl<StdString>(MakeFullPanel(program->vi), kStringClass, GetStringTDR(), kPlace);
    AddText(string, kTextPart, kPlace);
    EXPECT_EQ(0, static_cast<FPDCO*>(string->owner)->ShareData());
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    // From here on the clicks and keys go to the program's own window.
    window = HeapGetWindow(program->vi.GetFPHeap());
    ASSERT_EQ(0, program->vi.Execution().Go());
    ClickAt(20, 15);
    Type("stop");
    // Typing alone doesn't reach the program; the value changes when Enter ends the edit.
    EXPECT_TRUE(program->vi.Execution().IsRunning());
    Key(XK_KP_Enter);
    EXPECT_TRUE(WindowsFixture::PumpUntil([this] { return program->vi.GetExecState() == kVIIsIdle; }));
}

TEST_F(StringThreadTest, ATextOfALimitedLengthKeepsRoomForTheLongestOne) {
    constexpr uint32_t kValue = 0x6332012;
    // This is the place of strings[1], but the control added later gets the clicks.
    const Rect place = {50, 10, 90, 150};
    auto* const limited = AddControl<StdString>(panel, kStringClass, MakeStringTD(nullptr, 5).Canonical(), place);
    AddText(limited, kTextPart, place);
    oUpdate(limited, 0);
    WindowsFixture::Pump();
    PropRequest written(GetStringTDR());
    ASSERT_EQ(0, written.value.SetString("hello"));
    // The type allows 5 bytes, so "much longer" is stored as "much ". After the shorter "ab",
    // there must still be room for all of "hello".
    for (const auto& [typed, value] : {std::pair("ab", "ab"), {"much longer", "much "}}) {
        ClickAt(20, 60);
        // Selects everything, so the second round replaces the "hello" written by the first.
        SelectTextRange(limited->TextPart(), 0, INT_MAX);
        Type(typed);
        Key(XK_KP_Enter);
        EXPECT_EQ(value, TextIn(limited));
        written.Write(limited, {kValue});
        EXPECT_EQ(0, written.error);
        EXPECT_EQ("hello", TextIn(limited));
    }
}

// The value of a damaged panel's control may be something else.
TEST_F(StringThreadTest, AStringOfAnotherTypeShowsNothing) {
    // The data is an integer where a string control expects a handle. The number stored below must
    // not be followed as a pointer, so the label stays empty.
    auto* const odd = AddControl<StdString>(panel, kStringClass, GetInt32TDR(), {5, 10, 45, 150});
    Label* const label = AddText(odd, kTextPart, {5, 10, 45, 150});
    *static_cast<int32_t*>(odd->owner->DataPtr(odd, 0)) = 0x1234;
    odd->Draw(nullptr, 4);
    EXPECT_EQ("", StrOf(label->GetText()));
    // The commit must report failure instead of storing a string over the integer.
    EXPECT_TRUE(odd->CommitStringText(kReplyTextEdited) & kReplyFailed);
}

TEST_F(StringThreadTest, TypedTextStaysWhenAnotherDisplayIsChosen) {
    const Rect beside = {5, 30, 45, 150};
    // Frees the 20 pixels at the left for the part that opens the display menu.
    texts[0]->Size(&beside, 0);
    AddPart<Cosmetic>(strings[0], kCosmeticClass, kFormatPart, {5, 10, 45, 30});
    ClickAt(60, 15);
    Type("abc");
    // The menu is opened during an edit. The typed text is stored before the display changes to
    // hex, so neither value nor label loses it.
    ChooseLast(15, 15);
    EXPECT_EQ(StringDisplay::kHex, strings[0]->GetStringDisplayStyle());
    EXPECT_EQ("abc", Value());
    EXPECT_EQ("abc", Shown());
}

TEST_F(StringThreadTest, PropertiesLeaveTheValueOfAHiddenControl) {
    PropRequest text(GetStringTDR()), number(GetInt32TDR()), flag(GetBooleanTDR());
    // A changed display must leave the value alone, even when the control isn't visible.
    strings[0]->objFlags |= kObjHidden;
    text.value.SetString("new");
    text.Write(strings[0], {0x6345800});
    constexpr uint32_t kDisplay = 0x6345805, kUnicode = 0x634580A;
    number.value.SetInt32(int32_t(StringDisplay::kCodes));
    number.Write(strings[0], {kDisplay});
    flag.value.SetInt32(1);
    flag.Write(strings[0], {kUnicode});
    EXPECT_EQ(0, number.error + flag.error);
    EXPECT_EQ("new", Value());
}

// Without the two strings, because these tests build their own panel before they open it.
class DefinedStringThreadTest : public TextOnPanelTest {};
TEST_F(DefinedStringThreadTest, AStrictTypeDefinitionKeepsItsDisplay) {
    constexpr Rect kPlace = {5, 10, 45, 150}, kBeside = {5, 30, 45, 150}, kGlyph = {5, 10, 45, 30};
    auto* const definition = AddControl<TypeDef>(panel, kTypeDefClass, GetStringTDR(), kPlace);
    auto* const string = AddPart<StdString>(definition, kStringClass, kTypeDefControlPart, kPlace);
    // The string is a part of the definition and works on the same data, so both share one type.
    string->typeDesc = definition->typeDesc;
    AddText(string, kTextPart, kBeside);
    AddPart<Cosmetic>(string, kCosmeticClass, kFormatPart, kGlyph);
    Open();
    for (const bool isStrict : {false, true}) {
        // A stamp other than 0 makes the definition strict, which keeps its display from being
        // changed.
        definition->stamp = isStrict;
        // The first round leaves the hex display behind, so both start from the normal one.
        string->SetStringDisplayStyle(StringDisplay::kNormal);
        if (isStrict)
            ClickAt(15, 15);  // no menu, which would wait for the user
        else
            ChooseLast(15, 15);
        EXPECT_EQ(isStrict ? StringDisplay::kNormal : StringDisplay::kHex, string->GetStringDisplayStyle());
    }
}
TEST_F(DefinedStringThreadTest, TabPassesOverATypeDefinitionThatIsSavedSo) {
    constexpr uint32_t kSkipsTab = 0x6332021;
    constexpr Rect kPlace = {5, 10, 25, 150}, kBelow = {35, 10, 55, 150};
    auto* const definition = AddControl<TypeDef>(panel, kTypeDefClass, GetStringTDR(), kPlace);
    auto* const string = AddPart<StdString>(definition, kStringClass, kTypeDefControlPart, kPlace);
    string->typeDesc = definition->typeDesc;
    AddText(string, kTextPart, kPlace);
    auto* const next = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kBelow);
    AddText(next, kTextPart, kBelow);
    definition->objFlags |= DDO::kTakesFocusKeys;
    // The stream holds no objects. It serves to make a loader, so that EndLoadData can act on the
    // flag set above as it would after a real load.
    const std::string none = HeapStream().Bytes();
    LoadContext context(none.data(), none.size());
    const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(kBinary2, 0, context));
    HeapLoad load(*reader, panel->heap, kRunningVersion, nullptr);
    EXPECT_EQ(0, definition->EndLoadData(load));
    Open();
    // Starts in the lower string each time. While the definition is passed over, Tab comes back to
    // that string, as nothing else takes the keys.
    const auto focusAfterTab = [&] {
        ClickAt(50, 45);
        Key(XK_Tab);
        return HeapExtension(panel->heap)->keyFocus;
    };
    EXPECT_EQ(next, focusAfterTab());
    EXPECT_EQ(0, WriteProperty(definition, kSkipsTab, QXLocalValue(GetBooleanTDR())));  // no longer
    // The keys go to the string inside the definition, not to the definition itself.
    EXPECT_EQ(string, focusAfterTab());
}

}  // namespace
