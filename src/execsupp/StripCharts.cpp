/*
 * Appends new data to the histories of strip charts, whose records lie in a program's data space
 * at given offsets. The writers for flat values, waveforms and two-dimensional data each find the
 * record, take its mutex and hand its element size, data offset and counter to the matching
 * history routine. Two more entry points only translate an object's number or a type's index and
 * pass the call on. The mutex must be created through the init routine before data is written and
 * destroyed after the last write.
 */
#include "qxrt/Charts.h"

#include "data/ChartHistory.h"
#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ThMutex.h"
#include "tdcore/Above.h"
#include "tdcore/MDTManager.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDMeasureDataImp.h"
#include "typedesc/DSTM.h"
#include "vi/Above.h"
#include "vi/VI.h"

namespace {

StripChartRec* RecordAt(DSHeader* program, int32_t offset) {
    return reinterpret_cast<StripChartRec*>(reinterpret_cast<uint8_t*>(program) + offset);
}

// The type of the waveforms in dynamic data.
TDImpPtr SignalType() {
    IMDTManagerForTDCore* const types = GetMDTManager();
    IMDTBase* const dynamic = types ? types->GetMDTClass(kMDTExpressDynamic) : nullptr;
    const TDRCluster cluster = dynamic ? dynamic->GetClusterTDR().AsCluster() : TDRCluster();
    // The signals are the cluster's first element, expected to be an array, whose element type is
    // the result. If a step on the way finds nothing, the type stays empty, which is not an array,
    // and the warning below follows.
    const TDImpPtr signals = cluster && cluster->NumElts() ? cluster->EltAt(0) : TDImpPtr();
    if (signals.IsArray()) return TDRead<TDArrayImp>(signals)->Elt();
    DbgMsg(kDWarnInternal) << "WfmFromDynamicType: td is not array";
    return {};
}

}  // namespace

// A nonzero init creates the mutex, and zero destroys it. Clearing the field afterwards makes a
// repeated disposal harmless.
MgErr InitDisposeProtectedStripChartRec(DSHeader* program, int32_t record, int32_t init) {
    StripChartRec* const chart = RecordAt(program, record);
    if (init) return ThMutexCreate(&chart->mutex, "StripChart");
    if (chart->mutex) ThMutexDestroy(chart->mutex);
    chart->mutex = nullptr;
    return kErrNone;
}

MgErr WriteVectStripChartHistoryData(DSHeader* program, const void* data, int32_t count, int32_t record,
                                     BasicObject* object, const void* owner, int32_t terminal, int32_t control) {
    if (!count) return kErrNone;
    StripChartRec* const chart = RecordAt(program, record);
    // Held until the function returns, so that the history and its counter change together for
    // others that take the same mutex. With a count of 0 neither the record nor the mutex is
    // touched.
    const ThMutexScope hold(chart->mutex);
    return AppendChartHistory(chart->elementSize, chart->dataOffset, data, count, &chart->added,
                              {program->vi, object, owner, terminal, control});
}

MgErr WriteVectStripChartHistoryDataUID(DSHeader* program, const void* data, int32_t count, int32_t record,
                                        uint32_t object, const void* owner, int32_t terminal, int32_t control) {
    // The object is looked up only when there is data, a nonzero number and a VI to search.
    // Otherwise null goes on, and any data is still appended.
    BasicObject* const chart = count && object && program->vi ? VIUIDToObj(program->vi, object) : nullptr;
    return WriteVectStripChartHistoryData(program, data, count, record, chart, owner, terminal, control);
}

// The type is read only when there is data, and must then not be null. No object is passed along,
// in contrast to the flat writer.
MgErr WriteNonFlatVectStripChartHistoryData(DSHeader* program, const void* data, int32_t count, int32_t record,
                                            const TDImpPtr* type, const void* owner, int32_t terminal,
                                            int32_t control) {
    if (!count) return kErrNone;
    StripChartRec* const chart = RecordAt(program, record);
    const ThMutexScope hold(chart->mutex);
    return AppendWaveformChartHistory(chart->elementSize, chart->dataOffset, data, count, &chart->added, *type,
                                      {program->vi, nullptr, owner, terminal, control});
}
MgErr WriteNonFlatVectChartHistoryData(DSHeader* program, const void* data, int32_t count, int32_t record,
                                       const DSTM* types, uint32_t type, const void* owner, int32_t terminal,
                                       int32_t control) {
    // The type is looked up before the count is tested, so the map must exist even for an empty
    // write.
    return WriteNonFlatVectStripChartHistoryData(program, data, count, record, &types->Get(type).type, owner, terminal,
                                                 control);
}

MgErr Write2DStripChartHistoryData(DSHeader* program, UHandle data, int32_t record, uint32_t transpose,
                                   const DSTM* types, uint32_t type, int32_t oneRow, const void* owner,
                                   int32_t terminal, int32_t control) {
    // Only the lowest bit of transpose counts: 3 transposes and 2 does not. Without a map the
    // element type is left empty.
    SpectroInput input{data, types ? types->Get(type).type : TDImpPtr(), (transpose & 1) != 0, oneRow != 0};
    // Dynamic data is a cluster around its signals, so the type of one waveform takes its place.
    // This happens before the mutex is taken, since it doesn't touch the record.
    if (input.element.IsExpressDynamic()) input.element = SignalType();
    StripChartRec* const chart = RecordAt(program, record);
    const ThMutexScope hold(chart->mutex);
    return SpectroAccum(chart->elementSize, chart->dataOffset, input, &chart->added,
                        {program->vi, nullptr, owner, terminal, control});
}
