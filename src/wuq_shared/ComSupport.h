// The base of COM-style objects: the interface query by a map of the class, reference counts that change under one
// process-wide lock, and string objects.
#pragma once
#include "wuq_shared/IUnknown.h"

// A function that answers queries itself. argument comes from its entry in the map.
using InterfaceQuery = HResult (*)(void* object, const InterfaceId& id, void** out, uintptr_t argument);

// An entry in a class's map of interfaces. The first one is of kind kMapSimple, and its interface is the object's
// IUnknown.
struct InterfaceMapEntry {
    const InterfaceId* interface;  // null: the query function is asked for every identifier
    uintptr_t argument;            // kMapSimple: byte offset of the interface in the object
    InterfaceQuery kind;           // kMapEnd, kMapSimple or a query
};
inline const InterfaceQuery kMapEnd = nullptr;
inline const InterfaceQuery kMapSimple = reinterpret_cast<InterfaceQuery>(uintptr_t{1});

// Stores the interface with a reference added, or null with kHResultNoInterface. Faults of the caller, such as a null
// argument or a bad map, end the process.
HResult QueryInterfaceFromMap(void* object, const InterfaceMapEntry* map, const InterfaceId& id, void** out);
bool IsIUnknownId(const InterfaceId& id);

uint32_t LockedIncrement(uint32_t* count);  // both functions return the new value
uint32_t LockedDecrement(uint32_t* count);

// A mutex that isn't recursive: its holder must not lock it again.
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
