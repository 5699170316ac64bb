/*
 * Logs when the clumps of programs start and stop, and numbers data spaces so that the log can
 * refer to them. Configuring numbers the data spaces at hand, AddTracedSpace does so for later
 * ones, and RemoveTracedSpace takes them out again. Clump entries carry just the number; the
 * description that explains it follows when the data space goes or the log ends. One mutex guards
 * the registry, while running clumps are counted atomically in their program. Numbers start at 2,
 * since 1 stands for a program without one.
 */
#include "tracing/TraceTool.h"

#include <cstring>
#include <mutex>
#include <set>
#include <vector>

#include "context/QXContext.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/EventLog.h"
#include "qxrt/Tracing.h"
#include "tracing/TracedSpaces.h"
#include "tracing/TracingEnvoy.h"
#include "vi/VISettings.h"

namespace {

enum LogCode : uint32_t {
    kLoggingEnds = 3,
    kClumpStopped = 257,  // other clumps of the program still run
    kLastStopped = 258,
    kClumpStarted = 259,
    kFirstStarted = 260,
    kSpaceGoes = 262,
    kSpaces = 264,
};
constexpr size_t kMostBytes = 4079;  // largest entry in the log

struct Registry {
    std::mutex mutex;  // guards the registry, and the log's entries about data spaces
    std::set<DSHeader*> spaces;
    uint32_t nextId = 2;
};
// Not deleted, so threads that still run while static objects are destroyed can use the registry.
Registry& All() {
    static auto& registry = *new Registry;
    return registry;
}
// The first is changed by exchange, so only the caller that really turns the log on or off does
// the work. The second is set if gVITracingEnabled wasn't 0 when the log began, and decides
// whether descriptions are logged.
std::atomic<bool> gIsLogging{false}, gTellsSpaces{false};

// Leaves out contexts that KWT traces: there KWTracingState writes its own legend numbers into the
// same traceId.
template <class Visit>
void ForEachTracedSpace(const Visit& visit) {
    for (const QXContext* const context : QXContext::All())
        if (!KWT::IsEnabled(context->GetNumber())) ForEachDataSpace(context->GetNumber(), visit);
}

// Call it with the mutex held. The set comes first: if inserting throws, the program gets no
// number and the counter hasn't moved.
void GiveIdLocked(Registry& all, DSHeader* program) {
    constexpr int32_t kIsNotTold = kProbeVI;
    if (program->traceId > 1 || program->viKind == kIsNotTold) return;
    all.spaces.insert(program);
    program->traceId = all.nextId++;
}

using Words = std::vector<uint32_t>;

// Describes a program: its number, how it runs, the file name of its VI, and the numbers of the programs that it calls.
void Describe(const DSHeader* program, Words* out) {
    const auto put = [out](uint32_t word) { out->push_back(word); };
    put(program->traceId);
    put(program->priority);
    put(static_cast<uint8_t>(program->execSystem));
    put(static_cast<uint32_t>(program->dsExecSystemIndex.load()));
    put(program->isSubroutine);
    const Path path = program->vi->Identity().GetPath();
    const PathRef file = path ? PathRef(path) : PathRef();
    const std::string name = file.Depth() ? file.ElementName() : std::string();
    // Rounds up to whole words, and resize fills them with zeros: Main.vi has 7 bytes, takes (7 +
    // 3) / 4 = 2 words and ends in one zero byte.
    const size_t words = (name.size() + sizeof(uint32_t) - 1) / sizeof(uint32_t);
    put(static_cast<uint32_t>(words));
    out->resize(out->size() + words);
    std::memcpy(out->data() + out->size() - words, name.data(), name.size());
    // An index, as push_back may move the words. If the vector was empty, a name of 2 words puts
    // the count at index 8; three callees then make 12 words, and 12 - 8 - 1 = 3 is stored there.
    const size_t count = out->size();
    put(0);
    for (const VirtualInstrument* const callee : program->vi->Settings().callees.All()) {
        const DataSpace* const space = callee->Execution().DataBlock();
        // A callee without a data space still takes a word, 0, and is counted.
        put(space ? space->Header()->traceId.load() : 0);
    }
    (*out)[count] = static_cast<uint32_t>(out->size() - count - 1);
}
void Log(LogCode code, const Words& words, size_t count) {
    if (count) EventLoggingLogUserBuffer(code, static_cast<uint32_t>(count * sizeof(uint32_t)), words.data());
}

void LogSpaces() {
    Registry& all = All();
    const std::lock_guard lock(all.mutex);
    Words words;
    for (const DSHeader* const program : all.spaces) {
        if (program->tag != DSHeader::kTag) {
            DbgMsg(kDWarn) << "VITracingEnumerateDataSpaces: Invalid DSHeader in gDataSpaceInfo.m_map, skipping it";
            continue;
        }
        // Collects descriptions until a new one exceeds the limit, then logs those before it and
        // keeps the new one. If 30 words join 1000, 1030 * 4 = 4120 bytes are more than 4079, so
        // 1000 words are logged and 30 stay.
        const size_t before = words.size();
        Describe(program, &words);
        if (words.size() * sizeof(uint32_t) <= kMostBytes || !before) continue;
        Log(kSpaces, words, before);
        words.erase(words.begin(), words.begin() + static_cast<ptrdiff_t>(before));
    }
    Log(kSpaces, words, words.size());
}

class KWTService final : public RefcountedServiceObject_T<KWTService> {
    const char* GetName() const override { return "Desktop Trace"; }
    MgErr Initialize() override {
        EventLoggingInit(static_cast<int32_t>(gVITracingEnabled));
        return kErrNone;
    }
    MgErr Uninitialize() override {
        // Tracers and clump events are switched off before the log that they write to shuts down.
        QXTracingEnvoy::Instance().Shutdown();
        SetTraceToolOn(false);
        EventLoggingShutdown();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetDesktopTraceService() {
    return KWTService::Instance();
}

void TraceToolClumpStart(QE* element) {
    if (!IsTraceToolOn()) return;
    DSHeader* const program = element->owner;
    // The old value decides: 0 means that no clump of the program was running. Adding and testing
    // in one atomic step keeps two clumps that start together from both being the first.
    if (program->runningClumps++)
        EventLoggingLogUserEvent(kClumpStarted, 2, program->traceId.load(), element->index);
    else
        EventLoggingLogUserEvent(kFirstStarted, 1, program->traceId.load());
}

// Counts down only to 0: the log may have been switched on after the clump had started.
void TraceToolClumpStop(QE* element) {
    if (!IsTraceToolOn()) return;
    DSHeader* const program = element->owner;
    // A failed exchange reloads this, so it ends as the count before this stop: 2 means that
    // another clump still runs, 1 that this was the last. At 0 the count stays, and the stop is
    // logged as the last one.
    uint32_t running = program->runningClumps;
    while (running && !program->runningClumps.compare_exchange_weak(running, running - 1)) continue;
    if (running > 1)
        EventLoggingLogUserEvent(kClumpStopped, 2, program->traceId.load(), element->index);
    else
        EventLoggingLogUserEvent(kLastStopped, 1, program->traceId.load());
}

// Programs that are created while the tool is off get their numbers from TraceToolConfigure later.
void AddTracedSpace(DSHeader* program) {
    if (!IsTraceToolOn()) return;
    const TraceWork work;
    Registry& all = All();
    const std::lock_guard lock(all.mutex);
    TryMgErr([&] { GiveIdLocked(all, program); });
}

// Doesn't ask whether the tool is on, since the registry must not keep a pointer to a program that
// is disposed of.
void RemoveTracedSpace(DSHeader* program) {
    const TraceWork work;
    Registry& all = All();
    const std::lock_guard lock(all.mutex);
    if (!all.spaces.erase(program) || !gTellsSpaces) return;
    TryMgErr([&] {
        Words words;
        Describe(program, &words);
        Log(kSpaceGoes, words, words.size());
    });
}

void TraceToolConfigure(uint32_t on, uint32_t threadTracing, int32_t* bufferSize) {
    EventLoggingConfigure(static_cast<int32_t>(gVITracingEnabled), static_cast<int32_t>(on),
                          static_cast<int32_t>(threadTracing), bufferSize);
    CallOnUIThread([on] {
        const TraceWork work;
        Registry& all = All();
        // Switched off before the numbers are taken back, and switched on only after they are
        // given, so that events in between aren't logged with numbers about to change.
        if (!on) SetTraceToolOn(false);
        return TryMgErr([&] {
            if (on && !IsTraceToolOn())  // resets the counts: clumps that stopped while it was off weren't noticed
                for (const QXContext* const context : QXContext::All())
                    ForEachDataSpace(context->GetNumber(), [](DSHeader* program) { program->runningClumps = 0; });
            {
                const std::lock_guard lock(all.mutex);
                if (!on) {  // changing the buffer alone keeps the numbers
                    all.spaces.clear();
                    all.nextId = 2;
                }
                ForEachTracedSpace([&](DSHeader* program) {
                    if (on)
                        GiveIdLocked(all, program);
                    else
                        program->traceId = 1;
                });
            }
            if (on) SetTraceToolOn(true);
        });
    });
}

void TraceToolEnableLogging(uint32_t on) {
    if (on) {
        if (gIsLogging.exchange(true)) return;
        EventLoggingEnable(1);
        gTellsSpaces = gVITracingEnabled != 0;
        return;
    }
    if (!gIsLogging.exchange(false)) return;
    // The log itself goes off last, since the end mark, the descriptions and the thread list still
    // have to get into it.
    TraceToolEnableDetailedLogging(0);
    EventLoggingLogUserEvent(kLoggingEnds, 0);
    if (gTellsSpaces.exchange(false))
        CallOnUIThread([] {  // VIs change their calls on the UI thread only
            const TraceWork work;
            return TryMgErr(LogSpaces);
        });
    EventLoggingLogThreadList();
    EventLoggingEnable(0);
}

void TraceToolEnableDetailedLogging(int32_t on) {
    constexpr uint32_t kPrograms = 0x100000, kSwitches = 0x10000;  // subsystems of the log
    if (on)
        EventLoggingSetFlags(kPrograms | kSwitches, 3);
    else
        EventLoggingSetFlags(kPrograms, 2);
}
