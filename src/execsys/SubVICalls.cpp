/*
 * Finds the table of calls that a program's code description points to, and fills the table of a
 * clone from that of its master.
 */
#include "execsys/SubVICalls.h"

#include <algorithm>

#include "execsys/CodeProcs.h"
#include "mgcore/DebugStream.h"
#include "typedesc/DSTM.h"

SubVICalls SubVICallsOf(const DSHeader* program) {
    constexpr uint32_t kCalls = 34, kItem = 36;  // words of the compiler's description of the code
    const uint32_t* const info = program->typeMap ? GetDSCodeInfo(program) : nullptr;
    if (!info || !info[kCalls] || info[kItem] & DSTM::kSecondTable) return {};
    // The size is computed in 64 bits, so a large count can't wrap.
    const uint32_t offset =
        DSItemOffset(program, info[kItem], info[kCalls] * uint64_t{sizeof(SubVICall)}, alignof(SubVICall));
    if (!offset) return {};
    auto* const first = reinterpret_cast<SubVICall*>(reinterpret_cast<uintptr_t>(program) + offset);
    return {first, first + info[kCalls]};
}

void CopySubVICalls(DSHeader* clone, const DSHeader* master) {
    const SubVICalls from = SubVICallsOf(master), to = SubVICallsOf(clone);
    if (to.last - to.first != from.last - from.first) DbgMsg(kDWarn) << "inconsistent subVIPatchs";
    const SubVICall* source = from.first;
    // Walks the clone's table, so a longer master is cut off, and calls that the master lacks get
    // call site 0. Links that the clone had are cleared.
    for (SubVICall& call : to) call = {nullptr, source < from.last ? source++->callSite : 0, 0};
}
