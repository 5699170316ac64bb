#include "panel/PanelCursors.h"

#include <cstring>

#include "QXManager/Cursors.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Images.h"
#include "qxrt/Time.h"
#include "windows/Windows.h"

// The shape for each cursor number. X's cursor font, in X11/cursorfont.h, has most of them; the others are drawn below.

namespace {

constexpr int32_t kArrow = -1, kMostCursors = 86;

struct FontShape {
    uint8_t cursor;
    uint8_t shape;
};
constexpr FontShape kFontShapes[] = {
    {0, 60},               // a hand, over things that can be operated
    {8, 128},              // picks a colour
    {10, 118},             // fills
    {11, 152},             // text
    {12, 108}, {13, 116},  // moves an edge sideways, up and down
    {20, 34},  {21, 86},   // draws shapes, and by hand
    {34, 150}, {35, 150}, {36, 150}, {37, 150}, {38, 150}, {39, 150}, {40, 150}, {41, 150},  // busy
    {42, 52},  {43, 52},              // can be moved, and is being moved
    {46, 108}, {47, 116},             // moves a line between columns, between rows
    {48, 106}, {49, 112}, {50, 120},  // selects a column, a row, all
    {51, 52},  {64, 50},  {78, 116},  // moves a scene, turns it, zooms
    {79, 24},                         // nothing can be dropped here
    {80, 52},                         // what is dropped moves there
    {81, 90},                         // what is dropped is copied
};

// A shape of 16 rows, with the left pixel in the highest bit, and the hot spot.
struct DrawnShape {
    uint8_t cursor;
    uint8_t hotV, hotH;
    uint16_t rows[16];
};
constexpr DrawnShape kDrawnShapes[] = {
    {56,
     5,
     5,
     {0x1F00, 0x2080, 0x4040, 0x8420, 0x8420, 0x9F20, 0x8420, 0x8420,  // zooms in
      0x4040, 0x20C0, 0x1F60, 0x0030, 0x0018, 0x000C, 0x0006, 0x0003}},
    {57,
     5,
     5,
     {0x1F00, 0x2080, 0x4040, 0x8020, 0x8020, 0x9F20, 0x8020, 0x8020,  // zooms out
      0x4040, 0x20C0, 0x1F60, 0x0030, 0x0018, 0x000C, 0x0006, 0x0003}},
    {70,
     7,
     7,
     {0, 0, 0, 0x8001, 0x8001, 0x8001, 0x8001, 0xFFFF,  // text that is turned
      0x8001, 0x8001, 0x8001, 0x8001, 0, 0, 0, 0}},
};

MgErr CreateDrawn(const DrawnShape& shape, int32_t* image) {
    uint8_t data[68] = {};  // the format is that of a resource, see ICreateCursor
    const auto put = [&](size_t at, uint32_t row) {
        data[at] = uint8_t(row >> 8);
        data[at + 1] = uint8_t(row);
    };
    for (size_t i = 0; i < 16; i++) {
        const auto around = [&](size_t row) {
            const uint32_t bits = row < 16 ? shape.rows[row] : 0;
            return bits | bits << 1 | bits >> 1;
        };
        put(2 * i, shape.rows[i]);
        put(32 + 2 * i, around(i - 1) | around(i) | around(i + 1));  // a white rim, visible on black
    }
    put(64, shape.hotV);
    put(66, shape.hotH);
    return ICreateCursor(data, sizeof data, image);
}

int32_t NativeCursor(int32_t cursor, WindHandle window) {  // for ISetCursor; 0: no change
    if (!window || !WIsWindow(window) || (*window)->flags & kProgramCursor) return 0;
    return cursor >= 0 && cursor < kMostCursors ? PanelCursorImage(cursor) : cursor;
}

}  // namespace

int32_t PanelCursorImage(int32_t cursor) {
    constexpr const char* kName = "panel cursor";
    if (cursor < 0 || cursor >= kMostCursors) return 0;
    int32_t image = 0;
    for (const FontShape& one : kFontShapes)
        if (one.cursor == cursor) return IGetFontCursor(one.shape, &image) ? 0 : image;
    for (const DrawnShape& one : kDrawnShapes) {
        if (one.cursor != cursor) continue;
        if ((image = INamedImageFind(kName, uint32_t(cursor)))) return image;
        return CreateDrawn(one, &image) || INamedImageRegister(&image, kName, false, uint32_t(cursor)) ? 0 : image;
    }
    return 0;
}

bool SetObjCursor(int32_t cursor, WindHandle window) {
    constexpr int32_t kAlsoArrow = -3;
    if (cursor == kAlsoArrow) cursor = kArrow;
    const bool isOfPanels = cursor >= kArrow && cursor < kMostCursors;
    if (!isOfPanels && !IIsImageInUse(cursor)) return false;
    if (const int32_t native = NativeCursor(cursor, window)) ISetCursor(native, window);
    return true;
}
void SetCursorOfAllWindows(int32_t cursor) {
    WSetCursorAll(cursor ? PanelCursorImage(cursor) : 0);
}

bool BusyCursorStep(bool busy, int32_t* frame, bool immediately) {
    constexpr int32_t kFirstFrame = 34, kLastFrame = 41;
    constexpr uint32_t kDelayMs = 100, kFrameMs = 250;
    static enum { kIdle, kWaits, kShows } state;
    static int32_t current;
    static uint32_t dueMs;

    int32_t none;
    if (!frame) frame = &none;
    *frame = 0;
    if (!busy) {
        const bool wasShown = state == kShows;
        state = kIdle;
        return wasShown;
    }
    const uint32_t now = MilliSecs();
    if (state == kIdle) {
        state = immediately ? kShows : kWaits;
        dueMs = immediately ? now : now + kDelayMs;
        if (immediately) *frame = current = kFirstFrame;
        return false;
    }
    if (MillisecCmp(now, dueMs) <= 0) return true;
    current = state == kWaits || current == kLastFrame ? kFirstFrame : current + 1;
    state = kShows;
    dueMs = now + kFrameMs;
    *frame = current;
    return true;
}
