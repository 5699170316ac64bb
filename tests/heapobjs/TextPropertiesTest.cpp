/*
 * Checks the properties by which programs read and change texts: content, fonts, colours,
 * selection and direction. Requests go to a label directly or through the control it belongs to,
 * and the tests then look at the text record, the control's value, the bounds or the window's
 * pixels. A text that shows a control's value must change together with it, while a free label has
 * only its own text. Labels that fit their text also have to find their new place when it changes.
 */
#include "heapobjs/TextProperties.h"

#include <gtest/gtest.h>

#include "QXManager/Fonts.h"
#include "controls/Boolean.h"
#include "controls/Numeric.h"
#include "controls/String.h"
#include "heapobjs/LabelLinks.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/RectText.h"
#include "heapobjs/TrackedObject.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowPicture.h"
#include "tdcore/TDCluster.h"

namespace {

// Sets up a string control with its text and its name, and a free label beside it. Each test
// starts with an open window, so changes are drawn as in a running program.
class TextPropertiesThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        constexpr Rect kPlace = {20, 10, 60, 150}, kName = {2, 10, 18, 80};
        string = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
        text = AddText(string, kTextPart, kPlace);
        name = AddText(string, kLabelPart, kName);
        // Lies directly on the pane and not in a control, so its text isn't the value of anything.
        // It gets its text record by hand.
        comment = AddToPane<Label>(panel->GetPane(), kLabelClass, {70, 10, 90, 150});
        comment->textRec = TNew(&comment->bounds, kWrapWords, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
        Open();
    }
    // Returns the error instead of expecting none, since several tests want the refusal. ReadInt
    // does expect success.
    MgErr WriteInt(Label* label, uint32_t id, int32_t value) {
        PropRequest request(GetInt32TDR());
        request.value.SetInt32(value);
        request.Write(label, {id});
        return request.error;
    }
    int32_t ReadInt(Label* label, uint32_t id) {
        PropRequest request(GetInt32TDR());
        request.Read(label, {id});
        EXPECT_EQ(0, request.error);
        return request.value.GetInt32();
    }
    MgErr WriteText(Label* label, const std::string& value, uint32_t id = 0x632D800) {
        PropRequest request(GetStringTDR());
        request.value.SetString(value);
        request.Write(label, {id});
        return request.error;
    }

    StdString* string = nullptr;
    Label *text = nullptr, *name = nullptr, *comment = nullptr;
};

TEST_F(TextPropertiesThreadTest, ProgramsChangeTextsButNoNames) {
    EXPECT_EQ(0, WriteText(comment, "see this"));
    EXPECT_EQ("see this", StrOf(comment->GetText()));
    // A name within a control is refused with 1012 and stays empty, while the free label above can
    // be written.
    EXPECT_EQ(1012, WriteText(name, "other"));
    EXPECT_EQ("", StrOf(name->GetText()));
}

TEST(FontValueTest, WithoutFontsAllIsZero) {
    constexpr int32_t kNoFont = -1;
    for (int32_t i = kFontSize; i <= kFontIsStruckOut; i++) {
        QXLocalValue value(GetInt32TDR());
        // Starts with 7, so that the 0 must have been written and isn't just left over.
        value.SetInt32(7);
        EXPECT_EQ(0, FontToPropValue(kNoFont, 0, i, value));
        EXPECT_EQ(0, value.GetInt32()) << i;
    }
}

// By a reference to the text, or to the control.
TEST_F(TextPropertiesThreadTest, TheTextOfAControlIsItsValue) {
    constexpr uint32_t kText = 0x632D800, kTextOfString = 0x6345804;
    QXLocalValue value(GetStringTDR());
    ASSERT_EQ(0, value.SetString("one"));
    EXPECT_EQ(0, WriteProperty(text, kText, value));
    EXPECT_EQ("one", TextIn(string));

    ASSERT_EQ(0, value.SetString("two"));
    // The length comes first, then the way from the control to its text and on to the property of
    // that text.
    int32_t path[] = {2, int32_t(kTextOfString), int32_t(kText)};
    EXPECT_EQ(0, WriteProperty(string, kTextOfString, value, reinterpret_cast<PropPath*>(path)));
    EXPECT_EQ("two", TextIn(string));
}

TEST_F(TextPropertiesThreadTest, OfHiddenControlsTheTextIsTheirValueToo) {
    constexpr uint32_t kText = 0x632D800;
    auto* const value = static_cast<LStrHandle*>(string->owner->DataPtr(string, 0));
    QXLocalValue one(GetStringTDR());
    ASSERT_EQ(0, one.SetString("one"));
    EXPECT_EQ(0, WriteProperty(text, kText, one));
    string->objFlags |= kObjHidden;
    EXPECT_EQ(0, LStrFromPtr(value, 3, reinterpret_cast<const uint8_t*>("new")));
    // The label still holds "one" from before, while the value is already "new". Writing "one"
    // again must reach the value even though the label's text wouldn't change.
    EXPECT_EQ(0, WriteProperty(text, kText, one));
    EXPECT_EQ("one", StrOf(*value));
    EXPECT_EQ(0, LStrFromPtr(value, 3, reinterpret_cast<const uint8_t*>("new")));
    PropRequest read(GetStringTDR());
    // Here too the label is out of date, so the answer has to come from the value and not from
    // what was last shown.
    read.Read(text, {kText});
    std::string shown;
    EXPECT_EQ(0, read.value.GetString(&shown));
    EXPECT_EQ("new", shown);
}

TEST_F(TextPropertiesThreadTest, LongerCaptionsDontCoverTheirControl) {
    constexpr Rect kControl = {100, 100, 120, 160};
    // This part stands for the body of the control. The captions follow it and must not overlap
    // it.
    text->bounds = kControl;
    Label* const caption = AddText(string, kCaptionPart, {});
    caption->masterPart = kTextPart;
    caption->howGrow = 0x1000;  // stays clear of that one
    // The edge is the one that has to keep its place while the caption grows. Left of the control
    // that is the right edge, so the text grows away from it; below, it is the top.
    const struct {
        const char* where;
        Rect place;
        int16_t Rect::*edge;  // that stays
    } cases[] = {{"left", {100, 60, 116, 95}, &Rect::right},
                 {"above", {80, 100, 96, 135}, &Rect::left},
                 {"right", {100, 165, 116, 200}, &Rect::left},
                 {"below", {124, 100, 140, 135}, &Rect::top}};
    for (const auto& [where, place, edge] : cases) {
        // Without these flags Size takes the place exactly as given. They are set again
        // afterwards, so that the next text determines the size.
        caption->objFlags &= ~uint32_t{kFitsWidth | kFitsHeight};
        caption->Size(&place, 0);
        caption->objFlags |= kFitsWidth | kFitsHeight;
        // A first short text lets the caption shrink to its size, and only then are the bounds
        // taken for comparison.
        ASSERT_EQ(0, WriteText(caption, "on")) << where;
        const Rect before = caption->bounds;
        ASSERT_EQ(0, WriteText(caption, "switched on by hand\nsince noon")) << where;
        const Rect& after = caption->bounds;
        EXPECT_GT(RectWidth(&after), RectWidth(&before) + 40) << where;
        EXPECT_EQ(before.*edge, after.*edge) << where;
        Rect common;
        EXPECT_FALSE(DSectRect(&after, &kControl, &common)) << where;
    }
    EXPECT_EQ("100 100 120 160", ::Text(text->bounds));
}

TEST_F(TextPropertiesThreadTest, CentredCaptionsStayWhereTheyAre) {
    // The middle of the control is at 150, but each caption is centred on 170 or at least off to
    // one side. A caption that jumped to the control's middle would show in the sums below.
    text->bounds = {100, 100, 200, 200};
    const struct {
        uint32_t turned;
        Rect place;  // somewhat beside the middle of the control
    } cases[] = {{0, {80, 150, 96, 190}}, {kRotatedText1, {150, 80, 190, 96}}, {kRotatedText2, {150, 80, 190, 96}}};
    for (const auto& [turned, place] : cases) {
        Label* const caption = AddText(string, kCaptionPart, place, kWrapWords | kAlignCenter | turned);
        caption->masterPart = kTextPart;
        caption->howGrow = 0x1000;
        caption->objFlags |= kFitsWidth | kFitsHeight;
        ASSERT_EQ(0, WriteText(caption, "on"));
        // The first is a copy, the second a reference that follows each new text.
        const Rect before = caption->bounds, &now = caption->bounds;
        for (const char* const other : {"off", "Volt", "Pressure in the tank", "i", "on"}) {  // of odd and even widths
            ASSERT_EQ(0, WriteText(caption, other));
            // Left plus right is twice the middle, so the middle may be off by one pixel at most.
            // Comparing with the first bounds each time also catches rounding that adds up from
            // text to text.
            EXPECT_NEAR(before.left + before.right, now.left + now.right, 2) << turned << other;
            EXPECT_NEAR(before.top + before.bottom, now.top + now.bottom, 2) << turned << other;
        }
    }
}

TEST_F(TextPropertiesThreadTest, FontsChangeWhereTheTextIsSelected) {
    WriteText(comment, "see this");
    // The selection covers the first 3 characters. The size of 24 applies to them alone, which
    // splits the text into two runs, the first of them ending at 3.
    EXPECT_EQ(0, WriteInt(comment, 0x632D803, 0));
    EXPECT_EQ(0, WriteInt(comment, 0x632D804, 3));
    EXPECT_EQ(0, WriteInt(comment, 0x632D808, 24));
    EXPECT_EQ(2, TGetRunCount(comment->textRec));
    int32_t font, start, end;
    uint32_t color;
    int16_t size;
    TGetRun(comment->textRec, 0, &font, &color, &start, &end);
    TGetFontInfo(font, nullptr, &size, nullptr, nullptr);
    EXPECT_EQ(24, size);
    EXPECT_EQ(3, end);
    PropRequest bold(GetBooleanTDR());
    *static_cast<uint8_t*>(bold.value.data) = 1;
    bold.Write(comment, {0x632D809});
    EXPECT_EQ(0, bold.error);
    PropRequest isBold(GetBooleanTDR());
    isBold.Read(comment, {0x632D809});
    EXPECT_EQ(1, *static_cast<uint8_t*>(isBold.value.data));
    EXPECT_EQ(1077, WriteInt(comment, 0x632D80D, 0x1000000)) << "a text without a colour";
    constexpr uint32_t kUnset = 0x1000002;  // as panels are saved with
    // Gives the whole text the value that panels are saved with, after which both colours must
    // still be writable.
    SetWholeTextColors(comment->textRec, nullptr, &kUnset);
    EXPECT_EQ(0, WriteInt(comment, 0x632D80D, 0x008000)) << "only the ground is none for pens";
    EXPECT_EQ(0, WriteInt(comment, 0x632D80F, 0xFF0000));
    EXPECT_EQ(0xFF0000, ReadInt(comment, 0x632D80F));
    EXPECT_EQ(3, ReadInt(comment, 0x632D804)) << "the selection stays";
}

TEST_F(TextPropertiesThreadTest, WordsKeepTheirColorUntilAllGetOne) {
    constexpr uint32_t kBothColors = 0x632D80E, kTextColor = 0x632D80F, kBackground = 0x632D810;
    constexpr int32_t kRed = 0xFF0000, kYellow = 0xFFFF00, kBlack = 0;
    WriteText(comment, "see this");
    const auto mark = [&] {
        // Colours the first word red and puts the caret behind the last character. Reading gives
        // black, since the colour at the caret counts and not that of the first word.
        constexpr uint32_t kColor = kRed;
        TSetRangeColor(comment->textRec, &kColor, 0, 3);
        TSetSelection(comment->textRec, 8, 8);
        EXPECT_EQ(kBlack, ReadInt(comment, kTextColor)) << "that of the caret";
    };
    mark();
    EXPECT_EQ(0, WriteInt(comment, kBackground, kYellow));
    // The ground was changed for the whole text, but the two runs with their different text
    // colours are still there.
    EXPECT_EQ(2, TGetRunCount(comment->textRec));
    EXPECT_EQ(kYellow, ReadInt(comment, kBackground));
    // With nothing but a caret selected, the colour goes to the whole text. No runs remain,
    // because nothing differs any more.
    EXPECT_EQ(0, WriteInt(comment, kTextColor, kBlack));
    EXPECT_EQ(0, TGetRunCount(comment->textRec)) << "all black";
    mark();
    PropRequest both((MakeClusterTD() << GetUInt32TDR() << GetUInt32TDR()).Canonical());
    // The first element is left at 0, which is black, so this sets black on white for the whole
    // text in one request.
    both.value.Element(1).SetInt32(0xFFFFFF);
    both.Write(comment, {kBothColors});
    EXPECT_EQ(0, both.error);
    EXPECT_EQ(0, TGetRunCount(comment->textRec));
}

TEST_F(TextPropertiesThreadTest, ALargerFontGetsTheRoomForALine) {
    auto* const number = AddControl<StdNumeric>(panel, kNumericClass, GetFloat64TDR(), {100, 10, 120, 150});
    Label* const digits = AddText(number, kNumberTextPart, {100, 10, 120, 150}, kWrapWords, kNumericLabelClass);
    // Tries the text of a string and the digits of a number. Both are lower than 60 at first and
    // have to grow downwards only, with top and width unchanged.
    for (Label* const label : {text, digits}) {
        const Rect before = label->bounds;
        EXPECT_EQ(0, WriteInt(label, 0x632D808, 60));
        EXPECT_GE(RectHeight(&label->bounds), 60);
        EXPECT_EQ(before.top, label->bounds.top);
        EXPECT_EQ(RectWidth(&before), RectWidth(&label->bounds));
    }
}

TEST_F(TextPropertiesThreadTest, LinesRunAsTheyAreTold) {
    WriteText(comment, "see this");
    // Ends with 0, so that what follows starts from there. 3 is out of range and refused.
    for (const int32_t value : {1, 2, 0}) {
        EXPECT_EQ(0, WriteInt(comment, 0x632D815, value));
        EXPECT_EQ(value, ReadInt(comment, 0x632D815));
    }
    EXPECT_EQ(1077, WriteInt(comment, 0x632D815, 3));
    const Rect before = comment->bounds;
    EXPECT_EQ(0, WriteInt(comment, 0x632D816, 2));
    EXPECT_EQ(2, ReadInt(comment, 0x632D816));
    // Turned text swaps the sides: the old width is now the height. Going back to 0 restores the
    // width.
    EXPECT_EQ(RectWidth(&before), RectHeight(&comment->bounds));
    EXPECT_EQ(0, WriteInt(comment, 0x632D816, 0));
    EXPECT_EQ(RectWidth(&before), RectWidth(&comment->bounds));
    EXPECT_EQ(1077, WriteInt(comment, 0x632D816, 4));
    // The text within a control can't be turned and gives a different error than a bad value. Its
    // name can, and the control's bounds must then still enclose it from top to bottom.
    EXPECT_EQ(1453, WriteInt(text, 0x632D816, 2));
    QXLocalValue turned(GetInt32TDR());
    turned.SetInt32(2);
    EXPECT_EQ(0, WriteProperty(name, 0x632D816, turned));  // what lies outside its control's bounds isn't drawn again
    Rect control;
    name->owner->GetBounds(&control);
    EXPECT_LE(control.top, name->bounds.top);
    EXPECT_GE(control.bottom, name->bounds.bottom);
}

TEST_F(TextPropertiesThreadTest, ATextThatShrinksOrTurnsLeavesNothingBehind) {
    comment->objFlags |= 0x60000;  // as large as its text
    WriteText(comment, "see this");
    // Grows, shrinks, turns, changes colour and turns back. Each step starts from the result of
    // the one before, so the order matters.
    constexpr struct {
        uint32_t id;
        int32_t value;
    } kChanges[] = {{0x632D808, 24}, {0x632D808, 8}, {0x632D816, 2}, {0x632D80F, 0xFF0000}, {0x632D816, 0}};
    for (const auto& change : kChanges) {
        // The result is ignored here. The call only makes sure that traces of earlier steps don't
        // count for the next change.
        PixelsLeftBehind(window);
        EXPECT_EQ(0, WriteInt(comment, change.id, change.value));
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << std::hex << change.id << " " << change.value;
    }
    for (int32_t i = 0; i < 2; i++) {  // gone, and back
        // Flips the hidden flag in the current flags and writes them all back, so the first pass
        // hides the label and the second shows it.
        EXPECT_EQ(0, WriteInt(comment, 0x632A80C, int32_t(comment->objFlags ^ kObjHidden)));
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << i;
    }
}

TEST_F(TextPropertiesThreadTest, LinksShowInTheirOwnLook) {
    WriteText(comment, "see http://a.org<the manual>.");
    // Without the flag kOpensLinks there is no copy at all.
    EXPECT_EQ(nullptr, HyperlinkLabelCopy(comment));
    comment->objFlags |= kOpensLinks;
    // The copy belongs to the caller, who has to dispose of it. The label's own text keeps the
    // full link, as the last check shows.
    TextRecord* const shown = HyperlinkLabelCopy(comment);
    ASSERT_NE(nullptr, shown);
    EXPECT_EQ("see the manual.", StrOf(TGetText(shown)));
    int32_t font, start, end;
    uint32_t color;
    // The name in angle brackets stands in for the address. "the manual" starts at 4 and has 10
    // characters, so its run ends at 14.
    TGetRun(shown, 1, &font, &color, &start, &end);
    EXPECT_EQ(0xFFu, color);
    EXPECT_EQ(4, start);
    EXPECT_EQ(14, end);
    TDispose(shown);
    EXPECT_EQ("see http://a.org<the manual>.", StrOf(comment->GetText()));

    // One that stands alone keeps what it was given.
    constexpr uint32_t kBlack = 0, kRed = 0xFF0000;
    WriteText(comment, "http://a.org");
    // Black gives way to the colour of links, but red was chosen on purpose for this text and
    // stays. The 12 is the length of the whole text.
    for (const uint32_t own : {kBlack, kRed}) {
        TSetRangeColor(comment->textRec, &own, 0, 12);
        TextRecord* const link = HyperlinkLabelCopy(comment);
        TGetRun(link, 0, &font, &color, &start, &end);
        EXPECT_EQ(own ? kRed : 0xFFu, color);
        TDispose(link);
    }
}

TEST_F(TextPropertiesThreadTest, ALabelOfSeveralTextsHasRoomForEach) {
    auto* const several = AddPart<MultiLabel>(string, kMultiLabelClass, kButtonTextPart, {70, 10, 90, 150});
    several->textRec = TNew(&several->bounds, kWrapWords, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
    // A cleared block of one int32 is an empty list, with a count of 0. The entries have to be in
    // it before ReplaceText can show one.
    CPStrInsert(several->buf = reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))), ShortText("on"), 0);
    CPStrInsert(several->buf, ShortText("a much longer text"), 1);
    several->ReplaceText(0);
    several->objFlags |= kFitsWidth | kFitsHeight;
    several->Size(nullptr, 0);
    Point32 longest;
    TMeasureText(reinterpret_cast<const uint8_t*>("a much longer text"), 18, gStandardFonts.application, &longest);
    // Only "on" is shown, yet the width is that of the longest entry, so switching texts needs no
    // new size.
    EXPECT_GE(RectWidth(&several->bounds), longest.h);
    EXPECT_EQ("on", StrOf(several->GetText()));
    EXPECT_EQ(0, several->SetEntry(0, "off"));
    // There are two entries, 0 and 1. SetEntry replaces existing ones and doesn't append, so 2 is
    // refused.
    EXPECT_NE(0, several->SetEntry(2, "x"));
    EXPECT_EQ("off", StrOf(CPStrIndex(several->buf, 0)));
}

// A held button shows the text of the value that it will have.
TEST_F(TextPropertiesThreadTest, ANameOfAValueIsTheSameWhileItsButtonIsHeld) {
    constexpr int16_t kThreeStateText = 110;
    constexpr uint32_t kLatched = StdBool::kLatches, kHeld = kLatched | StdBool::kBackOnRelease;
    // Each letter is one entry, and "x" is the new name. With four different texts, 0 and 2 change
    // together, and so do 1 and 3: showing 0 or 3 renames the first pair, showing 1 or 2 the
    // second. For example "abcd" with 3 shown becomes "xbxd". A latching button renames only what
    // is shown, unless the texts are the same; a ring also changes just its one entry.
    const struct {
        int16_t part;
        std::string texts;
        int32_t shown;
        const char* renamed;
        uint32_t action = 0;
    } cases[] = {
        {kButtonTextPart, "abcd", 0, "xbxd"},     {kButtonTextPart, "abcd", 3, "xbxd"},
        {kButtonTextPart, "abcd", 1, "axcx"},     {kButtonTextPart, "abcd", 2, "axcx"},
        {kButtonTextPart, "a", 0, "x"},           {kButtonTextPart, "abcd", 3, "abcx", kLatched},
        {kRingTextPart, "abcd", 1, "axcd"},       {kButtonTextPart, "aaaa", 0, "xxxx", kLatched},
        {kThreeStateText, "abcdef", 4, "axcdxf"}, {kButtonTextPart, "aaaa", 1, "axax", kHeld},
    };
    auto* const button = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {60, 10, 95, 150});
    for (const auto& c : cases) {
        button->objFlags = c.action;
        // Only the last case has the button held by the mouse. The pointer is shared by the whole
        // program, so it is cleared after the loop.
        SetTrackedObj(c.action == kHeld ? button : nullptr);
        auto* const label = AddPart<MultiLabel>(button, kMultiLabelClass, c.part, {70, 10, 90, 150});
        label->textRec = TNew(&label->bounds, kWrapWords, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
        label->buf = reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t)));
        for (size_t i = 0; i < c.texts.size(); i++)
            CPStrInsert(label->buf, ShortText(c.texts.substr(i, 1)), int32_t(i));
        label->ReplaceText(c.shown);
        // The request goes to the label that shows one entry. All entries are then joined again,
        // to see which others changed along with it.
        PropRequest text(GetStringTDR());
        EXPECT_EQ(0, text.value.SetString("x"));
        text.Write(label, {0x632D800});
        EXPECT_EQ(0, text.error);
        std::string now;
        for (int32_t i = 0; i < label->TextCount(); i++) now += StrOf(CPStrIndex(label->buf, i));
        EXPECT_EQ(c.renamed, now) << c.part << " " << c.shown;
    }
    SetTrackedObj(nullptr);
}

// A log that grows at its end.
TEST_F(TextPropertiesThreadTest, LongTextsChangeWhereTheyDiffer) {
    std::string log(6000, 'a');
    // Breaks at 50, 100 and so on up to 5950 make lines of 49 letters.
    for (size_t i = 50; i < log.size(); i += 50) log[i] = '\n';
    // Tells whether ShowText found a difference, and checks each time that the stored text is
    // complete, however little of it was replaced.
    const auto show = [&](const std::string& value) {
        const LongText now(value);
        const bool isNew = text->ShowText(**now);
        EXPECT_EQ(value, StrOf(text->GetText()));
        return isNew;
    };
    EXPECT_TRUE(show(log));
    EXPECT_FALSE(show(log));
    const int32_t lines = TGetLineCount(text->textRec);
    EXPECT_TRUE(show(log + "\nmore\nand \xC3\xA4"));
    EXPECT_EQ(lines + 2, TGetLineCount(text->textRec));
    // Both last characters start with the byte C3 and differ only in the second. The change must
    // not begin in the middle of a character.
    EXPECT_TRUE(show(log + "\nmore\nand \xC3\xB6"));
    // The remaining cases cut the end off and then change the very first character, so nothing in
    // front is the same.
    EXPECT_TRUE(show(log.substr(0, 5000)));
    EXPECT_TRUE(show("b" + log));
}

}  // namespace
