/*
 * Answers each call with a fixed result and leaves the arguments unread. The QX functions without
 * a return value store kErrNotSupported through their error pointer, which must not be null;
 * others return that code, kErrNotServed or 0. No state passes between the functions.
 */
#include "qxrt/EditorFunctions.h"
#include "qxrt/Errors.h"

void QXCloseLibRefs(uint64_t, int32_t* error) {
    *error = kErrNotSupported;
}
void QXOpenLibRefs(uint64_t, int32_t* error) {
    *error = kErrNotSupported;
}
void QXLaunchExample(uint64_t, uint64_t, uint64_t, int32_t* error) {
    *error = kErrNotSupported;
}
void QXGetSoftwareName(uint64_t, uint64_t, uint64_t, int32_t* error) {
    *error = kErrNotSupported;
}
void QXGetExamplesPath(uint64_t, uint64_t, uint64_t, int32_t* error) {
    *error = kErrNotSupported;
}
void QXGetInstalledDevices(uint64_t, uint64_t, uint64_t, int32_t* error) {
    *error = kErrNotSupported;
}
void QXGetExampleDescription(uint64_t, uint64_t, uint64_t, uint64_t, int32_t* error) {
    *error = kErrNotSupported;
}
MgErr QXSetDefaultPrinter(uint64_t, uint64_t, uint64_t) {
    return kErrNotSupported;
}
MgErr QXImageToGIF(uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t) {
    return kErrNotSupported;
}
MgErr CopyGlobalWhoInvokedIconEditorToDiagram() {
    return kErrNotSupported;
}

MgErr InstallFDFilter() {
    return kErrNotSupported;
}
MgErr VIPrintPanelToPrinter() {
    return kErrNotSupported;
}
MgErr RecompileDialogs() {
    return kErrNotSupported;
}
MgErr SaveDialogAsVIExternal() {
    return kErrNotSupported;
}
int32_t DumpDialogsToDirectory() {
    return 0;
}
// The flag is one static for all callers, and each call sets it back to 1 before handing out its
// address. A 0 stored through the pointer lasts only until the next call.
int32_t* LogFileHasBeenSaved() {
    static int32_t saved;
    saved = 1;
    return &saved;
}

MgErr UnitConversionFromG() {
    return kErrNotSupported;
}

MgErr SCNewStateTunCompanion() {
    return kErrNotServed;
}
MgErr SCDelStateTunCompanion() {
    return kErrNotServed;
}
MgErr SCFindStateTunCompanion() {
    return kErrNotServed;
}
MgErr SCNodeGetRealTunDir() {
    return kErrNotServed;
}
int32_t ImplementerExists() {
    return 0;
}

// Neither the format nor the arguments are read, and nothing is printed.
int32_t DbgPrintf(const char*, ...) {
    return 0;
}
int32_t DbgPrintfv(const char*, void*) {
    return 0;
}
void FpgaRegisterQElementForWaitOnOcc() {}
