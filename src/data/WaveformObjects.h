// Waveforms and arrays of them as objects for the clients of built libraries.
#pragma once
#include "qxrt/Waveforms.h"

// With a default value of its own, of a flavor of waveforms. 1 for a flavor without objects, or 2. With isArray a
// QXWaveformArray, else a QXWaveform.
MgErr CreateWaveformObject(int16_t flavor, bool isArray, void** object);
