// Hands a function with all that it needs to the UI thread. For any thread.
//
//     PostWork([text, err] { ErrDialogStd(err, text); });
#pragma once
#include <memory>
#include <utility>

#include "windows/EventQueue.h"

// The work is done once, when its event is handled. kErrNoMemory: there is no queue, and it isn't done.
template <class Work>
MgErr PostWork(Work work, LoopKind loop = LoopKind::kAny) {
    auto own = std::make_unique<Work>(std::move(work));
    const UserProc run = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
        (*std::unique_ptr<Work>(reinterpret_cast<Work*>(its)))();
    };
    const MgErr err = PostUserProcEvent(run, reinterpret_cast<uintptr_t>(own.get()), 0, 0, 0, false, nullptr, loop);
    if (!err) (void)own.release();
    return err;
}
