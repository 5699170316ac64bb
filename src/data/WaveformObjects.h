// Objects for waveforms and arrays of waveforms, used by clients of built libraries.
#pragma once
#include "qxrt/Waveforms.h"

// Makes an object with a default value of its own: a QXWaveformArray if isArray, else a QXWaveform. kErrBadArg for a
// flavor that has no objects, or kErrNoMemory without memory.
MgErr CreateWaveformObject(int16_t flavor, bool isArray, void** object);
