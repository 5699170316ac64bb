// The types that hosts use. In the present table of functions a type is a handle: the address of a shared descriptor.
// In the old table it is an old type record. Both stay valid until the engine ends.
#pragma once
#include "tdcore/TDImpPtr.h"

constexpr uint32_t kHostRecordVersion = 0x22308000;
enum class HostTypeForm { kHandle, kRecord };

TDImpPtr TypeOfHost(HostTypeForm form, const void* type);  // null for null, and for a damaged record
const void* TypeForHost(HostTypeForm form, const TDImpPtr& type);
const void* NewTypeHandle(const TDImpPtr& type);  // the host must release it
MgErr ReleaseTypeHandle(const void* type);        // kErrBadArg for a handle that no host has asked for
void ForgetHostTypes();
