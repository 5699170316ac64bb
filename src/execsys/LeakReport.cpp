/*
 * Writes what programs left open to a text file, and raises a trace event for each item whose
 * opener still exists. LeakKind objects link themselves into a list as they are constructed, and a
 * report finds number and name there by the address of the clean-up procedure.
 * EnableRefLeakReporting opens or closes the file and starts the sum anew; ReportCleanupLeaks adds
 * to both under the same mutex.
 */
#include "execsys/LeakReport.h"

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>

#include "execsys/DataSpace.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Files.h"
#include "qxrt/ProgramTools.h"
#include "tracing/TracingEnvoy.h"
#include "vi/VI.h"
#include "vi/VISet.h"

namespace {

std::mutex gMutex;  // guards the file and the sum
FILE* gReport;
size_t gLeaks;
// Lets ReportsLeaks answer without the mutex.
std::atomic<bool> gIsOn{false};

void PrintVI(const char* format, const VirtualInstrument* vi) {
    std::string path;
    // A path that can't be had stays empty and doesn't stop the report.
    if (vi) TryMgErr([&] { path = PathRef(vi->GetMasterVI()->Identity().GetPath()).ToString(); });
    std::fprintf(gReport, format, vi ? GetVIDisplayName(vi).c_str() : "?", path.c_str());
}

}  // namespace

// Null before any constructor runs, so kinds in other files may link themselves in any order.
const LeakKind* LeakKind::gFirst;
LeakKind::LeakKind(const void* closes, int32_t itsNumber, const char* itsName)
    : number(itsNumber), name(itsName), m_procedure(closes), m_next(gFirst) {
    gFirst = this;
}
const LeakKind* LeakKind::Find(const void* procedure) {
    const LeakKind* kind = gFirst;
    while (kind && kind->m_procedure != procedure) kind = kind->m_next;
    return kind;
}

bool ReportsLeaks() {
    return gIsOn.load(std::memory_order_relaxed);
}

static void TraceLeak(const LeftOpen& leak) {
    // The VI may be gone, so its pointer is used only after IsValidVI; without a data space no
    // event is raised.
    const DataSpace* const opener = IsValidVI(leak.vi) ? leak.vi->Execution().DataBlock() : nullptr;
    const LeakKind* const kind = LeakKind::Find(leak.procedure);
    if (opener)
        RaiseTraceEvent(KWT::Trace_CleanupProcLeak, &QXTracer::TraceCleanupProcLeak, opener->Header(),
                        static_cast<uint32_t>(kind ? kind->number : 0),
                        static_cast<uint32_t>(reinterpret_cast<uintptr_t>(leak.argument)));
}

void ReportCleanupLeaks(const VirtualInstrument& top, std::span<const LeftOpen> leaks, size_t registered) {
    // Events are raised also when no file is open, and before the mutex is taken.
    for (const LeftOpen& leak : leaks) TraceLeak(leak);
    const std::lock_guard hold(gMutex);
    if (!gReport || leaks.empty()) return;
    std::fputs("*** ReportCleanupLeaks:Normal CallCleanupProcs\n", gReport);
    PrintVI("*** Top VI = \"%s\"; path = \"%s\"\n", &top);
    for (const LeftOpen& leak : leaks) {
        PrintVI("  - Leaking VI = \"%s\"; path = \"%s\"\n", IsValidVI(leak.vi) ? leak.vi : nullptr);
        const LeakKind* const kind = LeakKind::Find(leak.procedure);
        std::fprintf(gReport, "    CleanupProc = %d; Arg=0x%08zx; (%s)\n", kind ? kind->number : 0,
                     reinterpret_cast<size_t>(leak.argument), kind ? kind->name : "Unknown Type");
    }
    gLeaks += leaks.size();
    std::fprintf(gReport, "*** nLeaksThisCall = %zu, nLeaksTotal = %zu, cleanupTbl size = %zu\n\n", leaks.size(),
                 gLeaks, registered);
    std::fflush(gReport);
}

int32_t EnableRefLeakReporting(int32_t enable) {
    const std::lock_guard hold(gMutex);
    if (gReport) std::fclose(gReport);
    gLeaks = 0;
    gReport = nullptr;
    // Opening anew empties an existing file. A failed fopen throws nothing, so gReport and not err
    // tells whether it worked.
    const MgErr err = !enable ? kErrNone : TryMgErr([] {
        const char* const engine = GetProgramFile();
        const AutoPath program{PathRef(PathRef::kAbsolute)};
        const MgErr missing = *engine ? kErrNone : FAppExePath(program);
        if (missing) ThrowMgErr(missing, "the application's folder");
        // The report goes into the folder of the program file, or of the application where that
        // name is empty.
        const PathRef path = *engine ? PathRef(engine, PathRefFormatDisplay()) : PathRef(program);
        gReport = std::fopen(path.Parent().Append("referenceLeaks.txt").ToString().c_str(), "w");
    });
    if (enable && !gReport) DbgMsg(kDWarn) << "referenceLeaks.txt cannot be written: " << err;
    gIsOn = gReport != nullptr;
    return gReport != nullptr;
}
