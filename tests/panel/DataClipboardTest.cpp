/*
 * Copies the data of panel controls to the clipboard and pastes it into others, where the last
 * copy counts, whether it came from a control or as plain text from another program. Each test
 * adds its controls, opens the panel, and then sets and copies values. Set writes straight into a
 * control's data, while OthersGet shows what other programs would find on the clipboard.
 */
#include "panel/DataClipboard.h"

#include "controls/Numeric.h"
#include "controls/String.h"
#include "panel/DataRanges.h"
#include "panel/TextOnPanel.h"
#include "windows/Selections.h"

namespace {

struct DataClipboardThreadTest : TextOnPanelTest {
    StdString* AddString(int16_t top, uint32_t flags = kEditable) {
        const Rect place = {top, 10, int16_t(top + 20), 110};
        auto* const box = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
        AddText(box, kTextPart, place, flags);
        return box;
    }
    StdNumeric* AddNumber(int16_t top) {
        const Rect place = {top, 10, int16_t(top + 20), 110};
        auto* const number = AddControl<StdNumeric>(panel, kNumericClass, GetFloat64TDR(), place);
        AddText(number, kNumberTextPart, place, kEditable, kNumericLabelClass);
        // Without a range there would be no maximum for a test to set later.
        EXPECT_EQ(0, number->MakeRange());
        return number;
    }
    static void Set(DDO* control, const std::string& text) {
        QXDataPtr{GetStringTDR(), control->owner->DataPtr(control, 0)}.SetString(text);
    }
    // The handle starts as a bare length of 0, which is a valid empty text. A failure gives "?",
    // so that it cannot be mistaken for an empty clipboard.
    static std::string OthersGet() {
        const AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
        return TGetClipboard(text.Get()) ? "?" : StrOf(text.Get());
    }
};

TEST_F(DataClipboardThreadTest, WhatWasCopiedLastCounts) {
    StdString *const from = AddString(10), *const to = AddString(40);
    StdNumeric* const number = AddNumber(70);
    Open();
    Set(from, "value");
    ASSERT_EQ(0, CopyDataOf(from));
    EXPECT_EQ("value", OthersGet());
    EXPECT_FALSE(CanPasteDataInto(number));
    PasteDataInto(to);
    EXPECT_EQ("value", TextIn(to));

    CopyTextToClipboard("12.5");  // as another program does
    PasteDataInto(to);
    EXPECT_EQ("12.5", TextIn(to));
    EXPECT_TRUE(CanPasteDataInto(number));
    PasteDataInto(number);
    EXPECT_EQ(12.5, *static_cast<const double*>(number->owner->DataPtr(number, 0)));

    // The clipboard still holds "12.5"; with a maximum of 10 and kLowersToMost set, pasting it
    // gives 10.
    number->GetRangeItem(StdNumeric::kMaximum).SetDouble(10);
    number->dsw |= kLowersToMost;
    PasteDataInto(number);
    EXPECT_EQ(10, *static_cast<const double*>(number->owner->DataPtr(number, 0)));

    ASSERT_EQ(0, CopyDataOf(number));
    EXPECT_FALSE(CanPasteDataInto(to));
    EXPECT_TRUE(CanPasteDataInto(number));
}

TEST_F(DataClipboardThreadTest, PasswordsStayWhereTheyAre) {
    StdString *const secret = AddString(10, kEditable | kPasswordText), *const to = AddString(40);
    Open();
    Set(secret, "secret");
    // Filled first, so that the paste is seen to replace the text and not merely to do nothing.
    Set(to, "old");
    ASSERT_EQ(0, CopyDataOf(secret));
    EXPECT_EQ("", OthersGet());
    PasteDataInto(to);
    EXPECT_EQ("", TextIn(to));
    EXPECT_EQ("secret", TextIn(secret));
}

}  // namespace
