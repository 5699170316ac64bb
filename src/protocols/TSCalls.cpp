// Calls of VIs by clients. They are prepared on the thread of the sockets, run where the VI wants to run, and are
// answered from there.
#include "context/ContextConfig.h"
#include "execsys/ProxyCaller.h"
#include "mgcore/DebugStream.h"
#include "protocols/TSRequests.h"
#include "server/CallVI.h"
#include "server/VisitRefnums.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

class CallVIRefRequest final : public TCPServerRequestHandler {
public:
    using TCPServerRequestHandler::TCPServerRequestHandler;

private:
    bool CanRunNow() const override { return true; }

    MgErr InflateFromFlat(TCPPacketInflateHelper& body) override {
        const uint32_t refnum = body.ReadLong();
        m_ref = MayUse(refnum) ? ResolveVIRef(refnum) : Held<VIRef>();
        if (!m_ref) {
            DbgMsg(kDPrintf) << "RcvCallParams:kTSCallSend: Could not resolve viref " << refnum;
            return kErrBadArg;
        }
        // The values of a stopped call may not be changed.
        if (m_connection->IsStopped(refnum)) return kErrNotInThisState;
        if (!m_ref->IsOpen()) return kErrNoVIRef;
        if (!m_ref->owner || !GetContextConfig(m_ref->owner->context)->viCallsEnabled) return kErrForbidden;
        if (m_ref->GetReservation() != VIRef::kForCalls) return kErrReservation;
        m_call = std::make_unique<VIRefCall>(*m_ref);
        m_caller = m_call->Caller();
        if (!m_caller) return kErrNotInThisState;
        const VirtualInstrument* const vi = m_ref->VI();
        if (!vi) return kErrNoVIRef;
        m_pane = vi->Settings().conPaneType;
        m_isWanted.resize(static_cast<size_t>(m_caller->Terminals()));
        for (int32_t i = 0; i < m_caller->Terminals() && !body.Status(); i++) ReadTerminal(body, i);
        return body.Status();
    }
    void ReadTerminal(TCPPacketInflateHelper& body, int32_t index) {
        const bool isOutput = IsOutput(index);
        const uint32_t size = body.ReadLong();
        m_caller->SetGiven(index, isOutput);  // without a value the VI uses the one of its own control
        if (isOutput) {
            if (size > 1) DbgMsg(kDWarnInternal) << "CallVIRefRequest::InflateFromFlat: dataSize (" << size << ")!=1";
            m_isWanted[static_cast<size_t>(index)] = size != 0;
            return;
        }
        if (!size) return;
        TCPPacketInflateHelper part = body.ReadPart(size);
        const TDImpPtr given = part.ReadTypeDescriptor();
        const TDImpPtr& type = m_caller->Type(index);
        if (!part.Status() && given.CmpTD(type, kCmpTypedefAloneIsFine) & ~uint32_t{kTDTypedefsDiffer})
            part.Fail(kErrGeneric);
        void* const value = m_caller->Value(index);
        if (!part.Status() && value) {
            part.UnFlattenData(type, value);
            const RefnumVisitor check = [](uint32_t* refnum, const TDImpPtr&, void* connection) -> MgErr {
                return static_cast<const ServerConnection*>(connection)->HasRef(*refnum) ? kErrNone : MgErr{kErrBadArg};
            };
            if (!part.Status()) part.Fail(VisitAllObjRefs(type, value, check, m_connection.get()));
            if (part.Status()) type.ResetToDefaultData(value);
            m_caller->SetGiven(index, !part.Status());
        }
        if (part.Status()) body.Fail(part.Status());
    }
    bool IsOutput(int32_t index) const { return FunctionEltHas(m_pane, static_cast<uint32_t>(index), kPtabOutput); }

    bool ExecuteSelf() override {
        const MgErr err = m_caller->Start(TSNonNativeCallCallback, this);
        if (err) SendErrorReply(err);
        return err != kErrNone;
    }

    // Runs on the thread on which the call has ended. The client may call again as soon as it has the answer.
    static void TSNonNativeCallCallback(ProxyCaller*, MgErr err, void* request) {
        std::unique_ptr<CallVIRefRequest> its(static_cast<CallVIRefRequest*>(request));
        const Held<ServerConnection> connection = its->m_connection;
        const uint32_t uID = its->m_header.uID, refnum = its->m_ref->refnum;
        if (err) {
            const bool wasReset = err == kErrCallAborted;
            if (!wasReset) connection->StopCall(refnum, uID);
            its.reset();
            if (wasReset)
                connection->SendHeader(kTSResetDownReturn, uID);
            else
                connection->SendError(kTSErrorStopSend, uID, err);
            return;
        }
        TCPServerPacket reply(kTSCallReturn, uID, connection->PeerVersion());
        for (int32_t i = 0; i < its->m_caller->Terminals(); i++) {
            const size_t at = reply.BeginCounted();
            if (its->m_isWanted[static_cast<size_t>(i)]) its->PutResult(reply, i);
            reply.EndCounted(at);
        }
        its.reset();
        if (const MgErr failed = connection->SendPacket(reply))
            connection->SendError(kTSCallReturn, uID, failed, "Error sending back outputs.");
    }
    void PutResult(TCPServerPacket& reply, int32_t index) const {
        const TDImpPtr& type = m_caller->Type(index);
        void* const value = m_caller->Value(index);
        if (!value) return;
        const RefnumVisitor give = [](uint32_t* refnum, const TDImpPtr&, void* connection) -> MgErr {
            static_cast<ServerConnection*>(connection)->GiveRef(*refnum, false);
            return kErrNone;
        };
        VisitAllObjRefs(type, value, give, m_connection.get());
        reply.PutTypeDescriptor(type);
        reply.PutData(type, value);
        reply.Align();
    }

    Held<VIRef> m_ref;
    std::unique_ptr<VIRefCall> m_call;
    ProxyCaller* m_caller = nullptr;
    TDImpPtr m_pane;
    std::vector<bool> m_isWanted;
};

// Resets a call. The answer comes from the call itself when it still runs.
class ResetDownRequest final : public TCPServerRequestHandler {
public:
    using TCPServerRequestHandler::TCPServerRequestHandler;

private:
    MgErr InflateFromFlat(TCPPacketInflateHelper&) override { return kErrNone; }
    bool ExecuteSelf() override {
        const uint32_t refnum = m_header.uID;
        uint32_t call;
        if (m_connection->ResetStoppedCall(refnum, &call)) {
            m_connection->SendHeader(kTSResetDownReturn, call);
            return true;
        }
        const Held<VIRef> ref = MayUse(refnum) ? ResolveVIRef(refnum) : Held<VIRef>();
        if (!ref) {
            DbgMsg(kDPrintf) << "ResetDownRequest::ExecuteSelf: Could not resolve viref " << refnum;
            TSTraceLine(TSLogLevel::kServerImportant, TSMessageName(m_header.message),
                        "FAILURE: Could not resolve viRef=0x%x", refnum);
            return true;
        }
        AbortVIRefCall(*ref);
        return true;
    }
};

}  // namespace

std::unique_ptr<TCPServerRequestHandler> MakeTSCall(ServerConnection& connection, const TSHeader& header,
                                                    AutoDSHandle<> body) {
    return std::make_unique<CallVIRefRequest>(connection, header, std::move(body));
}
std::unique_ptr<TCPServerRequestHandler> MakeTSReset(ServerConnection& connection, const TSHeader& header,
                                                     AutoDSHandle<> body) {
    return std::make_unique<ResetDownRequest>(connection, header, std::move(body));
}
