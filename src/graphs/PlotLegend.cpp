/*
 * Draws the samples of a graph's plot legend, finds the plot under a point, carries edits in the
 * legend over to the plot records, and shows the shortcut menu of a plot or bus. Legend rows and
 * plot records are parallel lists, so row i names and hides plot i. A menu choice or a click on a
 * box is bracketed by a PlotChange: it copies the record before the write, and Raise compares that
 * copy with the record before it sends an event. Event handlers, dialogs and edits can outlast a
 * record or the graph, so records are looked up again by number and an ObjWatcher tells whether
 * the graph still exists.
 */
#include "graphs/PlotLegend.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <tuple>

#include "execsupp/TextResults.h"
#include "graphs/ArrayLegend.h"
#include "graphs/ChoiceMenu.h"
#include "graphs/CursorLegend.h"
#include "graphs/DigitalFormatDialog.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphExport.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotAreaPlaces.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotPoints.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectState.h"
#include "menus/LinePictMenus.h"
#include "mgcore/ResourceManager.h"
#include "panel/KeyFocus.h"
#include "panel/PanelEvents.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/ObjectReferences.h"
#include "qxrt/Strings.h"
#include "tables/Tree.h"
#include "typedesc/ObjectClasses.h"
#include "windows/ClipScope.h"
#include "windows/Selections.h"

namespace {

// Calls function(plot, sample) for the row of each plot, with the array's element object moved there. Ends when it
// answers false.
template <class Function>
void ForEachSample(IndexArray* legend, int32_t plots, const Function& function) {
    // The sample's position in the row's cluster. PlotLegendProperties.cpp counts the same way:
    // name 0, sample 1, box 2.
    constexpr int32_t kSampleElement = 1;
    // All rows share this one object, so the pointer is fetched once and its bounds belong to a
    // row just during the callback for that row. A legend whose sample is missing gets no
    // callbacks.
    BasicObject* const sample = ElementOfLegendRow(*legend, kSampleElement);
    if (sample) ForEachArrayRow(legend, plots, [&](int32_t plot) { return function(plot, sample); });
}

// Returns a copy, which stays valid when the handle is resized or its row is rewritten. A null
// handle gives an empty string, the same as an unnamed plot.
std::string NameOf(LStrHandle name) {
    return name ? std::string(TextOf(name)) : std::string();
}

// The user can set the looks and names of plots before there are data for them.
constexpr int32_t kMostPlots = 1 << 16;  // a limit, since each plot has a record
// Raises the graph's least number of plots but doesn't lower it, then asks for the records. The
// result is nonzero if that fails. Both callers pass a count above the present number of records.
MgErr KeepPlots(StdGraph* graph, int32_t count) {
    graph->graphData->minPlots = std::max(graph->graphData->minPlots, count);
    return SetNumPlots(graph, count);
}

}  // namespace

void DrawPlotLegendSamples(StdGraph* graph, Part* part) {
    IndexArray* const legend = AsArrayLegend(part);
    const AutoPlotTypes plots = legend && graph->graphData ? GraphTypeObjectForGraph(graph) : nullptr;
    if (!plots) return;
    const Part* const area = FindPart(graph, kContentPart);
    // A content part that has no colour of its own leaves the samples with kNoPlotColor as
    // background.
    const uint32_t background =
        ObjIsKindOf(area, kCosmeticClass) ? static_cast<const Cosmetic*>(area)->bgColor : kNoPlotColor;
    ForEachSample(legend, ItemCount(graph->graphData->plots), [&](int32_t plot, BasicObject* sample) {
        // Switches to the coordinates of the sample in its present row, so that its bounds can be
        // used for clipping and painting below. The scope has to last until the sample is drawn.
        const ObjCoordSystemScope port(sample, kUseCurrentPort | kClipToOld);
        Rect r = {};
        sample->GetBounds(&r);
        // Thick lines and large points would otherwise spill into the name and the box beside the
        // sample.
        const ClipScope clipped(r);
        PaintRectOrGreyOut(r, background, false);
        plots->DrawLegendSample(plot, r);
        return true;
    });
}
// lastCell holds the indexes of the last visible cell, so each direction counts one more: v = 2
// and h = 0 give 3 * 1 = 3 rows. The result is kept between 0 and 65536.
int32_t PlotLegendRowCount(const StdGraph* graph) {
    constexpr int32_t kMost = 1 << 16;
    const IndexArray* const legend = AsArrayLegend(FindPart(graph, kPlotLegendPart));
    return legend ? std::clamp((legend->lastCell.v + 1) * (legend->lastCell.h + 1), 0, kMost) : 0;
}
// The array has one element object for all its rows, so a row can be updated only while that
// object stands there. The walk therefore goes on to the wanted row, updates inside the callback
// and stops.
void InvalPlotLegendRow(StdGraph* graph, int32_t plot) {
    IndexArray* const legend = AsArrayLegend(FindPart(graph, kPlotLegendPart));
    if (!legend || !graph->graphData || !HeapGetWindow(graph->heap) || ObjIsHidden(legend, true)) return;
    ForEachSample(legend, ItemCount(graph->graphData->plots), [&](int32_t row, BasicObject*) {
        if (row == plot) oUpdate(legend->Element(), 0);
        return row != plot;
    });
}
int32_t PlotSampleAt(StdGraph* graph, Part* part, Point where) {
    IndexArray* const legend = AsArrayLegend(part);
    int32_t found = -1;
    if (!legend || !graph->graphData) return found;
    graph->LocalToGlobal(&where);  // the samples' coordinates are those of their own panes
    // The walk isn't limited to the plots that have records, because a click may hit the sample of
    // a row that has none yet.
    ForEachSample(legend, kMostPlots, [&](int32_t plot, BasicObject* sample) {
        Rect r = {};
        sample->GetBounds(&r);
        ObjLocalToGlobalRect(sample, &r);
        if (DPtInRect(PackPoint(where), &r)) found = plot;
        return found < 0;
    });
    // With 3 records and a hit in row 5, KeepPlots makes 6 records and 5 is returned, or -1 if
    // that fails. A miss stays -1, which is below any count and so adds nothing.
    return found >= ItemCount(graph->graphData->plots) && KeepPlots(graph, found + 1) ? -1 : found;
}

// What programs hear about changes of plots.

PlotChange::PlotChange(StdGraph* graph, int32_t plot) : m_graph(graph), m_plot(plot) {
    // Must run before the record is changed, since this copy is what Raise compares with. Without
    // a record the copy keeps its zeros.
    if (const PlotData* const record = ItemAt(graph->graphData->plots, plot)) m_before = *record;
}
// Translates a record into the form that the event carries. Fill targets 0 to 3 become -1 to -4,
// and targets from 4 up become plot numbers from 0: code 2 gives -3, code 6 gives plot 2.
static PlotAttributes AttributesOf(const PlotData& plot) {
    const int32_t target = GetFillCode(plot.fillStyle, FillCode::Target), bits = plot.mBits;
    PlotAttributes attributes = {};
    attributes.color = plot.color;
    attributes.lineStyle = uint8_t(plot.lineStyle);
    attributes.lineWidth = uint8_t(plot.width);
    attributes.pointStyle = uint8_t(PointStyleOfGlyph(plot.pointStyle));
    attributes.interpolation = plot.interp;
    attributes.fillPattern = uint8_t(GetFillCode(plot.fillStyle, FillCode::Bars));
    attributes.fillMode = int16_t(target < 4 ? -1 - target : target - 4);
    attributes.fillColor = plot.fillColor;
    attributes.pointColor = plot.pointColor;
    attributes.flag = plot.flags & PlotData::kSmooth;
    // The number format lies in bits 10 to 13 of mBits, and three fields of 3 bits start at bits
    // 1, 4 and 7. An mBits of 5280 (5 << 10 | 1 << 7 | 2 << 4) gives the bytes 5, 0, 2, 1.
    attributes.bits[0] = uint8_t(bits >> 10 & 15);
    for (int32_t i = 0; i < 3; i++) attributes.bits[i + 1] = uint8_t(bits >> (1 + 3 * i) & 7);
    return attributes;
}
void PlotChange::Raise() {
    // Looked up anew, because the change may have moved or removed the record since the
    // constructor ran.
    const PlotData* const now = ItemAt(m_graph->graphData->plots, m_plot);
    // Lists what counts as a change of attributes. The plot's name isn't among them, so a rename
    // alone raises no event; kHidden is part of flags, so showing or hiding does.
    const auto settings = [](const PlotData& it) {
        return std::tie(it.color, it.flags, it.interp, it.lineStyle, it.pointStyle, it.fillStyle, it.width,
                        it.pointColor, it.fillColor, it.xScale, it.yScale, it.mBits, it.fxpWordLen, it.fxpIntegerLen,
                        it.fxpIsSigned, it.fxpFracDigits, it.fxpStyle);
    };
    if (now && settings(*now) == settings(m_before)) return;
    if (!now || !FPHeapHasEventHandling(m_graph->heap)) return;
    const EventSource source = EventsOfControl(m_graph);
    // The reference to the plot is made after this test, so it isn't created when nobody listens.
    if (!IsEventRegistered(source, kPlotAttributeChangeEvent)) return;
    constexpr int32_t kPlotOfGraph = 1;
    uint32_t ref = 0;
    QXObjUIDGetImplicitControlRef(HeapGetVI(m_graph->heap), m_graph->uid, kPlotRefClass, m_plot, kPlotOfGraph, &ref);
    RaiseEvent<PlotAttrChgD>(source, kPlotAttributeChangeEvent, uint32_t(m_plot), ref, AttributesOf(m_before),
                             AttributesOf(*now));
}

// Names and check boxes in the legend.

static bool AddPlotsForNewRows(StdGraph* graph) {
    // Makes records for legend rows that the user has filled beyond the last plot. Returns true if
    // there are new records, and false if none were needed or they couldn't be made.
    const GraphPrivateData& data = *graph->graphData;
    const int32_t known = ItemCount(data.plots), rows = std::min(ItemCount(data.plotLegend), kMostPlots);
    if (rows <= known) return false;
    // The names are copied before KeepPlots and then written to both the record and the row, so
    // what the user typed holds whatever names the new records come with.
    std::vector<std::string> names;
    for (int32_t i = known; i < rows; i++) names.push_back(NameOf((*data.plotLegend)->items[i].name));
    if (KeepPlots(graph, rows)) return false;
    for (int32_t i = known; i < rows; i++) {
        // The copies start at the first new row: with 3 known plots and 5 rows, names[0] belongs
        // to row 3. A row without a name keeps what KeepPlots gave it.
        const std::string& name = names[size_t(i - known)];
        if (name.empty()) continue;
        for (LStrHandle* const place : {&ItemAt(data.plots, i)->plotName, &ItemAt(data.plotLegend, i)->name})
            LStrFromPtr(place, int32_t(name.size()), name.data());
    }
    return true;
}
// Finds out what the user did by comparing the rows before and after operate, then writes the
// differences to the plots. Names and boxes are copied by value, since operate may change the rows
// in place.
uint32_t OperatePlotLegend(StdGraph* graph, const std::function<uint32_t()>& operate) {
    struct Row {
        std::string name;
        bool isVisible;
    };
    std::vector<Row> before;
    const GraphList<PlotLegendRow> rows = graph->graphData->plotLegend;
    for (int32_t i = 0; i < ItemCount(rows); i++)
        before.push_back({std::string(TextOf((*rows)->items[i].name)), (*rows)->items[i].visBool != 0});

    const ObjWatcher lives(graph);
    const uint32_t reply = operate();
    // The graph may be deleted while the user works in the legend, so nothing of it is touched
    // before this test.
    if (!lives || reply & kReplyFailed) return reply;
    // Comes first, so that the new rows have their records. The loop below goes through the rows
    // that were there before.
    bool isChanged = AddPlotsForNewRows(graph);
    // The graph is checked on each pass, and row and plot are fetched again, because the calls at
    // the end of a pass can reach other code that deletes the graph or moves its lists.
    for (size_t i = 0; lives && i < before.size(); i++) {
        const auto number = int32_t(i);
        const PlotLegendRow* const row = ItemAt(graph->graphData->plotLegend, number);
        PlotData* const plot = ItemAt(graph->graphData->plots, number);
        if (!row || !plot) break;
        const bool isVisible = row->visBool;
        if (const std::string name(TextOf(row->name)); name != before[i].name) {
            LStrFromPtr(&plot->plotName, int32_t(name.size()), name.data());
            CursorLegendPlotNameChanged(graph, number);
            isChanged = true;
        }
        if (isVisible == before[i].isVisible) continue;
        // Takes its copy of the record here, before the flag is written; one line later there
        // would be no difference for Raise to see.
        PlotChange change(graph, number);
        // The box and the flag have opposite senses: a ticked box clears kHidden, an empty one
        // sets it.
        plot->flags = uint8_t(isVisible ? plot->flags & ~PlotData::kHidden : plot->flags | PlotData::kHidden);
        isChanged = true;
        change.Raise();
    }
    if (!isChanged) return reply;
    // A longer name may need a wider legend, and the graph may have gone during the last Raise.
    // The reply reports the new look in either case.
    if (lives) {
        FitPlotLegend(graph);
        ScalesFitAgain(graph);
        oUpdate(graph, 0);
    }
    return reply | kReplyLookChanged;
}

// The shortcut menu of a plot.

namespace {

// Numbers of whole menus, while AppItem numbers single entries. An entry that opens a submenu
// takes one of each, as kXScaleItem does with kXScaleMenu.
enum MenuNumber : int32_t {
    kPointStyleMenu = 92,
    kLineStyleMenu = 93,
    kInterpolationMenu = 103,
    kPlotMenu = 116,
    kLineWidthMenu = 138,
    kCommonMenu = 139,
    kBarsMenu = 140,
    kFillToMenu = 141,
    kXScaleMenu = 162,
    kYScaleMenu = 163,
    kExportMenuOfPlot = 300,
};
// Entries without a value count on from the one above, so kColorItem is 1000, kYScaleItem 1009 and
// kFillToTopItem 1085. An entry inserted into such a run would renumber those after it.
enum AppItem : int32_t {
    kCommonItem = 999,
    kColorItem,
    kLineStyleItem,
    kLineWidthItem,
    kSmoothItem,
    kBarsItem,
    kFillToItem,
    kInterpolationItem,
    kPointStyleItem,
    kXScaleItem,
    kYScaleItem,
    kDigitalColorItem = 1011,
    kFillToNoneItem = 1082,
    kFillToZeroItem,
    kFillToBottomItem,
    kFillToTopItem,
    kToClipboardItem = 1501,
    kExportItem = 1504,
    kVisibleItem = 1543,
};
// Has to hold the four points of DrawSample, the last of which lies 34 from the left edge.
constexpr int32_t kSampleWidth = 40;

// Builds the parts of the menu and carries out the choices. The actions capture this object by
// pointer, so it must live until the menu is done; ShowPlotMenu keeps it on its stack during
// PopUp.
class PlotChoices {
public:
    PlotChoices(StdGraph* graph, int32_t plot) : m_graph(graph), m_plot(plot) {}
    // Numbers from -2 down are buses: -2 is bus 0 and -5 is bus 3. The subtraction is done in 64
    // bits, as the lowest int32_t would overflow. The result is null when the record has gone, so
    // actions that run later have to test it.
    PlotData* Plot() const {
        BusRecord* const bus = m_plot < kNoPlot ? ItemAt(m_graph->graphData->buses, -2 - int64_t{m_plot}) : nullptr;
        return bus ? &bus->pData : ItemAt(m_graph->graphData->plots, m_plot);
    }
    // The path for changes that end in a redraw of the whole graph. The order matters: PlotChange
    // copies the record, the function writes to it, Raise reports the difference, and the graph is
    // touched again only if it outlived the event.
    template <class Function>
    void Change(const Function& change) const {
        if (!Plot()) return;
        const ObjWatcher lives(m_graph);
        PlotChange event(m_graph, m_plot);
        change(Plot());
        event.Raise();
        if (!lives) return;
        m_graph->objFlags |= kGraphRedrawAll;
        oUpdate(m_graph, 0);
    }

    // Builds the menu for plots drawn as lines. The record must exist. Each picture menu uses one
    // function twice: on a copy of the record to draw an item's sample, and on the record itself
    // when the item is chosen.
    void AddLook(ChoiceMenu& menu) const {
        const PlotData plot = *Plot();
        const auto samples = [&](int32_t id, int32_t items, auto change) {
            BaseMenu* pictures = nullptr;
            NewPictureMenu(&pictures, id, items, kSampleWidth, [this, change](int32_t item, const Rect& r, uint32_t) {
                // Runs when the menu draws an item, which may be after the plot has gone. The
                // change is applied to a copy, so drawing leaves the plot as it is.
                if (!Plot()) return;
                PlotData sample = *Plot();
                change(&sample, item);
                DrawSample(&sample,
                           {int16_t(r.top + 1), r.left, int16_t(r.bottom - 1), int16_t(r.left + kSampleWidth)});
            });
            return pictures;
        };
        const auto add = [&](int32_t appItem, int32_t id, int32_t items, int32_t checked, auto change) {
            menu.AddPictures(appItem, samples(id, items, change), checked,
                             [this, change](int32_t item) { Change([&](PlotData* it) { change(it, item); }); });
        };
        // Menu items count from 1 and the codes from 0, hence the item - 1 here and in the
        // functions below.
        const auto common = [](PlotData* it, int32_t item) { SetFillCode(it, item - 1, FillCode::Preset); };
        const auto bars = [](PlotData* it, int32_t item) { SetFillCode(it, kBars[item - 1], FillCode::Bars); };
        const auto interpolate = [](PlotData* it, int32_t item) {
            constexpr int16_t kDot = 13;
            it->interp = InterpOfItem(item);
            // Points alone would show nothing on a plot without a point style, so such a plot gets
            // one.
            if (it->interp == kPointsOnly && !it->pointStyle) it->pointStyle = kDot;
        };
        const auto points = [](PlotData* it, int32_t item) { GlyphOfPointStyle(uint32_t(item - 1), &it->pointStyle); };

        // No preset is marked as the current one; the 0 stands for no item.
        add(kCommonItem, kCommonMenu, 6, 0, common);
        menu.AddSeparator();
        AddColors(menu, kColorItem);
        BaseMenu* lines = nullptr;
        NewLineStylePictMenu(kLineStyleMenu, &lines);
        // Line styles and widths start at 0 but items at 1: style 2 is marked at item 3, and a
        // choice of item 3 stores 2 again.
        menu.AddPictures(kLineStyleItem, lines, plot.lineStyle + 1,
                         [this](int32_t item) { Change([item](PlotData* it) { it->lineStyle = int16_t(item - 1); }); });
        NewLineWidthPictMenu(kLineWidthMenu, &lines);
        menu.AddPictures(kLineWidthItem, lines, plot.width + 1,
                         [this](int32_t item) { Change([item](PlotData* it) { it->width = int16_t(item - 1); }); });
        menu.Add(kSmoothItem, [this] { Change([](PlotData* it) { it->flags ^= PlotData::kSmooth; }); },
                 {true, (plot.flags & PlotData::kSmooth) != 0});
        menu.AddSeparator();
        // Graphs other than XY graphs get the first six entries of kBars, which leaves out the
        // horizontal bars.
        add(kBarsItem, kBarsMenu, m_graph->graphType == kXYGraph ? 11 : 6, ItemOfBars(plot.fillStyle), bars);
        AddFillTargets(menu, plot);
        add(kInterpolationItem, kInterpolationMenu, 6, ItemOfInterp(plot.interp), interpolate);
        add(kPointStyleItem, kPointStyleMenu, 17, int32_t(PointStyleOfGlyph(plot.pointStyle)) + 1, points);
    }
    // Adds menus for the lines and texts of digital plots. Each choice sets a field of mBits.
    void AddDigitalLook(ChoiceMenu& menu) const {
        // A field of 3 bits in mBits: where it starts, the string list with the names of its
        // values, and how many values it has.
        struct Field {
            int32_t item, menu, shift, names, count;
        };
        constexpr Field kFields[] = {{1013, 189, 1, 5810, 2}, {1014, 190, 4, 5820, 3}, {1015, 191, 7, 5830, 4}};
        struct Format {
            int32_t item, code;
        };
        constexpr int32_t kFormatItem = 1012, kFormatMenu = 188, kFixedPointItem = 1567;
        // Pairs each menu item with the code stored in bits 10 to 13 of mBits.
        constexpr Format kFormats[] = {{1094, 3}, {1089, 5}, {1093, 2}, {1092, 1}, {1566, 6}, {1098, 0}};
        // Makes an action that replaces one field and keeps the rest. For an mBits of 5280,
        // set(10, 15, 3) clears the format 5, which leaves 160, and puts in 3 << 10, which gives
        // 3232.
        const auto set = [this](int32_t shift, int32_t bits, int32_t value) {
            return [=, this] {
                Change([=, this](PlotData* it) {
                    it->mBits = (it->mBits & ~(bits << shift)) | value << shift;
                    ScalesFitAgain(m_graph);  // the last sample may have a width now
                });
            };
        };
        const PlotData plot = *Plot();
        constexpr int32_t kSignedDecimal = 4, kDecimal = 5;  // only programs tell these two apart
        const int32_t format = plot.mBits >> 10 & 15, checked = format == kSignedDecimal ? kDecimal : format;
        ChoiceMenu& formats = menu.AddMenu(kFormatItem, kFormatMenu);
        for (const auto& [item, code] : kFormats) formats.Add(item, set(10, 15, code), {true, checked == code});
        formats.AddSeparator();
        formats.Add(kFixedPointItem, [this] {
            if (!Plot()) return;
            // The graph may be deleted while the dialog is open.
            const ObjWatcher lives(m_graph);
            PlotData chosen = *Plot();
            if (!FixedPointFormatDialog(&chosen) || !lives) return;
            // The dialog worked on a copy. Its fields are carried over one by one, so that other
            // settings changed while it was open aren't overwritten with old values.
            Change([&](PlotData* it) {
                it->fxpIsSigned = chosen.fxpIsSigned;
                it->fxpWordLen = chosen.fxpWordLen;
                it->fxpIntegerLen = chosen.fxpIntegerLen;
                it->fxpFracDigits = chosen.fxpFracDigits;
                it->fxpStyle = chosen.fxpStyle;
                // Format 6 goes with these fields; without it the plot would keep the number
                // format it had before.
                it->mBits = (it->mBits & ~PlotData::kValueFormat) | 6 << 10;
            });
        });
        for (const Field& field : kFields) {
            ChoiceMenu& values = menu.AddMenu(field.item, field.menu);
            // The values start at 0 but the strings of a list at 1. Each value is stored at the
            // field's own shift, where the check mark reads it too.
            for (int32_t i = 0; i < field.count; i++)
                values.AddText(GetAppIndString(field.names, i + 1), {}, set(field.shift, 7, i),
                               {true, (plot.mBits >> field.shift & 7) == i});
        }
        AddColors(menu, kDigitalColorItem);
    }
    // Adds a menu for the colours of the points and of the line.
    void AddColors(ChoiceMenu& menu, int32_t appItem) const {
        const auto set = [](PlotData* it, PickedColors colors) {
            it->pointColor = colors.fore;
            it->color = colors.back;
        };
        menu.AddColors(
            appItem, {Plot()->pointColor, Plot()->color},
            [this, set](PickedColors colors) { Change([&](PlotData* it) { set(it, colors); }); },
            [this, set](PickedColors colors) {
                // Unlike the action before it, this one writes the colours without a PlotChange,
                // so no event is raised, and it updates just the legends and not the whole graph.
                if (!Plot()) return;
                set(Plot(), colors);
                InvalPlotLegendRow(m_graph, m_plot);
                // Tree legends are numbered from 0 by plot area, and the first missing one ends
                // the loop.
                for (int32_t area = 0; Tree* const tree = TreeLegendOf(m_graph, area); area++) oUpdate(tree, 0);
            });
    }
    // Lists the X scales and then the Y scales, with the plot's own scale checked. In a mixed
    // signal graph, Y scales of the other kind are shown but can't be chosen: a digital plot can't
    // move to an analog scale, nor the reverse.
    void AddScales(ChoiceMenu& menu, bool isDigital) const {
        const int32_t other = isDigital ? ScaleAttrEntry::kAnalog : ScaleAttrEntry::kDigital;
        const PlotData plot = *Plot();
        const GraphPrivateData& data = *m_graph->graphData;
        for (const int32_t kind : {kXScalePart, kYScalePart}) {
            const bool isX = kind == kXScalePart;
            ChoiceMenu& scales = menu.AddMenu(isX ? kXScaleItem : kYScaleItem, isX ? kXScaleMenu : kYScaleMenu);
            for (int32_t i = 0; i < ItemCount(data.scales); i++) {
                const ScaleAttrEntry& entry = (*data.scales)->items[i];
                if (entry.partID != kind) continue;
                // The list holds scales of both kinds, and the scale legend runs parallel to it,
                // so the name is found by i. The number that a plot stores is partOrder, which
                // isn't the position in the list.
                const ScaleLegendRow* const row = ItemAt(data.scaleLegend, i);
                const std::string name = row ? NameOf(row->name) : std::string();
                const int32_t number = entry.partOrder;
                const bool fits = isX || m_graph->graphType != kMixedSignalGraph || entry.scaleFlavor != other;
                ChoiceMenu::Action use;
                if (fits) use = [this, isX, number] { UseScale(isX, number); };
                // A scale without a name in the legend is listed under its standard name, so that
                // no item is blank.
                scales.AddText(name.empty() ? GetScaleMenuName(kind, number) : name, {}, std::move(use),
                               {fits, number == (isX ? plot.xScale : plot.yScale)});
            }
        }
    }

private:
    // The items stand in another order than the interpolations: a straight line, steps, points.
    static uint8_t InterpOfItem(int32_t item) {
        // MenuIndexToInterp gives 6 for an item beyond its own interpolations; here that item
        // means points without a line.
        constexpr int32_t kBeyond = 6;
        const int32_t interp = MenuIndexToInterp(item);
        return uint8_t(interp == kBeyond ? int32_t{kPointsOnly} : interp);
    }
    // Searches through InterpOfItem instead of keeping a second table, so the two directions can't
    // disagree. 0 marks no item.
    static int32_t ItemOfInterp(uint8_t interp) {
        for (int32_t item = 1; item <= 6; item++)
            if (InterpOfItem(item) == interp) return item;
        return 0;
    }
    // The fill codes of the items. Vertical bars come first, since only XY graphs have horizontal ones.
    static constexpr int32_t kBars[] = {1, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    // The inverse of kBars: code 8 is at index 3 and so is item 4. A code that isn't in the table
    // gives 12, one past the longest menu.
    static int32_t ItemOfBars(uint16_t fillStyle) {
        const int32_t code = FillMaskCode(GetFillCode(fillStyle, FillCode::Bars));
        return int32_t(std::find(std::begin(kBars), std::end(kBars), code) - std::begin(kBars)) + 1;
    }

    // Draws a zigzag of four points in the look of the plot. It changes the record it gets, so
    // callers have to pass a copy.
    void DrawSample(PlotData* plot, const Rect& r) const {
        constexpr int32_t kPoints = 4, kStep = 10;
        PlotData points = {};
        if (SetPointCount(&points, kPoints)) return;
        // Even points lie low and odd ones high: in a rectangle with top 1, bottom 17 and left 0
        // the heights are 13, 5, 13, 5 at 4, 14, 24 and 34 from the left.
        for (int32_t i = 0; i < kPoints; i++)
            (*points.mapped)->items[i] = {i % 2 ? r.top + 4 : r.bottom - 4, r.left + 4 + i * kStep};
        // The samples of a hidden plot would be empty otherwise.
        plot->flags &= uint8_t(~PlotData::kHidden);
        const ClipScope clipped(r);
        const PanelColors colors(plot);
        // The fill comes first, so that the line and points lie on top of it. A fill to another
        // plot is left out, since the sample has no second plot to fill to.
        if (plot->fillStyle < kFillToPlot) DrawFillPlot(plot, points.mapped, &r, m_graph, m_plot);
        DrawPlot(plot, points.mapped);
        // The points were made for this sample alone, and each drawn item makes new ones, so they
        // are disposed of here.
        DSDisposeHandle(reinterpret_cast<UHandle>(points.mapped));
    }
    struct PanelColors {  // colors that fit the light background of a menu
        explicit PanelColors(PlotData* plot) { plot->color = plot->pointColor = plot->fillColor = 0x0760A3; }
    };
    void AddFillTargets(ChoiceMenu& menu, const PlotData& plot) const {
        constexpr int32_t kFirstPlotTarget = 4;
        // Codes 0 to 3 are none, zero, bottom and top, and code 4 + i is plot i.
        int32_t target = GetFillCode(plot.fillStyle, FillCode::Target);
        // The other plot is in another plot area now.
        if (m_graph->objFlags & kGraphStacked && target >= kFirstPlotTarget) {
            target = 0;
            // The parameter is a copy taken earlier, so the reset goes to the record through
            // Plot().
            SetFillCode(Plot(), target, FillCode::Target);
        }
        ChoiceMenu& targets = menu.AddMenu(kFillToItem, kFillToMenu);
        const auto fillTo = [this](int32_t code) {
            return [this, code] { Change([code](PlotData* it) { SetFillCode(it, code, FillCode::Target); }); };
        };
        // In the order of the fill codes, because the index serves as the code as well.
        constexpr int32_t kItems[] = {kFillToNoneItem, kFillToZeroItem, kFillToBottomItem, kFillToTopItem};
        for (int32_t i = 0; i < 4; i++) targets.Add(kItems[i], fillTo(i), {true, target == i});
        if (m_graph->objFlags & kGraphStacked) return;
        targets.AddSeparator();
        const GraphList<PlotData> plots = m_graph->graphData->plots;
        // Plot 2 has code 6, and is listed as "(2)" if it has no name. The plot's own entry is
        // disabled, since it can't be filled to itself.
        for (int32_t i = 0; i < ItemCount(plots); i++) {
            const std::string name = NameOf((*plots)->items[i].plotName);
            targets.AddText(name.empty() ? "(" + std::to_string(i) + ")" : name, {}, fillTo(i + kFirstPlotTarget),
                            {i != m_plot, target == i + kFirstPlotTarget});
        }
    }
    // Brackets the move with its own PlotChange instead of calling Change, as a new scale needs
    // more than a redraw. Scales, marks, trees and plot areas are brought up to date before Raise,
    // so a program that handles the event finds them settled.
    void UseScale(bool isX, int32_t number) const {
        if (!Plot()) return;
        PlotChange event(m_graph, m_plot);
        if (isX) {
            Plot()->xScale = uint16_t(number);
            RedrawGraph(m_graph);
            ScalesFitAgain(m_graph);
        } else {
            MovePlotToYScale(m_graph, m_plot, number);
        }
        MarksFollowPlotScale(m_graph, m_plot);
        if (!isX && HasTreeLegend(m_graph)) {
            SyncLegendTrees(m_graph);
            SettlePlotAreas(m_graph);
        }
        event.Raise();
    }

    StdGraph* const m_graph;
    const int32_t m_plot;
};

}  // namespace

uint32_t ShowPlotMenu(StdGraph* graph, int32_t plot, Point where, const MenuChoice& made) {
    const ObjWatcher lives(graph);
    // Ending a text edit may run other code, even code that deletes the graph or the plot, so it
    // is done before the record is looked at, and both are tested afterwards.
    FinishKeyFocusEdit(graph->heap);
    const PlotChoices choices(graph, plot);
    if (!lives || !choices.Plot()) return 0;
    ChoiceMenu menu(kPlotMenu);
    menu.Add(kVisibleItem,
             [&] {
                 choices.Change([&](PlotData* it) {
                     it->flags ^= PlotData::kHidden;
                     ScalesFitAgain(graph);
                 });
                 // OperatePlotLegend carries the box over to the flag; here the flag changed
                 // first, so the box has to follow. The plot is looked up again because Change has
                 // raised an event.
                 PlotLegendRow* const row = ItemAt(graph->graphData->plotLegend, plot);
                 if (row && choices.Plot()) row->visBool = !(choices.Plot()->flags & PlotData::kHidden);
             },
             {true, !(choices.Plot()->flags & PlotData::kHidden)});
    const bool isBus = plot < kNoPlot;
    // Buses have no line look, so they get the digital menu whatever their bits say.
    const bool isDigital = isBus || choices.Plot()->mBits & PlotData::kShowsValues;
    if (isDigital)
        choices.AddDigitalLook(menu);
    else
        choices.AddLook(menu);
    menu.AddSeparator();
    choices.AddScales(menu, isDigital);
    menu.AddSeparator();
    // The entry is disabled for buses, since the export takes the number of a plot.
    ChoiceMenu& exports = menu.AddMenu(kExportItem, kExportMenuOfPlot, {!isBus});
    exports.Add(kToClipboardItem, [=] {
        std::string text;
        // A nonzero result is an error and leaves the clipboard as it was. A plot without data
        // still replaces the old contents, with a single line break.
        if (!PlotDataAsText(graph, plot, &text)) CopyTextToClipboard(text.empty() ? "\n" : text);
    });
    // Runs this function again with a choice already made. It captures by value, so it can still
    // be called when this call has returned.
    const auto again = [=](BasicObject* object, const MenuChoice& choice) {
        ShowPlotMenu(static_cast<StdGraph*>(object), plot, where, choice);
    };
    return menu.PopUp(graph, where, made, {false, again}) ? uint32_t{kReplyLookChanged} : 0;
}
