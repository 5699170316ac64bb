#include "execsupp/ValidatedValues.h"

#include <new>

#include "execsupp/RefObjectPtrValidityChecker.h"
#include "execsupp/RegisteredBlocks.h"
#include "execsupp/UniversalEscapeHatch.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Execution.h"

namespace {

ThReaderWriterMutex gMutex;            // guards the pointer to the boxes, not what they hold
RefObjectPtrValidityChecker* gBoxes;  // null: no boxes can be made

void DisposeLocked() {
    if (!gBoxes) return;
    while (void* box = RefObjPtrSetAny(gBoxes)) {
        RefObjPtrSetRemove(gBoxes, box);
        DSDisposePtr(static_cast<UPtr>(box));
    }
    RefObjPtrSetUninit(gBoxes);
    delete gBoxes;
    gBoxes = nullptr;
}

void CloseRegistryOfProgram(void*) {
    const ThWriteScope hold(gMutex);
    DisposeLocked();
}

uint32_t* MakeBox(uint32_t value) {  // null when there is no registry, or no memory
    const ThReadScope hold(gMutex);
    if (!gBoxes) return nullptr;
    AutoDSPtr<uint32_t> made(reinterpret_cast<uint32_t*>(DSNewPtr(sizeof(uint32_t))));
    if (!made) return nullptr;
    *made = value;
    return RefObjPtrSetInsert(gBoxes, made.Get()) ? made.Release() : nullptr;
}

int64_t NewBox(uint64_t, uint64_t value, uint64_t out) {
    if (!value || !out) return kErrBadArg;
    uint32_t* const box = MakeBox(*reinterpret_cast<const uint32_t*>(value));
    *reinterpret_cast<uint32_t**>(out) = box;
    return box ? kErrNone : kErrNoMemory;
}

int64_t TakeBox(uint64_t flags, uint64_t box, uint64_t out) {
    constexpr uint64_t kFree = 1;
    if (!out) return kErrBadArg;
    auto* const pointer = reinterpret_cast<uint32_t*>(box);
    const ThReadScope hold(gMutex);
    const bool taken = gBoxes && RefObjPtrSetRemove(gBoxes, pointer);
    *reinterpret_cast<uint32_t*>(out) = taken ? *pointer : UINT32_MAX;
    if (taken && flags & kFree) DSDisposePtr(reinterpret_cast<UPtr>(pointer));
    return kErrNone;
}

int64_t IsBox(uint64_t, uint64_t box, uint64_t out) {
    if (!out) return kErrBadArg;
    const ThReadScope hold(gMutex);
    *reinterpret_cast<uint8_t*>(out) = gBoxes && gBoxes->ValidateRefObjectPtr(reinterpret_cast<const void*>(box));
    return kErrNone;
}

int64_t OpenRegistry(uint64_t, uint64_t, uint64_t) {
    const ThWriteScope hold(gMutex);
    const bool existed = gBoxes != nullptr;
    DisposeLocked();
    gBoxes = new (std::nothrow) RefObjectPtrValidityChecker;
    if (!gBoxes) return kErrNoMemory;
    RefObjPtrSetInit(gBoxes);
    RTSetCleanupProc(CloseRegistryOfProgram, nullptr, kCleanOnIdle);
    return existed ? 1 : 0;
}

int64_t CloseRegistry(uint64_t, uint64_t, uint64_t) {
    const ThWriteScope hold(gMutex);
    if (!gBoxes) return kErrBadArg;
    RTSetCleanupProc(CloseRegistryOfProgram, nullptr, kCleanRemove);
    DisposeLocked();
    return kErrNone;
}

constexpr struct {
    int32_t selector;
    UniversalEscapeHatch::Function function;
} kSelectors[] = {{13, NewBox}, {14, TakeBox}, {15, IsBox}, {16, OpenRegistry}, {17, CloseRegistry}};

}  // namespace

void NewRegisteredBlock(void** block, int32_t value) {
    *block = gMutex ? MakeBox(static_cast<uint32_t>(value)) : nullptr;
}
int32_t CheckRegisteredBlock(void* block, int32_t test, int32_t release) {
    if (!gMutex || !block) return -1;
    const ThReadScope hold(gMutex);
    if (!gBoxes || (test && !gBoxes->ValidateRefObjectPtr(block))) return -1;
    const int32_t value = *static_cast<const int32_t*>(block);
    if (release && RefObjPtrSetRemove(gBoxes, block)) DSDisposePtr(static_cast<UPtr>(block));
    return value;
}
int32_t UnregisterBlock(void* block) {
    if (!gMutex) return 0;
    const ThReadScope hold(gMutex);
    return gBoxes && RefObjPtrSetRemove(gBoxes, block);
}

MgErr InitValidatedValues() {
    if (const MgErr err = ThReaderWriterMutexCreate(&gMutex)) return err;
    for (const auto& entry : kSelectors) UniversalEscapeHatch::RegisterImplementation(entry.selector, entry.function);
    return kErrNone;
}

void UninitValidatedValues() {
    if (!gMutex) return;
    for (const auto& entry : kSelectors) UniversalEscapeHatch::RegisterImplementation(entry.selector, nullptr);
    CloseRegistry(0, 0, 0);
    ThReaderWriterMutexDestroy(gMutex);
    gMutex = nullptr;
}
