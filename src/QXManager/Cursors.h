// Cursors besides those that ICreateSystemCursor makes. For the UI thread.
#pragma once
#include "QXManager/Images.h"

MgErr IGetFontCursor(uint32_t shape, int32_t* image);  // a shared cursor of X's cursor font: nobody releases it
MgErr ICreateCursor(const uint8_t* data, size_t size, int32_t* image);  // makes a cursor from the bytes of a resource
// Makes a cursor from an image: black where the image is dark, white elsewhere, and nothing where it is transparent.
// The hot spot is moved into the image.
MgErr ICreateImageCursor(int32_t image, Point hotSpot, int32_t* cursor);
int32_t INamedImageFind(const char* name, uint32_t key);  // 0: no image is registered by this name
