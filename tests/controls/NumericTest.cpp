/*
 * Drives numeric controls through simulated clicks, keys, wheel turns, pastes and program writes,
 * and checks both the stored value and the text that shows. The fixture builds a control from its
 * parts, Set stores a value with the control's owner and shows it, and Value and Shown read the
 * two results back. Tests of the user's side add their controls, open the panel, click into a
 * text, select and type, and end the edit with a key. Others call the range and step functions
 * directly on a panel that was never opened. Many tables run their rows in order on one control,
 * so a row may depend on the value that the row before it left.
 */
#include "controls/Numeric.h"

#include <clocale>
#include <cmath>
#include <cstring>

#include "controls/Boolean.h"
#include "controls/DataRanges.h"
#include "controls/DefinedControl.h"
#include "controls/IncDec.h"
#include "controls/NumberEditing.h"
#include "controls/UnitEditing.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/TextOnPanel.h"
#include "panel/UsersPlace.h"
#include "panel/WindowPicture.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDFixedPoint.h"
#include "windows/Input.h"
#include "windows/Selections.h"
#include "windows/WindowsPriv.h"

namespace {

// A number with arrows, which shows as saved ones do.
class NumericThreadTest : public TextOnPanelTest {
protected:
    Label* AddLength() {  // a number in metres; its unit
        const TDImpPtr metres = MakeNumericTD(kTCFloat64);
        const TDUnitsImpPtr units(new TDUnitsImp);
        units->SetUnit(3, 1);
        metres.SetUnits(units);
        // The unit is a part of the number, so callers that get this label reach the number again
        // as unit->owner.
        return AddText(Add(metres.Canonical(), {10, 10, 30, 110}, "%.1f"), kUnitLabelPart, {10, 115, 30, 180},
                       kEditable);
    }
    // Rect is top, left, bottom, right. The arrows take the rightmost 17 pixels and share them at
    // half the height. For {10, 10, 30, 110} the text spans 12 to 91 across, the up arrow lies at
    // x 93 to 110 and y 10 to 20, and the down arrow below it at y 20 to 30. Tests rely on this:
    // ClickAt(100, 14) steps up, ClickAt(100, 26) steps down and ClickAt(20, 20) enters the text.
    StdNumeric* Add(const TDImpPtr& type, Rect place, const char* format) {
        auto* const number = AddControl<StdNumeric>(panel, kNumericClass, type, place);
        Rect text = place, up = place, down = place;
        text.right = int16_t(place.right - 17);
        DInsetRect(&text, 2, 2);
        up.left = down.left = int16_t(place.right - 17);
        up.bottom = down.top = int16_t((place.top + place.bottom) / 2);
        auto* const label = static_cast<NumericLabel*>(
            AddText(number, kNumberTextPart, text, kWrapWords | kEditable, kNumericLabelClass));
        EXPECT_EQ(0, LStrFromPtr(&label->format, int32_t(strlen(format)), reinterpret_cast<const uint8_t*>(format)));
        AddArrow(number, kIncrementPart, up, 622);
        AddArrow(number, kDecrementPart, down, 623);
        AddPart<Cosmetic>(number, kCosmeticClass, kFramePart, place)->image = GetPanelImage(301);
        EXPECT_EQ(0, number->InspectState());
        return number;
    }
    static void AddArrow(StdNumeric* number, int16_t id, Rect place, int32_t image) {
        auto* const arrow = AddPart<Cosmetic>(number, kCosmeticClass, id, place);
        arrow->image = GetPanelImage(image);
        arrow->fgColor = 0x404040;
        arrow->bgColor = 0xD0D0D0;
    }
    // Reads the number in the control's own type and converts it to double. Integers beyond 2^53
    // can lose digits here, so tests of such values compare NumberAt results instead.
    static double Value(const StdNumeric* number) {
        return double(NumberAt(SingleNumberType(number), ShownNumber(number)));
    }
    // Stores in the type of the control and then has it shown. Tests that write through DataPtr
    // alone skip the second step and don't check the text afterwards.
    static void Set(StdNumeric* number, double value) {
        StoreNumber(SingleNumberType(number), value, number->owner->DataPtr(number, 0));
        ShowNewNumber(number);
    }
    // The limits are given as doubles whatever type the control has. The range modes are separate:
    // tests set them in dsw.
    static void SetRange(StdNumeric* number, double least, double most, double increment) {
        number->GetRangeItem(StdNumeric::kMinimum).SetDouble(least);
        number->GetRangeItem(StdNumeric::kMaximum).SetDouble(most);
        number->GetRangeItem(StdNumeric::kIncrement).SetDouble(increment);
    }
    static std::string Shown(const StdNumeric* number) { return StrOf(NumberTextOf(number)->GetText()); }
};

// The rows share one control. "wq7" gives 7 because the letters are not taken, and "-" has no
// digits, so the 7 of the row before stays. The format rounds what shows and not what is stored:
// 3.14159 shows as 3.14 but keeps its value.
TEST_F(NumericThreadTest, TheUserTypesANumber) {
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    Set(number, 1.5);
    Open();
    EXPECT_EQ("1.50", Shown(number));
    const struct {
        const char *typed, *shown;
        double value;
    } cases[] = {{"42", "42.00", 42}, {"3.14159", "3.14", 3.14159}, {"wq7", "7.00", 7}, {"-", "7.00", 7}};
    for (const auto& c : cases) {
        ClickAt(20, 20);
        // 100 is beyond the end of these texts, so this selects the whole text and typing replaces
        // it.
        TSetSelection(NumberTextOf(number)->textRec, 0, 100);
        Type(c.typed);
        Key(XK_KP_Enter);
        EXPECT_EQ(c.value, Value(number)) << c.typed;
        EXPECT_EQ(c.shown, Shown(number)) << c.typed;
    }
}

TEST_F(NumericThreadTest, ALongNumberShowsItsBeginningWhenNobodyEditsIt) {
    // The text is 29 pixels wide here, from 12 to 41, which is too little for twelve digits.
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 60}, "%.0f");
    // Without wrapping the digits stay on one line, which can then scroll sideways.
    TSetFlags(NumberTextOf(number)->textRec, kUnwrapped | kEditable, false);
    Set(number, 123456789012);
    Open();
    // The content starts left of its box as long as the text is scrolled towards its end.
    const auto isAtBeginning = [&] {
        Rect outer, content;
        TGetTextBounds(NumberTextOf(number)->textRec, &outer, &content);
        return content.left >= outer.left;
    };
    ClickAt(20, 20);
    Key(XK_End);
    EXPECT_FALSE(isAtBeginning());
    Key(XK_KP_Enter);
    EXPECT_TRUE(isAtBeginning());
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// As spreadsheets copy a cell.
TEST_F(NumericThreadTest, ANumberIsPastedWithoutTheEndOfItsLine) {
    // One line end after the number is dropped, be it "\r\n" or "\n". Text of two lines is refused
    // as a whole, so "4\n5\n" leaves the 3.5 of the row before. The micro sign counts as a prefix:
    // 7 becomes 7e-6. In the binary control the blank between the groups is skipped and the "0b"
    // of the format may be missing: 1010 0101 is 128 + 32 + 4 + 1 = 165.
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    StdNumeric* const bits = Add(GetInt32TDR(), {40, 10, 60, 110}, "0b%b");
    Open();
    const struct {
        const char* pasted;
        double value;
        StdNumeric* to;
    } cases[] = {{"3.5\r\n", 3.5, number},
                 {"4\n5\n", 3.5, number},
                 {"6\n", 6, number},
                 {"7\u00B5\n", 7e-6, number},
                 {"1010 0101\n", 165, bits}};
    for (const auto& c : cases) {
        // The rows go to different controls, so the click is measured from the top of the one in
        // question.
        ClickAt(20, c.to->bounds.top + 10);
        TSetSelection(NumberTextOf(c.to)->textRec, 0, 100);
        AutoDSHandle<LStrHandle> copied;
        ASSERT_EQ(0, StdStringToLStrHandleSafe(c.pasted, copied.Var()));
        ASSERT_EQ(0, TSetClipboard(copied.Get()));
        Key(XK_v, ControlMask);
        Key(XK_KP_Enter);
        EXPECT_EQ(c.value, Value(c.to)) << c.pasted;
    }
}

TEST_F(NumericThreadTest, WhatItsFormatSaysMayBeTypedToo) {
    // Fixed words in the format may be typed again, and fields need no leading zeros: 3 hours 4
    // minutes is 3 * 3600 + 4 * 60 = 11040 seconds. A decimal comma is read although the format
    // writes a point: 59-30,5 is 59 * 60 + 30.5 = 3570.5.
    const struct {
        const char *format, *typed, *shown;
        double value;
    } cases[] = {{"%.1f kg", "6 kg", "6.0 kg", 6},
                 {"%<%H hours %M minutes>t", "3 hours 4 minutes", "03 hours 04 minutes", 11040},
                 {"%<%M-%S%1u>t", "59-30,5", "59-30.5", 3570.5}};
    std::vector<StdNumeric*> numbers;
    for (const auto& c : cases) {
        const auto top = int16_t(10 + 30 * numbers.size());
        numbers.push_back(Add(GetFloat64TDR(), {top, 10, int16_t(top + 20), 190}, c.format));
    }
    Open();
    for (size_t i = 0; i < numbers.size(); i++) {
        ClickAt(20, 20 + 30 * int(i));
        TSetSelection(NumberTextOf(numbers[i])->textRec, 0, 100);
        Type(cases[i].typed);
        Key(XK_KP_Enter);
        EXPECT_EQ(cases[i].value, Value(numbers[i]));
        EXPECT_EQ(cases[i].shown, Shown(numbers[i]));
    }
}

TEST_F(NumericThreadTest, PrefixesAndUnitsMayHaveLettersBeyondAscii) {
    // A prefix may be typed as the micro sign, but this format shows it as "u". Where the unit is
    // part of the format, its letters are accepted and shown as they stand there.
    const struct {
        const char *format, *typed, *shown;
    } cases[] = {{"%.1p", "7\u00B5", "7.0u"},
                 {"%.1p", "7\u00B5m", "0.0"},  // not 7m
                 {"%.1f \u00B5m", "7\u00B5m", "7.0 \u00B5m"},
                 {"%.1f k\u03A9", "7k\u03A9", "7.0 k\u03A9"}};
    std::vector<StdNumeric*> numbers;
    for (const auto& c : cases) {
        const auto top = int16_t(10 + 20 * numbers.size());
        numbers.push_back(Add(GetFloat64TDR(), {top, 10, int16_t(top + 20), 110}, c.format));
    }
    Open();
    for (size_t i = 0; i < numbers.size(); i++) {
        ClickAt(20, 20 + 20 * int(i));
        TSetSelection(NumberTextOf(numbers[i])->textRec, 0, 100);
        // Sends one event for a character, not for a byte. In UTF-8 the letters used here have two
        // bytes with the high bit set, which read as negative chars. Both bytes are copied into
        // the same event, and the loop then steps over the second one. Split into two events,
        // neither half would be a letter.
        for (const char* at = cases[i].typed; *at; at++) {
            WEvent key = {};
            key.what = weKey;
            key.window = window;
            key.input.virtualKey = *at < 0 ? vk2ByteChar : vkAscii;
            std::memcpy(&key.input.character, at, *at < 0 ? 2 : 1);
            at += *at < 0;
            WSendEvent(&key);
        }
        Key(XK_KP_Enter);
        EXPECT_EQ(cases[i].shown, Shown(numbers[i]));
    }
}

// Takes one value through all ways of stepping: 99 goes to 100 by the up arrow, to 98 by two
// clicks on the down arrow, to 101 and back to 98 by the wheel, and then by tens with the keys.
TEST_F(NumericThreadTest, ArrowsKeysAndTheWheelStep) {
    StdNumeric* const number = Add(GetInt32TDR(), {10, 10, 30, 110}, "%d");
    number->mouseWheelSupport = 3;
    Set(number, 99);
    Open();
    ClickAt(100, 14);
    EXPECT_EQ(100, Value(number));
    ClickAt(100, 26);
    ClickAt(100, 26);
    EXPECT_EQ(98, Value(number));
    EXPECT_EQ("98", Shown(number));

    // The wheel counts where the mouse has moved to.
    const auto move = [&](int x) {
        XEvent event = {};
        event.xmotion.type = MotionNotify;
        event.xmotion.display = gDisplay;
        event.xmotion.window = WGetXWindow(window);
        event.xmotion.x = x;
        event.xmotion.y = 20;
        event.xmotion.time = MilliSecs();
        XSendEvent(gDisplay, event.xmotion.window, 0, 0, &event);
        // The motion has to be handled before the wheel turns, since the wheel goes by the last
        // position that the window was told.
        WindowsFixture::Pump();
    };
    move(30);
    move(60);
    // X11 reports the wheel as mouse buttons, 4 for up and 5 for down. Three turns upwards take 98
    // to 101.
    for (const unsigned wheelUp : {4, 4, 4}) Click(window, 60, 20, wheelUp);
    WindowsFixture::Pump();
    EXPECT_EQ(101, Value(number));
    constexpr unsigned kWheelDown = 5;
    for (int i = 0; i < 3; i++) Click(window, 60, 20, kWheelDown);
    WindowsFixture::Pump();
    EXPECT_EQ(98, Value(number));

    // With the caret behind the tens, it is these; it keeps its place when the text grows.
    ClickAt(20, 20);
    // In "98" position 1 is behind the 9, so a step is 10. The result "108" has one more digit in
    // front, and the caret has to move to position 2 to stay behind the tens. If it stayed at 1,
    // the second key would step by 100 and give 208 instead of 118.
    TSetSelection(NumberTextOf(number)->textRec, 1, 1);
    Key(XK_Up);
    EXPECT_EQ(108, Value(number));
    Key(XK_Up);
    EXPECT_EQ(118, Value(number));
    Key(XK_Down);
    EXPECT_EQ(108, Value(number));
}
ALSO_WITH_TYPE_DEFS(NumericThreadTest, ArrowsKeysAndTheWheelStep);

// Calls Doit with a hand-made context and record in place of real mouse events, so that no time
// has to pass between repeats. While the control is disabled the hold goes on, as kReplyTrackOn
// shows, but the value stands still. Once enabled, it counts on from there without a new press.
TEST_F(NumericThreadTest, AHeldArrowWaitsWhileItsControlIsDisabled) {
    StdNumeric* const number = Add(GetInt32TDR(), {10, 10, 30, 110}, "%d");
    Open();
    Part* const arrow = FindPart(number, kIncrementPart);
    NewDoEventContext context;
    const DoitStep at = context.First();
    // The context names the path from the control to its arrow: the first step finds the arrow by
    // its place in partsList, and the next one is the arrow itself.
    InitDoitRec(at, number, FourCC("DDO "), kPartByIndex, ObjListSearch(number->partsList, arrow));
    InitDoitRec(at.Next(), arrow, FourCC("COSM"), kObjectItself, 0);
    ActionRecord record;
    record.partID = kIncrementPart;
    record.step.state = kStepUp;
    const auto hold = [&](int32_t event) {
        record.event.what = event;
        record.step.startMs = MilliSecs() - 1000;  // so that the next step is due
        EXPECT_TRUE(number->Doit(at, kTrackAction, record) & kReplyTrackOn);
        return Value(number);
    };
    // The press steps at once, from 0 to 1. The idle events after it are the repeats.
    EXPECT_EQ(1, hold(weMouseDown));
    EXPECT_EQ(2, hold(weMouseIdle));
    number->objFlags |= kObjDisabled;
    EXPECT_EQ(2, hold(weMouseIdle));
    number->objFlags &= ~uint32_t{kObjDisabled};
    EXPECT_EQ(3, hold(weMouseIdle));
    // No mouse-up ends this hold, so the tracked object is cleared by hand before its control goes
    // away.
    SetTrackedObj(nullptr);
}

// A step is one unit of the digit before the caret, fitted to what the type can store. The
// fixed-point type has 8 fraction bits, so its finest step is 1/256. Behind the 2 of "5.2500" a
// tenth is wanted: 25.6/256 rounds to 26/256 = 0.1015625, which gives 5.3515625. Behind the last
// digit 0.0001 is finer than the type, and the step is 1 instead. The same happens to the
// hundredths of an integer.
TEST_F(NumericThreadTest, TheUpKeyStepsWhatTheTypeCanHold) {
    const auto fixed = [](int32_t bits, int32_t wholeBits) {
        const TDWFixedPoint type = MakeFixedPointTD();
        type->SetEncoding(true, bits, wholeBits);
        return type.Canonical();
    };
    const struct {
        TDImpPtr type;
        const char* format;
        double value;
        int32_t caret;
        double becomes;
    } cases[] = {
        {fixed(16, 8), "%.4f", 5.25, 6, 6.25},  // the last digit that shows is finer than the type
        {fixed(16, 8), "%.4f", 5.25, 3, 5.3515625},
        {GetInt32TDR(), "%.2f", 5, 4, 6},
        {GetInt8TDR(), "%b", -2, 1, -2},  // the sign's digit can't be 2
        {GetInt8TDR(), "%08b", 5, 1, -123},
        {GetFloat32TDR(), "%.1e", 0x1p100, 6, 0x1p100},  // from 1.3E+30 to 1E+40
    };
    std::vector<StdNumeric*> numbers;
    for (const auto& c : cases) {
        // The rows are only 15 pixels high so that six fit below each other. The clicks further
        // down use the same spacing.
        const auto top = int16_t(5 + 15 * numbers.size());
        numbers.push_back(Add(c.type, {top, 10, int16_t(top + 15), 110}, c.format));
        Set(numbers.back(), c.value);
    }
    Open();
    for (size_t i = 0; i < numbers.size(); i++) {
        const auto& c = cases[i];
        ClickAt(20, int(12 + 15 * i));
        // In "%08b" position 1 is behind the top bit. Setting it turns 00000101 into 10000101,
        // which is -123 in eight signed bits. In the "%b" row that bit is already 1, so nothing
        // changes. In "1.3E+30" position 6 is behind the tens of the exponent, and 1E+40 is more
        // than a float32 holds, so the value stays.
        TSetSelection(NumberTextOf(numbers[i])->textRec, c.caret, c.caret);
        Key(XK_Up);
        EXPECT_EQ(c.becomes, Value(numbers[i])) << c.format << ' ' << c.value << ' ' << c.caret;
    }

    int64_t unit = 0;
    const TDWFixedPoint fractions = MakeFixedPointTD();
    // With 64 fraction bits and no whole bits the type ends below 1, so its unit step can't be 1
    // and is a tenth. It is stored as a count of 2^-64, which ldexp turns back into 0.1.
    fractions->SetEncoding(false, 64, 0);
    StoreUnitIncrement(fractions, &unit);
    EXPECT_NEAR(0.1, std::ldexp(double(unit), -64), 1e-15);
}

TEST_F(NumericThreadTest, TheUpKeyStepsTheDigitThatWasTypedLast) {
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    Open();
    Key(XK_Tab);
    Type("5");
    // The step turns "5" into a text with two decimals. It has to be the step of the ones, where
    // the user typed, and not of the hundredths at the end of the new text.
    Key(XK_Up);  // the text has decimals now
    EXPECT_EQ(6, Value(number));
}

// Whether the program leaves the last one there, or writes another.
TEST_F(NumericThreadTest, AfterABoundKeyTheNextDigitsBeginANewNumber) {
    // Return is bound to the button, so it ends the edit while the keys keep going to the number.
    // The digits after it must replace the old text. Otherwise 450 typed after 400 would be added
    // to it.
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    auto* const button = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {50, 10, 70, 60});
    KeyMap(panel->heap).bind({vkReturn, 0, 0}, button, KeyAction::Toggle);
    Open();
    Key(XK_Tab);
    for (const int32_t entered : {400, 450, 5000}) {
        Type(std::to_string(entered));
        Key(XK_Return);
        EXPECT_EQ(entered, Value(number));
        // The second round has the program write another value after the key. The 5000 that
        // follows has to begin anew in that case too.
        if (entered == 450) Set(number, 0);
    }
    // In front of "5000.00" the caret stands for the first digit, the thousands. Nothing is typed
    // between the two steps, so Return leaves the caret there and the second step is 1000 again.
    Key(XK_Home);
    for (const int32_t stepped : {6000, 7000}) {  // he hasn't typed, and stays at his digit
        Key(XK_Up);
        EXPECT_EQ(stepped, Value(number));
        Key(XK_Return);
    }
}

TEST_F(NumericThreadTest, WhoTypesMinutesStaysThereAfterABoundKey) {
    // Right moves from the hours to the minutes, where 30 is typed. The step after the edit then
    // adds a minute: 31 * 60 = 1860 seconds. At the hours it would add 3600.
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%^<%H:%M:%S>T");
    Open();
    Key(XK_Tab);
    Key(XK_Right);
    Type("30");
    // The place is recorded before the edit is finished, because finishing writes the text anew.
    // Return puts the user back afterwards.
    const UsersPlace user(panel->heap);
    FinishKeyFocusEdit(panel->heap);
    user.Return(true);
    Key(XK_Up);
    EXPECT_EQ(31 * 60, Value(number));
}

TEST_F(NumericThreadTest, AfterAMenuItsUserGoesOnTyping) {
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    Open();
    Key(XK_Tab);
    Type("123");
    const UsersPlace user(panel->heap);
    FinishKeyFocusEdit(panel->heap);
    // Return is called without an argument here, and the caret is behind the 3 again. Backspace
    // takes the 3 away and the 5 follows the 12, which makes 125. With the whole text selected, as
    // after a bound key, it would be 5.
    user.Return();
    Key(XK_BackSpace);
    Type("5");
    FinishKeyFocusEdit(panel->heap);
    EXPECT_EQ(125, Value(number));
}

TEST_F(NumericThreadTest, ARunningProgramFollowsTheNumber) {
    // The diagram reads its terminal each time it is called and ends once it finds 3 there. The
    // test can therefore tell from the program's state that the steps arrived in its data.
    const auto untilItIsThree = [](DSHeader* data, QE*, int64_t state) -> int64_t {
        int32_t value = 0;
        ReadDCOTransferData(data, 0, &value, kReadAlways, nullptr, nullptr);
        return value == 3 ? kEndOfDiagram : -state;
    };
    program = std::make_unique<LoadedVI>(untilItIsThree, std::vector<Terminal>{{GetInt32TDR(), false}});
    program->Init();
    // The number has to belong to the panel of this program, which replaces the fixture's own.
    // That is why the window is opened and looked up by hand and not with Open.
    panel = MakeFullPanel(program->vi);
    StdNumeric* const number = Add(GetInt32TDR(), {10, 10, 30, 110}, "%d");
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    window = HeapGetWindow(program->vi.GetFPHeap());
    ASSERT_EQ(0, program->vi.Execution().Go());
    for (int32_t i = 1; i <= 3; i++) {
        // Until the third click the terminal holds less than 3, so the program must still be
        // running before each click.
        EXPECT_TRUE(program->vi.Execution().IsRunning());
        ClickAt(100, 14);
        EXPECT_EQ(i, Value(number));
    }
    // The diagram notices the 3 on its next call, not within the click, so the events are pumped
    // until the program is idle.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
}

// A write during an edit changes the value but not the text. Escape drops what was typed and shows
// the value that was written meanwhile, 7, not the one from before the edit.
TEST_F(NumericThreadTest, WhatIsBeingTypedStaysWhenTheProgramWrites) {
    StdNumeric* const number = Add(GetInt32TDR(), {10, 10, 30, 110}, "%d");
    Open();
    ClickAt(20, 20);
    Type("12");
    const std::string typed = Shown(number);
    Set(number, 7);
    EXPECT_EQ(typed, Shown(number));
    Key(XK_Escape);
    EXPECT_EQ("7", Shown(number));
}

// Without its point a number would be ten times as large.
TEST_F(NumericThreadTest, TakesWhatAnInputMethodMakesOfItsKeys) {
    // Copied into a string because the pointer that setlocale returns may be overwritten by the
    // next call. It is needed at the end to put the locale back for other tests.
    const std::string before = setlocale(LC_CTYPE, nullptr);
    ASSERT_TRUE(setlocale(LC_CTYPE, "C.utf8"));
    // The wide digits, the wide point, colon and space, the minus sign U+2212 and also the long
    // vowel mark and the ideographic full stop stand for their ASCII counterparts. What shows is
    // in ASCII again, except for marks that the format itself writes wide.
    const struct {
        const char* format;
        std::string typed;
        const char* shown;
    } cases[] = {{"%.2f", "\u30FC\uFF11\uFF12\u3002\uFF15", "-12.50"},
                 {"%.2f", "\u2212\uFF11\uFF12\uFF0E\uFF15", "-12.50"},
                 {"%^<%d %H:%M>T", "\uFF12\u3000\uFF13\uFF1A\uFF14", "02 03:04"},
                 {"%^<%H\uFF1A%M>T", "\uFF13\uFF1A\uFF14", "03\uFF1A04"}};  // the format's own mark is wide
    std::vector<StdNumeric*> numbers;
    for (const auto& c : cases) {
        const auto top = int16_t(10 + 20 * numbers.size());
        numbers.push_back(Add(GetFloat64TDR(), {top, 10, int16_t(top + 20), 110}, c.format));
    }
    Open();
    // The same characters are taken once as keys and once from the clipboard, and both have to
    // give the same text.
    for (const bool isPasted : {false, true}) {
        for (size_t i = 0; i < numbers.size(); i++) {
            const std::string& typed = cases[i].typed;
            // Resets the number, so that the pasted round can't pass with the result that the
            // typed round left.
            Set(numbers[i], 1.0);
            ClickAt(20, 20 + 20 * int(i));
            TSetSelection(NumberTextOf(numbers[i])->textRec, 0, 100);
            // These characters all have three bytes in UTF-8, so each pass sends one whole
            // character. A row with a shorter one would be cut in the wrong places.
            for (size_t at = 0; at < typed.size() && !isPasted; at += 3) {
                WEvent key = {};
                key.what = weKey;
                key.window = window;
                key.input.virtualKey = vk4ByteChar;
                memcpy(&key.input.character, typed.data() + at, 3);
                WDispatchEvent(&key);
            }
            if (isPasted) {
                AutoDSHandle<LStrHandle> copied;
                ASSERT_EQ(0, StdStringToLStrHandleSafe(typed, copied.Var()));
                ASSERT_EQ(0, TSetClipboard(copied.Get()));
                Key(XK_v, ControlMask);
            }
            Key(XK_KP_Enter);
            EXPECT_EQ(cases[i].shown, Shown(numbers[i])) << typed << isPasted;
        }
    }
    setlocale(LC_CTYPE, before.c_str());
}

// Number pads have one key for it, which writes a comma in some countries.
TEST_F(NumericThreadTest, TheDecimalKeyWritesTheSignOfTheNumber) {
    // Both controls get the same key in both rounds. The format decides what it writes: a point in
    // the first, a comma in the second, whose format begins with "%,;".
    StdNumeric* const numbers[] = {Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f"),
                                   Add(GetFloat64TDR(), {40, 10, 60, 110}, "%,;%.2f")};
    Open();
    for (const char sign : {',', '.'}) {
        for (int i = 0; i < 2; i++) {
            // Starts from 1, so that the second sign is not checked against what the first one
            // left.
            Set(numbers[i], 1);
            ClickAt(20, 20 + 30 * i);
            TSetSelection(NumberTextOf(numbers[i])->textRec, 0, 100);
            Type("24");
            WEvent key = {};
            key.what = weKey;
            key.window = window;
            key.input.virtualKey = vkAscii;
            key.input.character = static_cast<uint8_t>(sign);
            // This modifier marks the key as one of the number pad. The character alone wouldn't
            // tell it from a comma or point typed on the main keys.
            key.input.modifiers = kKeypadModifier;
            WDispatchEvent(&key);
            Type("9");
            Key(XK_KP_Enter);
        }
        EXPECT_EQ("24.90", Shown(numbers[0])) << sign;
        EXPECT_EQ("24,90", Shown(numbers[1])) << sign;
    }
}

// The modes say what may be done to a value outside 0 to 10 or beside the steps. Without a fitting
// mode the value stays and the status is kOutOfRange. With one it is changed and the status is
// kRangeStatus. 3.3 is 6.6 steps of 0.5, so it goes to 3.5 or down to 3, and 3.25 lies halfway and
// goes up. 0.3 counts as being on a step of 0.1 although their quotient is not exactly 3 in
// doubles, so its status is 0. NAN becomes the greatest value.
TEST_F(NumericThreadTest, AValueIsBroughtIntoItsRange) {
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    const struct {
        uint16_t modes;
        double increment, value, becomes;
        uint32_t status;
    } cases[] = {
        {0, 0, 12, 12, kOutOfRange},
        {kLowersToMost, 0, 12, 10, kRangeStatus},
        {kRaisesToLeast, 0, 12, 12, kOutOfRange},
        {kRaisesToLeast, 0, -1, 0, kRangeStatus},
        {kStepsToNearest, 0.5, 3.3, 3.5, kRangeStatus},
        {kStepsToNearest, 0.5, 3.25, 3.5, kRangeStatus},
        {kStepsDown, 0.5, 3.3, 3, kRangeStatus},
        {kStepsUp, 0.5, 3.3, 3.5, kRangeStatus},
        {kStepsUp, 0.1, 0.3, 0.3, 0},
        {0, 1, 2.0000001, 2.0000001, kOutOfRange},
        {DDO::kRangeBits, 0, NAN, 10, kRangeStatus},
    };
    for (const auto& c : cases) {
        SetRange(number, 0, 10, c.increment);
        number->dsw = c.modes;
        double value = c.value;
        EXPECT_EQ(c.status, CoerceVal(number, &value)) << c.modes << ' ' << c.value;
        EXPECT_DOUBLE_EQ(c.becomes, value) << c.modes << ' ' << c.value;
    }
    // An indicator shows what it is given: its range is ignored and not even reported.
    number->objFlags |= kObjIndicator;
    double value = 12;
    EXPECT_EQ(0u, CoerceVal(number, &value));

    StdNumeric* const integer = Add(GetInt32TDR(), {40, 10, 60, 110}, "%d");
    // The least value is no multiple of 10. The results are multiples of 10 all the same, so the
    // steps count from zero here and not from the least value. -16 goes to -20, as the nearest
    // step is meant by distance and not by cutting off digits.
    SetRange(integer, INT32_MIN, INT32_MAX, 10);
    integer->dsw = kStepsToNearest;
    for (const auto& [typed, becomes] : {std::pair{10, 10}, {12, 10}, {-14, -10}, {-16, -20}}) {
        int32_t count = typed;
        CoerceVal(integer, &count);
        EXPECT_EQ(becomes, count) << typed;
    }
}

// Rounding puts them a little beside the steps.
TEST_F(NumericThreadTest, ValuesOnTheStepsStay) {
    // Covers steps that have no exact binary form. From 0.1 in steps of 1, 4.1 is just under 4
    // steps in doubles, and plain rounding down would make it 3.1. Three steps of 0.1 come to
    // slightly more than 0.3, yet the result may not pass that limit. Where the range starts above
    // zero the steps count from its least value: 0.5 goes back to 0.001 in steps of 2.5.
    const struct {
        const TDImpPtr& type;
        double least, most, increment;
        uint16_t mode;
        // Long double, because the int64 rows have more digits than the 53 bits of a double can
        // keep.
        long double value, becomes;
    } cases[] = {
        {GetFloat32TDR(), 0, 1000, 0.01, kStepsUp, 500, 500},
        {GetFloat32TDR(), 0, 1000, 0.01, kStepsUp, 999.99, 999.99},
        {GetFloat32TDR(), 0, 1000, 0.01, kStepsUp, 999.993, 1000},
        {GetFloat64TDR(), 0.1, 10, 1, kStepsDown, 4.1, 4.1},
        {GetInt64TDR(), 0, 9e18, 5, kStepsDown, 12345678901234565, 12345678901234565},
        {GetInt64TDR(), 0, 9e18, 5, kStepsDown, 12345678901234569, 12345678901234565},
        {GetFloat64TDR(), -10, 10, 0.1, kStepsToNearest, 0.03, 0},
        {GetFloat64TDR(), -1e6, 1e6, 1, kStepsToNearest, 0.3, 0},
        {GetFloat64TDR(), 0, 0.3, 0.1, kStepsToNearest, 0.29, 0.3},
        {GetFloat64TDR(), 0, 20, 0.1, kStepsToNearest, 10.25, 10.3},
        {GetFloat64TDR(), -10, 20, 0.1, kStepsToNearest, 0.33, 0.3},
        {GetFloat32TDR(), 0.001, 10, 2.5, kStepsToNearest, 0.5, 0.001},
    };
    for (const auto& c : cases) {
        StdNumeric* const number = Add(c.type, {10, 10, 30, 110}, "%f");
        SetRange(number, c.least, c.most, c.increment);
        number->dsw = c.mode;
        // The expected value goes through the same type as the tested one. Both are then rounded
        // alike and can be compared exactly.
        alignas(16) uint8_t value[16] = {}, becomes[16] = {};
        StoreNumber(c.type, c.value, value);
        StoreNumber(c.type, c.becomes, becomes);
        CoerceVal(number, value);
        EXPECT_EQ(NumberAt(c.type, becomes), NumberAt(c.type, value)) << c.value << " by " << c.increment;
    }
}

// The search names a control only when asked to by the modes. With them set on the owner and the
// panel it reports the 12 but doesn't change it.
TEST_F(NumericThreadTest, APanelMayAskForValuesWithinTheirRange) {
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    SetRange(number, 0, 10, 0);
    number->dsw = 0;
    auto& value = *static_cast<double*>(number->owner->DataPtr(number, 0));
    value = 12;
    EXPECT_EQ("", FindControlOutOfRange(panel->heap)) << "it may be, usually";
    static_cast<FPDCO*>(number->owner)->dsw = panel->dsw = kLowersToMost;
    EXPECT_NE("", FindControlOutOfRange(panel->heap));
    EXPECT_EQ(12, value);
    auto* const owner = static_cast<FPDCO*>(number->owner);
    // The owner now holds the number inside a type definition, and the search has to find it in
    // there as well.
    owner->ddo = PutIntoTypeDef(number);
    EXPECT_NE("", FindControlOutOfRange(panel->heap));
    value = 10;
    EXPECT_EQ("", FindControlOutOfRange(panel->heap));
}

// A step that would leave the range or the type is not taken, so 127 stays in an int8 and 0
// doesn't wrap in a uint64. It is no failure either. With an increment of 0 the step is 1, as the
// two steps from 10 to 12 show.
TEST_F(NumericThreadTest, StepsEndAtTheLimits) {
    const TDWFixedPoint teens = MakeFixedPointTD();
    teens->SetEncoding(false, 16, 8);
    teens->SetRange(16, 8, FXP::FromInt64(5), FXP::FromInt64(20), FXP::FromDouble(0.5));
    const struct {
        const TDImpPtr& type;
        double value, most, increment;
        uint16_t modes;
        bool up;
        int32_t steps;
        double becomes;
    } cases[] = {
        {GetInt8TDR(), 127, 127, 0, 0, true, 1, 127},
        {GetInt8TDR(), 126, 127, 0, 0, true, 1, 127},
        {GetUInt64TDR(), 0, 9, 0, 0, false, 1, 0},
        {GetFloat64TDR(), 0.3, 9, 0.1, 0, false, 3, 0},
        {GetInt32TDR(), 10, 12, 5, 0, true, 1, 10},
        {GetFloat64TDR(), 9.5, 10, 1, 0, true, 1, 9.6},  // a tenth still fits
        {GetFloat64TDR(), 9.5, 10, 1, kLowersToMost, true, 1, 9.5},
        {teens, 10, 20, 0, 0, true, 2, 12},
        {teens, 10, 20, 2.5, kStepsToNearest, true, 1, 12.5},
        {GetFloat64TDR(), 0, 2, 0.1, kLowersToMost, true, 20, 2},
        {GetFloat64TDR(), 0, 0.3, 0.1, 0, true, 3, 0.3},
        {GetFloat64TDR(), 0, M_PI, M_PI / 180, kLowersToMost, true, 180, M_PI},  // degrees
        {GetFloat32TDR(), 500, 600, 0.01, kStepsUp, true, 300, 503},
        {GetFloat32TDR(), 12345.0078125, 1e9, 1, 0, true, 1, 12346.0078125},  // the other digits stay
        {GetFloat32TDR(), 4093138, 1e9, 10, 0, false, 1, 4093128},
        {GetFloat64TDR(), 2100652160458.79, 1e15, 1, 0, true, 1, 2100652160459.79},
    };
    // A step adds to the value and doesn't move it onto multiples of the increment unless a mode
    // asks for it: 4093138 less 10 is 4093128, not 4093130.
    for (const auto& c : cases) {
        StdNumeric* const number = Add(c.type, {10, 10, 30, 110}, "%f");
        SetRange(number, 0, c.most, c.increment);
        number->dsw = c.modes;
        StoreNumber(c.type, c.value, number->owner->DataPtr(number, 0));
        for (int32_t i = 0; i < c.steps; i++) {
            ActionRecord record;
            record.step.state = c.up ? kStepUp : kStepDown;
            EXPECT_FALSE(IncDecUpdateSNum(number, record) & kReplyFailed);
        }
        EXPECT_DOUBLE_EQ(c.becomes, Value(number)) << c.value << ' ' << c.increment;
    }
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%f");
    // Near a million, doubles are about 1e-10 apart. Counting the steps from the least value would
    // leave such an error in the result, and this is compared exactly.
    SetRange(number, -1e6, 1e6, 0.01);
    *static_cast<double*>(number->owner->DataPtr(number, 0)) = 0.46;
    ActionRecord record;
    record.step.state = kStepDown;
    IncDecUpdateSNum(number, record);
    EXPECT_EQ(0.45, Value(number)) << "however far the least value is";
}

// A program can leave its text empty until there is a new value. A step begins at the old one.
TEST_F(NumericThreadTest, ItStepsAlsoWithTheCaretBehindItsDigits) {
    // 12340 shows as "12.34k", and position 6 is behind the prefix. The step is that of the last
    // digit, a hundredth of a thousand, so 10 are added. Infinity stays as it is.
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2p");
    Set(number, 12340);
    Open();
    ClickAt(20, 20);
    const auto step = [&](KeySym key) {
        TSetSelection(NumberTextOf(number)->textRec, 6, 6);
        Key(key);
        return Shown(number);
    };
    EXPECT_EQ("12.35k", step(XK_Up));
    Set(number, INFINITY);
    EXPECT_EQ("Inf", step(XK_Down));
}

TEST_F(NumericThreadTest, AComplexNumberHasNoStepsAndIsTypedOn) {
    StdNumeric* const number = Add(MakeNumericTD(kTCComplex128).Canonical(), {10, 10, 30, 110}, "%.1f");
    Open();
    Key(XK_Tab);
    Type("7");
    Key(XK_Up);
    Type("5");
    Key(XK_KP_Enter);
    // Read from the shown data itself, whose first double is the real part. The Up key between 7
    // and 5 neither stepped nor ended the typing, so both digits make one number.
    EXPECT_EQ(75, *static_cast<const double*>(ShownNumber(number)));
}

TEST_F(NumericThreadTest, StepsShowWhatWasLeftEmpty) {
    StdNumeric* const number = Add(GetInt32TDR(), {10, 10, 30, 110}, "%d");
    Set(number, 123);
    Open();
    PropRequest empty(GetBooleanTDR());
    constexpr uint32_t kEmptyId = 0x633BC09;
    *static_cast<uint8_t*>(empty.value.data) = true;
    // This empties the text and leaves the value at 123. The step starts from that value, which
    // also brings the text back.
    empty.Write(number, {kEmptyId});
    ASSERT_EQ("", Shown(number));
    ClickAt(20, 20);
    Key(XK_Up);
    EXPECT_EQ(124, Value(number));
    EXPECT_EQ("124", Shown(number));
}

TEST_F(NumericThreadTest, AnIndicatorHasNoArrows) {
    StdNumeric* const number = Add(GetInt32TDR(), {10, 10, 30, 110}, "%d");
    Open();
    number->SetIndicator(true);
    EXPECT_TRUE(PartIsHidden(number, kIncrementPart));
    EXPECT_TRUE(PartIsHidden(number, kDecrementPart));
    // The right edge of the control is at 110, less the inset of 2. With arrows the text ended at
    // 91.
    EXPECT_EQ(108, NumberTextOf(number)->bounds.right) << "the text has their room";
    ClickAt(20, 20);
    Key(XK_Up);
    Type("5");
    Key(XK_KP_Enter);
    EXPECT_EQ(0, Value(number));
    number->SetIndicator(false);
    EXPECT_TRUE(PartIsHidden(number, kIncrementPart)) << "whoever wants them shows them";
}

TEST_F(NumericThreadTest, StepsAreInTheUnitThatShows) {
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
    const TDUnitsImpPtr units(new TDUnitsImp);
    units->SetUnit(3, 1);
    metres.SetUnits(units);
    StdNumeric* const number = Add(metres.Canonical(), {10, 10, 30, 110}, "%.1f");
    Label* const unit = AddText(number, kUnitLabelPart, {10, 115, 30, 150});
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("cm"), 2));
    // The value is stored in metres and shows in centimetres. The arrow adds 1 in the unit that
    // shows, which is 0.01 in the value.
    Set(number, 1.5);
    Open();
    EXPECT_EQ("150.0", Shown(number));
    ClickAt(100, 14);
    EXPECT_DOUBLE_EQ(1.51, Value(number));
    ClickAt(20, 20);
    // In "151.0" position 1 is behind the hundreds, so the key adds 100 cm.
    TSetSelection(NumberTextOf(number)->textRec, 1, 1);
    Key(XK_Up);
    EXPECT_EQ("251.0", Shown(number));
}

TEST_F(NumericThreadTest, StepsOfTemperaturesCountFromTheZeroThatShows) {
    const TDImpPtr kelvins = MakeNumericTD(kTCFloat64);
    const TDUnitsImpPtr units(new TDUnitsImp);
    units->SetUnit(6, 1);
    kelvins.SetUnits(units);
    StdNumeric* const number = Add(kelvins.Canonical(), {10, 10, 30, 110}, "%.3f");
    Label* const unit = AddText(number, kUnitLabelPart, {10, 115, 30, 150});
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("degC"), 4));
    ASSERT_EQ(0, number->MakeRange());
    PropRequest increment(GetFloat64TDR());
    // An increment is a difference, so it must not be shifted like a temperature when it is
    // converted, and it has to read back exactly. The 0.5 written last is the one used below.
    for (const double by : {0.1, 0.5}) {
        increment.value.SetDouble(by);
        increment.Write(number, {0x633B007});
        increment.Read(number, {0x633B007});
        EXPECT_EQ(by, increment.value.GetDouble());
    }
    // Counted in whole steps from 0 K, 20 degrees, which are 293.15 K, would go to 293.0 K and
    // show as 19.850. Counted from the zero that shows, 20 is already on a step, and -0.1 goes to
    // 0.000 without a minus sign.
    number->dsw = kStepsToNearest;
    Open();
    for (const auto& [typed, shown] : {std::pair{"20", "20.000"}, {"20.3", "20.500"}, {"-0.1", "0.000"}}) {
        ClickAt(20, 20);
        TSetSelection(NumberTextOf(number)->textRec, 0, 100);
        Type(typed);
        Key(XK_KP_Enter);
        EXPECT_EQ(shown, Shown(number));
    }
    ClickAt(100, 14);
    EXPECT_EQ("0.500", Shown(number));
}

TEST_F(NumericThreadTest, ItsValueShowsInTheUnitThatTheUserNames) {
    Label* const unit = AddLength();
    auto* const number = static_cast<StdNumeric*>(unit->owner);
    // Widens the control to cover the unit label, which ends at 180.
    number->bounds.right = 180;
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("cm"), 2));
    Set(number, 1.5);
    Open();
    // A unit changes how the value shows and never the value, which stays at 1.5 metres. "kg" is
    // of another kind, so the unit from the row before comes back. In "m qq" the unknown part is
    // kept and marked with a question mark, and the number then shows in metres. In kilometres one
    // decimal is too coarse for 0.0015 and shows 0.0.
    const struct {
        const char *typed, *unit, *shown;
        KeySym end = XK_KP_Enter;
    } cases[] = {{"mm", "mm", "1500.0"},
                 {"kg", "mm", "1500.0"},
                 {"m qq", "m ?qq", "1.5"},
                 {"cm", "cm", "150.0", XK_Return},
                 {"km", "km", "0.0"}};
    for (const auto& c : cases) {
        ClickAt(120, 20);
        TSetSelection(unit->textRec, 0, 100);
        Type(c.typed);
        Key(c.end);
        EXPECT_EQ(c.unit, StrOf(unit->GetText())) << c.typed;
        EXPECT_EQ(c.shown, Shown(number)) << c.typed;
        EXPECT_DOUBLE_EQ(1.5, Value(number)) << c.typed;
    }
    ClickAt(120, 20);
    Type("qq");
    Key(XK_Escape);
    EXPECT_EQ("km", StrOf(unit->GetText()));
    EXPECT_EQ("0.0", Shown(number));
    for (const auto& [key, shown] : {std::pair{XK_x, "1.5"}, {XK_v, "0.0"}}) {  // takes the "k" away, and back
        ClickAt(120, 20);
        // The comparison serves as the end of the selection: 1 for cutting, which selects the "k",
        // and 0 for pasting, which puts the caret in front of the "m".
        TSetSelection(unit->textRec, 0, key == XK_x);
        Key(key, ControlMask);
        Key(XK_Return);
        EXPECT_EQ(shown, Shown(number));
    }
    StdNumeric* const next = Add(GetInt32TDR(), {40, 10, 60, 110}, "%d");
    ClickAt(120, 20);
    TSetSelection(unit->textRec, 0, 100);
    Type("mm");
    // Leaving the label with Tab also takes over the unit. The 5 then goes to the next control and
    // not into this one.
    Key(XK_Tab);
    Type("5");
    Key(XK_KP_Enter);
    EXPECT_EQ("1500.0", Shown(number));
    EXPECT_EQ("5", Shown(next));
}

// Without a valid unit the number is one of the type's own unit.
TEST_F(NumericThreadTest, ItsValueShowsWithoutTheUnitThatIsRefused) {
    Label* const unit = AddLength();
    auto* const number = static_cast<StdNumeric*>(unit->owner);
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("cm"), 2));
    Set(number, 1.5);
    Open();
    ASSERT_EQ("150.0", Shown(number));
    // Made before the text changes, so that it can tell the new unit from the one that was there.
    const NumberUnitEdit edit(number);
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("qq"), 2));
    edit.TakeOver();
    EXPECT_EQ("?qq", StrOf(unit->GetText()));
    EXPECT_EQ("1.5", Shown(number));
}

TEST_F(NumericThreadTest, ProgramsNameTheUnitAndTheText) {
    constexpr uint32_t kText = 0x632D800;
    Label* const unit = AddLength();
    auto* const number = static_cast<StdNumeric*>(unit->owner);
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("cm"), 2));
    Set(number, 1.5);
    Open();
    PropRequest value(GetStringTDR());
    // Writes the text of one object, either the unit's label or the number's own text. Both
    // helpers share the request, so the value is set anew each time.
    const auto write = [&](BasicObject* object, const char* text) {
        EXPECT_EQ(0, value.value.SetString(text));
        return WriteProperty(object, kText, value.value);
    };
    const auto writeUnit = [&](const char* text) {  // of the number
        EXPECT_EQ(0, value.value.SetString(text));
        // The two IDs are a path: the first leads from the number to its unit label, the second is
        // the text of that label.
        value.Write(number, {0x633B00A, kText});
        return value.error;
    };
    EXPECT_EQ(0, write(unit, "mm"));
    EXPECT_EQ("1500.0", Shown(number));
    EXPECT_EQ(0, writeUnit("m"));
    EXPECT_EQ("1.5", Shown(number));
    // One unit is of the wrong kind and the other unknown. Both give the same error and leave the
    // old unit, unlike what a user types, which may be kept with a mark.
    for (const char* const wrong : {"kg", "qq"}) {
        EXPECT_EQ(1128, writeUnit(wrong));
        EXPECT_EQ("m", StrOf(unit->GetText()));
    }
    for (const bool isOfNumber : {true, false}) {  // the user is typing metres
        ClickAt(20, 20);
        TSetSelection(NumberTextOf(number)->textRec, 0, 100);
        Type("2");
        // The unit changes while the 2 is still being edited. It was typed as metres and has to
        // stay 2 metres, whichever way the program names the new unit.
        EXPECT_EQ(0, isOfNumber ? writeUnit("cm") : write(unit, "mm"));
        Key(XK_KP_Enter);
        EXPECT_DOUBLE_EQ(2, Value(number));
        EXPECT_EQ(0, writeUnit("m"));
    }
    EXPECT_EQ(0, write(NumberTextOf(number), "2.5"));
    EXPECT_DOUBLE_EQ(2.5, Value(number)) << "what shows is the value";
}

TEST_F(NumericThreadTest, ItsRadixChangesOnlyTheDigits) {
    StdNumeric* const number = Add(GetInt32TDR(), {10, 10, 30, 110}, "<%04d>");
    Set(number, 48);
    EXPECT_EQ(kDecimalItem, number->DisplayItem());
    // The least width of 4 and the brackets stay when the radix changes. 48 is 30 in hex and 60 in
    // octal, both filled with zeros, while its binary form has six digits and is not cut.
    const struct {
        NumericMenuItem item;
        const char* shown;
    } cases[] = {{kHexItem, "<0030>"}, {kOctalItem, "<0060>"}, {kBinaryItem, "<110000>"}, {kDecimalItem, "<0048>"}};
    for (const auto& c : cases) {
        number->SetDisplayItem(c.item);
        EXPECT_EQ(c.item, number->DisplayItem());
        EXPECT_EQ(c.shown, Shown(number));
    }
}

TEST_F(NumericThreadTest, ItsFrameStaysAroundAFormatOfMoreLines) {
    constexpr uint32_t kFormat = 0x633B00F, kFormatOfText = 0x632E403;
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    NumericLabel* const text = NumberTextOf(number);
    // The text stretches with the frame on all sides and the part below moves with its bottom
    // edge. When the number of lines changes, all three have to move together.
    text->masterPart = kFramePart;
    text->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    auto* const below = AddPart<Cosmetic>(number, kCosmeticClass, kGlyphCompanionPart, {32, 10, 40, 30});
    below->image = GetPanelImage(301);
    below->masterPart = kFramePart;
    below->howGrow = kMoveWithBottom;
    Open();
    PropRequest format(GetStringTDR());
    int32_t height = 0;
    for (const char* const lines : {"%.3f", "%.2f\nvolts", "%.2f", "%.2f\nvolts\nat most"}) {
        for (const bool ofText : {false, true}) {
            // The added blank makes the second write a different format with the same number of
            // lines. The height must then be the one that the first write gave.
            format.value.SetString(ofText ? std::string(lines) + " " : lines);
            EXPECT_EQ(0, WriteProperty(ofText ? static_cast<BasicObject*>(text) : number,
                                       ofText ? kFormatOfText : kFormat, format.value));
            Rect inner = FindPart(number, kFramePart)->bounds;
            DInsetRect(&inner, 2, 2);
            EXPECT_EQ(inner.top, text->bounds.top) << lines;
            EXPECT_EQ(inner.bottom, text->bounds.bottom) << lines;
            EXPECT_EQ(inner.left, text->bounds.left) << lines;
            EXPECT_TRUE(!ofText || height == RectHeight(&inner)) << lines;
            height = RectHeight(&inner);
            // The part starts at 32 and the frame ends at 30. With the inset of 2 that makes 4
            // pixels, which have to stay when the frame grows or shrinks.
            EXPECT_EQ(inner.bottom + 4, below->bounds.top) << lines;
            EXPECT_EQ(0u, PixelsLeftBehind(window)) << lines;
        }
    }
    EXPECT_GT(height, 30);
}

TEST_F(NumericThreadTest, ProgramsReadAndChangeItsRange) {
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    SetRange(number, 0, 10, 1);
    number->dsw = kLowersToMost;
    Set(number, 7);
    PropRequest maximum(GetFloat64TDR());
    constexpr uint32_t kMaximumId = 0x633B006, kMinimumId = 0x633B005, kFormatTextId = 0x633B00F;
    maximum.value.SetDouble(5);
    // A new limit applies to the present value at once: 7 is lowered to 5, and the reply says that
    // the value changed.
    EXPECT_TRUE(maximum.Write(number, {kMaximumId}) & kReplyValueChanged);
    EXPECT_EQ(5, Value(number));
    // The two limits trade places, so the least value never exceeds the greatest. The range is
    // then -3 to 0, and the value, which was 5, is lowered to 0. The next text shows that.
    maximum.value.SetDouble(-3);  // below the minimum: it is that now
    maximum.Write(number, {kMaximumId});
    maximum.Read(number, {kMinimumId});
    EXPECT_EQ(-3, maximum.value.GetDouble());
    maximum.Read(number, {kMaximumId});
    EXPECT_EQ(0, maximum.value.GetDouble());

    PropRequest format(GetStringTDR());
    format.value.SetString("%.4f V");
    format.Write(number, {kFormatTextId});
    EXPECT_EQ(0, format.error);
    EXPECT_EQ("0.0000 V", Shown(number));
    maximum.Read(number, {0x633B00A});  // it has no unit
    EXPECT_EQ(0, maximum.error);
    // A floating-point number has no hex digits to show, so the format is refused.
    format.value.SetString("%x");
    format.Write(number, {kFormatTextId});
    EXPECT_EQ(1077, format.error);
}

TEST_F(NumericThreadTest, ProgramsReadWhichRangeWasWantedAndWhichThereIs) {
    const TDWFixedPoint type = MakeFixedPointTD();
    type->SetEncoding(false, 8, 4);
    type->SetRange(8, 4, FXP::FromInt64(1), FXP::FromInt64(10), FXP::FromDouble(0.5));
    StdNumeric* const number = Add(type.Canonical(), {10, 10, 30, 110}, "%.2f");
    PropRequest value(GetFloat64TDR());
    // The first three IDs read the range that was set in the type. The other three read what its
    // bits can hold: with 4 whole and 4 fraction bits that is 0 to 255/16 = 15.9375 in steps of
    // 1/16 = 0.0625.
    for (const auto& [id, expected] : {std::pair{0x633B017u, 1.0},
                                       {0x633B018u, 10.0},
                                       {0x633B019u, 0.5},
                                       {0x633B01Bu, 0.0},
                                       {0x633B01Cu, 15.9375},
                                       {0x633B01Du, 0.0625}}) {
        value.Read(number, {id});
        EXPECT_EQ(0, value.error);
        EXPECT_EQ(expected, value.value.GetDouble()) << std::hex << id;
    }
}

TEST_F(NumericThreadTest, ProgramsWriteMinusZeroOverZero) {
    StdNumeric* const number = Add(GetFloat64TDR(), {10, 10, 30, 110}, "%.2f");
    PropRequest value(GetFloat64TDR());
    // Minus zero and zero are equal when compared as numbers, so a check by value would miss both
    // changes. Writing the same zero twice must not count as a change.
    for (const double written : {-0.0, 0.0}) {
        value.value.SetDouble(written);
        EXPECT_TRUE(value.Write(number, {0x6332012}) & kReplyValueChanged);
        EXPECT_EQ(std::signbit(written), std::signbit(Value(number)));
        EXPECT_FALSE(value.Write(number, {0x6332012}) & kReplyValueChanged) << "it has that value";
    }
}

TEST_F(NumericThreadTest, WhatIsTypedKeepsItsMeaningWhenAProgramChangesTheFormat) {
    StdNumeric* const number = Add(GetInt32TDR(), {10, 10, 30, 110}, "%d");
    Open();
    ClickAt(20, 20);
    TSetSelection(NumberTextOf(number)->textRec, 0, 100);
    PropRequest format(GetStringTDR());
    // A format that is refused must not disturb the typing: the 2 still follows the 1. The format
    // that is accepted afterwards doesn't reinterpret the text either. "12" remains decimal, where
    // hex would make it 18, and shows as "C" after the edit.
    Type("1");
    format.value.SetString("%");
    format.Write(number, {0x633B00F});
    EXPECT_EQ(1077, format.error);
    Type("2");
    format.value.SetString("%x");
    format.Write(number, {0x633B00F});
    EXPECT_EQ(0, format.error);
    Key(XK_KP_Enter);
    EXPECT_EQ(12, Value(number));
    EXPECT_EQ("C", Shown(number));
}

// A damaged panel may have any part where a number shows.
TEST_F(NumericThreadTest, OtherPartsAreNotGivenTheNumber) {
    constexpr int32_t kClasses[] = {kNumericClass, kRingClass, kSlideClass, kTimeStampClass, kTabControlClass};
    DDO* controls[std::size(kClasses)];
    for (size_t i = 0; i < std::size(kClasses); i++) {
        const Rect place = {10, 10, 30, 110};
        controls[i] = AddControl<DDO>(panel, kClasses[i], GetInt32TDR(), place);
        // These are plain labels under the IDs where a number's text would be. The code that shows
        // the value has to check the class of the part and not trust its ID, or it would treat a
        // label as something it is not.
        AddText(controls[i], kNumberTextPart, place);
        AddText(controls[i], kValueDisplayPart, place);
    }
    Open();
    for (DDO* const control : controls) {
        auto* const value = static_cast<int32_t*>(control->owner->DataPtr(control, 0));
        *value = 1;
        control->DisplayVal(nullptr, value, 0);
        for (const int32_t part : {kNumberTextPart, kValueDisplayPart})
            EXPECT_EQ("", StrOf(static_cast<Label*>(FindPart(control, part))->GetText())) << ObjClassId(control);
    }
}

}  // namespace
