// Events of the user interface, and the queue through which any thread hands work to the UI thread.
#pragma once
#include <cstddef>

#include "mgcore/MgTypes.h"

constexpr uint64_t kCurrentWindow = static_cast<uint64_t>(-1);  // never in the queue
constexpr uint64_t kApplicationWindow = static_cast<uint64_t>(-2);

// The codes that the queue itself looks at.
enum EventCode : int32_t {
    kNoEvent = 0,  // of what was flushed
    weMouseDown = 1,
    weTimer = 32,
    weProcessDeferredEvents = 56,
    weUser = 1000,
    weQuitApp = -19,
    weUserProc = -145,  // a function to call
    weUserNoPort = -1000,
};

struct WEvent {
    int32_t what;
    uint32_t reserved;
    uint64_t window;
    int32_t nestLevel;  // of the call at which it was posted; -1 any
    int32_t type;       // 1 for those that the engine makes
    uint64_t data[9];   // of weUserProc: the function, its four arguments, and what defers it
};
static_assert(sizeof(WEvent) == 96 && offsetof(WEvent, data) == 24);

// In which loops an event may be delivered.
enum class LoopKind : uint32_t {
    kAny = 0,
    kRoot = 1,
    kNotTracking = 2,
    kThisDepth = 3,
    kNotBusy1 = 4,  // these wait for states of the application's shell
    kNotTrackingNotBusy1 = 5,
    kNotBusy2 = 6,
    kRootNotTracking = 7,
    kRootForCode = 8,
    kRootNotBusy3 = 9,
};

using UserProc = void (*)(uint64_t, uint64_t, uint64_t, uint64_t);
using DeferProc = bool (*)(uint64_t, uint64_t, uint64_t, uint64_t);  // true: not yet

MgErr InitEventQueue();
void DisposeEventQueue();

// These answer 2 when there is no queue. coalesce: not when an equal one is there already.
MgErr PostEventToQueue(const WEvent& event, bool coalesce, LoopKind loop = LoopKind::kAny);
MgErr PostUserProcEvent(UserProc function, uint64_t a1, uint64_t a2, uint64_t a3, uint64_t a4, bool coalesce = false,
                        DeferProc deferred = nullptr, LoopKind loop = LoopKind::kAny);

bool GetNextQueuedEvent(WEvent* out);  // the first that may be delivered now; on the UI thread
int32_t CountQueuedEvents();           // that wait for delivery
uint32_t FlushQueuedEvents(bool (*matches)(const WEvent& event, uint64_t argument), uint64_t argument);  // how many

// True holds an event back. mask: the deepest nesting of loops in its low 15 bits, conditions above.
using EventFilter = bool (*)(const WEvent& event, uint32_t mask);
void SetEventQueueFilter(EventFilter filter);
