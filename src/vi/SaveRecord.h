// The record that a VI's file begins with: what kind of VI it is, its flags, and its settings.
#pragma once
#include "mgcore/MD5.h"
#include "mgcore/QXGuid.h"
#include "vi/VI.h"

// Resources of these types have the same layout; the latter stands in files of compiled code.
constexpr uint32_t kSaveRecord = FourCC("QXSR"), kObjectSaveRecord = FourCC("LSRO");

struct VISaveRecord {
    uint32_t savedVersion, codeVersion;
    VIFlags flags;
    VIFlags2 flags2;
    uint32_t savedFlagsWord;
    uint16_t options;  // 0x2, 0x4 and 0x8
    uint16_t panelWords[3];
    uint32_t instrState, execState;
    uint16_t priority;
    uint16_t kind;
    int32_t execSystem;
    uint32_t loadTriple[3];
    // What the version did not save is as in a new VI.
    QXGuidType signatures[4] = {};
    int32_t menuSetting = -1;
    uint32_t inlineSetting = 1;
    int32_t savedWord = -1;
    MD5Bytes digest = MD5Of("", 0);
};

// Of a VI whose code has a file and a version of its own, codeVersion is that; else 0. Refuses a record that lacks what
// its version has.
MgErr ReadSaveRecord(const void* bytes, size_t size, uint32_t codeVersion, VISaveRecord* out);
void ApplySaveRecord(VirtualInstrument& vi, const VISaveRecord& record);
