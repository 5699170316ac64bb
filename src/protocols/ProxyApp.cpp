/*
 * Lets programs here use an application on another machine over a TCP connection. Opening goes
 * through FindAndConnect, FindPort and Connect, one after the other, until the ClientConnection
 * has received the peer's greeting. A request is entered in m_waiting under a number, its
 * references are replaced by those of the other machine, and it is sent and reported as in
 * progress. The reply, a timeout or the loss of the connection ends it through EndRequest. The
 * lists and flags of an application are shared between threads under m_mutex, which is let go
 * before a method is called that locks it again. The connection lasts as long as m_refnums or
 * m_vis holds a reference.
 */
#include "protocols/ProxyApp.h"

#include <algorithm>
#include <new>

#include "context/UserProcTimer.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"
#include "network/connect.h"
#include "network/svcloc_interface.h"
#include "protocols/TSListener.h"
#include "server/MethodParameters.h"
#include "server/ProjectRefs.h"
#include "server/TargetRefs.h"
#include "server/VIMethods.h"
#include "server/VisitRefnums.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDContainerRefnum.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"
#include "windows/PostWork.h"

namespace {

// All connected applications on other machines. On the UI thread.
std::vector<Held<ProxyApp>>& KnownApps() {
    // The vector is allocated and not freed, so no destructor runs on it, nor on the applications
    // in it, when the process ends.
    static std::vector<Held<ProxyApp>>& known = *new std::vector<Held<ProxyApp>>;
    return known;
}

// Finds an application by its address, for functions that are called later; null when it has gone.
Held<ProxyApp> FindKnown(uint64_t address) {
    // The address is compared and not followed, so a timer that fires after the application has
    // left the list finds nothing and does nothing.
    for (const Held<ProxyApp>& one : KnownApps())
        if (reinterpret_cast<uint64_t>(one.get()) == address) return one;
    return {};
}

// Calls a member function on the UI thread, and keeps the object alive until then.
template <class T, void (T::*function)()>
void Post(T& held) {
    // The lambda owns a reference to the object. It goes away with the lambda, after the function
    // has run.
    PostWork([its = Held(&held)] { (its.get()->*function)(); });
}

}  // namespace

// The client's end of the connection.

class ClientConnection final : public ConnInfo {
public:
    // Returns null when there is no memory or the registration fails. A connection attempt that
    // fails still returns the object, because HasFailed has dealt with the error by then. Connect
    // therefore reports a null result itself and leaves other failures alone.
    static Held<ClientConnection> Make(ProxyApp& application, const NCAddr& peer, int32_t timeoutMs) {
        const auto made = Held<ClientConnection>::Adopt(new (std::nothrow) ClientConnection(application, peer));
        if (!made || made->Register()) return {};
        {  // before any message can come
            const std::lock_guard lock(application.m_mutex);
            application.m_connection = Held<ConnInfo>(made.get());
        }
        // Takes over the reference that was added for it before NCConnectLow, so the connection
        // lives until the attempt has ended.
        const auto connected = [](const NCEvt* event, uint32_t socket) -> int32_t {
            const auto its = Held<ClientConnection>::Adopt(reinterpret_cast<ClientConnection*>(event->refcon));
            event->err ? its->HasFailed(event->err) : its->HasConnected(socket);
            return 0;
        };
        uint32_t socket = 0;
        made->BeginConnecting();
        made->AddRef();
        // The timer starts before the attempt, so the given time covers both the connecting and
        // the wait for the greeting. A negative timeout sets no timer.
        if (timeoutMs >= 0) made->AwaitGreeting(static_cast<uint32_t>(timeoutMs));
        const MgErr err = NCConnectLow(nullptr, &peer, connected, reinterpret_cast<uint64_t>(made.get()), timeoutMs,
                                       &socket, 0, nullptr, 1);
        if (err == kErrInProgress) return made;
        // The attempt ended at once, so the callback does not take over its reference. It is given
        // back here, and the result is handled as the callback would have done.
        made->Release();
        err ? made->HasFailed(err) : made->HasConnected(socket);
        return made;
    }

private:
    ClientConnection(ProxyApp& application, const NCAddr& itsPeer)
        : ConnInfo(itsPeer, application.machine), m_application(&application) {}

    // Ends the connection when no greeting comes: some other program may listen there, which never says a word.
    void AwaitGreeting(uint32_t timeoutMs) {
        // The timer carries the cookie and the serial number instead of a pointer, and looks the
        // connection up when the time has come. A connection that has gone, or was greeted in
        // time, is left alone.
        const auto isLate = [](uint64_t cookie, uint64_t serial, uint64_t, uint64_t) {
            const Held<Connection> its = Find(static_cast<uint32_t>(cookie), serial);
            if (its && !its->IsGreeted()) its->CloseNow(kErrNetTimeout);
        };
        PostUserProcAfterDelay(timeoutMs, isLate, Cookie(), Serial());
    }
    void HasFailed(MgErr err) {
        DbgMsg(kDPrintf) << "CliNCConnectCallback: callback reports error " << err;
        CloseNow(err);
    }
    // Opens the connection on the socket before it sends, and sends the greeting before it starts
    // to read, so the client has the first word.
    void HasConnected(uint32_t socket) {
        // Requests are small messages that somebody waits for. Without this option TCP may hold
        // them back to join them with later data.
        NCSetOption(socket, kNCOptionNoDelay, 1);
        Open(socket);
        constexpr uint32_t kProtocol = 6;
        // The protocol number travels in the header field that holds the number of a request in
        // other messages. The server's greeting uses the same field for its version, which
        // HandleCompletedMessage reads.
        TCPServerPacket greeting(kTSClientSaysHeaveno, kProtocol, kTSOwnVersion);
        greeting.PutLong(kTSOwnVersion);
        greeting.PutStdString({});  // no credentials
        SendPacket(greeting);
        ReadOn();
    }

    // The order matters: until the greeting has come, anything else is refused with
    // kGreetingExpected, even a message that is out of range or meant for a server.
    MessageValidity CheckMessageValidity(uint32_t message) const override {
        if (!IsGreeted() && message != kTSServerSaysHeaveno) return MessageValidity::kGreetingExpected;
        if (message >= kTSMessages) return MessageValidity::kOutOfRange;
        return TSIsFromClient(message) ? MessageValidity::kWrongDirection : MessageValidity::kFine;
    }
    TSLogLevel LogLevel(bool isImportant) const override {
        return isImportant ? TSLogLevel::kClientImportant : TSLogLevel::kClient;
    }
    // Any complete message counts as a sign of life, whatever it says. Replies find their request
    // by the number in the header. A connection that has already lost its application drops the
    // message.
    Handled HandleCompletedMessage(AutoDSHandle<> body) override {
        const Held<ProxyApp> application = Application();
        if (!application) return Handled::kYes;
        application->HasHeard();
        switch (m_header.message) {
            case kTSServerSaysHeaveno:
                // A second greeting is ignored. HasBeenGreeted ends every waiting request with
                // success, which would be wrong for requests that wait for a real reply by now.
                if (IsGreeted()) break;
                m_peerVersion = ConvertProtocolVersionToQXVersionIfNeeded(m_header.uID);
                // The version and the greeted state are set before the waiting programs are told.
                // Their next requests go through Check, which refuses them while the connection is
                // not greeted, and are written for that version.
                SetGreeted();
                application->HasBeenGreeted();
                break;
            case kTSServerBye:
                Close(kErrConnectionClosed);
                return Handled::kLater;
            case kTSPingSend:
                SendHeader(kTSPingReturn, m_header.uID);
                break;
            case kTSSecCredentialsReturn:
                break;
            case kTSResetDownReturn:  // somebody there has reset the call
                application->EndRequest(m_header.uID, kErrCallAborted, {}, AutoDSHandle<>());
                break;
            case kTSGetVIRefReturn:
                // The long is the reference that the server has opened for this reply. It is read
                // straight from the body, since the request that would have read it is no longer
                // in the list.
                if (!application->IsAwaited(m_header.uID)) {  // nobody waits any more; frees the VI there
                    const uint32_t late = Reader(body, 0).ReadLong();
                    if (late) SendHeader(kTSReleaseRef, late);
                    break;
                }
                [[fallthrough]];
            // Answers to pings come here too. A ping of WaitForSign carries the number of its
            // request and ends it, while one of CheckPeer carries 0 and finds no request.
            default:
                application->EndRequest(m_header.uID, kErrNone, {}, std::move(body));
                break;
        }
        return Handled::kYes;
    }
    void HandleReadWithError(MgErr err, const std::string& text) override {
        const Held<ProxyApp> application = Application();
        if (!application) return;
        application->HasHeard();
        switch (m_header.message) {
            case kTSServerSaysHeaveno:
            case kTSSecCredentialsReturn:  // the server refuses to serve this client, and may say why
                // Ends the requests before closing, so the programs get the server's own error and
                // text. Closing first would end them through ConnectionIsLost, which passes no
                // text on.
                application->EndRequests(err, text);
                Close(err);
                break;
            case kTSServerBye:
                Close(err);
                break;
            default:
                // The error concerns a single request, so the connection and the other requests go
                // on.
                application->EndRequest(m_header.uID, err, text, AutoDSHandle<>());
                break;
        }
    }
    MgErr SayGoodbye() override { return SendLastHeader(kTSClientBye, 0); }
    void CloseSelf(MgErr error) override {
        TSTraceLine(TSLogLevel::kClientImportant, "Closing connection", "CLIENT closing ref=0x%08x; \"%s\"", Cookie(),
                    peerName.c_str());
        if (TSDiagnoses()) Dump("ClientConnection::CloseSelf");
        Lose(error);
    }
    // Returns a reference of its own, so the application stays alive while a message is handled,
    // even if Lose runs on another thread meanwhile.
    Held<ProxyApp> Application() {
        const std::lock_guard lock(m_applicationMutex);
        return m_application;
    }
    // The application and its connection hold references to each other. Swapping the pointer out
    // breaks this ring, and makes sure that a second call finds null and reports nothing.
    // ConnectionIsLost runs after the lock is let go.
    void Lose(MgErr err) {
        Held<ProxyApp> application;
        {
            const std::lock_guard lock(m_applicationMutex);
            std::swap(application, m_application);
        }
        if (application) application->ConnectionIsLost(err);
    }

    // Guards m_application alone. The state of the application has a mutex of its own.
    std::mutex m_applicationMutex;
    Held<ProxyApp> m_application;  // null once the connection is lost
};

// Opening.

ProxyApp::~ProxyApp() = default;

// Hands out a reference, so that callers can send without holding m_mutex, even if the connection
// is dropped from the application meanwhile.
Held<ConnInfo> ProxyApp::Its() const {
    const std::lock_guard lock(m_mutex);
    return m_connection;
}
bool ProxyApp::IsUsable() const {
    const std::lock_guard lock(m_mutex);
    return !m_isLost;
}
// False also when the peer only seems to be lost. The lost connection may take minutes to end, while the machine is
// back already, with another address or port.
bool ProxyApp::TakesPrograms() const {
    const std::lock_guard lock(m_mutex);
    return !m_isLost && !m_isSilent && !m_gaveNoSign;
}
MgErr ProxyApp::Check() const {
    const std::lock_guard lock(m_mutex);
    // A connection that is still waiting for its greeting counts as closed here, so nothing that
    // goes through Check is sent before the greeting.
    if (m_isLost || !m_connection || !m_connection->IsGreeted()) return kErrConnectionClosed;
    return m_isSilent ? kErrNoAnswer : MgErr{kErrNone};
}
uint32_t ProxyApp::PeerVersion() const {
    const Held<ConnInfo> its = Its();
    // Without a connection the own version is assumed. A packet written for it cannot leave
    // anyway, since Send finds no connection either.
    return its ? its->PeerVersion() : kTSOwnVersion;
}

// The port is a number, or the service locator of the other machine finds it by a name.
void ProxyApp::FindPort() {
    // Holds what the locator's callback needs: the place where the port is written, and a
    // reference that keeps the application alive during the search.
    struct Search {
        Held<ProxyApp> application;
        uint16_t port = 0;
    };
    uint32_t ip;
    {
        const std::lock_guard lock(m_mutex);
        ip = m_ip;
        // NewAppRefObjByTCP made this text from a number of at most 65535, or put a slash before a
        // service name. So text without a slash is plain digits, and the conversion cannot fail or
        // overflow.
        if (!port.starts_with('/')) m_port = static_cast<uint16_t>(std::stoi(port));
    }
    // Without an IP address there is nobody to ask for the port. Connect then reports the error
    // that the lookup of the machine has left.
    if (!ip || !port.starts_with('/')) return Connect();
    const auto found = [](MgErr err, uint64_t refcon) {
        // Takes ownership of the search, so it is freed when this callback returns. The work goes
        // on with Connect on the UI thread.
        const std::unique_ptr<Search> search(reinterpret_cast<Search*>(refcon));
        ProxyApp& its = *search->application;
        {
            const std::lock_guard lock(its.m_mutex);
            its.m_port = search->port;
            its.m_portError = err;
        }
        Post<ProxyApp, &ProxyApp::Connect>(its);
    };
    auto* const search = new Search{Held<ProxyApp>(this)};
    SvcLocUtil_GetServicePort(ip, port, &search->port, static_cast<uint32_t>(m_timeoutMs), found,
                              reinterpret_cast<uint64_t>(search), nullptr);
}
void ProxyApp::Connect() {
    NCAddr peer;
    MgErr err;
    {
        const std::lock_guard lock(m_mutex);
        // The last reference may have been closed while the address was being looked up. Its
        // requests have been ended already, so no connection is made.
        if (m_isLost) return;
        NCMakeAnyAddr(&peer, m_port);
        peer.ip = m_ip;
        // With an IP address the result is m_portError, which is 0 when the port is known. Without
        // one it is the error of the lookup, or kErrBadAddress if the lookup named none, so an
        // address of 0 is not tried.
        err = m_ip || m_portError ? m_portError : MgErr{kErrBadAddress};
    }
    if (err) return ConnectionIsLost(err);
    // Null means that no connection object came about, so nothing else would end the waiting
    // requests.
    if (!ClientConnection::Make(*this, peer, m_timeoutMs)) ConnectionIsLost(kErrNoMemory);
}
// Works on a thread of its own, since the resolver may take its time.
void ProxyApp::FindAndConnect() {
    CfgGetDefault(FourCC("I32 "), "server.client.checkInterval", &m_checkMs);
    CfgGetDefault(FourCC("I32 "), "server.client.checkTimeout", &m_answerMs);
    // Runs on the lookup thread or on the calling one, and adopts the reference that was added for
    // it. It writes its results under the lock and returns to the UI thread with FindPort.
    const auto find = [](void* argument) {
        const auto its = Held<ProxyApp>::Adopt(static_cast<ProxyApp*>(argument));
        // Room for a length byte and 255 characters. NewAppRefObjByTCP refuses longer machine
        // names.
        uint8_t name[256];
        NCAddr found;
        int32_t timeoutMs = its->m_timeoutMs;
        StdStringToPStr(its->machine, name);
        const MgErr err = StrToNCAddrInTime(name, 0, &timeoutMs, &found);
        if (err)
            DbgMsg(kDPrintf) << "NewAppRefObjByTCP: bad machine name (\"" << its->machine.c_str() << "\"), err=" << err;
        {
            const std::lock_guard lock(its->m_mutex);
            its->m_ip = err ? 0 : found.ip;
            its->m_portError = err;
        }
        Post<ProxyApp, &ProxyApp::FindPort>(*its);
    };
    const bool isNumber = machine.find_first_not_of("0123456789.") == std::string::npos;
    AddRef();
    // When the lookup cannot be handed over, find runs right here. On either way it runs once, and
    // uses up the one reference added above.
    if (isNumber || !NCLookUpForProgram(find, this)) find(this);
}

// Gives a program a reference to an application on another machine. An empty machine name yields
// UINT32_MAX and no error, without any connection. Otherwise the normal result is kErrInProgress,
// with the request to wait for in pending. Further programs that name the same machine, port and
// context share the connection, but each gets a reference number of its own.
MgErr NewAppRefObjByTCP(uint64_t context, const std::string& machine, uint32_t portNumber, int32_t timeoutMs,
                        uint32_t* refnum, AsyncRef** pending, const std::string& service) {
    *refnum = machine.empty() ? UINT32_MAX : 0;
    if (machine.empty()) return kErrNone;
    if (machine.size() > 255) return kErrBadAddress;
    if (service.empty() && portNumber > UINT16_MAX) return kErrBadArg;
    // The slash tells a service name from a port number: port 5000 becomes "5000", while a service
    // called 5000 becomes "/5000". FindPort relies on this.
    const std::string port = service.empty() ? std::to_string(portNumber) : "/" + service;
    std::vector<Held<ProxyApp>>& known = KnownApps();
    // Machine names are compared as text, so two names for one machine lead to two applications.
    // One that is lost or seems to be is passed over, and a new connection is made instead.
    const auto found = std::find_if(known.begin(), known.end(), [&](const Held<ProxyApp>& one) {
        return one->machine == machine && one->port == port && one->context == context && one->TakesPrograms();
    });
    const bool isNew = found == known.end();
    Held<ProxyApp> application;
    if (!isNew) {
        application = *found;
    } else {
        application = Held<ProxyApp>::Adopt(new ProxyApp(context, machine, port, timeoutMs));
        known.push_back(application);
    }
    const uint32_t made = application->NewRefnum();
    if (!made) return kErrNoMemory;
    *refnum = made;
    // The request is in the list before the search for the machine starts, so whatever comes of
    // the search, greeting or error, finds it there and ends it.
    const MgErr err = application->WaitForSign(made, timeoutMs, pending);
    if (isNew) application->FindAndConnect();
    return err;
}
uint32_t ProxyApp::NewRefnum() {
    const uint32_t refnum = NewServerRefNumber(*this);
    const std::lock_guard lock(m_mutex);
    // These numbers keep the connection open: NoteAppRefsGone closes it when this list and m_vis
    // are both empty. A number of 0 means failure and is not listed.
    if (refnum) m_refnums.push_back(refnum);
    return refnum;
}

// Waits for the greeting, or for the answer to a ping when the greeting came before.
MgErr ProxyApp::WaitForSign(uint32_t refnum, int32_t timeoutMs, AsyncRef** pending) {
    auto made = Held<RemoteRequest>::Adopt(new GetAppAsyncRef(*this, refnum));
    const uint32_t uID = Enter(made);
    // If the greeting is still to come, nothing is sent, and HasBeenGreeted or ConnectionIsLost
    // ends the request. Otherwise a ping with the number of the request goes out, and the answer
    // to it ends the request.
    if (const Held<ConnInfo> its = Its(); its && its->IsGreeted()) {
        if (const MgErr err = its->SendHeader(kTSPingSend, uID)) {
            TakeRequest(uID);
            // The program gets the error at once, so its new reference is closed again. When
            // AppDoMethod merely checks the connection, the number is 0, which m_refnums does not
            // hold.
            ReleaseAppRef(refnum);
            return err;
        }
        const auto isLate = [](uint64_t application, uint64_t request, uint64_t, uint64_t) {
            if (const Held<ProxyApp> its = FindKnown(application)) its->EndWaitForSign(static_cast<uint32_t>(request));
        };
        if (timeoutMs >= 0)
            PostUserProcAfterDelay(static_cast<uint32_t>(timeoutMs), isLate, reinterpret_cast<uint64_t>(this), uID);
    }
    made->AddRef();  // for the caller, who waits for it
    *pending = made.get();
    return kErrInProgress;
}

void ProxyApp::EndWaitForSign(uint32_t uID) {
    {
        const std::lock_guard lock(m_mutex);
        // The flag is set only when the answer is really missing. It makes TakesPrograms false, so
        // the next program opens a new connection, until HasHeard clears it.
        m_gaveNoSign |= m_waiting.contains(uID);
    }
    EndRequest(uID, kErrNoAnswer, {}, AutoDSHandle<>());
}

// Requests under way. Only the code that takes a request out of the list may end it.

uint32_t ProxyApp::Enter(const Held<RemoteRequest>& request) {
    const std::lock_guard lock(m_mutex);
    // Skips 0, which stands for messages that no request waits for, and numbers still in use after
    // the counter has wrapped. After 0xFFFFFFFF comes 0, which is skipped, and then 1 if it is
    // free.
    do {
        m_lastUID++;
    } while (!m_lastUID || m_waiting.contains(m_lastUID));
    // Notes when the waiting began, that is, when the list stopped being empty. CheckPeer must not
    // count the idle time before that as silence of the peer.
    if (m_waiting.empty()) m_waitsSinceMs = MilliSecs();
    m_waiting.emplace(m_lastUID, request);
    return m_lastUID;
}
bool ProxyApp::IsAwaited(uint32_t uID) const {
    const std::lock_guard lock(m_mutex);
    return m_waiting.contains(uID);
}
// Finding and removing happen under one lock. When a reply, a timer and a lost connection come
// together, one of them gets the request and the others get null.
Held<RemoteRequest> ProxyApp::TakeRequest(uint32_t uID) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_waiting.find(uID);
    if (found == m_waiting.end()) return {};
    const Held<RemoteRequest> request = found->second;
    m_waiting.erase(found);
    return request;
}
// Sends a request that Enter has listed already, since the reply may come before this method
// returns. Success is kErrInProgress. On other results the request is out of the list again and
// pending is left untouched.
MgErr ProxyApp::Send(const Held<RemoteRequest>& request, uint32_t uID, TCPServerPacket& message, AsyncRef** pending) {
    const Held<ConnInfo> its = Its();
    const MgErr err = its ? its->SendPacket(message) : MgErr{kErrConnectionClosed};
    if (err) {
        TakeRequest(uID);
        return err;
    }
    request->AddRef();
    *pending = request.get();
    return kErrInProgress;
}

void ProxyApp::EndRequest(uint32_t uID, MgErr err, const std::string& text, AutoDSHandle<> body) {
    const Held<RemoteRequest> request = TakeRequest(uID);
    // The request has been ended before, or there was none. Number 0 is expected here, from the
    // answers to the pings of CheckPeer, and is not logged.
    if (!request) {
        if (uID) DbgMsg(kDPrintf) << "ClientConnection: no asyncRef for uniqueID=" << uID;
        return;
    }
    if (request->EndsAnywhere()) return Finish(request, err, text, std::move(body));
    // The work is posted to the UI thread, unless the request may end on any thread. The lambda
    // holds the application, the request and the body until then, and is mutable so that the body
    // can be moved out of it.
    PostWork([self = Held<ProxyApp>(this), request, err, text, its = std::move(body)]() mutable {
        self->Finish(request, err, text, std::move(its));
    });
}
void ProxyApp::Finish(const Held<RemoteRequest>& request, MgErr err, const std::string& text, AutoDSHandle<> body) {
    const auto size = static_cast<size_t>(DSGetHandleSize(body.Get()));
    // The reply is decoded for the version of the peer, since the layout of messages depends on
    // it.
    TCPPacketInflateHelper reply(body ? *body : nullptr, size, PeerVersion(), context);
    // Asked once and kept. The caller may stop waiting at any moment, and the steps below must
    // agree on what they do.
    const bool isWanted = request->IsWanted();
    // A reply that brings a reference is read even when nobody wants it any more, so that the
    // reference is known before GiveUp is called.
    if (!err && (isWanted || request->IsReference())) err = TryMgErr([&] { return request->TakeReply(reply); });
    // The reader keeps a status of its own, which counts even when TakeReply has reported no
    // error.
    if (!err) err = reply.Status();
    // Comes before Finish, so what the request had prepared is given up before the program hears
    // of the failure.
    if (err || !isWanted) request->GiveUp();
    if (isWanted)
        request->Finish(err, text);
    else
        request->Release();  // the caller no longer waits
}
void ProxyApp::EndRequests(MgErr err, const std::string& text) {
    // The numbers are copied first, since EndRequest locks m_mutex itself and changes the list.
    // Requests that enter after the copy are not touched.
    std::vector<uint32_t> all;
    {
        const std::lock_guard lock(m_mutex);
        for (const auto& [uID, request] : m_waiting) all.push_back(uID);
    }
    for (const uint32_t uID : all) EndRequest(uID, err, text, AutoDSHandle<>());
}

void ProxyApp::HasBeenGreeted() {
    std::vector<uint32_t> all;
    {
        const std::lock_guard lock(m_mutex);
        // Everything that waits now waits for the greeting: Check refuses other requests until
        // then. So all of them can end with success and without a body.
        for (const auto& [uID, request] : m_waiting) all.push_back(uID);
    }
    for (const uint32_t uID : all) EndRequest(uID, kErrNone, {}, AutoDSHandle<>());
    Post<ProxyApp, &ProxyApp::BeginChecks>(*this);
}
void ProxyApp::ConnectionIsLost(MgErr err) {
    {
        const std::lock_guard lock(m_mutex);
        // Set before the requests end, so that a program which wakes up and tries again is
        // refused, and not entered in a list that nobody empties any more.
        m_isLost = true;
        m_connection = {};
    }
    // An error of 0 would tell the programs that their requests had succeeded, so it is replaced.
    EndRequests(err ? err : MgErr{kErrConnectionClosed});
    ForgetRefs();
    // The list may hold the last lasting reference to this application. Callers need one of their
    // own, as Lose, Post and ForgetRemoteApps have.
    std::erase_if(KnownApps(), [this](const Held<ProxyApp>& one) { return one.get() == this; });
}

// Checks whether the peer still answers while somebody waits for it.

void ProxyApp::HasHeard() {
    const std::lock_guard lock(m_mutex);
    m_lastHeardMs = MilliSecs();
    // One message takes back all doubts: a ping counts as answered, and the application accepts
    // requests and new programs again.
    m_hasPinged = m_isSilent = m_gaveNoSign = false;
}
void ProxyApp::BeginChecks() {
    // The new number ends the series of checks that ran before, because its next timer still
    // carries the old one. So two series do not go on side by side.
    CheckPeer(++m_checks);
}
// Does one check and sets the timer for the next. With an interval of 5000 ms and an answer time
// of 1000 ms, a silence of 5000 ms while a request waits sends a ping. A later check that finds
// 6000 ms or more declares the peer silent.
void ProxyApp::CheckPeer(uint64_t checks) {
    if (checks != m_checks) return;  // other checks have begun since
    bool pings = false, isSilent = false;
    Held<ConnInfo> its;
    uint32_t intervalMs;
    {
        const std::lock_guard lock(m_mutex);
        // A negative interval or answer time turns the checks off. No timer is set then, so the
        // series ends until BeginChecks starts another.
        if (m_isLost || m_checkMs < 0 || m_answerMs < 0) return;
        intervalMs = static_cast<uint32_t>(m_checkMs);
        its = m_connection;
        // Parts of a long message count as signs of life.
        const int64_t stillMs = its ? MonotonicMs() - its->MovedAt() : INT64_MAX;
        const uint32_t nowMs = MilliSecs();
        // The shortest of three times counts: since the last message, since the waiting began, and
        // since data moved. If the last message came 60000 ms ago but the first request was
        // entered 2000 ms ago, the silence is at most 2000 ms.
        const auto silenceMs = std::min<int64_t>(std::min(nowMs - m_lastHeardMs, nowMs - m_waitsSinceMs), stillMs);
        pings = !m_hasPinged && !m_waiting.empty() && silenceMs >= intervalMs;
        m_hasPinged |= pings;
        // A ping that is sent in this round cannot be found unanswered in the same round. The sum
        // is made in 64 bits, so large settings do not overflow.
        isSilent = m_hasPinged && !pings && silenceMs >= int64_t{intervalMs} + m_answerMs;
        m_isSilent |= isSilent;
    }
    if (pings && its) its->SendHeader(kTSPingSend, 0);
    // Ends the requests but leaves the connection open. If the peer speaks again, HasHeard makes
    // it usable once more.
    if (isSilent) EndRequests(kErrNoAnswer);
    const auto again = [](uint64_t application, uint64_t its, uint64_t, uint64_t) {
        if (const Held<ProxyApp> known = FindKnown(application)) known->CheckPeer(its);
    };
    // The lower limit keeps an interval of 0 from running the check without a pause.
    PostUserProcAfterDelay(std::max(intervalMs, 100u), again, reinterpret_cast<uint64_t>(this), checks);
}

// Requests of programs.

namespace {

// Copies a value, and replaces its references by those that the other machine has given. 1055: it has others.
MgErr CopyForThere(const ProxyApp& application, const TDImpPtr& type, const void* value, QXLocalValue* copy) {
    const RefnumVisitor translate = [](uint32_t* refnum, const TDImpPtr& of, void* argument) -> MgErr {
        const auto& its = *static_cast<const ProxyApp*>(argument);
        // The application's own reference has no partner there. It is sent as 0, which stands for
        // the application itself, and is not an error.
        const bool isItself = QXObjClassIsA(of.OMIdKind(), kApplicationRefClass) && its.IsOwnRefnum(*refnum);
        *refnum = its.ThereOf(*refnum);
        return *refnum || isItself ? kErrNone : MgErr{kErrNoObject};
    };
    MgErr err = copy->InitDefault();
    if (!err) err = type.CopyData(value, copy->data);
    // The references are replaced in the copy, so the program's own value keeps its numbers. The
    // cast merely suits the type of the argument, and the visitor reads the application as const
    // again.
    return err ? err : VisitAllObjRefs(type, copy->data, translate, const_cast<ProxyApp*>(&application));
}

// The values that a program sends, with their references as the other machine knows them.
struct SentEntries {
    // Entries that are to be read, or have no data, no type or no references, keep pointing at the
    // program's data. The others are pointed at a translated copy. It stops at the first error,
    // which the caller must check before it uses the entries.
    SentEntries(const ProxyApp& application, const PropEntry* given, int32_t count) : entries(given, given + count) {
        for (PropEntry& entry : entries) {
            if (entry.flags & PropEntry::kRead || !entry.data || !entry.type || !TypeHoldsObjRefs(entry.type)) continue;
            copies.push_back(std::make_unique<QXLocalValue>(entry.type));
            error = CopyForThere(application, entry.type, entry.data, copies.back().get());
            if (error) return;
            entry.data = copies.back()->data;
        }
    }
    std::vector<PropEntry> entries;
    // Held by pointer, so the copies stay in place when the vector grows. The entries point into
    // them, so this object must live until the packet is written.
    std::vector<std::unique_ptr<QXLocalValue>> copies;
    MgErr error = kErrNone;
};

}  // namespace

MgErr ProxyApp::PutValue(TCPServerPacket& packet, const TDImpPtr& type, const void* value) const {
    // Most of the work is saved for values without references, which are written straight from the
    // given memory.
    if (!TypeHoldsObjRefs(type)) {
        packet.PutData(type, value);
        return kErrNone;
    }
    QXLocalValue copy(type);
    const MgErr err = CopyForThere(*this, type, value, &copy);
    if (!err) packet.PutData(type, copy.data);
    return err;
}
bool ProxyApp::IsOwnRefnum(uint32_t refnum) const {
    const std::lock_guard lock(m_mutex);
    // Covers the references that programs got by opening the application. Those that came in
    // replies are in m_there instead.
    return std::ranges::find(m_refnums, refnum) != m_refnums.end();
}

// Reads or writes a list of properties. The packet holds the addressee, the entries and, for newer
// peers, the options, in this order. The application itself may go without a partner number, but
// other objects must have one.
MgErr ProxyApp::SendVector(uint32_t message, uint32_t refnum, int32_t classId, VectorRequest& request) {
    if (const MgErr err = Check()) return err;
    // The answer comes later over the network, so a caller that cannot wait for a pending request
    // is refused.
    if (!request.pending) return kErrNotSupported;
    const bool isItself = classId == kApplicationRefClass;
    const uint32_t there = ThereOf(refnum);
    if (!there && !isItself) return kErrNoObject;
    const auto made = Held<RemoteRequest>::Adopt(new PropAsyncRef(*this, request));
    const uint32_t uID = Enter(made);
    TCPServerPacket packet(message, uID, PeerVersion());
    PutAddressee(packet, there, classId);
    const SentEntries sent(*this, request.entries, request.count);
    if (sent.error) {
        // The request was listed to get its number for the packet. Nothing has been sent, so no
        // reply would ever take it out.
        TakeRequest(uID);
        return sent.error;
    }
    PutParamVector(packet, false, sent.entries.data(), request.count);
    // Older peers do not get this word. Of the options, a single one is passed on.
    if (packet.PeerVersion() >= kTSWithOptions) packet.PutLong(request.options & kGoOnAfterErrors);
    return Send(made, uID, packet, request.pending);
}
// Works like SendVector, but the number of the method stands between the addressee and the
// parameters.
MgErr ProxyApp::SendMethod(uint32_t message, uint32_t refnum, int32_t classId, MethodRequest& request) {
    if (const MgErr err = Check()) return err;
    if (!request.pending) return kErrNotSupported;
    const uint32_t there = ThereOf(refnum);
    if (!there && classId != kApplicationRefClass) return kErrNoObject;
    const uint32_t runVI = classId == kVIRefClass && IsRunThatClosesRef(request) ? refnum : 0;
    const auto made = Held<RemoteRequest>::Adopt(new ProxyAppMethAsyncRef(*this, request, runVI));
    const uint32_t uID = Enter(made);
    TCPServerPacket packet(message, uID, PeerVersion());
    PutAddressee(packet, there, classId);
    packet.PutLong(request.id);
    // These two messages have one more word between the number of the method and its parameters.
    if (message == kTSObjDoExternalMethodSend || message == kTSObjDoMethodSendForPlugInObject) PutInfoWord(packet, 0);
    const SentEntries sent(*this, request.parameters, request.count);
    if (sent.error) {
        TakeRequest(uID);
        return sent.error;
    }
    PutParamVector(packet, true, sent.entries.data(), request.count);
    return Send(made, uID, packet, request.pending);
}
// Newer peers get the number for the application, and number and class for everything else. Older
// peers get nothing for the application, the number alone for a VI, and number and class for other
// objects. The message must match this exactly, since no field says which form was used.
void ProxyApp::PutAddressee(TCPServerPacket& packet, uint32_t there, int32_t classId) {
    const bool isNew = packet.PeerVersion() >= kTSWithClasses;
    const bool isItself = classId == kApplicationRefClass;
    if (isNew || !isItself) packet.PutLong(there);
    if (!isItself && (isNew || classId != kVIRefClass)) packet.PutLong(static_cast<uint32_t>(classId));
}

// The class as the program knows it, by which the server finds what is asked for. A reference keeps the class that it
// came with when the program casts it.
static int32_t ClassFor(const ServerRequest& request, int32_t ofRef) {
    return request.classId ? request.classId : ofRef;
}
static bool IsPlugIn(int32_t classId) {
    return classId == kPlugInRefClass || classId == kPlugInContainerRefClass;
}
static bool IsForPlugIn(const ServerRequest& request, const QXObjRef& ref) {
    return IsPlugIn(ref.GetClassId()) || IsPlugIn(request.classId);
}
MgErr ProxyApp::VIAttrVector(VIRef& ref, VectorRequest& request) {
    return SendVector(kTSVIAttrVectorSend, ref.refnum, kVIRefClass, request);
}
MgErr ProxyApp::AppAttrVector(uint32_t refnum, VectorRequest& request) {
    return SendVector(kTSAppAttrVectorSend, refnum, kApplicationRefClass, request);
}
MgErr ProxyApp::ObjAttrVector(QXObjRef& ref, VectorRequest& request) {
    // Older peers get the general message for plug-ins as well.
    const bool isPlugIn = IsForPlugIn(request, ref) && PeerVersion() >= kTSWithClasses;
    return SendVector(isPlugIn ? kTSObjAttrVectorSendForPlugInObject : kTSObjAttrVectorSend, ref.refnum,
                      ClassFor(request, ref.GetClassId()), request);
}
MgErr ProxyApp::VIDoMethod(VIRef& ref, MethodRequest& request) {
    return SendMethod(kTSVIDoMethodSend, ref.refnum, kVIRefClass, request);
}
// Methods with large ids belong to the control's own library, which only the other machine knows.
MgErr ProxyApp::ObjDoMethod(QXObjRef& ref, MethodRequest& request) {
    const bool isNew = PeerVersion() >= kTSWithClasses;
    // The size of the id is tested first, so a plug-in's method with a large id goes out as an
    // external one: 0x80000000 is large, 0x7FFFFFFF is not. Older peers get the plain message in
    // either case.
    const uint32_t message = isNew && request.id > INT32_MAX      ? kTSObjDoExternalMethodSend
                             : isNew && IsForPlugIn(request, ref) ? kTSObjDoMethodSendForPlugInObject
                                                                  : kTSObjDoMethodSend;
    return SendMethod(message, ref.refnum, ClassFor(request, ref.GetClassId()), request);
}
MgErr ProxyApp::ProjAttrVector(uint32_t refnum, VectorRequest& request) {
    // The reference is looked up for its class, which the message needs. A number that no longer
    // leads to a project reference is refused here.
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    if (!ref) return kErrNoObject;
    return SendVector(kTSProjAttrVectorSend, refnum, ClassFor(request, ref->classId), request);
}
MgErr ProxyApp::ProjDoMethod(uint32_t refnum, MethodRequest& request) {
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    if (!ref) return kErrNoObject;
    return SendMethod(kTSProjMethSend, refnum, ClassFor(request, ref->classId), request);
}
MgErr ProxyApp::TargetAttrVector(uint32_t refnum, VectorRequest& request) {
    return SendVector(kTSQXTargetAttrVectorSend, refnum, kMachineRefClass, request);
}
MgErr ProxyApp::TargetDoMethod(uint32_t refnum, MethodRequest& request) {
    return SendMethod(kTSQXTargetMethSend, refnum, kMachineRefClass, request);
}
// Two methods concern the connection and are answered on this side. All others go to the other
// machine.
MgErr ProxyApp::AppDoMethod(uint32_t refnum, MethodRequest& request) {
    constexpr uint32_t kCheckConnection = 2039, kSetConnectionCheck = 2040;
    if (request.id == kCheckConnection) {
        {
            const std::lock_guard lock(m_mutex);
            const bool isAsked = m_answerMs >= 0;  // false: no checks, and nothing would end the waiting
            // A message that came within the answer time is proof enough. With 1000 ms allowed and
            // the last message 400 ms old, the program gets its answer without a ping.
            if (!m_isLost && !m_isSilent && (!isAsked || MilliSecs() - m_lastHeardMs <= uint32_t(m_answerMs)))
                return kErrNone;
        }
        if (const MgErr err = Check()) return err;
        // The reference number is 0 because the check opens nothing that would have to be closed
        // if it fails.
        return request.pending ? WaitForSign(0, m_answerMs, request.pending) : MgErr{kErrNotSupported};
    }
    if (request.id == kSetConnectionCheck) {
        const MethodParameters given(request);  // each parameter is followed by one that receives the old value
        int32_t before[2];
        {
            const std::lock_guard lock(m_mutex);
            before[0] = m_checkMs;
            before[1] = m_answerMs;
            // The present setting is passed along as the default, and has been saved in before for
            // the program.
            m_checkMs = given.Number(1, m_checkMs);
            m_answerMs = given.Number(3, m_answerMs);
        }
        given.Give(2, before[0]);
        given.Give(4, before[1]);
        const MgErr err = Check();
        // Starts a new series, so the new interval counts at once. A connection that is lost or
        // not greeted yet is left out. In the latter case HasBeenGreeted starts the checks later,
        // with these settings.
        if (err != kErrConnectionClosed) BeginChecks();
        return err;
    }
    return SendMethod(kTSAppDoMethodSend, refnum, kApplicationRefClass, request);
}

MgErr ProxyApp::SendCast(uint32_t message, uint32_t refnum, CastRequest& request) {
    request.refnum = 0;
    const uint32_t there = ThereOf(refnum);
    // Tested before the partner number. A lost connection has dropped its pairs, and the program
    // should hear of that and not of a bad argument.
    if (!IsUsable()) return kErrConnectionClosed;
    if (!there) return kErrBadArg;
    if (!request.pending) return kErrNotSupported;
    const auto made = Held<RemoteRequest>::Adopt(new TypeCastAsyncRef(*this, there));
    const uint32_t uID = Enter(made);
    TCPServerPacket packet(message, uID, PeerVersion());
    packet.PutLong(there);
    packet.PutTypeDescriptor(request.target);
    packet.PutTypeDescriptor(request.input);
    packet.PutLong(request.mode);
    return Send(made, uID, packet, request.pending);
}
MgErr ProxyApp::ObjRefTypeCast(QXObjRef& ref, CastRequest& request) {
    return SendCast(kTSTypeCastObjSend, ref.refnum, request);
}
MgErr ProxyApp::VIRefTypeCast(VIRef& ref, CastRequest& request) {
    return SendCast(kTSVITypeCastObjSend, ref.refnum, request);
}
MgErr ProxyApp::ProjRefTypeCast(uint32_t refnum, CastRequest& request) {
    return SendCast(kTSTypeCastProjRefSend, refnum, request);
}
MgErr ProxyApp::TargetRefTypeCast(uint32_t refnum, CastRequest& request) {
    return SendCast(kTSTypeCastQXTargetRefSend, refnum, request);
}

MgErr ProxyApp::OpenVIRefByName(const QualifiedName& name, OpenRequest& request) {
    return OpenVIRef(&name, nullptr, request);
}
MgErr ProxyApp::OpenVIRefByPath(Path path, OpenRequest& request) {
    return OpenVIRef(nullptr, path, request);
}
MgErr ProxyApp::OpenVIRef(const QualifiedName* name, Path path, OpenRequest& request) {
    constexpr uint32_t kOfPrograms = 0x1FF, kKnowsApplications = 0x09012015;
    request.ref = {};
    if (const MgErr err = Check()) return err;
    if (!request.pending) return kErrNotSupported;
    const uint32_t there = ThereOf(request.application);
    // A partner number of 0 is right when the program named no application or this very one. For
    // another reference it means that this connection does not know it.
    if (request.application && !there && !IsOwnRefnum(request.application)) return kErrNoAppRef;
    std::string text;
    if (name)
        name->ToString(&text);
    else
        text = PathRef(path).ToString();
    const TDImpPtr element = request.type.IsQXObjRefnum() ? RefnumEltTD(request.type) : request.type;
    const TDImpPtr pane = element.IsFunction() ? element : TDImpPtr();
    MgErr err = kErrNone;
    const Held<VIRef> ref = NewVIRef(text, pane, request.open & kOpenDirect, &err);
    if (err) return err;
    const auto made = Held<RemoteRequest>::Adopt(new OpenAsyncRef(*this, ref->refnum, kVIRefClass));
    const uint32_t uID = Enter(made);
    TCPServerPacket packet(kTSGetVIRefSend, uID, PeerVersion());
    const bool isNew = packet.PeerVersion() >= kTSWithClasses;
    if (packet.PeerVersion() >= kKnowsApplications) packet.PutLong(there);
    packet.PutLong(request.open & kOfPrograms);
    // The path comes first. For a name, a long of 0 takes the place of the path and the text
    // follows, in the string format that the version of the peer asks for.
    if (path)
        packet.PutPath(path);
    else
        packet.PutLong(0), isNew ? packet.PutStdString(text) : packet.PutPStr(text);
    packet.Align();
    if (request.type)
        packet.PutTypeDescriptor(isNew || !pane ? request.type : pane);
    else
        isNew ? packet.PutLong(0) : packet.PutWord(0);
    packet.PutStdString({});
    err = Send(made, uID, packet, request.pending);
    if (err != kErrInProgress) {
        made->GiveUp();
        return err;
    }
    request.ref = ref;
    return err;
}
Held<VIRef> ProxyApp::NewVIRef(const std::string& name, const TDImpPtr& pane, uint32_t options, MgErr* err) {
    VirtualInstrument* vi = nullptr;
    // Keeps what follows the last slash or colon: "C:/a/b.vi" gives "b.vi", and "/svc" gives
    // "svc". Without either, npos + 1 is 0 and the whole text stays. So the VI may be called
    // "b.vi@host:5000:" followed by the hash.
    const auto lastOf = [](const std::string& names) { return names.substr(names.find_last_of("/:") + 1); };
    const std::string hash = std::to_string(TextHash(name, false));  // VIs in two folders may have the same name
    *err = NewRemoteVI(*this, lastOf(name) + "@" + machine + ":" + lastOf(port) + ":" + hash, &vi);
    if (*err) return {};
    Held<VIRef> ref = NewStandInVIRef(err, *this, *vi, options);
    if (ref && pane) *err = ReserveRemoteVI(*ref, pane);
    if (!*err) {
        const std::lock_guard lock(m_mutex);
        // From now on this reference keeps the connection open, until ReleaseVIRef takes it out.
        m_vis.insert(ref->refnum);
        return ref;
    }
    // Undoes the steps in reverse, the reference before the VI that it refers to.
    if (ref) FreeStandInVIRef(*ref);
    DisposeRemoteVI(vi);
    return {};
}

// Finds an object on a panel of the other machine, starting from a VI or another object, at least
// one of which must have a partner there. The reference here is made first and passed to the
// program once the request is on its way.
MgErr ProxyApp::GetObjRef(FindObjRequest& request) {
    request.refnum = 0;
    if (const MgErr err = Check()) return err;
    if (!request.pending) return kErrNotSupported;
    const uint32_t vi = request.vi ? ThereOf(request.vi->refnum) : 0;
    const uint32_t object = request.object ? ThereOf(request.object->refnum) : 0;
    if (!vi && !object) return kErrBadArg;
    // The program opens this reference for itself, so it is not marked as kept, and ReleaseObjRef
    // will close it.
    const uint32_t refnum = NewObjRef(request.type.OMIdKind(), false);
    if (!refnum) return kErrNoMemory;
    const auto made = Held<RemoteRequest>::Adopt(new OpenAsyncRef(*this, refnum, request.type.OMIdKind()));
    const uint32_t uID = Enter(made);
    TCPServerPacket packet(kTSGetObjRefSend, uID, PeerVersion());
    packet.PutLong(vi);
    packet.PutLong(object);
    packet.PutTypeDescriptor(request.type);
    packet.PutLong(request.kind);
    packet.PutLong(request.order);
    packet.PutStdString({});
    packet.Align();
    // A search by names writes the count and the names, then an empty string: 2, "a", "b", "".
    // Other searches write 0 and then their single name, if there is one: 0, "a".
    const bool hasNames = request.kind == FindObjRequest::kByNames;
    packet.PutLong(hasNames ? static_cast<uint32_t>(request.names.size()) : 0);
    for (size_t i = 0; hasNames && i < request.names.size(); i++) {
        packet.PutStdString(request.names[i]);
        packet.Align();
    }
    packet.PutStdString(hasNames || request.names.empty() ? std::string() : request.names.front());
    const MgErr err = Send(made, uID, packet, request.pending);
    if (err == kErrInProgress)
        request.refnum = refnum;
    else
        made->GiveUp();
    return err;
}

// Pairs of references: one there, and one here.

namespace {

class ProxyQXObjRef final : public QXObjRef {
public:
    ProxyQXObjRef(AppRefCore* application, int32_t classId, bool itIsKept)
        : QXObjRef(application, nullptr, 0, classId), isKept(itIsKept) {}
    const bool isKept;  // the VI there keeps the reference open, and other programs get the same number
    // The object lives on the other machine, so there is no heap and no object to hand out here.
    ObjectHeap* GetHeap() const override { return nullptr; }
    BasicObject* GetObject() const override { return nullptr; }
};

// A project of the other machine, or an item in it. Here it is no more than a number.
class ProxyProjRef final : public ProjRef {
public:
    ProxyProjRef(AppRefCore& application, int32_t itsClass) : ProjRef(application, itsClass) {}
    bool HasObject() const override { return true; }
    // Two references are the same only if they are one object. HereOf hands out the same one again
    // for the same item, which makes this comparison useful.
    bool IsSameObject(const ProjRef& other) const override { return &other == this; }
    MgErr AccessProperty(VectorRequest&, PropEntry&) override { return kErrNotServed; }  // ProxyApp does that
    MgErr DoMethod(MethodRequest&) override { return kErrNotServed; }
};

}  // namespace

// Returns 0 when no number is to be had. The new object then goes away with the local reference.
uint32_t ProxyApp::NewObjRef(int32_t classId, bool isKept) {
    const auto made = Held<QXObjRef>::Adopt(new ProxyQXObjRef(this, classId, isKept));
    made->refnum = NewServerRefNumber(*made);
    return made->refnum;
}
uint32_t ProxyApp::ThereOf(uint32_t refnum) const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_there.find(refnum);
    // The cast drops the kind in the upper half of the key and leaves the other machine's number.
    // 0 means that there is no partner.
    return found == m_there.end() ? 0 : static_cast<uint32_t>(found->second);
}
uint64_t ProxyApp::KeyOf(uint32_t there, int32_t classId) {
    // The kind keeps references apart that have the same number but belong to different kinds of
    // object. VI number 5 has the key 0x200000005, project number 5 has 0x400000005.
    const uint64_t kind = QXObjClassIsA(classId, kApplicationRefClass) ? 1
                          : QXObjClassIsA(classId, kVIRefClass)        ? 2
                          : QXObjClassIsA(classId, kMachineRefClass)   ? 3
                          : IsProjRefClass(classId)                    ? 4
                                                                       : 5;
    return kind << 32 | there;
}
void ProxyApp::Pair(uint32_t refnum, uint32_t there, int32_t classId) {
    const uint64_t key = KeyOf(there, classId);
    const std::lock_guard lock(m_mutex);
    m_there[refnum] = key;
    // If several references here stand for one there, as happens with VIs, the latest takes the
    // entry. m_there still has them all.
    m_here[key] = refnum;
}
uint32_t ProxyApp::Unpair(uint32_t refnum) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_there.find(refnum);
    if (found == m_there.end()) return 0;
    const uint64_t key = found->second;
    m_there.erase(found);
    // Another reference may have taken over the key since. Its entry must stay, so it is removed
    // only if it still names this one.
    if (const auto here = m_here.find(key); here != m_here.end() && here->second == refnum) m_here.erase(here);
    return static_cast<uint32_t>(key);
}
// Translates a reference that came from the other machine. A known one yields the same number as
// before, and a new one is paired. VIs get a new reference every time, since programs close each
// of them. Returns 0 if none can be made.
uint32_t ProxyApp::HereOf(uint32_t there, const TDImpPtr& type) {
    if (!QXObjClassIsA(type.OMIdKind(), kVIRefClass)) {
        const uint64_t key = KeyOf(there, type.OMIdKind());
        // The lock ends with this block. NewRefFor may lock m_mutex itself when it makes a VI
        // reference.
        const std::lock_guard lock(m_mutex);
        if (const auto found = m_here.find(key); found != m_here.end()) return found->second;
    }
    const uint32_t refnum = NewRefFor(type);
    if (refnum) Pair(refnum, there, type.OMIdKind());
    return refnum;
}
uint32_t ProxyApp::NewRefFor(const TDImpPtr& type) {
    const int32_t classId = type.OMIdKind();
    // This number leads to the same ProxyApp but is not entered in m_refnums, so it does not keep
    // the connection open. ReleaseAppRef knows it by its pair.
    if (QXObjClassIsA(classId, kApplicationRefClass)) return NewServerRefNumber(*this);
    if (QXObjClassIsA(classId, kVIRefClass)) {
        MgErr err = kErrNone;
        const Held<VIRef> ref = NewVIRef("px", {}, 0, &err);
        return ref ? ref->refnum : 0;
    }
    if (QXObjClassIsA(classId, kMachineRefClass)) {
        const auto made = Held<TargetRef>::Adopt(new TargetRef(this, {}));
        return made->refnum = NewServerRefNumber(*made);
    }
    if (IsProjRefClass(classId)) return RegisterProjRef(*Held<ProjRef>::Adopt(new ProxyProjRef(*this, classId)));
    return NewObjRef(classId, true);
}
// Closes all references but those to VIs: programs close these, perhaps when a call has ended.
void ProxyApp::ForgetRefs() {
    std::vector<uint32_t> left;
    {
        const std::lock_guard lock(m_mutex);
        // The pairs of VIs stay in m_there, so that ReleaseVIRef still finds them. The programs'
        // own references in m_refnums are not touched either. The numbers are freed after the lock
        // has been let go.
        std::erase_if(m_there, [&](const auto& pair) {
            const bool isVI = m_vis.contains(pair.first);
            if (!isVI) left.push_back(pair.first);
            return !isVI;
        });
        m_here.clear();
    }
    for (const uint32_t refnum : left) FreeServerRefNumber(refnum);
}
void ProxyApp::ReleaseThere(uint32_t there, uint32_t message) {
    const Held<ConnInfo> its = Its();
    // A number of 0 means that there was no pair, and without a connection there is nobody to
    // tell.
    if (there && its) its->SendHeader(message, there);
}

MgErr ProxyApp::ReleaseAppRef(uint32_t refnum) {
    // A paired reference came from the other machine and is closed there too. The connection does
    // not depend on it, so NoteAppRefsGone is not needed.
    if (const uint32_t there = Unpair(refnum)) {
        ReleaseThere(there, kTSReleaseQXAppRef);
        FreeServerRefNumber(refnum);
        return kErrNone;
    }
    const Held<ProxyApp> held(this);
    {
        const std::lock_guard lock(m_mutex);
        // Removing the number decides who closes it. A second call finds nothing and reports a bad
        // argument, and does not free the number twice.
        if (!std::erase(m_refnums, refnum)) return kErrBadArg;
    }
    FreeServerRefNumber(refnum);
    NoteAppRefsGone();
    return kErrNone;
}
MgErr ProxyApp::ReleaseRef(uint32_t refnum, uint32_t message) {
    const Held<ProxyApp> held(this);  // the reference may have been the last thing that kept the application alive
    ReleaseThere(Unpair(refnum), message);
    const bool wasOpen = FreeServerRefNumber(refnum);
    // The reference is freed here in any case. The error merely says that the other machine could
    // not be told.
    if (!IsUsable()) return kErrConnectionClosed;
    return wasOpen ? MgErr{kErrNone} : kErrNoObject;  // another thread may have closed it first
}
MgErr ProxyApp::ReleaseObjRef(QXObjRef& ref) {
    // A kept reference stays open, and the program just learns whether the connection still works.
    // The others are closed on both sides.
    return static_cast<const ProxyQXObjRef&>(ref).isKept ? Check() : ReleaseObjRefCore(ref);
}
MgErr ProxyApp::ReleaseObjRefCore(QXObjRef& ref) {
    return ReleaseRef(ref.refnum, kTSReleaseObjRef);
}
MgErr ProxyApp::ReleaseProjRef(uint32_t refnum, bool) {
    return ReleaseRef(refnum, kTSReleaseProjRef);
}
MgErr ProxyApp::ReleaseTargetRef(uint32_t refnum, bool) {
    return ReleaseRef(refnum, kTSReleaseQXTargetRef);
}
MgErr ProxyApp::ReleaseVIRef(VIRef& ref) {
    const Held<ProxyApp> held(this);
    VirtualInstrument* const vi = ref.VI();
    const uint32_t there = Unpair(ref.refnum);
    // The other machine is sent no release for a reference that closes with the run of the VI.
    if (!(ref.GetFlags() & VIRef::kClosesWithRun)) ReleaseThere(there, kTSReleaseRef);
    FreeStandInVIRef(ref);
    DisposeRemoteVI(vi);
    {
        const std::lock_guard lock(m_mutex);
        m_vis.erase(ref.refnum);
    }
    NoteAppRefsGone();
    return kErrNone;
}
// Closes the connection with the last reference.
void ProxyApp::NoteAppRefsGone() {
    Held<ConnInfo> its;
    {
        const std::lock_guard lock(m_mutex);
        if (!m_refnums.empty() || !m_vis.empty()) return;
        its = m_connection;
        // Makes TakesPrograms false at once, so no program joins an application that is about to
        // close, though it is still in the list until the posted work has run.
        m_isLost = true;
    }
    // This may be called on another thread, but the list belongs to the UI thread. The lambda
    // keeps the application alive until it has been removed.
    PostWork([gone = Held(this)] {
        std::erase_if(KnownApps(), [&](const Held<ProxyApp>& one) { return one.get() == gone.get(); });
    });
    EndRequests(kErrConnectionClosed);  // some may still wait for a VI there
    // Comes after the lock is let go, since closing can lead back through Lose to
    // ConnectionIsLost, which locks m_mutex.
    if (its) its->Close();
}

bool ProxyApp::IsSameApp(const AppRefCore& other) const {
    // Compares addresses, since a machine may have several names.
    const auto address = [](const ProxyApp& one) {
        // Each address is read under its own lock, one after the other. The two locks are not held
        // together, so threads that compare the same pair in opposite order do not block each
        // other.
        const std::lock_guard lock(one.m_mutex);
        // Puts the IP address above the 16 bits of the port: 0x0A000001 and port 5000 give
        // 0x0A0000011388. The result is 0 for an application that is lost or whose address is not
        // known yet, and that one equals no other, not even itself.
        return one.m_isLost || !one.m_ip || !one.m_port ? 0 : uint64_t{one.m_ip} << 16 | one.m_port;
    };
    const auto* const its = dynamic_cast<const ProxyApp*>(&other);
    const uint64_t own = address(*this);
    return its && own && own == address(*its);
}
void ProxyApp::Dump(const char* title) const {
    const std::lock_guard lock(m_mutex);
    DbgMsg(kDPrintf) << (title ? title : "ProxyApp*") << ": @" << DbgFmtPtr(this)
                     << "; \t\tappRefCount=" << uint64_t(m_refnums.size())
                     << "; m_viroRefCount=" << uint64_t(m_vis.size())
                     << "; m_connInfo=" << DbgFmtPtr(m_connection.get());
}

void ForgetRemoteApps() {
    // Goes through a copy, because ConnectionIsLost removes the application from the list. The
    // copy also keeps each one alive during the call.
    for (const Held<ProxyApp>& one : std::vector<Held<ProxyApp>>(KnownApps()))
        one->ConnectionIsLost(kErrConnectionClosed);
}
