// The types of measurement data, for tests that use them or make them.
#pragma once
#include <gtest/gtest.h>

#include "mdt/MeasurementData.h"
#include "tdcore/TDManagers.h"

struct StartWaveforms {  // after the type manager
    StartWaveforms() {
        EXPECT_EQ(0, InitMDTClasses());
        SetMDTManagerForTDCore(GetMDTManager());
    }
    ~StartWaveforms() {
        SetMDTManagerForTDCore(nullptr);
        UninitMDTClasses();
    }
};
