// The versions for which files can be saved, the newest first, and the options of a save.
#pragma once
#include <cstdint>

#include "mgcore/MgTypes.h"

class VirtualInstrument;

constexpr uint32_t kSaveVersions[] = {0x22308000, 0x21008000, 0x20008000, 0x19008000, 0x18008000, 0x17008000,
                                      0x16008000, 0x15008000, 0x14008000, 0x13008000, 0x12008004, 0x11008008,
                                      0x10008000, 0x09008000, 0x08608001, 0x08508002, 0x08208002, 0x08008005};
MgErr VersionToIndex(uint32_t version, uint32_t* index);  // kErrBadArg for a version that isn't in the list

constexpr uint64_t kSaveKeepsUndo = 0x40, kSaveUnattended = 0x1000;  // flags of a save
struct SaveOptions {
    uint64_t flags = 0;
    uint32_t versionIndex = 0;
    uint32_t version = 0;
};
SaveOptions MakeSaveOptions(uint64_t flags, uint32_t versionIndex, uint32_t version, const VirtualInstrument& vi);
MgErr MakeSaveOptionsForVersion(SaveOptions* options, uint64_t flags, uint32_t version, const VirtualInstrument& vi);
SaveOptions MakeSaveOptionsForCurrentVersion(uint64_t flags, const VirtualInstrument& vi);
void PrepareVIForSave(VirtualInstrument& vi, uint64_t flags);  // the VI's changes can't be undone after this
