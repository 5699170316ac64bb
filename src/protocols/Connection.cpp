/*
 * Moves messages in both directions over asynchronous sockets and brings connections to their end.
 * ReadOn alternates between Parse, which cuts messages from the input, and ReadSome; when a read
 * has to wait, HasRead resumes the loop. Whoever sets m_isWriting becomes the only writer: it
 * fills a batch and writes until nothing may go, and HasWritten carries on after a wait. Closing
 * sets kClosing, closes the socket and posts GiveUp, which takes the connection out of the
 * registry. m_mutex guards the state, while the batch belongs to the current writer.
 */
#include "protocols/Connection.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>

#include "context/UserProcTimer.h"
#include "mgcore/CookieManager.h"
#include "mgcore/Time.h"
#include "network/connect.h"
#include "windows/PostWork.h"

namespace {

constexpr uint32_t kMostBeforeGreeting = 0x10000, kAhead = 0x1000000;
constexpr size_t kMostQueued = 0x4000000;  // bytes; a peer that reads none of its messages is not read either
constexpr int32_t kMostReadsInARow = 20;   // then other connections have their turn
constexpr size_t kSmall = 4096, kBatch = 0x10000;
// Large messages are sent in pieces: a peer that takes one after the other is alive.
constexpr size_t kPiece = 0x100000;
constexpr uint32_t kGoodbyeMs = 10000;

struct Registry {
    std::mutex mutex;
    CookieJar<Connection*> jar;  // each number stands for its connection, and keeps it alive
};
Registry& TheRegistry() {
    static Registry& registry = *new Registry;
    return registry;
}

struct BytesElm final : ConnWriteQueElm {
    explicit BytesElm(AutoDSHandle<> its) : bytes(std::move(its)) {}
    AutoDSHandle<> PrepareSendBuffer(Connection&, std::vector<uint8_t>*) override { return std::move(bytes); }
    uint32_t OpCode() const override { return 0; }
    AutoDSHandle<> bytes;
};

}  // namespace

struct Connection::Input {
    uint8_t bytes[0x8000];
    uint32_t begin = 0, end = 0;  // the bytes that haven't been looked at
    bool readsBody = false;       // the body is read right into its own memory
    bool hasHeader = false;
    uint32_t bodySize = 0, bodyDone = 0, bodyRoom = 0;
    MgErr err = kErrNone;  // without memory the body is read all the same, and dropped
    AutoDSHandle<> body;

    uint32_t Size() const { return end - begin; }
    uint32_t Missing() const { return bodySize - bodyDone; }
    // Room grows in steps: a body of 40 MiB gets 16, then 32, then 40 MiB, each when the step
    // before is full. A body of 100 bytes gets 100. After a failure err stays set and the body is
    // dropped, but bodyDone still counts on, so that the end of the message is found.
    bool MakeRoom(uint32_t size) {  // memory grows with what comes: the header alone can ask for anything
        if (err) return false;
        if (size <= bodyRoom - bodyDone) return true;
        const uint32_t room = bodyDone + std::min(Missing(), std::max(size, kAhead));
        err = DSSetHandleSizeOrNewHandle(body.Var(), room);
        if (err)
            body.Reset();
        else
            bodyRoom = room;
        return !err;
    }
};

// The allocation of the input may fail quietly here. Register reports it, so Register must succeed
// before reading starts.
Connection::Connection(const NCAddr& itsPeer, std::string itsPeerName)
    : peer(itsPeer), peerName(std::move(itsPeerName)), m_input(new (std::nothrow) Input) {
    static std::atomic<uint64_t> last{0};
    // Sets this connection apart from a later one that is given the same cookie.
    m_serial = ++last;
}
Connection::~Connection() = default;

MgErr Connection::Register() {
    if (!m_input) return kErrNoMemory;
    Registry& its = TheRegistry();
    const std::lock_guard lock(its.mutex);
    if (!its.jar.IsValid() && its.jar.Create()) return kErrNoMemory;
    m_cookie = its.jar.NewCookie(this);
    if (!m_cookie) return kErrNoMemory;
    // This reference belongs to the registry; Unregister gives it back.
    AddRef();
    return kErrNone;
}
Held<Connection> Connection::Find(uint32_t cookie) {
    Registry& its = TheRegistry();
    const std::lock_guard lock(its.mutex);
    Connection* found = nullptr;
    if (!cookie || !its.jar.IsValid() || its.jar.GetCookieInfo(cookie, &found)) return {};
    // Held is made under the lock: the registry drops its reference only after the cookie was
    // taken out under the same lock, so the object is still alive here.
    return Held<Connection>(found);
}
Held<Connection> Connection::Find(uint32_t cookie, uint64_t serial) {
    Held<Connection> found = Find(cookie);
    return found && found->m_serial == serial ? std::move(found) : Held<Connection>();
}
std::vector<Held<Connection>> Connection::All() {
    Registry& its = TheRegistry();
    const std::lock_guard lock(its.mutex);
    std::vector<Held<Connection>> all;
    CookieList cookies;
    if (!its.jar.IsValid() || its.jar.GetCookieList(&cookies)) return all;
    for (int32_t i = 0; i < CookieListCount(&cookies); i++) {
        Connection* one = nullptr;
        if (!its.jar.GetCookieInfo(CookieListGetAt(&cookies, i), &one)) all.emplace_back(one);
    }
    CookieListDispose(&cookies);
    return all;
}

void Connection::BeginConnecting() {
    const std::lock_guard lock(m_mutex);
    m_state = kConnecting;
}
void Connection::Open(uint32_t socket) {
    NCWatchPeer(socket);
    {
        const std::lock_guard lock(m_mutex);
        // If the connection was closed while it was connecting, the new socket isn't taken and is
        // closed below.
        if (m_state != kClosing) {
            m_socket = std::exchange(socket, 0u);
            m_state = kIdle;
        }
    }
    if (socket) NCClose(socket);
}
Connection::State Connection::GetState() const {
    const std::lock_guard lock(m_mutex);
    if (m_state != kIdle) return m_state;
    const bool reads = __atomic_load_n(&m_isReading, __ATOMIC_ACQUIRE);
    return m_isWriting ? (reads ? kReadsAndWrites : kIsWriting) : reads ? kIsReading : kIdle;
}

// Reading. Each operation on the socket keeps the connection alive until it has ended.

Connection::Parsed Connection::Parse() {
    Input& in = *m_input;
    if (!in.hasHeader) {
        if (in.Size() < HeaderSize()) return Parsed::kPart;
        const uint8_t* const header = in.bytes + in.begin;
        in.begin += HeaderSize();
        if (!TakeHeader(header, &in.bodySize)) return Parsed::kNothingMore;
        if (in.bodySize > (IsGreeted() ? uint32_t{INT32_MAX} : kMostBeforeGreeting)) {
            Close(kErrBadArg);
            return Parsed::kNothingMore;
        }
        in.hasHeader = true;
        in.bodyDone = in.bodyRoom = 0;
        in.err = kErrNone;
    }
    if (const uint32_t size = std::min(in.Size(), in.Missing())) {
        if (in.MakeRoom(size)) std::memcpy(*in.body + in.bodyDone, in.bytes + in.begin, size);
        in.begin += size;
        in.bodyDone += size;
    }
    return in.Missing() ? Parsed::kPart : Parsed::kMessage;
}

// Answers 55 while it waits for bytes: HasRead goes on then.
MgErr Connection::ReadSome() {
    Input& in = *m_input;
    std::memmove(in.bytes, in.bytes + in.begin, in.Size());
    // The end is set while begin still has its old value: with begin 100 and end 130, the 30 bytes
    // left move to the front and end becomes 30.
    in.end = in.Size();
    in.begin = 0;
    // Only a body with more than 32 KiB missing is read straight into its memory; Parse has
    // emptied the buffer by then. A shorter rest goes through the buffer, so that the same read
    // can bring the next messages too.
    in.readsBody = in.hasHeader && in.Missing() > sizeof in.bytes && in.MakeRoom(1);
    uint8_t* const to = in.readsBody ? *in.body + in.bodyDone : in.bytes + in.end;
    uint32_t count = in.readsBody ? in.bodyRoom - in.bodyDone : uint32_t{sizeof in.bytes} - in.end;
    uint32_t socket;
    {
        const std::lock_guard lock(m_mutex);
        if (m_state != kIdle) return kErrConnectionClosed;
        socket = m_socket;
    }
    // HasRead takes this reference over, or Release below drops it if the read ends at once.
    // Reference and flag come before the call, since HasRead may run before NCRead2 returns.
    AddRef();
    __atomic_store_n(&m_isReading, uint8_t{1}, __ATOMIC_RELEASE);
    MgErr err = NCRead2(socket, to, &count, in.hasHeader ? TimeoutMs() : -1, HasRead, reinterpret_cast<uint64_t>(this),
                        kNCReadImmediate);
    if (err == kErrInProgress) return err;
    __atomic_store_n(&m_isReading, uint8_t{0}, __ATOMIC_RELEASE);
    (in.readsBody ? in.bodyDone : in.end) += count;
    if (count) HasMoved();
    if (count) err = kErrNone;  // the next read reports the error again
    Release();
    return err;
}
int32_t Connection::HasRead(const NCEvt* event, uint32_t) {
    const auto its = Held<Connection>::Adopt(reinterpret_cast<Connection*>(event->refcon));
    __atomic_store_n(&its->m_isReading, uint8_t{0}, __ATOMIC_RELEASE);
    (its->m_input->readsBody ? its->m_input->bodyDone : its->m_input->end) += event->done;
    // Bytes that came along with an error are handled first. No bytes and no error count as a
    // connection closed by the peer.
    if (event->done) {
        its->HasMoved();
        its->ReadOn();
    } else {
        its->Close(event->err ? event->err : MgErr{kErrConnectionClosed});
    }
    return 0;
}
void Connection::HasMoved() {
    __atomic_store_n(&m_movedAt, MonotonicMs(), __ATOMIC_RELAXED);
}

// True while the peer must first take what waits for it: EndWrite then goes on reading.
bool Connection::MustWait() {
    const std::lock_guard lock(m_mutex);
    // Set only during a write, because EndWrite is what resumes the reading.
    return m_readsWhenWritten = m_isWriting && m_queue.Bytes() + m_small.size() > kMostQueued;
}

void Connection::ReadOn() {
    const Held<Connection> held(this);
    for (int32_t turn = 0;;) {
        {
            const std::lock_guard lock(m_mutex);
            if (m_state != kIdle) return;
            // Until Uncork no new write starts, so that replies to the messages of this round can
            // go out together.
            m_corks++;
        }
        Parsed parsed;
        bool goesOn = true;
        while (goesOn && (parsed = Parse()) != Parsed::kPart) {
            goesOn = parsed == Parsed::kMessage;
            if (!goesOn) break;
            // Cleared before the handler runs: if it stops the reading, a later ReadOn begins with
            // the next header.
            m_input->hasHeader = false;
            goesOn = HandleMessage(std::move(m_input->body), m_input->err) == Handled::kYes;
        }
        if (goesOn && m_input->hasHeader) {
            HasMovedPiece();
            HasReadPiece(m_input->bodyDone, m_input->bodySize);
        }
        Uncork();
        if (!goesOn || MustWait()) return;
        // After 20 reads the rest is posted; if posting fails, the loop goes on here.
        if (++turn > kMostReadsInARow && !PostWork([self = Held(this)] { self->ReadOn(); })) return;
        const MgErr err = ReadSome();
        if (err == kErrInProgress) return;
        if (err) return Close(err);
    }
}

// Writing.

MgErr Connection::Enqueue(std::unique_ptr<ConnWriteQueElm> message, bool coalesce, bool atFront) {
    if (!message) return kErrNoMemory;
    const std::lock_guard lock(m_mutex);
    if (m_state == kClosing || m_state == kClosed) return kErrConnectionClosed;
    m_queue.Enqueue(std::move(message), coalesce, atFront);
    return kErrNone;
}
MgErr Connection::Send(std::unique_ptr<ConnWriteQueElm> message, bool coalesce, bool atFront) {
    const MgErr err = Enqueue(std::move(message), coalesce, atFront);
    if (!err) SendQueued();
    return err;
}
bool Connection::HasNext() const {
    // Only the first message is asked, so one that may not go yet holds back those behind it.
    // MaySend runs under the queue's lock and must not use the queue.
    return !m_small.empty() || m_queue.FirstIs([this](const ConnWriteQueElm& next) { return MaySend(next); });
}
void Connection::SendQueued() {
    {
        const std::lock_guard lock(m_mutex);
        if (m_isWriting || m_corks || m_state != kIdle || !HasNext()) return;
        m_isWriting = true;
    }
    WriteNext();
}
MgErr Connection::SendBytes(const uint8_t* bytes, size_t size) {
    {
        const std::lock_guard lock(m_mutex);
        if (m_state == kClosing || m_state == kClosed) return kErrConnectionClosed;
        // FillBatch takes m_small before the queue, so while messages wait there, these bytes must
        // queue behind them.
        if (!m_queue.Count()) {
            m_small.insert(m_small.end(), bytes, bytes + size);
            if (m_isWriting || m_corks || m_state != kIdle) return kErrNone;
            m_isWriting = true;
            bytes = nullptr;
        }
    }
    if (!bytes) {
        WriteNext();
        return kErrNone;
    }
    AutoDSHandle<> copy(DSNewHandle(size));
    if (!copy) return kErrNoMemory;
    std::memcpy(*copy, bytes, size);
    return Send(std::make_unique<BytesElm>(std::move(copy)));
}
void Connection::Uncork() {
    {
        const std::lock_guard lock(m_mutex);
        if (--m_corks || m_isWriting || m_state != kIdle || !HasNext()) return;
        m_isWriting = true;
    }
    WriteNext();
}

// Collects what the next write sends; false: there is nothing.
bool Connection::FillBatch() {
    m_batch.clear();
    while (m_batch.size() < kBatch && !m_large) {
        std::unique_ptr<ConnWriteQueElm> next = std::move(m_next);
        if (!next) {
            const std::lock_guard lock(m_mutex);
            m_batch.insert(m_batch.end(), m_small.begin(), m_small.end());
            m_small.clear();
            if (HasNext()) next = m_queue.Dequeue();
        }
        if (!next) break;
        const size_t known = next->Bytes();
        // Behind a message of 100 bytes, one known to have 1 MiB waits in m_next: the batch goes
        // out without it, and the next call takes it first and can make it m_large.
        if (known > kSmall && !m_batch.empty()) {
            m_next = std::move(next);
            break;
        }
        const size_t before = m_batch.size();
        AutoDSHandle<> bytes = next->PrepareSendBuffer(*this, &m_batch);
        if (!bytes) {
            if (next->written && m_batch.size() != before) m_sent.push_back(std::move(next));
            continue;
        }
        const auto size = static_cast<size_t>(DSGetHandleSize(bytes.Get()));
        // A write sends either m_large or the batch, so when the batch already has bytes, these
        // are copied behind them to keep the order.
        if (size > kSmall && m_batch.empty())
            m_large = std::move(bytes);
        else
            m_batch.insert(m_batch.end(), *bytes, *bytes + size);
        if (next->written) m_sent.push_back(std::move(next));
    }
    return m_large || !m_batch.empty();
}
void Connection::WriteNext() {
    for (;;) {
        const bool hasMore = FillBatch();
        uint32_t socket;
        {
            const std::lock_guard lock(m_mutex);
            // Another thread may have queued a message after FillBatch looked, and left it to this
            // writer. Testing under the same lock that clears m_isWriting keeps that message from
            // being stranded.
            if (!hasMore && HasNext() && m_state == kIdle) continue;
            if (!hasMore || m_state != kIdle) {
                m_isWriting = false;
                return;
            }
            socket = m_socket;
        }
        const uint8_t* const from = m_large ? *m_large + m_largeDone : m_batch.data();
        // A handle of 2.5 MiB goes out in pieces of 1, 1 and 0.5 MiB.
        m_piece = m_large ? std::min(static_cast<size_t>(DSGetHandleSize(m_large.Get())) - m_largeDone, kPiece)
                          : m_batch.size();
        auto count = static_cast<uint32_t>(m_piece);
        AddRef();
        __atomic_store_n(&m_writesSince, MonotonicMs(), __ATOMIC_RELAXED);
        const MgErr err = NCWrite2(socket, from, &count, TimeoutMs(), HasWritten, reinterpret_cast<uint64_t>(this));
        // HasWritten owns the rest now and may already be running, so nothing of the connection
        // may be touched here.
        if (err == kErrInProgress) return;
        const auto held = Held<Connection>::Adopt(this);
        if (err) return Close(err);
        EndWrite();
    }
}
int32_t Connection::HasWritten(const NCEvt* event, uint32_t) {
    const auto its = Held<Connection>::Adopt(reinterpret_cast<Connection*>(event->refcon));
    if (event->err) {
        its->Close(event->err);
        return 0;
    }
    its->EndWrite();
    its->WriteNext();
    return 0;
}
void Connection::EndWrite() {
    __atomic_store_n(&m_writesSince, int64_t{0}, __ATOMIC_RELAXED);
    if (m_large && (m_largeDone += m_piece) < static_cast<size_t>(DSGetHandleSize(m_large.Get()))) {
        HasMoved();
        return HasMovedPiece();
    }
    m_largeDone = 0;
    m_large.Reset();
    if (m_batch.capacity() > kAhead) m_batch = {};
    for (const auto& one : std::exchange(m_sent, {})) one->written(*this);
    {
        const std::lock_guard lock(m_mutex);
        // Reading stops above 64 MiB and resumes at 32 MiB, so that it doesn't switch with each
        // message.
        if (!m_readsWhenWritten || m_queue.Bytes() + m_small.size() > kMostQueued / 2) return;
        m_readsWhenWritten = false;
    }
    PostWork([self = Held(this)] { self->ReadOn(); });
}

// How connections end.

uint32_t Connection::SilenceMs() const {
    uint32_t socket;
    {
        const std::lock_guard lock(m_mutex);
        socket = m_socket;
    }
    return socket ? NCPeerSilenceMs(socket) : 0;
}
uint32_t Connection::SilenceSince(uint32_t* heardMs, uint32_t dueMs) {
    // If this check itself runs late, the delay isn't counted as the peer's silence. Heard at
    // 1000, due at 5000, now 8000: 3000 of the 7000 ms are late, so the silence is 4000 and
    // heardMs moves to 4000. When the delay exceeds the elapsed time, the silence is 0.
    const uint32_t now = MilliSecs(), late = static_cast<uint32_t>(std::max(MillisecCmp(now, dueMs), 0));
    const uint32_t silence = now - *heardMs - std::min(now - *heardMs, late);
    *heardMs = now - silence;
    return silence;
}
void Connection::CloseLater(uint32_t delayMs) {
    const auto closeLate = [](uint64_t cookie, uint64_t serial, uint64_t, uint64_t) {
        // The timer holds no reference, so cookie and serial must find the connection again; once
        // it is unregistered, nothing happens.
        if (const Held<Connection> its = Find(static_cast<uint32_t>(cookie), serial)) its->CloseNow(kErrNetTimeout);
    };
    PostUserProcAfterDelay(delayMs, closeLate, m_cookie, m_serial);
}
MgErr Connection::SendLast(std::unique_ptr<ConnWriteQueElm> message) {
    if (!message) return kErrNoMemory;
    message->written = [](Connection& its) { its.CloseNow(kErrGeneric); };
    // The timer is started before sending, so that the connection ends even if the peer never
    // takes the message or Send fails.
    CloseLater(kGoodbyeMs);
    return Send(std::move(message));
}

// Without an error the peer gets a goodbye once, and further such calls return at once. When
// SayGoodbye answers 0, nothing is closed here; when it fails, or while still connecting, the
// connection is closed now. An error skips the goodbye.
void Connection::Close(MgErr error) {
    if (!error) {
        {
            const std::lock_guard lock(m_mutex);
            if (m_state == kClosing || m_state == kClosed) return;
            if (m_state == kConnecting)
                error = kErrGeneric;
            else if (std::exchange(m_saysGoodbye, true))
                return;
        }
        if (!error && !SayGoodbye()) return;
        error = kErrGeneric;
    }
    CloseNow(error);
}
void Connection::CloseNow(MgErr error) {
    uint32_t socket;
    {
        const std::lock_guard lock(m_mutex);
        if (m_state == kClosing || m_state == kClosed) return;
        m_state = kClosing;
        socket = std::exchange(m_socket, 0u);
    }
    if (socket) NCClose(socket);
    // If the UI thread can't be reached any more, it happens here.
    if (PostWork([self = Held(this), error] { self->GiveUp(error); })) Held(this)->GiveUp(error);
}
void Connection::GiveUp(MgErr error) {
    // CloseSelf runs while the connection can still be found by its cookie.
    CloseSelf(error);
    Unregister();
}
void Connection::Unregister() {
    Registry& its = TheRegistry();
    {
        const std::lock_guard lock(its.mutex);
        // Fails if the cookie is already gone, so the registry's reference is released only once.
        if (its.jar.DisposeCookie(m_cookie)) return;
        if (!its.jar.JarSize()) its.jar.Dispose();
    }
    // Outside the lock, because this may destroy the connection.
    Release();
}
