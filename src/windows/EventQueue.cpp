/*
 * Keeps events of the user interface in a list guarded by one mutex, so that any thread can post
 * and the UI thread can take them. Posting turns the wanted loop into a mask, may drop a
 * duplicate, appends the entry and then calls SignalBGTask. Taking an event scans from the front
 * and skips what the installed filter or the event's own deferral holds back, so a later event can
 * overtake an earlier one. InitEventQueue must run before anything can be posted.
 * DisposeEventQueue closes the queue but keeps the object, so late posts fail with kErrNoMemory,
 * and InitEventQueue can open it again.
 */
#include "windows/EventQueue.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <deque>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/ThMutex.h"
#include "windows/Above.h"
#include "windows/LaunchDocuments.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"
#include "windows/WindowsPriv.h"

namespace {

struct Entry {
    uint32_t mask;
    WEvent event;
};
// Never destroyed, since other threads may still post events when the engine ends.
struct Queue {
    ThMutex mutex = nullptr;  // guards the other fields
    std::deque<Entry> entries;
    EventFilter filter = nullptr;
    bool isOpen = false;  // true while the engine runs
};
Queue* gQueue;

// The low 15 bits give the deepest nesting, so 0x7FFF sets no limit and 1 means the root loop.
// Higher bits add conditions: 0xFFFF is any depth plus 0x8000 for not tracking, and 0x8001 is the
// same condition at the root.
uint32_t EventLoopMask(LoopKind loop) {
    switch (loop) {
        case LoopKind::kAny:
            return 0x7FFF;
        case LoopKind::kRoot:
        case LoopKind::kRootForCode:
            return 1;
        case LoopKind::kNotTracking:
            return 0xFFFF;
        case LoopKind::kThisDepth:
            // A nesting of 4 gives 3. Nestings of 0, 1 and 2 all give 1, the same as kRoot, so the
            // depth never becomes 0.
            return std::max(LoopNesting(), 2u) - 1;
        case LoopKind::kNotBusy1:
            return 0x17FFF;
        case LoopKind::kNotTrackingNotBusy1:
            return 0x1FFFF;
        case LoopKind::kNotBusy2:
            return 0x27FFF;
        case LoopKind::kRootNotTracking:
            return 0x8001;
        case LoopKind::kRootNotBusy3:
            return 0x40001;
    }
    DbgMsg(kDAbort) << "Attempted to assign event to unknown loop.";
    return 0;
}

// Compares only as many data words as the kind of event is known to use. For a weUserProc these
// are the function and its four arguments, not the deferral in data[5]. Other system events match
// on window and code alone, whatever their data. The masks aren't compared either.
bool EventsMatch(const WEvent& a, const WEvent& b) {
    if (a.window != b.window || a.what != b.what) return false;
    const size_t words = a.what == weUser || a.what == weUserNoPort ? 8 : a.what == weUserProc ? 5 : 0;
    return std::equal(a.data, a.data + words, b.data);
}

// The filter is asked first, then the deferral that PostUserProcEvent stored in data[5]. Callers
// must hold the mutex.
bool IsHeldBack(const Entry& entry) {
    if (gQueue->filter && gQueue->filter(entry.event, entry.mask)) return true;
    const uint64_t* const data = entry.event.data;
    const auto deferred = entry.event.what == weUserProc ? reinterpret_cast<DeferProc>(data[5]) : nullptr;
    return deferred && deferred(data[1], data[2], data[3], data[4]);
}

}  // namespace

MgErr InitEventQueue() {
    if (!gQueue) {
        auto* const queue = new (std::nothrow) Queue;
        if (!queue || ThMutexCreate(&queue->mutex, "WEventQueueRights")) {
            delete queue;
            return kErrNoMemory;
        }
        // Published only once its mutex exists, because the other functions test just this pointer
        // before they lock.
        gQueue = queue;
    }
    const ThMutexScope lock(gQueue->mutex);
    gQueue->isOpen = true;
    return kErrNone;
}
void DisposeEventQueue() {
    if (!gQueue) return;
    std::deque<Entry> left;
    {
        const ThMutexScope lock(gQueue->mutex);
        gQueue->isOpen = false;
        gQueue->filter = nullptr;
        left.swap(gQueue->entries);
    }
    // The entries were swapped out above, so documents are dropped without holding the mutex.
    for (Entry& one : left) DropDocument(&one.event);
}

MgErr PostEventToQueue(const WEvent& event, bool coalesce, LoopKind loop) try {
    if (!gQueue) return kErrNoMemory;
    if (event.window == kCurrentWindow) DbgMsg(kDAbort) << "Can't PostEvent to wCURWIND!!";
    Entry entry{EventLoopMask(loop), event};
    // Done before the search for duplicates, so that an event without a window equals one already
    // stored for the application.
    if (!event.window) entry.event.window = kApplicationWindow;
    {
        const ThMutexScope lock(gQueue->mutex);
        if (!gQueue->isOpen) return kErrNoMemory;
        std::deque<Entry>& entries = gQueue->entries;
        if (event.what >= weMouseDown && event.what <= weMouseIdle && IsUIThreadContext() && WIsTracking())
            DbgMsg(kDPrintf) << "Posted a mouse message during tracking.";
        if (coalesce) {
            // Searches from the newest entry, so the distance used below is the number of entries
            // behind the match. With 30 entries, at most 3 may follow it; with fewer than 10, it
            // must be the very last.
            const auto same = std::find_if(entries.rbegin(), entries.rend(),
                                           [&](const Entry& one) { return EventsMatch(one.event, entry.event); });
            // Deferred events are processed in turn: an equal event counts only near the end of the queue.
            const bool isNearEnd = static_cast<size_t>(same - entries.rbegin()) <= entries.size() / 10;
            if (same != entries.rend() && (event.what != weProcessDeferredEvents || isNearEnd)) return kErrNone;
        }
        entries.push_back(entry);
    }
    // Signals after the mutex is released. A dropped duplicate needs no signal, since the post
    // that queued its equal makes one.
    SignalBGTask();
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr PostUserProcEvent(UserProc function, uint64_t a1, uint64_t a2, uint64_t a3, uint64_t a4, bool coalesce,
                        DeferProc deferred, LoopKind loop) {
    // The depth matters only for the UI thread's own events. Other threads may be waited for in a nested loop, so their
    // events can be delivered at any depth.
    const bool isOfAnyCall = loop == LoopKind::kAny || !IsUIThreadContext();
    // The positions in the data are fixed: EventsMatch compares words 0 to 4, and IsHeldBack reads
    // the arguments from 1 to 4 and the deferral from 5.
    const WEvent event = {weUserProc,
                          0,
                          kApplicationWindow,
                          isOfAnyCall ? -1 : NestedRootLoops(),
                          1,
                          {reinterpret_cast<uint64_t>(function), a1, a2, a3, a4, reinterpret_cast<uint64_t>(deferred)}};
    return PostEventToQueue(event, coalesce, loop);
}

bool GetNextQueuedEvent(WEvent* out) {
    if (!gQueue) return false;
    const ThMutexScope lock(gQueue->mutex);
    // Entries that are held back keep their place and are tried again at the next call.
    const auto next = std::find_if(gQueue->entries.begin(), gQueue->entries.end(),
                                   [](const Entry& entry) { return !IsHeldBack(entry); });
    if (next == gQueue->entries.end()) return false;
    *out = next->event;
    gQueue->entries.erase(next);
    return true;
}

int32_t CountQueuedEvents() {
    if (!gQueue) return 0;
    const ThMutexScope lock(gQueue->mutex);
    // Asks only the filter, not the deferrals, so a count above 0 doesn't mean that an event can
    // be delivered. If the filter holds the first, second and fourth of four entries, the answer
    // is 2.
    const auto isHeld = [](const Entry& entry) { return gQueue->filter && gQueue->filter(entry.event, entry.mask); };
    return static_cast<int32_t>(gQueue->entries.end() -
                                std::find_if_not(gQueue->entries.begin(), gQueue->entries.end(), isHeld));
}

bool CanDeliverQueuedEvent() {
    if (!gQueue) return false;
    const ThMutexScope lock(gQueue->mutex);
    // An empty queue answers false, since all_of is true for no entries.
    return !std::all_of(gQueue->entries.begin(), gQueue->entries.end(), IsHeldBack);
}

uint32_t FlushQueuedEvents(bool (*matches)(const WEvent& event, uint64_t argument), uint64_t argument) {
    if (!gQueue) return 0;
    const ThMutexScope lock(gQueue->mutex);
    return static_cast<uint32_t>(
        std::erase_if(gQueue->entries, [&](const Entry& entry) { return matches(entry.event, argument); }));
}

void SetEventQueueFilter(EventFilter filter) {
    if (!gQueue) return;
    const ThMutexScope lock(gQueue->mutex);
    if (gQueue->filter && filter && gQueue->filter != filter)
        DbgMsg(kDWarnInternal) << "A second filter really shouldn't be installed over the first";
    // Null removes the filter. A second filter replaces the first in spite of the warning.
    gQueue->filter = filter;
}

void DumpEventQueue() {
    if (!gQueue) return;
    std::deque<Entry> entries;
    {
        const ThMutexScope lock(gQueue->mutex);
        // Prints from a copy, so that threads can go on posting during the output.
        entries = gQueue->entries;
    }
    for (const auto& [mask, event] : entries) {
        const uint64_t* const data = event.data;
        // Five values of up to 18 characters, four commas and two parentheses make 96, which fits
        // with the final null.
        char text[160];
        snprintf(text, sizeof text, "(0x%lx,0x%lx,0x%lx,0x%lx,0x%lx)", data[0], data[1], data[2], data[3], data[4]);
        DbgMsg(kDPrintf) << "what(" << event.what << ") who(" << event.window << ") type(" << event.type << ") nest/CI("
                         << DbgFmtNum("0x%x", mask) << "/" << event.nestLevel << ") " << text;
    }
    DbgMsg(kDPrintf) << "nesting=" << LoopNesting() << " tracking=" << int32_t{WIsTracking()}
                     << " modalUp=" << int32_t{gWM.frontModal != nullptr};
}
