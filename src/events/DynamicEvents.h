// The records of dynamic registrations, as compiled code fills them.
#pragma once
#include <cstddef>

#include "events/ProgramEvents.h"
#include "qxrt/Events.h"
#include "tdcore/TDImpPtr.h"

struct DynEventEntry {
    uint32_t type, source, flags, options;
    const DSTM* types;
    // The index of the value's type: that of a user event's refnum, say, or of an array or a cluster of refnums.
    int32_t valueType;
    uint32_t reserved;
    TDImpPtr typeOfValue;
    void* value;        // our own copy once the entry is registered
    void* previous;     // the value that was registered before
    uint32_t callback;  // the reference to a VI that is called for each event; 0 for none
    int32_t parameterType;
    TDImpPtr typeOfParameter;
    void* parameter;
    uint64_t keepsParameter;
    void* block;
    char* text;
};
static_assert(sizeof(DynEventEntry) == 104);
struct DynEventRegInfo {
    uint32_t queue, creation;
    int32_t count;
    uint32_t reserved;
    DynEventEntry entries[1];
};
static_assert(offsetof(DynEventRegInfo, entries) == 16);

EventQueue* QueueOfRegistration(uint32_t refnum, uint32_t* id = nullptr,
                                DynEventRegInfo*** record = nullptr);  // record may be null
MgErr CreateDynamicEventJar();
void DisposeDynamicEventJar();
