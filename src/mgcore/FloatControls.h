// How a thread calculates: whether it rounds to the nearest number, keeps tiny ones, and goes on after a division by
// zero. A new thread has it from the one that starts it.
#pragma once
#include <cstdint>

void ResetFloatControls();  // to what all calculations here rely on

// Around calls of libraries, which may leave it changed, and around loading them: those that are built for speed switch
// tiny numbers off at once.
class KeptFloatControls {
public:
    KeptFloatControls();
    ~KeptFloatControls();
    KeptFloatControls(const KeptFloatControls&) = delete;
    KeptFloatControls& operator=(const KeptFloatControls&) = delete;

private:
    uint32_t m_sse;
    uint16_t m_x87;
};
