// The connections of diagrams. A node that cannot finish at once sleeps: its element leaves the run queue, and the next
// news of the connection, a time-out, the end of the connection or an abort lets it go on.
//
// One lock guards all connections, their buffers and the blocks of sleeping nodes. It is free during calls of the
// library that may take long or call back, with a reference to the connection. Elements are woken without it.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "kelvast/KelvastBaseClass.h"
#include "kelvast/KelvastBuffer.h"
#include "qxrt/Connections.h"

MgErr KelvastInit();
void KelvastUninit();                                // closes all connections
int32_t MostWriteMs();                               // the longest time for a write, whatever the node says
std::string URLOfVariable(const std::string& name);  // of a shared variable, as the running program knows it

enum KelvastAccess : uint32_t { kKelvastMayRead = 2, kKelvastMayWrite = 4, kKelvastBuffered = 8 };

// The lock of all connections. On release it wakes the elements that are to continue.
class VelkasLock {
public:
    VelkasLock();
    ~VelkasLock() { Unlock(); }
    VelkasLock(const VelkasLock&) = delete;
    VelkasLock& operator=(const VelkasLock&) = delete;
    void Lock() { m_lock.lock(); }
    void Unlock();
    void Wake(KelvastNodeBlock* block, bool timedOut) { m_woken.push_back({block, timedOut}); }

private:
    struct Woken {
        KelvastNodeBlock* block;
        bool timedOut;
    };
    std::unique_lock<std::mutex> m_lock;
    std::vector<Woken> m_woken;
};

// Except for callbacks and static functions, call all functions with the lock.
class DiagramVelkas final : public KelvastBaseClass {
public:
    class Ref {  // a counted reference; declare it before the lock, so that it goes after it
    public:
        Ref() = default;
        explicit Ref(DiagramVelkas* object) : m_object(object) {}  // takes over the caller's reference
        Ref(Ref&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
        Ref& operator=(Ref&& other) noexcept {
            std::swap(m_object, other.m_object);
            return *this;
        }
        ~Ref() {
            if (m_object) m_object->Release();
        }
        DiagramVelkas* operator->() const { return m_object; }
        explicit operator bool() const { return m_object; }

    private:
        DiagramVelkas* m_object = nullptr;
    };
    // Call these two with the lock. Null when memory runs out, or for a refnum that isn't open.
    static Ref New();
    static Ref Find(uint32_t refnum);

    // The operations of nodes. Whenever they release the lock, the connection may be closed.
    MgErr Open(const std::string& url, KelvastNodeBlock* block);
    // Makes the connection lead to the node's URL. 0 or kErrConnecting: the node continues.
    MgErr Prepare(VelkasLock& lock, uint32_t kind, const std::string& name, KelvastNodeBlock* block);
    MgErr Read(KelvastNodeBlock* block);
    MgErr Write(VelkasLock& lock, KelvastNodeBlock* block);
    MgErr Close(KelvastNodeBlock* block);

    enum Activity : uint32_t { kIdle, kReading, kWriting, kOpening, kClosing };
    enum Waiting : uint32_t {
        kForNothing = 0,
        kForConnection = 2,
        kForValue = 3,
        kForEnd = 4,
        kForWriteAck = 5,  // the library reports how far a write has come, each time with the same number
        kForWriteBegin = 6,
        kForWriteEnd = 7,
    };
    MgErr Start(Activity activity);  // kErrConnectionBusy while another activity is under way
    MgErr Finish(MgErr err);         // ends the activity, and answers the same error
    bool IsBusy() const { return m_activity != kIdle; }
    bool MayBe(uint32_t accessed) const { return m_access & accessed; }
    bool IsBeingReleased() const { return m_isBeingReleased; }
    uint32_t Refnum() const { return m_refnum; }
    const std::string& URL() const { return m_url; }
    KelvastBuffer& Buffer() { return *m_buffer; }
    KelvastStatusRecord Status();

    HResult OnDataUpdated(void* context, IFlexData* value) override;
    HResult OnStatusUpdated(void* context, uint32_t status, HResult error, IZDStr* message) override;

    static void CloseRefnum(uint32_t refnum);  // a waiting node gets 1
    static void CloseAll();

private:
    ~DiagramVelkas() override;
    bool IsLive() const;
    uint32_t AskStatus();
    bool TakeURL();  // false: the URL is the old one
    MgErr PostConnect();
    MgErr StartConnecting(KelvastNodeBlock* block);  // and waits for it
    void ForgetValues();  // call it when a connection has ended: old values must not pass for new ones

    MgErr Sleep(int32_t timeoutMs, KelvastNodeBlock* block);  // 55, or an error
    KelvastNodeBlock* EndSleep();                             // null when no node waits
    void Complete(VelkasLock& lock, bool timedOut, MgErr err);
    void EndWrite(VelkasLock& lock, MgErr err);
    void CloseAndWake(VelkasLock& lock, bool timedOut, MgErr err);

    bool DeliverValue(KelvastNodeBlock* block);  // true for a new value
    void DeliverAttributes(KelvastNodeBlock* block);

    void StatusChanged(VelkasLock& lock, uint32_t status, HResult error, const std::string& message);
    void StatusWhileConnecting(VelkasLock& lock, uint32_t status, HResult error);
    void StatusWhileWriting(VelkasLock& lock, uint32_t status, HResult error, const std::string& message);
    void TimeOut(VelkasLock& lock);
    static void OnTimeout(void* sleep);
    static void OnAbort(void* block);
    static void OnIdle(void* refnum);
    static void GoOnWriting(uint32_t refnum);

    uint32_t m_refnum = 0;
    uint32_t m_access = 0;
    std::string m_url;            // as the program gave it, or the name of a variable
    std::string m_connectionURL;  // as the library gets it
    std::unique_ptr<KelvastBuffer> m_buffer;
    std::unique_ptr<QxVariant> m_value;  // of the current activity
    Activity m_activity = kIdle;
    Waiting m_waiting = kForNothing;
    KelvastNodeBlock* m_block = nullptr;  // of the waiting node
    uintptr_t m_sleep = 0;                // the number of the wait; 0 while no occurrence is set for it
    HResult m_pendingError = kHResultOK;  // came while no node waited; the next node gets it
    uint32_t m_writeNumber = 0;
    bool m_isSending = false;  // a write is in the library
    bool m_isSent = false, m_writeTimedOut = false, m_noBlocking = false, m_hasValue = false;
    bool m_isBeingReleased = false;
    bool m_hasGivenUp = false;  // the library: its last attempt to connect has failed
};
