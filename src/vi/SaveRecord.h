// The record that a VI's file begins with: what kind of VI it is, its flags, and its settings.
#pragma once
#include "vi/VI.h"
#include "vi/VISettings.h"

// Resources of these types have the same layout; the latter stands in files of compiled code.
constexpr uint32_t kSaveRecord = FourCC("QXSR"), kObjectSaveRecord = FourCC("LSRO");

struct VISaveRecord : VISavedSettings {  // what the version did not save is as in a new VI
    VIFlags flags;
    VIFlags2 flags2;
    uint32_t savedFlagsWord;
    uint16_t panelWords[3];
    uint32_t instrState, execState;
    uint16_t kind;
};

// Of a VI whose code has a file and a version of its own, codeVersion is that; else 0. Refuses a record that lacks what
// its version has.
MgErr ReadSaveRecord(const void* bytes, size_t size, uint32_t codeVersion, VISaveRecord* out);
void ApplySaveRecord(VirtualInstrument& vi, const VISaveRecord& record);
