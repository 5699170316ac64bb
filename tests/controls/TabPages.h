// A tab control with two empty pages, without the row of its tabs.
#pragma once
#include "actions/PanelClick.h"
#include "controls/TabControl.h"
#include "heapobjs/ObjList.h"

// Both pages get the bounds of the whole control, have it as their owner and begin with an empty
// zPlaneList. Each is inserted at the end of pageList, so the order in the list is the order of
// creation.
inline TabControl* AddTabPages(SuperCluster* panel, const TDImpPtr& type, const Rect& place) {
    auto* const tabs = AddControl<TabControl>(panel, kTabControlClass, type, place);
    AddPart<Cosmetic>(tabs, kCosmeticClass, kContentPart, place);
    tabs->pageList = NewObjList(tabs->heap, 0);
    for (int32_t i = 0; i < 2; i++) {
        auto* const page = static_cast<Page*>(NewObject(tabs->heap, 0, kPageClass));
        page->owner = tabs;
        page->bounds = place;
        page->zPlaneList = NewObjList(tabs->heap, 0);
        EXPECT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
    }
    return tabs;
}
