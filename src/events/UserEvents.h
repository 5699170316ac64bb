// The refnums of user events; programs use the functions of the public header.
#pragma once
#include "mgcore/MgTypes.h"

MgErr CreateUserEventJar();
void DisposeUserEventJar();

class IServiceObject;
IServiceObject* GetEventService();
