// The layout of data on the desktop, which is that of this process.
#pragma once
#include "tdcore/ITargetPlatformAlignment.h"

const ITargetPlatformAlignment& GetDesktopTargetPlatformAlignment();
