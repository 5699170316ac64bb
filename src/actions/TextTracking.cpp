// Clicks into texts, and selecting text with the mouse. The text shows its selection at once. Its control also gets
// each event; the first one gives it the focus.
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "actions/Above.h"
#include "actions/Requests.h"
#include "actions/Tracking.h"
#include "actions/TrackingPriv.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "mgcore/MemoryManager.h"
#include "panel/KeyFocus.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLocks.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Selections.h"
#include "windows/TrackingLoop.h"

// Finds the label with this text, or null.
static Label* LabelWithText(BasicObject* object, const TextRecord* text) {
    if (object->IsKindOf(kLabelClass))
        return static_cast<Label*>(object)->textRec == text ? static_cast<Label*>(object) : nullptr;
    // The label in a table's cell isn't a part of the table.
    BasicObject* const edited = HeapExtension(object->heap)->editObject;
    Label* found = ObjIsKindOf(edited, kLabelClass) && static_cast<Label*>(edited)->textRec == text && text
                       ? static_cast<Label*>(edited)
                       : nullptr;
    if (object->IsKindOf(kGrouperClass))
        static_cast<Grouper*>(object)->ForEachPart([&](BasicObject* part) {
            if (part->IsKindOf(kLabelClass) && static_cast<Label*>(part)->textRec == text)
                found = static_cast<Label*>(part);
        });
    return found;
}

static void GiveSelectionToOthers(const ActionRecord& record) {
    Label* const label = LabelWithText(record.text.object, record.text.record);
    int32_t start, end;
    if (!label || !TGetSelection(label->textRec, &start, &end) || TGetFlags(label->textRec) & kPasswordText) return;
    WSetPrimarySelection(reinterpret_cast<const char*>((*label->GetText())->str) + start, end - start);
}

// Inserts the text that is selected in any program, after a press of the middle button.
static void PasteSelection(ObjectHeap* heap, DoitStep path, const ActionRecord& pressed) {
    constexpr Rect kAnyPlace = {16, 16, 32, 32};
    const AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t))));
    if (!text) return;
    (*text)->cnt = 0;
    if (WGetPrimarySelection(text.Get()) || !(*text)->cnt) return;
    ActionRecord key;
    key.heap = heap;
    key.event = pressed.event;
    key.event.what = weKey;
    key.event.input.virtualKey = vkPaste;
    key.event.input.character = key.event.input.modifiers = 0;
    key.text.record = TNew(&kAnyPlace, kWrapWords, (*text)->str, (*text)->cnt, gStandardFonts.application, 0, 0xFFFFFF);
    if (!key.text.record) return;
    TextRecord* const own = key.text.record;
    HeapDoitEx(heap, path, kEventAction, key);
    TDispose(own);
}

// A text's scroll bar tracks the mouse by itself, and doesn't see events that wait for its panel. If the press had to
// wait, the button may have been released since, so this posts the release. It goes to the window with the focus, where
// the mouse is being tracked.
static void TellBarOfRelease(TextRecord* text, Point where, const WEvent& press) {
    const int32_t part = TFindPart(text, where);
    const bool isOfUser = press.reserved;
    if ((part != kInVerticalBar && part != kInHorizontalBar) || !isOfUser || WIsHeldDown(press)) return;
    WEvent release = MissedReleaseOf(press);
    if (const WindHandle focus = WGetFocusWindow()) release.window = focus;
    PostEventToQueue(release, false);
}

void TrackTextSelection(ObjectHeap* heap, DoitStep path, ActionRecord& record) {
    if (!record.text.heap || !record.text.object || record.event.what != weMouseDown) return;
    const ObjWatcher root(HeapExtension(heap)->root), clicked(record.text.object);
    const WindHandle window = HeapGetWindow(heap);
    // Programs and handlers may close the panel meanwhile. Its objects can stay loaded then.
    const auto isThere = [&] { return root && clicked && HeapGetWindow(heap) == window; };
    uint32_t reply = 0;
    const auto tell = [&] {
        reply = HeapDoitEx(heap, path, kEventAction, record);
        if (root) DlgDispatchEvent(heap, path, reply, &record, kEventAction);
    };
    if (!record.text.record) return tell();

    if (HeapExtension(record.text.heap)->keyFocus != record.text.object) FinishKeyFocusEdit(record.text.heap);
    Label* const label = window && isThere() ? LabelWithText(record.text.object, record.text.record) : nullptr;
    if (!label || WTrackingWindow()) return;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (vi && vi->flags3 & vi3InTransaction) return ClickLater(heap, record.event);

    constexpr uint32_t kMiddle = 3;
    const bool isMiddle = record.event.input.character == kMiddle;
    if (isMiddle) record.event.input.modifiers &= ~uint32_t{kDoubleClick | kTripleClick | kShiftModifier};
    Point where = record.event.input.where;
    label->GlobalToLocal(&where);
    int32_t pressed;
    {
        const ObjCoordSystemScope port(label);
        TellBarOfRelease(label->textRec, where, record.event);
        pressed = TPress(label->textRec, where, record.event.input.modifiers);
        if (isThere()) RedrawWhatCovers(label);
    }
    if (!isThere() || (pressed != kTextDragFollows && pressed != kInText)) return;
    if (!LabelWithText(record.text.object, record.text.record)) return;
    TGetSelection(record.text.record, &record.text.start, &record.text.end);
    record.text.flags = pressed == kTextDragFollows ? kSelectsByMouse : 0;
    tell();
    std::vector<WEvent> typed;  // keys from before the release; the text replaces the selection afterwards
    if (isThere() && reply & kReplyTrackOn && pressed == kTextDragFollows) {
        WStartTracking(window, false);
        while (isThere() && reply & kReplyTrackOn && record.text.flags & kSelectsByMouse) {
            WUpdate(window);
            FetchTrackingEvent(heap, &record.event, kTrackingIntervalMs);
            if (!isThere() || record.event.what == weAbortTrack) break;
            if (IsKey(record.event)) {
                typed.push_back(record.event);
                continue;
            }
            record.where = record.event.input.where;
            const bool isAsked = TellPrograms(heap, record.text.object, &record.event);
            if (!isThere() || HeapExtension(record.text.heap)->keyFocus != record.text.object) break;
            const bool isUp = record.event.what == weMouseUp;
            const bool isOfMouse = isUp || record.event.what == weMouseMove || record.event.what == weMouseIdle;
            if (isOfMouse && !isAsked) tell();
            if (isUp) break;
        }
        WEndTrack();
    }
    if (!isThere()) return;
    if (isMiddle)
        PasteSelection(heap, path, record);
    else
        GiveSelectionToOthers(record);
    if (isThere()) WUpdate(window);
    for (WEvent& key : typed)
        if (isThere()) WSendEvent(&key);
}
