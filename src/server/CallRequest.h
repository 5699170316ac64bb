// One call of a VI through a reference that is reserved for calls, which nobody waits for.
#pragma once
#include "server/References.h"

class ProxyCallerAsyncRef final : public AsyncRef {
public:
    enum Stage : uint32_t { kIdle, kRunning, kFinished, kFailed, kAborted };

    ProxyCallerAsyncRef(AppRefCore* itsOwner, uint32_t viRefnum, ProxyCaller* caller)
        : AsyncRef(itsOwner), refnum(viRefnum), m_caller(caller) {}
    const uint32_t refnum;

    // First somebody takes the caller, to give it values. 1000: a call is still under way in it.
    MgErr Take();
    void GiveBack();
    // Then it is started; when that fails, it is given back. The callback finds the stage that the call has ended with,
    // and its results; it may release the reference.
    MgErr Start();
    Stage GetStage() const { return Stage(__atomic_load_n(&m_stage, __ATOMIC_ACQUIRE)); }
    void UserCancel() override;  // on the UI thread; the callback still comes
    const char* GetClassName() const override { return "ProxyCallerAsyncRef"; }
    void Dump(const char* title) const override;

private:
    static void Ended(ProxyCaller* caller, MgErr err, void* request);

    ProxyCaller* const m_caller;
    uint32_t m_stage = kIdle;
};
