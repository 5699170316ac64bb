// Displays of 15 bits and more have a pixel for every colour, or nearly so. On others a colour becomes the nearest one
// of the palette, whose pixels are allocated when the display is opened.
#include "QXManager/ColorPixels.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "QXManager/Port.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFF, kBadColor = 0x0EF4BF;
constexpr unsigned long kNoPixel = ~0ul;

unsigned long gPixelTable[256];  // the pixel of each colour in the palette
int32_t gPaletteSize;
Colormap gOwnColors;  // our windows' own colour map; 0: they use the one that all programs share

unsigned long InChannels(uint32_t color) {  // the pixel of a colour on displays of 15 and 16 bits
    uint32_t pixel = 0;
    for (int i = 0; i < 3; i++) {
        const auto& channel = gVisualFormat.channels[i];
        // With 5, 6 and 5 bits, 0xFF8000 gives 31 << 11 | 32 << 5, which is 0xFC00. A shift of 32
        // or more would be undefined, so such a channel is left out.
        if (channel.shift < 32) pixel |= (color >> (16 - 8 * i) & 0xFF) >> channel.lost << channel.shift;
    }
    return pixel;
}

void SetColor(uint32_t color, XColor* cell) {
    // X has 16 bits for each channel. Multiplying by 0x101 repeats the byte, so 0xFF becomes
    // 0xFFFF and 0x80 becomes 0x8080.
    cell->red = static_cast<unsigned short>((color >> 16 & 0xFF) * 0x101);
    cell->green = static_cast<unsigned short>((color >> 8 & 0xFF) * 0x101);
    cell->blue = static_cast<unsigned short>((color & 0xFF) * 0x101);
    cell->flags = DoRed | DoGreen | DoBlue;
}
// Fails when the shared colour map has no cell to give; pixel then keeps its value.
bool Allocate(uint32_t color, unsigned long* pixel) {
    XColor cell = {};
    SetColor(color, &cell);
    if (!XAllocColor(gDisplay, DefaultColormap(gDisplay, DefaultScreen(gDisplay)), &cell)) return false;
    *pixel = cell.pixel;
    return true;
}

// Has to come before other allocations, as it forgets all pixels. The screen itself supplies black
// and white, so nothing can fail here. In the large palette they have the indexes 0 and 215.
void DAllocBlackAndWhite() {
    std::fill(std::begin(gPixelTable), std::end(gPixelTable), kNoPixel);
    const int screen = DefaultScreen(gDisplay);
    const int32_t depth = gDisplayColors.depth;
    gPixelTable[DColorToIndex(0, depth, nullptr)] = BlackPixel(gDisplay, screen);
    gPixelTable[DColorToIndex(kWhite, depth, nullptr)] = WhitePixel(gDisplay, screen);
}

// Gives our windows a colour map of their own, since other programs have taken too many of the 256 colours. Its first
// cells stay as they are everywhere, so that the screen changes little when the focus comes and goes.
void TakeOwnColors() {
    const int screen = DefaultScreen(gDisplay);
    const unsigned long black = BlackPixel(gDisplay, screen), white = WhitePixel(gDisplay, screen);
    const Colormap shared = DefaultColormap(gDisplay, screen);
    // AllocAll makes all cells ours to write, as XStoreColors needs. The map is made once and
    // later only filled anew.
    if (!gOwnColors)
        gOwnColors = XCreateColormap(gDisplay, RootWindow(gDisplay, screen), DefaultVisual(gDisplay, screen), AllocAll);
    constexpr int kCells = 256;
    XColor cells[kCells] = {};
    for (int i = 0; i < kCells; i++) cells[i].pixel = static_cast<unsigned long>(i);
    XQueryColors(gDisplay, shared, cells, kCells);
    // Cells are taken from the end down. The palette has at most 221 colours, two of which are
    // black and white and take no new cell. Even with the cells of these two skipped, no more than
    // 221 are passed, so cell stays within the array and at least the first 35 keep their colours.
    XColor* cell = cells + kCells;
    for (int32_t index = 0; index < gPaletteSize; index++) {
        unsigned long& pixel = gPixelTable[index];
        if (pixel == black || pixel == white) continue;
        // The shared cell goes back to the other programs, since our own map now holds this
        // colour.
        if (pixel != kNoPixel) XFreeColors(gDisplay, shared, &pixel, 1, 0);
        do cell--;
        while (cell->pixel == black || cell->pixel == white);
        pixel = cell->pixel;
        SetColor(DIndexToColor(index, gDisplayColors.depth), cell);
    }
    XStoreColors(gDisplay, gOwnColors, cells, kCells);
}

// Answers false only when an allocation fails; an index outside the palette, or one that has its
// pixel already, counts as done.
bool AllocateIndex(int32_t index) {
    if (index < 0 || index >= gPaletteSize || gPixelTable[index] != kNoPixel) return true;
    return Allocate(DIndexToColor(index, gDisplayColors.depth), &gPixelTable[index]);
}

void DAllocPalette(UHandle priorityColors) {
    DAllocBlackAndWhite();
    if (gDisplayColors.mono) {
        DbgMsg(kDPrintf) << "Depth < 8, using B&W (?)";
        return;
    }
    if (gOwnColors) return TakeOwnColors();
    const size_t words = priorityColors ? DSGetHandleSize(priorityColors) / 4 : 0;
    // The colours are read from words 2, 4, 6 and so on, so a handle of 20 bytes gives two of
    // them.
    for (size_t word = 2; word < words; word += 2) {
        uint32_t color;
        memcpy(&color, *priorityColors + word * 4, sizeof color);
        if (!color) break;
        if (!AllocateIndex(static_cast<int32_t>(DColorToIndex(color, gDisplayColors.depth, nullptr))))
            return TakeOwnColors();
    }
    for (int32_t index = gPaletteSize - 1; index >= 0; index--)
        if (!AllocateIndex(index)) return TakeOwnColors();
}

}  // namespace

unsigned long DGetColormap() {
    return gOwnColors ? gOwnColors : DefaultColormap(gDisplay, DefaultScreen(gDisplay));
}

static Visual* gVisual;
void* DGetVisual() {
    return gVisual;
}

void DInitColormap() {
    XVisualInfo wanted = {};
    wanted.visualid = gVisualFormat.id;
    int count = 0;
    XVisualInfo* const found = XGetVisualInfo(gDisplay, VisualIDMask, &wanted, &count);
    gVisual = found ? found->visual : DefaultVisual(gDisplay, DefaultScreen(gDisplay));
    // Only the list is freed; the Visual belongs to the display and stays valid.
    if (found) XFree(found);
    gOwnColors = 0;
    // GetPaletteSize reads mono and largePalette, and the allocation at the end also needs the
    // depth and the palette size, so it must come last.
    gDisplayColors.depth = gVisualFormat.depth;
    gDisplayColors.mono = gVisualFormat.depth < 8;
    int32_t isLarge = 1;
    CfgGetDefault(FourCC("Bool"), "largePalette", &isLarge);
    gDisplayColors.largePalette = isLarge;
    gPaletteSize = GetPaletteSize(gVisualFormat.depth);
    // Deeper displays compute a pixel from the colour itself and need no cells for the palette.
    gVisualFormat.depth <= 8 ? DAllocPalette(nullptr) : DAllocBlackAndWhite();
}

MgErr DSetAppColors(UHandle systemColors, UHandle palette, UHandle priorityColors) {
    if (!systemColors || !palette) return kErrBadArg;
    gAppPalette = palette;
    // Before the display is open the palette is only kept; DInitColormap allocates its pixels
    // later.
    if (gDisplay) DAllocPalette(priorityColors);
    return kErrNone;
}

unsigned long DColorToXColor(uint32_t color) {
    // In a bitmap the pixel is 1 for dark and 0 for light, whatever pixels the display has for
    // black and white.
    if (gPort.image && gPort.kind == kPixmapImage && gPort.depth == 1) return DColorToMIndex(color, 1);
    return DColorToPixel(color, gPort.image ? gPort.depth : gDisplayColors.depth);
}
unsigned long DColorToPixel(uint32_t color, int32_t depth) {
    DResolveColor(&color);
    if (color >> 24) {
        DbgMsg(kDWarn) << "symbolic  field set in resolved DColor " << DbgFmtNum("0x%08x", color);
        color = kBadColor;
    }
    const uint32_t red = color >> 16, green = color >> 8 & 0xFF, blue = color & 0xFF;
    if ((depth == 15 || depth == 16) && gVisualFormat.depth <= 16) return InChannels(color);
    // redLow swaps red and blue: 0x112233 becomes 0x332211.
    if (depth > 8) return gVisualFormat.redLow ? blue << 16 | green << 8 | red : color;
    const uint32_t index = DColorToIndex(color, depth, nullptr);
    if (index < uint32_t(gPaletteSize)) return gPixelTable[index];
    DbgMsg(kDWarn) << "(" << index << ") **** Weird index in DColorToXColor ";
    return gPixelTable[0];
}

uint32_t DPixelToColor(unsigned long pixel, int32_t depth) {
    const uint32_t value = static_cast<uint32_t>(pixel) & kWhite;
    if (depth > 16) return gVisualFormat.redLow ? (value & 0xFF) << 16 | (value & 0xFF00) | value >> 16 : value;
    if (depth > 8) {
        uint32_t color = 0;
        for (const auto& channel : gVisualFormat.channels) {
            const int32_t bits = 8 - channel.lost;
            const uint32_t level = value >> (channel.shift & 31) & ((1u << bits) - 1);
            const uint32_t top = level << channel.lost;
            // Level 16 of 5 bits gives 128 | 128 >> 5, which is 132; level 31 gives 248 | 7, which
            // is 255.
            color = color << 8 | top | top >> bits;  // the high bits fill the lost ones, so that white stays white
        }
        return color;
    }
    // Searches the table backwards, from pixel to index. An unknown pixel comes out as black, and
    // where several indexes share a pixel the first one wins.
    const unsigned long* found = std::find(gPixelTable, gPixelTable + gPaletteSize, pixel);
    return found == gPixelTable + gPaletteSize
               ? 0
               : DIndexToColor(static_cast<int32_t>(found - gPixelTable), gDisplayColors.depth) & kWhite;
}
