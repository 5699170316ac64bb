// Who makes the descriptor when a saved record is read: one factory for each type code.
#pragma once
#include "tdcore/TDImpPtr.h"

class TDTypeFactory {
public:
    virtual ~TDTypeFactory() = default;
    // A new writable descriptor, whose body is read afterwards. Null with *error, or when memory runs out.
    virtual TDImpPtr Create(TDDataReader& reader, uint16_t typeCode, MgErr* error) = 0;
    virtual TDImpPtr Prototype(uint16_t typeCode);  // a shared one of the kind, null when it has none
};

// The factory must live as long as the process. Not while other threads read types.
void RegisterTypeFactory(uint16_t typeCode, TDTypeFactory* factory);
void ClearTypeFactories();
TDTypeFactory* GetTypeFactory(uint16_t typeCode);  // by the low byte; null when there is none
