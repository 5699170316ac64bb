/*
 * Gathers what a tree of nested loads brings and works it off once the outermost load ends. Scope
 * objects count themselves in gLoads, and VIs, failures and deferred interfaces collect in one
 * current registry meanwhile. When the count falls to zero, the registry's content moves into an
 * Ending, which finishes class loads, reports, and then loads the interfaces. Those steps may
 * start loads of their own, which fill the emptied current registry. An item that is destroyed
 * must therefore be struck from the current registry and from each Ending still at work.
 */
#include "saveload/LoadScope.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <unordered_set>
#include <vector>

#include "linker/BrokenVILog.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "saveload/Above.h"
#include "vi/VI.h"

namespace {

struct Failure {
    LinkIdentity identity;
    LoadError error;
};
// The object becomes null when the load is cancelled; the entry keeps its place.
struct Interface {
    LinkObj* object;
    LoadOfInterface load;
};

// The items that a load of a whole tree has brought. An item that goes leaves a null in its list, since others may be
// walking through that.
struct Registry {
    std::vector<VirtualInstrument*> vis;
    // Holds just the VIs that still stand in vis, so duplicates are found without a walk through
    // the list.
    std::unordered_set<const VirtualInstrument*> knownVIs;
    std::vector<Interface> interfaces;
    std::vector<Failure> failures;
    std::string start;  // the time of its begin

    // With A, B, C in vis, forgetting B leaves A, null, C and takes B out of knownVIs. The result
    // of find is used unchecked, which holds only while each known VI is also in vis.
    void Forget(const VirtualInstrument& vi) {
        if (knownVIs.erase(&vi)) *std::find(vis.begin(), vis.end(), &vi) = nullptr;
    }
    void Forget(const LinkObj& interface) {
        for (Interface& one : interfaces)
            if (one.object == &interface) one.object = nullptr;
    }
};

// The number of active scopes. It is zero again while the steps at the end of a load run.
uint32_t gLoads;
Registry& Current() {
    static Registry* const registry = new Registry;
    return *registry;
}

// A load that is being ended, while further loads may begin and end.
struct Ending : Registry {
    // Moves everything out and leaves the current registry empty, including its start time, so
    // loads begun from here on don't mix with this one.
    Ending() : Registry(std::exchange(Current(), {})), outer(innermost) { innermost = this; }
    ~Ending() { innermost = outer; }
    Ending(const Ending&) = delete;
    Ending& operator=(const Ending&) = delete;
    // Links the Endings to a stack, since a step of one may run a complete load that has its own.
    Ending* const outer;
    static Ending* innermost;
};
Ending* Ending::innermost;

template <class Visit>
void ForEachRegistry(Visit visit) {
    visit(Current());
    for (Ending* one = Ending::innermost; one; one = one->outer) visit(*one);
}

void Report(const Ending& load) {
    if (!LogBrokenVIChange(nullptr, kNoVIMode)) return;
    // Taken before the list is searched, so the reported seconds include the search.
    const auto begin = std::chrono::steady_clock::now();
    constexpr char kSite[] = "TOP_LEVEL_BROKEN_LOAD_report";
    std::vector<const VirtualInstrument*> bad;
    for (const VirtualInstrument* vi : load.vis)
        if (vi && vi->linkObj && vi->linkObj->IsBad()) bad.push_back(vi);
    // Nulls stand for VIs that have gone: five entries with one null are reported as four loaded.
    const auto gone = std::count(load.vis.begin(), load.vis.end(), nullptr);
    if (bad.empty() && load.failures.empty()) return;
    BrokenVILogEntry("TOP_LEVEL_BROKEN_LOAD_begin_report");
    for (const VirtualInstrument* vi : bad)
        BrokenVILogEntry(vi, kVIBroken, kVIIsBadSite)
            .AddText("misc", BrokenVIFlagsText(*vi))
            .Add("actualCallSite", kSite);
    for (const Failure& failure : load.failures)
        BrokenVILogEntry("LoadFailure")
            .AddText("vi", BrokenVIText(failure.identity) + ";")
            .AddText("loadError", "{ mgErr=" + std::to_string(failure.error.mgErr) +
                                      "; loadCode=" + std::to_string(failure.error.loadCode) + "; };")
            .Add("actualCallSite", kSite);
    char seconds[32];
    snprintf(seconds, sizeof seconds, "%g;",
             std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    BrokenVILogEntry("TOP_LEVEL_BROKEN_LOAD_FINISHED")
        .Add("startTimestamp", load.start)
        .AddText("numberOfVIsLoaded", std::to_string(std::ssize(load.vis) - gone) + ";")
        .AddText("numberOfBadVIs", std::to_string(bad.size()) + ";")
        .AddText("numberOfFailedLoadVIs", std::to_string(load.failures.size()) + ";")
        .AddText("secondsSpentReporting", seconds);
}

}  // namespace

RegisterLoadInProgress::RegisterLoadInProgress(LoadState* load, bool active) : m_load(load), m_isActive(active) {
    if (!active) return;
    if (!gLoads) Current().start = BrokenVITime();
    gLoads++;  // done last: the destructor doesn't run if a step before it fails
}

RegisterLoadInProgress::~RegisterLoadInProgress() {
    // An inactive scope returns before the decrement, as it never counted itself.
    if (!m_isActive || --gLoads) return;
    Ending load;
    const auto tryTo = [](auto step) {  // a failed step doesn't prevent the others
        if (const MgErr err = TryMgErr(step)) DbgMsg(kDWarn) << "a step at the end of a load failed: " << err;
    };
    // Comes before the report, which so sees the VIs as they are after the classes are finished.
    tryTo([&] { FinishClassLoads(m_load); });
    tryTo([&] { Report(load); });
    // Checks each entry only at its turn, because loading one interface may cancel a later one.
    // Cancelling changes no positions, and interfaces deferred meanwhile go to the current
    // registry, not to this list.
    for (size_t i = 0; i < load.interfaces.size(); i++)
        if (const Interface one = load.interfaces[i]; one.object) tryTo([&] { one.load(*one.object, m_load); });
}

void RegisterLoadInProgress::RegisterLoadedVI(VirtualInstrument* vi) {
    if (!m_isActive || !vi) return;
    TryMgErr([&] {  // when memory runs out the VI is missing in the report
        Registry& now = Current();
        // Makes room before the insert, so that push_back can't fail after it. Otherwise a VI
        // could be known but not listed, and Forget would write past the end. The requested
        // capacity goes 16, 48, 112.
        if (now.vis.size() == now.vis.capacity()) now.vis.reserve(2 * now.vis.size() + 16);
        if (now.knownVIs.insert(vi).second) now.vis.push_back(vi);
    });
}
void RegisterLoadInProgress::RegisterLoadFailure(const LinkIdentity& identity, LoadError error) {
    if (m_isActive) TryMgErr([&] { Current().failures.push_back({identity, error}); });
}

bool IsAnyLoadInProgress() {
    return gLoads;
}

// The first call decides the place and the function; a repeated one changes nothing. Only the
// current registry is searched, so an interface of a load that is just ending can be queued again.
void DeferInterfaceLoad(LinkObj& interface, LoadOfInterface load) {
    std::vector<Interface>& all = Current().interfaces;
    const auto isSame = [&](const Interface& one) { return one.object == &interface; };
    if (std::none_of(all.begin(), all.end(), isSame)) all.push_back({&interface, load});
}
void CancelDeferredInterfaceLoad(const LinkObj& interface) {
    ForEachRegistry([&](Registry& registry) { registry.Forget(interface); });
}
void UnregisterLoadedVI(const VirtualInstrument& vi) {
    ForEachRegistry([&](Registry& registry) { registry.Forget(vi); });
}
