/*
 * Handles the legend in which a user names, fits, locks and formats the scales of a graph.
 * OperateScaleLegend notes the state of the rows, lets the given function handle the click, and
 * then works out from the differences what has to be done to the scales. A press on the format
 * button opens a menu whose actions go through ScaleChoices, which applies them to one scale or to
 * a whole axis. Since such actions can remove the graph or its scales, an ObjWatcher guards the
 * graph and scales are looked up again from their row numbers. The pictures on the buttons are
 * drawn separately, row by row.
 */
#include "graphs/ScaleLegend.h"

#include <string>
#include <vector>

#include "QXManager/DrawProcs.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "controls/NumberFormats.h"
#include "execsupp/TextResults.h"
#include "graphs/ArrayLegend.h"
#include "graphs/ChoiceMenu.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphSupport.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScalePriv.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjWatcher.h"
#include "tdcore/SharedTDs.h"

namespace {

enum Item : int32_t {
    kFormatItem = 1050,
    kMappingItem = 1052,
    kScaleShowsItem = 1053,
    kNameShowsItem = 1054,
    kGridColorItem = 1055,
    kLinearItem = 1228,
    kLogarithmicItem = 1229,
};
enum MenuNumber : int32_t { kMappingMenu = 104, kScaleMenu = 115, kPrecisionMenu = 120, kFormatMenu = 121 };
// The items of the format menu, with the settings of a scale that each stands for.
struct FormatItem {
    int32_t item, code;
};
// The table's order is the order in the menu.
constexpr FormatItem kFormats[] = {{1089, kFixedFormat},        {1090, kExponentFormat},     {1091, kEngineeringFormat},
                                   {1092, kBinaryFormat},       {1093, kOctalFormat},        {1094, kHexFormat},
                                   {1096, kRelativeTimeFormat}, {1095, kAbsoluteTimeFormat}, {1097, kPrefixFormat}};

// A number from 0 up stands for that row alone, a negative one for the rows of an axis. The result
// is empty when the index is past the end or the axis has no scale.
std::vector<int32_t> RowsOf(const StdGraph* graph, int32_t which) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData->scales;
    const int32_t kind = which == kAllXScales ? kXScalePart : which == kAllYScales ? kYScalePart : kZScalePart;
    std::vector<int32_t> rows;
    for (int32_t i = 0; i < ItemCount(scales); i++)
        if (which >= 0 ? i == which : (*scales)->items[i].partID == kind) rows.push_back(i);
    return rows;
}

// Changes all scales for which the menu was opened.
class ScaleChoices {
public:
    // The rows are chosen once, when the menu is built. They are kept as numbers and not as
    // pointers, so a scale that has gone is simply skipped.
    ScaleChoices(StdGraph* graph, int32_t which) : m_graph(graph), m_rows(RowsOf(graph, which)) {}
    Scale* First() const { return m_rows.empty() ? nullptr : ScaleOf(m_rows[0]); }
    // Valid only after First() has returned a scale, because an empty list has no row 0.
    ScaleAttrEntry* FirstEntry() const { return ItemAt(m_graph->graphData->scales, m_rows[0]); }
    template <class Function>
    void ForEach(const Function& function) const {
        // The function may remove the graph, so the watcher is asked before each lookup touches
        // it.
        const ObjWatcher lives(m_graph);
        for (const int32_t row : m_rows)
            if (Scale* const scale = lives ? ScaleOf(row) : nullptr) function(scale);
    }
    template <class Function>
    ChoiceMenu::Action Change(const Function& function) const {  // also updates the graph
        // The action keeps a pointer to this object, which must therefore outlive the menu. The
        // function is copied, as the caller's one is a temporary.
        return [this, function] {
            ForEach([&](Scale* scale) {
                // The bounds are copied before the change, because the graph needs to know the
                // area that the scale used to cover. It is told nothing when the reply is 0 or a
                // failure.
                const Rect before = scale->bounds;
                const uint32_t reply = function(scale);
                if (reply && !(reply & kReplyFailed)) OwnerFollowsScale(scale, before);
            });
        };
    }
    ChoiceMenu::Action Set(ScaleAttr which, int32_t value) const {
        return Change([which, value](Scale* scale) {
            int32_t number = value;
            return SetScaleAttr(scale, which, {GetInt32TDR(), &number}, nullptr, false);
        });
    }
    ChoiceMenu::Action SetPrecision(int32_t digits) const {
        return Change(
            [digits](Scale* scale) { return UseScaleFormat(scale, WithPrecision(scale->Format(), digits), false); });
    }
    void SetGridColors(PickedColors colors) const {
        for (const int32_t row : m_rows) {
            ScaleAttrEntry* const entry = ItemAt(m_graph->graphData->scales, row);
            if (!entry) continue;
            // Grid colours belong to the graph's entry and not to the scale, so this can't go
            // through Change and has to ask for the redraw itself.
            entry->gridMaxColor = colors.fore;
            entry->gridMinColor = colors.back;
        }
        m_graph->objFlags |= kGraphRedrawAll;
        oUpdate(m_graph, 0);
    }

private:
    Scale* ScaleOf(int32_t row) const {
        const ScaleAttrEntry* const entry = ItemAt(m_graph->graphData->scales, row);
        return entry ? FindScale(m_graph, entry->partID, entry->partOrder) : nullptr;
    }
    StdGraph* const m_graph;
    const std::vector<int32_t> m_rows;
};

int32_t SettingOf(const Scale* scale, ScaleAttr which) {
    // Stays 0 if the attribute can't be read.
    int32_t value = 0;
    GetScaleAttr(scale, which, {GetInt32TDR(), &value});
    return value;
}

void NameScale(StdGraph* graph, Scale* scale, const std::string& name) {
    Part* const part = FindPart(scale, kTextRingPart);
    if (!ObjIsKindOf(part, kLabelClass)) return;
    const Rect before = scale->bounds;
    // Updated before and after the change, because the name may cover a different area each time.
    // The bounds are calculated in between, and the graph then adjusts to the difference from the
    // old ones.
    oUpdate(scale, 0);
    InterpretLabel(static_cast<Label*>(part), name);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    AdjustGraphForScale(graph, scale->partID, scale->partOrder, 3, &before);
}

}  // namespace

// The marks in the menu show the settings of the first scale, while a choice applies to all the
// chosen ones. The reply is 0 because the actions update the graph themselves.
uint32_t ShowScaleFormatMenu(StdGraph* graph, int32_t which, Point where) {
    constexpr int32_t kMostDigits = 15;
    const ScaleChoices choices(graph, which);
    const Scale* const first = choices.First();
    if (!first) return 0;
    ChoiceMenu menu(kScaleMenu);
    ChoiceMenu& formats = menu.AddMenu(kFormatItem, kFormatMenu);
    const int32_t format = SettingOf(first, ScaleAttr::Format), digits = SettingOf(first, ScaleAttr::Precision);
    for (const FormatItem& one : kFormats)
        formats.Add(one.item, choices.Set(ScaleAttr::Format, one.code), {true, one.code == format});
    formats.AddSeparator();
    for (int32_t i = 0; i <= kMostDigits; i++)
        formats.AddText(std::to_string(i), {}, choices.SetPrecision(i), {true, i == digits});
    const bool isLogarithmic = first->map.mappingMode == kLogarithmicMapping;
    // Offered only where the graph's style leaves the mapping of the first scale open.
    ChoiceMenu& mapping = menu.AddMenu(kMappingItem, kMappingMenu, {ScaleNotFixedByGraphStyle(first)});
    mapping.Add(kLinearItem, choices.Set(ScaleAttr::Mapping, kLinearMapping), {true, !isLogarithmic});
    mapping.Add(kLogarithmicItem, choices.Set(ScaleAttr::Mapping, kLogarithmicMapping), {true, isLogarithmic});
    menu.AddSeparator();
    const bool isHidden = first->IsHidden(), hasName = FindPart(first, kTextRingPart) != nullptr;
    menu.Add(kScaleShowsItem,
             [&] {
                 choices.ForEach([&](Scale* scale) {
                     const Rect before = scale->bounds;
                     // All scales follow the first one: if it was hidden they are all shown,
                     // otherwise all hidden, so an axis with mixed states becomes uniform.
                     if (!ShowHidePart(graph, scale->partID, isHidden, scale->partOrder)) return;
                     ScaleCalcBounds(scale);
                     AdjustGraphForScale(graph, scale->partID, scale->partOrder, 4, &before);
                 });
             },
             {true, !isHidden});
    // Unlike the item above, this switches each scale by its own state. It is disabled while the
    // first scale is hidden or has no name.
    menu.Add(kNameShowsItem, choices.Change([](Scale* scale) { return ToggleScaleNameLabel(scale); }),
             {!isHidden && hasName, hasName && !PartIsHidden(first, kTextRingPart)});
    if (first->partID != kZScalePart) {
        menu.AddSeparator();
        const ScaleAttrEntry& entry = *choices.FirstEntry();
        menu.AddColors(kGridColorItem, {entry.gridMaxColor, entry.gridMinColor},
                       [&](PickedColors colors) { choices.SetGridColors(colors); });
    }
    // A menu action may remove the graph, so the legend is redrawn only if the graph is still
    // there.
    const ObjWatcher lives(graph);
    if (menu.PopUp(graph, where) && lives) InvalScaleLegend(graph);
    return 0;
}

// Draws the pictures on the buttons: a double arrow along the axis for fitting a scale, digits for its format.
void DrawScaleLegendImages(StdGraph* graph, Part* part) {
    constexpr int32_t kFitElement = 2, kFormatElement = 3, kArm = 5, kHead = 2;
    IndexArray* const legend = AsArrayLegend(part);
    BasicObject *const fit = legend ? ElementOfLegendRow(*legend, kFitElement) : nullptr, *const format =
                                                                                              legend
                                                                                                  ? ElementOfLegendRow(
                                                                                                        *legend,
                                                                                                        kFormatElement)
                                                                                                  : nullptr;
    // If either button is missing, neither picture is drawn.
    if (!fit || !format || !graph->graphData) return;
    const PenScope pen;
    const auto middleOf = [](BasicObject* element) {
        Rect r = {};
        element->GetBounds(&r);
        return Point32{(r.top + r.bottom) / 2, (r.left + r.right) / 2};
    };
    ForEachArrayRow(legend, ItemCount(graph->graphData->scales), [&](int32_t row) {
        const int32_t kind = (*graph->graphData->scales)->items[row].partID;
        // The same two elements serve for each row, so their bounds are read inside the loop.
        const ObjCoordSystemScope port(fit, kUseCurrentPort | kClipToOld);
        DSelectNormPen(0, 0xFFFFFF);
        const auto line = [](int32_t h, int32_t v, int32_t toH, int32_t toV) {
            DMoveTo(h, v);
            DLineTo(toH, toV);
        };
        const Point32 at = middleOf(fit);
        const auto arrows = [&](bool isUpright) {  // the arrowheads point outwards
            const auto draw = [&](int32_t along, int32_t across, int32_t toAlong, int32_t toAcross) {
                // The drawing is described along and across the arrow; an upright arrow just swaps
                // the two directions.
                isUpright ? line(at.h + across, at.v + along, at.h + toAcross, at.v + toAlong)
                          : line(at.h + along, at.v + across, at.h + toAlong, at.v + toAcross);
            };
            draw(-kArm, 0, kArm, 0);
            for (const int32_t end : {-kArm, kArm}) {
                // The head points away from the middle: for the end at -5 its strokes go back to
                // -3, for the end at 5 to 3.
                const int32_t back = end < 0 ? end + kHead : end - kHead;
                draw(end, 0, back, -kHead);
                draw(end, 0, back, kHead);
            }
        };
        // A z scale passes both tests and gets a cross of two arrows.
        if (kind != kYScalePart) arrows(false);
        if (kind != kXScalePart) arrows(true);
        constexpr uint8_t kDigits[] = {'x', '.', 'x'};
        Rect r = {};
        format->GetBounds(&r);
        DDrawTextInRect(&r, kAlignCenter, kDigits, 3, gStandardFonts.application, uint64_t{0x1000000} << 32);
        return true;
    });
}

uint32_t OperateScaleLegend(StdGraph* graph, const ActionRecord& record, const std::function<uint32_t()>& operate) {
    constexpr uint32_t kWholeAxis = 0x2;  // a modifier key
    struct Row {
        std::string name;
        bool isLocked, fits;
    };
    std::vector<Row> before;
    const GraphList<ScaleLegendRow> rows = graph->graphData->scaleLegend;
    for (int32_t i = 0; i < ItemCount(rows); i++) {
        const ScaleLegendRow& row = (*rows)->items[i];
        // The names are copied as text, since the click may change or move the rows. Without this
        // state a changed name or button couldn't be recognised later.
        before.push_back({std::string(TextOf(row.name)), row.lockMirror != 0, row.fitMirror != 0});
    }

    const ObjWatcher lives(graph);
    const uint32_t reply = operate();
    if (!lives || reply & kReplyFailed) return reply;
    // A button ends the loop with its return, but a changed name lets it go on. NameScale may have
    // effects on the graph, so the watcher and the lists are consulted anew for each row.
    for (size_t i = 0; lives && i < before.size(); i++) {
        const auto number = int32_t(i);
        const ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, number);
        ScaleLegendRow* const row = ItemAt(graph->graphData->scaleLegend, number);
        Scale* const scale = entry && row ? FindScale(graph, entry->partID, entry->partOrder) : nullptr;
        if (!scale) continue;
        const int32_t kind = entry->partID;
        const int32_t axis = kind == kXScalePart ? kAllXScales : kind == kYScalePart ? kAllYScales : kAllZScales;
        // With the modifier key held, a button acts on all scales of the row's axis.
        const int32_t which = record.event.input.modifiers & kWholeAxis ? axis : number;
        if (row->formatPressed) {
            // The button is released and redrawn before the menu opens; otherwise the same press
            // would be found again after the next click.
            row->formatPressed = 0;
            InvalScaleLegend(graph);
            return reply | ShowScaleFormatMenu(graph, which, record.where);
        }
        const bool isLocked = entry->flags & ScaleAttrEntry::kLocked;
        // The lock is compared before the fit button, so if both differ, only the lock is acted
        // on.
        if (bool(row->lockMirror) != before[i].isLocked)
            return reply | SetScaleFit(graph, which, row->lockMirror ? ScaleFit::LockOn : ScaleFit::LockOff);
        // A locked scale can't be released with the fit button: if the button goes from on to off,
        // isLocked turns the request into another fit.
        if (bool(row->fitMirror) != before[i].fits)
            return reply | SetScaleFit(graph, which, row->fitMirror || isLocked ? ScaleFit::On : ScaleFit::Off);
        if (const std::string name(TextOf(row->name)); name != before[i].name) NameScale(graph, scale, name);
    }
    return reply;
}
