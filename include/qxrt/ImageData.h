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

/* Handles contain a 32-bit count and as many bytes or colours; null is the same as a count of 0. Rows of pixels with
 * less than 24 bits are padded to a multiple of 2 bytes. */
typedef struct ImageData {
    int32_t imageType; /* 0 */
    int32_t depth;     /* 1, 4, 8, 24 (red, green, blue) or 32 (blue, green, red, 0) */
    UHandle image;
    UHandle mask;   /* one bit for each pixel, set where the image is visible */
    UHandle colors; /* 0x00RRGGBB; for depths below 24 */
    int16_t left, top, right, bottom;
} ImageData;

/* *data must be valid or filled with zeros: its old contents are replaced. Depth 16 becomes 24, and 0 one that
 * keeps all colours. */
QX_EXPORT MgErr IImageToImageData(int32_t image, int32_t depth, ImageData* data);
QX_EXPORT MgErr IImageAndMaskToImageData(int32_t image, int32_t mask, ImageData* data);
QX_EXPORT MgErr IPictToImageData(int32_t picture,
                                 ImageData* data); /* for images that consist of a single bitmap or image */
/* Gives the image as it looks on a background of this colour; the mask tells where it covers the background. */
QX_EXPORT MgErr IImageToImageDataWithMask(int32_t image, ImageData* data, uint32_t ground);
/* Does the same for the stream of a recorded picture. bounds: left, top, right and bottom; empty ones become those
 * of the picture. The new handles contain a count and then the pixels or colours as above. */
QX_EXPORT MgErr PictToPix(UHandle stream, int32_t depth, int16_t* bounds, UHandle* pixels, UHandle* colors,
                          uint32_t ground);
QX_EXPORT void IDisposeImageData(ImageData* data); /* releases its handles */

QX_EXPORT MgErr IImageDataToPict(const ImageData* data, int32_t* image);
/* Kind: 1 to 3, for 1, 4 and 8 bits. */
QX_EXPORT MgErr IImageDataToIcon(const ImageData* data, int32_t kind, int32_t* image);

QX_EXPORT MgErr IImageToJPEGFile(Path path, int32_t image, int32_t depth, int32_t quality);
QX_EXPORT MgErr IImageToPNGHandle(int32_t image, UHandle* png, int32_t depth, int32_t compression, uint32_t* size);
/* Makes a PNG file in a string, and replaces *png; null after an error. pixels: see qxrt/ImageFiles.h. For any
 * thread. */
QX_EXPORT MgErr QXImageDataToPNGByteArray(LStrHandle* png, int32_t compression, uint32_t width, uint32_t height,
                                          int16_t depth, const uint8_t* pixels, const uint32_t* colors,
                                          uint32_t colorCount);

#endif
