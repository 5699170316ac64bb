#include "controls/String.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "heapobjs/Annex.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/TextOnPanel.h"

namespace {

class StringThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        for (int16_t i = 0; i < 2; i++) {
            const Rect place = {int16_t(40 * i + 5), 10, int16_t(40 * i + 40), 150};
            strings[i] = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
            texts[i] = AddText(strings[i], kTextPart, place);
        }
        Open();
    }
    StdString* strings[2] = {};
    Label* texts[2] = {};
};

TEST_F(StringThreadTest, WhatIsTypedBecomesTheValueWhenTheEditEnds) {
    ClickAt(20, 15);
    EXPECT_TRUE(LabelIsEdited(texts[0]));
    Type("hello");
    EXPECT_EQ("hello", StrOf(texts[0]->GetText()));
    EXPECT_EQ("", TextIn(strings[0]));
    Key(XK_KP_Enter);
    EXPECT_EQ("hello", TextIn(strings[0]));
    EXPECT_FALSE(TIsActive(texts[0]->textRec));
}

}  // namespace
