// What references and their requests ask of the floors above.
#pragma once
#include "qxrt/Strings.h"

void GetLanguageCode(uint32_t language, PStr code);  // as in "zh-cn"
// While changes on disk are delayed, items of projects stay as they are. These nest.
void DelayMonitorNotifications(bool delay);
bool MonitorNotificationsDelayed();
