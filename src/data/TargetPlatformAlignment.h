// The layout of data on the desktop, which is that of this process.
#pragma once
#include "data/ITargetPlatformAlignment.h"

const ITargetPlatformAlignment& GetDesktopTargetPlatformAlignment();
