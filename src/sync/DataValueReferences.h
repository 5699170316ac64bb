// References to values that the engine keeps for programs, so that several parts of a program can work on one value
// without copies. A program must lock a value to use it. Types are indices in the program's type map.
#pragma once
#include "qxrt/DataValueReferences.h"
#include "qxrt/ErrorClusters.h"
#include "qxrt/Execution.h"

class DSTM;
class IServiceObject;
IServiceObject* GetDataValueReferencesService();

enum DataValueReferenceType : uint8_t { kInternalReference = 0, kExternalReference = 1 };

void ReleaseDVRStores(uint64_t context);  // releases all references of an application context that closes
bool IsLiveDataValueReference(uint64_t context, uint32_t refnum, uint8_t referenceType);

// Whether types are compared when a value is used. At the first use the setting is read.
extern "C" void SetDataValueReferenceTypeCheckingEnabled(int32_t on);
extern "C" int32_t GetDataValueReferenceTypeCheckingEnabled();

// Functions for compiled code.

extern "C" void DataValueStoreInit(DSHeader* dataSpace);
// Moves the value into the reference. Its old place gets another valid value.
extern "C" MgErr NewDataValueReference(DSHeader* dataSpace, uint32_t* refnum, void* data, uint32_t type);
// Moves the value back, or drops it when output is null. After a failure the output has its type's default value.
extern "C" MgErr DeleteDataValueReference(DSHeader* dataSpace, uint32_t refnum, void* output, uint32_t type,
                                          uint8_t referenceType);
extern "C" MgErr DataValueReferenceCheckValidityOfDowncast(DSHeader* dataSpace, const uint32_t* refnum, uint32_t type);

// The references that a program locks at the same time, in the program's own memory.
struct DVRLockElement {
    // Bits of the state word. Before the first lock it may hold anything but kWaiting.
    enum : uint32_t { kLocked = 0, kWaiting = 1, kNotLocked = 3, kReadOnly = 1u << 31, kFlags = 7u << 29 };

    uint32_t refnum;  // 0 for none
    uint32_t state;
    void** output;  // gets the address of the value, or of the view of external memory; may be null
    void* ownData;  // the output points to it when there is no value
    ErrorCluster* error;
    uint64_t reserved;
    uint32_t type;
    uint32_t next;  // with hasNext: the index of another element for the same reference
    uint8_t isLocked;
    uint8_t hasNext;
    uint8_t isDuplicate;
    uint8_t referenceType;
    uint32_t reserved52;

    uint32_t State() const { return state & ~kFlags; }
    void SetState(uint32_t to) { state = (state & kFlags) | to; }
};
static_assert(sizeof(DVRLockElement) == 56 && offsetof(DVRLockElement, type) == 40 &&
              offsetof(DVRLockElement, referenceType) == 51);
struct DVRLockRecord {
    int32_t count;
    int32_t next;  // the index of the next element to lock
    uint8_t isPrepared;
    uint8_t hasDuplicates;
    uint16_t reserved;
    uint32_t source;  // the source in error clusters
    DVRLockElement elements[1];
};
static_assert(offsetof(DVRLockRecord, elements) == 16);

// 1: all are locked; 0: the clump waits, and calls again when it continues. Errors go to the clusters of the elements;
// that of a record with one element goes to error, too. trace: see SetErrorIOClust.
extern "C" uint32_t DataValueReferenceLock(DVRLockRecord* record, QE* clump, uint32_t* error, uint32_t trace);
// Ends the wait, and unlocks everything.
extern "C" void DataValueReferenceCancelLock(DVRLockRecord* record, QE* clump);
extern "C" void DataValueReferenceUnlock(DVRLockRecord* record, QE* clump);
extern "C" void DataValueReferencePostLock(DVRLockRecord* record, QE* clump, uint32_t trace);  // calls external code
extern "C" void DataValueReferencePreUnlock(DVRLockRecord* record, QE* clump, uint32_t trace);
// The same for one external reference.
extern "C" uint32_t SingleExternalDataValueReferenceLock(DVRLockRecord* record, QE* clump, uint32_t* error,
                                                         uint32_t trace);
extern "C" void SingleExternalDataValueReferenceUnlock(DVRLockRecord* record, QE* clump);

// Copies an array, or the elements of a view, into external memory, which keeps its size.
extern "C" MgErr ExternalDataValueReferenceWriteCopyHelper(const DSTM* types, uint32_t destinationType,
                                                           void* destination, uint32_t sourceType, const void* source,
                                                           ErrorCluster* error, uint32_t errorSource,
                                                           DSHeader* dataSpace, uint32_t trace);
