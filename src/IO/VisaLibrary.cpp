#include "IO/VisaLibrary.h"

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "mgcore/KeptModes.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"

static std::mutex gMutex;  // guards the variables below, while the default session is 0
static ExtLib_t* gLibrary;
static VisaFunctions gFunctions;
static ViSession gListSessions[2];
static std::atomic<ViSession> gDefaultSession;

const VisaFunctions& Visa() {
    return gFunctions;
}
ViSession VisaDefaultSession() {
    return gDefaultSession.load(std::memory_order_acquire);
}

static std::vector<std::string> LibraryPlaces() {
    std::vector<std::string> places = {"libvisa.so"};
    if (const char* const folder = std::getenv("VXIPNPPATH"))
        places.push_back(std::string(folder) + "/linux/bin/libvisa.so");
    if (const char* const folders = std::getenv("LD_LIBRARY_PATH")) {
        std::vector<std::string> pieces;
        SplitString(folders, ":", &pieces, kDropEmptyPieces);
        for (const std::string& folder : pieces) places.push_back(folder + "/libvisa.so");
    }
    places.push_back("/usr/local/vxipnp/linux/bin/libvisa.so");
    return places;
}

static void LoadLocked() {
    for (const std::string& place : LibraryPlaces()) {
        if (!LoadExternalLib(place.c_str(), &gLibrary, nullptr)) break;
        gLibrary = nullptr;
    }
    if (!gLibrary) return;
    const auto find = [](const char* name) {
        ExtProc function = nullptr;
        return LoadExternalFunc(name, gLibrary, &function) ? nullptr : function;
    };
#define F(name, arguments) gFunctions.name = reinterpret_cast<ViStatus(*) arguments>(find(#name));
    VISA_FUNCTIONS(F)
#undef F
}

MgErr VisaLoadLibrary() {
    if (VisaDefaultSession()) return kErrNone;
    const KeptModes kept;  // it loads the drivers of all kinds of instruments
    const std::lock_guard hold(gMutex);
    if (gDefaultSession) return kErrNone;
    if (!gLibrary && TryMgErr(LoadLocked)) return kErrNoMemory;
    ViSession session = 0;
    const MgErr status = gLibrary ? VisaCall(gFunctions.viOpenDefaultRM, &session) : MgErr{kViNoLibrary};
    if ((status && status != kViConfigNotLoaded) || !session) return kViNoLibrary;
    gDefaultSession.store(session, std::memory_order_release);
    return kErrNone;
}

static std::atomic<int32_t> gUses;
VisaLibraryUse::VisaLibraryUse() {
    gUses++;
}
VisaLibraryUse::~VisaLibraryUse() {
    gUses--;
}

bool VisaUnloadLibrary() {
    constexpr int32_t kMostMs = 2000;
    for (int32_t i = 0; i < kMostMs && gUses; i++) usleep(1000);
    if (gUses) return false;
    const std::lock_guard hold(gMutex);
    for (const ViSession session :
         {std::exchange(gListSessions[0], 0), std::exchange(gListSessions[1], 0), gDefaultSession.exchange(0)})
        if (session) VisaCall(gFunctions.viClose, session);
    gFunctions = {};
    if (gLibrary) UnloadExternalLib(gLibrary);
    gLibrary = nullptr;
    return true;
}

// Lists.

static MgErr VGetListRMSesn(ViSession* cached, ViSession* session) {
    *session = 0;
    const KeptModes kept;
    if (const MgErr err = VisaLoadLibrary()) return err;
    const std::lock_guard hold(gMutex);
    MgErr status = kErrNone;
    if (!*cached) {
        status = VisaCall(gFunctions.viOpenDefaultRM, cached);
        if (status < 0) *cached = 0;
    }
    *session = *cached;
    const VisaFunctions& f = gFunctions;
    const bool canSearch = f.viFindRsrc && f.viFindNext && f.viClose && f.viSetAttribute && f.viGetAttribute;
    return canSearch ? status : -2;
}
MgErr VGetVisaListRMSesn(ViSession* session) {
    return VGetListRMSesn(&gListSessions[0], session);
}
MgErr VGetIVIListRMSesn(ViSession* session) {
    return VGetListRMSesn(&gListSessions[1], session);
}

template <class Function, class... Arguments>
static MgErr Cover(Function VisaFunctions::*function, Arguments... arguments) {
    const MgErr err = VisaLoadLibrary();
    return err ? err : VisaCall(gFunctions.*function, arguments...);
}
MgErr VFindRsrcCover(ViSession session, const char* pattern, ViSession* list, uint32_t* count, char* name) {
    return Cover(&VisaFunctions::viFindRsrc, session, pattern, list, count, name);
}
MgErr VFindNextCover(ViSession list, char* name) {
    return Cover(&VisaFunctions::viFindNext, list, name);
}
MgErr VCloseCover(ViSession session) {
    return Cover(&VisaFunctions::viClose, session);
}
MgErr VSetAttributeCover(ViSession session, uint32_t attribute, uint64_t value) {
    return Cover(&VisaFunctions::viSetAttribute, session, attribute, value);
}
MgErr VGetAttributeCover(ViSession session, uint32_t attribute, void* value) {
    const MgErr err = Cover(&VisaFunctions::viGetAttribute, session, attribute, value);
    if (err >= 0 || attribute != kViResourcesChanged || !VisaDefaultSession()) return err;
    *static_cast<uint16_t*>(value) = 0;  // some libraries don't write the value
    return kErrNone;
}

static std::atomic<uint32_t> gChanges[2];
uint32_t VOpenSesnsChanged(SessionKind kind) {
    return gChanges[kind == kIVISessions];
}
void NoteOpenSesnsChange(SessionKind kind) {
    gChanges[kind == kIVISessions]++;
}
