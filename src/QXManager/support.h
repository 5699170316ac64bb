// Prepares what text and numbers need in the whole process: the locale, its names, the decimal separator.
#pragma once
#include "mgcore/MgTypes.h"

class IServiceObject;
IServiceObject* GetSupportManagerService();

// These answers are valid, and don't change, while the service runs.
bool IsLocaleUTF8();
void LeaveUTF8Locale();  // call it before other threads read the locale
bool UsesFontSets();  // true except in the locales "C" and "POSIX"

void GetUserNamePStr(PStr name);  // reads the environment; empty when it has no name
