// String routines, module 24.
#include "gencode/GencodeCallbacksRegistry.h"
#include "mgcore/Strings.h"

namespace gencode {

static const Routine kRoutines[] = {
    /*  0 */ MISSING(SubStrCmp),       ROUTINE(LHStrCmp),        ROUTINE(LHStrCaseCmp),
    /*  3 */ ROUTINE(PtrLenStrCmp),    ROUTINE(PtrLenStrCaseCmp), ROUTINE(LStrToUpper),
    /*  6 */ ROUTINE(LStrToLower),     ROUTINE(StrToUpper),      ROUTINE(StrToLower),
    /*  9 */ ROUTINE(ToUpper),         ROUTINE(ToLower),         MISSING(LexClass),
    /* 12 */ MISSING(DoStrScanfNode),  MISSING(DoStrPrintfNode), ROUTINE(ReplaceSubString),
    /* 15 */ ROUTINE(SearchReplaceString), MISSING(TokenizeString), MISSING(MatchPattern),
    /* 18 */ MISSING(MakePattern),     MISSING(FormatConcat),    MISSING(FormatStrip),
    /* 21 */ MISSING(IndexLineConcat), MISSING(IndexStrip),      MISSING(SelectStrip),
    /* 24 */ MISSING(RTMakeIntStr),    MISSING(RTMakeExpStr),    MISSING(RTMakeFraStr),
    /* 27 */ MISSING(RTMakeEngStr),    MISSING(DecStrToNum),     MISSING(UDecStrToNum),
    /* 30 */ MISSING(HexStrToNum),     MISSING(OctStrToNum),     MISSING(RTSciStrToNum),
    /* 33 */ MISSING(RTStrToNum64),    ROUTINE(LHStrEqual),      MISSING(SubStrEqual),
};

namespace {
struct StringCallbacks final : CallbackModule_T<StringCallbacks, 24, 36> {
    static constexpr const char* kName = "StringCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetStringCallbacks() {
    static StringCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
