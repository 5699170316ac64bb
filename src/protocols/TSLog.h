// What happens between this application and others: for the debug output, and for a file when that is switched on.
// Diagnostics write all of it to both. Any thread.
#pragma once
#include "mgcore/MgTypes.h"
#include "mgcore/PathRef.h"

enum class TSLogLevel : uint8_t { kClientImportant, kClient, kServerImportant, kServer };

void TSTraceLine(TSLogLevel level, const char* caption, const char* format, ...) __attribute__((format(printf, 3, 4)));
bool TSTraces(TSLogLevel level);  // otherwise nothing is written
bool TSDiagnoses();
void SetTSDiagnoses(bool on);

// The file is written anew each time that it is switched on.
MgErr SwitchTSLogFile(bool on, const char* caption);
MgErr SetTSLogPath(const PathRef& path, const char* caption);  // 1 for none
bool GetTSLogFile(PathRef* path);                              // whether it is on; path may be null
