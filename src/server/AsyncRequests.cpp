// Requests that end later, and which of them live.
#include <mutex>
#include <set>

#include "mgcore/DebugStream.h"
#include "mgcore/Time.h"
#include "server/References.h"

namespace {

struct Tracker {
    std::mutex mutex;
    std::set<const AsyncRef*> live;
};
Tracker& TheTracker() {
    static Tracker& tracker = *new Tracker;
    return tracker;
}

}  // namespace

AsyncRef::AsyncRef(AppRefCore* itsOwner) : owner(itsOwner), startMs(MilliSecs()) {
    Tracker& tracker = TheTracker();
    const std::lock_guard lock(tracker.mutex);
    tracker.live.insert(this);
}
AsyncRef::~AsyncRef() {
    Tracker& tracker = TheTracker();
    const std::lock_guard lock(tracker.mutex);
    tracker.live.erase(this);
}

Held<AsyncRef> AsyncRef::Find(const AsyncRef* request) {
    Tracker& tracker = TheTracker();
    const std::lock_guard lock(tracker.mutex);
    const auto found = tracker.live.find(request);
    // One whose last holder has let go waits for this lock in its destructor.
    return found != tracker.live.end() && request->AddRefIfHeld()
               ? Held<AsyncRef>::Adopt(const_cast<AsyncRef*>(request))
               : Held<AsyncRef>();
}

void AsyncRef::Finish(MgErr err, const std::string& text) {
    error = err;
    errorText = text;
    if (const Callback call = std::exchange(callback, nullptr)) call(this, userData);
}
void AsyncRef::Dump(const char* title) const {
    DbgMsg(kDPrintf) << "++++++ " << (title ? title : "") << ":" << GetClassName() << " (" << DbgFmtPtr(this)
                     << ") ; AsyncRef members:\n\t\tm_apro=" << DbgFmtPtr(owner.get())
                     << "; m_userData=" << DbgFmtPtr(userData) << "; m_error=" << error << "; m_errStr=\""
                     << errorText.c_str() << "\"";
}
