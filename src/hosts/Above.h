// What the functions for hosts need from the application above.
#pragma once
#include <pthread.h>

// True when the process ends on another thread. Static objects, and the run time of the host's language, may no longer
// exist.
bool IsLeftBehind(pthread_t thread);
