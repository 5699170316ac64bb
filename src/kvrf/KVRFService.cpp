/*
 * Ties measurement files to the start and end of the engine. At the start the service locates the
 * library, sets up the refnums and reads a default name from the resources; at the end it closes
 * what is still open, then takes down the refnums and unloads the library. That order matters,
 * because closing a file needs both its refnum and the library.
 */
#include "kvrf/KVRFService.h"

#include "kvrf/Files.h"
#include "kvrf/KvsNames.h"
#include "kvrf/KvsNode.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/MeasurementFiles.h"
#include "qxrt/Resources.h"
#include "tdcore/TDOMIdImp.h"

MgErr zd_run_internal_tests() {
    return kErrNotSupported;
}

namespace {

constexpr int32_t kNamesList = 301, kUntitled = 2;

// Open files may have data that were never written.
void CloseOpenFiles() {
    // The refnums are collected before the first close, as closing disposes of them.
    CookieList left;
    GetKVRFRefnums(&left);
    for (int32_t i = 0; i < CookieListCount(&left); i++) {
        const MagicCookie refnum = CookieListGetAt(&left, i);
        // The ordinary close is tried first, and its error chooses the next step. Advanced and
        // in-memory files go to the procedure for their kind. Any other error leads to a second
        // close of the same kind that no longer stops at errors.
        const MgErr err = KVSFileClose(refnum);
        if (err == kErrKvsAdvanced)
            CloseAdvancedKVRFFileAtEnd(CleanupArgument(refnum));
        else if (err == kErrKvsInMemory)
            CloseKVRFFileInMemoryAtEnd(CleanupArgument(refnum));
        else if (err)
            CloseKVRFFileAtEnd(CleanupArgument(refnum));
    }
    CookieListDispose(&left);
}

class KVSFileAPI_Service final : public RefcountedServiceObject_T<KVSFileAPI_Service> {
    const char* GetName() const override { return "KVSFileAPI"; }
    MgErr Initialize() override {  // a failure doesn't stop the engine's start
        LocateKVRFLibrary();
        // When the refnums can't be set up, the rest is left out but success is still reported.
        if (InitKVRFRefnums()) return kErrNone;
        RegisterIsARefnumFunction(kRefnumKVRFFile, [](int64_t, int64_t refnum, int64_t) -> int64_t {
            return IsKVRFRefnum(static_cast<MagicCookie>(refnum));
        });
        // Holds the longest Pascal string: one length byte and 255 characters.
        uint8_t name[256] = {};
        if (!RGetIndString(MGApp()->GetAppResFile(), name, kNamesList, kUntitled))
            SetDefaultKVRFName(PStrToStdString(name));
        return kErrNone;
    }
    MgErr Uninitialize() override {
        CloseOpenFiles();
        UninitKVRFRefnums();
        UnloadKVRFLibraryIfIdle();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetKVSFileAPIService() {
    return KVSFileAPI_Service::Instance();
}
