// Hands a function with all that it needs to the UI thread. For any thread.
//
//     PostWork([text, err] { ErrDialogStd(err, text); });
//
// A plain function and its numbers are posted by PostUserProcEvent, where the event must be found again (it is posted
// once only, or taken back), and where it waits for something.
#pragma once
#include <cstring>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "windows/EventQueue.h"

// The work is done once, when its event is handled, and then freed. kErrNoMemory: it isn't done, and freed already;
// memory has run out, or there is no queue. What is left when the queue is disposed of is neither done nor freed.
template <class Work>
MgErr PostWork(Work work, LoopKind loop = LoopKind::kAny) try {
    uint64_t numbers[3] = {};
    if constexpr (std::is_trivially_copyable_v<Work> && sizeof(Work) <= sizeof numbers) {
        // A few pointers and numbers go with the event, and need no memory. Its first number must be 0: a program that
        // leaves memory takes back all events that have its address there.
        std::memcpy(numbers, &work, sizeof work);
        const UserProc run = [](uint64_t, uint64_t a, uint64_t b, uint64_t c) {
            uint64_t its[] = {a, b, c};
            (*reinterpret_cast<Work*>(its))();
        };
        return PostUserProcEvent(run, 0, numbers[0], numbers[1], numbers[2], false, nullptr, loop);
    } else {
        auto own = std::make_unique<Work>(std::move(work));
        const UserProc run = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
            (*std::unique_ptr<Work>(reinterpret_cast<Work*>(its)))();
        };
        const MgErr err = PostUserProcEvent(run, reinterpret_cast<uintptr_t>(own.get()), 0, 0, 0, false, nullptr, loop);
        if (!err) (void)own.release();
        return err;
    }
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
