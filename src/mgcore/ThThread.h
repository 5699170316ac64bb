// The threads of the engine; the functions stand in the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

constexpr uint32_t kMaxThreads = 2048;  // thread indices lie below

class IServiceObject;
IServiceObject* GetThThreadService();
