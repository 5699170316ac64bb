/* Application contexts, and the machines on which their programs run. Applications are given by their reference
 * numbers; 1424 for an unknown number, and when the context has been closed. For the UI thread.
 *
 *     LStrHandle address = NULL;
 *     const uint32_t application = 0xFFFFFFFF; // this one
 *     if (!TargetURL(application, &address)) printf("%.*s\n", (*address)->cnt, (*address)->str);
 */
#ifndef QXRT_CONTEXTS_H
#define QXRT_CONTEXTS_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

/* Valid until the context is renamed; null for an unknown one. */
QX_EXPORT ConstPStr QXContextGetName(uint64_t context);
QX_EXPORT int32_t IsBuildContext(uint64_t context); /* always 0: the engine builds nothing */
/* Connects to the machine of the context; hostSide 1: its programs run there. 55: already connected; 53: not
 * possible yet. */
QX_EXPORT MgErr QXContextGoOnline(uint64_t context, int32_t hostSide);

/* The file that a context was started from. The first function gives its path, and a resource file that stays open,
 * or 0 when there is none. The second one says what the file contains if path names it: 0 an archive, 3 more than
 * that; otherwise *kind is unchanged. */
QX_EXPORT MgErr QXContextGetBoundFileAndPath(uint64_t context, uint32_t* file, Path* path);
QX_EXPORT MgErr QXContextGetBoundFileTypeAndPath(uint64_t context, Path path, int32_t* kind);

/* Read and write settings like CfgGetDefault and ConfigManager. memoryOnly: the settings file isn't changed. */
QX_EXPORT MgErr TargetAppGetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, void* value);
QX_EXPORT MgErr TargetAppSetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, const void* value,
                                           int32_t memoryOnly);

/* The address of the machine, and the name of its class. */
QX_EXPORT MgErr TargetURL(uint32_t application, LStrHandle* url);
QX_EXPORT MgErr TargetClassName(uint32_t application, LStrHandle* name); /* 1055 for an unknown application */
QX_EXPORT MgErr TargetModelName(uint32_t application, LStrHandle* name); /* 1: no project contains the machine */

/* The project of the application's programs, and the item of their machine in it: an IqxProjectItem as modules of
 * projects know it, with a reference for the caller. 1 when there is none. */
QX_EXPORT MgErr TargetProject(uint32_t application, void** project);
QX_EXPORT MgErr TargetItemFromAppRef(uint32_t application, void** item);

/* The address that a machine's short name stands for; other names are given back unchanged. 1 for an unknown
 * application. */
QX_EXPORT MgErr ResolveMachineAliasProgrammatic(uint32_t application, LStrHandle name, LStrHandle* address);

/* Searches the folders of a class of machines for a file: those of the context's machine, or the given folder and
 * the parents that its TargetInfo.ini names. path is relative to these folders, and becomes the path of the file;
 * its name may contain asterisks. Further folders are searched for the name alone, and those that end in "*" with
 * all folders below them; searchElsewhere also searches the places of programs. folders and found may be null; found
 * gets the path, too. flags are ignored: the user isn't asked. 7: not found; 1406: not a path. */
QX_EXPORT MgErr LocateTargetFile(uint64_t context, Path path, uint32_t flags, int32_t searchElsewhere,
                                 PathListHandle folders, Path* found);
QX_EXPORT MgErr LocateFileByTargetDirChain(Path folder, Path path, uint32_t flags, int32_t searchElsewhere,
                                           PathListHandle folders, Path* found);

/* The libraries of the context's machine, for PseudoPathToPath. Null, with a message to the log, when there is no
 * machine. */
QX_EXPORT void* QXContextGetTargetLibChain(uint64_t context);

QX_EXPORT MgErr TargetGetPPSymbol(void);          /* answers 53 */
QX_EXPORT int32_t TargetIfdefinedPPSymbol(void);  /* answers 0 */
QX_EXPORT int32_t GetComputingDeviceConfig(void); /* answers 0 */

/* Answers 1: applications are built by other tools. */
QX_EXPORT int32_t CreateAppBuildConfigFileWrapper(void);

#endif
