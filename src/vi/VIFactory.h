// Makes VIs by the number of their kind. Each kind has a factory, which registers itself when the library is loaded.
#pragma once
#include "vi/VI.h"

class VIFactoryInterface {
public:
    explicit VIFactoryInterface(uint16_t kind);  // replaces an earlier factory of the kind, with a report
    VIFactoryInterface(const VIFactoryInterface&) = delete;
    VIFactoryInterface& operator=(const VIFactoryInterface&) = delete;
    // Null when that fails; *err, which may be null, gets the error.
    virtual VirtualInstrument* Create(const LinkIdentity& identity, MgErr* err) const = 0;

protected:
    ~VIFactoryInterface();

private:
    const uint16_t m_kind;
};

const VIFactoryInterface* GetFactory(uint16_t kind);  // null when the kind has no factory
// Makes a VI that belongs to the caller. When the kind has no factory: null, and *err stays as it is.
VirtualInstrument* CreateVI(int16_t kind, const LinkIdentity& identity, MgErr* err);
