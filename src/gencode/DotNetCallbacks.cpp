// .NET, module 33.
#include <new>
#include <string>

#include "execsupp/ErrorClusters.h"
#include "execsupp/TextResults.h"
#include "gencode/CallbackModules.h"
#include "qxrt/DotNet.h"

// Like the other routines here that return kErrNotSupported, this reads no argument and leaves the
// caller's data as it was.
MgErr DotNetInvokeConstructor() {
    return kErrNotSupported;
}
MgErr DotNetPropSetGet() {
    return kErrNotSupported;
}
MgErr DotNetInvokeInitProc() {
    return kErrNotSupported;
}
MgErr DotNetPropNodeInitProc() {
    return kErrNotSupported;
}
MgErr DotNetInvokeMethod() {
    return kErrNotSupported;
}
MgErr DotNetDownCast() {
    return kErrNotSupported;
}
MgErr DotNetReleaseInstance() {
    return kErrNotSupported;
}
MgErr DNReleaseCookie() {
    return kErrNotSupported;
}
MgErr InitQxVarToDNTypeAndGetContents() {
    return kErrNotSupported;
}
MgErr DNGetClassInstanceFromCookie() {
    return kErrNotSupported;
}
MgErr EventCallbackVICall() {
    return kErrNotSupported;
}
MgErr DNAllocCookieForObject() {
    return kErrNotSupported;
}
// This and the next routine have no result, so a caller cannot tell that nothing was done.
void LogUnhandledDotNetExceptionException() {}
void ReleaseEntryPointForCallback() {}

// Puts the node's name before the source that the cluster already has, then sets the cluster. The
// try block spans the whole body, so running out of memory becomes an error code and does not
// leave as an exception.
MgErr DotNetSetErrorIOClust(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList, DSHeader* dataSpace,
                            uint32_t trace) try {
    std::string source = NodeName(nameList, 0);
    // The old source is copied into the string before SetErrorIOClust gets the cluster. A name
    // "Node" and a source "Main.vi" give "Node Main.vi"; without an old source the name stands
    // alone.
    if (cluster && cluster->source) source.append(" ").append(TextOf(cluster->source));
    // The text belongs to the local string and is gone when this routine returns.
    return SetErrorIOClust(cluster, status, code, kSourceIsCStr, source.c_str(), dataSpace, trace);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

namespace gencode {

// Numbers 0 to 7, by position. DotNetSetErrorIOClust, number 5, is the entry that does more than
// return an error.
static const Routine kRoutines[] = {
    /* 0 */ ROUTINE(DotNetPropSetGet),        ROUTINE(DotNetReleaseInstance),  ROUTINE(DotNetInvokeMethod),
    /* 3 */ ROUTINE(DotNetInvokeConstructor), ROUTINE(DotNetDownCast),         ROUTINE(DotNetSetErrorIOClust),
    /* 6 */ ROUTINE(DotNetInvokeInitProc),    ROUTINE(DotNetPropNodeInitProc),
};

namespace {
// Module 33, with the 8 routines of the table above.
struct DotNetGencodeCallbacks final : CallbackModule_T<DotNetGencodeCallbacks, 33, 8> {
    static constexpr const char* kName = "DotNetGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetDotNetCallbacks() {
    static DotNetGencodeCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
