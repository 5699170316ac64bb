// What COM-style objects are built from: the interface query by a class's map, reference counts that change under one
// process-wide lock, and string objects.
#pragma once
#include "wuq_shared/IUnknown.h"

// Answers a query itself; argument is the entry's.
using InterfaceQuery = HResult (*)(void* object, const InterfaceId& id, void** out, uintptr_t argument);

// One row of a class's interface map. The first is of kind Simple; its interface is the object's IUnknown.
struct InterfaceMapEntry {
    const InterfaceId* interface;  // null: asked for every identifier; only with a query
    uintptr_t argument;            // Simple: byte offset of the interface in the object
    InterfaceQuery kind;           // kMapEnd, kMapSimple or a query
};
inline const InterfaceQuery kMapEnd = nullptr;
inline const InterfaceQuery kMapSimple = reinterpret_cast<InterfaceQuery>(uintptr_t{1});

// Stores the interface with a reference added, or null with kHResultNoInterface. Errors of the calling class (a null
// argument, a bad map) end the process.
HResult QueryInterfaceFromMap(void* object, const InterfaceMapEntry* map, const InterfaceId& id, void** out);
bool IsIUnknownId(const InterfaceId& id);

uint32_t LockedIncrement(uint32_t* count);  // both return the new value
uint32_t LockedDecrement(uint32_t* count);

// A mutex that is not recursive: the holder never locks it again.
class CZDMutex {
public:
    CZDMutex();
    virtual ~CZDMutex();
    CZDMutex(const CZDMutex&) = delete;
    CZDMutex& operator=(const CZDMutex&) = delete;
    void Lock();
    void Unlock();

private:
    struct State;
    State* m_state;
};
