// Compiled code that is kept apart from the VIs, in a database of the user; VIs that were installed have theirs in one
// of the installation. The engine only reads it, and only when the setting "RTEHasObjCacheAccess" is on. A damaged
// database is made anew: it is a cache. For the thread that loads.
//
//     viInfo: a row for each VI, with the date and size that its file had and the names of the symbols that its code
//             depends on
//     objCache: for a VI, a platform and values of the symbols: the bytes of a resource file, and their CRC-32
//     containerInfo: date and size of files that hold VIs
//     XMLCache: the texts of library files, as they were when their members were compiled
#pragma once
#include "mgcore/MgTypes.h"

class LinkIdentity;
class PathRef;

struct CompiledObject {
    UHandle bytes = nullptr;  // a resource file, or the text of a library; the caller's
    uint32_t modDate = 0;     // the date of the VI's or the library's file when it was compiled
    uint64_t fileSize = 0;
    uint32_t containerModDate = 0;  // the date of the archive around the file; 0 without one
    uint64_t containerSize = 0;
};
// Find the code of a VI, or the text of a library. kErrNoObjectCode: there is none; kErrNotFound: it is damaged.
// database: null for the user's, or the installation's.
MgErr OpenVIObjAsHandle(const LinkIdentity& vi, const PathRef* database, CompiledObject* out);
MgErr OpenXMLFileAsHandle(const LinkIdentity& library, const PathRef* database, CompiledObject* out);
// Whether the code fits the VI's file as it is now. Also gives the date of that file, or of the archive around it.
// *isLocked: whether the file is locked against changes.
bool GetAndCheckSrcModDate(const LinkIdentity& vi, const CompiledObject& code, uint32_t* date,
                           int32_t* isLocked = nullptr);
uint32_t PrefetchKeyFlags(uint64_t context);  // flags that tell which code for the platform fits the context's programs

// Put these around many questions to the databases of the user and of the installation. These stay locked until they
// close, unless the setting "sourceOnlyTransactionFrequency" is 1.
void BeginCacheTransaction();
void EndCacheTransaction();
void CloseDBAt(const PathRef& database);
void CloseVIObjCache();  // closes the databases; the next question opens them again
