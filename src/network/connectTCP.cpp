// Opening connections, reading and writing, listeners. Each operation first tries to finish at once.
#include <netinet/tcp.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <new>
#include <utility>

#include "mgcore/AwaitMemory.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/Time.h"
#include "network/ConnectPriv.h"
#include "network/notify.h"
#include "qxrt/Errors.h"

// the system binds no address in 0.0.0.1 to 0.255.255.255
constexpr uint32_t kLowestAddress = 0x01000000;
// The wait after a failed accept. The pending client keeps the listener readable, so trying again
// at once would keep the thread busy for as long as the reason lasts.
constexpr int32_t kAcceptPauseMs = 100;

sockaddr_in ToSystemAddress(uint32_t ip, uint16_t port) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(ip);
    address.sin_port = htons(port);
    return address;
}
NCAddr FromSystemAddress(const sockaddr_in& address) {
    // Clearing leaves kind at 0, the kind that CheckKind accepts, and makes the result comparable
    // by NCAddrEqual.
    NCAddr result = {};
    result.ip = ntohl(address.sin_addr.s_addr);
    result.port = ntohs(address.sin_port);
    return result;
}

MgErr BindSocket(const QXSocket& socket, uint32_t ip, uint16_t port) {
    // Address 0 stands for all addresses of this machine and is let through.
    if (ip && ip < kLowestAddress) return kErrBadAddress;
    const sockaddr_in address = ToSystemAddress(ip, port);
    return bind(socket.Descriptor(), reinterpret_cast<const sockaddr*>(&address), sizeof address) ? SockToMgErr(errno)
                                                                                                  : MgErr{kErrNone};
}
MgErr GetBoundAddress(const QXSocket& socket, NCAddr* out) {
    *out = {};
    sockaddr_in address = {};
    socklen_t size = sizeof address;
    if (getsockname(socket.Descriptor(), reinterpret_cast<sockaddr*>(&address), &size)) return SockToMgErr(errno);
    // Another family would have another layout, and its bytes would be taken for an address and a
    // port.
    if (address.sin_family != AF_INET) return kErrNoIPv4Socket;
    *out = FromSystemAddress(address);
    return kErrNone;
}

// The system may give a connection the very port of this machine that it is to reach, when nobody listens there.
MgErr RefuseItself(QXSocket& socket) {
    sockaddr_in address = {};
    socklen_t size = sizeof address;
    NCAddr own;
    // If either end can't be determined, the connection is let through: this check is meant for
    // one special case and must not fail others.
    if (GetBoundAddress(socket, &own)) return kErrNone;
    if (getpeername(socket.Descriptor(), reinterpret_cast<sockaddr*>(&address), &size)) return kErrNone;
    const NCAddr peer = FromSystemAddress(address);
    if (!NCAddrEqual(&own, &peer)) return kErrNone;
    socket.SetOption(SOL_SOCKET, SO_LINGER, linger{1, 0});  // else the port would stay occupied for a minute
    return kErrConnectionRefused;
}

// Prepares a socket for use by the manager. After a failure the socket is closed but the
// connection still exists, so the caller must end it with NCCloseLow.
MgErr NCStartNotify(NConnInfo* conn, const char* who) {
    QXSocket& socket = *conn->socket;
    // Reading and writing depend on this: they try at once and must get an error instead of
    // waiting when the system has no data or no room.
    MgErr err = SockToMgErr(socket.SetNonBlocking(true));
    if (err) DbgMsg(kDWarn) << who << ": SetNonBlock failed: err=" << err;
    if (!err) {
        const NCConfig& config = ConnConfig();
        // A negative size leaves the system's own choice. A size that the system refuses is no
        // reason to give up the connection, so the result is ignored.
        if (config.sendBuffer >= 0) socket.SetOption(SOL_SOCKET, SO_SNDBUF, config.sendBuffer);
        if (config.receiveBuffer >= 0) socket.SetOption(SOL_SOCKET, SO_RCVBUF, config.receiveBuffer);
        err = StartNotify(socket.Descriptor(), conn->cookie);
        if (err) DbgMsg(kDWarn) << who << ": Notify failed: err=" << err;
    }
    if (err) socket.Close();
    return err;
}

MgErr NewNetObject(NConnInfo* conn, bool reusesPort) {
    // The kind of the connection must be set before, since it selects datagrams or a stream.
    conn->socket.reset(new (std::nothrow) QXSocket(AF_INET, conn->kind == kUDP ? SOCK_DGRAM : SOCK_STREAM, 0));
    if (!conn->socket) return kErrNoMemory;
    if (!conn->socket->IsValid()) return SockToMgErr(errno);
    const NCConfig& config = ConnConfig();
    // This has to happen before the socket is bound, or it has no effect on the bind. A failure is
    // only logged, because the bind may still succeed.
    if ((reusesPort || config.reuseAddr || (conn->multicastMode && config.reuseAddrMcast)) &&
        conn->socket->SetOption(SOL_SOCKET, SO_REUSEADDR, 1))
        DbgMsg(kDWarn) << "SetSockOpt(SOL_SOCKET, SO_REUSEADDR) failed with " << errno;
    return NCStartNotify(conn, "NewNetObject");
}

// Two other kinds are known but not offered, which gives a different error from a kind that nobody
// knows.
static MgErr CheckKind(const NCAddr& address) {
    constexpr uint32_t kIrDA = 1, kBluetooth = 2;
    if (!address.kind) return kErrNone;
    if (address.kind == kIrDA || address.kind == kBluetooth) return kErrNoSuchProtocol;
    DbgMsg(kDWarn) << "unkown protocol family";
    return kErrBadArg;
}

static MgErr OpenUDP(NConnInfo* conn, const NCAddr& local, uint16_t* portOut) {
    MgErr err = BindSocket(*conn->socket, local.ip, local.port);
    // Without this option the system refuses to send to broadcast addresses.
    if (!err && conn->socket->SetOption(SOL_SOCKET, SO_BROADCAST, 1)) err = SockToMgErr(errno);
    // With port 0 the system picks a free one, and this is how the caller learns which. If the
    // question fails, the port is given as 0.
    if (!err && portOut) {
        NCAddr bound;
        err = GetBoundAddress(*conn->socket, &bound);
        *portOut = bound.port;
    }
    return err;
}

static MgErr StartConnect(NConnInfo* conn, const NCAddr* local, const NCAddr& remote) {
    QXSocket& socket = *conn->socket;
    // Only the port of the local address is used; the system chooses the address that suits the
    // route.
    if (local && local->port)
        if (const MgErr err = BindSocket(socket, 0, local->port)) return err;
    if (!remote.port) return kErrBadAddress;
    const sockaddr_in address = ToSystemAddress(remote.ip, remote.port);
    const int result = Uninterrupted([&] {
        // Counted inside, so that each repetition after an interruption counts as a connect of its
        // own.
        CountStat(kStatConnects);
        return socket.Connect(reinterpret_cast<const sockaddr*>(&address), sizeof address);
    });
    if (!result) return RefuseItself(socket);
    const MgErr err = SockToMgErr(socket.LastError());
    // The usual case for another machine: the socket doesn't block, so the end is reported later
    // through pbWrite, which NCConnectLow has filled in before.
    if (err == kErrInProgress) return NCWatchPending(conn, conn->pbWrite);
    DbgMsg(kDPrintf) << "NCConnectLow: connect returned err =" << err;
    return err;
}

MgErr NCConnectLow(const NCAddr* local, const NCAddr* remote, NCCallback callback, uint64_t refcon, int32_t timeoutMs,
                   uint32_t* connection, uint32_t reserved, uint16_t* portOut, int32_t onMonitorThread) {
    if (connection) *connection = 0;
    if (reserved) return kErrNotSupported;
    // With a remote address this opens a TCP connection, without one a UDP socket on the local
    // address.
    const NCAddr* const address = remote ? remote : local;
    if (!address || !connection || timeoutMs < -1) return kErrBadArg;
    if (const MgErr err = CheckKind(*address)) return err;
    ConnectionScope scope;
    if (scope.Status()) return scope.Status();
    if (!onMonitorThread) scope.DeliverAll();
    NConnInfo* conn;
    if (const MgErr err = NCNewConnInfo(remote ? kTCP : kUDP, onMonitorThread, &conn)) return err;
    // Connecting uses the record for writing. That can't clash with a write, since FindForTransfer
    // refuses transfers while kConnecting is set.
    conn->pbWrite = NCNewParamBlock(conn, nullptr, 0, timeoutMs, callback, refcon);
    MgErr err = NewNetObject(conn);
    if (!err) err = remote ? StartConnect(conn, local, *remote) : OpenUDP(conn, *local, portOut);
    if (!err || err == kErrInProgress) *connection = conn->cookie;  // set before the callback can be called
    if (err == kErrInProgress) {
        conn->state = kConnecting;
        NCArmTimeout(conn, &conn->pbWrite);
        return err;
    }
    // The operation has ended at once, so its result is the return value. The record is cleared so
    // that no callback remains for it.
    conn->pbWrite = {};
    if (err) NCCloseLow(conn->cookie);
    return err;
}

MgErr NCAcceptConn(QXSocket* given, uint32_t* connection) {
    // Taken over before anything is checked, so that each return below frees the socket.
    std::unique_ptr<QXSocket> socket(given);
    if (!socket || !socket->IsValid() || !connection) return kErrBadArg;
    *connection = 0;
    ConnectionScope scope;
    if (scope.Status()) return scope.Status();
    NConnInfo* conn;
    if (const MgErr err = NCNewConnInfo(kTCP, false, &conn)) return err;
    // From here on the connection owns the socket, and NCCloseLow is what ends both.
    conn->socket = std::move(socket);
    if (const MgErr err = NCStartNotify(conn, "NCAcceptConn")) {
        NCCloseLow(conn->cookie);
        return err;
    }
    *connection = conn->cookie;
    return kErrNone;
}

// Finds a TCP connection, and checks that the direction is free: only an operation that waits for the peer keeps it. A
// thread that is transferring will be done at once.
static MgErr FindForTransfer(ConnectionScope& scope, uint32_t cookie, ConnState direction, NConnInfo** out) {
    // The connection is looked up again after each wait, since it may have been closed meanwhile.
    // The result can therefore be null when an error is returned.
    NConnInfo* conn;
    while ((conn = *out = scope.Find(cookie)) && conn->busy & direction) scope.AwaitTransfer();
    if (scope.Status()) return scope.Status();
    if (!conn || conn->kind != kTCP) return kErrBadArg;
    if (!conn->IsOpen()) return kErrConnectionClosed;
    if (conn->state & kListening) return kErrBadArg;
    // Reading and writing have a bit each, so one read and one write can be pending together.
    // While connecting, both are refused.
    return conn->state & (kConnecting | direction) ? MgErr{kErrNetBusy} : MgErr{kErrNone};
}

// The caller must not take more than Size(). The bytes aren't moved, only the start advances; once
// all are taken, the buffer is reset.
void PushbackBuffer::Take(void* out, size_t size) {
    memcpy(out, Data(), size);
    taken += size;
    if (!Size()) *this = {};
}
// Replaces the whole content, so NCReadLow calls it only when nothing is left inside. If bytes
// remain after Take, the request is full and holds no line end, and neither call of Set is
// reached.
void PushbackBuffer::Set(const uint8_t* from, size_t size) {
    bytes.assign(from, from + size);
    taken = 0;
}

// The position behind the first carriage return and line feed from start on, or 0.
static uint32_t FindLineEnd(const uint8_t* text, uint32_t start, uint32_t size) {
    while (start < size) {
        // In "ab\r\ncd" the carriage return is at 2 and the result is 4. In "\r\r\n" the first one
        // has no line feed behind it, so the search goes on at 1 and gives 3.
        const auto* const cr = static_cast<const uint8_t*>(memchr(text + start, '\r', size - start));
        if (!cr) return 0;
        start = static_cast<uint32_t>(cr - text) + 1;
        if (start < size && text[start] == '\n') return start + 1;
    }
    return 0;
}

// Reads as much as is there without waiting. Progress is kept in the record, so after
// kErrInProgress the same record can be passed again and the read goes on where it stopped.
MgErr NCReadLow(QXSocket& socket, PushbackBuffer& pushback, NCParamBlock* operation) {
    NCParamBlock& block = *operation;
    // The last byte of the searched part may be a carriage return.
    const uint32_t searched = block.done ? block.done - 1 : 0;
    // Bytes that an earlier read left over come before those of the socket, or the stream would
    // get out of order.
    if (pushback.Size()) {
        auto size = static_cast<uint32_t>(std::min<size_t>(block.requested, pushback.Size()));
        const uint32_t lineEnd = block.mode == kNCReadCRLF ? FindLineEnd(pushback.Data(), 0, size) : 0;
        if (lineEnd) size = lineEnd;
        pushback.Take(block.buffer, size);
        // Set and not added: there can be pushed back bytes only on the first attempt, when
        // nothing has been read yet. An operation that goes on waiting has emptied the buffer.
        block.done = size;
        if (lineEnd) return kErrNone;
    }
    MgErr err = kErrNone;
    // A request of 0 bytes doesn't reach the socket. Otherwise its result of 0 would look like the
    // end of the stream.
    while (!err && block.done < block.requested) {
        const ssize_t size = Uninterrupted([&] {
            CountStat(kStatRecvs);
            return socket.Recv(block.buffer + block.done, block.requested - block.done);
        });
        if (size > 0) {
            CountStat(kStatBytesReceived, static_cast<uint64_t>(size));
            block.done += static_cast<uint32_t>(size);
        } else {
            // A result of 0 means that the peer has finished sending, a negative one that there is
            // no data now or that the connection has failed.
            err = size ? SockToMgErr(socket.LastError()) : MgErr{kErrConnectionClosed};
            if (size && err != kErrInProgress)
                DbgMsg(kDPrintf) << "NCReadLow socket (" << socket << ") returned err=" << err;
        }
    }
    if (block.mode == kNCReadCRLF) {
        // Searched before the error is looked at, so that a line which came just before the end is
        // still delivered; the next read meets the error again. With "GET\r\nHo" the caller gets 5
        // bytes, and "Ho" waits for the next read.
        if (const uint32_t lineEnd = FindLineEnd(block.buffer, searched, block.done)) {
            pushback.Set(block.buffer + lineEnd, block.done - lineEnd);
            block.done = lineEnd;
            return kErrNone;
        }
    }
    // The request is full or the connection has failed. In the second case done still tells how
    // many bytes arrived before.
    if (err != kErrInProgress) return err;
    if (block.mode == kNCReadImmediate && block.done) return kErrNone;
    // There is time left to wait, so the bytes read so far stay in the caller's buffer.
    if (block.timeoutMs) return err;
    // These two modes give all or nothing. Without time to wait, the part that arrived is put back
    // and 0 bytes are reported, so the next read finds it again. In the standard mode the part is
    // delivered along with the timeout.
    if (block.mode == kNCReadBuffered || block.mode == kNCReadCRLF) {
        pushback.Set(block.buffer, block.done);
        block.done = 0;
    }
    return kErrNetTimeout;
}

MgErr NCRead2(uint32_t connection, void* buffer, uint32_t* count, int32_t timeoutMs, NCCallback callback,
              uint64_t refcon, uint32_t mode) {
    // The count is cleared before the arguments are checked, so that an error never leaves the
    // requested size looking like bytes that were read.
    const uint32_t wanted = count ? std::exchange(*count, 0) : 0;
    if (timeoutMs < -1 || mode > kNCReadImmediate || !count || (!buffer && wanted)) return kErrBadArg;
    ConnectionScope scope;
    NConnInfo* conn;
    if (const MgErr err = FindForTransfer(scope, connection, kReading, &conn)) return err;
    NCParamBlock block = NCNewParamBlock(conn, buffer, wanted, timeoutMs, callback, refcon, mode);
    // Set before the transfer, so that a second read gets kErrNetBusy instead of taking bytes from
    // the middle of this one.
    conn->state |= kReading;
    const MgErr err = NCTransfer(&conn, kReading, &block);
    if (err == kErrInProgress) {
        // The record is copied to the connection, because the local one ends with this call. The
        // count stays 0 for now; the callback brings the final one.
        conn->pbRead = block;
        ModifyNotify(connection, kWatchReadable);
        NCArmTimeout(conn, &conn->pbRead);
        return err;
    }
    // NCTransfer may set the pointer to null, and then there is no state left to reset.
    if (conn) conn->state &= ~kReading;
    *count = block.done;
    return err;
}

MgErr NCGetReadStatus(uint32_t connection, uint32_t* done, uint32_t* requested) {
    ConnectionScope scope;
    const NConnInfo* const conn = scope.Find(connection);
    if (!conn) return scope.Status() ? scope.Status() : MgErr{kErrBadArg};
    if (!conn->IsOpen()) return kErrConnectionClosed;
    // There is progress to tell only while a read is pending. After its end this gives kErrBadArg.
    if (!(conn->state & kReading)) return kErrBadArg;
    *done = conn->pbRead.done;
    *requested = conn->pbRead.requested;
    return kErrNone;
}

// The counterpart of NCReadLow: it sends until everything is handed to the system or the system
// has no room, and can go on later from done.
MgErr NCWriteLow(QXSocket& socket, NCParamBlock* operation) {
    NCParamBlock& block = *operation;
    uint32_t sends = 0;
    while (block.done < block.requested) {
        uint32_t size = block.requested - block.done;
        // A positive setting limits each send. With 1000, a write of 2500 bytes becomes sends of
        // 1000, 1000 and 500.
        if (const int32_t chunk = ConnConfig().sendChunk; chunk > 0)
            size = std::min(size, static_cast<uint32_t>(chunk));
        const ssize_t sent = Uninterrupted([&] {
            CountStat(kStatSends);
            sends++;
            return socket.Send(block.buffer + block.done, size);
        });
        if (sent < 0) {
            const int systemError = socket.LastError();
            const MgErr err = SockToMgErr(systemError);
            // The system's buffer is full. If the caller doesn't want to wait, that is a timeout,
            // and done tells how much was accepted.
            if (err == kErrInProgress) return block.timeoutMs ? err : MgErr{kErrNetTimeout};
            DbgMsg(kDPrintf) << "NCWriteLow socket (" << socket << ") returned err=" << err
                             << " [syserr = " << systemError << "]... nSends=" << sends << "; done=" << block.done
                             << "; req=" << block.requested;
            return err;
        }
        CountStat(kStatBytesSent, static_cast<uint64_t>(sent));
        block.done += static_cast<uint32_t>(sent);
    }
    return kErrNone;
}

// Runs as NCRead2 does, with the bit and the record for writing, so it doesn't disturb a pending
// read. A write of 0 bytes succeeds at once on an open connection that is free for writing.
MgErr NCWrite2(uint32_t connection, const void* buffer, uint32_t* count, int32_t timeoutMs, NCCallback callback,
               uint64_t refcon) {
    const uint32_t wanted = count ? std::exchange(*count, 0) : 0;
    if (timeoutMs < -1 || !count || (!buffer && wanted)) return kErrBadArg;
    ConnectionScope scope;
    NConnInfo* conn;
    if (const MgErr err = FindForTransfer(scope, connection, kWriting, &conn)) return err;
    NCParamBlock block = NCNewParamBlock(conn, buffer, wanted, timeoutMs, callback, refcon);
    conn->state |= kWriting;
    const MgErr err = NCTransfer(&conn, kWriting, &block);
    if (err == kErrInProgress) {
        conn->pbWrite = block;
        ModifyNotify(connection, kWatchWritable);
        NCArmTimeout(conn, &conn->pbWrite);
        return err;
    }
    if (conn) conn->state &= ~kWriting;
    *count = block.done;
    return err;
}

MgErr NCSetOption(uint32_t connection, uint32_t option, uint32_t value) {
    ConnectionScope scope;
    NConnInfo* const conn = scope.Find(connection);
    if (!conn) return scope.Status() ? scope.Status() : MgErr{kErrBadArg};
    if (!conn->IsOpen()) return kErrConnectionClosed;
    // Any pending operation refuses the option, and so does a listener, whose state is never 0
    // while it listens.
    if (conn->state) return kErrNetBusy;
    if (option != kNCOptionNoDelay) return kErrBadArg;
    // Any value other than 0 switches the option on.
    return conn->socket->SetOption(IPPROTO_TCP, TCP_NODELAY, int{value != 0}) ? SockToMgErr(errno) : MgErr{kErrNone};
}

void NCWatchPeer(uint32_t connection) {
    constexpr int kEachSeconds = 20;
    ConnectionScope scope;
    NConnInfo* const conn = scope.Find(connection);
    if (!conn || !conn->IsOpen()) return;
    // The first question is sent after 20 seconds of silence, and further ones follow every 20
    // seconds while no answer comes. How many may stay unanswered is left to the system's setting.
    conn->socket->SetOption(SOL_SOCKET, SO_KEEPALIVE, 1);
    conn->socket->SetOption(IPPROTO_TCP, TCP_KEEPIDLE, kEachSeconds);
    conn->socket->SetOption(IPPROTO_TCP, TCP_KEEPINTVL, kEachSeconds);
}
uint32_t NCPeerSilenceMs(uint32_t connection) {
    ConnectionScope scope;
    NConnInfo* const conn = scope.Find(connection);
    if (!conn || !conn->IsOpen()) return 0;
    // Both times are in milliseconds, and the smaller one belongs to the latest sign of life. With
    // the last acknowledgement 9000 ms ago and the last data 300 ms ago, the result is 300.
    tcp_info info = {};
    socklen_t size = sizeof info;
    if (getsockopt(conn->socket->Descriptor(), IPPROTO_TCP, TCP_INFO, &info, &size)) return 0;
    // Received data alone may not count as an acknowledgement.
    return std::min(info.tcpi_last_ack_recv, info.tcpi_last_data_recv);
}

// The steps depend on their order: the option for the port must come before the bind, and the port
// is known after it. listen is the last step that can fail, so no client gets connected to a
// listener that is given up again.
static MgErr CreateListener(const NCAddr* local, uint32_t* listener, int32_t onMonitorThread, uint16_t* portOut,
                            bool reusesPort) {
    if (!local || !listener) return kErrBadArg;
    *listener = 0;
    if (const MgErr err = CheckKind(*local)) return err;
    ConnectionScope scope;
    if (scope.Status()) return scope.Status();
    NConnInfo* conn;
    if (const MgErr err = NCNewConnInfo(kTCP, onMonitorThread, &conn)) return err;
    // Holds clients that are accepted while no program waits for one.
    conn->accepted = new (std::nothrow) std::deque<AcceptedConn>;
    MgErr err = conn->accepted ? NewNetObject(conn, reusesPort) : MgErr{kErrNoMemory};
    if (!err) err = BindSocket(*conn->socket, local->ip, local->port);
    NCAddr bound = {};
    if (!err && portOut) err = GetBoundAddress(*conn->socket, &bound);
    if (!err && listen(conn->socket->Descriptor(), ConnConfig().backlog)) err = SockToMgErr(errno);
    if (err) {
        NCCloseLow(conn->cookie);
        return err;
    }
    if (portOut) *portOut = bound.port;
    // This state lets NCWaitOnListen take the connection and makes FindForTransfer refuse it.
    conn->state = kListening;
    // Watching begins before anybody calls NCWaitOnListen, so early clients are accepted and
    // queued.
    ModifyNotify(conn->cookie, kWatchReadable);
    *listener = conn->cookie;
    return kErrNone;
}
MgErr NCCreateListener2(const NCAddr* local, uint32_t* listener, int32_t onMonitorThread, uint16_t* portOut) {
    return CreateListener(local, listener, onMonitorThread, portOut, false);
}
MgErr NCCreateListenerAgain(const NCAddr* local, uint32_t* listener, int32_t onMonitorThread, uint16_t* portOut) {
    return CreateListener(local, listener, onMonitorThread, portOut, true);
}
// Accepts one client and makes a connection of it. kErrInProgress means that nobody is waiting
// now, which ListenAccept treats as a normal end.
static MgErr AcceptOne(const NConnInfo* listener, AcceptedConn* out) {
    sockaddr_in address = {};
    std::unique_ptr<QXSocket> socket;
    const int accepted = Uninterrupted([&] {
        socklen_t size = sizeof address;
        CountStat(kStatAccepts);
        socket.reset(listener->socket->Accept(reinterpret_cast<sockaddr*>(&address), &size));
        // A connection that went away before it was accepted is no failure of the listener.
        if (socket && !socket->IsValid() && errno == ECONNABORTED) errno = EINTR;
        // A null socket means a lack of memory. It must not count as a failed call, because errno
        // would then be an old value.
        return socket && !socket->IsValid() ? -1 : 0;
    });
    // If the attempts ended with an interruption, the listener is just watched again, as if no
    // client were there.
    if (accepted < 0) return errno == EINTR ? MgErr{kErrInProgress} : SockToMgErr(errno);
    if (!socket) return kErrNoMemory;
    NConnInfo* conn;
    // The new connection gets its callbacks on the same thread as the listener. If it can't be
    // made, the accepted socket is closed on return, and the client sees the connection end.
    if (const MgErr err = NCNewConnInfo(kTCP, listener->onMonitorThread, &conn)) return err;
    conn->socket = std::move(socket);
    if (const MgErr err = NCStartNotify(conn, "NCAcceptConn")) {
        NCCloseLow(conn->cookie);
        return err;
    }
    *out = {conn->cookie, FromSystemAddress(address)};
    return kErrNone;
}

// False while so many clients wait for the listener's program that they would take the last sockets from everybody
// else: the program may be busy for hours, and those who give up still count. Not earlier, since the system keeps only
// a few more waiting, and forgets others that believe they are connected.
static bool MayAccept(const NConnInfo* listener) {
    // With 1024 sockets, 896 clients may wait in the queue, which leaves 128 for everything else.
    // Clients given to a callback are not in the queue and don't count.
    return listener->accepted->size() < MostSockets() - MostSockets() / 8;
}

// Handles what has happened to a listener. The events are taken and cleared in one step, so that
// none is handled twice.
void ListenAccept(NConnInfo* listener) {
    NCParamBlock& wait = listener->pbRead;
    const uint16_t events = std::exchange(listener->events, 0);
    if (events & kReadable) {
        MgErr err;
        // One client is accepted for each event, or with isolateAccept as many as are there, until
        // AcceptOne fails or the queue is full.
        do {
            AcceptedConn one;
            err = AcceptOne(listener, &one);
            if (err) break;
            if (wait.callback)
                QueueCallback(listener->cookie, &wait, kNCAccepted, kErrNone, &one);
            else
                AwaitMemory([&] { listener->accepted->push_back(one); });
        } while (ConnConfig().isolateAccept && MayAccept(listener));
        if (!err || err == kErrInProgress) {
            // The watch has to be asked for again after each event. With a full queue it isn't,
            // and NCWaitOnListen renews it when it takes a client out.
            if (MayAccept(listener)) ModifyNotify(listener->cookie, kWatchReadable);
        } else {
            // The pending connection is still there, and perhaps also the reason for the failure.
            NotifyAt(listener->cookie, MonotonicMs() + kAcceptPauseMs);
            if (NCDebugCallbacksEnabled()) DbgMsg(kDPrintf) << "ListenAccept: unusual error=" << err;
            // A waiting program learns of the failure at once. Otherwise the error is kept for the
            // next NCWaitOnListen.
            if (wait.callback)
                QueueCallback(listener->cookie, &wait, kNCAccepted, err);
            else
                listener->acceptError = err;
        }
    }
    // Comes after accepting, so that a client that arrived together with the timeout is handled
    // first.
    if (events & kReadTimeout && wait.callback) QueueCallback(listener->cookie, &wait, kNCAccepted, kErrNetTimeout);
}

// Gives a queued client first, then an error that was kept, and waits only if there is neither. A
// callback is required even if the call ends at once, in which case the result is the return
// value.
MgErr NCWaitOnListen(uint32_t listener, int32_t timeoutMs, NCCallback callback, uint64_t refcon, uint32_t* connection,
                     NCAddr* peer) {
    if (!connection || !peer) return kErrBadArg;
    *connection = 0;
    *peer = {};
    if (timeoutMs < -1 || !callback) return kErrBadArg;
    ConnectionScope scope;
    NConnInfo* const conn = scope.Find(listener);
    if (scope.Status()) return scope.Status();
    if (!conn || !(conn->state & kListening)) return kErrBadArg;
    // The callback marks the place as taken: a listener has one record, so only one call can wait
    // at a time.
    if (conn->pbRead.callback) return kErrAddressInUse;
    if (!conn->accepted->empty()) {
        *connection = conn->accepted->front().connection;
        *peer = conn->accepted->front().peer;
        conn->accepted->pop_front();
        // There is room in the queue again, and ListenAccept may have stopped watching when it was
        // full.
        ModifyNotify(listener, kWatchReadable);
        return kErrNone;
    }
    // Handing the error out clears it, so it is reported once and the next call can wait again.
    if (conn->acceptError) return std::exchange(conn->acceptError, kErrNone);
    if (!timeoutMs) return kErrNetTimeout;
    // From now on ListenAccept passes a new client to this callback instead of the queue.
    conn->pbRead = NCNewParamBlock(conn, nullptr, 0, timeoutMs, callback, refcon);
    NCArmTimeout(conn, &conn->pbRead);
    return kErrInProgress;
}

namespace {

struct BlockingStatus {  // guarded by gBlockingMutex once the operation has begun
    MgErr status = kErrInProgress;
    uint32_t done = 0;
    std::condition_variable hasEnded;  // only this thread waits for it
};
std::mutex gBlockingMutex;

// Runs an operation and waits for its end. start gets the record as its refcon.
template <class Start>
MgErr WaitFor(BlockingStatus* record, Start start) {
    // The wait could block the very thread that has to deliver the callback which ends it.
    if (IsNotifyThread()) {
        DbgMsg(kDWarn) << "A callback of a connection must not wait for one";
        return kErrGeneric;
    }
    const MgErr err = start(reinterpret_cast<uint64_t>(record));
    // The operation ended at once and no callback will come. The status in the record stays
    // kErrInProgress, by which NCReadSync and NCWriteSync recognise this case.
    if (err != kErrInProgress) return err;
    std::unique_lock lock(gBlockingMutex);
    while (record->status == kErrInProgress) {
        // The wait is short because callbacks may be due on this thread, and they run in
        // OccServiceCurrentThread. The lock is released for that, since NCBlockingCallback takes
        // it. A notification in between isn't lost, because the status is tested again under the
        // lock.
        record->hasEnded.wait_for(lock, std::chrono::milliseconds(5));
        lock.unlock();
        OccServiceCurrentThread();
        lock.lock();
    }
    return record->status;
}

}  // namespace

int32_t NCBlockingCallback(const NCEvt* event, uint32_t) {
    auto& record = *reinterpret_cast<BlockingStatus*>(event->refcon);
    const std::lock_guard lock(gBlockingMutex);
    // A record takes one result. A second call changes nothing, so the status and count of the
    // first stay together.
    if (record.status != kErrInProgress) {
        DbgMsg(kDWarn) << "NCBlockingCallback callback illegally called.  Status variable not ncInProgress.";
        return 1;
    }
    record.status = event->err;
    record.done = event->done;
    record.hasEnded.notify_one();  // under the lock: the waiting thread frees the record as soon as it has the lock
    return 0;
}

MgErr NCConnectSync(const NCAddr* local, const NCAddr* remote, int32_t timeoutMs, uint32_t* connection) {
    BlockingStatus record;
    const MgErr err = WaitFor(&record, [&](uint64_t refcon) {
        // The callback is asked for on the monitor thread, so it can come while this thread waits.
        return NCConnectLow(local, remote, NCBlockingCallback, refcon, timeoutMs, connection, 0, nullptr, 1);
    });
    // NCConnectLow stores the connection as soon as the attempt is under way, so a later failure
    // has to take it back.
    if (err && connection) *connection = 0;
    return err;
}
MgErr NCReadSync(uint32_t connection, void* buffer, uint32_t* count, int32_t timeoutMs, uint32_t mode) {
    BlockingStatus record;
    const MgErr err = WaitFor(&record, [&](uint64_t refcon) {
        return NCRead2(connection, buffer, count, timeoutMs, NCBlockingCallback, refcon, mode);
    });
    // The count in the record is valid only after the callback. Otherwise NCRead2 has set the
    // caller's count itself, or count was null and must not be touched.
    if (record.status != kErrInProgress) *count = record.done;
    return err;
}
MgErr NCWriteSync(uint32_t connection, const void* buffer, uint32_t* count, int32_t timeoutMs) {
    BlockingStatus record;
    const MgErr err = WaitFor(&record, [&](uint64_t refcon) {
        return NCWrite2(connection, buffer, count, timeoutMs, NCBlockingCallback, refcon);
    });
    // NCWrite2 leaves the count at 0 when it has to wait. The callback's value replaces it also
    // after a timeout or failure, so the caller learns how much was sent.
    if (record.status != kErrInProgress) *count = record.done;
    return err;
}
