// The base class for receivers of events from running programs. The envoy knows a tracer from its construction on, and
// sends it events while it is enabled.
#pragma once
#include <string>

#include "tracing/DesktopTrace.h"

struct EContext;
class LinkIdentity;

enum class TraceCategory : int32_t {
    kVIs = 1,
    kEditor,
    kElements,
    kQueues,
    kEventStructures,
    kMemory,
    kUserEvents,
    kNodes,
    kErrors,
    kLeaks
};

// Events come on any thread, from several at once. Their arguments are valid only during the call.
class QXTracer {
public:
    explicit QXTracer(std::string name);
    QXTracer(const QXTracer&) = delete;
    QXTracer& operator=(const QXTracer&) = delete;
    const std::string& GetName() const { return m_name; }

    virtual bool IsCategoryEnabled(TraceCategory, uint64_t /*context*/) { return false; }
    virtual void EnableCategory(TraceCategory, uint64_t /*context*/, bool /*on*/) {}
    virtual void Shutdown() {}  // called when the engine ends

    virtual void TraceVIRunBegin(EContext*, DSHeader*) {}
    virtual void TraceVIRunEnd(EContext*, DSHeader*) {}
    virtual void TraceVIExit(EContext*, DSHeader*, uint32_t /*node*/) {}
    virtual void TraceSubVICall(EContext*, QE* /*caller*/, QE* /*callee*/, uint32_t /*node*/) {}
    virtual void TraceSubVIReturn(EContext*, QE* /*callee*/, uint32_t /*node*/, QE* /*starts*/) {}
    virtual void TraceDataSpaceInit(DSHeader*) {}
    virtual void TraceDataSpaceDispose(DSHeader*) {}

    virtual void TraceQEStop(EContext*, QE*) {}
    virtual void TraceQEStart(EContext*, QE*) {}
    virtual void TraceQERequeue(QE*) {}
    virtual void TraceQEContinue(EContext*, QE*) {}
    virtual void TraceClumpScheduled(QE* /*clump*/, QE* /*by*/, uint32_t /*inputsLeft*/) {}

    virtual void TraceVILoadStart(const LinkIdentity*) {}
    virtual void TraceVILoadEnd(const LinkIdentity*) {}  // also called when loading has failed

    // These have the arguments of the functions for the same records in KWT.
    virtual void TraceQueueNotifierName(uint64_t /*context*/, LStrHandle, uint32_t /*object*/) {}
    virtual void TraceQueueNotifier(QE*, uint32_t /*kind*/, uint32_t /*object*/, uint32_t /*node*/,
                                    uint32_t /*outcome*/, const uint32_t* /*status*/) {}
    virtual void TraceEventStructure(DSHeader*, uint32_t /*kind*/, const KWT::TracedEvent*) {}
    virtual void TraceMemory(DSHeader*, uint32_t /*kind*/, MgErr, size_t /*size*/, size_t /*before*/) {}
    virtual void TraceUserEvent(DSHeader*, uint32_t /*kind*/, uint32_t /*refnum*/, uint32_t /*node*/) {}
    virtual void TraceErrorIO(uint32_t /*errorKind*/, DSHeader*, const ErrorCluster*, uint32_t /*node*/) {}
    virtual void TraceCleanupProcLeak(DSHeader*, uint32_t /*leakKind*/, uint32_t /*argument*/) {}

protected:
    ~QXTracer() = default;  // tracers live as long as the process

private:
    const std::string m_name;
};
