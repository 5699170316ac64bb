// Prepares what text and numbers need in the whole process: the locale, its names, the decimal separator.
#pragma once
#include "mgcore/MgTypes.h"

class IServiceObject;
IServiceObject* GetSupportManagerService();

// While the service runs. They do not change then.
bool IsLocaleUTF8();
void LeaveUTF8Locale();  // before other threads read the locale
bool UsesFontSets();  // not in the locales "C" and "POSIX"

void GetUserNamePStr(PStr name);  // from the environment; empty when it does not say
