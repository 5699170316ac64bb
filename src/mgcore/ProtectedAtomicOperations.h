// Atomic operations on plain words that several threads share; each is a full barrier.
#pragma once
#include "mgcore/ThMutex.h"

IServiceObject* GetProtectedAtomicOperationsService();

// True when the word held the expected value, and now has the new one.
inline bool AtomicCompareExchange32(uint32_t* word, uint32_t value, uint32_t expected) {
    return __atomic_compare_exchange_n(word, &expected, value, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}
inline bool AtomicCompareExchange64(uint64_t* word, uint64_t value, uint64_t expected) {
    return __atomic_compare_exchange_n(word, &expected, value, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}

inline uintptr_t ProtectedAtomicExchange(uintptr_t* word, uintptr_t value) {  // answers the previous value
    return __atomic_exchange_n(word, value, __ATOMIC_SEQ_CST);
}

// Copies 8 bytes, from b to a when direction is 0 and else from a to b. Atomic only among users of the same mutex.
void MutexProtectedCopy64(uint32_t a[2], uint32_t b[2], int32_t direction, ThMutex mutex);
