// Flex data: the byte form in which values go to modules that share no types with the engine.
#pragma once
#include "mgcore/MgTypes.h"
#include "wuq_shared/zd/pemso/IUnknown.h"

class QxVariant;

MgErr ReadFlexIntoVariant(const void* bytes, int64_t length, QxVariant* variant, uint8_t flag);
MgErr WriteFlexFromVariant(const QxVariant& variant, IZDBlob* blob);
