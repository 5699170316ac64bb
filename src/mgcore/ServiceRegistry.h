// Process-wide services: created on first use, reference-counted, started after what they need.
//
//     class Clock_Service final : public RefcountedServiceObject_T<Clock_Service> {
//         const char* GetName() const override { return "Clock"; }
//         void GetDependencies(IServiceDependencyList& list) override { list.Add(GetThMutexService()); }
//         MgErr Initialize() override;
//         MgErr Uninitialize() override;
//     };
//     IServiceObject* GetClockService() { return Clock_Service::Instance(); }
#pragma once
#include "mgcore/MgTypes.h"

class IServiceDependencyList;

// The order of the virtual functions is fixed.
class IServiceObject {
public:
    virtual MgErr Acquire() = 0;  // the first caller initialises; every caller gets that result
    virtual MgErr Release() = 0;  // the last caller uninitialises the service if it had started, and destroys it
    virtual const char* GetName() const = 0;
    virtual void GetDependencies(IServiceDependencyList& list) = 0;
    virtual ~IServiceObject() = default;

protected:
    virtual MgErr Initialize() = 0;  // must undo its own work when it fails
    virtual MgErr Uninitialize() = 0;
};

// Counts the references to a service. Services without dependencies or work of their own keep the defaults.
class RefcountedServiceObject : public IServiceObject {
public:
    // Waits for an Initialize that runs on another thread. Called from within Initialize it answers kErrGeneric.
    MgErr Acquire() final;
    void GetDependencies(IServiceDependencyList&) override {}

protected:
    MgErr Initialize() override { return kErrNone; }
    MgErr Uninitialize() override { return kErrNone; }
    bool ReleaseLast(MgErr* result);  // true: the caller must destroy the object

private:
    enum State : uint32_t { kNew, kRunning, kDone };

    uint32_t m_count = 0;          // atomic
    MgErr m_result = kErrGeneric;  // the result of Initialize; written before m_state becomes kDone
    uint32_t m_state = kNew;       // atomic; needed since any result is a legal one
    const void* m_initThread = nullptr;
};

template <class T>
class RefcountedServiceObject_T : public RefcountedServiceObject {
public:
    // Answers the service's object, and makes it if necessary. Takes no lock: it is first called while only one thread
    // runs.
    static T* Instance() {
        if (!s_instance) s_instance = new T;
        return s_instance;
    }

    MgErr Release() final {
        MgErr result = kErrNone;
        if (ReleaseLast(&result)) {
            delete this;
            s_instance = nullptr;
        }
        return result;
    }

private:
    static inline T* s_instance = nullptr;
};

// Acquires a service. A service that fails to start is released, so that it can be tried again.
MgErr StartService(IServiceObject* service);

class IServiceDependencyList {
public:
    virtual void Add(IServiceObject* service) = 0;
    virtual ~IServiceDependencyList() = default;
};

class ServiceDependencyList final : public IServiceDependencyList {
public:
    static constexpr uint32_t kMaxServices = 1024;

    ServiceDependencyList();
    ~ServiceDependencyList() override;
    ServiceDependencyList(const ServiceDependencyList&) = delete;
    ServiceDependencyList& operator=(const ServiceDependencyList&) = delete;
    void Add(IServiceObject* service) override;
    void Clear() { m_count = 0; }
    uint32_t Count() const { return m_count; }
    IServiceObject* At(uint32_t index) const;

private:
    IServiceObject** m_services;
    uint32_t m_count = 0;
    uint32_t m_capacity;
};

// A set of services that start and stop together; the registry acquires each of them once. Used by the thread that
// starts and stops the managers. The order of the virtual functions is fixed.
class IServiceRegistry {
public:
    virtual MgErr InitializeAll() = 0;    // follows their dependencies, and stops at the first failure
    virtual MgErr UninitializeAll() = 0;  // in reverse order; released services leave the registry
    virtual void Destroy() = 0;
    // kErrBadArg when registered already; kErrGeneric after InitializeAll.
    virtual MgErr Register(IServiceObject* service) = 0;
    // kErrBadArg when not registered; kErrGeneric after InitializeAll.
    virtual MgErr Unregister(IServiceObject* service) = 0;
    virtual bool IsRegistered(IServiceObject* service) const = 0;
    virtual ~IServiceRegistry() = default;
};

// services must end with a null. Answers null when it is null itself, or memory runs out.
IServiceRegistry* CreateServiceRegistry(IServiceObject* const* services);
