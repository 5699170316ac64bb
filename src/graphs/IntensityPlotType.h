// Shows an array of two dimensions as an image. x is an index of the first dimension and y one of the second; in
// transposed graphs it is the other way round. Points are named by their y in place of a plot, and by their x as the
// index.
#pragma once
#include "graphs/IntensityImages.h"
#include "graphs/PlotTypes.h"

class IntensityPlotType final : public GraphTypeObject {
public:
    IntensityPlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element);
    bool HasData() override { return CountX() && CountY(); }
    Scale* GetPlotScale(int32_t scaleKind, int32_t plot) override;
    void Render(int32_t plot) override;
    void DrawLegendSample(int32_t, const Rect&) override {}
    void GetDataRange(PlotDataRange& range) override;
    PointStatus FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index, double* distance) override;
    PointStatus FindPointAtValue(const ValueSearch&, int32_t*, int32_t*, double*) override { return kPointFound; }
    PointStatus GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) override;
    MgErr MapToPixels() override;
    bool NeedsBackground() override { return !HasData(); }
    int32_t IsDigitalPlot(int32_t) override { return 0; }
    bool IsDigitalMember(int32_t) override { return false; }

private:
    int32_t CountX() const { return m_values.first ? m_values.sizes[m_isTransposed] : 0; }
    int32_t CountY() const { return m_values.first ? m_values.sizes[!m_isTransposed] : 0; }

    const bool m_isTransposed;
    PlotArray m_values;
};

// Changes only the colours of the drawn image. False when the image of its cells isn't kept: then the graph must be
// drawn again. A setting keeps it, which takes memory for as long as the panel is open.
bool RecolorIntensityImage(StdGraph* graph);
