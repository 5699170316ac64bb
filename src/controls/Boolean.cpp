#include "controls/Boolean.h"

#include <utility>

#include "actions/EventContexts.h"
#include "controls/ObjectState.h"
#include "editor/osupport.h"
#include "panel/DoitPaths.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/PanelDrawing.h"
#include "panel/PanelQueries.h"
#include "panel/PanelState.h"
#include "panel/TrackedObject.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<StdBool> gClass(kBooleanClass, "Boolean", kDDOClass, "DDO ");

static const SaveField kFields[] = {Saved<&StdBool::MinButSize>("MinButSize", kSavePoint)};
const HeapObjSaveTable& StdBool::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

static bool gPointerInside;  // the tracked one

static bool ValueAt(const void* data) {
    return *static_cast<const uint8_t*>(data) != 0;
}

// Its faces: false, true, and true and false while it is pressed and will change.
int16_t StdBool::Look(bool value) const {
    const bool willChange = objFlags & kOnRelease && GetTrackedObj() == this && gPointerInside;
    return willChange ? int16_t(value ? 2 : 3) : int16_t(value);
}
// A file can put any part there: only these take the number of a face.
static bool IsFace(const BasicObject* object) {
    switch (object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0) {
        case kButtonPart:
        case kButtonGlyphPart:
        case kButtonOverlayPart:
            return object->IsKindOf(kMultiCosmeticClass) || object->IsKindOf(kBigMultiCosmeticClass);
        case kButtonTextPart:
            return object->IsKindOf(kMultiLabelClass);
        default:
            return false;
    }
}

// The text and the faces show what their owner is, never a value of their own.
void* StdBool::DataPtr(BasicObject* part, int32_t mode) {
    return part && part != this ? nullptr : DDO::DataPtr(this, mode);
}
void StdBool::Draw(void* data, int32_t mode) {
    const void* value = data ? data : owner ? owner->DataPtr(this, 2) : nullptr;
    int16_t look = value ? Look(ValueAt(value)) : int16_t{0};
    if (IsHidden()) return;
    ForEachPartFromBack([&](BasicObject* part) {
        if (!part->IsHidden()) part->Draw(IsFace(part) ? &look : nullptr, mode);
    });
    GreyOutObj(this);
}

uint32_t StdBool::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!value) {
        DbgMsg(kDWarn) << "StdBool::DisplayVal: no execute data";
        return kReplyFailed;
    }
    if (!ObjIsShown(this)) return 0;
    const int16_t look = Look(ValueAt(value));
    if (old && Look(ValueAt(old)) == look) return 0;
    if (gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true)) {
        oUpdate(this, 1);
        return kReplyRedrawn;
    }
    uint32_t reply = 0;
    ForEachPart([&](BasicObject* part) {
        if (IsFace(part) && !part->IsHidden()) reply |= part->DisplayVal(nullptr, &look, form);
    });
    return reply;
}

uint32_t StdBool::Redisplay() {
    const void* value = owner ? owner->DataPtr(this, 2) : nullptr;
    return value ? DisplayObjNow(this, nullptr, value, 0) : uint32_t{kReplyFailed};
}
uint32_t StdBool::Toggle() {
    void* const value = owner ? owner->DataPtr(this, 0) : nullptr;
    if (!value || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    *static_cast<uint8_t*>(value) = !ValueAt(value);
    return kReplyValueChanged | Redisplay();
}

// While the button is down. Replies without kReplyTrackOn end that.
uint32_t StdBool::PressForRelease(int32_t event, Point where) {
    Rect button;
    GetRect(&button, 0);
    if (const Part* face = FindPart(this, kButtonPart)) button = face->bounds;
    const bool isInside = event == weMouseDown || DPtInRect(PackPoint(where), &button);
    if (event == weMouseUp || event == weAbortTrack) {
        const bool changes = std::exchange(gPointerInside, false) && event == weMouseUp;
        return changes ? Toggle() : Redisplay();
    }
    SetTrackedObj(this);
    if (event == weMouseDown) gPointerInside = false;
    if (isInside == gPointerInside) return kReplyTrackOn;
    gPointerInside = isInside;
    return kReplyTrackOn | Redisplay();
}
uint32_t StdBool::Press(int32_t event, Point where, int32_t partID) {
    const void* const value = owner ? owner->DataPtr(this, 2) : nullptr;
    if (!value) return kReplyFailed;
    const int32_t ownLabel = ValueAt(value) ? kTrueLabelPart : kFalseLabelPart;
    if (event == weMouseDown && partID == ownLabel) return 0;  // it says so already
    const bool isUp = event == weMouseUp || event == weAbortTrack;
    if (objFlags & kOnRelease) return PressForRelease(event, where);
    if (!(objFlags & kBackOnRelease)) return event == weMouseDown && !FindOwningCollection(this) ? Toggle() : 0;
    if (event == weMouseDown) {
        SetTrackedObj(this);
        return kReplyTrackOn | Toggle();
    }
    if (!isUp) return kReplyTrackOn;
    SetTrackedObj(nullptr);
    return objFlags & kLatches ? uint32_t{kReplyValueChanged} : Toggle();
}

uint32_t StdBool::TakeKey(const ActionRecord& record) {
    const void* const value = owner ? owner->DataPtr(this, 2) : nullptr;
    if (!value) return kReplyFailed;
    if (record.event.input.virtualKey != vkAscii) return 0;
    switch (record.event.input.character) {
        case ' ':
            return Toggle();
        case '+':
        case '1':
        case 'T':
        case 't':
            return ValueAt(value) ? 0 : Toggle();
        case '-':
        case '0':
        case 'F':
        case 'f':
            return ValueAt(value) ? Toggle() : 0;
        default:
            return 0;
    }
}

// Its name is no part of the button.
static bool IsPressedPart(int32_t partID) {
    switch (partID) {
        case kButtonPart:
        case kButtonTextPart:
        case kTrueLabelPart:
        case kFalseLabelPart:
        case kButtonGlyphPart:
        case kButtonGrowPart:
        case kThirdButtonPart:
            return true;
        default:
            return false;
    }
}
uint32_t StdBool::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = at && at->part == kObjectItself;
    const uint32_t reply = DDO::Doit(at, action, record);
    if (reply & (kReplyFailed | kReplyReplace)) return reply;
    if (action == kTrackAction && reply & kReplyTrackOn) {
        const uint32_t pressed =
            IsPressedPart(record.partID) ? Press(record.event.what, record.where, record.partID) : 0;
        return (reply & ~uint32_t{kReplyTrackOn}) | pressed;
    }
    if (!isForItself || !PartIsOperable(this)) return reply;
    if (action == kToggleAction) return ObjIsHidden(this, true) || ObjIsDisabled(this, true) ? reply : reply | Toggle();
    const bool isKey = record.event.what == weKey || record.event.what == weKeyRepeat;
    return action == kEventAction && isKey && !(reply & kReplyNotTaken) ? reply | TakeKey(record) : reply;
}
