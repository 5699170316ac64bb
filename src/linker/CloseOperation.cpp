// A close operation works in rounds. Each round finds all that its requests reach, keeps what somebody needs, and frees
// the rest at once. New requests wait for the next round.
#include "linker/CloseOperation.h"

#include <algorithm>
#include <utility>

#include "execsys/NestedRuns.h"
#include "linker/Above.h"
#include "linker/LinkRef.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "windows/MainLoop.h"

namespace {

// One of the two members is set. ItemOf turns clones into their master and parts into their whole,
// so two Items are equal when they stand for what leaves memory together.
struct Item {  // a VI, which may lack a link object, or another kind of whole item
    VirtualInstrument* vi = nullptr;
    LinkObj* object = nullptr;
    uint64_t& Mark() const { return vi ? vi->walkMark : object->walkMark; }
    bool operator==(const Item&) const = default;
};
Item ItemOf(LinkObj& object) {
    if (VirtualInstrument* const vi = object.GetVI()) return {vi->GetMasterVI()};
    LinkObj* const whole = object.GetRealLinkObj();
    return {nullptr, whole ? whole : &object};
}

struct Request {
    Item item;
    bool anyway;  // even if somebody holds the item
};
std::vector<Request>& gPending = *new std::vector<Request>;
uint32_t gScopes;
// Set while Free runs. RunPending then returns at once, and what was queued meanwhile is left to
// the operation further out.
bool gIsFreeing;

// Visits the neighbours of an item: upward those that need it, else those that it needs.
template <class Visit>
void ForEachNeighbour(const Item& item, bool upward, Visit visit) {
    // References that don't keep their refee, or have none, don't count. A neighbour may be
    // visited repeatedly, and an item may visit itself through its parts, so visitors have to bear
    // both.
    const auto visitRefs = [&](const LinkObj& part) {
        for (const LinkRef* const ref : upward ? part.GetReferringLinkRefs() : part.GetHeldLinkRefs())
            if (ref->KeepsRefee() && ref->GetRefee()) visit(ItemOf(upward ? ref->GetRefer() : *ref->GetRefee()));
    };
    if (const LinkObj* const object = item.vi ? item.vi->linkObj : item.object) {
        visitRefs(*object);
        for (const LinkObj* const part : object->GetParts()) visitRefs(*part);
    }
    if (!item.vi) return;
    const VISettingsRecord& settings = item.vi->Settings();
    for (VirtualInstrument* const other : (upward ? settings.callers : settings.callees).All())
        visit(Item{other->GetMasterVI()});
}

// Rounds can nest, as EndRuns enters the main loop, where another close may start. They form a
// chain through m_outer, by which Forget reaches the requests of each.
class Round {
public:
    explicit Round(std::vector<Request> requests) : m_requests(std::move(requests)), m_outer(gInnermost) {
        gInnermost = this;
    }
    ~Round() { gInnermost = m_outer; }
    Round(const Round&) = delete;
    Round& operator=(const Round&) = delete;

    // Requests whose items are kept remain in m_requests, which is what HasClosedAll looks at.
    // They are sorted out before Free, because IsNeeded reads the mark inside the item, and items
    // that leave are gone afterwards.
    MgErr Run() {
        return TryMgErr([this] {
            const auto runs = [](const Request& one) { return one.anyway && one.item.vi && IsVIInUse(*one.item.vi); };
            if (std::ranges::any_of(m_requests, runs)) EndRuns();
            const std::vector<Item> leaving = FindWhatGoes(kGoOn);
            std::erase_if(m_requests, [](const Request& one) { return !IsNeeded(one.item); });
            Free(leaving);
        });
    }
    // Has a meaning only after Run. The flag selects which requests matter, so CloseAnyway can
    // succeed although a library given with the VIs has to stay.
    bool HasClosedAll(bool anyway) const {
        return std::ranges::none_of(m_requests, [=](const Request& one) { return one.anyway == anyway; });
    }

    // An item that is freed must not stay in a list, since the next walk would write its mark into
    // freed memory.
    static void Forget(const Item& item) {
        const auto isItem = [&item](const Request& one) { return one.item == item; };
        std::erase_if(gPending, isItem);
        for (Round* round = gInnermost; round; round = round->m_outer) std::erase_if(round->m_requests, isItem);
    }

private:
    static bool IsNeeded(const Item& item) { return item.Mark() == gMarks + 2; }
    enum Runs { kGoOn, kEndNow, kAllEnd };  // kEndNow ends all runs but those that wait for this operation
    std::vector<Item> FindWhatGoes(Runs runs) const {
        // Three marks in rising order: if the first is 100, then 100 is found, 101 found and
        // forced, 102 needed, and anything below 100 hasn't been reached by this walk.
        const uint64_t isFound = gMarks = TakeWalkMarks(3), isForced = isFound + 1, isNeeded = isFound + 2;
        std::vector<Item> found, needed;
        const auto find = [&](const Item& item, uint64_t mark) {
            if (item.Mark() >= isFound) return;
            found.push_back(item);
            item.Mark() = mark;
        };
        const auto need = [&](const Item& item) {
            if (item.Mark() < isFound || item.Mark() == isNeeded) return;
            needed.push_back(item);
            item.Mark() = isNeeded;
        };
        // Forced requests go first, as find skips an item that has a mark already. A VI requested
        // both ways thus counts as forced.
        for (const bool anyway : {true, false})
            for (const Request& one : m_requests)
                if (one.anyway == anyway) find(one.item, anyway ? isForced : isFound);
        // Judges an item by itself, without its users. Even a forced VI stays while it is being
        // loaded. With kAllEnd the runs of forced VIs count as over, which tells EndRuns what it
        // has to end.
        const auto mayGo = [&](const Item& item) {
            if (item.vi && item.vi->flags6 & vi6IsBeingLoaded) return false;
            if (item.Mark() == isForced) {
                const bool ends = runs == kAllEnd || (runs == kEndNow && item.vi && !WaitsOnUIThread(*item.vi));
                return !item.vi || ends || !IsVIInUse(*item.vi);
            }
            return item.vi ? CanPurgeVI(*item.vi) : item.object->IsPurgeable();
        };
        // A single running VI keeps a packed library, with thousands of other VIs.
        const auto isBusy = [&](const Item& item) {
            bool isUsed = false;
            if (!item.vi) ForEachNeighbour(item, true, [&](const Item& user) { isUsed = isUsed || !mayGo(user); });
            return isUsed;
        };
        // Items that a needed one uses stay with it. Mostly that is all there is below a VI that runs elsewhere.
        for (size_t i = 0; i < found.size(); i++) {
            // A copy, because find appends to found and may move its elements. The same loop
            // reaches the new ones.
            const Item item = found[i];
            if (mayGo(item) && !isBusy(item))
                ForEachNeighbour(item, false, [&](const Item& used) { find(used, isFound); });
            else
                need(item);
        }
        // A user that the walk hasn't reached stays in memory and so keeps the item. Say A was
        // asked for and uses B, B uses C, and X outside uses B, too: this loop makes B needed, the
        // next one C, and only A goes.
        for (const Item& item : found) {
            bool isUsed = false;
            if (!IsNeeded(item))
                ForEachNeighbour(item, true, [&](const Item& user) { isUsed |= user.Mark() < isFound; });
            if (isUsed) need(item);
        }
        for (size_t i = 0; i < needed.size(); i++) ForEachNeighbour(Item(needed[i]), false, need);
        std::erase_if(found, IsNeeded);
        return found;
    }

    // Ends the runs of the VIs that are to go. Code that doesn't come back, such as a library that waits, can't be
    // ended. While runs end anything may happen: items are removed, or needed by others.
    void EndRuns() const {
        constexpr int64_t kLongestMs = 10000;
        // Looks anew each time, since items from an earlier walk may be gone after the main loop
        // has run.
        const auto find = [this](Runs runs) {
            std::vector<VirtualInstrument*> running;
            for (const Item& item : FindWhatGoes(runs))
                if (item.vi && IsVIInUse(*item.vi)) running.push_back(item.vi);
            return running;
        };
        for (const int64_t start = MonotonicMs();;) {
            const std::vector<VirtualInstrument*> running = find(kAllEnd);
            if (running.empty()) return;
            AbortVIRuns(running);
            const auto waits = [](const VirtualInstrument* vi) { return WaitsOnUIThread(*vi); };
            // When only VIs that wait for the UI thread are left, waiting here would block both
            // sides, so the loop gives up at once and not after 10 seconds. Run then goes on with
            // kGoOn, and VIs still in use stay.
            const bool isInOneOfThem = std::ranges::any_of(running, waits) && find(kEndNow).empty();
            if (isInOneOfThem || MonotonicMs() - start > kLongestMs) {
                DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarn);
                const VirtualInstrument* const one = IsValidVI(running[0]) ? running[0] : nullptr;
                DbgOutVI(message << "Programs that do not end stay in memory, such as ", one);
                return;
            }
            WMainLoop(false);
            ThSleep(1);
        }
    }

    static void Free(const std::vector<Item>& items) {
        std::vector<VirtualInstrument*> vis;
        std::vector<LinkObj*> objects;
        for (const Item& item : items)
            if (item.vi)
                vis.push_back(item.vi);
            else
                objects.push_back(item.object);
        const bool wasFreeing = std::exchange(gIsFreeing, true);
        const MgErr err = TryMgErr([&] { FreeInstruments(vis); });
        std::erase_if(objects, [](const LinkObj* object) { return IsKeptForValues(*object); });
        // When the VIs could not be freed, the other items stay, since VIs left behind may still
        // refer to them.
        if (!err) RemoveLinkObjs(objects);
        gIsFreeing = wasFreeing;
        if (err) ThrowMgErr(err, "closing");
    }

    std::vector<Request> m_requests;
    Round* const m_outer;
    static Round* gInnermost;
    static uint64_t gMarks;
};
Round* Round::gInnermost;
uint64_t Round::gMarks;

MgErr RunPending() {
    MgErr result = kErrNone;
    while (!gPending.empty() && !gIsFreeing) {
        // The list is emptied before the round, so requests that arrive during it form the next
        // one. An error doesn't stop the later rounds.
        const MgErr err = Round(std::exchange(gPending, {})).Run();
        if (!result) result = err;
    }
    return result;
}

bool Close(const std::vector<Request>& requests, bool joins) {
    if (GetCurrentEContext() && !IsUIThreadContext()) {
        DbgMsg(kDWarn) << "The close operation should only ever execute in the UI thread.";
        return false;
    }
    if (joins) {
        // Without memory these items stay loaded.
        TryMgErr([&] { gPending.insert(gPending.end(), requests.begin(), requests.end()); });
        return false;
    }
    // Declared before the round and so destroyed after it: requests that freeing brings up run
    // once this round is off the chain. The list must not be empty, as its first request tells
    // whose result counts.
    const AutoCloseOperation operation;
    Round round(requests);
    return !round.Run() && round.HasClosedAll(requests[0].anyway);
}

std::vector<LinkObj*>& gDeferred = *new std::vector<LinkObj*>;

void CloseDeferred(uint64_t, uint64_t, uint64_t, uint64_t) {
    // This scope makes each TryClose only queue, so all deferred items are judged in one round and
    // may use one another.
    const AutoCloseOperation operation;
    while (!gDeferred.empty()) {
        LinkObj& object = *gDeferred.back();
        gDeferred.pop_back();
        object.ClearFlags(kLinkObjClosePending);
        TryClose(object);
    }
}

}  // namespace

AutoCloseOperation::AutoCloseOperation() : m_isOutermost(!gScopes++) {}
// The count falls only after Execute, so a TryClose made meanwhile still joins.
AutoCloseOperation::~AutoCloseOperation() {
    Execute();
    gScopes--;
}
MgErr AutoCloseOperation::Execute() {
    return m_isOutermost ? RunPending() : kErrNone;
}
bool IsCloseStateBusy() {
    return gScopes;
}

bool TryClose(LinkObj& object) {
    return Close({{ItemOf(object), false}}, gScopes);
}
bool TryClose(VirtualInstrument& vi) {
    return Close({{{vi.GetMasterVI()}, false}}, gScopes);
}
bool MarkAndClose(VirtualInstrument& vi) {
    ClosePanelsOf(vi);
    return TryClose(vi);
}
// Joins only while items are being freed; within any other operation it runs at once. With no VI
// left to close, the others are ignored and the result is true. Forced requests come first, so
// that Close reports on them alone.
bool CloseAnyway(const std::vector<VirtualInstrument*>& vis, const std::vector<LinkObj*>& others) {
    std::vector<Request> requests;
    for (VirtualInstrument* const vi : vis)  // clones go with their masters
        if (!vi->IsClone() && !(vi->flags6 & vi6LeavesMemory)) requests.push_back({{vi}, true});
    for (LinkObj* const other : requests.empty() ? std::vector<LinkObj*>() : others)
        if (!other->GetVI()) requests.push_back({ItemOf(*other), false});
    return requests.empty() || Close(requests, gIsFreeing);
}

void CloseWhatItUses(const VirtualInstrument& vi) {
    TryMgErr([&] {  // without memory the items stay loaded
        ForEachNeighbour({const_cast<VirtualInstrument*>(&vi)}, false, [&](const Item& used) {
            if (used.vi != &vi) gPending.push_back({used, false});
        });
    });
}

// The flag is set last, so a failure leaves neither flag nor entry. Several items post several
// events; the first empties the list and the rest find nothing.
MgErr RequestDeferredClose(LinkObj& object) {
    if (object.GetFlags() & kLinkObjClosePending) return kErrNone;
    if (const MgErr err = TryMgErr([&] { gDeferred.push_back(&object); })) return err;
    if (const MgErr err = PostUserProcEvent(CloseDeferred, 0, 0, 0, 0, true)) {
        gDeferred.pop_back();
        return err;
    }
    object.SetFlags(kLinkObjClosePending);
    return kErrNone;
}
bool IsDeferredClosePending() {
    return !gDeferred.empty();
}

void ForgetClose(const LinkObj& object) {
    if (object.GetFlags() & kLinkObjClosePending) std::erase(gDeferred, &object);
    Round::Forget({nullptr, const_cast<LinkObj*>(&object)});
}
void ForgetClose(const VirtualInstrument& vi) {
    Round::Forget({const_cast<VirtualInstrument*>(&vi)});
}
