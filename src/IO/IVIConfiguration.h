// The names that users have given to their drivers. The configuration library of the IVI standards keeps them.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

struct IVIName {
    std::string name, driverClass, driverPrefix;
};

// One thread at a time. Without the library no names are found, and each call looks for it again.
bool IviIniOpen();
bool IviIniConfigurationChanged();
void IviIniReloadConfiguration();
std::vector<IVIName> IviIniLogicalNames();
std::vector<IVIName> IviIniModularInstruments();
void IviIniClose();
