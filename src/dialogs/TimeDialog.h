// The dialog in which the user chooses a date and a time. For the UI thread.
#pragma once
#include "qxrt/Time.h"

MgErr PickTimeDialog(ATime128* time);  // shows the given time first
