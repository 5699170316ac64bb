/*
 * Remembers which control is being held with the mouse, and which Booleans are held by the local
 * user and by remote ones. SetTrackedObj passes a local press or release to both the list of held
 * Booleans and the machine that runs the program. While an entry is in the list,
 * NoteReadWhileTracked can mark it as read, and LetGo then makes up for the reset at the release.
 * The list is shared between threads under gHeldMutex; the tracked object and the repeat timer
 * have no lock.
 */
#include "heapobjs/TrackedObject.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "qxrt/Time.h"

static KeptObject& Tracked() {  // the panel may be closed while the button is held
    static KeptObject& tracked = *new KeptObject;
    return tracked;
}

struct HeldBool {
    const void* who;  // identifies a remote user; null: the local one
    const BasicObject* object;
    const VirtualInstrument* vi;
    int32_t dcoIndex;        // -1 for a Boolean inside another control
    uint32_t readState = 0;  // set when the program has read a latched Boolean meanwhile
};
static std::mutex gHeldMutex;  // guards HeldBools
static std::vector<HeldBool>& HeldBools() {
    static auto& held = *new std::vector<HeldBool>;
    return held;
}
template <class Is>
static bool IsHeld(Is is) {
    // The predicate runs under the lock, which isn't recursive, so it must not call a function
    // that takes gHeldMutex again.
    const std::lock_guard lock(gHeldMutex);
    return std::any_of(HeldBools().begin(), HeldBools().end(), is);
}

// Tells the machine that runs the program about the held button, so that a latched one isn't reset there, either.
static void TellProgramElsewhere(const BasicObject* button) {
    static KeptObject& told = *new KeptObject;
    const ObjectHeap* const before = told.Heap();
    // Nothing is sent if this button has been told already, or if there is neither a new button
    // nor a former one.
    if (button ? told.Is(button) : !before) return;
    const VirtualInstrument* const vi = button ? HeapGetVI(button->heap) : nullptr;
    const VirtualInstrument* const viBefore = before ? HeapGetVI(before) : nullptr;
    told = KeptObject(button);
    // Within one VI the new uid simply replaces the former one, so 0 goes only to a VI that the
    // held button has left.
    if (viBefore && viBefore != vi) FPSendSetTrackingObj(*viBefore, 0);
    if (vi) FPSendSetTrackingObj(*vi, button->uid);
}

void LookTracked(BasicObject* object) {
    Tracked() = KeptObject(object);
}
void SetTrackedObj(BasicObject* object) {
    LookTracked(object);
    // Null passes this test on purpose: a release must reach the two calls below.
    if (object && ObjClassId(object) != kBooleanClass) return;
    SetObjTrackedElsewhere(nullptr, object);
    TellProgramElsewhere(object);
}

// Notes that a user has released a button. Resets a latched one that the program has read meanwhile.
static void LetGo(const void* who) {
    HeldBool its = {};
    {
        // The entry is copied and erased under the lock, but the reset happens after it is
        // released, when IsHeld no longer finds the entry.
        const std::lock_guard lock(gHeldMutex);
        const auto held =
            std::find_if(HeldBools().begin(), HeldBools().end(), [who](const HeldBool& one) { return one.who == who; });
        if (held == HeldBools().end()) return;
        its = *held;
        HeldBools().erase(held);
    }
    // The control may have been deleted while it was held, so its pointer is checked before its
    // heap is used.
    const bool goesBack = its.readState && IsHeapObject(its.object);
    const DataSpace* const program = goesBack ? GetPanelDataSpace(its.object->heap) : nullptr;
    if (program)
        LatchedBoolTxDataHasBeenRead(program->Header(), its.dcoIndex, nullptr, nullptr, 0, its.readState, true);
}
void SetObjTrackedElsewhere(const void* who, BasicObject* object) {
    const bool isBool = object && ObjClassId(object) == kBooleanClass;
    // A repeated call for the same button keeps its entry, and with it a readState noted so far.
    if (isBool && IsHeld([=](const HeldBool& one) { return one.who == who && one.object == object; })) return;
    // The user's former entry goes first, so each user has one at most.
    LetGo(who);
    if (!isBool) return;
    const int32_t index =
        IsTopLevelDDO(object, true) ? static_cast<const FPDCO*>(GetOwningFPDCO(object))->GetDCOIndex() : -1;
    const std::lock_guard lock(gHeldMutex);
    HeldBools().push_back({who, object, HeapGetVI(object->heap), index});
}
BasicObject* GetTrackedObj() {
    return Tracked().Get();
}
bool IsBoolTracked(const BasicObject* object) {
    return object && IsHeld([object](const HeldBool& one) { return one.object == object; });
}
bool IsBoolTracked(const VirtualInstrument* vi, int32_t dcoIndex) {
    return IsHeld([=](const HeldBool& one) { return one.vi == vi && one.dcoIndex == dcoIndex; });
}
bool NoteReadWhileTracked(const VirtualInstrument* vi, int32_t dcoIndex, uint32_t state) {
    // Besides searching, this predicate writes to the entry that it finds, under IsHeld's lock.
    // The search ends at the first match.
    return IsHeld([=](HeldBool& one) {
        if (one.vi != vi || one.dcoIndex != dcoIndex) return false;
        one.readState = state;
        return true;
    });
}

bool RepeatTimerDue(uint32_t start, uint32_t intervalMs) {
    // One tick serves all buttons. After a start of 1000 with an interval of 100, the answer is
    // false at 1100 and true at 1101, and the next interval counts from 1101.
    static uint32_t last;
    if (start) last = start;
    const uint32_t now = MilliSecs();
    if (MillisecCmp(now, last + intervalMs) <= 0) return false;
    last = now;
    return true;
}
