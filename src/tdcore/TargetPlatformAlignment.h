// The data layout of the desktop platform, which is that of this process.
#pragma once
#include "tdcore/ITargetPlatformAlignment.h"

const ITargetPlatformAlignment& GetDesktopTargetPlatformAlignment();
