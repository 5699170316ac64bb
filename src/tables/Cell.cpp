/*
 * Works out the geometry of a cell, finds the zone under a point and paints the cell. Everything
 * starts from bounds: ContentRect takes off the lines, TextArea starts from that, and TextBounds
 * places the measured text in it. Drawing and hit testing read the fields as they stand, so the
 * caller fills and places the cell first. ContentRect and TextArea are virtual, so an override
 * also changes where the text is drawn.
 */
#include "tables/Cell.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/ResizeParts.h"
#include "qxrt/Drawing.h"
#include "qxrt/Images.h"

bool HasLineEnd(const uint8_t* text, int32_t length) {
    return std::any_of(text, text + length, [](uint8_t c) { return c == '\n' || c == '\r'; });
}
// Measures line by line, adding up the heights and keeping the widest line. A CR with an LF behind
// it ends one line, not two: in "a\r\nb" the second line starts at 3. A text that ends in a line
// end has an empty last line, which counts, too.
Point32 MeasureCellText(const uint8_t* text, int32_t length, int32_t font) {
    Point32 all = {};
    for (int32_t start = 0;;) {
        int32_t end = start;
        while (end < length && text[end] != '\n' && text[end] != '\r') end++;
        Point32 line;
        TMeasureText(text + start, end - start, font, &line);
        // Added in 64 bits and cut off at INT16_MAX, since rectangles have 16-bit coordinates.
        all = {int32_t(std::min<int64_t>(int64_t{all.v} + line.v, INT16_MAX)), std::max(all.h, line.h)};
        if (end >= length) return all;
        start = end + 1 + (text[end] == '\r' && end + 1 < length && text[end + 1] == '\n');
    }
}

Rect BasicCell::ContentRect() const {
    return InsetRect({bounds.top, bounds.left, int16_t(bounds.bottom - bottomLine.Thickness()),
                      int16_t(bounds.right - rightLine.Thickness())},
                     1);
}
Rect BasicCell::TextArea() const {
    constexpr int16_t kMargin = 4;
    Rect area = ContentRect();
    area.top = bounds.top;
    if (!bottomLine.kind) area.bottom = bounds.bottom;
    if (!(textMode & (kAlignRight | kAlignCenter))) area.left = int16_t(area.left + kMargin);
    if (textMode & kAlignRight) area.right = int16_t(area.right - kMargin);
    return area;
}
Rect BasicCell::TextBounds() const {
    const Rect area = TextArea();
    const Point32 size = MeasureCellText(text, textLength, font);
    Rect out = area;
    // In an area from 0 to 16, text 11 high gets the top (0 + 16 - 11 - 1) / 2 = 2 and the bottom
    // 2 + 13 = 15.
    if (textMode & kCenterVertically2) out.top = PinnedAdd16((area.top + area.bottom - size.v - 1) / 2, 0);
    out.bottom = PinnedAdd16(out.top, size.v + 2);
    if (textMode & kAlignRight) {
        out.left = PinnedAdd16(area.right, -size.h - 1);
        return out;
    }
    if (textMode & kAlignCenter) out.left = PinnedAdd16((area.left + area.right - size.h - 1) / 2, 0);
    out.right = PinnedAdd16(out.left, size.h + 1);
    return out;
}

Rect BasicCell::TextBackground() const {
    constexpr int32_t kMargin = 3;
    const Rect area = TextArea(), text = TextBounds();
    Rect out;
    if (!DSectRect(&area, &text, &out)) return {};
    out.left = int16_t(std::max(out.left - kMargin, int32_t{bounds.left}));
    return out;
}

CellZone BasicCell::HitTestContent(Point p) const {
    const Rect content = ContentRect();
    return DPtInRect(PackPoint(p), &content) ? kInContent : kBesideContent;
}
// The first pixel behind a cell still belongs to its line.
CellZone BasicCell::HitTest(Point p) const {
    if (p.h < bounds.left || p.h > bounds.right + 1 || p.v < bounds.top || p.v > bounds.bottom + 1) return kNotInCell;
    // In a cell from 0 to 35 with a single line, 33 to 36 count as the right line, which makes it
    // easier to grab.
    const bool onRight = p.h >= bounds.right - rightLine.Thickness() - 1;
    const bool onBottom = p.v >= bounds.bottom - bottomLine.Thickness() - 1;
    if (onRight && onBottom) return kOnCorner;
    return onRight ? kOnRightLine : onBottom ? kOnBottomLine : HitTestContent(p);
}

static void Paint(int32_t top, int32_t left, int32_t bottom, int32_t right, uint32_t color) {
    const Rect r = {int16_t(top), int16_t(left), int16_t(bottom), int16_t(right)};
    if (color == kNoColor || DEmptyRect(&r)) return;
    DSelectNormPen(color, color);
    DPaintRect(&r);
}
// Double lines leave out where they cross.
void BasicCell::DrawLines() const {
    const int32_t right = bounds.right - (rightLine.kind == 2 ? 3 : 0);
    const int32_t bottom = bounds.bottom - (bottomLine.kind == 2 ? 3 : 0);
    // A double line has thickness 3 and is painted at distances 1 and 3, so the pixel between
    // stays free.
    for (int32_t distance = 1; distance <= bottomLine.Thickness(); distance += 2)
        Paint(bounds.bottom - distance, bounds.left, bounds.bottom - distance + 1, right, bottomLine.color);
    for (int32_t distance = 1; distance <= rightLine.Thickness(); distance += 2)
        Paint(bounds.top, bounds.right - distance, bottom, bounds.right - distance + 1, rightLine.color);
    // Both pairs end 3 pixels before the corner, so its outermost pixel is still to be painted.
    if (rightLine.kind == 2 && bottomLine.kind == 2)
        Paint(bounds.bottom - 1, bounds.right - 1, bounds.bottom, bounds.right, rightLine.color);
}
void BasicCell::DrawText() const {
    if (!showsText || textLength < 1) return;
    const Rect area = TextArea();
    DDrawTextInRect(&area, textMode, text, textLength, font, textColor | uint64_t{kNoColor} << 32);
}
void BasicCell::Draw() const {
    const PenScope pen;
    Paint(bounds.top, bounds.left, bounds.bottom, bounds.right, backColor);
    const ColorPair colors = textColor | uint64_t{backColor} << 32;
    if (face) IDraw(face, nullptr, &bounds, colors, colors);
    DrawText();
    // The lines come last, so that neither the background nor the text covers them.
    DrawLines();
}
