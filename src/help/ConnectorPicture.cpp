/*
 * Draws a VI's icon with a wire and a name for each connected terminal. GetVICnxRecords collects
 * the terminals and finds where each wire leaves the connector pane. LayOutWires measures the
 * bends needed, shares out the width and stores the routes. NumberWhatIsTooWide may then swap
 * names for numbers, BoundsOf finds the size of the image, and DrawPicture paints it. Each step
 * reads what the earlier ones left in the PictureTerminal records, so their order matters.
 * Coordinates count from the icon's corner until the end, when the labels are moved into those of
 * the image.
 */
#include "help/ConnectorPicture.h"

#include <algorithm>
#include <cstdlib>
#include <map>

#include "QXManager/Fonts.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "panel/VIDescription.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kStub = 6, kGap = 4, kLeastWire = 42;

int32_t Width(const Rect& r) {
    return r.right - r.left;
}

// Through the nearest edge, its own side first.
Point ExitOf(const PictureTerminal& one, const Rect& pane) {
    const int32_t left = one.cell.left - pane.left, right = pane.right - one.cell.right, top = one.cell.top - pane.top,
                  bottom = pane.bottom - one.cell.bottom;
    const int32_t own = one.isOutput ? right : left, other = one.isOutput ? left : right;
    // Ties go to the terminal's own side, then the top, then the bottom, and the opposite side
    // comes last. An input whose cell touches both the left and the top edge thus leaves to the
    // left.
    const int32_t least = std::min({left, right, top, bottom});
    const int16_t near = one.isOutput ? pane.right : pane.left, far = one.isOutput ? pane.left : pane.right;
    if (own == least) return {one.point.v, near};
    if (top == least) return {pane.top, one.point.h};
    if (bottom == least) return {pane.bottom, one.point.h};
    return {one.point.v, other == least ? far : near};
}

// Where a point lies on the edge, clockwise from the top left corner.
int32_t TermValue(Point p, const Rect& r) {
    // In a pane of 32 by 32, 10 pixels along give 10 on the top edge, 42 on the right one, counted
    // downwards, 86 on the bottom one, counted from the left, and 118 on the left one. Corners fit
    // either formula, except that the top left one counts as 0.
    const int32_t w = Width(r), h = r.bottom - r.top;
    if (p.v == r.top) return p.h - r.left;
    if (p.h == r.right) return w + p.v - r.top;
    if (p.v == r.bottom) return 2 * w + h - (p.h - r.left);
    return 2 * w + 2 * h - (p.v - r.top);
}

// Finds the wires. Their ends lie in rows that are a line of text apart: those of terminals one below the other go
// around each other, in up to three lines.
//
//            quarter 1 -> names above        .--------.    quarter 3
//     inputs                                 |  icon  |                 outputs
//            quarter 0 -> beside and below   '--------'    quarter 2
class Layout {
public:
    // Keeps a reference to the terminals, since Lay writes the routes into them.
    Layout(std::vector<PictureTerminal>& terminals, const Rect& pane, int32_t lineHeight)
        : m_all(terminals), m_pane(pane), m_line(lineHeight) {}

    void Measure(int32_t* inputs, int32_t* outputs) {
        int32_t bends[4];
        int32_t row = m_pane.bottom;
        // The widths may be 0 here because the number of bends doesn't depend on them. No route is
        // stored.
        for (int32_t quarter = 0; quarter < 4; quarter++) bends[quarter] = Run(quarter, 0, 0, &row, false);
        *inputs = std::max(6 * (bends[0] + 1), 8 * (bends[3] + 1));
        *outputs = std::max(6 * (bends[2] + 1), 8 * (bends[1] + 1));
    }
    void Lay(int32_t inputs, int32_t outputs) {
        // The row passes from one quarter to the next: the lower quarter of a side leaves the
        // height of its first visible wire, and the upper one then starts no lower than that.
        // Therefore 0 must run before 1, and 2 before 3.
        int32_t row = m_pane.bottom;
        for (int32_t quarter = 0; quarter < 4; quarter++) Run(quarter, inputs, outputs, &row, true);
    }

private:
    // How far from the start of the quarter; -1: it lies in another one.
    int32_t Place(int32_t quarter, Point exit) const {
        const int32_t w = Width(m_pane), h = m_pane.bottom - m_pane.top, around = 2 * (w + h);
        const int32_t at = TermValue(exit, m_pane);
        // Quarters 0 and 2 run down from the top corner of their side and along the bottom; 1 and
        // 3 run along the top and down the far side. They start one pixel further and end earlier,
        // so each exit lies in just one quarter of its side. In a pane of 32 by 32, an exit 10
        // below the top left corner is at 118: place 10 in quarter 0, but 117 in quarter 1, which
        // ends at 62.
        const int32_t starts[] = {around, at - 1, at - w, w - 1}, ends[] = {w + h, w + h - 2, w + h, w + h - 2};
        int32_t place = quarter == 1 || quarter == 2 ? starts[quarter] : starts[quarter] - at;
        // Adding two rounds first keeps the remainder from being negative.
        place = (place + 2 * around) % around;
        return place <= ends[quarter] ? place : -1;
    }
    int32_t Run(int32_t quarter, int32_t inputs, int32_t outputs, int32_t* rowState, bool lays);

    std::vector<PictureTerminal>& m_all;
    const Rect m_pane;
    const int32_t m_line;
};

// The most bends that follow each other.
int32_t Layout::Run(int32_t quarter, int32_t inputs, int32_t outputs, int32_t* rowState, bool lays) {
    const bool isOutput = quarter >= 2, isLower = quarter % 2 == 0;
    // Sorted by the distance from the start of the quarter. Terminals with the same exit all stay,
    // in the order of the pattern.
    std::multimap<int32_t, PictureTerminal*> run;
    for (PictureTerminal& one : m_all)
        if (const int32_t place = Place(quarter, one.exit); one.isOutput == isOutput && place >= 0)
            run.emplace(place, &one);
    // Without terminals here, the pane's bottom is left as the row, which doesn't limit the
    // quarter above.
    if (run.empty()) {
        *rowState = m_pane.bottom;
        return 0;
    }
    // All visible wires of a side end in this column, where the names begin.
    const int32_t end = isOutput ? m_pane.right + outputs : m_pane.left - inputs;
    const int32_t inward = (isLower ? kStub : 8) * (isOutput ? -1 : 1);
    const int32_t firstColumn = isLower ? end : isOutput ? m_pane.right : m_pane.left;
    int32_t column = firstColumn, bends = 0, mostBends = 0;
    // `row` is the height that the last wire took. In a lower quarter it starts a line above the
    // first terminal, so that this one finds enough room to go straight.
    int32_t row = isLower ? run.begin()->second->point.v - m_line : std::min(*rowState, m_pane.top + m_line - 11);
    bool isFirst = true;
    for (const auto& [place, one] : run) {
        const int32_t v = one->point.v, h = one->point.h;
        WireRoute route;
        bool bent = false;
        // A hidden terminal gets only a stub that ends 6 pixels outside the pane: from 8 below the
        // top edge it goes up by 14. It neither counts as a bend nor ends a series of them.
        if (one->isHidden) {
            const bool isVertical = one->exit.h == h;
            const int32_t out = isVertical ? one->exit.v - v : one->exit.h - h;
            route.Add(out + (out < 0 ? -kStub : kStub), isVertical);
            const int32_t stubEnd = route.End(one->point).v;
            // A vertical stub takes up height too, so the row moves to within kGap of its end and
            // the next wires pass beyond it.
            if (stubEnd != v) row = isLower ? std::max(row, stubEnd - kGap) : std::min(row, stubEnd + kGap);
            if (lays) one->route = route;
            continue;
        }
        // False only for a wire that goes straight up or down through the top or bottom edge.
        const bool leavesSidewards = one->exit.h != h || (one->exit.v != m_pane.top && one->exit.v != m_pane.bottom);
        if (isLower && !leavesSidewards) {
            // Through the bottom edge, the wire goes at least 11 pixels past it before it turns,
            // and at least a line below the last one.
            row = std::max(row + m_line, one->exit.v + 11);
            route.Add(row - v, true);
            route.Add(end - h, false);
        } else if (isLower) {
            // A wire bends when its own height is less than a line below the last one. With lines
            // of 14 and terminals at 8 and 16, the first goes straight at 8, and the second bends
            // down to 22.
            bent = v - row < m_line;
            if (bent) {
                // Each further bend turns 6 pixels nearer to the pane, so that the vertical parts
                // of successive wires don't lie on each other.
                column += inward;
                route.Add(column - h, false);
                route.Add(row + m_line - v, true);
                route.Add(end - column, false);
            } else {
                route.Add(end - h, false);
            }
            row = std::max(v, row + m_line);
        } else {
            // Upper quarters are filled upwards: each visible wire ends a line above the last one,
            // whatever its own height.
            row -= m_line;
            bent = leavesSidewards;
            if (bent) {
                column += inward;
                route.Add(column - h, false);
            }
            route.Add(row - v, true);
            route.Add(end - (bent ? column : h), false);
        }
        if (bent) {
            mostBends = std::max(mostBends, ++bends);
        } else {
            // A straight wire ends the series, and the next bend can use the first column again.
            bends = 0;
            column = firstColumn;
        }
        // Only the first visible wire reports its height to the next quarter.
        if (std::exchange(isFirst, false)) *rowState = v;
        if (lays) one->route = route;
    }
    return mostBends;
}

// Names.

std::string Shortened(const std::string& text) {
    // These count bytes, except kMostCharacters. A name of 40 ASCII letters becomes 27 and three
    // dots. One of two-byte characters stops after 14, at 28 bytes. Whole characters are taken, so
    // none is cut in two.
    constexpr size_t kLongest = 30, kMostBytes = 28, kMostCharacters = 27;
    std::string line = text;
    if (text.size() > kLongest) {
        size_t length = 0;
        for (size_t characters = 0; characters < kMostCharacters; characters++) {
            const size_t next = length + MBCharLength(text.data() + length, text.size() - length);
            if (next > kMostBytes) break;
            length = next;
        }
        line = text.substr(0, length) + "...";
    }
    // The label is drawn on a single line.
    std::replace(line.begin(), line.end(), '\n', ' ');
    return line;
}
class Labels {
public:
    Labels() : m_bold(TModifyFont(gStandardFonts.application, nullptr, 0, 0, kBoldWeight, kChangeWeight)) {}
    ~Labels() { TDisposeFont(m_bold); }
    // The bold font belongs to this object, and a copy would dispose of it a second time.
    Labels(const Labels&) = delete;
    Labels& operator=(const Labels&) = delete;

    static std::string TextOf(const PictureTerminal& one) {
        return one.number ? std::to_string(one.number) : Shortened(one.name);
    }
    // Importance 0, a required terminal, is set in bold.
    int32_t FontOf(const PictureTerminal& one) const { return one.importance ? gStandardFonts.application : m_bold; }
    Point SizeOf(const PictureTerminal& one) const {
        // Numbers are measured as two digits, so that the labels are equally wide whether they
        // show 7 or 12.
        const std::string text = one.number ? "88" : TextOf(one);
        Point size;
        TTextSize(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), FontOf(one), &size);
        return size;
    }
    // Beside the end of the wire.
    Rect PlaceOf(const PictureTerminal& one, Point end) const {
        const Point size = SizeOf(one);
        const int32_t left = one.isOutput ? end.h + kGap : end.h - kGap - size.h, top = end.v - size.v / 2;
        return {int16_t(top), int16_t(left), int16_t(top + size.v), int16_t(left + size.h)};
    }

private:
    const int32_t m_bold;
};

// What all of it takes, from the icon's corner on.
Rect BoundsOf(const std::vector<PictureTerminal>& terminals, const Rect& icon, const Labels& labels) {
    constexpr int16_t kMargin = 4;
    // Starts with the icon, so the bounds contain it even when there are no terminals.
    Rect all = icon;
    for (const PictureTerminal& one : terminals) {
        Point at = one.point;
        // Follows the wire from corner to corner and ends where its label goes. The few extra
        // pixels leave room for the thickness of the line.
        for (int32_t i = 0; i < one.route.count; i++) {
            (one.route.lines[i].isVertical ? at.v : at.h) += one.route.lines[i].length;
            all.right = std::max(all.right, int16_t(at.h + kMargin));
            all.left = std::min(all.left, int16_t(at.h - kMargin));
            all.top = std::min(all.top, int16_t(at.v - 1));
            all.bottom = std::max(all.bottom, int16_t(at.v + 2));
        }
        if (one.isHidden) continue;
        const Rect label = labels.PlaceOf(one, at);
        DUnionRect(&label, &all);
    }
    return all;
}

// When there is no room for the names of the outputs, they get numbers; and then the inputs, too, before them.
void NumberWhatIsTooWide(std::vector<PictureTerminal>& terminals, const Rect& icon, const Labels& labels,
                         int32_t mostWidth) {
    constexpr int32_t kBeforeOutputs = 15, kBeforeInputs = 4;
    std::vector<PictureTerminal*> ordered;
    for (PictureTerminal& one : terminals)
        if (!one.isHidden) ordered.push_back(&one);
    // By the height of the wires' ends, so that the numbers run from top to bottom as the reader
    // sees them.
    std::stable_sort(ordered.begin(), ordered.end(), [](const PictureTerminal* a, const PictureTerminal* b) {
        return a->route.End(a->point).v < b->route.End(b->point).v;
    });
    // Numbers the visible terminals of one side from `from` + 1 on, and returns how many there
    // were.
    const auto count = [&ordered](bool outputs, int32_t from) {
        int32_t number = from;
        for (PictureTerminal* const one : ordered)
            if (one->isOutput == outputs) one->number = ++number;
        return number - from;
    };
    // A small excess is accepted before names are given up: 15 pixels here, and 4 before the
    // inputs lose theirs as well.
    if (Width(BoundsOf(terminals, icon, labels)) <= mostWidth + kBeforeOutputs) return;
    count(true, 0);
    // The inner call runs first and its count is where the outputs go on. With three inputs and
    // two outputs, the inputs become 1 to 3, and the outputs change from 1 and 2 to 4 and 5.
    if (Width(BoundsOf(terminals, icon, labels)) > mostWidth + kBeforeInputs) count(true, count(false, 0));
}

void LayOutWires(std::vector<PictureTerminal>& terminals, const Rect& pane, const Labels& labels, int32_t mostWidth) {
    constexpr int32_t kLeastLine = 8;
    int16_t ascent = 0, descent = 0, leading = 0;
    TGetFontMetrics(gStandardFonts.application, &ascent, &descent, &leading);
    Layout layout(terminals, pane, std::max(kLeastLine, ascent + descent + leading + 1));
    int32_t inputs, outputs;
    layout.Measure(&inputs, &outputs);
    // Without a width to keep to, both sides get the same length, at least kLeastWire, which
    // centres the icon between the wires.
    if (mostWidth < 1) {
        inputs = outputs = std::max({inputs, outputs, kLeastWire});
    } else {
        // The widest visible name of each side; index 0 is for inputs, 1 for outputs.
        int32_t widest[2] = {};
        for (const PictureTerminal& one : terminals)
            if (!one.isHidden) widest[one.isOutput] = std::max(widest[one.isOutput], labels.SizeOf(one).h + kGap);
        // What remains after the pane, the names and the bends. Zero or less leaves the measured
        // widths as they are.
        const int32_t spare =
            std::min(mostWidth - (Width(pane) + widest[0] + widest[1]) - inputs - outputs, kLeastWire);
        // The shorter side is lengthened first. With 12, 24 and 8 to spare, the sides get 20 and
        // 24. With 20 to spare it suffices to make them equal: 12 + (20 + 12) / 2 = 28 each.
        if (spare > 0 && spare < std::abs(inputs - outputs))
            (inputs <= outputs ? inputs : outputs) += spare;
        else if (spare > 0)
            inputs = outputs = inputs + (spare - (inputs - outputs)) / 2;
    }
    layout.Lay(inputs, outputs);
}

void DrawPicture(ConnectorPicture& picture, const Rect& all, const Rect& icon, int32_t iconImage,
                 const Labels& labels) {
    const ImagePort port(picture.image);
    const PenScope pen;
    DSelectNormPen(0xFFFFFF, 0xFFFFFF);
    DPaintRect(&all);
    for (PictureTerminal& one : picture.terminals) {
        const Point end = DrawWireSample(one.point, one.route, one.type);
        // A hidden terminal keeps this empty rectangle at the end of its stub.
        one.label = {end.v, end.h, end.v, end.h};
        if (one.isHidden) continue;
        constexpr uint32_t kOnOneLine = 0x200;
        one.label = labels.PlaceOf(one, end);
        const std::string text = Labels::TextOf(one);
        DDrawTextInRect(&one.label, kOnOneLine, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
                        labels.FontOf(one), kBlackOnWhite);
    }
    // The icon is drawn last and covers the parts of the wires that run from the terminals to its
    // edge.
    if (iconImage) IDraw(iconImage, nullptr, &icon, kBlackOnWhite, kBlackOnWhite);
}

}  // namespace

std::vector<PictureTerminal> GetVICnxRecords(const VirtualInstrument& vi, bool hidesOptional) {
    constexpr size_t kMost = 64;
    std::vector<PictureTerminal> found;
    const TDImpPtr function = vi.GetMasterVI()->Settings().conPaneType;
    const ConnectorPattern pattern = ConnectorPatternOf(vi);
    for (size_t i = 0; i < pattern.terminals.size() && found.size() < kMost; i++) {
        const ConnectorTerminal& terminal = pattern.terminals[i];
        PictureTerminal one;
        one.type = GetEltTDR(function, uint32_t(i));
        // Terminals without a type aren't connected and get no record. A record's `index` is
        // therefore its place in the pattern, not in this list.
        if (!one.type || one.type.IsVoid()) continue;
        one.index = int32_t(i);
        one.isOutput = terminal.flags & kPtabOutput;
        // Required wins if both flags are set: 0 is required, 1 recommended and 2 optional.
        one.importance = terminal.flags & kPtabRequired ? 0 : terminal.flags & kPtabRecommended ? 1 : 2;
        one.isHidden = hidesOptional && one.importance == 2;
        one.cell = terminal.cell;
        one.point = {int16_t((one.cell.top + one.cell.bottom) / 2), int16_t((one.cell.left + one.cell.right) / 2)};
        // ExitOf reads isOutput, cell and point, which must be set before.
        one.exit = ExitOf(one, pattern.box);
        one.name = PStrToStdString(one.type.GetName());
        found.push_back(std::move(one));
    }
    return found;
}

MgErr CreateVIContextHelpImage(VirtualInstrument& vi, const ConnectorPictureOptions& options,
                               ConnectorPicture* picture) {
    constexpr int16_t kSide = 32;
    if (!WStartUserInterface()) return kErrNotSupported;
    if (!vi.GetMasterVI()->Settings().conPaneType.IsFunction()) return kErrNoMemory;
    const Labels labels;
    const Rect icon = {0, 0, kSide, kSide};
    ConnectorPicture made;
    made.terminals = GetVICnxRecords(vi, options.hidesOptional);
    LayOutWires(made.terminals, ConnectorPatternOf(vi).box, labels, options.mostWidth);
    // A negative width keeps the names. With 0, every visible terminal gets a number, since the
    // icon alone exceeds both allowances.
    if (options.mostWidth >= 0) NumberWhatIsTooWide(made.terminals, icon, labels, options.mostWidth);
    const Rect all = BoundsOf(made.terminals, icon, labels);
    const WSetupScope anyWindow(CurDrawWindow());
    // On failure the caller's picture stays as it was, since everything is built in `made`.
    if (const MgErr err = ICreatePixmap(gCurWind, &all, 0, &made.image, 0)) return err;
    DrawPicture(made, all, icon, GetVIIcon(vi), labels);
    // The bounds start at or before the icon's corner, so this isn't negative: bounds from -60 on
    // put the icon at 60.
    made.icon = {int16_t(-all.top), int16_t(-all.left)};
    // Only after drawing, which needed the labels in the icon's coordinates.
    for (PictureTerminal& one : made.terminals) DOffsetRect(&one.label, made.icon.h, made.icon.v);
    *picture = std::move(made);
    return kErrNone;
}
