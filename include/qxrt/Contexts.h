/* Application contexts, and the machine that the programs of one run on. An application is told by its reference
 * number; 1424: it is none, or its context has gone. On the UI thread.
 *
 *     LStrHandle address = NULL;
 *     const uint32_t application = 0xFFFFFFFF; // this one
 *     if (!TargetURL(application, &address)) printf("%.*s\n", (*address)->cnt, (*address)->str);
 */
#ifndef QXRT_CONTEXTS_H
#define QXRT_CONTEXTS_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

QX_EXPORT ConstPStr QXContextGetName(uint64_t context); /* valid until it is renamed; null when there is none */
QX_EXPORT int32_t IsBuildContext(uint64_t context);     /* 0: nothing is built here */
/* To the machine of the context: hostSide 1 has its programs run there. 55: it was so already; 53: not yet possible. */
QX_EXPORT MgErr QXContextGoOnline(uint64_t context, int32_t hostSide);

/* The file that a context was started from. The first gives a resource file, which stays open, or 0, and with one the
 * path. The other says what the file holds when the path is that file: 0 an archive, 3 more; else kind stays. */
QX_EXPORT MgErr QXContextGetBoundFileAndPath(uint64_t context, uint32_t* file, Path* path);
QX_EXPORT MgErr QXContextGetBoundFileTypeAndPath(uint64_t context, Path path, int32_t* kind);

/* Settings, as CfgGetDefault and ConfigManager know them. memoryOnly: not in the file. */
QX_EXPORT MgErr TargetAppGetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, void* value);
QX_EXPORT MgErr TargetAppSetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, const void* value,
                                           int32_t memoryOnly);

/* The address of the machine, and the name of its class. */
QX_EXPORT MgErr TargetURL(uint32_t application, LStrHandle* url);
QX_EXPORT MgErr TargetClassName(uint32_t application, LStrHandle* name); /* 1055 for what is no application */
QX_EXPORT MgErr TargetModelName(uint32_t application, LStrHandle* name); /* 1: no project has it */

/* The project that the application's programs belong to, and the item of their machine in it, as modules of projects
 * know them: an IqxProjectItem, with a reference for the caller. 1: there is none. */
QX_EXPORT MgErr TargetProject(uint32_t application, void** project);
QX_EXPORT MgErr TargetItemFromAppRef(uint32_t application, void** item);

/* The address that a machine's short name stands for; a name that is none of them as it is. 1: there is no such
 * application. */
QX_EXPORT MgErr ResolveMachineAliasProgrammatic(uint32_t application, LStrHandle name, LStrHandle* address);

/* A file in the folders that a class of machines has: those of a context's machine, or a folder and what its
 * TargetInfo.ini names as parents. The path is relative to them and becomes that of the file; its name may have
 * asterisks. Folders are asked for the name alone, those that end in "*" with all below them; they may be null, as
 * found, which also gets the path. Flags mean nothing here: nobody is asked. 7: there is none; 1406: it is no path. */
QX_EXPORT MgErr LocateTargetFile(uint64_t context, Path path, uint32_t flags, int32_t searchElsewhere,
                                 PathListHandle folders, Path* found);
QX_EXPORT MgErr LocateFileByTargetDirChain(Path folder, Path path, uint32_t flags, int32_t searchElsewhere,
                                           PathListHandle folders, Path* found);

/* The libraries of that machine, for PseudoPathToPath. Null, and a message to the log: there is no machine. */
QX_EXPORT void* QXContextGetTargetLibChain(uint64_t context);

QX_EXPORT MgErr TargetGetPPSymbol(void);          /* 53 */
QX_EXPORT int32_t TargetIfdefinedPPSymbol(void);  /* 0 */
QX_EXPORT int32_t GetComputingDeviceConfig(void); /* 0 */

/* 1: applications are built by other tools. */
QX_EXPORT int32_t CreateAppBuildConfigFileWrapper(void);

#endif
