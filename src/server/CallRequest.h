// A call of a VI through a reference that is reserved for calls, for which no thread waits.
#pragma once
#include "server/References.h"

class ProxyCallerAsyncRef final : public AsyncRef {
public:
    enum Stage : uint32_t { kIdle, kRunning, kFinished, kFailed, kAborted };

    ProxyCallerAsyncRef(AppRefCore* itsOwner, uint32_t viRefnum, ProxyCaller* caller)
        : AsyncRef(itsOwner), refnum(viRefnum), m_caller(caller) {}
    const uint32_t refnum;

    // Takes the caller, to give it values before the start. kErrNotInThisState: a call is still under way in it.
    MgErr Take();
    void GiveBack();
    // Starts the call; gives the caller back when that fails. The callback finds the stage with which the call has
    // ended, and its results; it may release the reference.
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
