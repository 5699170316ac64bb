// Compiled code that is kept apart from its VIs is read for a whole program in one go, before the VIs are loaded one by
// one: each finds its own in memory then. Only with the setting "RTEHasObjCacheAccess". No load fails because of it:
// what has not been read ahead is looked for when it is needed. For the thread that loads.
#pragma once
#include "mgcore/MgTypes.h"

class LinkIdentity;
class LinkObj;
class LoadInstrumentSource;
class LoadState;
struct CompiledObject;

// What the VI uses, and that in turn. The source is the VI's, if there is one already.
void PrefetchAllVIImagesForLoad(const LinkIdentity& vi, LoadInstrumentSource* source, LoadState& load);
void PrefetchLibraryImagesForLoad(const LinkIdentity& library, LoadState& load);
void PrefetchAllProjectLinkRefRefees(const LinkObj& project, LoadState& load);
void PrefetchGIRefsForLoad(const LinkObj& library, LoadState& load);  // of one that makes controls

// The code of the VI, which is the caller's now; without bytes where there is none. False when the load hasn't looked
// for it, or somebody has taken it.
bool TakePrefetchedVI(const LinkIdentity& vi, CompiledObject* out);
