// What the user does with a scale: typing a value over the text of a marker, and dragging markers.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <string>
#include <utility>

#include "QXManager/TextRecord.h"
#include "controls/NumberEditing.h"
#include "execsupp/TextResults.h"
#include "graphs/ColorMarkers.h"
#include "graphs/Scale.h"
#include "graphs/ScalePriv.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/Above.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/TrackedObject.h"
#include "panel/KeyFocus.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDKinds.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// True when the ring of colours is visible and the point lies within its angles, at any distance from the centre.
static bool IsAtShownRing(const Scale* scale, Point where) {
    // arcStart is the counter-clockwise end of the arc, which runs clockwise from there over
    // arcSpan. A scale that isn't circular leaves ring null and so answers false.
    constexpr double kTurn = 2 * std::numbers::pi;
    const Part* const ring = scale->IsCircular() ? FindPart(scale, kColorRampPart) : nullptr;
    if (!ring || ring->IsHidden() || !DPtInRect(PackPoint(where), &scale->bounds)) return false;
    double angle;
    ScaleMapPointToAngle(scale->map, where, &angle);
    // std::fmod keeps the sign of the difference, so a negative result gets a full turn added
    // below. With arcStart 1 and angle 6 the difference is -5, which becomes about 1.28; the point
    // is at the ring if arcSpan is at least that.
    const double fromStart = std::fmod(scale->map.arcStart - angle, kTurn);
    return (fromStart < 0 ? fromStart + kTurn : fromStart) <= scale->map.arcSpan;
}
// Walks the markers and stops at the first one with a visible part under the point. The ring is
// tried last, so a text or tick that lies over it wins. For a hit on the ring, or no hit,
// hit.marker keeps its initial value.
ScaleHit ScaleHitTest(Scale* scale, Point where) {
    ScaleHit hit;
    // Besides answering, this stores the part's ID in hit, and that ID is what ends the walk
    // below.
    const auto meets = [&](const Part* part, int32_t id) {
        if (!part || part->IsHidden()) return false;
        constexpr int32_t kThin = 3;
        Rect area = part->bounds;
        const bool isTick = id != kScaleLabelPart;
        // A tick narrower than 3 pixels along the scale is hard to hit, so it grows by one pixel
        // on both sides: one from 10 to 11 is tested as 9 to 12. Ticks of circular scales and
        // texts keep their own bounds.
        if (isTick && !scale->IsCircular() && (scale->IsHorizontal() ? RectWidth(&area) : RectHeight(&area)) < kThin)
            DInsetRect(&area, scale->IsHorizontal() ? -1 : 0, scale->IsHorizontal() ? 0 : -1);
        if (!DPtInRect(PackPoint(where), &area)) return false;
        hit.partID = id;
        return true;
    };
    ForEachMarker(scale, 0, [&](const ScaleMarkerRecord& marker) {
        // The order decides between overlapping parts of one marker: the text comes before the
        // major tick, and that before the minor tick.
        if ((marker.flags & ScaleMarkerRecord::kShowsLabel && meets(marker.label, kScaleLabelPart)) ||
            (marker.flags & ScaleMarkerRecord::kShowsTick && meets(marker.majorTick, kMajorTicksPart)) ||
            (marker.flags & ScaleMarkerRecord::kMinorTick && meets(marker.minorTick, kMinorTicksPart)))
            hit.marker = marker.index;
        return !hit.partID;
    });
    if (!hit.partID && IsAtShownRing(scale, where)) hit.partID = kColorRampPart;
    return hit;
}

static Label* LabelOf(const Scale* scale) {
    return static_cast<Label*>(PartOfKind(scale, kScaleLabelPart, kLabelClass));
}
// A press on a marker's text may begin no edit: it misses the letters, or the control or a program refuses it.
bool EditsMarker(const Scale* scale) {
    // activeMarker alone doesn't prove that an edit goes on, so the label's own state is asked
    // too. Callers that get false set a leftover activeMarker back to kNoMarker.
    const Label* const label = LabelOf(scale);
    return scale->activeMarker != Scale::kNoMarker && label && LabelIsEdited(label);
}

// Gives the label the place and the text of a marker, for editing it.
static bool ShowMarkerInLabel(Scale* scale, int32_t index) {
    Label* const label = LabelOf(scale);
    std::string text;
    Rect bounds = {}, frame = {};
    // Text and rectangles are copied out during the walk, so that nothing after it depends on the
    // marker's record.
    ForEachMarker(scale, 0, [&](const ScaleMarkerRecord& marker) {
        if (marker.index != index || !marker.label || !(marker.flags & ScaleMarkerRecord::kShowsLabel)) return true;
        text = TextOf(marker.label->GetText());
        bounds = marker.label->bounds;
        TGetOuterRect(marker.label->textRec, &frame);
        return false;
    });
    // bounds is still empty when the index wasn't found or that marker shows no text. Leaving
    // here, before the first change, keeps the label as it was.
    if (DEmptyRect(&bounds) || !label || !label->textRec) return false;
    TSetText(label->textRec, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()));
    TSetFlags(label->textRec, TGetFlags(label->textRec) | kEditable, false);
    // The text record has a rectangle of its own besides the part's bounds. Both must move to the
    // marker, or the letters and the part would be in different places.
    TSetRect(label->textRec, &frame);
    label->bounds = bounds;
    label->objFlags |= kReturnEnds;
    return true;
}

// Handles a click on the text of a marker, which begins to edit it.
static uint32_t PressLabel(Scale* scale, int32_t marker, int32_t part, const ToolRecord& tool, DoitStep at,
                           ActionRecord& record) {
    EndAtControl(at, scale);
    // Clears a marker left over from a press that began no edit; otherwise the next test would try
    // to finish an edit that doesn't exist.
    if (!EditsMarker(scale)) scale->activeMarker = Scale::kNoMarker;
    if (scale->activeMarker != Scale::kNoMarker && scale->activeMarker != marker) {
        // First the text of the other marker is finished. After that a third one may be here.
        const ObjWatcher lives(scale);
        FinishKeyFocusEdit(scale->heap);
        // If activeMarker is still set, the other text is still being edited. The press is then
        // swallowed instead of taking the label away from it.
        if (!lives || scale->activeMarker != Scale::kNoMarker) return kSwallowedAction;
        const ScaleHit hit = ScaleHitTest(scale, tool.where);
        if (hit.partID != kScaleLabelPart) return kSwallowedAction;
        marker = hit.marker;
    }
    // When the press falls into the marker that is already edited, the label isn't filled again,
    // because that would replace what has been typed so far.
    if (scale->activeMarker == Scale::kNoMarker && !ShowMarkerInLabel(scale, marker)) return kSwallowedAction;
    scale->activeMarker = int16_t(marker);
    Label* const label = LabelOf(scale);
    *at = {scale, kDDOKind, kPartByIndex, part};
    // The path gets two steps, the scale's part by index and then the label itself. Scale::Doit
    // recognises the label by peeking at the second one.
    InitDoitRec(at.Next(), label, FourCC("COSM"), kObjectItself, 0);
    // The same offset is given as start and end, so the press begins with an insertion point and
    // no selected letters.
    const int32_t offset = TPointToOffset(label->textRec, tool.where);
    record.text = {scale->heap, label, label->textRec, offset, offset, 0};
    record.partID = label->partID;
    record.partOrder = label->partOrder;
    return kEventAction;
}

// Dragging a marker by its tick. A marker of a list moves with the mouse; otherwise the distance between all markers
// changes. Only one is held at a time.
static struct {
    int32_t marker;
    // DragMarker goes back to these when a distance between markers turns out to be impossible.
    double start, increment, minorIncrement;  // the scale's values at the beginning
    double value;                             // the latest value
    Point pointer;                            // its last place
} gHeld;

// On a circular scale the angle alone counts, not the distance from the centre. On a straight one
// the coordinate along the scale counts and the other is ignored.
double ScaleValueAt(const Scale* scale, Point where) {
    double value = 0;
    if (scale->IsCircular()) {
        double angle;
        ScaleMapPointToAngle(scale->map, where, &angle);
        ScaleMapAngleToValue(scale->map, kNumDouble, &value, angle);
        return value;
    }
    int16_t pixel = scale->IsHorizontal() ? where.h : where.v;
    ScaleMapPinnedPixelToValue(scale->map, kNumDouble, &pixel, &value);
    return value;
}

// Chooses the marker that the drag will move and records the state from which it starts. With a
// list of markers, an inner one is taken as it is, while an end or a press with the modifier key
// first inserts a new marker.
static void HoldMarker(Scale* scale, Point where, bool copies) {
    int32_t marker = ScaleHitTest(scale, where).marker;
    const bool isEnd = marker == kUpperMarker || marker == kLowerMarker;
    // Without a list there are no single markers to move, so whichever tick was pressed, the first
    // inner one stands for the distance between all of them.
    if (!(scale->objFlags & Scale::kHasMarkers)) {
        marker = kFirstInnerMarker;
    } else if (isEnd || copies) {  // the drag creates a new marker here
        const double* const old = ScaleMarkerValuePtr(scale, marker);
        const double end = marker == kUpperMarker ? scale->map.UpperEnd() : scale->map.LowerEnd();
        const double value = old ? *old : end;
        const uint32_t* const color = ScaleMarkerColorPtr(scale, marker);
        // Value and colour are copied before the insertion, since it may move the list into which
        // the two pointers point.
        const ScaleMarker made = {value, color ? *color : 0};
        marker = ScaleMarkerInsert(scale, marker);
        // Inner markers are numbered from kFirstInnerMarker but stored from 0, so index
        // kFirstInnerMarker + 2 is item 2. A smaller index has no place in the list and isn't
        // written.
        if (marker >= kFirstInnerMarker) (*scale->map.markers)->markers[marker - kFirstInnerMarker] = made;
        if (scale->objFlags & Scale::kColorScale) RebuildColorTable(scale);  // also when it isn't moved
    }
    const ScaleMap& map = scale->map;
    // NaN is unequal to every number, so the first real movement is acted on whatever its value.
    // The pointer starts at the press, so idle events before a movement change nothing.
    gHeld = {marker, map.start, map.increment, map.minorIncrement, std::numeric_limits<double>::quiet_NaN(), where};
}
static uint32_t DragMarker(Scale* scale, Point where) {
    // Stores the new place and compares it with the previous one in one step. Idle events arrive
    // here too, and with a still mouse they end at this line.
    if (PackPoint(std::exchange(gHeld.pointer, where)) == PackPoint(where)) return kReplyTrackOn;
    const double value = scale->map.Shown(ScaleValueAt(scale, where));
    // The comparison uses the value as shown, so movements that lead to the same value cause no
    // new calculation or drawing.
    if (value == gHeld.value || gHeld.marker < 0) return kReplyTrackOn;
    gHeld.value = value;
    const Rect before = scale->bounds;
    // The scale is invalidated here with its old bounds and again after ScaleCalcBounds with the
    // new ones; with one call, remains of the old picture could stay when the scale shrinks or
    // moves.
    oUpdate(scale, 0);
    // CalcScaleMarkers gets the address of the held index too, so that the next movement goes on
    // with the index it reports.
    const uint32_t reply = CalcScaleMarkers(scale, gHeld.marker, value, &gHeld.marker);
    if (reply & kReplyFailed) return reply;
    if (!reply && !(scale->objFlags & Scale::kHasMarkers)) {  // such a distance between markers is impossible
        // Goes back to the values from the beginning of the drag, not to those of the last
        // movement that worked.
        scale->map.increment = gHeld.increment;
        scale->map.start = gHeld.start;
        scale->map.minorIncrement = gHeld.minorIncrement;
    }
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    if (scale->objFlags & Scale::kColorScale) RebuildColorTable(scale);
    OwnerFollowsScale(scale, before);
    return kReplyTrackOn | kReplyLookChanged | reply;  // all cells of an array show the marker
}
// Scale::Mouse starts this by returning kTrackAction, and Doit then passes the events here. The
// press must come first, because it fills gHeld, which the movements use.
static uint32_t TrackMarker(Scale* scale, const ActionRecord& record) {
    constexpr uint32_t kCopies = 0x1;  // a modifier key
    switch (record.event.what) {
        case weMouseDown:
            SetTrackedObj(scale);
            HoldMarker(scale, record.where, record.event.input.modifiers & kCopies);
            return kReplyTrackOn;
        case weMouseMove:
        case weMouseIdle:
            return DragMarker(scale, record.where);
        case weMouseUp:
        // An aborted drag ends like a released one: the marker stays where the last movement put
        // it.
        case weAbortTrack:
            SetTrackedObj(nullptr);
            return 0;
        default:
            return kReplyTrackOn;
    }
}

// Both typing over a text and dragging a tick depend on this, so an indicator, or a scale that
// shows items, allows neither.
static bool CanEditMarkers(const Scale* scale) {
    return !(scale->objFlags & kObjIndicator) && !ScaleShowsItems(scale);
}
// One hit test decides for texts, ticks and the ring, and the loop then looks for the part with
// that ID. Other parts of the scale are asked in list order, and the first that returns an action
// ends the loop.
uint32_t Scale::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kIBeam = 11;
    if (!at || ObjIsHidden(this, true) || !DPtInRect(PackPoint(tool.where), &bounds)) return 0;
    if (tool.kind == kHitTestTool) return Grouper::Mouse(tool, at, record);
    const DoitStep next = at.Next();
    const ScaleHit hit = ScaleHitTest(this, tool.where);
    const bool canEdit = CanEditMarkers(this);
    for (int32_t i = 0; partsList && i < partsList->count; i++) {
        BasicObject* const object = partsList->At(i);
        if (!object || object->owner != this || !object->IsKindOf(kPartClass)) continue;
        const int32_t id = static_cast<const Part*>(object)->partID;
        const bool isRing = id == kColorRampPart && IsCircular();
        if (id == kScaleLabelPart || id == kMajorTicksPart || id == kMinorTicksPart || isRing) {
            if (id != hit.partID) continue;
            const bool isText = id == kScaleLabelPart && canEdit;
            // PressLabel writes the path itself, so it is called before EndAtControl. The index i
            // becomes the part in the first step of that path.
            if (isText && tool.kind == kPressTool) return PressLabel(this, hit.marker, i, tool, at, record);
            EndAtControl(at, this);
            // A major tick can be dragged. Presses on minor ticks, on the ring, or on texts that
            // can't be edited are swallowed below, so they don't reach later parts.
            const bool canDrag = id == kMajorTicksPart && canEdit;
            if (tool.kind == kPressTool && canDrag) {
                record.track = {heap, this, tool.where, 0};
                return kTrackAction;
            }
            if (tool.kind != kOtherTool) return kSwallowedAction;
            constexpr int32_t kSideways = 46, kUpAndDown = 47, kAround = 64;
            const int32_t dragged = IsCircular() ? kAround : IsHorizontal() ? kSideways : kUpAndDown;
            record.cursor = isText ? kIBeam : canDrag ? dragged : 0;
            return kIdleAction;
        }
        // The part writes its own steps from next onwards; the scale's step is put in front of
        // them only when there is an action.
        if (const uint32_t action = object->Mouse(tool, next, record)) {
            *at = {this, kDDOKind, kPartByIndex, i};
            return action;
        }
    }
    EndAtControl(at, this);
    return 0;
}

// Takes the first index of the place as a marker. Returns 0 if that marker can't be shown, 1 if
// the label shows it without an edit, and 2 if its text is now being edited.
uint32_t Scale::LocateObject(ObjRecipe& place) {
    const int64_t marker = place.indices.empty() ? -1 : place.indices[0];
    // activeMarker has 16 bits, so a larger index would turn into another marker when it is
    // stored.
    if (marker < 0 || marker > INT16_MAX) return 0;
    const ObjWatcher self(this);
    if (!EditsMarker(this)) activeMarker = kNoMarker;
    if (activeMarker != kNoMarker) FinishKeyFocusEdit(heap);
    if (!self || activeMarker != kNoMarker || !ShowMarkerInLabel(this, int32_t(marker))) return 0;
    // The index is consumed only once the label shows the marker; after a failure the caller's
    // place is unchanged.
    place.indices.erase(place.indices.begin());
    if (!CanEditMarkers(this)) return 1;
    // Set before the edit begins, so that code called by EditWholeText already finds the right
    // marker, and taken back if no edit begins.
    activeMarker = int16_t(marker);
    const bool isEdited = EditWholeText(LabelOf(this));
    if (self && !isEdited) activeMarker = kNoMarker;
    return isEdited ? 2 : 1;
}

// Sets a marker to the typed value, and updates the other markers.
static uint32_t TakeTypedValue(Scale* scale, int32_t marker, std::string_view text) {
    double old = 0, value = 0;  // the old value completes a time that is typed without a date
    ForEachMarker(scale, kOnlyValues, [&](const ScaleMarkerRecord& record) {
        if (record.index == marker) old = scale->map.Shown(record.value);
        return record.index != marker;
    });
    // A text that can't be read as a value in the scale's format ends here, with the marker and
    // the scale unchanged.
    if (ScanDataFromDisplay(scale->Format(), text, GetFloat64TDR(), &old, &value, nullptr)) return 0;
    const ShownRange range = RangeAsShown(scale);
    const bool hasColors = scale->objFlags & Scale::kColorScale, isOutside = value < range.lower || value > range.upper;
    // If a colour scale shows 0 to 100, typing 120 at an inner marker is refused. At the upper end
    // 120 is accepted, because there it sets a new range.
    if (hasColors && isOutside && marker >= kFirstInnerMarker) return 0;  // it would change places with an end
    const Rect before = scale->bounds;
    oUpdate(scale, 0);
    const uint32_t reply = CalcScaleMarkers(scale, marker, value);
    if (hasColors && marker < kFirstInnerMarker && reply == kReplyNewRange) FitColorMarkersToRange(scale);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    if (hasColors) RebuildColorTable(scale);
    if (reply && !(reply & kReplyFailed)) OwnerFollowsScale(scale, before);
    return reply;
}

// Actions for the scale itself are answered first. Events and written properties for the label are
// handled here, because they can change a marker; the rest goes to Grouper.
uint32_t Scale::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (at && at->part == kObjectItself) {
        if (action == kPropertyAction) return record.property ? Property(*record.property) : 0;
        if (action == kMethodAction) return record.method ? Method(*record.method) : 0;
        if (action == kTrackAction) return TrackMarker(this, record);
        return 0;
    }
    Label* const label = LabelOf(this);
    const bool isForLabel = at && label && at.Peek()->object == label;
    if (isForLabel && action == kMenuCommandAction) return DoTextCommand(this, at, record);  // only numbers are pasted
    const bool isWritten = action == kPropertyAction && record.property && !record.property->IsRead();
    const ObjWatcher lives(this), labelLives(label);
    if (!isForLabel || (action != kEventAction && !isWritten)) {
        const uint32_t reply = Grouper::Doit(at, action, record);
        if (!lives || !(reply & kReplyValueChanged)) return reply;
        // A changed value in a part of the scale means that the colours must be read again from
        // the boxes.
        UseColorsOfBoxes(this);
        return reply & ~uint32_t{kReplyValueChanged};  // it wasn't the owner's value
    }
    // Return is turned into Enter before the key is checked and passed on, so both keys take the
    // same way through the label.
    if (action == kEventAction && IsReturnKey(record.event)) record.event.input.virtualKey = vkEnter;
    // A key that doesn't fit a number never reaches the label, and the edit goes on.
    if (action == kEventAction && !NumberTakesKey(Format(), GetFloat64TDR(), record)) return kReplyTrackOn;
    uint32_t reply = label->Doit(at.Peek(), action, record);
    if (!lives || !labelLives) return reply;
    if (isWritten) return ScaleFollowsText(this, reply);
    // While the text is still active the edit isn't over, so nothing is taken over yet.
    if (label->textRec && TIsActive(label->textRec)) return (reply & ~uint32_t{kReplyResized}) | kReplyTrackOn;
    // The marker is cleared before its value is set, so that code called on the way finds no edit
    // in progress.
    const int32_t marker = std::exchange(activeMarker, kNoMarker);
    if (reply & kReplyTextEdited && marker != kNoMarker) {
        // A copy is needed, as setting the marker may change the label's text while it is still
        // being read.
        const std::string typed(TextOf(label->GetText()));
        reply |= TakeTypedValue(this, marker, typed);
    }
    if (!lives) return reply;
    oUpdate(this, 0);
    // These bits are about texts of the scale, not of its owner.
    return reply & ~uint32_t{kReplyTextEdited | kReplyTyped};
}
