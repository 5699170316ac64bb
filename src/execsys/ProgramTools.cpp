/*
 * Lets running code ask about its surroundings, such as the path of its VI or the chain of
 * contexts on its thread, and lets the UI thread run waiting programs in between.
 */
#include "qxrt/ProgramTools.h"

#include <cstring>

#include "execsys/DSHeader.h"
#include "execsys/ExtraSystems.h"
#include "execsys/UIThreadTime.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "vi/VI.h"

MgErr GetCurrentExecutingVIPath(LStrHandle* path, int32_t asCText) {
    const QE* const element = GetCurrentQE();
    const VirtualInstrument* const vi = element && element->owner ? element->owner->vi : nullptr;
    if (!vi || !path) return kErrBadArg;
    std::string text;
    // Goes through the master VI, so a clone answers with the path of its original. An exception
    // on the way becomes an error code.
    const MgErr err = TryMgErr([&] { text = PathRef(vi->GetMasterVI()->Identity().GetPath()).ToString(); });
    // C text includes the closing zero in its length: "abc" gives 4 bytes instead of 3.
    return err ? err : StdStringToLStrHandleSafe(asCText ? std::string(text.c_str(), text.size() + 1) : text, path);
}

uint32_t WBackground(int32_t isShort) {
    const EContext* const context = GetCurrentEContext();
    if (!IsUIThreadContext() || IsInExec()) return 0;
    SetUISliceShort(isShort != 0);
    RunUIPrograms();
    // 2 tells the caller that programs are still queued after this turn.
    return context->queue->queued ? 2 : 0;
}

MgErr GetVICompilationStats(void*) {
    return kErrNotSupported;
}

int32_t Test_GetNumOfExtraExecSystems() {
    return static_cast<int32_t>(CountExtraSystems());
}
int32_t Test_NumOfThreadsInThreadCache() {
    return static_cast<int32_t>(CountParkedThreads());
}
int32_t Test_GetCurrentThreadID() {
    return 0;
}
int32_t Test_CallStackOfExecSystems(UHandle* array) {
    int32_t count = 0;
    for (const EContext* context = GetCurrentEContext(); context; context = context->parent) count++;
    if (!count || !array) return -1;
    // One number more than there are contexts: a chain of 3 takes 16 bytes, the count first, then
    // the queue indexes from the innermost context outwards.
    if (DSSetHSzOrNewHClr(array, (size_t(count) + 1) * sizeof count)) return -1;
    auto* numbers = reinterpret_cast<int32_t*>(**array);
    *numbers++ = count;
    for (const EContext* context = GetCurrentEContext(); context; context = context->parent)
        *numbers++ = static_cast<int32_t>(context->queueIndex & 0xFFFF);
    return count;
}
