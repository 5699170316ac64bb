// Logs the values of a panel in a data log that its VI is bound to. Each request adds a record; mostly that is at the
// end of a run.
//
//     { { u32 seconds since 1904, u16 milliseconds }, { the value of each control, in the order of the panel's list } }
#pragma once
#include <vector>

#include "qxrt/Execution.h"
#include "qxrt/Paths.h"

class VirtualInstrument;

MgErr GetLogPath(VirtualInstrument& vi, Path* path);  // not-a-path: the VI has no log
MgErr SetLogPath(VirtualInstrument& vi, Path path);
MgErr ChooseLogFile(VirtualInstrument& vi);  // asks the user for a file; he may cancel

// Adds a record. Runs on the UI thread, and asks the user for a file when there is none: kErrCancelled when he cancels.
// kErrNotADatalog: the file is no data log, or that of another panel; kErrBadArg: the panel has no controls. keepOpen:
// more records will follow.
MgErr LogFrontPanelData(VirtualInstrument& vi, bool keepOpen);
// The user has asked for a record, and is told about errors. After an error the VI keeps its file: the next run tries
// again. In place of a wrong file he may choose another.
void LogForUser(VirtualInstrument& vi);
void LogAtCompletion(VirtualInstrument& vi);

// Show the log's records on the panel. The file stays open until CloseLog. The errors for damaged and other logs are
// the same as above.
MgErr CountLogRecords(VirtualInstrument& vi, int32_t* count);
struct LogTime {
    uint32_t seconds;  // since 1904
    uint16_t milliseconds;
};
MgErr ShowLogRecord(VirtualInstrument& vi, int32_t number, LogTime* time);  // sets the controls to its values
MgErr PurgeLog(VirtualInstrument& vi, const std::vector<uint8_t>& marks);   // removes the records whose mark isn't 0
void CloseLog(VirtualInstrument& vi);
// Checks before a run that all VIs which log at its end, the VI and those that it calls, have a log file in an existing
// folder. If not, the user is asked for one, or told; kErrBadArg when there still is none.
MgErr CheckHierarchyLogPaths(VirtualInstrument& vi, bool mayAsk);
