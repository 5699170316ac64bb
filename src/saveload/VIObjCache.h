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
    uint32_t modDate = 0;     // of the VI's or the library's file, when it was compiled
    uint64_t fileSize = 0;
    uint32_t containerModDate = 0;  // of the archive around it; 0 without one
    uint64_t containerSize = 0;
};
// 1580: there is none; 7: it is damaged. database: null for that of the user, or of the installation.
MgErr OpenVIObjAsHandle(const LinkIdentity& vi, const PathRef* database, CompiledObject* out);
MgErr OpenXMLFileAsHandle(const LinkIdentity& library, const PathRef* database, CompiledObject* out);
// Whether the code is that of the VI as its file is now, and the date of that; or of the archive around it. isLocked:
// whether its owner may not write to it.
bool GetAndCheckSrcModDate(const LinkIdentity& vi, const CompiledObject& code, uint32_t* date,
                           int32_t* isLocked = nullptr);
uint32_t PrefetchKeyFlags(uint64_t context);  // which code fits programs there, of that for their platform

// Around many questions to the databases of the user and of the installation. Unless the setting
// "sourceOnlyTransactionFrequency" is 1, they stay locked until they close.
void BeginCacheTransaction();
void EndCacheTransaction();
void CloseDBAt(const PathRef& database);
void CloseVIObjCache();  // the databases; they open again when somebody asks
