// The requests that end later, and a list of those that exist.
#include <algorithm>
#include <mutex>
#include <set>

#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "mgcore/Time.h"
#include "server/ReferencesPriv.h"
#include "server/SerialRequests.h"

namespace {

// Plain pointers that keep nothing alive: the constructor of AsyncRef enters a request, its
// destructor takes it out. To use one, take the mutex and then a count with AddRefIfHeld.
struct Tracker {
    std::mutex mutex;
    std::set<const AsyncRef*> live;
};
Tracker& TheTracker() {
    static Tracker& tracker = *new Tracker;
    return tracker;
}

void Tell(const char* what, const AsyncRef* request, size_t count) {
    if (GetSetting("AsyncRefs.Debug"))
        DbgMsg(kDPrintf) << "AsyncRefTracker::" << what << DbgFmtPtr(request) << "; size=" << count;
}

}  // namespace

AsyncRef::AsyncRef(AppRefCore* itsOwner) : owner(itsOwner), startMs(MilliSecs()) {
    Tracker& tracker = TheTracker();
    const std::lock_guard lock(tracker.mutex);
    tracker.live.insert(this);
    Tell("Insert: ", this, tracker.live.size());
}
AsyncRef::~AsyncRef() {
    Tracker& tracker = TheTracker();
    const std::lock_guard lock(tracker.mutex);
    tracker.live.erase(this);
    Tell("Remove: ", this, tracker.live.size());
}
// Takes the two locks one after the other, never together, so the answer may be out of date as
// soon as it is given.
bool AnyVIRefsOrRequests() {
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        if (std::ranges::any_of(its.vis, [](const auto& one) { return !one.second.refs.empty(); })) return true;
    }
    Tracker& tracker = TheTracker();
    const std::lock_guard lock(tracker.mutex);
    return !tracker.live.empty();
}
void ReportLeftRequests() {
    // Declared outside the block, so that these counts are let go after the mutex. If one of them
    // were the last, the destructor would take the same mutex, and under the lock that would hang.
    std::vector<Held<const AsyncRef>> left;
    {
        Tracker& tracker = TheTracker();
        const std::lock_guard lock(tracker.mutex);
        for (const AsyncRef* const one : tracker.live)
            if (one->AddRefIfHeld()) left.push_back(Held<const AsyncRef>::Adopt(one));
    }
    if (left.empty()) return;
    DbgMsg(kDWarn) << "AsyncRefTracker::Uninit: there are still " << left.size() << " AsyncRefs left!";
    for (size_t i = 0; i < left.size(); i++) left[i]->Dump(("[" + std::to_string(i) + "]").c_str());
}

Held<AsyncRef> AsyncRef::Find(const AsyncRef* request) {
    Tracker& tracker = TheTracker();
    const std::lock_guard lock(tracker.mutex);
    // The pointer may be stale, so it serves as a mere key here and is followed only once it has
    // been found.
    const auto found = tracker.live.find(request);
    // A request whose last holder has let go waits for this lock in its destructor.
    return found != tracker.live.end() && request->AddRefIfHeld()
               ? Held<AsyncRef>::Adopt(const_cast<AsyncRef*>(request))
               : Held<AsyncRef>();
}

void AsyncRef::Finish(MgErr err, const std::string& text) {
    error = err;
    errorText = text;
    // The callback is cleared before it is called, so a second Finish changes the error but calls
    // nobody. Error and text are set first because the callback may read them, and nothing touches
    // the request afterwards, since the callback may let go of it.
    if (const Callback call = std::exchange(callback, nullptr)) call(this, userData);
}
void AsyncRef::Dump(const char* title) const {
    DbgMsg(kDPrintf) << "++++++ " << (title ? title : "") << ":" << GetClassName() << " (" << DbgFmtPtr(this)
                     << ") ; AsyncRef members:\n\t\tm_apro=" << DbgFmtPtr(owner.get())
                     << "; m_userData=" << DbgFmtPtr(userData) << "; m_error=" << error << "; m_errStr=\""
                     << errorText.c_str() << "\"";
}
