// Static objects of other sources come and go before and after those of this one, so its own need no construction.
#include "mgcore/LazyConfigValue.h"

#include <cstring>
#include <mutex>
#include <shared_mutex>
#include <type_traits>

#include "mgcore/ConfigManager.h"

static constinit LazyConfigValue_Bool32* gFirst = nullptr;
static constinit std::shared_mutex gListMutex;  // guards the list
// Guards values that are read or replaced, and m_loaded being set. It is taken before the configuration's own mutexes.
static constinit std::recursive_mutex gValueMutex;
static_assert(std::is_trivially_destructible_v<std::recursive_mutex>);

LazyConfigValue_Bool32::LazyConfigValue_Bool32(const char* name, int32_t value, int32_t listed)
    : LazyConfigValue(name, FourCC("Bool"), value) {
    if (listed != 1) return;
    std::unique_lock hold(gListMutex);
    m_next = gFirst;
    gFirst = this;
}

LazyConfigValue_Bool32::~LazyConfigValue_Bool32() {
    std::unique_lock hold(gListMutex);
    for (LazyConfigValue_Bool32** link = &gFirst; *link; link = &(*link)->m_next) {
        if (*link != this) continue;
        *link = m_next;
        return;
    }
}

int32_t* LazyConfigValue_Bool32::ValuePtr() {
    if (__atomic_load_n(&m_loaded, __ATOMIC_ACQUIRE)) return &m_value;
    std::lock_guard hold(gValueMutex);
    ConfigManager* manager = CfgGetConfigManager();
    if (m_loaded || !manager) return &m_value;  // without a configuration the next use tries again
    int32_t value;
    if (!manager->Read(m_type, std::string(m_name), &value)) __atomic_store_n(&m_value, value, __ATOMIC_RELAXED);
    __atomic_store_n(&m_loaded, true, __ATOMIC_RELEASE);
    return &m_value;
}

void LazyConfigValue_Bool32::SetValue(uint8_t value) {
    __atomic_store_n(&m_value, value != 0, __ATOMIC_RELAXED);
}

LazyConfigValue_PathRef::LazyConfigValue_PathRef(const char* name, const PathRef& value)
    : LazyConfigValue(name, FourCC("Path"), value) {}

PathRef LazyConfigValue_PathRef::Get() {
    std::lock_guard hold(gValueMutex);
    ConfigManager* manager = CfgGetConfigManager();
    if (!m_loaded && manager) {
        manager->Read(m_type, std::string(m_name), &m_value);
        m_loaded = true;
    }
    return m_value;
}

void LazyConfigValue_PathRef::SetValue(const PathRef& value) {
    std::lock_guard hold(gValueMutex);
    m_value = value;
}

LazyConfigValue_Bool32* FindLazyConfigValue(const char* name) {
    std::shared_lock hold(gListMutex);
    LazyConfigValue_Bool32* value = gFirst;
    while (value && strcmp(value->Name(), name)) value = value->m_next;
    return value;
}

std::vector<LazyConfigValue_Bool32*> ListLazyConfigValues() {
    std::shared_lock hold(gListMutex);
    std::vector<LazyConfigValue_Bool32*> values;
    for (LazyConfigValue_Bool32* value = gFirst; value; value = value->m_next) values.push_back(value);
    return values;
}
