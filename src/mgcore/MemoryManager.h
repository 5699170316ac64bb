// Relocatable handles and pointer blocks; what external code may call stands in the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/MemoryManager.h"

// Null variable and size 0: nothing; null variable: new handle; size 0: dispose and null the variable; else resize.
MgErr DSResizeHandleVar(UHandle* var, size_t size);
MgErr DSResizeHandleVarClr(UHandle* var, size_t size);
MgErr DSSetHandleFromBytes(UHandle* var, const void* bytes, size_t size);
MgErr DSDisposeHandleVar(UHandle* var);

// How a piece of code gets its handles; the order of the virtual functions is fixed.
class HandleAllocationInterface {
public:
    virtual ~HandleAllocationInterface() = default;
    virtual UHandle NewHandle(size_t size) = 0;
    virtual UHandle NewHClr(size_t size) = 0;
    virtual MgErr SetHandleSize(UHandle h, size_t size) = 0;
    virtual MgErr SetHSzClr(UHandle h, size_t size) = 0;
    virtual MgErr SetHandleSizeOrNewHandle(UHandle* var, size_t size) = 0;
    virtual MgErr SetHSzOrNewHClr(UHandle* var, size_t size) = 0;
    virtual MgErr DisposeHandle(UHandle h) = 0;
};

class NormalHandleAllocationInterface final : public HandleAllocationInterface {
public:
    UHandle NewHandle(size_t size) override { return DSNewHandle(size); }
    UHandle NewHClr(size_t size) override { return DSNewHClr(size); }
    MgErr SetHandleSize(UHandle h, size_t size) override { return DSSetHandleSize(h, size); }
    MgErr SetHSzClr(UHandle h, size_t size) override { return DSSetHSzClr(h, size); }
    MgErr SetHandleSizeOrNewHandle(UHandle* var, size_t size) override { return DSSetHandleSizeOrNewHandle(var, size); }
    MgErr SetHSzOrNewHClr(UHandle* var, size_t size) override { return DSSetHSzOrNewHClr(var, size); }
    MgErr DisposeHandle(UHandle h) override { return DSDisposeHandle(h); }
};

// Owns a handle of type H (any pointer to a pointer) until Release.
template <class H = UHandle>
class AutoDSHandle {
public:
    explicit AutoDSHandle(H handle = nullptr) : m_handle(handle) {}
    ~AutoDSHandle() { Reset(); }
    AutoDSHandle(AutoDSHandle&& other) noexcept : m_handle(other.Release()) {}
    AutoDSHandle& operator=(AutoDSHandle&& other) noexcept {
        if (this != &other) Reset(other.Release());
        return *this;
    }
    H Get() const { return m_handle; }
    H* Var() { return &m_handle; }                                     // for functions that make or replace the handle
    UHandle* UVar() { return reinterpret_cast<UHandle*>(&m_handle); }  // the same for untyped ones
    H Release() {
        H handle = m_handle;
        m_handle = nullptr;
        return handle;
    }
    void Reset(H handle = nullptr) {
        if (m_handle) DSDisposeHandle(reinterpret_cast<UHandle>(m_handle));
        m_handle = handle;
    }
    auto operator*() const { return *m_handle; }
    explicit operator bool() const { return m_handle != nullptr; }

private:
    H m_handle;
};

// Owns a pointer block of DSNewPtr until Release.
template <class T = uint8_t>
class AutoDSPtr {
public:
    explicit AutoDSPtr(T* ptr = nullptr) : m_ptr(ptr) {}
    ~AutoDSPtr() { Reset(); }
    AutoDSPtr(AutoDSPtr&& other) noexcept : m_ptr(other.Release()) {}
    AutoDSPtr& operator=(AutoDSPtr&& other) noexcept {
        if (this != &other) Reset(other.Release());
        return *this;
    }
    T* Get() const { return m_ptr; }
    T* Release() {
        T* ptr = m_ptr;
        m_ptr = nullptr;
        return ptr;
    }
    void Reset(T* ptr = nullptr) {
        if (m_ptr) DSDisposePtr(reinterpret_cast<UPtr>(m_ptr));
        m_ptr = ptr;
    }
    T* operator->() const { return m_ptr; }
    T& operator*() const { return *m_ptr; }
    explicit operator bool() const { return m_ptr != nullptr; }

private:
    T* m_ptr;
};

void ReadMemoryManagerConfig();  // once the configuration can be asked

class IServiceObject;
IServiceObject* GetMemoryManagerService();
