/* For code of others that runs in programs. */
#ifndef QXRT_EXTERNALCODE_H
#define QXRT_EXTERNALCODE_H

#include "qxrt/MgTypes.h"

/* Left from an editor that this platform never had; their arguments are not looked at. Always 53: not supported. */
QX_EXPORT MgErr CINCopyWizardTemplate(void);
QX_EXPORT MgErr CINGetObjType(void);
QX_EXPORT MgErr CINGetWizardData(void);
QX_EXPORT MgErr CINSetWizardData(void);

#endif
