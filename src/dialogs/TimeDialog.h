// The dialog in which the user chooses a date and a time. For the UI thread.
#pragma once
#include "qxrt/Time.h"

// Shows the given time first. utc: the fields are in universal time, otherwise in local time.
MgErr PickTimeDialog(ATime128* time, bool utc = false);
