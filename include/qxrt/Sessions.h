/* Sessions of kinds that libraries define: instruments, tasks, images and others. A library opens a session in its own
 * way and registers it under a name; programs then have a refnum for it.
 *
 *     LStrHandle name = NULL, kind = NULL;
 *     RefObject* refnum = NULL;
 *     const uint64_t session = 7; // as your library knows it
 *     if (!CToLHStr("Pump 1", &name) && !CToLHStr("Pump", &kind))
 *         UDRegisterSesn(&name, session, &kind, &kind, &refnum, kSesnCleanupOfKind, NULL, 0, NULL, NULL);
 *
 * A kind is known by a refnum kind (20, 21, 29 or 2000), a class name and a tag name, and knows its library's functions
 * by name. Texts may be null. A refnum is the address of an object; it may be null. A session is what the library says.
 *
 * cleanup says when a forgotten session is closed: 0 as its kind says, 1 with the engine, 2 when the program ends, 8
 * when the last program that uses it ends, all ones never. */
#ifndef QXRT_SESSIONS_H
#define QXRT_SESSIONS_H

#include "qxrt/Refnums.h"
#include "qxrt/Strings.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { kSesnCleanupOfKind = 0, kSesnCleanupNever = -1 };

/* For libraries. The refnum is replaced if it has another name; 42 when the names describe no kind. */
#define QX_SESN_KIND                                                                                                   \
    LStrHandle *name, uint64_t session, LStrHandle *className, LStrHandle *tagName, uint32_t kind, RefObject **refnum, \
        uint32_t cleanup, LStrHandle *library, uint32_t libraryFlag, LStrHandle *open, LStrHandle *close
QX_EXPORT MgErr UDRegisterSesn(LStrHandle* name, uint64_t session, LStrHandle* className, LStrHandle* tagName,
                               RefObject** refnum, uint32_t cleanup, LStrHandle* library, uint32_t libraryFlag,
                               LStrHandle* open, LStrHandle* close);
QX_EXPORT MgErr UDRegisterSesnKind(QX_SESN_KIND);
QX_EXPORT MgErr UDRegisterSesnKind2(QX_SESN_KIND, LStrHandle* registerEvent, LStrHandle* unregisterEvent);
QX_EXPORT MgErr UDRegisterSesnKind3(QX_SESN_KIND, LStrHandle* registerEvent, LStrHandle* unregisterEvent,
                                    uint32_t caseSensitive);
QX_EXPORT MgErr UDRegisterSesnKind4(LStrHandle* name, uint64_t session, LStrHandle* className, LStrHandle* tagName,
                                    uint32_t kind, RefObject** refnum, uint32_t cleanup, LStrHandle* library,
                                    uint32_t libraryFlag, LStrHandle* open, LStrHandle* preferredOpen,
                                    LStrHandle* close, LStrHandle* registerEvent, LStrHandle* unregisterEvent,
                                    uint32_t caseSensitive);
QX_EXPORT MgErr UDRegisterSesnFlatten(QX_SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten);
QX_EXPORT MgErr UDRegisterSesnFlatten2(QX_SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten);
QX_EXPORT MgErr UDRegisterSesnFlattenEvents(QX_SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten,
                                            LStrHandle* registerEvent, LStrHandle* unregisterEvent);
QX_EXPORT MgErr UDRegisterSesnFlatten3(QX_SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten,
                                       LStrHandle* registerEvent, LStrHandle* unregisterEvent);
QX_EXPORT MgErr UDRegisterSesnFlatten4(QX_SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten,
                                       LStrHandle* registerEvent, LStrHandle* unregisterEvent, LStrHandle* classInfo);
#undef QX_SESN_KIND

QX_EXPORT MgErr UDCookieToSesn(RefObject* const* refnum, uint64_t* session); /* 0 when there is no session */
QX_EXPORT MgErr UDCookieToName(LStrHandle* name, RefObject* const* refnum);
/* Remove the session from its refnum; the library closes the session itself. Names are kept for a later session. */
QX_EXPORT MgErr UDUnregisterSesn(RefObject** refnum);
QX_EXPORT MgErr UDUnregisterSesnByName(LStrHandle* name, LStrHandle* className, LStrHandle* tagName, uint32_t kind);
QX_EXPORT MgErr UDRemoveSesnKind(LStrHandle* name, LStrHandle* className, LStrHandle* tagName, uint32_t kind,
                                 uint32_t reason);
QX_EXPORT MgErr UDRemoveSesn(LStrHandle* name, LStrHandle* className, LStrHandle* tagName, uint32_t reason);

/* For programs. found may be null. index: the type of the refnum. */
QX_EXPORT MgErr GMCookieToSesn(RefObject* refnum, uint64_t* session, uint32_t* found);
QX_EXPORT MgErr GMHandleToSesn(RefObject* const* refnum, uint64_t* session, uint32_t* found);
QX_EXPORT MgErr GMRegisterSesn(const LStrHandle* name, uint64_t session, RefObject* existing, RefObject** refnum,
                               const DSTM* types, int32_t index, uint32_t cleanup);
QX_EXPORT MgErr GMDisposeSesnPrivate(RefObject** refnum);
/* Lets the library open the session for a refnum that has none. The refnum is read and changed. */
QX_EXPORT MgErr GMOpenSesn(const char* className, const char* tagName, int16_t kind, void* refnum, const DSTM* types,
                           int32_t index, int32_t useName);

/* Define kinds, by C texts. Does nothing for a known kind. */
QX_EXPORT MgErr GMRegisterRCGenSessionInfo(const char* className, const char* tagName, const char* library,
                                           const char* open, const char* close, uint32_t cleanup, int16_t kind,
                                           uint32_t libraryFlag, const char* registerEvent, const char* unregisterEvent,
                                           const char* preferredOpen);
QX_EXPORT MgErr GMRegisterRCGenSessionInfoRemoteConfig(const char* className, const char* tagName, const char* library,
                                                       const char* open, const char* close, const char* closeProxy,
                                                       uint32_t cleanup, int16_t kind, uint32_t libraryFlag,
                                                       const char* registerEvent, const char* unregisterEvent,
                                                       const char* preferredOpen, const char* openProxy,
                                                       const char* leafClass, const char* parentTagName,
                                                       uint8_t isGeneric, uint32_t nameSearchAlgorithm);

/* The data of an event; its first four fields are those of all events. type: a type code, or with bit 31 set an
 * index. */
typedef struct {
    uint32_t type, isArray;
    LStrHandle name; /* may be null */
} GMEventField;
QX_EXPORT MgErr GMAddRCGenEventInfo(uint32_t kind, const char* className, const char* tagName, uint32_t count,
                                    const GMEventField* fields, const DSTM* types, uint32_t event);

/* Lets a library tell programs about an event of a session; for any thread. 1113 for an unknown kind, 42 for an
 * unknown event, 1 when nobody waits for it. */
QX_EXPORT MgErr OMEventFired2(uint64_t session, uint16_t kind, const LStrHandle* className, const LStrHandle* tagName,
                              uint32_t event, const void* data);
QX_EXPORT MgErr OMEventFired(uint64_t session, const LStrHandle* className, const LStrHandle* tagName, uint32_t event,
                             const void* data);
QX_EXPORT MgErr OMFlushPendingEvents(const char* name, uint16_t kind, const LStrHandle* className,
                                     const LStrHandle* tagName);
QX_EXPORT MgErr OMGetClassPropListIds(void); /* always 53 */

/* Convert arrays of refnums to arrays of names or sessions, and back. type: the type of the array of refnums. */
QX_EXPORT MgErr CpyCvtStrArrayToUDRefnumArrayDSTM(const DSTM* types, uint32_t index, const void* from, void* to);
QX_EXPORT MgErr CpyCvtUDRefnumArrayToStrArrayDSTM(const DSTM* types, uint32_t index, const void* from, void* to,
                                                  uint32_t fillIn);
QX_EXPORT MgErr CpyCvtSessionArrayToUDRefnumArrayDSTM(const DSTM* types, uint32_t index, const void* from, void* to);
QX_EXPORT MgErr CpyCvtUDRefnumArrayToSessionArrayDSTM(const DSTM* types, uint32_t index, const void* from, void* to);

#ifdef __cplusplus
}
#endif

#endif
