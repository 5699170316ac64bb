/*
 * Turns the type of a wire into a stack of pens and paints them along a route. The width is worked
 * out first, by recursion through arrays and refnums; WireLines then adds a wide pen for the
 * border and narrower ones for what lies on top. DrawLine paints one pen along the whole route, so
 * the order of the pens decides what stays visible. Nothing is kept between calls except the state
 * of the plot pen.
 */
#include "help/Wires.h"

#include <algorithm>
#include <cstring>

#include "QXManager/Pens.h"
#include "UDClass/ClassTypes.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDKinds.h"
#include "tdutils/TDColor.h"

void WireRoute::Add(int32_t length, bool isVertical) {
    // Lines beyond the third are dropped silently, and lengths are limited: 300 becomes 255. End()
    // adds up the stored lengths, so it agrees with what is drawn, not with what was asked for.
    if (length && count < kMostLines) lines[count++] = {int16_t(std::clamp(length, -256, 255)), isVertical};
}
Point WireRoute::End(Point start) const {
    for (int32_t i = 0; i < count; i++) (lines[i].isVertical ? start.v : start.h) += lines[i].length;
    return start;
}

namespace {

constexpr int32_t kDeepest = 16;
int32_t WidthOf(const TDImpPtr& type, int32_t depth = 0);

int32_t WidthOfClass(const TDImpPtr& type) {
    constexpr int32_t kUnknownClass = 8;
    const OMUDClassRef its = FindClassOfType(type);
    if (!its) return kUnknownClass;
    const ClassWirePens pens = its->GetWirePens();
    // At least 1, so that a class whose pens have no width still gets a visible wire.
    return std::max({pens.edge.width, pens.core.width, int16_t{1}});
}
// As wide as what it leads to, and a border.
int32_t WidthOfRefnum(const TDImpPtr& type, int32_t depth) {
    constexpr int32_t kDeepestRefnum = 3;
    if (type.IsTagRefnum()) return 2;
    if (type.IsUDClassInst()) return WidthOfClass(type);
    TDImpPtr held = type;
    // Follows refnums that lead to refnums, up to three steps, and stops early at a class, which
    // has a width of its own.
    for (int32_t i = 0; i < kDeepestRefnum && held.TypeCode() == kTCRefnum && !held.IsUDClassInst(); i++) {
        const TDImpPtr next = RefnumEltTD(held);
        // A refnum that leads to nothing is thin, 1; one that leads to such a refnum gets 3.
        if (!next) return i ? 3 : 1;
        held = next;
    }
    if (held.TypeCode() == kTCRefnum && !held.IsUDClassInst()) return 3;
    const int32_t width = WidthOf(held, depth + 1);
    // Two more than the content leaves a border of one on either side: a string of 2 gives 4, a
    // cluster of 3 gives 5. Content of width 1 gives 5 rather than 3.
    return width == 1 ? 5 : width + 2;
}
// Arrays are wider by their dimensions.
int32_t WidthOf(const TDImpPtr& type, int32_t depth) {
    constexpr uint32_t kMostDims = 4;
    // Ends the recursion for types that are nested very deeply; whatever lies below counts as 1.
    if (depth >= kDeepest) return 1;
    switch (type.TypeCode()) {
        case kTCString:
        case kTCPath:
        case kTCPict:
        case kTCTag:
        case kTCSubString:
            return 2;
        case kTCCluster:
        case kTCVariant:
        case kTCMeasureData:
        case kTCSet:
        case kTCMap:
            return 3;
        case kTCRefnum:
            return WidthOfRefnum(type, depth);
        case kTCArray:
        case kTCSubArray:
        case kTCArrayInterface:
            // A 2-D array of strings is 2 + 2 = 4 wide. Six dimensions count as four, but arrays
            // nested in other containers add their own again.
            return int32_t(std::min(type.NumDims(), kMostDims)) + WidthOf(GetEltTDRFromContainer(type), depth + 1);
        default:
            return 1;
    }
}

TDImpPtr ElementOfArrays(TDImpPtr type) {
    while (type.TypeCode() == kTCArray || type.TypeCode() == kTCSubArray || type.TypeCode() == kTCArrayInterface)
        type = GetEltTDRFromContainer(type);
    return type;
}

// Types that exist only while a program is being made are paler when the setting says so.
uint32_t ColorOf(const TDImpPtr& type) {
    // Black stands in for a missing type or one without a colour.
    const uint32_t found = type ? GetTDColor(type) : kNoTypeColor, color = found == kNoTypeColor ? 0 : found;
    const bool isFaded = GetSetting("fadeEphemeralWires") && type && type.IsEphemeral();
    // Halves each channel and adds 0x80, so 0xFF0000 becomes 0xFF8080. The mask removes the bits
    // that the shift carries from one channel into the next; without it the sum could spill over.
    return isFaded ? ((color >> 1) & 0x7F7F7F) + 0x808080 : color;
}

using Pattern = uint8_t[8];
constexpr Pattern kSolid = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
                  kDots = {0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55},
                  kStripes = {0xCC, 0x99, 0x33, 0x66, 0xCC, 0x99, 0x33, 0x66},
                  kThinStripes = {0x11, 0x22, 0x44, 0x88, 0x11, 0x22, 0x44, 0x88},
                  kMesh = {0xD7, 0x7D, 0xD7, 0x7D, 0xD7, 0x7D, 0xD7, 0x7D},
                  kShiftedMesh = {0x7D, 0xD7, 0x7D, 0xD7, 0x7D, 0xD7, 0x7D, 0xD7},
                  kDashes = {0x44, 0x44, 0x44, 0x44, 0x44, 0x44, 0x44, 0x44};
constexpr uint32_t kWhite = 0xFFFFFF;

class WireLines {
public:
    void Add(const TDImpPtr& type, int32_t width, uint32_t inside);
    std::vector<PenState> lines;

private:
    void AddRefnum(const TDImpPtr& type, int32_t width, uint32_t color, uint32_t inside);
    void AddClass(const TDImpPtr& type, int32_t width, uint32_t color);
    // Adds nothing for a width of 0 or less, so callers can subtract a border without checking. A
    // wire of width 1 or 2 thus stays solid where a wider one would be hollow.
    void AddLine(int32_t width, uint32_t color, const Pattern& pattern = kSolid) {
        PenState pen = {color, kWhite, {}, int16_t(width), 0, 0, 0, 0};
        std::memcpy(pen.pattern, pattern, sizeof pen.pattern);
        if (width > 0) lines.push_back(pen);
    }
};

void WireLines::AddClass(const TDImpPtr& type, int32_t width, uint32_t color) {
    const OMUDClassRef its = FindClassOfType(type);
    if (!its) return AddLine(width, color);
    ClassWirePens pens = its->GetWirePens();
    // With an edge of 5 and a core of 3 the border is 2. A 1-D array of that class is 6 wide, so
    // its core becomes 4.
    const int32_t border = pens.edge.width - pens.core.width;  // stays as it is where arrays are wider
    pens.edge.width = int16_t(width);
    lines.push_back(pens.edge);
    if (border < 0) DbgMsg(kDWarnInternal) << "Core Overload: Core Dump eminant";
    if (!pens.core.width || border < 0 || width <= border) return;
    pens.core.width = int16_t(width - border);
    lines.push_back(pens.core);
}
void WireLines::AddRefnum(const TDImpPtr& type, int32_t width, uint32_t color, uint32_t inside) {
    if (type.IsUDClassInst()) return AddClass(type, width, color);
    if (type.IsDataValueRefnum()) {  // the wire of the value lies within
        constexpr uint32_t kBorder = 0x00A0A0, kGround = 0xCCCCCC;
        const TDImpPtr value = RefnumEltTD(type);
        AddLine(width, kBorder);
        AddLine(width - 2, kGround);
        // The value never gets more than the ground's width, so nested refnums shrink by at least
        // two each time and the recursion ends. The ground's colour is passed on as the inside, so
        // that hollow values show it instead of white.
        if (value && width > 2) Add(value, std::min(WidthOf(value), width - 2), kGround);
        return;
    }
    AddLine(width, color);
    if (!type.IsTagRefnum()) AddLine(width - 2, inside);
}
// inside: the color of hollow ones
void WireLines::Add(const TDImpPtr& type, int32_t width, uint32_t inside) {
    // Pattern and shape follow the innermost element, but the colour is asked for the whole type
    // and the width already includes the dimensions.
    const TDImpPtr element = ElementOfArrays(type);
    const uint32_t color = ColorOf(type);
    switch (element.TypeCode()) {
        case kTCNull:
            return AddLine(width, 0, kStripes);
        case kTCVoid:
        case kTCString:
        case kTCSubString:
        case kTCPath:
        case kTCPict:
        case kTCTag:
            return AddLine(width, color);
        case kTCBoolean:
            return AddLine(width, color, kDots);
        case kTCVariant:
            AddLine(width, color);
            return AddLine(width - 2, color, kDots);
        case kTCCluster:
            AddLine(width, color);
            return element.IsNumericCluster() ? AddLine(width - 2, inside) : AddLine(width - 2, color, kStripes);
        case kTCMeasureData:
            return AddLine(width, color, element.IsTimestamp() ? kThinStripes : kStripes);
        case kTCSet:
        case kTCMap:
            AddLine(width, color, kMesh);
            // A width of 3 gives lines of 3, 2 and 1. By the rounding in DrawLine the first two
            // begin at the same edge, so the wider one shows only on the far side.
            if (width % 2) AddLine(width - 1, color, kShiftedMesh);
            return AddLine(width - 2, color, kDashes);
        case kTCRefnum:
            return AddRefnum(element, width, color, inside);
        default:
            AddLine(width, color);
            // A plain 1-D array, 2 wide, stays solid, since this line would have no width. A 2-D
            // array, 3 wide, gets a gap of 1 and looks like a double line.
            return AddLine(width - 2, inside);
    }
}

void DrawLine(Point at, const WireRoute& route, const PenState& pen) {
    // An odd width has its extra unit below or to the right: 3 is split into 1 before and 2
    // behind.
    const int32_t before = pen.width / 2, behind = pen.width - before;
    const bool bends = route.count > 1;
    PenState upright = pen;
    // Upright lines need the pattern turned, so that it runs along the wire as it does in
    // horizontal ones.
    DRotatePattern(pen.pattern, upright.pattern);
    for (int32_t i = 0; i < route.count; i++) {
        const WireRoute::Line& line = route.lines[i];
        const Point from = at;
        (line.isVertical ? at.v : at.h) += line.length;
        // Lengths may be negative, for lines that run left or up, so the corners are sorted to
        // keep the rectangle from being empty.
        Rect r = {std::min(from.v, at.v), std::min(from.h, at.h), std::max(from.v, at.v), std::max(from.h, at.h)};
        // Each line is widened across its direction. If the route bends it is also lengthened by
        // the same amounts at both ends, so that the lines overlap and no notch is left at the
        // corner. A single straight line keeps its exact length.
        if (line.isVertical || bends) r = {r.top, int16_t(r.left - before), r.bottom, int16_t(r.right + behind)};
        if (!line.isVertical || bends) r = {int16_t(r.top - before), r.left, int16_t(r.bottom + behind), r.right};
        DSetPenState(gPlotPen, kPenAll, line.isVertical ? &upright : &pen);
        DSelectPen(gPlotPen, 0, kWhite);
        DPaintRect(&r);
    }
}

}  // namespace

std::vector<PenState> WireLinesOf(const TDImpPtr& type) {
    WireLines its;
    its.Add(type, WidthOf(type), kWhite);
    return std::move(its.lines);
}
Point DrawWireSample(Point start, const WireRoute& route, const TDImpPtr& type) {
    // Each pen covers the full route before the next one starts. Going line by line instead would
    // let the border of a later line paint over the inside of the earlier one at the bend.
    for (const PenState& pen : WireLinesOf(type)) DrawLine(start, route, pen);
    return route.End(start);
}
