// Programs with nodes at which a debugger can stop them, and probes see their values.
#pragma once
#include "execsys/CodeProcs.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"

// Asks at each of its nodes, as compiled code does, and goes on in the state behind it.
inline int64_t AskAtNode(DSHeader* program, QE* element, int32_t node, int32_t next, RunStage stage = kNodeCheck,
                         int32_t firstSlot = 0, uint32_t slots = 0) {
    auto* const record = reinterpret_cast<ProbeRecord*>(reinterpret_cast<uint8_t*>(program) +
                                                        program->typeMap->Offset(program->typeMap->Count() - 1));
    *record = {0, next, kEndOfDiagram, firstSlot, slots, node, 0};
    element->savedState = reinterpret_cast<intptr_t>(record);
    element->stage = stage;
    element->resumeState = 2;
    return 2;
}
// Three nodes, which count in gDone.
inline int64_t CountNodes(DSHeader* program, QE* element, int64_t state) {
    if (state == kDiagram) return AskAtNode(program, element, 1, 21);
    gDone++;
    return state == 23 ? kEndOfDiagram : AskAtNode(program, element, int32_t(state) - 19, int32_t(state) + 1);
}
inline int64_t RunWithNodes(DSHeader* program, QE* element, int64_t state) {
    return state == 2 && element->stage >= kProbePoint ? NormalVIRunProc(program, element)
                                                       : LoadedVI::Run(program, element, state);
}
// Before its Init. nodes: one more than there are.
inline void MakeDebuggable(LoadedVI& program, uint32_t nodes) {
    enum { kNodes = 0, kRecords = 30, kRecordsItem = 31 };
    uint32_t cell = 0, record = 0;
    MustBe(!program.space->AddValue(MakeAlignedBlockTD(16, 8), 0, &cell));
    MustBe(!program.space->AddValue(MakeAlignedBlockTD(sizeof(ProbeRecord) + 4, 8), 0, &record));
    uint32_t* const info = GetDSCodeInfo(program.Get());
    info[kNodes] = info[kRecords] = nodes;
    info[kRecordsItem] = cell;
    program.code->runProcs[0] = RunWithNodes;
}
