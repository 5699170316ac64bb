// Runs of whole programs, from their start to their end. What a run needs besides its compiled code is done here, step
// by step: the code comes back with its element's stage and is told how to go on.
#pragma once
#include <memory>

#include "execsys/CodeProcs.h"

struct FreeCProcs {
    void operator()(CProcs* code) const;
};
using CProcsPtr = std::unique_ptr<CProcs, FreeCProcs>;
// What the code of every VI can do, with room for so many run procedures. The first one only tells that there is no
// compiled code. Null when memory runs out.
CProcsPtr VINormalInitCProcsHelper(int32_t runProcs);

// Compiled code calls it at state 2 of its first procedure. The state at which the element goes on: 1 runs the program;
// 0: nowhere.
int64_t NormalVIRunProc(DSHeader* program, QE* element);

// Starts a VI that has been made ready to run. 1000: it cannot run, or runs already. The UI thread learns of its end:
// it closes what the program left open, and the VI is idle.
constexpr MgErr kErrCannotRun = 1000;
MgErr RunVI(DSHeader* program);
