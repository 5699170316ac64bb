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

StripChartRec* FindChartRecord(const StdGraph* chart);  // null when the chart's program has none
void EmptyChartHistory(const StdGraph* chart);
MgErr AddToChartHistory(const StdGraph* chart, const void* value);  // value: of the chart's type
// Gives the history as an array, the oldest entry first. The history of a chart with rows has two dimensions, or its
// elements are dynamic data.
MgErr ReadChartHistory(const StdGraph* chart, const QXDataPtr& out);
// True when it can be a history of these values.
bool ChartTakesHistory(const StdGraph* chart, const TDImpPtr& values);
MgErr WriteChartHistory(const StdGraph* chart, const QXDataPtr& values);  // replaces the present history
MgErr CopyChartHistory(const StdGraph* from, const StdGraph* to);  // does nothing when the histories have other types

// For a chart whose program runs on another machine. The bytes are the number of points since the last reset, and a
// flat array of the last points: those that are missing here are added. The record lasts until it is dropped.
MgErr AddSentPoints(const StdGraph* chart, const uint8_t* bytes, size_t size);
void DropChartRecord(const StdGraph* chart);

// Makes and disposes the history of a chart whose program has none.
MgErr MakeOwnChartRecord(StdGraph* chart);
void DisposeOwnChartRecord(StdGraph* chart);

struct ChartSamples {  // y is NaN where the line breaks
    std::vector<double> x, y;

    void Add(double atX, double atY) {
        x.push_back(atX);
        y.push_back(atY);
    }
};

class ChartHistory {
public:
    // Takes over all that the program has added until now. While an older one of the same chart lives, new entries wait,
    // since both read the same memory.
    explicit ChartHistory(const StdGraph* chart);
    ~ChartHistory();
    ChartHistory(const ChartHistory&) = delete;
    ChartHistory& operator=(const ChartHistory&) = delete;

    int32_t PlotCount() const { return int32_t(m_plots.size()); }  // 0: there is nothing to show
    bool IsTimed() const { return m_isTimed; }
    int64_t End() const { return m_end; }
    // The oldest entry that is still kept.
    int64_t First() const { return m_end > m_capacity ? m_end - m_capacity : 0; }
    int32_t Capacity() const { return m_capacity; }
    bool IsNew() const { return m_isNew; }  // entries have come since the last SetShown
    void SetShown() const;                  // the chart shows all entries now

    struct Span {
        double first, last;  // first > last: there are no values
    };
    Span XSpan() const;  // the x values of all plots
    // Reads the samples between two values of x, and the next sample on either side. shift is added to each x.
    void Read(int32_t plot, double from, double to, double shift, ChartSamples* out) const;
    void FindExtremes(int32_t plot, double from, double to, bool positiveOnly, double* least, double* most,
                      bool* found) const;
    // Of a waveform its last sample. Borrowed as long as this object lives; without data if there is none.
    QXDataPtr NewestValue(int32_t plot) const;
    const QxVariant* LastAttributes(int32_t plot) const;  // of the plot's last waveform; borrowed, or null
    PlotArray Rows() const;                               // the whole ring of an intensity chart
    int32_t SlotOf(int64_t entry) const;

private:
    struct PlotPlace {
        uint32_t offset;  // bytes from the beginning of an entry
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
    int64_t FirstBefore(int32_t plot, double x) const;  // the last waveform that begins at x or earlier
    template <class Function>
    void ForEachRun(int64_t first, int64_t end, const Function& function) const;

    StripChartRec* m_record = nullptr;
    TDImpPtr m_element;
    std::vector<PlotPlace> m_plots;
    const uint8_t* m_slots = nullptr;
    int64_t m_stride = 0, m_end = 0;
    int32_t m_capacity = 0, m_position = 0, m_rowLength = 1;
    bool m_isTimed = false, m_isNew = false;
};
