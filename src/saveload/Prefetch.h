// Reads the compiled code that is kept apart from VIs for a whole program in one go, before its VIs are loaded one by
// one: each then finds its code in memory. Only with the setting "RTEHasObjCacheAccess". No load fails because of it:
// code that has not been read ahead is looked for when it is needed. For the thread that loads.
#pragma once
#include "mgcore/MgTypes.h"

class LinkIdentity;
class LinkObj;
class LoadInstrumentSource;
class LoadState;
struct CompiledObject;

// Reads the code of a VI, and of everything that it uses. source: the VI's, if there is one already.
void PrefetchAllVIImagesForLoad(const LinkIdentity& vi, LoadInstrumentSource* source, LoadState& load);
void PrefetchLibraryImagesForLoad(const LinkIdentity& library, LoadState& load);
void PrefetchAllProjectLinkRefRefees(const LinkObj& project, LoadState& load);
void PrefetchGIRefsForLoad(const LinkObj& library, LoadState& load);  // for a library that makes controls

// Gives the VI's code to the caller; without bytes when it has none. False when the load hasn't looked for it, or the
// code was taken before.
bool TakePrefetchedVI(const LinkIdentity& vi, CompiledObject* out);
