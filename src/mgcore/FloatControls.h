// The floating-point mode of a thread: whether it rounds to the nearest number, keeps tiny numbers, and continues after
// a division by zero. A new thread takes over the mode of the thread that starts it.
#pragma once
#include <cstdint>

void ResetFloatControls();  // sets the mode on which the engine's calculations rely

// Restores the mode after calls of libraries, and after loading them: libraries that are built for speed switch tiny
// numbers off at once.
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
