/*
 * Loads a hand-written panel heap with one ActiveX container and checks that the container's embed
 * token and stream data arrive, that CompleteCopy gives a copy its own ones, and which properties
 * and methods work when no component runs. The second test skips the loader: it adds a container
 * to the fixture's panel, gives it an empty token, opens the panel and reads two pixels of what is
 * drawn. Both tests work on the panel state that the fixture holds.
 */
#include "controls/ComponentContainer.h"

#include "heapobjs/HeapLoad.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/SaveTags.h"
#include "panel/TextOnPanel.h"
#include "saveload/HeapStream.h"

namespace {

class ComponentContainerThreadTest : public TextOnPanelTest {
protected:
    // The heap belongs to the fixture's vi before it is filled. The bytes need at least one
    // controller in the root's ddoList, as the first one's ddo is the result.
    StdContainer* Load(const std::string& bytes) {
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, vi->SetFPHeap(heap));
        EXPECT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
        auto* const root = static_cast<SuperCluster*>(HeapExtension(heap)->root);
        return static_cast<StdContainer*>(static_cast<FPDCO*>(root->ddoList->At(0))->ddo);
    }
};

TEST_F(ComponentContainerThreadTest, KeepsWhatWasSavedOfItsComponent) {
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 10);
    out.Object(SaveTag("ddo"), kActiveXContainerClass, 11).Shorts(SaveTag("bounds"), {0, 0, 50, 60});
    out.Open(SaveTag("embedToken"), {{kClassAttribute, 900}}).Int(0, 7).Int(1, 3).Close(SaveTag("embedToken"));
    // The length is given because the text starts with a zero byte; without it the string would be
    // empty.
    out.Value(SaveTag("streamData"), std::string("\0state\0", 7));
    out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kCosmeticClass, 12);
    out.Int(SaveTag("partID"), kContentPart).Shorts(SaveTag("bounds"), {0, 0, 50, 60}).Close(kArrayElementTag);
    out.Close(SaveTag("partsList")).Close(SaveTag("ddo")).Close(kArrayElementTag).Close(SaveTag("ddoList"));
    out.Close(SaveTag("root")).Close(kRootObjectTag);
    StdContainer* const control = Load(out.Bytes());
    ASSERT_TRUE(control && control->embedToken && control->streamData);
    EXPECT_EQ(control->embedToken->type, 7u);
    EXPECT_EQ(StrOf(control->streamData), std::string("\0state\0", 7));

    // 0x21 sets bits 0 and 5. The copy is expected to have 1, so bit 5 stays behind.
    control->embedToken->state[1] = 0x21;
    StdContainer copy = *control;  // as a clone's panel has it
    ASSERT_EQ(0, copy.CompleteCopy(control, 0));
    ASSERT_TRUE(copy.embedToken && copy.streamData);
    EXPECT_NE(copy.embedToken, control->embedToken);
    EXPECT_EQ(copy.embedToken->flags, 3u);
    EXPECT_EQ(copy.embedToken->state[1], 1u);
    EXPECT_NE(copy.streamData, control->streamData);
    EXPECT_EQ(StrOf(copy.streamData), StrOf(control->streamData));
    copy.Dispose(0);

    PropRequest number(GetInt32TDR());
    // Bounds run top, left, bottom, right, so 0, 0, 50, 60 is 60 wide.
    number.Read(control, {0x633A401});
    EXPECT_EQ(number.value.GetInt32(), 60);
    number.Read(control, {0x633A403});
    EXPECT_EQ(1, number.error) << "only a component knows its type";
    EXPECT_EQ(53, CallMethod(control, 0x633A001, {}));
}

TEST_F(ComponentContainerThreadTest, ShowsThatItsComponentIsMissing) {
    constexpr Rect kPlace = {10, 10, 60, 190};
    auto* const control = AddControl<StdContainer>(panel, kActiveXContainerClass, GetInt32TDR(), kPlace);
    AddPart<Cosmetic>(control, kCosmeticClass, kContentPart, kPlace);
    control->embedToken = new ComponentToken;
    Open();
    EXPECT_EQ(0u, WindowsFixture::PixelAt(window, 10, 10));
    EXPECT_EQ(0xE2E2E2u, WindowsFixture::PixelAt(window, 12, 12));
}

}  // namespace
