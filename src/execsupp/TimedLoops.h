// Timed loops of compiled code. A library that is loaded with the first of them keeps their schedules, and wakes them;
// these functions connect the two.
#pragma once
#include "qxrt/ErrorClusters.h"

// What a loop takes from one turn to the next; the library writes most of it. The numbers are offsets.
struct TimedLoopNode {
    uint64_t schedule[2];  // 0
    uint8_t isScheduled;
    uint64_t period[2];  // 24
    uint8_t hasPeriod;
    uint64_t planned[4];  // 48
    LStrHandle name, mode;
    uint64_t actual[4];  // 96
    uint32_t turns[3];   // 128
    uint32_t processor;
    ErrorCluster error;  // 144
    LStrHandle secondarySource;
    DSHeader* program;       // 168
    uint64_t nextValues[4];  // 176
    uint32_t wakeReason;     // 208
    uint32_t options;
};
static_assert(sizeof(TimedLoopNode) == 216 && offsetof(TimedLoopNode, hasPeriod) == 40 &&
              offsetof(TimedLoopNode, name) == 80 && offsetof(TimedLoopNode, error) == 144 &&
              offsetof(TimedLoopNode, program) == 168 && offsetof(TimedLoopNode, wakeReason) == 208);

struct TimedLoopAlarm {
    static constexpr int32_t kNoSource = -2, kNone = -1;
    int32_t reserved[2];
    int32_t reference;
};

// The library is loaded and unloaded with the programs that have timed loops, and counts them.
int32_t TimedLoopLoadLibrary();  // how often it had been loaded already, or the error
int32_t TimedLoopUnloadLibrary(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, uint64_t f);

int32_t ScheduleWait(TimedLoopNode* node, uint64_t, uint64_t wait, uint64_t a, uint64_t b, uint64_t c);
// Makes the schedule of a loop before its program runs, or disposes it. The type of a timing source is its number as
// text.
MgErr TimedLoopReserveUnreserveProc(LStrHandle name, TimedLoopAlarm* alarm, ErrorCluster* error, int32_t priority,
                                    int32_t number, LStrHandle source, LStrHandle sourceType, int32_t keepSource,
                                    int32_t reserve);
int32_t TimedLoopActivateAlarm(TimedLoopAlarm* alarm, TimedLoopNode* node, int32_t timingKind, uint32_t viRef,
                               int32_t plainName);
int32_t TimedLoopDeActivateAlarm(int32_t alarm, TimedLoopNode* node);
int32_t TimedLoopAbortAlarm(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, uint64_t f);
MgErr DataNodeSpecialCopy(const TimedLoopNode* source, TimedLoopNode* destination, int32_t full);
