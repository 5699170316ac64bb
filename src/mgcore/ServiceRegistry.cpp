/*
 * Starts services in the order of their dependencies and stops them in reverse. InitializeAll
 * counts the dependencies of each registered service, sorts the services into m_order and acquires
 * them from the front; m_initialized marks how far it got, and UninitializeAll goes back from
 * there. The services count their users themselves: the first Acquire runs Initialize, and the
 * last release runs Uninitialize. gInitializedServices is shared by all registries, so that one
 * can build on services started by another.
 */
#include "mgcore/ServiceRegistry.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <new>
#include <set>
#include <vector>

#include "mgcore/DebugStream.h"

namespace {

// Its address identifies the thread.
thread_local char gThreadMarker;

}  // namespace

MgErr RefcountedServiceObject::Acquire() {
    std::atomic_ref<uint32_t> state(m_state);
    std::atomic_ref<const void*> initThread(m_initThread);
    // Only the caller that raises the count from 0 runs Initialize; the others wait for its
    // result. The count goes up even when Initialize fails, so a failed Acquire needs a Release
    // too.
    if (std::atomic_ref(m_count).fetch_add(1) == 0) {
        // Publishes the result and wakes waiting threads, even when Initialize throws.
        struct Finish {
            std::atomic_ref<uint32_t>& state;
            ~Finish() {
                state.store(kDone);
                state.notify_all();
            }
        } finish{state};
        // Stored before Initialize runs, so that a nested Acquire from inside it recognises its
        // own thread.
        initThread.store(&gThreadMarker);
        state.store(kRunning);
        m_result = Initialize();
        return m_result;
    }
    for (uint32_t seen; (seen = state.load()) != kDone; state.wait(seen)) {
        // This thread is itself running Initialize, so waiting would never end. It gets an error
        // instead.
        if (initThread.load() == &gThreadMarker) return kErrGeneric;
    }
    return m_result;
}

bool RefcountedServiceObject::ReleaseLast(MgErr* result) {
    // fetch_sub answers the old count, so 1 means that this was the last user. With a count of 3
    // the result is false, and *result is left as it was.
    if (std::atomic_ref(m_count).fetch_sub(1) != 1) return false;
    *result = m_result ? kErrNone : Uninitialize();  // a service that has not started needn't be stopped
    return true;
}

MgErr StartService(IServiceObject* service) {
    const MgErr err = service->Acquire();
    // Gives back the count that the failed Acquire has taken. The caller gets the error of the
    // start, not that of the release.
    if (err) service->Release();
    return err;
}

ServiceDependencyList::ServiceDependencyList() : m_services(new IServiceObject*[4]), m_capacity(4) {}

ServiceDependencyList::~ServiceDependencyList() {
    delete[] m_services;
}

void ServiceDependencyList::Add(IServiceObject* service) {
    if (!service) {
        DbgMsg(kDWarnInternal) << "Cannot add null service dependency to dependency list.";
        return;
    }
    if (m_count == kMaxServices) {
        DbgMsg(kDAbort) << "Too many service dependencies (" << kMaxServices << ").";
        return;
    }
    // The array doubles when full: the fifth service makes 8 places out of 4. The new array is
    // allocated before the old one is deleted, so the list is unchanged if new throws.
    if (m_count == m_capacity) {
        IServiceObject** larger = new IServiceObject*[m_capacity * 2];
        std::copy_n(m_services, m_count, larger);
        delete[] m_services;
        m_services = larger;
        m_capacity *= 2;
    }
    m_services[m_count++] = service;
}

IServiceObject* ServiceDependencyList::At(uint32_t index) const {
    if (index < m_count) return m_services[index];
    DbgMsg(kDAbort) << "Service dependency index " << index << " not in range 0.." << m_count;
    return nullptr;
}

namespace {

// All services that any registry has started and not yet released: later registries may depend on them.
using InitializedServiceSet = std::set<IServiceObject*>;
// Filled only by InitializeAll. A service started through StartService alone isn't in it and
// doesn't satisfy a dependency.
InitializedServiceSet gInitializedServices;

struct ServiceNode {
    uint32_t unordered = 0;            // the number of dependencies without a place in the order yet
    ServiceDependencyList dependents;  // services that need this one
};

class ServiceRegistry final : public IServiceRegistry {
public:
    MgErr InitializeAll() override;
    MgErr UninitializeAll() override;
    void Destroy() override { delete this; }
    MgErr Register(IServiceObject* service) override;
    MgErr Unregister(IServiceObject* service) override;
    bool IsRegistered(IServiceObject* service) const override { return m_nodes.count(service) != 0; }

private:
    bool CountDependencies();
    bool FindOrder();

    std::map<IServiceObject*, ServiceNode> m_nodes;
    std::vector<IServiceObject*> m_order;
    int32_t m_initialized = 0;  // so many services of m_order have been initialised, counted from the front
};

MgErr ServiceRegistry::Register(IServiceObject* service) {
    // The set of services is fixed while any of them is started, because m_order and m_initialized
    // refer to it.
    if (m_initialized) return kErrGeneric;
    if (!service) return kErrBadArg;
    // Services are told apart by address. A second registration of the same object leaves its node
    // alone and answers kErrBadArg.
    return m_nodes.try_emplace(service).second ? kErrNone : kErrBadArg;
}

MgErr ServiceRegistry::Unregister(IServiceObject* service) {
    if (m_initialized) return kErrGeneric;
    return m_nodes.erase(service) ? kErrNone : kErrBadArg;
}

bool ServiceRegistry::CountDependencies() {
    // All nodes are reset before the first one is counted, because the loop below also adds to the
    // dependents of other nodes. Counts from an earlier attempt would spoil the order.
    for (auto& [service, node] : m_nodes) {
        node.unordered = 0;
        node.dependents.Clear();
    }
    ServiceDependencyList needed;
    for (auto& [service, node] : m_nodes) {
        needed.Clear();
        service->GetDependencies(needed);
        for (uint32_t i = 0; i < needed.Count(); i++) {
            IServiceObject* dependency = needed.At(i);
            if (auto found = m_nodes.find(dependency); found != m_nodes.end()) {
                // A dependency named twice counts twice and is also entered twice in dependents,
                // so FindOrder brings the count back to 0 all the same.
                node.unordered++;
                // A dependency outside this registry needs no place in the order if another
                // registry has started it; otherwise the start is refused.
                found->second.dependents.Add(service);
            } else if (!gInitializedServices.count(dependency)) {
                DbgMsg(kDAbort) << "ServiceRegistry: Service \"" << service->GetName() << "\" has a dependency \""
                                << dependency->GetName() << "\" that does not exist!";
                return false;
            }
        }
    }
    return true;
}

bool ServiceRegistry::FindOrder() {
    m_order.clear();
    std::vector<IServiceObject*> pending;
    for (auto& [service, node] : m_nodes) pending.push_back(service);
    // Each round takes a service whose dependencies all have a place and lowers the counts of its
    // dependents. If A needs B and B needs C, the counts are 1, 1 and 0, and the order becomes C,
    // B, A. Services that don't depend on each other follow the order of their addresses, so don't
    // rely on it.
    while (!pending.empty()) {
        auto next = std::find_if(pending.begin(), pending.end(),
                                 [this](IServiceObject* service) { return m_nodes.at(service).unordered == 0; });
        // Every remaining service waits for another one, or for itself. The registry is emptied,
        // so the services must be registered again before another attempt.
        if (next == pending.end()) {
            DbgMsg(kDAbort) << "ServiceRegistry: Service dependencies form a cycle.";
            m_nodes.clear();
            m_order.clear();
            return false;
        }
        const ServiceDependencyList& dependents = m_nodes.at(*next).dependents;
        for (uint32_t i = 0; i < dependents.Count(); i++) m_nodes.at(dependents.At(i)).unordered--;
        m_order.push_back(*next);
        pending.erase(next);
    }
    return true;
}

MgErr ServiceRegistry::InitializeAll() {
    if (m_initialized || !CountDependencies() || !FindOrder()) return kErrGeneric;
    for (IServiceObject* service : m_order) {
        if (MgErr err = service->Acquire()) {
            DbgMsg(kDPrintf) << "ServiceRegistry: Service " << service->GetName() << " init failed with error " << err;
            // The services before this one stay started. UninitializeAll releases them, since
            // m_initialized counts just those.
            return err;
        }
        gInitializedServices.insert(service);
        m_initialized++;
    }
    return kErrNone;
}

MgErr ServiceRegistry::UninitializeAll() {
    while (m_initialized > 0) {
        // From the back, so that a service is released before those it depends on. With 3 started
        // services the indexes are 2, 1, 0.
        IServiceObject* service = m_order[--m_initialized];
        const char* name = service->GetName();  // the release may destroy the object, but not this static text
        gInitializedServices.erase(service);
        // The service leaves the registry and must be registered again before a new start. This
        // comes before the release, so after an error another call goes on with the next service.
        m_nodes.erase(service);
        if (MgErr err = service->Release()) {
            DbgMsg(kDPrintf) << "ServiceRegistry: Service " << name << " uninit failed with error " << err;
            return err;
        }
    }
    return kErrNone;
}

}  // namespace

IServiceRegistry* CreateServiceRegistry(IServiceObject* const* services) {
    if (!services) return nullptr;
    ServiceRegistry* registry = nullptr;
    try {
        registry = new ServiceRegistry;
        // The array ends with a null pointer. A service that is listed twice is reported, and its
        // first registration stays.
        for (; *services; services++) {
            if (registry->Register(*services)) {
                DbgMsg(kDAbort) << "ServiceRegistry: A service has already been registered that has the name \""
                                << (*services)->GetName() << "\".";
            }
        }
        return registry;
    } catch (const std::bad_alloc&) {
        // The pointer is declared outside the try block so that a registry filled only in part can
        // be deleted here. It is null if the registry itself couldn't be allocated.
        delete registry;
        return nullptr;
    }
}
