/*
 * Checks how a panel takes in controls and whole panes, and how it brings an object into view.
 * AdoptAndAttach has to keep several orders in step: the list of the panel's elements, the objects
 * on the pane and the records of the VI's data. The tests therefore adopt at given places, then
 * write values through one of these and read them through another.
 */
#include "heapobjs/SuperCluster.h"

#include "DebugCapture.h"
#include "heapobjs/Adoption.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/Selection.h"
#include "panel/KeyMap.h"
#include "panel/TextOnPanel.h"
#include "panes/Above.h"
#include "panes/PaneHierarchy.h"
#include "panes/Splitter.h"
#include "tdcore/SharedTDs.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"

namespace {

class SuperClusterThreadTest : public TextOnPanelTest {
protected:
    static constexpr int32_t kBoth = SuperCluster::kAmongShown | SuperCluster::kAmongValues;

    DDO* NewNumber(Rect place = {10, 10, 30, 60}) const {  // which lies nowhere yet
        auto* const made = static_cast<DDO*>(NewObject(panel->heap, 0, kNumericClass));
        made->typeDesc = AddTypeToVI(panel->heap, GetInt32TDR());
        made->bounds = place;
        return made;
    }
    // Links pane and object both ways, as owner and as entry in the list, since nothing adopts the
    // object here. The pane itself has no owner until a splitter takes it.
    Pane* NewPane(BasicObject* object) const {
        auto* const pane = static_cast<Pane*>(NewObject(panel->heap, 0, kPaneClass));
        pane->bounds = {0, 0, 50, 200};
        pane->zPlaneList = NewObjList(panel->heap, 0);
        object->owner = pane;
        EXPECT_EQ(0, ObjListInsert(&pane->zPlaneList, object, 0));
        return pane;
    }
    // Goes through the owner, so the object must have been adopted. Ask again after each adoption
    // rather than keep the reference, because a new element can shift the data.
    static int32_t& Value(DDO* of) { return *static_cast<int32_t*>(of->owner->DataPtr(of, 0)); }
};

TEST_F(SuperClusterThreadTest, ANewPanelHasAPane) {
    ASSERT_EQ(0, MakeEmptyPanel(*vi, 0));
    // Fetched from the VI again, as the panel was made anew.
    ObjectHeap* const heap = vi->GetFPHeap();
    const Pane* const pane = GetHeapRootPane(heap);
    ASSERT_TRUE(pane && pane->Content());
    EXPECT_EQ(0xE2E2E2u, GetPaneColor(pane));
    EXPECT_EQ(kBarNever, GetPaneScrollbarMode(pane, true));
    EXPECT_TRUE(DEqualRect(&pane->bounds, &pane->Content()->bounds)) << "no bar takes room";
    const Part* const name = FindPart(pane, kLabelPart);
    ASSERT_TRUE(ObjIsKindOf(name, kLabelClass));
    EXPECT_EQ("Pane", StrOf(static_cast<const Label*>(name)->GetText()));
    EXPECT_TRUE(KeyMap(heap).all().empty());
}

TEST_F(SuperClusterThreadTest, ControlsComeToTheirPlaceAmongTheValues) {
    DDO *const first = NewNumber(), *const second = NewNumber();
    EXPECT_EQ(kAdopted, panel->AdoptAndAttach(first, ObjList::kAtEnd, kBoth));
    Value(first) = 7;
    first->partID = 5;
    // Inserting at 0 pushes the first control to record 1. Its value of 7 must move along, while 8
    // belongs to record 0.
    EXPECT_EQ(kAdopted, panel->AdoptAndAttach(second, 0, kBoth));
    Value(second) = 8;
    EXPECT_EQ(7, Value(first));
    EXPECT_EQ(second->owner, panel->ddoList->At(0));
    EXPECT_EQ(8, vi->FPData().GetDCORecord(0)->operate.GetInt32());
    EXPECT_EQ(7, vi->FPData().GetDCORecord(1)->operate.GetInt32());
    EXPECT_EQ(second->owner, panel->GetPane()->ObjectAt(0));

    // Captures the reports that the refusal below may cause. A refused control stays without an
    // owner, and the panel keeps its two elements.
    DebugCapture reports;
    DDO* const copied = NewNumber();
    copied->objFlags |= 0x100;  // only for the clipboard
    EXPECT_EQ(3u, panel->AdoptAndAttach(copied, 0, kBoth));
    EXPECT_EQ(nullptr, copied->owner);
    EXPECT_EQ(2, panel->ElementCount());
}

TEST_F(SuperClusterThreadTest, PanesComeWithTheirControls) {
    DDO *const old = NewNumber(), *const a = NewNumber(), *const b = NewNumber();
    EXPECT_EQ(kAdopted, panel->AdoptAndAttach(old, ObjList::kAtEnd, kBoth));
    auto* const bar = static_cast<Splitter*>(NewObject(panel->heap, 0, kSplitterClass));
    bar->bounds = {0, 0, 100, 200};
    Pane* const second = NewPane(b);
    // Both panes are in the splitter before the panel sees it, so a single adoption has to find
    // the controls in them and give them owners and data.
    EXPECT_EQ(kAdopted, bar->Adopt(NewPane(a), 0, 1, nullptr));
    EXPECT_EQ(kAdopted, bar->Adopt(second, 1, 1, nullptr));

    DebugCapture reports;
    EXPECT_EQ(kAdopted, panel->AdoptAndAttach(bar, 0, kBoth));
    // The pane that the splitter replaces still held a control. That is reported, and the control
    // goes, leaving just the two that came with the splitter.
    EXPECT_FALSE(DebugCapture::Messages().empty());
    EXPECT_EQ(bar, GetPaneHierarchy(panel->heap));
    ASSERT_EQ(2, panel->ElementCount()) << "the one on the pane before is gone";
    EXPECT_EQ(2, vi->FPData().GetCount());
    EXPECT_EQ(a->owner, panel->ddoList->At(0));
    EXPECT_EQ(b->owner, second->ObjectAt(0));
    // Written through the control and read through the record, which shows that b is the second
    // value and not only the second in the list.
    Value(b) = 3;
    EXPECT_EQ(3, vi->FPData().GetDCORecord(1)->operate.GetInt32());
}

TEST_F(SuperClusterThreadTest, AnObjectIsShown) {
    HeapExtension(panel->heap)->selection = NewObjList(panel->heap, 0);
    // Placed far down and to the right, so that it may need scrolling before the whole of it is
    // visible.
    DDO* const far = NewNumber({500, 300, 520, 350});
    EXPECT_EQ(kAdopted, panel->AdoptAndAttach(far, 0, kBoth));
    Open();
    EXPECT_TRUE(ShowObject(far, 0));
    const Rect seen = GetPaneVisibleRect(panel->GetPane());
    EXPECT_TRUE(seen.top <= 500 && seen.bottom >= 520 && seen.left <= 300 && seen.right >= 350);
    // Without flags the object is only brought into view. With kShowSelected, passing the owner
    // selects the control that it owns.
    EXPECT_EQ(0, HeapSelectionCount(panel->heap));
    EXPECT_TRUE(ShowObject(far->owner, kShowSelected | kShowFlashing));
    EXPECT_TRUE(HeapSelectionContains(panel->heap, far));
    EXPECT_TRUE(ShowObject(panel, kShowFlashing));
    // Never adopted, so there is no place to show it at.
    DDO* const nowhere = NewNumber();
    EXPECT_FALSE(ShowObject(nowhere, kShowSelected));
}

}  // namespace
