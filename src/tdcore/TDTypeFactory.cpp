/*
 * Keeps a table of factories by type code, without owning them. A second registration replaces the
 * first after a warning. Codes above 255 are refused, whereas a lookup masks them: 0x0133 finds
 * entry 0x33.
 */
#include "tdcore/TDTypeFactory.h"

#include "mgcore/DebugStream.h"

namespace {
TDTypeFactory* gFactories[256];
}

TDImpPtr TDTypeFactory::Prototype(uint16_t) { return {}; }

void RegisterTypeFactory(uint16_t typeCode, TDTypeFactory* factory) {
    if (typeCode > 255) {
        DbgMsg(kDWarn) << "Registering an invalid type factory";
        return;
    }
    if (gFactories[typeCode]) DbgMsg(kDWarn) << "Reregistering a type factory";
    gFactories[typeCode] = factory;
}

void ClearTypeFactories() {
    for (TDTypeFactory*& factory : gFactories) factory = nullptr;
}

TDTypeFactory* GetTypeFactory(uint16_t typeCode) { return gFactories[typeCode & 255]; }
