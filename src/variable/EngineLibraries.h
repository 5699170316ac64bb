// Libraries of the maker's, each loaded from the engine's own folder when it is first needed: the client of network
// variables (the tagger), the manager of network streams, the engine of real-time controllers, the settings of its I/O
// scans and its I/O variables. The functions of a library stand in a table, which is published when all have been
// found, and withdrawn before the library is unloaded. Any thread; unload only when there are no more calls.
//
//     const TaggerFunctions* tagger;
//     if (const MgErr err = GetTagger(&tagger)) return err;
//     tagger->zd_tagger_qx_Disconnect2(connection);
#pragma once
#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "qxrt/Occurrences.h"
#include "qxrt/Time.h"
#include "sync/FIFOLibrary.h"

class QxVariant;
struct ExtLib_t;
typedef struct ExtLib_t ExtLib_t;

namespace zd::variable {

// ---- Functions and their arguments. They return codes; a code with *failed 0 is a warning.

struct TaggerError {
    int32_t code;
    uint8_t status;
};

// fpb: for controls that are bound to variables. The library calls OnVBXDataUpdate and its neighbours with the binding.
// record: the connection's number is its first word. unbuffered: a buffer of one element, whatever the type.
#define TAGGER_FUNCTIONS(X)                                                                                           \
    X(zd_tagger_qx_fpb_Initialize, ())                                                                                \
    X(zd_tagger_qx_fpb_Finalize, ())                                                                                  \
    X(zd_tagger_qx_fpb_Connect, (const char* url, uint32_t binding, const void* options, uint32_t* connection))       \
    X(zd_tagger_qx_fpb_Write, (uint32_t connection, const void* begin, const void* end))                              \
    X(zd_tagger_qx_fpb_Disconnect, (uint32_t connection))                                                             \
    X(zd_tagger_qx_Connect3,                                                                                          \
      (const char* url, uint8_t withTime, uint32_t access, uint32_t bufferSize, uint32_t elementCount,                \
       uint8_t unbuffered, MagicCookie canRead, MagicCookie canWrite, uint8_t flag, void* record, uint32_t* failed))  \
    X(zd_tagger_qx_Disconnect2, (uint32_t connection))                                                                \
    X(zd_tagger_qx_Read3, (uint32_t connection, QxVariant * value, uint64_t * word, ATime128 * time,                  \
                           uint32_t * failed, uint64_t passThrough))                                                  \
    X(zd_tagger_qx_Write2, (uint32_t connection, const QxVariant* value, uint32_t* failed))                           \
    X(zd_tagger_qx_ChangeConnectionReadWriteMode, (uint32_t connection, uint32_t access))                             \
    X(zd_tagger_qx_GetBufferStats,                                                                                    \
      (uint32_t connection, uint32_t selector, uint32_t * count, uint32_t * b, uint32_t * c, uint32_t * d))           \
    X(zd_tagger_qx_IsConnectionSuccessful, (uint32_t connection, uint8_t * yes))                                      \
    X(zd_tagger_qx_CurrentlyConnected, (uint32_t connection, uint8_t * yes))                                          \
    /* errors: a new block, which ZDFree frees, or null. */                                                           \
    X(zd_tagger_qx_GetCurrentErrorStatus, (uint32_t connection, TaggerError * *errors, uint32_t * count))             \
    X(zd_tagger_qx_ChangeConnectionTimestampMode, (uint32_t connection, uint8_t mode))                                \
    X(zd_tagger_qx_SerializedVarDataToQxVariant, (QxVariant * value, const void* bytes, uint32_t count))              \
    /* From now on the variable fills or empties the FIFO. The library owns the default value. */                     \
    X(netvar_subscribe3,                                                                                              \
      (const char* url, FIFOInstance fifo, QxVariant* defaultValue, uint32_t waveforms, uint32_t points,              \
       uint32_t sampleType, uint8_t isReader, uint8_t flag, uint8_t mode, uint32_t elementCount, uint32_t bufferSize, \
       uint32_t* failed, uint32_t passThrough, ReadCVESPRILProc* read, WriteCVESPRILProc* write,                      \
       MgErr (*occur)(MagicCookie), void** subscription))                                                             \
    X(netvar_unsubscribe, (void* subscription))                                                                       \
    X(zd_tagger_qx_GetQuality, (uint32_t connection, uint32_t * a, uint32_t * b))

// reservation: a word that the library keeps for this process.
#define CONTROL_ENGINE_FUNCTIONS(X)                                                                      \
    X(zdQXCtrlEngineReserveProc, (uint64_t * reservation))                                               \
    X(zdQXCtrlEngineUnreserveProc, (uint64_t * reservation))                                             \
    X(zdQXCtrlGetControllerState, (uint64_t * reservation, uint32_t * state))                            \
    X(zdQXCtrlGetFaultCount, (uint64_t * reservation, uint32_t * count))                                 \
    X(zdQXCtrlGetFaults, (uint64_t * reservation, UHandle faults, uint32_t sizeBytes, uint32_t * count)) \
    X(zdQXCtrlClearFault, (uint64_t * reservation, int32_t fault))                                       \
    X(zdQXCtrlClearAllFaults, (uint64_t * reservation))                                                  \
    X(zdQXCtrlAddFault, (uint64_t * reservation, int32_t fault, uint32_t flag))                          \
    X(zdQXCtrlWaitOnIOScanComplete2, (uint64_t * reservation, uint64_t wait))

#define SCAN_ENGINE_FUNCTIONS(X)                                                                         \
    X(_GetIOScanPropertiesW,                                                                             \
      (void* null, const wchar_t* host, uint32_t* period, uint32_t* b, uint32_t* c, uint32_t* d))        \
    X(_SetIOScanModeW, (const wchar_t* host, uint8_t mode))                                              \
    X(_SetIOScanPeriodW, (void* null, const wchar_t* host, uint32_t period))                             \
    X(_GetConfiguredFaultCountW, (void* null, const wchar_t* host, uint32_t* count))                     \
    X(_GetAllConfiguredFaultsW, (void* null, const wchar_t* host, UHandle faults))                       \
    X(_AddOneConfigurableFaultW, (void* null, const wchar_t* host, const void* fault))                   \
    X(_ClearOneConfigurableFaultW, (void* null, const wchar_t* host, int32_t fault))                     \
    X(_UpdateAutoPublishedVariablesW, (const wchar_t* host))                                             \
    X(_ForceVariableW, (void* null, const wchar_t* variable, uint32_t isForced, const QxVariant* value)) \
    X(_EnableForcingW, (void* null, const wchar_t* host, uint32_t enable))                               \
    X(_ClearAllForcesW, (const wchar_t* host))                                                           \
    X(_ClearFaultW, (const wchar_t* host, int32_t fault))                                                \
    X(_ClearAllFaultsW, (const wchar_t* host))

// Functions for I/O variables of this controller. Wide URLs are as TrevanoURL writes them. mode: 0 with the I/O scan, 1
// at once, 2 as the library likes. A code with *failed 0 is a warning.
#define INDUSTRIAL_FUNCTIONS(X)                                                                                     \
    X(ICVGetVariableReference, (const char* url, uint8_t isArray, uint16_t type, uint64_t* reference))              \
    X(ICVGetFxpVariableReference, (const char* url, uint8_t isArray, uint8_t isSigned, uint16_t wordLength,         \
                                   int16_t integerWordLength, uint64_t* reference))                                 \
    X(ICVCloseVariableReference, (uint64_t reference, uint32_t * word))                                             \
    X(ICVGetSessionSizeInElements, (uint64_t reference, uint32_t * read, uint32_t * written))                       \
    X(ICVReadVariable, (uint64_t reference, void* value, ATime128* time, uint8_t mode, uint8_t* failed))            \
    X(ICVWriteVariable, (uint64_t reference, const void* value, uint8_t mode, uint8_t* failed))                     \
    X(ICVReadContainer, (uint64_t reference, void* elements, uint8_t mode, uint8_t* failed))                        \
    X(ICVWriteContainer, (uint64_t reference, const void* elements, uint8_t mode, uint8_t* failed))                 \
    X(ICVCheckReadWriteAccess, (const wchar_t* url, uint8_t* canRead, uint8_t* canWrite))                           \
    X(ICVGetChildren, (const wchar_t* url, std::vector<std::wstring>* urls, std::vector<std::wstring>* classes))    \
    X(ICVGetDescendants, (const wchar_t* url, std::vector<std::wstring>* urls, std::vector<std::wstring>* classes)) \
    X(ICVResolveURLAndGetLeafClassName,                                                                             \
      (const wchar_t* url, const wchar_t* requestedClass, std::wstring* resolved, std::wstring* className))         \
    X(ICVGetVarDatatype,                                                                                            \
      (const wchar_t* url, uint16_t* type, uint8_t* isSigned, uint16_t* wordLength, int32_t* integerWordLength))

// These functions return nothing: the code goes into error.
using StreamCallback = void (*)(uint32_t stream, uint32_t a, uint32_t b);
#define STREAM_FUNCTIONS(X)                                                                                          \
    X(zd_nwstreams_initStreamManager, (MgErr * error, void* converterFactory))                                       \
    X(zd_nwstreams_uninitStreamManager, (MgErr * error))                                                             \
    X(zd_nwstreams_createRemoteBidirectionalStream,                                                                  \
      (uint64_t zero, const wchar_t* url, uint32_t readerSize, uint32_t writerSize, uint32_t sizeHint,               \
       const void* type, uint32_t typeBytes, StreamCallback linked, StreamCallback canRead, StreamCallback canWrite, \
       uint32_t* stream, MgErr* error, uint32_t argument, uint64_t* identifier))                                     \
    X(zd_nwstreams_linkStream, (const wchar_t* a, const wchar_t* b, MgErr* error))                                   \
    X(zd_nwstreams_isStreamLinked,                                                                                   \
      (uint32_t stream, uint8_t flag, uint8_t * linked, uint32_t argument, MgErr * error))                           \
    X(zd_nwstreams_linkTimedOutStream, (uint32_t stream, MgErr * error))                                             \
    X(zd_nwstreams_removeStream, (uint32_t stream, MgErr * error))                                                   \
    X(zd_nwstreams_getStreamRefnum, (const wchar_t* url, uint32_t* stream, MgErr* error))                            \
    X(zd_nwstreams_readStream, (uint32_t stream, void* data, MgErr* error, uint8_t* mustWait))                       \
    X(zd_nwstreams_writeStream, (uint32_t stream, const void* data, MgErr* error, uint8_t* mustWait))                \
    X(zd_nwstreams_multiReadStream, (uint32_t stream, uint32_t count, void* data, MgErr* error, uint8_t* mustWait))  \
    X(zd_nwstreams_multiWriteStream,                                                                                 \
      (uint32_t stream, uint32_t count, const void* data, MgErr* error, uint8_t* mustWait))                          \
    X(zd_nwstreams_getFlushBufferInfo, (uint32_t stream, uint64_t * a, uint64_t * b, MgErr * error))                 \
    X(zd_nwstreams_getBufferSize, (uint32_t stream, uint64_t * a, uint64_t * b, MgErr * error))                      \
    X(zd_nwstreams_getElementsAvailableForWriting, (uint32_t stream, uint64_t * count, MgErr * error))               \
    X(zd_nwstreams_getElementsAvailableForReading, (uint32_t stream, uint64_t * count, MgErr * error))               \
    X(zd_nwstreams_getRemoteBufferInfo, (uint32_t stream, uint64_t * a, uint64_t * b, MgErr * error))                \
    X(zd_nwstreams_getAllowedAccess, (uint32_t stream, uint32_t * access, MgErr * error))                            \
    /* Null data: tells only the size. */ X(zd_nwstreams_getDataType,                                                \
                                            (uint32_t stream, void* data, uint32_t* bytes, MgErr* error))            \
    X(zd_nwstreams_getConnectionInfo, (uint32_t stream, uint64_t * a, uint64_t * b, MgErr * error))                  \
    X(zd_nwstreams_setFlushStream, (uint32_t stream, int32_t mode, MgErr * error))                                   \
    X(zd_nwstreams_activateStream, (uint32_t stream, MgErr * error))                                                 \
    X(zd_nwstreams_getWrittenElementsCount, (uint32_t stream, uint64_t * count, MgErr * error))                      \
    X(zd_nwstreams_getReadElementsCount, (uint32_t stream, uint64_t * count, MgErr * error))                         \
    X(zd_nwstreams_isStreamOrphan, (uint32_t stream, uint8_t * yes, MgErr * error))                                  \
    X(zd_nwstreams_registerEveryNCallback,                                                                           \
      (uint32_t stream, uint32_t n, StreamCallback callback, uint32_t kind, MgErr * error))                          \
    X(zd_nwstreams_registerConnectionCallback,                                                                       \
      (uint32_t stream, StreamCallback callback, uint32_t kind, MgErr * error))                                      \
    X(zd_nwstreams_registerEventCallbackComplete, (uint32_t stream, uint32_t event, MgErr * error))                  \
    X(zd_nwstreams_unregisterEventCallback, (uint32_t stream, uint32_t event, MgErr * error))

// Browses the network for machines, processes and variables. It needs the sockets below.
class ITrevanoBrowser;
#define BROWSER_FUNCTIONS(X) X(NewTrevanoBrowser, (void* a, void* b, ITrevanoBrowser** browser))  // 0: it has made none
#define SOCKET_FUNCTIONS(X)     \
    X(TrevanoSocketStartup, ()) \
    X(TrevanoSocketCleanup, ())

#define FUNCTION(name, parameters) MgErr(*name) parameters;
struct TaggerFunctions {
    TAGGER_FUNCTIONS(FUNCTION)
};
struct ControlEngineFunctions {
    CONTROL_ENGINE_FUNCTIONS(FUNCTION)
};
struct ScanEngineFunctions {
    SCAN_ENGINE_FUNCTIONS(FUNCTION)
};
struct IndustrialFunctions {
    INDUSTRIAL_FUNCTIONS(FUNCTION)
};
struct BrowserFunctions {
    BROWSER_FUNCTIONS(FUNCTION)
};
struct SocketFunctions {
    SOCKET_FUNCTIONS(FUNCTION)
};
#undef FUNCTION
#define FUNCTION(name, parameters) void(*name) parameters;
struct StreamFunctions {
    STREAM_FUNCTIONS(FUNCTION)
};
#undef FUNCTION

// ---- Loading. A library that couldn't be loaded is tried again when it is asked for the next time.

class EngineLibrary {
public:
    // Asks the library itself whether it works. If this fails, the library is unloaded again.
    using StartProc = MgErr (*)(void* const* functions, void* argument);
    using StopProc = void (*)(void* const* functions);
    struct Traits {
        const char* file;          // "libzdtagqx.so"
        const char* const* names;  // names of the functions, in the order of the table
        uint32_t count;
        MgErr missing, closed;  // missing: the code when there is no library; closed: before Open and after Close
        MgErr incomplete;       // the code when a function is missing; 0: the loader's code
        StartProc start;
        StopProc stop;
    };
    constexpr EngineLibrary(const Traits& traits, void** functions) : m_traits(traits), m_functions(functions) {}

    void Open();                                                                     // allows loading
    void Close();                                                                    // unloads the library
    void* const* Loaded() const { return m_table.load(std::memory_order_acquire); }  // null when it isn't loaded
    MgErr Load(void* argument = nullptr);

private:
    MgErr LoadLocked(void* argument);

    const Traits& m_traits;
    void** const m_functions;
    std::mutex m_mutex;  // guards loading
    bool m_open = false;
    ExtLib_t* m_library = nullptr;
    std::atomic<void* const*> m_table{nullptr};
};

void OpenEngineLibraries();
void CloseEngineLibraries();

// These functions answer null and a code when there is no such library.
MgErr GetTagger(const TaggerFunctions** functions);
// Starts what it has for bound controls, too. It starts once for the whole process, and ends when the library closes.
MgErr StartTagger(const TaggerFunctions** functions);
MgErr GetControlEngine(const ControlEngineFunctions** functions);
MgErr GetScanEngine(const ScanEngineFunctions** functions);
MgErr GetIndustrialRuntime(const IndustrialFunctions** functions);
MgErr GetStreams(const StreamFunctions** functions, void* converterFactory);
// Answers 0x8ABC700A when the library makes no browser.
MgErr CreateTrevanoBrowser(ITrevanoBrowser** browser);
const TaggerFunctions* LoadedTagger();      // null when it isn't loaded
const TaggerFunctions& GetTaggerOrThrow();  // throws NotFound2
extern uint64_t gControlEngineReservation;

}  // namespace zd::variable
