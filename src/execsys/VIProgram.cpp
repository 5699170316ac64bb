/*
 * Gives the calls in a program clones of their callees to run in, and takes them away again. A new
 * clone's data space goes into the SubVICall that will use it, while a list owns the clone, so
 * calls and list must change together. Clones own the clones of their own calls, a tree that
 * ProgramClone::Any walks; shared clones hang on the program's header instead. Disposal points
 * calls back at the master before it frees what they led to.
 */
#include "execsys/VIProgram.h"

#include <algorithm>
#include <utility>

#include "execsys/ClonePool.h"
#include "execsys/CodeProfile.h"
#include "execsys/CodeRegistry.h"
#include "execsys/Priorities.h"
#include "execsys/SubVICalls.h"
#include "linker/DSLinkRefs.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ThThread.h"
#include "vi/Clones.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VIHierarchy.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

VIProgram::VIProgram() = default;
// DisposeClones comes first because it reads the header in space. Members go after this body, so
// without the reset the block's usages would be given back while the data space still existed.
VIProgram::~VIProgram() {
    DisposeClones();
    space.reset();
    if (block) GetCodeRegistry().ReleaseCodeBlockUsages(*block);
}

// Lists the calls that keep a clone of their own although other calls share the callee's clones.
static std::vector<int32_t> ListCloneOffsets(const DataSpace& caller) {
    std::vector<int32_t> offsets;
    if (const DSLinkObj* const links = FindDSLinkObj(caller))
        for (const LinkRef* const ref : links->GetHeldLinkRefs()) {
            if (ref->GetType() != FourCC("DSDS")) continue;
            const std::vector<int32_t>& more = static_cast<const DSToDSLinkRef*>(ref)->GetCloneOffsets();
            offsets.insert(offsets.end(), more.begin(), more.end());
        }
    return offsets;
}

MgErr ProgramClone::MakeForCalls(DSHeader* caller, std::vector<std::unique_ptr<ProgramClone>>* clones,
                                 bool withTheirs) {
    return TryMgErr([&]() -> MgErr {
        // Looked up on the master even when the caller is a clone: the offsets count bytes from a
        // header to a SubVICall, and both have the same layout.
        const std::vector<int32_t> kept = ListCloneOffsets(*caller->dataSpace->Master());
        const auto isKept = [&](const SubVICall& call) {
            const auto offset = reinterpret_cast<const uint8_t*>(&call) - reinterpret_cast<const uint8_t*>(caller);
            return std::find(kept.begin(), kept.end(), static_cast<int32_t>(offset)) != kept.end();
        };
        for (SubVICall& call : SubVICallsOf(caller)) {
            if (!call.dataSpace || call.dataSpace->IsClone()) continue;
            VirtualInstrument& callee = *call.dataSpace->Header()->vi;
            if (callee.flags6 & vi6IsBeingLoaded) continue;  // CreateClonesForCallers does it at the end of the load
            if (!callee.IsReentrant()) continue;
            // A time-critical program doesn't wait for others, unless that takes a clone for each way through many
            // levels of calls.
            constexpr uint32_t kMostInTime = 100;
            const bool isShared = bool(callee.flags & viUsesClonePool);
            const bool isInTime = caller->basePriority == kThTimeCritical &&
                                  ProgramClone::CountLike(call.dataSpace, kMostInTime) <= kMostInTime;
            if (isShared && !isInTime && !isKept(call)) continue;
            // A program that calls itself would need as many clones as there are, and each clone one more.
            if ((isShared || withTheirs) && CallsLeadTo(callee, callee)) continue;
            MgErr err = kErrNone;
            clones->push_back(Make(&err, call.dataSpace, SiteOfCall(*caller->vi, call.callSite)));
            if (err) {
                clones->pop_back();
                // A shared callee can do without this clone: the call keeps the data space it had,
                // and the loop goes on. For other callees, and for calls listed in kept, the error
                // is returned.
                if (isShared && !isKept(call)) continue;
                return err;
            }
            call.dataSpace = clones->back()->Space();
        }
        SetPriority(caller, caller->priority);
        // The list may hold clones from earlier calls, too. They are walked again, but their calls
        // that lead to clones already are skipped, so only gaps are filled.
        return withTheirs ? MakeForCallsOf(*clones) : kErrNone;
    });
}
MgErr ProgramClone::MakeForCallsOf(const std::vector<std::unique_ptr<ProgramClone>>& clones) {
    for (const auto& clone : clones)
        if (const MgErr err = MakeForCalls(clone->Space()->Header(), &clone->m_callees, true)) return err;
    return kErrNone;
}

bool ProgramClone::Any(const std::vector<std::unique_ptr<ProgramClone>>& clones,
                       bool (*ask)(VirtualInstrument& clone)) {
    return std::ranges::any_of(clones, [ask](const auto& one) { return ask(*one->m_vi) || Any(one->m_callees, ask); });
}

MgErr VIProgram::CreateClones() {
    return ProgramClone::MakeForCalls(space->Header(), &m_clones, false);
}

// Climbs from the callee to its callers. open is both the queue and the list of visited VIs, so
// recursion ends. Example: A calls B, B calls C, and B and C are reentrant: open grows from C to
// C, B and then C, B, A. If B weren't reentrant, the climb would end at B.
void VIProgram::CreateClonesForCallers(const VirtualInstrument& callee) {
    const MgErr err = TryMgErr([&]() -> MgErr {
        std::vector<const VirtualInstrument*> open{&callee};
        for (size_t i = 0; i < open.size(); i++) {
            if (!open[i]->IsReentrant()) continue;
            for (const VirtualInstrument* const caller : open[i]->Settings().callers.All()) {
                VIProgram* const program = caller->IsClone() ? nullptr : caller->Program();
                const bool isReady = program && program->space && !(caller->flags6 & vi6IsBeingLoaded);
                if (!isReady || IsVIInUse(*caller) || std::find(open.begin(), open.end(), caller) != open.end())
                    continue;
                open.push_back(caller);
                DSHeader* const header = program->space->Header();
                MgErr failed = ProgramClone::MakeForCalls(header, &program->m_clones, true);
                if (!failed && header->clonePool) failed = header->clonePool->CloneCallees();
                if (failed) return failed;
            }
        }
        return kErrNone;
    });
    if (err) DbgMsg(kDWarn) << "calls of " << callee.Identity() << " take turns: " << err;
}

void VIProgram::DisposeClones() {
    for (const auto& clone : m_clones)  // calls go to the master again
        for (SubVICall& call : SubVICallsOf(space->Header()))
            if (call.dataSpace == clone->Space()) call.dataSpace = clone->Space()->Master();
    m_clones.clear();
    // The header's pointer must become null, since DisposeVIDataSpace deletes the pool it finds
    // there, too.
    if (space) delete std::exchange(space->Header()->clonePool, nullptr);
}

// m_clones holds clones of callees and also instances of this VI from NewClone; both are asked
// before the pool.
bool VIProgram::AnyClone(bool (*ask)(VirtualInstrument& clone)) const {
    const ClonePool* const pool = space ? space->Header()->clonePool : nullptr;
    return ProgramClone::Any(m_clones, ask) || (pool && pool->Any(ask));
}
bool VIProgram::HasRunningClone() const {  // a run reserves its clone
    return AnyClone([](VirtualInstrument& clone) { return clone.Execution().ReservedCount() > 0; });
}
void VIProgram::AbortClones() {
    static auto& all = *new std::vector<VirtualInstrument*>;  // static: AnyClone takes functions without captures
    AnyClone([](VirtualInstrument& clone) { return all.push_back(&clone), false; });
    // The list is emptied before the first abort, so a nested call would start afresh. IsValidVI
    // passes over clones that went away during an earlier abort.
    for (VirtualInstrument* const clone : std::exchange(all, {}))  // an abort serves viewers, who come and go
        if (IsValidVI(clone)) clone->Execution().Abort();
}

VirtualInstrument* VIProgram::NewClone(MgErr* err, const CloneSite& site) {
    std::unique_ptr<ProgramClone> clone = ProgramClone::Make(err, space.get(), site);
    if (!clone) return nullptr;
    // Fetched first, because the move leaves clone null. If push_back fails, nothing has been
    // moved, and clone disposes of the instance on return.
    VirtualInstrument* const vi = clone->Space()->Header()->vi;
    *err = TryMgErr([&] { m_clones.push_back(std::move(clone)); });
    return *err ? nullptr : vi;
}
// Unlike DisposeClones, this points no call back at the master, so it fits clones from NewClone,
// which no call leads to.
void VIProgram::DisposeClone(const VirtualInstrument& clone) {
    std::erase_if(m_clones, [&clone](const auto& one) { return one->Space()->Header()->vi == &clone; });
}
