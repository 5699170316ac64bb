/*
 * Puts a label on an open panel and checks that it is being edited at once, so that the first
 * typing replaces its text.
 */
#include "AppTexts.h"
#include "panel/NewObjects.h"
#include "panel/TextOnPanel.h"
#include "panes/Pane.h"

namespace {

class PlacedObjectsThreadTest : public TextOnPanelTest {
protected:
    // Declared before the texts, so it exists before they do and outlives them.
    TestApp app;
    AppTexts texts;
};

TEST_F(PlacedObjectsThreadTest, ATextIsTypedIntoAtOnce) {
    Open();
    EXPECT_FALSE(PlaceLabelAt(panel->heap, "note", {30, 40}) & kReplyFailed);
    const auto* const note = static_cast<Label*>(panel->GetPane()->ObjectAt(0));
    ASSERT_TRUE(ObjIsKindOf(note, kLabelClass));
    EXPECT_EQ("note", StrOf(note->GetText()));
    EXPECT_TRUE(LabelIsEdited(note));
    Type("new");  // all of it is selected
    EXPECT_EQ("new", StrOf(note->GetText()));
}

}  // namespace
