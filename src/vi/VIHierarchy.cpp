/*
 * Walks the graph of calls, and of links between items, with explicit lists of open nodes instead
 * of recursion, so deep hierarchies don't use up the stack. Two kinds of bookkeeping stop the
 * walks at nodes they have met: numbers from TakeWalkMarks, written into the VIs, and in
 * MarkTreeMembers a set of its own. The walks over VIs share the one walkMark of each VI, so a
 * second such walk must not start inside a running one.
 */
#include "vi/VIHierarchy.h"

#include <unordered_set>
#include <vector>

#include "execsys/DataSpace.h"
#include "linker/InstanceVIs.h"
#include "linker/LinkRef.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

// The flag also serves as the mark for visited VIs, which ends the walk in recursions. The
// starting VI is expanded even if it has the flag already.
void FlagCalleeHierarchy(VirtualInstrument& vi) {
    vi.flags2 |= vi2InFlaggedHierarchy;
    std::vector<VirtualInstrument*> open{&vi};
    while (!open.empty()) {
        const VirtualInstrument& caller = *open.back();
        open.pop_back();
        for (VirtualInstrument* const callee : caller.Settings().callees.All()) {
            // Such clones are neither flagged nor followed, so what only they call isn't reached
            // either.
            const bool isApart = callee->IsClone() && callee->GetMasterVI()->flags2 & vi2PartOfApplication;
            if (isApart || callee->flags2 & vi2InFlaggedHierarchy) continue;
            callee->flags2 |= vi2InFlaggedHierarchy;
            open.push_back(callee);
        }
    }
}

namespace {

// A search along the calls in one direction.
struct Frontier {
    const bool upward;
    const uint64_t mark;
    // Both the result and the queue: entries before next have been expanded, the others still
    // wait.
    std::vector<VirtualInstrument*> found;
    size_t next = 0;

    bool IsDone() const { return next == found.size(); }
    // Looks at the callers or callees of the next VI found. True when one of them has the other search's mark.
    bool Step(uint64_t other) {
        const VISettingsRecord& settings = found[next++]->Settings();
        for (VirtualInstrument* const vi : (upward ? settings.callers : settings.callees).All()) {
            if (vi->walkMark == other) return true;
            if (vi->walkMark == mark) continue;
            vi->walkMark = mark;
            found.push_back(vi);
        }
        return false;
    }
};

}  // namespace

// Searches from both ends, and ends with the smaller side: a new caller mostly has no callers itself.
bool CallsLeadTo(VirtualInstrument& from, VirtualInstrument& to) {
    if (from.Settings().callees.All().empty() || to.Settings().callers.All().empty()) return false;
    const uint64_t marks = TakeWalkMarks(2);
    Frontier down{false, marks, {&from}}, up{true, marks + 1, {&to}};
    from.walkMark = down.mark;
    to.walkMark = up.mark;  // if both are the same VI, the way down has to come back to it
    // The sides take turns, one VI each. When one side has run dry without meeting the other's
    // mark, no path exists, however much is left on the other side. Example: A calls B and B calls
    // A, with A at both ends. The way down marks B, then the way up finds B among A's callers with
    // the down mark, and the answer is true.
    while (!down.IsDone() && !up.IsDone())
        if (down.Step(up.mark) || up.Step(down.mark)) return true;
    return false;
}

// Visits the VIs that a VI uses, or with upward those that use it.
template <class Visit>
static void ForEachNext(const VirtualInstrument& vi, uint32_t options, bool upward, Visit visit) {
    // May visit the same VI more than once, by a call and by a reference; the visitor has to sort
    // that out by its marks.
    if (options & kFollowSubVIs)
        for (VirtualInstrument* const next : (upward ? vi.Settings().callers : vi.Settings().callees).All())
            visit(*next);
    if (!(options & kFollowStaticRefs) || !vi.linkObj) return;
    for (const LinkRef* const ref : upward ? vi.linkObj->GetReferringLinkRefs() : vi.linkObj->GetHeldLinkRefs()) {
        const LinkObj* const other = upward ? &ref->GetRefer() : ref->GetRefee();
        if (ref->GetType() == FourCC("BSVR") && other && other->GetVI()) visit(*other->GetVI());
    }
}
std::vector<VirtualInstrument*> FindRecursiveCycle(VirtualInstrument& vi, uint32_t options, const LinkObj* method) {
    const uint64_t isBelow = TakeWalkMarks(2), isInCycle = isBelow + 1;
    const auto goOn = [&](std::vector<VirtualInstrument*>* found, bool upward, uint64_t from, uint64_t to) {
        // Goes by index, because the visitor appends to the list while it is walked, which would
        // invalidate iterators.
        for (size_t i = 0; i < found->size(); i++)
            ForEachNext(*(*found)[i], options, upward, [&](VirtualInstrument& next) {
                if (upward ? next.walkMark != from : next.walkMark == to) return;
                next.walkMark = to;
                found->push_back(&next);
            });
    };
    // The VI itself isn't marked at the start: it gets the mark only if the way down comes back to
    // it, which is the test for recursion. Example: A calls B and C, and B calls A. The way down
    // marks B, C and A; the way up from A then adds B, but not C, since C doesn't call A.
    std::vector<VirtualInstrument*> below{&vi}, ends{&vi}, cycle;
    goOn(&below, false, 0, isBelow);
    if (method) {
        ends.clear();
        for (const LinkRef* const ref : method->GetHeldLinkRefs())
            if (ref->GetRefee() && ref->GetRefee()->GetVI()) ends.push_back(ref->GetRefee()->GetVI());
    }
    // The mark changes at once, so a VI that is listed twice among the ends is added once.
    for (VirtualInstrument* const end : ends)
        if (end->walkMark == isBelow) {
            end->walkMark = isInCycle;
            cycle.push_back(end);
        }
    if (method && vi.walkMark != isInCycle) vi.walkMark = isBelow;  // the VI leads to the method, whoever calls the VI
    goOn(&cycle, true, isBelow, isInCycle);
    return cycle;
}

// Lists the items that an item refers to, or with upward those that refer to it. The references of its panel count as
// its own.
static std::vector<LinkObj*> Neighbours(LinkObj& object, bool upward) {
    // The list can have duplicates; MarkTreeMembers drops them with its set.
    std::vector<LinkObj*> found;
    const auto add = [&](const LinkObj& part) {
        for (const LinkRef* const ref : upward ? part.GetReferringLinkRefs() : part.GetHeldLinkRefs())
            if (LinkObj* const other = upward ? &ref->GetRefer() : ref->GetRefee())
                if (LinkObj* const whole = other->GetRealLinkObj()) found.push_back(whole);
    };
    add(object);
    for (const LinkObj* const part : object.GetParts())
        if (part->IsKindOf(kHeapLink)) add(*part);
    return found;
}

uint32_t MarkTreeMembers(VirtualInstrument& root, uint64_t setFlags, uint32_t options, bool skipUnsupported,
                         bool upward) {
    if (!root.linkObj) {
        DbgMsg(kDWarnInternal) << "MarkTreeMembers: NULL";
        return 0;
    }
    std::unordered_set<LinkObj*> seen{root.linkObj};
    std::vector<LinkObj*> open{root.linkObj}, members;
    while (!open.empty()) {
        LinkObj* const object = open.back();
        open.pop_back();
        const VirtualInstrument* const vi = object->GetVI();
        // Such a VI gets no flags, and what is reached only through it is left out too. This also
        // holds for the root, and the answer is then 0.
        if (vi && skipUnsupported && vi->GetKind() == kUnsupportedVI) continue;
        if (!vi || (!vi->IsClone() && !IsInstanceVIIdentity(vi->Identity()))) members.push_back(object);
        for (LinkObj* const other : Neighbours(*object, upward)) {
            const bool isElsewhere = other->GetIdentity().GetContext() != object->GetIdentity().GetContext();
            // Each step compares neighbours, but as the walk starts at the root, the option keeps
            // all of it in the root's context.
            if (other->GetType() == FourCC("UDPI") || (options & kMarkWithinContext && isElsewhere)) continue;
            if (seen.insert(other).second) open.push_back(other);
        }
    }
    // Flags are set only now, after the lists are complete, so running out of memory during the
    // walk leaves no tree half flagged.
    for (LinkObj* const member : members) member->SetFlags(setFlags);
    return static_cast<uint32_t>(members.size());
}

bool IsParallelDSOfVI(const VirtualInstrument& vi, const DataSpace* dataSpace) {
    // A null data space gives false: the loop then runs to the end of the chain.
    const DataSpace* own = vi.Execution().DataBlock();
    while (own && own != dataSpace) own = own->NextParallel();
    return own;
}
