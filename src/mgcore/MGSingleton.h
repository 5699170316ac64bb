// A process-wide object that is made on first use, on any thread, and outlives every service: it is destroyed, newest
// first, when the memory manager stops. The next use after that makes a new one.
#pragma once
#include <new>

#include "mgcore/MGPlacementDeletor.h"

class MGSingletonLock {  // process-wide and recursive: making a singleton may use others
public:
    MGSingletonLock();
    ~MGSingletonLock();
    MGSingletonLock(const MGSingletonLock&) = delete;
    MGSingletonLock& operator=(const MGSingletonLock&) = delete;
};

template <class T>
T& MGSingleton() {
    static T* object = nullptr;
    if (T* made = __atomic_load_n(&object, __ATOMIC_ACQUIRE)) return *made;
    MGSingletonLock lock;
    if (!object) {
        alignas(T) static unsigned char storage[sizeof(T)];
        T* made = new (storage) T;
        MGPlacementDeletor::Register(new MGPlacementDelete<T>(object));
        __atomic_store_n(&object, made, __ATOMIC_RELEASE);
    }
    return *object;
}
