// Each VI has a place: a number, with room to the next one. By the numbers a VI finds its place, and the VIs that have
// to move behind it, without a walk along the list. Where no room is left, a few neighbours get new numbers.
#include "vi/VISet.h"

#include <algorithm>
#include <map>
#include <unordered_set>

#include "context/ContextService.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Loading.h"
#include "tdcore/QualifiedName.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

// Numbering starts in the middle, so the list can grow at both ends. Place 0 stands for a VI that
// is in no list.
constexpr uint64_t kRoom = uint64_t{1} << 32, kMiddle = uint64_t{1} << 63;

std::unordered_set<const VirtualInstrument*>& ValidVIs() {
    static Lasting<std::unordered_set<const VirtualInstrument*>> vis;
    return *vis;
}
// Start of a chain through m_outer, by which TestSetRemove reaches the iterators that are under
// way.
TestSetIterator* gIterators;  // the newest iterator

void Renumber(const QXContext& context) {
    uint64_t place = kMiddle;
    for (VirtualInstrument* vi = context.firstVI; vi; vi = vi->inSet.next, place += kRoom) vi->inSet.place = place;
}

// Makes room behind a VI that isn't the last. The VIs that follow are spread over the room up to the first one that is
// far enough away. "Far" grows with the square of their number, so that there will be room for a long time.
void MakeRoom(const QXContext& context, const VirtualInstrument& after) {
    // Example: the VI has place 100, and those behind it 101, 102 and 200. The first two are too
    // near (1 <= 1, 2 <= 4), the third is far enough (100 > 9). The room is 100 / 3 = 33, so they
    // get 133 and 166, and 200 stays.
    const uint64_t low = after.inSet.place;
    uint64_t count = 1;
    const VirtualInstrument* end = after.inSet.next;
    for (; end && end->inSet.place - low <= count * count; end = end->inSet.next) count++;
    if (!end && low > UINT64_MAX - count * kRoom) return Renumber(context);
    // Link calls this when the next VI is less than 2 away, so count is at least 2 here. As the
    // distance to the end is more than count * count, the new room is at least 2 and a number fits
    // in between.
    const uint64_t room = end ? (end->inSet.place - low) / count : kRoom;
    uint64_t place = low;
    for (VirtualInstrument* vi = after.inSet.next; vi != end; vi = vi->inSet.next) vi->inSet.place = place += room;
}

void Link(QXContext& context, VirtualInstrument& vi, VirtualInstrument* after) {
    VirtualInstrument* const before = after ? after->inSet.next : context.firstVI;
    if (after && before && before->inSet.place - after->inSet.place < 2) MakeRoom(context, *after);
    // The VI is linked before it has a number, so that a Renumber below includes it.
    vi.inSet.prev = after;
    vi.inSet.next = before;
    (after ? after->inSet.next : context.firstVI) = &vi;
    (before ? before->inSet.prev : context.lastVI) = &vi;
    // Behind the last VI the place becomes its place + kRoom, before the first one its place -
    // kRoom, and in an empty list kMiddle. Between two VIs it is halfway.
    const uint64_t low = after ? after->inSet.place : before ? before->inSet.place - 2 * kRoom : kMiddle - kRoom;
    const uint64_t high = before ? before->inSet.place : low + 2 * kRoom;
    vi.inSet.place = low + (high - low) / 2;
    // At either end of the number range the unsigned sums wrap round, which shows as high <= low.
    if (high <= low) Renumber(context);  // the numbers have come to their end
}

void Unlink(QXContext& context, VirtualInstrument& vi) {
    (vi.inSet.prev ? vi.inSet.prev->inSet.next : context.firstVI) = vi.inSet.next;
    (vi.inSet.next ? vi.inSet.next->inSet.prev : context.lastVI) = vi.inSet.prev;
    vi.inSet = {};
}

bool IsBeside(const VirtualInstrument& vi, const VirtualInstrument& other) {  // both are in the same context's list
    // Only the other VI must have a place, since Insert asks this for a VI that isn't linked yet.
    return other.inSet.place && ContextOfVI(&other) == ContextOfVI(&vi);
}

using VIsByPlace = std::map<uint64_t, VirtualInstrument*>;

// Finds the direct and indirect callers of the VI that stand before a place.
void CollectCallers(const VirtualInstrument& vi, uint64_t before, VIsByPlace* found) {
    const auto collect = [&](VirtualInstrument* caller) {
        // A caller that is already in the map isn't followed again, which ends the search in
        // recursions. One at or behind the limit needn't move, and the search doesn't go on
        // through it.
        return caller->inSet.place < before && IsBeside(vi, *caller) &&
               found->try_emplace(caller->inSet.place, caller).second;
    };
    std::vector<const VirtualInstrument*> open{&vi};
    while (!open.empty()) {
        const VirtualInstrument& callee = *open.back();
        open.pop_back();
        for (VirtualInstrument* const caller : callee.Settings().callers.All()) {
            if (!collect(caller)) continue;
            open.push_back(caller);
            // Clones stay behind their master.
            for (VirtualInstrument* clone = caller->HasClones() ? caller->NextClone() : nullptr; clone;
                 clone = clone->NextClone())
                collect(clone);
        }
    }
}

void Insert(QXContext& context, VirtualInstrument& vi) {
    const VirtualInstrument* const master = vi.GetMasterVI();
    if (vi.IsClone()) {
        if (master->inSet.place) return Link(context, vi, vi.GetMasterVI());
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarn);
        DbgOutVI(message << "Inserting clone VI: ", &vi) << " in testset when its real vi: ";
        DbgOutVI(message, master) << "is not already in the testset.";
    }
    // The list has callees before their callers. This VI's place is still 0, so a call to itself
    // doesn't count here.
    bool isCalled = false;
    for (const VirtualInstrument* const caller : vi.Settings().callers.All()) isCalled |= IsBeside(vi, *caller);
    // At the end of the list all its callees are before it, and no caller has to move.
    if (!isCalled) return Link(context, vi, context.lastVI);

    VirtualInstrument* last = nullptr;  // the last of the VI's callees in the list
    for (VirtualInstrument* const callee : vi.Settings().callees.All())
        if (IsBeside(vi, *callee) && (!last || callee->inSet.place > last->inSet.place)) last = callee;
    VIsByPlace callers;
    // The limit lies just behind the last callee, so that one is included if it is also a caller,
    // as in a recursion. This is the last step that allocates memory: if it throws, the list is as
    // it was.
    if (last) CollectCallers(vi, last->inSet.place + 1, &callers);
    Link(context, vi, last);
    VirtualInstrument* after = &vi;
    // Example: the list is X, Y; the new V is called by X and calls Y. V goes behind Y, then X
    // behind V: Y, V, X. Linking may change the numbers, but not the order, so the map's old
    // places still give the callers' order among themselves.
    for (const auto& [place, caller] : callers) {
        Unlink(context, *caller);
        Link(context, *caller, after);
        after = caller;
    }
}

}  // namespace

MgErr TestSetInsert(VirtualInstrument& vi, TestSetChange change) {
    QXContext* const context = QXContext::Find(ContextOfVI(&vi));
    if (!context) {
        DbgMsg(kDWarnInternal) << "VI doesn't have qxContext field set properly";
        return kErrBadArg;
    }
    if (vi.inSet.place) {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarnInternal);
        DbgOutVI(message, &vi) << " already on TestSet";
        return kErrBadArg;
    }
    if (const MgErr err = TryMgErr([&] {
            // A reordered VI has been in this set all along, so only new members are added, and
            // taken out again on failure.
            if (change == TestSetChange::kMembership) ValidVIs().insert(&vi);
            Insert(*context, vi);
        })) {
        if (change == TestSetChange::kMembership) ValidVIs().erase(&vi);
        return err;
    }
    if (change == TestSetChange::kMembership) BroadcastNotification(VINotificationEvent(kVIExecAddedToTestSet, &vi));
    return kErrNone;
}

bool TestSetRemove(VirtualInstrument& vi, TestSetChange change) {
    if (!vi.inSet.place) return false;
    // Iterators that would return this VI next are moved on while its neighbours are still known.
    // So a loop over the set may remove VIs.
    for (TestSetIterator* one = gIterators; one; one = one->m_outer)
        if (one->m_next == &vi) one->m_next = one->After(&vi);
    if (QXContext* const context = QXContext::Find(ContextOfVI(&vi))) Unlink(*context, vi);
    if (change == TestSetChange::kMembership) {
        // By the time the listeners are told, IsValidVI already answers false for this VI.
        ValidVIs().erase(&vi);
        BroadcastNotification(VINotificationEvent(kVIExecRemovedFromTestSet, &vi));
    }
    return true;
}

MgErr TestSetOrder(VirtualInstrument& caller, VirtualInstrument& callee) {
    // Nothing to do if the callee is already before its caller. Otherwise Insert finds the new
    // place from the callee's settings, so the call must be entered there before this function is
    // called.
    if (!caller.inSet.place || !IsBeside(caller, callee) || callee.inSet.place < caller.inSet.place) return kErrNone;
    TestSetRemove(callee, TestSetChange::kReorder);
    return TestSetInsert(callee, TestSetChange::kReorder);
}

bool IsValidVI(const VirtualInstrument* vi) {
    // Compares addresses without reading the VI, so the pointer may be null or point to a VI that
    // is gone. If a new VI has got the same address, the answer is for that one.
    return ValidVIs().contains(vi);
}

VirtualInstrument* FindVIByIdentity(const LinkIdentity& identity) {
    return GetLinkObjVI(LookupLinkObj(identity, kAnyVILink));
}
VirtualInstrument* FindMasterVIByIdentity(const LinkIdentity& identity) {
    VirtualInstrument* const vi = FindVIByIdentity(identity);
    return vi ? vi->GetMasterVI() : nullptr;
}
VirtualInstrument* FindVIByName(const char* name) {
    const QXContext* const context = GetMainContext();
    QualifiedName qualified;
    if (!name || !context || qualified.Insert(name, 0)) return nullptr;
    return FindVIByIdentity(LinkIdentity::Intern(qualified, context->GetNumber(), nullptr));
}

MgErr SaveRunTimeDialogVIs() {
    return kErrNotSupported;
}

// Going top down starts at the end of the list, where the callers are. Without such a context,
// Next answers null at once.
TestSetIterator::TestSetIterator(uint64_t context, bool topDown) : m_topDown(topDown), m_outer(gIterators) {
    const QXContext* const found = QXContext::Find(context);
    m_next = !found ? nullptr : topDown ? found->lastVI : found->firstVI;
    gIterators = this;
}
// Iterators have to go in the reverse order of their creation, as locals in nested scopes do, or
// the chain loses some.
TestSetIterator::~TestSetIterator() {
    gIterators = m_outer;
}
VirtualInstrument* TestSetIterator::After(const VirtualInstrument* vi) const {
    return m_topDown ? vi->inSet.prev : vi->inSet.next;
}
VirtualInstrument* TestSetIterator::Next() {
    VirtualInstrument* const vi = m_next;
    // Steps on before the VI is handed out, so the caller may remove that VI from the set.
    if (vi) m_next = After(vi);
    return vi;
}

std::string NewUntitledName(uint16_t kind, uint64_t context, const std::string& probed) {
    constexpr int32_t kUntitledNames = 301;
    // Counts on for each kind across all contexts, so a name isn't offered again when its VI is
    // closed, until the numbers start over at 1.
    static uint32_t last[kVITypes];
    if (kind >= kVITypes) {
        DbgMsg(kDWarn) << "Invalid viType passed to NewUntitledName";
        kind = 0;
    }
    if (kind == kUnsupportedVI) kind = kStandardVI;
    uint32_t& number = last[kind];
    std::string base = GetAppIndString(kUntitledNames, kind);
    if (base.empty()) base = "Untitled";
    for (;;) {
        number = number < INT32_MAX ? number + 1 : 1;
        // With the number 3 and the base "Untitled" this gives "Untitled 3", or for a probe of
        // "Sum" "[3] Sum".
        const std::string name = kind == kProbeVI
                                     ? "[" + std::to_string(number) + "] " + (probed.empty() ? base : probed)
                                     : base + " " + std::to_string(number);
        QualifiedName qualified;
        // If the name can't be qualified, it can't be looked up either, and is returned untested
        // instead of trying for ever.
        if (qualified.Insert(name, 0)) return name;
        if (!LookupLinkObj(LinkIdentity::Intern(qualified, context, nullptr), kAnyLinkKind)) return name;
    }
}

MgErr NewUntitledPath(Path path, uint16_t kind, uint64_t context) {
    return TryMgErr([&] {
        PathRef renamed(path);
        if (!renamed.IsAPath() || !renamed.Depth()) return MgErr{kErrBadArg};
        // Replaces the last item of the path; its old name only matters for probes, which show it
        // behind their number.
        renamed.Replace(-1, NewUntitledName(kind, context, renamed.ItemAt(-1)));
        return renamed.CopyToPath(&path);
    });
}

std::string MakeTempVIName(const std::string& base) {
    static uint32_t last;
    // Listed once for all tries. Names are compared without regard to the context.
    const std::vector<LinkObj*> inMemory = ListLinkObjs(kAnyLinkKind);
    for (;;) {
        // Eight hexadecimal digits, the most that 32 bits need, and the final null.
        char number[9];
        snprintf(number, sizeof(number), "%x", last++);
        const std::string name = number + ("ZZTEMPZZ" + base);
        if (std::ranges::none_of(inMemory, [&](LinkObj* one) { return one->GetIdentity().GetName() == name; }))
            return name;
    }
}
