#include "Bench.h"
#include "execsys/ExecServices.h"
#include "execsys/NodesOfPrograms.h"
#include "execsys/ProxyCaller.h"
#include "windows/MainLoop.h"

namespace {

constexpr int64_t kSteps = 1000000;
int64_t gStep;

// Runs a million steps, and returns to the scheduler after each.
int64_t Steps(DSHeader*, QE*, int64_t) {
    return gStep++ < kSteps ? kDiagram : kEndOfDiagram;
}
int64_t StepsWithPoints(DSHeader* program, QE* element, int64_t) {
    if (gStep++ >= kSteps) return kEndOfDiagram;
    // Compiled code only asks if the node's record says that somebody is interested.
    return program->hasHiliteTable ? AskAtNode(program, element, 1, kDiagram, kProbePoint, 1, 1) : kDiagram;
}

}  // namespace

BENCH(ProbePoints, "a million steps with a probe point that has no probe") {
    const ExecServices services;
    GetMainLoopService()->Acquire();
    {
        LoadedVI with(StepsWithPoints), without(Steps);
        MakeDebuggable(with, 4);
        with.Init();
        without.Init();
        MgErr err = 0;
        const auto first = ProxyCaller::Make(&err, &with.vi), second = ProxyCaller::Make(&err, &without.vi);
        bench.Ours([&] {
            gStep = 0;
            MustBe(!first->Call());
        });
        bench.Against("the same steps without the point", [&] {
            gStep = 0;
            MustBe(!second->Call());
        });
    }
    GetMainLoopService()->Release();
}
