#include "IO/DirectWindows.h"

#include <atomic>
#include <mutex>
#include <new>
#include <set>
#include <thread>

#include "mgcore/UseMarks.h"

static std::mutex gMutex;  // guards the set of threads
static std::set<DirectWindowUser*>& Users() {
    static auto* const users = new std::set<DirectWindowUser*>;
    return *users;
}
static std::atomic<uint32_t> gChanges = 1;

// Each thread writes only to its own object. Whoever takes a window away, which is rare, fences all threads so that he
// sees their writes in time.
struct DirectWindowUser {
    DirectWindowUser() {
        const std::lock_guard hold(gMutex);
        try {
            Users().insert(this);
            isKnown = CanFenceThreads();
        } catch (const std::bad_alloc&) {
        }
    }
    ~DirectWindowUser() {
        const std::lock_guard hold(gMutex);
        Users().erase(this);
    }
    std::atomic<bool> isWithin = false;
    bool isKnown = false;
    uint32_t changes = 0;  // the count of changes when the window was remembered
    const void* refnum = nullptr;
    DirectWindow window{};
};
static DirectWindowUser& ThisThread() {
    static thread_local DirectWindowUser user;
    return user;
}

DirectWindowScope::DirectWindowScope(const void* refnum) : m_user(ThisThread()), m_window(nullptr) {
    m_user.isWithin.store(true, std::memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    if (m_user.refnum == refnum && m_user.changes == gChanges.load(std::memory_order_acquire))
        m_window = &m_user.window;
}
DirectWindowScope::~DirectWindowScope() {
    m_user.isWithin.store(false, std::memory_order_release);
}

void RememberDirectWindow(const void* refnum, const DirectWindow& window) {
    DirectWindowUser& user = ThisThread();
    if (!user.isKnown) return;
    user.refnum = refnum;
    user.window = window;
    user.changes = gChanges.load(std::memory_order_acquire);
}

void ForgetDirectWindows() {
    gChanges++;
    if (!CanFenceThreads()) return;  // no thread has remembered a window
    FenceThreads();
    const std::lock_guard hold(gMutex);
    for (const DirectWindowUser* user : Users())
        while (user->isWithin.load(std::memory_order_acquire)) std::this_thread::yield();
}
