/* Images: icons, pixmaps, recorded pictures, and whatever else can be drawn or drawn on. Callers hold their numbers;
 * 0 is none. For the user-interface thread only.
 *
 *     int32_t image;
 *     Rect r;
 *     const ColorPair colors = 0xFFFFFF00000000; // black on white
 *     if (!IGetFile(path, &image, 0)) {
 *         IGetRect(image, &r);
 *         IDraw(image, NULL, &r, colors, colors);
 *         IRelease(image);
 *     }
 *
 * A pair of colours has the foreground in its low half and the background in the high one. Where there are two pairs,
 * the second is for black-and-white displays. */
#ifndef QXRT_IMAGES_H
#define QXRT_IMAGES_H

#include "qxrt/Drawing.h"
#include "qxrt/Files.h"
#include "qxrt/Windows.h"

typedef uint64_t ColorPair;

QX_EXPORT MgErr IRelease(int32_t image); /* 1 while a picture uses the image */
QX_EXPORT uint32_t IGetImageType(int32_t image);
QX_EXPORT int32_t IIsImageInUse(int32_t image); /* whether an image has this number */
QX_EXPORT uint32_t IGetImageDepth(int32_t image);
QX_EXPORT int32_t IGetRect(int32_t image, Rect* out); /* 0 when the image has no bounds of its own */

/* Whether the point is on the image when that is drawn in the rectangle; null: at the image's bounds. */
QX_EXPORT int32_t IPtInImage(PackedPoint p, int32_t image, const Rect* r);

/* Animations: images that show one frame after another. Times are ticks of MilliSecs; a delay of 0x7FFFFFFF means
 * that the frame stays. */
QX_EXPORT int32_t IMNGHasAlpha(int32_t image);
QX_EXPORT int32_t ITimeToUpdateAnimation(int32_t image, uint32_t now);
QX_EXPORT int32_t IGetCurFrameDelay(int32_t image, uint32_t now); /* time until the next frame */
QX_EXPORT int32_t IGetFrameDelay(int32_t image);

/* Between the two calls drawing goes to the image. */
typedef struct {
    int32_t image;
    int32_t originH, originV;
    Point windowOrigin;
    int16_t mono;
    WClipSave clip;
} IPortSave;
QX_EXPORT void IOpen(int32_t image, IPortSave* save);
QX_EXPORT void IClose(int32_t image, const IPortSave* save);
QX_EXPORT int32_t IIsRecording(void);

/* Draws the source part of the image, or all of it for null, scaled to the destination. Images with one bit for each
 * pixel are drawn with the foreground for set bits and the background for others, which may be no colour. */
QX_EXPORT void IDraw(int32_t image, const Rect* source, const Rect* destination, ColorPair colors, ColorPair bwColors);
/* mask: the image is drawn only where this has pixels set; 0: everywhere. */
QX_EXPORT void IDrawMasked(int32_t image, const Rect* source, const Rect* destination, ColorPair colors,
                           ColorPair bwColors, int32_t mask);
QX_EXPORT int32_t IIsMaskImage(int32_t image); /* whether the image can be a mask */
/* Copies an image, except cursors, windows and printed pages. The copy of a part of an image shows the same image. */
QX_EXPORT MgErr IDuplicate(int32_t image, int32_t* copy);
QX_EXPORT MgErr ICompare(int32_t a, int32_t b, int32_t* equal); /* whether both look the same */
/* Whether the image covers the whole rectangle. If not, *mask gets a new handle with the covered pixels: one bit
 * each, in rows of a multiple of 2 bytes. mask may be null. */
QX_EXPORT MgErr IIsSolid(int32_t image, const Rect* r, ColorPair colors, ColorPair bwColors, UHandle* mask,
                         int32_t* solid);
QX_EXPORT MgErr IImageToIcon(int32_t image, ColorPair colors, ColorPair bwColors, int32_t* icon, int32_t kind,
                             const Rect* destination); /* kinds 1 to 3: with 1, 4 and 8 bits */
QX_EXPORT MgErr IImageToIconFamily(int32_t image, ColorPair colors, ColorPair bwColors, int32_t* family,
                                   const Rect* destination);
QX_EXPORT void ITileImage(int32_t image, const Rect* r); /* the first tile is at 0, 0 */

/* What is drawn between the two calls appears at the end, all at once, if copy isn't 0. The calls may be nested. */
QX_EXPORT MgErr IDrawOffscreen(const Rect* r, WClipSave* clip);
QX_EXPORT void ICopyOffscreen(const WClipSave* clip, int32_t copy);

/* Make images to draw on. Depth 0, and a depth that the display doesn't have, become that of the window. 17 when
 * none can be made. */
QX_EXPORT MgErr ICreatePixmap(WindHandle window, const Rect* bounds, int32_t depth, int32_t* image, int32_t flags);
/* Moves the bounds to 0, 0. */
QX_EXPORT MgErr ICreatePixmapAtOrigin(WindHandle window, int32_t depth, Rect* bounds, int32_t* image);
/* depth: 0 is that of the current port, -1 that of the pixmap. keep: keeps the part that is in the old and the new
 * bounds. */
QX_EXPORT MgErr IResizePixmap(int32_t image, WindHandle window, const Rect* bounds, int32_t depth, int32_t keep);
QX_EXPORT MgErr IFlipImageVertically(int32_t image, int32_t* flipped); /* makes a new image */

/* Reads the pixels in a part of a pixmap. Call it without bits first: depth, rowBytes and size get their values if
 * they are 0, and an empty rectangle becomes the pixmap's bounds. colors may be null. */
QX_EXPORT MgErr IGetHostBits(int32_t image, int32_t reserved, int32_t* depth, Rect* r, uint32_t* rowBytes,
                             uint32_t* size, uint8_t* bits, uint32_t* colors);
/* Replaces all pixels. depth must be that of the pixmap. */
QX_EXPORT MgErr IPutHostBits(int32_t image, int32_t reserved, int32_t depth, const Rect* r, uint32_t rowBytes,
                             const uint8_t* bits);
QX_EXPORT int32_t IRowBytesForDepth(int32_t depth, int32_t width, uint32_t* rowBytes, uint32_t* leastBytes);
QX_EXPORT int32_t IColorCountForDepth(int32_t* depth); /* a depth without a colour table becomes 8 */
/* Stores as many colours as IColorCountForDepth says. */
QX_EXPORT void IDefaultColorTable(int32_t depth, uint32_t* colors);

/* Loads the picture in an image file. alert: tells the user when there is none. */
QX_EXPORT MgErr IGetFile(Path path, int32_t* image, int32_t alert);
QX_EXPORT MgErr IDumpImage(int32_t image, File file); /* writes a pixmap to a file that IGetFile can read */
QX_EXPORT int32_t IIsAnimatedImageFile(Path path);
/* Gives the pixels of a picture's first bitmap, after the number of rows and the number of pixels in a row. */
QX_EXPORT void IGetQXPictBits(int32_t picture, UHandle bits);

/* Load an image from a resource file, by its id or name. kind: as from IGetImageType. */
QX_EXPORT MgErr IGet(uint32_t file, int32_t kind, int32_t id, int32_t* image);
QX_EXPORT MgErr IGetNamed(uint32_t file, int32_t kind, ConstPStr name, int32_t* image);

QX_EXPORT int32_t ISetCursor(int32_t cursor, WindHandle window); /* an image, or -1 for the arrow; 1 when it changed */
QX_EXPORT MgErr IGetClipboard(int32_t* image);                   /* 7: images can't be read from the clipboard */

/* A number for the caller's use, which can be set once. */
QX_EXPORT MgErr ISetImageTag(int32_t image, int32_t tag);
QX_EXPORT int32_t IGetImageTag(int32_t image);

#endif
