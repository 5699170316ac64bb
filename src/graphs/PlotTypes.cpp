// The common part of all plot types. PlotTypeFactory.cpp makes them.
#include "graphs/PlotTypes.h"

#include <map>
#include <vector>

#include "graphs/Graph.h"
#include "graphs/GraphMarks.h"
#include "graphs/PlotBuses.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Numerics.h"
#include "qxrt/Strings.h"

// Gives the x to search for on this scale: the exact value if the search has one that counts here,
// or else the value at the pixel's column.
double PixelSearch::XOn(const Scale& scale) const {
    // An x that was given alone counts on each scale, and not only at its place on the mark's own one.
    if (xScale == &scale || (xScale && metric == kHorizontalDistance)) return ValueOnScale(&scale, x);
    double value = 0;
    ScaleMapPixels32ToValues(scale.map, kNumDouble, &point.h, 0, 1, &value, 0);
    return value;
}

// m_plotCount stays 0 here, so OwnsPlot is false for every plot until a derived class sets the
// count.
GraphTypeObject::GraphTypeObject(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                 int32_t elementNumber)
    : m_graph(graph),
      m_graphData(graph->graphData),
      m_data(data),
      m_firstPlot(firstPlot),
      m_dataKind(dataKind),
      m_elementNumber(elementNumber) {}

constexpr int32_t kNoDigitalRow = 0x8000;  // a bit of mBits

GraphTypeObject::~GraphTypeObject() = default;

// The row layout of the digital plots and buses, indexed by plot and by bus number. Each y scale
// counts its rows separately.
struct GraphTypeObject::DigitalRows {
    struct Place {
        int32_t yScale = 0, before = -1;  // the number of rows before it on this scale; -1: it has no row
    };
    std::vector<Place> plots, buses;
    std::map<int32_t, int32_t> counts;  // the number of rows for each y scale

    // The count before the increment is the place. The first row on a scale gets 0 and the second
    // 1, and the count is then 2. A scale that is new to the map starts at 0.
    void Add(Place* place, int32_t yScale) { *place = {yScale, counts[yScale]++}; }
};

// Members of a group ask the group, so that the rows of all its plots are numbered together. The
// layout is made once and kept: changes to the plot records after the first call don't show in
// this object.
const GraphTypeObject::DigitalRows& GraphTypeObject::Rows() {
    if (m_group) return m_group->Rows();
    if (m_rows) return *m_rows;
    m_rows = std::make_unique<DigitalRows>();
    if (!m_graphData) return *m_rows;
    const GraphList<PlotData> plots = m_graphData->plots;
    const GraphList<BusRecord> buses = m_graphData->buses;
    // Each plot gets a place, with or without a row, so plot numbers can serve as indexes.
    m_rows->plots.resize(static_cast<size_t>(ItemCount(plots)));
    if (!GraphListsBuses(m_graph)) {
        for (int32_t i = 0; i < ItemCount(plots); i++) {
            const PlotData& plot = (*plots)->items[i];
            // A plot has a row if it shows values and its kNoDigitalRow bit is clear; both bits
            // are tested in one comparison.
            const bool hasRow = (plot.mBits & (PlotData::kShowsValues | kNoDigitalRow)) == PlotData::kShowsValues;
            if (hasRow) m_rows->Add(&m_rows->plots[static_cast<size_t>(i)], plot.yScale);
        }
        return *m_rows;
    }
    // The rows stand in the order of the list: a bus, then its plots, unless the user has closed it.
    m_rows->buses.resize(static_cast<size_t>(ItemCount(buses)));
    for (int32_t i = 0; i < ItemCount(buses); i++) {
        const BusRecord& bus = (*buses)->items[i];
        const int32_t count = ItemCount(bus.plotIndexes);
        // A bus stands on the y scale of its first plot. Its own yScale counts only if it has no
        // plots or the first index isn't in the plot list.
        const PlotData* const first = count ? ItemAt(plots, (*bus.plotIndexes)->items[0]) : nullptr;
        if (bus.isBus && IsRowShown(m_graph, {i, -1}))
            m_rows->Add(&m_rows->buses[static_cast<size_t>(i)], first ? first->yScale : bus.pData.yScale);
        for (int32_t k = 0; k < count; k++) {
            const int32_t index = (*bus.plotIndexes)->items[k];
            const PlotData* const plot = ItemAt(plots, index);
            // The null test also protects the index into the places, as a bus may name a plot that
            // the list doesn't have.
            if (plot && IsRowShown(m_graph, {i, index}))
                m_rows->Add(&m_rows->plots[static_cast<size_t>(index)], plot->yScale);
        }
    }
    return *m_rows;
}

// Takes plot numbers from 0 up and bus numbers from -2 down: -2 is bus 0 and -3 is bus 1. For -1
// the index becomes -1, which gives 0, as for anything else outside the lists.
int32_t GraphTypeObject::RowOfDigitalPlot(int32_t plotOrBus) {
    const DigitalRows& rows = Rows();
    const auto& places = plotOrBus < 0 ? rows.buses : rows.plots;
    const int64_t index = plotOrBus < 0 ? -2 - int64_t{plotOrBus} : plotOrBus;
    if (index < 0 || index >= static_cast<int64_t>(places.size())) return 0;
    const DigitalRows::Place& place = places[static_cast<size_t>(index)];
    // Turns the order around, so that the first row gets the highest number. With three rows on
    // the scale, before 0 gives 3 and before 2 gives 1.
    return place.before < 0 ? 0 : CountDigitalRows(place.yScale) - place.before;
}

int32_t GraphTypeObject::CountDigitalRows(int32_t yScale) {
    const DigitalRows& rows = Rows();
    const auto found = rows.counts.find(yScale);
    return found == rows.counts.end() ? 0 : found->second;
}

// Charts never list buses, even if the flag is set.
bool GraphListsBuses(const StdGraph* graph) {
    return !graph->IsChart() && graph->objFlags & kGraphShowsBuses;
}

// Turns the number of a bus, counted from 0 among real buses, into its index in the list, which
// also has records that aren't buses. If only records 0 and 2 are buses, n = 1 gives 2. The result
// is -1 if there is no such bus.
int32_t NthBus(const GraphPrivateData* data, int32_t n) {
    for (int32_t i = 0; data && i < ItemCount(data->buses); i++) {
        // n goes down only at a bus, because the second test is skipped for other records.
        if ((*data->buses)->items[i].isBus && n-- == 0) return i;
    }
    return -1;
}

Scale* GraphTypeObject::GetPlotScale(int32_t scaleKind, int32_t plot) {
    return FindScale(m_graph, scaleKind, PlotScaleIndex(*this, scaleKind, plot));
}

// Uses the text from the resources, or format if text is 0 or nothing is found. The caller owns
// the new string, and null means failure.
LStrHandle NewPlotText(int32_t text, const char* format, int32_t number) {
    const std::string found = text ? GetAppIndString(kPlotNameTexts, text) : std::string();
    // Four cleared bytes are a string of length 0, which is a valid start for LStrPrintf.
    auto* const name = reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t)));
    if (name && LStrPrintf(name, found.empty() ? format : found.c_str(), number)) {
        DSDisposeHandle(reinterpret_cast<UHandle>(name));
        return nullptr;
    }
    return name;
}

// The number counts from the object's first plot: if m_firstPlot is 4, plot 6 is called "Plot 2".
// A plot that isn't here (-1) is named like one that isn't digital.
LStrHandle GraphTypeObject::GetDefaultPlotName(int32_t plot) {
    const bool isDigital = IsDigitalPlot(plot) == 1;
    return NewPlotText(isDigital ? kLineNameText : kPlotNameText, isDigital ? "Line %d" : "Plot %d",
                       plot - m_firstPlot);
}

PlotData* PlotPrivateData(const GraphTypeObject& plots, int32_t plot) {
    const GraphPrivateData* const data = plots.Graph()->graphData;
    PlotData* const found = data ? ItemAt(data->plots, plot) : nullptr;
    if (!found) DbgMsg(kDWarnInternal) << "PlotPrivateData: iPlot out of bounds";
    return found;
}

// Only x and y scales can be chosen for each plot. Other kinds get index 0, and so does a plot
// without a record.
int32_t PlotScaleIndex(const GraphTypeObject& plots, int32_t scaleKind, int32_t plot) {
    if (scaleKind != kXScalePart && scaleKind != kYScalePart) return 0;
    const PlotData* const record = PlotPrivateData(plots, plot);
    if (!record) return 0;
    return scaleKind == kXScalePart ? record->xScale : record->yScale;
}

void CountScalesByKind(const StdGraph* graph, int32_t* x, int32_t* y, int32_t* z) {
    int32_t counts[3] = {};
    graph->ForEachPart([&](const BasicObject* part) {
        const int32_t id = ObjIsKindOf(part, kPartClass) ? static_cast<const Part*>(part)->partID : 0;
        // Other parts are left out before ScaleKindIndex is called, as it would report them and
        // answer -1, which is no valid index into counts.
        if (id == kXScalePart || id == kYScalePart || id == kZScalePart) counts[ScaleKindIndex(id)]++;
    });
    if (x) *x = counts[0];
    if (y) *y = counts[1];
    if (z) *z = counts[2];
}

int32_t ScaleKindIndex(int32_t scaleKind) {
    if (scaleKind == kXScalePart) return 0;
    if (scaleKind == kYScalePart) return 1;
    if (scaleKind == kZScalePart) return 2;
    DbgMsg(kDWarnInternal) << "Unknown Scale Type";
    return -1;
}
