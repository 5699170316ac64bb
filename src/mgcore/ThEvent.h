// Events for which threads wait; all functions are in the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

class IServiceObject;
IServiceObject* GetThEventService();
