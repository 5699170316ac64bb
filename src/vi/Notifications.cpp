/*
 * Keeps the list of notifiers and hands news to those that asked for its kind. gWantedNews holds
 * the union of all their kinds, so that BroadcastNotification can drop unwanted news without
 * taking the lock. TellNotifiers copies the matching notifiers under gMutex and calls them after
 * releasing it. Each round of calls is also recorded in a chain for its thread, through which
 * StopNewsOf can end it early.
 */
#include "vi/Notifications.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <vector>

#include "mgcore/Lasting.h"

namespace {

struct Notifier {
    MagicCookie cookie;
    uint64_t kinds;  // a bit for each kind of news
    std::shared_ptr<INotificationEventHandler> handler;
};
static_assert(kNotificationKinds <= 64);

// Guards the list and gLastCookie. CountWanted expects its caller to hold it, while IsThere takes
// it itself and so must be called without it.
std::mutex gMutex;
std::vector<Notifier>& Notifiers() {
    static Lasting<std::vector<Notifier>> notifiers;
    return *notifiers;
}
MagicCookie gLastCookie;

// News about a VI that is just being told. The VI may only go on the same thread, or when this is over.
class Broadcast {
public:
    // The member outer is initialized before this body runs, so it gets the former innermost
    // broadcast, and the destructor can restore that one.
    explicit Broadcast(const VirtualInstrument* about) : vi(about) { tInnermost = this; }
    ~Broadcast() { tInnermost = outer; }
    Broadcast(const Broadcast&) = delete;
    Broadcast& operator=(const Broadcast&) = delete;

    static thread_local Broadcast* tInnermost;
    const VirtualInstrument* const vi;
    Broadcast* const outer = tInnermost;
    bool isStopped = false;
};
thread_local Broadcast* Broadcast::tInnermost;

void CountWanted() {
    uint64_t wanted = 0;
    for (const Notifier& notifier : Notifiers()) wanted |= notifier.kinds;
    gWantedNews = wanted;
}

bool IsThere(MagicCookie notifier) {  // false when another handler has ended the notifier
    const std::lock_guard hold(gMutex);
    return std::any_of(Notifiers().begin(), Notifiers().end(),
                       [notifier](const Notifier& one) { return one.cookie == notifier; });
}

}  // namespace

std::atomic<uint64_t> gWantedNews;

MagicCookie CreateNotifier(std::shared_ptr<INotificationEventHandler> handler,
                           std::span<const NotificationKind> kinds) try {
    if (!handler) return 0;
    uint64_t bits = 0;
    // Numbers out of range are ignored and duplicates set the same bit again. For example,
    // kVIPaused (1) and kVIExecStateIsChanged (16) give 0x10002.
    for (const NotificationKind kind : kinds)
        if (kind >= 0 && kind < kNotificationKinds) bits |= uint64_t{1} << kind;
    const std::lock_guard hold(gMutex);
    Notifiers().push_back({++gLastCookie, bits, std::move(handler)});
    CountWanted();
    return gLastCookie;
} catch (const std::bad_alloc&) {
    return 0;
}

MgErr DestroyNotifier(MagicCookie notifier) {
    std::shared_ptr<INotificationEventHandler> handler;  // freed after the lock is released
    const std::lock_guard hold(gMutex);
    std::vector<Notifier>& notifiers = Notifiers();
    const auto found = std::find_if(notifiers.begin(), notifiers.end(),
                                    [notifier](const Notifier& one) { return one.cookie == notifier; });
    if (found == notifiers.end()) return kErrBadArg;
    handler = std::move(found->handler);
    notifiers.erase(found);
    CountWanted();
    return kErrNone;
}

void TellNotifiers(const NotificationEvent& event, uint64_t kind, MagicCookie except) {
    // These copies share ownership of the handlers, so a handler that ends its own notifier isn't
    // freed during its call. As the lock is free by then, handlers may also create and destroy
    // notifiers.
    std::vector<Notifier> wanted;
    {
        const std::lock_guard hold(gMutex);
        for (const Notifier& notifier : Notifiers())
            if (notifier.kinds & kind && notifier.cookie != except) wanted.push_back(notifier);
    }
    Broadcast own(event.vi);
    for (const Notifier& notifier : wanted) {
        // Tested before each call, because an earlier handler may have caused the VI to go, and
        // event.vi would then point to nothing.
        if (own.isStopped) return;
        // The first needs no search, since no handler of this round has run before it.
        if (&notifier == &wanted.front() || IsThere(notifier.cookie)) notifier.handler->HandleEvent(event);
    }
}
void StopNewsOf(const VirtualInstrument& vi) {
    // A handler can cause further news, so several rounds about the same VI may be open on this
    // thread; all of them are stopped.
    for (Broadcast* one = Broadcast::tInnermost; one; one = one->outer)
        if (one->vi == &vi) one->isStopped = true;
}
