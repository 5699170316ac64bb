/*
 * Times pairs of begin and end marks of the code profiler against two readings of the monotonic
 * clock for each pair.
 */
#include "execsys/CodeProfile.h"

#include <ctime>

#include "Bench.h"
#include "ExecServices.h"
#include "execsys/CodeProcs.h"
#include "execsys/LoadedVI.h"

BENCH(ProfileMarks, "a million marks at the begin and the end of a node") {
    constexpr int32_t kMarks = 1000000;
    const ExecServices services;
    LoadedVI program([](DSHeader*, QE*, int64_t) { return kEndOfDiagram; });
    uint32_t item;
    // The marks need a block in the program's data space. Its item number goes into the code info
    // below, and all of this is done before Init.
    MustBe(!program.space->AddValue(MakeAlignedBlockTD(64, 8), 0, &item));
    uint32_t* const info = GetDSCodeInfo(program.Get());
    info[46] = 2;
    info[47] = item;
    program.Init();
    bench.Ours([&] {
        for (int32_t i = 0; i < kMarks; i++) {
            GeneratedCodeProfiler::BeginCallback(program.Get(), 1, 4);
            GeneratedCodeProfiler::EndCallback(program.Get(), 1, 4);
        }
    });
    bench.Against("two calls of clock_gettime", [] {
        timespec now;
        // Two readings for each pair of marks.
        for (int32_t i = 0; i < 2 * kMarks; i++) {
            clock_gettime(CLOCK_MONOTONIC, &now);
            Keep(now);
        }
    });
}
