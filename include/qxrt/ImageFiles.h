/* PNG and JPEG files of plain image data, from any thread. Pixels by depth:
 *
 *     static const uint8_t pixels[] = {255, 0, 0, 0, 255, 0}; // a red one and a green one
 *     QXImageToPNG("/tmp/lamps.png", -1, 2, 1, 24, pixels, NULL, 0);
 *
 *   1, 2, 4, 8   an index of the colours, the first pixel highest; rows end at a multiple of 2 bytes
 *   24           red, green, blue
 *   32           alpha, red, green, blue
 *   48, 64       as the last two with 16 bits each, the high byte first; PNG files are written of them, never read
 *
 * Colours are 0x00RRGGBB. What is read goes into memory of the caller's: rowBytes * height bytes, and 256 colours. The
 * PNG functions return an MgErr, the JPEG functions 1 when they have done it and else 0. */
#ifndef QXRT_IMAGEFILES_H
#define QXRT_IMAGEFILES_H

#include "qxrt/Paths.h"

/* compression: 0 to 9, or -1 for the default. */
QX_EXPORT MgErr QXImageDataToPNG(Path path, int32_t compression, uint32_t width, uint32_t height, int16_t depth,
                                 const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount);
QX_EXPORT MgErr QXImageToPNG(const char* path, int32_t compression, uint32_t width, uint32_t height, int16_t depth,
                             const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount);
/* 16 when the file isn't PNG, 6 when it can't be read. A damaged image is an error, but what could be read is there.
 * Rows always have an even number of bytes. */
QX_EXPORT MgErr PNGToQXImageData(Path path, uint32_t* width, uint32_t* height, uint16_t* depth, uint32_t* rowBytes,
                                 uint8_t* pixels, uint32_t* colors, uint32_t evenRows);
QX_EXPORT MgErr PNGToQXImageDataPreflight(Path path, uint32_t* width, uint32_t* height, uint16_t* depth,
                                          uint32_t* rowBytes, uint32_t evenRows);
QX_EXPORT MgErr PNGToQXImage(const char* path, uint32_t* width, uint32_t* height, uint16_t* depth, uint32_t* rowBytes,
                             uint8_t* pixels, uint32_t* colors, uint32_t evenRows);
QX_EXPORT MgErr PNGToQXImagePreflight(const char* path, uint32_t* width, uint32_t* height, uint16_t* depth,
                                      uint32_t* rowBytes, uint32_t evenRows);
/* Reads a PNG file in memory. Such a file itself tells where it ends. */
QX_EXPORT MgErr PNGToQXImageDataFromMem(const uint8_t* png, uint32_t* width, uint32_t* height, uint16_t* depth,
                                        uint32_t* rowBytes, uint8_t* pixels, uint32_t* colors, uint32_t* colorCount,
                                        uint32_t evenRows);
QX_EXPORT MgErr PNGGetImageInfoFromMem(const uint8_t* png, uint32_t* width, uint32_t* height, uint16_t* depth,
                                       uint32_t* rowBytes, uint32_t* colorCount, uint32_t evenRows);

/* Depths 1, 4, 8 and 24. With depth 1 a set bit is black, whatever the colours. quality: 0 to 100. */
QX_EXPORT int32_t QXImageDataToJPEG(Path path, uint32_t quality, uint32_t width, uint32_t height, int16_t depth,
                                    const uint8_t* pixels, const uint32_t* colors);
QX_EXPORT int32_t QXImageToJPEG(const char* path, uint32_t quality, uint32_t width, uint32_t height, int16_t depth,
                                const uint8_t* pixels, const uint32_t* colors);
/* Reads an image in depth 24, or with quantise in depth 8. */
QX_EXPORT int32_t JPEGToQXImageData(Path path, uint32_t* width, int32_t* height, uint8_t* pixels, uint32_t* colors,
                                    uint32_t evenRows, uint32_t quantise);
QX_EXPORT int32_t JPEGToQXImageDataPreflight(Path path, uint32_t* width, int32_t* height);
QX_EXPORT int32_t JPEGToQXImage(const char* path, uint32_t* width, int32_t* height, uint8_t* pixels, uint32_t* colors,
                                uint32_t evenRows, uint32_t quantise);
QX_EXPORT int32_t JPEGToQXImagePreflight(const char* path, uint32_t* width, int32_t* height);

#endif
