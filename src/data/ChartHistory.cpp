/*
 * Writes new values into the rings of charts, and finds those rings in a program's data space.
 * ChartHistoriesOf gives the places for a control, and ChartRecordAt turns an offset into a
 * record. The three routines that append share one course: read the capacity from the buffer, make
 * room in the total, copy into slots computed from the ring's position, and call Count last. Since
 * slots depend on the position, a reset has to come before they are computed, or the number stored
 * so far must go back to 0. Intensity charts first bring their input into the common form of Rows,
 * and may get a buffer for another row length.
 */
#include "data/ChartHistory.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "data/Above.h"
#include "data/ArrayRoutines.h"
#include "data/MeasurementData.h"
#include "execsys/CodeProcs.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/VIExecution.h"
#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

#undef QX_SOURCE_NAME
#define QX_SOURCE_NAME "data/datasupp"

namespace {

// The first size in the buffer is the capacity. Callers must leave at 0, because they divide by
// the result to wrap around.
int32_t Capacity(const ChartHistoryRing* ring) {
    return ring && ring->buffer && *ring->buffer ? std::max(*ArraySizes(ring->buffer), 0) : 0;
}

// Call this after copying, since it moves the position. With capacity 10, held 8 and position 8,
// storing 5 gives held 10 and position 3. The total can't overflow if MakeRoomInTotal ran before.
void Count(ChartHistoryRing* ring, int32_t capacity, int64_t stored) {
    ring->held = static_cast<int32_t>(std::min<int64_t>(ring->held + stored, capacity));
    ring->total += static_cast<int32_t>(stored);
    ring->position = static_cast<int32_t>((ring->position + stored) % capacity);
}

// Resets the history when the total would overflow with the new elements or rows.
void MakeRoomInTotal(ChartHistoryRing* ring, int64_t more, const ChartReferences& references) {
    // Subtracting on the right avoids the overflow that is being tested for. With a total of
    // 2147483600 and 100 more, the limit is 2147483547, so the history starts again.
    if (ring->total > INT32_MAX - more) chart::ResetChartHistory(ring, references);
}

// Leaves out elements that would be overwritten at once, since only the last ones fit. They count as stored. Answers
// their number.
int64_t SkipOverwritten(ChartHistoryRing* ring, int32_t capacity, int64_t count) {
    // With capacity 10, position 4 and 25 elements, 15 are skipped and the position becomes 19 %
    // 10 = 9. The last 10 then go to slot 9 and slots 0 to 8. held can wait for Count, because
    // whenever something is skipped the rest fills the ring.
    const int64_t skipped = std::max<int64_t>(count - capacity, 0);
    ring->total += static_cast<int32_t>(skipped);
    ring->position = static_cast<int32_t>((ring->position + skipped) % capacity);
    return skipped;
}

// Calls store(slot, first, count) for the elements or rows up to the end of the ring, and then for the rest.
template <class Store>
void ForEachPart(const ChartHistoryRing& ring, int32_t capacity, int64_t count, Store store) {
    // With capacity 10, position 8 and 5 elements, the calls are store(8, 0, 2) and store(0, 2,
    // 3). More elements than the capacity would run past the end in the second call, so
    // SkipOverwritten has to come first.
    const int64_t before = std::min<int64_t>(count, capacity - ring.position);
    store(int64_t{ring.position}, int64_t{0}, before);
    if (count > before) store(int64_t{0}, before, count - before);
}

constexpr size_t kWaveformRead = offsetof(WaveformRec, status);  // waveforms have at least this size
const WaveformRec& Waveform(const uint8_t* data) {
    return *reinterpret_cast<const WaveformRec*>(data);
}
bool IsEmpty(const WaveformRec& waveform) {
    return !waveform.y || *ArraySizes(waveform.y) < 1;
}
// True when a waveform starts before the last sample of the other one. False if one of them has no samples.
bool StartsWithin(const WaveformRec& waveform, const WaveformRec& before) {
    if (IsEmpty(waveform) || IsEmpty(before)) return false;
    ATime128 length;
    // The last sample lies one dt less than the sample count suggests. With t0 100, dt 0.5 and 5
    // samples it is at 102: a start at 101.5 is within, a start at exactly 102 isn't.
    Fixed128FromDouble(&length, (*ArraySizes(before.y) - 1) * before.dt);
    return Fixed128Compare(waveform.t0, Fixed128Add(before.t0, length)) < 0;
}

}  // namespace

// Walks a packed list in the data space: an entry of 4 bytes, then its places of 12 bytes each. An
// entry with 2 places is thus followed by the next one 28 bytes further on. The first entry for
// the control wins. The answer points into the program's data space and must not outlive it.
std::span<const ChartHistoryPlace> ChartHistoriesOf(const DSHeader* program, int32_t control) {
    constexpr uint32_t kEntries = 15, kItem = 17;  // indices of words in the compiler's information
    struct Entry {                                 // followed by count places
        int16_t control, count;
    };
    const uint32_t* const info = GetDSCodeInfo(program);
    const uint32_t item = info && info[kEntries] ? info[kItem] : DSTM::kNoValue;
    if (item == DSTM::kNoValue || !DSItemOffset(program, item, sizeof(Entry), alignof(ChartHistoryPlace))) return {};
    const uint8_t* at = program->dataSpace->Value(item);
    const uint8_t* const end = at + program->typeMap->Get(item).type.DataSize();
    // Both the number of entries and the size of the item end the walk.
    for (uint32_t i = 0; i < info[kEntries] && end - at >= int64_t{sizeof(Entry)}; i++) {
        const auto& entry = *reinterpret_cast<const Entry*>(at);
        at += sizeof(Entry);
        const auto* const first = reinterpret_cast<const ChartHistoryPlace*>(at);
        // Checked before the places are used or stepped over, so a count that doesn't fit in the
        // remaining bytes ends the search with an empty answer.
        if (entry.count < 0 || entry.count > (end - at) / int64_t{sizeof(ChartHistoryPlace)}) break;
        if (entry.control == control) return {first, static_cast<size_t>(entry.count)};
        at += sizeof(ChartHistoryPlace) * size_t(entry.count);
    }
    return {};
}

// The offset counts from the program's header. It must also be aligned for the record, otherwise
// the answer is null.
StripChartRec* ChartRecordAt(DSHeader* program, uint32_t offset) {
    if (offset % alignof(StripChartRec) || !program->dataSpace->Holds(offset, sizeof(StripChartRec))) return nullptr;
    return reinterpret_cast<StripChartRec*>(reinterpret_cast<uint8_t*>(program) + offset);
}

// Sets only the counters to 0. The buffer keeps its size and its old contents, so whether a slot
// is in use follows from the counters alone.
void chart::ResetChartHistory(ChartHistoryRing* ring, const ChartReferences& references) {
    ring->total = ring->held = ring->position = 0;
    TellViewersOfChartReset(references.dataSpace, references.terminal, references.object);
    DrawResetChart(references.chart);
}

MgErr AppendChartHistory(int32_t elementSize, int32_t headerOffset, const void* source, int32_t count,
                         ChartHistoryRing* ring, const ChartReferences& references) {
    const int32_t capacity = Capacity(ring);
    if (capacity < 1 || count < 1 || elementSize < 0) return kErrNone;
    MakeRoomInTotal(ring, count, references);
    uint8_t* slots = *ring->buffer + headerOffset;
    // This path still comes after MakeRoomInTotal, because a reset there moves the position.
    if (count == 1 && elementSize == 8) {  // the usual case: a single number
        std::memcpy(slots + ring->position * int64_t{8}, source, 8);
        Count(ring, capacity, 1);
        return kErrNone;
    }
    const int64_t each = elementSize, skipped = SkipOverwritten(ring, capacity, count);
    // SkipOverwritten has already moved the position, so the source has to advance by the same
    // number of elements.
    const auto* from = static_cast<const uint8_t*>(source) + skipped * each;
    ForEachPart(*ring, capacity, count - skipped, [&](int64_t slot, int64_t first, int64_t stored) {
        std::memmove(slots + slot * each, from + first * each, stored * each);
    });
    // Counts only what was copied; the skipped elements are in the total already.
    Count(ring, capacity, count - skipped);
    return kErrNone;
}

// Goes one by one, because waveforms without samples take no slot and any other may reset the
// history. How many will be stored isn't known beforehand, so SkipOverwritten can't be used.
MgErr AppendWaveformChartHistory(int32_t elementSize, int32_t headerOffset, const void* source, int32_t count,
                                 ChartHistoryRing* ring, const TDImpPtr& element, const ChartReferences& references) {
    const int32_t capacity = Capacity(ring);
    if (capacity < 1 || count < 1) return kErrNone;
    // A smaller element would make Waveform read beyond it.
    if (elementSize < int32_t{kWaveformRead}) return kErrBadArg;
    MakeRoomInTotal(ring, count, references);
    uint8_t* slots = *ring->buffer + headerOffset;
    const auto slot = [&](int64_t i) { return slots + i % capacity * elementSize; };
    const auto* from = static_cast<const uint8_t*>(source);
    const uint64_t context = DataSpaceContext(references.dataSpace);
    int64_t stored = 0;
    MgErr err = kErrNone;
    for (; count && !err; count--, from += elementSize) {
        if (IsEmpty(Waveform(from))) continue;
        // The slot before the next one; adding the capacity keeps the index from being negative at
        // position 0, where 10 slots give slot 9. With a total of 0 nothing is compared, since
        // that slot may hold leftovers from before a reset.
        if (ring->total &&
            StartsWithin(Waveform(from), Waveform(slot(int64_t{capacity} - 1 + ring->position + stored)))) {
            chart::ResetChartHistory(ring, references);
            // The position is 0 again, so this waveform must go to slot 0.
            stored = 0;
        }
        err = element.CopyData(from, slot(ring->position + stored), 0, context);
        if (!err) stored++;
    }
    // Runs after a failed copy too, so that the waveforms copied before it belong to the history.
    Count(ring, capacity, stored);
    return err;
}

void GetChartHistoryEltTDR(VirtualInstrument* vi, BasicObject* chart, const DSTM* types, uint32_t index,
                           TDImpPtr* element) {
    DataSpace* const space = vi ? vi->Execution().DataBlock() : nullptr;
    // An index of 0 from the chart means that it has none of its own, and the caller's index
    // stays.
    if (const uint32_t own = ChartHistoryTypeIndex(chart)) index = own;
    if (space && space->Header() && space->Header()->typeMap) types = space->Header()->typeMap;
    if (!element) return;
    // Follows the layout of StripChartRec: field 0 is the ring shown, its field 3 is the buffer,
    // and the buffer's element type is the answer.
    const TDImpPtr& type = types ? DSTMGetTD(*types, index)->type : GetNullTDR();
    *element = GetEltTDRFromContainer(GetEltTDR(GetEltTDR(type, 0), 3));
}

// Histories of intensity charts.

namespace {

// The rows of an input in memory.
struct Rows {
    // The number of rows, and the number of elements in each. If either is 0, nothing is stored.
    int64_t count = 0, length = 0;
    const uint8_t* first = nullptr;
    int64_t stride = 0;  // bytes from one row to the next
    int64_t elementStride = 0;
    bool signals = false;  // true: each row is a value that begins with the handle of its elements

    const uint8_t* At(int64_t row) const { return first + row * stride; }
    UHandle Signals(int64_t row) const { return *reinterpret_cast<const UHandle*>(At(row)); }
};

int64_t LengthOf(UHandle array) {
    return array && *array ? std::max(*ArraySizes(array), 0) : 0;
}

// Finds the rows of an input. There are none if nothing has to be stored.
MgErr FindRows(int32_t elementSize, int32_t headerOffset, const SpectroInput& input, Rows* rows) {
    // Describes the input without copying it, so the rows are valid only while the input array
    // stays where it is.
    const int64_t each = elementSize, outer = LengthOf(input.array);
    if (!outer) return kErrNone;
    const TDImpPtr& dynamic = input.dynamicData;
    const bool signals = !input.oneRow && dynamic.IsExpressDynamic();
    if ((input.oneRow || signals) && !input.element) {
        DbgMsg(kDWarn) << "SpectroAccum: need tdr";
        return kErrBadArg;
    }
    if (input.oneRow) {
        const uint8_t* first = *input.array + input.element.AlignOffset(4);
        bool empty = true;
        // If no waveform has samples, the rows stay empty and the chart keeps its history as it
        // is.
        for (int64_t i = 0; i < outer && empty; i++) empty = IsEmpty(Waveform(first + i * each));
        if (!empty) *rows = {1, outer, first, 0, each};
        return kErrNone;
    }
    if (signals) {
        *rows = {outer, 0, *input.array + dynamic.AlignOffset(4), dynamic.DataSize(), each, true};
        // The first value decides the length for all rows; StoreTypedRow cuts or fills the others.
        // The rows must be set before this, since Signals reads through them.
        rows->length = LengthOf(rows->Signals(0));
        return kErrNone;
    }
    const int64_t inner = std::max(ArraySizes(input.array)[1], 0);
    const uint8_t* first = *input.array + headerOffset;
    // A 2 x 3 matrix of 8-byte numbers gives 2 rows of 3, with 24 bytes between rows and 8 between
    // elements. Transposed, it gives 3 rows of 2, with 8 bytes between rows and 24 between
    // elements.
    if (input.transposed && !input.element)
        *rows = {inner, outer, first, each, inner * each};
    else
        *rows = {outer, inner, first, inner * each, each};
    return kErrNone;
}

// Sets the length of rows. A new length needs another buffer, and starts a new history.
MgErr SetRowLength(ChartHistoryRing* ring, int32_t elementSize, int32_t headerOffset, const TDImpPtr& element,
                   int64_t length) {
    int32_t* sizes = ArraySizes(ring->buffer);
    if (sizes[1] == length) return kErrNone;
    int64_t count, bytes;
    // Capacity times length times element size can exceed 64 bits, so it is tested before a size
    // is asked for.
    if (__builtin_mul_overflow(int64_t{sizes[0]}, length, &count) || __builtin_mul_overflow(count, elementSize, &bytes))
        return kErrNoMemory;
    const MgErr err = element ? SetArraySizeFromTDR(element, 2, &ring->buffer, count, true)
                              : DSSetHSzOrNewHClr(&ring->buffer, static_cast<size_t>(bytes) + headerOffset);
    if (err) return kErrNoMemory;
    // The sizes are looked up again because the block may have moved. The new length is written
    // only after success, so that it always fits the buffer.
    ArraySizes(ring->buffer)[1] = static_cast<int32_t>(length);
    ring->total = ring->held = ring->position = 0;
    return kErrNone;
}

void StorePlainRows(const Rows& rows, uint8_t* slot, int64_t first, int64_t count, int64_t each) {
    // Elements without gaps mean that the rows follow each other without gaps too, so one move
    // copies them all. Otherwise the elements of a row are gathered one by one: row 1 of the
    // transposed 2 x 3 matrix comes from bytes 8 and 32.
    if (rows.elementStride == each) {
        std::memmove(slot, rows.At(first), static_cast<size_t>(count * rows.length * each));
        return;
    }
    for (int64_t row = first; row < first + count; row++)
        for (int64_t i = 0; i < rows.length; i++, slot += each)
            std::memcpy(slot, rows.At(row) + i * rows.elementStride, each);
}

// Stores a row in a slot. Cells for which the row has no element become empty.
MgErr StoreTypedRow(const Rows& rows, int64_t row, uint8_t* slot, const TDImpPtr& element, uint64_t context) {
    const size_t each = rows.elementStride;
    const UHandle array = rows.signals ? rows.Signals(row) : nullptr;
    const int64_t count = rows.signals ? std::min(LengthOf(array), rows.length) : rows.length;
    // Without signals the handle may be null, so it isn't followed.
    const uint8_t* from = !rows.signals ? rows.At(row) : count ? *array + element.AlignOffset(4) : nullptr;
    for (int64_t i = 0; i < count; i++)
        if (element.CopyData(from + i * each, slot + i * each, 0, context)) return kErrNoMemory;
    // The cells may still own data of the row that was here, so they are released before they are
    // cleared. With length 4 and 3 signals, cells 0 to 2 are copied and cell 3 becomes empty.
    ReleaseElts(element, slot + count * each, rows.length - count);
    std::memset(slot + count * each, 0, (rows.length - count) * each);
    return kErrNone;
}

}  // namespace

MgErr SpectroAccum(int32_t elementSize, int32_t headerOffset, const SpectroInput& input, ChartHistoryRing* ring,
                   const ChartReferences& references) {
    Rows rows;
    if (const MgErr err = FindRows(elementSize, headerOffset, input, &rows)) return err;
    const int32_t capacity = Capacity(ring);
    if (capacity < 1 || !rows.count || !rows.length) return kErrNone;
    const TDImpPtr& element = input.element;
    // Slots are computed with elementSize but copied by type, so the two have to agree.
    if (element && element.DataSize() != static_cast<uint32_t>(elementSize)) return kErrBadArg;
    if (const MgErr err = SetRowLength(ring, elementSize, headerOffset, element, rows.length)) return err;

    const int64_t each = elementSize, rowSize = rows.length * each;
    // Reads the buffer's address on each call, and counts on rows.length being the buffer's row
    // length, so SetRowLength has to come first.
    const auto slot = [&](int64_t i) { return *ring->buffer + headerOffset + i % capacity * rowSize; };
    MakeRoomInTotal(ring, rows.count, references);
    // Compares the first new row with the last stored one, cell by cell. A single waveform that
    // starts too early resets the history for the whole row. This must precede SkipOverwritten,
    // which moves the position.
    if (ring->total && !rows.signals && element.IsAnalogWaveform()) {
        const uint8_t* before = slot(int64_t{ring->position} + capacity - 1);
        for (int64_t i = 0; i < rows.length; i++) {
            if (!StartsWithin(Waveform(rows.first + i * each), Waveform(before + i * each))) continue;
            chart::ResetChartHistory(ring, references);
            break;
        }
    }

    const int64_t skipped = SkipOverwritten(ring, capacity, rows.count), stored = rows.count - skipped;
    if (!element) {
        ForEachPart(*ring, capacity, stored, [&](int64_t i, int64_t first, int64_t count) {
            StorePlainRows(rows, slot(i), skipped + first, count, each);
        });
    } else {
        const uint64_t context = DataSpaceContext(references.dataSpace);
        // Typed rows are copied singly, and slot wraps around at the end of the ring.
        for (int64_t i = 0; i < stored; i++)
            if (const MgErr err = StoreTypedRow(rows, skipped + i, slot(ring->position + i), element, context))
                return err;
    }
    Count(ring, capacity, stored);
    return kErrNone;
}
