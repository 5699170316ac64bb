// A connection to another machine that carries messages. Each is a header, which tells how long its body is, and the
// body.
//
// Messages come one at a time: the next one is read when the one before has been handled, perhaps later and on another
// thread, which then calls ReadOn. What is to be sent waits in a queue, and any thread may add to it. Nothing here
// waits.
//
// Others know a connection by its number. When it is closed, the UI thread gives up what it held, and the number.
#pragma once
#include <string>

#include "protocols/ConnWriteQueue.h"
#include "qxrt/Network.h"
#include "server/References.h"

class Connection : public Counted {
public:
    enum State : uint32_t { kConnecting, kIdle, kClosing, kClosed, kIsReading, kIsWriting, kReadsAndWrites };

    const NCAddr peer;
    std::string peerName;  // the UI thread may still find a better one, until both ends have greeted
    uint32_t Cookie() const { return m_cookie; }
    State GetState() const;
    bool IsGreeted() const { return __atomic_load_n(&m_isGreeted, __ATOMIC_ACQUIRE); }
    // MonotonicMs() at which the peer last sent or took something of a message, however long that is.
    int64_t MovedAt() const { return __atomic_load_n(&m_movedAt, __ATOMIC_RELAXED); }

    MgErr Send(std::unique_ptr<ConnWriteQueElm> message, bool coalesce = false, bool atFront = false);  // 66: it closes
    MgErr SendBytes(const uint8_t* bytes, size_t size);  // a small one, which nobody removes
    // Closes when the message has been sent, or after 10 s.
    MgErr SendLast(std::unique_ptr<ConnWriteQueElm> message);
    void Close(MgErr error = kErrNone);  // with an error at once, otherwise after a goodbye
    void CloseNow(MgErr error);
    void ReadOn();

    static Held<Connection> Find(uint32_t cookie);
    static std::vector<Held<Connection>> All();

protected:
    Connection(const NCAddr& itsPeer, std::string itsPeerName);
    ~Connection() override;
    void Unregister();  // for one that was never open; the others do it when they have been closed
    MgErr Register();   // gives it its number; 2
    void BeginConnecting();
    void Open(uint32_t socket);  // which belongs to the connection from now on; one that closes closes it
    void SetGreeted() { __atomic_store_n(&m_isGreeted, uint8_t{1}, __ATOMIC_RELEASE); }
    ConnWriteQueue& Queue() { return m_queue; }
    const ConnWriteQueue& Queue() const { return m_queue; }
    MgErr Enqueue(std::unique_ptr<ConnWriteQueElm> message, bool coalesce, bool atFront = false);
    void SendQueued();                  // what has been put there, as far as it may be sent now
    void CloseLater(uint32_t delayMs);  // if it is still open
    int64_t WritesSince() const { return __atomic_load_n(&m_writesSince, __ATOMIC_RELAXED); }
    // For functions that are called later: the numbers of connections come again, these don't.
    uint64_t Serial() const { return m_serial; }
    static Held<Connection> Find(uint32_t cookie, uint64_t serial);
    // How long the peer has said nothing, for who looks at dueMs or later. What he is late by doesn't count: this
    // process was stopped, or its display hung, and heard nobody.
    static uint32_t SilenceSince(uint32_t* heardMs, uint32_t dueMs);
    uint32_t SilenceMs() const;  // since its machine was heard last

    virtual uint32_t HeaderSize() const = 0;                                 // at most 100
    virtual bool TakeHeader(const uint8_t* header, uint32_t* bodySize) = 0;  // false: it has been closed
    enum class Handled { kYes, kLater };                                     // kLater: somebody calls ReadOn
    virtual Handled HandleMessage(AutoDSHandle<> body, MgErr err) = 0;       // err 2: no memory for the body
    virtual MgErr SayGoodbye() = 0;                                          // and CloseNow once it is written
    virtual bool MaySend(const ConnWriteQueElm&) const { return true; }      // the queue is locked
    virtual int32_t TimeoutMs() const { return -1; }                         // of a write, and of what follows a header
    virtual void CloseSelf(MgErr error) = 0;                                 // on the UI thread
    virtual void HasMovedPiece() {}  // of a message that takes long on a slow line: the peer is alive
    virtual void HasReadPiece(uint32_t /*done*/, uint32_t /*total*/) {}  // of a body, in bytes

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

    mutable std::mutex m_mutex;  // guards what follows; the queue's comes after it
    uint32_t m_socket = 0;
    State m_state = kClosed;  // one of the first four
    uint32_t m_corks = 0;     // of those who hold writing back, since there may be more to write
    bool m_isWriting = false, m_readsWhenWritten = false, m_saysGoodbye = false;

    std::vector<uint8_t> m_small;  // messages that go before all in the queue
    uint64_t m_serial;             // numbers come again
    uint32_t m_cookie = 0;
    uint8_t m_isGreeted = 0, m_isReading = 0;
    int64_t m_writesSince = 0;  // MonotonicMs() at which a write began to wait for the peer; 0: none does
    int64_t m_movedAt = 0;
    ConnWriteQueue m_queue;
    std::unique_ptr<Input> m_input;  // belongs to who reads
    // These belong to who writes.
    std::unique_ptr<ConnWriteQueElm> m_next;               // taken from the queue
    std::vector<std::unique_ptr<ConnWriteQueElm>> m_sent;  // that want to be told
    std::vector<uint8_t> m_batch;                          // small messages,
    AutoDSHandle<> m_large;                                // or a large one,
    size_t m_largeDone = 0, m_piece = 0;                   // which goes in pieces
};
