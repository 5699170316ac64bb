// Loads libraries from their files, as soon as something that belongs to them is loaded. For the UI thread.
#pragma once
#include <string_view>

#include "linker/LoadState.h"

class QXContext;
class QXLibrary;

// Answers the library in memory, or loads it with those to which it belongs. Its members are loaded when somebody needs
// them. kErrNotFound when there is no such file, or it is another library; kErrPastEnd for a damaged one;
// kErrLibraryChanged when it was changed by hand although it has a password; kErrNewerFile and kErrLibraryTooOld: it
// was saved by a release that is too new or too old.
QXLibrary* LoadQXLibraryFile(MgErr* err, const LinkIdentity& identity, LoadState& load);
// For who knows only the file: to which other one it belongs is its own business.
QXLibrary* LoadQXLibraryFromPath(MgErr* err, Path path, uint64_t context, LoadState& load);
// What the file says, without loading anything: nobody finds this library, and it finds nobody. The caller removes it.
// bytes: of the file, if the caller has them.
QXLibrary* ReadQXLibraryFile(MgErr* err, const LinkIdentity& identity, LoadState& load, std::string_view bytes = {});
// The one that lies in the file of a VI, with its function blocks and their variables; the VI may be in memory or not.
// Null without an error when there is none.
QXLibrary* LoadHiddenLibrary(MgErr* err, const LinkIdentity& vi, LoadState& load);
// Its members come into memory that nobody has needed yet, and those of the libraries in it; once. The caller has a
// close operation: what nobody needs at its end goes again. The first error; the others are loaded all the same.
MgErr FinishPartialLoad(QXLibrary& library, LoadState& load);
extern bool gFinishesNoPartialLoads;  // anywhere: libraries count as finished with what they have
// The same for those of a context, until it is called as often with false; libraries in memory are still finished.
void SuppressLibFinishPartialLoadRefeeLoading(QXContext& context, bool on);
MgErr CheckLibraryFileVersion(uint32_t version);  // 1125 and 1452, as above
