/*
 * Holds what controls with one scrolling text share: finding that text, moving it by wheel or
 * scroll action, handling its scroll bar and the button beside it, and letting the user pick from
 * a menu. A turn of the wheel passes through two steps: TextBoxWheelAction rewrites record.scroll
 * from wheel steps to a distance, and ScrollTextBox then applies it. Most functions start from
 * TextOfBox and have to cope with null from it.
 */
#include "controls/TextBoxes.h"

#include <algorithm>
#include <string>

#include "QXManager/Images.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/Annex.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DDO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PropCall.h"
#include "menus/Menus.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "windows/Input.h"

Label* TextOfBox(const DDO* control) {
    Part* const part = FindPart(control, kTextPart);
    // A label counts only when it also has its text record, so callers can use textRec without
    // another test.
    Label* const label = ObjIsKindOf(part, kLabelClass) ? static_cast<Label*>(part) : nullptr;
    return label && label->textRec ? label : nullptr;
}
const void* ShownValueOf(const DDO* control) {
    // The cast is needed because DataPtr takes a pointer that isn't const.
    return control->owner ? control->owner->DataPtr(const_cast<DDO*>(control), kDataShown) : nullptr;
}

bool IsBrowseButton(const BasicObject* part) {
    return ObjIsKindOf(part, kPartClass) && static_cast<const Part*>(part)->partID == kBrowsePart;
}
// One static variable serves all browse buttons and is set to 0 at each call, so a pointer from an
// earlier call sees its value wiped. This relies on a single thread. Types of more than 4 bytes
// get null, since a write through the pointer would run past the variable.
void* BrowseButtonValue(const BasicObject* button) {
    static uint32_t value;
    value = 0;
    const TDImpPtr type = ObjGetTDR(button);
    return !type || type.DataSize() <= sizeof value ? &value : nullptr;
}
bool FrameHoldsButton(const DDO* control) {
    constexpr uint32_t kHoldsAll = 4;
    const Part* const frame = FindPart(control, kFramePart);
    return ObjIsKindOf(frame, kCosmeticClass) &&
           IQueryProcImage(static_cast<const Cosmetic*>(frame)->image) == kHoldsAll;
}

void PutTextEventTarget(DDO* control, DoitStep at, ActionRecord& record) {
    record.text.heap = control->heap;
    record.text.object = control;
    EndAtControl(at, control);
}

uint32_t TextBoxWheelAction(DDO* control, DoitStep at, ActionRecord& record) {
    constexpr int32_t kPixelsPerStep = 20;
    Label* const text = TextOfBox(control);
    // The path is ended at the control before any return, so a swallowed action is addressed to it
    // too.
    EndAtControl(at, control);
    if (!text || record.event.input.modifiers & kMenuModifier) return kSwallowedAction;
    const uint32_t flags = TGetFlags(text->textRec);
    // The record is input and output here. Wheel steps count upwards, so the sign is turned: -3
    // means three down. Over the horizontal bar this becomes 3 * 20 = 60 pixels to the right,
    // elsewhere three lines if there is a vertical bar. Sideways steps are looked at after that,
    // and need a horizontal bar.
    const int32_t down = -record.scroll.vertical, right = record.scroll.horizontal;
    if (down && TFindPart(text->textRec, record.where) == kInHorizontalBar)
        record.scroll = {0, down * kPixelsPerStep};
    else if (down && flags & kVerticalBar)
        record.scroll = {down, 0};
    else if (right && flags & kHorizontalBar)
        record.scroll = {0, right * kPixelsPerStep};
    else
        return kSwallowedAction;
    return kScrollAction;
}

uint32_t ScrollTextBox(const DDO* control, const ActionRecord& record) {
    Label* const text = TextOfBox(control);
    if (!text) {
        DbgMsg(kDWarnInternal) << "bad string control, no str text";
        return kReplyFailed;
    }
    // The text calls below work in the coordinate system of the label, which is in force until
    // this object goes out of scope.
    const ObjCoordSystemScope port(text);
    if (record.scroll.vertical) {
        int32_t top = 0;
        TGetTopLine(text->textRec, &top);
        TScrollToLine(text->textRec, std::max(top + record.scroll.vertical, 0), kLineToTop, true, 0);
    }
    if (record.scroll.horizontal) {
        Point32 at;
        Point room = {};
        TGetScroll(text->textRec, &at);
        Rect outer, content;
        TGetTextBounds(text->textRec, &outer, &content);
        const bool hasBar = TGetScrollBarRoom(text->textRec, &room);
        // The farthest scroll is the hidden width plus the room of the scroll bar. Content of 300
        // in a box of 200 with 15 for the bar gives 115, so 100 + 40 ends at 115.
        const int32_t most = RectWidth(&content) - RectWidth(&outer) + (hasBar ? room.h : 0);
        // The lower limit is applied last and wins when the content is narrower than the box: a
        // most of -100 still gives -1.
        at.h = std::max(std::min(at.h + record.scroll.horizontal, most), -1);
        TSetScroll(text->textRec, at);
        oUpdate(text, 0);
    }
    return kReplyRedrawn;
}

void ForEachScrolledText(const BasicObject* control, const std::function<void(Label*)>& function) {
    while (const BasicObject* const wrapped = GetWrappedDDO(control)) control = wrapped;
    // Wrappers are peeled off first, so that a cluster inside a type definition is recognised. The
    // recursion does the same for each element, and empty elements are skipped.
    if (ObjClassId(control) == kClusterClass) {
        const auto* const cluster = static_cast<const StdCluster*>(control);
        for (int32_t i = 0; i < cluster->ElementCount(); i++)
            if (const DDO* const element = cluster->ElementAt(i)) ForEachScrolledText(element, function);
        return;
    }
    Label* const text = ObjIsKindOf(control, kDDOClass) ? TextOfBox(static_cast<const DDO*>(control)) : nullptr;
    Point32 scroll = {};
    if (text) TGetScroll(text->textRec, &scroll);
    // The scroll stays zero without a text, so the function is never called with null. A position
    // of -1, the left end in ScrollTextBox, doesn't count as scrolled.
    if (scroll.v > 0 || scroll.h > 0) function(text);
}

uint32_t RemoveUselessBar(const DDO* control) {
    Label* const text = TextOfBox(control);
    if (!text || !(TGetFlags(text->textRec) & kVerticalBar)) return 0;
    Rect outer;
    TGetOuterRect(text->textRec, &outer);
    // The bar goes when the box is lower than twice gScrollBarSizes.h: with 16, a height of 31
    // loses it and 32 keeps it.
    return RectHeight(&outer) < 2 * gScrollBarSizes.h ? SetTextVScrollbar(text, false) : 0;
}

int32_t ChooseText(DDO* control, Point where, int32_t list, int32_t count, int32_t current, uint32_t disabled) {
    BaseMenu* menu = nullptr;
    if (NewListMenu(&menu, nullptr, 1)) return 0;
    for (int32_t i = 1; i <= count; i++) {
        const std::string name = GetAppIndString(list, i);
        uint8_t text[256];
        // The menu takes Pascal strings, with the length in the first byte, so longer names are
        // cut at 255 bytes.
        text[0] = uint8_t(std::min<size_t>(name.size(), 255));
        std::copy_n(name.data(), text[0], text + 1);
        BaseMenuItem* item = nullptr;
        if (!NewListMenuItem(&item, text, 0, nullptr, nullptr, 0, 0, i == current))
            MenuInsertItem(menu, item, kLastMenuItem);
    }
    // Bit i belongs to text i, counted from 1, so 0x8 disables the third. The shift is on 32 bits,
    // so count must stay below 32.
    for (int32_t i = 1; i <= count; i++)
        if (disabled & 1u << i) MenuDisableItem(menu, i);
    int32_t menuID = 0, chosen = 0;
    {
        // The inner block gives back the coordinate system as soon as the menu closes, before the
        // menu is disposed of.
        const ObjCoordSystemScope port(control);
        MenuPopUp(menu, where, &menuID, &chosen);
    }
    DisposeMenu(menu);
    return chosen;
}

uint32_t DragOptionProperty(DDO* control, uint32_t option, PropCall& call) {
    Annex* const annex = FindAnnex(control);
    // Without an annex the option reads as false, while setting it fails further down.
    if (call.IsRead()) return call.Give(annex && annex->annexDDOFlag & option);
    // An indicator refuses to have the option turned on, but it may still be turned off.
    if (call.TakeBool() && control->objFlags & kObjIndicator) return call.Fail(kErrIsIndicator);
    if (!annex) return call.Fail(kErrNoPart);
    annex->annexDDOFlag = call.TakeBool() ? annex->annexDDOFlag | option : annex->annexDDOFlag & ~option;
    return 0;
}
uint32_t TextBarProperty(DDO* control, PropCall& call) {
    Label* const text = TextOfBox(control);
    if (call.IsRead()) return call.Give(text && TGetFlags(text->textRec) & kVerticalBar);
    return text ? SetTextVScrollbar(text, call.TakeBool()) : call.Fail(kErrNoPart);
}
