// What hosts' functions ask of the application above.
#pragma once
#include <pthread.h>

// The process ends on another thread: static objects, and the run time of the host's language, may have gone.
bool IsLeftBehind(pthread_t thread);
