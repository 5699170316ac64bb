// VIs get other names, and whoever refers to them follows. UI thread only.
#pragma once
#include "linker/LinkIdentity.h"
#include "mgcore/MgTypes.h"

class VirtualInstrument;

// 1 for one of another context, or whose name another VI has; 2 when memory runs out. Clones follow their master.
MgErr ChangeVIName(VirtualInstrument& vi, const LinkIdentity& identity);
// For a VI whose file is loaded anew: its callers leave it, for one that has the name by then. It steps aside and is
// held in memory, or comes back and may go.
MgErr ChangeVINameForRevert(VirtualInstrument& vi, const LinkIdentity& identity, bool isHeld);
// The VI stays in its library. A null path means none.
MgErr ChangeVINameFromString(VirtualInstrument& vi, const std::string& name, Path path);
// Null when memory runs out.
LinkIdentity MakeNewNameIdentity(const VirtualInstrument& vi, const std::string& name, Path path);

// Those that were made from templates become VIs of their own, without a file: "Name 1.vi". 1380, and nothing has
// changed: one of them is in use.
MgErr RenameTemplates(uint64_t context);
MgErr NameNewTemplateCopy(VirtualInstrument& vi);  // which has just been loaded from its template
