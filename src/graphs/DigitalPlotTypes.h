// Plots of digital lines. Each line has a row of its own, or all lines of the data are shown together as a bus, whose
// value is the number that they form.
#pragma once
#include "graphs/PlotTypes.h"
#include "graphs/PlotValues.h"

// The samples of one plot, which stay where they are in the data.
struct DigitalSamples {
    static constexpr int32_t kMostPackedLines = 32;

    const uint8_t* first = nullptr;
    ptrdiff_t stride = 0;  // bytes from one sample to the next
    int32_t lines = 0;
    bool isPacked = false;             // a line is a bit; otherwise a byte with its DigitalState
    int32_t bits[kMostPackedLines]{};  // for packed data: the bit of each line in a sample; -1: there is none

    uint32_t ValueAt(int32_t sample) const;  // the first line is the highest bit; only the last 32 lines count
    uint32_t AllHigh() const { return lines < 32 ? (1u << lines) - 1 : ~0u; }
    // A byte for each line: in the data, or unpacked into the buffer.
    const uint8_t* StatesAt(int32_t sample, uint8_t (&buffer)[kMostPackedLines]) const;
};

class DigitalBaseType : public GraphTypeObject {
public:
    void Render(int32_t plot) override;
    void DrawLegendSample(int32_t plot, const Rect& r) override;
    void GetDataRange(PlotDataRange& range) override;
    PointStatus FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index, double* distance) override;
    PointStatus FindPointAtValue(const ValueSearch& search, int32_t* plot, int32_t* index, double* distance) override;
    PointStatus GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) override;
    MgErr MapToPixels() override { return kErrNone; }
    int32_t IsDigitalPlot(int32_t) override { return 1; }
    bool IsDigitalMember(int32_t) override { return true; }
    LStrHandle GetGTOTypeName(int32_t plot) override;
    LStrHandle GetPointValueString(int32_t position, int32_t plot, const PlotData& format) override;
    // As GetPointValueString; sample -1 has an empty text.
    LStrHandle TextOfSample(int32_t sample, int32_t plot, const PlotData& format) const;

    DigitalBaseType* DigitalPlots(int32_t plot) override { return OwnsPlot(plot) ? this : nullptr; }

    virtual DigitalSamples GetPlotSamples(int32_t plot) const = 0;  // plot: counted from this object's first plot

    // Positions along x are numbers of samples, or time stamps when the data have those. -1: no sample is shown there.
    int32_t SampleAt(int64_t position) const;
    int64_t LastPosition() const;  // -1 without samples
    int64_t PositionOfSample(int32_t sample) const { return m_timeCount ? TimeAt(sample) : sample; }
    // The first sample behind `after` that begins at the position or later. The number of samples when there is none.
    int32_t NextSampleAt(double position, int32_t after) const;

    int32_t SampleCount() const { return m_sampleCount; }
    bool IsPerLine() const { return m_isPerLine; }
    double X0() const { return m_x0; }
    double Dx() const { return m_dx; }

protected:
    using GraphTypeObject::GraphTypeObject;

    uint32_t TimeAt(int32_t index) const;
    void TakeStep(const PlotValue& record);  // reads x0 and dx

    PlotArray m_samples;
    const uint8_t* m_times = nullptr;
    int32_t m_timeCount = 0;
    int32_t m_sampleCount = 0;
    bool m_isPerLine = false;
    bool m_showsBus = false;
    double m_x0 = 0, m_dx = 1;

private:
    int64_t PositionOf(double x, PointStatus* status) const;
    bool IsInPlotArea(int32_t plot, int32_t plotArea) const;
    int32_t ItsBus() const;
};

// Plots of digital data, and of digital waveforms.
class DigitalTableType final : public DigitalBaseType {
public:
    DigitalTableType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element);
    const QxVariant* GetPlotAttributes(int32_t plot) override;
    bool HasData() override { return m_samples.sizes[1] != 0; }
    DigitalSamples GetPlotSamples(int32_t plot) const override;
};

// Plots of an older form of digital data, whose lines are bits. A mask names the lines of each plot.
class Digital60ClusterType final : public DigitalBaseType {
public:
    Digital60ClusterType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element);
    DigitalSamples GetPlotSamples(int32_t plot) const override;

private:
    int32_t m_bytesPerSample = 0;
    PlotArray m_mask;  // a row for each plot; without a mask each line is a plot
};
