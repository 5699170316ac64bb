// The head of a VI's revision history.
#pragma once
#include "mgcore/MgTypes.h"

// Brings it from the form in which it is saved to the one in memory; the handle grows. 1: there is none, or it is cut
// off; 2: memory has run out. Then it stays as it is.
MgErr ConvertHistoryResource(UHandle history);
