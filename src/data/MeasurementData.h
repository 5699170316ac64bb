// The flavors of measurement data, and how values go from one to the other.
#pragma once
#include "qxrt/Time.h"
#include "qxrt/Waveforms.h"
#include "tdcore/MDTManager.h"

class QxVariant;

// How an analog waveform lies in memory, whatever its samples are.
struct WaveformRec {
    ATime128 t0;
    double dt;
    UHandle y;  // an array of samples; digital waveforms have two handles here and are not accessed through this
    uint8_t status;
    int32_t code;
    LStrHandle source;
    QxVariant* attributes;
};

MgErr InitMDTClasses();  // at start-up; 2 when memory runs out
void UninitMDTClasses();
IMDTBase* GetMDTClass(int16_t flavor);  // null for a flavor that does not exist
