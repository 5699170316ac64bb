/* The settings of a controller's I/O scan, for tests. Only this machine answers. */
#include <stdint.h>
#include <string.h>
#include <wchar.h>

/* Keeps the settings of one scan in static variables, which the setters write and the getters
   return. Results come mostly from Answer: 0 for the host "localhost", kNobody for any other;
   where a function takes a leading pointer, it must be null or the result is 1. Settings are
   stored before these checks, so a call that reports an error has still changed them. */
enum { kNobody = -356004 };
typedef struct {
    int32_t code, level;
    uint32_t threshold, window;
    int32_t levelAfter;
} Configuration;
static uint32_t period = 10000, mode = 1, forced, configured;
static Configuration configuration;

static int32_t Answer(const wchar_t* host) {
    return wcscmp(host, L"localhost") ? kNobody : 0;
}

int32_t _GetIOScanPropertiesW(const void* null, const wchar_t* host, uint32_t* a, uint32_t* b, uint32_t* c,
                              uint32_t* d) {
    *a = period;
    *b = mode;
    *c = *d = 0;
    return null ? 1 : Answer(host);
}
int32_t _SetIOScanModeW(const wchar_t* host, uint8_t value) {
    return mode = value, Answer(host);
}
int32_t _SetIOScanPeriodW(const void* null, const wchar_t* host, uint32_t value) {
    period = value;
    return null ? 1 : Answer(host);
}
int32_t _GetConfiguredFaultCountW(const void* null, const wchar_t* host, uint32_t* count) {
    *count = configured;
    return null ? 1 : Answer(host);
}
int32_t _GetAllConfiguredFaultsW(const void* null, const wchar_t* host, uint8_t** faults) {
    /* The entry begins four bytes into the buffer, and those four are left as they are. The caller
       provides the memory: with five fields of four bytes, at least 24 bytes. */
    if (configured) memcpy(*faults + 4, &configuration, sizeof configuration);
    return null ? 1 : Answer(host);
}
int32_t _AddOneConfigurableFaultW(const void* null, const wchar_t* host, const void* fault) {
    memcpy(&configuration, fault, sizeof configuration);
    /* There is room for one fault, so adding a second replaces the first and the count stays 1. */
    configured = 1;
    return null ? 1 : Answer(host);
}
int32_t _ClearOneConfigurableFaultW(const void* null, const wchar_t* host, int32_t code) {
    /* Another code than the stored one removes nothing, yet is no error. */
    if (configuration.code == code) configured = 0;
    return null ? 1 : Answer(host);
}
int32_t _UpdateAutoPublishedVariablesW(const wchar_t* host) {
    return Answer(host);
}
int32_t _ForceVariableW(const void* null, const wchar_t* variable, uint32_t isForced, const void* value) {
    forced += isForced ? value != 0 : -1u;
    /* A single variable path is accepted; for any other the result is 1. */
    return null || wcscmp(variable, L"\\\\localhost\\Mod1\\AI0") ? 1 : 0;
}
int32_t _EnableForcingW(const void* null, const wchar_t* host, uint32_t enable) {
    return null || enable > 1 ? 1 : Answer(host);
}
int32_t _ClearAllForcesW(const wchar_t* host) {
    return forced = 0, Answer(host);
}
int32_t _ClearFaultW(const wchar_t* host, int32_t code) {
    /* Code 0 is refused before the host is looked at. */
    return code ? Answer(host) : 1;
}
int32_t _ClearAllFaultsW(const wchar_t* host) {
    return Answer(host);
}
