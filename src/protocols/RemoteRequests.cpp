/*
 * Turns answers from another machine's application into results for the programs that wait here.
 * TakeReply reads the values and replaces the server's references by local numbers before Finish
 * tells the caller; GiveUp frees local references that were made in advance.
 */
#include "protocols/RemoteRequests.h"

#include "protocols/ProxyApp.h"
#include "server/VisitRefnums.h"

RemoteRequest::RemoteRequest(ProxyApp& application) : AsyncRef(&application) {}
ProxyApp& RemoteRequest::Application() const {
    return static_cast<ProxyApp&>(*owner);
}
void RemoteRequest::ProxifyRefs(PropEntry* entries, int32_t count) const {
    const RefnumVisitor proxify = [](uint32_t* refnum, const TDImpPtr& type, void* application) -> MgErr {
        *refnum = static_cast<ProxyApp*>(application)->HereOf(*refnum, type);
        return kErrNone;
    };
    // Entries that were only written, or have no place for data, hold nothing from the server.
    for (int32_t i = 0; i < count; i++)
        if (entries[i].flags & PropEntry::kRead && entries[i].data)
            VisitAllObjRefs(entries[i].type, entries[i].data, proxify, &Application());
}

MgErr PropAsyncRef::TakeReply(TCPPacketInflateHelper& reply) {
    const MgErr err = TakeParamVector(reply, false, m_entries, m_count, &m_outcome);
    if (!err) ProxifyRefs(m_entries, m_count);
    return err;
}
// An error of the request itself wins; otherwise the outcome that TakeReply stored is reported.
void PropAsyncRef::Finish(MgErr err, const std::string& text) {
    errorIndex = m_outcome.errorIndex;
    err ? AsyncRef::Finish(err, text) : AsyncRef::Finish(m_outcome.error, m_outcome.text);
}
MgErr ProxyAppMethAsyncRef::TakeReply(TCPPacketInflateHelper& reply) {
    // Marked before the values are read, so it holds even if reading them fails.
    if (const Held<VIRef> ref = m_runVI ? ResolveVIRef(m_runVI) : Held<VIRef>()) ref->SetFlags(VIRef::kClosesWithRun);
    const MgErr err = TakeParamVector(reply, true, m_parameters, m_count, nullptr);
    if (!err) ProxifyRefs(m_parameters, m_count);
    return err;
}

MgErr OpenAsyncRef::TakeReply(TCPPacketInflateHelper& reply) {
    const uint32_t there = reply.ReadLong();
    if (!there) return kErrGeneric;
    Application().Pair(m_refnum, there, m_classId);
    return kErrNone;
}
void OpenAsyncRef::GiveUp() {
    ReleaseServerRef(m_refnum);
}
void GetAppAsyncRef::GiveUp() {
    if (m_refnum) Application().ReleaseAppRef(m_refnum);
}

MgErr TypeCastAsyncRef::TakeReply(TCPPacketInflateHelper& reply) {
    const uint32_t there = reply.ReadLong();
    if (there == m_there) return kErrNone;
    // The cast made a new reference there that nobody here will use, so it is released.
    Application().ReleaseThere(there, kTSReleaseObjRef);
    return kErrGeneric;
}
