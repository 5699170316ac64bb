/* Starts and ends the engine inside a host process. A host holds a client for as long as it uses the engine. The first
 * client starts it, on a thread of its own, on which programs show their panels; some time after the last one has been
 * released the engine ends. A client that comes before that keeps it running. Any thread may call these functions.
 *
 *     QXClientRef client;
 *     if (!InitQXClient(&client, kGenericClient, NULL)) {
 *         puts("The engine runs.");
 *         UninitQXClient(client);
 *     }
 *
 * When the engine ends, all memory that it has given out goes with it, handles and pointers.
 *
 * A process that is forked before the engine has ended (WaitQXShuttingDown) can't use it: 53. It may release its
 * clients, or just end. A daemon forks first, and starts the engine then.
 *
 * The host's signal handlers stay, and its locale but for LC_CTYPE, which becomes that of the environment. The engine
 * handles SIGSEGV, SIGBUS, SIGILL, SIGXCPU and SIGXFSZ only where the host doesn't, to write a report; it ignores
 * SIGFPE. OMP_NUM_THREADS and MKL_SERIAL are set to one thread, since programs run on many, unless the host has set
 * them before. A thread that is cancelled in a call ends with its next one, or wherever it waits outside. When a signal
 * handler interrupts a call of a VI and calls exit, the process waits 10 seconds for that call, which can't end. */
#ifndef QXRT_CLIENT_H
#define QXRT_CLIENT_H

#include "qxrt/MgTypes.h"

typedef struct CQXClient* QXClientRef;

/* kindAndOptions contains the kind of the client in its low 24 bits, and the options above them. */
enum {
    kLibraryClient = 1, /* a shared library built from programs */
    kGenericClient = 2,
    kNPClient = 3,
    kUIThreadClient = 4,
    kAssemblyClient = 5, /* a .NET assembly built from programs */
    /* Loads the modules that serve projects; only for generic clients. */
    kCreateDefaultProjectWhichLoadsProviders = 0x01000000
};

/* Without client (null) this only starts the engine; UninitQXClient(NULL) is the counterpart. arguments is for the
 * kinds 1 and 5. prefPath names a preference file, or is null; it only counts for the client that starts the engine.
 * 1 for unknown options, 2 for unknown kinds, 43 when the process is ending. 123: called by a static object of a
 * library while dlopen loads or dlclose unloads it, which can't start the engine. */
QX_EXPORT MgErr InitQXClient2(QXClientRef* client, uint32_t kindAndOptions, void* arguments, const char* prefPath);
QX_EXPORT MgErr InitQXClient(QXClientRef* client, uint32_t kindAndOptions, void* arguments);

/* Waits until the client can be used. Answers the error if its programs could not be loaded; 1018 for a client that
 * is unknown or has been released. */
QX_EXPORT MgErr WaitQXClientReady(QXClientRef client);

/* Releases a client, after which it must not be used. When it was the last one, the engine ends 10 ms later, or at
 * once. VIs with a case for the end of the application have 5 seconds for it; then those that still run are aborted:
 * their calls answer 1039. */
QX_EXPORT MgErr UninitQXClient(QXClientRef client);
QX_EXPORT MgErr UninitQXClientNoDelay(QXClientRef client);
/* Waits until the engine has ended, for 10 seconds at least, and answers whether it has. */
QX_EXPORT int32_t WaitQXShuttingDown(int32_t timeoutMs);

/* Whether code that was built for this version can run here. engineVersion gets the engine's own version, or 0 while
 * the engine doesn't run; it may be null. */
QX_EXPORT int32_t _CompatibleWithQarnixVersion(uint32_t version, uint32_t* engineVersion);
QX_EXPORT int32_t InitUIThreadClient(void); /* does nothing; 0 */

#endif
