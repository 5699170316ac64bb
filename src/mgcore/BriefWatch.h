// What a thread waits for often comes at once, and waking a thread takes longer than most answers. So before it sleeps
// it may look for a moment. Where that was no use lately, only one wait of many tries it again.
#pragma once
#include <atomic>

class BriefWatch {
public:
    bool IsWorthIt();                                               // whether to look this time
    bool For(bool (*hasCome)(const void* what), const void* what);  // true as soon as it has

private:
    std::atomic<int32_t> m_left{0}, m_waits{0};  // tries that may still fail; waits so far
};
