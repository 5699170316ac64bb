// The types that are used most, shared and interned, and functions that make others. name may be null or empty. The
// Make functions answer a new writable type, unless a line says interned.
#pragma once
#include "tdcore/TDImpPtr.h"

const TDImpPtr& GetVoidTDR();
const TDImpPtr& GetBooleanTDR();
const TDImpPtr& GetInt8TDR();
const TDImpPtr& GetInt16TDR();
const TDImpPtr& GetInt32TDR();
const TDImpPtr& GetInt64TDR();
const TDImpPtr& GetUInt8TDR();
const TDImpPtr& GetUInt16TDR();
const TDImpPtr& GetUInt32TDR();
const TDImpPtr& GetUInt64TDR();
const TDImpPtr& GetFloat32TDR();
const TDImpPtr& GetFloat64TDR();
const TDImpPtr& GetFloatExtTDR();
const TDImpPtr& GetComplex64TDR();
const TDImpPtr& GetComplex128TDR();
const TDImpPtr& GetComplexExtTDR();
const TDImpPtr& GetStringTDR();   // of variable length
const TDImpPtr& GetPathTDR();
const TDImpPtr& GetTagTDR();
const TDImpPtr& GetFixedPointTDR();  // in the default format of the application
const TDImpPtr& GetVariantTDR();
const TDImpPtr& GetTimestampTDR();
const TDImpPtr& GetEmptyClusterTDR();
const TDImpPtr& GetErrorIOTDR();  // the cluster "error IO": status, code, source

TDImpPtr MakeNumericTD(uint16_t typeCode, const char* name = nullptr);  // type codes 1 to 14
TDImpPtr MakeBooleanTD(const char* name = nullptr);
TDImpPtr MakeStringTD(const char* name = nullptr, int32_t strlen = -1);  // TDStringBaseImp.h describes strlen
TDWMultiContainer MakeClusterTD(
    const char* name = nullptr);  // TDContainer.h: (MakeClusterTD("point") << x << y).Canonical()
