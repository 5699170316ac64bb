// The flavors of measurement data, and conversions between them.
#pragma once
#include "qxrt/Time.h"
#include "qxrt/Waveforms.h"
#include "tdcore/MDTManager.h"

class QxVariant;

// The layout of an analog waveform in memory, for any type of samples.
struct WaveformRec {
    ATime128 t0;
    double dt;
    UHandle y;  // an array of samples; digital waveforms have two handles here, and don't use this record
    uint8_t status;
    int32_t code;
    LStrHandle source;
    QxVariant* attributes;
};

MgErr InitMDTClasses();  // called at start-up; kErrNoMemory without memory
void UninitMDTClasses();
IMDTBase* GetMDTClass(int16_t flavor);  // null for an unknown flavor
