/*
 * Keeps a list of observers per VI, the VI's own panel and the connections to other machines, and
 * answers from it who views and who controls. Lists change through Insert and RemoveIf, which then
 * call NoteViewers to renew the flag in the master and the watching of panels and events. The
 * lookups read the lists by ObserversOf and start with the observer added last. Observers point to
 * other VIs without owning them, so RemoveObservers must run before a VI goes.
 */
#include "protocols/FPObserver.h"

#include <algorithm>
#include <unordered_map>

#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Time.h"
#include "panel/Above.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelNews.h"
#include "protocols/ViewerEvents.h"
#include "vi/Above.h"

namespace {

std::unordered_map<const VirtualInstrument*, FPObservers>& All() {
    static auto& all = *new std::unordered_map<const VirtualInstrument*, FPObservers>;
    return all;
}

bool IsConnected(const VirtualInstrument& vi) {  // others view its panel, or it shows one of theirs
    const FPObservers& its = ObserversOf(vi);
    return std::any_of(its.begin(), its.end(), [](const auto& one) { return one->IsActive(); });
}
// Notes in a VI's master whether anybody views one of its clones: each new value asks for that.
void NoteViewers(VirtualInstrument& of) {
    // The flag sits in the master, so VIHasRemoteClients needs no walk through the clones. The
    // loop ends at the first viewed clone.
    VirtualInstrument& master = *of.GetMasterVI();
    bool isViewed = IsConnected(master);
    for (const VirtualInstrument* one = master.HasClones() ? master.NextClone() : nullptr; one && !isViewed;
         one = one->NextClone())
        isViewed = IsConnected(*one);
    master.flags7 = isViewed ? master.flags7 | vi7HasViewers : master.flags7 & ~vi7HasViewers;
    // The search through all lists is needed when this family has no viewer left: another VI may
    // still have one, and then the watching must go on.
    const bool isAnyViewed =
        isViewed || std::any_of(All().begin(), All().end(), [](const auto& one) { return IsConnected(*one.first); });
    FollowViewedPanels(isAnyViewed);
    WatchViewersEvents(isAnyViewed);
}

MgErr Insert(VirtualInstrument& vi, std::unique_ptr<FPObserver> observer) {
    const MgErr err = TryMgErr([&] {
        FPObservers& its = All()[&vi];
        // At the front, so a new observer is met before older ones; VIHasRemoteFPObserver looks at
        // the front one alone.
        its.insert(its.begin(), std::move(observer));
    });
    NoteViewers(vi);
    return err;
}

template <class Is>
void RemoveIf(VirtualInstrument& vi, Is is) {
    const auto found = All().find(&vi);
    if (found == All().end()) return;
    FPObservers& its = found->second;
    its.erase(std::remove_if(its.begin(), its.end(), [&](const auto& one) { return is(*one); }), its.end());
    // This ends the life of its. NoteViewers looks the list up afresh and copes with a missing
    // entry.
    if (its.empty()) All().erase(found);
    NoteViewers(vi);
}

constexpr uint32_t kKindsWithPanel = 0x7CDC;  // VIs of standard kinds, globals, controls and the like

}  // namespace

// Either flag puts the VI on the viewing side: HasViewers and GetFirstRemoteFPObserver then find
// nothing, and only then can VIHasRemoteFPObserver be true.
bool ShowsAnother(const VirtualInstrument& vi) {
    return vi.flags7 & vi7ShowsRemoteVI || vi.flags3 & vi3IsDebuggedElsewhere;
}

uint32_t MonotonicSeconds() {
    return static_cast<uint32_t>(MonotonicMs() / 1000) + 1;  // never 0
}

FPObserver::FPObserver() : since(MonotonicSeconds()), stateTime(since) {}
void FPObserver::SetState(ControlState state) {
    m_state = state;
    // Starts again even when the state stays the same, so a viewer who is set to kWaits twice
    // loses his place to those who have waited since the first time.
    stateTime = MonotonicSeconds();
}
void RemoteFPObserver::SetState(ControlState state) {
    // Comes before the pages: if they lead back to this observer, its state is equal already and
    // the recursion ends.
    FPObserver::SetState(state);
    for (const VirtualInstrument* const vi : subPanelVIs)
        if (RemoteFPObserver* const its = FindRemoteFPObserver(*vi, connection); its && its->GetState() != state)
            its->SetState(state);
}

const FPObservers& ObserversOf(const VirtualInstrument& vi) {
    // Lets callers loop without a check when the VI has no entry. A list returned from the map is
    // gone once its last observer is removed, so don't keep the reference across a removal.
    static const FPObservers none;
    const auto found = All().find(&vi);
    return found == All().end() ? none : found->second;
}

MgErr AddRemoteFPObserver(VirtualInstrument& vi, FPConnection& connection, uint32_t viRef, uint32_t viKey,
                          uint32_t ownerRef) {
    auto* const made = new (std::nothrow) RemoteFPObserver(connection, viRef, viKey);
    if (!made) return kErrNoMemory;
    std::unique_ptr<FPObserver> observer(made);
    if (ownerRef) {
        made->isInSubPanel = true;
        const Held<VIRef> owner = ResolveVIRef(ownerRef);
        // A bare pointer that outlasts the hold on the reference; RemoveObservers clears it when
        // the owner goes. If the reference doesn't resolve, the observer is added all the same,
        // and FindRemoteObserverOfCallers stops at it as at one outside a subpanel.
        if (owner) made->subPanelOwner = owner->TargetVI();
        if (!made->subPanelOwner) DbgMsg(kDPrintf) << "AddRemoteFPObserver: subPanelOwnerVIRef did not resolve";
    }
    return Insert(vi, std::move(observer));
}
void RemoveObserver(VirtualInstrument& vi, const FPObserver* observer) {
    RemoveIf(vi, [observer](const FPObserver& one) { return &one == observer; });
}
void RemoveObservers(VirtualInstrument& vi) {
    if (All().empty()) return;
    RemoveIf(vi, [](const FPObserver&) { return true; });
    // The VI may own pages, or be one, without having observers itself, so the other lists are
    // searched in either case.
    for (auto& [other, observers] : All())
        for (const auto& one : observers) {
            // Must precede the cast: only active observers are taken for RemoteFPObserver.
            if (!one->IsActive()) continue;
            auto& its = static_cast<RemoteFPObserver&>(*one);
            if (its.subPanelOwner == &vi) its.subPanelOwner = nullptr;
            std::erase(its.subPanelVIs, &vi);
        }
}

RemoteFPObserver* FindRemoteFPObserver(const VirtualInstrument& vi, const FPConnection& connection) {
    for (const auto& one : ObserversOf(vi))
        if (one->GetConnection() == &connection) return static_cast<RemoteFPObserver*>(one.get());
    return nullptr;
}
LocalFPObserver* FindOwnObserver(const VirtualInstrument& vi) {
    for (const auto& one : ObserversOf(vi))
        if (one->IsOwnPanel()) return static_cast<LocalFPObserver*>(one.get());
    return nullptr;
}
LocalFPObserver* EnsureOwnObserver(VirtualInstrument& vi) {
    if (LocalFPObserver* const found = FindOwnObserver(vi)) return found;
    // Bit n of the mask stands for kind n: 0x7CDC >> 2 & 1 is 1, so kind 2 gets an observer, while
    // kind 5 gives 0 and gets none.
    if (!(kKindsWithPanel >> vi.GetKind() & 1) || vi.flags7 & vi7ShowsRemoteVI) return nullptr;
    auto* const made = new (std::nothrow) LocalFPObserver;
    if (!made) return nullptr;
    std::unique_ptr<FPObserver> observer(made);
    // Asked before Insert, or the search could meet the new observer itself.
    if (!FindController(vi)) made->SetState(kYields);
    return Insert(vi, std::move(observer)) ? nullptr : made;
}

FPObserver* FindController(const VirtualInstrument& vi) {
    for (const auto& one : ObserversOf(vi))
        if (one->HasControl()) return one.get();
    return nullptr;
}
// Skips an own panel that has control. The connection is written only on success, so callers must
// set it beforehand if they read it after null.
RemoteFPObserver* GetFirstRemoteFPObserver(const VirtualInstrument* vi, FPConnection** connection) {
    if (!vi || ShowsAnother(*vi)) return nullptr;
    for (const auto& one : ObserversOf(*vi)) {
        if (!one->IsActive() || !one->HasControl()) continue;
        if (connection) *connection = one->GetConnection();
        return static_cast<RemoteFPObserver*>(one.get());
    }
    return nullptr;
}
// The viewer who has waited longest. Of two who have asked in the same second, the one with the higher address.
RemoteFPObserver* FindNextWaitingViewer(const VirtualInstrument& vi) {
    RemoteFPObserver* next = nullptr;
    for (const auto& one : ObserversOf(vi)) {
        if (!one->IsActive() || one->GetState() != kWaits) continue;
        auto* const its = static_cast<RemoteFPObserver*>(one.get());
        // With times 40, 37 and 37, the choice is between the last two by address. If that is
        // equal too, the one met first stays, which is the one added later.
        const bool isBefore = !next || its->stateTime < next->stateTime ||
                              (its->stateTime == next->stateTime && its->connection.peer.ip > next->connection.peer.ip);
        if (isBefore) next = its;
    }
    return next;
}
VirtualInstrument* CallerOf(const VirtualInstrument& vi) {
    const DataSpace* const space = vi.Execution().DataBlock();
    VirtualInstrument* const caller = space ? GetCallerForStepOut(space->Header()) : nullptr;
    // A caller of kind kPxCallerVI counts as none, and the search goes on with the panel around
    // the VI.
    if (caller && caller->GetKind() != kPxCallerVI) return caller;
    // A page in a subpanel mostly runs by itself, or is called asynchronously. It belongs to the program around it.
    ObjectHeap* const panel = vi.GetFPHeap();
    VirtualInstrument* const around = panel ? HeapGetVI(HeapGetTop(panel)) : nullptr;
    // A panel that isn't in a subpanel leads back to the VI itself; null keeps callers that climb
    // from going round in place.
    return around == &vi ? nullptr : around;
}
RemoteFPObserver* FindRemoteObserverOfCallers(VirtualInstrument& vi, VirtualInstrument** viewed) {
    VirtualInstrument* one = &vi;
    // The limit ends the climb even if the callers form a ring. For a VI called by a page whose
    // viewer has an owner, it goes from the VI to the page, then straight to the owner.
    for (int32_t i = 0; one && i < kMostCallers; i++) {
        RemoteFPObserver* const found = GetFirstRemoteFPObserver(one);
        if (found && !found->subPanelOwner) {
            if (viewed) *viewed = one;
            return found;
        }
        one = found ? found->subPanelOwner : CallerOf(*one);  // who operates a page does so as the program's viewer
    }
    return nullptr;
}

RemoteFPObserver* FindViewerHere(const VirtualInstrument& vi) {
    // Takes the first connection whose end here isn't the serving one, whether or not it has
    // control.
    for (const auto& one : ObserversOf(vi))
        if (const FPConnection* const its = one->GetConnection(); its && !its->IsServingEnd())
            return static_cast<RemoteFPObserver*>(one.get());
    return nullptr;
}
bool VIHasRemoteFPObserver(const VirtualInstrument* vi) {
    if (!vi || !ShowsAnother(*vi) || ObserversOf(*vi).empty()) return false;
    const FPObserver& first = *ObserversOf(*vi).front();
    return first.HasControl() && (vi->flags7 & vi7ShowsRemoteVI || first.GetConnection());
}
// Returns a list of its own, so observers may be added or removed while a caller goes through it.
std::vector<Viewer> ViewersOf(const VirtualInstrument& vi) {
    std::vector<Viewer> all;
    for (const auto& one : ObserversOf(vi))
        if (FPConnection* const its = one->GetConnection(); its && its->IsServingEnd())
            all.push_back({Held(static_cast<FPServerConnection*>(its)), static_cast<RemoteFPObserver&>(*one).viKey});
    return all;
}
uint32_t CountViewers(const VirtualInstrument& vi) {
    const FPObservers& its = ObserversOf(vi);
    return uint32_t(std::count_if(its.begin(), its.end(), [](const auto& one) { return one->IsActive(); }));
}
bool HasViewers(const VirtualInstrument* vi) {
    return vi && !ShowsAnother(*vi) && IsConnected(*vi);
}
// True for a clone also when only its master or another clone is viewed. HasViewers asks about the
// one VI.
bool VIHasRemoteClients(const VirtualInstrument* vi) {
    return vi && vi->GetMasterVI()->flags7 & vi7HasViewers;
}
bool IsControlledElsewhere(const VirtualInstrument* vi) {
    // For a panel shown from elsewhere the answer turns round: it is controlled elsewhere unless
    // the front observer here has control.
    if (vi && vi->flags7 & vi7ShowsRemoteVI) return !VIHasRemoteFPObserver(vi);
    return VIHasRemoteClients(vi) && GetFirstRemoteFPObserver(vi);
}

VIRemoteStatus GetVIRemoteStatus(const VirtualInstrument& vi) {
    VIRemoteStatus status;
    if (vi.flags7 & vi7ShowsRemoteVI) {
        status.isRemote = true;
        return status;
    }
    if (vi.flags3 & vi3IsDebuggedElsewhere) return status;
    // Both can become true, with a debugger and an ordinary viewer at once.
    for (const Viewer& one : ViewersOf(vi)) (one.connection->isDebugging ? status.isDebugged : status.isServed) = true;
    // Without a viewer of its own, a clone still counts as served while the flag in its master is
    // set.
    if (!status) status.isServed = VIHasRemoteClients(&vi);
    return status;
}
