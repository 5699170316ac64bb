// Looks for an event for a moment before its thread sleeps: such events often come at once, and waking a thread takes
// longer than most answers. Where looking was no use lately, only one wait of many tries it again.
#pragma once
#include <atomic>

class BriefWatch {
public:
    bool IsWorthIt();                                               // whether to look before this wait
    bool For(bool (*hasCome)(const void* what), const void* what);  // true as soon as the event has come

private:
    std::atomic<int32_t> m_left{0}, m_waits{0};  // m_left: tries that may still fail; m_waits: all waits so far
};
