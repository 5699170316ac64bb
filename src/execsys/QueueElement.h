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
    kWaitsForCloneRun = 2,  // for the clone that it has started; an abort also ends this wait and the next two
    kWaits3 = 3,
    kWaits4 = 4,
    kCallerWaitsForClone = 5,
    kWaitsForCallee = 6,  // the callee is busy
    kStarted = 8,
};

struct QE {
    QE* next;            // the next element of the same priority; null while this one is not queued
    CallSite* callSite;  // set when the element calls another program
    DSHeader* owner;
    // The place where the code goes on: the number of the run procedure from bit 24 on, and 24 bits for the procedure.
    // 0: none.
    int64_t resumeState;
    RunQ* runQueue;       // set when the element always goes to the same queue
    DSHeader* codeOwner;  // the program whose run procedures it runs
    int64_t savedState;
    EContext* context;                // the context that ran it last
    EContext* returnContext;          // the context on which it made its present call
    std::atomic<int32_t> shortCount;  // the number of inputs for which a clump still waits
    uint8_t queuedPriority;
    std::atomic<uint8_t> callState;
    std::atomic<uint8_t> rAction;  // 1 from an abort until the code has acknowledged it
    uint8_t restart;
    uint32_t stage;
    uint32_t index;  // see QEFromIdx
    uint64_t reserved;
    uint8_t yields;  // the next swap takes an element of any priority, once
    uint8_t reserved2;
    uint8_t nodeCheck;
    uint8_t mark;
    uint32_t reserved3;
};
static_assert(sizeof(QE) == 104 && offsetof(QE, resumeState) == 24 && offsetof(QE, context) == 56);
static_assert(offsetof(QE, shortCount) == 72 && offsetof(QE, stage) == 80 && offsetof(QE, yields) == 96);

constexpr uint32_t kTopQE = 1, kAuxQE = 2, kEntryQE = 3, kFirstClumpQE = 4;
constexpr size_t kClumpSize = 128;  // the distance between the elements of two clumps

QE* QEFromIdx(DSHeader* header, uint32_t index);  // null for an unknown index
bool IsValidQE(const QE* element);
