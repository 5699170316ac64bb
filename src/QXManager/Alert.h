// Notices to the user.
#pragma once
#include "mgcore/MgTypes.h"

void WAlert(ConstPStr text, int32_t kind);  // this engine has no windows for them: they go to standard error
