/*
 * Turns the data of a graph into text with tabs between the cells, leaving out what lies outside
 * the present range of the x scale. For graphs with plots, Exporter gives each plot an x and a y
 * column under a line of headings. It picks a kind of PlotColumns by where the samples come from,
 * and Text then asks the columns in turn for a row until none has one. Intensity graphs and charts
 * take another path, through CellsAsText. An Exporter serves for one text: first Add the plots,
 * then call Text once, which uses up the rows.
 */
#include "graphs/GraphExport.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "execsupp/TextResults.h"
#include "graphs/ChartHistories.h"
#include "graphs/DigitalPlotTypes.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/DisplayText.h"
#include "qxrt/Errors.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Strings.h"
#include "tdcore/SharedTDs.h"
#include "windows/Selections.h"

namespace {

// Writes numbers as a scale shows them. Characters that would break the line become spaces.
class NumberWriter {
public:
    explicit NumberWriter(const Scale* scale) : m_scale(scale) {}
    void Append(double value, std::string* out) {
        const double shown = m_scale ? m_scale->map.Shown(value) : value;
        if (m_scale) FormatDataForDisplay(m_scale->Format(), GetFloat64TDR(), &shown, m_scale, &m_text);
        std::replace(m_text.begin(), m_text.end(), '\n', ' ');
        *out += m_text;
        *out += '\t';
    }

private:
    const Scale* const m_scale;
    std::string m_text;
};

// NaN fails both comparisons and so counts as outside: points of XY graphs with NaN in x or y are
// left out.
bool IsWithin(const Scale& scale, double value) {
    return value >= scale.map.LowerEnd() && value <= scale.map.UpperEnd();
}
// Allows for rounding errors, since the last point of a waveform often lies slightly behind the end.
bool IsNearlyWithin(const Scale& scale, double value) {
    // The allowance is relative to the upper end. A third step of 0.1 gives 0.30000000000000004,
    // which still passes with an end of 0.3. At an end of 0 there is no allowance.
    constexpr double kRounding = 1e-13;
    const double upper = scale.map.UpperEnd();
    return value >= scale.map.LowerEnd() && value <= upper + std::fabs(upper) * kRounding;
}

struct PlotScales {
    const Scale *x, *y;
};

class PlotColumns {
public:
    explicit PlotColumns(const PlotScales& scales) : m_scales(scales), m_x(scales.x), m_y(scales.y) {}
    virtual ~PlotColumns() = default;
    // A row is two cells, each followed by a tab. When the answer is false nothing has been
    // appended, and Text fills the two cells with bare tabs. Calling it again after that must be
    // possible, since longer plots keep the loop going.
    virtual bool AppendRow(std::string* out) = 0;  // false when there are no more rows

protected:
    const PlotScales m_scales;
    NumberWriter m_x, m_y;
};

class PointColumns final : public PlotColumns {
public:
    PointColumns(const PlotScales& scales, GraphTypeObject& plots, int32_t plot, bool isXY)
        : PlotColumns(scales), m_plots(plots), m_plot(plot), m_isXY(isXY) {}
    bool AppendRow(std::string* out) override {
        double x, y, z;
        while (m_plots.GetPointValue(m_plot, m_next, &x, &y, &z) == kPointFound) {
            m_next++;
            // In an XY plot a point must lie within both scales. For other plots x alone decides,
            // so values above or below the visible range are exported too.
            const bool shows =
                m_isXY ? IsWithin(*m_scales.x, x) && IsWithin(*m_scales.y, y) : IsNearlyWithin(*m_scales.x, x);
            if (!shows) continue;
            m_x.Append(x, out);
            m_y.Append(y, out);
            return true;
        }
        return false;
    }

private:
    GraphTypeObject& m_plots;
    const int32_t m_plot;
    const bool m_isXY;
    int32_t m_next = 0;
};

class DigitalColumns final : public PlotColumns {
public:
    DigitalColumns(const PlotScales& scales, DigitalBaseType& lines, int32_t plot, const PlotData& record,
                   bool ignoresX0)
        : PlotColumns(scales), m_lines(lines), m_plot(plot), m_record(record), m_x0(ignoresX0 ? 0 : lines.X0()) {}
    bool AppendRow(std::string* out) override {
        // A step of 0 would put all samples at the same x, so 1 is used instead. With a step of
        // 0.5 and an X0 of 10, position 4 becomes 12, or 2 if X0 is ignored.
        const double step = m_lines.Dx() != 0 ? m_lines.Dx() : 1;
        while (m_next < m_lines.SampleCount()) {
            const int32_t sample = m_next++;
            const double x = double(m_lines.PositionOfSample(sample)) * step + m_x0;
            if (!IsNearlyWithin(*m_scales.x, x)) continue;
            m_x.Append(x, out);
            // The caller owns the returned text and disposes of it after copying. Without a text
            // the cell stays empty, but its tab is still written.
            const LStrHandle text = m_lines.TextOfSample(sample, m_plot, m_record);
            if (text) *out += TextOf(text);
            DSDisposeHandle(reinterpret_cast<UHandle>(text));
            *out += '\t';
            return true;
        }
        return false;
    }

private:
    DigitalBaseType& m_lines;
    const int32_t m_plot;
    // Refers to a record of the graph, so the number of plots mustn't change while the columns
    // exist. Exporter adjusts it before any are made.
    const PlotData& m_record;
    const double m_x0;
    int32_t m_next = 0;
};

class ChartColumns final : public PlotColumns {
public:
    ChartColumns(const PlotScales& scales, const ChartHistory& history, int32_t plot) : PlotColumns(scales) {
        const ScaleMap& x = scales.x->map;
        // The samples in the range are read once, here, so AppendRow no longer needs the history.
        history.Read(plot, x.LowerEnd(), x.UpperEnd(), 0, &m_samples);
    }
    bool AppendRow(std::string* out) override {
        while (m_next < m_samples.x.size()) {
            const size_t at = m_next++;
            // Behind the last sample before a pause the line breaks: that is no sample.
            const bool isBreak = at && std::isnan(m_samples.y[at]) && m_samples.x[at] == m_samples.x[at - 1];
            // After a sample at x = 5, a NaN also at x = 5 marks a break and is skipped. A NaN at
            // an x of its own is a sample and gets a row.
            if (isBreak || !IsWithin(*m_scales.x, m_samples.x[at])) continue;
            m_x.Append(m_samples.x[at], out);
            m_y.Append(m_samples.y[at], out);
            return true;
        }
        return false;
    }

private:
    ChartSamples m_samples;
    size_t m_next = 0;
};

class Exporter {
public:
    explicit Exporter(StdGraph* graph) : m_graph(graph) {
        if (!graph->graphData) return;
        if (graph->IsChart())
            m_history = std::make_unique<ChartHistory>(graph);
        else
            m_plots = GraphTypeObjectForGraph(graph);
        // Without a history or plot objects the count is 0, so the callers never reach Add, which
        // relies on one of them.
        m_count = m_history ? m_history->PlotCount() : m_plots ? m_plots->PlotCount() : 0;
        // There are fewer records until the new plots are drawn.
        const int32_t records = ItemCount(graph->graphData->plots);
        // If the missing records can't be made, plots without one are left out, because Add reads
        // the record of its plot.
        if (m_count > records && SetNumPlots(graph, m_count)) m_count = records;
        TDImpPtr plotted = ObjGetTDR(graph);
        const int32_t kind = ClassifyPlotData(graph->graphType, &plotted);
        // Relies on the XY kinds lying together in the enumeration.
        m_isXY = kind >= kXYPoints && kind <= kMultiComplexXYPlot;
    }
    int32_t PlotCount() const { return m_count; }
    void Add(int32_t plot) {
        const PlotData& record = *ItemAt(m_graph->graphData->plots, plot);
        const PlotScales scales = {FindScale(m_graph, kXScalePart, record.xScale),
                                   FindScale(m_graph, kYScalePart, record.yScale)};
        // Leaving before the headings are written keeps two headings for each entry of m_columns.
        if (!scales.x || !scales.y) return;
        AppendName(kXScalePart, record.xScale, record);
        AppendName(kYScalePart, record.yScale, record);
        DigitalBaseType* const lines = m_plots ? m_plots->DigitalPlots(plot) : nullptr;
        if (m_history)
            m_columns.push_back(std::make_unique<ChartColumns>(scales, *m_history, plot));
        else if (lines)
            m_columns.push_back(
                std::make_unique<DigitalColumns>(scales, *lines, plot, record, m_graph->objFlags & kGraphIgnoresX0));
        else
            m_columns.push_back(std::make_unique<PointColumns>(scales, *m_plots, plot, m_isXY));
    }
    std::string Text() {
        if (m_columns.empty()) return {};
        m_text += '\n';
        // Starting with the number of columns just gets the loop going; then open counts the plots
        // that gave a row. Plots with 3 and 1 points give three lines, the last two with empty
        // cells for the second plot. The fourth round finds nothing, and its tabs are cut off
        // again.
        for (size_t open = m_columns.size(); open;) {
            const size_t start = m_text.size();
            open = 0;
            for (const auto& columns : m_columns) {
                const bool goesOn = columns->AppendRow(&m_text);
                open += goesOn;
                if (!goesOn) m_text += "\t\t";
            }
            if (open)
                m_text += '\n';
            else
                m_text.resize(start);
        }
        return std::move(m_text);
    }

private:
    void AppendName(int32_t scaleKind, int32_t number, const PlotData& plot) {
        ScaleLegendRow* row;
        FindPlotAttrEntry(m_graph, scaleKind, number, nullptr, &row);
        // Only the text from here on is cleaned of tabs and line ends, so the separators of
        // earlier headings survive. A scale "Time" and a plot "Speed" give "Time - Speed".
        const size_t start = m_text.size();
        if (row && row->name) m_text += TextOf(row->name);
        m_text += " - ";
        if (plot.plotName) m_text += TextOf(plot.plotName);
        // A name of several lines stays in its cell.
        std::replace_if(m_text.begin() + ptrdiff_t(start), m_text.end(),
                        [](char c) { return c == '\t' || c == '\n' || c == '\r'; }, ' ');
        m_text += '\t';
    }

    StdGraph* const m_graph;
    AutoPlotTypes m_plots;
    std::unique_ptr<ChartHistory> m_history;
    int32_t m_count = 0;
    bool m_isXY = false;
    // Declared after m_plots, so the columns, which refer to it, are destroyed first.
    std::vector<std::unique_ptr<PlotColumns>> m_columns;
    std::string m_text;
};

// Writes a line for each x, from the first column on, with a value for each y. valueAt(column, row, z) answers false
// behind the end.
template <class ValueAt>
std::string CellsAsText(StdGraph* graph, int64_t firstColumn, const ValueAt& valueAt) {
    const Scale *const x = FindScale(graph, kXScalePart), *const y = FindScale(graph, kYScalePart);
    if (!x || !y) return {};
    NumberWriter writer(FindScale(graph, kZScalePart));
    const auto first = [](const Scale& scale) {
        // Cells have whole numbers from 0 on: a lower end of 2.3 gives 3, and one of -4 gives 0.
        // The upper bound keeps the conversion to an integer within range.
        return int64_t(std::clamp(std::ceil(scale.map.LowerEnd()), 0.0, 1e15));
    };
    std::string text;
    for (int64_t column = std::max(first(*x), firstColumn); IsWithin(*x, double(column)); column++) {
        const size_t start = text.size();
        double z;
        for (int64_t row = first(*y); IsWithin(*y, double(row)) && valueAt(column, row, &z); row++)
            writer.Append(z, &text);
        // A column without any value ends the text, so a scale that reaches far beyond the data
        // doesn't cost a long loop.
        if (text.size() == start) break;
        text += '\n';
    }
    return text;
}
std::string ImageAsText(StdGraph* graph) {
    if (graph->IsChart()) {
        const ChartHistory history(graph);
        const PlotArray rows = history.Rows();
        const ValueRun values = rows.Run();
        return CellsAsText(graph, history.First(), [&](int64_t column, int64_t row, double* z) {
            // No test for columns before the first is needed here, as CellsAsText starts at
            // history.First().
            if (column >= history.End() || row >= rows.sizes[1]) return false;
            *z = values.Value(int64_t{history.SlotOf(column)} * rows.sizes[1] + row);
            return true;
        });
    }
    const AutoPlotTypes image = GraphTypeObjectForGraph(graph);
    if (!image || !image->HasData()) return {};
    return CellsAsText(graph, 0, [&](int64_t column, int64_t row, double* z) {
        double x, y;
        // The test comes first, so that the casts to 32 bits can't overflow.
        return std::max(column, row) < INT32_MAX &&
               image->GetPointValue(int32_t(row), int32_t(column), &x, &y, z) == kPointFound;
    });
}

}  // namespace

std::string GraphDataAsText(StdGraph* graph) {
    if (IsIntensityType(graph->graphType)) return ImageAsText(graph);
    Exporter exporter(graph);
    for (int32_t i = 0; i < exporter.PlotCount(); i++) exporter.Add(i);
    return exporter.Text();
}
MgErr PlotDataAsText(StdGraph* graph, int32_t plot, std::string* text) {
    Exporter exporter(graph);
    // With a bad number the caller's text is left untouched.
    if (plot < 0 || plot >= exporter.PlotCount()) return kErrBadMethodArg;
    exporter.Add(plot);
    *text = exporter.Text();
    return kErrNone;
}
