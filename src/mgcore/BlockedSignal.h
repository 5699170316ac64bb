#pragma once
#include <csignal>

// Keeps a signal from this thread, and from those that it starts: what would raise it is an error of the call alone.
class BlockedSignal {
public:
    explicit BlockedSignal(int signal);
    ~BlockedSignal();  // what has come meanwhile is forgotten
    BlockedSignal(const BlockedSignal&) = delete;
    BlockedSignal& operator=(const BlockedSignal&) = delete;

private:
    sigset_t m_signal, m_before;
};
