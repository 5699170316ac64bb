// Makes VIs by the number of their kind. Each kind has a factory, which registers itself while the library is loaded.
#pragma once
#include "vi/VI.h"

class VIFactoryInterface {
public:
    explicit VIFactoryInterface(uint16_t kind);  // takes the place of the one that the kind had, with a report
    VIFactoryInterface(const VIFactoryInterface&) = delete;
    VIFactoryInterface& operator=(const VIFactoryInterface&) = delete;
    // Null when it fails, and the error in *err, which may be null.
    virtual VirtualInstrument* Create(const LinkIdentity& identity, MgErr* err) const = 0;

protected:
    ~VIFactoryInterface();

private:
    const uint16_t m_kind;
};

const VIFactoryInterface* GetFactory(uint16_t kind);  // null when the kind has none
// The caller owns it. A kind without a factory: null, and *err stays as it is.
VirtualInstrument* CreateVI(int16_t kind, const LinkIdentity& identity, MgErr* err);
