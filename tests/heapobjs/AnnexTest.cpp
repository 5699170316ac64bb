/*
 * Checks how an annex is loaded, cloned and asked for its menu file, and where an attachment's
 * marker is placed. The load and clone tests start from a heap stream written in memory, while the
 * others build their objects on the panel of a new VI. A heap that a test loads or clones is
 * disposed together with its data.
 */
#include "heapobjs/Annex.h"

#include <memory>

#include "actions/PanelClick.h"
#include "heapobjs/Attachment.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Selection.h"
#include "saveload/HeapStream.h"
#include "vi/VIFactory.h"

namespace {

struct LoadedAnnex {
    explicit LoadedAnnex(int32_t references) {
        HeapStream out;
        out.Object(kRootObjectTag, kAnnexClass, 1).Int(SaveTag("refListLength"), references);
        out.Int(SaveTag("annexDDOFlag"), Annex::kDropText);
        const std::string bytes = out.Close(kRootObjectTag).Bytes();
        EXPECT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
        annex = static_cast<Annex*>(HeapExtension(heap)->root);
    }
    ~LoadedAnnex() { DisposeHeapWithData(heap); }
    // The initializer runs before the constructor body, which loads into this heap and takes the
    // annex from its root.
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    Annex* annex;
};

TEST(AnnexTest, IsLoadedWithAsManyReferencesAsThereCanBe) {
    const LoadedAnnex loaded(3);
    EXPECT_EQ(3, loaded.annex->refList->count);
    EXPECT_EQ(Annex::kDropText, loaded.annex->annexDDOFlag);
    EXPECT_NE(nullptr, loaded.annex->rtPopupString);
    // A count out of range doesn't fail the load, as the constructor still expects 0; it only
    // leaves the annex without a list. 0x10001, or 65537, is already too many.
    for (const int32_t bad : {-1, 0x10001, INT32_MAX}) EXPECT_EQ(nullptr, LoadedAnnex(bad).annex->refList) << bad;
}

TEST(AnnexTest, ACopyBeginsWithoutWhatTheProgramHasDone) {
    const LoadedAnnex loaded(3);
    loaded.annex->access = Annex::kHidden;
    ObjectHeap* copy = nullptr;
    {
        const AutoReserveScratch scratch(loaded.heap, kCloneScratch);
        ASSERT_EQ(0, CloneObjHeap(loaded.heap, &copy));
        // The copy needs a release of its own, because the guard above was made for the original
        // heap.
        ReleaseScratch(copy, kCloneScratch);
    }
    const auto* const annex = static_cast<Annex*>(HeapExtension(copy)->root);
    EXPECT_EQ(0, annex->access);
    EXPECT_EQ(Annex::kDropText, annex->annexDDOFlag);
    // Both heaps are disposed with their data, so each must hold its own string handle.
    EXPECT_NE(loaded.annex->rtPopupString, annex->rtPopupString);
    DisposeHeapWithData(copy);
}

TEST(AnnexTest, AMenuFileLiesBesideItsVI) {
    uint32_t fromFile = 0;
    const auto fileOf = [&](const LinkIdentity& identity, const std::string& text) {
        const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, identity, nullptr));
        vi->Settings().savedVersion = 0x22308000;
        auto* const annex = AddPart<Annex>(AddToPane<DDO>(MakePanel(*vi), kDDOClass), kAnnexClass, kAnnexPart, {});
        // The flag is captured by reference, so the assignment further down changes what later
        // calls build.
        annex->objFlags |= fromFile;
        // The list is a four-byte count of 1, a length byte and the text: "menus/edit.rtm" gives 1
        // 0 0 0, then 14, then its 14 characters. The explicit 4 keeps the zero bytes, at which
        // the literal would otherwise end.
        const std::string list = std::string("\1\0\0\0", 4) + char(text.size()) + text;
        EXPECT_EQ(0, DSSetHandleFromBytes(reinterpret_cast<UHandle*>(&annex->rtPopupString), list.data(), list.size()));
        return annex->MenuFile();
    };
    const AutoPath path(PathRef("/lab/main.vi", PathRefFormatUnix()));
    const LinkIdentity saved = LinkIdentity::InitFromPath(path, 0);
    EXPECT_TRUE(fileOf(saved, "menus/edit.rtm").IsOfRootKind(PathRef::kNotAPath)) << "it is a text of the menu";
    fromFile = Annex::kMenuFromFile;
    EXPECT_EQ("/lab/menus/edit.rtm", fileOf(saved, "menus/edit.rtm").ToString(PathRefFormatUnix()));
    EXPECT_TRUE(fileOf(saved, "").IsOfRootKind(PathRef::kNotAPath));
    EXPECT_TRUE(fileOf({}, "menus/edit.rtm").IsOfRootKind(PathRef::kNotAPath)) << "the VI has no file";
}

TEST(AttachmentLooksTest, AMarkerStandsAtTheCornerOfItsComment) {
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    Pane* const pane = MakePanel(*vi);
    auto* const comment = AddToPane<Cosmetic>(pane, kCosmeticClass, {10, 10, 30, 60});
    auto* const attachment = static_cast<Attachment*>(NewObject(pane->heap, 0, kAttachmentClass));
    attachment->owner = comment;
    AttachmentSetHost(attachment, AddToPane<DDO>(pane, kDDOClass, {50, 50, 60, 60}));
    attachment->UpdateArrow();
    EXPECT_EQ(nullptr, AttachmentGetHost(attachment)) << "it isn't selected";
    // The comment's bottom is 30 and its right is 60. The 12 by 12 marker starts one past that
    // right side, at 61, and spans the bottom edge from 21 to 33.
    EXPECT_EQ(21, attachment->bounds.top);
    EXPECT_EQ(61, attachment->bounds.left);
    EXPECT_EQ(33, attachment->bounds.bottom);
    EXPECT_EQ(73, attachment->bounds.right);
}

}  // namespace
