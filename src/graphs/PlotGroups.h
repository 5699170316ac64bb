// Data with several groups of plots, each with a plot type of its own: an array of digital waveforms, or the cluster of
// a mixed-signal graph. The plots of the members are numbered one after the other.
#pragma once
#include <vector>

#include "graphs/PlotTypes.h"

class ArrayOfPlotsType final : public GraphTypeObject {
public:
    ArrayOfPlotsType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element);

    const QxVariant* GetPlotAttributes(int32_t plot) override;
    void Render(int32_t plot) override;
    void DrawLegendSample(int32_t plot, const Rect& r) override;
    void GetDataRange(PlotDataRange& range) override;
    PointStatus FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index, double* distance) override;
    PointStatus FindPointAtValue(const ValueSearch& search, int32_t* plot, int32_t* index, double* distance) override;
    PointStatus GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) override;
    MgErr MapToPixels() override;
    int32_t IsDigitalPlot(int32_t plot) override;
    int32_t GetPlotElementIndex(int32_t plot) override;
    bool IsDigitalMember(int32_t member) override;
    int32_t GetMemberCount() override { return static_cast<int32_t>(m_members.size()); }
    LStrHandle GetPlotName(int32_t plot) override;
    LStrHandle GetGTOTypeName(int32_t plot) override;
    LStrHandle GetPointValueString(int32_t position, int32_t plot, const PlotData& format) override;
    LStrHandle GetDefaultPlotName(int32_t plot) override;
    bool IsArrayOfPlots() override { return true; }
    int32_t GetPlotOuterElementIndex(int32_t plot) override;
    DigitalBaseType* DigitalPlots(int32_t plot) override;

    GraphTypeObject* MemberOf(int32_t plot) const;  // null when the plot isn't in this group
    int32_t CountDigitalItems();

private:
    GraphTypeObject* MemberOrReport(int32_t plot) const;
    template <class Find>
    PointStatus FindAmongMembers(int32_t* plot, int32_t* index, double* distance, const Find& find);

    std::vector<AutoPlotTypes> m_members;  // elements that can't be drawn have no member here
};

int32_t CountDigitalItems(GraphTypeObject& plots);  // the number of members with digital data, at any depth
