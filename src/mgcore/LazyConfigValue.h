// A setting as a static object, read on its first use once there is a configuration, and never again:
//
//     static LazyConfigValue_Bool32 gSmoothLines("SmoothLineDrawing", 1, 1);
//     if (gSmoothLines.Get()) ...
//
// Any thread may use one.
#pragma once
#include <iosfwd>

#include "mgcore/PathRef.h"

template <class T>
class LazyConfigValue {
public:
    virtual ~LazyConfigValue() = default;
    LazyConfigValue(const LazyConfigValue&) = delete;
    LazyConfigValue& operator=(const LazyConfigValue&) = delete;
    const char* Name() const { return m_name; }

protected:
    LazyConfigValue(const char* name, uint32_t type, const T& value) : m_name(name), m_type(type), m_value(value) {}

    const char* m_name;  // borrowed
    uint32_t m_type;
    T m_value;  // the default until the setting is read
    bool m_loaded = false;
};

class LazyConfigValue_Bool32 final : public LazyConfigValue<int32_t> {
public:
    LazyConfigValue_Bool32(const char* name, int32_t value, int32_t listed);  // listed: 1 for the process-wide list
    ~LazyConfigValue_Bool32() override;
    bool Get() { return __atomic_load_n(ValuePtr(), __ATOMIC_RELAXED) != 0; }
    int32_t* ValuePtr();
    void SetValue(uint8_t value);  // a setting that is still to be read replaces it

private:
    friend LazyConfigValue_Bool32* FindLazyConfigValue(const char* name);
    friend std::vector<LazyConfigValue_Bool32*> ListLazyConfigValues();
    LazyConfigValue_Bool32* m_next = nullptr;  // guarded by the list's mutex
};

class LazyConfigValue_PathRef final : public LazyConfigValue<PathRef> {
public:
    LazyConfigValue_PathRef(const char* name, const PathRef& value);
    PathRef Get();
    void SetValue(const PathRef& value);  // a setting that is still to be read replaces it
};

LazyConfigValue_Bool32* FindLazyConfigValue(const char* name);  // among the listed; null when there is none
std::vector<LazyConfigValue_Bool32*> ListLazyConfigValues();    // the newest first
