/* Starts and ends the engine inside a host process. A host holds a client for as long as it uses the engine; the first
 * client starts it, and releasing the last one ends it.
 *
 * Today a client brings up the engine's managers (memory, text, files) and nothing else: no user interface and no
 * programs. They run on the thread that makes the first client. Clients of the kinds that bring programs of their own
 * are refused with 53 (not supported).
 *
 * When the last client goes, all memory that the engine has given out goes with it, handles and pointers. A process
 * that is forked while there is a client can't use the engine (53); it may release its clients, or just end. */
#ifndef QXRT_CLIENT_H
#define QXRT_CLIENT_H

#include "qxrt/MgTypes.h"

typedef struct CQXClient* QXClientRef;

/* What kindAndOptions is made of: the kind of the client in its low 24 bits, options above. */
enum {
    kLibraryClient = 1, /* a shared library built from programs */
    kGenericClient = 2,
    kNPClient = 3,
    kUIThreadClient = 4,
    kAssemblyClient = 5,                                  /* a .NET assembly built from programs */
    kCreateDefaultProjectWhichLoadsProviders = 0x01000000 /* for generic clients; has no effect yet */
};

/* Without client (null) the engine only starts; UninitQXClient(NULL) is the counterpart. arguments belongs to the kinds
 * 1 and 5. prefPath names a preference file and may be null; it counts for the client that starts the engine. 1 for
 * unknown options, 2 for unknown kinds. */
QX_EXPORT MgErr InitQXClient2(QXClientRef* client, uint32_t kindAndOptions, void* arguments, const char* prefPath);
QX_EXPORT MgErr InitQXClient(QXClientRef* client, uint32_t kindAndOptions, void* arguments);

/* Releases a client, after which it must not be used. The two will differ in how long the engine waits for a new client
 * before it ends; today both end it at once. */
QX_EXPORT MgErr UninitQXClient(QXClientRef client);
QX_EXPORT MgErr UninitQXClientNoDelay(QXClientRef client);

#endif
