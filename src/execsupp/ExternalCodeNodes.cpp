#include "qxrt/ExternalCode.h"

static constexpr MgErr kNotSupported = 53;

MgErr CINCopyWizardTemplate() {
    return kNotSupported;
}
MgErr CINGetObjType() {
    return kNotSupported;
}
MgErr CINGetWizardData() {
    return kNotSupported;
}
MgErr CINSetWizardData() {
    return kNotSupported;
}
