/*
 * Passes the events of the tracing envoy on to the KWT functions, and picks the kind of record
 * where the event doesn't bring one. Tracer keeps no data of its own. Calls and returns of subVIs
 * can each lead to two records, and the callee's program gets its call chain ID before the
 * callee's record is written.
 */
#include "tracing/DesktopTracer.h"

#include "execsys/QueueElement.h"
#include "mgcore/DebugStream.h"
#include "tracing/TracingEnvoy.h"

namespace {

class Tracer final : public QXTracer {
public:
    Tracer() : QXTracer("DesktopExecutionEventTracer") {}

private:
    void TraceVIRunBegin(EContext*, DSHeader* program) override { KWT::Trace_DSEvent(program, KWT::kVIRunBegin, 0); }
    void TraceVIRunEnd(EContext*, DSHeader* program) override { KWT::Trace_DSEvent(program, KWT::kVIRunEnd, 0); }
    void TraceVIExit(EContext*, DSHeader* program, uint32_t node) override {
        KWT::Trace_DSEvent(program, KWT::kVIExit, node);
    }
    // The caller's stop goes first, so the trace gets kind 29 and then 27.
    void TraceSubVICall(EContext*, QE* caller, QE* callee, uint32_t node) override {
        KWT::Trace_QEEvent(caller, KWT::kElementStops, 0);
        KWT::AssignCallChainID(callee->owner);
        KWT::Trace_QEEvent(callee, KWT::kSubVICall, node);
    }
    // A return is written with the same kind as the call, 27. Without an element in starts, no
    // start record follows.
    void TraceSubVIReturn(EContext* context, QE* callee, uint32_t node, QE* starts) override {
        KWT::AssignCallChainID(callee->owner);
        KWT::Trace_QEEvent(callee, KWT::kSubVICall, node);
        if (starts) TraceQEStart(context, starts);
    }
    void TraceDataSpaceInit(DSHeader* program) override { KWT::AddDSToLegend(program); }
    void TraceQEStop(EContext*, QE* element) override { KWT::Trace_QEEvent(element, KWT::kElementStops, 0); }
    void TraceQEStart(EContext*, QE* element) override { KWT::Trace_QEEvent(element, KWT::kElementStarts, 0); }

    void TraceQueueNotifierName(uint64_t context, LStrHandle name, uint32_t object) override {
        KWT::SetString(context, name, object);
    }
    void TraceQueueNotifier(QE* element, uint32_t kind, uint32_t object, uint32_t node, uint32_t outcome,
                            const uint32_t* status) override {
        KWT::TraceQueueNotifier(element, kind, object, node, outcome, status);
    }
    void TraceEventStructure(DSHeader* program, uint32_t kind, const KWT::TracedEvent* event) override {
        KWT::Trace_EvtStructEvent(program, kind, event);
    }
    void TraceMemory(DSHeader* program, uint32_t kind, MgErr err, size_t size, size_t before) override {
        KWT::Trace_MemoryEvent(program, kind, err, size, before);
    }
    void TraceUserEvent(DSHeader* program, uint32_t kind, uint32_t refnum, uint32_t node) override {
        KWT::Trace_UserEventEvent(program, kind, refnum, node);
    }
    void TraceErrorIO(uint32_t kind, DSHeader* program, const ErrorCluster* error, uint32_t node) override {
        // Kinds 0 to 2 pass unchanged. A greater one, such as 3, is logged and becomes 0, so that
        // the error is still passed on.
        if (kind > 2) {
            DbgMsg(kDPrintf) << "DesktopExecutionEventTracer::TraceErrorIO: out of range kind = " << kind;
            kind = 0;
        }
        KWT::Trace_ErrorIO(kind, program, error, node);
    }
    void TraceCleanupProcLeak(DSHeader* program, uint32_t kind, uint32_t argument) override {
        KWT::Trace_CleanupProcLeak(program, kind, argument);
    }
};

}  // namespace

QXTracer& DesktopExecutionEventTracer() {
    // Made at the first call and not destroyed at exit, so the reference stays valid while other
    // static objects are torn down.
    static auto& tracer = *new Tracer;
    return tracer;
}
