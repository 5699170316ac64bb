// Types as hosts hold them. In the present table of functions a type is a handle, the address of a descriptor that all
// share; in the old one it is the record that old versions have for it. Both stay where they are until the engine ends.
#pragma once
#include "tdcore/TDImpPtr.h"

constexpr uint32_t kHostRecordVersion = 0x22308000;
enum class HostTypeForm { kHandle, kRecord };

TDImpPtr TypeOfHost(HostTypeForm form, const void* type);  // null for null, and for a damaged record
const void* TypeForHost(HostTypeForm form, const TDImpPtr& type);
const void* NewTypeHandle(const TDImpPtr& type);  // which the host releases
MgErr ReleaseTypeHandle(const void* type);        // 1: it is none that a host has asked for
void ForgetHostTypes();
