// The providers that a framework object has, in its order.
#pragma once
#include "project/ComObject.h"
#include "project/PluginModel.h"
#include "wuq_shared/Allocation.h"
#include "wuq_shared/InterfaceRef.h"

struct GuidArray {  // of a module
    QXGuidType* guids = nullptr;
    uint32_t count = 0;
    GuidArray() = default;
    GuidArray(const GuidArray&) = delete;
    GuidArray& operator=(const GuidArray&) = delete;
    ~GuidArray() { ZDFree(guids); }
    const QXGuidType* begin() const { return guids; }
    const QXGuidType* end() const { return guids + (guids ? count : 0); }
};

// visit(result, provider, id) is asked for each, with a failure and null for one that the framework cannot make, and
// answers whether to go on. The result is that of the framework's list.
template <class Visit>
HResult VisitProviders(IpzOrvel4* orvel, const Visit& visit) {
    const auto keeps = InterfaceRef<IpzOrvel4>::Share(orvel);
    GuidArray providers;
    const HResult listed = orvel ? orvel->GetProviderIDs(&providers.guids, &providers.count) : kHResultFail;
    if (listed < 0) return listed;
    for (const QXGuidType& id : providers) {
        InterfaceRef<IUnknown> provider;
        const HResult result = orvel->GetProviderByID(id, provider.Var());
        if (!visit(result < 0 || provider ? result : kHResultFail, provider.Get(), id)) break;
    }
    return kHResultOK;
}
