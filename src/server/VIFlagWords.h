// The words that hold the switches of a VI, by the numbers under which this application and other machines change them.
// On the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

enum class VIWord : int32_t {
    kWindowFlags = 0,
    kHiddenButtons = 1,
    kInstrState = 2,
    kFlags = 3,
    kFlags2 = 4,
    kFlags3 = 5,
    kFlags4 = 6,
    kFlags5 = 7,
    kFlags7 = 8,
    kWindowKind = 9,
};
uint64_t GetVIFlagWord(const VirtualInstrument& vi, VIWord word);
// Also changes the VI's panel, its program and its clones.
void SetVIFlagWord(VirtualInstrument& vi, uint64_t value, VIWord word);
