// What the loader asks of the floors above.
#pragma once
#include "mgcore/MgTypes.h"

class LinkIdentity;
class LoadState;
class PathRef;
class QXDataReader;
class RFReader;
class TDImpPtr;
class VirtualInstrument;

// Loads the front panel out of the VI's file; id is that of its save record.
MgErr LoadPanelHeap(VirtualInstrument& vi, RFReader& file, int32_t id);
void ShowPanelOfLoaded(VirtualInstrument& vi);
// The data log that the VI's file names for its runs; it may be relative to that.
void BindToSavedLog(VirtualInstrument& vi, const PathRef& log);
void KeepMenuFile(VirtualInstrument& vi);  // that its file names, before the VI leaves that

// VIs that are saved without their code find it among the compiled files that are kept. Nobody looks there unless the
// setting sourceOnlyEnabled is on.
bool KeepsCodeApart();
bool RTEHasObjCacheAccess();
// The file of code that fits the VI, which the caller takes, and the date of the VI's own file. file 0 and no error:
// there is none.
MgErr OpenCompiledFile(const LinkIdentity& identity, uint32_t* file, uint32_t* sourceDate);

// The classes whose values a VI has must be there before those are made. links: its link information.
MgErr LoadClassesOf(const LinkIdentity& vi, QXDataReader& links, LoadState& load);
// Classes whose members a load has brought are completed when it ends.
void FinishClassLoads(LoadState* load);

bool TDContainsTagRefnum(const TDImpPtr& type);

void PurgeUndo(VirtualInstrument* vi);
