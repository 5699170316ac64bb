// A VI as those get it who show its panel on another machine: the file that it was loaded from, the values that its
// controls have now, and its menu. On the UI thread.
#pragma once
#include "mgcore/MemoryManager.h"

class VirtualInstrument;

// The values of all controls; null when all are those that the VI was saved with.
//
//     u32 count | for each: u32 its index | u32 size | the value        all numbers are big-endian
MgErr FPMakeOperateData(const VirtualInstrument& vi, AutoDSHandle<>* packet);
