#include "mgcore/MGSingleton.h"

#include <pthread.h>

namespace {
pthread_mutex_t gSingletonMutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;  // lock it before all others
}

MGSingletonLock::MGSingletonLock() { pthread_mutex_lock(&gSingletonMutex); }
MGSingletonLock::~MGSingletonLock() { pthread_mutex_unlock(&gSingletonMutex); }
