#pragma once
#include <csignal>

// Blocks a signal in this thread, and in threads that it starts. The call that would raise it then only answers an
// error.
class BlockedSignal {
public:
    explicit BlockedSignal(int signal);
    ~BlockedSignal();  // forgets a signal that has come meanwhile
    BlockedSignal(const BlockedSignal&) = delete;
    BlockedSignal& operator=(const BlockedSignal&) = delete;

private:
    sigset_t m_signal, m_before;
};

// Keeps SIGPIPE from ending the process: writing to a display, a pipe or a launcher that has gone gives an error. It
// installs an empty handler, which commands don't inherit. A process that has a handler of its own, or ignores the
// signal, keeps that.
class HarmlessBrokenPipes {
public:
    HarmlessBrokenPipes();
    ~HarmlessBrokenPipes();
    HarmlessBrokenPipes(const HarmlessBrokenPipes&) = delete;
    HarmlessBrokenPipes& operator=(const HarmlessBrokenPipes&) = delete;

private:
    const bool m_isOurs;
};
