/*
 * Lets diagram nodes open, read, write and close data connections, and puts a node to sleep while
 * it must wait. Requests run under one mutex for all connections; if one can't end at once, Sleep
 * records the node's block under a number and returns kErrInProgress. Complete ends the sleep
 * after a timeout, an abort, a refusal or a close, and VelkasLock queues the node once the mutex
 * is free. Connecting and sending happen with the mutex released, so the code then checks whether
 * the connection or the sleep is still the same.
 */
#include "kelvast/DiagramVelkas.h"

#include <map>
#include <new>

#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "execsys/QueueElement.h"
#include "kelvast/VBXPath.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/Settings.h"
#include "objmgr/RefnumPredicates.h"
#include "tdcore/FlexData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDOMIdImp.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"
#include "windows/PostWork.h"

namespace {

struct Engine {
    std::mutex mutex;
    CookieJar<DiagramVelkas*> refnums;  // holds a reference to each connection
    // Keyed by the number that goes to the timer, so a late timeout finds no entry instead of a
    // block that has gone.
    std::map<uintptr_t, DiagramVelkas*> sleeping;
    uintptr_t lastSleep = 0;
    int32_t connectMs = 25000, writeMs = 10000;
};
Engine gEngine;

void ReadTimeout(SettingNumber setting, int32_t* ms) {
    int32_t value;
    const std::string name = GetConfigTokenName(setting);
    if (!name.empty() && !CfgGetDefault(FourCC("I32 "), name.c_str(), &value) && value > 0) *ms = value;
}

}  // namespace

VelkasLock::VelkasLock() : m_lock(gEngine.mutex) {}
// Nodes are queued after the mutex is free, since a woken node may need it at once. The list is
// taken out first, so a second Unlock doesn't wake them again.
void VelkasLock::Unlock() {
    if (m_lock.owns_lock()) m_lock.unlock();
    for (const Woken& one : std::exchange(m_woken, {})) {
        // The block belongs to the node and may be gone once its element is queued, so its fields
        // are dealt with before that.
        if (one.block->timedOut) *one.block->timedOut = one.timedOut;
        if (QE* const element = std::exchange(one.block->element, nullptr)) EnQRunQ(element);
    }
}

MgErr KelvastInit() {
    ReadTimeout(kKelvastConnectTimeoutMsSetting, &gEngine.connectMs);
    ReadTimeout(kKelvastWriteTimeoutMsSetting, &gEngine.writeMs);
    if (const MgErr err = gEngine.refnums.Create()) return err;
    return RegisterIsARefnumFunction(kRefnumKelvast, [](int64_t, int64_t refnum, int64_t) -> int64_t {
        return gEngine.refnums.IsACookie(static_cast<MagicCookie>(refnum));
    });
}
// Closing looks up refnums, so the connections go before the jar, and the library is released
// last.
void KelvastUninit() {
    DiagramVelkas::CloseAll();
    gEngine.refnums.Dispose();
    ReleaseKelvastLibrary();
}

int32_t MostWriteMs() {
    return gEngine.writeMs;
}

// Without a running element, or when the look-up fails or gives an empty path, the name itself is
// used: "a" becomes "vbx:a".
std::string URLOfVariable(const std::string& name) {
    const QE* const element = GetCurrentQE();
    std::string path;
    const bool isPath = element && !NameToVBXPath(name, ContextOfVI(element->owner->vi), &path) && !path.empty();
    return "vbx:" + (isPath ? path : name);
}

// Connections.

DiagramVelkas::~DiagramVelkas() = default;

// The caller gets one reference in made; the second, from AddRef, belongs to the jar until
// CloseRefnum. After a failure made gives back the only one.
DiagramVelkas::Ref DiagramVelkas::New() try {
    Ref made(new DiagramVelkas);
    made->m_value = std::make_unique<QxVariant>();
    made->m_buffer = NewKelvastBuffer();
    if (!made->m_buffer) return {};
    DiagramVelkas* const object = made.operator->();
    made->m_refnum = gEngine.refnums.NewCookie(object);
    if (!made->m_refnum) return {};
    object->AddRef();
    if (GetCurrentQE()) RTSetCleanupProc(OnIdle, reinterpret_cast<void*>(uintptr_t{made->m_refnum}), kCleanOnIdle);
    return made;
} catch (const std::bad_alloc&) {
    return {};
}
// To be called under VelkasLock: CloseRefnum on another thread could otherwise give back the jar's
// reference between the look-up and AddRef.
DiagramVelkas::Ref DiagramVelkas::Find(uint32_t refnum) {
    DiagramVelkas* found;
    if (gEngine.refnums.GetCookieInfo(refnum, &found)) return {};
    found->AddRef();
    return Ref(found);
}
// Asked after the mutex was released for a library call. The pointer is compared too, in case the
// number has come to mean another object.
bool DiagramVelkas::IsLive() const {
    DiagramVelkas* found;
    return !gEngine.refnums.GetCookieInfo(m_refnum, &found) && found == this;
}

void DiagramVelkas::CloseRefnum(uint32_t refnum) {
    // Declared before the lock, so the reference is given back after the mutex is free.
    Ref object;
    VelkasLock lock;
    DiagramVelkas* found;
    // Of two closers one gets the object here, and with it the jar's reference; the other returns.
    if (gEngine.refnums.DisposeCookie(refnum, &found)) return;
    object = Ref(found);
    // A waiting node ends with kErrBadArg. During a send the node is still running in Write, which
    // finds out through IsLive.
    if (found->m_block && !found->m_isSending) found->Complete(lock, false, kErrBadArg);
    lock.Unlock();
    found->Disconnect();
}
void DiagramVelkas::CloseAll() {
    CookieList left;
    if (!gEngine.refnums.GetCookieList(&left))
        for (int32_t i = 0; i < CookieListCount(&left); i++) CloseRefnum(CookieListGetAt(&left, i));
    CookieListDispose(&left);
}
static MgErr PostClose(uint32_t refnum) {
    return PostWork([refnum] { DiagramVelkas::CloseRefnum(refnum); });
}
// The program has ended without closing the connection.
void DiagramVelkas::OnIdle(void* argument) {
    const auto refnum = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
    {
        Ref object;
        const VelkasLock lock;
        object = Find(refnum);
        if (!object) return;
        object->m_isBeingReleased = true;
    }
    if (PostClose(refnum)) CloseRefnum(refnum);
}

uint32_t DiagramVelkas::AskStatus() {
    uint32_t status = kKelvastNotConnected;
    return GetStatus(&status, nullptr, nullptr) < 0 ? uint32_t{kKelvastNotConnected} : status;
}
// The first failure counts: that of the question itself, then the connection's error, then the
// pending one, which stays for Prepare to report. A status above kKelvastReconnecting becomes 0.
KelvastStatusRecord DiagramVelkas::Status() {
    uint32_t status = 0;
    HResult error = kHResultOK;
    const HResult result = GetStatus(&status, &error, nullptr);
    const HResult told = result < 0 ? result : error < 0 ? error : m_pendingError;
    return {status <= kKelvastReconnecting ? status : 0, KelvastHResultToMgErr(told)};
}

MgErr DiagramVelkas::Start(Activity activity) {
    if (LoadError()) return kErrNoDataLibrary;
    if (m_activity) return kErrConnectionBusy;
    m_activity = activity;
    return kErrNone;
}
// Wakes nobody and doesn't end a sleep: once Sleep has succeeded, EndSleep must come first, or the
// entry in sleeping would remain.
MgErr DiagramVelkas::Finish(MgErr err) {
    m_activity = kIdle;
    m_waiting = kForNothing;
    m_block = nullptr;
    return err;
}

// Sleeping nodes.

MgErr DiagramVelkas::Sleep(int32_t timeoutMs, KelvastNodeBlock* block) {
    // The cleanup procedure is set when the block's element is the running one. Otherwise, as when
    // GoOnWriting resumes a write, a set rAction counts as an abort.
    const QE* const element = block->element;
    const bool isAborted = element && element == GetCurrentQE()
                               ? RTSetCleanupProc(OnAbort, block, kCleanOnClumpAbort) != 0
                               : element && element->rAction;
    if (isAborted) return kErrAborted;
    m_sleep = ++gEngine.lastSleep;
    gEngine.sleeping[m_sleep] = this;
    m_block = block;
    block->occurrence = AllocOccur();
    block->handler = AllocOccurHdlr(block->occurrence, OnTimeout, reinterpret_cast<void*>(m_sleep));
    MgErr err = block->handler ? OnOccurrenceByTimer(block->handler) : MgErr{kErrNoMemory};
    // A limit of 0 or less sets no timer, so the sleep lasts until other news or an abort.
    if (!err && timeoutMs > 0) err = OccurAtTime(block->occurrence, MilliSecs() + static_cast<uint32_t>(timeoutMs));
    if (err) EndSleep();
    return err ? err : kErrInProgress;
}
KelvastNodeBlock* DiagramVelkas::EndSleep() {
    KelvastNodeBlock* const block = std::exchange(m_block, nullptr);
    if (!m_sleep) return block;
    gEngine.sleeping.erase(std::exchange(m_sleep, 0));
    if (block->handler) DeallocOccurHdlr(std::exchange(block->handler, 0));
    if (block->occurrence) DeallocOccur(std::exchange(block->occurrence, 0));
    return block;
}
// The node is queued when the caller releases the lock. Without a block this just frees the
// connection for the next activity.
void DiagramVelkas::Complete(VelkasLock& lock, bool timedOut, MgErr err) {
    if (KelvastNodeBlock* const block = EndSleep()) {
        block->result = err;
        lock.Wake(block, timedOut);
    }
    Finish(err);
}

void DiagramVelkas::OnTimeout(void* sleep) {
    VelkasLock lock;
    const auto found = gEngine.sleeping.find(reinterpret_cast<uintptr_t>(sleep));
    // Otherwise the node has been woken by something else.
    if (found != gEngine.sleeping.end()) found->second->TimeOut(lock);
}
// The block is only compared, since it may have gone.
void DiagramVelkas::OnAbort(void* block) {
    uint32_t closing = 0;
    {
        VelkasLock lock;
        CookieList all;
        if (gEngine.refnums.GetCookieList(&all)) return;
        for (int32_t i = 0; i < CookieListCount(&all); i++) {
            DiagramVelkas* object;
            if (gEngine.refnums.GetCookieInfo(CookieListGetAt(&all, i), &object)) continue;
            if (object->m_block != block || object->m_isSending) continue;
            // An aborted close still has to happen, but CloseRefnum takes the mutex, so it is
            // posted after the lock has gone.
            if (object->m_activity == kClosing) closing = object->m_refnum;
            object->Complete(lock, false, kErrAborted);
        }
        CookieListDispose(&all);
    }
    if (closing) PostClose(closing);
}

// The work of nodes.

// The result doesn't count limits: they are set whenever they differ.
bool DiagramVelkas::TakeURL() {
    const BufferOptions options = ParseBufferOptions(m_url);
    // A URL that doesn't mention blocking keeps the earlier choice. A limit switches buffering on,
    // and a later URL without one doesn't switch it off here.
    if (options.saysNoBlocking) m_noBlocking = options.noBlocking;
    if (options.hasLimit) m_access |= kKelvastBuffered;
    const bool isElsewhere = m_connectionURL.empty() || options.url != m_connectionURL;
    if (isElsewhere || options.maxBytes != m_buffer->MaxBytes() || options.maxPackets != m_buffer->MaxPackets() ||
        options.diagnostics != m_buffer->Diagnostics())
        m_buffer->Configure(options.maxBytes, options.maxPackets, options.diagnostics);
    if (isElsewhere) m_connectionURL = options.url;
    return isElsewhere;
}

void DiagramVelkas::ForgetValues() {
    m_buffer->Clear();
    m_hasValue = false;
}

// Connects on posted work, without the mutex. m_hasGivenUp records a refusal or a failed post, and
// makes Prepare try again.
MgErr DiagramVelkas::PostConnect() {
    const auto connect = [refnum = m_refnum] {
        Ref object;
        VelkasLock lock;
        object = Find(refnum);
        if (!object) return;
        std::string text = object->m_connectionURL;
        const uintptr_t sleep = object->m_sleep;
        lock.Unlock();
        CZDLBlobNoDispose url(text.data(), static_cast<int32_t>(text.size()));
        const HResult refused = object->Connect(&url, object->m_access);
        if (refused >= 0) return;
        lock.Lock();  // a status that came in between would be lost to the node
        object->m_hasGivenUp = true;
        // The node may have timed out meanwhile: if it slept as 7 and a later request sleeps as 8,
        // the refusal meant for 7 must not end 8.
        const bool stillWaits = sleep && object->m_sleep == sleep && object->m_waiting == kForConnection;
        if (stillWaits) object->Complete(lock, false, KelvastHResultToMgErr(refused));
    };
    const MgErr err = PostWork(connect);
    m_hasGivenUp = err != kErrNone;
    return err;
}
MgErr DiagramVelkas::StartConnecting(KelvastNodeBlock* block) {
    ForgetValues();
    m_waiting = kForConnection;
    // A limit of 0 takes the default for connecting; a negative one waits without limit.
    const MgErr slept = Sleep(block->timeoutMs ? block->timeoutMs : gEngine.connectMs, block);
    if (slept != kErrInProgress) return Finish(slept);
    const MgErr err = PostConnect();
    if (!err) return kErrInProgress;
    EndSleep();
    return Finish(err);
}

MgErr DiagramVelkas::Open(const std::string& url, KelvastNodeBlock* block) {
    if (const MgErr err = Start(kOpening)) return err;
    m_access = block->access;
    m_url = url;
    TakeURL();
    return StartConnecting(block);
}

// Brings the connection to a state in which the node can work. kErrNone lets it go on,
// kErrInProgress means that it sleeps, and kErrConnecting that the connection is still being made.
MgErr DiagramVelkas::Prepare(VelkasLock& lock, uint32_t kind, const std::string& name, KelvastNodeBlock* block) {
    bool isElsewhere = false;
    if (kind != kKelvastRefnum && name != m_url) {
        m_url = name;
        if (kind == kKelvastURL) {
            isElsewhere = TakeURL();
        } else {
            m_connectionURL = URLOfVariable(name);
            isElsewhere = true;
        }
    }
    if (isElsewhere) {
        m_access |= block->access;
        return StartConnecting(block);
    }
    uint32_t status = 0;
    const HResult answer = GetStatus(&status, nullptr, nullptr);
    if (answer < 0) return KelvastHResultToMgErr(answer);
    if (m_pendingError) return KelvastHResultToMgErr(std::exchange(m_pendingError, kHResultOK));
    if (status == kKelvastNotConnected && m_hasGivenUp)  // a node that needs no connection goes on meanwhile
        if (const MgErr err = PostConnect()) return err;
    if (status == kKelvastNotConnected || status == kKelvastReconnecting) return kErrConnecting;
    if (status == kKelvastFailed)  // a new connection would lose the values of the old one
        return m_activity == kReading && m_buffer->HasUnread() ? kErrNone : StartConnecting(block);
    if (status != kKelvastIdle) return kErrNone;
    lock.Unlock();
    const HResult result = ConnectWithFlags(block->access);
    lock.Lock();
    return IsLive() ? KelvastHResultToMgErr(result) : MgErr{kErrBadArg};
}

// With waitsForUpdate an unread value is needed; otherwise one that came earlier will do. A limit
// of 0 delivers what there is, and timedOut tells whether that was too little.
MgErr DiagramVelkas::Read(KelvastNodeBlock* block) {
    const bool isThere = block->waitsForUpdate ? m_buffer->HasUnread() : m_hasValue;
    if (isThere || !block->timeoutMs) {
        DeliverValue(block);
        if (block->timedOut) *block->timedOut = !isThere;
        return Finish(kErrNone);
    }
    const uint32_t status = AskStatus();
    m_waiting = status == kKelvastNotConnected || status == kKelvastReconnecting ? kForConnection : kForValue;
    const MgErr err = Sleep(block->timeoutMs, block);
    return err == kErrInProgress ? err : Finish(err);
}

MgErr DiagramVelkas::Write(VelkasLock& lock, KelvastNodeBlock* block) {
    const uint32_t status = AskStatus();
    m_isSent = m_writeTimedOut = false;
    // The node sleeps with nothing sent; GoOnWriting later runs this method again from the start
    // with the same block.
    if (status == kKelvastNotConnected || status == kKelvastReconnecting) {
        m_waiting = kForConnection;
        const MgErr err = Sleep(block->timeoutMs ? block->timeoutMs : gEngine.connectMs, block);
        return err == kErrInProgress ? err : Finish(err);
    }
    if (!block->data || !block->types || block->type < 0) return Finish(kErrBadArg);
    const TDImpPtr& type = block->types->Get(static_cast<uint32_t>(block->type)).type;
    if (const MgErr err = m_value->SetContents(block->data, type)) return Finish(err);

    // The library may report the write, even its end, before the call returns.
    m_waiting = kForWriteAck;
    m_block = block;
    m_isSending = true;
    block->result = kErrNone;
    lock.Unlock();
    const HResult sent = SetFlexData(m_value.get());
    lock.Lock();
    m_isSending = false;
    m_isSent = true;
    m_block = nullptr;
    if (sent < 0) return Finish(KelvastHResultToMgErr(sent));
    if (!IsLive()) return Finish(kErrBadArg);
    // kForNothing means that the write ended during the call, with its outcome in the block.
    // kForWriteAck means that no answer came, which is an error if the node gave a limit.
    // Otherwise the node sleeps until the end is reported.
    if (m_waiting == kForNothing) return Finish(block->result);
    if (m_waiting == kForWriteAck) return Finish(block->timeoutMs ? kErrNotAcknowledged : MgErr{kErrNone});
    const MgErr err = Sleep(block->timeoutMs ? block->timeoutMs : gEngine.writeMs, block);
    return err == kErrInProgress ? err : Finish(err);
}
// The connection for a write is established.
void DiagramVelkas::GoOnWriting(uint32_t refnum) {
    Ref object;
    VelkasLock lock;
    object = Find(refnum);
    // A block without a sleep number marks a write whose sleep has ended but whose work hasn't.
    if (!object || !object->m_block || object->m_sleep || object->m_isSending) return;  // the write was ended meanwhile
    KelvastNodeBlock* const block = std::exchange(object->m_block, nullptr);
    block->result = object->Write(lock, block);
    if (block->result != kErrInProgress) lock.Wake(block, false);
}

MgErr DiagramVelkas::Close(KelvastNodeBlock* block) {
    if (const MgErr err = Start(kClosing)) return err;
    void* const cleanup = reinterpret_cast<void*>(uintptr_t{m_refnum});
    // The node closes the connection itself, so the idle clean-up is no longer wanted.
    RTSetCleanupProc(OnIdle, cleanup, kCleanRemove);
    if (!block->timeoutMs) return PostClose(m_refnum);
    m_waiting = kForEnd;
    const MgErr slept = Sleep(block->timeoutMs, block);
    if (slept != kErrInProgress) {
        m_waiting = kForNothing;
        PostClose(m_refnum);
        return slept;
    }
    // Disconnects without CloseRefnum, which would end the waiting node with kErrBadArg; the
    // refnum stays valid during the wait.
    const auto disconnect = [refnum = m_refnum] {
        Ref object;
        VelkasLock lock;
        object = Find(refnum);
        lock.Unlock();
        if (object) object->Disconnect();
    };
    const MgErr err = PostWork(disconnect);
    if (!err) return kErrInProgress;
    EndSleep();
    return Finish(err);
}

// Values.

bool DiagramVelkas::DeliverValue(KelvastNodeBlock* block) {
    if (!(m_access & kKelvastMayRead)) return false;
    // Asked before Dequeue, which may take the last unread value.
    const bool isNew = m_buffer->HasUnread();
    m_buffer->Dequeue(m_value.get());
    if (block->data && block->types && block->type >= 0) {
        const TDImpPtr& type = block->types->Get(static_cast<uint32_t>(block->type)).type;
        // If the type doesn't fit, the node gets default data, so it can't mistake an older value
        // for a new one.
        if (m_value->GetContents(block->data, type) == kErrWrongType) type.ResetToDefaultData(block->data);
    }
    if (block->time || block->quality || block->status) DeliverAttributes(block);
    return isNew;
}
void DiagramVelkas::DeliverAttributes(KelvastNodeBlock* block) {
    const QxVariant* value = m_value.get();
    // A variant inside the variant is unwrapped once, and the attributes are taken from the inner
    // one.
    if (value->Type().IsVariant() && value->Data()) value = *static_cast<QxVariant* const*>(value->Data());
    if (!value) return;
    const auto find = [value](const char* name) -> QxVariant* {
        const auto found = value->GetAttributes().find(name);
        return found == value->GetAttributes().end() ? nullptr : found->second;
    };
    QxVariant* const quality = find("Quality");
    if (quality && block->quality) quality->GetU64(block->quality);
    QxVariant* const status = find("Status");
    if (status && block->status) status->GetU32(block->status);
    QxVariant *const low = find("TimeLow"), *const high = find("TimeHigh");
    uint32_t words[2];
    // The time needs both halves, and the upper one is passed first. High 1 and low 2 stand for
    // 4294967298 steps of 100 ns.
    if (low && high && block->time && !low->GetU32(&words[0]) && !high->GetU32(&words[1]))
        ATime128FromFileTime(block->time, words[1], words[0]);
}
