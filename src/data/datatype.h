// Services on types for all code that handles typed data.
#pragma once
#include "tdcore/TDImpPtr.h"

class ExecutionTarget;

// Types that are equivalent to others.
TDImpPtr GetMeasureDataEquivTDR(const TDImpPtr& type);  // for dynamic data the array of signals; any other type itself
// The cluster with the layout of measurement data or of a class's instances. A cluster is returned itself. Null for
// other types.
TDImpPtr GetClusterForClustUDClassOrMeasData(const TDImpPtr& type);
TDImpPtr GetArrayEltTDROrVoid(const TDImpPtr& type);
bool IsClusterOfAnalogWaveforms(const TDImpPtr& type);

// Changed copies of types. True when there was something to change: then *result gets the new type, interned. result
// may be null.
bool GetUnboundedTDR(const TDImpPtr& type, TDImpPtr* result);  // removes the size limits of strings and arrays
// Removes type definitions. *result is always set. removeNames: also removes labels. voidObjectRefnums: refnums of
// panel and VI objects lose the type of their object.
bool DisconnectTypeFromTypeDefs(const TDImpPtr& type, TDImpPtr* result, bool removeNames, bool voidObjectRefnums);
// As above, but changes the type itself. The type and everything within it must be writable.
bool DisconnectFromTypeDefs(const TDImpPtr& type, bool removeNames, bool voidObjectRefnums);
// Removes what doesn't matter for comparing types: times of type definitions, blanks before labels, marks of terminals.
// The type and everything within it must be writable.
void ClearTypeDecorations(const TDImpPtr& type);

// The number of bits in a value that is saved bit by bit. 0 for types of variable size, and for those that can't be
// saved so.
uint64_t BitAccurateDataSize(const TDImpPtr& type);
// Does nothing for types other than numbers.
void CopyNumericData(const TDImpPtr& type, const void* source, void* destination);

// Execution targets. Null: this machine.
// Limits the type to the target's precision.
uint16_t LimitFloatTypeToTarget(uint16_t typeCode, const ExecutionTarget* target);
bool DataPreallocationEnabled(uint64_t context);  // true if it is on for the VIs of the application context
// viFlags: a VI's VIFlags, as a number.
constexpr bool IsTemplateVI(uint32_t viFlags) {
    return viFlags >> 26 & 1;
}
