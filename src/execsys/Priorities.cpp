/*
 * Carries a program's priority down through the clones it calls, level by level, and updates the
 * run queue index wherever a priority changes.
 */
#include "execsys/Priorities.h"

#include <algorithm>

#include "execsys/DataSpace.h"
#include "execsys/ExecSystem.h"
#include "execsys/SubVICalls.h"

void SetPriority(DSHeader* program, uint8_t priority) {
    if (program->priority != priority) {
        program->priority = priority;
        program->dsExecSystemIndex = RunQIndexFor(priority, program->execSystem);
    }
    for (const SubVICall& call : SubVICallsOf(program)) {
        if (!call.dataSpace || !call.dataSpace->IsClone()) continue;
        DSHeader* const clone = call.dataSpace->Header();
        const uint8_t own = clone->basePriority, higher = std::max(own, priority);
        // Starts from basePriority, so a clone sinks again when its caller does. Own 1 under a
        // caller's 3 gives 3, unless that reaches kSubroutinePriority: then 1 stays.
        const uint8_t wanted = higher < kSubroutinePriority ? higher : own;
        if (clone->priority == wanted) continue;  // the clones that it calls have the right priority, too
        SetPriority(clone, wanted);
        if (clone->IsReserved()) StartThreadsFor(wanted, clone->execSystem);  // the clone may run just now
    }
}
