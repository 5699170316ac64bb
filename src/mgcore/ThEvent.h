// Events that threads wait for; the functions stand in the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

class IServiceObject;
IServiceObject* GetThEventService();
