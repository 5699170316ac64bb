// Objects that many threads use for a moment and that hardly anybody deletes. Who uses one marks it, which costs no
// atomic step; who deletes one makes all threads see that it has gone, looks at their marks, and leaves an object that
// is still in use to its last user.
//
//     const UseMark<Thing> mark([] { return FindThing(); });  // null when there is none (any more)
//     if (mark) mark->Work();
//     ...
//     ForgetThing(thing);  // FindThing no longer gives it
//     DisposeWhenUnused(thing, [](void* thing) { delete static_cast<Thing*>(thing); });
#pragma once

// Whether FenceThreads works on this system. Otherwise each mark is a full barrier.
bool CanFenceThreads();
// Afterwards all threads see what was written before, and what they have written is visible. Takes some microseconds.
void FenceThreads();

struct ThreadMark {
    const void* object;  // atomic
    ThreadMark* next;
    int isTaken;  // atomic; 1 while a thread owns the mark
};
ThreadMark* NewThreadMark();  // for this thread; null when memory runs out
void SweepDisposed();
extern __thread ThreadMark* tMark __attribute__((tls_model("initial-exec")));
extern int gDisposedCount;  // atomic; the number of objects that wait for their last user
extern int gMarksFence;     // atomic; whether disposing fences all threads

// dispose runs here, or on the thread with the last mark.
void DisposeWhenUnused(void* object, void (*dispose)(void* object));

// A thread can hold one mark at a time.
template <class T>
class UseMark {
public:
    // Repeats find until it gives the same object before and after marking it.
    template <class Find>
    explicit UseMark(Find find) : m_mark(tMark ? tMark : NewThreadMark()) {
        if (!m_mark) return;
        for (T* found = find(); found; found = m_object) {
            Write(found);
            m_object = find();
            if (m_object == found) return;
        }
        Drop();  // an object that was marked for a moment may have been left to this thread
    }
    ~UseMark() {
        if (m_object) Drop();
    }
    UseMark(const UseMark&) = delete;
    UseMark& operator=(const UseMark&) = delete;
    T* operator->() const { return m_object; }
    explicit operator bool() const { return m_object; }

private:
    void Drop() {
        Write(nullptr);
        if (__atomic_load_n(&gDisposedCount, __ATOMIC_RELAXED)) [[unlikely]]
            SweepDisposed();
    }
    void Write(const void* object) {  // other threads see the mark before this thread reads on
        if (__atomic_load_n(&gMarksFence, __ATOMIC_RELAXED)) [[likely]] {
            __atomic_store_n(&m_mark->object, object, __ATOMIC_RELEASE);
            __atomic_signal_fence(__ATOMIC_SEQ_CST);
        } else {
            (void)__atomic_exchange_n(&m_mark->object, object, __ATOMIC_SEQ_CST);
        }
    }
    ThreadMark* const m_mark;
    T* m_object = nullptr;
};
