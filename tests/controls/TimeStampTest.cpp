#include "controls/TimeStamp.h"

#include "AppTexts.h"
#include "QXManager/DisplayFormat.h"
#include "QXManager/TimeManager.h"
#include "controls/Boolean.h"
#include "controls/NumberEditing.h"
#include "dialogs/DialogUser.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "mdt/MeasurementData.h"
#include "panel/IncDec.h"
#include "panel/NumericChars.h"
#include "panel/TextOnPanel.h"
#include "windows/Input.h"

namespace {

class TimeStampThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        ASSERT_EQ(0, InitMDTClasses());
        SetMDTManagerForTDCore(GetMDTManager());
        const Rect place = {10, 10, 30, 190};
        stamp = AddControl<StdAbsTime>(panel, kTimeStampClass, GetTimestampTDR(), place);
        text = static_cast<NumericLabel*>(
            AddText(stamp, kNumberTextPart, place, kWrapWords | kEditable, kNumericLabelClass));
        const std::string format = "%^<%Y-%m-%d %H:%M:%S>T";
        ASSERT_EQ(0,
                  LStrFromPtr(&text->format, int32_t(format.size()), reinterpret_cast<const uint8_t*>(format.data())));
        stamp->absTime_min = {0, kEarliestTime};
        stamp->absTime_max = {0, kLatestTime};
        Open();
    }
    void TearDown() override {
        TextOnPanelTest::TearDown();
        SetMDTManagerForTDCore(nullptr);
        UninitMDTClasses();
    }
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
    EXPECT_EQ(std::pair(17, 19), std::pair(start, end));
    Key(XK_Left);
    TGetSelection(text->textRec, &start, &end);
    EXPECT_EQ(std::pair(14, 16), std::pair(start, end));

    Set(2021, 1, 31, 12);
    TSetSelection(text->textRec, 6, 6);
    Key(XK_Up);
    EXPECT_EQ("2021-02-28 12:00:00", Shown());
}

TEST_F(TimeStampThreadTest, OneThatWasNeverSetShowsNoDate) {
    EXPECT_EQ("YYYY-MM-DD 00:00:00", Shown());
    ClickAt(20, 20);
    TSetSelection(text->textRec, 0, 100);
    Type("2021-01-15");
    Key(XK_KP_Enter);
    EXPECT_EQ("2021-01-15 00:00:00", Shown());
}

TEST_F(TimeStampThreadTest, AnIncrementBeyondAllTimesGetsSmaller) {
    Set(2021, 1, 15, 12);
    stamp->absTime_inc = 1e300;
    ActionRecord record;
    record.step.state = kStepUp;
    record.step.end = -1;
    EXPECT_FALSE(IncDecUpdateSNum(stamp, record) & kReplyFailed);
    EXPECT_EQ("2022-01-15 12:00:00", Shown());
}

TEST_F(TimeStampThreadTest, OneThatWasNeverSetShowsWhatToType) {
    ShowNewNumber(stamp);
    EXPECT_EQ("YYYY-MM-DD 00:00:00", Shown());
    ClickAt(20, 20);
    TSetSelection(text->textRec, 0, 10);
    Type("2024-5-6");
    Key(XK_KP_Enter);
    EXPECT_EQ("2024-05-06 00:00:00", Shown());
}

struct DialogUser : DialogUserTest {
    using DialogUserTest::Answer;
};
TEST_F(TimeStampThreadTest, ItsButtonOpensTheCalendar) {
    const AppTexts texts;
    constexpr Rect kPlace = {10, 195, 30, 199};
    auto* const button = AddPart<StdBool>(stamp, kBooleanClass, kBrowsePart, kPlace);
    button->typeDesc = AddTypeToVI(panel->heap, GetBooleanTDR());
    button->objFlags |= StdBool::kOnRelease;
    AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, kPlace);
    stamp->bounds.right = kPlace.right;
    Set(2021, 1, 15, 12);
    DialogUser::Answer([](WindHandle dialog) {
        for (const KeySym key : {XK_2, XK_0, XK_Return}) ::SendKey(dialog, key), WindowsFixture::Pump();
    });
    ClickAt(197, 20);
    EXPECT_EQ("2021-01-20 12:00:00", Shown());
}

TEST_F(TimeStampThreadTest, ADateIsTyped) {
    Set(2021, 1, 15, 12);
    ClickAt(20, 20);
    TSetSelection(text->textRec, 0, 4);
    Type("1999");
    Key(XK_KP_Enter);
    EXPECT_EQ("1999-01-15 12:00:00", Shown());
    EXPECT_EQ(2999246400, ATime128GetSeconds(static_cast<const ATime128*>(ShownNumber(stamp))));

    ClickAt(20, 20);
    TSetSelection(text->textRec, 0, 100);
    Type("2001-02");  // the rest stays
    Key(XK_KP_Enter);
    EXPECT_EQ("2001-02-15 12:00:00", Shown());

    ClickAt(20, 20);
    TSetSelection(text->textRec, 0, 100);
    Type("8");
    Key(XK_colon, ShiftMask);
    Type("05");  // so does the date
    Key(XK_KP_Enter);
    EXPECT_EQ("2001-02-15 08:05:00", Shown());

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
