// Settings of the user interface that hosts and other components can change.
#pragma once
#include "mgcore/MgTypes.h"

struct ManagerSettings {
    uint32_t showsWindows = 1;
    uint32_t showsTips = 1;
    uint32_t value12 = 0;  // only stored, for reading back
    uint32_t noOneButtonAlerts = 0, noTwoButtonAlerts = 0;
    uint32_t trimsMenuBar = 0;
};
extern ManagerSettings gManagerSettings;
