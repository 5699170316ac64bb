// The connector pane of a VI, whether or not it is in memory: what others have to know to call it.
#pragma once
#include "qxrt/Paths.h"
#include "tdcore/TDImpPtr.h"

class LoadInstrumentSource;

// The file may lie in an archive; nothing is loaded, but for some old VIs with tag refnums. Null when there is no such
// VI, or it has no connector pane. preferCPC2: as callers see it, where that differs.
TDImpPtr GetVIConPaneTDRFromFile(uint64_t context, Path path, bool preferCPC2 = false);
TDImpPtr ReadConPaneTypeFromSource(LoadInstrumentSource& source, uint64_t context, int32_t id = 0,
                                   bool preferCPC2 = false);
