// Measurement files, module 46.
#include "gencode/CallbackModules.h"
#include "kvrf/Nodes.h"

namespace gencode {

// Lays out the measurement file routines by slot number and publishes them as one module. Slots
// without work of their own are still filled, because dropping one would renumber all that follow:
// without slot 14, KVSAdvSetNextFilePosA would slide from 15 to 14. This filler is a real routine
// of the KVS family, wrapped in ROUTINE like its neighbours.
#define NOTHING ROUTINE(KVSDoNothing)
// Fills the six slots 27 to 32, kept apart from the other filler so that these calls reach a
// different routine.
#define REFUSED ROUTINE(KVSNotSupported)
static const Routine kRoutines[] = {
    /*  0 */ ROUTINE(KVSFileWrite),
    ROUTINE(KVSFileRead),
    ROUTINE(KVSFileOpen),
    /*  3 */ ROUTINE(KVSFileClose),
    ROUTINE(KVSFileSetProperties),
    ROUTINE(KVSFileGetProperties),
    /*  6 */ ROUTINE(KVSFileListContents),
    ROUTINE(KVSFileFlush),
    ROUTINE(KVSFileDefragment),
    /*  9 */ ROUTINE(KVSRefNumToPath),
    ROUTINE(KVSFileRefnumToFileID),
    ROUTINE(KVSAdvFileOpen),
    /* 12 */ ROUTINE(KVSAdvSetChannelInfo),
    ROUTINE(KVSReleaseLibraryIfIdle),
    NOTHING,
    /* 15 */ ROUTINE(KVSAdvSetNextFilePosA),
    ROUTINE(KVSAdvWrite),
    NOTHING,
    /* 18 */ NOTHING,
    ROUTINE(KVSAdvRead),
    NOTHING,
    /* 21 */ NOTHING,
    ROUTINE(KVSAdvFileClose),
    ROUTINE(KVSAdvSetNextFilePosB),
    /* 24 */ NOTHING,
    ROUTINE(KVSAdvCheckAsync),
    NOTHING,
    /* 27 */ REFUSED,
    REFUSED,
    REFUSED,
    REFUSED,
    REFUSED,
    REFUSED,
    /* 33 */ ROUTINE(KVSFileOpenInMem),
    ROUTINE(KVSFileCloseInMem),
    ROUTINE(KVSFileInMemReadBytes),
    /* 36 */ ROUTINE(KVSFileDeleteData),
    ROUTINE(KVSFileOpenInMemTyped),
};

namespace {
// Slot 37 is the last, hence 38.
struct KVSGencodeCallbacks final : CallbackModule_T<KVSGencodeCallbacks, 46, 38> {
    static constexpr const char* kName = "KVSGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetKVSCallbacks() {
    static KVSGencodeCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
