/*
 * Runs a call of a VI in the background, with a stage word that is read and written atomically as
 * its state. Take claims the caller, Start counts the call and hands over Ended, and Ended
 * publishes the outcome, runs the callback and only then returns the stage to idle.
 */
#include "server/CallRequest.h"

#include "execsys/DataSpace.h"
#include "execsys/ProxyCaller.h"
#include "mgcore/DebugStream.h"
#include "server/ReferencesPriv.h"

MgErr ProxyCallerAsyncRef::Take() {
    const Held<VIRef> ref = ResolveVIRef(refnum);
    return ref && VIRefs::TakeForRequest(*ref, &m_stage) ? MgErr{kErrNone} : MgErr{kErrNotInThisState};
}
void ProxyCallerAsyncRef::GiveBack() {
    __atomic_store_n(&m_stage, uint32_t{kIdle}, __ATOMIC_RELEASE);
}
MgErr ProxyCallerAsyncRef::Start() {
    const Held<VIRef> ref = ResolveVIRef(refnum);
    if (ref) VIRefs::CountCall(*ref);
    error = kErrNone;
    errorText.clear();
    AddRef();  // released when the call ends
    const MgErr err = ref ? m_caller->Start(Ended, this) : MgErr{kErrNoVIRef};
    if (!err) return kErrNone;
    // Ended doesn't come for a call that has not started, so the count and the reference taken
    // above are undone here.
    if (ref) VIRefs::EndCall(refnum);
    GiveBack();
    Release();
    return err;
}

void ProxyCallerAsyncRef::Ended(ProxyCaller*, MgErr err, void* argument) {
    // Adopts the reference that Start added, which keeps the object alive until this function
    // returns.
    const auto its = Held<ProxyCallerAsyncRef>::Adopt(static_cast<ProxyCallerAsyncRef*>(argument));
    its->error = err;
    __atomic_store_n(&its->m_stage,
                     uint32_t{err == kErrCallAborted ? kAborted
                              : err                  ? kFailed
                                                     : kFinished},
                     __ATOMIC_RELEASE);
    if (const Callback call = its->callback) call(its.get(), its->userData);
    // Idle has to come after the callback, which would otherwise find kIdle in place of the
    // outcome.
    __atomic_store_n(&its->m_stage, uint32_t{kIdle}, __ATOMIC_RELEASE);
    VIRefs::EndCall(its->refnum);  // this may free the caller
}

void ProxyCallerAsyncRef::UserCancel() {
    if (GetStage() == kRunning) m_caller->Abort();
}

void ProxyCallerAsyncRef::Dump(const char* title) const {
    AsyncRef::Dump(title);
    DbgMsg(kDPrintf) << "\t\t... ProxyCallerAsyncRef members:\n\t\tm_userCallback="
                     << DbgFmtPtr(reinterpret_cast<const void*>(callback))
                     << "; m_viRef=" << DbgFmtHex("0x%08x", refnum) << "; m_stage=" << uint32_t{GetStage()};
}
