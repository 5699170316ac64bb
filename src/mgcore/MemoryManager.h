// Relocatable handles and pointer blocks for the engine's own code; see also the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/MemoryManager.h"

// Null variable and size 0: does nothing. Null variable: makes a handle. Size 0: frees the handle and clears the
// variable. Otherwise it resizes.
MgErr DSResizeHandleVar(UHandle* var, size_t size);
MgErr DSResizeHandleVarClr(UHandle* var, size_t size);
inline MgErr HandleVarResize(UHandle* var, size_t size) {
    return DSResizeHandleVar(var, size);
}
MgErr DSSetHandleFromBytes(UHandle* var, const void* bytes, size_t size);
MgErr DSDisposeHandleVar(UHandle* var);
MgErr DSSetAlignedHandleSizeNoInit(UHandle h, size_t size, size_t alignment, size_t offset);  // the contents are lost
MgErr DSSwapHandles(UHandle a, UHandle b);                                                    // exchanges the data
// Reports nothing; false for null.
bool IsDSHandle(UHandle h);
// Changes the length of a range in the handle's data. *cursor points to the range, and is moved with the data.
MgErr HandleResizeSpan(UHandle* var, uint8_t** cursor, size_t oldLength, size_t newLength);

// Makes the handles of a piece of code. The order of the virtual functions is fixed.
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

// Makes handles with the help of the cache of large blocks.
class CachedHandleAllocationInterface final : public HandleAllocationInterface {
public:
    UHandle NewHandle(size_t size) override { return DSNewHandleCache(size); }
    UHandle NewHClr(size_t size) override { return DSNewHClrCache(size); }
    MgErr SetHandleSize(UHandle h, size_t size) override { return DSSetHandleSizeCache(h, size); }
    MgErr SetHSzClr(UHandle h, size_t size) override { return DSSetHSzClrCache(h, size); }
    MgErr SetHandleSizeOrNewHandle(UHandle* var, size_t size) override {
        return DSSetHandleSizeOrNewHandleCache(var, size);
    }
    MgErr SetHSzOrNewHClr(UHandle* var, size_t size) override { return DSSetHSzOrNewHClrCache(var, size); }
    MgErr DisposeHandle(UHandle h) override { return DSDisposeHandleCache(h); }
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
    // The same for functions that take untyped handles.
    UHandle* UVar() { return reinterpret_cast<UHandle*>(&m_handle); }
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

// Settings and hooks. Hooks may be called on any thread; null removes a hook.
bool IsMemoryManagerReady();
using OutOfMemoryProc = void (*)(size_t size);
OutOfMemoryProc SetOutOfMemoryProc(OutOfMemoryProc proc);  // returns the earlier one
// operation: 0 new, 1 resize, 2 dispose
using AllocationTraceHook = void (*)(int32_t operation, MgErr err, UHandle h, size_t size, size_t oldCapacity);
void SetAllocationTraceHook(AllocationTraceHook hook);
using MallocHook = void (*)(bool before);  // called before and after each allocation by the C library
void SetMallocHook(MallocHook hook);

void SetNeverShrinkBuffers(bool on);  // a handle that shrinks keeps its block
bool GetNeverShrinkBuffers();
void SetUseMasterPointerPool(bool use);  // threads may keep as many freed handles for themselves as the threshold says
bool GetUseMasterPointerPool();
void SetMasterPointerPoolBucketThreshold(int32_t threshold);
int32_t GetMasterPointerPoolBucketThreshold();
void ReadMemoryManagerConfig();  // call it when the configuration runs

struct MemCounters {
    uint32_t handles, pointers, resizes, moves;  // since the start
};
void GetMemCounters(MemCounters* out);
void SetMemCounters(const MemCounters& counters);

// Switches extra checks of the heap, which are slow.
void SetMemoryChecking(bool on);
bool ToggleMemoryChecking();  // returns the new state
void HeapCheckNow();
void HeapCheckIfEnabled();
bool HandleGuardChecksEnabled();

// In kilobytes; the last two may be null.
MgErr ReadProcMemInfo(double* total, double* available, double* commitLimit, double* commitHeadroom);

class IServiceObject;
IServiceObject* GetMemoryManagerService();
