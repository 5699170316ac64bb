// Which addresses are those of live objects. Refnums carry such addresses, and may outlive what they refer to: nobody
// follows one before a set says that it is alive.
//
//     const RefObjReadScope reading;              // what the set holds now keeps its memory
//     if (set.ValidateRefObjectPtr(object)) ...   // the object may be disposed of at any moment, but can be read
//
// The check takes no lock.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

// Memory given to FreeWhenUnread stays until no scope that may have seen it is open. Keep scopes short.
class RefObjReadScope {
public:
    RefObjReadScope();
    ~RefObjReadScope();
    RefObjReadScope(const RefObjReadScope&) = delete;
    RefObjReadScope& operator=(const RefObjReadScope&) = delete;

private:
    uint32_t* m_readers;
};
void FreeWhenUnread(void* block, void (*free)(void* block));  // for a block that nobody can find any more

class RefObjectPtrValidityChecker {
public:
    // 1 when the set holds the pointer. Otherwise 0 and a message, or 1 all the same with the setting LogOnly.
    int32_t ValidateRefObjectPtr(const void* pointer);

private:
    struct Pointers;
    friend void RefObjPtrSetInit(RefObjectPtrValidityChecker* set);
    friend bool RefObjPtrSetInsert(RefObjectPtrValidityChecker* set, const void* pointer);
    friend bool RefObjPtrSetRemove(RefObjectPtrValidityChecker* set, const void* pointer);
    friend void* RefObjPtrSetAny(const RefObjectPtrValidityChecker* set);
    friend void RefObjPtrSetUninit(RefObjectPtrValidityChecker* set);
    bool GrowLocked(uintptr_t added);

    // All members below are written under the mutex and read without it.
    ThReaderWriterMutex m_mutex = nullptr;
    uint32_t m_count = 0;
    uint32_t m_changes = 0;  // goes up with every slot that changes
    Pointers* m_pointers = nullptr;
};

void RefObjPtrSetInit(RefObjectPtrValidityChecker* set);  // the second call does nothing
bool RefObjPtrSetInsert(RefObjectPtrValidityChecker* set, const void* pointer);  // false: null, held or no memory
bool RefObjPtrSetRemove(RefObjectPtrValidityChecker* set, const void* pointer);  // false: it was not held
void* RefObjPtrSetAny(const RefObjectPtrValidityChecker* set);                   // any pointer that it holds, or null
void RefObjPtrSetUninit(RefObjectPtrValidityChecker* set);
