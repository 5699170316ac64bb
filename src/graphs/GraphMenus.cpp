// The shortcut menu of a graph: its visible parts, and what the user can do with its data.
#include <algorithm>
#include <iterator>

#include "dialogs/ExportImageDialog.h"
#include "graphs/Annotations.h"
#include "graphs/DigitalDisplays.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphClearing.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphExport.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphViewport.h"
#include "graphs/IntensityColors.h"
#include "graphs/PlotAreaPlaces.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleMenus.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/Settings.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "vi/VI.h"
#include "windows/Selections.h"

namespace {

// Builds the graph's part of the shortcut menu and carries out the item that the user picks.
// InternalPopUp gets a record for either purpose and hands it to a short-lived GraphMenu: Build
// adds items with their check marks and greyed states, Do takes the chosen number and changes the
// graph. The item numbers join the two halves. Some code relies on their order and spacing, so a
// new number must not fall into a range that is tested. GraphMenu keeps nothing between the two
// calls: the scale under the pointer is looked up afresh from the record's position.
enum Item : int32_t {
    kUpdateModeItem = 105,
    kFitXItem = 151,  // for a single scale, as all items down to kZNameItem
    kFitYItem = 152,
    kFitZItem = 153,
    kLooseXItem = 203,
    kLooseYItem = 204,
    kLooseZItem = 218,
    kXNameItem = 435,
    kYNameItem = 436,
    kZNameItem = 437,
    kPlaneItem = 1194,
    kFirstGridItem = 1195,  // two items for each plane: its grid, and the texts there
    kCartesianGridItem = 1203,
    kFirstPlaneItem = 1205,  // the planes of XY graphs; the last one is the usual plane
    kLastPlaneItem = 1209,
    kXScalesItem = 107,
    kYScalesItem = 108,
    kPlotLegendItem = 119,
    kPaletteItem = 128,
    kZScaleItem = 154,
    kClearGraphItem = 156,
    kClearChartItem = 157,
    kOffScreenItem = 159,
    kUnitLabelsItem = 174,
    kInterpolatesItem = 185,
    kVisibleItemsItem = 191,
    kColorTableItem = 210,
    kScrollBarItem = 563,
    kImageItem = 1179,
    kNewAnnotationItem = 1240,
    kDeleteAnnotationsItem = 1242,
    kToClipboardItem = 1501,
    kExportItem = 1504,
    kDisplaysItem = 28,
    kFitsNamesItem = 615,
    kLinesApartItem = 618,  // for a digital y scale
    kIgnoresX0Item = 454,
    kIgnoresAttributesItem = 536,
    kLegendBarItem = 1181,  // for mixed-signal graphs, as the next item
    kViewportBarItem = 1182,
    kTreeLegendItem = 1402,
    kPlainLegendItem = 1425,  // another text for kTreeLegendItem, when the graph has a tree
    kBusListItem = 1405,
    kStripItem = 1700,  // the three update modes of charts
    kScopeItem,
    kSweepItem,
};
// The scale's range is locked to the data.
constexpr uint32_t kLocked = ScaleAttrEntry::kLocked | ScaleAttrEntry::kLockedDigital;
// One menu item stands for these three parts together. It is checked when one of them is visible,
// and greyed when the graph has none of them.
constexpr int32_t kUnitLabelParts[] = {kXUnitLabelPart, kYUnitLabelPart, kZUnitLabelPart};

struct PartItem {
    int32_t item, part;
};
bool Shows(const StdGraph* graph, int32_t part) {
    return !PartIsHidden(graph, part);
}
bool ShowsAnyUnit(const StdGraph* graph) {
    return std::any_of(std::begin(kUnitLabelParts), std::end(kUnitLabelParts),
                       [&](int32_t part) { return Shows(graph, part); });
}
// Counts up from scale 0 until FindScale gives null, so the numbers of a kind must have no gaps. A
// graph without such scales gives false.
bool ShowsAnyScale(const StdGraph* graph, int32_t kind) {
    for (int32_t i = 0; const Scale* const scale = FindScale(graph, kind, i); i++)
        if (!scale->IsHidden()) return true;
    return false;
}

class GraphMenu {
public:
    GraphMenu(StdGraph* graph, ActionRecord& record) : m_graph(graph), m_record(record) {}
    void Build() {
        const bool isImage = IsIntensityType(m_graph->graphType), isChart = m_graph->IsChart();
        AddScaleItems(isChart);
        AddVisibleItems(isImage, isChart);
        AddShortcutSeparator(m_record);
        if (isChart)
            AddShortcutItem(m_record, kClearChartItem);
        else
            AddShortcutItem(m_record, kClearGraphItem, !ShowsLoggedData());
        // Greyed while the VI shows logged data. The item for charts has no such condition.
        if (!isChart) {
            AddShortcutItem(m_record, kNewAnnotationItem);
            AddShortcutItem(m_record, kDeleteAnnotationsItem, ItemCount(m_graph->graphData->annotations) > 0);
        }
        AddShortcutSeparator(m_record);
        // With a scale under the pointer, fitting is a matter of AddScaleItems, so the items for
        // the whole graph are left out.
        if (!ScaleThere()) AddFitItems();
        // z is null for graphs of other types and for intensity graphs without a z scale. Both
        // colour items are then left out.
        if (const Scale* const z = isImage ? FindScale(m_graph, kZScalePart) : nullptr) {
            AddShortcutItem(m_record, kColorTableItem, true, z->objFlags & Scale::kUsesColorTable);
            // The flag says the opposite of the item: the check mark shows while kDiscreteColors
            // is clear.
            AddShortcutItem(m_record, kInterpolatesItem, true, !(z->objFlags & Scale::kDiscreteColors));
        }
        if (isChart)
            AddUpdateModes();
        else
            AddShortcutItem(m_record, kOffScreenItem, true, m_graph->objFlags & kGraphOffScreen);
        AddWaveformItems();
        if (m_graph->graphType == kXYGraph || IsSpecialXYType(m_graph->graphType)) {
            // The planes form a choice of one: the check mark goes to the plane whose type the
            // graph has now.
            BaseMenu* const planes = AddBelow(kPlaneItem, kPlaneMenu);
            for (int32_t item = kFirstPlaneItem; item <= kLastPlaneItem; item++)
                Add(planes, item, true, m_graph->graphType == TypeOfPlane(item));
            if (IsSpecialXYType(m_graph->graphType)) AddGridItems(planes);
        }
        BaseMenu* const exports = AddBelow(kExportItem, kExportMenu);
        Add(exports, kToClipboardItem, true, false);
        if (!isImage) Add(exports, kImageItem, true, false);
    }
    uint32_t Do(int32_t item) const {
        uint32_t reply;
        Scale* const scale = ScaleThere();
        // The scale is asked first, because its own items were mixed into this menu by
        // AddScaleMenuItems. reply is read only after a true answer.
        if (scale && DoScaleMenuItem(scale, item, m_record, &reply)) return reply;
        if (item >= kFirstPlaneItem && item <= kLastPlaneItem) {
            m_graph->graphType = TypeOfPlane(item);
            // Adds the grid that goes with the new plane and leaves the flags of the other grid as
            // they are. Item 1209 adds kCartesianGrid; 1205 to 1208 add the special grid and its
            // texts.
            m_graph->graphData->flags |=
                item == kLastPlaneItem ? uint32_t{GraphPrivateData::kCartesianGrid}
                                       : GraphPrivateData::kShowsSpecialGrid | GraphPrivateData::kSpecialGridLabels;
            oUpdate(m_graph, 0);
            return 0;
        }
        if (item >= kFirstGridItem && item <= kCartesianGridItem) {
            m_graph->graphData->flags ^= FlagOfGridItem(item);
            m_graph->objFlags |= kGraphRedrawAll;
            oUpdate(m_graph, 0);
            return 0;
        }
        switch (item) {
            case kFitXItem:
            case kFitYItem:
            case kFitZItem:
            case kLooseXItem:
            case kLooseYItem:
            case kLooseZItem:
            case kXNameItem:
            case kYNameItem:
            case kZNameItem:
                return DoWithScale(item);
            case kXScalesItem:
                return ToggleScales(kXScalePart);
            case kYScalesItem:
                return ToggleScales(kYScalePart);
            case kZScaleItem:
                return ToggleScales(kZScalePart);
            case kPlotLegendItem:
                // These tests have the same order as those in LegendPart, so that the legend whose
                // visibility is read is also the one that gets switched.
                if (m_graph->graphType == kMixedSignalGraph) return ShowMixedSignalLegend(m_graph, !ShowsLegend());
                if (HasTreeLegend(m_graph))
                    return ShowDigitalLegend(m_graph, !ShowsLegend()) ? uint32_t{kReplyResized} : 0;
                return TogglePart(kPlotLegendPart);
            case kScrollBarItem:
            case kLegendBarItem:
            case kViewportBarItem: {
                // Must match the pairs of item and part in AddVisibleItems. Otherwise the check
                // mark would tell about another bar than the one that is switched.
                const int32_t bar = item == kScrollBarItem   ? kHorizontalBarPart
                                    : item == kLegendBarItem ? kLegendHorizontalBarPart
                                                             : kLegendVerticalBarPart;
                return m_graph->graphType == kMixedSignalGraph ? ShowViewportBar(m_graph, bar, !Shows(m_graph, bar))
                                                               : TogglePart(bar);
            }
            case kDisplaysItem:
                return ShowChartDisplays(m_graph, !Shows(m_graph, kValueDisplayPart));
            case kFitsNamesItem:
                // The flag changes before FitPlotLegend runs, so that the call meets the new
                // setting.
                m_graph->objFlags ^= kGraphLegendFitsNames;
                return FitPlotLegend(m_graph) ? uint32_t{kReplyResized} : 0;
            case kLinesApartItem:
                return ToggleScaleEntryFlag(ScaleThere(), ScaleAttrEntry::kLinesApart);
            case kIgnoresX0Item:
                return SetGraphIgnoresX0(m_graph, !(m_graph->objFlags & kGraphIgnoresX0));
            case kIgnoresAttributesItem:
                // The flag is the reverse of the item, which is checked while kGraphUsesAttributes
                // is clear.
                m_graph->objFlags ^= kGraphUsesAttributes;
                m_graph->objFlags |= kGraphRedrawAll;
                oUpdate(m_graph, 0);
                return 0;
            case kTreeLegendItem:
                // This number arrives for both texts of the item, so the flag decides to which
                // legend the graph changes.
                UseTreeLegend(m_graph, !(m_graph->objFlags & kGraphTreeLegend));
                return kReplyResized;
            case kBusListItem:
                UseBusList(m_graph, !(m_graph->objFlags & kGraphShowsBuses));
                oUpdate(m_graph, 0);
                return 0;
            case kCursorLegendItem:
            case kScaleLegendItem:
                return ToggleGraphLegendPart(m_graph, item);
            case kPaletteItem:
                return ShowGraphPalette(m_graph, !Shows(m_graph, kPalettePart));
            case kUnitLabelsItem: {
                // One visible label is enough to hide them all. If just the x unit shows, the
                // first choice hides all three parts, and the next one shows all three.
                const bool show = !ShowsAnyUnit(m_graph);
                for (const int32_t part : kUnitLabelParts) ShowHidePart(m_graph, part, show);
                return kReplyResized;
            }
            case kClearGraphItem:
            case kClearChartItem: {
                void* const data = m_graph->owner ? m_graph->owner->DataPtr(m_graph, kDataShown) : nullptr;
                return ClearGraphData(m_graph, data) ? uint32_t{kReplyFailed} : 0;
            }
            case kOffScreenItem:
                m_graph->objFlags ^= kGraphOffScreen;
                oUpdate(m_graph, 0);
                return 0;
            case kColorTableItem:
                return ToggleZ(Scale::kUsesColorTable);
            case kInterpolatesItem:
                return ToggleZ(Scale::kDiscreteColors);
            case kNewAnnotationItem:
                CreateAnnotationDialog(m_graph, m_record.where);
                return 0;
            case kDeleteAnnotationsItem:
                DeleteAllAnnotations(m_graph);
                return 0;
            case kToClipboardItem:
                CopyTextToClipboard(GraphDataAsText(m_graph));
                return 0;
            case kImageItem:
                ShowExportImageDialog(m_graph);
                return 0;
            case kStripItem:
            case kScopeItem:
            case kSweepItem:
                // The modes count from 1 here: item 1700 gives 1, and 1702 gives 3. In
                // AddUpdateModes the same modes count from 0.
                return SetChartUpdateMode(m_graph, item - kStripItem + 1);
            default:
                return 0;
        }
    }

private:
    static constexpr int32_t kPlaneMenu = 239;
    // The types of the special planes must follow each other in the order of their items: 1205
    // gives kFirstSpecialXYGraph, 1207 gives that plus 2. Item 1209 is the exception and gives
    // kXYGraph.
    static int16_t TypeOfPlane(int32_t item) {
        return int16_t(item == kLastPlaneItem ? int32_t{kXYGraph} : kFirstSpecialXYGraph + item - kFirstPlaneItem);
    }
    // Counted from 1195, even distances mean the grid and odd ones its texts: 1197 is 2 away, so
    // it is a grid, and 1198 belongs to its texts. All special planes share these two flags; their
    // items differ only in number.
    static uint32_t FlagOfGridItem(int32_t item) {
        if (item == kCartesianGridItem) return GraphPrivateData::kCartesianGrid;
        return (item - kFirstGridItem) % 2 ? GraphPrivateData::kSpecialGridLabels : GraphPrivateData::kShowsSpecialGrid;
    }
    void AddGridItems(BaseMenu* planes) const {
        if (planes) MenuInsertSeparator(planes, kLastMenuItem);
        // Picks the pair of the present plane. For the second special type this is 1195 + 2 * 1 =
        // 1197, so 1197 and 1198 are added. The type must be a special one, which Build checks
        // before the call.
        const int32_t first = kFirstGridItem + 2 * (m_graph->graphType - kFirstSpecialXYGraph);
        for (const int32_t item : {first, first + 1, int32_t{kCartesianGridItem}})
            Add(planes, item, true, m_graph->graphData->flags & FlagOfGridItem(item));
    }
    // The scale under the pointer, for which the menu has more items.
    Scale* ScaleThere() const {
        // Where visible scales overlap, the first in the order of the parts wins; the walk goes on
        // but ignores the others. Hidden scales don't count, though they still have bounds.
        Scale* found = nullptr;
        m_graph->ForEachPart([&](BasicObject* part) {
            if (!found && part->IsKindOf(kScaleClass) && !part->IsHidden() &&
                DPtInRect(PackPoint(m_record.where), &static_cast<Scale*>(part)->bounds))
                found = static_cast<Scale*>(part);
        });
        return found;
    }
    bool ShowsLoggedData() const {  // then the visible data aren't the graph's own value
        const VirtualInstrument* const vi = HeapGetVI(m_graph->heap);
        return vi && vi->GetInstrState() & viShowsLoggedData;
    }
    // Adds nothing when the pointer is over no scale, when the setting is off, or when the scale
    // is of no known kind.
    void AddScaleItems(bool isChart) const {
        Scale* const scale = ScaleThere();
        if (!scale || !GetSetting("enableMultiScales")) return;
        const int32_t kind = ScaleKindIndex(scale->partID);
        // kind is the index into all three tables, 0 for x, 1 for y and 2 for z, so their order
        // must stay the same.
        constexpr int32_t kFits[] = {kFitXItem, kFitYItem, kFitZItem},
                          kLoose[] = {kLooseXItem, kLooseYItem, kLooseZItem};
        constexpr int32_t kNames[] = {kXNameItem, kYNameItem, kZNameItem};
        if (kind < 0) return;
        bool isLocked = false;
        GetScaleEntryFlag(scale, kLocked, &isLocked);
        AddShortcutItem(m_record, kFits[kind], true, isLocked);
        // A menu for a running VI gets the fit item, but not the two items after it.
        if (m_record.popUp.phase != kBuildMenuForRunning) {
            // Greyed for the x scale of a chart, where kind is 0. The other scales of charts, and
            // all those of other graphs, can have it.
            AddShortcutItem(m_record, kLoose[kind], !isChart || kind > 0, scale->objFlags & Scale::kLooseFit);
            // A scale without a name part keeps the item, but greyed and unchecked. Thanks to
            // hasName, PartIsHidden is asked only about a part that exists.
            const bool hasName = FindPart(scale, kTextRingPart) != nullptr;
            AddShortcutItem(m_record, kNames[kind], hasName, hasName && !PartIsHidden(scale, kTextRingPart));
        }
        ScaleAttrEntry* entry;
        FindPlotAttrEntry(m_graph, scale->partID, scale->partOrder, &entry);
        // entry is tested here because the search may find none. A true isDigital therefore also
        // promises that entry can be used below.
        const bool isDigital = kind == 1 && entry && entry->scaleFlavor == ScaleAttrEntry::kDigital;
        // Left out while the graph lists buses or has the tree legend.
        if (isDigital && !(m_graph->objFlags & (kGraphShowsBuses | kGraphTreeLegend)))
            AddShortcutItem(m_record, kLinesApartItem, true, entry->flags & ScaleAttrEntry::kLinesApart);
        if (!isDigital) AddScaleMenuItems(scale, m_record);
        AddShortcutSeparator(m_record);
    }
    // Adds items for fitting the scales of which the graph has only one. Used when the pointer is not over a scale.
    void AddFitItems() const {
        // A kind that the graph lacks gets no item at all, whereas one with several scales gets a
        // greyed item.
        for (const int32_t item : {kFitXItem, kFitYItem, kFitZItem}) {
            const Scale* const scale = FindScale(m_graph, KindToFit(item));
            if (!scale) continue;
            bool isLocked = false;
            GetScaleEntryFlag(scale, kLocked, &isLocked);
            // Scale number 1 is the second of its kind. If there are two y scales, it would be
            // unclear which one is meant, so the y item is greyed while x can still be chosen.
            AddShortcutItem(m_record, item, !FindScale(m_graph, KindToFit(item), 1), isLocked);
        }
        AddShortcutSeparator(m_record);
    }
    static int32_t KindToFit(int32_t item) {  // 0: not an item that fits a scale
        return item == kFitXItem ? kXScalePart : item == kFitYItem ? kYScalePart : item == kFitZItem ? kZScalePart : 0;
    }
    // Serves nine items and tells them apart by number, from the highest down: 435 and above are
    // names, 203 to 218 loose fits, 151 to 153 fits. The order of the tests matters, since a name
    // item such as 436 would also pass the second one.
    uint32_t DoWithScale(int32_t item) const {
        Scale* scale = ScaleThere();
        // Fit items can also come from AddFitItems, without a scale under the pointer. They then
        // mean the first scale of their kind, which is the sole one, as the item is greyed
        // otherwise. Loose fits and names have no such substitute and do nothing.
        if (!scale && KindToFit(item)) scale = FindScale(m_graph, KindToFit(item));
        if (!scale) return 0;
        if (item >= kXNameItem) return ToggleScaleNameLabel(scale);
        if (item >= kLooseXItem) return ToggleScaleLooseFit(scale);
        bool isLocked = false;
        GetScaleEntryFlag(scale, kLocked, &isLocked);
        return SetScaleFit(m_graph, FindPlotAttrEntry(m_graph, scale->partID, scale->partOrder),
                           isLocked ? ScaleFit::LockOff : ScaleFit::LockOn);
    }
    // Position 0 means that nothing was inserted, either because there is no menu or because the
    // insertion gave 0. Callers may therefore pass the result of AddBelow without testing it.
    void Add(BaseMenu* menu, int32_t item, bool enabled, bool checked) const {
        const int32_t position = menu ? InsertAppMenuItem(m_record.popUp.section, menu, item) : 0;
        if (position && !enabled) MenuDisableItem(menu, position);
        if (position && checked) MenuCheckItem(menu, position, true);
    }
    // Hangs a new submenu below an item of the main menu. Null when the item wasn't added, since
    // there is then no position for the submenu.
    BaseMenu* AddBelow(int32_t item, int32_t menuID) const {
        const int32_t position = AddShortcutItem(m_record, item);
        return position ? MakeObjHMenu(m_record.popUp.menus[0], position, menuID) : nullptr;
    }
    void AddVisibleItems(bool isImage, bool isChart) const {
        BaseMenu* const parts = AddBelow(kVisibleItemsItem, kVisibleItemsMenu);
        // Parts that the graph lacks are listed but greyed, so the submenu still names them.
        const auto add = [&](int32_t item, int32_t part) {
            Add(parts, item, FindPart(m_graph, part) != nullptr, Shows(m_graph, part));
        };
        // The legend can't use the helper above with a fixed part, because LegendPart depends on
        // the type of the graph and on its tree.
        if (!isImage) Add(parts, kPlotLegendItem, FindPart(m_graph, LegendPart()) != nullptr, ShowsLegend());
        if (GetSetting("enableMultiScales")) add(kScaleLegendItem, kScaleLegendPart);
        add(kPaletteItem, kPalettePart);
        if (!isChart) add(kCursorLegendItem, kCursorLegendPart);
        if (isChart && !isImage) add(kDisplaysItem, kValueDisplayPart);
        add(kScrollBarItem, kHorizontalBarPart);
        if (m_graph->graphType == kMixedSignalGraph) {
            add(kViewportBarItem, kLegendVerticalBarPart);
            add(kLegendBarItem, kLegendHorizontalBarPart);
        }
        // Unlike the parts above, a kind of scale that the graph lacks is left out rather than
        // greyed. One visible scale is enough for the check mark, which agrees with how
        // ToggleScales decides.
        for (const auto& [item, kind] :
             {PartItem{kXScalesItem, kXScalePart}, {kYScalesItem, kYScalePart}, {kZScaleItem, kZScalePart}})
            if (FindScale(m_graph, kind)) Add(parts, item, true, ShowsAnyScale(m_graph, kind));
        const bool hasUnits = std::any_of(std::begin(kUnitLabelParts), std::end(kUnitLabelParts),
                                          [&](int32_t part) { return FindPart(m_graph, part) != nullptr; });
        Add(parts, kUnitLabelsItem, hasUnits, ShowsAnyUnit(m_graph));
    }
    // The legend consists of another part in each of these cases. Whoever asks whether the legend
    // is there or visible should go through this method, not use kPlotLegendPart.
    int32_t LegendPart() const {
        return m_graph->graphType == kMixedSignalGraph ? kLegendAreaPart
               : HasTreeLegend(m_graph)                ? kLegendFramePart
                                                       : kPlotLegendPart;
    }
    bool ShowsLegend() const { return Shows(m_graph, LegendPart()); }
    void AddWaveformItems() const {
        const uint32_t flags = m_graph->objFlags;
        const int16_t type = m_graph->graphType;
        const bool isMixed = type == kMixedSignalGraph, isDigital = type == kDigitalGraph;
        // Fitting to names needs a plain legend that can be seen, so a hidden one gets no item.
        if (!IsIntensityType(type) && !HasTreeLegend(m_graph) && ShowsLegend())
            AddShortcutItem(m_record, kFitsNamesItem, true, flags & kGraphLegendFitsNames);
        if (isMixed || GraphDataIsWaveform(m_graph, true)) {
            AddShortcutSeparator(m_record);
            if (isMixed || isDigital || type == kWaveformGraph)
                AddShortcutItem(m_record, kIgnoresX0Item, true, flags & kGraphIgnoresX0);
            AddShortcutItem(m_record, kIgnoresAttributesItem, true, !(flags & kGraphUsesAttributes));
        }
        if (!isMixed && !isDigital) return;
        if (isDigital) {
            // The item has no check mark. Its text names the legend that the graph would change
            // to, but its number is the same for both texts, so Do needs a single case.
            uint8_t text[256];
            GetAppMenuItemName(flags & kGraphTreeLegend ? kPlainLegendItem : kTreeLegendItem, text);
            InsertAppMenuItem(m_record.popUp.section, m_record.popUp.menus[0], text, kTreeLegendItem);
        }
        AddShortcutItem(m_record, kBusListItem, true, flags & kGraphShowsBuses);
    }
    void AddUpdateModes() const {
        constexpr int32_t kUpdateModeMenu = 88;
        BaseMenu* const modes = AddBelow(kUpdateModeItem, kUpdateModeMenu);
        // The chart types count downwards: kStripChart gives 0, the type one below it 1, and two
        // below it 2. The three types above kStripChart are first moved down by 3, so kStripChart
        // + 2 becomes kStripChart - 1 and also gives 1.
        const int32_t type = m_graph->graphType;
        // The mode of the chart: 0 strip, 1 scope, 2 sweep.
        const int32_t now = kStripChart - (type > kStripChart ? type - 3 : type);
        for (int32_t i = 0; i < 3; i++) Add(modes, kStripItem + i, true, i == now);
    }

    uint32_t TogglePart(int32_t part) const {
        return ShowHidePart(m_graph, part, !Shows(m_graph, part)) ? uint32_t{kReplyResized} : 0;
    }
    // Hides all scales of a kind if one of them is visible, and otherwise shows them all. Hence
    // one choice brings scales with mixed states into the same state.
    uint32_t ToggleScales(int32_t kind) const {
        constexpr int32_t kNothing = 6, kTicksAndTexts = 1, kOfCharts = 2;
        const bool show = !ShowsAnyScale(m_graph, kind);
        for (int32_t i = 0; Scale* const scale = FindScale(m_graph, kind, i); i++) {
            // Skips scales that are already as wanted. With one visible and one hidden y scale,
            // show is false: the hidden one is passed over, and only the visible one changes.
            if (scale->IsHidden() != show) continue;
            // A copy, because ScaleCalcBounds below works on the bounds, and AdjustGraphForScale
            // needs the old ones too.
            const Rect before = scale->bounds;
            // Comes before the flag and the bounds change, so that this call still concerns the
            // old place. The second call concerns the new one.
            oUpdate(scale, 0);
            scale->objFlags ^= kObjHidden;
            // A scale shown with style 6 would remain without a look, so it gets another style: 2
            // for the x scale of a chart, 1 for the rest.
            if (show && GetScaleStyle(scale) == kNothing)
                SetScaleStyle(scale, kind == kXScalePart && m_graph->IsChart() ? kOfCharts : kTicksAndTexts);
            ScaleCalcBounds(scale);
            oUpdate(scale, 0);
            AdjustGraphForScale(m_graph, kind, i, 4, &before);
        }
        return kReplyResized;
    }
    uint32_t ToggleZ(uint32_t flag) const {
        Scale* const z = FindScale(m_graph, kZScalePart);
        if (!z) return 0;
        // UseOwnColorTable gets the new state, so the flag isn't flipped here. The other flag is
        // flipped directly.
        if (flag == Scale::kUsesColorTable) {
            UseOwnColorTable(m_graph, !(z->objFlags & flag));
        } else {
            z->objFlags ^= flag;
            // The colours must be built again for the new setting, unless the scale uses a colour
            // table.
            if (!(z->objFlags & Scale::kUsesColorTable) && BuildColorTable(m_graph)) return kReplyFailed;
        }
        m_graph->objFlags |= kGraphRedrawAll;
        oUpdate(m_graph, 0);
        return kReplyRedrawn;
    }

    // Neither the graph nor the record belongs to the menu. Both must outlive it, which holds
    // because InternalPopUp creates it on the stack for one call.
    StdGraph* const m_graph;
    ActionRecord& m_record;
};

}  // namespace

// Called for two purposes with the same kind of record: to build the menu, and later to carry out
// a choice.
uint32_t StdGraph::InternalPopUp(ActionRecord& record) {
    // Raised before the first return, so that the section counts in the same way whether the menu
    // is built or used, even for a graph without data.
    record.popUp.section++;
    // Build and Do read graphData without testing it, so a graph without it must stop here.
    if (!graphData) return 0;
    GraphMenu menu(this, record);
    if (BuildsShortcutMenu(record)) {
        menu.Build();
        return 0;
    }
    // 0 means that none of this graph's items was chosen.
    const int32_t item = ChosenShortcutItem(record);
    return item ? menu.Do(item) : 0;
}
