// Shared by the sources of the connection manager. Call everything here with the connection mutex, unless a line says
// otherwise.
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

// A waiting operation. A connection has one for each direction; a listener uses the first one to wait for connections.
struct NCParamBlock {
    NCCallback callback = nullptr;  // null: no operation waits
    uint64_t refcon = 0;
    uint8_t* buffer = nullptr;
    uint32_t requested = 0, done = 0;
    uint32_t mode = 0;
    int32_t timeoutMs = -1;
    int64_t dueMs = 0;  // the time limit in terms of MonotonicMs(); 0 for none
    bool onMonitorThread = false;
};

// Received bytes that a read could not deliver. The next read gets them.
struct PushbackBuffer {
    std::vector<uint8_t> bytes;
    size_t taken = 0;  // so many have been read again

    size_t Size() const { return bytes.size() - taken; }
    const uint8_t* Data() const { return bytes.data() + taken; }
    void Take(void* out, size_t size);
    void Set(const uint8_t* from, size_t size);  // only while the buffer is empty
};

struct AcceptedConn {
    uint32_t connection;
    NCAddr peer;
};

struct NConnInfo {
    uint32_t cookie = 0;
    uint16_t state = 0, events = 0;
    uint16_t busy = 0;      // kReading and kWriting: a thread is in NCTransfer and owns the socket until it returns
    bool isClosed = false;  // closed while it was busy: the last thread that returns deletes it
    ConnKind kind = kTCP;
    bool onMonitorThread = false;
    uint16_t multicastMode = 0;  // 0 for an ordinary connection; 1 receives, 2 sends
    std::unique_ptr<QXSocket> socket;
    PushbackBuffer pushback;
    NCParamBlock pbRead, pbWrite;
    std::deque<AcceptedConn>* accepted = nullptr;  // of a listener: connections that nobody has taken yet; owned
    MgErr acceptError = kErrNone;                  // for the next accept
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
    kStatEvents,
    kStatReadable,
    kStatWritable,
    kStatReserved,
    kStatListen,
    kStatConnect,
    kStatException,
    kStatRecvs,
    kStatBytesReceived,
    kStatSends,
    kStatBytesSent,
    kStatAccepts,
    kStatConnects,
    kStatNameLookUps,
    kStatReverseLookUps,
    kStatCount
};
void CountStat(ConnStat stat, uint64_t number = 1);  // may be called without the mutex

// Holds the connection mutex for one operation. Its end delivers the operations that have ended meanwhile.
class ConnectionScope {
public:
    ConnectionScope();
    ~ConnectionScope();
    ConnectionScope(const ConnectionScope&) = delete;
    ConnectionScope& operator=(const ConnectionScope&) = delete;

    MgErr Status() const { return m_status; }  // an error when there is no connection manager
    NConnInfo* Find(uint32_t cookie);          // null, after a report, when there is none
    void AwaitTransfer();                      // of another thread; connections may go meanwhile
    void DeliverAll() { m_all = true; }        // delivers also the callbacks that aren't meant for the monitor's thread

private:
    MgErr m_status;
    bool m_all = false;
};

const NCConfig& ConnConfig();
MgErr NCNewConnInfo(ConnKind kind, int32_t onMonitorThread, NConnInfo** out);
MgErr NewNetObject(NConnInfo* conn, bool reusesPort = false);  // registers the socket with the monitor
MgErr NCStartNotify(NConnInfo* conn, const char* who);         // sets the socket up; who: for messages
MgErr NCCloseLow(uint32_t cookie);
void NCArmTimeout(const NConnInfo* conn, NCParamBlock* block);
// kErrInProgress, or kErrNetTimeout for an operation that must not wait.
MgErr NCWatchPending(const NConnInfo* conn, const NCParamBlock& block);
// Ends the operation of the block, and puts its callback on the list. accepted: only for events of that kind.
void QueueCallback(uint32_t connection, NCParamBlock* block, uint32_t what, MgErr err,
                   const AcceptedConn* accepted = nullptr);
NCParamBlock NCNewParamBlock(const NConnInfo* conn, const void* buffer, uint32_t requested, int32_t timeoutMs,
                             NCCallback callback, uint64_t refcon, uint32_t mode = 0);

// Ends the wait of an NC...Sync function, whose record is the refcon.
int32_t NCBlockingCallback(const NCEvt* event, uint32_t connection);

void FinishTLS();          // call it without the mutex, after all connections have gone
void AllowNameLookUps();   // call it when the network starts
void FinishNameLookUps();  // call it without the mutex; waits for the look-ups that NCIPToStrLater has begun

// Tries to transfer data once, in a free direction. kErrInProgress when the rest has to wait. Releases the mutex
// meanwhile, so that transfers don't wait for each other; *conn becomes null when the connection has been closed by
// then.
MgErr NCTransfer(NConnInfo** conn, ConnState direction, NCParamBlock* block);
MgErr NCReadLow(QXSocket& socket, PushbackBuffer& pushback, NCParamBlock* block);  // call these two without the mutex
MgErr NCWriteLow(QXSocket& socket, NCParamBlock* block);
MgErr ReceiveFrom(NConnInfo* conn, void* buffer, uint32_t* count, NCAddr* source);
void ListenAccept(NConnInfo* listener);

// Addresses 0.0.0.1 to 0.255.255.255 are refused.
MgErr BindSocket(const QXSocket& socket, uint32_t ip, uint16_t port);
MgErr GetBoundAddress(const QXSocket& socket, NCAddr* address);
MgErr RefuseItself(QXSocket& socket);  // for a new connection: an error when it leads to itself
sockaddr_in ToSystemAddress(uint32_t ip, uint16_t port);
NCAddr FromSystemAddress(const sockaddr_in& address);

// Repeats a call that a signal has interrupted, but not for ever.
template <class Call>
auto Uninterrupted(Call call) {
    auto result = call();
    for (int i = 1; i < 25 && result < 0 && errno == EINTR; i++) result = call();
    return result;
}
