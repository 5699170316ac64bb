#include "actions/Tracking.h"

#include "QXManager/Pens.h"
#include "actions/BusyCursor.h"
#include "actions/Requests.h"
#include "dialogs/Dialogs.h"
#include "editor/osupport.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/Part.h"
#include "panel/CoordSystems.h"
#include "panel/Cursors.h"
#include "panel/Invalidation.h"
#include "panel/KeyFocus.h"
#include "panel/PanelState.h"
#include "panel/TrackedObject.h"
#include "qxrt/Time.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

static constexpr uint32_t kTrackingIntervalMs = 50;

static void UpdateWindowOf(ObjectHeap* heap) {
    if (const WindHandle window = HeapGetWindow(heap)) WUpdate(window);
}

void TrackControl(ObjectHeap* heap, DoitStep path, ActionRecord& record) {
    BasicObject* const object = record.track.object;
    if (!object) {
        DbgMsg(kDWarn) << "bad focus";
        return;
    }
    const ObjWatcher root(HeapExtension(heap)->root), followed(object);
    const auto isThere = [&] { return root && followed; };  // programs and handlers may close the panel meanwhile
    if (HeapExtension(object->heap)->keyFocus != object) CommitHeapKeyFocus(object->heap);
    if (!isThere()) return;
    const WindHandle window = HeapGetWindow(heap);
    if (!window || (record.event.what == weMouseDown && WTrackingWindow())) return;
    const VirtualInstrument* vi = HeapGetVI(heap);
    if (record.event.what == weMouseDown && vi && vi->flags3 & vi3InTransaction) {
        PostEventToQueue(record.event, false);
        return;
    }

    record.track.startMs = MilliSecs();
    WStartTracking(window, false);
    uint32_t reply = HeapDoitEx(heap, path, kTrackAction, record);
    while (isThere() && reply & kReplyTrackOn) {
        DlgDispatchEvent(heap, path, reply, &record, kTrackAction);
        if (!root) break;
        UpdateWindowOf(heap);
        if (record.event.what == weAbortTrack || record.event.what == weMouseUp) break;  // whatever it answered
        WGetTrackEvent(&record.event, kTrackingIntervalMs);
        if (!isThere()) break;
        if (record.event.what == weAbortTrack)
            oUpdate(object, 0);
        else if (record.event.what != weKey && record.event.what != weKeyRepeat && record.event.what != weKeyUp)
            record.where = record.event.input.where;
        reply = HeapDoitEx(heap, path, kTrackAction, record);
    }
    SetTrackedObj(nullptr);
    WEndTrack();
    if (!root) return;
    DlgDispatchEvent(heap, path, reply, &record, kTrackAction);
    if (root) UpdateWindowOf(heap);
}

// A text that takes a click as a whole gets it once.
void TrackTextSelection(ObjectHeap* heap, DoitStep path, ActionRecord& record) {
    if (!record.text.heap || !record.text.object || record.event.what != weMouseDown) return;
    const ObjWatcher root(HeapExtension(heap)->root);
    const uint32_t reply = HeapDoitEx(heap, path, kEventAction, record);
    if (root) DlgDispatchEvent(heap, path, reply, &record, kEventAction);
}

void ApplyIdleResult(ObjectHeap* heap, ActionRecord& record) {
    const WindHandle window = HeapGetWindow(record.heap ? record.heap : heap);
    if (!window) return;
    if (record.region) {
        WSetIdleRgn(window, record.region, 1);
    } else {
        Rect panel, rest;
        WGetRect(window, &panel);
        if (DSectRect(&record.rect, &panel, &rest)) {
            const Region region = DRectRgn(&rest);
            WSetIdleRgn(window, region, 0);
            DDestroyRgn(region);
        }
    }
    EditorStillBusy(0);
    SetObjCursor(record.cursor ? record.cursor : -1, window);
}

// Frames of two pixels, along the inside of an object.

static constexpr int16_t kHighlightWidth = 2;
static BasicObject* HighlightedPart(BasicObject* object) {
    Part* const text = ObjClassId(object) == kStringClass ? FindPart(object, kTextPart) : nullptr;
    return text ? text : object;
}
void DrawDropHighlight(BasicObject* object, const Rect* clip) {
    constexpr uint32_t kHighlight = 0xFF0000;
    object = HighlightedPart(object);
    if (!HeapGetWindow(object->heap)) return;
    const ObjCoordSystemScope port(object);
    WClipSave before;
    if (clip) WLimitClipRect(clip, &before);
    Rect frame = {};
    object->GetRect(&frame, 2);
    {
        const PenScope pen;
        DSelectNormPen(kHighlight, 0);
        for (int16_t i = 0; i < kHighlightWidth; i++, DInsetRect(&frame, 1, 1)) DFrameRect(&frame);
    }
    if (clip) WRestoreClip(&before);
}
void EraseDropHighlight(BasicObject* object, const Rect*) {
    object = HighlightedPart(object);
    Rect frame = {};
    object->GetRect(&frame, 2);
    {
        const ObjCoordSystemScope coordinates(object, kNoPort);
        InvalFrame(object->heap, &frame, kHighlightWidth);
    }
    UpdateWindowOf(object->heap);
}
