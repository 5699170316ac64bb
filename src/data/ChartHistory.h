// What charts keep of the values written to them: the last elements, or of an intensity chart the last rows, in a ring.
// The caller holds the mutex of the chart's history record.
//
// Buffer: 0 i32 capacity | 4 i32 row length, of rows only | header offset: the elements, slot after slot
#pragma once
#include <cstddef>
#include <span>

#include "mgcore/ThMutex.h"
#include "tdcore/TDImpPtr.h"

class BasicObject;
class DSTM;
class VirtualInstrument;
struct DSHeader;

struct ChartHistoryRing {  // lies in data spaces
    int32_t total;         // elements or rows since the last reset
    int32_t held;
    int32_t position;  // the slot that comes next
    UHandle buffer;
};
static_assert(sizeof(ChartHistoryRing) == 24);
struct StripChartRec {       // the same: all that a program has of a chart
    ChartHistoryRing shown;  // what the panel has taken over
    int32_t elementSize;     // the compiler has filled in these three
    int16_t dimensions;
    int16_t dataOffset;      // of the first element in a buffer
    ThMutex mutex;           // for both rings
    ChartHistoryRing added;  // by the program, since the panel has looked
};
static_assert(sizeof(StripChartRec) == 64 && offsetof(StripChartRec, mutex) == 32 &&
              offsetof(StripChartRec, added) == 40);

// Where a program has a record, and its type, as the compiler says.
struct ChartHistoryPlace {
    uint32_t typeIndex, offset, reserved;
};
std::span<const ChartHistoryPlace> ChartHistoriesOf(const DSHeader* program, int32_t control);
StripChartRec* ChartRecordAt(DSHeader* program, uint32_t offset);  // null when there is no room for one

// Whose history it is; any of them may be missing.
struct ChartReferences {
    VirtualInstrument* vi = nullptr;
    BasicObject* chart = nullptr;
    const void* dataSpace = nullptr;
    int32_t terminal = -1, object = -1;  // how remote panels know the chart
};

namespace chart {
void ResetChartHistory(ChartHistoryRing* ring, const ChartReferences& references);  // tells all who show the chart
}

// Elements that own nothing.
MgErr AppendChartHistory(int32_t elementSize, int32_t headerOffset, const void* source, int32_t count,
                         ChartHistoryRing* ring, const ChartReferences& references);
// Waveforms. One that starts before the end of the last one resets the history; those without samples don't count.
MgErr AppendWaveformChartHistory(int32_t elementSize, int32_t headerOffset, const void* source, int32_t count,
                                 ChartHistoryRing* ring, const TDImpPtr& element, const ChartReferences& references);

// The type of the elements in a chart's history; its own map and index come before those given.
void GetChartHistoryEltTDR(VirtualInstrument* vi, BasicObject* chart, const DSTM* types, uint32_t index,
                           TDImpPtr* element);

// Rows of a matrix, or of other inputs. Rows of another length than before start a new history.
struct SpectroInput {
    UHandle array = nullptr;
    TDImpPtr element = nullptr;  // null: elements that own nothing
    bool transposed = false;     // its columns are the rows; only without an element type
    bool oneRow = false;         // an array of waveforms is one row
    TDImpPtr dynamicData = nullptr;  // an array of such values: each has a row of signals
};
MgErr SpectroAccum(int32_t elementSize, int32_t headerOffset, const SpectroInput& input, ChartHistoryRing* ring,
                   const ChartReferences& references);
