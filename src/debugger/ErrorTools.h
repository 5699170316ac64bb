// The destination of the engine's messages: a log for each run, an echo for developers, alerts, and the end of the
// process after a fatal message. The functions for external code are in the public header.
#pragma once
#include <cstdio>

#include "mgcore/StringOutput.h"
#include "qxrt/DebugOutput.h"
#include "qxrt/Files.h"

class LStrOutput;

using StringOutputDPrintf = StringOutputStdErr;  // the output of the debug keys

// Switches for the whole process. They are read from the settings with these names when the engine starts.
struct DebugSwitches {
    int32_t debugging = 0;   // echoes every message to standard error
    int32_t debugkeys = 0;   // internal warnings count as warnings
    int32_t unattended = 0;  // no alerts, since nobody would see them; also set by the command line
};
extern DebugSwitches gDebugSwitches;
void ReadDebugSwitches();

// Further switches from the settings: log warnings, log prints, show warnings as alerts, show the same warning again.
// They are changed atomically.
enum class MessageSwitch { kLogsWarnings, kLogsPrints, kShowsWarnings, kShowsThemAgain };
int32_t* GetMessageSwitch(MessageSwitch which);

void DBDebugSink(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text, void* reserved);
bool DebugTracesAreRead();  // false: frequent messages needn't be made

// Report an error in the code, and end the process. DBMgErr returns when err is 0. rcs names a revision of the source.
// All texts may be null.
[[noreturn]] void DBAssert(const char* file, int32_t line, const char* condition, const char* rcs);
int32_t DBMgErr(const char* file, int32_t line, MgErr err, const char* text, const char* rcs);

LStrOutput*
GetDebugPrintMirror();  // gets all echoed and printed text, when it is on; null while the service doesn't run

MgErr CreateLogFileInWorkingFolder(const char* name, File* file);  // empties an existing file

class IServiceObject;
IServiceObject* GetDBGService();  // starts the settings, the log and the crash handler
IServiceObject* GetDebugStringsService();
