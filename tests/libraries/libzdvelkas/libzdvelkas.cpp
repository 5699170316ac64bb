// Values by URL within the process. Each connection hears of values that others write. Callbacks run on one thread.
#include "libzdvelkas.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <thread>

#include "kelvast/KelvastBaseClass.h"

namespace {

// The functions that create, copy and dispose of values. They come from VelkasReset, which has to
// run before any connection is used.
VelkasValues gValues;
VelkasBehaviour gBehaviour;
uint32_t gVersion;
bool gIsEnded;
int64_t gLimits;
int32_t gConnects;

// Runs queued work in order on its own thread. An entry stays at the front while it runs, so an
// empty queue means that nothing is pending or running.
class Worker {
public:
    Worker() : m_thread([this] { Run(); }) {}
    ~Worker() {
        // The empty function is the sign to stop. It goes in last, so work queued before it is
        // still done.
        Do(nullptr);
        m_thread.join();
    }
    void Do(std::function<void()> work) {
        const std::lock_guard lock(m_mutex);
        m_work.push_back(std::move(work));
        m_changed.notify_all();
    }
    // Must not be called from queued work, since that entry leaves the queue only after it
    // returns.
    void Wait() {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_work.empty(); });
    }

private:
    void Run() {
        std::unique_lock lock(m_mutex);
        for (;;) {
            m_changed.wait(lock, [this] { return !m_work.empty(); });
            const std::function<void()> work = m_work.front();
            if (!work) return;
            // Work runs unlocked so that it can queue more.
            lock.unlock();
            work();
            lock.lock();
            m_work.pop_front();
            // Wakes those in Wait, who share this condition with the thread itself.
            m_changed.notify_all();
        }
    }
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<std::function<void()>> m_work;
    // Declared last, because the thread starts at once and uses the members above.
    std::thread m_thread;
};
std::unique_ptr<Worker> gWorker;

// Made on the stack for one callback. Counting references does nothing, so a callback has to copy
// the text if it wants to keep it.
class Text final : public IZDStr {
public:
    explicit Text(std::string text) : m_text(std::move(text)) {}
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    const char* GetData() const override { return m_text.data(); }
    int32_t GetLength() const override { return static_cast<int32_t>(m_text.size()); }
    char* GetWritableData() override { return m_text.data(); }
    HResult SetLength(int32_t length, bool) override { return m_text.resize(static_cast<size_t>(length)), 0; }

private:
    std::string m_text;
};

class Connection;
std::mutex gMutex;  // guards connections, their URLs and values
std::set<Connection*> gConnections;
// The map owns these copies; they are disposed of when replaced or at a reset.
std::map<std::string, IFlexData*> gItems;

class Connection final : public IKelvastConnection {
public:
    Connection() {
        const std::lock_guard lock(gMutex);
        gConnections.insert(this);
    }
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override { return ++m_references; }
    uint32_t Release() override {
        {
            const std::lock_guard lock(gMutex);  // who finds it in the list may still use it
            // Counting down and leaving the list happen under one lock. Otherwise another thread
            // could find a connection with no references left and queue work for it.
            if (const uint32_t left = --m_references) return left;
            gConnections.erase(this);
        }
        delete this;
        return 0;
    }
    // As long as a callback runs, the object stays.
    HResult SetCallback(uint64_t, IKelvastCallback* callback) override {
        // Waits for a callback that runs on another thread, so the old one isn't called after this
        // returns. The mutex is recursive, which lets a callback change it from within.
        const std::lock_guard lock(m_calling);
        m_callback = callback;
        return 0;
    }
    HResult Connect(IZDStr* url, uint32_t, uint32_t) override {
        {
            const std::lock_guard lock(gMutex);
            m_url.assign(url->GetData(), static_cast<size_t>(url->GetLength()));
        }
        gConnects++;
        // A refused attempt is counted too, but queues nothing.
        if (gBehaviour.connectResult) return gBehaviour.connectResult;
        // The order matters: Tell sets the connected status, without which TellValue does nothing.
        if (gBehaviour.connects) Later([this] { Tell(kKelvastConnected, 0, ""), TellValue(); });
        return 0;
    }
    HResult Disconnect() override {
        if (m_status != kKelvastNotConnected) Tell(kKelvastNotConnected, 0, "");
        return 0;
    }
    // Sets the status without a callback and without passing on the value.
    HResult ConnectWithFlags(uint32_t) override { return m_status = kKelvastConnected, 0; }
    HResult SetFlexData(IFlexData* value) override {
        if (gBehaviour.writeResult) return gBehaviour.writeResult;
        std::unique_lock lock(gMutex);
        IFlexData*& item = gItems[m_url];
        if (item) gValues.dispose(item);
        item = gValues.copy(value);
        // The others are told through the queue because TellValue locks gMutex, which is held
        // here. The writer doesn't get its own value.
        for (Connection* other : gConnections)
            if (other != this && other->m_url == m_url) other->Later([other] { other->TellValue(); });
        if (!gBehaviour.acknowledges) return 0;
        const std::string number = std::to_string(++m_writes);
        // The callback below may use the connection again, and writing or releasing locks gMutex.
        lock.unlock();
        // The first write gives "Write ack: 1" on the caller's thread before this returns, then
        // "Write begin: 1" and "Write end: 1" on the worker.
        Tell(kKelvastConnected, 0, "Write ack: " + number);
        for (const char* step : {"begin", "end"})
            Later([this, text = "Write " + std::string(step) + ": " + number] { Tell(kKelvastConnected, 0, text); });
        return 0;
    }
    HResult GetStatus(uint64_t, uint32_t* status, HResult* error, IZDStr*) override {
        if (status) *status = m_status;
        if (error) *error = m_error;
        return 0;
    }
    HResult SetBufferLimits(int32_t maxBytes, int32_t maxPackets) override {
        // Bytes go in the upper half and packets in the lower: 1024 and 2 give 4398046511106.
        // Packets must not be negative, or their sign would spill into the upper half.
        gLimits = int64_t{maxBytes} << 32 | maxPackets;
        return 0;
    }
#define X(slot)                         \
    HResult Reserved##slot() override { \
        return kHResultNotImplemented;  \
    }
    X(7)
    X(8)
    X(10) KELVAST_RESERVED(X)
#undef X

        void Tell(uint32_t status, HResult error, const std::string& message) {
        // Set before the callback, so that a GetStatus from within it gives the new state.
        m_status = status;
        m_error = error;
        const std::lock_guard lock(m_calling);
        Text text(message);
        if (m_callback) m_callback->OnStatusUpdated(nullptr, status, error, &text);
    }
    // Returns a reference without locking, so the caller must hold gMutex while using it.
    const std::string& URL() const {
        return m_url;
    }
    void Later(std::function<void()> work) {
        // This reference keeps the connection until its work is done. If the owner lets go
        // meanwhile, the Release on the worker deletes it.
        AddRef();
        gWorker->Do([this, work] {
            work();
            Release();
        });
    }

private:
    // Private, so that connections end through Release and can't be put on the stack.
    ~Connection() = default;
    void TellValue() {
        if (m_status != kKelvastConnected) return;  // it gets the value when it connects
        IFlexData* value = nullptr;
        {
            const std::lock_guard lock(gMutex);
            // Copied under the lock, so a write during the callback can't dispose of it. After two
            // quick writes, both calls may deliver the second value.
            if (gItems.count(m_url)) value = gValues.copy(gItems[m_url]);
        }
        if (!value) return;
        const std::lock_guard lock(m_calling);
        if (m_callback) m_callback->OnDataUpdated(nullptr, value);
        // The callback only borrows the value and must copy what it keeps.
        gValues.dispose(value);
    }
    // The count starts at 1 for whoever created the connection.
    std::atomic<uint32_t> m_references{1}, m_status{kKelvastNotConnected};
    std::atomic<HResult> m_error{0};
    std::recursive_mutex m_calling;
    IKelvastCallback* m_callback = nullptr;
    std::string m_url;
    int32_t m_writes = 0;
};

}  // namespace

extern "C" {

void ZDSetQXClassCreator(void*) {}
HResult ZDVelkasCreateInstance(uint64_t, uint64_t, IKelvastConnection** connection, uint64_t) {
    *connection = new Connection;
    return 0;
}
void ZDVelkasTerminateApp() {
    gIsEnded = true;
}
HResult ZDGetModuleInfo(uint32_t, uint32_t* value) {
    return *value = gVersion, 0;
}
HResult ZDVelkasCCWFlexCreate(IFlexData** value) {
    return *value = gValues.create(), 0;
}
HResult ZDVelkasCCWFlexCopy(IFlexData* value, IFlexData** copy) {
    return *copy = gValues.copy(value), 0;
}
HResult ZDVelkasCCWFlexDelete(IFlexData* value) {
    return gValues.dispose(value), 0;
}
HResult ZDVelkasCCWFlexGetSize(IFlexData* value, uint32_t* size) {
    return *size = gValues.size(value), 0;
}
HResult ZDVelkasCCWFlexSetAttribute(IFlexData* value, const char* name, IFlexData* attribute) {
    return gValues.setAttribute(value, name, attribute), 0;
}

// Called with null, it only stops the worker and clears the values.
void VelkasReset(const VelkasValues* values, uint32_t version) {
    // This comes first: it finishes the queued work, which still needs the values and the old
    // functions.
    gWorker = nullptr;
    // The old functions dispose of what they made, before gValues is replaced.
    for (auto& [url, value] : gItems) gValues.dispose(value);
    gItems.clear();
    if (!values) return;
    gWorker = std::make_unique<Worker>();
    gValues = *values;
    gBehaviour = {};
    gVersion = version;
    gIsEnded = false;
    gLimits = gConnects = 0;
}
VelkasBehaviour* VelkasBehave() {
    return &gBehaviour;
}
// Queues the status for each connection with exactly this URL and returns once the callbacks have
// run, so a test can check the result at once.
void VelkasTell(const char* url, uint32_t status, HResult error, const char* message) {
    {
        const std::lock_guard lock(gMutex);
        for (Connection* one : gConnections)
            if (one->URL() == url)
                one->Later([one, status, error, text = std::string(message)] { one->Tell(status, error, text); });
    }
    // Waits outside the lock, since queued work takes gMutex too. A callback on the worker must
    // not call this, as it would wait for itself.
    gWorker->Wait();
}
// Counts a connection until its last reference is gone, even if it has disconnected.
int32_t VelkasConnections() {
    const std::lock_guard lock(gMutex);
    return static_cast<int32_t>(gConnections.size());
}
int32_t VelkasConnects() {
    return gConnects;
}
int64_t VelkasLimits() {
    return gLimits;
}
int32_t VelkasIsEnded() {
    return gIsEnded;
}
}
