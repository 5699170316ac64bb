// The record that a VI's file begins with: what kind of VI it is, its flags, and its settings.
#pragma once
#include "vi/VI.h"
#include "vi/VISettings.h"

// Resources of these types have the same layout; the latter stands in files of compiled code.
constexpr uint32_t kSaveRecord = FourCC("QXSR"), kObjectSaveRecord = FourCC("LSRO");

class ResChain;

struct VISaveRecord : VISavedSettings {  // what the version did not save is as in a new VI
    VIFlags flags;
    VIFlags2 flags2;
    uint32_t savedFlagsWord;
    uint16_t windowKind, windowFlags, hiddenButtons;
    uint32_t instrState, execState;
    uint16_t kind;
};

// Of a VI whose code has a file and a version of its own, codeVersion is that; else 0. Refuses a record that lacks what
// its version has.
MgErr ReadSaveRecord(const void* bytes, size_t size, uint32_t codeVersion, VISaveRecord* out);
// Makes the VI like the record, of which it keeps a copy. The handle stays the caller's.
MgErr ApplySaveRecord(VirtualInstrument& vi, UHandle saved, uint32_t codeVersion);

// The version that saved a VI, which older files keep elsewhere.
enum SavedVersionPlace : int32_t { kInSaveRecord = 0, kNoSavedVersion = 8, kInOldRecord = 10 };
SavedVersionPlace GetSavedVersion(int32_t resourceId, ResChain& file, uint32_t* version);

// For a kind that a file says. requested is the kind that the caller can use, or kAnyVI: a dialog and a standard VI can
// be made of each other. Null, and always an error, when it fails.
constexpr uint16_t kAnyVI = 0xFFFF;
VirtualInstrument* CreateVIOfKind(uint16_t kind, const LinkIdentity& identity, uint16_t requested, MgErr* err);
