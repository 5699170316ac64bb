/*
 * Checks objects that hold several pictures or texts and show one of them by index. Each test
 * writes an object with HeapStream, loads it into the heap of the fixture and looks at its
 * entries. DisplayVal selects an entry, which brings its own color and bounds into the object.
 * Copies into another heap must have tables of their own, and the newest stream form is read with
 * its separate rectangles.
 */
#include "heapobjs/MultiCosmetic.h"

#include <gtest/gtest.h>

#include <memory>

#include "DebugCapture.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"

namespace {

class MultiCosmeticTest : public testing::Test {
protected:
    ~MultiCosmeticTest() override { DisposeHeapWithData(heap); }
    // Closes the root object itself, so callers leave it open. The cast isn't checked: T has to
    // match the class written to the stream.
    template <class T>
    T* Load(HeapStream& out) {
        const std::string bytes = out.Close(kRootObjectTag).Bytes();
        EXPECT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
        return static_cast<T*>(HeapExtension(heap)->root);
    }
    ObjectHeap* heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
};

TEST_F(MultiCosmeticTest, ShowsTheEntryThatTheValueSays) {
    HeapStream out;
    out.Object(kRootObjectTag, 12, 1).Shorts(SaveTag("bounds"), {101, 100, 111, 110}).Int(SaveTag("index"), 1);
    out.Value(SaveTag("fgColor"), HeapStream::Number(2));
    out.Array(SaveTag("table"), 3);
    for (int i = 0; i < 3; i++) {
        // These rectangles are relative to the object. Its top is 101, so the tops -1, 0 and 1 of
        // the entries become 100, 101 and 102.
        out.Open(kArrayElementTag, {{kClassAttribute, 800}}).Shorts(0, {i - 1, 0, i + 9, 10});
        out.Value(1, HeapStream::Number(i + 1)).Close(kArrayElementTag);
    }
    auto* faces = Load<BigMultiCosmetic>(out.Close(SaveTag("table")));
    ASSERT_EQ(3, faces->ImageCount());
    EXPECT_EQ(2u, faces->fgColor);
    // The cases build on each other. Index 1 is shown at first, so 0 redraws once and not again
    // when repeated. 0xFFFF is far behind the table: the last entry, already shown by then, stays
    // and nothing is redrawn.
    const struct {
        uint16_t value;
        uint32_t color, reply;
        int top;
    } cases[] = {{0, 1, kReplyRedrawn, 100}, {0, 1, 0, 100}, {2, 3, kReplyRedrawn, 102}, {0xFFFF, 3, 0, 102}};
    for (const auto& c : cases) {
        EXPECT_EQ(c.reply, faces->DisplayVal(nullptr, &c.value, 0)) << c.value;
        EXPECT_EQ(c.color, faces->fgColor);
        EXPECT_EQ(c.top, faces->bounds.top);
    }
    DebugCapture messages;
    EXPECT_EQ(kReplyFailed, faces->DisplayVal(nullptr, nullptr, 0));
    Rect all = {};
    // The rectangle covers the entries together, not just the one shown: from 100, the top of the
    // first, to 112, the bottom of the last (11 + 101).
    faces->GetRect(&all, 0);
    EXPECT_EQ(100, all.top);
    EXPECT_EQ(112, all.bottom);

    ObjectHeap* other = NewObjHeap(kPrintHeap, 0, 0);
    {
        AutoReserveScratch here(heap, 1), there(other, 1);
        ASSERT_EQ(0, faces->CopyToHeap(other, {10, 0}, 0));
        auto* copy = static_cast<BigMultiCosmetic*>(ObjGetScratch(faces));
        EXPECT_NE(faces->entries, copy->entries);
        // Entry 2 is still the one shown, with its top at 102, and the copy is moved down by 10.
        // Its entries move along, the first from 100 to 110.
        EXPECT_EQ(112, copy->bounds.top);
        EXPECT_EQ(110, copy->entries[0].bounds.top);
    }
    DisposeHeapWithData(other);
}

TEST_F(MultiCosmeticTest, TextsOfARingAndFormatsOfNumbersAreLoadedAndCopied) {
    HeapStream out;
    // Each text has its length in front. The index 9 is behind the two texts, and loading brings
    // it down to the last one, 1.
    out.Object(kRootObjectTag, kMultiLabelClass, 1).Value(SaveTag("buf"), "\3one\3two").Int(SaveTag("index"), 9);
    auto* label = Load<MultiLabel>(out);
    ASSERT_EQ(2, (*label->buf)->cnt);
    EXPECT_EQ(1, label->index);
    ObjectHeap* other = NewObjHeap(kPrintHeap, 0, 0);
    {
        AutoReserveScratch here(heap, 1), there(other, 1);
        ASSERT_EQ(0, label->CopyToHeap(other, {}, 0));
        auto* copy = static_cast<MultiLabel*>(ObjGetScratch(label));
        EXPECT_NE(label->buf, copy->buf);
        EXPECT_EQ(2, (*copy->buf)->cnt);
    }
    DisposeHeapWithData(other);
}

// The newest form has rectangles in a stream of their own, behind the other.
TEST_F(MultiCosmeticTest, LabelsReadThePlacesOfTheirTexts) {
    HeapStream out;
    out.Open(kRootObjectTag, {{kClassAttribute, kBigMultiLabelClass}}).Array(SaveTag("table"), 1);
    out.Open(kArrayElementTag, {{kClassAttribute, 901}}).Bool(0, false).Value(1, HeapStream::Number(1));
    out.Close(kArrayElementTag).Close(SaveTag("table")).Bool(SaveTag("bounds"), false).Close(kRootObjectTag);
    // Two rectangles of four 16-bit numbers, high byte first, with octal escapes. The length is
    // given because the zeros would end the string. The first belongs to the entry and the second
    // to the object, in the order of the stream: top 10, left 20, height 5 and width 7, thus
    // bottom 15 and right 27. The 16 behind them is their size in bytes.
    const std::string rects("\0\1\0\2\0\3\0\4\0\12\0\24\0\5\0\7", 16),
        bytes = out.Bytes() + rects + HeapStream::Number(16);
    EXPECT_EQ(0, LoadHeap(heap, kBinary3, bytes.data(), bytes.size(), 0x22308000, nullptr));
    const Rect expected = {10, 20, 15, 27}, found = static_cast<Part*>(HeapExtension(heap)->root)->bounds;
    EXPECT_TRUE(DEqualRect(&expected, &found)) << found.top;
}

}  // namespace
