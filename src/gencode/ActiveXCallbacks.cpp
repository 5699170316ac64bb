// Automation of other programs, module 32.
#include "gencode/GencodeCallbacksRegistry.h"
#include "qxrt/Automation.h"

MgErr PushDualArgFunc() { return kErrNotSupported; }
MgErr PopDualArgFunc() { return kErrNotSupported; }
MgErr FreeAllocDualArgFunc() { return kErrNotSupported; }
MgErr ClearVariantCookie() { return kErrNotSupported; }
MgErr ClearVariantBlock() { return kErrNotSupported; }
MgErr OleGetDispatchPtrFromAutoRefNum() { return kErrNotSupported; }
MgErr OleGetAutoRefNumFromDispatchPtr() { return kErrNotSupported; }
MgErr OleQueryInterface() { return kErrNotSupported; }
MgErr PropAutoPushArgFunc() { return kErrNotSupported; }
MgErr InvokePushArgFunc() { return kErrNotSupported; }
MgErr InvokeFreeAllocArgFunc() { return kErrNotSupported; }
MgErr InvokePopArgFunc() { return kErrNotSupported; }
MgErr OleFreeInterfacePtr() { return kErrNotSupported; }
MgErr OleGetInterfacePtrFromTypeDescriptor() { return kErrNotSupported; }

int32_t IsQxVariantOfOleVariantType() { return 0; }
int32_t DoesQxVariantContainOleVariantType() { return 0; }
int32_t TryCatchCOMWrapperFunction() { return 0; }
int32_t OleCheckHresultStatus() { return 0; }

namespace gencode {

static const Routine kRoutines[] = {
    /*  0 */ MISSING(AutoOpen), MISSING(AutoClose), ROUTINE(ClearVariantCookie), ROUTINE(IsQxVariantOfOleVariantType),
    /*  4 */ ROUTINE(DoesQxVariantContainOleVariantType), ROUTINE(OleGetDispatchPtrFromAutoRefNum),
    /*  6 */ ROUTINE(OleGetAutoRefNumFromDispatchPtr), ROUTINE(OleQueryInterface), MISSING(DBConvertVarToData),
    /*  9 */ MISSING(ConvertToOLEVariant), MISSING(ConvertToQXDataDSTM), MISSING(SetOLEVariantErrorIOClust),
    /* 12 */ MISSING(OleVariantCreateForAutoCall), ROUTINE(FreeAllocDualArgFunc), ROUTINE(PopDualArgFunc),
    /* 15 */ ROUTINE(PropAutoPushArgFunc), MISSING(AutoPropGet), MISSING(AutoPropSet), ROUTINE(ClearVariantBlock),
    /* 19 */ ROUTINE(PushDualArgFunc), ROUTINE(InvokePushArgFunc), ROUTINE(InvokeFreeAllocArgFunc),
    /* 22 */ ROUTINE(InvokePopArgFunc), ROUTINE(TryCatchCOMWrapperFunction), ROUTINE(OleCheckHresultStatus),
    /* 25 */ ROUTINE(OleFreeInterfacePtr), ROUTINE(OleGetInterfacePtrFromTypeDescriptor), MISSING(AutoInvoke),
    /* 28 */ CallToNonexistentRoutine,  // closes refnums of automation
};

namespace {
struct ActiveXGencodeCallbacks final : CallbackModule_T<ActiveXGencodeCallbacks, 32, 29> {
    static constexpr const char* kName = "ActiveXGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetActiveXCallbacks() {
    static ActiveXGencodeCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
