// Memory, occurrences and paths: modules 17, 15 and 13.
#include <cstring>

#include "gencode/CallbackModules.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Execution.h"
#include "qxrt/FileIO.h"
#include "qxrt/Occurrences.h"
#include "qxrt/Paths.h"

namespace gencode {

// Numbers 0 to 6. The last is the C library's memmove itself, so source and destination may
// overlap.
static const Routine kMemoryRoutines[] = {
    /* 0 */ ROUTINE(DSDisposeHandle), ROUTINE(DSDisposePtr), ROUTINE(DSNewHClr), ROUTINE(DSNewPClr),
    /* 4 */ ROUTINE(ClearMem),        ROUTINE(SwapBlock),    ROUTINE(memmove),
};
// The last entry, number 13, is a placeholder that has no routine of its own. It brings the table
// to the 14 entries that the module declares.
static const Routine kOccurrenceRoutines[] = {
    /*  0 */ ROUTINE(Occur),           ROUTINE(AllocOccur),    ROUTINE(DeallocOccur), ROUTINE(AllocOccurHdlr),
    /*  4 */ ROUTINE(DeallocOccurHdlr), ROUTINE(CancelOnOccur), ROUTINE(FireOccurHdlr), ROUTINE(BindOccurHdlr),
    /*  8 */ ROUTINE(HandlerTimedOut), ROUTINE(OnOccurrence),  ROUTINE(OnOccurrenceWithTimeoutForExec),
    /* 11 */ ROUTINE(OnOccurrenceAndOccurAtTimeForExec), ROUTINE(AllocOccurHdlrStrict), CallToNonexistentRoutine,
};
// Numbers 0 to 9, by position, so entries must not be reordered.
static const Routine kPathRoutines[] = {
    /* 0 */ ROUTINE(FEmptyPath),
    ROUTINE(FNotAPath),
    ROUTINE(FTextToPath),
    ROUTINE(FPathCmpLexical),
    ROUTINE(FIsAPath),
    /* 5 */ ROUTINE(FIsEmptyPath),
    ROUTINE(FPathToDSString),
    ROUTINE(FStringToPath),
    ROUTINE(FPTmpDir),
    ROUTINE(FDestroyPath),
};

namespace {
// Module 17. Its count of 7 belongs to kMemoryRoutines.
struct MemMgrGencodeCallbacks final : CallbackModule_T<MemMgrGencodeCallbacks, 17, 7> {
    static constexpr const char* kName = "MemMgrGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
// Module 15. The 14 includes the placeholder at the end of the table.
struct OccurrenceGencodeCallbacks final : CallbackModule_T<OccurrenceGencodeCallbacks, 15, 14> {
    static constexpr const char* kName = "OccurrenceGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
// Module 13, with 10 routines.
struct PathGencodeCallbacks final : CallbackModule_T<PathGencodeCallbacks, 13, 10> {
    static constexpr const char* kName = "PathGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetMemMgrCallbacks() {
    // With three tables in one source, each getter has to name the table that fits its module's
    // count.
    static MemMgrGencodeCallbacks module(kMemoryRoutines);
    return &module;
}
ICallbackModule* GetOccurrenceCallbacks() {
    // Built on the first call; the pointer stays the same afterwards.
    static OccurrenceGencodeCallbacks module(kOccurrenceRoutines);
    return &module;
}
ICallbackModule* GetPathCallbacks() {
    static PathGencodeCallbacks module(kPathRoutines);
    return &module;
}

}  // namespace gencode
