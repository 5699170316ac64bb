// How controls handle clicks, the wheel and the keys that move the focus. Their classes get what is left.
#include <algorithm>
#include <iterator>

#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PropCall.h"
#include "mgcore/Settings.h"
#include "panes/BarTracking.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static bool IsIdle(const ToolRecord& tool) {
    // The lowest bit of the kind marks tools that merely hover, without a click or a turn of the
    // wheel.
    return tool.kind & 1;
}

// Decides whether the wheel may act here. A pointer that arrives by moving arms the control at
// once; one that arrives while the wheel turns must first move away from where it last turned.
// Mouse sets the state back to kWheelIsAway when the pointer leaves.
void DDO::NoteWheel(const ToolRecord& tool) {
    constexpr int32_t kFarAway = 20;
    const bool turnsNow = tool.kind == kWheelTool;
    const int32_t dh = tool.where.h - m_wheelPoint.h, dv = tool.where.v - m_wheelPoint.v;
    switch (m_wheelState) {
        case kWheelIsAway:
            m_wheelPoint = tool.where;
            m_wheelState = turnsNow ? kWheelEnters : kWheelIsArmed;
            break;
        case kWheelEnters:
            // Each further turn moves the reference point. The distance must exceed 20: a move of
            // 12 by 16 gives 144 + 256 = 400 and is not enough, while 13 by 16 gives 425 and arms
            // the wheel.
            if (turnsNow)
                m_wheelPoint = tool.where;
            else if (dh * dh + dv * dv > kFarAway * kFarAway)
                m_wheelState = kWheelIsArmed;
            break;
        case kWheelIsArmed:
            break;
    }
}
uint32_t DDO::WheelActionAt(ActionRecord& record) const {
    if (record.partID == kHorizontalBarPart) TurnWheelSideways(record);
    // Three conditions must hold together: bit 0 of the support mode, an armed wheel, and no flag
    // that ignores it. Failing one, the turn is swallowed and the value stays.
    if (!(mouseWheelSupport & 1) || m_wheelState != kWheelIsArmed || objFlags & kIgnoresWheel) return kSwallowedAction;
    // Without scrolling, the wheel changes the value, so the control must be operable. Scrolling
    // leaves the value alone and asks just whether the bar in that direction applies.
    if (!CanScroll(this)) return PartIsOperable(this) ? kWheelAction : kSwallowedAction;
    if (record.partID == kTextPart && HScrollKeysApply(this)) return kWheelAction;  // the text knows which bar it is
    return (record.scroll.horizontal ? HScrollKeysApply(this) : VScrollKeysApply(this)) ? kWheelAction
                                                                                        : kSwallowedAction;
}

// Whether the mouse is on the name beside a control. There nobody expects to change a value; lists and texts scroll.
static bool IsBesideValue(DDO* control, Point where, int32_t partID) {
    if (CanScroll(control) || (partID != kLabelPart && partID != kCaptionPart)) return false;
    Rect main;
    control->GetRect(&main, 2);
    // A name that lies over the main part counts as the value, so the wheel still works there.
    return !DPtInRect(PackPoint(where), &main);
}

// Whether a radio button is the pressed one of its group, where one must always be pressed: users can't release it.
static bool IsPressedRadioButton(const DDO* control) {
    constexpr uint32_t kNoneMayBePressed = 0x4000000;
    if (ObjClassId(control) != kBooleanClass || !control->owner) return false;
    // Without a surrounding radio cluster, or in one that allows no button to be pressed, a click
    // may release the button.
    const BasicObject* const cluster = FindOwningRadioCluster(control);
    if (!cluster || cluster->objFlags & kNoneMayBePressed) return false;
    // When the owner has no data, the button counts as not pressed and the click goes through.
    const void* const value = control->owner->DataPtr(const_cast<DDO*>(control), kDataIfThere);
    return value && *static_cast<const uint8_t*>(value);
}

// Grouper finds the part and proposes an action, which is then filtered: disabled controls and
// pressed radio buttons swallow clicks, the wheel is judged by its state, and the rest goes
// through ActionOutsideEditing. A swallowed pop-up click can still become a pop-up of this
// control.
uint32_t DDO::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    // Grouper::Mouse may lead to the control's deletion, so the watcher is asked before members
    // are used again. A hit test leaves here too, and so does not disturb the wheel's state.
    const ObjWatcher self(this);
    uint32_t action = Grouper::Mouse(tool, at, record);
    if (!self || tool.kind == kHitTestTool) return action;
    if (!action) {
        if (!DPtInRect(PackPoint(tool.where), &bounds)) m_wheelState = kWheelIsAway;
        return 0;
    }
    // When the heap takes all input, the checks for disabled controls, the wheel and operability
    // are skipped.
    if (!HeapTakesAllInput(heap)) {
        const bool isDisabled = ObjIsDisabled(this, true);
        // Programs hear of clicks that do nothing, also on a wrapped control, but not on what is in a disabled one.
        const auto swallow = [&] {
            // Steps over wrapped controls to the innermost one. The path is cut there if this
            // control is disabled or wraps nothing on the path; an enabled wrapper keeps the rest,
            // so the program learns what was clicked.
            DoitStep last = at;
            while (last.Peek()->kind && last.Peek()->object == GetWrappedDDO(last->object)) last = last.Peek();
            if (isDisabled || last == at) ResetDoitRec(last);
            record.partID = 0;
            return uint32_t{kSwallowedAction};
        };
        // Idle tools pass, so a disabled control still determines the cursor.
        if ((!IsIdle(tool) && isDisabled) || (tool.kind == kPressTool && IsPressedRadioButton(this))) return swallow();
        // Must precede WheelActionAt, which reads the state that this call updates.
        NoteWheel(tool);
        // A part that has already claimed the turn, with a scroll or wheel action, keeps it.
        if (tool.kind == kWheelTool && action != kScrollAction && action != kWheelAction)
            return IsBesideValue(this, tool.where, record.partID) ? uint32_t{kSwallowedAction} : WheelActionAt(record);
        action = ActionOutsideEditing(tool, action, record);
        if (action == kSwallowedAction && !IsIdle(tool) && tool.kind != kPopUpTool) return swallow();
    }
    // Tracking is reported for this control rather than for the part inside it, except for the
    // parts of a wrapper.
    if (action == kTrackAction && !IsWrapperPartId(record.partID)) {
        record.track.heap = heap;
        record.track.object = this;
    }
    if (action != kSwallowedAction || tool.kind != kPopUpTool || objFlags & kObjNoPopUp || partID == kElementPart)
        return action;
    // An object chosen further in keeps the pop-up. The path is then cut at this control, so that
    // the action is carried out here.
    if (!record.popUp.object && !(objFlags & kObjNotHit)) record.popUp.object = this;
    EndAtControl(at, this);
    return kPopUpAction;
}

// Indicators take no clicks, except for parts that only change how the value is seen: cells can be selected and sized,
// and the items of trees opened.
uint32_t DDO::ActionOutsideEditing(const ToolRecord& tool, uint32_t action, ActionRecord& record) {
    const bool isOperable = PartIsOperable(this), isName = record.partID == kLabelPart || record.partID == kCaptionPart;
    switch (action) {
        case kTrackAction:
            return isOperable || record.partID == kGridPart || PartIdIsOperablePart(record.partID)
                       ? action
                       : uint32_t{kSwallowedAction};
        case kEventAction:
            // Pressing the name is swallowed even on an operable control.
            if (isName && tool.kind == kPressTool) return kSwallowedAction;
            return isOperable || PartIdIsDataPart(record.partID) ? action : uint32_t{kSwallowedAction};
        case kIdleAction:
            // The text under the pointer can't be edited, nor selected.
            if (isName || ObjIsDisabled(this, true) || (!isOperable && !PartIdIsDataPart(record.partID)))
                record.cursor = 0;
            return action;
        default:
            return action;
    }
}

static int32_t IdOfPartAt(const Grouper* control, DoitStep at) {  // 0 when there is none
    // Gives 0 for a path that does not lead to a part by index, for an index outside the list and
    // for objects that are not parts, so callers need no checks of their own.
    const ObjList* const parts = at && at->part == kPartByIndex ? control->partsList : nullptr;
    const bool isThere = parts && at->index >= 0 && at->index < parts->count;
    const BasicObject* const part = isThere ? parts->At(int32_t(at->index)) : nullptr;
    return ObjIsKindOf(part, kPartClass) ? static_cast<const Part*>(part)->partID : 0;
}
uint32_t DDO::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher self(this);
    // An action with no further path is meant for the control as a whole; others go on to the
    // parts through Grouper.
    const bool isForItself = IsForItself(at) && (!at->object || at->object == this);
    if (isForItself) {
        record.partID = record.partOrder = 0;
        const uint32_t reply =
            action == kMenuCommandAction ? DoTextCommand(this, at, record) : DoitItself(action, record);
        // After a failure, or once the control is gone, the reply is passed on as it is, since
        // DDOCheckReply works on the object.
        return !self || reply & kReplyFailed ? reply : DDOCheckReply(this, record.partID, reply);
    }
    const bool isKey = IsKey(record.event);
    // An indicator ignores keys unless the part in question lets them through. The four listed
    // keys pass in any case, as they copy or end something without entering a value.
    if (action == kEventAction && isKey && !PartIsOperable(this) && !PartIdPassesDoit(IdOfPartAt(this, at))) {
        static constexpr uint16_t kAlways[] = {vkEnter, vkCopy, vkRestore, vkFinish};
        const uint16_t key = record.event.input.virtualKey;
        if (std::find(std::begin(kAlways), std::end(kAlways), key) == std::end(kAlways)) return 1;
    }
    if (action == kBlinkAction && ObjOrOwnerIsGreyed(this, true)) {
        // Set before Grouper hands the blink on, so the part that draws can find the grey state in
        // the record.
        record.frame.greyed = true;
        record.frame.greyColor = GetObjCanvasColor(this, kCanvasColor);
    }
    const uint32_t reply = Grouper::Doit(at, action, record);
    // Colours are applied after the parts have answered, and only when the mask names at least
    // one.
    if (self && !(reply & kReplyFailed) && reply & kReplyRecolored && record.colors.mask)
        SetColors(record.partID, record.partOrder, record.colors.fore, record.colors.back, record.colors.mask);
    return reply;
}

uint32_t DDO::DoitItself(uint32_t action, ActionRecord& record) {
    switch (action) {
        case kPopUpAction:
            return oInternalPopUp(this, record);
        case kEventAction:
            return IsKey(record.event) ? TakeKeyEvent(record) : 0;
        case kPropertyAction: {
            if (!record.property) return 0;
            const uint32_t reply = Property(*record.property);
            // Doit cleared these before the call and gives partID to DDOCheckReply afterwards, so
            // the part that the property was about is put back here.
            record.partID = int16_t(record.property->partID);
            record.partOrder = int16_t(record.property->partOrder);
            return reply;
        }
        case kMethodAction:
            return record.method ? Method(*record.method) : 0;
        default:
            return 0;
    }
}

// Keys.

static bool HasKeyFocus(const DDO* control) {
    const OHExtension* const extension = HeapExtension(control->heap);
    return extension && extension->keyFocus == control;
}
uint32_t DDO::GiveUpFocus(uint32_t reply) {
    // Without the focus this just hands the reply back, so callers need not check first.
    if (!HasKeyFocus(this)) return reply;
    const ObjWatcher self(this);
    objFlags &= ~uint32_t{kObjHasFocus};
    oUpdate(this, 2);
    return reply;
}
static bool ClicksGiveFocus() {
    return GetSetting("dialogClickFocus");
}
void DDO::TakeFocusAfterClick() {
    if (PanelFocusOnClick(heap) && ClicksGiveFocus()) TakeFocus();
}
uint32_t DDO::TakeFocus() {
    // On panels where clicks set the focus, while the setting for it is off, the controls for
    // which IsNotBoolColorRing is false decline.
    if (PanelFocusOnClick(heap) && !ClicksGiveFocus() && !IsNotBoolColorRing(this)) return kReplyNotTaken;
    const ObjWatcher self(this);
    // Moving the focus can reach other objects and even remove this one. The flag is therefore set
    // after success, and DrawMarks relies on it to draw the frame.
    const MgErr refused = SetKeyFocus(heap, this, 0, nullptr);
    if (!self || refused) return kReplyNotTaken;
    objFlags |= kObjHasFocus;
    UpdateAndInvalObj(this);
    return 1;
}
// Handles Tab, which gives the focus to the next control that accepts it.
uint32_t DDO::TakeKeyEvent(ActionRecord& record) {
    const uint16_t key = record.event.input.virtualKey;
    // Read before the focus is changed, as the cases below depend on who had it when the key
    // arrived.
    const bool hasFocus = HasKeyFocus(this);
    switch (key) {
        case vkFocusForward:
        case vkFocusBackward:
        case vkHotKeyFocus:
        case vkAttrFocus: {
            const bool leaves = key == vkFocusForward || key == vkFocusBackward;
            // Answering that the key was not taken lets the search go on to another control.
            if (!PartIsOperable(this) || ObjIsHidden(this, true) || ObjIsDisabled(this, true)) return kReplyNotTaken;
            // With Tab, a control that has the focus drops it and answers not taken, so the focus
            // moves on. A hot key for a control that already has the focus leaves it there and
            // answers 1.
            if (hasFocus || TabPassesOver(this, key)) return leaves ? GiveUpFocus(kReplyNotTaken) : 1;
            return TakeFocus();
        }
        case vkFinish:
            return GiveUpFocus(0);
        case vkEnter:
            // Enter ends the focus on panels where clicks set it; elsewhere the control keeps it
            // and answers 1.
            return PanelFocusOnClick(heap) ? GiveUpFocus(0) : 1;
        case vkFocusOutOf:
            return kReplyKeyUsed | kReplyNotTaken | 1;
        default:
            return 1;
    }
}
