// File routines, module 12.
#include "gencode/CallbackModules.h"
#include "qxrt/FileIO.h"
#include "qxrt/TextFunctions.h"

namespace gencode {

// Each row's comment gives the number of its first entry, and the others count on from it: in the
// row of 9, FPMove is 9, RTFPOpen 10 and FPPathToArr 11. Replacing an entry in place is fine, but
// inserting or removing one renumbers all that follow.
static const Routine kRoutines[] = {
    /*  0 */ ROUTINE(FPAccessRights),     ROUTINE(FPArrToPath),        ROUTINE(FPBuildPath),
    /*  3 */ ROUTINE(RTFPClose),          ROUTINE(FPCopy),             ROUTINE(FPEOF),
    /*  6 */ ROUTINE(FPFlush),            ROUTINE(FPDefaultFolder),    ROUTINE(FPListFolder),
    /*  9 */ ROUTINE(FPMove),             ROUTINE(RTFPOpen),           ROUTINE(FPPathToArr),
    /* 12 */ ROUTINE(FPPathType),         ROUTINE(FPRefnumToPath),     ROUTINE(FPSeek),
    /* 15 */ ROUTINE(FPStripPath),        ROUTINE(FPVIPath),           ROUTINE(FPVILib),
    /* 18 */ ROUTINE(FPTypeAndCreator),   ROUTINE(FPOpenFilePrim),     ROUTINE(FPReadBinary),
    /* 21 */ ROUTINE(FPReadDatalog),      ROUTINE(DoFilScanfNode),     ROUTINE(DoFilPrintfNode),
    /* 24 */ ROUTINE(FPIsARefnumDSP),     ROUTINE(FPCreateFolder),     ROUTINE(FPGetVolumeInfo),
    /* 27 */ ROUTINE(FPSetNumRecords),    ROUTINE(FPDeleteWithContents), ROUTINE(FPReadText),
    /* 30 */ ROUTINE(FPWriteBinary),      ROUTINE(FPWriteDatalog),     ROUTINE(FPWriteText),
    /* 33 */ ROUTINE(FPInfo),             ROUTINE(FPGetOrSetFileSize), ROUTINE(FPGetOrSetTypeAndCreator),
    /* 36 */ ROUTINE(FPDenyAccess),       ROUTINE(FPReadBinaryInPlace),
};

namespace {
// Module 12. The 38 covers numbers 0 to 37, so a routine added at the end gets number 38 and makes
// the count 39.
struct FileIOCallbacks final : CallbackModule_T<FileIOCallbacks, 12, 38> {
    static constexpr const char* kName = "FileIOCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetFileIOCallbacks() {
    // The module is given the table once, when it is built on the first call.
    static FileIOCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
