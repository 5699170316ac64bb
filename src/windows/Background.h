// Windows that come without the user's doing.
#pragma once
#include "qxrt/Windows.h"

void WShowBehind(WindHandle window);  // behind all others; the user goes on where he works
