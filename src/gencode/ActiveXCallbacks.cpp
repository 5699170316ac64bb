// Automation of other programs, module 32.
#include <cstring>

#include "PythonSupport/PythonSessions.h"
#include "gencode/CallbackModules.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Automation.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

// Opens nothing: the result depends on the type alone. A type that is no refnum gives kErrBadArg,
// an automation refnum gives kErrNoAutomation, and another kind of refnum gives kErrNone. The
// unnamed parameters are not read, but they keep the argument list that callers use.
MgErr AutoOpen(const DSTM* types, uint32_t type, void*, uint32_t, uint32_t) {
    const TDImpPtr& refnum = types->Get(type).type;
    if (!refnum.IsRefnum()) return kErrBadArg;
    return refnum.IsAutoRefnum() ? kErrNoAutomation : MgErr{kErrNone};
}

// The value is read according to its type: a refnum is a 4-byte cookie in place, an array is a
// handle to a block of such cookies. The caller must pass a type that matches the data, since
// nothing here can detect a mismatch.
static MgErr CloseRefnums(const TDImpPtr& type, const void* value) {
    const auto close = [](const TDImpPtr& kind, const void* refnum) -> MgErr {
        uint32_t cookie;
        // Copying the bytes avoids any demand on the alignment of the untyped pointer.
        std::memcpy(&cookie, refnum, sizeof cookie);
        // Python cookies go on even when they are zero, so the zero test below concerns automation
        // refnums alone.
        if (kind.IsPythonObjectRefnum()) return ReleasePythonObject(cookie);
        // An automation refnum gives an error either way: zero means that it was not open, another
        // value that there is no automation to close it with.
        return cookie ? kErrNoAutomation : kErrRefnumNotOpen;
    };
    const auto canClose = [](const TDImpPtr& kind) { return kind.IsAutoRefnum() || kind.IsPythonObjectRefnum(); };
    if (canClose(type)) return close(type, value);
    // IsArray comes first because the dimensions and the element type are asked of arrays only.
    // Having nothing to close counts as success, so a number gives kErrNone, while a refnum of a
    // kind not handled here gives kErrNotServed.
    if (!type.IsArray() || type.NumDims() != 1 || !canClose(GetEltTDRFromContainer(type)))
        return type.IsRefnum() ? kErrNotServed : MgErr{kErrNone};
    const auto array = *static_cast<const UHandle*>(value);
    // A null handle is an empty array. Otherwise the block starts with its one dimension size,
    // which is why other numbers of dimensions are turned away above.
    const int32_t count = array ? *reinterpret_cast<const int32_t*>(*array) : 0;
    MgErr first = kErrNone;
    for (int32_t i = 0; i < count; i++) {
        // Elements are 4 bytes apart, so element 2 is at byte 8. The loop goes on after a failure,
        // so that one bad refnum does not keep the later ones open.
        const MgErr err = close(GetEltTDRFromContainer(type), ArrayElts(type, array) + i * sizeof(uint32_t));
        // Keeps the earliest error: automation cookies 0 and 7 give kErrRefnumNotOpen and then
        // kErrNoAutomation, and the first of these is returned.
        if (!first) first = err;
    }
    return first;
}

// The pointer is to the refnum's storage, not the cookie itself. A null pointer is a caller's
// error and is logged, while a cookie of zero is judged by CloseRefnums.
MgErr AutoClose(const DSTM* types, uint32_t type, const void* refnum) {
    if (refnum) return CloseRefnums(types->Get(type).type, refnum);
    DbgMsg(kDAbort) << "Null TDP in AutoClose";
    return kErrBadArg;
}

// Reads no argument and changes no data, so the error code is the whole result. The property
// routines below do the same.
MgErr AutoInvoke() {
    return kErrNoAutomation;
}
MgErr AutoPropGet() {
    return kErrNoAutomation;
}
MgErr AutoPropSet() {
    return kErrNoAutomation;
}
MgErr ConvertToOLEVariant() {
    return kErrBadArg;
}
MgErr OleVariantCreateForAutoCall() {
    return kErrBadArg;
}
MgErr ConvertToQXDataDSTM() {
    return kErrNotSupported;
}
MgErr ConvertToQXData() {
    return kErrNotSupported;
}
MgErr DBConvertVarToData() {
    return kErrNotSupported;
}

// Passes kSourceIsCStr in place of the caller's fourth argument, so the source must be a C string
// whatever that argument says. The unnamed parameter has to stay, or the ones after it would move.
MgErr SetOLEVariantErrorIOClust(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t, const void* source,
                                DSHeader* dataSpace, uint32_t trace) {
    return SetErrorIOClust(cluster, status, code, kSourceIsCStr, source, dataSpace, trace);
}

MgErr PushDualArgFunc() {
    return kErrNotSupported;
}
MgErr PopDualArgFunc() {
    return kErrNotSupported;
}
MgErr FreeAllocDualArgFunc() {
    return kErrNotSupported;
}
MgErr ClearVariantCookie() {
    return kErrNotSupported;
}
MgErr ClearVariantBlock() {
    return kErrNotSupported;
}
MgErr OleGetDispatchPtrFromAutoRefNum() {
    return kErrNotSupported;
}
MgErr OleGetAutoRefNumFromDispatchPtr() {
    return kErrNotSupported;
}
MgErr OleQueryInterface() {
    return kErrNotSupported;
}
MgErr PropAutoPushArgFunc() {
    return kErrNotSupported;
}
MgErr InvokePushArgFunc() {
    return kErrNotSupported;
}
MgErr InvokeFreeAllocArgFunc() {
    return kErrNotSupported;
}
MgErr InvokePopArgFunc() {
    return kErrNotSupported;
}
MgErr OleFreeInterfacePtr() {
    return kErrNotSupported;
}
MgErr OleGetInterfacePtrFromTypeDescriptor() {
    return kErrNotSupported;
}

// The result is a plain int32_t and not an MgErr, here and in the next three routines. Zero is
// returned without a look at any data.
int32_t IsQxVariantOfOleVariantType() {
    return 0;
}
int32_t DoesQxVariantContainOleVariantType() {
    return 0;
}
int32_t TryCatchCOMWrapperFunction() {
    return 0;
}
int32_t OleCheckHresultStatus() {
    return 0;
}

namespace gencode {

// A routine's number is its position, so a new entry belongs at the end and a removed one needs a
// placeholder. AutoClose has two numbers, 1 and 28, and a change to it reaches the callers of
// both.
static const Routine kRoutines[] = {
    /*  0 */ ROUTINE(AutoOpen),
    ROUTINE(AutoClose),
    ROUTINE(ClearVariantCookie),
    ROUTINE(IsQxVariantOfOleVariantType),
    /*  4 */ ROUTINE(DoesQxVariantContainOleVariantType),
    ROUTINE(OleGetDispatchPtrFromAutoRefNum),
    /*  6 */ ROUTINE(OleGetAutoRefNumFromDispatchPtr),
    ROUTINE(OleQueryInterface),
    ROUTINE(DBConvertVarToData),
    /*  9 */ ROUTINE(ConvertToOLEVariant),
    ROUTINE(ConvertToQXDataDSTM),
    ROUTINE(SetOLEVariantErrorIOClust),
    /* 12 */ ROUTINE(OleVariantCreateForAutoCall),
    ROUTINE(FreeAllocDualArgFunc),
    ROUTINE(PopDualArgFunc),
    /* 15 */ ROUTINE(PropAutoPushArgFunc),
    ROUTINE(AutoPropGet),
    ROUTINE(AutoPropSet),
    ROUTINE(ClearVariantBlock),
    /* 19 */ ROUTINE(PushDualArgFunc),
    ROUTINE(InvokePushArgFunc),
    ROUTINE(InvokeFreeAllocArgFunc),
    /* 22 */ ROUTINE(InvokePopArgFunc),
    ROUTINE(TryCatchCOMWrapperFunction),
    ROUTINE(OleCheckHresultStatus),
    /* 25 */ ROUTINE(OleFreeInterfacePtr),
    ROUTINE(OleGetInterfacePtrFromTypeDescriptor),
    ROUTINE(AutoInvoke),
    /* 28 */ ROUTINE(AutoClose),
};

namespace {
// Module 32 with 29 routines, numbers 0 to 28. The count must change with the table.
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
