// The VIs of a library that makes controls, for calls by the engine. References to them stay open as long as the
// interface is in use, so that a call costs no opening and closing. For the UI thread.
#pragma once
#include <map>
#include <memory>
#include <vector>

#include "mgcore/MgTypes.h"

class VirtualInstrument;
class XCtlInterfaceLinkObj;
struct VICallParams;

// Open references to one VI. Each is for one caller at a time.
class VIRefCache {
public:
    explicit VIRefCache(VirtualInstrument& itsVI) : vi(itsVI) {}
    ~VIRefCache();
    VIRefCache(const VIRefCache&) = delete;
    VIRefCache& operator=(const VIRefCache&) = delete;
    VirtualInstrument& vi;  // may have gone
    MgErr Reserve(uint32_t* refnum);
    bool Release(uint32_t refnum);  // false for a reference to another VI

private:
    static constexpr size_t kKept = 2;  // further references are closed when they are not in use
    std::vector<uint32_t> m_free, m_reserved;
};

class GInterface {
public:
    // The interface of a library, which all its users share. Throws when memory runs out.
    static std::shared_ptr<GInterface> Of(XCtlInterfaceLinkObj& library);
    explicit GInterface(XCtlInterfaceLinkObj& library) : m_library(library) {}
    ~GInterface();
    GInterface(const GInterface&) = delete;
    GInterface& operator=(const GInterface&) = delete;

    XCtlInterfaceLinkObj& Library() const { return m_library; }
    bool HasComponent(int32_t ability) const;
    // kErrNotFound: the library has no such VI.
    MgErr ReserveVIRef(int32_t ability, uint32_t* refnum);
    MgErr Reserve(VirtualInstrument& vi, uint32_t* refnum);  // the VI may be any of the library
    MgErr ReleaseVIRef(uint32_t refnum);                     // kErrBadArg for a reference that isn't reserved
    MgErr CallAbility(int32_t ability, const VICallParams& params);

private:
    XCtlInterfaceLinkObj& m_library;
    std::map<VirtualInstrument*, std::unique_ptr<VIRefCache>> m_components;
};
