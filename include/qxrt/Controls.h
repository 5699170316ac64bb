/* Controls of front panels, by their references, for external code that shows something in them. On any thread; they
 * wait for the UI thread. 53 (not supported): the reference is none of a control of a panel; 1: an address is missing.
 *
 *     int32_t width, height;
 *     if (!GetObjSizeFromRef(refnum, &width, &height)) printf("%d by %d pixels\n", width, height);
 */
#ifndef QXRT_CONTROLS_H
#define QXRT_CONTROLS_H

#include "qxrt/MgTypes.h"

QX_EXPORT MgErr GetObjSizeFromRef(uint32_t control, int32_t* width, int32_t* height); /* in pixels, without its label */
/* Resizes the control by so many pixels; negative numbers make it smaller. Afterwards they tell by how much it
 * changed. */
QX_EXPORT MgErr ResizeObjFromRef(uint32_t control, int32_t* width, int32_t* height);
/* Which control of the desktop a control looks like: 0 number, 1 text, 2 ring, 3 number with arrows, 4 slider, 5
 * progress bar, 6 list, 7 table, 8 tree, 9 tabs, 10 button, 11 check box, 12 radio button, 15 path, 16 group of
 * radio buttons, 17 combo box, 18 scroll bar, 19 splitter, 20 button with three states; -1 none. */
QX_EXPORT MgErr IsDialogControlFromRef(uint32_t control, int32_t* kind);

/* Compiled code calls this for controls that libraries make out of VIs. It does nothing, and answers 0. */
QX_EXPORT int32_t DIderedaDDOGenCodeCallBack(void);
QX_EXPORT MgErr GATIInvokeCGenerator(void); /* 53: nodes made of VIs are compiled elsewhere */
/* For tools that edit panels. The engine doesn't scale panels to windows, make bound controls or lead the user to an
 * object: the first two functions do nothing, the others answer 53 and 0. */
QX_EXPORT void ChangeCurrentScaleToFitVI(const uint32_t* vi);
QX_EXPORT void ScaleToFitWindowClosed(const uint8_t* wasChosen);
QX_EXPORT MgErr CreateAndBindCtl(void);
QX_EXPORT int32_t OpenShowObj(uint64_t, uint64_t, uint64_t, uint64_t);
#endif
