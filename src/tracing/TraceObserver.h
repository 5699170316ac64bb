// The observer behind the profiler and the traces. It is attached to execution while one of them needs it.
#pragma once
#include "execsys/ExecObservers.h"

class TraceObserver final : public ExecutionObserver {
public:
    static TraceObserver& Instance();
    enum Client : uint32_t { kProfiler, kTracer };
    MgErr Attach(Client client);  // 0 also if the client is attached already
    MgErr Detach(Client client);  // kErrBadArg: the client isn't attached

private:
    void SyncronizeState(SyncronizeExtent extent, EContext* context) override;
    void OnQueueElementStart(EContext* context, QE* element) override;
    void OnQueueElementStop(EContext* context, QE* element) override;
    void OnVIRunBegin(QE* element, DSHeader* program) override;
    void OnVIRunEnd(QE* element, DSHeader* program) override;
    void OnSubVICall(EContext* context, QE* caller, QE* callee, uint32_t node) override;
    void OnVIExit(EContext* context, DSHeader* callee, uint32_t node) override;
    void OnSubVIReturn(EContext* context, QE* callee, uint32_t node, QE* starts) override;
    void OnDataSpaceInit(DSHeader* program) override;
    void OnDataSpaceDispose(DSHeader* program) override;
    void OnErrorIO(uint32_t kind, DSHeader* program, const ErrorCluster* error, uint32_t node) override;

    std::atomic<bool> m_isAttached[2] = {};
};
