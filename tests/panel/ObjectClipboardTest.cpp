/*
 * Checks what copying and cutting leave on the clipboard: the kind it reports, the objects that
 * lie in the clipboard's own VI, and the values those carry. Tests of selected objects fill the
 * selection of a heap, call CopySelectionToClipboard, and look at the result through Copies(). The
 * last test puts a text and an image there directly. The fixture supplies a number and a picture,
 * to which tests add what else they need. Values of controls are set only after Open().
 */
#include "panel/ObjectClipboard.h"

#include "controls/Array.h"
#include "controls/Boolean.h"
#include "controls/Numeric.h"
#include "controls/String.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/Selection.h"
#include "panel/KeyMap.h"
#include "panel/TextOnPanel.h"
#include "qxrt/Images.h"
#include "tdcore/TDArray.h"
#include "vi/NewVI.h"
#include "windows/Input.h"
#include "windows/Selections.h"

namespace {

class ObjectClipboardThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        TextOnPanelTest::SetUp();
        // Select() empties and refills this list, so it has to exist before the first test step.
        HeapExtension(panel->heap)->selection = NewObjList(panel->heap, 0);
        number = AddControl<StdNumeric>(panel, kNumericClass, GetInt32TDR(), {10, 10, 30, 60});
        frame = AddToPane<Cosmetic>(panel->GetPane(), kCosmeticClass, {40, 10, 60, 60});
        frame->image = GetPanelImage(301);
    }
    // Replaces the selection instead of adding to it. Objects are appended in the order given,
    // which is why the copy at index 0 belongs to the first one named.
    void Select(std::initializer_list<BasicObject*> objects) const {
        EmptyHeapSelection(panel->heap);
        for (BasicObject* const one : objects)
            EXPECT_EQ(0, ObjListInsert(&HeapExtension(panel->heap)->selection, one, ObjList::kAtEnd));
    }
    static const ObjList* Copies() { return HeapExtension(CreateClipboardVI()->GetFPHeap())->selection; }

    StdNumeric* number = nullptr;
    Cosmetic* frame = nullptr;
};

TEST_F(ObjectClipboardThreadTest, ItHasCopiesOfWhatIsSelected) {
    Open();
    const ClipboardKind before = GetClipboardKind();
    // An empty selection is no error: the reply is 0, and what lay on the clipboard before keeps
    // its kind.
    EXPECT_EQ(0u, CopySelectionToClipboard(panel->heap, kCopyCommand)) << "nothing is";
    EXPECT_EQ(before, GetClipboardKind());
    *static_cast<int32_t*>(number->owner->DataPtr(number, 0)) = 7;
    const QXKey key = {vkAscii, 'n', kMenuModifier};
    EXPECT_EQ(0, KeyMap(panel->heap).bind(key, number, KeyAction::Increment));
    Select({number, frame});
    EXPECT_EQ(0u, CopySelectionToClipboard(panel->heap, kCopyCommand));
    EXPECT_EQ(kObjectsCopied, GetClipboardKind());
    ASSERT_EQ(2, Copies()->count);
    BasicObject* const copy = Copies()->At(0);
    ASSERT_TRUE(copy->IsKindOf(kNumericClass));
    EXPECT_EQ(7, *static_cast<int32_t*>(copy->owner->DataPtr(copy, 0)));
    // The binding is looked up in the heap of the copy and has to lead to the copy. A target that
    // still named the original would point into another heap.
    EXPECT_EQ(copy, KeyMap(copy->heap).lookupTarget(key));
    EXPECT_TRUE(HasClipboard()) << "others get an image";

    Select({frame});
    EXPECT_EQ(0u, CopySelectionToClipboard(panel->heap, kCopyCommand));
    // The same picture was copied as an object when the number was selected with it. Alone it
    // counts as a picture, though it still lies there as one object.
    EXPECT_EQ(kPictureCopied, GetClipboardKind());
    EXPECT_EQ(1, Copies()->count);
    // What is on the clipboard is not enough: the same content can be pasted only once the VI has
    // viPanelIsEdited.
    EXPECT_FALSE(CanPaste(panel->heap));
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    EXPECT_TRUE(CanPaste(panel->heap));
}
TEST_F(ObjectClipboardThreadTest, PasswordsInGroupsAreNotCopied) {
    constexpr Rect kText = {70, 10, 90, 110};
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kText);
    AddText(text, kTextPart, kText, kOneLine | kPasswordText);
    auto* const group = AddToPane<Grouper>(panel->GetPane(), kGrouperClass, {10, 10, 90, 110});
    group->partsList = NewObjList(panel->heap, 0);
    // Each controller leaves the list of the pane before it joins that of the group, so that it is
    // in one list at a time. The lists know nothing of owners, so that link is set by hand.
    for (BasicObject* const controller : {number->owner, text->owner}) {
        EXPECT_TRUE(ObjListRemove(panel->GetPane()->zPlaneList, controller));
        EXPECT_EQ(0, ObjListInsert(&group->partsList, controller, ObjList::kAtEnd));
        controller->owner = group;
    }
    Open();
    *static_cast<int32_t*>(number->owner->DataPtr(number, 0)) = 7;
    EXPECT_EQ(0, QXDataPtr(GetStringTDR(), text->owner->DataPtr(text, 0)).SetString("secret"));
    Select({group});
    EXPECT_EQ(0u, CopySelectionToClipboard(panel->heap, kCopyDataItem));
    ASSERT_EQ(1, Copies()->count);
    const ObjList* const copies = static_cast<const Grouper*>(Copies()->At(0))->partsList;
    // The group's list holds the controllers, not the controls, and keeps their order: index 0 is
    // the number and index 1 the text.
    const auto valueOf = [&](int32_t i) {
        auto* const its = static_cast<FPDCO*>(copies->At(i));
        return its->DataPtr(its->ddo, 0);
    };
    // The 7 proves that values in a group are copied at all. Without it, an empty password could
    // just mean that no value came along.
    EXPECT_EQ(7, *static_cast<int32_t*>(valueOf(0)));
    EXPECT_EQ("", TextAt(valueOf(1)));
}
TEST_F(ObjectClipboardThreadTest, ValuesThatAreCutLieOnlyThere) {
    const TDImpPtr type = MakeArrayTD(1, GetInt32TDR());
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, {70, 10, 90, 110});
    auto* const other = AddControl<IndexArray>(panel, kArrayClass, type, {100, 10, 120, 110});
    Open();
    // Asks the owner of the control it is given, so it serves for the originals on the panel and
    // for their copies alike.
    const auto countIn = [&](BasicObject* control) {
        return QXDataPtr{type, control->owner->DataPtr(control, 0)}.ArrayElementCount();
    };
    for (IndexArray* const one : {array, other})
        EXPECT_EQ(0, QXDataPtr(type, one->owner->DataPtr(one, 0)).SetArraySize(3));
    Select({array, other});
    EXPECT_FALSE(CopySelectionToClipboard(panel->heap, kCutDataItem) & kReplyFailed);
    EXPECT_EQ(kValuesCopied, GetClipboardKind());
    EXPECT_EQ(3, countIn(Copies()->At(0)));
    // A cut empties the originals but leaves the controls in place: 3 elements lie on the
    // clipboard and 0 in each array, the second one included.
    EXPECT_EQ(0, countIn(array));
    EXPECT_EQ(0, countIn(other));
}
TEST_F(ObjectClipboardThreadTest, ObjectsOfDiagramsAreNoValues) {
    ObjectHeap* const diagram = NewObjHeap(kDiagramHeap, kExtensionClass, 0);
    HeapExtension(diagram)->vi = vi.get();
    HeapExtension(diagram)->selection = NewObjList(diagram, 0);
    EXPECT_EQ(0, ObjListInsert(&HeapExtension(diagram)->selection, NewObject(diagram, 0, kCosmeticClass), 0));
    EXPECT_EQ(0u, CopySelectionToClipboard(diagram, kCopyDataItem));
    EXPECT_EQ(kDiagramObjectsCopied, GetClipboardKind());
    // The data item was chosen, yet a diagram object has no value to offer, so the objects
    // themselves are copied.
    EXPECT_EQ(nullptr, ValueOnClipboard().data);
    DisposeHeapWithData(diagram);
}
TEST_F(ObjectClipboardThreadTest, TextsAndImagesLieThereAsObjects) {
    Open();
    CopyTextToClipboard("copied elsewhere");
    EXPECT_EQ(kTextCopied, GetClipboardKind());
    ASSERT_EQ(1, Copies()->count);
    ASSERT_TRUE(Copies()->At(0)->IsKindOf(kLabelClass));
    auto* const label = static_cast<Label*>(Copies()->At(0));
    EXPECT_EQ("copied elsewhere", StrOf(label->GetText()));
    EXPECT_LT(50, RectWidth(&label->bounds));

    int32_t image = 0;
    const Rect place = {5, 5, 25, 45};
    ASSERT_EQ(0, ICreatePixmap(window, &place, 0, &image, 0));
    EXPECT_EQ(0, PutImageOnClipboard(image));
    // The test gives up its reference before it looks, so the clipboard may not depend on it.
    EXPECT_EQ(0, IRelease(image));
    EXPECT_EQ(kPictureCopied, GetClipboardKind());
    // The image is 25 - 5 = 20 high and 45 - 5 = 40 wide. Placed at 50, 50 it ends at 70 and 90.
    const Rect expected = {50, 50, 70, 90};
    EXPECT_TRUE(DEqualRect(&expected, &static_cast<Cosmetic*>(Copies()->At(0))->bounds));
}

}  // namespace
