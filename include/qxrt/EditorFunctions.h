/* Functions of the development system that built programs may import. Here they are not supported: each says 53 in its
 * last argument, whatever the others are, or returns it.
 *
 *     int32_t error;
 *     QXLaunchExample(0, 0, 0, &error); // error is 53
 */
#ifndef QXRT_EDITORFUNCTIONS_H
#define QXRT_EDITORFUNCTIONS_H

#include "qxrt/Strings.h"

QX_EXPORT void QXCloseLibRefs(uint64_t references, int32_t* error);
QX_EXPORT void QXOpenLibRefs(uint64_t references, int32_t* error);
QX_EXPORT void QXLaunchExample(uint64_t, uint64_t, uint64_t, int32_t* error);
QX_EXPORT void QXGetSoftwareName(uint64_t, uint64_t, uint64_t, int32_t* error);
QX_EXPORT void QXGetExamplesPath(uint64_t, uint64_t, uint64_t, int32_t* error);
QX_EXPORT void QXGetInstalledDevices(uint64_t, uint64_t, uint64_t, int32_t* error);
QX_EXPORT void QXGetExampleDescription(uint64_t, uint64_t, uint64_t, uint64_t, int32_t* error);
QX_EXPORT MgErr QXSetDefaultPrinter(uint64_t, uint64_t, uint64_t);
QX_EXPORT MgErr QXImageToGIF(uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t);
QX_EXPORT MgErr CopyGlobalWhoInvokedIconEditorToDiagram(void);
QX_EXPORT MgErr UnitConversionFromG(void);
QX_EXPORT MgErr InstallFDFilter(void);
QX_EXPORT MgErr VIPrintPanelToPrinter(void);
QX_EXPORT MgErr RecompileDialogs(void);
QX_EXPORT MgErr SaveDialogAsVIExternal(void);
QX_EXPORT MgErr SCNewStateTunCompanion(void); /* 1043, like the next three */
QX_EXPORT MgErr SCDelStateTunCompanion(void);
QX_EXPORT MgErr SCFindStateTunCompanion(void);
QX_EXPORT MgErr SCNodeGetRealTunDir(void);
QX_EXPORT int32_t ImplementerExists(void); /* 0: there is none */

/* These were used by old tools, and do nothing. */
QX_EXPORT int32_t DumpDialogsToDirectory(void);
QX_EXPORT int32_t* LogFileHasBeenSaved(void); /* the flag is set, but has no effect */
QX_EXPORT int32_t DbgPrintf(const char* format, ...);
QX_EXPORT int32_t DbgPrintfv(const char* format, void* arguments);
QX_EXPORT void FpgaRegisterQElementForWaitOnOcc(void);

#endif
