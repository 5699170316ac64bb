// The connector pane of a VI, which callers have to know, whether or not the VI is in memory.
#pragma once
#include "qxrt/Paths.h"
#include "tdcore/TDImpPtr.h"

class LoadInstrumentSource;

// The file may lie in an archive. The VI isn't loaded, except for some old VIs with tag refnums. Null when there is no
// such VI, or it has no connector pane. preferCPC2: gives the pane that callers see, where that is another one.
TDImpPtr GetVIConPaneTDRFromFile(uint64_t context, Path path, bool preferCPC2 = false);
TDImpPtr ReadConPaneTypeFromSource(LoadInstrumentSource& source, uint64_t context, int32_t id = 0,
                                   bool preferCPC2 = false);
