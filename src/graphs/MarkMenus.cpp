/*
 * Builds the popup menus of an annotation and of a row in the cursor legend, and carries out what
 * the user picks. The two Show functions fill a ChoiceMenu with items and their actions, then pass
 * PopUp a function that builds the same menu again for a given choice. MarkChoices supplies the
 * items that both kinds of mark share; it keeps the mark's index rather than a pointer and looks
 * the mark up again when an action runs. Edits of a mark go through Change, which redraws its old
 * and new places, or through ChangeAndPlace, which also works out its values and pixels again.
 */
#include "graphs/MarkMenus.h"

#include <algorithm>
#include <cmath>

#include "execsupp/TextResults.h"
#include "graphs/Annotations.h"
#include "graphs/ChoiceMenu.h"
#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphZoom.h"
#include "graphs/MarkTracking.h"
#include "graphs/PlotLines.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleRangeEvents.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "menus/LinePictMenus.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/AppMenus.h"
#include "qxrt/Strings.h"
#include "tables/Tree.h"

namespace {

enum MenuNumber : int32_t {
    kPointStyleMenu = 92,
    kLineStyleMenu = 93,
    kLinesMenu = 124,
    kLineWidthMenu = 138,
    kCursorMenu = 244,
    kAttributesMenu = 245,
    kPlotsMenu = 246,
    kWatchedMenu = 247,
    kXScaleMenu = 248,
    kYScaleMenu = 249,
    kNewCursorMenu = 252,
    kAnnotationMenu = 270,
};
enum AppItem : int32_t {
    kFixedItem = 242,
    kColorItem = 1019,
    kLinesItem = 1020,
    kPointStyleItem = 1021,
    kLineStyleItem = 1022,
    kLineWidthItem = 1023,
    kNameItem = 1024,
    kCentreItem = 1025,
    kShowItem = 1026,
    kDeleteAnnotationItem = 1241,
    kCreateItem = 1251,
    kDeleteItem = 1252,
    kWatchedItem = 1253,
    kPlotItem = 1254,
    kAllPlotsItem = 1255,
    kAttributesItem = 1256,
    kXScaleItem = 1257,
    kYScaleItem = 1258,
    kFreeItem = 1259,
    kOnPlotItem = 1260,
    kSeveralPlotsItem = 1261,
    kUnwatchItem = 1262,
    kNameStaysItem = 1277,
    kArrowItem = 1278,
};

constexpr int32_t kSampleWidth = 24;
void DrawGlyphSample(int32_t item, const Rect& r, uint32_t color) {
    SelectPlotPen(color, 0, 0);
    // Item 1 stands for no glyph. Item 2 gives glyph 4, the first that DrawMarkGlyph knows, and
    // item 17 gives 19, the last.
    DrawMarkGlyph(r.left + kSampleWidth / 2, (r.top + r.bottom) / 2, item > 1 ? item + 2 : 0);
}
void DrawLinesSample(int32_t item, const Rect& r, uint32_t color) {
    CursorData sample = {};
    sample.color = color;
    // Menu items count from 1 and line styles from 0. The sample's other fields stay zero, so no
    // glyph is drawn with the lines.
    LinesOfStyle(uint32_t(item - 1), &sample.flags);
    DrawMarkSample(sample, {int16_t(r.top + 1), r.left, int16_t(r.bottom - 1), int16_t(r.left + kSampleWidth)});
}
BaseMenu* PictureMenu(int32_t id, int32_t items, const MenuPicture& picture) {
    BaseMenu* menu = nullptr;
    NewPictureMenu(&menu, id, items, kSampleWidth, picture);
    return menu;
}
// Takes the function that makes the menu, so that line styles and line widths can share this code.
BaseMenu* LineMenu(MgErr (*make)(int32_t, BaseMenu**), int32_t id) {
    BaseMenu* menu = nullptr;
    make(id, &menu);
    return menu;
}

// A null handle counts as an empty name.
std::string NameOf(LStrHandle name) {
    return name ? std::string(TextOf(name)) : std::string();
}
std::string TagOfItem(int32_t appItem) {
    uint8_t text[256], tag[256] = {};
    GetAppMenuItemName(appItem, text);
    // Only the tag is wanted, so the parser gets no place for the other part. The tag is a Pascal
    // string, for which 256 bytes hold the length and up to 255 characters.
    ParseAppMenuItemText(text, nullptr, tag);
    return PStrToStdString(tag);
}

// The choices in the menus of both cursors and annotations.
class MarkChoices {
public:
    MarkChoices(StdGraph* graph, MarkType type, int32_t index) : m_graph(graph), m_type(type), m_index(index) {}
    // Null when the index no longer has a mark. The methods that add items use the result without
    // a test, so the mark must exist when they are called; both Show functions check that first.
    CursorData* Mark() const { return ItemAt(MarksOf(m_graph, m_type), m_index); }

    std::string Tag(const char* what, LStrHandle name) const {
        // The name is part of the tag: a cursor's item for a scale called Time gets
        // APP_SC_CURSOR_SCALE_Time.
        return (m_type == kAnnotationMarks ? "APP_SC_ANNOTATION_" : "APP_SC_CURSOR_") + (what + NameOf(name));
    }
    template <class Function>
    void Change(const Function& change) const {  // changes the mark, and draws it again
        CursorData* const mark = Mark();
        if (!mark) return;
        MarkRedraw places(m_graph);
        // The old place must be noted before the change, because the mark's former position and
        // name size are lost afterwards.
        places.Add(*mark);
        change(mark);
        // The change may have moved or removed the mark in its list. The pointer can't be used
        // then, so nothing more is done with it.
        if (mark != Mark()) return;
        // A new name, font or position can alter the label, so it is measured before the new place
        // is added; otherwise the piece to redraw could be too small.
        MeasureMarkLabel(m_graph, m_type, m_index);
        places.Add(*mark);
        if (m_type == kCursorMarks) UpdateCursorLegend(m_graph, m_index);
        // The legend shows a sample of the mark.
        if (Part* const legend = FindPart(m_graph, kCursorLegendPart)) oUpdate(legend, 0);
        places.Draw();
    }
    ChoiceMenu::Action Toggle(uint32_t flag) const {
        // The action keeps a pointer to this object, so it may run only as long as the MarkChoices
        // that made it exists. The flag is flipped from its state at that time, not from the state
        // when the menu was built.
        return [this, flag] { Change([flag](CursorData* mark) { mark->flags ^= flag; }); };
    }
    void AddAttributes(ChoiceMenu& menu) const {
        // A copy, used for the check marks and current choices; the actions work on the mark
        // itself.
        const CursorData mark = *Mark();
        const auto setColor = [this](uint32_t color) { Change([color](CursorData* it) { it->color = color; }); };
        menu.AddColor(kColorItem, mark.color, setColor, setColor);
        // Styles count from 0 and menu items from 1, hence + 1 here and - 1 in the action. The
        // same holds for the point styles, line styles and widths below.
        menu.AddPictures(kLinesItem, PictureMenu(kLinesMenu, 9, DrawLinesSample), int32_t(StyleOfLines(mark.flags)) + 1,
                         [this](int32_t item) {
                             Change([item](CursorData* it) {
                                 uint32_t lines;
                                 // Only the line bits are replaced, so name, arrow and other flags
                                 // survive. For a style that LinesOfStyle refuses, the mark keeps
                                 // its lines.
                                 if (LinesOfStyle(uint32_t(item - 1), &lines))
                                     it->flags = (it->flags & ~uint32_t{CursorData::kLines}) | lines;
                             });
                         });
        menu.AddPictures(kPointStyleItem, PictureMenu(kPointStyleMenu, 17, DrawGlyphSample),
                         int32_t(PointStyleOfGlyph(mark.glyph)) + 1, [this](int32_t item) {
                             Change([item](CursorData* it) { GlyphOfPointStyle(uint32_t(item - 1), &it->glyph); });
                         });
        menu.AddPictures(
            kLineStyleItem, LineMenu(NewLineStylePictMenu, kLineStyleMenu), mark.lineStyle + 1,
            [this](int32_t item) { Change([item](CursorData* it) { it->lineStyle = uint8_t(item - 1); }); });
        menu.AddPictures(
            kLineWidthItem, LineMenu(NewLineWidthPictMenu, kLineWidthMenu), mark.lineWidth + 1,
            [this](int32_t item) { Change([item](CursorData* it) { it->lineWidth = uint8_t(item - 1); }); });
        menu.AddSeparator();
        menu.Add(kNameItem, Toggle(CursorData::kShowsName), {true, (mark.flags & CursorData::kShowsName) != 0});
    }
    void AddScales(ChoiceMenu& menu) const {
        const CursorData mark = *Mark();
        // A fixed annotation can't change its scales, while a cursor can do so even when it is
        // fixed.
        const bool enabled = m_type == kCursorMarks || !(mark.flags & CursorData::kFixed);
        const GraphPrivateData& data = *m_graph->graphData;
        for (const int32_t kind : {kXScalePart, kYScalePart}) {
            const bool isX = kind == kXScalePart;
            ChoiceMenu& scales =
                menu.AddMenu(isX ? kXScaleItem : kYScaleItem, isX ? kXScaleMenu : kYScaleMenu, {enabled});
            for (int32_t i = 0; i < ItemCount(data.scales); i++) {
                const ScaleAttrEntry& entry = (*data.scales)->items[i];
                // The scale legend may have fewer rows than there are scales. Such a scale, like
                // one with an empty name, is listed under the default name for its kind and
                // number.
                const ScaleLegendRow* const row = ItemAt(data.scaleLegend, i);
                if (entry.partID != kind) continue;
                const int32_t number = entry.partOrder;
                const LStrHandle name = row ? row->name : nullptr;
                const std::string text = NameOf(name);
                scales.AddText(text.empty() ? GetScaleMenuName(kind, number) : text, Tag("SCALE_", name),
                               [this, kind, number] {
                                   Change([&](CursorData* it) {
                                       // The old state is needed at the end, when KeepNameInPlace
                                       // adjusts the name to the mark's move. The pixels must
                                       // follow the new scale before that.
                                       const CursorData before = *it;
                                       SetMarkUsesScale(m_graph, it, kind, number);
                                       UpdateMarkPixels(m_graph, it);
                                       KeepNameInPlace(m_graph, it, before);
                                   });
                               },
                               {true, number == (isX ? mark.xScale : mark.yScale)});
            }
        }
    }
    template <class Function>
    void ChangeAndPlace(const Function& change) const {  // and places the mark on its plots again
        const AutoPlotTypes plots = GraphTypeObjectForGraph(m_graph);
        Change([&](CursorData* mark) {
            // Taken before the change, so that the name can be kept in place relative to where the
            // mark was.
            const CursorData before = *mark;
            change(mark);
            UpdateMarkValues(m_graph, mark);  // it may have other scales now
            // Runs after the values have been brought up to date with the scales, as the search
            // for a point starts from them.
            PlaceMarkAtValues(m_graph, plots.get(), mark);
            UpdateMarkPixels(m_graph, mark);  // also needed when that plot area has no point
            KeepNameInPlace(m_graph, mark, before);
        });
    }
    // plot -1: any plot in the plot area.
    void SnapTo(int32_t plot, int32_t plotArea) const {
        ChangeAndPlace([&](CursorData* mark) {
            // A cursor of several plots follows its watched plots by another flag and doesn't get
            // kSnaps.
            if (!(mark->flags & CursorData::kOfSeveralPlots)) mark->flags |= CursorData::kSnaps;
            // kLocked ties the mark to the one plot given. Without it the mark may go to other
            // plots, and plot is -1.
            mark->flags = plot < 0 ? mark->flags & ~uint32_t{CursorData::kLocked} : mark->flags | CursorData::kLocked;
            mark->plot = plot;
            MoveMarkToPlotArea(m_graph, mark, plotArea);
            // With any plot allowed, just the y scale has to fit the plot area. A certain plot
            // brings both of its scales along, so that the mark is measured on the same ones.
            plot < 0 ? MatchYScaleToPlotArea(m_graph, mark) : TakeScalesOfPlot(m_graph, mark);
        });
    }
    void AddPlots(ChoiceMenu& menu, bool enabled) const {
        const CursorData mark = *Mark();
        const GraphList<PlotData> records = m_graph->graphData->plots;
        const bool isLocked = mark.flags & CursorData::kLocked, snaps = mark.flags & CursorData::kSnaps;
        ChoiceMenu& plots = menu.AddMenu(kPlotItem, kPlotsMenu, {enabled});
        const bool isWatching = mark.flags & CursorData::kOfSeveralPlots;
        // In a mixed signal graph each plot area gets its own item for all plots. A cursor of
        // several plots spans the areas, so it has the single item instead.
        const bool hasAreas = m_graph->graphType == kMixedSignalGraph && !isWatching;
        const auto snapToAny = [this](int32_t area) { return [this, area] { SnapTo(-1, area); }; };
        for (int32_t i = 0; hasAreas && i < GetPlotAreaBounds(m_graph); i++)
            plots.AddText(AllPlotsOf(i), TagOfItem(kAllPlotsItem), snapToAny(i),
                          {true, !isLocked && snaps && i == mark.port});
        if (!hasAreas)
            plots.Add(kAllPlotsItem, snapToAny(mark.port), {true, !isLocked && (snaps || WatchesPlots(mark))});
        plots.AddSeparator();
        // A cursor of several plots can be locked only to one that it watches. Other marks are
        // offered all plots of the graph.
        std::vector<int32_t> offered = WatchedPlots(m_graph, mark);
        for (int32_t i = 0; !isWatching && i < ItemCount(records); i++) offered.push_back(i);
        for (const int32_t plot : offered) {
            const PlotData& record = (*records)->items[plot];
            // A plot lies in the plot area of its y scale, so choosing the plot also decides the
            // area the mark moves to.
            const int32_t area = PlotAreaOfYScale(m_graph, record.yScale);
            plots.AddText(NameOf(record.plotName), Tag("SNAPTOPLOT_", record.plotName),
                          [this, plot, area] { SnapTo(plot, area); }, {true, isLocked && plot == mark.plot});
        }
        // Only annotations can be set free here, and only while they snap. Both flags are cleared
        // and plot goes back to -1.
        if (m_type != kAnnotationMarks || !snaps) return;
        plots.AddSeparator();
        plots.Add(kFreeItem, [this] {
            Change([](CursorData* it) {
                it->flags &= ~uint32_t{CursorData::kSnaps | CursorData::kLocked};
                it->plot = -1;
            });
        });
    }

    // For cursors only.
    void Watch(int32_t plot, bool on) const {
        ChangeAndPlace([&](CursorData* mark) {
            std::vector<int32_t> watched;
            for (int32_t i = 0; i < ItemCount(mark->watchPlots); i++) watched.push_back((*mark->watchPlots)->items[i]);
            // The plot is removed first in both cases, so it can't get into the list twice. Adding
            // 4 to 1, 4, 6 leaves 1, 6 and then puts 4 before the 6. The place is looked up after
            // this, since erasing makes iterators invalid.
            std::erase(watched, plot);
            // Programs may have written the watched plots in any order.
            const auto next = std::find_if(watched.begin(), watched.end(), [plot](int32_t it) { return it > plot; });
            if (on) watched.insert(next, plot);
            SetWatchedPlots(m_graph, mark, watched.data(), int32_t(watched.size()));
        });
    }
    void AddWatched(ChoiceMenu& menu) const {
        const CursorData mark = *Mark();
        // While all plots are watched, the single plots are greyed, as choosing one would make no
        // difference. Plots already watched are greyed too; they are taken off in ShowCursorMenu.
        const bool all = mark.flags & CursorData::kWatchesAll;
        const std::vector<int32_t> watched = WatchedPlots(m_graph, mark);
        ChoiceMenu& plots = menu.AddMenu(kWatchedItem, kWatchedMenu);
        plots.Add(kAllPlotsItem,
                  [this] { ChangeAndPlace([](CursorData* it) { it->flags ^= CursorData::kWatchesAll; }); },
                  {true, all});
        plots.AddSeparator();
        const GraphList<PlotData> records = m_graph->graphData->plots;
        for (int32_t i = 0; i < ItemCount(records); i++) {
            const bool isWatched = std::find(watched.begin(), watched.end(), i) != watched.end();
            const LStrHandle name = (*records)->items[i].plotName;
            plots.AddText(NameOf(name), Tag("ADDWATCHPLOT_", name), [this, i] { Watch(i, true); },
                          {!all && !isWatched});
        }
    }
    void Centre() const {  // moves the mark to the centre of the visible range
        ChangeAndPlace([&](CursorData* mark) {
            const MarkScales scales = ScalesOfMark(m_graph, *mark);
            const auto middle = [](const Scale* scale) {
                // The middle is taken between the ends as the map holds them and then turned into
                // the value that the user sees, which is the form in which the mark keeps x and y.
                return scale->map.Shown((scale->map.minimum + scale->map.maximum) * 0.5);
            };
            if (scales.x) mark->x = middle(scales.x);
            // A cursor of several plots takes its heights from the plots, so its own y is left
            // alone.
            if (scales.y && !(mark->flags & CursorData::kOfSeveralPlots)) mark->y = middle(scales.y);
            // ChangeAndPlace goes on to update values and snap the mark, so the pixels must agree
            // with the new centre before that.
            UpdateMarkPixels(m_graph, mark);
        });
    }
    void BringIntoView() const {  // moves the ranges of the scales to the mark
        const CursorData* const mark = Mark();
        if (!mark) return;  // a program has deleted the mark while the menu was open
        const MarkScales scales = ScalesOfMark(m_graph, *mark);
        const auto show = [](Scale* scale, double shown) {
            const double value = ValueOnScale(scale, shown), low = scale->map.LowerEnd(), high = scale->map.UpperEnd();
            const bool isLog = scale->map.mappingMode == kLogarithmicMapping;
            // The range keeps its length and the mark comes to its middle. On a linear scale from
            // 0 to 10, a mark at 30 gives 25 to 35. On a logarithmic one the ratio is kept: 1 to
            // 100 with a mark at 1000 has a reach of 10 and gives 100 to 10000.
            const double reach = isLog ? std::sqrt(high / low) : (high - low) / 2;
            const double lower = isLog ? value / reach : value - reach, upper = isLog ? value * reach : value + reach;
            // A range that isn't finite, or that reaches zero or below on a logarithmic scale,
            // can't be set. The scale then stays as it is, and this counts as success so that the
            // other scale still gets its turn.
            if (!std::isfinite(lower) || !std::isfinite(upper) || (isLog && !(lower > 0))) return MgErr{kErrNone};
            return SetScaleRange(scale, kExactRange | kAutoscale, lower, upper);
        };
        ScaleRangeEvents events(m_graph);
        if (scales.x && show(scales.x, mark->x)) return;
        if (scales.y && !(mark->flags & CursorData::kOfSeveralPlots) && show(scales.y, mark->y)) return;
        RedrawGraph(m_graph);
        // Raised last, when the scales have their new ranges and the graph has been redrawn.
        events.Raise();
    }

private:
    // The text for "all plots" of a plot area, with the name that the area has in its legend.
    std::string AllPlotsOf(int32_t plotArea) const {
        constexpr int32_t kLegendTexts = 10018, kAllText = 5;
        const Tree* const legend = TreeLegendOf(m_graph, plotArea);
        // The name of an area is the first text of its tree legend. Without a legend, rows or
        // text, the area's number takes its place.
        std::string name = legend && legend->Items().Count() ? legend->Data().texts.At(0, 0) : std::string();
        if (name.empty()) name = std::to_string(plotArea);
        return name + " (" + GetAppIndString(kLegendTexts, kAllText) + ")";
    }

    StdGraph* const m_graph;
    const MarkType m_type;
    const int32_t m_index;
};

// Adds the items that show or hide parts of the cursor legend.
void AddLegendItems(ChoiceMenu& menu, const StdGraph* graph) {
    constexpr int32_t kVisibleItemsItem = 191, kVisibleItemsMenu = 127, kVerticalBarItem = 165, kLevelBarItem = 166,
                      kHeadersItem = 168;
    Part* const part = FindPart(graph, kCursorLegendPart);
    // Has to come before the cast below: a legend of another class has no scroll bars or headers
    // to offer, and nothing is added for it.
    if (!ObjIsKindOf(part, kTreeClass)) return;
    auto* const legend = static_cast<BaseTable*>(part);
    ChoiceMenu& parts = menu.AddMenu(kVisibleItemsItem, kVisibleItemsMenu);
    for (const bool isVertical : {true, false}) {
        const int32_t bar = isVertical ? kVerticalBarPart : kHorizontalBarPart;
        const bool shows = !PartIsHidden(legend, bar);
        // The state is captured when the menu is built, so the action sets the opposite of what
        // the check mark showed. A bar that the legend doesn't have leaves the item greyed.
        parts.Add(isVertical ? kVerticalBarItem : kLevelBarItem, [=] { legend->ShowScrollBar(isVertical, !shows); },
                  {FindPart(legend, bar) != nullptr, shows});
    }
    parts.Add(kHeadersItem,
              [=] {
                  legend->objFlags ^= BaseTable::kShowsColumnHeaders;
                  // Headers take room from the rows, so the scroll bars are laid out again before
                  // the legend is redrawn.
                  legend->LayoutScrollBars();
                  oUpdate(legend, 0);
              },
              {true, legend->HasHeader(false)});
    menu.AddSeparator();
}

void AddNewCursorItems(ChoiceMenu& menu, StdGraph* graph) {
    ChoiceMenu& kinds = menu.AddMenu(kCreateItem, kNewCursorMenu);
    const auto add = [&](int32_t item, NewCursor kind) {
        kinds.Add(item, [graph, kind] {
            // Stops when no cursor could be added. The kinds other than OnPlot need no further
            // placing here.
            if (!AddGraphCursor(graph, kind) || kind != NewCursor::OnPlot) return;
            // The new cursor is the last in the list. The empty change serves to run the steps
            // that follow it, which put the cursor on a point of its plot.
            const int32_t index = ItemCount(MarksOf(graph, kCursorMarks)) - 1;
            MarkChoices(graph, kCursorMarks, index).ChangeAndPlace([](CursorData*) {});
        });
    };
    add(kFreeItem, NewCursor::Free);
    add(kOnPlotItem, NewCursor::OnPlot);
    // Intensity graphs have no set of plots that a cursor could watch together, so this kind isn't
    // offered.
    if (!IsIntensityType(graph->graphType)) add(kSeveralPlotsItem, NewCursor::OfSeveralPlots);
}

}  // namespace

uint32_t ShowAnnotationMenu(StdGraph* graph, int32_t annotation, Point where, const MenuChoice& made) {
    const ObjWatcher lives(graph);
    // Ending an edit can run other code that deletes the graph or the annotation. That is why the
    // watcher is made before it and both are tested after it.
    FinishKeyFocusEdit(graph->heap);
    const MarkChoices choices(graph, kAnnotationMarks, annotation);
    if (!lives || !choices.Mark()) return 0;
    const uint32_t flags = choices.Mark()->flags;
    const bool isFixed = flags & CursorData::kFixed;
    ChoiceMenu menu(kAnnotationMenu);
    choices.AddPlots(menu, !isFixed);
    // An annotation that snaps takes its scales from the plot, so they can be chosen only for a
    // free one.
    if (!(flags & CursorData::kSnaps)) choices.AddScales(menu);
    ChoiceMenu& attributes = menu.AddMenu(kAttributesItem, kAttributesMenu);
    choices.AddAttributes(attributes);
    attributes.Add(kNameStaysItem, choices.Toggle(CursorData::kNameStays),
                   {true, (flags & CursorData::kNameStays) != 0});
    attributes.Add(kArrowItem, choices.Toggle(CursorData::kHasArrow), {true, (flags & CursorData::kHasArrow) != 0});
    menu.AddSeparator();
    menu.Add(kDeleteAnnotationItem, [=] { DeleteAnnotation(graph, annotation); });
    // Everything is captured by value, because this function may be called after the present call
    // has returned. The mark is then looked up again by its index.
    const auto again = [=](BasicObject* object, const MenuChoice& choice) {
        ShowAnnotationMenu(static_cast<StdGraph*>(object), annotation, where, choice);
    };
    menu.PopUp(graph, where, made, {true, again});
    return 0;
}

uint32_t ShowCursorMenu(StdGraph* graph, int32_t row, Point where, const MenuChoice& made) {
    const ObjWatcher lives(graph);
    FinishKeyFocusEdit(graph->heap);
    if (!lives) return 0;
    // A legend row may stand for a cursor or for one of its watched plots; plot is negative unless
    // the row belongs to a plot.
    const int32_t cursor = CursorOfLegendRow(graph, row), plot = PlotOfLegendRow(graph, row);
    const MarkChoices choices(graph, kCursorMarks, cursor);
    ChoiceMenu menu(kCursorMenu);
    AddLegendItems(menu, graph);
    // A row without a cursor still gets a menu, with the legend's items and those for new cursors.
    if (const CursorData* const mark = choices.Mark()) {
        const bool isFixed = mark->flags & CursorData::kFixed, watches = mark->flags & CursorData::kOfSeveralPlots;
        ChoiceMenu& attributes = menu.AddMenu(kAttributesItem, kAttributesMenu);
        choices.AddAttributes(attributes);
        if (watches) choices.AddWatched(menu);
        // Cursors tied to plots choose among plots, and free ones choose their scales.
        if (watches || mark->flags & CursorData::kSnaps)
            choices.AddPlots(menu, true);
        else
            choices.AddScales(menu);
        // Offered on the row of a watched plot. While the cursor watches all plots there is no
        // single one to take off.
        if (plot >= 0 && !(mark->flags & CursorData::kWatchesAll))
            menu.Add(kUnwatchItem, [&choices, plot] { choices.Watch(plot, false); });
        menu.AddSeparator();
        // The check mark shows the opposite of the flag: a cursor with kFixed has none, and
        // choosing the item clears the flag.
        menu.Add(kFixedItem, choices.Toggle(CursorData::kFixed), {true, !isFixed});
        // These actions refer to the local choices object, so they depend on it living until PopUp
        // has returned.
        menu.Add(kCentreItem, [&choices] { choices.Centre(); });
        menu.Add(kShowItem, [&choices] { choices.BringIntoView(); });
        menu.AddSeparator();
    }
    AddNewCursorItems(menu, graph);
    // Greyed when the row has no cursor, so the action doesn't run with an index that belongs to
    // no mark.
    menu.Add(kDeleteItem, [=] { DeleteGraphCursor(graph, cursor); }, {choices.Mark() != nullptr});
    const auto again = [=](BasicObject* object, const MenuChoice& choice) {
        ShowCursorMenu(static_cast<StdGraph*>(object), row, where, choice);
    };
    menu.PopUp(graph, where, made, {false, again});
    return 0;
}
