// The dialog in which the user chooses a date and a time. For the UI thread.
#pragma once
#include <string_view>

#include "qxrt/Time.h"

constexpr MgErr kTimeDialogCancelled = 43;
MgErr PickTimeDialog(std::string_view format, ATime128* time);  // begins with that time; format: how it is shown
