// A VI that stops when it is called, with code that asks before each run and after it.
#pragma once
#include "execsys/LoadedVI.h"
#include "execsys/SuspendedCalls.h"

constexpr int64_t kReturnsToCaller = 6;

inline int64_t RunAndSuspend(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kEntry = 3;
    const auto ask = [element](RunStage stage) {
        element->stage = stage;
        element->resumeState = 2;
        return int64_t{2};
    };
    if (state == kReturnsToCaller) return ask(kPanelFollowsCall);
    if (state == kEndOfDiagram && program->suspendsCall) return ask(kCallShowsPanel);
    const int64_t next = LoadedVI::Run(program, element, state);
    return state == kEntry && program->viOptions[2] ? ask(kCallOptions) : next;
}

// Before its Init. results: the numbers of its terminals that are no inputs.
inline void MakeSuspending(LoadedVI& vi, std::vector<int32_t> results) {
    auto* const info = reinterpret_cast<uint32_t*>(vi.space->Value(DSTM::kSecondTable | 1));
    info[49] = kReturnsToCaller;
    info[50] = kDiagram;
    vi.code->runProcs[0] = RunAndSuspend;
    SetSuspendOnCall(vi.vi, true);
    auto* const controls = reinterpret_cast<FPDCOInfo*>(vi.space->Value(DSTM::kSecondTable | 3));
    for (const int32_t result : results) controls[result].subtype = 1;
}
