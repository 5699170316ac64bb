// For short steps of the engine's own threads that can fail for want of memory alone, and whose failure nobody could be
// told of: others would wait for ever. They are tried again until some has been freed.
//
//     AwaitMemory([&] { ended.push_back(operation); });
#pragma once
#include <new>

#include "mgcore/ThThread.h"

template <class Step>
void AwaitMemory(Step step) {
    constexpr uint32_t kPauseMs = 5;
    for (;;) try {
            return step();
        } catch (const std::bad_alloc&) {
            ThSleep(kPauseMs);
        }
}
