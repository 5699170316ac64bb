// An application on another machine. Programs have references to it, and to the VIs and objects there, and use them
// like references to their own. Requests are sent over, and the caller waits for the answer (55); it is told about the
// end on the UI thread. All references to one machine and port share a connection. A lost connection is never made
// anew, and its references are lost with it (66). References that came in values needn't be closed: they end with the
// connection.
#pragma once
#include <map>
#include <mutex>
#include <set>
#include <unordered_map>

#include "protocols/RemoteRequests.h"
#include "protocols/TSConnection.h"
#include "server/References.h"

class ClientConnection;
class RemoteVI;
struct ParamTable;

// Opens a reference to the application on another machine. kErrInProgress: the request ends when the reference is good.
// An empty machine name means this application, and yields UINT32_MAX. A service name replaces the port. On the UI
// thread.
MgErr NewAppRefObjByTCP(uint64_t context, const std::string& machine, uint32_t port, int32_t timeoutMs,
                        uint32_t* refnum, AsyncRef** request, const std::string& service = {});

class ProxyApp final : public AppRefCore {
public:
    ProxyApp(uint64_t itsContext, std::string itsMachine, std::string itsPort, int32_t timeoutMs)
        : AppRefCore(itsContext), machine(std::move(itsMachine)), port(std::move(itsPort)), m_timeoutMs(timeoutMs) {}
    const std::string machine, port;  // port: a number, or a slash and the name of a service

    MgErr OpenVIRefByName(const QualifiedName& name, OpenRequest& request) override;
    MgErr OpenVIRefByPath(Path path, OpenRequest& request) override;
    MgErr VIAttrVector(VIRef& ref, VectorRequest& request) override;
    MgErr AppAttrVector(uint32_t refnum, VectorRequest& request) override;
    MgErr VIDoMethod(VIRef& ref, MethodRequest& request) override;
    MgErr AppDoMethod(uint32_t refnum, MethodRequest& request) override;
    MgErr GetObjRef(FindObjRequest& request) override;
    MgErr ReleaseAppRef(uint32_t refnum) override;
    MgErr ReleaseVIRef(VIRef& ref) override;
    void NoteAppRefsGone() override;
    MgErr ReleaseObjRef(QXObjRef& ref) override;
    MgErr ReleaseObjRefCore(QXObjRef& ref) override;
    MgErr ObjAttrVector(QXObjRef& ref, VectorRequest& request) override;
    MgErr ObjDoMethod(QXObjRef& ref, MethodRequest& request) override;
    MgErr ObjRefTypeCast(QXObjRef& ref, CastRequest& request) override;
    MgErr VIRefTypeCast(VIRef& ref, CastRequest& request) override;
    MgErr ReleaseProjRef(uint32_t refnum, bool force) override;
    MgErr ReleaseTargetRef(uint32_t refnum, bool force) override;
    MgErr ProjAttrVector(uint32_t refnum, VectorRequest& request) override;
    MgErr ProjDoMethod(uint32_t refnum, MethodRequest& request) override;
    MgErr ProjRefTypeCast(uint32_t refnum, CastRequest& request) override;
    MgErr TargetAttrVector(uint32_t refnum, VectorRequest& request) override;
    MgErr TargetDoMethod(uint32_t refnum, MethodRequest& request) override;
    MgErr TargetRefTypeCast(uint32_t refnum, CastRequest& request) override;
    bool IsSameApp(const AppRefCore& other) const override;
    bool IsLocal() const override { return false; }
    void Dump(const char* title) const override;

    // Opening, for NewAppRefObjByTCP.
    bool IsUsable() const;       // false: the connection is lost
    bool TakesPrograms() const;  // false: the connection is lost, or seems to be
    void FindAndConnect();
    uint32_t NewRefnum();  // makes a reference for a program; 0 without memory
    MgErr WaitForSign(uint32_t refnum, int32_t timeoutMs, AsyncRef** pending);

    // Requests. Each gets a uID when it is entered into the list.
    MgErr Check() const;  // kErrConnectionClosed: the connection is lost; kErrNoAnswer: the peer doesn't answer
    uint32_t PeerVersion() const;
    uint32_t Enter(const Held<RemoteRequest>& request);
    MgErr Send(const Held<RemoteRequest>& request, uint32_t uID, TCPServerPacket& message, AsyncRef** pending);
    void ForgetRequest(uint32_t uID) { TakeRequest(uID); }  // for a request that isn't sent

    // References of the other machine, and those that stand for them here.
    uint32_t ThereOf(uint32_t refnum) const;  // 0: the reference doesn't belong to this application
    bool IsOwnRefnum(uint32_t refnum) const;  // true for a program's reference to the application itself
    void Pair(uint32_t refnum, uint32_t there, int32_t classId);
    // Gives a reference that came in a value its number here. Makes a new one when there is none yet, and for a VI each
    // time. On the UI thread.
    uint32_t HereOf(uint32_t there, const TDImpPtr& type);
    void ReleaseThere(uint32_t there, uint32_t message);
    // Puts a value into a message, with its references as the other machine knows them. kErrNoObject: it contains a
    // reference of another application.
    MgErr PutValue(TCPServerPacket& packet, const TDImpPtr& type, const void* value) const;

private:
    friend class ClientConnection;
    ~ProxyApp() override;
    void FindPort();
    void Connect();
    void HasHeard();
    void HasBeenGreeted();
    void ConnectionIsLost(MgErr err);
    friend void ForgetRemoteApps();
    void EndRequest(uint32_t uID, MgErr err, const std::string& text, AutoDSHandle<> body);
    void EndRequests(MgErr err, const std::string& text = {});
    void EndWaitForSign(uint32_t uID);
    void Finish(const Held<RemoteRequest>& request, MgErr err, const std::string& text, AutoDSHandle<> body);
    bool IsAwaited(uint32_t uID) const;
    Held<RemoteRequest> TakeRequest(uint32_t uID);
    void BeginChecks();
    void CheckPeer(uint64_t checks);
    Held<ConnInfo> Its() const;
    MgErr OpenVIRef(const QualifiedName* name, Path path, OpenRequest& request);
    Held<VIRef> NewVIRef(const std::string& name, const TDImpPtr& pane, uint32_t options, MgErr* err);
    uint32_t NewObjRef(int32_t classId, bool isKept);
    uint32_t NewRefFor(const TDImpPtr& type);
    MgErr ReleaseRef(uint32_t refnum, uint32_t message);
    uint32_t Unpair(uint32_t refnum);  // answers the number that it had there
    void ForgetRefs();
    static void PutAddressee(TCPServerPacket& packet, uint32_t there, int32_t classId);
    MgErr SendVector(uint32_t message, uint32_t refnum, int32_t classId, VectorRequest& request);
    MgErr SendMethod(uint32_t message, uint32_t refnum, int32_t classId, MethodRequest& request);
    MgErr SendCast(uint32_t message, uint32_t refnum, CastRequest& request);

    const int32_t m_timeoutMs;
    mutable std::mutex m_mutex;  // guards what follows
    Held<ConnInfo> m_connection;
    std::map<uint32_t, Held<RemoteRequest>> m_waiting;  // the requests, by uID
    // Combines a reference's number with its kind, since servers may number each kind by itself.
    static uint64_t KeyOf(uint32_t there, int32_t classId);
    std::unordered_map<uint32_t, uint64_t> m_there;
    std::unordered_map<uint64_t, uint32_t> m_here;
    std::vector<uint32_t> m_refnums;  // the references that programs have to the application itself
    std::set<uint32_t> m_vis;         // the references here that stand for VIs there
    uint32_t m_ip = 0, m_lastUID = 0;
    uint16_t m_port = 0;
    MgErr m_portError = kErrNone;
    // How often the peer is checked, and how long it may then be silent. Negative: no checks, no limit.
    int32_t m_checkMs = 10000, m_answerMs = 60000;
    uint32_t m_lastHeardMs = 0, m_waitsSinceMs = 0;  // since when somebody has waited without a break
    // The number of the latest series of checks; older ones stop; used on the UI thread.
    uint64_t m_checks = 0;
    bool m_hasPinged = false, m_isSilent = false, m_isLost = false;
    bool m_gaveNoSign = false;  // a program has waited in vain for a sign of the peer
};
void ForgetRemoteApps();  // called when the engine ends

// Makes a VI that stands for one on the other machine.
MgErr NewRemoteVI(const ProxyApp& application, const std::string& name, VirtualInstrument** vi);
// Reserves it for calls, and sends these to the other machine. pane: the terminals of the VI there.
MgErr ReserveRemoteVI(VIRef& ref, const TDImpPtr& pane);
void DisposeRemoteVI(VirtualInstrument* vi);
