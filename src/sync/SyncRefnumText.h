// Shows refnums of queues and notifiers as text: name, count and value. tdcore/Above.h describes that text.
#pragma once
#include "mgcore/MgTypes.h"

// Teach the printer of values to show them. Call them when the engine starts and stops.
MgErr RegisterSyncRefnumNodes();
void UnregisterSyncRefnumNodes();
