// The head of a VI's revision history.
#pragma once
#include "mgcore/MgTypes.h"

// Converts a history from the form in files to the one in memory; the handle grows. kErrBadArg: the history is missing,
// or cut off; kErrNoMemory: memory has run out. After an error the handle is as it was.
MgErr ConvertHistoryResource(UHandle history);
