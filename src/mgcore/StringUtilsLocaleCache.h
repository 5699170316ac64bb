// Upper and lower case of every byte value in the process's locale, as it was when the service started.
#pragma once
#include "mgcore/MgTypes.h"

struct CaseTables {
    uint8_t lower[256];
    uint8_t upper[256];
};
extern CaseTables gCaseTables;  // those of the "C" locale before the service starts

class IServiceObject;
IServiceObject* GetStringUtilsLocaleCacheService();
