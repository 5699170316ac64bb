// The types of values that real-time FIFOs can hold, and the sizes of their elements: numbers and clusters without
// handles, analog waveforms, and one-dimensional arrays of these. A string counts as an array of bytes.
#pragma once
#include "tdcore/TDImpPtr.h"

bool IsFlatOrWaveform(const TDImpPtr& type);
bool IsRTFIFOType(const TDImpPtr& type);  // false for strings

struct RTFIFOElementSizes {
    uint32_t elementBytes = 0;  // the size of a value, or for arrays of one element; for waveforms without the samples
    uint32_t sampleBytes = 0;   // the size of one sample of a waveform; 0 for other types
    uint32_t arrayOffset = 0;   // where the elements of an array begin; 0 for other types
};
bool GetRTFIFOElementSizes(const TDImpPtr& type, RTFIFOElementSizes* sizes);  // false for a type that no FIFO can hold
