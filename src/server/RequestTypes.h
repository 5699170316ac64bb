// The types of properties and of methods' parameters: see RequestTypes.cpp.
#pragma once
#include "tdcore/TDImpPtr.h"

struct PropPath;

// These also know VIs and the application. Null when only the caller can tell the type.
// isRequired: null also when the caller may have another type.
TDImpPtr QXObjClassPropertyTD(int32_t classId, uint32_t id, const PropPath* path = nullptr, bool isRequired = false);
TDImpPtr QXObjClassMethodParamTD(int32_t classId, uint32_t id, uint32_t parameter, bool* isOutput = nullptr,
                                 bool isRequired = false);
