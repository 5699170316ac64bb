// Queue and notifier refnums as people read them: name, count and value.
#pragma once
#include "tdcore/TDImpPtr.h"

MgErr RefnumToDisplayText(const TDImpPtr& type, uint32_t refnum, uint64_t context, LStrHandle* text, bool withCounts);

// Teach the printer of values to show them; while the engine starts and stops.
MgErr RegisterSyncRefnumNodes();
void UnregisterSyncRefnumNodes();
