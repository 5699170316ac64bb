// The types of what programs ask for: see RequestTypes.cpp.
#pragma once
#include "tdcore/TDImpPtr.h"

struct PropPath;

// Of a property or a parameter, also of VIs and of the application. Null when only who asks can tell.
TDImpPtr QXObjClassPropertyTD(int32_t classId, uint32_t id, const PropPath* path = nullptr);
TDImpPtr QXObjClassMethodParamTD(int32_t classId, uint32_t id, uint32_t parameter, bool* isOutput = nullptr);
