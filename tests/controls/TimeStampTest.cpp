/*
 * Exercises a time stamp control on an open panel: stepping and typing its fields, its calendar
 * dialog, its range and the loading of that range. The fixture adds one control whose label has a
 * format, and that format decides which fields the text has and whether they are in universal or
 * local time. Tests usually write a value into the control's data, redraw it, act through keys,
 * clicks or direct calls, and compare the text shown afterwards. A format, range or increment that
 * differs from the fixture's is set before the action that depends on it. Limits and values are
 * written with the fraction first, then the seconds.
 */
#include "controls/TimeStamp.h"

#include "AppTexts.h"
#include "QXManager/DisplayFormat.h"
#include "QXManager/TimeManager.h"
#include "QXManager/Zone.h"
#include "controls/Array.h"
#include "controls/Boolean.h"
#include "controls/DataRanges.h"
#include "controls/DefinedControl.h"
#include "controls/IncDec.h"
#include "controls/NumberEditing.h"
#include "data/MeasurementData.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/NumericChars.h"
#include "heapobjs/SaveTags.h"
#include "panel/KeyFocus.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "panel/UsersPlace.h"
#include "panel/VIWindows.h"
#include "saveload/HeapStream.h"
#include "tdcore/TDArray.h"
#include "windows/Input.h"

namespace {

class TimeStampThreadTest : public TextOnPanelTest {
protected:
    // The base fixture comes first because the control goes onto its panel; if it fails, nothing
    // here runs. The control and its limits are complete before Open.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        ASSERT_EQ(0, InitMDTClasses());
        const Rect place = {10, 10, 30, 190};
        stamp = AddControl<StdAbsTime>(panel, kTimeStampClass, GetTimestampTDR(), place);
        text = AddDate(stamp, place);
        // The widest limits, so that dates far apart can be shown and typed; tests of the range
        // put narrower ones here.
        stamp->absTime_min = {0, kEarliestTime};
        stamp->absTime_max = {0, kLatestTime};
        Open();
    }
    // The reverse order of SetUp: the classes are given up after the base fixture has been torn
    // down.
    void TearDown() override {
        TextOnPanelTest::TearDown();
        UninitMDTClasses();
    }
    // Static and with the control as an argument, because the element of an array needs such a
    // label too.
    static NumericLabel* AddDate(StdAbsTime* to, Rect place) {
        auto* const label =
            static_cast<NumericLabel*>(AddText(to, kNumberTextPart, place, kWrapWords | kEditable, kNumericLabelClass));
        // The ^ asks for universal time, so the zone of the machine does not matter. Formats
        // without it, in some tests below, show local time and need a Zone.
        const std::string format = "%^<%Y-%m-%d %H:%M:%S>T";
        EXPECT_EQ(0,
                  LStrFromPtr(&label->format, int32_t(format.size()), reinterpret_cast<const uint8_t*>(format.data())));
        return label;
    }
    // Takes the hour as universal time, writes the result straight into the data that the owner
    // keeps for the control, and then has the text made anew. The ASSERT leaves this method only,
    // not the test that called it.
    void Set(int year, int month, int day, int hour) {
        const QXDateRec date = {0, 0, 0, hour, day, month, year, 0, 0, 0};
        ASSERT_EQ(0, QXDateRecToATime128(&date, true, static_cast<ATime128*>(stamp->owner->DataPtr(stamp, 0))));
        ShowNewNumber(stamp);
    }
    std::string Shown() const { return StrOf(text->GetText()); }

    StdAbsTime* stamp = nullptr;
    NumericLabel* text = nullptr;
};

TEST_F(TimeStampThreadTest, TheArrowKeysStepTheFieldWithTheCaret) {
    Set(2021, 1, 15, 12);
    EXPECT_EQ("2021-01-15 12:00:00", Shown());
    ClickAt(20, 20);
    // The cases build on each other. Carets count characters: in "2021-01-15 12:00:00" 2 lies in
    // the year, 6 in the month, 9 in the day, 12 in the hour and 18 in the seconds. The last case
    // borrows across fields, from 11:00:00 to 10:59:59.
    const struct {
        int32_t caret;
        KeySym key;
        const char* shown;
    } cases[] = {{6, XK_Up, "2021-02-15 12:00:00"},    {6, XK_Up, "2021-03-15 12:00:00"},
                 {2, XK_Down, "2020-03-15 12:00:00"},  {9, XK_Up, "2020-03-16 12:00:00"},
                 {12, XK_Down, "2020-03-16 11:00:00"}, {18, XK_Down, "2020-03-16 10:59:59"}};
    for (const auto& c : cases) {
        TSetSelection(text->textRec, c.caret, c.caret);
        Key(c.key);
        EXPECT_EQ(c.shown, Shown());
    }
    int32_t start, end;
    TGetSelection(text->textRec, &start, &end);
    // A step leaves its whole field selected, here the seconds at 17 to 19, so that Left can go on
    // to the minutes at 14 to 16.
    EXPECT_EQ(std::pair(17, 19), std::pair(start, end));
    Key(XK_Left);
    // Ending the edit would lose the user's place in the text, so it is noted before and restored
    // after; the minutes must still be selected.
    const UsersPlace user(panel->heap);
    FinishKeyFocusEdit(panel->heap);
    user.Return(true);  // as after a bound key
    TGetSelection(text->textRec, &start, &end);
    EXPECT_EQ(std::pair(14, 16), std::pair(start, end));
    // The typed 30 replaces the selected minutes. After the edit is finished and the place
    // restored, Up must act on the minutes again, from 30 to 31.
    Type("30");
    const UsersPlace inMinutes(panel->heap);
    FinishKeyFocusEdit(panel->heap);
    inMinutes.Return(true);
    Key(XK_Up);
    EXPECT_EQ("2020-03-16 10:31:59", Shown());

    // A month later there is no 31st, so the day falls back to the last one of February.
    Set(2021, 1, 31, 12);
    TSetSelection(text->textRec, 6, 6);
    Key(XK_Up);
    EXPECT_EQ("2021-02-28 12:00:00", Shown());
}
ALSO_WITH_TYPE_DEFS(TimeStampThreadTest, TheArrowKeysStepTheFieldWithTheCaret);

TEST_F(TimeStampThreadTest, DaysAndWeeksKeepTheTimeOfDayAlsoWhenClocksChange) {
    // Central European time: one hour ahead of universal time, two in summer, with changes on the
    // last Sundays of March and October. In 2026 these are March 29 and October 25.
    const Zone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    const std::string format = "%<%U %Y-%m-%d %H:%M>T";
    ASSERT_EQ(0, LStrFromPtr(&text->format, int32_t(format.size()), reinterpret_cast<const uint8_t*>(format.data())));
    const struct {
        int month, day, hour;  // in universal time
        int32_t caret;
        StepState state;
        // In the first case 22:00 universal time on October 24 is midnight of the 25th. That day
        // has 25 hours, so adding 86400 seconds would show 23:00 on the 25th instead of midnight
        // on the 26th. Caret 13 ends the day field and caret 2 the week number, whose step is
        // seven days.
        const char *once, *held;  // three times
    } cases[] = {{10, 24, 22, 13, kStepUp, "43 2026-10-26 00:00", "43 2026-10-28 00:00"},
                 {10, 23, 22, 13, kStepUp, "43 2026-10-25 00:00", "43 2026-10-27 00:00"},
                 {3, 29, 22, 13, kStepDown, "13 2026-03-29 00:00", "12 2026-03-27 00:00"},
                 {10, 21, 10, 2, kStepUp, "43 2026-10-28 12:00", "45 2026-11-11 12:00"}};
    for (const auto& c : cases) {
        Set(2026, c.month, c.day, c.hour);
        ActionRecord record;
        record.step.state = c.state;
        record.step.end = c.caret;
        IncDecUpdateSNum(stamp, record);
        EXPECT_EQ(c.once, Shown());
        record.step.state = c.state == kStepUp ? kStepUpAgain : kStepDownAgain;
        // Two repeats follow the first step, one plain and one with Shift, and together they move
        // two more units: the 26th becomes the 28th. Shift does not enlarge the step of a date
        // field.
        for (const uint32_t modifiers : {0u, uint32_t{kShiftModifier}}) {
            record.event.input.modifiers = modifiers;
            record.step.startMs -= 1000;  // it has been held so long
            IncDecUpdateSNum(stamp, record);
        }
        EXPECT_EQ(c.held, Shown());
    }
}

TEST_F(TimeStampThreadTest, ATimeThatIsRoundedStepsByItsIncrementAtLeast) {
    stamp->dsw = kStepsToNearest;
    // Rounding counts from the least time, so a least time of 0 puts the 900-second steps on the
    // quarters of an hour.
    stamp->absTime_min = {0, 0};
    stamp->absTime_inc = 900;
    Set(2021, 1, 15, 12);
    ClickAt(20, 20);
    // One minute or one second more would be rounded back to 12:00, and the arrow would seem dead;
    // the step grows to 15 minutes instead. An hour is more than the increment and stays an hour:
    // 12:15 becomes 13:15.
    const struct {
        int32_t caret;
        KeySym key;
        const char* shown;
    } cases[] = {{15, XK_Up, "2021-01-15 12:15:00"},
                 {18, XK_Up, "2021-01-15 12:30:00"},
                 {15, XK_Down, "2021-01-15 12:15:00"},
                 {12, XK_Up, "2021-01-15 13:15:00"}};
    for (const auto& c : cases) {
        TSetSelection(text->textRec, c.caret, c.caret);
        Key(c.key);
        EXPECT_EQ(c.shown, Shown());
    }
}

TEST_F(TimeStampThreadTest, ADoubleClickSelectsTheFieldUnderIt) {
    Set(2021, 1, 15, 12);
    const struct {
        // The text to the left of the click. Its measured width gives the point, so the test does
        // not depend on the font: 15 characters end inside the minutes, 9 inside the day.
        std::string before;
        int32_t start, end;
    } cases[] = {{"2021-01-15 12:0", 14, 16}, {"2021-01-1", 8, 10}};
    for (const auto& c : cases) {
        Point32 before;
        TMeasureText(reinterpret_cast<const uint8_t*>(c.before.data()), int32_t(c.before.size()),
                     TGetFont(text->textRec), &before);
        const int x = text->bounds.left + 1 + before.h;
        ClickAt(x, 20);
        ClickAt(x, 20);
        int32_t start, end;
        TGetSelection(text->textRec, &start, &end);
        EXPECT_EQ(std::pair(c.start, c.end), std::pair(start, end));
    }
}

TEST_F(TimeStampThreadTest, TheNextFieldIsFoundBehindAShorterOne) {
    Set(2021, 1, 15, 12);
    ClickAt(20, 20);
    // Typing 9 over the hour 12 makes the text one character shorter, so the minutes move from 14
    // to 13. Right has to find them in the text as it is now, or 30 would land in the wrong place.
    TSetSelection(text->textRec, 11, 13);
    Type("9");
    Key(XK_Right);
    Type("30");
    Key(XK_KP_Enter);
    EXPECT_EQ("2021-01-15 09:30:00", Shown());

    const std::string format = "%^<%Y%m%d>T";  // nothing tells where its fields end
    ASSERT_EQ(0, LStrFromPtr(&text->format, int32_t(format.size()), reinterpret_cast<const uint8_t*>(format.data())));
    Set(2021, 10, 15, 12);
    ClickAt(20, 20);
    // The 9 turns 20211015 into 2021109. Left must still select the month at 4 to 6, although
    // there are no separators and the day has only one digit.
    TSetSelection(text->textRec, 6, 8);
    Type("9");
    Key(XK_Left);
    int32_t start, end;
    TGetSelection(text->textRec, &start, &end);
    EXPECT_EQ(std::pair(4, 6), std::pair(start, end));
}

TEST_F(TimeStampThreadTest, OneThatWasNeverSetShowsNoDate) {
    EXPECT_EQ("YYYY-MM-DD 00:00:00", Shown());
    ClickAt(20, 20);
    // The end lies beyond the 19 characters, which selects the whole text. Only a date is typed,
    // and the time remains the midnight that was shown.
    TSetSelection(text->textRec, 0, 100);
    Type("2021-01-15");
    Key(XK_KP_Enter);
    EXPECT_EQ("2021-01-15 00:00:00", Shown());
}

// In a damaged panel the value can have any type, and the text can be any label.
TEST_F(TimeStampThreadTest, NobodyGetsAValueOfAnotherType) {
    const Rect place = {40, 10, 60, 190};
    auto* const other = AddControl<StdAbsTime>(panel, kTimeStampClass, GetBooleanTDR(), place);
    AddText(other, kNumberTextPart, place, kWrapWords, kMultiLabelClass);
    // A single byte allocated for a Boolean. Reading it as a time, which takes 16 bytes, would run
    // past the end of the allocation.
    const auto value = std::make_unique<uint8_t>(1);
    other->Draw(value.get(), 0);

    BasicObject* const controller = stamp->owner;
    ASSERT_TRUE(controller->DataPtr(stamp, 0));
    // With the stamp as its owner, the other control must get null from the controller, not a
    // pointer to data of a type that it does not have. The real owner is put back below, before
    // the panel is torn down.
    BasicObject* const its = std::exchange(other->owner, stamp);
    EXPECT_FALSE(controller->DataPtr(other, 0));
    other->owner = its;
}

TEST_F(TimeStampThreadTest, AnIncrementBeyondAllTimesGetsSmaller) {
    Set(2021, 1, 15, 12);
    stamp->absTime_inc = 1e300;
    ActionRecord record;
    record.step.state = kStepUp;
    // No caret in a field, so the step comes from the increment. As 1e300 seconds lead beyond the
    // greatest time, a smaller step is taken, which here comes to one year.
    record.step.end = -1;
    EXPECT_FALSE(IncDecUpdateSNum(stamp, record) & kReplyFailed);
    EXPECT_EQ("2022-01-15 12:00:00", Shown());
}

TEST_F(TimeStampThreadTest, StepsOfFractionsReachTheLimit) {
    stamp->absTime_min = {0, 1000};
    stamp->absTime_max = {0, 1003};
    // 0.1 has no exact binary form, so thirty steps can add up to slightly less than 3 seconds.
    // Rounding down would then stop a step short of 1003, but the limit has to be reached exactly,
    // with a fraction of 0.
    stamp->dsw = kStepsDown | kLowersToMost;
    for (const auto& [increment, steps] : {std::pair{0.1, 30}, {1.5, 2}}) {
        auto& time = *static_cast<ATime128*>(stamp->owner->DataPtr(stamp, 0));
        time = stamp->absTime_min;
        stamp->absTime_inc = increment;
        for (int32_t i = 0; i < steps; i++) {
            // A new record for each pass makes every step a first one, not the repeat of a held
            // button.
            ActionRecord record;
            record.step.state = kStepUp;
            record.step.end = -1;
            IncDecUpdateSNum(stamp, record);
        }
        EXPECT_EQ(std::pair(int64_t{1003}, uint64_t{0}), std::pair(time.seconds, time.fraction)) << increment;
    }
}

TEST_F(TimeStampThreadTest, OneThatWasNeverSetShowsWhatToType) {
    ShowNewNumber(stamp);
    EXPECT_EQ("YYYY-MM-DD 00:00:00", Shown());
    ClickAt(20, 20);
    TSetSelection(text->textRec, 0, 10);
    // Month and day may be typed with one digit; the text gets its two digits back when the edit
    // ends.
    Type("2024-5-6");
    Key(XK_KP_Enter);
    EXPECT_EQ("2024-05-06 00:00:00", Shown());
}

TEST_F(TimeStampThreadTest, OneThatWasNeverSetStepsFromTheMidnightThatItShows) {
    const std::string format = "%<%H:%M %d.%m.%Y>T";
    ASSERT_EQ(0, LStrFromPtr(&text->format, int32_t(format.size()), reinterpret_cast<const uint8_t*>(format.data())));
    // A value of 0 is the start of 1904 in universal time, which is 19:00 on December 31, 1903 in
    // EST5. The text shows 00:00 nevertheless, so a step has to start from local midnight: one
    // minute up gives 00:01 on January 1, not 19:01 the day before.
    const struct {
        const char* zone;
        int32_t caret;
        KeySym key;
        const char* shown;
    } cases[] = {{"EST5", 4, XK_Up, "00:01 01.01.1904"},
                 {"CET-1", 4, XK_Up, "00:01 01.01.1904"},
                 {"CET-1", 1, XK_Up, "01:00 01.01.1904"},  // 0 in universal time, as one that was never set
                 {"UTC0", 4, XK_Down, "23:59 31.12.1903"}};
    for (const auto& c : cases) {
        const Zone zone(c.zone);
        *static_cast<ATime128*>(stamp->owner->DataPtr(stamp, 0)) = {};
        ShowNewNumber(stamp);
        EXPECT_EQ("00:00 DD.MM.YYYY", Shown());
        ClickAt(20, 20);
        TSetSelection(text->textRec, c.caret, c.caret);
        Key(c.key);
        EXPECT_EQ(c.shown, Shown()) << c.zone;
        // Ends the edit, so that the next case can put 0 into the data and begin afresh.
        Key(XK_KP_Enter);
    }
}

// Makes Answer of the other fixture public, so that tests which do not derive from it can call it.
struct DialogUser : DialogUserTest {
    using DialogUserTest::Answer;
};
void AddBrowseButton(StdAbsTime* stamp, Rect place) {
    auto* const button = AddPart<StdBool>(stamp, kBooleanClass, kBrowsePart, place);
    button->typeDesc = AddTypeToVI(stamp->heap, GetBooleanTDR());
    button->objFlags |= StdBool::kOnRelease;
    AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, place);
    // The control has to reach as far as its button. In the fixture it ends at 190, and a click at
    // 197 on a button from 195 to 199 would otherwise lie outside it.
    stamp->bounds.right = place.right;
}

TEST_F(TimeStampThreadTest, ItsButtonOpensTheCalendar) {
    const AppTexts texts;
    // 02:00 universal time on the 15th is 22:00 on the 14th here. If the calendar used local time,
    // choosing the 20th would give 02:00 on the 21st.
    const Zone behind("<-04>4");  // the control shows universal time, and so does its calendar
    AddBrowseButton(stamp, {10, 195, 30, 199});
    Set(2021, 1, 15, 2);
    // The answer is arranged before the click that opens the dialog. The messages are pumped after
    // each key, so that the dialog has handled it before the next one arrives.
    DialogUser::Answer([](WindHandle dialog) {
        for (const KeySym key : {XK_2, XK_0, XK_Return}) ::SendKey(dialog, key), WindowsFixture::Pump();
    });
    ClickAt(197, 20);
    EXPECT_EQ("2021-01-20 02:00:00", Shown());
    ClickAt(20, 20);
    // Changes the seconds from 00 to 07 without ending the edit. The click on the button must take
    // over this text before the calendar opens, as the calendar is then accepted unchanged.
    for (const KeySym key : {XK_End, XK_BackSpace, XK_7}) Key(key);
    DialogUser::Answer([](WindHandle dialog) { ::SendKey(dialog, XK_Return); });
    ClickAt(197, 20);
    EXPECT_EQ("2021-01-20 02:00:07", Shown()) << "typed before";
}

TEST_F(TimeStampThreadTest, TheCalendarOfOneThatWasNeverSetBeginsAtItsMidnight) {
    const AppTexts texts;
    const Zone zone("EST5");
    AddBrowseButton(stamp, {10, 195, 30, 199});
    const std::string format = "%<%H.%M %d.%m.%Y>T";
    ASSERT_EQ(0, LStrFromPtr(&text->format, int32_t(format.size()), reinterpret_cast<const uint8_t*>(format.data())));
    ShowNewNumber(stamp);
    // Accepting the calendar unchanged comes first and must leave the control without a date. Then
    // only the year is changed, which gives January 1 at midnight; starting from the bare 0 would
    // give 19.00 on December 31, 2026.
    for (const bool chooses : {false, true}) {
        DialogUser::Answer([chooses](WindHandle dialog) {
            constexpr int32_t kYear = 3;
            const double year = 2026;
            if (chooses) DlgSetCtrlVal(HeapFromWindow(dialog), kYear, kNumberValue, &year);
            ::SendKey(dialog, XK_Return);
        });
        ClickAt(197, 20);
        EXPECT_EQ(chooses ? "00.00 01.01.2026" : "00.00 DD.MM.YYYY", Shown());
    }
}

TEST_F(TimeStampThreadTest, TheCalendarGivesOnlyDatesThatExist) {
    // The numbers of the dialog's controls, by which DlgSetCtrlVal finds them.
    enum Field : int32_t { kDay = 1, kMonth, kYear, kHour, kMinute, kSecond };
    // Months count from 0, so 1 is February, and the 31st becomes the 28th. Years of two digits
    // fall into a nearby century, 25 into 2025 and 69 into 1969, while 150 is raised to 1600 and
    // 99999 lowered to 9999. Other fields stop at their ends; 1e30 fits into no integer, so it has
    // to be limited before it is converted.
    const struct {
        Field field;
        double typed;
        const char* shown;
    } cases[] = {{kMonth, 1, "2021-02-28 12:00:00"},     {kDay, 99, "2021-01-31 12:00:00"},
                 {kDay, 0, "2021-01-01 12:00:00"},       {kYear, 25, "2025-01-31 12:00:00"},
                 {kYear, 69, "1969-01-31 12:00:00"},     {kYear, 99999, "9999-01-31 12:00:00"},
                 {kYear, 150, "1600-01-31 12:00:00"},    {kHour, 25, "2021-01-31 23:00:00"},
                 {kMinute, 1e30, "2021-01-31 12:59:00"}, {kSecond, 75, "2021-01-31 12:00:59"},
                 {kSecond, -1, "2021-01-31 12:00:00"}};
    const AppTexts texts;
    AddBrowseButton(stamp, {10, 195, 30, 199});
    for (const auto& c : cases) {
        Set(2021, 1, 31, 12);
        DialogUser::Answer([&c](WindHandle dialog) {
            EXPECT_EQ(0, DlgSetCtrlVal(HeapFromWindow(dialog), c.field, kNumberValue, &c.typed));
            ::SendKey(dialog, XK_Return);
        });
        ClickAt(197, 20);
        EXPECT_EQ(c.shown, Shown()) << c.field << " " << c.typed;
    }
}

TEST_F(TimeStampThreadTest, ACancelledCalendarAddsNoElements) {
    constexpr Rect kCells = {40, 10, 100, 190}, kFirst = {40, 10, 60, 190};
    const AppTexts texts;
    const TDImpPtr type = MakeArrayTD(1, GetTimestampTDR());
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, kCells);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, kCells);
    // The element belongs to the array and not directly to the panel, so its owner, bounds and
    // type are set by hand.
    auto* const element = static_cast<StdAbsTime*>(NewObject(panel->heap, 0, kTimeStampClass));
    element->owner = array;
    element->bounds = kFirst;
    element->typeDesc = AddTypeToVI(panel->heap, GetTimestampTDR());
    AddDate(element, {40, 10, 60, 170});
    AddBrowseButton(element, {40, 170, 60, 190});
    array->element = element;
    // Three cells are visible, each 20 high from 40 on. The click at 90 hits the third, whose
    // index is 2, while the array is still empty.
    array->lastCell = {2, 0};
    // Cancelling comes first, as the count must still be 0 then. Accepting writes the element with
    // index 2, so the array grows to 3.
    for (const bool chooses : {false, true}) {
        DialogUser::Answer([=, this](WindHandle dialog) {
            EXPECT_NE(window, dialog);
            ::SendKey(dialog, chooses ? XK_Return : XK_Escape);
        });
        ClickAt(180, 90);
        const int64_t count = QXDataPtr{type, array->owner->DataPtr(array, 0)}.ArrayElementCount();
        EXPECT_EQ(chooses ? 3 : 0, count);
    }
}

TEST_F(TimeStampThreadTest, ATimeIsBroughtIntoItsRange) {
    // The fraction counts in units of 2 to the power of -64 seconds, so 2 to the power of 63 is
    // half a second. kLittle is a quarter of a millisecond, less than half of the increment 0.001,
    // and has to be rounded away in both directions.
    constexpr uint64_t kHalf = uint64_t{1} << 63, kQuarter = kHalf / 2, kLittle = kHalf / 2000;
    // The range is 1000.25 to 2000. For 1022 with steps of 10 upwards, 21.75 above the least time
    // becomes 30, which gives 1030.25. For 1999 the same gives 2000.25, and kLowersToMost then
    // brings it to 2000, though no step ends there. A value that no mode may bring back stays as
    // it was and reports kOutOfRange; a changed one reports kRangeStatus.
    const struct {
        uint16_t modes;
        double increment;
        ATime128 value, becomes;
        uint32_t status;
    } cases[] = {
        {0, 0, {0, 2500}, {0, 2500}, kOutOfRange},
        {kLowersToMost, 0, {1, 2000}, {0, 2000}, kRangeStatus},
        {kRaisesToLeast, 0, {0, 2500}, {0, 2500}, kOutOfRange},
        {kRaisesToLeast, 0, {0, -5}, {kQuarter, 1000}, kRangeStatus},
        {kStepsToNearest, 10, {0, 1024}, {kQuarter, 1020}, kRangeStatus},  // steps count from the least time
        {kStepsUp, 10, {0, 1022}, {kQuarter, 1030}, kRangeStatus},
        {kStepsDown, 0.5, {0, 1022}, {kQuarter + kHalf, 1021}, kRangeStatus},
        {kStepsToNearest, 0.5, {kHalf + kQuarter, 1022}, {kHalf + kQuarter, 1022}, 0},
        {kStepsUp | kLowersToMost, 10, {0, 1999}, {0, 2000}, kRangeStatus},
        {kStepsDown, 1.5, {kHalf + kQuarter, 1001}, {kHalf + kQuarter, 1001}, 0},
        {kStepsDown, 1.5, {0, 1003}, {kHalf + kQuarter, 1001}, kRangeStatus},
        {kStepsToNearest, 60, {0x123456789ABCDEF1, 1050}, {kQuarter, 1060}, kRangeStatus},  // to the last bit
        {kStepsDown, 2e9, {0, 1003}, {kQuarter, 1000}, kRangeStatus},
        {kStepsToNearest, 0.001, {kQuarter + kLittle, 1003}, {kQuarter, 1003}, kRangeStatus},
        {kStepsToNearest, 0.001, {kQuarter - kLittle, 1003}, {kQuarter, 1003}, kRangeStatus},
    };
    stamp->absTime_min = {kQuarter, 1000};
    stamp->absTime_max = {0, 2000};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.modes << ' ' << c.increment << ' ' << c.value.seconds);
        stamp->absTime_inc = c.increment;
        stamp->dsw = c.modes;
        ATime128 value = c.value;
        EXPECT_EQ(c.status, CoerceVal(stamp, &value));
        EXPECT_EQ(std::pair(c.becomes.seconds, c.becomes.fraction), std::pair(value.seconds, value.fraction));
    }
}

TEST_F(TimeStampThreadTest, ItsRangeIsLoaded) {
    const std::unique_ptr<VirtualInstrument> saved(CreateVI(kStandardVI, {}, nullptr));
    SetPanelTypes(*saved, {GetTimestampTDR()});
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    ASSERT_EQ(0, saved->SetFPHeap(heap));
    HeapStream out;
    out.Object(kRootObjectTag, kTimeStampClass, 2).Int(SaveTag("typeDesc"), 1);
    out.Open(SaveTag("absTime_min"), {{kClassAttribute, 551}});
    // The stream has the seconds first and the fraction second, each as two numbers with the high
    // one in front. 0x40000000 in the high half is 2 to the power of 62, a quarter of a second.
    out.Value(0, HeapStream::Number(0) + HeapStream::Number(1000));
    out.Value(1, HeapStream::Number(0x40000000) + HeapStream::Number(0)).Close(SaveTag("absTime_min"));
    out.Close(kRootObjectTag);
    ASSERT_EQ(0, LoadHeap(heap, kBinary2, out.Bytes().data(), out.Bytes().size(), 0x22308000, nullptr));
    const auto* const loaded = static_cast<const StdAbsTime*>(HeapExtension(heap)->root);
    EXPECT_EQ(1000, loaded->absTime_min.seconds);
    EXPECT_EQ(uint64_t{1} << 62, loaded->absTime_min.fraction);
    // The stream holds no greatest time, so the loaded control must have the default one.
    EXPECT_EQ(kLatestTime, loaded->absTime_max.seconds);
}

TEST_F(TimeStampThreadTest, ADateIsTyped) {
    Set(2021, 1, 15, 12);
    ClickAt(20, 20);
    TSetSelection(text->textRec, 0, 4);
    Type("1999");
    Key(XK_KP_Enter);
    EXPECT_EQ("1999-01-15 12:00:00", Shown());
    // Checks the value behind the text: 34713 days and 12 hours since the start of 1904, which is
    // 34713 * 86400 + 43200 seconds.
    EXPECT_EQ(2999246400, ATime128GetSeconds(static_cast<const ATime128*>(ShownNumber(stamp))));

    ClickAt(20, 20);
    TSetSelection(text->textRec, 0, 100);
    Type("2001-02");  // the rest stays
    Key(XK_KP_Enter);
    EXPECT_EQ("2001-02-15 12:00:00", Shown());

    // The same character is allowed for a time and refused for a plain number, so the conversion
    // of the format decides and not the type, which is a time stamp in both passes.
    for (const char conversion : {'T', 'f'}) {  // only months have such letters
        InputEvent key = {};
        key.virtualKey = vk2ByteChar;
        key.character = 0xE9;
        DisplayFormat format;
        format.conversion = conversion;
        EXPECT_EQ(conversion == 'T', NumericKeyAllowed(key, GetTimestampTDR(), format, "", ""));
    }
}

}  // namespace
