// Memory of instruments that threads read and write without a lock, since programs do it millions of times. Each thread
// remembers the window that it used last; who takes one away makes all forget, and waits until nobody is within one.
//
//     if (const DirectWindowScope window(refnum); window) return Peek(*window, offset);
//     ...                                // with the refnum's mutex
//     RememberDirectWindow(refnum, {memory, size, false});
#pragma once
#include <cstdint>

struct DirectWindow {
    uint8_t* memory;
    uint64_t size;
    bool swapsBytes;
};

struct DirectWindowUser;
class DirectWindowScope {
public:
    explicit DirectWindowScope(const void* refnum);
    ~DirectWindowScope();
    DirectWindowScope(const DirectWindowScope&) = delete;
    DirectWindowScope& operator=(const DirectWindowScope&) = delete;
    explicit operator bool() const { return m_window != nullptr; }
    const DirectWindow& operator*() const { return *m_window; }

private:
    DirectWindowUser& m_user;
    const DirectWindow* m_window;  // null: this thread remembers no window of the refnum
};
void RememberDirectWindow(const void* refnum, const DirectWindow& window);  // the caller has the refnum's mutex
void ForgetDirectWindows();  // call it before the memory of a window goes; the caller has the refnum's mutex
