/*
 * Lends out open references to a library's VIs and takes them back, so that repeated calls can use
 * the same ones. One interface per library is found through a map of weak pointers, and it holds a
 * cache for each VI asked for. A reserved number moves from a cache's free list to its reserved
 * list, and back on release; the cache's destructor closes what is in either list.
 */
#include "server/GInterface.h"

#include <algorithm>

#include "abilities/InterfaceLinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/References.h"
#include "server/CallVI.h"

VIRefCache::~VIRefCache() {
    for (const std::vector<uint32_t>* const some : {&m_free, &m_reserved})
        for (const uint32_t refnum : *some) VIRefRelease(refnum);
}
MgErr VIRefCache::Reserve(uint32_t* refnum) {
    *refnum = 0;
    // Room is made first, so that no push_back here or in Release has to allocate: a throw after
    // the opening would lose the new reference.
    m_reserved.reserve(m_reserved.size() + 1);
    m_free.reserve(kKept);
    // Drops references to an earlier VI with the same address.
    while (!m_free.empty() && !ResolveVIRef(m_free.back())) m_free.pop_back();
    if (!m_free.empty()) {
        *refnum = m_free.back();
        m_free.pop_back();
    } else {
        OpenRequest request;
        request.open = kOpenTrusted | kOpenAnyVI | kOpenReserve;
        if (const MgErr err = OpenVIRefCore(vi, request)) return err;
        *refnum = request.ref->refnum;
    }
    m_reserved.push_back(*refnum);
    return kErrNone;
}
bool VIRefCache::Release(uint32_t refnum) {
    const auto found = std::find(m_reserved.begin(), m_reserved.end(), refnum);
    if (found == m_reserved.end()) return false;
    m_reserved.erase(found);
    // With kKept at 2, a third reference given back while two are free is closed.
    if (m_free.size() < kKept)
        m_free.push_back(refnum);
    else
        VIRefRelease(refnum);
    return true;
}

static std::map<XCtlInterfaceLinkObj*, std::weak_ptr<GInterface>>& Interfaces() {
    // Not destroyed at exit, so that a late ~GInterface still finds the map.
    static auto& interfaces = *new std::map<XCtlInterfaceLinkObj*, std::weak_ptr<GInterface>>;
    return interfaces;
}
std::shared_ptr<GInterface> GInterface::Of(XCtlInterfaceLinkObj& library) {
    std::weak_ptr<GInterface>& known = Interfaces()[&library];
    std::shared_ptr<GInterface> its = known.lock();
    if (!its) known = its = std::make_shared<GInterface>(library);
    return its;
}
GInterface::~GInterface() {
    Interfaces().erase(&m_library);
}

bool GInterface::HasComponent(int32_t ability) const {
    return m_library.GetAbilityVI(ability);
}
MgErr GInterface::ReserveVIRef(int32_t ability, uint32_t* refnum) {
    *refnum = 0;
    VirtualInstrument* const vi = m_library.GetAbilityVI(ability);
    return vi ? Reserve(*vi, refnum) : MgErr{kErrNotFound};
}
MgErr GInterface::Reserve(VirtualInstrument& vi, uint32_t* refnum) {
    return TryMgErr([&]() -> MgErr {
        // The entry exists before the cache does, and stays null if making the cache fails;
        // ReleaseVIRef checks for that.
        std::unique_ptr<VIRefCache>& cache = m_components[&vi];
        if (!cache) cache = std::make_unique<VIRefCache>(vi);
        return cache->Reserve(refnum);
    });
}
MgErr GInterface::ReleaseVIRef(uint32_t refnum) {
    if (!refnum) return kErrNone;
    for (const auto& [vi, cache] : m_components)
        if (cache && cache->Release(refnum)) return kErrNone;
    return kErrBadArg;
}
MgErr GInterface::CallAbility(int32_t ability, const VICallParams& params) {
    uint32_t refnum;
    MgErr err = ReserveVIRef(ability, &refnum);
    if (err) return err;
    const Held<VIRef> ref = ResolveVIRef(refnum);
    err = ref ? CallVIRefWithParams(*ref, params) : MgErr{kErrNoVIRef};
    // Given back also when the call fails; the result is the call's, not the release's.
    ReleaseVIRef(refnum);
    return err;
}
