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

// Keeps SIGPIPE from ending the process: who writes to a display, a pipe or a launcher that has gone gets an error. By
// an empty handler, which commands don't inherit. A process that has a handler of its own, or ignores the signal, keeps
// that.
class HarmlessBrokenPipes {
public:
    HarmlessBrokenPipes();
    ~HarmlessBrokenPipes();
    HarmlessBrokenPipes(const HarmlessBrokenPipes&) = delete;
    HarmlessBrokenPipes& operator=(const HarmlessBrokenPipes&) = delete;

private:
    const bool m_isOurs;
};
