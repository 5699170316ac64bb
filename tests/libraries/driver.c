/* A library whose path programs say while they run, for tests. What was called is in its record. */
#include <stdint.h>
#include <string.h>

#define EXPORT __attribute__((visibility("default")))

EXPORT char gDriverCalls[64];
EXPORT int32_t gDriverStatus;

static int32_t Note(const char* what) {
    strcat(gDriverCalls, what);
    return 0;
}
EXPORT int32_t DriverReserve(void** data) {
    *data = gDriverCalls;
    return Note("R");
}
EXPORT int32_t DriverUnreserve(void** data) {
    return *data == gDriverCalls ? Note("U") : Note("?");
}
EXPORT int32_t DriverAbort(void** data) {
    (void)data;
    return Note("A");
}
EXPORT int32_t DriverWork(int32_t number) {
    return 2 * number;
}
EXPORT int32_t QXDLLStatus(char* text, int32_t room, int32_t reserved) {
    (void)reserved;
    memset(text, 'x', (size_t)room + 1);
    Note("S");
    return gDriverStatus ? 44 : 0;
}
