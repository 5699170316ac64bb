// Pixels: the layouts in which the engine keeps them, and the way to X and back.
//
//   depth    a pixel                                                       a row ends at a multiple of
//   1        a bit, the first one highest; set: dark                       2 bytes, as the next two
//   4, 8     an index of the colour menu, or of the image's own colours
//   15, 16   as on displays of that depth, the high byte first             a pixel, as the next two
//   24       red, green, blue
//   32       blue, green, red, 0
//
// Colours are 0x00RRGGBB. A host pixmap is one of X. Those of one bit hold what the engine does: a set bit is dark.
#pragma once
#include <memory>

#include "QXManager/Images.h"

bool IsPixelDepth(int32_t depth);
size_t RowBytes(int32_t width, int32_t depth);

struct PixelBlock {  // borrows the pixels and colours
    const uint8_t* pixels = nullptr;
    int32_t width = 0, height = 0;
    int32_t depth = 0;
    const uint32_t* colors = nullptr;  // the image's own colours; null: those of the menu
    int32_t colorCount = 0;
};
PixelBlock IconPixels(UHandle data, int32_t depth);

// Reads `count` pixels of a row from `left` on, as colours.
void ReadPixels(const PixelBlock& block, int32_t row, int32_t left, int32_t count, uint32_t* colors);
// Writes colours into a row of that depth.
void WritePixels(const uint32_t* colors, int32_t count, int32_t depth, uint8_t* row);

// MakeHostPixmap makes a pixmap from a part of a block, which must lie within it, scaled to this size. It has one bit
// for each pixel or the depth of the display. 0: it can't be made. seen: the part of the result to make; null: all of
// it.
struct PixelArea {
    int32_t left, top, width, height;
};
unsigned long MakeHostPixmap(const PixelBlock& block, const Rect& part, int32_t width, int32_t height, int32_t depth,
                             const PixelArea* seen = nullptr);
// The host pixmap of a pixmap, which is made if necessary. 0: it cannot be made.
unsigned long PixmapHostPixmap(int32_t image, int32_t* depth);
int32_t HostDepth(int32_t depth);  // depth of the host pixmap for an image of this depth
bool GetHostPixmapSize(unsigned long pixmap, int32_t* width, int32_t* height);
unsigned long NewHostPixmap(int32_t width, int32_t height, int32_t depth);  // its contents are undefined

// Reads the colours of a pixmap, or of a part that lies within it. False when X gives nothing.
bool ReadHostPixels(unsigned long pixmap, int32_t depth, const Rect& part, uint32_t* colors);
// Reads them row by row.
class HostRows {
public:
    HostRows(unsigned long pixmap, int32_t depth, const Rect& part);
    ~HostRows();
    HostRows(const HostRows&) = delete;
    HostRows& operator=(const HostRows&) = delete;
    explicit operator bool() const { return m_image; }  // false when X gives nothing
    void Read(int32_t row, uint32_t* colors) const;     // row: from the top of the part

private:
    struct _XImage* m_image = nullptr;
    const int32_t m_depth;
};

// The pixmap that was last made for a block, to draw the same block again. Its owner frees the pixmap.
struct KeptPixmap {
    unsigned long pixmap = 0;  // 0: nothing is kept
    int32_t fullWidth = 0, fullHeight = 0, depth = 0;
    PixelArea area = {};
};

// Draws the block into the destination, as IDraw does images. mask: one bit for each pixel, as in a block of depth 1,
// or null. alpha: the fourth byte of a 32-bit pixel says how much it covers. kept: two records, for the block and its
// mask; null: keep nothing.
void IDrawPixels(const PixelBlock& block, const uint8_t* mask, bool alpha, const Rect* destination, uint32_t fore,
                 uint32_t back, KeptPixmap* kept = nullptr);
void IScreenDrawPixels(const PixelBlock& block, const uint8_t* mask, bool alpha, const Rect* destination, uint32_t fore,
                       uint32_t back, KeptPixmap* kept);  // does the work of IDrawPixels on the screen

// Makes a picture that has only these pixels, which are copied.
struct PictureBitmap {
    PixelBlock block;
    const uint8_t* mask = nullptr;  // the same as for IDrawPixels
    bool alpha = false;
    uint32_t fore = 0, back = 0xFFFFFF;  // the colours of a block with one bit for each pixel
};
MgErr ICreateBitmapPict(const PictureBitmap& bitmap, int32_t* image);

// Reads a rectangle of the current port, in X coordinates; outside of the drawable it is white. Null: no memory.
std::unique_ptr<uint32_t[]> ReadPortPixels(const Rect& r);
void DrawHostPixmap(unsigned long pixmap, unsigned long mask, const Rect& to);  // to: in X coordinates; mask may be 0
uint32_t BlendedColor(uint32_t below, uint32_t color, uint32_t alpha);          // alpha: up to 255

uint32_t IColorForDisplay(uint32_t color, uint32_t substitute, bool replaceTransparent);
