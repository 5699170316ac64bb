// Reports fatal signals to standard error and to the failure log, and lets them end the process as they would have.
#pragma once

void InstallCrashHandler();
void RemoveCrashHandler();

// Adds an entry with the caller's stack to the failure log.
void AppendToFailureLog(const char* description, const char* revision);
