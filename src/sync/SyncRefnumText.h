// Queue and notifier refnums as people read them: name, count and value. tdcore/Above.h has that text.
#pragma once
#include "mgcore/MgTypes.h"

// Teach the printer of values to show them; while the engine starts and stops.
MgErr RegisterSyncRefnumNodes();
void UnregisterSyncRefnumNodes();
