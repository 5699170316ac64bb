/* Images as plain data: what the environment's image data cluster holds. For the user-interface thread only.
 *
 *     int32_t image;
 *     ImageData data = {0};
 *     if (!IGetFile(path, &image, 0)) {
 *         if (!IImageToImageData(image, 24, &data)) printf("%d pixels wide\n", data.right - data.left);
 *         IDisposeImageData(&data);
 *         IRelease(image);
 *     }
 */
#ifndef QXRT_IMAGEDATA_H
#define QXRT_IMAGEDATA_H

#include "qxrt/Images.h"

/* The handles hold a 32-bit count and then as many bytes, or colours; null ones and counts of 0 are the same. Rows of
 * less than 24 bits end at a multiple of 2 bytes. */
typedef struct ImageData {
    int32_t imageType; /* 0 */
    int32_t depth;     /* 1, 4, 8, 24 (red, green, blue) or 32 (blue, green, red, 0) */
    UHandle image;
    UHandle mask;   /* a bit for each pixel, set where it shows */
    UHandle colors; /* 0x00RRGGBB, of the smaller depths */
    int16_t left, top, right, bottom;
} ImageData;

/* The record must be valid or all zeros: what it has is replaced. Depth 16 becomes 24. */
QX_EXPORT MgErr IImageToImageData(int32_t image, int32_t depth, ImageData* data);
QX_EXPORT MgErr IImageAndMaskToImageData(int32_t image, int32_t mask, ImageData* data);
QX_EXPORT MgErr IPictToImageData(int32_t picture,
                                 ImageData* data); /* of one that is nothing but a bitmap or an image */
/* What it looks like on a ground of that colour; the mask tells where the ground doesn't show. */
QX_EXPORT MgErr IImageToImageDataWithMask(int32_t image, ImageData* data, uint32_t ground);
/* The same of the stream of a recorded picture. Bounds are left, top, right and bottom; empty ones become the
 * picture's. The handles, which it makes, hold a count and then the pixels and colours as above. */
QX_EXPORT MgErr PictToPix(UHandle stream, int32_t depth, int16_t* bounds, UHandle* pixels, UHandle* colors,
                          uint32_t ground);
QX_EXPORT void IDisposeImageData(ImageData* data); /* its handles */

QX_EXPORT MgErr IImageDataToPict(const ImageData* data, int32_t* image);
QX_EXPORT MgErr IImageDataToIcon(const ImageData* data, int32_t kind, int32_t* image); /* 1 to 3, for 1, 4 and 8 bits */

QX_EXPORT MgErr IImageToJPEGFile(Path path, int32_t image, int32_t depth, int32_t quality);
QX_EXPORT MgErr IImageToPNGHandle(int32_t image, UHandle* png, int32_t depth, int32_t compression, uint32_t* size);
/* A PNG file as a string, which it makes or replaces; null when it fails. Pixels as in ImageFiles.h. From any thread.
 */
QX_EXPORT MgErr QXImageDataToPNGByteArray(LStrHandle* png, int32_t compression, uint32_t width, uint32_t height,
                                          int16_t depth, const uint8_t* pixels, const uint32_t* colors,
                                          uint32_t colorCount);

#endif
