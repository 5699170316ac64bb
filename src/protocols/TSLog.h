// Logs what happens between this application and others, to the debug output and to a file, if that is switched on.
// With diagnostics on, all messages go to both. Any thread.
#pragma once
#include "mgcore/MgTypes.h"
#include "mgcore/PathRef.h"

enum class TSLogLevel : uint8_t { kClientImportant, kClient, kServerImportant, kServer };

void TSTraceLine(TSLogLevel level, const char* caption, const char* format, ...) __attribute__((format(printf, 3, 4)));
bool TSTraces(TSLogLevel level);  // false: messages of this level aren't written
bool TSDiagnoses();
void SetTSDiagnoses(bool on);

// Switches the log file on or off. Each time it is switched on, the file is emptied.
MgErr SwitchTSLogFile(bool on, const char* caption);
MgErr SetTSLogPath(const PathRef& path, const char* caption);  // kErrBadArg: there is no path
bool GetTSLogFile(PathRef* path);                              // true when the log file is on; path may be null
