#include "wuq_shared/ComSupport.h"

#include <pthread.h>

#include <cstdlib>

bool IsIUnknownId(const InterfaceId& id) {
    constexpr uint32_t kOtherOrder = 0x0000C000;  // some callers have the bytes of the third word in this order
    InterfaceId known = id;
    if (known.words[2] == kOtherOrder) known.words[2] = kIUnknownId.words[2];
    return known == kIUnknownId;
}

static HResult AnswerSimple(void* object, const InterfaceMapEntry& entry, void** out) {
    auto* answer = reinterpret_cast<IUnknown*>(static_cast<char*>(object) + entry.argument);
    answer->AddRef();
    *out = answer;
    return kHResultOK;
}

HResult QueryInterfaceFromMap(void* object, const InterfaceMapEntry* map, const InterfaceId& id, void** out) {
    if (!object || !out || map->kind != kMapSimple) std::abort();
    *out = nullptr;
    if (IsIUnknownId(id)) return AnswerSimple(object, map[0], out);
    for (const InterfaceMapEntry* entry = map; entry->kind != kMapEnd; entry++) {
        if (entry->interface && *entry->interface != id) continue;
        if (entry->kind == kMapSimple) {
            if (!entry->interface) std::abort();
            return AnswerSimple(object, *entry, out);
        }
        const HResult result = entry->kind(object, id, out, entry->argument);
        if (result == kHResultOK || (result < 0 && entry->interface)) return result;
    }
    return kHResultNoInterface;
}

struct CZDMutex::State {
    uint32_t locked = 0;
    pthread_t owner{};
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
};

CZDMutex::CZDMutex() : m_state(new State) {}

CZDMutex::~CZDMutex() {
    pthread_mutex_destroy(&m_state->mutex);
    delete m_state;
}

void CZDMutex::Lock() {
    if (pthread_mutex_lock(&m_state->mutex) || m_state->locked) std::abort();
    m_state->owner = pthread_self();
    m_state->locked = 1;
}

void CZDMutex::Unlock() {
    m_state->locked = 0;
    m_state->owner = {};
    pthread_mutex_unlock(&m_state->mutex);
}

// Guards all reference counts. It is never destroyed, as objects are still released while the process exits.
static CZDMutex& CountMutex() {
    static CZDMutex* mutex = new CZDMutex;
    return *mutex;
}

static uint32_t LockedAdd(uint32_t* count, uint32_t change) {
    CountMutex().Lock();
    const uint32_t value = *count += change;
    CountMutex().Unlock();
    return value;
}

uint32_t LockedIncrement(uint32_t* count) {
    return LockedAdd(count, 1);
}
uint32_t LockedDecrement(uint32_t* count) {
    return LockedAdd(count, UINT32_MAX);
}
