// A connection to another machine that carries messages. A message has a header, which tells the size of its body, and
// the body.
//
// Messages are handled one at a time: the next one is read when the one before has been handled, perhaps later and on
// another thread, which then calls ReadOn. Messages to be sent wait in a queue, and any thread may add to it. No
// function here waits.
//
// Other parts of the engine know a connection by its number. When it is closed, the UI thread frees what the connection
// held, and its number.
#pragma once
#include <string>

#include "protocols/ConnWriteQueue.h"
#include "qxrt/Network.h"
#include "server/References.h"

class Connection : public Counted {
public:
    enum State : uint32_t { kConnecting, kIdle, kClosing, kClosed, kIsReading, kIsWriting, kReadsAndWrites };

    const NCAddr peer;
    std::string peerName;  // the UI thread may still find a better name, until both ends have greeted
    uint32_t Cookie() const { return m_cookie; }
    State GetState() const;
    bool IsGreeted() const { return __atomic_load_n(&m_isGreeted, __ATOMIC_ACQUIRE); }
    // MonotonicMs() at which the peer last sent or took a part of a message, however long that message is.
    int64_t MovedAt() const { return __atomic_load_n(&m_movedAt, __ATOMIC_RELAXED); }

    // kErrConnectionClosed: the connection closes.
    MgErr Send(std::unique_ptr<ConnWriteQueElm> message, bool coalesce = false, bool atFront = false);
    MgErr SendBytes(const uint8_t* bytes, size_t size);  // for small messages, which can't be removed any more
    // Sends a message, and closes the connection after it, or after 10 s.
    MgErr SendLast(std::unique_ptr<ConnWriteQueElm> message);
    void Close(MgErr error = kErrNone);  // with an error at once, otherwise after a goodbye
    void CloseNow(MgErr error);
    void ReadOn();

    static Held<Connection> Find(uint32_t cookie);
    static std::vector<Held<Connection>> All();

protected:
    Connection(const NCAddr& itsPeer, std::string itsPeerName);
    ~Connection() override;
    void Unregister();  // for a connection that was never open; open ones unregister when they have been closed
    MgErr Register();   // gives the connection its number; kErrNoMemory without memory
    void BeginConnecting();
    void Open(uint32_t socket);  // takes over the socket; a connection that is closing closes it
    void SetGreeted() { __atomic_store_n(&m_isGreeted, uint8_t{1}, __ATOMIC_RELEASE); }
    ConnWriteQueue& Queue() { return m_queue; }
    const ConnWriteQueue& Queue() const { return m_queue; }
    MgErr Enqueue(std::unique_ptr<ConnWriteQueElm> message, bool coalesce, bool atFront = false);
    void SendQueued();                  // sends waiting messages, as far as they may be sent now
    void CloseLater(uint32_t delayMs);  // unless it has closed before
    int64_t WritesSince() const { return __atomic_load_n(&m_writesSince, __ATOMIC_RELAXED); }
    // Tells a connection from a later one with the same number: functions that are called later need both.
    uint64_t Serial() const { return m_serial; }
    static Held<Connection> Find(uint32_t cookie, uint64_t serial);
    // How long the peer has been silent, for a check that was due at dueMs. When the check itself comes late, that time
    // doesn't count: this process was stopped, or its display hung, and heard nobody.
    static uint32_t SilenceSince(uint32_t* heardMs, uint32_t dueMs);
    uint32_t SilenceMs() const;  // the time since the peer's machine was last heard

    virtual uint32_t HeaderSize() const = 0;                                 // at most 100
    virtual bool TakeHeader(const uint8_t* header, uint32_t* bodySize) = 0;  // false: the connection has been closed
    enum class Handled { kYes, kLater };                                     // kLater: ReadOn will be called
    virtual Handled HandleMessage(AutoDSHandle<> body, MgErr err) = 0;       // err 2: no memory for the body
    // Calls CloseNow once the goodbye is written.
    virtual MgErr SayGoodbye() = 0;
    virtual bool MaySend(const ConnWriteQueElm&) const { return true; }  // the queue is locked meanwhile
    // How long a write may take, or reading what follows a header; -1: any time.
    virtual int32_t TimeoutMs() const { return -1; }
    virtual void CloseSelf(MgErr error) = 0;  // called on the UI thread
    virtual void HasMovedPiece() {}           // a part of a long message has been sent or read: the peer is alive
    virtual void HasReadPiece(uint32_t /*done*/, uint32_t /*total*/) {}  // how much of a body has come, in bytes

private:
    struct Input;
    enum class Parsed { kMessage, kPart, kNothingMore };
    Parsed Parse();
    MgErr ReadSome();
    bool MustWait();
    void Uncork();
    void WriteNext();
    bool FillBatch();
    void EndWrite();
    bool HasNext() const;
    void HasMoved();
    void GiveUp(MgErr error);
    static int32_t HasRead(const NCEvt* event, uint32_t);
    static int32_t HasWritten(const NCEvt* event, uint32_t);

    mutable std::mutex m_mutex;  // guards what follows; lock it before the queue's own
    uint32_t m_socket = 0;
    State m_state = kClosed;  // one of the first four states
    uint32_t m_corks = 0;     // how many callers hold writing back, since there may be more to write
    bool m_isWriting = false, m_readsWhenWritten = false, m_saysGoodbye = false;

    std::vector<uint8_t> m_small;  // messages that go before all others in the queue
    uint64_t m_serial;             // tells this connection from a later one with the same cookie
    uint32_t m_cookie = 0;
    uint8_t m_isGreeted = 0, m_isReading = 0;
    int64_t m_writesSince = 0;  // MonotonicMs() at which a write began to wait for the peer; 0: none does
    int64_t m_movedAt = 0;
    ConnWriteQueue m_queue;
    std::unique_ptr<Input> m_input;  // used by the thread that reads
    // The following are used by the thread that writes.
    std::unique_ptr<ConnWriteQueElm> m_next;               // taken from the queue
    std::vector<std::unique_ptr<ConnWriteQueElm>> m_sent;  // messages whose sender wants to be told
    std::vector<uint8_t> m_batch;                          // small messages are written together,
    AutoDSHandle<> m_large;                                // a large one by itself,
    size_t m_largeDone = 0, m_piece = 0;                   // in pieces
};
