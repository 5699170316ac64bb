// A picture that is shown in place of plots. It fills the rectangle between the ends of the scales.
#pragma once
#include "graphs/PlotTypes.h"

class PicturePlot final : public GraphTypeObject {
public:
    PicturePlot(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element)
        : GraphTypeObject(graph, data, firstPlot, dataKind, element) {
        m_plotCount = 1;
    }
    void Render(int32_t plot) override;
    void DrawLegendSample(int32_t, const Rect&) override {}
    void GetDataRange(PlotDataRange& range) override;
    PointStatus FindNearestPoint(const PixelSearch&, int32_t*, int32_t*, double*) override { return kPointPinned; }
    PointStatus FindPointAtValue(const ValueSearch&, int32_t*, int32_t*, double*) override { return kPointFound; }
    PointStatus GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) override;
    MgErr MapToPixels() override { return kErrNone; }
    int32_t IsDigitalPlot(int32_t) override { return 0; }
    bool IsDigitalMember(int32_t) override { return false; }
};
