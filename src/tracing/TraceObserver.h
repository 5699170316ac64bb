// The observer behind the profiler and the traces. It hears of execution while one of them wants to know.
#pragma once
#include "execsys/ExecObservers.h"

class TraceObserver final : public ExecutionObserver {
public:
    static TraceObserver& Instance();
    enum Client : uint32_t { kProfiler, kTracer };
    MgErr Attach(Client client);  // 0 also when it is attached
    MgErr Detach(Client client);  // 1: it is not attached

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
