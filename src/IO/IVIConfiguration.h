// The names that users gave to their drivers, which the configuration library of the IVI standards keeps.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

struct IVIName {
    std::string name, driverClass, driverPrefix;
};

// One thread at a time. Without the library there are no names, and each call looks for it again.
bool IviIniOpen();
bool IviIniConfigurationChanged();
void IviIniReloadConfiguration();
std::vector<IVIName> IviIniLogicalNames();
std::vector<IVIName> IviIniModularInstruments();
void IviIniClose();
