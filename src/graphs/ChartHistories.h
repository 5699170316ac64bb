// What charts have kept of the values that their program has written: see data/ChartHistory.h for the record in the
// program's data. The program appends to one ring; the panel takes over what is new when it draws or is asked, and
// reads the other ring, which belongs to the UI thread alone. For that thread.
//
// Entry k is the k-th one since the history was cleared. Charts of numbers show it at x = k, others at its own time.
#pragma once
#include <cstdint>
#include <vector>

#include "graphs/PlotValues.h"
#include "tdcore/QXDataPtr.h"

class QxVariant;
class StdGraph;
struct StripChartRec;

StripChartRec* FindChartRecord(const StdGraph* chart);  // null when its program has none
void EmptyChartHistory(const StdGraph* chart);
MgErr AddToChartHistory(const StdGraph* chart, const void* value);  // of the chart's type, as its program does
// As an array of what was written, the oldest first. Of charts with rows it has two dimensions, or its elements are
// dynamic data.
MgErr ReadChartHistory(const StdGraph* chart, const QXDataPtr& out);
bool ChartTakesHistory(const StdGraph* chart, const TDImpPtr& values);    // of that type
MgErr WriteChartHistory(const StdGraph* chart, const QXDataPtr& values);  // in the place of the present one
MgErr CopyChartHistory(const StdGraph* from, const StdGraph* to);  // unless that one keeps values of another type

// Of a chart whose program runs on another machine: points since the last reset, and as a flat array the last of them,
// of which those that it doesn't have are added. What such a chart has lasts until it is dropped.
MgErr AddSentPoints(const StdGraph* chart, const uint8_t* bytes, size_t size);
void DropChartRecord(const StdGraph* chart);

// The history of a chart whose program has none: when it is on its panel, and when it goes.
MgErr MakeOwnChartRecord(StdGraph* chart);
void DisposeOwnChartRecord(StdGraph* chart);

struct ChartSamples {  // y is no number where the line breaks
    std::vector<double> x, y;

    void Add(double atX, double atY) {
        x.push_back(atX);
        y.push_back(atY);
    }
};

class ChartHistory {
public:
    explicit ChartHistory(const StdGraph* chart);  // with all that the program has added until now

    int32_t PlotCount() const { return int32_t(m_plots.size()); }  // 0: there is nothing to show
    bool IsTimed() const { return m_isTimed; }
    int64_t End() const { return m_end; }
    int64_t First() const { return m_end > m_capacity ? m_end - m_capacity : 0; }  // the oldest that it still has
    int32_t Capacity() const { return m_capacity; }
    bool IsNew() const { return m_isNew; }  // something came since it was looked at

    struct Span {
        double first, last;  // first > last: there is none
    };
    Span XSpan() const;  // of all plots
    // The samples from one place to another, and the next ones beyond; shifted so far to the right.
    void Read(int32_t plot, double from, double to, double shift, ChartSamples* out) const;
    void FindExtremes(int32_t plot, double from, double to, bool positiveOnly, double* least, double* most,
                      bool* found) const;
    const QxVariant* LastAttributes(int32_t plot) const;  // of its last waveform; borrowed, or null
    PlotArray Rows() const;                               // of an intensity chart: the whole ring
    int32_t SlotOf(int64_t entry) const;

private:
    struct PlotPlace {
        uint32_t offset;  // within an entry
        int32_t typeCode;
    };
    struct WaveformView {
        double start, step;
        ValueRun samples;
        int32_t count;

        double At(int32_t sample) const { return start + sample * step; }
        double End() const { return At(count - 1); }
        void Find(double from, double to, int32_t* first, int32_t* last) const;
    };
    const uint8_t* At(int64_t entry) const { return m_slots + SlotOf(entry) * m_stride; }
    WaveformView Waveform(int32_t plot, int64_t entry) const;
    int64_t FirstBefore(int32_t plot, double x) const;  // the last waveform that begins there or earlier
    template <class Function>
    void ForEachRun(int64_t first, int64_t end, const Function& function) const;

    TDImpPtr m_element;
    std::vector<PlotPlace> m_plots;
    const uint8_t* m_slots = nullptr;
    int64_t m_stride = 0, m_end = 0;
    int32_t m_capacity = 0, m_position = 0, m_rowLength = 1;
    bool m_isTimed = false, m_isNew = false;
};
