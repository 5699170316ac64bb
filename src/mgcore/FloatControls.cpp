#include "mgcore/FloatControls.h"

#include <xmmintrin.h>

static uint16_t X87Controls() {
    uint16_t controls;
    asm volatile("fnstcw %0" : "=m"(controls));
    return controls;
}

void ResetFloatControls() {
    constexpr uint32_t kUsual = 0x1F80;  // rounds to nearest, no traps
    asm volatile("fninit");
    _mm_setcsr(kUsual);
}

KeptFloatControls::KeptFloatControls() : m_sse(_mm_getcsr()), m_x87(X87Controls()) {}
KeptFloatControls::~KeptFloatControls() {
    constexpr uint32_t kNotes = 0x3F;  // flags for events in past calculations
    if ((_mm_getcsr() ^ m_sse) & ~kNotes) _mm_setcsr(m_sse);
    if (X87Controls() != m_x87) asm volatile("fnclex\n\tfldcw %0" : : "m"(m_x87));
    asm volatile("emms");  // a library may leave the unit's stack full: then extended numbers would become NaN
}
