// Visits the providers of a framework object, in its order.
#pragma once
#include "project/ComObject.h"
#include "project/PluginModel.h"
#include "wuq_shared/Allocation.h"
#include "wuq_shared/InterfaceRef.h"

struct GuidArray {  // an array that a module has made
    QXGuidType* guids = nullptr;
    uint32_t count = 0;
    GuidArray() = default;
    GuidArray(const GuidArray&) = delete;
    GuidArray& operator=(const GuidArray&) = delete;
    ~GuidArray() { ZDFree(guids); }
    const QXGuidType* begin() const { return guids; }
    const QXGuidType* end() const { return guids + (guids ? count : 0); }
};

// Calls visit(result, provider, id) for each provider until it answers false. provider is null, and result a failure,
// for one that can't be made. Fails only when the framework object can't list its providers.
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
