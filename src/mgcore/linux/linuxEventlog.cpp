// Controls the kernel's tracer for the event log.
#include <sched.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <string>
#include <vector>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ThMutex.h"
#include "mgcore/linux/tracing/EventGenerator.h"
#include "mgcore/linux/tracing/RawMarker.h"
#include "mgcore/linux/tracing/TraceFiles.h"
#include "qxrt/EventLog.h"

using namespace LinuxTracing;

namespace {

enum UserEvent : uint32_t {
    kLoggingOn = 2,
    kLoggingOff = 4,
    kThreadList = 20,
    kBeforeAllocation = 518,
    kAfterAllocation = 520,
};

// The flags that ask for events of priority inheritance, and of thread switches.
constexpr uint32_t kPrioritySubsystems = 0x70000, kPriorityRealTime = 0x3001 | 0x78000FFC | 0x80000000;
constexpr uint32_t kSwitchSubsystems = 0x380000, kSwitchRealTime = 0x2;

ThMutex gEventLoggingMutex;  // guards the variables below; the two atomic ones are also read without it
bool gRunning;               // atomic
bool gEnabled;               // atomic
bool gThreadTracing;
uint32_t gSubsystemFlags, gRealTimeFlags;
int32_t gBufferSize = 262144;
// Set once ConfigureLocked has switched something on. From then on the size of the buffer stays as
// it is, and later requests are only told the size in use.
bool gBufferApplied;
// Follows the flags for priority inheritance, and decides in StartCapture whether allocations are
// logged. A change of flags during a capture therefore reaches the hook only at the next start.
bool gMemoryEvents;
// Kept apart from gMemoryEvents, which may change during a capture: StopCapture must know what
// StartCapture really installed.
bool gHookInstalled;
std::vector<int64_t>& InitialOverruns() {  // indexed by processor
    // Never deleted, so that it can still be used while the process exits.
    static auto* const counts = new std::vector<int64_t>;
    return *counts;
}

bool IsRealTime() {
    return MGApp() && MGApp()->IsRealTime();
}
bool IsRunning() {
    return IsRealTime() && __atomic_load_n(&gRunning, __ATOMIC_ACQUIRE);
}
// The condition for user events. It takes no lock, so logging threads don't wait for each other
// here.
bool IsLogging() {
    return IsRunning() && __atomic_load_n(&gEnabled, __ATOMIC_ACQUIRE);
}

MgErr LinuxRTEnableLog(const char* path, bool on) {
    if (!WriteTraceFile(path, on ? "1" : "0")) return kErrNone;
    DbgMsg(kDWarn) << "LinuxRTEnableLog: Failed to open file " << path;
    return kErrBadArg;
}

void ApplyBufferSize() {
    const char* const name = "/tracing/buffer_size_kb";
    const long cpus = sysconf(_SC_NPROCESSORS_ONLN);
    // Shares the total among the processors and rounds each share up to whole pages of 4 KB. With
    // 262144 bytes and 4 processors: 262143 / 16384 = 15, then 15 * 4 + 4 = 64 KB each. A total of
    // 1 byte still gives 4 KB.
    const uint32_t perCpuKb = static_cast<uint32_t>((gBufferSize - 1) / ((cpus > 0 ? cpus : 1) * 4096) * 4 + 4);
    if (WriteTraceFile(name, std::to_string(perCpuKb).c_str())) {
        DbgMsg(kDWarnInternal) << "Unable to open " << name;
        return;
    }
    DbgMsg(kDPrintf) << "perCPUBufferSize(kB): " << perCpuKb << "\n";
}

void SelectKernelEvents(uint32_t subsystemFlags, uint32_t realTimeFlags) {
    const char* const switches = "/tracing/events/sched/sched_switch/enable";
    const char* const priorities = "/tracing/events/sched/sched_pi_setprio/enable";
    // Both are switched off first, so that an event which the new flags no longer ask for doesn't
    // stay on from an earlier call.
    LinuxRTEnableLog(switches, false);
    LinuxRTEnableLog(priorities, false);
    LinuxRTEnableLog("/tracing/events/ftrace/enable", true);
    gMemoryEvents = subsystemFlags & kPrioritySubsystems || realTimeFlags & kPriorityRealTime;
    if (gMemoryEvents) LinuxRTEnableLog(priorities, true);
    if (subsystemFlags & kSwitchSubsystems || realTimeFlags & kSwitchRealTime) LinuxRTEnableLog(switches, true);
}

bool ReadOverrun(size_t cpu, int64_t* count) {
    std::string line;
    long value = 0;
    // Also fails for a processor that doesn't exist, which is how RecordInitialOverruns finds the
    // end of its loop.
    if (!FindTraceLine("/tracing/per_cpu/cpu" + std::to_string(cpu) + "/stats", "overrun:", &line) ||
        std::sscanf(line.c_str(), "overrun: %ld", &value) != 1)
        return false;
    *count = value;
    return true;
}

void RecordInitialOverruns() {
    std::vector<int64_t>& counts = InitialOverruns();
    counts.clear();
    // The size of the vector is the number of the processor being read, since the count is added
    // only after the body has run.
    for (int64_t count; ReadOverrun(counts.size(), &count); counts.push_back(count)) {
        // Forgets the result of an earlier capture. RecordFinalOverruns sets it anew.
        SetOverrun(static_cast<uint32_t>(counts.size()), false);
        DbgMsg(kDPrintf) << "cpu" << counts.size() << " overrun initial count: " << static_cast<long>(count) << "\n";
    }
    if (counts.empty()) DbgMsg(kDWarn) << " trace buffer overrun status not found for cpu0";
}

void RecordFinalOverruns() {
    const std::vector<int64_t>& initial = InitialOverruns();
    for (size_t cpu = 0; cpu < initial.size(); cpu++) {
        int64_t count;
        if (!ReadOverrun(cpu, &count)) continue;
        DbgMsg(kDPrintf) << "cpu" << cpu << " overrun final count: " << static_cast<long>(count) << "\n";
        // The kernel's count need not start at 0, so only growth since the start of the capture
        // counts. TraceReset then drops the first page of that processor.
        SetOverrun(static_cast<uint32_t>(cpu), count > initial[cpu]);
    }
}

void LogAllocation(bool before) {
    // Without this flag, an allocation made while writing would call the hook again, without end.
    // It is kept per thread, so allocations of other threads are still logged meanwhile.
    static thread_local bool inside;  // writing may allocate memory
    if (inside) return;
    inside = true;
    RawMarkerWrite(before ? kBeforeAllocation : kAfterAllocation, 0, nullptr);
    inside = false;
}

MgErr StartCapture() {
    if (WriteTraceFile("/tracing/trace", "")) DbgMsg(kDPrintf) << "failed to open trace file\n";  // empties the trace
    const MgErr err = LinuxRTEnableLog("/tracing/tracing_on", true);
    RecordInitialOverruns();
    const MgErr noMarker = RawMarkerOpen();
    gHookInstalled = gMemoryEvents && !noMarker;  // without the marker each allocation would only report a failure
    if (gHookInstalled) SetMallocHook(LogAllocation);
    // Two codes combined bit by bit: zero means that both steps succeeded, but another value need
    // not be either of the codes.
    return err | noMarker;
}

MgErr StopCapture() {
    // The hook goes before the marker closes, since it writes through the marker.
    if (gHookInstalled) SetMallocHook(nullptr);
    gHookInstalled = false;
    RawMarkerClose();
    RecordFinalOverruns();
    return LinuxRTEnableLog("/tracing/tracing_on", false);
}

// Needs the mutex, except in EventLoggingInit, where gRunning still keeps the other callers out.
// It prepares the buffer and the kernel's events but starts no capture; that is left to
// EventLoggingEnable. In bufferSize it takes a wish and returns the size in use.
void ConfigureLocked(bool wasOn, bool on, bool threadTracing, int32_t* bufferSize) {
    // Must be worked out before gThreadTracing is overwritten, or the end of thread tracing would
    // go unnoticed.
    const bool before = wasOn || gThreadTracing;
    gThreadTracing = threadTracing;
    if (bufferSize) {
        if (*bufferSize > 0 && !gBufferApplied) gBufferSize = *bufferSize;
        *bufferSize = gBufferSize;
    }
    if (!on && !threadTracing) {
        if (before) StopCapture();
        return;
    }
    ApplyBufferSize();
    SelectKernelEvents(gSubsystemFlags, gRealTimeFlags);
    gBufferApplied = true;
}

}  // namespace

void EventLoggingInit(int32_t enabled) {
    if (!IsRealTime() || IsRunning() || ThMutexCreate(&gEventLoggingMutex, "EventLoggingMutex")) return;
    int32_t threadTracing = 0, subsystemFlags = 0, realTimeFlags = 0;
    CfgGetDefault(FourCC("Bool"), "EventLogging.EnableThreadTracing", &threadTracing);
    CfgGetDefault(FourCC("I32 "), "EventLogging.SubsysFlags", &subsystemFlags);
    CfgGetDefault(FourCC("I32 "), "EventLogging.RealtimeFlags", &realTimeFlags);
    CfgGetDefault(FourCC("I32 "), "EventLogging.BufferSize", &gBufferSize);
    // ApplyBufferSize subtracts 1 before it divides, and so relies on a size of at least 1.
    if (gBufferSize < 1) gBufferSize = 1;
    gSubsystemFlags = static_cast<uint32_t>(subsystemFlags);
    gRealTimeFlags = static_cast<uint32_t>(realTimeFlags);
    ConfigureLocked(false, enabled, threadTracing, nullptr);
    // Comes last: whoever sees gRunning set also sees the mutex and the flags.
    __atomic_store_n(&gRunning, true, __ATOMIC_RELEASE);
}

void EventLoggingShutdown() {
    if (!IsRealTime()) return;
    // The exchange lets just one of several calls destroy the mutex.
    if (__atomic_exchange_n(&gRunning, false, __ATOMIC_ACQ_REL)) {
        gThreadTracing = false;
        __atomic_store_n(&gEnabled, false, __ATOMIC_RELEASE);
        ThMutexDestroy(gEventLoggingMutex);
        gEventLoggingMutex = nullptr;
    }
    StopCapture();
}

void EventLoggingConfigure(int32_t wasOn, int32_t on, int32_t threadTracing, int32_t* bufferSize) {
    if (!IsRunning()) return;
    ThMutexScope lock(gEventLoggingMutex);
    ConfigureLocked(wasOn, on, threadTracing, bufferSize);
}

void EventLoggingSetFlags(uint32_t subsystemFlags, uint32_t realTimeFlags) {
    if (!IsRunning()) return;
    ThMutexScope lock(gEventLoggingMutex);
    // Takes effect at once. The flags are also stored, because ConfigureLocked selects the events
    // again from the stored ones.
    SelectKernelEvents(subsystemFlags, realTimeFlags);
    gSubsystemFlags = subsystemFlags;
    gRealTimeFlags = realTimeFlags;
}

void EventLoggingGetFlags(uint32_t* subsystemFlags, uint32_t* realTimeFlags) {
    if (subsystemFlags) *subsystemFlags = 0;
    if (realTimeFlags) *realTimeFlags = 0;
}

void EventLoggingClearLog() {}

void EventLoggingEnable(int32_t on) {
    if (!IsRunning()) return;
    ThMutexScope lock(gEventLoggingMutex);
    // A repeated request must not get through: a second StartCapture would empty the trace.
    if (gEnabled == (on != 0)) return;
    if (on) {
        StartCapture();
        // Set only after StartCapture has opened the marker, so that user events aren't let
        // through before there is something to write to. Switching off goes the other way round:
        // last event, flag, then closing.
        __atomic_store_n(&gEnabled, true, __ATOMIC_RELEASE);
        RawMarkerWrite(kLoggingOn, 0, nullptr);
    } else {
        RawMarkerWrite(kLoggingOff, 0, nullptr);
        __atomic_store_n(&gEnabled, false, __ATOMIC_RELEASE);
        StopCapture();
    }
}

void EventLoggingLogThreadList() {
    if (!IsRunning()) return;
    ThMutexScope lock(gEventLoggingMutex);
    // Only a mark without data. The list itself is put in when the trace is read, from the threads
    // seen up to that point.
    if (gThreadTracing) RawMarkerWrite(kThreadList, 0, nullptr);
}

int32_t EventLoggingEnumLogEntry(int32_t reset, uint32_t* id, uint32_t* timeHigh, uint32_t* timeLow, uint32_t* threadId,
                                 uint32_t* paramCount, uint32_t** params) {
    // Collected here first because TraceNextRecord writes to all five without a check, while the
    // caller may pass null for any of them.
    uint32_t values[5] = {};
    const int32_t found =
        IsRealTime() && TraceNextRecord(reset, &values[0], &values[1], &values[2], &values[3], &values[4], params);
    uint32_t* const outputs[] = {id, timeHigh, timeLow, threadId, paramCount};
    for (int i = 0; i < 5; i++)
        if (outputs[i]) *outputs[i] = found ? values[i] : 0;
    // The first word in the handle is the number of parameters, so this leaves an empty list. A
    // handle passed in must already have room for that word.
    if (!found && params && *params) **params = 0;
    return found;
}

uint32_t EventLoggingLogUserEvent(uint32_t code, uint32_t count, ...) {
    if (!IsLogging()) return 0;
    uint32_t values[4];
    // Further arguments are dropped. Those that are read must be 32 bits wide, as va_arg takes
    // them as such.
    if (count > 4) count = 4;
    va_list arguments;
    va_start(arguments, count);
    for (uint32_t i = 0; i < count; i++) values[i] = va_arg(arguments, uint32_t);
    va_end(arguments);
    return RawMarkerWrite(code, count * sizeof(uint32_t), values);
}

uint32_t EventLoggingLogUserBuffer(uint32_t code, uint32_t byteCount, const void* data) {
    return IsLogging() && data ? RawMarkerWrite(code, byteCount, data) : 0;
}
