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

/* Registers a type. Names of instruments and variables become texts. -356040: the text describes no type. */
QX_EXPORT MgErr registerTDR(const char* text, uint32_t length, uint32_t version, uint32_t* refnum);
QX_EXPORT MgErr unregisterTDR(uint32_t refnum); /* -356041: unknown refnum */
QX_EXPORT uint32_t getDataSize(uint32_t refnum);

/* Convert values to text and back. The value owns nothing after it has been serialized. */
QX_EXPORT MgErr serializePropertyValue(uint32_t refnum, uint32_t version, LStrHandle* text, void* value);
QX_EXPORT MgErr deserializePropertyValue(uint32_t refnum, uint32_t version, const char* text, uint32_t length,
                                         void* value);

/* Parameters of a method: a cluster, some of whose elements are pointers to values. These values have texts of their
 * own, in the same order. The block and the values are DSNewPtr blocks, which release disposes. -356012: not a
 * cluster, -356045: the texts belong to another cluster. */
QX_EXPORT MgErr serializeInvokeMethodParameters(uint32_t refnum, uint32_t version, uint8_t release, LStrHandle* text,
                                                LStrArrayHandle* pointerTexts, void* block);
QX_EXPORT MgErr deserializeInvokeMethodParameters(uint32_t refnum, uint32_t version, uint8_t unused, LStrHandle text,
                                                  LStrArrayHandle pointerTexts, void** block);
QX_EXPORT MgErr zd_variable_dynamic_remconf_DetermineTargetSpecificPath(void); /* not on this platform: always 42 */

#ifdef __cplusplus
}
#endif

#endif
