/* The engine of a controller, for tests: it keeps one fault at most. */
#include <stdint.h>
#include <string.h>

/* The code doubles as the mark of occupancy: 0 means that no fault is kept, so a fault added with
   code 0 isn't counted. */
typedef struct {
    int32_t code;
    uint32_t level;
    uint64_t time[2];
    uint32_t count;
} Fault;
static Fault fault;

int32_t zdQXCtrlEngineReserveProc(uint64_t* reservation) {
    return *reservation = 7, 0;
}
int32_t zdQXCtrlEngineUnreserveProc(uint64_t* reservation) {
    return *reservation = 0, 0;
}
/* The state is written for any reservation; the result is 1 unless the reservation holds the 7
   that reserving put there. */
int32_t zdQXCtrlGetControllerState(const uint64_t* reservation, uint32_t* state) {
    *state = 2;
    return *reservation != 7;
}
int32_t zdQXCtrlGetFaultCount(const uint64_t* reservation, uint32_t* count) {
    *count = fault.code != 0;
    return *reservation != 7;
}
int32_t zdQXCtrlGetFaults(const uint64_t* reservation, uint8_t** faults, uint32_t bytes, uint32_t* count) {
    *count = fault.code != 0;
    /* The record starts 8 bytes into the buffer. A buffer that is too small stays untouched, yet
       the count still says 1. */
    if (*count && bytes >= 8 + sizeof fault) memcpy(*faults + 8, &fault, sizeof fault);
    return *reservation != 7;
}
int32_t zdQXCtrlAddFault(const uint64_t* reservation, int32_t code, uint32_t flag) {
    fault.code = code;
    fault.level = flag;
    /* The count goes on rising when another code replaces the fault; only clearing resets it. */
    fault.count++;
    return *reservation != 7;
}
int32_t zdQXCtrlClearFault(const uint64_t* reservation, int32_t code) {
    if (fault.code == code) memset(&fault, 0, sizeof fault);
    return *reservation != 7;
}
int32_t zdQXCtrlClearAllFaults(const uint64_t* reservation) {
    memset(&fault, 0, sizeof fault);
    return *reservation != 7;
}
int32_t zdQXCtrlWaitOnIOScanComplete2(const uint64_t* reservation, uint64_t wait) {
    return wait ? 0 : *reservation != 7;
}
