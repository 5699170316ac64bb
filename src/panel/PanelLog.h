// What a panel showed, in a data log that its VI is bound to: a record for each time that somebody asked for one, which
// is mostly the end of a run.
//
//     { { u32 seconds since 1904, u16 milliseconds }, { the value of each control, in the order of the panel's list } }
#pragma once
#include <vector>

#include "qxrt/Execution.h"
#include "qxrt/Paths.h"

class VirtualInstrument;

MgErr GetLogPath(VirtualInstrument& vi, Path* path);  // not-a-path: it is bound to none
MgErr SetLogPath(VirtualInstrument& vi, Path path);
MgErr ChooseLogFile(VirtualInstrument& vi);  // asks the user, who may want none

// Adds a record. For the UI thread, which asks the user for a file when there is none: 43 when he doesn't want one. 71
// for a file that is no data log, 42 for a log of another panel, 1 for a panel without controls. keepOpen: more will
// follow.
MgErr LogFrontPanelData(VirtualInstrument& vi, bool keepOpen);
// The user is told of an error, and the VI keeps its file: the next run tries again.
void LogForUser(VirtualInstrument& vi);  // who asks for it
void LogAtCompletion(VirtualInstrument& vi);

// Reading it on the panel. The file stays open until CloseLog. A damaged log, or one of another panel: as above.
MgErr CountLogRecords(VirtualInstrument& vi, int32_t* count);
struct LogTime {
    uint32_t seconds;  // since 1904
    uint16_t milliseconds;
};
MgErr ShowLogRecord(VirtualInstrument& vi, int32_t number, LogTime* time);  // the controls have its values then
MgErr PurgeLog(VirtualInstrument& vi, const std::vector<uint8_t>& marks);   // removes the records that have one
void CloseLog(VirtualInstrument& vi);
// Before a run: what will log at its end, the VI and those that it calls, needs a file in a folder that is there. The
// user is asked for it, or told; 1 when there still is none.
MgErr CheckHierarchyLogPaths(VirtualInstrument& vi, bool mayAsk);
