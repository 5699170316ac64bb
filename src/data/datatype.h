// Services on types for all who handle typed data.
#pragma once
#include "tdcore/TDImpPtr.h"

class ExecutionTarget;

// Types that stand for others.
TDImpPtr GetMeasureDataEquivTDR(const TDImpPtr& type);  // of dynamic data its array of signals; any other type itself
// The cluster that gives the layout of measurement data or a class's instances, or a cluster itself. Null when there is
// none.
TDImpPtr GetClusterForClustUDClassOrMeasData(const TDImpPtr& type);
TDImpPtr GetArrayEltTDROrVoid(const TDImpPtr& type);
bool IsClusterOfAnalogWaveforms(const TDImpPtr& type);

// Changed types. True when there was something to change; then *result, which may be null, gets the new type, interned.
bool GetUnboundedTDR(const TDImpPtr& type, TDImpPtr* result);  // strings and arrays of fixed or bounded size take any
// Without type definitions; *result is always set. Labels go when removeNames says so. With voidObjectRefnums refnums
// of panel and VI objects lose the type of their object.
bool DisconnectTypeFromTypeDefs(const TDImpPtr& type, TDImpPtr* result, bool removeNames, bool voidObjectRefnums);
// The same in place, in a tree that is writable all the way down.
bool DisconnectFromTypeDefs(const TDImpPtr& type, bool removeNames, bool voidObjectRefnums);
// What does not count when types are compared: times of type definitions, blanks before labels, marks of terminals. In
// place, in a tree that is writable all the way down.
void ClearTypeDecorations(const TDImpPtr& type);

// Sizes. Bits: of a value that is flattened bit by bit; 0 for types of variable size and those without such a form.
uint64_t BitAccurateDataSize(const TDImpPtr& type);
void CopyNumericData(const TDImpPtr& type, const void* source, void* destination);  // nothing for what is no number

// Targets; null is this machine.
uint16_t LimitFloatTypeToTarget(uint16_t typeCode, const ExecutionTarget* target);  // to the precision that it has
bool DataPreallocationEnabled(uint64_t context);  // for the VIs of an application context
// A flag of VIs that the application server shows as one of their properties.
constexpr bool VIFlagBit26(uint32_t viFlags) { return viFlags >> 26 & 1; }
