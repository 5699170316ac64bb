/*
 * Keeps the key focus of panels and leads keys to it. The object, its edited text and the path to
 * it are kept in the heap's extension; around a subpanel, each outer panel has its own entry with
 * the same path. HandlePanelKey starts at the outermost panel, and GiveKey chooses between
 * scrolling, bound keys, edit commands, the focus and the panel itself. Actions for the focus pass
 * through SendToFocus, which builds the path anew before it sends them. Objects may run code that
 * closes a panel, so ObjWatcher is asked before a heap or an object is used again after such a
 * call.
 */
#include "panel/KeyFocus.h"

#include <climits>
#include <new>

#include "actions/Requests.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Selection.h"
#include "heapobjs/SuperCluster.h"
#include "panel/Above.h"
#include "panel/KeyMap.h"
#include "panel/TextStyleRing.h"
#include "panel/UsersPlace.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static constexpr uint32_t kRefusesFocus = 0x400;  // a bit of the object's flags

BasicObject* FocusOf(const ObjectHeap* heap) {
    const OHExtension* const extension = HeapExtension(heap);
    return extension ? extension->keyFocus : nullptr;
}
static DoitPath* FocusPathOf(const ObjectHeap* heap) {
    const OHExtension* const extension = HeapExtension(heap);
    return extension && extension->volatileFields ? extension->volatileFields->focusPath : nullptr;
}

// The link is checked in both directions: a VI whose panel names another host, or none, isn't
// shown here, and the result is null.
ObjectHeap* PanelShownIn(BasicObject* object) {
    VirtualInstrument* const shown = ObjIsKindOf(object, kSubPanelClass) ? object->GetReferencedVI() : nullptr;
    ObjectHeap* const inner = shown ? shown->GetFPHeap() : nullptr;
    return inner && HeapGetHost(inner) == object ? inner : nullptr;
}
void ClearKeyFocus(ObjectHeap* heap) {
    OHExtension* const extension = HeapExtension(heap);
    if (!extension) return;
    // The fields are emptied before other functions are called, so a nested call finds no focus
    // left to clear.
    BasicObject* const object = std::exchange(extension->keyFocus, nullptr);
    BasicObject* const text = std::exchange(extension->editObject, nullptr);
    if (ObjIsKindOf(text, kLabelClass)) EndLabelEdit(static_cast<Label*>(text));
    InvalidateTextStyleRing(heap);
    if (extension->volatileFields) delete std::exchange(extension->volatileFields->focusPath, nullptr);
    if (!object) return;
    if (object->objFlags & kObjHasFocus || PanelFocusOnClick(heap)) {
        object->objFlags &= ~uint32_t{kObjHasFocus};
        oUpdate(object, 2);
    }
    // This goes inwards only. FinishKeyFocusEdit walks outwards itself, and calls this for each
    // panel on its way.
    if (ObjectHeap* const inner = PanelShownIn(object)) ClearKeyFocus(inner);
}

// Makes the path to the focus anew, since objects may have come and gone, and the container may be another one. Only
// the kept path knows which element of an array has the focus.
bool FindWayToFocus(const ObjectHeap* heap) {
    DoitPath* const path = FocusPathOf(heap);
    BasicObject *const focus = FocusOf(heap), *target = nullptr;
    if (!path || !focus) return false;
    // The last step of the kept path is the innermost object. With a subpanel it lies deeper than
    // keyFocus, which is then just the subpanel.
    DoitStep kept = path->First();
    for (DoitStep at = kept; at && at->kind; at = at.Peek()) target = at->object;
    if (!IsHeapObject(target)) target = focus;  // the panel in the subpanel has gone
    // The new path goes into the current event context, so a caller opens a NewDoEventContext
    // first and takes the path from there.
    if (!ObjBuildDoitPath(target, {.includeSubPanels = true})) return false;
    DoitStep now = CurrentDoEventContext();
    // Kept steps are taken over as long as both paths name the same objects. From the first
    // difference on, the new path stands as it was built, since the old element would belong to
    // another container.
    for (; now && now->kind && kept->kind && now->object == kept->object; now = now.Peek(), kept = kept.Peek()) {
        const bool isElement = kept->part == kInnerElement || kept->part == kListRow;
        if (isElement && kept->kind != FourCC("SUBP")) *now = *kept;
    }
    return true;
}

// What is typed in a cluster or an array goes into the value that the program has written last. False: whoever was told
// of that value has closed the panel.
static bool BringFocusUpToDate(const ObjectHeap* heap) {
    const ObjWatcher panel(HeapExtension(heap));
    BasicObject* const focus = FindKeyNavigationOwner(heap);
    if (focus && !IsTopLevelDDO(focus, true)) ShowNewestValue(focus);
    return bool(panel);
}
// Sends an action to the object with the focus.
static uint32_t SendToFocus(ObjectHeap* heap, uint32_t action, ActionRecord& record) {
    // Must come before the extension is read, because the extension goes away with the panel. The
    // result is then 0, the same as without a path or a root.
    if (!BringFocusUpToDate(heap)) return 0;
    const OHExtension* const extension = HeapExtension(heap);
    NewDoEventContext context;
    if (!FindWayToFocus(heap) || !extension->root) return 0;
    record.heap = heap;
    const ObjWatcher root(extension->root);
    const uint32_t reply = HeapDoitWithin(heap, context.First(), action, record);
    // Dialogs hear of the action after the object has handled it, together with its reply, and
    // only if the root has survived.
    if (root) DlgDispatchEvent(heap, context.First(), reply, &record, action);
    return reply;
}

// Ends the editing of the object with the focus, by sending it a key that no keyboard has. Meanwhile the object may ask
// for the same again.
static uint32_t EndFocus(ObjectHeap* heap, uint16_t key, uint32_t modifiers) {
    // Remembers the panel whose edit is being ended. A nested request for the same panel gets 1
    // and sends no second key, which would otherwise go round in circles.
    static ObjectHeap* ending;
    if (ending == heap) return 1;
    const PanelStateScope<ObjectHeap*> isEnding(ending, heap);
    ActionRecord record;
    record.event.what = weKey;
    record.event.input.virtualKey = key;
    record.event.input.modifiers = modifiers;
    const ObjWatcher panel(HeapExtension(heap));
    VirtualInstrument* const vi = HeapGetVI(heap);
    const bool wasInOperation = vi && vi->flags7 & vi7ObjOperation;  // undo must know what was typed
    // The running operation is closed before the key is sent and a new one is begun afterwards,
    // but only if the panel is still there.
    if (wasInOperation) VIEndObjOperation(vi);
    const uint32_t reply = SendToFocus(heap, kEventAction, record);
    if (wasInOperation && panel) VIBeginObjOperation(vi);
    return panel ? reply : 1;
}

// The key goes to the outermost panel, since its path leads down to the object that edits. The
// reply isn't looked at: the focus is cleared even if the object would like to keep it, and the
// result is kErrNone in each case.
MgErr FinishKeyFocusEdit(ObjectHeap* heap) {
    if (!heap) return kErrNone;
    ObjectHeap* const top = HeapGetTop(heap);
    if (!FocusOf(top)) return kErrNone;
    const ObjWatcher panel(HeapExtension(heap)), whole(HeapExtension(top));
    EndFocus(top, vkFinish, 0);
    // If ending the edit has closed this panel but not the outermost one, clearing starts at the
    // outermost. Otherwise it goes from this panel outwards through the hosts.
    for (ObjectHeap* at = panel ? heap : whole ? top : nullptr; at;) {
        ClearKeyFocus(at);
        const BasicObject* const host = HeapGetHost(at);
        at = host ? host->heap : nullptr;
    }
    return kErrNone;
}

void CancelKeyFocusEdit(ObjectHeap* heap) {
    if (!FocusOf(heap)) return;
    const ObjWatcher panel(HeapExtension(heap));
    // Sent through the outermost panel, as in FinishKeyFocusEdit, but with Escape, so the object
    // drops what was typed instead of taking it over.
    EndFocus(HeapGetTop(heap), vkEscape, 0);
    if (panel) ClearKeyFocus(heap);
}

MgErr CommitHeapKeyFocus(ObjectHeap* heap) {
    constexpr uint32_t kEndsEdit = 0x100;
    if (!heap) return kErrNone;
    ObjectHeap* const top = HeapGetTop(heap);
    if (!FocusOf(top)) return kErrNone;
    const ObjWatcher panel(HeapExtension(top));
    // The object decides: with kReplyTrackOn in its reply it keeps the focus, otherwise the focus
    // is cleared from the outermost panel inwards. The modifier marks an Enter that ends an edit;
    // KeyMap::normalizeKey has the same bit and doesn't turn such a key into Return.
    if (!(EndFocus(top, vkEnter, kEndsEdit) & kReplyTrackOn) && panel) ClearKeyFocus(top);
    return kErrNone;
}

// Only the last step counts. A path that merely passes through the object on its way to something
// inside it gives false.
static bool LeadsTo(DoitStep path, const BasicObject* object) {
    if (!path || !path->kind) return false;
    while (path.Peek() && path.Peek()->kind) path = path.Peek();
    return path->object == object;
}
static MgErr SetHeapKeyFocusObject(ObjectHeap* heap, BasicObject* object, BasicObject* text, const DoitPath& path) {
    OHExtension* const extension = HeapExtension(heap);
    if (!extension || !extension->volatileFields) return kErrBadArg;
    // The copy is made before anything changes, so a lack of memory leaves the old focus whole.
    // The extension owns the copy until the next focus replaces it or ClearKeyFocus deletes it.
    auto* const kept = new (std::nothrow) DoitPath(path);
    if (!kept) return kErrNoMemory;
    delete std::exchange(extension->volatileFields->focusPath, kept);
    extension->keyFocus = object;
    extension->editObject = text;
    InvalidateTextStyleRing(heap);
    oUpdate(object, 2);
    return kErrNone;
}

// Besides real errors this gives 1 when the object refuses the focus, or when it has gone while
// the previous edit was being ended.
MgErr SetKeyFocus(ObjectHeap* heap, BasicObject* object, uint32_t, BasicObject* text) {
    if (!heap || !object) return kErrBadArg;
    if (object->objFlags & kRefusesFocus) return 1;
    // An object that has the focus already isn't ended first; its text and path are just set anew.
    // If another object has it, in this panel or elsewhere under the same outermost one, that edit
    // is finished before the fields are overwritten.
    if (FocusOf(HeapGetTop(heap)) && FocusOf(heap) != object) {
        const ObjWatcher lives(object);
        FinishKeyFocusEdit(heap);
        if (!lives) return 1;
    }
    // The panels around this one get the whole path, too.
    DoitPath path;
    const DoitStep current = CurrentDoEventContext();
    // While the object handles an action, the current path already leads to it and knows the array
    // element. A path built from the object alone would lack that, so it is only made when there
    // is no such path.
    if (LeadsTo(current, object)) {
        path = *current.path;
    } else {
        NewDoEventContext context;
        if (ObjBuildDoitPath(object, {.includeSubPanels = true})) path = *context.First().path;
    }
    MgErr err = SetHeapKeyFocusObject(heap, object, text, path);
    for (BasicObject* host = HeapGetHost(heap); host && !err; host = HeapGetHost(host->heap))
        err = SetHeapKeyFocusObject(host->heap, host, nullptr, path);
    if (err) FinishKeyFocusEdit(heap);
    return err;
}

// The Tab key.

static BasicObject* ControlOf(BasicObject* element) {  // on a panel the elements are data controllers
    return ObjIsKindOf(element, kFPDCOClass) ? static_cast<FPDCO*>(element)->ddo : element;
}
// The control isn't given the focus here: it gets the event and may call SetKeyFocus itself.
// Controls that are null, hidden, disabled or without a path aren't asked, and count as not taken.
uint32_t OfferKeyFocus(BasicObject* control, ActionRecord& record) {
    NewDoEventContext context;
    bool isHidden = false;
    if (!control || !ObjBuildDoitPath(control, {.hidden = &isHidden}) || isHidden || ObjIsDisabled(control, true))
        return kReplyNotTaken;
    DoitStep last = context.First();
    while (last.Peek() && last.Peek()->kind) last = last.Peek();
    // The range from 0 to INT_MAX covers the whole text, so it is selected when the control takes
    // the focus.
    record.text.start = 0;
    record.text.end = INT_MAX;
    const ObjWatcher lives(control);
    const uint32_t reply = control->Doit(last, kEventAction, record);
    // A reply of 0 counts as a refusal if the control still exists and its panel has no focus.
    // ChooseNewKbdFocus then tries the next control.
    return reply || !lives || FocusOf(control->heap) ? reply : uint32_t{kReplyNotTaken};
}

// True for controls on a tab control's pages. They are in the panel's list, too, but Tab only reaches them through the
// tab control: from a page it wouldn't lead back.
static bool IsOnPageWithin(const BasicObject* control, const BasicObject* root) {
    for (const BasicObject* at = control ? control->owner : nullptr; at && at != root; at = at->owner)
        if (at->IsKindOf(kTabControlClass)) return true;
    return false;
}
uint32_t ChooseNewKbdFocus(StdCluster* root, ActionRecord& record) {
    const uint16_t key = record.event.input.virtualKey;
    if (key == vkHotKeyFocus || key == vkAttrFocus) return 0;
    const bool isBackward = key == vkFocusBackward || record.event.input.modifiers & kShiftModifier;
    const int32_t count = root->ddoList ? root->ddoList->count : 0;
    BasicObject* const focus = FocusOf(root->heap);
    // Start values for a panel without a focus, one step outside the list. With 4 controls,
    // backward goes from 4 to 3, the last one, and forward from -1 to 0, the first one.
    int32_t index = isBackward ? count : -1;
    for (int32_t i = 0; focus && i < count; i++) {
        const BasicObject* const control = ControlOf(root->ddoList->At(i));
        // The focus may be deep inside a cluster, while the list holds the cluster, so owners of
        // the focus match as well.
        if (control && (control == focus || IsOwnerOf(control, focus)) && !IsOnPageWithin(control, root)) index = i;
    }
    const ObjWatcher lives(root);
    uint32_t reply = kReplyNotTaken;
    // The number of tries is fixed by the count at the start, so the search ends after one round
    // even if all controls refuse. Controls on pages use up a try, too.
    for (int32_t tried = 0; tried < count && reply & kReplyNotTaken; tried++) {
        FinishKeyFocusEdit(root->heap);
        if (!lives || !root->ddoList || !root->ddoList->count) return 0;
        const int32_t now = root->ddoList->count;  // count anew: a program may have changed the panel
        // Wraps around at both ends, and copes with a list that has become shorter: going backward
        // from index 5 when 3 controls are left gives 2, the last one.
        index = isBackward ? (index <= 0 || index > now ? now - 1 : index - 1) : (index + 1) % now;
        BasicObject* const next = ControlOf(root->ddoList->At(index));
        if (IsOnPageWithin(next, root)) continue;
        reply = OfferKeyFocus(next, record);
        if (!lives) return 0;
    }
    return reply;
}

// Moves the focus from something inside the container to the container itself. The caller's reply
// comes back without the bits for a used or refused key, and the lowest bit stays only if
// SetKeyFocus hasn't succeeded. A container that has gone meanwhile gives 0.
uint32_t TakeFocusFromInside(BasicObject* container, uint32_t reply) {
    const ObjWatcher lives(container);
    const MgErr refused = SetKeyFocus(container->heap, container, 0, nullptr);
    if (!lives) return 0;
    container->objFlags |= kObjHasFocus;
    UpdateAndInvalObj(container);
    return reply & ~(kReplyKeyUsed | kReplyNotTaken | (refused ? 0u : 1u));
}

// Keys from the keyboard.

static void RewriteKey(WEvent* key) {
    uint16_t& code = key->input.virtualKey;
    const bool isShifted = key->input.modifiers & kShiftModifier, isMenu = key->input.modifiers & kMenuModifier;
    if (code == vkAscii && key->input.character == '\t')
        code = isShifted ? vkFocusBackward : vkFocusForward;
    else if (isMenu && code == vkDown)
        code = vkFocusInto;
    else if (isMenu && code == vkUp)
        code = vkFocusOutOf;
}

static BasicObject* FindKeyBinding(const WEvent& key, ObjectHeap* heap) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // While a panel is being edited its bound keys are ordinary keys, and so they are on heaps
    // that aren't panels.
    if (heap->kind != kPanelHeap || (vi && vi->GetInstrState() & viPanelIsEdited)) return nullptr;
    return KeyMap(heap).targetForEvent(key);
}
// Finds the panel that has bound a key. A panel's own keys come before those of its subpanels.
static ObjectHeap* FindPanelOfKey(const WEvent& key, ObjectHeap* heap) {
    if (FindKeyBinding(key, heap)) return heap;
    ObjectHeap* found = nullptr;
    BroadcastCall(heap, [&](BasicObject* object) {
        // The walk visits the remaining objects even after a hit, but no further panel is
        // searched, so the first subpanel with the key wins.
        ObjectHeap* const inner = found ? nullptr : PanelShownIn(object);
        if (inner) found = FindPanelOfKey(key, inner);
    });
    return found;
}

// Follows the focus down through the subpanels to the object that gets the keys. If the innermost
// subpanel is empty or has no focus inside, the result is null, not the subpanel.
BasicObject* FindKeyNavigationOwner(const ObjectHeap* heap) {
    BasicObject* focus = FocusOf(heap);
    while (focus && ObjIsKindOf(focus, kSubPanelClass)) {
        const ObjectHeap* const inner = PanelShownIn(focus);
        focus = inner ? FocusOf(inner) : nullptr;
    }
    return focus;
}
bool HasNewText(const ObjectHeap* heap) {
    const BasicObject* const focus = FindKeyNavigationOwner(heap);
    const Label* const text = focus ? EditedLabel(focus->heap) : nullptr;
    return text && text->objFlags & kTextHasChanged;
}

// True for keys that scroll, or that step as the wheel does where nothing can scroll.
static bool IsScrollKey(uint16_t key) {
    return key >= vkScrollLeft && key <= vkScrollUp;
}
static uint32_t Scroll(uint16_t key, ObjectHeap* heap) {
    // Relies on the order of the codes: both horizontal ones come before the vertical ones.
    const bool isHorizontal = key <= vkScrollRight, isForward = key == vkScrollRight || key == vkScrollDown;
    const BasicObject* const object = FindKeyNavigationOwner(heap);
    if (!ObjIsKindOf(object, kDDOClass)) return 0;
    const bool scrolls = CanScroll(object);
    // An object that scrolls only in the other direction ignores the key. It doesn't fall back to
    // a wheel step, which could change its value.
    if (scrolls && !(isHorizontal ? CanScrollHorizontally(object) : CanScrollVertically(object))) return 0;
    // The two actions count in opposite directions. Scroll down gives 3, or 30 in a picture, but
    // -1 as a wheel step; scroll up gives -3, -30 and 1.
    int32_t step = scrolls ? (isForward ? 3 : -3) : (isForward ? -1 : 1);
    if (scrolls && object->IsKindOf(kPictureClass)) step *= 10;
    ActionRecord record;
    (isHorizontal ? record.scroll.horizontal : record.scroll.vertical) = step;
    return SendToFocus(heap, scrolls ? kScrollAction : kWheelAction, record);
}

static bool EditsSelection(const WEvent& key) {
    switch (key.input.virtualKey) {
        case vkClear:
        case vkUp:
        case vkDown:
        case vkLeft:
        case vkRight:
        case vkDelete:
        case vkCut:
        case vkPaste:
            return true;
        case vkAscii:
            // Backspace and delete can also come as the ASCII characters 8 and 127.
            return key.input.character == 127 || key.input.character == 8;
        default:
            return false;
    }
}

// The answer of an object that wants a key once more, as kUnusedKeyAction. Only controls of libraries give it; to the
// mouse this bit is kReplyStartDrag.
static constexpr uint32_t kReplyKeyUnused = 0x80000000;

static uint32_t GiveToPanel(ObjectHeap* heap, ActionRecord& record) {  // for keys while nothing has the focus
    const OHExtension* const extension = HeapExtension(heap);
    if (!extension->root) return 0;
    const ObjWatcher root(extension->root);
    const auto send = [&](uint32_t action) {
        NewDoEventContext context;
        // The path has a single step, the root itself, since there is no object with the focus to
        // lead to.
        InitDoitRec(context.First(), extension->root, FourCC("FPSC"), kObjectItself, 0);
        const uint32_t reply = HeapDoitEx(heap, context.First(), action, record);
        if (root) DlgDispatchEvent(heap, context.First(), reply, &record, action);
        return reply;
    };
    const uint32_t reply = send(kEventAction);
    return reply & kReplyKeyUnused && root ? send(kUnusedKeyAction) : reply;
}

static uint32_t GiveToFocus(ObjectHeap* heap, ActionRecord& record) {
    const ObjWatcher panel(HeapExtension(heap));
    // Only compared later, never followed, because the object may be gone by then.
    const BasicObject* const before = FocusOf(heap);
    const uint32_t reply = SendToFocus(heap, kEventAction, record);
    if (!panel) return reply;
    if (reply & kReplyKeyUnused) return SendToFocus(heap, kUnusedKeyAction, record);
    // An object that doesn't ask to keep the focus loses it. If the focus has moved during the
    // action, it belongs to another object now and must stay.
    if (!(reply & kReplyTrackOn) && FocusOf(heap) == before) ClearKeyFocus(heap);
    // A control that only keeps the focus has no use for a function key, which may open help or the menu bar.
    const uint16_t key = record.event.input.virtualKey;
    // The reply must be exactly kReplyTrackOn: with a further bit set, the control has done
    // something with the key.
    return reply == kReplyTrackOn && key >= vkHelp && key <= vkF12 ? 0 : reply;
}

// The command of a menu shortcut, such as copy, for panels without a menu bar; 0 for other keys.
static int32_t EditCommandOf(const InputEvent& key) {
    // The codes from cut to paste and their commands run in the same order, so the distance from
    // the first carries over.
    if (key.virtualKey >= vkCut && key.virtualKey <= vkPaste) return kCutCommand + (key.virtualKey - vkCut);
    if (!(key.modifiers & kMenuModifier)) return 0;
    // The letter by Latin layout comes first, so that shortcuts also work where the key types a
    // letter of another script.
    const uint32_t latin = WLatinLetterOf(key);
    if (key.virtualKey != vkAscii && !latin) return 0;
    switch ((latin ? latin : key.character) | 0x20) {  // the same with Caps Lock on
        case 'x':
            return kCutCommand;
        case 'c':
            return kCopyCommand;
        case 'v':
            return kPasteCommand;
        default:
            return 0;
    }
}
static uint32_t GiveKey(WEvent& key, ObjectHeap* heap) {
    const uint16_t code = key.input.virtualKey;
    const BasicObject* const focus = FocusOf(heap);
    ActionRecord record;
    record.event = key;
    record.heap = heap;
    record.text.end = INT_MAX;
    // The caret's tick comes before everything else: it must not reach bindings, dialogs or the
    // selection, and it means nothing without a focus.
    if (code == vkFlashCaret) {
        ObjOperationScope operation(heap);
        return focus ? SendToFocus(heap, kEventAction, record) : 0;
    }
    if (IsScrollKey(code)) return Scroll(code, heap);
    // Looked up before the edit commands, so that a key bound on the panel or in a subpanel wins
    // over copy, cut and paste.
    ObjectHeap* const boundPanel = FindPanelOfKey(key, heap);
    // With objects selected and no focus, a key that would change the selection only beeps, unless
    // it is bound.
    if (!focus && !boundPanel && HeapSelectionCount(heap) && EditsSelection(key)) {
        WBeep();
        return 0;
    }
    if (const int32_t command = focus && !boundPanel ? EditCommandOf(key.input) : 0) {
        record.popUp.itemID = command;
        SendToFocus(heap, kMenuCommandAction, record);
        // The command counts as used whatever the object replies, so the shortcut isn't handled
        // again elsewhere.
        return 1;
    }
    // Dialogs come before bound keys and the focus. They get the address of the key and may change
    // it, which is why the record takes it over again afterwards.
    if (DlgDispatchKeyEvent(heap, &key)) return 0;
    record.event = key;
    if (boundPanel) return KeyMap(boundPanel).performAction(key, record);
    return focus ? GiveToFocus(heap, record) : GiveToPanel(heap, record);
}

bool HandlePanelKey(const WEvent& event, ObjectHeap* heap) {
    heap = HeapGetTop(heap);
    if (!HeapExtension(heap) || !IsKey(event)) return false;
    WEvent key = event;
    RewriteKey(&key);
    const ObjWatcher panel(HeapExtension(heap));
    const uint32_t reply = GiveKey(key, heap);
    // The key may have closed the panel, and then there is no window left to draw.
    const WindHandle window = panel ? HeapGetWindow(heap) : nullptr;
    if (window) WUpdate(window);
    // True means that the key was used. A reply of 0, one with just kReplyNotTaken, and any with
    // kReplyFailed leave the key to the caller.
    return reply & ~uint32_t{kReplyNotTaken} && !(reply & kReplyFailed);
}
