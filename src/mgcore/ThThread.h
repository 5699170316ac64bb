// The threads of the engine; see also the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

constexpr uint32_t kMaxThreads = 2048;  // thread indices are below it

class IServiceObject;
IServiceObject* GetThThreadService();
