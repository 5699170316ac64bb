/* These functions exist for libraries that report which features are used. They record nothing, and ignore their
 * arguments.
 *
 *     CountUsage(); // does nothing
 */
#ifndef QXRT_USAGELOGGING_H
#define QXRT_USAGELOGGING_H

#include "qxrt/MgTypes.h"

QX_EXPORT void LogFeatureUsage(void);
QX_EXPORT void LogEveryFeatureUsage(void);
QX_EXPORT void CountUsage(void);
QX_EXPORT void LogHardwareData(void);
QX_EXPORT void LogQXActionWithGAttributes(void);

#endif
