// What other code asks of VI archives. The archive code fills the table when it starts; until then there is none.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Paths.h"

struct ArchiveCalls {
    MgErr (*OpenArchive)(Path archive, uint32_t* refNum, uint32_t mode);  // 1 to read; a resource file's number
    MgErr (*CloseArchive)(uint32_t refNum, int32_t force);
    // Texts are short strings of up to 255 bytes, empty when there is nothing to say.
    MgErr (*RemoveVI)(Path vi, PStr errorText);
    MgErr (*ArchiveCopyOrMoveVI)(Path source, Path destination, int32_t move, PStr errorText);
    MgErr (*ArchiveGetSetInfo)(Path vi, void* info, int32_t set);
    // Archives stay open within a group of operations.
    void (*ArchiveCachingEnter)();
    void (*ArchiveCachingLeave)();
    bool (*ArchiveCachingActive)();
    void (*ArchiveCachingDrop)(Path path);
    // Of an entry of the directory; dates that it doesn't have are the archive's.
    uint32_t (*ArchiveEntryStamp1)(const uint8_t* entry, uint32_t refNum);
    uint32_t (*ArchiveEntryStamp2)(const uint8_t* entry, uint32_t refNum);
    uint32_t (*ArchiveEntryType)(const uint8_t* entry);
};
extern const ArchiveCalls* gArchiveCalls;  // null while there are no archives
