/*
 * Raises events for the programs behind panels, and carries the user's input through a question
 * and back. A value change goes from RaiseValueChange down through clusters, arrays and wrapped
 * controls, and inner events come before outer ones. A key goes along a list of targets from the
 * outer panel inwards. When a program is asked, the key is held as a HeldKey, comes back under
 * another code, and RaiseKeyEvents resumes at the target that was asked. Since programs may remove
 * panels and controls meanwhile, objects are watched across the calls.
 */
#include "panel/PanelEvents.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "context/Above.h"
#include "context/QXContext.h"
#include "events/Above.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/MemoryManager.h"
#include "panel/Above.h"
#include "panel/ControlProperties.h"
#include "panel/KeyFocus.h"
#include "panel/PanelLocks.h"
#include "panel/UsersPlace.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUtilityCompare.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/TrackingLoop.h"

static bool IsRunningOrReserved(const VirtualInstrument& vi) {
    // Any state bit other than kVIIsIdle makes this true. A state of zero, or of that bit alone,
    // makes it false.
    return vi.GetExecState() & ~uint32_t{kVIIsIdle};
}
bool FPHeapHasEventHandling(const ObjectHeap* heap) {
    // Null and heaps that aren't panels give false, so callers needn't test for them. A facade VI
    // counts even while it is idle.
    const VirtualInstrument* const vi = heap && heap->kind == kPanelHeap ? HeapGetVI(heap) : nullptr;
    return vi && (IsRunningOrReserved(*vi) || vi->IsFacadeVI());
}

EventSource EventsOfControl(const BasicObject* control) {
    return {control->heap, control->uid, kOfControl};
}
EventSource EventsOfPanel(ObjectHeap* heap) {
    return {heap, 0, kOfVI};
}
bool HearsOfClosing(ObjectHeap* heap) {
    const auto hasCase = [heap](uint32_t type) { return IsEventRegistered(EventsOfPanel(heap), type); };
    return FPHeapHasEventHandling(heap) && (hasCase(kPanelCloseQuestion) || hasCase(kPanelCloseEvent));
}

// The outermost panel is kept, because CarryOut compares it with the panel that the window refers
// to.
HeldWindowEvent::HeldWindowEvent(ObjectHeap* panel, const WEvent& event) : m_panel(HeapGetTop(panel)), m_event(event) {}

void HeldWindowEvent::CarryOut(EventD& answer) {
    const WindHandle window = m_event.window;
    // The window may have closed while the program was asked, or may belong to another panel by
    // now. So its reference must still be this panel, both before Change and after it.
    const auto isThere = [&] { return WIsWindow(window) && WGetRefCon(window) == reinterpret_cast<uint64_t>(m_panel); };
    WEvent event = m_event;
    if (!isThere() || !Change(answer, &event) || !isThere()) return;
    // Sends the event on, or lets it wait for those who follow the mouse. A press comes before input that has waited
    // since. When a later event holds the panel by now, the press waits, and with it the keys typed after it.
    const bool isPress = event.what == wePostFilterMouseDown || event.what == weMouseDownRepost;
    // Only a press waits for a lock or for a later held event. Anything else waits just behind
    // events that have been answered already, which keeps their order.
    const bool waits = (isPress && (IsPanelLocked(m_panel) || HasHeldEvent(m_panel))) || HasAnsweredEvent(m_panel);
    if (WTrackingWindow() == window || waits)
        PushAnsweredEvent(m_panel, event);
    else
        WSendEvent(&event);
}

// Callers also compare the result with the code they passed in: when the two differ, the event has
// come back from a question.
int32_t CodeBeforeQuestion(int32_t what) {
    switch (what) {
        case wePostFilterControlKey:
        case wePostFilterVIKey:
            return weKey;
        case wePostFilterControlKeyRepeat:
        case wePostFilterVIKeyRepeat:
            return weKeyRepeat;
        case wePostFilterMouseDown:
            return weMouseDown;
        case wePostFilterPopupClick:
            return wePopupClick;
        default:
            return what;
    }
}

// Value changes.

template <class Function>
static bool AnyElement(const BasicObject* control, const Function& function) {
    const auto* const cluster = ObjIsKindOf(control, kClusterClass) ? static_cast<const StdCluster*>(control) : nullptr;
    // Stops at the first element for which the function answers true, so callers return true to
    // break off. Null entries are passed over without a call, and a counter inside the function
    // doesn't count them.
    for (int32_t i = 0; cluster && cluster->ddoList && i < cluster->ddoList->count; i++)
        if (BasicObject* const element = cluster->ddoList->At(i); element && function(element)) return true;
    return false;
}
bool IsValueChangeRegistered(const BasicObject* control) {
    if (IsEventRegistered(EventsOfControl(control), kValueChangeEvent)) return true;
    // Looks at all depths: in the control that is wrapped, in the element of an array and in the
    // elements of a cluster. The comparison with the control itself keeps this from calling itself
    // forever.
    const BasicObject* const wrapped = GetWrappedDDO(control);
    const BasicObject* const element = ObjIsKindOf(control, kArrayClass) ? control->ContainedControl() : nullptr;
    return (wrapped && wrapped != control && IsValueChangeRegistered(wrapped)) ||
           (element && IsValueChangeRegistered(element)) || AnyElement(control, IsValueChangeRegistered);
}

namespace {

struct ValueChange {
    TDImpPtr type;
    const void *before, *now;
    // Each level takes its own indices from the front: a cluster one, an array one for each
    // dimension. With {2, 0, 5}, a cluster goes to its element 2 and hands on {0, 5}; if that is
    // an array of two dimensions, it finds row 0, column 5, and nothing is left. Empty means that
    // no single part is known to have been changed by itself.
    std::span<const int64_t> place;  // the rest of FPDCOData::changedPlace
};

}  // namespace

static bool RaiseValueChanges(BasicObject* control, const ValueChange& change);

// Raises the events of the element that was changed by itself.
static bool RaiseElementChange(BasicObject* array, const ValueChange& change) {
    const auto dimensions = size_t(ArrayNumDims(change.type));
    BasicObject* const element = array->ContainedControl();
    // With fewer indices than dimensions no single element is meant, so only the array's own event
    // follows.
    if (change.place.size() < dimensions || !element || !IsValueChangeRegistered(element)) return false;
    const TDImpPtr type = GetEltTDRFromContainer(change.type);
    const auto copyElement = [&](const void* value, QXDataPtr copy) {
        const auto indexOf = [&](int32_t dimension) { return change.place[size_t(dimension)]; };
        void* its = FindArrayElement(change.type, value, indexOf);
        // An index can lie beyond the end of the old array: when an array of 3 elements gets a
        // value at index 4, there is no value from before, and the default stands in for it.
        if (!its) its = array->DataPtr(element, kDataDefault);  // the value of all new ones
        return its && !copy.CopyFrom({type, its});
    };
    const QXLocalValue before(type), now(type);  // programs that are called may change the array
    return copyElement(change.before, before) && copyElement(change.now, now) &&
           RaiseValueChanges(element, {type, before.data, now.data, change.place.subspan(dimensions)});
}

// Raises the events of what is inside a control before its own: of what was changed by itself, even if it kept its value,
// and of all else that differs.
static bool RaiseValueChanges(BasicObject* control, const ValueChange& change) {
    bool isRaised = false;
    // Turns false when a called program has removed the control. It must be asked after every step
    // that raises events and before the control is used again.
    const ObjWatcher watcher(control);
    if (change.type.IsCluster() && ObjIsKindOf(control, kClusterClass)) {
        uint32_t i = 0;
        AnyElement(control, [&](BasicObject* element) {
            if (i >= change.type.NumElts()) return true;
            const uint32_t offset = change.type.EltOffset(i);
            // With the place {1, 4}, element 1 is on the way and gets {4}. Its neighbours get an
            // empty place, because their subspan starts at the end.
            const bool isOnWay = !change.place.empty() && change.place[0] == i;
            const ValueChange its{GetEltTDR(change.type, i++), static_cast<const uint8_t*>(change.before) + offset,
                                  static_cast<const uint8_t*>(change.now) + offset,
                                  change.place.subspan(isOnWay ? 1 : change.place.size())};
            // An element on the way is visited even when its value is equal. The others are
            // visited only when the comparison answers nonzero, which means a difference.
            if (isOnWay || CompareDataTDR(its.type, its.before, its.now, 0, 0))
                isRaised |= RaiseValueChanges(element, its);
            return !watcher;
        });
    }
    // Assigning loses nothing, since a type is never both a cluster and an array, and isRaised is
    // still false here.
    if (change.type.IsArray() && ObjIsKindOf(control, kArrayClass)) isRaised = RaiseElementChange(control, change);
    if (!watcher) return isRaised;
    // A wrapped control has the same data as its wrapper, so it gets the whole change, with the
    // place untouched.
    if (BasicObject* const wrapped = GetWrappedDDO(control); wrapped && wrapped != control)
        isRaised |= RaiseValueChanges(wrapped, change);
    // The control's own event comes first in this expression on purpose: with isRaised in front,
    // the short circuit would skip it whenever something inside had raised one.
    return (watcher && RaiseEvent<ValueChangedD>(EventsOfControl(control), kValueChangeEvent, change.before, change.now,
                                                 change.type)) ||
           isRaised;
}
bool RaiseValueChange(BasicObject* control) {
    BasicObject* const controller = FindDCOOwner(control);
    // Only the control that belongs directly to its FPDCO is accepted. Elements inside it are
    // reached from there, through RaiseValueChanges.
    if (!ObjIsKindOf(controller, kFPDCOClass) || static_cast<FPDCO*>(controller)->ddo != control) return false;
    FPDCOData* const data = static_cast<FPDCO*>(controller)->data;
    if (!data) return false;
    const ObjWatcher lives(controller);  // programs may close the panel
    bool isRaised = false;
    // The flag is cleared before programs are called, so one old value raises events once, and a
    // second call without a new old value raises none.
    if (std::exchange(data->hasOld, false)) {
        // Holds the data while programs run, because they may close the panel and the change
        // points into the old and the current value.
        data->Retain();
        // The place is moved into a local vector, since the change keeps only a span of it, and
        // that must stay valid until all events are raised.
        const std::vector<int64_t> place = std::exchange(data->changedPlace, {});
        isRaised = RaiseValueChanges(control, {data->Type(), data->old.data, data->operate.data, place});
        data->Release();
    }
    // The redraw event is sent even when there was no old value to compare with.
    if (lives) FireVIRedraw(controller->heap);
    return isRaised;
}
static void RaiseSameValue(BasicObject* control) {
    // The same address serves as old and new value, for the value was written again without a
    // change.
    const void* const value = control->owner ? control->owner->DataPtr(control, kDataWritten) : nullptr;
    if (value) RaiseEvent<ValueChangedD>(EventsOfControl(control), kValueChangeEvent, value, value, ObjGetTDR(control));
}
std::vector<BasicObject*> ListRepeatedElements(const BasicObject* control, const TDImpPtr& type, const void* before,
                                               const void* now) {
    if (const BasicObject* const wrapped = GetWrappedDDO(control))
        return ListRepeatedElements(wrapped, type, before, now);
    std::vector<BasicObject*> repeated;
    uint32_t i = 0;
    if (!type.IsCluster()) return repeated;
    AnyElement(control, [&](BasicObject* element) {
        if (i >= type.NumElts()) return true;
        const uint32_t offset = type.EltOffset(i);
        const TDImpPtr its = GetEltTDR(type, i++);
        // Zero from the comparison means equal. Clusters inside the cluster are left out even when
        // they are equal, and their elements aren't listed either.
        const bool isSame = !its.IsCluster() && !CompareDataTDR(its, static_cast<const uint8_t*>(before) + offset,
                                                                static_cast<const uint8_t*>(now) + offset, 0, 0);
        if (isSame && IsEventRegistered(EventsOfControl(element), kValueChangeEvent)) repeated.push_back(element);
        return false;
    });
    return repeated;
}
void RaiseRepeatedElements(const BasicObject* control, const std::vector<BasicObject*>& elements) {
    // The container is watched for all its elements: once it has gone, the pointers in the list
    // must not be used.
    const ObjWatcher lives(control);
    for (BasicObject* const element : elements)
        if (lives) RaiseSameValue(element);
}

// Keys.

// True for keys that have no events, since they only move the focus or change other keys.
static bool IsSilentKey(uint16_t virtualKey) {
    const bool isCharacter = virtualKey == 29 || virtualKey == 30;  // of two bytes, or of more
    return virtualKey == 72 || virtualKey == 74 || (virtualKey >= 28 && virtualKey <= 44 && !isCharacter);
}
static BasicObject* ControlWithKeys(const ObjectHeap* heap) {
    constexpr int16_t kIndexDigits = 8002;
    BasicObject* control = HeapExtension(heap)->keyFocus;
    while (control && !control->IsKindOf(kDDOClass)) control = control->owner;
    if (!control) return nullptr;
    // The name part of a refnum has the focus, but the events belong to the refnum around it.
    // GivenKeyScope goes the opposite way.
    if (static_cast<Part*>(control)->partID == kRefnumNamePart && ObjIsKindOf(control->owner, kRefNumClass))
        return control->owner;
    if (ObjClassId(control) != kNumericClass) return control;
    // A plain numeric may be a part of something larger, so its owners are searched through
    // groups. Within a slide, the slide is meant. Within an array, the index digits stand for the
    // array, while a numeric that is its element stands for itself. The first owner of another
    // kind ends the search.
    for (BasicObject* above = control->owner; above; above = above->owner) {
        if (above->IsKindOf(kSlideClass)) return above;
        if (above->IsKindOf(kArrayClass)) return static_cast<Part*>(control)->partID == kIndexDigits ? above : control;
        if (!above->IsKindOf(kGrouperClass)) break;
    }
    return control;
}

namespace {

struct KeyTarget {
    EventSource source;  // the panel, or the control in it
    uint32_t focus;      // the reference of the control that has the keys
};

constexpr uint64_t kIsGiven = 1ull << 32;  // set beside the control's reference, which is 0 for none

class HeldKey final : public HeldWindowEvent {
public:
    HeldKey(ObjectHeap* panel, const WEvent& key, int32_t comesBackAs, const KeyTarget& asked)
        : HeldWindowEvent(panel, key), m_comesBackAs(comesBackAs), m_asked(asked.source.heap), m_focus(asked.focus) {}

private:
    // Takes over only what the program has changed, since some keys have parts that programs don't see.
    bool Change(EventD& answer, WEvent* event) override {
        constexpr uint16_t kCharacterKey = 27, kCharacterInBothBytes = 29;
        constexpr uint32_t kPlatformBits[] = {0x80, 0x20};
        const auto& key = static_cast<const KeyEventD&>(answer);
        // Built from the same input as the record that the program got, so a difference between
        // the two is a change by the program.
        const KeyEventD before(answer, m_event.input, m_focus);
        InputEvent& input = event->input;
        event->what = m_comesBackAs;
        event->data[kAskedPanel] = reinterpret_cast<uintptr_t>(m_asked);
        if (key.focus != m_focus) event->data[kGivenTo] = kIsGiven | key.focus;
        if (key.virtualKey != before.virtualKey || key.character != before.character) {
            input.virtualKey = InputVirtualKey(key.virtualKey);
            // A program may put a character of one byte into a key that had two. For 0x41 the key
            // then becomes kCharacterKey, and the character is stored without a swap.
            if (input.virtualKey == kCharacterInBothBytes && key.character < 0x100) input.virtualKey = kCharacterKey;
            // The input holds both bytes in the opposite order to the record: 0x82A0 is stored as
            // 0xA082. Keys that are no characters get 0.
            const auto swapped = static_cast<uint16_t>(key.character << 8 | key.character >> 8);
            input.character = input.virtualKey == kCharacterKey           ? key.character
                              : input.virtualKey == kCharacterInBothBytes ? swapped
                                                                          : 0;
        }
        // Clears the modifiers that the program saw and sets those it answered; bits it never saw
        // stay. From 0x103, seen as 0x3 and answered as 0x1, comes 0x101.
        input.modifiers = (input.modifiers & ~before.keys.Modifiers()) | key.keys.Modifiers();
        const uint8_t bits[] = {key.bits.first, key.bits.second};
        for (int i = 0; i < 2; i++)
            input.modifiers = (input.modifiers & ~kPlatformBits[i]) | (bits[i] ? kPlatformBits[i] : 0);
        return true;
    }
    const int32_t m_comesBackAs;
    const ObjectHeap* const m_asked;
    const uint32_t m_focus;
};

MgErr FocusFor(ObjectHeap* panel, BasicObject* control) {
    return control ? SetKeyFocus(panel, control, 0, nullptr) : CommitHeapKeyFocus(panel);
}

}  // namespace

GivenKeyScope::GivenKeyScope(const WEvent& key, ObjectHeap* heap) {
    // The slot is read only for a key that has come back, because only HeldKey writes it in this
    // sense.
    const uint64_t given = CodeBeforeQuestion(key.what) == key.what ? 0 : key.data[kGivenTo];
    if (!given) return;
    // The cast drops the kIsGiven bit. A key given to no control arrives as 0x100000000, which
    // passes the test above and leaves 0 here.
    const auto wanted = static_cast<uint32_t>(given);
    VirtualInstrument* vi;
    uint32_t uid;
    BasicObject* control = nullptr;
    // Being given to no control is a valid wish and counts as reached. A reference that finds no
    // control doesn't.
    m_reaches = !wanted || (FindPanelObject(wanted, &vi, &uid) && (control = VIUIDToObj(vi, uid)));
    if (ObjIsKindOf(control, kTypeDefClass)) control = GetWrappedDDO(control);
    if (Part* const name = ObjIsKindOf(control, kRefNumClass) ? FindPart(control, kRefnumNamePart) : nullptr)
        control = name;
    ObjectHeap* const panel = control ? control->heap : HeapGetTop(heap);
    m_reaches = m_reaches && IsValidObjHeap(panel);
    // When the focus is there already, m_panel stays null, and the destructor has nothing to put
    // back.
    if (!m_reaches || FocusOf(panel) == control) return;
    // The place must be recorded before the focus moves, or the way back would be lost.
    m_before = std::make_unique<UsersPlace>(panel);
    m_control = control;
    // If the focus can't be set, m_panel stays null too, so the destructor leaves the focus alone.
    m_reaches = !FocusFor(panel, control);
    if (m_reaches) m_panel = panel;
}
GivenKeyScope::~GivenKeyScope() {
    // Goes back only if the focus is still where the constructor put it. If handling the key has
    // moved it, the new place stands.
    if (m_panel && IsValidObjHeap(m_panel) && FocusOf(m_panel) == m_control) m_before->Return();
}

// Lists who is told of a key: each panel before its control, and the control before the panel that it shows.
static std::vector<KeyTarget> KeyTargets(ObjectHeap* heap) {
    std::vector<KeyTarget> targets;
    for (; heap; heap = PanelShownIn(HeapExtension(heap)->keyFocus)) {
        // Leaves out a panel whose program isn't running, but still goes on to the panel shown in
        // it.
        if (!FPHeapHasEventHandling(heap)) continue;
        const BasicObject* const control = ControlWithKeys(heap);
        // Programs get the reference of the type definition around the control, while the event's
        // source stays the control itself. Without a control this is 0, and the panel is the only
        // target at this level.
        const uint32_t focus = control ? RefOfPanelObject(HeapGetVI(heap), TypeDefOfControl(heap, control->uid)) : 0;
        targets.push_back({EventsOfPanel(heap), focus});
        if (focus) targets.push_back({EventsOfControl(control), focus});
    }
    return targets;
}
bool IsKeyDownRegistered(ObjectHeap* heap) {
    const std::vector<KeyTarget> targets = KeyTargets(heap);
    return std::any_of(targets.begin(), targets.end(), [](const KeyTarget& target) {
        return IsEventRegistered(target.source, kKeyDownEvent) || IsEventRegistered(target.source, kKeyDownQuestion);
    });
}

static void TellOfKey(const KeyTarget& target, const WEvent& key, bool isRepeat) {
    RaiseEvent<KeyEventD>(target.source, isRepeat ? kKeyRepeatEvent : kKeyDownEvent, key.input, target.focus);
}
// Asks a program about a key, or tells it. True: it is being asked.
static bool AskAboutKey(ObjectHeap* heap, const KeyTarget& target, const WEvent& key, bool isRepeat) {
    constexpr int32_t kComesBackAs[2][2] = {{wePostFilterVIKey, wePostFilterVIKeyRepeat},
                                            {wePostFilterControlKey, wePostFilterControlKeyRepeat}};
    const int32_t comesBackAs = kComesBackAs[target.source.kind == kOfControl][isRepeat];
    const auto hold = [&] { return std::make_unique<HeldKey>(heap, key, comesBackAs, target); };
    if (RaiseQuestion<KeyEventD>(target.source, isRepeat ? kKeyRepeatQuestion : kKeyDownQuestion, hold, key.input,
                                 target.focus))
        return true;
    // Nobody was asked, so the plain event follows at once. After a question it is sent only when
    // the key comes back, in RaiseKeyEvents.
    TellOfKey(target, key, isRepeat);
    return false;
}
bool RaiseKeyEvents(ObjectHeap* heap, const WEvent& key) {
    const std::vector<KeyTarget> targets = KeyTargets(heap);
    // Releases are told to all targets and never asked about. They come before the test for silent
    // keys, which therefore doesn't hold them back.
    if (key.what == weKeyUp) {
        for (const KeyTarget& target : targets) RaiseEvent<KeyUpD>(target.source, kKeyUpEvent, key.input, target.focus);
        return false;
    }
    if (IsSilentKey(key.input.virtualKey)) return false;
    const ObjWatcher panel(HeapExtension(heap));
    const bool isRepeat = CodeBeforeQuestion(key.what) == weKeyRepeat;
    auto next = targets.begin();
    if (CodeBeforeQuestion(key.what) != key.what) {  // a program has let the key pass, and may have moved the focus
        const bool ofControl = key.what == wePostFilterControlKey || key.what == wePostFilterControlKeyRepeat;
        // The targets have just been listed afresh, so the place to resume is found by panel and
        // kind, not by position. Take an outer panel, its control and an inner panel: a key that
        // returns for the outer panel's control is told to that control, and the inner panel is
        // asked next. If the panel asked is no longer in the list, nobody else hears of the key.
        next = std::find_if(next, targets.end(), [&](const KeyTarget& target) {
            return reinterpret_cast<uintptr_t>(target.source.heap) == key.data[kAskedPanel] &&
                   (target.source.kind == kOfControl) == ofControl;
        });
        if (next != targets.end()) TellOfKey(*next++, key, isRepeat);
    }
    // Each target may ask and so stop the round; the rest get their turn when the key comes back.
    // The round also ends when a program has removed the panel.
    for (; panel && next != targets.end(); ++next)
        if (AskAboutKey(heap, *next, key, isRepeat)) return true;
    return false;
}

// References to controls.

uint32_t ControlInTypeDef(ObjectHeap* panel, uint32_t uid) {
    const BasicObject* const control = HeapUIDToObj(panel, uid);
    const BasicObject* const inner = ObjIsKindOf(control, kTypeDefClass) ? GetWrappedDDO(control) : nullptr;
    // A uid that is unknown, or that isn't a type definition, comes back unchanged.
    // TypeDefOfControl goes the other way and treats unknown ones alike.
    return inner ? inner->uid : uid;
}
uint32_t TypeDefOfControl(ObjectHeap* panel, uint32_t uid) {
    BasicObject* const control = HeapUIDToObj(panel, uid);
    return control ? TypeDefOrControl(control)->uid : uid;
}
MgErr FindRunningPanel(VirtualInstrument* vi, ObjectHeap** panel) {
    *panel = vi->GetFPHeap();
    // The panel has been stored before these tests, so it may be set, or null, although an error
    // is returned.
    if (!*panel || !HeapGetWindow(*panel)) return kErrPanelNotOpen;
    return IsRunningOrReserved(*vi) ? MgErr{kErrNone} : kErrReservation;
}
std::string NameOfPanelObject(uint32_t ref) {
    VirtualInstrument* vi;
    uint32_t uid;
    if (!FindPanelObject(ref, &vi, &uid)) return {};
    if (!uid) return '"' + GetVIDisplayName(vi) + '"';
    uint8_t label[256];
    BasicObject* const control = VIUIDToObj(vi, uid);
    if (!control || !ObjGetLabelText(GetMainDDO(control), label)) return {};
    // The label starts with its length: the bytes 3, S, u, m give "Sum" in quotation marks. A uid
    // of 0 means the VI itself, and what can't be found gives an empty string without marks.
    return '"' + std::string(reinterpret_cast<const char*>(label + 1), label[0]) + '"';
}

// Other events.

bool RaiseControlNotifyEvent(ObjectHeap* heap, const BasicObject* control, uint32_t type) {
    return FPHeapHasEventHandling(heap) && RaiseEvent<PlainEventD>(EventsOfControl(control), type);
}

bool OpenDocumentApplicationEvent(Path document) {
    return RaiseEvent<OSOpenDocD>(EventSource(), kOSOpenDocumentEvent, document);
}
bool RaiseSelectionChange(ObjectHeap* heap) {
    if (!IsEventRegistered(EventSource(), kSelectionChangeEvent)) return false;
    const ObjList* const selected = HeapExtension(heap)->selection;
    // The first place is reserved for the count, which is known after the loop. Two selected
    // objects give {2, first, second}, 12 bytes; an empty selection gives {0} and still raises the
    // event.
    std::vector<uint32_t> refs(1);
    for (int32_t i = 0; selected && i < selected->count; i++)
        refs.push_back(RefOfPanelObject(HeapGetVI(heap), ObjUID(heap, selected->At(i))));
    refs[0] = static_cast<uint32_t>(refs.size() - 1);
    const AutoDSHandle<> objects(DSNewHandle(refs.size() * sizeof refs[0]));
    if (!objects) return false;
    std::memcpy(*objects.Get(), refs.data(), refs.size() * sizeof refs[0]);
    return RaiseEvent<SelectionChgD>(EventSource(), kSelectionChangeEvent, objects.Get());
}
bool RaiseVIActivation(VirtualInstrument* vi, bool isActive) {
    const uint32_t type = isActive ? kVIActivationEvent : kVIDeactivationEvent;
    if (!IsEventRegistered(EventSource(), type)) return false;
    const std::string name = GetVIDisplayName(vi);
    return RaiseEvent<VIActivationD>(EventSource(), type, EventText(name.data(), name.size()), false,
                                     QXContextGetThisAppRefnum(ContextOfVI(vi)));
}
bool FireVIRedraw(ObjectHeap* heap) {
    return FPHeapHasEventHandling(heap) && RaiseEvent<VIRedrawD>(EventsOfPanel(heap), kVIRedrawEvent);
}
bool FireVIRedrawForNav() {
    return RaiseEvent<VIRedrawForNavD>(EventSource(), kVIRedrawForNavEvent);
}
bool FireVIScroll(VirtualInstrument* vi, bool withRect) {
    if (!IsEventRegistered(EventSource(), kVIScrollEvent)) return false;
    const ObjectHeap* const heap = vi->GetFPHeap();
    // A split panel has no single root pane, so it reports an empty rectangle, just as when none
    // is wanted.
    const Pane* const pane = withRect && heap ? GetHeapRootPane(heap) : nullptr;
    return RaiseEvent<VIScrollD>(EventSource(), kVIScrollEvent, pane ? GetPaneVisibleRect(pane) : Rect{});
}

bool FireScaleRangeChangeEvent(const EventSource& graph, uint32_t type, int16_t scaleKind, uint32_t index, uint32_t ref,
                               const ScaleRange& kept, double multiplier, double offset) {
    // Positions are multiplied and shifted, but increments are distances and only multiplied. With
    // multiplier 2 and offset 10, a range from 0 to 5 with increment 1 becomes 10 to 20 with
    // increment 2.
    const ScaleRange range = {kept.minimum * multiplier + offset, kept.maximum * multiplier + offset,
                              kept.increment * multiplier, kept.minorIncrement * multiplier,
                              kept.start * multiplier + offset};
    return RaiseEvent<GraphScaleRngChgD>(graph, type, scaleKind, index, ref, range);
}
