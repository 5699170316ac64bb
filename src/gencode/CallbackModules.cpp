/*
 * Registers the callback modules with the execution system at start. InitGencodeCallbacks walks a
 * table of getters, and each getter returns a pointer to its module, which goes straight to
 * RegisterGencodeCallbacks. A new module needs an entry in this table besides its declaration in
 * the header, or it is not registered here.
 */
#include "gencode/CallbackModules.h"

#include "execsys/Above.h"
#include "execsys/GencodeCallbacksRegistry.h"

MgErr InitGencodeCallbacks() {
    // The table holds functions and not modules, so a module is asked for only when the loop
    // reaches it.
    static constexpr gencode::ICallbackModule* (*kModules[])() = {
        gencode::GetLegacyGencodeCallbacks, gencode::GetPatchCallbacks,
        gencode::GetActiveXCallbacks,       gencode::GetBluetoothCallbacks,
        gencode::GetGPIBCallbacks,          gencode::GetMathCallbacks,
        gencode::GetPathCallbacks,          gencode::GetX86FPUCallbacks,
        gencode::GetVISACallbacks,          gencode::GetFileIOCallbacks,
        gencode::GetCPUInfoCallbacks,       gencode::GetHelpCallbacks,
        gencode::GetIrDACallbacks,          gencode::GetIVICallbacks,
        gencode::GetMemMgrCallbacks,        gencode::GetOccurrenceCallbacks,
        gencode::GetStringCallbacks,        gencode::GetQueueNotifierCallbacks,
        gencode::GetRunTimeMenuCallbacks,   gencode::GetSharedVariableCallbacks,
        gencode::GetTCPUDPCallbacks,        gencode::GetKVSCallbacks,
        gencode::GetLLVMCallbacks,          gencode::GetJSONCallbacks,
        gencode::GetCollectionsCallbacks,   gencode::GetTLSCallbacks,
        gencode::GetDotNetCallbacks,
    };
    // The first error ends the loop: the modules before it stay registered, and those after it are
    // not tried.
    for (const auto module : kModules)
        if (MgErr err = RegisterGencodeCallbacks(module())) return err;
    return kErrNone;
}
