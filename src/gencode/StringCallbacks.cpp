// String routines, module 24.
#include "gencode/CallbackModules.h"
#include "mgcore/Strings.h"
#include "qxrt/TextFunctions.h"

namespace gencode {

// The position is the routine's number, so related routines can't simply be moved together. The
// equality tests, for example, stand at 34 and 35, far from the comparisons at 0 to 4; beside
// those, they would shift each number in between.
static const Routine kRoutines[] = {
    /*  0 */ ROUTINE(SubStrCmp),       ROUTINE(LHStrCmp),        ROUTINE(LHStrCaseCmp),
    /*  3 */ ROUTINE(PtrLenStrCmp),    ROUTINE(PtrLenStrCaseCmp), ROUTINE(LStrToUpper),
    /*  6 */ ROUTINE(LStrToLower),     ROUTINE(StrToUpper),      ROUTINE(StrToLower),
    /*  9 */ ROUTINE(ToUpper),         ROUTINE(ToLower),         ROUTINE(LexClass),
    /* 12 */ ROUTINE(DoStrScanfNode),  ROUTINE(DoStrPrintfNode), ROUTINE(ReplaceSubString),
    /* 15 */ ROUTINE(SearchReplaceString), ROUTINE(TokenizeString), ROUTINE(MatchPattern),
    /* 18 */ ROUTINE(MakePattern),     ROUTINE(FormatConcat),    ROUTINE(FormatStrip),
    /* 21 */ ROUTINE(IndexLineConcat), ROUTINE(IndexStrip),      ROUTINE(SelectStrip),
    /* 24 */ ROUTINE(RTMakeIntStr),    ROUTINE(RTMakeExpStr),    ROUTINE(RTMakeFraStr),
    /* 27 */ ROUTINE(RTMakeEngStr),    ROUTINE(DecStrToNum),     ROUTINE(UDecStrToNum),
    /* 30 */ ROUTINE(HexStrToNum),     ROUTINE(OctStrToNum),     ROUTINE(RTSciStrToNum),
    /* 33 */ ROUTINE(RTStrToNum64),    ROUTINE(LHStrEqual),      ROUTINE(SubStrEqual),
};

namespace {
// The count covers 0 to 35. It has to grow with the table.
struct StringCallbacks final : CallbackModule_T<StringCallbacks, 24, 36> {
    static constexpr const char* kName = "StringCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// One module with static storage, constructed on the first call and returned again by later ones.
ICallbackModule* GetStringCallbacks() {
    static StringCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
