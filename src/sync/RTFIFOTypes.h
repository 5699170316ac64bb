// Which values real-time FIFOs hold, and how large the elements are: numbers and clusters without handles, analog
// waveforms, and one-dimensional arrays of these. Text counts as an array of bytes.
#pragma once
#include "tdcore/TDImpPtr.h"

bool IsFlatOrWaveform(const TDImpPtr& type);
bool IsRTFIFOType(const TDImpPtr& type);  // without text

struct RTFIFOElementSizes {
    uint32_t elementBytes = 0;  // of a value or, for arrays, of an element; of a waveform without its samples
    uint32_t sampleBytes = 0;   // of one sample of a waveform; else 0
    uint32_t arrayOffset = 0;   // where the elements of an array begin; else 0
};
bool GetRTFIFOElementSizes(const TDImpPtr& type, RTFIFOElementSizes* sizes);  // false for what no FIFO holds
