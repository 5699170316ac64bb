/* Values as texts, for the programs that show them as probes.
 *
 *     void PrintValue(const VirtualInstrument* probe, const double* value) {
 *         LStrHandle shown = NULL;
 *         if (!GetToProbeString(probe, types, 1, value, 200, &shown)) printf("%.*s\n", (*shown)->cnt, (*shown)->str);
 *     }
 */
#ifndef QXRT_PROBES_H
#define QXRT_PROBES_H

#include "qxrt/Execution.h"

#ifdef __cplusplus
class DSTM;
extern "C" {
#else
typedef struct DSTM DSTM;
#endif

/* Only the development system has probes for channels. Here any connector pane matches, there are no probes, and
 * code that waits for one continues at once. */
QX_EXPORT void ValidateRequestedConpaneMatchesChannelProbeConpane(uint64_t, uint64_t, uint64_t, uint8_t* matches);
QX_EXPORT void* GetAddressOfChannelProbeRefnum(void);
QX_EXPORT int32_t MakeNewChannelProbeRefnum(QE* waiting);

/* Makes the text of a value with at most "maximum" bytes; index is that of its type. 1035, with a text that says so:
 * the VI shows no values of others; 1: there is no room. */
QX_EXPORT MgErr GetToProbeString(const VirtualInstrument* probe, const DSTM* types, uint32_t index, const void* data,
                                 uint32_t maximum, LStrHandle* text);

#ifdef __cplusplus
}
#endif
#endif
