// Leads references to a VI that takes the place of another. Each reference stands in the list of its VI.
#include <algorithm>

#include "execsys/DataSpace.h"
#include "execsys/Reservations.h"
#include "mgcore/DebugStream.h"
#include "server/ReferencesPriv.h"
#include "vi/VIDisposal.h"

// The two VIs must differ: with one list for both, std::erase would also take out the entry just
// added. Adding comes before erasing, so that a failed growth leaves the reference in its old
// list.
static void MoveToList(VIRef& ref, const VirtualInstrument* from, const VirtualInstrument* to) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    RefsOfVI &old = its.vis[from], &known = its.vis[to];
    MakeRoomForOne(known.refs);
    known.refs.push_back(&ref);
    std::erase(old.refs, &ref);
    if (old.own == &ref) {
        old.own = nullptr;
        // A VI that already has an own reference keeps it.
        if (!known.own) known.own = &ref;
    }
    // Comes last, since the entry behind old may be gone afterwards.
    its.ForgetVIIfUnusedLocked(from);
}

// Reads the reservation before GiveUp and sets it again once the reference leads to vi. An error
// of GiveUp leaves the reference where it was; an error of the last step comes when it has already
// moved.
MgErr VIRefs::Follow(VIRef& ref, VirtualInstrument& vi) {
    const VIRef::Reservation reservation = ref.GetReservation();
    if (const MgErr err = GiveUp(ref)) return err;
    VirtualInstrument* const old = ref.VI();
    if (old != &vi) {
        MoveToList(ref, old, &vi);
        __atomic_store_n(&ref.m_vi, &vi, __ATOMIC_RELEASE);
        if (!(ref.Options() & kOpenAllowsPurge)) {
            SetPurgeability(vi, false);
            SetPurgeability(*old, true);
        }
    }
    // These flags go even if the VI stays the same, as with UpdateVIRefList.
    ref.ClearFlags(VIRef::kLoadedPanel | VIRef::kHoldsFlags6);
    return ref.SetReservation(reservation);
}

void UpdateVIRef(uint32_t refnum, VirtualInstrument* vi) {
    if (!refnum || !vi) {
        DbgMsg(kDWarn) << "UpdateVIRef provided bad arguments.";
        return;
    }
    const Held<VIRef> ref = ResolveVIRef(refnum);
    if (!ref)
        DbgMsg(kDWarn) << "UpdateVIRef unable to resolve provided VIReference.";
    else if (ref->GetFlags() & VIRef::kIsStrict)
        DbgMsg(kDWarn) << "UpdateVIRefList : Trying to revert ref that is strict";
    else if (const MgErr err = VIRefs::Follow(*ref, *vi))
        DbgMsg(kDWarn) << "UpdateVIRef : " << DbgFmtHex("0x%08x", refnum) << " can't be called now, error " << err;
}

static void UpdateAll(const VirtualInstrument& of, VirtualInstrument& to) {
    std::vector<uint32_t> refnums;
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        const auto found = its.vis.find(&of);
        if (found == its.vis.end()) return;
        // Follow may change this list and take the lock itself, so only the numbers are copied
        // here. A reference that no longer resolves afterwards is skipped with a message.
        for (const VIRef* const ref : found->second.refs) refnums.push_back(ref->refnum);
    }
    for (const uint32_t refnum : refnums) UpdateVIRef(refnum, &to);
}
void UpdateVIRefList(VirtualInstrument& vi) {
    UpdateAll(vi, vi);
}
void MergeVIRefs(VirtualInstrument& to, const VirtualInstrument& from) {
    UpdateAll(from, to);
}

// Returns how many references had old as their target. If three had it and two of them had also
// reserved it, the answer is 3 and two reservations move.
int32_t VIRefRetargetDataSpace(const VirtualInstrument& vi, DataSpace* old) {
    DataSpace* const own = vi.Execution().DataBlock();
    if (!own || own == old) return 0;
    int32_t count = 0, reservations = 0;
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        const auto found = its.vis.find(&vi);
        if (found == its.vis.end()) return 0;
        for (const VIRef* const ref : found->second.refs) {
            CallSetup* const calls = VIRefs::SetupLocked(*ref);
            if (!calls || calls->target != old) continue;
            calls->target = own;
            count++;
            if (calls->reserved != old) continue;
            calls->reserved = own;
            reservations++;
        }
    }
    for (; reservations; reservations--) {
        // The new data space is reserved before the old one is let go, once for each reservation
        // counted under the lock.
        ReserveUnreserveDS(own, true);
        ReserveUnreserveDS(old, false);
    }
    return count;
}
