// Datagrams, and multicast connections, which may work in one direction only.
#include "network/ConnectPriv.h"
#include "network/notify.h"
#include "qxrt/Errors.h"

// Bits of multicastMode, which can be combined. A mode of 0 marks an ordinary UDP connection.
enum MulticastMode : uint16_t { kReceives = 1, kSends = 2 };

static bool IsMulticast(uint32_t ip) {
    return ip >> 28 == 0xE;
}

// The count doesn't include bytes of a datagram that didn't fit into the buffer.
MgErr ReceiveFrom(NConnInfo* conn, void* buffer, uint32_t* count, NCAddr* source) {
    sockaddr_in address = {};
    const ssize_t size = Uninterrupted([&] {
        // Set within the lambda because recvfrom overwrites it; a repeated call must start with
        // the full size again.
        socklen_t length = sizeof address;
        CountStat(kStatRecvs);
        return recvfrom(conn->socket->Descriptor(), buffer, *count, 0, reinterpret_cast<sockaddr*>(&address), &length);
    });
    *count = size < 0 ? 0 : static_cast<uint32_t>(size);
    // A size of 0 is an empty datagram and a success, not the end of a stream.
    if (size >= 0) {
        CountStat(kStatBytesReceived, *count);
        *source = FromSystemAddress(address);
        return kErrNone;
    }
    // Saved at once, since logging may change errno.
    const int systemError = errno;
    const MgErr err = SockToMgErr(systemError);
    if (err != kErrInProgress) DbgMsg(kDPrintf) << "NCReadFrom: err = " << err << ", syserr = " << systemError;
    return err;
}

// The scope belongs to the caller, so that the connection found can still be used after the
// return. An error of the scope goes before kErrBadArg for an unknown cookie or another kind of
// connection.
static MgErr FindUDP(ConnectionScope& scope, uint32_t cookie, NConnInfo** out) {
    NConnInfo* const conn = *out = scope.Find(cookie);
    if (scope.Status()) return scope.Status();
    return conn && conn->kind == kUDP ? MgErr{kErrNone} : MgErr{kErrBadArg};
}

// Tries to read at once and sets up a waiting read only if nothing has come. In that case buffer
// must stay valid until the read ends; count and source are not passed on to the parameter block.
MgErr NCReadFrom(uint32_t connection, void* buffer, uint32_t* count, int32_t timeoutMs, NCCallback callback,
                 uint64_t refcon, NCAddr* source) {
    // A null buffer is accepted only together with a count of 0.
    if (timeoutMs < -1 || !count || !source || (!buffer && *count)) return kErrBadArg;
    ConnectionScope scope;
    NConnInfo* conn;
    if (const MgErr err = FindUDP(scope, connection, &conn)) return err;
    if (conn->multicastMode && !(conn->multicastMode & kReceives)) return kErrCannotReceive;
    // There is one pbRead for each connection, so a second waiting read would replace the first.
    if (conn->state & kReading) return kErrAddressInUse;
    // ReceiveFrom sets the count to 0 when it fails. With room for 1500 bytes and no datagram,
    // *count is 0 afterwards, but the waiting read still needs the 1500.
    const uint32_t size = *count;
    const MgErr err = ReceiveFrom(conn, buffer, count, source);
    if (err != kErrInProgress) return err;
    // A time-out of 0 means to look once: nothing is left pending.
    if (!timeoutMs) return kErrNetTimeout;
    conn->pbRead = NCNewParamBlock(conn, buffer, size, timeoutMs, callback, refcon);
    conn->state |= kReading;
    ModifyNotify(connection, kWatchReadable);
    NCArmTimeout(conn, &conn->pbRead);
    return err;
}

// Sends at once or fails; the callback is not used, and the time-out is merely checked.
MgErr NCWriteTo(uint32_t connection, const void* buffer, uint32_t length, int32_t timeoutMs, NCCallback, uint64_t,
                const NCAddr* destination) {
    if (timeoutMs < -1 || !destination) return kErrBadArg;
    ConnectionScope scope;
    NConnInfo* conn;
    if (const MgErr err = FindUDP(scope, connection, &conn)) return err;
    if (conn->multicastMode) {
        if (!(conn->multicastMode & kSends)) return kErrCannotSend;
        if (!IsMulticast(destination->ip)) return kErrNoMulticastAddress;
    } else if (IsMulticast(destination->ip)) {
        return kErrMulticastAddress;
    }
    const sockaddr_in address = ToSystemAddress(destination->ip, destination->port);
    const ssize_t sent = Uninterrupted([&] {
        CountStat(kStatSends);
        return sendto(conn->socket->Descriptor(), buffer, length, MSG_NOSIGNAL,
                      reinterpret_cast<const sockaddr*>(&address), sizeof address);
    });
    // A datagram is sent whole or not at all, so the size needs no comparison with length.
    if (sent >= 0) {
        CountStat(kStatBytesSent, static_cast<uint64_t>(sent));
        return kErrNone;
    }
    const int systemError = errno;
    const MgErr err = SockToMgErr(systemError);
    DbgMsg(kDPrintf) << "NCWriteTo: err = " << err << ", syserr = " << systemError;
    return err == kErrInProgress ? MgErr{kErrNetTimeout} : err;  // sending doesn't continue by itself
}

// Needs conn->multicastMode to be set already. After an error the caller must close the
// connection, which may have a socket by then.
static MgErr SetUpMulticast(NConnInfo* conn, const NCAddr& local, const uint32_t* group, const uint16_t* ttl,
                            uint16_t* portOut) {
    if (const MgErr err = NewNetObject(conn)) return err;
    QXSocket& socket = *conn->socket;
    // Else it would also get what comes to its port for groups that others on this machine have joined.
    socket.SetOption(IPPROTO_IP, IP_MULTICAST_ALL, 0);
    if (local.ip && local.ip < 0x01000000) return kErrBadAddress;
    // Bound to any address instead of local.ip, because a socket bound to one interface address
    // would not get datagrams that are sent to a group.
    if (const MgErr err = BindSocket(socket, 0, local.port)) return err;
    // With neither ttl nor group the other JoinMulticast below is skipped, and this call alone
    // passes on the local address. From here on the first error prevents the remaining steps.
    int systemError = local.ip ? socket.JoinMulticast(0, local.ip, kSends) : 0;
    if (!systemError && ttl) systemError = socket.SetMulticastTTL(static_cast<uint8_t>(*ttl));
    if (!systemError && (ttl || group))
        systemError = socket.JoinMulticast(group ? *group : 0, local.ip, conn->multicastMode);
    if (systemError) return SockToMgErr(systemError);
    // If local.port was 0 the system has picked a port, so the real one is asked for.
    if (!portOut) return kErrNone;
    NCAddr bound;
    const MgErr err = GetBoundAddress(socket, &bound);
    *portOut = bound.port;
    return err;
}

MgErr NCMulticastConnect(const NCAddr* local, const uint32_t* group, const uint16_t* ttl, uint32_t* connection,
                         int32_t onMonitorThread, uint16_t* portOut) {
    if (connection) *connection = 0;
    if (!local || !connection) {
        DbgMsg(kDWarn) << "NCMulticastConnect: nc and srcAddr must both be non-null";
        return kErrNotConnected;
    }
    if (group && !IsMulticast(*group)) return kErrNoMulticastGroup;
    ConnectionScope scope;
    if (scope.Status()) return scope.Status();
    NConnInfo* conn;
    if (const MgErr err = NCNewConnInfo(kUDP, onMonitorThread, &conn)) return err;
    // A group alone gives 1, a ttl alone 2, and both give 3. With neither, the next line makes it
    // 2, since 0 would mean an ordinary UDP connection.
    conn->multicastMode = static_cast<uint16_t>((group ? kReceives : 0) | (ttl ? kSends : 0));
    if (!conn->multicastMode) conn->multicastMode = kSends;
    if (const MgErr err = SetUpMulticast(conn, *local, group, ttl, portOut)) {
        NCCloseLow(conn->cookie);
        // The connection is already closed, so the caller must not get an error that tells it to
        // wait for a result.
        return err == kErrInProgress ? MgErr{kErrGeneric} : err;
    }
    *connection = conn->cookie;
    return kErrNone;
}

MgErr NCGetLocalIP(uint32_t connection, uint32_t* ip) {
    *ip = 0;
    ConnectionScope scope;
    const NConnInfo* const conn = scope.Find(connection);
    if (!conn) return scope.Status() ? scope.Status() : MgErr{kErrBadArg};
    NCAddr local;
    const MgErr err = conn->IsOpen() ? GetBoundAddress(*conn->socket, &local) : MgErr{kErrNoLocalAddress};
    // Apart from kErrNoIPv4Socket, errors are reported alike as kErrNoLocalAddress.
    if (err) return err == kErrNoIPv4Socket ? err : MgErr{kErrNoLocalAddress};
    *ip = local.ip;
    return kErrNone;
}
