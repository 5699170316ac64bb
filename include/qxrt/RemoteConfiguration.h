/* How a controller's configuration travels between machines: values as hexadecimal text, of types that were registered
 * before. version: of the engine whose saved form it is. Nothing is thrown.
 *
 *     uint32_t SizeOfValue(const char* text, uint32_t length) { // a type as text, as other machines send it
 *         uint32_t type, size = 0;
 *         if (!registerTDR(text, length, 0x22308000, &type)) {
 *             size = getDataSize(type);
 *             unregisterTDR(type);
 *         }
 *         return size;
 *     }
 */
#ifndef QXRT_REMOTECONFIGURATION_H
#define QXRT_REMOTECONFIGURATION_H

#include "qxrt/Strings.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Names of instruments and variables become texts. -356040: the text is no type. */
QX_EXPORT MgErr registerTDR(const char* text, uint32_t length, uint32_t version, uint32_t* refnum);
QX_EXPORT MgErr unregisterTDR(uint32_t refnum); /* -356041: no such refnum */
QX_EXPORT uint32_t getDataSize(uint32_t refnum);

/* The value owns nothing afterwards. */
QX_EXPORT MgErr serializePropertyValue(uint32_t refnum, uint32_t version, LStrHandle* text, void* value);
QX_EXPORT MgErr deserializePropertyValue(uint32_t refnum, uint32_t version, const char* text, uint32_t length,
                                         void* value);

/* A block is a cluster of parameters, some of which are pointers to values: those have texts of their own, in order.
 * It and they are DSNewPtr blocks, and go when they are released. -356012: no cluster, -356045: texts of another
 * one. */
QX_EXPORT MgErr serializeInvokeMethodParameters(uint32_t refnum, uint32_t version, uint8_t release, LStrHandle* text,
                                                LStrArrayHandle* pointerTexts, void* block);
QX_EXPORT MgErr deserializeInvokeMethodParameters(uint32_t refnum, uint32_t version, uint8_t unused, LStrHandle text,
                                                  LStrArrayHandle pointerTexts, void** block);
QX_EXPORT MgErr zd_variable_dynamic_remconf_DetermineTargetSpecificPath(void); /* 42: not on this platform */

#ifdef __cplusplus
}
#endif

#endif
