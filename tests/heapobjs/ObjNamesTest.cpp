/*
 * Checks what a control on a panel tells about itself: its names, its help and whether it can be
 * dragged or dropped on. The fixture puts a numeric control on the panel of a new VI, and Name
 * adds label or caption parts to it. Names are then read from these parts, help from the
 * description and the key map, and drag and drop settings from an annex part.
 */
#include "heapobjs/ObjNames.h"

#include <memory>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "QXManager/TextFixture.h"
#include "Texts.h"
#include "actions/PanelClick.h"
#include "heapobjs/Annex.h"
#include "heapobjs/Label.h"
#include "panel/HelpTexts.h"
#include "panel/KeyMap.h"
#include "vi/VIFactory.h"
#include "windows/Input.h"

namespace {

class ObjNamesTest : public TextFixture {
protected:
    void TearDown() override {
        // As a member, vi would be destroyed only after TextFixture::TearDown; its labels have
        // texts, so it goes first.
        vi.reset();
        TextFixture::TearDown();
    }
    void Name(int16_t partID, const std::string& text) {
        auto* const label = AddPart<Label>(control, kLabelClass, partID, {0, 0, 20, 50});
        label->textRec = TNew(&label->bounds, 0, Bytes(text), int32_t(text.size()), FixedFont(), 0, 0xFFFFFF);
    }
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    DDO* control = AddToPane<DDO>(MakeFullPanel(*vi)->GetPane(), kNumericClass);
};

TEST_F(ObjNamesTest, AControlHasTheNamesOfItsLabels) {
    EXPECT_EQ("", DDOName(control));
    Name(kLabelPart, " num1");
    // A name that stands alone loses its leading blank. In the brackets behind a caption, and in
    // DDOName, the blank stays.
    EXPECT_EQ("num1", GetLabelAndCaption(control));
    Name(kCaptionPart, "Speed");
    EXPECT_EQ("Speed [ num1]", GetLabelAndCaption(control));
    EXPECT_EQ(" num1", DDOName(control));
    EXPECT_EQ("Speed", DDOName(control, true));
    EXPECT_EQ("Numeric", GetObjTypeName(control));
    EXPECT_EQ(HeapExtension(control->heap)->root, LogicalOwner(control));
}

TEST_F(ObjNamesTest, HelpHasItsDescriptionAndKeys) {
    const AppTexts texts;
    DebugCapture reports;
    std::string help;
    EXPECT_EQ(0, DDOHelpMethAllocDesc(control, &help));
    EXPECT_EQ("This control has no description.", help);
    EXPECT_EQ(0, SetObjDescriptionString(control, *LongText("Turns.\r\nRight"), kDescriptionText));
    KeyMap(control->heap).bind({vkHome, 0, 0}, control, KeyAction::Increment);
    EXPECT_EQ(0, DDOHelpMethAllocDesc(control, &help));
    // The keys come first, then an empty line and the description with its own line ends
    // unchanged.
    EXPECT_EQ("Keys: Home-->Increment\n\nTurns.\r\nRight", help);
    // Paragraphs split at the empty line: the first newline stays with the keys, the second is
    // dropped. "\r\n" doesn't split, and a newline at the end adds no empty paragraph.
    EXPECT_EQ((std::vector<std::string>{"Keys: Home-->Increment\n", "Turns.\r\nRight"}), HelpParagraphs(help));
    EXPECT_EQ(std::vector<std::string>{"a"}, HelpParagraphs("a\n"));
}

TEST_F(ObjNamesTest, DraggingAndDroppingAreSwitchedInTheAnnex) {
    // Without an annex there is no place to keep the mode, so setting it fails.
    EXPECT_EQ(kReplyFailed, SetDragMode(control, DragMode::On));
    EXPECT_FALSE(DropEnabled(control));
    auto* const annex = AddPart<Annex>(control, kAnnexClass, kAnnexPart, {});
    // Default comes last because the checks below start from it: with an annex and nothing else
    // set, dropping is allowed.
    for (const DragMode mode : {DragMode::On, DragMode::Off, DragMode::Default}) {
        EXPECT_EQ(kReplyLookChanged, SetDragMode(control, mode));
        EXPECT_EQ(0u, SetDragMode(control, mode));
        EXPECT_EQ(mode, GetDragMode(control));
    }
    EXPECT_TRUE(DropEnabled(control));
    EXPECT_EQ(kReplyLookChanged, SetDropEnabled(control, false));
    EXPECT_FALSE(DropEnabled(control));
    // Both settings share this field, so the value holds for the default drag mode together with
    // dropping switched off.
    EXPECT_EQ(0x30u, annex->annexDDOFlag);
}

}  // namespace
