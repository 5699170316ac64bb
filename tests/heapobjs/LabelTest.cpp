/*
 * Checks a label that is loaded from a stream into a panel heap: its size, drawing, colors and
 * copies. SetUp writes the label with HeapStream, loads it and keeps the root of the heap as the
 * label under test. The tests change its text or flags, call Size or Draw, and then look at the
 * bounds, the frame of the text or the drawn picture. The frame of the text has to stay inside the
 * bounds of the label, one unit from its top left corner.
 */
#include "heapobjs/Label.h"

#include <gtest/gtest.h>

#include "QXManager/TextFixture.h"
#include "Texts.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelLinks.h"
#include "heapobjs/OHExtension.h"
#include "saveload/HeapStream.h"

namespace {

struct LabelTest : TextFixture {
    void SetUp() override {
        TextFixture::SetUp();
        heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        HeapStream out;
        out.Object(kRootObjectTag, kLabelClass, 1).Shorts(SaveTag("bounds"), {10, 20, 42, 122});
        out.Int(SaveTag("objFlags"), kFitsWidth | kFitsHeight);
        out.Open(SaveTag("textRec"), {{kClassAttribute, 1}}).Int(2, kWrapWords).Value(3, "hello");
        out.Shorts(4, {0, 0, 32, 102}).Value(5, HeapStream::Number(0xFFFFFF)).Close(SaveTag("textRec"));
        const std::string bytes = out.Close(kRootObjectTag).Bytes();
        // A fatal failure here keeps the test body from running, so the tests may use label and
        // its textRec without checks. TearDown still runs, and heap is set by then.
        ASSERT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
        label = static_cast<Label*>(HeapExtension(heap)->root);
        ASSERT_NE(nullptr, label->textRec);
    }
    void TearDown() override {
        DisposeHeapWithData(heap);
        TextFixture::TearDown();
    }
    Rect TextFrame(const Label& of) const {
        Rect frame;
        TGetOuterRect(of.textRec, &frame);
        return frame;
    }
    ObjectHeap* heap = nullptr;
    Label* label = nullptr;
};

TEST_F(LabelTest, IsAsLargeAsItsText) {
    EXPECT_EQ("hello", StrOf(label->GetText()));
    // The stream places the text at 0, 0, but after loading it is one unit inside the bounds,
    // which start at 10, 20.
    EXPECT_EQ(11, TextFrame(*label).top);
    EXPECT_EQ(21, TextFrame(*label).left);
    label->Size(nullptr, 0);
    const int32_t width = RectWidth(&label->bounds);
    // The label was loaded 102 wide (122 - 20), more than "hello" needs. Since it fits its width,
    // Size makes it narrower while the left edge stays at 20.
    EXPECT_LT(width, 102);
    EXPECT_EQ(20, label->bounds.left);
    EXPECT_EQ(21, TextFrame(*label).left);
    LongText longer("hello hello hello");
    EXPECT_EQ(kReplyRedrawn, label->DisplayVal(nullptr, *longer, 0));
    // The same text again changes nothing, so no redraw is reported.
    EXPECT_EQ(0u, label->DisplayVal(nullptr, *longer, 0));
    label->Size(nullptr, 0);
    EXPECT_GT(RectWidth(&label->bounds), width);
}

TEST_F(LabelTest, TextsThatChangeOftenStayInTheirPlace) {
    for (const uint32_t align : {0u, uint32_t{kAlignCenter}, uint32_t{kAlignRight}}) {
        for (const int16_t growsWith : {0, 15}) {  // 15: the middle of its master
            TSetFlags(label->textRec, kWrapWords | align, false);
            label->masterPart = growsWith != 0;
            label->howGrow = growsWith;
            Rect first;
            // An error of one unit in a single resize would hardly show, but over 40 turns it adds
            // up and the label wanders off.
            for (int turn = 0; turn < 40; turn++) {
                for (const std::string text : {"on", "o", "running", " ", "off"}) {
                    ASSERT_EQ(0, label->SetText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size())));
                    label->Size(nullptr, 0);
                }
                // Each turn ends with "off", so the bounds kept after the first turn and those
                // after the last belong to the same text.
                if (!turn) first = label->bounds;
            }
            EXPECT_TRUE(DEqualRect(&first, &label->bounds))
                << align << " " << growsWith << ": " << first.left << " " << label->bounds.left << ", " << first.bottom
                << " " << label->bounds.bottom;
        }
    }
}

TEST_F(LabelTest, DrawsItsTextUnlessItIsHidden) {
    label->objFlags |= kObjHidden;
    label->Draw(nullptr, 4);
    EXPECT_EQ(std::string::npos, Shown(label->bounds).find('#'));
    label->objFlags &= ~kObjHidden;
    label->Draw(nullptr, 4);
    EXPECT_NE(std::string::npos, Shown(label->bounds).find('#'));
}

TEST_F(LabelTest, OneLetterMayStandOut) {
    label->objFlags |= kShowsLetter;
    ASSERT_EQ(0, label->SetText(Bytes("banana"), 6));
    label->Draw(nullptr, 4);
    // Gets one character for each byte of the text: R where its run has a color other than 0, a
    // dot elsewhere. Runs end before their end offset, so end - start is their length. In "banana"
    // the letter a is at 1, 3 and 5, which gives ".R.R.R".
    std::string colors;
    for (int32_t i = 0; i < TGetRunCount(label->textRec); i++) {
        uint32_t color = 0;
        int32_t start = 0, end = 0;
        TGetRun(label->textRec, i, nullptr, &color, &start, &end);
        colors.append(size_t(end - start), color ? 'R' : '.');
    }
    EXPECT_EQ(".R.R.R", colors);
}

TEST_F(LabelTest, ACopyHasItsOwnText) {
    ObjectHeap* other = NewObjHeap(kPrintHeap, 0, 0);
    {
        // Both heaps need scratch space before the copy is made, because ObjGetScratch then leads
        // from the label to its copy. The block ends these reservations before the other heap is
        // disposed.
        AutoReserveScratch here(heap, 1), there(other, 1);
        ASSERT_EQ(0, label->CopyToHeap(other, {5, 7}, 0));
        auto* copy = static_cast<Label*>(ObjGetScratch(label));
        // The offset moves the bounds and the frame of the text alike: 10 + 5 is 15, and 11 + 5 is
        // 16.
        EXPECT_EQ(15, copy->bounds.top);
        EXPECT_EQ(16, TextFrame(*copy).top);
        EXPECT_EQ(11, TextFrame(*label).top);
        // If the two shared a textRec, this would change the text of the original too.
        EXPECT_EQ(0, copy->SetText(Bytes("x"), 1));
        EXPECT_EQ("hello", StrOf(label->GetText()));
    }
    DisposeHeapWithData(other);
}

}  // namespace
