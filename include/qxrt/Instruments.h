/* Instruments, through the VISA library of the machine. Refnums stand for the resources that they name: an operation
 * opens the session when there is none. Types are given by a type map and an index. Answers are the library's status:
 * negative for an error, positive for a warning; 1, 2 and 15 are the engine's own: a bad argument, no memory, and a
 * function that the library lacks.
 *
 *     LStrArrayHandle names = NULL;
 *     uint32_t count;
 *     if (!VisaFindRsrc(NULL, &names, &count, 0)) printf("%u instruments\n", count);
 */
#ifndef QXRT_INSTRUMENTS_H
#define QXRT_INSTRUMENTS_H

#include "qxrt/ErrorClusters.h"
#include "qxrt/Execution.h"
#include "qxrt/Paths.h"
#include "qxrt/Refnums.h"
#include "qxrt/Strings.h"
#include "qxrt/Variant.h"

/* Sessions. duplicate: opens a resource once more if it is open already, with a refnum of its own. */
QX_EXPORT MgErr VisaOpen(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, const DSTM* types, uint32_t index,
                         RefObject** out, uint8_t duplicate);
QX_EXPORT MgErr VisaClose(RefObject* refnum);
QX_EXPORT MgErr VNewSesn(LStrHandle name, uint32_t session, RefObject** refnum, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VDisposeSesn(RefObject* refnum); /* removes the session from the refnum; it stays open */
QX_EXPORT MgErr VCookieToSesn(RefObject* refnum, uint32_t* session);
QX_EXPORT MgErr SesnToCookie(uint32_t session, const void* type, RefObject** refnum); /* type: an old type record */
QX_EXPORT MgErr SesnToCookieDSTM(uint32_t session, const DSTM* types, uint32_t index, void* refnum);
typedef struct {
    int32_t cnt;
    int32_t padding;
    RefObject* elt[1];
} RefObjArray;
QX_EXPORT MgErr VGetAllOpenSessions(RefObjArray** sessions);

/* Reading and writing. The record belongs to the caller, who must not change it during a transfer. Phase 1 begins a
 * transfer. While it is pending, call the function again with phase 2, or with 3 to end it. Phase 0 waits until the
 * transfer is done. */
typedef struct {
    MgErr status; /* result of the transfer */
    int32_t phase;
    uint32_t pending;
    uint32_t deadline; /* a tick of MilliSecs; 0xFFFFFFFF: no limit */
} VisaAsyncRecord;
QX_EXPORT MgErr VisaRead(RefObject* refnum, LStrHandle* data, uint32_t count, uint32_t* returned,
                         VisaAsyncRecord* record, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaWrite(RefObject* refnum, LStrHandle* data, uint32_t* returned, VisaAsyncRecord* record,
                          const DSTM* types, uint32_t index);

/* Events, locks, attributes. An event has a refnum; close it with VisaClose. */
QX_EXPORT MgErr VisaEnableEvent(RefObject* refnum, uint32_t type, uint32_t mechanism, uint64_t context,
                                const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaDisableEvent(RefObject* refnum, uint32_t type, uint32_t mechanism, const DSTM* types,
                                 uint32_t index);
QX_EXPORT MgErr VisaDiscardEvents(RefObject* refnum, uint32_t type, uint32_t mechanism, const DSTM* types,
                                  uint32_t index);
QX_EXPORT MgErr VisaWaitOnEvent(RefObject* refnum, uint32_t type, uint32_t timeoutMs, const DSTM* types, uint32_t index,
                                uint32_t* outType, RefObject** event, VisaAsyncRecord* record);
QX_EXPORT MgErr VisaLock(RefObject* refnum, uint32_t timeoutMs, uint32_t lockType, LStrHandle wantedKey,
                         LStrHandle* key, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaUnlock(RefObject* refnum, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaSetAttribute(RefObject* refnum, uint32_t attribute, int32_t value, const DSTM* types,
                                 uint32_t index);
QX_EXPORT MgErr VisaGetAttribute(RefObject* refnum, uint32_t attribute, void* value, uint32_t typeCode,
                                 const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaStatusDesc(RefObject* refnum, const ErrorCluster* status, LStrHandle* text, const DSTM* types,
                               uint32_t index);
QX_EXPORT MgErr VisaFindRsrc(LStrHandle* pattern, LStrArrayHandle* names, uint32_t* count, uint32_t mode);
/* For programs that must not use the same board at the same time. Results are those of UnitAccess. */
QX_EXPORT int32_t VisaAccess(RefObject* const* refnum, QE* element, int32_t function, int32_t onlyBoards,
                             MgErr* status);
QX_EXPORT MgErr VisaCallNeedsUnitAccess(RefObject* refnum, RefObject** out, const LStrHandle* name, int32_t* board,
                                        const DSTM* types, uint32_t index);

/* Registers and memory. width: the type code of a number, 5 to 8 for 8 to 64 bits. */
QX_EXPORT MgErr VisaInXX(RefObject* refnum, uint16_t space, uint32_t offset, void* value, const DSTM* types,
                         uint32_t index, uint32_t width);
QX_EXPORT MgErr VisaInXXEx(RefObject* refnum, uint16_t space, const uint64_t* offset, void* value, const DSTM* types,
                           uint32_t index, uint32_t width);
QX_EXPORT MgErr VisaOutXX(RefObject* refnum, uint16_t space, uint32_t offset, const void* value, const DSTM* types,
                          uint32_t index, uint32_t width);
QX_EXPORT MgErr VisaOutXXEx(RefObject* refnum, uint16_t space, const uint64_t* offset, const void* value,
                            const DSTM* types, uint32_t index, uint32_t width);
QX_EXPORT MgErr VisaMapAddress(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t size, uint32_t access,
                               void* wanted, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMapAddressEx(RefObject* refnum, uint16_t space, const uint64_t* offset, uint32_t size,
                                 uint32_t access, void* wanted, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaUnmapAddress(RefObject* refnum);
QX_EXPORT MgErr VisaPeekXX(RefObject* refnum, uint32_t offset, void* value, uint32_t width);
QX_EXPORT MgErr VisaPokeXX(RefObject* refnum, uint32_t offset, const void* value, uint32_t width);
QX_EXPORT MgErr VisaMInXX(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t count, UHandle* array,
                          uint32_t width, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMInXXEx(RefObject* refnum, uint16_t space, const uint64_t* offset, uint32_t count, UHandle* array,
                            uint32_t width, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMOutXX(RefObject* refnum, uint16_t space, uint32_t offset, UHandle* array, uint32_t width,
                           const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMOutXXEx(RefObject* refnum, uint16_t space, const uint64_t* offset, UHandle* array, uint32_t width,
                             const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMove(RefObject* refnum, uint16_t fromSpace, uint32_t from, uint16_t fromWidth, uint16_t toSpace,
                         uint32_t to, uint16_t toWidth, uint32_t length, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMoveEx(RefObject* refnum, uint16_t fromSpace, const uint64_t* from, uint16_t fromWidth,
                           uint16_t toSpace, const uint64_t* to, uint16_t toWidth, uint32_t length, const DSTM* types,
                           uint32_t index);
QX_EXPORT MgErr VisaMemAlloc(RefObject* refnum, uint32_t size, uint32_t* offset, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMemAllocEx(RefObject* refnum, uint32_t size, uint64_t* offset, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMemFree(RefObject* refnum, uint32_t offset, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMemFreeEx(RefObject* refnum, const uint64_t* offset, const DSTM* types, uint32_t index);

/* Buses. */
QX_EXPORT MgErr VisaAssertTrigger(RefObject* refnum, uint16_t protocol, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaReadSTB(RefObject* refnum, uint16_t* status, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaClear(RefObject* refnum, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaSetBuf(RefObject* refnum, uint16_t mask, uint32_t size, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaFlush(RefObject* refnum, uint16_t mask, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaGPIBREN(RefObject* refnum, uint16_t mode, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaGpibCommand(RefObject* refnum, const LStrHandle* command, uint32_t* returned, const DSTM* types,
                                uint32_t index);
QX_EXPORT MgErr VisaGpibControlAtn(RefObject* refnum, uint16_t mode, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaGpibPassControl(RefObject* refnum, uint16_t primary, uint16_t secondary, const DSTM* types,
                                    uint32_t index);
QX_EXPORT MgErr VisaGpibSIC(RefObject* refnum, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaCommandQuery(RefObject* refnum, uint16_t mode, uint32_t command, uint32_t* response,
                                 const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaAssertIntSig(RefObject* refnum, int16_t mode, uint32_t statusId, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaAssertUtilSig(RefObject* refnum, uint16_t line, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaMapTrigger(RefObject* refnum, int16_t source, int16_t destination, uint16_t mode, const DSTM* types,
                               uint32_t index);
QX_EXPORT MgErr VisaUnMapTrigger(RefObject* refnum, int16_t source, int16_t destination, const DSTM* types,
                                 uint32_t index);
QX_EXPORT MgErr VisaReadToFile(RefObject* refnum, Path path, uint32_t count, uint32_t* returned, const DSTM* types,
                               uint32_t index);
QX_EXPORT MgErr VisaWriteFromFile(RefObject* refnum, Path path, uint32_t count, uint32_t* returned, const DSTM* types,
                                  uint32_t index);
QX_EXPORT MgErr VisaUSBCtrlIn(RefObject* refnum, uint16_t value, uint16_t wIndex, int16_t requestType, int16_t request,
                              uint16_t length, UHandle* bytes, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaUSBCtrlOut(RefObject* refnum, uint16_t value, uint16_t wIndex, int16_t requestType, int16_t request,
                               UHandle* bytes, const DSTM* types, uint32_t index);
QX_EXPORT MgErr VisaGetUSBIntData(uint32_t session, UHandle* bytes);

/* Drivers that follow the IVI standards. names: the driver's prefix and its library, each ending with a NUL; for
 * "ivi.dll" followed by the functions that get and set. operation: 0 gets, 1 sets, 2 restores the default value.
 * entry: 0 uses the driver of the instrument's class, 1 its own. */
QX_EXPORT MgErr IVIAttribute(uint32_t operation, RefObject* refnum, LStrHandle channel, const char* names,
                             uint32_t attribute, void* value, uint32_t typeCode, ErrorCluster* error, int32_t argument,
                             DSHeader* dataSpace, uint32_t noError, int32_t entry, uint32_t trace);
QX_EXPORT MgErr IVICookieToSesn(RefObject* refnum, uint32_t* session, int32_t entry);
QX_EXPORT MgErr IVIPrepareDowncastSesn(RefObject* refnum, const DSTM* types, uint32_t specific, uint32_t general);

/* Sessions of image acquisition, which the driver opens and closes. library: four strings, each ending with a NUL:
 * the first one is ignored; then the file, and the functions that get and set. */
QX_EXPORT MgErr TevrinRegisterNewSesn(ConstPStr interfaceName, uint64_t reserved, int32_t session, MagicCookie* cookie);
QX_EXPORT MgErr TevrinUnRegisterSesn(const MagicCookie* cookie, int32_t* session);
QX_EXPORT MgErr TevrinSetAttribute(MagicCookie cookie, const char* library, uint32_t attribute, uint64_t value);
QX_EXPORT MgErr TevrinGetAttribute(MagicCookie cookie, const char* library, uint32_t attribute, uint64_t value);
QX_EXPORT MgErr TevrinReturnIDs(const MagicCookie* cookie, int32_t* session);

/* GPIB boards and devices. A device is given by its board, from 0 to 999, and its address: the primary one in the
 * low byte; in the high byte 0x60 and the secondary one, if any; 0xFFFF is the board itself. Time limits are in
 * milliseconds: 0 no limit, -1 the default. The state of the bus is stored in the record, and in an array of 16
 * Booleans, which may be null. Results are error codes of the engine. */
typedef struct {
    int32_t error;     /* output; the codes 0 to 12 belong to every call */
    int32_t phase;     /* 0 waits, 1 begins, 2 continues, 3 ends the operation */
    int32_t callAgain; /* output: the operation is pending */
    int32_t deadline;  /* kept between calls; a tick, or 0 for no limit */
    int32_t reserved[2];
    UHandle addresses; /* for GPIB4882: 16-bit numbers, also in the fields below */
    UHandle results;
    LStrHandle data;
    int32_t count;
    int16_t limit;
    int16_t address;
    int16_t mode;
    uint16_t result;
    uint16_t status; /* output of every call */
    int16_t mask;
    uint16_t driverError;
    int16_t value;
    int32_t board, device; /* descriptors that are kept between calls */
} GPIBNodeRecord;
QX_EXPORT MgErr TradGPIBWrite(int32_t board, uint16_t address, LStrHandle data, int32_t timeoutMs, int32_t mode,
                              UHandle* status, GPIBNodeRecord* record);
QX_EXPORT MgErr TradGPIBRead(int32_t board, uint16_t address, LStrHandle* data, int32_t timeoutMs, int32_t mode,
                             int32_t count, UHandle* status, GPIBNodeRecord* record);
QX_EXPORT MgErr TradGPIBWait(int32_t board, uint16_t address, uint16_t* response, int32_t timeoutMs, UHandle* mask,
                             UHandle* status, GPIBNodeRecord* record);
QX_EXPORT MgErr TradGPIBStatus(int32_t board, UHandle* status, GPIBNodeRecord* record);
QX_EXPORT MgErr TradGPIBTrg(int32_t board, uint16_t address, UHandle* status, GPIBNodeRecord* record);
QX_EXPORT MgErr TradGPIBClr(int32_t board, uint16_t address, UHandle* status, GPIBNodeRecord* record);
QX_EXPORT MgErr TradGPIBSPoll(int32_t board, uint16_t address, uint16_t* response, UHandle* status,
                              GPIBNodeRecord* record);
QX_EXPORT MgErr TradGPIBMisc(int32_t board, int32_t command, uint16_t address, const uint8_t* bytes, UHandle* response,
                             UHandle* status, GPIBNodeRecord* record);
QX_EXPORT MgErr TradGPIBInit(int32_t board, uint16_t ownAddress, uint32_t flags, GPIBNodeRecord* record);
QX_EXPORT MgErr GPIB4882(int32_t board, UHandle* status, int32_t operation, GPIBNodeRecord* record);
QX_EXPORT MgErr GPIB4882WaitSRQ(int32_t board, UHandle* status, GPIBNodeRecord* record);
QX_EXPORT int32_t GPIBUnitAccess(int32_t board, QE* element, int32_t function); /* -1: no such board */
QX_EXPORT MgErr GPIBCloseDevOrUnit(int32_t board, uint16_t address);
QX_EXPORT int32_t SetGPIBTimeout(int32_t timeoutMs); /* answers the old default; -1 changes nothing */
/* Parses "board:primary+secondary". The result is the primary address, or -1 when the text names no device. */
QX_EXPORT int32_t ParseAddressString(LStrHandle text, int32_t* board, uint16_t* address, int32_t* error);
QX_EXPORT MgErr MakeAddress(uint16_t primary, uint16_t secondary, uint16_t* address);
/* Parses texts such as "board:sic". *bytes points into the text. */
QX_EXPORT void ParseMiscString(LStrHandle text, int32_t* board, int32_t* command, uint16_t* address, int16_t* value,
                               const uint8_t** bytes, int32_t* length, int32_t* error);

/* Lists the open sessions of instruments ("VISA") or drivers ("IVI"): gives their names, or for each a variant with
 * its name, the name by which it was opened, and a flag: 1 for an instrument. 1: nothing has changed. */
QX_EXPORT MgErr GetIOControlOpenSessions(uint32_t application, ConstPStr tagClass, const QxVariant* attributes,
                                         uint32_t mode, LStrArrayHandle* names);
QX_EXPORT MgErr GetIOControlOpenSessionsEx(uint32_t application, ConstPStr tagClass, const QxVariant* attributes,
                                           uint32_t mode, UHandle* entries);

/* For the configuration utility and assistants. address has room for 256 bytes, which stay unchanged on this
 * machine. */
QX_EXPORT uint32_t OrvelNewDialog(const uint32_t* vi, uint32_t argument, void* data);
QX_EXPORT uint32_t GetTargetStringForAssistant(char* address);

/* The path of the file with the short names of machines that belongs to a program or project. */
QX_EXPORT MgErr MakeAliasFilePath(Path file, Path aliases);

#endif
