/*
 * Moves the key focus through the controls on the page that shows, in the order of the list kept
 * by the nearest cluster around the tab control. FocusOnPage finds where the focus is, asks
 * Neighbour for the next control and offers it the focus until one takes it. Neighbour filters the
 * cluster's list anew on each call, because ending an edit or offering the focus can change the
 * panel between two steps.
 */
#include "controls/TabFocus.h"

#include <algorithm>
#include <vector>

#include "controls/TabControl.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "panel/KeyFocus.h"
#include "windows/Input.h"

static bool IsOnPage(const BasicObject* object, const Page* page) {  // directly, not inside another object
    // Groups and FPDCOs are passed over, so a control in a group still counts as on the page,
    // while one in a cluster doesn't.
    object = object->owner;
    while (object && (ObjClassId(object) == kGrouperClass || ObjClassId(object) == kFPDCOClass)) object = object->owner;
    return object == page;
}
static std::vector<BasicObject*> ControlsOnPage(const TabControl* tabs) {
    const BasicObject* around = tabs->owner;
    while (around && !around->IsKindOf(kClusterClass)) around = around->owner;
    const ObjList* const all = around ? static_cast<const StdCluster*>(around)->ddoList : nullptr;
    const Page* const page = tabs->PageAt(tabs->CurrentPage());
    std::vector<BasicObject*> found;
    // A page that isn't enabled offers no controls, unless the heap takes all input.
    if (!IsPageEnabled(page) && !HeapTakesAllInput(tabs->heap)) return found;
    for (int32_t i = 0; page && all && i < all->count; i++) {
        BasicObject* const one = all->At(i);
        BasicObject* const control = ObjIsKindOf(one, kFPDCOClass) ? static_cast<FPDCO*>(one)->ddo : one;
        if (control && IsOnPage(control, page)) found.push_back(control);
    }
    return found;
}
static BasicObject* Neighbour(const TabControl* tabs, const BasicObject* control, bool wrap, bool isBackward) {
    std::vector<BasicObject*> controls = ControlsOnPage(tabs);
    if (controls.empty()) return nullptr;
    if (isBackward) std::reverse(controls.begin(), controls.end());
    const auto found = std::find(controls.begin(), controls.end(), control);
    // With A, B and C on the page, going backward from null gives C, and from A gives C with wrap
    // or null without it. A control that isn't on the page has no neighbour.
    if (found == controls.end()) return control ? nullptr : controls.front();
    return found + 1 != controls.end() ? found[1] : wrap ? controls.front() : nullptr;
}
BasicObject* TCPageNextDDO(const TabControl* tabs, const BasicObject* control, bool wrap) {
    return Neighbour(tabs, control, wrap, false);
}
BasicObject* TCPagePrevDDO(const TabControl* tabs, const BasicObject* control, bool wrap) {
    return Neighbour(tabs, control, wrap, true);
}

uint32_t FocusOnPage(TabControl* tabs, bool wrap, ActionRecord& record) {
    const bool isBackward =
        record.event.input.virtualKey == vkFocusBackward || record.event.input.modifiers & kShiftModifier;
    const ObjWatcher lives(tabs);
    const BasicObject* const focus = HeapExtension(tabs->heap)->keyFocus;
    const std::vector<BasicObject*> controls = ControlsOnPage(tabs);
    // The focus may be deep inside a control, so its owners count as well.
    const auto isIt = [focus](const BasicObject* one) { return focus && (one == focus || IsOwnerOf(one, focus)); };
    const auto from = std::find_if(controls.begin(), controls.end(), isIt);
    const BasicObject* at = from == controls.end() ? nullptr : *from;
    uint32_t reply = kReplyNotTaken;
    // The count ends the search when wrap is on and every control refuses.
    for (size_t tried = 0; tried < controls.size() && reply & kReplyNotTaken; tried++) {
        if (!Neighbour(tabs, at, wrap, isBackward)) {  // the focus goes on outside the tab control
            if (!HeapExtension(tabs->heap)->keyFocus) SetKeyFocus(tabs->heap, tabs, 0, nullptr);
            return kReplyNotTaken;
        }
        FinishKeyFocusEdit(tabs->heap);  // programs that hear of it may change the panel
        if (!lives) return 0;
        // The neighbour found before the edit ended may be gone, so it is looked up again.
        BasicObject* const next = Neighbour(tabs, at, wrap, isBackward);
        if (!next) return kReplyNotTaken;
        reply = OfferKeyFocus(next, record);
        if (!lives) return 0;
        at = next;
    }
    return reply;
}
