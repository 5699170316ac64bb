// Gives VIs other names. References to them follow. UI thread only.
#pragma once
#include "linker/LinkIdentity.h"
#include "mgcore/MgTypes.h"

class VirtualInstrument;

// Error kErrBadArg when the identity has another context, or another VI has the name; kErrNoMemory when memory runs
// out. Clones are renamed with their master.
MgErr ChangeVIName(VirtualInstrument& vi, const LinkIdentity& identity);
// Renames a VI whose file is loaded anew. Its callers don't follow, but refer to the VI that has the name by then.
// isHeld: the old VI steps aside and is held in memory; else it gets its name back, and may be closed.
MgErr ChangeVINameForRevert(VirtualInstrument& vi, const LinkIdentity& identity, bool isHeld);
// Changes the name within the VI's library. A null path means none.
MgErr ChangeVINameFromString(VirtualInstrument& vi, const std::string& name, Path path);
// The identity that the VI would have; null when memory runs out.
LinkIdentity MakeNewNameIdentity(const VirtualInstrument& vi, const std::string& name, Path path);

// Makes VIs of their own of all copies of templates in the context. They have no file, and names such as "Name 1.vi".
// Error kErrTemplateInUse, and nothing has changed, when one of them is in use.
MgErr RenameTemplates(uint64_t context);
MgErr NameNewTemplateCopy(VirtualInstrument& vi);  // for a VI that has just been loaded from its template
