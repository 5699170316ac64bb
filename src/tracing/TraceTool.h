// The event log of a real-time machine records when the clumps of programs start and stop; the functions that switch it
// on stand in the public header. It knows data spaces by numbers. Their descriptions are logged when a data space is
// disposed of, and when the log ends.
#pragma once

struct DSHeader;
struct QE;

class IServiceObject;
IServiceObject* GetDesktopTraceService();  // starts and ends the event log, and ends all tracers

void TraceToolClumpStart(QE* element);
void TraceToolClumpStop(QE* element);
void AddTracedSpace(DSHeader* program);     // gives it a number, unless it has one
void RemoveTracedSpace(DSHeader* program);  // call it before the program is disposed of
