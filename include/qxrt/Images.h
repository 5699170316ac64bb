/* Images: icons, pixmaps, recorded pictures, and whatever else can be drawn or drawn on. Callers hold their numbers,
 * from 1; 0 is none. For the user-interface thread only.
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

QX_EXPORT MgErr IRelease(int32_t image); /* 1 while a picture uses it */
QX_EXPORT uint32_t IGetImageType(int32_t image);
QX_EXPORT int32_t IIsImageInUse(int32_t image); /* whether there is such an image */
QX_EXPORT uint32_t IGetImageDepth(int32_t image);
QX_EXPORT int32_t IGetRect(int32_t image, Rect* out); /* its bounds; 0 when it made them up itself */

/* Whether the point hits the image where it is drawn in the rectangle, or at its bounds for null. */
QX_EXPORT int32_t IPtInImage(PackedPoint p, int32_t image, const Rect* r);

/* Animations, which show another frame when their time has come. Times are ticks of MilliSecs; a delay of 0x7FFFFFFF
 * means that the frame stays. */
QX_EXPORT int32_t IMNGHasAlpha(int32_t image);
QX_EXPORT int32_t ITimeToUpdateAnimation(int32_t image, uint32_t now);
QX_EXPORT int32_t IGetCurFrameDelay(int32_t image, uint32_t now); /* until the next one */
QX_EXPORT int32_t IGetFrameDelay(int32_t image);

/* What is drawn between the two calls goes to the image, and then to where it went before. */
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

/* Draws it into the destination, scaled to its size; all of it when the source is null. Where it has one bit for each
 * pixel, set ones get the foreground and the others the background, which may be no colour. */
QX_EXPORT void IDraw(int32_t image, const Rect* source, const Rect* destination, ColorPair colors, ColorPair bwColors);
QX_EXPORT void IDrawMasked(int32_t image, const Rect* source, const Rect* destination, ColorPair colors,
                           ColorPair bwColors, int32_t mask); /* only where the mask has pixels set; 0: everywhere */
QX_EXPORT int32_t IIsMaskImage(int32_t image);                /* whether it can be such a mask */
/* A copy of any image but cursors, windows and printed pages. Parts of images go on showing the same one. */
QX_EXPORT MgErr IDuplicate(int32_t image, int32_t* copy);
QX_EXPORT MgErr ICompare(int32_t a, int32_t b, int32_t* equal); /* whether they look the same */
/* Whether it covers all of the rectangle. Else the mask, when it isn't null, gets a new handle with the pixels that it
 * does cover: a bit each, in rows of a multiple of 2 bytes. */
QX_EXPORT MgErr IIsSolid(int32_t image, const Rect* r, ColorPair colors, ColorPair bwColors, UHandle* mask,
                         int32_t* solid);
QX_EXPORT MgErr IImageToIcon(int32_t image, ColorPair colors, ColorPair bwColors, int32_t* icon, int32_t kind,
                             const Rect* destination); /* kinds 1 to 3: of 1, 4 and 8 bits */
QX_EXPORT MgErr IImageToIconFamily(int32_t image, ColorPair colors, ColorPair bwColors, int32_t* family,
                                   const Rect* destination);
QX_EXPORT void ITileImage(int32_t image, const Rect* r); /* the first tile lies at 0, 0 */

/* What is drawn between the two calls appears at once, when copy is not 0. They nest. */
QX_EXPORT MgErr IDrawOffscreen(const Rect* r, WClipSave* clip);
QX_EXPORT void ICopyOffscreen(const WClipSave* clip, int32_t copy);

/* Pixmaps are drawn on. A depth of 0, and one that the display does not have, is the window's. 17 when there is none to
 * be had. */
QX_EXPORT MgErr ICreatePixmap(WindHandle window, const Rect* bounds, int32_t depth, int32_t* image, int32_t flags);
QX_EXPORT MgErr ICreatePixmapAtOrigin(WindHandle window, int32_t depth, Rect* bounds, int32_t* image); /* moves them */
/* Depth 0 is that of what is drawn on now, -1 the pixmap's own. With keep, what lies in both bounds stays. */
QX_EXPORT MgErr IResizePixmap(int32_t image, WindHandle window, const Rect* bounds, int32_t depth, int32_t keep);
QX_EXPORT MgErr IFlipImageVertically(int32_t image, int32_t* flipped); /* a new one */

/* The pixels of a part of a pixmap. Call it without bits first: zeros become the pixmap's depth, the bytes of a row and
 * of all rows, and an empty rectangle its bounds. The colours may be null. */
QX_EXPORT MgErr IGetHostBits(int32_t image, int32_t reserved, int32_t* depth, Rect* r, uint32_t* rowBytes,
                             uint32_t* size, uint8_t* bits, uint32_t* colors);
/* All of its pixels, in its own depth. */
QX_EXPORT MgErr IPutHostBits(int32_t image, int32_t reserved, int32_t depth, const Rect* r, uint32_t rowBytes,
                             const uint8_t* bits);
QX_EXPORT int32_t IRowBytesForDepth(int32_t depth, int32_t width, uint32_t* rowBytes, uint32_t* leastBytes);
QX_EXPORT int32_t IColorCountForDepth(int32_t* depth);              /* what has no colours of its own becomes 8 */
QX_EXPORT void IDefaultColorTable(int32_t depth, uint32_t* colors); /* as many as the other says */

/* The picture in an image file. With alert the user is told when there is none. */
QX_EXPORT MgErr IGetFile(Path path, int32_t* image, int32_t alert);
QX_EXPORT MgErr IDumpImage(int32_t image, File file); /* a pixmap, as a file that IGetFile reads */
QX_EXPORT int32_t IIsAnimatedImageFile(Path path);
/* The pixels of a picture's first bitmap, behind the numbers of rows and of pixels in one. */
QX_EXPORT void IGetQXPictBits(int32_t picture, UHandle bits);

/* From a resource file, by id or name. The kind is one that IGetImageType answers. */
QX_EXPORT MgErr IGet(uint32_t file, int32_t kind, int32_t id, int32_t* image);
QX_EXPORT MgErr IGetNamed(uint32_t file, int32_t kind, ConstPStr name, int32_t* image);

QX_EXPORT int32_t ISetCursor(int32_t cursor, WindHandle window); /* an image, or -1 for the arrow; 1 when it changed */
QX_EXPORT MgErr IGetClipboard(int32_t* image);                   /* 7: images are not read from there */

/* A number of the caller's, which is set once. */
QX_EXPORT MgErr ISetImageTag(int32_t image, int32_t tag);
QX_EXPORT int32_t IGetImageTag(int32_t image);

#endif
