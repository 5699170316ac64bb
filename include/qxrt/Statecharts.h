/* What the code of statecharts calls while they are debugged on a target. A host that is connected learns which states
 * and regions are entered and left, and the chart's data; it may let the chart wait for it.
 *
 *     static const uint8_t chart[16] = {1};
 *     uint32_t wait;
 *     MagicCookie goesOn;
 *     SCDbgNotify(&refnum, chart, 3, 1, &wait, &goesOn); // it enters state 3
 */
#ifndef QXRT_STATECHARTS_H
#define QXRT_STATECHARTS_H

#include "qxrt/Execution.h"
#include "qxrt/Variant.h"

/* vi: a reference to the calling VI. instance: 16 bytes that identify the chart within the VI. code: odd when
 * something is entered, one more when it is left. *wait: 1 when the chart must wait for the occurrence before it
 * continues. 53: this engine has no references to VIs; 1: unknown reference. */
QX_EXPORT MgErr SCDbgNotify(const uint32_t* vi, const void* instance, uint32_t id, uint32_t code, uint32_t* wait,
                            MagicCookie* occurrence);
QX_EXPORT MgErr SCDbgUpdateGencodeCluster(const uint32_t* vi, const void* instance, uint32_t id, ConstQxVariantRef data,
                                          uint32_t* wait, MagicCookie* occurrence);

/* Only the editor of statecharts has these functions. They ignore their arguments and answer 1043. */
QX_EXPORT MgErr SCLaunchTransConfigDlg(void);
QX_EXPORT MgErr SCCanLaunchConfigDialog(void);
QX_EXPORT MgErr SCBypassConfigDialogLock(void);
QX_EXPORT MgErr SCRestoreConfigDialogLock(void);
QX_EXPORT MgErr SCRegisterDialogForNode(void);
QX_EXPORT MgErr SCUnregisterDialogForNode(void);
QX_EXPORT MgErr SCHasConfigDialog(void);
QX_EXPORT MgErr SCGetConfigHilightColor(void);
QX_EXPORT MgErr SCErrWdwAddVIToList(void);
QX_EXPORT MgErr SCErrWdwRemVIFromList(void);
QX_EXPORT MgErr SCFindTriggerInit(void);
QX_EXPORT MgErr SCInvalidateSearchResult(void);
QX_EXPORT MgErr SCCorrectStub(void);
QX_EXPORT MgErr SCOrientLogicNode(void);
QX_EXPORT MgErr SCDbgNewSessionID(void);
QX_EXPORT MgErr SCDbgNewInstance(void);
QX_EXPORT MgErr SCDbgViewGAWindow(void);

#endif
