// What the sources of the connection manager share. Everything here needs the connection mutex, but for what says so.
#pragma once
#include <netinet/in.h>

#include <cerrno>
#include <deque>
#include <memory>
#include <vector>

#include "network/connect.h"
#include "network/socket.h"

enum ConnState : uint16_t { kConnecting = 1, kListening = 2, kReading = 4, kWriting = 8 };
enum ConnEvent : uint16_t { kReadable = 1, kWritable = 2, kReadTimeout = 0x100, kWriteTimeout = 0x200 };
enum ConnKind : uint16_t { kTCP = 1, kUDP = 2 };

// An operation that waits. A connection has one for each direction; a listener's first one is the wait for it.
struct NCParamBlock {
    NCCallback callback = nullptr;  // null: it does not wait
    uint64_t refcon = 0;
    uint8_t* buffer = nullptr;
    uint32_t requested = 0, done = 0;
    uint32_t mode = 0;
    int32_t timeoutMs = -1;
    int64_t dueMs = 0;  // of MonotonicMs(); 0 for none
    bool onMonitorThread = false;
};

// Received bytes that a read has given back.
struct PushbackBuffer {
    std::vector<uint8_t> bytes;
    size_t taken = 0;  // from the front

    size_t Size() const { return bytes.size() - taken; }
    const uint8_t* Data() const { return bytes.data() + taken; }
    void Take(void* out, size_t size);
    void Set(const uint8_t* from, size_t size);  // while it is empty
};

struct AcceptedConn {
    uint32_t connection;
    NCAddr peer;
};

struct NConnInfo {
    uint32_t cookie = 0;
    uint16_t state = 0, events = 0;
    uint16_t busy = 0;      // of kReading and kWriting: a thread is in NCTransfer, and owns the socket until it is back
    bool isClosed = false;  // while it was busy; who comes back last deletes it
    ConnKind kind = kTCP;
    bool onMonitorThread = false;
    uint16_t multicastMode = 0;  // 0 for an ordinary one; 1 receives, 2 sends
    std::unique_ptr<QXSocket> socket;
    PushbackBuffer pushback;
    NCParamBlock pbRead, pbWrite;
    std::deque<AcceptedConn>* accepted = nullptr;  // a listener's, not taken yet; owned
    MgErr acceptError = kErrNone;                  // for the next one who waits
    void (*cleanUp)(uint64_t argument) = nullptr;
    uint64_t cleanUpArgument = 0;

    ~NConnInfo() { delete accepted; }
    bool IsOpen() const { return socket && socket->IsValid(); }
};

struct NCConfig {
    int32_t lookUp = 1, reuseAddr = 0, reuseAddrMcast = 1, isolateAccept = 0;
    int32_t backlog = 5, sendBuffer = -1, receiveBuffer = -1, sendChunk = -1;
};

enum ConnStat {
    kStatEvents, kStatReadable, kStatWritable, kStatReserved, kStatListen, kStatConnect, kStatException,
    kStatRecvs, kStatBytesReceived, kStatSends, kStatBytesSent, kStatAccepts, kStatConnects,
    kStatNameLookUps, kStatReverseLookUps, kStatCount
};
void CountStat(ConnStat stat, uint64_t number = 1);  // also without the mutex

// Holds the connection mutex for one operation; what ended meanwhile is delivered when it goes.
class ConnectionScope {
public:
    ConnectionScope();
    ~ConnectionScope();
    ConnectionScope(const ConnectionScope&) = delete;
    ConnectionScope& operator=(const ConnectionScope&) = delete;

    MgErr Status() const { return m_status; }  // when it is not 0 there is no connection manager
    NConnInfo* Find(uint32_t cookie);          // null, and a message, for none
    void DeliverAll() { m_all = true; }        // not only what belongs to the monitor's thread

private:
    MgErr m_status;
    bool m_all = false;
};

const NCConfig& ConnConfig();
MgErr NCNewConnInfo(ConnKind kind, int32_t onMonitorThread, NConnInfo** out);
MgErr NewNetObject(NConnInfo* conn);  // the socket, which is watched from then on
MgErr NCStartNotify(NConnInfo* conn, const char* who);  // sets its socket up; who asks stands in messages
MgErr NCCloseLow(uint32_t cookie);
void NCArmTimeout(const NConnInfo* conn, NCParamBlock* block);
MgErr NCWatchPending(const NConnInfo* conn, const NCParamBlock& block);  // 55, or 56 for one that must not wait
// Ends the operation of the block. accepted is for that kind of event.
void QueueCallback(uint32_t connection, NCParamBlock* block, uint32_t what, MgErr err,
                   const AcceptedConn* accepted = nullptr);
NCParamBlock NCNewParamBlock(const NConnInfo* conn, const void* buffer, uint32_t requested, int32_t timeoutMs,
                             NCCallback callback, uint64_t refcon, uint32_t mode = 0);

// Ends the wait of an NC...Sync function, whose record the refcon is.
int32_t NCBlockingCallback(const NCEvt* event, uint32_t connection);

void FinishTLS();          // without the mutex; after all connections
void AllowNameLookUps();   // the network begins
void FinishNameLookUps();  // without the mutex; waits for those that NCIPToStrLater began

// One attempt in one direction, which must be free; 55 when the rest has to be waited for. Lets the mutex go meanwhile,
// so that transfers don't wait for each other. When the connection was closed by then, conn becomes null.
MgErr NCTransfer(NConnInfo** conn, ConnState direction, NCParamBlock* block);
MgErr NCReadLow(QXSocket& socket, PushbackBuffer& pushback, NCParamBlock* block);  // these two without the mutex
MgErr NCWriteLow(QXSocket& socket, NCParamBlock* block);
MgErr ReceiveFrom(NConnInfo* conn, void* buffer, uint32_t* count, NCAddr* source);
void ListenAccept(NConnInfo* listener);

// Addresses 0.0.0.1 to 0.255.255.255 are refused.
MgErr BindSocket(const QXSocket& socket, uint32_t ip, uint16_t port);
MgErr GetBoundAddress(const QXSocket& socket, NCAddr* address);
sockaddr_in ToSystemAddress(uint32_t ip, uint16_t port);
NCAddr FromSystemAddress(const sockaddr_in& address);

// Calls again what a signal has interrupted, but not for ever.
template <class Call>
auto Uninterrupted(Call call) {
    auto result = call();
    for (int i = 1; i < 25 && result < 0 && errno == EINTR; i++) result = call();
    return result;
}
