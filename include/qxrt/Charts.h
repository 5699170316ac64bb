/* Values that programs write to charts. A program keeps the history of each chart in its data space, with a mutex that
 * the panel takes as well. Offsets are those of the history's record; object is the chart's number on the panel, or 0.
 * The last three arguments say how panels on other machines know the chart.
 *
 *     const double newest[2] = {1.5, 1.6};
 *     const int32_t history = 0x340; // where the compiler has put the chart's record
 *     WriteVectStripChartHistoryData(program, newest, 2, history, NULL, NULL, 0, 0);
 */
#ifndef QXRT_CHARTS_H
#define QXRT_CHARTS_H

#include "qxrt/Execution.h"

#ifdef __cplusplus
class DSTM;
class TDImpPtr;
class BasicObject;
#else
typedef struct DSTM DSTM;
typedef struct TDImpPtr TDImpPtr;
typedef struct BasicObject BasicObject;
#endif

#ifdef __cplusplus
extern "C" {
#endif

QX_EXPORT MgErr InitDisposeProtectedStripChartRec(DSHeader* program, int32_t record, int32_t init);

/* Add elements that own nothing. */
QX_EXPORT MgErr WriteVectStripChartHistoryDataUID(DSHeader* program, const void* data, int32_t count, int32_t record,
                                                  uint32_t object, const void* owner, int32_t terminal,
                                                  int32_t control);
QX_EXPORT MgErr WriteVectStripChartHistoryData(DSHeader* program, const void* data, int32_t count, int32_t record,
                                               BasicObject* chart, const void* owner, int32_t terminal,
                                               int32_t control);
/* Add waveforms. */
QX_EXPORT MgErr WriteNonFlatVectStripChartHistoryData(DSHeader* program, const void* data, int32_t count,
                                                      int32_t record, const TDImpPtr* type, const void* owner,
                                                      int32_t terminal, int32_t control);
QX_EXPORT MgErr WriteNonFlatVectChartHistoryData(DSHeader* program, const void* data, int32_t count, int32_t record,
                                                 const DSTM* types, uint32_t type, const void* owner, int32_t terminal,
                                                 int32_t control);
/* Adds a matrix to an intensity chart. transpose: the columns of the matrix are the rows of the chart. types and
 * type describe the elements if these own something. oneRow: an array of waveforms is one row. */
QX_EXPORT MgErr Write2DStripChartHistoryData(DSHeader* program, UHandle data, int32_t record, uint32_t transpose,
                                             const DSTM* types, uint32_t type, int32_t oneRow, const void* owner,
                                             int32_t terminal, int32_t control);

#ifdef __cplusplus
}
#endif

#endif
