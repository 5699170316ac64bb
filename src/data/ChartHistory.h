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

struct ChartHistoryRing {  // part of programs' data spaces
    int32_t total;         // the number of elements or rows since the last reset
    int32_t held;
    int32_t position;  // the slot for the next one
    UHandle buffer;
};
static_assert(sizeof(ChartHistoryRing) == 24);
struct StripChartRec {       // part of data spaces, too: a program's record of a chart
    ChartHistoryRing shown;  // the entries that the panel has taken over
    int32_t elementSize;     // the compiler sets this and the next two
    int16_t dimensions;
    int16_t dataOffset;      // where the elements begin in a buffer
    ThMutex mutex;           // guards both rings
    ChartHistoryRing added;  // the entries since the panel has last looked
};
static_assert(sizeof(StripChartRec) == 64 && offsetof(StripChartRec, mutex) == 32 &&
              offsetof(StripChartRec, added) == 40);

// The place and the type of a chart's record in a program, as the compiler says.
struct ChartHistoryPlace {
    uint32_t typeIndex, offset, reserved;
};
std::span<const ChartHistoryPlace> ChartHistoriesOf(const DSHeader* program, int32_t control);
StripChartRec* ChartRecordAt(DSHeader* program, uint32_t offset);  // null when the data space has no room for one

// The owner of a history. Any of these may be missing.
struct ChartReferences {
    VirtualInstrument* vi = nullptr;
    BasicObject* chart = nullptr;
    const void* dataSpace = nullptr;
    int32_t terminal = -1, object = -1;  // the indices by which viewers on other machines know the chart
};

namespace chart {
// Empties the history, and tells everybody who shows the chart.
void ResetChartHistory(ChartHistoryRing* ring, const ChartReferences& references);
}

// Appends elements that own nothing.
MgErr AppendChartHistory(int32_t elementSize, int32_t headerOffset, const void* source, int32_t count,
                         ChartHistoryRing* ring, const ChartReferences& references);
// Appends waveforms. One that starts before the end of the last one resets the history. Waveforms without samples are
// ignored.
MgErr AppendWaveformChartHistory(int32_t elementSize, int32_t headerOffset, const void* source, int32_t count,
                                 ChartHistoryRing* ring, const TDImpPtr& element, const ChartReferences& references);

// Gives the type of the elements in a chart's history. The chart's own types are used first, and then the given map and
// index.
void GetChartHistoryEltTDR(VirtualInstrument* vi, BasicObject* chart, const DSTM* types, uint32_t index,
                           TDImpPtr* element);

// Rows for the history of an intensity chart: from a matrix or another input. A new length of rows starts a new
// history.
struct SpectroInput {
    UHandle array = nullptr;
    TDImpPtr element = nullptr;      // null: the elements own nothing
    bool transposed = false;         // the input's columns are the rows; only allowed without an element type
    bool oneRow = false;             // an array of waveforms is one row
    TDImpPtr dynamicData = nullptr;  // the input is an array of dynamic data: each value has a row of signals
};
MgErr SpectroAccum(int32_t elementSize, int32_t headerOffset, const SpectroInput& input, ChartHistoryRing* ring,
                   const ChartReferences& references);
