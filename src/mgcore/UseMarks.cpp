/*
 * Keeps the list of marks with which threads announce the object they are using, and the queue of
 * objects that wait for disposal. DisposeWhenUnused queues an object and sweeps at once; if a mark
 * still names it, a later sweep by a thread that drops its mark disposes of it. The caller must
 * first make sure that the object can no longer be found.
 */
#include "mgcore/UseMarks.h"

#include <linux/membarrier.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <mutex>
#include <new>
#include <vector>

__thread ThreadMark* tMark __attribute__((tls_model("initial-exec")));
int gDisposedCount, gMarksFence;

namespace {

struct Disposed {
    void* object;
    void (*dispose)(void* object);
};

// New marks go in at the head and a published mark keeps its next, so readers walk the list
// without a lock.
ThreadMark* gMarks;  // atomic; marks are reused, never freed
std::mutex& DisposedMutex() {
    static std::mutex& mutex = *new std::mutex;  // never destroyed, since threads may end after static objects
    return mutex;
}
std::vector<Disposed>& DisposedObjects() {
    static auto& objects = *new std::vector<Disposed>;
    return objects;
}

bool IsMarked(const void* object) {
    for (const ThreadMark* mark = __atomic_load_n(&gMarks, __ATOMIC_ACQUIRE); mark; mark = mark->next)
        if (__atomic_load_n(&mark->object, __ATOMIC_ACQUIRE) == object) return true;
    return false;
}

struct ReturnsMark {
    ~ReturnsMark() {
        // Runs when the thread ends, and lets another thread take over the mark.
        if (tMark) __atomic_store_n(&tMark->isTaken, 0, __ATOMIC_RELEASE);
        tMark = nullptr;
    }
};

}  // namespace

bool CanFenceThreads() {
    // The kernel wants a process to register before it uses the expedited command; the static does
    // this once.
    static const bool can = !syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0);
    return can;
}
void FenceThreads() {
    if (CanFenceThreads()) syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0);
}

ThreadMark* NewThreadMark() {
    // Passing this declaration constructs the object, which registers its destructor for the end
    // of the thread.
    static thread_local ReturnsMark returns;
    (void)&returns;
    __atomic_store_n(&gMarksFence, CanFenceThreads(), __ATOMIC_RELAXED);
    for (ThreadMark* mark = __atomic_load_n(&gMarks, __ATOMIC_ACQUIRE); mark; mark = mark->next)
        if (!__atomic_exchange_n(&mark->isTaken, 1, __ATOMIC_ACQ_REL)) return tMark = mark;
    // Taken from the start, so no other thread can claim it once it is in the list.
    auto* const mark = new (std::nothrow) ThreadMark{nullptr, __atomic_load_n(&gMarks, __ATOMIC_RELAXED), 1};
    if (!mark) return nullptr;
    // A failed exchange puts the current head into mark->next, so the loop needs no body.
    while (!__atomic_compare_exchange_n(&gMarks, &mark->next, mark, true, __ATOMIC_ACQ_REL, __ATOMIC_RELAXED)) {
    }
    return tMark = mark;
}

void DisposeWhenUnused(void* object, void (*dispose)(void* object)) {
    // A mark that is dropped after the fence sees this count, and sweeps. Marks that were set before the fence are
    // found below. So the marks must not be searched earlier.
    __atomic_add_fetch(&gDisposedCount, 1, __ATOMIC_SEQ_CST);
    FenceThreads();
    {
        const std::lock_guard lock(DisposedMutex());
        DisposedObjects().push_back({object, dispose});
    }
    SweepDisposed();
}

void SweepDisposed() {
    std::vector<Disposed> unused;
    {
        const std::lock_guard lock(DisposedMutex());
        // Reserving first means that push_back can't fail for lack of memory halfway through the
        // removal.
        unused.reserve(DisposedObjects().size());
        std::erase_if(DisposedObjects(), [&unused](const Disposed& disposed) {
            if (IsMarked(disposed.object)) return false;
            unused.push_back(disposed);
            return true;
        });
        __atomic_sub_fetch(&gDisposedCount, static_cast<int>(unused.size()), __ATOMIC_SEQ_CST);
    }
    // Runs after the mutex is released, so that dispose may itself call DisposeWhenUnused without
    // a deadlock.
    for (const Disposed& disposed : unused) disposed.dispose(disposed.object);
}
