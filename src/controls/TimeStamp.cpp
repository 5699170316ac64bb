/*
 * Implements a control that shows and edits a time stamp, with a button that opens a dialog for
 * choosing the time. Much of the work is shared with numeric controls through calls such as
 * NumberMouse, NumberDoit and ShowEnteredNumber. The button has a Boolean of its own, handed out
 * by DataPtr; when DDO::Doit reports a change of it, Doit starts Browse, which runs the dialog and
 * writes the result to the control's value. Loading sets the whole range first and then reads what
 * the file holds.
 */
#include "controls/TimeStamp.h"

#include <algorithm>
#include <cstring>

#include "QXManager/DisplayFormat.h"
#include "QXManager/TimeFormat.h"
#include "QXManager/TimeManager.h"
#include "controls/NumberEditing.h"
#include "controls/TextBoxes.h"
#include "dialogs/TimeDialog.h"
#include "heapobjs/Above.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/TrackedObject.h"
#include "heapobjs/TypedValues.h"
#include "mgcore/ATime128.h"
#include "tdcore/SharedTDs.h"
#include "undo/Backups.h"

static HeapClassRegistration<StdAbsTime> gClass(kTimeStampClass, "Time Stamp", kDDOClass, "DDO ");

// The two limits are 128-bit times that LoadObjectData reads itself, while the increment is
// described to the table as a plain 64-bit float.
static const SaveField kFields[] = {SavedByClass("absTime_min"), SavedByClass("absTime_max"),
                                    Saved<&StdAbsTime::absTime_inc>("absTime_inc", kSaveFloat64)};
const HeapObjSaveTable& StdAbsTime::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

static void UseWholeRange(StdAbsTime* control) {
    control->absTime_min = {0, kEarliestTime};
    control->absTime_max = {0, kLatestTime};
    control->absTime_inc = 0;
}
SaveLoadErr StdAbsTime::BeginLoadData(HeapLoad& load) {
    // The defaults have to be set before the fields are read. A field that isn't in the file then
    // keeps the whole range instead of an undefined value.
    UseWholeRange(this);
    return DDO::BeginLoadData(load);
}
SaveLoadErr StdAbsTime::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id == SaveTag("absTime_min")) return ReadTime128(load.reader, &absTime_min);
    if (tag.id == SaveTag("absTime_max")) return ReadTime128(load.reader, &absTime_max);
    // Fields other than the two limits are left to the base class.
    return DDO::LoadObjectData(load, tag, field);
}

BasicObject* StdAbsTime::Init(Point place, int16_t templateId) {
    // Null is the answer for failure at any step, and the type has to be in place before the rest
    // is set up.
    if (!DDO::Init(place, templateId) || UseType(GetTimestampTDR())) return nullptr;
    if (objFlags & kObjIndicator) ShowHidePart(this, kBrowsePart, false);
    UseWholeRange(this);
    NumericLabel* const text = NumberTextOf(this);
    if (!text) return nullptr;
    SetTextOverflowGradient(text, true);
    return this;
}

uint32_t StdAbsTime::Size(const Rect* r, int32_t changedPart) {
    // A change of the number text is first passed to AdjustMaster, and the part it answers with is
    // the one the base class lays out from.
    return DDO::Size(r, changedPart == kNumberTextPart ? AdjustMaster(this, changedPart) : changedPart);
}
uint32_t StdAbsTime::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    // The base class is told not to pass the limits up, because kNoVertical may still be added
    // here. They go to the owner once, in the last line, with all modifiers in place.
    if (DDO::GrowLimits(options, grow, false)) return 1;
    if (GrowPartIs(this, grow.growPart, kFramePart)) grow.modifiers |= GrowRecord::kNoVertical;
    return PassGrowInfoToOwner(this, options, grow, passUp);
}
uint32_t StdAbsTime::PrepareGrow(uint32_t options, GrowRecord& grow) {
    DDO::PrepareGrow(options, grow);
    grow.modifiers |= GrowRecord::kNoVertical;
    return 1;
}
uint32_t StdAbsTime::SetColors(int32_t id, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    if (id != kIncrementPart && id != kDecrementPart) return 0;
    // Increment and decrement share their colors: coloring one passes the same colors to the
    // other. Other parts have no partner and give 0.
    const int32_t partner = id == kIncrementPart ? kDecrementPart : kIncrementPart;
    Part* const part = FindPart(this, partner);
    return part ? part->SetColors(partner, order, fore, back, mask) : 0;
}

uint32_t StdAbsTime::SetIndicator(bool indicator) {
    uint32_t changed = DDO::SetIndicator(indicator);
    if (indicator) changed |= ShowHidePart(this, kBrowsePart, false);
    const Part* const button = FindPart(this, kBrowsePart);
    NumericLabel* const text = NumberTextOf(this);
    // The text may widen if the frame holds the button and the button ends at or beyond the right
    // edge of the text. The second condition keeps the text from getting narrower.
    if (indicator && button && text && FrameHoldsButton(this) && button->bounds.right >= text->bounds.right) {
        Rect place = text->bounds;
        // The gain is taken before the text is resized. If the text ends at 100 and the button at
        // 118, it is 18, and the companion parts below grow by the same 18 to stay in line.
        const int32_t wider = button->bounds.right - place.right;
        place.right = button->bounds.right;  // the text takes the room of the button
        text->Size(&place, 0);
        ForEachPart([&](BasicObject* object) {
            auto* const part = ObjIsKindOf(object, kPartClass) ? static_cast<Part*>(object) : nullptr;
            if (!part || part->partID != kTextCompanionPart) return;
            Rect around = part->bounds;
            around.right = PinnedAdd16(around.right, wider);
            part->Size(&around, 0);
        });
    }
    if (partsList) changed |= LayOutAsIndicator(this, indicator);
    if (!changed) return 0;
    oUpdate(this, 0);
    return 1;
}

void* StdAbsTime::DataPtr(BasicObject* part, int32_t mode) {
    // The button must not get the time stamp, or a click would write a Boolean into it.
    if (IsBrowseButton(part)) return BrowseButtonValue(part);
    // Parts that share the value are given the control's own data, which is why this is passed on
    // and not the part. The rest get null.
    return MayShareValue(this, part) ? DDO::DataPtr(this, mode) : nullptr;
}

void StdAbsTime::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const void* const value = data ? data : ShownNumber(this);
    const int32_t state = ObjBlinkDrawState(this, CheckDrawState(heap, mode));
    ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsHidden() && !gPanelState.drawEverything) return;
        const int32_t id = part->IsKindOf(kPartClass) ? static_cast<const Part*>(part)->partID : 0;
        // The face is 1 for the part that is being tracked and 0 for others, so just the pressed
        // button looks pressed.
        int16_t face = GetTrackedObj() == part;
        const bool hasFaces = part->IsKindOf(kMultiCosmeticClass) || part->IsKindOf(kBigMultiCosmeticClass);
        // The data depends on the part: a face index for parts with several faces, the time for
        // the number text if it shows the value, and null for the rest.
        DrawPart(this,
                 hasFaces                                            ? &face
                 : id == kNumberTextPart && ShowsValueOf(this, part) ? const_cast<void*>(value)
                                                                     : nullptr,
                 part, state);
    });
    DrawMarks();
}
uint32_t StdAbsTime::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!value) return kReplyFailed;
    if (!ObjIsShown(this)) return 0;
    // The values are compared byte by byte over the size of the type, so even a change too small
    // for the format to show leads to a redraw.
    if (old && !gPanelState.displayUnchanged && !std::memcmp(old, value, ObjGetTDR(this).DataSize())) return 0;
    // Greying is in force while the text is displayed and ends with the scope. If it was on
    // already, it stays on.
    const PanelStateScope greyed(gPanelState.displayToGreyed,
                                 gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true));
    Part* const text = FindPart(this, kNumberTextPart);
    return ShowsValueOf(this, text) ? text->DisplayVal(old, value, form) : 0;
}

uint32_t StdAbsTime::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    // A hit test just asks what lies under the pointer, so it must not start the handling of a
    // click on a number.
    return action && tool.kind != kHitTestTool ? NumberMouse(this, at, record, action) : action;
}
// Looks through the parsed format for a time conversion, T, with the engineering flag. One such
// segment is enough, and literal text is passed over even if it has a T.
static bool ShowsUniversalTime(const NumericLabel* text) {
    const std::vector<FormatSegment> parts = ParseFormatText(text ? NumberFormatOf(text) : std::string_view());
    return std::any_of(parts.begin(), parts.end(), [](const FormatSegment& part) {
        return !part.isText && part.display.conversion == 'T' && part.display.engineering;
    });
}
ATime128 StdAbsTime::StartOfChange(const ATime128& value) const {
    // A time of zero counts as not set, and the dialog then starts from the time that
    // TimeToReadInto gives. Other values are the start themselves.
    return Fixed128Compare(value, {}) ? value : TimeToReadInto(ShowsUniversalTime(NumberTextOf(this)));
}
uint32_t StdAbsTime::Browse() {
    // Text that is still being typed is taken over first, so the dialog starts from what the user
    // sees. If that fails, no dialog opens.
    if (!TakeOverTypedNumber(this)) return kReplyFailed;
    const auto* const value = static_cast<const ATime128*>(ShownNumber(this));  // a cancelled choice changes nothing
    if (!value || !ObjGetTDR(this).IsTimestamp()) return kReplyFailed;
    const ObjWatcher lives(this);
    const bool utc = ShowsUniversalTime(NumberTextOf(this));
    // The time is copied because the data may move or vanish while the dialog is open. For the
    // same reason the pointer is fetched anew afterwards, and the watcher is asked before any
    // member is used.
    const ATime128 old = *value;
    const ATime128 start = StartOfChange(old);
    ATime128 chosen = start;
    const MgErr err = PickTimeDialog(&chosen, utc);
    if (!lives || err) return 0;
    auto* const now = static_cast<ATime128*>(owner->DataPtr(this, kDataWritten));
    // The backup precedes the write. The choice is compared with the start, not with the old
    // value: if a zero value opened at a substitute time and the user confirms it unchanged, zero
    // is written back and not the substitute.
    if (!now || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    *now = Fixed128Compare(chosen, start) ? chosen : old;
    return ShowEnteredNumber(this);
}
uint32_t StdAbsTime::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher lives(this);
    const uint32_t reply = DDO::Doit(at, action, record);
    if (!lives || reply & kReplyFailed) return reply;
    const bool isButton = at && at->part == kPartByIndex && record.partID == kBrowsePart && action != kPopUpAction;
    // The button's own reply is replaced by that of Browse. Otherwise the change of its Boolean
    // would be reported as a change of the time, even after a cancelled dialog.
    if (isButton) return reply & kReplyValueChanged ? Browse() : reply;
    // Everything else, such as typing and the increment buttons, is treated as for a number, with
    // the reply of the base class as the starting point.
    return NumberDoit(this, at, action, record, reply);
}
