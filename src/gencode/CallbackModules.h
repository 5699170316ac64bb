// The modules of routines that compiled code calls. Each module has its own source, with the table of its routines.
#pragma once
#include "execsys/CallbackModule.h"

namespace gencode {
// The order of these declarations has no effect; modules are registered in the order of the table
// in InitGencodeCallbacks. The caller gets a plain pointer to the interface and must not delete
// it.
ICallbackModule* GetLegacyGencodeCallbacks();
ICallbackModule* GetX86FPUCallbacks();
ICallbackModule* GetMathCallbacks();
ICallbackModule* GetFileIOCallbacks();
ICallbackModule* GetTCPUDPCallbacks();
// The memory, occurrence and path modules are defined together in one source, CoreCallbacks.cpp.
ICallbackModule* GetMemMgrCallbacks();
ICallbackModule* GetOccurrenceCallbacks();
ICallbackModule* GetPathCallbacks();
ICallbackModule* GetStringCallbacks();
ICallbackModule* GetCPUInfoCallbacks();
ICallbackModule* GetQueueNotifierCallbacks();
ICallbackModule* GetLLVMCallbacks();
// This one is defined outside the namespace by its qualified name, which compiles only because it
// is declared here first.
ICallbackModule* GetCollectionsCallbacks();
ICallbackModule* GetJSONCallbacks();
ICallbackModule* GetTLSCallbacks();
ICallbackModule* GetPatchCallbacks();
ICallbackModule* GetActiveXCallbacks();
ICallbackModule* GetBluetoothCallbacks();
ICallbackModule* GetGPIBCallbacks();
ICallbackModule* GetVISACallbacks();
ICallbackModule* GetHelpCallbacks();
ICallbackModule* GetIrDACallbacks();
ICallbackModule* GetIVICallbacks();
ICallbackModule* GetRunTimeMenuCallbacks();
ICallbackModule* GetSharedVariableCallbacks();
ICallbackModule* GetKVSCallbacks();
ICallbackModule* GetDotNetCallbacks();
}  // namespace gencode
