/*
 * Keeps variables in memory and serves them over three routes: numbered connections that read and
 * write variants, subscriptions that pass numbers through a FIFO, and bound controls that exchange
 * raw bytes. Connections and subscriptions to one path share a Value, which goes with its last
 * holder; controls have their own store by URL. SetTaggerEngine must run before the rest, since
 * variants, occurrences and control updates all go through its functions. One mutex covers the
 * shared maps and counters, and calls to controls are made after it is released.
 */
#include "Tagger.h"

#include <ctime>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "qxrt/Variant.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

constexpr MgErr kErrNoSuchVariable = static_cast<MgErr>(0x8BBB0061);

TaggerEngine gEngine;

// Owns its variant. The variant stays null until something is written, which is how readers tell
// an unwritten variable.
struct Value {
    ~Value() {
        if (variant) gEngine.destroy(variant);
    }
    QxVariant* variant = nullptr;
    uint64_t writes = 0;
    ATime128 time = {};
};
struct Connection {
    std::shared_ptr<Value> value;
    // Bit 1 allows reading and bit 2 writing, so 3 allows both.
    uint32_t access;
    // This occurrence is set off at each write to the variable; 0 stands for none.
    MagicCookie canRead;
};
struct Subscription {
    std::shared_ptr<Value> value;
    // The subscription takes this over and destroys it when it ends.
    QxVariant* defaultValue;
    FIFOInstance fifo;
    bool isReader;
    ReadCVESPRILProc* read;
    WriteCVESPRILProc* write;
};

std::mutex gMutex;  // guards all of it
// Weak, so that the map doesn't keep a variable alive: after its last connection or subscription
// ends, the next one starts with an unwritten value.
std::map<std::string, std::weak_ptr<Value>> gValues;
std::map<uint32_t, Connection> gConnections;
std::map<uint32_t, std::pair<std::string, uint32_t>> gControls;  // the URL and the engine's number of the binding
// Unlike the variables, these stay after the controls disconnect, so a later control still gets
// the last value.
std::map<std::string, std::string> gControlValues;
// Controls and connections draw from the same gLast, so a number belongs to one of them at most.
uint32_t gLast, gSubscriptions, gStarts;

// \\.\process\item and \\localhost\process\item are the same variable; other machines aren't there.
std::shared_ptr<Value> Find(std::string url) {
    for (const char* const host : {"\\\\.\\", "\\\\localhost\\"}) {
        if (!url.starts_with(host)) continue;
        // \\.\process\item loses its first 4 characters and becomes process\item, the key that the
        // localhost form gives too.
        std::weak_ptr<Value>& place = gValues[url.substr(std::string(host).size())];
        std::shared_ptr<Value> value = place.lock();
        // This covers both a new path and one whose value has expired; the old entry is used
        // again.
        if (!value) place = value = std::make_shared<Value>();
        return value;
    }
    return nullptr;
}

// The pointer leads into the map, so it may be used only while the caller holds gMutex.
Connection* At(uint32_t number) {
    const auto found = gConnections.find(number);
    return found == gConnections.end() ? nullptr : &found->second;
}

}  // namespace

EXPORT void SetTaggerEngine(const TaggerEngine* engine) {
    gEngine = *engine;
}
EXPORT TaggerCounts GetTaggerCounts() {
    const std::lock_guard lock(gMutex);
    return {static_cast<uint32_t>(gConnections.size()), gSubscriptions, gStarts};
}

EXPORT uint32_t GetBindingOf(const char* url) {
    const std::lock_guard lock(gMutex);
    uint32_t last = 0;
    // The map runs by rising connection number, so the latest control with this URL wins. Without
    // one the answer is 0.
    for (const auto& [number, control] : gControls)
        if (control.first == url) last = control.second;
    return last;
}

EXPORT MgErr zd_tagger_qx_fpb_Initialize() {
    const std::lock_guard lock(gMutex);
    gStarts++;
    return kErrNone;
}
EXPORT MgErr zd_tagger_qx_fpb_Finalize() {
    return kErrNone;
}
// Bound controls with the same URL exchange values. They hear of their connection, and of a value that is there
// already, before the call returns.
EXPORT MgErr zd_tagger_qx_fpb_Connect(const char* url, uint32_t binding, const void*, uint32_t* connection) {
    std::string value;
    {
        const std::lock_guard lock(gMutex);
        *connection = ++gLast;
        gControls[gLast] = {url, binding};
        value = gControlValues[url];
    }
    constexpr uint32_t kConnected = 2;
    // The lock is gone by now. The engine may respond by calling back into these functions, and
    // gMutex can't be locked twice by one thread.
    gEngine.status(binding, kConnected, 0);
    // An empty string stands for no value yet, so a control that was written with zero bytes
    // causes no update either.
    return value.empty() ? kErrNone : gEngine.update(binding, value.data(), value.data() + value.size());
}
EXPORT MgErr zd_tagger_qx_fpb_Write(uint32_t connection, const void* begin, const void* end) {
    std::vector<uint32_t> others;
    {
        const std::lock_guard lock(gMutex);
        const std::string& url = gControls[connection].first;
        // The string serves as a byte buffer: both ends are given, so zero bytes within the data
        // are kept.
        gControlValues[url] = {static_cast<const char*>(begin), static_cast<const char*>(end)};
        // The bindings are gathered under the lock and updated after it. The writer itself is left
        // out, or it would get its own value back.
        for (const auto& [number, control] : gControls)
            if (number != connection && control.first == url) others.push_back(control.second);
    }
    for (const uint32_t binding : others) gEngine.update(binding, begin, end);
    return kErrNone;
}
EXPORT MgErr zd_tagger_qx_fpb_Disconnect(uint32_t connection) {
    const std::lock_guard lock(gMutex);
    return gControls.erase(connection) ? kErrNone : kErrNoSuchVariable;
}

EXPORT MgErr zd_tagger_qx_Connect3(const char* url, uint8_t, uint32_t access, uint32_t, uint32_t, uint8_t,
                                   MagicCookie canRead, MagicCookie canWrite, uint8_t, void* record, uint32_t* failed) {
    const std::lock_guard lock(gMutex);
    std::shared_ptr<Value> value = Find(url);
    *failed = !value;
    if (!value) return kErrNoSuchVariable;
    *static_cast<uint32_t*>(record) = ++gLast;
    gConnections[gLast] = {std::move(value), access, canRead};
    // A connection can be written as soon as it is entered, so the writer is told at once. This
    // runs under gMutex, so the occurrence must not lead back here on the same thread.
    if (canWrite) gEngine.occur(canWrite);
    return kErrNone;
}
EXPORT MgErr zd_tagger_qx_Disconnect2(uint32_t connection) {
    const std::lock_guard lock(gMutex);
    return gConnections.erase(connection) ? kErrNone : kErrNoSuchVariable;
}
EXPORT MgErr zd_tagger_qx_Read3(uint32_t connection, QxVariant* value, uint64_t*, ATime128* time, uint32_t* failed,
                                uint64_t) {
    const std::lock_guard lock(gMutex);
    const Connection* const from = At(connection);
    *failed = !from || !(from->access & 1);
    if (*failed) return kErrNoSuchVariable;
    // Nothing was written yet: the call succeeds and leaves the caller's value and time as they
    // were.
    if (!from->value->variant) return kErrNone;
    *time = from->value->time;
    const QxVariant* const stored = from->value->variant;
    return gEngine.setContents(&value, gEngine.data(stored), gEngine.type(stored));
}
EXPORT MgErr zd_tagger_qx_Write2(uint32_t connection, const QxVariant* value, uint32_t* failed) {
    const std::lock_guard lock(gMutex);
    const Connection* const to = At(connection);
    *failed = !to || !(to->access & 2);
    if (*failed) return kErrNoSuchVariable;
    timespec now = {};
    clock_gettime(CLOCK_REALTIME, &now);
    // Only the second 64 bits are set, to whole seconds since 1970; the first stay zero.
    reinterpret_cast<int64_t*>(&to->value->time)[1] = now.tv_sec;
    to->value->writes++;
    const MgErr err = gEngine.copy(value, &to->value->variant);
    // All connections to the variable that asked for it are woken, the writer's own included, even
    // when the copy failed.
    for (const auto& [number, other] : gConnections)
        if (other.value == to->value && other.canRead) gEngine.occur(other.canRead);
    return err;
}
// Takes the same two bits as connecting does; the next read or write is checked against them.
EXPORT MgErr zd_tagger_qx_ChangeConnectionReadWriteMode(uint32_t connection, uint32_t access) {
    const std::lock_guard lock(gMutex);
    Connection* const changed = At(connection);
    if (!changed) return kErrNoSuchVariable;
    changed->access = access;
    return kErrNone;
}
EXPORT MgErr zd_tagger_qx_GetBufferStats(uint32_t, uint32_t, uint32_t* count, uint32_t*, uint32_t*, uint32_t*) {
    if (count) *count = 0;
    return kErrNone;
}
EXPORT MgErr zd_tagger_qx_IsConnectionSuccessful(uint32_t connection, uint8_t* yes) {
    const std::lock_guard lock(gMutex);
    *yes = At(connection) != nullptr;
    return kErrNone;
}
EXPORT MgErr zd_tagger_qx_CurrentlyConnected(uint32_t connection, uint8_t* yes) {
    return zd_tagger_qx_IsConnectionSuccessful(connection, yes);
}
EXPORT MgErr zd_tagger_qx_GetCurrentErrorStatus(uint32_t, zd::variable::TaggerError** errors, uint32_t* count) {
    *errors = nullptr;
    *count = 0;
    return kErrNone;
}
EXPORT MgErr zd_tagger_qx_ChangeConnectionTimestampMode(uint32_t, uint8_t) {
    return kErrNone;
}
EXPORT MgErr zd_tagger_qx_SerializedVarDataToQxVariant(QxVariant*, const void*, uint32_t) {
    return kErrNotSupported;
}
EXPORT MgErr zd_tagger_qx_GetQuality(uint32_t, uint32_t* a, uint32_t* b) {
    if (a) *a = 0;
    if (b) *b = 0;
    return kErrNone;
}

// Readers get one element, the variable's value when they subscribe: the test sees that it comes through the FIFO.
EXPORT MgErr netvar_subscribe3(const char* url, FIFOInstance fifo, QxVariant* defaultValue, uint32_t, uint32_t,
                               uint32_t, uint8_t isReader, uint8_t, uint8_t, uint32_t, uint32_t, uint32_t* failed,
                               uint32_t, ReadCVESPRILProc* read, WriteCVESPRILProc* write, MgErr (*)(MagicCookie),
                               void** subscription) {
    const std::lock_guard lock(gMutex);
    std::shared_ptr<Value> value = Find(url);
    *failed = !value;
    if (!value) return kErrNoSuchVariable;
    // A written value goes before the subscriber's default.
    const QxVariant* const first = value->variant ? value->variant : defaultValue;
    uint8_t full = 0;
    // The element is passed as the 8 bytes of a double, so readers must subscribe with that type.
    if (isReader) write(fifo, gEngine.data(first), sizeof(double), 0, &full, 0, 0, 0);
    *subscription = new Subscription{std::move(value), defaultValue, fifo, isReader != 0, read, write};
    gSubscriptions++;
    return kErrNone;
}
EXPORT MgErr netvar_unsubscribe(void* subscription) {
    const std::lock_guard lock(gMutex);
    // Declared after the lock, so it is destroyed before the unlocking: if this was the last
    // holder, the Value goes while gMutex is still held.
    const std::unique_ptr<Subscription> ended(static_cast<Subscription*>(subscription));
    double number;
    uint32_t bytes = sizeof number;
    uint8_t none = 1;
    // A writer's number is fetched only now: one element is taken from its FIFO and becomes the
    // variable's value. Waiting readers aren't woken and the time stays. If the read fails or
    // finds nothing, the old value remains.
    if (!ended->isReader && !ended->read(ended->fifo, &number, &bytes, 0, &none, 0, 0, 0) && !none) {
        const TDImpPtr* const type = gEngine.type(ended->defaultValue);
        gEngine.setContents(&ended->value->variant, &number, type);
    }
    // This must come after setContents, which uses the type of the default value.
    gEngine.destroy(ended->defaultValue);
    gSubscriptions--;
    return kErrNone;
}
