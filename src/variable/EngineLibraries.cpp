/*
 * Loads the engine's libraries on demand and hands out their functions as typed tables. Each
 * LIBRARY line makes a list of names, an empty table and an EngineLibrary that fills the one from
 * the other. The Get functions call Load and then cast the table it has published.
 * OpenEngineLibraries must come first, since until then Load answers the library's closed code.
 */
#include "variable/EngineLibraries.h"

#include <utility>

#include "extcode/ExternalCode.h"
#include "qxrt/Errors.h"
#include "wuq_shared/Exception.h"

namespace zd::variable {

uint64_t gControlEngineReservation;

void EngineLibrary::Open() {
    const std::lock_guard lock(m_mutex);
    m_open = true;
}

// The table is withdrawn first, so Loaded answers null before stop runs, and stop has to use the
// functions directly. The mutex is held throughout, so no Load can start halfway. A second call
// finds m_library null and does nothing.
void EngineLibrary::Close() {
    const std::lock_guard lock(m_mutex);
    m_open = false;
    if (!m_library) return;
    m_table = nullptr;
    if (m_traits.stop) m_traits.stop(m_functions);
    UnloadExternalLib(std::exchange(m_library, nullptr));
}

// Once the table is published, this takes no lock: the acquire in Loaded pairs with the release
// below, so a thread that sees the table also sees its filled entries.
MgErr EngineLibrary::Load(void* argument) {
    if (Loaded()) return kErrNone;
    const std::lock_guard lock(m_mutex);
    // Another thread may have loaded it while this one waited. A failed attempt leaves m_library
    // null, so non-null means success.
    if (m_library) return kErrNone;
    if (!m_open) return m_traits.closed;
    const MgErr err = LoadLocked(argument);
    // A missing function or a failed start leaves the library open. Unloading it restores the null
    // that lets the next call try again; stop isn't run here.
    if (err && m_library) UnloadExternalLib(std::exchange(m_library, nullptr));
    if (!err) m_table.store(m_functions, std::memory_order_release);
    return err;
}

MgErr EngineLibrary::LoadLocked(void* argument) {
    const MgErr loaded = LoadLibFromResDir(m_traits.file, &m_library);
    // With a nonzero incomplete, any failure to load becomes missing. With 0, as for gStreams,
    // kErrNotFound becomes kErrNoStreams and other codes of the loader pass through.
    if (loaded) return m_traits.incomplete || loaded == kErrNotFound ? m_traits.missing : loaded;
    for (uint32_t i = 0; i < m_traits.count; i++) {
        const MgErr err = LoadExternalFunc(m_traits.names[i], m_library, reinterpret_cast<ExtProc*>(&m_functions[i]));
        if (err) return m_traits.incomplete ? m_traits.incomplete : err;
    }
    return m_traits.start ? m_traits.start(m_functions, argument) : kErrNone;
}

namespace {

#define NAME(name, parameters) #name,
// Names and slots come from one LIST, so name i belongs to slot i, and the table can be filled as
// an array of pointers. The assertion holds when each name has a slot of a pointer's size.
#define LIBRARY(Table, LIST, object, ...)                         \
    constexpr const char* object##Names[] = {LIST(NAME)};         \
    static_assert(sizeof(Table) == sizeof object##Names);         \
    Table object##Functions;                                      \
    constexpr EngineLibrary::Traits object##Traits = __VA_ARGS__; \
    EngineLibrary object(object##Traits, reinterpret_cast<void**>(&object##Functions));

void StopTagger(void* const*);
LIBRARY(TaggerFunctions, TAGGER_FUNCTIONS, gTagger,
        {"libzdtagqx.so", gTaggerNames, std::size(gTaggerNames), kErrNoTagger, kErrNoTagger, kErrNoTagger, nullptr,
         StopTagger})
std::mutex gTaggerMutex;  // guards the following
bool gIsTaggerStarted;
// Close calls this with the library's mutex held. GetTagger alone loads the library without
// Initialize, so Finalize depends on the flag.
void StopTagger(void* const*) {
    const std::lock_guard lock(gTaggerMutex);
    if (std::exchange(gIsTaggerStarted, false)) gTaggerFunctions.zd_tagger_qx_fpb_Finalize();
}

MgErr ReserveController(void* const*, void*);
void UnreserveController(void* const*);
LIBRARY(ControlEngineFunctions, CONTROL_ENGINE_FUNCTIONS, gControlEngine,
        {"libzdqxce.so", gControlEngineNames, std::size(gControlEngineNames), kErrNoControlEngine, kErrNoControlEngine,
         kErrNoControlEngine, ReserveController, UnreserveController})
MgErr ReserveController(void* const*, void*) {
    gControlEngineFunctions.zdQXCtrlEngineReserveProc(&gControlEngineReservation);
    return kErrNone;
}
void UnreserveController(void* const*) {
    gControlEngineFunctions.zdQXCtrlEngineUnreserveProc(&gControlEngineReservation);
}

LIBRARY(ScanEngineFunctions, SCAN_ENGINE_FUNCTIONS, gScanEngine,
        {"libzdScanEngineConfigIntf.so", gScanEngineNames, std::size(gScanEngineNames), kErrNoControlEngine,
         kErrNoControlEngine, kErrNoControlEngine, nullptr, nullptr})

LIBRARY(IndustrialFunctions, INDUSTRIAL_FUNCTIONS, gIndustrial,
        {"libzdqxicv_runtime.so", gIndustrialNames, std::size(gIndustrialNames), kErrNoControlEngine,
         kErrNoControlEngine, kErrNoControlEngine, nullptr, nullptr})

MgErr StartStreams(void* const*, void*);
void StopStreams(void* const*);
LIBRARY(StreamFunctions, STREAM_FUNCTIONS, gStreams,
        {"libzd_nwstreams.so", gStreamsNames, std::size(gStreamsNames), kErrNoStreams, kErrNoMemory, kErrNone,
         StartStreams, StopStreams})
MgErr StartStreams(void* const*, void* converterFactory) {
    MgErr err = kErrNone;
    gStreamsFunctions.zd_nwstreams_initStreamManager(&err, converterFactory);
    return err;
}
void StopStreams(void* const*) {
    MgErr ignored = kErrNone;
    gStreamsFunctions.zd_nwstreams_uninitStreamManager(&ignored);
}

LIBRARY(BrowserFunctions, BROWSER_FUNCTIONS, gBrowser,
        {"libtolvrin.so", gBrowserNames, std::size(gBrowserNames), kErrNoTagger, kErrNoTagger, kErrNoTagger, nullptr,
         nullptr})

MgErr StartSockets(void* const*, void*);
void StopSockets(void* const*);
LIBRARY(SocketFunctions, SOCKET_FUNCTIONS, gSockets,
        {"libtolvane.so", gSocketsNames, std::size(gSocketsNames), kErrNoTagger, kErrNoTagger, kErrNoTagger,
         StartSockets, StopSockets})
MgErr StartSockets(void* const*, void*) {
    gSocketsFunctions.TrevanoSocketStartup();
    return kErrNone;
}
void StopSockets(void* const*) {
    gSocketsFunctions.TrevanoSocketCleanup();
}

EngineLibrary* const kLibraries[] = {&gTagger,     &gStreams, &gIndustrial, &gControlEngine,
                                     &gScanEngine, &gSockets, &gBrowser};  // in the order in which they are closed

template <class Functions>
MgErr Get(EngineLibrary* library, const Functions** functions, void* argument = nullptr) {
    const MgErr err = library->Load(argument);
    *functions = reinterpret_cast<const Functions*>(library->Loaded());
    return err;
}

}  // namespace

void OpenEngineLibraries() {
    for (EngineLibrary* const library : kLibraries) library->Open();
}
void CloseEngineLibraries() {
    for (EngineLibrary* const library : kLibraries) library->Close();
}

MgErr GetTagger(const TaggerFunctions** functions) {
    return Get(&gTagger, functions);
}
MgErr StartTagger(const TaggerFunctions** functions) {
    if (const MgErr err = GetTagger(functions)) return err;
    // GetTagger has let go of the library's mutex by now, whereas Close holds it while StopTagger
    // waits for this one. Calling Load under gTaggerMutex could therefore deadlock with Close.
    const std::lock_guard lock(gTaggerMutex);
    if (gIsTaggerStarted) return kErrNone;
    const MgErr err = (*functions)->zd_tagger_qx_fpb_Initialize();
    // After a failed Initialize the flag stays false: the next call tries again, and StopTagger
    // skips Finalize.
    gIsTaggerStarted = !err;
    return err;
}
MgErr GetControlEngine(const ControlEngineFunctions** functions) {
    return Get(&gControlEngine, functions);
}
MgErr GetScanEngine(const ScanEngineFunctions** functions) {
    return Get(&gScanEngine, functions);
}
MgErr GetIndustrialRuntime(const IndustrialFunctions** functions) {
    return Get(&gIndustrial, functions);
}
// The factory reaches the library only in the call that loads it; while it stays loaded, a later
// factory is ignored.
MgErr GetStreams(const StreamFunctions** functions, void* converterFactory) {
    return Get(&gStreams, functions, converterFactory);
}
MgErr CreateTrevanoBrowser(ITrevanoBrowser** browser) {
    const BrowserFunctions* functions;
    *browser = nullptr;
    if (const MgErr err = Get(&gBrowser, &functions)) return err;
    // The browser needs running sockets, and the first Load runs StartSockets.
    if (const MgErr err = gSockets.Load()) return err;
    return functions->NewTrevanoBrowser(nullptr, nullptr, browser) && *browser ? MgErr{kErrNone}
                                                                               : kErrNothingOfThisName;
}
const TaggerFunctions* LoadedTagger() {
    return reinterpret_cast<const TaggerFunctions*>(gTagger.Loaded());
}

const TaggerFunctions& GetTaggerOrThrow() {
    const TaggerFunctions* functions;
    if (GetTagger(&functions)) ZDThrow(pemso::exception::NotFound2(pemso::NarrowString("zdtagqx")));
    return *functions;
}

}  // namespace zd::variable
