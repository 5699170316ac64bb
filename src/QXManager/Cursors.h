// Cursors for who has no resource with one, besides those that ICreateSystemCursor makes. For the UI thread.
#pragma once
#include "QXManager/Images.h"

MgErr IGetFontCursor(uint32_t shape, int32_t* image);  // of X's cursor font; shared: nobody releases it
MgErr ICreateCursor(const uint8_t* data, size_t size, int32_t* image);  // of a resource's bytes
// Black where the image is dark, white elsewhere; nothing where it is transparent. The hot spot is moved into it.
MgErr ICreateImageCursor(int32_t image, Point hotSpot, int32_t* cursor);
int32_t INamedImageFind(const char* name, uint32_t key);  // 0: nobody has registered it
