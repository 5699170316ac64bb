// The folders that the application works with.
#pragma once
#include "mgcore/Path.h"

enum AppFolder : int32_t { kTempFolder, kDefaultDataFolder, kFirstSharedFolder, kSecondSharedFolder };
MgErr GetAppFolder(AppFolder folder, Path path);  // 7 when there is none
