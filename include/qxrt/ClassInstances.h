/* Objects of the engine for the libraries that it loads.
 *
 *     void* const waveform = CreateQXClassInstance(3, 0, 0, 0, 0, 0); // a QXWaveform, see qxrt/Waveforms.h; release it
 */
#ifndef QXRT_CLASSINSTANCES_H
#define QXRT_CLASSINSTANCES_H

#include "qxrt/MgTypes.h"

/* Makes an object of a kind; null for an unknown kind. The meaning of the words depends on the kind. */
QX_EXPORT void* CreateQXClassInstance(uint32_t kind, uint64_t word1, uint64_t word2, uint64_t word3, uint64_t word4,
                                      uint64_t word5);

#endif
