// Connections wait for their sockets without a thread of their own. The monitor's thread reports sockets that are ready
// and times that are over; the operation continues there, and its end goes onto a list of completions. Callbacks are
// called from that list, after the connection mutex has been released.
#include "network/connect.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <utility>

#include "mgcore/AwaitMemory.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/SystemWait.h"
#include "mgcore/ThMutex.h"
#include "mgcore/Time.h"
#include "network/ConnectPriv.h"
#include "network/notify.h"

namespace {

// The event is a full copy of what the callback needs, because the connection may already be
// deleted when the callback is called. QueueCallback fills it and NCRunCompletions hands it out;
// onMonitorThread decides which of those calls may take it.
struct Completion {
    NCEvt event;
    NCCallback callback;
    uint32_t connection;
    bool onMonitorThread;
};

// Initialize makes the one instance and Uninitialize deletes it. The configuration, the cookie jar
// and the monitor are set up later, by NCInitLocked at the first ConnectionScope, so state tells
// whether they can be used yet.
struct ConnectionManager {
    ThMutex mutex = nullptr;  // the connection mutex: guards all connections and the fields below
    enum { kNew, kReady, kFailed } state = kNew;
    MgErr initError = kErrNone;
    NCConfig config;
    CookieJar<NConnInfo*> connections;
    std::vector<uint32_t> toHandle;  // connections with events that the poll handler's thread will handle
    MagicCookie pollOccurrence = 0, pollHandler = 0;

    ThMutex completionMutex = nullptr;  // lock it last
    std::vector<Completion> completions;
    // Repeats the size of completions and is written under completionMutex. NCRunCompletions and
    // NetLoopEvent can thus see without a lock whether anything is waiting.
    std::atomic<size_t> completionCount{0};

    // AwaitTransfer waits for this number to change. NCTransfer raises it with the connection
    // mutex held, so an end between the release of the mutex and the start of the wait isn't
    // missed.
    std::atomic<uint32_t> transfers{0};  // so many have ended
};
ConnectionManager* gNet;
std::atomic<int32_t> gScopes{0};  // on all threads: the manager may only end when there are none

// Transfers may be counted after the manager has ended.
std::atomic<bool> gCounts{false};
std::atomic<uint64_t> gStats[kStatCount] = {};
void StopCounting() {
    gCounts = false;
    for (std::atomic<uint64_t>& stat : gStats) stat = 0;
}

std::atomic<bool> gDebugCallbacks{false};

void NCHandleEvents(NConnInfo* conn);

// Calls the callbacks of the list. all false: only those for the monitor's thread.
void NCRunCompletions(bool all) {
    // A batch is copied out so that callbacks run with no lock taken here. With 40 completions to
    // call, the first turn takes 32 and the next takes 8.
    Completion ours[32];
    while (gNet->completionCount) {
        size_t count;
        {
            const ThMutexScope lock(gNet->completionMutex);
            std::vector<Completion>& queue = gNet->completions;
            // Moves the completions for this caller to the front and keeps the order within both
            // groups. With all false and the queue A (monitor), B (other), C (monitor), it becomes
            // A, C, B; A and C are taken and B stays for the poll handler.
            const auto others = std::stable_partition(
                queue.begin(), queue.end(), [all](const Completion& one) { return all || one.onMonitorThread; });
            count = std::min(static_cast<size_t>(others - queue.begin()), std::size(ours));
            const auto rest = queue.begin() + static_cast<ptrdiff_t>(count);
            std::copy(queue.begin(), rest, ours);
            queue.erase(queue.begin(), rest);
            gNet->completionCount = queue.size();
        }
        // The count may be above zero although nothing is left for this caller. Without this
        // return, a call with all false would spin on the completions of other threads.
        if (!count) return;
        for (size_t i = 0; i < count; i++) ours[i].callback(&ours[i].event, ours[i].connection);
    }
}

// A time event doesn't tell which direction it belongs to, so both blocks are checked. If the read
// is due at 1000 and the write at 5000, the event at 1000 sets kReadTimeout and asks again for
// 5000. A dueMs of 0 means that there is no limit.
void CheckTimes(NConnInfo* conn) {
    const int64_t now = MonotonicMs();
    const auto check = [&](const NCParamBlock& block, ConnEvent event) {
        if (!block.dueMs) return;
        if (block.dueMs <= now)
            conn->events |= event;
        else
            NotifyAt(conn->cookie, block.dueMs);
    };
    check(conn->pbRead, kReadTimeout);
    check(conn->pbWrite, kWriteTimeout);
    // A listener may have paused after a failure.
    if (conn->state & kListening) ModifyNotify(conn->cookie, kWatchReadable);
}

// The monitor calls this.
void NetLoopEvent(uint32_t cookie, uint32_t events) {
    ThMutexAcquire(gNet->mutex);
    NConnInfo* conn = nullptr;
    CountStat(kStatEvents);
    // A result other than zero means that the cookie is unknown. This is normal when the
    // connection was closed after the monitor had noticed the event.
    if (gNet->connections.GetCookieInfo(cookie, &conn)) {
        ThMutexRelease(gNet->mutex);
        DbgMsg(kDPrintf) << "NetLoopEvent: nc=0x" << DbgFmtHex("%x", cookie) << ", no ncp, events="
                         << (events & kNotifyReadable ? "R" : "r") << (events & kNotifyWritable ? "W" : "w") << "e";
        return;
    }
    if (conn->state & (kConnecting | kListening)) {
        CountStat(conn->state & kConnecting ? kStatConnect : kStatListen);
    } else {
        if (events & kNotifyReadable) CountStat(kStatReadable);
        if (events & kNotifyWritable) CountStat(kStatWritable);
    }
    // The monitor's bits are taken over unchanged, so this relies on kNotifyReadable and
    // kNotifyWritable having the values of kReadable and kWritable. The bits are added to those
    // not handled yet, since a busy direction looks at them later.
    conn->events |= events & (kReadable | kWritable);
    if (events & kNotifyTime) CheckTimes(conn);
    const auto isHere = [](const NCParamBlock& block) { return block.callback && block.onMonitorThread; };
    // One direction for the monitor's thread is enough to handle both here. A completion for the
    // other thread then stays in the list, and the occurrence below wakes the poll handler for it.
    if (conn->onMonitorThread || isHere(conn->pbRead) || isHere(conn->pbWrite)) {
        NCHandleEvents(conn);
    } else if (conn->events) {
        // The cookie is stored and not the pointer, because the connection may be closed and
        // deleted before the poll handler gets to it.
        gNet->toHandle.push_back(cookie);
        Occur(gNet->pollOccurrence);
    }
    ThMutexRelease(gNet->mutex);
    NCRunCompletions(false);
    // The completion of the other direction may be for that thread.
    if (gNet->completionCount) Occur(gNet->pollOccurrence);
}

void NCPollHandler(void*) {
    OnOccurrence(gNet->pollHandler, 0);
    ThMutexAcquire(gNet->mutex);
    // The list is taken out as a whole because NCHandleEvents can release the mutex during a
    // transfer. NetLoopEvent may then append to toHandle, which would invalidate a loop over the
    // member itself.
    for (const uint32_t cookie : std::exchange(gNet->toHandle, {})) {
        NConnInfo* conn = nullptr;
        if (!gNet->connections.GetCookieInfo(cookie, &conn)) NCHandleEvents(conn);
    }
    ThMutexRelease(gNet->mutex);
    NCRunCompletions(true);
}

// Runs when a pending connect has an event. A writable socket means that the system's connect has
// ended, and its result is read; otherwise a handshake that was under way is continued. The mutex
// must be held, and conn must not be used afterwards, as a failure closes it.
void FinishConnect(NConnInfo* conn) {
    MgErr err;
    if (conn->events & kWritable) {
        int socketError = 0;
        socklen_t size = sizeof socketError;
        // A connect that doesn't block leaves its result in SO_ERROR. If even that can't be read,
        // errno takes its place, so the failure isn't mistaken for success.
        if (getsockopt(conn->socket->Descriptor(), SOL_SOCKET, SO_ERROR, &socketError, &size)) socketError = errno;
        if (socketError)
            DbgMsg(kDPrintf) << "FinishConnect: error on socket " << *conn->socket << ", errno = " << socketError;
        err = SockToMgErr(socketError);
        if (!err) err = RefuseItself(*conn->socket);
        if (!err) err = conn->socket->Handshake(kErrNone);
    } else {
        err = conn->socket->Handshake(kErrInProgress);
    }
    // The time limit counts only while the connect is unfinished. If it succeeds or fails in the
    // same turn in which its time is over, that result is reported.
    if (err == kErrInProgress && conn->events & kWriteTimeout) err = kErrNetTimeout;
    conn->events &= ~(kWritable | kWriteTimeout);
    if (err == kErrInProgress) {
        NCWatchPending(conn, conn->pbWrite);
        return;
    }
    ModifyNotify(conn->cookie, kIgnoreReadable);
    ModifyNotify(conn->cookie, kIgnoreWritable);
    conn->state = 0;
    // The callback is queued before the close. QueueCallback empties pbWrite, so NCCloseLow finds
    // no callback there and the caller gets the real error once, not a second completion with
    // kErrConnectionClosed.
    QueueCallback(conn->cookie, &conn->pbWrite, kNCConnected, err);
    if (err) NCCloseLow(conn->cookie);
}

// These two answer null when the connection was closed meanwhile.
NConnInfo* FinishRead(NConnInfo* conn) {
    // Copied now, since conn may be gone after NCTransfer while the completion still needs the
    // cookie.
    const uint32_t cookie = conn->cookie;
    const uint32_t what = conn->kind == kUDP ? kNCReceived : kNCRead;
    // The transfer works on a copy, because NCTransfer may release the mutex and the connection
    // may be closed and deleted meanwhile. The copy then still holds the callback and the buffer
    // for the completion.
    NCParamBlock block = conn->pbRead;
    AcceptedConn from = {};  // the sender of a datagram
    MgErr err;
    // Cleared before the transfer and not after an unfinished one, so that an event reported while
    // the mutex is free stays noted.
    conn->events &= ~kReadable;
    if (conn->kind == kUDP) {
        // For a datagram, done goes in as the room in the buffer and comes back as the result of
        // ReceiveFrom.
        block.done = block.requested;
        err = ReceiveFrom(conn, block.buffer, &block.done, &from.peer);
    } else {
        err = NCTransfer(&conn, kReading, &block);
    }
    if (conn) {
        // Looked at after the transfer, because the time may have run out while the mutex was
        // free. NCHandleEvents leaves a busy direction alone, so this is where such a timeout is
        // noticed.
        const bool isOver = conn->events & kReadTimeout;
        if (err == kErrInProgress && !isOver) {
            conn->pbRead = block;
            ModifyNotify(cookie, kWatchReadable);
            return conn;
        }
        if (err == kErrInProgress) {
            err = kErrNetTimeout;
            ModifyNotify(cookie, kIgnoreReadable);
            // Bytes that these modes don't deliver are kept for the next read.
            if (conn->kind == kTCP && (block.mode == kNCReadCRLF || block.mode == kNCReadBuffered)) {
                // If a kNCReadCRLF read has 7 bytes when its time is over, they go to pushback,
                // and the callback gets kErrNetTimeout with done 0. In the other modes it would
                // get the timeout together with done 7. The bytes must be saved before done is
                // cleared, as done is their number.
                conn->pushback.Set(block.buffer, block.done);
                block.done = 0;
            }
        }
        conn->events &= ~(kReadable | kReadTimeout);
        conn->state &= ~kReading;
        conn->pbRead = {};
    }
    // Also reached when conn is null. NCCloseLow queues nothing for a busy direction, so this is
    // the one completion of such a read.
    QueueCallback(cookie, &block, what, err, &from);
    return conn;
}

// Goes the way of FinishRead, but without pushback: after a timeout the callback gets done as it
// stands. An unfinished block is put back into pbWrite, so that the next writable event continues
// from it.
NConnInfo* FinishWrite(NConnInfo* conn) {
    const uint32_t cookie = conn->cookie;
    NCParamBlock block = conn->pbWrite;
    conn->events &= ~kWritable;
    MgErr err = NCTransfer(&conn, kWriting, &block);
    if (conn) {
        const bool isOver = conn->events & kWriteTimeout;
        if (err == kErrInProgress && !isOver) {
            conn->pbWrite = block;
            ModifyNotify(cookie, kWatchWritable);
            return conn;
        }
        if (err == kErrInProgress) {
            err = kErrNetTimeout;
            ModifyNotify(cookie, kIgnoreWritable);
        }
        conn->events &= ~(kWritable | kWriteTimeout);
        conn->state &= ~kWriting;
        conn->pbWrite = {};
    }
    QueueCallback(cookie, &block, kNCWritten, err);
    return conn;
}

// Needs the connection mutex, which a transfer may release for a while. The connection may be
// deleted in here, so callers must not touch conn afterwards.
void NCHandleEvents(NConnInfo* conn) {
    if (conn->state & kConnecting) return FinishConnect(conn);  // may end the connection
    if (conn->state & kListening) {
        if (conn->events & (kReadable | kReadTimeout)) ListenAccept(conn);
        return;
    }
    // A thread that is transferring in a direction looks at that direction's events when it is done.
    const auto isReady = [&](ConnState direction, uint16_t events) {
        // conn is captured by reference and tested first, because FinishRead may set it to null
        // just before the write direction is checked.
        return conn && conn->state & direction && !(conn->busy & direction) && conn->events & events;
    };
    if (isReady(kReading, kReadable | kReadTimeout)) conn = FinishRead(conn);
    if (isReady(kWriting, kWritable | kWriteTimeout)) FinishWrite(conn);
}

// A new setting needs a row here and an int32_t field in NCConfig; the Bool keys are read into
// such fields too. NCInitLocked calls this once, so later changes of the configuration have no
// effect on a running manager.
void ReadConfig(NCConfig* config) {
    const struct {
        CfgTypeOf<int32_t> type;
        const char* name;
        int32_t* value;
    } keys[] = {
        {FourCC("Bool"), "DNSLookupEnabled", &config->lookUp},
        {FourCC("Bool"), "SocketSetReuseAddr", &config->reuseAddr},
        {FourCC("Bool"), "SocketSetReuseAddrMcast", &config->reuseAddrMcast},
        {FourCC("Bool"), "IsolateListenerAccept", &config->isolateAccept},
        {FourCC("I32 "), "SocketListenBacklog", &config->backlog},
        {FourCC("I32 "), "SocketSendBufferSize", &config->sendBuffer},
        {FourCC("I32 "), "SocketRecvBufferSize", &config->receiveBuffer},
        {FourCC("I32 "), "SocketSendChunkSize", &config->sendChunk},
    };
    for (const auto& key : keys) CfgGetDefault(key.type, key.name, key.value);
}

// Starts the monitor at the first use, so that programs without connections don't have its thread.
MgErr NCInitLocked() {
    // This block runs once. A failure is kept in initError and given to every later scope, without
    // another attempt. The jar comes before the monitor, because NetLoopEvent looks up cookies in
    // it as soon as events arrive.
    if (gNet->state == ConnectionManager::kNew) {
        ReadConfig(&gNet->config);
        MgErr err = gNet->connections.Create();
        if (err)
            DbgMsg(kDWarn) << "NCInit: Couldn't alloc new cookie jar";
        else
            err = InitNotify(NetLoopEvent);
        gNet->initError = err;
        gNet->state = err ? ConnectionManager::kFailed : ConnectionManager::kReady;
    }
    return gNet->initError;
}

class ConnectionManager_Service final : public RefcountedServiceObject_T<ConnectionManager_Service> {
    const char* GetName() const override { return "ConnectionManager"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetOccurrenceManagerService()); }
    MgErr Initialize() override {
        gNet = new ConnectionManager;
        AllowNameLookUps();
        MgErr err = ThMutexCreate(&gNet->mutex, "connections");
        if (!err) err = ThMutexCreate(&gNet->completionMutex, "completions");
        if (!err && !(gNet->pollOccurrence = AllocOccur())) {
            DbgMsg(kDWarn) << "NCInit: Couldn't alloc gPoll occurrence";
            err = kErrNoMemory;
        }
        if (!err && !(gNet->pollHandler = AllocOccurHdlr(gNet->pollOccurrence, NCPollHandler, nullptr))) {
            DbgMsg(kDWarn) << "NCInit: Couldn't alloc gPoll oHdlr";
            err = kErrNoMemory;
        }
        // Uninitialize copes with a half-built manager: it checks for a null mutex, an invalid jar
        // and zero occurrences. It leaves gNet null, so later scopes answer kErrGeneric.
        if (err)
            Uninitialize();
        else
            OnOccurrence(gNet->pollHandler, 1);
        return err;
    }
    // The order matters: connections are closed while the monitor still runs, their callbacks are
    // called, then the monitor and the look-ups end, and the shared objects go last.
    MgErr Uninitialize() override {
        const auto isReady = [] {
            if (!gNet->mutex) return false;
            const ThMutexScope lock(gNet->mutex);
            return gNet->state == ConnectionManager::kReady;
        };
        if (!isReady()) FinishNameLookUps();  // a look-up may have been the first use
        // Asked again, since a look-up that was just finished may have made the manager ready.
        if (isReady()) {
            // Listeners and callbacks may make new connections meanwhile.
            for (int turn = 0; turn < 10 && gNet->connections.JarSize(); turn++) {
                CookieList open;
                gNet->connections.GetCookieList(&open);
                // The list is a snapshot. Closing a listener also closes the connections it has
                // accepted, so a cookie may be gone by its turn; NCClose then returns an error,
                // which doesn't matter here. At most 10 turns are made, in case new connections
                // keep appearing.
                for (int32_t i = 0; i < CookieListCount(&open); i++) NCClose(CookieListGetAt(&open, i));
                CookieListDispose(&open);
            }
            NCRunCompletions(true);
            UninitNotify();
            FinishNameLookUps();
            FinishTLS();
        }
        constexpr int32_t kMostMs = 5000;
        // A scope still uses gNet in its destructor, so the threads inside one get time to leave.
        // The wait is limited to 5000 short sleeps.
        for (int32_t waited = 0; gScopes && waited < kMostMs; waited++) ThSleep(1);
        if (gNet->connections.IsValid()) gNet->connections.Dispose();
        if (gNet->pollHandler) DeallocOccurHdlr(gNet->pollHandler);
        if (gNet->pollOccurrence) DeallocOccur(gNet->pollOccurrence);
        ThMutexDestroy(gNet->completionMutex);
        ThMutexDestroy(gNet->mutex);
        delete std::exchange(gNet, nullptr);
        StopCounting();
        AllowSystemWaits();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetConnectionManagerService() {
    return ConnectionManager_Service::Instance();
}

ConnectionScope::ConnectionScope() {
    // Counted before gNet is looked at, so that Uninitialize sees this thread while it waits. When
    // there is a manager, the mutex is held until the destructor, even if the status is an error.
    gScopes++;
    if (gNet) ThMutexAcquire(gNet->mutex);
    m_status = gNet ? NCInitLocked() : MgErr{kErrGeneric};
}
// The mutex is released before the callbacks, which may open scopes of their own. The scope is
// uncounted last, because NCRunCompletions still needs gNet.
ConnectionScope::~ConnectionScope() {
    if (gNet) {
        ThMutexRelease(gNet->mutex);
        NCRunCompletions(m_all);
    }
    gScopes--;
}
NConnInfo* ConnectionScope::Find(uint32_t cookie) {
    NConnInfo* conn = nullptr;
    if (m_status) return nullptr;
    if (const MgErr err = gNet->connections.GetCookieInfo(cookie, &conn)) {
        DbgMsg(kDPrintf) << "NConnInfo: gNCJar.GetCookieInfo returned error " << err << ".";
        return nullptr;
    }
    // A scope that touched a connection not bound to the monitor's thread calls every waiting
    // callback at its end; otherwise it leaves those for other threads in the list. The pointer
    // returned is good only while the mutex is held.
    m_all |= !conn->onMonitorThread;
    return conn;
}

void ConnectionScope::AwaitTransfer() {
    // The number must be read before the mutex is released; read later, it could already include
    // the awaited end and the wait would go on. The end of a transfer on any connection wakes
    // this, and conn may be deleted meanwhile, so the caller must look again.
    const uint32_t before = gNet->transfers;
    ThMutexRelease(gNet->mutex);
    gNet->transfers.wait(before);
    ThMutexAcquire(gNet->mutex);
}

const NCConfig& ConnConfig() {
    return gNet->config;
}
void CountStat(ConnStat stat, uint64_t number) {
    if (gCounts.load(std::memory_order_relaxed)) gStats[stat] += number;
}

// Needs the connection mutex. On success the connection is registered under its cookie and lives
// until NCCloseLow or the last NCTransfer deletes it; on failure out is left alone.
MgErr NCNewConnInfo(ConnKind kind, int32_t onMonitorThread, NConnInfo** out) {
    NConnInfo* const conn = new (std::nothrow) NConnInfo;
    if (!conn) return kErrNoMemory;
    conn->kind = kind;
    conn->onMonitorThread = onMonitorThread != 0;
    conn->cookie = gNet->connections.NewCookie(conn);
    if (!conn->cookie) {
        delete conn;
        return kErrNoMemory;
    }
    *out = conn;
    return kErrNone;
}

NCParamBlock NCNewParamBlock(const NConnInfo* conn, const void* buffer, uint32_t requested, int32_t timeoutMs,
                             NCCallback callback, uint64_t refcon, uint32_t mode) {
    NCParamBlock block;
    block.callback = callback;
    block.refcon = refcon;
    // The const is cast away because reads and writes share one kind of block.
    block.buffer = static_cast<uint8_t*>(const_cast<void*>(buffer));
    block.requested = requested;
    block.mode = mode;
    block.timeoutMs = timeoutMs;
    // A blocked thread must be woken even while the user interface is busy.
    block.onMonitorThread = conn->onMonitorThread || callback == NCBlockingCallback;
    return block;
}

// With the clock at 10000 and a timeout of 2500, dueMs becomes 12500. Zero and negative timeouts
// leave dueMs unset, so CheckTimes passes over them.
void NCArmTimeout(const NConnInfo* conn, NCParamBlock* block) {
    if (block->timeoutMs <= 0) return;
    block->dueMs = MonotonicMs() + block->timeoutMs;
    NotifyAt(conn->cookie, block->dueMs);
}

// A timeout of 0 means not to wait at all and fails at once; a negative one waits without limit.
// The socket says which readiness it needs, because a handshake may have to read while connecting
// or writing.
MgErr NCWatchPending(const NConnInfo* conn, const NCParamBlock& block) {
    if (!block.timeoutMs) return kErrNetTimeout;
    if (conn->socket->WaitsForReadable()) ModifyNotify(conn->cookie, kWatchReadable);
    if (conn->socket->WaitsForWritable()) ModifyNotify(conn->cookie, kWatchWritable);
    return kErrInProgress;
}

void QueueCallback(uint32_t connection, NCParamBlock* block, uint32_t what, MgErr err, const AcceptedConn* accepted) {
    // Emptying the block makes sure that an operation ends once: a second call with the same block
    // finds no callback and returns.
    const NCParamBlock ended = std::exchange(*block, {});
    if (!ended.callback) return;
    Completion one = {};
    one.callback = ended.callback;
    one.connection = connection;
    one.onMonitorThread = ended.onMonitorThread;
    one.event.what = what;
    one.event.err = err;
    one.event.refcon = ended.refcon;
    one.event.requested = ended.requested;
    one.event.done = ended.done;
    one.event.buffer = ended.buffer;
    if (accepted) {
        one.event.connection = accepted->connection;
        one.event.peer = accepted->peer;
    }
    AwaitMemory([&] {  // without the mutex, so that finished operations can continue and free memory
        const ThMutexScope lock(gNet->completionMutex);
        gNet->completions.push_back(one);
        gNet->completionCount = gNet->completions.size();
    });
}

// Marks the direction as busy and does the transfer, without the mutex if the socket isn't
// secured. The caller must hold the mutex and pass a copy of the block. Afterwards *var is null if
// the connection was closed meanwhile.
MgErr NCTransfer(NConnInfo** var, ConnState direction, NCParamBlock* block) {
    NConnInfo* const conn = *var;
    const bool lets = !conn->socket->IsSecure();  // a secured connection can be used by one thread at a time
    conn->busy |= direction;
    if (lets) ThMutexRelease(gNet->mutex);
    MgErr err = direction == kReading ? NCReadLow(*conn->socket, conn->pushback, block)
                                      : NCWriteLow(*conn->socket, block);
    if (lets) ThMutexAcquire(gNet->mutex);
    conn->busy &= ~direction;
    gNet->transfers++;
    gNet->transfers.notify_all();
    if (!conn->isClosed) return err;
    // NCCloseLow leaves a busy connection to its transfers. If a read and a write are both
    // running, the first to end finds the other bit still set, and the second deletes the
    // connection.
    if (!conn->busy) delete conn;
    *var = nullptr;
    // A transfer that was complete keeps its own result; one that would have to go on can't, and
    // reports the close.
    return err == kErrInProgress ? MgErr{kErrConnectionClosed} : err;
}

// Ends the waiting operations with kErrConnectionClosed, removes the cookie and deletes the
// connection, or leaves that to a running transfer. Needs the mutex; the callbacks are only
// queued, so none of them runs in the middle of this.
MgErr NCCloseLow(uint32_t cookie) {
    NConnInfo* conn = nullptr;
    if (gNet->connections.GetCookieInfo(cookie, &conn)) return kErrBadArg;
    StopNotify(cookie);
    if (conn->accepted)
        for (const AcceptedConn& one : *conn->accepted) NCCloseLow(one.connection);
    const uint32_t read = conn->state & kListening ? kNCAccepted : conn->kind == kTCP ? kNCRead : kNCReceived;
    const uint32_t write = conn->state & kWriting ? kNCWritten : kNCConnected;
    // A busy direction is skipped, since the thread in NCTransfer reports its end. Queuing it here
    // as well would call the callback twice.
    if (!(conn->busy & kReading)) QueueCallback(cookie, &conn->pbRead, read, kErrConnectionClosed);
    if (!(conn->busy & kWriting)) QueueCallback(cookie, &conn->pbWrite, write, kErrConnectionClosed);
    const MgErr err = gNet->connections.DisposeCookie(cookie);
    if (conn->busy) {
        conn->isClosed = true;
        // Ends a transfer to the peer. A transfer from the peer ends by itself. Shutting the socket for reading would
        // be wrong: the peer would not learn that there is room again, and would wait.
        shutdown(conn->socket->Descriptor(), SHUT_WR);
    } else {
        if (conn->IsOpen()) conn->socket->Close();
        delete conn;
    }
    return err;
}

// When data arrive that nobody can read any more, the system drops what it hasn't sent yet. So they are read for a
// moment; then the system does the rest.
static void CloseAfterReading(int descriptor) {
    constexpr int64_t kLongestMs = 500;
    constexpr int kEnd = 1;  // the end of the data counts as a byte
    // Tells the peer that no more data follow. This end mark takes one place in the send queue,
    // which is why the loop stops at kEnd: 3001 means that 3000 bytes are still unconfirmed, 1
    // that just the mark is.
    shutdown(descriptor, SHUT_WR);
    uint8_t dropped[0x4000];
    for (const int64_t start = MonotonicMs(); MonotonicMs() - start < kLongestMs;) {
        const ssize_t size = recv(descriptor, dropped, sizeof dropped, MSG_DONTWAIT);
        // A size of 0 means that the peer has ended its side. EAGAIN only means that nothing has
        // arrived yet, so waiting can still help; other errors end the loop.
        const bool goesOn = size > 0 || (size < 0 && errno == EAGAIN);
        int underway = 0;
        if (!goesOn || ioctl(descriptor, SIOCOUTQ, &underway) || underway <= kEnd) break;
        if (size > 0) continue;
        if (IsNotifyThread()) break;  // waiting here would hold up all other connections
        ThSleep(1);
    }
    close(descriptor);
}

// Works in two scopes, so that the clean-up callback runs without the mutex while the connection
// still exists. The callback is taken out under the mutex, so two closing threads can't both call
// it.
MgErr NCClose(uint32_t connection) {
    void (*cleanUp)(uint64_t) = nullptr;
    uint64_t argument = 0;
    bool onMonitorThread;
    {
        ConnectionScope scope;
        NConnInfo* const conn = scope.Find(connection);
        if (!conn) return scope.Status() ? scope.Status() : MgErr{kErrBadArg};
        cleanUp = std::exchange(conn->cleanUp, nullptr);
        argument = conn->cleanUpArgument;
        onMonitorThread = conn->onMonitorThread;
    }
    if (cleanUp) cleanUp(argument);
    int descriptor = -1;
    MgErr err;
    {
        ConnectionScope scope;
        if (!onMonitorThread) scope.DeliverAll();
        // Looked up again, because the callback or another thread may have closed the connection
        // between the scopes.
        const NConnInfo* const conn = scope.Find(connection);
        // NCCloseLow may close the socket. A duplicate descriptor keeps it open for
        // CloseAfterReading, which can take half a second and so runs after the mutex is released.
        // If the duplication fails, descriptor is -1 and that step is skipped.
        if (conn && conn->kind == kTCP && conn->IsOpen() && !(conn->state & (kConnecting | kListening)))
            descriptor = fcntl(conn->socket->Descriptor(), F_DUPFD_CLOEXEC, 0);
        err = NCCloseLow(connection);
    }
    if (descriptor >= 0) CloseAfterReading(descriptor);
    return err;
}

MgErr NCSetConnCleanUpCallBack(uint32_t connection, void (*callback)(uint64_t argument), uint64_t argument) {
    ConnectionScope scope;
    NConnInfo* const conn = scope.Find(connection);
    if (!conn) return scope.Status() ? scope.Status() : MgErr{kErrBadArg};
    if (conn->cleanUp) {
        DbgMsg(kDWarn) << "NCSetConnCleanUpCallBack : We only have room for one clean-up callback.";
        return kErrGeneric;
    }
    if (!callback) {
        DbgMsg(kDWarn) << "NCSetConnCleanUpCallBack : Can't set a null clean-up callback.";
        return kErrBadArg;
    }
    conn->cleanUp = callback;
    conn->cleanUpArgument = argument;
    return kErrNone;
}

// Uses the mutex directly and not a ConnectionScope, so that a mere question doesn't start the
// monitor.
bool NCIsConnection(uint32_t connection) {
    if (!gNet) return false;
    const ThMutexScope lock(gNet->mutex);
    return connection && gNet->state == ConnectionManager::kReady && gNet->connections.IsACookie(connection);
}
MgErr NCGetRawNetObject(uint32_t connection, int32_t* descriptor) {
    *descriptor = -1;
    if (!gNet) return kErrBadArg;
    const ThMutexScope lock(gNet->mutex);
    NConnInfo* conn = nullptr;
    if (gNet->state != ConnectionManager::kReady || gNet->connections.GetCookieInfo(connection, &conn))
        return kErrBadArg;
    // A connection without a socket isn't an error: the answer is kErrNone with a descriptor of
    // -1.
    if (conn->socket) *descriptor = conn->socket->Descriptor();
    return kErrNone;
}

// The first call without stop switches counting on, even if it then fails for lack of room. A
// caller can thus pass just count to learn how many values there are.
MgErr NCGetStatistics(double* values, uint32_t capacity, uint32_t* count, int32_t stop) {
    ConnectionScope scope;
    if (scope.Status()) return scope.Status();
    if (stop) {
        StopCounting();
        return kErrNone;
    }
    if (!values && !count) return kErrBadArg;
    gCounts = true;
    if (count) *count = kStatCount;
    if (capacity < kStatCount || !values) return kErrBadArg;
    // Reading a number also resets it, so a caller gets what was counted since the last call. If
    // 12 events were counted and then 5, two calls give 12 and 5.
    for (auto& stat : gStats) *values++ = static_cast<double>(stat.exchange(0));
    return kErrNone;
}

int32_t NCDebugCallbacksEnabled(void) {
    return gDebugCallbacks;
}
void NCSetDebugCallbacks(int32_t on) {
    gDebugCallbacks = on != 0;
}

// The order of the rows matters: kErrBadAddress becomes EADDRNOTAVAIL and not EACCES, because that
// row comes first. The EMFILE row marks the end for MgToSockErr and must stay in front of the rows
// meant for SockToMgErr alone.
static constexpr struct {
    int systemError;
    MgErr err;
} kSocketErrors[] = {
    // MgToSockErr takes the first row that fits.
    {0, kErrNone},
    {EAGAIN, kErrInProgress}, {EINPROGRESS, kErrInProgress},
    {ENOBUFS, kErrNoNetBuffers}, {ENOMEM, kErrNoNetBuffers},
    {EADDRNOTAVAIL, kErrBadAddress}, {EACCES, kErrBadAddress},
    {ECONNRESET, kErrConnectionClosed}, {EPIPE, kErrConnectionClosed}, {EINVAL, kErrConnectionClosed},
    {ETIMEDOUT, kErrNetTimeout},
    {EADDRINUSE, kErrAddressInUse},
    {ECONNABORTED, kErrConnectionAborted},
    {ECONNREFUSED, kErrConnectionRefused},
    {ENOTCONN, kErrNotConnected},
    {EISCONN, kErrAlreadyConnected},
    // Only the rows above are used in that direction.
    {EMFILE, kErrTooManyFiles},
    {ENOTSOCK, kErrBadArg}, {EDESTADDRREQ, kErrBadArg}, {EPROTOTYPE, kErrBadArg}, {ENOPROTOOPT, kErrBadArg},
    {EPROTONOSUPPORT, kErrBadArg}, {ESOCKTNOSUPPORT, kErrBadArg},
    {EMSGSIZE, kErrMessageTooLong},
    {EOPNOTSUPP, kErrNoSuchProtocol}, {EPFNOSUPPORT, kErrNoSuchProtocol}, {EAFNOSUPPORT, kErrNoSuchProtocol},
    {ENETDOWN, kErrNetworkDown}, {ENETUNREACH, kErrNetworkDown}, {ENETRESET, kErrNetworkDown},
    {ESHUTDOWN, kErrNetworkDown}, {EHOSTDOWN, kErrNetworkDown}, {EHOSTUNREACH, kErrNetworkDown},
    {EALREADY, kErrNetBusy},
};

MgErr SockToMgErr(int systemError) {
    // EAGAIN and EINPROGRESS are part of normal waiting and would flood the log.
    if (gDebugCallbacks && systemError && systemError != EAGAIN && systemError != EINPROGRESS)
        DbgMsg(kDPrintf) << "SockToMgErr: sErr=" << systemError << ": " << strerror(systemError);
    for (const auto& row : kSocketErrors)
        if (row.systemError == systemError) return row.err;
    DbgMsg(kDWarn) << "SockToMgErr: bogus? sErr=" << systemError << ": " << strerror(systemError) << "\"";
    return kErrGeneric;
}

int MgToSockErr(MgErr err) {
    for (const auto& row : kSocketErrors) {
        // Errors found only below this row get the fallback: kErrBadArg becomes EOPNOTSUPP, not
        // ENOTSOCK.
        if (row.systemError == EMFILE) break;
        if (row.err == err) return row.systemError;
    }
    DbgMsg(kDWarn) << "MgToSockErr: " << err << " -> EOPNOTSUPP";
    return EOPNOTSUPP;
}

// The entry points below take no arguments and do no network work. Those that call this log the
// attempt and answer kErrNotSupported; the last three answer kErrBadArg silently.
static MgErr Illegal(const char* text) {
    DbgMsg(kDWarn) << text;
    return kErrNotSupported;
}
MgErr NCConnect(void) { return Illegal("Illegal entry attempt in NCConnect"); }
MgErr NCConnectTo(void) { return Illegal("Illegal entry attempt in NCConnect"); }
MgErr NCRead(void) { return Illegal("Illegal entry attempt in NCRead"); }
MgErr NCWrite(void) { return Illegal("Illegal entry attempt in NCWrite"); }
MgErr NCCreateListener(void) { return Illegal("Illegal entry into NCCreateListener"); }
MgErr NCAbortListener(void) { return Illegal("Illegal entry in NCAbortListener"); }
MgErr NCStrToIP(void) { return Illegal("Illegal entry attempt in NCStrToIP"); }
MgErr NCIPToStr(void) { return Illegal("Illegal entry attempt in NCIPToStr"); }
MgErr NCMTU(void) { return kErrBadArg; }
MgErr NCGetWinsockMessageQueueStats(void) { return kErrBadArg; }
MgErr NCModifyWinsockNotifications(void) { return kErrBadArg; }
