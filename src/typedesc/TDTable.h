// The fixed types of the engine, by their index. They lie in a file, "tdtable.tdr" in the resource folder, which the
// build makes of resource/tdtable.txt; each is read when it is first asked for.
//
// The file, all big-endian: "TDRG" | u32 version of the table | u32 version of the types' records | i32 number of
// offsets | the offsets, each greater than the one before | the records. An entry reaches from its offset to the next.
#pragma once
#include "tdcore/TDImpPtr.h"

constexpr uint32_t kTDTableVersion = 0x22318004;

MgErr InitTDRTableLoader();
void UninitTDRTableLoader();  // call it when types are no longer needed

// The type at an index, interned. Null when there is none, which is reported. Valid until the table is closed.
const TDImpPtr& LazyInitTDRTableEntry(int32_t index);
