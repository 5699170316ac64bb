/*
 * Keeps the past values of charts in two rings for each chart: one that programs fill, and one
 * that the panel reads. Writers append to the first while they hold the record's mutex; readers
 * first move the new entries over with TakeAdded and then work on the second. A ChartHistory
 * object registers its record while it lives, and during that time nothing is moved, so its
 * pointers into the ring stay good. Entries are numbers, clusters, waveforms or rows of these, and
 * TypeOfEntries finds out which from the chart's type. Beside its entries a ring counts how many
 * there have ever been, so an entry keeps its number, which is its x in charts without waveforms.
 */
#include "graphs/ChartHistories.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <new>
#include <utility>

#include "bindings/Above.h"
#include "data/ChartHistory.h"
#include "data/DataManager.h"
#include "execsys/CodeProcs.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/VIExecution.h"
#include "graphs/Above.h"
#include "graphs/Charts.h"
#include "graphs/Graph.h"
#include "graphs/PlotKinds.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureDataImp.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

namespace {

// Serves as the y of an extra point between two waveforms that lie apart, to mark a gap in the
// line.
constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();

// The records whose panel's ring a ChartHistory points into now: that ring must stay as it is.
std::vector<const StripChartRec*> gRecordsInUse;

DSHeader* ProgramOf(const StdGraph* chart) {
    return ProgramOf(HeapGetVI(chart->heap));
}

// The type of a history's entry, or of the elements when entries are rows.
struct EntryType {
    TDImpPtr element;  // a number, a cluster of numbers or a waveform
    int32_t kind;      // PlotDataKind
    bool hasRows;
};
EntryType TypeOfEntries(const StdGraph* chart) {
    TDImpPtr plotted = ObjGetTDR(chart);
    EntryType type = {plotted, ClassifyPlotData(chart->graphType, &plotted), false};
    type.hasRows = type.kind == kChartRows || type.kind == kChartWaveforms || type.kind == kIntensityChartRows;
    // Dynamic data is replaced by the type of what it holds. The loop after this then takes off
    // array types until a single element is left.
    if (type.element.IsExpressDynamic()) type.element = GetEltTDR(MeasureElementTD(type.element), 0);
    while (type.element.IsArray()) type.element = TDImpPtr(GetEltTDRFromContainer(type.element));
    return type;
}
bool IsWaveformKind(int32_t kind) {
    return kind == kChartWaveform || kind == kChartWaveforms;
}

// Reads a number from the head of a ring's buffer: word 0 is the capacity, word 1 the length of a
// row if entries are rows. A missing or short buffer and negative numbers give 0, so callers can
// take 0 as not set up.
int32_t WordOf(const ChartHistoryRing& ring, int32_t index) {
    if (!ring.buffer || !*ring.buffer || DSGetHandleSize(ring.buffer) < int64_t{index + 1} * 4) return 0;
    return std::max(reinterpret_cast<const int32_t*>(*ring.buffer)[index], 0);
}
int32_t CapacityOf(const ChartHistoryRing& ring) {
    return WordOf(ring, 0);
}
// The size of an entry in bytes. 0 when the ring's elements have another type, or its buffer is too small for its
// capacity.
int64_t EntrySize(const StripChartRec& record, const ChartHistoryRing& ring, const EntryType& type) {
    if (record.elementSize < 1 || uint32_t(record.elementSize) != type.element.DataSize()) return 0;
    const int64_t size = int64_t{record.elementSize} * (type.hasRows ? WordOf(ring, 1) : 1);
    const int32_t capacity = CapacityOf(ring);
    // Rows need a head of 8 bytes for two words, other entries one of 4. A smaller offset would
    // put the entries on top of it.
    if (!size || size > INT32_MAX || !capacity || record.dataOffset < (type.hasRows ? 8 : 4)) return 0;
    // With rows of three 8-byte numbers an entry has 24 bytes. With 1024 slots and an offset of 8,
    // the buffer needs 8 + 24576 = 24584 bytes.
    return record.dataOffset + size * capacity <= DSGetHandleSize(ring.buffer) ? size : 0;
}

// Appends a row of waveforms, as an array that borrows them.
MgErr AppendWaveformRow(const StripChartRec& record, const uint8_t* row, int32_t length, ChartHistoryRing* ring,
                        const TDImpPtr& element) {
    // The array begins with its length in 4 bytes. The waveforms follow where their alignment
    // allows.
    const size_t offset = element.AlignOffset(4), bytes = size_t(length) * size_t(record.elementSize);
    AutoDSHandle<> array(DSNewHClr(offset + bytes));
    if (!array) return kErrNoMemory;
    std::memcpy(*array.Get(), &length, sizeof length);
    // Copies only the waveforms' own bytes, not the data that they refer to. That data still
    // belongs to the source.
    std::memcpy(*array.Get() + offset, row, bytes);
    SpectroInput input;
    input.array = array.Get();
    input.element = element;
    input.oneRow = true;
    return SpectroAccum(record.elementSize, record.dataOffset, input, ring, {});
}

// Makes the ring that the panel reads: empty, but with the layout of the ring that the program fills.
bool MakeShownRing(StripChartRec* record, const EntryType& type) {
    const ChartHistoryRing& added = record->added;
    ChartHistoryRing& shown = record->shown;
    const bool fits = CapacityOf(shown) == CapacityOf(added) && (!type.hasRows || WordOf(shown, 1) == WordOf(added, 1));
    // Capacity and length of a row must agree with the program's ring, and the buffer must be
    // large enough for them. Then the ring and its entries are kept.
    if (fits && EntrySize(*record, shown, type)) return true;
    const bool hasWaveforms = IsWaveformKind(type.kind);
    // The ring is replaced when a row with the new length comes.
    if (CapacityOf(shown) && hasWaveforms) return type.hasRows;
    // Rows of waveforms get only the space before the first slot, since their slots are made when
    // a row comes. Other kinds get a buffer as large as the program's.
    const size_t header = type.hasRows ? 8 : 4, bytes = type.hasRows && hasWaveforms
                                                            ? size_t(record->dataOffset)
                                                            : size_t(DSGetHandleSize(added.buffer));
    // A ring of waveforms that has a capacity doesn't get here, so no entry with data outside the
    // buffer is lost with it.
    DSDisposeHandle(shown.buffer);
    shown = {};
    shown.buffer = DSNewHClr(bytes);
    if (!shown.buffer) return false;
    // For rows of waveforms only the capacity is copied. The length stays 0, which tells that no
    // row has come yet.
    std::copy_n(*added.buffer, type.hasRows && hasWaveforms ? 4 : header, *shown.buffer);
    return true;
}

// Sets up the record of a program that doesn't know the chart's length: the chart gets the usual length.
void SetUpRecordLocked(StripChartRec* record, const EntryType& type) {
    constexpr int32_t kUsualCapacity = 1024;
    ChartHistoryRing& added = record->added;
    // A ring with a capacity has been set up before and keeps its layout. The caller holds the
    // mutex.
    if (CapacityOf(added) || type.kind == kNotPlottable) return;
    const uint32_t size = type.element.DataSize();
    if (!record->elementSize) record->elementSize = int32_t(size);
    if (!record->dataOffset) record->dataOffset = int16_t(type.element.AlignOffset(type.hasRows ? 8 : 4));
    // Sizes that a program has set itself are kept above. If they don't suit the chart's type, the
    // ring stays without a capacity and counts as empty.
    if (record->elementSize != int32_t(size) || record->dataOffset < 4) return;
    const size_t slots = type.hasRows ? 0 : size_t{kUsualCapacity} * size;  // rows tell their length later
    // For 8-byte numbers this is the offset plus 1024 * 8 = 8192 bytes.
    if (DSSetHSzOrNewHClr(&added.buffer, size_t(record->dataOffset) + slots)) return;
    // Written last: a capacity other than 0 means that the buffer exists.
    reinterpret_cast<int32_t*>(*added.buffer)[0] = kUsualCapacity;
}

// The caller holds the mutex. Only the counters go back to 0; buffers, capacity and the length of
// a row stay, so new entries fit without a new setup.
void EmptyLocked(const StdGraph* chart, StripChartRec* record) {
    for (ChartHistoryRing* const ring : {&record->shown, &record->added}) ring->total = ring->held = ring->position = 0;
    ForgetChartPicture(chart);
}

// Moves the new entries from the program's ring to the panel's, unless somebody reads that one.
void TakeAdded(const StdGraph* chart, StripChartRec* record, const EntryType& type) {
    // When a reader uses the panel's ring, the new entries simply wait in the program's ring for a
    // later call.
    if (!record->mutex || std::count(gRecordsInUse.begin(), gRecordsInUse.end(), record)) return;
    const ThMutexScope hold(record->mutex);
    SetUpRecordLocked(record, type);
    ChartHistoryRing& added = record->added;
    // The old total is kept to recognise at the end that the history has begun anew.
    const int64_t size = EntrySize(*record, added, type), before = record->shown.total;
    const int32_t capacity = CapacityOf(added), count = std::min(added.held, capacity);
    // The panel's ring is prepared only when there is something to move, and nothing is taken from
    // the program's ring if that fails.
    if (count < 1 || !size || !MakeShownRing(record, type)) return;
    ChartHistoryRing& shown = record->shown;
    // The position is the slot for the next entry, so the oldest new one lies count slots before
    // it. Position 2, 5 entries and capacity 8 give -3, which becomes slot 5; the entries are in
    // slots 5, 6, 7, 0 and 1. The second remainder is needed because % keeps the sign in C++.
    const int32_t first = ((added.position - count) % capacity + capacity) % capacity;
    // Waveforms that go back in time, and rows of another length, replace all that the program has added before, and
    // begin anew in the first slot.
    if (!first && count < capacity && (type.hasRows || type.kind == kChartWaveform))
        shown.total = shown.held = shown.position = 0;
    // A total of 1500 with 1024 entries left means 476 lost ones.
    const int32_t lost = std::max(added.total - count, 0);  // entries that the ring had no room for
    // Lost entries count in the total, so that the later ones keep their numbers. They are left
    // out if the sum would exceed an int32_t.
    if (lost <= INT32_MAX - count - shown.total) shown.total += lost;
    const auto append = [&](int32_t slot, int32_t entries) {
        const uint8_t* const from = *added.buffer + record->dataOffset + slot * size;
        if (type.kind == kChartWaveform) {
            AppendWaveformChartHistory(int32_t(size), record->dataOffset, from, entries, &shown, type.element, {});
        } else if (type.kind == kChartWaveforms) {
            // Rows of waveforms go over one at a time, since AppendWaveformRow builds an array for
            // a single row.
            for (int32_t i = 0; i < entries; i++)
                AppendWaveformRow(*record, from + i * size, WordOf(added, 1), &shown, type.element);
        } else {
            AppendChartHistory(int32_t(size), record->dataOffset, from, entries, &shown, {});
        }
    };
    // The entries may run over the end of the ring, so they are moved in up to two parts. In the
    // example above, 3 come from slot 5 on, then 2 from slot 0 on.
    const int32_t untilEnd = std::min(count, capacity - first);
    append(first, untilEnd);
    if (count > untilEnd) append(0, count - untilEnd);
    // The entries now count as taken. The position stays, so that the program goes on writing
    // behind them.
    added.held = added.total = 0;
    // The next entries would otherwise begin in slot 0, which the test above takes for a new
    // beginning. With a single slot there is no other place, and 1 % 1 leaves it at 0.
    if (!added.position) added.position = 1 % capacity;  // the next entries don't begin anew
    // After 100 entries, 5 more normally give 105. If the counters were reset on the way, the
    // total is only 5, and both the old picture and what was sent before no longer fit.
    const bool isNewHistory = shown.total < before + lost + count;
    if (!isNewHistory) return;
    ForgetChartPicture(chart);
    SendWholeHistory(chart);
}

}  // namespace

// Tries the sources in order: an offset that the chart knows, the type's number from the saved
// panel, the histories of the control that owns the chart, and last the chart's own record. The
// result can be null, and a record that is found may still lack its mutex or buffers.
StripChartRec* FindChartRecord(const StdGraph* chart) {
    DSHeader* const program = ProgramOf(chart);
    if (!program || !program->isInitialised) return nullptr;
    if (chart->histDSOffset) return ChartRecordAt(program, chart->histDSOffset);
    const auto item = uint32_t(std::max(chart->histTDOffset, 0));  // the type's number in the saved panel
    const uint32_t place =
        item && program->typeMap ? DSItemOffset(program, item, sizeof(StripChartRec), alignof(StripChartRec)) : 0;
    // The size is compared because the number could belong to a type of another kind in this
    // program.
    if (place && program->typeMap->Get(item).type.DataSize() == sizeof(StripChartRec))
        return ChartRecordAt(program, place);
    // The search by control takes its first history, which can stand only for a chart that is the
    // control itself, not for one inside it.
    if (!IsTopLevelDDO(chart, true)) return nullptr;
    const auto* const controller = static_cast<const FPDCO*>(GetOwningFPDCO(chart));
    const auto histories = ChartHistoriesOf(program, controller->GetDCOIndex());
    return histories.empty() ? chart->ownHistory : ChartRecordAt(program, histories.front().offset);
}

void EmptyChartHistory(const StdGraph* chart) {
    StripChartRec* const record = FindChartRecord(chart);
    if (!record || !record->mutex) return;
    const ThMutexScope hold(record->mutex);
    EmptyLocked(chart, record);
}

// Writes the entries to the array, the oldest first, and converts them to the type of its
// elements. A history that isn't set up gives an empty array and no error.
MgErr ReadChartHistory(const StdGraph* chart, const QXDataPtr& out) {
    StripChartRec* const record = FindChartRecord(chart);
    if (!record || !out.data || !out.type.IsArray()) return kErrBadArg;
    const EntryType type = TypeOfEntries(chart);
    // Must come before the ring is measured, since it may replace the buffer and adds the newest
    // entries.
    TakeAdded(chart, record, type);
    const ChartHistoryRing& ring = record->shown;
    const int64_t size = EntrySize(*record, ring, type);
    // The total also counts entries that have been overwritten. After 1500 entries in a ring of
    // 1024, the newest 1024 are read.
    const int32_t capacity = CapacityOf(ring), count = size ? std::clamp(ring.total, 0, capacity) : 0;
    const int32_t length = type.hasRows ? WordOf(ring, 1) : 1;
    const bool isTable = out.type.NumDims() == 2;
    // Programs may write the table with rows and columns exchanged.
    const bool isTransposed = isTable && !IsWaveformKind(type.kind) && chart->graphData &&
                              chart->graphData->flags & GraphPrivateData::kTransposed;
    QXDataPtr array = out;
    // The sizes are set even when there are no entries, so that old contents of the array don't
    // remain.
    if (type.hasRows && !isTable) {  // the array has an element for each row
        if (const MgErr err = array.SetArraySize(count)) return err;
    } else if (isTable) {
        if (const MgErr err = isTransposed ? array.SetArraySize2D(length, count) : array.SetArraySize2D(count, length))
            return err;
    } else if (const MgErr err = array.SetArraySize(count)) {
        return err;
    }
    if (!count) return kErrNone;
    const TDImpPtr& element = GetEltTDRFromContainer(out.type);
    const size_t elementSize = element.DataSize();
    auto* const first = static_cast<uint8_t*>(array.ArrayElementPtr().data);
    for (int32_t i = 0; i < count; i++) {
        const int32_t slot = ((ring.position - count + i) % capacity + capacity) % capacity;
        const uint8_t* const entry = *ring.buffer + record->dataOffset + slot * size;
        if (type.hasRows && !isTable) {
            QXDataPtr row = {element, first + size_t(i) * elementSize};
            // In an array of dynamic values the numbers lie one level deeper, in the first
            // element.
            if (element.IsExpressDynamic()) row = row.Element(0);
            if (!row.type.IsArray()) return kErrBadArg;
            if (const MgErr err = row.SetArraySize(length)) return err;
            for (int32_t k = 0; k < length; k++) {
                const QXDataPtr cell = row.Element(k);
                const uint8_t* const source = entry + k * int64_t{record->elementSize};
                if (const MgErr err = type.element.CopyDataConvert(cell.type, source, cell.data)) return err;
            }
            continue;
        }
        for (int32_t k = 0; k < length; k++) {
            // With 4 entries of length 3, value 2 of entry 1 goes to cell 1 * 3 + 2 = 5. In a
            // transposed table it goes to 2 * 4 + 1 = 9.
            const int64_t cell = isTransposed ? int64_t{k} * count + i : int64_t{i} * length + k;
            const uint8_t* const source = entry + k * int64_t{record->elementSize};
            if (const MgErr err = type.element.CopyDataConvert(element, source, first + size_t(cell) * elementSize))
                return err;
        }
    }
    return kErrNone;
}

// True when the chart shows dynamic data: then its history has a dynamic value for each row.
static bool AreDynamicRows(const StdGraph* chart, const TDImpPtr& values) {
    const bool isArray = values.IsArray() && values.NumDims() == 1;
    const TDImpPtr& row = isArray ? GetEltTDRFromContainer(values) : values;
    return row.IsExpressDynamic() && ObjGetTDR(chart).IsExpressDynamic();
}

// Appends what a program writes: a value, or all values of an array.
static MgErr AppendLocked(const StdGraph* chart, StripChartRec* record, const EntryType& type,
                          const QXDataPtr& values) {
    // The caller holds the mutex. The setup must come before the sizes are compared, since it
    // fills in an element size that is still 0.
    SetUpRecordLocked(record, type);
    if (uint32_t(record->elementSize) != type.element.DataSize()) return kErrBadArg;
    const bool hasWaveforms = IsWaveformKind(type.kind);
    // Unpacks a dynamic value and starts again with what it holds.
    if (values.type.IsExpressDynamic()) return AppendLocked(chart, record, type, values.Element(0));
    const UHandle array = values.type.IsArray() ? *static_cast<const UHandle*>(values.data) : nullptr;
    // An array without a buffer is an empty one: nothing is added, and that isn't an error.
    if (values.type.IsArray() && (!array || !*array)) return kErrNone;
    if (type.hasRows) {
        if (!array) return kErrBadArg;
        SpectroInput input;
        input.array = array;
        // Waveforms have data outside their own bytes, so their type goes along. Plain numbers do
        // without it.
        if (hasWaveforms) input.element = type.element;
        if (AreDynamicRows(chart, values.type))
            input.dynamicData = GetEltTDRFromContainer(values.type);
        else
            input.oneRow = hasWaveforms && values.type.NumDims() == 1;
        input.transposed = chart->graphData && chart->graphData->flags & GraphPrivateData::kTransposed;
        return SpectroAccum(record->elementSize, record->dataOffset, input, &record->added, {});
    }
    if (array && values.type.NumDims() != 1) return kErrBadArg;
    // Without an array the value itself is the only entry.
    const int32_t count = array ? int32_t(values.ArrayElementCount()) : 1;
    const void* const first = array ? ArrayElts(values.type, array) : values.data;
    if (type.kind == kChartWaveform)
        return AppendWaveformChartHistory(record->elementSize, record->dataOffset, first, count, &record->added,
                                          type.element, {});
    return AppendChartHistory(record->elementSize, record->dataOffset, first, count, &record->added, {});
}

// Expects a value of exactly the chart's own type. Nothing is converted here, unlike in
// WriteChartHistory.
MgErr AddToChartHistory(const StdGraph* chart, const void* value) {
    StripChartRec* const record = FindChartRecord(chart);
    if (!record || !record->mutex) return kErrBadArg;
    const EntryType type = TypeOfEntries(chart);
    const ThMutexScope hold(record->mutex);
    return AppendLocked(chart, record, type, {ObjGetTDR(chart), const_cast<void*>(value)});
}
void AddValueToChart(const BasicObject* control, const void* value) {
    while (ObjIsKindOf(control, kTypeDefClass)) control = GetWrappedDDO(control);
    // Controls of other kinds, and graphs that aren't charts, are passed over without a message.
    if (!ObjIsKindOf(control, kGraphClass) || !static_cast<const StdGraph*>(control)->IsChart()) return;
    if (const MgErr err = AddToChartHistory(static_cast<const StdGraph*>(control), value))
        DbgMsg(kDWarn) << "A chart can't show a value from the network: " << err;
}

// Tells whether WriteChartHistory can use values of this type, either as they are or after
// conversion.
bool ChartTakesHistory(const StdGraph* chart, const TDImpPtr& values) {
    if (AreDynamicRows(chart, values)) return true;
    const EntryType type = TypeOfEntries(chart);
    const TDImpPtr& given = values.IsArray() ? GetEltTDRFromContainer(values) : values;
    if (type.kind == kNotPlottable && type.element.IsAnalogWaveform()) return false;  // complex ones aren't kept
    const uint32_t dimensions = values.IsArray() ? values.NumDims() : 0;
    const bool isOneRow = IsWaveformKind(type.kind) && dimensions == 1;
    // Rows need a table, apart from the single row of waveforms. Other entries come one by one or
    // in an array with one dimension.
    if (type.hasRows ? dimensions != 2 && !isOneRow : dimensions > 1) return false;
    // Numbers of different types are accepted, because they can be converted.
    if (IsPlottableNumber(given) && IsPlottableNumber(type.element)) return true;
    // Only the second comparison knows that a long number isn't a cluster of short ones.
    if (HasSameLayout(given, type.element) && HasSameLayout(type.element, given)) return true;
    // Clusters and waveforms, too, may have numbers of another type. Only a waveform is converted to one.
    const bool isAlike =
        given.IsAnalogWaveform() ? type.element.IsAnalogWaveform() : given.IsCluster() && type.element.IsCluster();
    return isAlike && !(type.element.CmpTD(given) & kTDUnconvertible);
}

// Replaces the whole history. Checks and conversion come before the old entries are dropped, so
// values that can't be used leave the history as it was.
MgErr WriteChartHistory(const StdGraph* chart, const QXDataPtr& values) {
    StripChartRec* const record = FindChartRecord(chart);
    if (!record || !record->mutex || !ChartTakesHistory(chart, values.type)) return kErrBadArg;
    const EntryType type = TypeOfEntries(chart);
    const TDImpPtr& given = values.type.IsArray() ? GetEltTDRFromContainer(values.type) : values.type;
    // Numbers of another type are converted, also when they are as long.
    const bool isSame = HasSameLayout(given, type.element) && !(given.CmpTD(type.element) & kTDConverts);
    if (!isSame && !AreDynamicRows(chart, values.type)) {
        QXLocalValue converted(values.type.IsArray() ? MakeArrayTD(values.type.NumDims(), type.element) : type.element);
        const MgErr err = converted.CopyFrom(values);
        // The converted values have the chart's element type and so pass the test above, which
        // ends the recursion. The mutex isn't held yet, so the second call can take it.
        return err ? err : WriteChartHistory(chart, converted);
    }
    const ThMutexScope hold(record->mutex);
    EmptyLocked(chart, record);
    // Null data just leaves the history empty.
    return values.data ? AppendLocked(chart, record, type, values) : MgErr{kErrNone};
}
MgErr CopyChartHistory(const StdGraph* from, const StdGraph* to) {
    const EntryType type = TypeOfEntries(from), own = TypeOfEntries(to);
    const bool isSame = type.hasRows == own.hasRows && HasSameLayout(type.element, own.element);
    // Charts with different kinds of entries, or without a record, are left as they are, and this
    // isn't reported as an error.
    if (!isSame || !FindChartRecord(from) || !FindChartRecord(to)) return kErrNone;
    // Rows travel as a table, single entries as an array with one dimension. The elements need no
    // conversion, since both layouts are the same.
    QXLocalArray values(MakeArrayTD(type.hasRows ? 2 : 1, type.element));
    const MgErr err = ReadChartHistory(from, values);
    return err ? err : WriteChartHistory(to, values);
}

// The bytes begin with the sender's total of entries in 4 bytes, the highest first, followed by
// the flattened points.
MgErr AddSentPoints(const StdGraph* chart, const uint8_t* bytes, size_t size) {
    StripChartRec* const record = FindChartRecord(chart);
    const EntryType type = TypeOfEntries(chart);
    if (!record || type.kind == kNotPlottable) return kErrBadArg;
    uint32_t total;
    if (size < sizeof total) return kErrPastEnd;
    std::copy_n(bytes, sizeof total, reinterpret_cast<uint8_t*>(&total));
    // Turns the order of the bytes around: 00 00 05 DC is read as 1500.
    total = __builtin_bswap32(total);
    if (total > INT32_MAX) return kErrBadArg;
    MgErr err = kErrNone;
    const QXLocalValue points(MakeArrayTD(type.hasRows ? 2 : 1, type.element), &err);
    if (err) return err;
    UnflattenDataFromBuffer(bytes + sizeof total, size - sizeof total, points.type, points.data, {}, &err);
    // The mutex has to exist before it can be taken below, and a record that has had no program
    // may lack one.
    if (!err && !record->mutex) err = ThMutexCreate(&record->mutex, "StripChart");
    if (err) return err;
    const UHandle array = *static_cast<const UHandle*>(points.data);
    // An array without a handle holds no points. The total can still be of use then.
    const int32_t* const sizes = array ? reinterpret_cast<const int32_t*>(*array) : nullptr;
    const int32_t count = sizes ? sizes[0] : 0, length = sizes && type.hasRows ? sizes[1] : 1;

    const ThMutexScope hold(record->mutex);
    SetUpRecordLocked(record, type);
    ChartHistoryRing& added = record->added;
    if (uint32_t(record->elementSize) != type.element.DataSize()) return kErrBadArg;
    // Counts both rings, since points that were added before may not have been moved to the
    // panel's ring yet.
    const auto present = [&] { return int64_t{record->shown.total} + added.total; };
    // With 100 entries here and 5 new ones, a sender's total of 20 can't be a continuation of the
    // same history.
    if (present() + count > total) EmptyLocked(chart, record);  // it has been cleared on the other machine
    if (count && length) {
        const auto* const first = static_cast<const uint8_t*>(ArrayElts(points.type, array));
        if (type.kind == kChartWaveform) {
            err = AppendWaveformChartHistory(record->elementSize, record->dataOffset, first, count, &added,
                                             type.element, {});
        } else if (type.kind == kChartWaveforms) {
            const int64_t rowSize = int64_t{record->elementSize} * length;
            for (int32_t i = 0; i < count && !err; i++)
                err = AppendWaveformRow(*record, first + i * rowSize, length, &added, type.element);
        } else if (type.hasRows) {
            err = SpectroAccum(record->elementSize, record->dataOffset, {.array = array}, &added, {});
        } else {
            err = AppendChartHistory(record->elementSize, record->dataOffset, first, count, &added, {});
        }
    }
    // Counts entries that did not arrive, so that numbers agree with the sender's: if 105 are
    // present and the sender has 200, the total grows by 95, and TakeAdded later counts these as
    // lost. Waveforms bring their own times and don't need this.
    if (!err && !IsWaveformKind(type.kind)) added.total += int32_t(std::max<int64_t>(total - present(), 0));
    return err;
}
static void DropPoints(const StdGraph* chart, StripChartRec* record) {
    if (!record->shown.buffer && !record->added.buffer) return;
    const EntryType type = TypeOfEntries(chart);
    for (ChartHistoryRing* const ring : {&record->shown, &record->added}) {
        // Only waveforms refer to data outside the buffer. For other entries the size is set to 0,
        // which skips the loop.
        const int64_t size = IsWaveformKind(type.kind) ? EntrySize(*record, *ring, type) : 0;
        // Goes through all slots, not just the filled ones, and through each waveform of a row.
        // The data that they refer to must be released before the buffer that holds the
        // references.
        for (int64_t at = 0; at < size * CapacityOf(*ring); at += record->elementSize)
            type.element.DeflateDataEx(*ring->buffer + record->dataOffset + at, true);
        DSDisposeHandle(ring->buffer);
        *ring = {};
    }
}
void DropChartRecord(const StdGraph* chart) {
    StripChartRec* const record = FindChartRecord(chart);
    if (!record) return;
    DropPoints(chart, record);
    // The chart's own record keeps its mutex, because DisposeOwnChartRecord destroys that one.
    // Elsewhere null is left behind, so that later calls see that there is no mutex.
    if (record->mutex && record != chart->ownHistory) ThMutexDestroy(std::exchange(record->mutex, nullptr));
}

MgErr MakeOwnChartRecord(StdGraph* chart) {
    auto* const made = new (std::nothrow) StripChartRec{};
    // Without its mutex the record would be of no use, so it is deleted again and the chart stays
    // without one. Deleting null does nothing.
    if (!made || ThMutexCreate(&made->mutex, "StripChart")) {
        delete made;
        return kErrNoMemory;
    }
    chart->ownHistory = made;
    return kErrNone;
}
void DisposeOwnChartRecord(StdGraph* chart) {
    StripChartRec* const own = chart->ownHistory;
    if (!own) return;
    DropPoints(chart, own);
    ThMutexDestroy(own->mutex);
    // Leaves null in the chart, so a second call finds nothing to do.
    delete std::exchange(chart->ownHistory, nullptr);
}

// Opens the history for reading. When something is missing the object stays empty, with no entries
// or no plots.
ChartHistory::ChartHistory(const StdGraph* chart) {
    StripChartRec* const record = FindChartRecord(chart);
    if (!record) return;
    const EntryType type = TypeOfEntries(chart);
    if (type.kind == kNotPlottable) return;
    // Has to come before the record is registered in the next line: for a registered record
    // TakeAdded does nothing.
    TakeAdded(chart, record, type);
    gRecordsInUse.push_back(record);
    m_record = record;
    const ChartHistoryRing& ring = record->shown;
    m_stride = EntrySize(*record, ring, type);
    m_isTimed = IsWaveformKind(type.kind);
    m_element = type.element;
    if (!m_stride) return;
    m_capacity = CapacityOf(ring);
    // One past the number of the newest entry. After 1500 entries the newest is 1499, even when
    // the ring holds just 1024.
    m_end = std::max(ring.total, 0);
    m_position = std::clamp(ring.position, 0, m_capacity - 1);
    m_slots = *ring.buffer + record->dataOffset;
    // Entries count as new until SetShown is called.
    m_isNew = ring.held > 0;

    constexpr int32_t kMostPlots = 1 << 16;
    m_rowLength = type.hasRows ? WordOf(ring, 1) : 1;
    if (type.kind == kIntensityChartRows) {
        // An intensity chart shows its rows as one picture, so it has one plot, and Rows gives
        // access to the whole table.
        m_plots.push_back({0, PlotTypeCode(type.element)});
    } else if (type.element.IsCluster()) {
        // In a cluster each element is a plot, found at its offset within the entry.
        for (uint32_t i = 0; i < type.element.NumElts(); i++)
            m_plots.push_back({type.element.EltOffset(i), PlotTypeCode(GetEltTDR(type.element, i))});
    } else {
        // In a row each value is a plot, at most 65536 of them.
        for (int32_t i = 0; i < std::min(m_rowLength, kMostPlots); i++)
            m_plots.push_back({uint32_t(i) * uint32_t(record->elementSize), PlotTypeCode(type.element)});
    }
    const auto isOutside = [&](const PlotPlace& plot) {
        // A plot must begin inside the entry and have a type that can be read. For waveforms the
        // type is looked up in their samples instead.
        return int64_t{plot.offset} >= m_stride || (!plot.typeCode && !m_isTimed);
    };
    // One bad place removes all plots, so that the numbers of the remaining ones can't shift.
    if (std::any_of(m_plots.begin(), m_plots.end(), isOutside)) m_plots.clear();
}

ChartHistory::~ChartHistory() {
    // Takes out one registration only. If several objects read the same record, it stays protected
    // until the last of them is gone.
    const auto own = std::find(gRecordsInUse.begin(), gRecordsInUse.end(), m_record);
    if (own != gRecordsInUse.end()) gRecordsInUse.erase(own);
}

void ChartHistory::SetShown() const {
    if (m_record) m_record->shown.held = 0;
}

// With 1500 entries, capacity 1024 and position 476, entry 1499 lies 1 back, in slot 475. The
// oldest, 476, lies 1024 back: -548 becomes slot 476. The entry must still be in the ring, or the
// slot holds a newer one.
int32_t ChartHistory::SlotOf(int64_t entry) const {  // m_position is the slot for the next entry
    const int64_t back = m_end - entry;
    return int32_t(((m_position - back) % m_capacity + m_capacity) % m_capacity);
}

// Calls function(first, count) for runs of entries that are adjacent in memory.
template <class Function>
void ChartHistory::ForEachRun(int64_t first, int64_t end, const Function& function) const {
    while (first < end) {
        const int32_t slot = SlotOf(first);
        // A run ends at the range's end or at the last slot. With capacity 8, five entries from
        // slot 5 on give a run of 3 and, from slot 0, one of 2.
        const int64_t count = std::min<int64_t>(end - first, m_capacity - slot);
        function(first, count);
        first += count;
    }
}

ChartHistory::WaveformView ChartHistory::Waveform(int32_t plot, int64_t entry) const {
    const PlotValue value = {m_element, At(entry) + m_plots[size_t(plot)].offset};
    const PlotArray samples = value.Element(2).Array();
    const ValueRun run = samples.Run();
    // Samples of an unknown type give a count of 0, so callers skip such a waveform like an empty
    // one. The view points into the ring and is valid only while this object lives.
    return {value.Element(0).Number(), value.Element(1).Number(), run, run.typeCode ? samples.Count() : 0};
}

// Returns a place inside the ring, not a copy. For waveforms it is the last sample of the newest
// one, or nothing if that one is empty.
QXDataPtr ChartHistory::NewestValue(int32_t plot) const {
    if (!m_end || plot < 0 || plot >= PlotCount()) return {};
    const PlotValue value = {m_element, At(m_end - 1) + m_plots[size_t(plot)].offset};
    if (!m_isTimed)
        return {m_element.IsCluster() ? GetEltTDR(m_element, uint32_t(plot)) : m_element,
                const_cast<uint8_t*>(value.data)};
    const PlotArray samples = value.Element(2).Array();
    if (samples.Count() < 1) return {};
    return {*samples.type, const_cast<uint8_t*>(samples.At(samples.Count() - 1).data)};
}

const QxVariant* ChartHistory::LastAttributes(int32_t plot) const {
    constexpr uint32_t kAttributes = 4;
    const QxVariant* attributes = nullptr;
    if (!m_isTimed || !m_end) return nullptr;
    // The plot isn't checked here and must be below PlotCount().
    const PlotValue waveform = {m_element, At(m_end - 1) + m_plots[size_t(plot)].offset};
    const PlotValue variant = waveform.Element(kAttributes);
    if (variant.type.IsVariant() && variant.data) std::memcpy(&attributes, variant.data, sizeof attributes);
    return attributes;
}

// Shows the whole ring as a table in the order of its slots, so the oldest row needn't be the
// first, and slots that were not filled yet are included. The view refers to m_element and must
// not outlive this object.
PlotArray ChartHistory::Rows() const {
    PlotArray view;
    if (!m_slots) return view;
    view.type = &m_element;
    view.first = m_slots;
    view.size = m_element.DataSize();
    view.sizes[0] = m_capacity;
    view.sizes[1] = m_rowLength;
    return view;
}

ChartHistory::Span ChartHistory::XSpan() const {
    // An empty span has first above last. It also lets the first waveform found below replace both
    // ends.
    Span span = {std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity()};
    if (!m_end) return span;
    if (!m_isTimed) return {double(First()), double(m_end - 1)};
    for (int32_t plot = 0; plot < PlotCount(); plot++) {
        // Goes from one end of the history towards the other until a waveform with samples is
        // found, because empty ones have no place on the x scale.
        const auto nearest = [&](int64_t entry, int64_t step) {
            WaveformView found = {};
            for (; entry >= First() && entry < m_end && !found.count; entry += step) found = Waveform(plot, entry);
            return found;
        };
        const WaveformView oldest = nearest(First(), 1), newest = nearest(m_end - 1, -1);
        // A single start or end that isn't finite would spoil the span for the other plots.
        if (!oldest.count || !std::isfinite(oldest.start) || !std::isfinite(newest.End())) continue;
        span.first = std::min(span.first, oldest.start);
        span.last = std::max(span.last, newest.End());
    }
    return span;
}

// Finds the samples between two values of x. Without a usable step only the waveform's last sample counts.
void ChartHistory::WaveformView::Find(double from, double to, int32_t* first, int32_t* last) const {
    // Expects at least one sample, which callers check. With a count of 0 this would be -1.
    const int32_t end = count - 1;
    *first = step < 0 ? 0 : end;
    *last = end;
    // From here on the range is rounded outwards. For a start of 10, a step of 0.5 and 20 samples,
    // the range 11.2 to 12.1 gives floor(2.4) = 2 and ceil(4.2) = 5, one sample more on each side.
    // The limits are applied before the conversion to int32_t, which a huge quotient would
    // overflow.
    if (!(step > 0) || !std::isfinite(step)) return;
    *first = int32_t(std::clamp(std::floor((from - start) / step), 0.0, double(end)));
    *last = int32_t(std::clamp(std::ceil((to - start) / step), 0.0, double(end)));
}

// Goes back from the newest entry to the first waveform that has samples and begins at or before
// x. If there is none, the oldest entry is the answer.
int64_t ChartHistory::FirstBefore(int32_t plot, double x) const {
    int64_t entry = m_end - 1;
    while (entry > First()) {
        const WaveformView waveform = Waveform(plot, entry);
        if (waveform.count && waveform.start <= x) break;
        entry--;
    }
    return std::max(entry, First());
}

void ChartHistory::Read(int32_t plot, double from, double to, double shift, ChartSamples* out) const {
    // This form of the comparison also rejects NaN.
    if (!m_end || !(from <= to)) return;
    if (!m_isTimed) {
        const double oldest = double(First()), newest = double(m_end - 1);
        if (from > newest + 1 || to < oldest - 1) return;
        // Rounds outwards, so that lines reach the edges: 600.3 to 610.2 reads entries 600 to 611,
        // if the ring has them.
        const auto first = int64_t(std::max(std::floor(from), oldest)), last = int64_t(std::min(std::ceil(to), newest));
        if (last < first) return;
        const PlotPlace& place = m_plots[size_t(plot)];
        const size_t before = out->y.size();
        out->x.resize(before + size_t(last - first) + 1);
        // Both lists grow together, and new samples go behind those that are already there.
        out->y.resize(out->x.size());
        size_t at = before;
        ForEachRun(first, last + 1, [&](int64_t entry, int64_t count) {
            // Values are read in one go for the run. This must come before the loop, which moves
            // the common index on while it fills in x.
            ValueRun{At(entry) + place.offset, m_stride, place.typeCode}.Read(0, int32_t(count), &out->y[at]);
            for (int64_t i = 0; i < count; i++) out->x[at++] = double(entry + i) + shift;
        });
        return;
    }
    // Includes one sample before the range, so that the line begins outside of it.
    WaveformView before = {};
    // The range can begin in the middle of this waveform, whose start lies at or before it.
    const int64_t begin = FirstBefore(plot, from);
    for (int64_t entry = begin - 1; entry >= First() && !before.count; entry--) before = Waveform(plot, entry);
    const size_t start = out->x.size();
    if (before.count) out->Add(before.End() + shift, before.samples.Value(before.count - 1));
    for (int64_t entry = begin; entry < m_end; entry++) {
        const WaveformView waveform = Waveform(plot, entry);
        if (!waveform.count) continue;
        const double missing = before.count ? waveform.start - before.End() : 0;
        // A waveform with one sample has no telling step, so no gap is looked for beside it.
        const bool isSingle = waveform.count == 1 || before.count == 1;
        // With a step of 0.1 and an end at 5.0, a start at 5.1 continues the line, while one at
        // 5.4 misses 0.4, more than three steps, and makes a gap. A start before the old end does
        // so as well.
        const bool isGap = before.count && !isSingle && (missing < 0 || missing >= 3 * before.step);
        // The gap needs a point of this call before it, or there is no line to interrupt. It
        // repeats the last x, which keeps the x values in order.
        if (isGap && out->x.size() > start) out->Add(out->x.back(), kNoNumber);
        int32_t first, last;
        waveform.Find(from, to, &first, &last);
        for (int32_t i = first; i <= last; i++) out->Add(waveform.At(i) + shift, waveform.samples.Value(i));
        // Tested after the samples are added: the first sample beyond the range is still needed
        // for the line to leave it.
        if (waveform.start > to) break;
        before = waveform;
    }
}

// Widens least and most by the values between from and to. As found tells whether they hold
// anything yet, several calls can share them.
void ChartHistory::FindExtremes(int32_t plot, double from, double to, bool positiveOnly, double* least, double* most,
                                bool* found) const {
    if (!m_end || !(from <= to)) return;
    if (!m_isTimed) {
        const double oldest = double(First()), newest = double(m_end - 1);
        if (from > newest || to < oldest) return;
        // Rounds inwards, unlike Read, since only visible entries may count: 600.3 to 610.2 gives
        // 601 to 610. If no entry lies between, last is below first and ForEachRun does nothing.
        const auto first = int64_t(std::max(std::ceil(from), oldest)), last = int64_t(std::min(std::floor(to), newest));
        const PlotPlace& place = m_plots[size_t(plot)];
        ForEachRun(first, last + 1, [&](int64_t entry, int64_t count) {
            FindMinMax({At(entry) + place.offset, m_stride, place.typeCode}, count, least, most, found, positiveOnly);
        });
        return;
    }
    for (int64_t entry = FirstBefore(plot, from); entry < m_end; entry++) {
        const WaveformView waveform = Waveform(plot, entry);
        if (!waveform.count) continue;
        // The waveforms after this one begin later still, as those that go back in time start a
        // new history.
        if (waveform.start > to) break;
        int32_t first, last;
        waveform.Find(from, to, &first, &last);
        // Find includes a sample on each side, which is taken off here. In the example there,
        // samples at 11, 11.5, 12 and 12.5 shrink to those at 11.5 and 12.
        if (first < last && waveform.At(first) < from) first++;
        if (last > first && waveform.At(last) > to) last--;
        // The two lines above keep at least one sample, so a remaining one can still lie outside
        // the range and must not count.
        if (waveform.step > 0 && (waveform.At(first) < from || waveform.At(first) > to)) continue;
        const ValueRun& all = waveform.samples;
        FindMinMax({all.At(first), all.stride, all.typeCode}, last - first + 1, least, most, found, positiveOnly);
    }
}
