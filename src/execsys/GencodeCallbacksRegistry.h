// The routine modules by their ids. They are entered while the engine starts; after that any thread may resolve.
#pragma once
#include "execsys/CallbackModule.h"
#include "mgcore/MgTypes.h"

MgErr InitGencodeCallbacks();                                      // enters all modules
MgErr RegisterGencodeCallbacks(gencode::ICallbackModule* module);  // borrowed; takes the place of one with its id
// 0, or 1 when there is no such routine; *out is CallToNonexistentRoutine then.
int32_t ResolveGencodeCallback(const uint32_t* reference, gencode::Routine* out);

namespace gencode {
ICallbackModule* GetLegacyGencodeCallbacks();
ICallbackModule* GetX86FPUCallbacks();
ICallbackModule* GetMathCallbacks();
ICallbackModule* GetFileIOCallbacks();
ICallbackModule* GetTCPUDPCallbacks();
ICallbackModule* GetMemMgrCallbacks();
ICallbackModule* GetOccurrenceCallbacks();
ICallbackModule* GetPathCallbacks();
ICallbackModule* GetStringCallbacks();
ICallbackModule* GetCPUInfoCallbacks();
ICallbackModule* GetQueueNotifierCallbacks();
ICallbackModule* GetLLVMCallbacks();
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
