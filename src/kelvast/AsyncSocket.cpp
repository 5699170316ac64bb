/*
 * Carries asynchronous sockets over the NC connection calls, and provides a thread with an
 * optional timer. Connect opens a connection, Connected tells the client and starts a wait, and
 * arriving bytes go through OnRead, DataCame and Take into a buffer that Read empties. Write waits
 * for its result, except inside a connection's callback, where the data join a queue that
 * SendLater sends in order. Completions find their socket by number in a shared list, and compare
 * the attempt or the connection to drop late news. The client is told without m_mutex held, so it
 * may call back.
 */
#include "kelvast/AsyncSocket.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <chrono>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <string>
#include <thread>
#include <utility>

#include "kelvast/AsyncSocketInterfaces.h"
#include "kelvast/KelvastBaseClass.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/OccurrenceTimer.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"
#include "network/connect.h"
#include "windows/EventQueue.h"

namespace {

constexpr uint32_t kBufferSize = 2048;
constexpr int32_t kDemoMs = 2000, kTimerMs = 100;

// Parses "host:port"; 1 for anything else.
MgErr ParseAddress(const std::string& text, NCAddr* address) {
    // The first colon ends the host, so "a:80" gives "a" and 80, while "::1:80" fails because
    // ":1:80" is no number. A host of 255 characters just fits in host[256] beside the length
    // byte.
    const size_t colon = text.find(':');
    if (colon == std::string::npos || colon > 255) return kErrBadArg;
    uint16_t port = 0;
    const char* const end = text.data() + text.size();
    const auto [last, error] = std::from_chars(text.data() + colon + 1, end, port);
    // The port must use up the text: "a:80x" stops before the end, and "a:70000" doesn't fit in 16
    // bits.
    if (error != std::errc() || last != end || !port) return kErrBadArg;
    uint8_t host[256];
    StdStringToPStr(text.substr(0, colon), host);
    return StrToNCAddrWithPort(host, port, address) ? kErrBadArg : MgErr{kErrNone};
}

// An address that delivers some data every two seconds, without any network. Empty: there is none.
const std::string& DemoAddress() {
    static const std::string address = [] {
        uint8_t text[256] = {}, *buffer = text;
        return CfgGetDefault(FourCC("P255"), "KelvastDemoAddress", &buffer) ? std::string() : PStrToStdString(text);
    }();
    return address;
}

template <class T>
struct Releaser {
    void operator()(T* object) const { object->Release(); }
};

class CZdQxAsyncSocketImp final : public IZDAsyncSocket {
public:
    using Ref = std::unique_ptr<CZdQxAsyncSocketImp, Releaser<CZdQxAsyncSocketImp>>;
    using ClientRef = std::unique_ptr<IZDAsyncSocketClient, Releaser<IZDAsyncSocketClient>>;

    // Numbers start at 1 and go up, so a late completion doesn't reach a newer socket. The list
    // holds a bare pointer, without a reference.
    CZdQxAsyncSocketImp() {
        const std::lock_guard lock(gMutex);
        m_number = ++gLast;
        gAll[m_number] = this;
    }

    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override {
        const std::lock_guard lock(gMutex);
        return ++m_refCount;
    }
    // The last reference and the list entry go under one lock, so Find can't revive a socket that
    // is about to be deleted. Close follows without gMutex, since it calls the client.
    uint32_t Release() override {
        {
            const std::lock_guard lock(gMutex);
            if (--m_refCount) return m_refCount;
            gAll.erase(m_number);
        }
        Close();
        delete this;
        return 0;
    }

    // Whatever was open is closed first, and its client hears OnClosed. Apart from the demo
    // address, the outcome reaches the new client through OnConnected; the result is a success
    // while the connection is still being made.
    HResult Connect(IZDAsyncSocketClient* client, uint64_t, IZDStr* address, int32_t timeoutMs) override {
        Close();
        const std::string text(address && address->GetLength() > 0 ? address->GetData() : "",
                               address ? static_cast<size_t>(std::max(address->GetLength(), 0)) : 0);
        if (client) client->AddRef();
        uint64_t attempt;
        {
            const std::lock_guard lock(m_mutex);
            m_client.reset(client);
            m_hostName = text;
            attempt = ++m_attempt;
        }
        if (!DemoAddress().empty() && text.starts_with(DemoAddress())) return StartDemo();
        NCAddr remote;
        uint32_t connection = 0;
        // The socket's number goes in the upper half and the attempt in the lower: socket 3,
        // attempt 2 gives 0x300000002, which OnConnected takes apart again.
        const uint64_t refcon = m_number << 32 | (attempt & 0xFFFFFFFF);
        MgErr err = ParseAddress(text, &remote);
        if (!err) err = NCConnectLow(nullptr, &remote, OnConnected, refcon, timeoutMs, &connection, 0, nullptr, 1);
        const bool isComing = err == kErrInProgress;
        if (isComing || !err) {
            // The callback may have run already. After a success it has stored the same
            // connection; after a refusal it has raised m_attempt, which the test below notices.
            std::unique_lock lock(m_mutex);
            if (attempt != m_attempt) {  // refused, or another thread or the client has closed the socket
                lock.unlock();
                NCClose(connection);
                return kHResultOK;  // the client has heard of it
            }
            m_connection = connection;
        }
        // A result known at once, such as that of a malformed address, takes the same path as one
        // from the callback.
        if (!isComing) Connected(attempt, err, connection);
        return Told(isComing ? MgErr{kErrNone} : err);
    }
    HResult Reserved4() override { return kHResultNotImplemented; }
    HResult Reserved5() override { return kHResultNotImplemented; }
    HResult Reserved7() override { return kHResultNotImplemented; }

    HResult GetHostName(IZDStr* name) override {
        const std::lock_guard lock(m_mutex);
        const HResult result = name->SetLength(static_cast<int32_t>(m_hostName.size()));
        if (result >= 0 && !m_hostName.empty())
            std::memcpy(name->GetWritableData(), m_hostName.data(), m_hostName.size());
        return result;
    }

    // The state is taken out under the lock and dealt with afterwards, because the client and the
    // demo timer's callback use methods that lock m_mutex. A second call finds neither client nor
    // connection, and returns success.
    HResult Close() override {
        ClientRef client;
        uint32_t connection;
        OccurrenceTimer demo;
        {
            const std::lock_guard lock(m_mutex);
            m_attempt++;
            client = std::move(m_client);
            demo = std::exchange(m_demo, {});
            connection = std::exchange(m_connection, 0);
            m_available = 0;
            // A read or send still under way has its own record with the old connection, by which
            // Take and EndSending recognize and drop it.
            m_isWaiting = m_isSending = false;
            m_later.clear();
        }
        if (demo.isSetUp) OccurrenceTimerDispose(&demo);
        const HResult result = connection ? Told(NCClose(connection)) : kHResultOK;
        if (client) client->OnClosed(result);
        return result;
    }

    HResult Read(void* buffer, uint32_t size, uint32_t* got) override {
        *got = 0;
        uint32_t connection;
        bool waitsAgain;
        {
            const std::lock_guard lock(m_mutex);
            if (m_isWaiting || !m_connection) return kHResultOK;
            *got = std::min(size, m_available);
            if (*got) std::memcpy(buffer, m_data->bytes + m_position, *got);
            m_position += *got;
            m_available -= *got;
            // With 2048 bytes buffered and a size of 500, 1548 remain and m_position is 500. No
            // wait begins before the buffer is empty, since it would overwrite the rest.
            if (m_available) return kHResultOK;
            connection = m_connection;
            waitsAgain = !m_isTelling;  // otherwise the wait begins when the client has been told
        }
        // The rest of the caller's buffer is filled directly: size 3000 with 2048 buffered asks
        // for 952. The call replaces this number by what it has read.
        uint32_t more = size - *got;
        const NCCallback never = [](const NCEvt*, uint32_t) { return int32_t{0}; };  // it doesn't wait
        if (more) NCRead2(connection, static_cast<uint8_t*>(buffer) + *got, &more, 0, never, 0, kNCReadImmediate);
        *got += more;  // bytes from before the end count even with an error
        if (waitsAgain) WaitForData();
        return kHResultOK;
    }

    // Reports through OnWriteDone as well as by the result. The extra reference keeps the socket
    // alive if the client releases it in that call.
    HResult Write(const void* data, uint32_t size, int32_t timeoutMs) override {
        AddRef();
        const Ref hold(this);
        if (tIsTelling) return WriteLater(data, size, timeoutMs);
        uint32_t connection;
        {
            const std::lock_guard lock(m_mutex);
            connection = m_connection;
            // Tells SendLater that this thread will send the queue when its own write is done.
            m_writers++;
        }
        const uint32_t start = MilliSecs();
        uint32_t written = size;
        MgErr err;
        // Another write is under way.
        while ((err = NCWriteSync(connection, data, &written, timeoutMs)) == kErrNetBusy) {
            // The unsigned difference stays right when the millisecond counter wraps. With a
            // negative limit the attempts go on as long as the connection is busy.
            if (timeoutMs >= 0 && MilliSecs() - start >= static_cast<uint32_t>(timeoutMs)) {
                err = kErrNetTimeout;
                break;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            written = size;
        }
        {
            const std::lock_guard lock(m_mutex);
            m_writers--;
        }
        const HResult result = Written(err);
        SendLater();
        return result;
    }

    uint32_t GetLastError() override { return m_lastError; }
    void SetLastError(uint32_t error) override { m_lastError = error; }

private:
    ~CZdQxAsyncSocketImp() override = default;

    // Completions know a socket by its number, since it may have gone.
    static Ref Find(uint64_t number) {
        const std::lock_guard lock(gMutex);
        const auto found = gAll.find(number);
        if (found == gAll.end()) return nullptr;
        // Counted directly: AddRef would lock gMutex a second time, which std::mutex doesn't
        // allow.
        found->second->m_refCount++;
        return Ref(found->second);
    }
    // The reference is taken under the lock, so Close on another thread can't drop the client
    // before the caller uses it. Null after Close.
    ClientRef Client() {
        const std::lock_guard lock(m_mutex);
        if (m_client) m_client->AddRef();
        return ClientRef(m_client.get());
    }
    HResult Told(MgErr err) {
        const HResult result = MakeKelvastHResult(err);
        m_lastError = static_cast<uint32_t>(result);
        return result;
    }

    HResult Written(MgErr err) {
        const HResult result = Told(err);
        if (const ClientRef client = Client()) client->OnWriteDone(result);
        return result;
    }
    // Data to send. A client that is being told of news must not wait: its data are kept, and sent in their order.
    struct Sent {
        uint64_t socket;
        uint32_t connection;
        int32_t timeoutMs;
        std::string bytes;
    };
    // The result is a success when the data are merely queued or on their way; their outcome comes
    // with OnWriteDone.
    HResult WriteLater(const void* data, uint32_t size, int32_t timeoutMs) {
        {
            const std::lock_guard lock(m_mutex);
            m_later.push_back(std::make_unique<Sent>(
                Sent{m_number, m_connection, timeoutMs, std::string(static_cast<const char*>(data), size)}));
        }
        return SendLater();
    }
    // Sends one record at a time: m_isSending keeps a second sender out, and the completion calls
    // this again for the next record. When a write ends at once, the loop goes on by itself.
    HResult SendLater() {
        const NCCallback done = [](const NCEvt* event, uint32_t) {
            const std::unique_ptr<Sent> sent(reinterpret_cast<Sent*>(event->refcon));
            const TellingScope telling;
            const Ref socket = Find(sent->socket);
            if (!socket || !socket->EndSending(*sent)) return int32_t{0};
            socket->Written(event->err);
            socket->SendLater();
            return int32_t{0};
        };
        HResult result = kHResultOK;
        for (bool isSecond = false;;) {
            std::unique_lock lock(m_mutex);
            if (m_isSending || m_later.empty()) return result;
            std::unique_ptr<Sent> sent = std::move(m_later.front());
            m_later.pop_front();
            m_isSending = true;
            lock.unlock();
            auto size = static_cast<uint32_t>(sent->bytes.size());
            Sent* const given = sent.release();  // the callback may come before the call returns
            const MgErr err = NCWrite2(given->connection, given->bytes.data(), &size, given->timeoutMs, done,
                                       reinterpret_cast<uintptr_t>(given));
            if (err == kErrInProgress) return result;
            // Without kErrInProgress the callback doesn't own the record, so it is taken back.
            sent.reset(given);
            if (!EndSending(*sent)) return result;
            lock.lock();
            // Another thread is writing, and sends these data afterwards.
            if (err == kErrNetBusy && (m_writers || !isSecond)) {
                isSecond = true;
                m_later.push_front(std::move(sent));
                if (m_writers) return result;
                continue;
            }
            lock.unlock();
            isSecond = false;
            result = Written(err);
        }
    }
    bool EndSending(const Sent& sent) {  // false: the connection has gone
        const std::lock_guard lock(m_mutex);
        // Close has already reset m_isSending, and a newer connection may have set it for its own
        // data, so a late completion leaves it alone.
        if (sent.connection != m_connection) return false;
        m_isSending = false;
        return true;
    }
    struct TellingScope {  // surrounds the connection's callbacks
        TellingScope() : m_before(std::exchange(tIsTelling, true)) {}
        ~TellingScope() { tIsTelling = m_before; }

    private:
        const bool m_before;
    };

    static int32_t OnConnected(const NCEvt* event, uint32_t connection) {
        const TellingScope telling;
        const uint64_t attempt = event->refcon & 0xFFFFFFFF;
        if (const Ref socket = Find(event->refcon >> 32)) socket->Connected(attempt, event->err, connection);
        return 0;
    }
    // Connect may not have returned yet, or may have been called again.
    void Connected(uint64_t attempt, MgErr err, uint32_t connection) {
        {
            const std::lock_guard lock(m_mutex);
            if (attempt != m_attempt) return;
            if (err) m_attempt++;  // so that Connect doesn't keep the connection, which has gone
            m_connection = err ? 0 : connection;
        }
        const ClientRef client = Client();
        if (!client) return;
        if (!err) NCWatchPeer(connection);  // without it a client that only reads would never notice the end
        client->OnConnected(Told(err));
        if (!err) WaitForData();
    }

    struct Data {  // the connection may still write to it after the socket has gone
        uint64_t socket;
        uint32_t connection;
        uint8_t bytes[kBufferSize];
    };

    // Keeps to one wait at a time, and none while bytes are unread. It runs after connecting,
    // after telling of data, and when Read has emptied the buffer.
    void WaitForData() {
        std::unique_lock lock(m_mutex);
        if (!m_connection || m_isWaiting || m_available) return;
        auto data = m_data ? std::move(m_data) : std::make_unique<Data>();
        data->socket = m_number;
        data->connection = m_connection;
        m_isWaiting = true;
        uint32_t count = kBufferSize;
        const uint32_t connection = m_connection;
        lock.unlock();
        Data* const given = data.release();
        const auto refcon = reinterpret_cast<uintptr_t>(given);
        const MgErr err = NCRead2(connection, given->bytes, &count, -1, OnRead, refcon, kNCReadImmediate);
        if (err == kErrInProgress) return;
        // Data have come already. The client is told later, since this may be one of its own calls.
        const UserProc tell = [](uint64_t read, uint64_t result, uint64_t done, uint64_t) {
            DataCame(reinterpret_cast<Data*>(read), static_cast<MgErr>(result), static_cast<uint32_t>(done));
        };
        // Error and count travel as the event's arguments. If it can't be posted, the client is
        // told here, so that the data aren't lost.
        if (PostUserProcEvent(tell, refcon, static_cast<uint64_t>(err), count, 0)) DataCame(given, err, count);
    }
    static int32_t OnRead(const NCEvt* event, uint32_t) {
        const TellingScope telling;
        DataCame(reinterpret_cast<Data*>(event->refcon), event->err, event->done);
        return 0;
    }
    static void DataCame(Data* read, MgErr err, uint32_t count) {
        std::unique_ptr<Data> data(read);
        if (const Ref socket = Find(read->socket)) socket->Take(std::move(data), err, count);
    }
    void Take(std::unique_ptr<Data> data, MgErr err, uint32_t count) {
        if (err == kErrNetTimeout || err == kErrNetworkDown)
            err = kErrConnectionClosed;  // the wait has no time limit: an error means that the peer has gone
        const ClientRef client = Client();
        if (!client) return;
        {
            const std::lock_guard lock(m_mutex);
            if (data->connection != m_connection) return;
            m_data = std::move(data);
            m_isWaiting = false;
            // While this is set, a Read by the client doesn't start the next wait; this method
            // does so at its end.
            m_isTelling = true;
            m_available = count;
            m_position = 0;
        }
        // An end without bytes goes straight to OnClosed. If 10 bytes came with the end, the
        // client first gets OnDataAvailable with a success, then OnClosed.
        if (count || err != kErrConnectionClosed)
            client->OnDataAvailable(err == kErrConnectionClosed ? kHResultOK : MakeKelvastHResult(err));
        {
            const std::lock_guard lock(m_mutex);
            m_isTelling = false;
        }
        // After the end m_connection stays set, so bytes left over can still be read until Close.
        // Otherwise WaitForData does nothing if the client has left bytes, and the Read that takes
        // the last of them starts the wait.
        if (err == kErrConnectionClosed)
            client->OnClosed(Told(err));
        else if (!err)
            WaitForData();
    }

    // The timer calls the client and is started again afterwards, so a slow client delays the next
    // call instead of overlapping with it.
    HResult StartDemo() {
        const OccurProc tell = [](void* number) {
            const Ref socket = Find(reinterpret_cast<uintptr_t>(number));
            const ClientRef client = socket ? socket->Client() : nullptr;
            if (!client) return;
            client->OnDataAvailable(kHResultOK);
            // Declared last, so it is released before the socket reference, whose return may
            // delete the object together with this mutex.
            const std::lock_guard lock(socket->m_mutex);
            OccurrenceTimerStart(&socket->m_demo, kDemoMs);
        };
        const std::lock_guard lock(m_mutex);
        MgErr err = OccurrenceTimerSetup(&m_demo, tell, reinterpret_cast<void*>(m_number));
        if (!err) err = OccurrenceTimerStart(&m_demo, kDemoMs);
        return Told(err);
    }

    static inline std::mutex gMutex;  // guards the list, and the reference counts of all sockets
    static inline std::map<uint64_t, CZdQxAsyncSocketImp*> gAll;
    static inline uint64_t gLast = 0;
    static inline thread_local bool tIsTelling = false;

    uint64_t m_number = 0;
    uint32_t m_refCount = 1;
    std::atomic<uint32_t> m_lastError{0};
    std::mutex m_mutex;  // guards the fields below; not held during calls of the client
    OccurrenceTimer m_demo;
    ClientRef m_client;
    std::string m_hostName;
    uint32_t m_connection = 0;
    uint64_t m_attempt = 0;    // counts calls of Connect and Close, and failures
    bool m_isWaiting = false;  // a wait for data is under way
    bool m_isTelling = false;  // the client is being told of data
    std::deque<std::unique_ptr<Sent>> m_later;
    bool m_isSending = false;  // data are being sent
    int32_t m_writers = 0;     // threads that wait until their data are written
    uint32_t m_available = 0, m_position = 0;
    std::unique_ptr<Data> m_data;
};

// Provides a thread, and a timer that is started again after each call of its procedure. The last
// Release deletes the object but doesn't end the thread, so StopThread has to come before it.
class CZDAsyncSocketThreadProviderImp final : public IZDAsyncSocketThreadProvider {
public:
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override { return ++m_refCount; }
    uint32_t Release() override {
        const uint32_t left = --m_refCount;
        if (!left) delete this;
        return left;
    }
    HResult CreateThread(ThThreadProc entry, void* argument) override {
        return ThThreadCreate(&m_thread, entry, argument, "Velkas_Async") ? kHResultFail : kHResultOK;
    }
    HResult CreateThreadWithTimer(ThThreadProc entry, void* argument, TimerProc timer, void* timerArgument) override {
        if (const HResult result = CreateThread(entry, argument)) return result;
        m_timerProc = timer;
        m_timerArgument = timerArgument;
        const OccurProc call = [](void* object) {
            auto& self = *static_cast<CZDAsyncSocketThreadProviderImp*>(object);
            self.m_timerProc(self.m_timerArgument);
            // The interval counts from the end of the call: a procedure that takes 30 ms runs
            // about every 130 ms.
            OccurrenceTimerStart(&self.m_timer, kTimerMs);
        };
        if (!OccurrenceTimerSetup(&m_timer, call, this) && !OccurrenceTimerStart(&m_timer, kTimerMs)) return kHResultOK;
        return kHResultFail;
    }
    HResult ProcessPendingThreadEvents() override { return kHResultOK; }
    HResult GetThread(ThThread** thread) override {
        *thread = &m_thread;
        return kHResultOK;
    }
    HResult StopThread(ThThread thread) override {
        if (m_timer.isSetUp) OccurrenceTimerDispose(&m_timer);
        m_timer = {};
        // The provider's own thread, given by null or by its handle, is taken out of m_thread, so
        // a second stop doesn't destroy it again. Another handle is destroyed as given.
        if (!thread || thread == m_thread) thread = std::exchange(m_thread, nullptr);
        if (thread) ThThreadDestroy(thread);
        return kHResultOK;
    }

private:
    ~CZDAsyncSocketThreadProviderImp() override {
        if (m_timer.isSetUp) OccurrenceTimerDispose(&m_timer);
    }
    std::atomic<uint32_t> m_refCount{1};
    ThThread m_thread = nullptr;
    OccurrenceTimer m_timer;
    TimerProc m_timerProc = nullptr;
    void* m_timerArgument = nullptr;
};

}  // namespace

// The catch covers both the object and its entry in gAll, which allocates as well.
void* NewAsyncSocket() try {
    return static_cast<IZDAsyncSocket*>(new CZdQxAsyncSocketImp);
} catch (const std::bad_alloc&) {
    return nullptr;
}
void* NewAsyncSocketThreadProvider() {
    return static_cast<IZDAsyncSocketThreadProvider*>(new (std::nothrow) CZDAsyncSocketThreadProviderImp);
}
