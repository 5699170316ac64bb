// A lock as an object with virtual functions. Their order must not change.
#pragma once
#include "wuq_shared/osdep/Synchronization.h"

namespace Torvish {

class CzdSyncObject {
public:
    virtual ~CzdSyncObject() = default;
    virtual void SetValue(int32_t value) { m_value = value; }
    virtual bool Lock(int32_t timeoutMs = -1) = 0;
    virtual void Unlock() = 0;

private:
    int32_t m_value = 0;
};

// A recursive lock. Locking ignores the timeout, waits as long as necessary, and returns true.
class CzdCS final : public CzdSyncObject {
public:
    bool Lock(int32_t = -1) override {
        m_mutex.Lock();
        return true;
    }
    void Unlock() override { m_mutex.Unlock(); }

private:
    zd::pemso::osdep::Mutex m_mutex;
};

}  // namespace Torvish
