// References to values that the engine keeps for programs, so that several parts of a program work on one value without
// copies. Programs use a value only while they have it locked. Types are those of the program's type map.
#pragma once
#include "qxrt/DataValueReferences.h"
#include "qxrt/ErrorClusters.h"
#include "qxrt/Execution.h"

class DSTM;
class IServiceObject;
IServiceObject* GetDataValueReferencesService();

enum DataValueReferenceType : uint8_t { kInternalReference = 0, kExternalReference = 1 };

void ReleaseDVRStores(uint64_t context);  // all references of an application context that closes
bool IsLiveDataValueReference(uint64_t context, uint32_t refnum, uint8_t referenceType);

// Whether types are compared when a value is used. The setting is read at the first use.
extern "C" void SetDataValueReferenceTypeCheckingEnabled(int32_t on);
extern "C" int32_t GetDataValueReferenceTypeCheckingEnabled();

// For compiled code.

extern "C" void DataValueStoreInit(DSHeader* dataSpace);
// The value moves into the reference; its place then holds another valid value.
extern "C" MgErr NewDataValueReference(DSHeader* dataSpace, uint32_t* refnum, void* data, uint32_t type);
// And back, or nowhere when output is null. The output has its type's default value when this fails.
extern "C" MgErr DeleteDataValueReference(DSHeader* dataSpace, uint32_t refnum, void* output, uint32_t type,
                                          uint8_t referenceType);
extern "C" MgErr DataValueReferenceCheckValidityOfDowncast(DSHeader* dataSpace, const uint32_t* refnum, uint32_t type);

// What a program locks at a time, in memory of the program.
struct DVRLockElement {
    // Of the state word. Before the first lock it may be anything but kWaiting.
    enum : uint32_t { kLocked = 0, kWaiting = 1, kNotLocked = 3, kReadOnly = 1u << 31, kFlags = 7u << 29 };

    uint32_t refnum;  // 0 for none
    uint32_t state;
    void** output;  // gets the address of the value, or of the view of external memory; may be null
    void* ownData;  // to which the output points when there is no value
    ErrorCluster* error;
    uint64_t reserved;
    uint32_t type;
    uint32_t next;  // with hasNext: another element for the same reference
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
    int32_t next;  // to lock
    uint8_t isPrepared;
    uint8_t hasDuplicates;
    uint16_t reserved;
    uint32_t source;  // of errors
    DVRLockElement elements[1];
};
static_assert(offsetof(DVRLockRecord, elements) == 16);

// 1: done; 0: the clump waits, and calls again when it runs again. Errors go to the elements' clusters, that of a
// record with one element to error as well. trace: see SetErrorIOClust.
extern "C" uint32_t DataValueReferenceLock(DVRLockRecord* record, QE* clump, uint32_t* error, uint32_t trace);
extern "C" void DataValueReferenceCancelLock(DVRLockRecord* record, QE* clump);  // the wait; then it is unlocked
extern "C" void DataValueReferenceUnlock(DVRLockRecord* record, QE* clump);
extern "C" void DataValueReferencePostLock(DVRLockRecord* record, QE* clump, uint32_t trace);  // calls external code
extern "C" void DataValueReferencePreUnlock(DVRLockRecord* record, QE* clump, uint32_t trace);
// The same for one external reference.
extern "C" uint32_t SingleExternalDataValueReferenceLock(DVRLockRecord* record, QE* clump, uint32_t* error,
                                                         uint32_t trace);
extern "C" void SingleExternalDataValueReferenceUnlock(DVRLockRecord* record, QE* clump);

// Copies an array, or what a view shows, into external memory, which keeps its size.
extern "C" MgErr ExternalDataValueReferenceWriteCopyHelper(const DSTM* types, uint32_t destinationType,
                                                           void* destination, uint32_t sourceType, const void* source,
                                                           ErrorCluster* error, uint32_t errorSource,
                                                           DSHeader* dataSpace, uint32_t trace);
