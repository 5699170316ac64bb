#include "qxrt/ExternalCode.h"

MgErr CINCopyWizardTemplate() {
    return kErrNotSupported;
}
MgErr CINGetObjType() {
    return kErrNotSupported;
}
MgErr CINGetWizardData() {
    return kErrNotSupported;
}
MgErr CINSetWizardData() {
    return kErrNotSupported;
}
