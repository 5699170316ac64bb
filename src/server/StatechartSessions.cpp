/*
 * Keeps a table of debug sessions, keyed by a VI's identity and the text of an instance GUID, and
 * passes news between charts and the host. A chart's calls find or make its session, store what
 * has changed there, and then send news through gSend. The host's operations come in the other
 * direction: they change the connection state or fire the occurrence on which a chart may wait.
 * Sessions are held by shared pointers, so one that is removed while another thread uses it lives
 * until that thread lets go. Neither the table's mutex nor a session's is held while news is sent.
 */
#include "server/StatechartSessions.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/QXGuid.h"
#include "qxrt/Statecharts.h"
#include "server/References.h"
#include "vi/VI.h"

#define SC_NOT_SERVED(name)   \
    MgErr name() {            \
        return kErrNotServed; \
    }
SC_NOT_SERVED(SCLaunchTransConfigDlg)
SC_NOT_SERVED(SCCanLaunchConfigDialog)
SC_NOT_SERVED(SCBypassConfigDialogLock)
SC_NOT_SERVED(SCRestoreConfigDialogLock)
SC_NOT_SERVED(SCRegisterDialogForNode)
SC_NOT_SERVED(SCUnregisterDialogForNode)
SC_NOT_SERVED(SCHasConfigDialog)
SC_NOT_SERVED(SCGetConfigHilightColor)
SC_NOT_SERVED(SCErrWdwAddVIToList)
SC_NOT_SERVED(SCErrWdwRemVIFromList)
SC_NOT_SERVED(SCFindTriggerInit)
SC_NOT_SERVED(SCInvalidateSearchResult)
SC_NOT_SERVED(SCCorrectStub)
SC_NOT_SERVED(SCOrientLogicNode)
SC_NOT_SERVED(SCDbgNewSessionID)
SC_NOT_SERVED(SCDbgNewInstance)
SC_NOT_SERVED(SCDbgViewGAWindow)

namespace {

// Another thread may replace it at any moment, so Send reads it once and tests and calls that same
// copy.
std::atomic<StatechartSend> gSend;

// A session starts disconnected. Connect makes it connected, the first news that is sent after
// that makes it synchronised, and Disconnect takes it back from either state.
class Session : public std::enable_shared_from_this<Session> {
public:
    Session(LinkIdentity itsVI, std::string itsInstance) : vi(std::move(itsVI)), instance(std::move(itsInstance)) {}
    ~Session() {
        DeallocOccur(occurrence);
        if (m_data) QxVariantDestroy(m_data);
    }
    const LinkIdentity vi;
    const std::string instance;
    const MagicCookie occurrence = AllocOccur();
    std::atomic<bool> endsWithVI{false};  // the execution system tells the session of the end

    MgErr Send(StatechartNews news, uint32_t id = 0, uint32_t code = 0, uint32_t* wait = nullptr) const {
        const StatechartSend send = gSend;
        return send ? send(vi, instance, news, id, code, wait) : MgErr{kErrNotServed};
    }

    // Sends news to the host. The first news after a host has connected tells it everything, and the chart waits until
    // the host has seen that.
    void Tell(StatechartNews news, uint32_t id, uint32_t code, uint32_t* wait) {
        // The state is copied and the lock dropped before sending, because a host that reads the
        // session from within the call needs the same mutex.
        const State state = GetState();
        if (state == kSynchronised) Send(news, id, code, wait);
        // In the connected state the news itself isn't sent, since kSynchronise makes the host
        // read everything. If that fails, the session stays connected and the next news tries
        // again.
        if (state != kConnected || Send(StatechartNews::kSynchronise)) return;
        const std::lock_guard hold(m_mutex);
        // The state is tested again because Disconnect may have come during the send. Then wait
        // stays 0, and the chart doesn't wait for a host that has gone.
        if (m_state == kConnected) m_state = kSynchronised, *wait = 1;
    }
    void Note(uint32_t id, uint32_t code) {
        constexpr uint32_t kLast = 12;
        const std::lock_guard hold(m_mutex);
        if (!code || code > kLast) return;
        // Odd codes enter a scope and the even code after each leaves it. Code 3 with id 7 adds
        // {7, 3}; code 4 with id 7 removes the first {7, 3}. Leaving a scope that isn't open
        // changes nothing.
        if (code % 2) return m_open.push_back({id, code});
        const auto entered = std::find_if(m_open.begin(), m_open.end(), [&](const StatechartScope& one) {
            return one.id == id && one.code + 1 == code;
        });
        if (entered != m_open.end()) m_open.erase(entered);
    }
    MgErr Take(ConstQxVariantRef data) {
        const std::lock_guard hold(m_mutex);
        return QxVariantCopy(data, &m_data);
    }
    // Both parts are copied under one lock. The list is filled even when copying the data fails.
    MgErr Copy(std::vector<StatechartScope>* open, QxVariant** data) const {
        const std::lock_guard hold(m_mutex);
        if (open) *open = m_open;
        return data ? QxVariantCopy(m_data, data) : MgErr{kErrNone};
    }
    void Connect() {
        Send(StatechartNews::kReconnected);
        const std::lock_guard hold(m_mutex);
        // A session that is already connected or synchronised keeps its state.
        if (m_state == kDisconnected) m_state = kConnected;
    }
    void Disconnect() {
        {
            const std::lock_guard hold(m_mutex);
            m_state = kDisconnected;
        }
        // Comes after the change of state, so that a chart that wakes up and sends news finds the
        // session disconnected.
        Occur(occurrence);
    }

private:
    enum State { kDisconnected, kConnected, kSynchronised };
    State GetState() const {
        const std::lock_guard hold(m_mutex);
        return m_state;
    }
    mutable std::mutex m_mutex;  // guards the members below; nothing is sent under it
    State m_state = kDisconnected;
    std::vector<StatechartScope> m_open;
    QxVariant* m_data = nullptr;
};
using SessionRef = std::shared_ptr<Session>;

class Sessions {
public:
    static Sessions& All() {
        // Never destroyed, so threads that still run while the process ends can use it.
        static auto* const sessions = new Sessions;
        return *sessions;
    }
    SessionRef Find(const LinkIdentity& vi, const std::string& instance) {
        const std::lock_guard hold(m_mutex);
        const auto found = m_sessions.find({vi, instance});
        return found == m_sessions.end() ? nullptr : found->second;
    }
    // Two threads may both make a session for the same key. The table keeps the first; the other
    // thread drops its own and gets the one from the table, so kAttached is sent once for each
    // session that is entered.
    SessionRef FindOrMake(const LinkIdentity& vi, const std::string& instance) {
        if (SessionRef known = Find(vi, instance)) return known;
        SessionRef made = std::make_shared<Session>(vi, instance);
        {
            const std::lock_guard hold(m_mutex);
            const auto [at, isNew] = m_sessions.emplace(std::pair(vi, instance), made);
            if (!isNew) return at->second;
        }
        // Sent after the session is in the table and the lock is free, so that the host can look
        // it up at once.
        made->Send(StatechartNews::kAttached);
        return made;
    }
    void Remove(const Session* session) {
        SessionRef kept;  // destroyed after the lock
        const std::lock_guard hold(m_mutex);
        // The pointer is only compared with those in the table, never followed.
        const auto found = std::find_if(m_sessions.begin(), m_sessions.end(),
                                        [session](const auto& one) { return one.second.get() == session; });
        if (found == m_sessions.end()) return;
        kept = found->second;
        m_sessions.erase(found);
    }
    // Gives a copy, so that callers can send news without the lock. Sessions made afterwards
    // aren't in it.
    std::vector<SessionRef> List() {
        const std::lock_guard hold(m_mutex);
        std::vector<SessionRef> all;
        for (const auto& one : m_sessions) all.push_back(one.second);
        return all;
    }

private:
    std::mutex m_mutex;
    std::map<std::pair<LinkIdentity, std::string>, SessionRef> m_sessions;
};

// The session of the calling chart. Throws.
SessionRef SessionOf(const uint32_t* vi, const void* instance) {
    const Held<VIRef> ref = ResolveVIRef(*vi);
    const VirtualInstrument* const caller = ref ? ref->VI() : nullptr;
    if (!caller) {
        DbgMsg(kDWarn) << "No caller in CreateDBG_SESSION_ID?!";
        ThrowMgErr(kErrBadArg, "Unable to get VI pointer from VIReference");
    }
    QXGuidType guid;
    // The instance comes as the raw bytes of a GUID. They are copied because nothing promises that
    // the pointer is aligned for the type.
    std::memcpy(&guid, instance, sizeof guid);
    char text[kGuidTextSize];
    QXGuidToString(guid, text);
    // The host has to use exactly this spelling of the GUID, as Find compares the texts.
    return Sessions::All().FindOrMake(caller->Identity(), text);
}

}  // namespace

static void EndSession(void* session) {
    Sessions::All().Remove(static_cast<Session*>(session));
}

MgErr SCDbgNotify(const uint32_t* vi, const void* instance, uint32_t id, uint32_t code, uint32_t* wait,
                  MagicCookie* occurrence) {
    *wait = 0;
    *occurrence = 0;
    // The answers are cleared before this, so a chart whose call fails isn't told to wait.
    return TryMgErr([&] {
        const SessionRef session = SessionOf(vi, instance);
        // The exchange lets only the first notification register the clean-up, however many
        // threads come at once. The plain pointer stays good because the table holds the session
        // until EndSession removes it.
        if (!session->endsWithVI.exchange(true)) RTSetCleanupProc(EndSession, session.get(), kCleanOnIdle);
        *occurrence = session->occurrence;
        // Must come before Tell: the host reads the list of open scopes when it gets the news.
        session->Note(id, code);
        session->Tell(StatechartNews::kScope, id, code, wait);
    });
}

MgErr SCDbgUpdateGencodeCluster(const uint32_t* vi, const void* instance, uint32_t id, ConstQxVariantRef data,
                                uint32_t* wait, MagicCookie* occurrence) {
    *wait = 0;
    *occurrence = 0;
    return TryMgErr([&] {
        const SessionRef session = SessionOf(vi, instance);
        *occurrence = session->occurrence;
        // News goes out only when the new data has been stored. A failed copy is not reported to
        // the chart.
        if (!session->Take(data)) session->Tell(StatechartNews::kData, id, 0, wait);
    });
}

void SetStatechartSend(StatechartSend send) {
    gSend = send;
}
void HandleStatechartRTOp(const LinkIdentity& vi, const std::string& instance, uint32_t op) {
    // Operations for a session that doesn't exist are dropped without a message.
    const SessionRef session = Sessions::All().Find(vi, instance);
    if (!session) return;
    if (op == kStatechartConnect)
        session->Connect();
    else if (op == kStatechartDisconnect)
        session->Disconnect();
    else if (op == kStatechartFire)
        Occur(session->occurrence);
    else
        DbgMsg(kDWarn) << "Received unknown statechart RT protocol op " << op;
}
void ReconnectStatechartSessions(uint64_t context) {
    for (const SessionRef& session : Sessions::All().List())
        if (session->vi.GetContext() == context) session->Connect();
}
void DisconnectAllStatechartSessions() {
    for (const SessionRef& session : Sessions::All().List()) session->Disconnect();
}
MgErr GetStatechartDebugState(const LinkIdentity& vi, const std::string& instance, std::vector<StatechartScope>* open,
                              QxVariant** data) {
    const SessionRef session = Sessions::All().Find(vi, instance);
    return session ? TryMgErr([&] { return session->Copy(open, data); }) : MgErr{kErrBadArg};
}
