// The questions of the loader to the layers above it.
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
// Loads the list of controls that are bound to data on the network, if the VI's file has any.
MgErr LoadBindings(VirtualInstrument& vi, RFReader& file, int32_t id);
void ShowPanelOfLoaded(VirtualInstrument& vi);
// Opens the data log that the VI's file names for its runs; the path may be relative to that file.
void BindToSavedLog(VirtualInstrument& vi, const PathRef& log);

// Whether VIs that are saved without their code find it among the compiled files that are kept. These are only used
// when the setting sourceOnlyEnabled is on.
bool KeepsCodeApart();
bool RTEHasObjCacheAccess();
// Opens the compiled file that fits the VI, for the caller, and gives the date of the VI's own file. *file is 0,
// without an error, when there is none.
MgErr OpenCompiledFile(const LinkIdentity& identity, uint32_t* file, uint32_t* sourceDate);

// Loads the classes whose values the VI has: they are needed to make those values. links: the VI's link information.
MgErr LoadClassesOf(const LinkIdentity& vi, QXDataReader& links, LoadState& load);
// Completes the classes whose members a load has brought, when the load ends.
void FinishClassLoads(LoadState* load);

bool TDContainsTagRefnum(const TDImpPtr& type);

void PurgeUndo(VirtualInstrument* vi);
