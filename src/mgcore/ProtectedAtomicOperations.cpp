#include "mgcore/ProtectedAtomicOperations.h"

#include "mgcore/ServiceRegistry.h"

namespace {

class ProtectedAtomicOperations_Service final : public RefcountedServiceObject_T<ProtectedAtomicOperations_Service> {
public:
    const char* GetName() const override { return "ProtectedAtomicOperations"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetThMutexService()); }
};

}  // namespace

IServiceObject* GetProtectedAtomicOperationsService() {
    return ProtectedAtomicOperations_Service::Instance();
}

void MutexProtectedCopy64(uint32_t a[2], uint32_t b[2], int32_t direction, ThMutex mutex) {
    ThMutexScope hold(mutex);
    uint32_t* to = direction ? b : a;
    const uint32_t* from = direction ? a : b;
    to[0] = from[0];
    to[1] = from[1];
}
