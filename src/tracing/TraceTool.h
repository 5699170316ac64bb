// The event log of a real-time machine tells when the clumps of programs start and stop; the functions that switch it
// on stand in the public header. It knows data spaces by numbers, and gets what they stand for when one goes and when
// the log ends.
#pragma once

struct DSHeader;
struct QE;

class IServiceObject;
IServiceObject* GetDesktopTraceService();  // the event log, and the end of all tracers

void TraceToolClumpStart(QE* element);
void TraceToolClumpStop(QE* element);
void AddTracedSpace(DSHeader* program);     // gives it a number, unless it has one
void RemoveTracedSpace(DSHeader* program);  // it goes
