// Objects that count their references. A new object has the count 0. Releasing the last reference destroys the object.
#pragma once
#include "wuq_shared/Allocation.h"
#include "wuq_shared/osdep/Synchronization.h"

namespace zd::pemso {

class IRefCounted {
public:
    virtual int32_t AddRef() = 0;  // both functions return the new count
    virtual int32_t Release() = 0;

protected:
    ~IRefCounted() = default;
};

template <class Interface>
class RefCountedInterface : public IRefCounted {};

// Objects that are allocated and freed by this library, even when another one calls new or delete.
class DLLAlloced {
public:
    virtual ~DLLAlloced() = default;
    static void* operator new(size_t size) { return ZDMalloc(size); }
    static void operator delete(void* block) { ZDFree(block); }
};

// Any thread may add and release references.
class RefCountedThreadSafePolicy : public DLLAlloced {
protected:
    int32_t Increment() { return static_cast<int32_t>(AtomicIncrement32(m_references)); }
    int32_t Decrement() {
        const auto left = static_cast<int32_t>(AtomicDecrement32(m_references));
        if (!left) delete this;
        return left;
    }

private:
    osdep::AtomicCounter m_references;
};

template <class Interface, class Policy>
class RefCountedImplementation : public Interface, public Policy {
public:
    int32_t AddRef() override { return Policy::Increment(); }
    int32_t Release() override { return Policy::Decrement(); }
};

}  // namespace zd::pemso
