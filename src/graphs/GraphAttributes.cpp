/*
 * Takes names and time formats from the attributes that waveforms carry, and puts them on a
 * graph's plots, buses, legend and x scales. ApplyWaveformAttributes checks whether the graph
 * wants this; then a short-lived Attributes object walks the plots from last to first, notes what
 * has changed and refreshes the legend once at the end. The result tells of changed scale formats
 * only, not of names. Names are compared before they are stored, so a waveform with the same names
 * as before causes no new layout for them.
 */
#include "graphs/GraphAttributes.h"

#include <set>
#include <string>
#include <vector>

#include "QXManager/TimeFormat.h"
#include "execsupp/TextResults.h"
#include "graphs/ChartHistories.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/LabelEditing.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "qxrt/MemoryManager.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"

namespace {

constexpr char kChannelName[] = "ZD_ChannelName", kLineNames[] = "ZD_LineNames", kXDimension[] = "ZD_ExpXDimension",
               kIsRelativeTime[] = "ZD_ExpIsRelativeTime";
constexpr int32_t kScaleNameTexts = 11122, kTimeText = 1, kFrequencyText = 5;

// False when there is no such attribute.
bool ReadText(const QxVariant& attributes, const char* name, std::string* text) {
    // GetAttribute answers an error code, so 0 means found. The handle belongs to this function
    // and is disposed of in both cases. A null handle gives an empty text; when nothing is found,
    // the caller's text stays as it was.
    LStrHandle value = nullptr;
    const bool found = !attributes.GetAttribute(name, &value, GetStringTDR());
    if (found) *text = value ? std::string(TextOf(value)) : std::string();
    DSDisposeHandle(reinterpret_cast<UHandle>(value));
    return found;
}

bool SetName(LStrHandle* name, const std::string& text) {  // true when the name has changed
    // A null handle counts as an empty text. An error while storing gives false too, so a name
    // that wasn't stored isn't reported as changed.
    if (*name ? TextOf(*name) == text : text.empty()) return false;
    return !LStrFromPtr(name, int32_t(text.size()), text.data());
}
bool NamePlot(StdGraph* graph, int32_t plot, const std::string& text) {
    PlotData* const record = ItemAt(graph->graphData->plots, plot);
    if (!record || !SetName(&record->plotName, text)) return false;
    // The row follows only when the plot's own name has changed. The legend may have fewer rows
    // than there are plots, so a missing row is no failure.
    if (PlotLegendRow* const row = ItemAt(graph->graphData->plotLegend, plot)) SetName(&row->name, text);
    return true;
}

// Splits a text with the names of lines, which ends with the name of line 0.
std::vector<std::string> SplitLineNames(const std::string& text, size_t most) {
    // Works from the end, so that the index in the result is the line's number: "a,b,c" gives c,
    // b, a. An empty text gives one empty name, if most allows it.
    std::vector<std::string> names;
    for (size_t end = text.size(); names.size() < most;) {
        // At end 0, as after the comma of ",b", end - 1 would wrap around and the search would
        // find the same comma again.
        const size_t comma = end ? text.rfind(',', end - 1) : std::string::npos;
        names.push_back(text.substr(comma == std::string::npos ? 0 : comma + 1,
                                    comma == std::string::npos ? end : end - comma - 1));
        if (comma == std::string::npos) break;
        end = comma;
    }
    return names;
}

void NameScale(Scale* scale, const std::string& text) {
    Part* const part = FindPart(scale, kTextRingPart);
    if (!ObjIsKindOf(part, kLabelClass)) return;
    auto* const label = static_cast<Label*>(part);
    const LStrHandle old = label->GetText();
    if (old && TextOf(old) == text) return;
    InterpretLabel(label, text);
    // The bounds come after the text and before the redraw, because a longer or shorter name takes
    // different room.
    ScaleCalcBounds(scale);
    ScaleLegendRow* row;
    FindPlotAttrEntry(static_cast<StdGraph*>(scale->owner), scale->partID, scale->partOrder, nullptr, &row);
    if (row) SetName(&row->name, text);
    oUpdate(scale, 0);
}

// True when the format shows absolute time.
bool ShowsAbsoluteTime(std::string_view format) {
    // Looks for a conversion that ends in T and skips what is in angle brackets. In "%<%H:%M>T"
    // the H and M are inside, so T ends it and the answer is true. In "%%T" the second percent
    // sign ends the conversion, so T is plain text.
    bool inBrackets = false, inConversion = false;
    for (const char c : format) {
        if (!inConversion) {
            inConversion = c == '%';
        } else if (c == '<' || c == '>') {
            inBrackets = c == '<';
        } else if (!inBrackets && ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '%')) {
            if (c == 'T') return true;
            inConversion = false;
        }
    }
    return false;
}

// Serves a single Apply: its flags and the set of finished scales only grow, so each waveform
// needs a new object.
class Attributes {
public:
    explicit Attributes(StdGraph* graph) : m_graph(graph) {}
    bool Apply(GraphTypeObject& plots) {
        // Must run backwards, since NameLine relies on meeting the last line of an element first.
        // Digital plots without attributes go there too, as their names may have come with an
        // earlier plot.
        for (int32_t i = plots.PlotCount(); i-- > 0;) {
            const QxVariant* const attributes = plots.GetPlotAttributes(i);
            const bool isDigital = plots.IsDigitalPlot(i) == 1;
            if (isDigital) NameLine(plots, i, attributes);
            if (attributes) ApplyToPlot(i, *attributes, isDigital);
        }
        return Finish();
    }
    bool Apply(const ChartHistory& history) {
        for (int32_t i = history.PlotCount(); i-- > 0;)
            if (const QxVariant* const attributes = history.LastAttributes(i)) ApplyToPlot(i, *attributes, false);
        return Finish();
    }

private:
    void ApplyToPlot(int32_t plot, const QxVariant& attributes, bool isDigital) {
        std::string name;
        // For a digital plot the channel's name belongs to its bus, and NameLine has dealt with
        // it.
        if (!isDigital && ReadText(attributes, kChannelName, &name) && !name.empty())
            m_named |= NamePlot(m_graph, plot, name);
        ApplyToXScale(plot, attributes);
    }
    bool Finish() const {
        Part* const legend = FindPart(m_graph, kPlotLegendPart);
        // The legend is redrawn here only when FitPlotLegend answers false.
        if (m_named && !FitPlotLegend(m_graph) && legend) oUpdate(legend, 0);
        if (m_named) ScalesShowPlotNames(m_graph);
        return m_rescaled;
    }
    void NameLine(GraphTypeObject& plots, int32_t plot, const QxVariant* attributes) {
        const int32_t element = plots.GetPlotElementIndex(plot);
        if (element != m_element) {  // the plots of an element follow each other, the last line first
            m_element = element;
            m_lines.clear();
            std::string text;
            if (attributes && ReadText(*attributes, kLineNames, &text) && !text.empty())
                m_lines = SplitLineNames(text, size_t(plots.PlotCount()));
            m_first = plot;
            while (m_first > 0 && plots.GetPlotElementIndex(m_first - 1) == element) m_first--;
            if (attributes && ReadText(*attributes, kChannelName, &text) && !text.empty()) NameBusOf(plot, text);
        }
        const auto line = size_t(plot - m_first);
        if (line < m_lines.size()) m_named |= NamePlot(m_graph, plot, m_lines[line]);
    }
    void NameBusOf(int32_t plot, const std::string& text) {
        const GraphList<BusRecord> buses = m_graph->graphData->buses;
        for (int32_t i = 0; i < ItemCount(buses); i++) {
            BusRecord& bus = (*buses)->items[i];
            for (int32_t k = 0; k < ItemCount(bus.plotIndexes); k++) {
                // Only the first bus that holds the plot is named.
                if ((*bus.plotIndexes)->items[k] != plot) continue;
                m_named |= SetName(&bus.pData.plotName, text);
                return;
            }
        }
    }
    void ApplyToXScale(int32_t plot, const QxVariant& attributes) {
        const PlotData* const record = ItemAt(m_graph->graphData->plots, plot);
        const int32_t number = record ? record->xScale : 0;
        Scale* const scale = FindScale(m_graph, kXScalePart, number);
        if (!scale) return;
        std::string dimension;
        // A missing attribute leaves the scale's name alone, while an empty one clears it.
        // Dimensions other than t and f change nothing.
        if (ReadText(attributes, kXDimension, &dimension)) {
            if (dimension.empty()) NameScale(scale, {});
            if (dimension == "t" || dimension == "f")
                NameScale(scale, GetAppIndString(kScaleNameTexts, dimension == "t" ? kTimeText : kFrequencyText));
        }
        uint8_t isRelative = 0;
        // Without this attribute the format stays. The scale isn't marked as done either, so
        // another plot on it can still decide.
        if (attributes.GetAttribute(kIsRelativeTime, &isRelative, GetBooleanTDR())) return;
        if (!m_scalesDone.insert(number).second) return;
        const bool isTime = dimension == "t", isAbsolute = isTime && !isRelative;
        // A format of the right sort is kept with all its details: for relative time "%.3f" stays,
        // and only a format with absolute time is replaced.
        if (ShowsAbsoluteTime(scale->Format()) == isAbsolute) return;
        SetScaleFormatString(scale, isAbsolute ? "%<" + DefaultTimeFormat(-1) + ">T" : "%#g");
        CalcScaleMarkers(scale, kNewIncrement);
        ScaleCalcBounds(scale);
        oUpdate(scale, 0);
        // Only relative time leaves this flag as it was.
        if (!isTime || !isRelative) m_graph->objFlags &= ~uint32_t{kGraphIgnoresX0};
        UpdateScaleLayouts(m_graph);
        m_rescaled = true;
    }

    StdGraph* const m_graph;
    std::set<int32_t> m_scalesDone;
    std::vector<std::string> m_lines;  // the names of the lines in the element m_element
    int32_t m_element = -1, m_first = 0;
    bool m_named = false, m_rescaled = false;
};

// Checks graphData first, because Attributes uses it without a test of its own.
bool ReadsAttributes(const StdGraph* graph) {
    return graph->graphData && graph->objFlags & kGraphUsesAttributes && GetSetting("graphReadsAttributes");
}

}  // namespace

bool ApplyWaveformAttributes(StdGraph* graph, GraphTypeObject& plots) {
    return ReadsAttributes(graph) && Attributes(graph).Apply(plots);
}
bool ApplyWaveformAttributes(StdGraph* chart, const ChartHistory& history) {
    return history.IsTimed() && ReadsAttributes(chart) && Attributes(chart).Apply(history);
}

// Only asks and changes nothing. It looks at the graph's flag but not at the setting, so it can be
// true while names aren't being applied.
bool WaveformHasChannelName(StdGraph* graph, int32_t plot) {
    if (!(graph->objFlags & kGraphUsesAttributes)) return false;
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    // The number is checked before GetPlotAttributes gets it, so a plot beyond the data answers
    // false.
    if (!plots || plot < 0 || plot >= plots->PlotCount() || !plots->HasData()) return false;
    const QxVariant* const attributes = plots->GetPlotAttributes(plot);
    std::string name;
    return attributes && ReadText(*attributes, kChannelName, &name) && !name.empty();
}
