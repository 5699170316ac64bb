// Notices to the user.
#pragma once
#include "mgcore/MgTypes.h"

void WAlert(ConstPStr text, int32_t kind);  // writes to standard error: this engine has no windows for notices
