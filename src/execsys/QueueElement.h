// The part of a program that can be scheduled: a clump of compiled code, or a call. Compiled code reaches the fields by
// their offsets.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>

struct CallSite;
struct DSHeader;
struct EContext;
struct RunQ;

enum CallState : uint8_t {
    kNotCalling = 0,
    kEntryRunning = 1,
    kWaitsForCloneRun = 2,  // that it started; also the next two end with a reset
    kWaits3 = 3,
    kWaits4 = 4,
    kCallerWaitsForClone = 5,
    kWaitsForCallee = 6,  // which is busy
    kStarted = 8,
};

struct QE {
    QE* next;            // of the same priority; null while it is not queued
    CallSite* callSite;  // when it calls another program
    DSHeader* owner;
    // Where the code goes on: the number of the run procedure from bit 24 on, and 24 bits for it. 0: nowhere.
    int64_t resumeState;
    RunQ* runQueue;       // when it always goes to the same one
    DSHeader* codeOwner;  // whose run procedures it runs
    int64_t savedState;
    EContext* context;                // that ran it last
    EContext* returnContext;          // on which it made its current call
    std::atomic<int32_t> shortCount;  // inputs that a clump still waits for
    uint8_t queuedPriority;
    std::atomic<uint8_t> callState;
    std::atomic<uint8_t> rAction;  // 1 while an abort is not acknowledged
    uint8_t restart;
    uint32_t stage;
    uint32_t index;  // see QEFromIdx
    uint64_t reserved;
    uint8_t yields;  // once, the next swap takes an element of any priority
    uint8_t reserved2;
    uint8_t nodeCheck;
    uint8_t mark;
    uint32_t reserved3;
};
static_assert(sizeof(QE) == 104 && offsetof(QE, resumeState) == 24 && offsetof(QE, context) == 56);
static_assert(offsetof(QE, shortCount) == 72 && offsetof(QE, stage) == 80 && offsetof(QE, yields) == 96);

constexpr uint32_t kTopQE = 1, kAuxQE = 2, kEntryQE = 3, kFirstClumpQE = 4;
constexpr size_t kClumpSize = 128;  // from one clump's element to the next

QE* QEFromIdx(DSHeader* header, uint32_t index);  // null for none
bool IsValidQE(const QE* element);
