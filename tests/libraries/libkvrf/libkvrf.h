// What tests ask of the library beside its own functions; found with dlsym.
#pragma once
#include <cstdint>

#define KVRF_EXPORT extern "C" __attribute__((visibility("default")))

// Functions are named without "_NT". The calls are counted since the last KvrfReset.
KVRF_EXPORT void KvrfReset();  // forgets counts and failures
KVRF_EXPORT int32_t KvrfCalls(const char* function);
// The next so many calls answer the status and do nothing; first lets some pass.
KVRF_EXPORT void KvrfFail(const char* function, int32_t status, int32_t times, int32_t first);
KVRF_EXPORT uint64_t KvrfOpenFiles();
KVRF_EXPORT const char* KvrfWorkFile();  // that the last call got
