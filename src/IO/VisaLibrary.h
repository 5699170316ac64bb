// The machine's VISA library, which is loaded when an instrument is first used, and looked for again while there is
// none. Its functions, types and codes are those of the public standard. Any thread may use it.
//
//     if (const MgErr err = VisaLoadLibrary()) return err;
//     return Visa().viClear ? Visa().viClear(session) : kErrNotInFile;
#pragma once
#include "qxrt/Errors.h"
#include "qxrt/ExternalCode.h"

using ViStatus = int32_t;
using ViSession = uint32_t;  // sessions, events and lists of resources
using ViJobId = uint32_t;
using ViBusAddress = uint64_t;
using ViBusSize = uint64_t;

enum ViStatusCode : ViStatus {
    kViNullObject = 0x3FFF0082,  // warnings are positive, errors negative
    kViConfigNotLoaded = 0x3FFF0077,
    kViInvalidObject = int32_t(0xBFFF000E),
    kViInvalidName = int32_t(0xBFFF0012),
    kViTimeout = int32_t(0xBFFF0015),
    kViInvalidEvent = int32_t(0xBFFF0026),
    kViInvalidMechanism = int32_t(0xBFFF0027),
    kViNotEnabled = int32_t(0xBFFF002F),
    kViAborted = int32_t(0xBFFF0030),
    kViBusError = int32_t(0xBFFF0038),
    kViInProgress = int32_t(0xBFFF0039),
    kViQueueError = int32_t(0xBFFF003B),
    kViInvalidMask = int32_t(0xBFFF003D),
    kViIOError = int32_t(0xBFFF003E),
    kViInvalidOffset = int32_t(0xBFFF0051),
    kViOffsetNotSupported = int32_t(0xBFFF0054),
    kViWindowNotMapped = int32_t(0xBFFF0057),
    kViWindowMapped = int32_t(0xBFFF0080),
    kViInvalidLength = int32_t(0xBFFF0083),
    kViNoLibrary = int32_t(0xBFFF009E),
    kViMechanismNotSupported = int32_t(0xBFFF00A4),
};
enum ViAttribute : uint32_t {
    kViTimeoutValue = 0x3FFF001A,
    kViWindowAccess = 0x3FFF00C3,
    kViParentNumber = 0x3FFF0101,
    kViInterfaceType = 0x3FFF0171,
    kViInterfaceNumber = 0x3FFF0176,
    kViResourcesChanged = 0x3FFF018F,
    kViFindMode = 0x3FFF0190,
    kViJobId = 0x3FFF4006,  // attributes of events begin here
    kViEventStatus = 0x3FFF4025,
    kViReturnedCount = 0x3FFF4026,
    kViUSBInterruptSize = 0x3FFF41B0,
    kViUSBInterruptData = 0xBFFF41B1,
    kViResourceName = 0xBFFF0002,
};
enum ViEventType : uint32_t { kViIOCompletion = 0x3FFF2009, kViAllEnabledEvents = 0x3FFF7FFF };
enum ViInterface : uint16_t { kViGPIB = 1, kViGPIBVXI = 3 };
constexpr uint32_t kViForever = 0xFFFFFFFF, kViLoadConfig = 4;
constexpr size_t kViTextSize = 256;

// Each function with its arguments.
// clang-format off
#define VISA_FUNCTIONS(F)                                                                                          \
    F(viAssertTrigger, (ViSession, uint16_t protocol))                                                             \
    F(viClose, (ViSession))                                                                                        \
    F(viClear, (ViSession))                                                                                        \
    F(viDisableEvent, (ViSession, uint32_t type, uint16_t mechanism))                                              \
    F(viDiscardEvents, (ViSession, uint32_t type, uint16_t mechanism))                                             \
    F(viEnableEvent, (ViSession, uint32_t type, uint16_t mechanism, uint32_t filter))                              \
    F(viFindNext, (ViSession list, char* name))                                                                    \
    F(viFindRsrc, (ViSession, const char* pattern, ViSession* list, uint32_t* count, char* name))                  \
    F(viGetAttribute, (ViSession, uint32_t attribute, void* value))                                                \
    F(viMapAddress, (ViSession, uint16_t space, ViBusAddress, ViBusSize, uint16_t access, void* wanted, void** at)) \
    F(viMapAddressEx, (ViSession, uint16_t space, uint64_t, ViBusSize, uint16_t access, void* wanted, void** at))  \
    F(viOpen, (ViSession, const char* name, uint32_t accessMode, uint32_t timeoutMs, ViSession* session))          \
    F(viOpenDefaultRM, (ViSession*))                                                                               \
    F(viIn8, (ViSession, uint16_t space, ViBusAddress, uint8_t*))                                                  \
    F(viIn16, (ViSession, uint16_t space, ViBusAddress, uint16_t*))                                                \
    F(viIn32, (ViSession, uint16_t space, ViBusAddress, uint32_t*))                                                \
    F(viIn64, (ViSession, uint16_t space, ViBusAddress, uint64_t*))                                                \
    F(viIn8Ex, (ViSession, uint16_t space, uint64_t, uint8_t*))                                                    \
    F(viIn16Ex, (ViSession, uint16_t space, uint64_t, uint16_t*))                                                  \
    F(viIn32Ex, (ViSession, uint16_t space, uint64_t, uint32_t*))                                                  \
    F(viIn64Ex, (ViSession, uint16_t space, uint64_t, uint64_t*))                                                  \
    F(viOut8, (ViSession, uint16_t space, ViBusAddress, uint8_t))                                                  \
    F(viOut16, (ViSession, uint16_t space, ViBusAddress, uint16_t))                                                \
    F(viOut32, (ViSession, uint16_t space, ViBusAddress, uint32_t))                                                \
    F(viOut64, (ViSession, uint16_t space, ViBusAddress, uint64_t))                                                \
    F(viOut8Ex, (ViSession, uint16_t space, uint64_t, uint8_t))                                                    \
    F(viOut16Ex, (ViSession, uint16_t space, uint64_t, uint16_t))                                                  \
    F(viOut32Ex, (ViSession, uint16_t space, uint64_t, uint32_t))                                                  \
    F(viOut64Ex, (ViSession, uint16_t space, uint64_t, uint64_t))                                                  \
    F(viPeek8, (ViSession, void* at, uint8_t*))                                                                    \
    F(viPeek16, (ViSession, void* at, uint16_t*))                                                                  \
    F(viPeek32, (ViSession, void* at, uint32_t*))                                                                  \
    F(viPeek64, (ViSession, void* at, uint64_t*))                                                                  \
    F(viPoke8, (ViSession, void* at, uint8_t))                                                                     \
    F(viPoke16, (ViSession, void* at, uint16_t))                                                                   \
    F(viPoke32, (ViSession, void* at, uint32_t))                                                                   \
    F(viPoke64, (ViSession, void* at, uint64_t))                                                                   \
    F(viRead, (ViSession, uint8_t* bytes, uint32_t count, uint32_t* returned))                                     \
    F(viReadAsync, (ViSession, uint8_t* bytes, uint32_t count, ViJobId*))                                          \
    F(viReadSTB, (ViSession, uint16_t* status))                                                                    \
    F(viSetAttribute, (ViSession, uint32_t attribute, uint64_t value))                                             \
    F(viStatusDesc, (ViSession, ViStatus, char* text))                                                             \
    F(viUnmapAddress, (ViSession))                                                                                 \
    F(viWaitOnEvent, (ViSession, uint32_t type, uint32_t timeoutMs, uint32_t* outType, ViSession* event))          \
    F(viWrite, (ViSession, const uint8_t* bytes, uint32_t count, uint32_t* returned))                              \
    F(viWriteAsync, (ViSession, const uint8_t* bytes, uint32_t count, ViJobId*))                                   \
    F(viMoveIn8, (ViSession, uint16_t space, ViBusAddress, ViBusSize count, uint8_t*))                             \
    F(viMoveIn16, (ViSession, uint16_t space, ViBusAddress, ViBusSize count, uint16_t*))                           \
    F(viMoveIn32, (ViSession, uint16_t space, ViBusAddress, ViBusSize count, uint32_t*))                           \
    F(viMoveIn64, (ViSession, uint16_t space, ViBusAddress, ViBusSize count, uint64_t*))                           \
    F(viMoveIn8Ex, (ViSession, uint16_t space, uint64_t, ViBusSize count, uint8_t*))                               \
    F(viMoveIn16Ex, (ViSession, uint16_t space, uint64_t, ViBusSize count, uint16_t*))                             \
    F(viMoveIn32Ex, (ViSession, uint16_t space, uint64_t, ViBusSize count, uint32_t*))                             \
    F(viMoveIn64Ex, (ViSession, uint16_t space, uint64_t, ViBusSize count, uint64_t*))                             \
    F(viMoveOut8, (ViSession, uint16_t space, ViBusAddress, ViBusSize count, const uint8_t*))                      \
    F(viMoveOut16, (ViSession, uint16_t space, ViBusAddress, ViBusSize count, const uint16_t*))                    \
    F(viMoveOut32, (ViSession, uint16_t space, ViBusAddress, ViBusSize count, const uint32_t*))                    \
    F(viMoveOut64, (ViSession, uint16_t space, ViBusAddress, ViBusSize count, const uint64_t*))                    \
    F(viMoveOut8Ex, (ViSession, uint16_t space, uint64_t, ViBusSize count, const uint8_t*))                        \
    F(viMoveOut16Ex, (ViSession, uint16_t space, uint64_t, ViBusSize count, const uint16_t*))                      \
    F(viMoveOut32Ex, (ViSession, uint16_t space, uint64_t, ViBusSize count, const uint32_t*))                      \
    F(viMoveOut64Ex, (ViSession, uint16_t space, uint64_t, ViBusSize count, const uint64_t*))                      \
    F(viLock, (ViSession, uint32_t type, uint32_t timeoutMs, const char* wantedKey, char* key))                    \
    F(viUnlock, (ViSession))                                                                                       \
    F(viMemAlloc, (ViSession, ViBusSize, ViBusAddress*))                                                           \
    F(viMemAllocEx, (ViSession, ViBusSize, uint64_t*))                                                             \
    F(viMemFree, (ViSession, ViBusAddress))                                                                        \
    F(viMemFreeEx, (ViSession, uint64_t))                                                                          \
    F(viTerminate, (ViSession, uint16_t degree, ViJobId))                                                          \
    F(viSetBuf, (ViSession, uint16_t mask, uint32_t size))                                                         \
    F(viFlush, (ViSession, uint16_t mask))                                                                         \
    F(viMove, (ViSession, uint16_t, ViBusAddress, uint16_t, uint16_t, ViBusAddress, uint16_t, ViBusSize))          \
    F(viMoveEx, (ViSession, uint16_t, uint64_t, uint16_t, uint16_t, uint64_t, uint16_t, ViBusSize))                \
    F(viGpibControlREN, (ViSession, uint16_t mode))                                                                \
    F(viVxiCommandQuery, (ViSession, uint16_t mode, uint32_t command, uint32_t* response))                         \
    F(viAssertIntrSignal, (ViSession, int16_t mode, uint32_t statusId))                                            \
    F(viAssertUtilSignal, (ViSession, uint16_t line))                                                              \
    F(viMapTrigger, (ViSession, int16_t source, int16_t destination, uint16_t mode))                               \
    F(viUnmapTrigger, (ViSession, int16_t source, int16_t destination))                                            \
    F(viReadToFile, (ViSession, const char* path, uint32_t count, uint32_t* returned))                             \
    F(viWriteFromFile, (ViSession, const char* path, uint32_t count, uint32_t* returned))                          \
    F(viGpibCommand, (ViSession, const uint8_t* command, uint32_t count, uint32_t* returned))                      \
    F(viGpibControlATN, (ViSession, uint16_t mode))                                                                \
    F(viGpibPassControl, (ViSession, uint16_t primary, uint16_t secondary))                                        \
    F(viGpibSendIFC, (ViSession))                                                                                  \
    F(viParseRsrc, (ViSession, const char* name, uint16_t* interfaceType, uint16_t* interfaceNumber))              \
    F(viUsbControlIn, (ViSession, int16_t type, int16_t request, uint16_t value, uint16_t index, uint16_t length,  \
                       uint8_t* bytes, uint16_t* returned))                                                        \
    F(viUsbControlOut, (ViSession, int16_t type, int16_t request, uint16_t value, uint16_t index, uint16_t length, \
                        const uint8_t* bytes))
// clang-format on

struct VisaFunctions {  // null where the library lacks a function
#define F(name, arguments) ViStatus(*name) arguments;
    VISA_FUNCTIONS(F)
#undef F
};

MgErr VisaLoadLibrary();      // does nothing when the library is loaded; kViNoLibrary when it is missing
const VisaFunctions& Visa();  // call it after VisaLoadLibrary has succeeded
ViSession VisaDefaultSession();
// Closes the sessions below, too. Nobody may use the library at that time; the next call loads it again. False: the
// library hangs, and stays loaded.
bool VisaUnloadLibrary();
// Keeps the library loaded for a thread that nobody waits for.
struct VisaLibraryUse {
    VisaLibraryUse();
    ~VisaLibraryUse();
    VisaLibraryUse(const VisaLibraryUse&) = delete;
    VisaLibraryUse& operator=(const VisaLibraryUse&) = delete;
};

template <class... Parameters, class... Arguments>
MgErr VisaCall(ViStatus (*function)(Parameters...), Arguments... arguments) {
    return function ? function(arguments...) : MgErr{kErrNotInFile};
}

// These search with sessions of their own. -2 when the library can't search.
MgErr VGetVisaListRMSesn(ViSession* session);
MgErr VGetIVIListRMSesn(ViSession* session);
MgErr VFindRsrcCover(ViSession session, const char* pattern, ViSession* list, uint32_t* count, char* name);
MgErr VFindNextCover(ViSession list, char* name);
MgErr VCloseCover(ViSession session);
MgErr VSetAttributeCover(ViSession session, uint32_t attribute, uint64_t value);
MgErr VGetAttributeCover(ViSession session, uint32_t attribute, void* value);

// Counts how often sessions were opened or closed. Lists of resources remember the last count that they have seen.
enum SessionKind : int32_t { kVisaSessions = 14, kIVISessions = 15 };  // equal to the kinds of their refnums
uint32_t VOpenSesnsChanged(SessionKind kind);
void NoteOpenSesnsChange(SessionKind kind);
