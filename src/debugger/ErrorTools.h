// The engine's own sink of messages: a log of the run, an echo for developers, alerts, and the end of the process after
// a fatal message. What external code may call stands in the public header.
#pragma once
#include <cstdio>

#include "mgcore/StringOutput.h"
#include "qxrt/DebugOutput.h"
#include "qxrt/Files.h"

class LStrOutput;

using StringOutputDPrintf = StringOutputStdErr;  // where the debug keys print

// Process-wide switches; read from the settings of these names when the engine starts.
struct DebugSwitches {
    int32_t debugging = 0;   // every message is echoed to standard error
    int32_t debugkeys = 0;   // internal warnings count as warnings
    int32_t unattended = 0;  // nobody sees an alert; the command line sets it, too
};
extern DebugSwitches gDebugSwitches;
void ReadDebugSwitches();

// What becomes of messages, from the settings as well: they are logged, warnings show as alerts, and again when they
// come again. Changed atomically.
enum class MessageSwitch { kLogsWarnings, kLogsPrints, kShowsWarnings, kShowsThemAgain };
int32_t* GetMessageSwitch(MessageSwitch which);

void DBDebugSink(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text, void* reserved);
bool DebugTracesAreRead();  // else what happens all the time needn't make texts for them

// Report a broken promise of the code, and end the process. DBMgErr returns when err is 0. rcs names a revision of the
// source and may be null, as texts may.
[[noreturn]] void DBAssert(const char* file, int32_t line, const char* condition, const char* rcs);
int32_t DBMgErr(const char* file, int32_t line, MgErr err, const char* text, const char* rcs);

LStrOutput*
GetDebugPrintMirror();  // gets what is echoed and printed, when it is on; null while the service doesn't run

MgErr CreateLogFileInWorkingFolder(const char* name, File* file);  // empties one that exists

class IServiceObject;
IServiceObject* GetDBGService();  // the settings, the log and the handler of crashes
IServiceObject* GetDebugStringsService();
