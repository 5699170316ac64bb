/*
 * Gives the usage logging calls empty bodies, so they record nothing.
 */
#include "qxrt/UsageLogging.h"

void LogFeatureUsage() {}
void LogEveryFeatureUsage() {}
void CountUsage() {}
void LogHardwareData() {}
void LogQXActionWithGAttributes() {}
