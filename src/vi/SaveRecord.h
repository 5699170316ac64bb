// The record at the beginning of a VI's file: the kind of the VI, its flags, and its settings.
#pragma once
#include "vi/VI.h"
#include "vi/VISettings.h"

// Resources of these two types have the same layout; the second type is for files of compiled code.
constexpr uint32_t kSaveRecord = FourCC("QXSR"), kObjectSaveRecord = FourCC("LSRO");

class ResChain;

struct VISaveRecord : VISavedSettings {  // fields that the file's version lacks have the values of a new VI
    VIFlags flags;
    VIFlags2 flags2;
    uint32_t savedFlagsWord;
    uint16_t windowKind, windowFlags, hiddenButtons;
    uint32_t instrState, execState;
    uint16_t kind;
};

// Reads a record. codeVersion: the version of a separate file with the VI's code; otherwise 0. Refuses records that are
// shorter than their version requires.
MgErr ReadSaveRecord(const void* bytes, size_t size, uint32_t codeVersion, VISaveRecord* out);
// Gives the VI the settings in a record, and keeps a copy of it. The caller keeps the handle.
MgErr ApplySaveRecord(VirtualInstrument& vi, UHandle saved, uint32_t codeVersion);

// Finds the version that saved a VI. Older files don't have it in the save record.
enum SavedVersionPlace : int32_t { kInSaveRecord = 0, kNoSavedVersion = 8, kInOldRecord = 10 };
SavedVersionPlace GetSavedVersion(int32_t resourceId, ResChain& file, uint32_t* version);

// Makes a VI of the kind that a file says. requested is the kind that the caller can use, or kAnyVI: a dialog can be
// made from a standard VI, and the other way round. Null, and always an error, when it fails.
constexpr uint16_t kAnyVI = 0xFFFF;
VirtualInstrument* CreateVIOfKind(uint16_t kind, const LinkIdentity& identity, uint16_t requested, MgErr* err);
