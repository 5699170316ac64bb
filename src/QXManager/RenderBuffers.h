// Moves pixels that were rendered in memory to the current port, and back. The rows go from the bottom up; a pixel is
// red, green, blue and alpha.
#pragma once
#include "QXManager/Images.h"

enum RenderBufferOperation : int32_t {
    kWriteBuffer = 0,
    kReadBuffer = 1,    // the alpha in the buffer stays as it is
    kWriteMasked = 2,   // writes only pixels with any alpha
    kWriteBlended = 3,  // blends each pixel by its alpha
    kFreeKeptPixmaps = 4,
    kWriteNative = 5,  // pixels are blue, green, red and 0, as for kReadNative
    kReadNative = 6,
};
struct RenderBuffer {  // the caller's record, all zeros at first
    uint16_t frameWidth, frameHeight;
    uint32_t flags;            // 1, 2: only the frame is drawn, where it is thin enough; 2: and one colour within
                               // 4: keep no pixmap
    unsigned long keptPixmap;  // pixmap of the last write: the next one of this size draws it again, without the buffer
    unsigned long keptMask;
    int32_t keptWidth, keptHeight;
};

// Answers kErrCannotDraw for a port of one bit. The record may be null.
MgErr IMesaBuffer(const Rect* r, uint8_t* buffer, int32_t operation, int32_t rowBytes, RenderBuffer* record);
MgErr IDrawRenderBuffer(const Rect* r, uint8_t* buffer, int32_t operation, RenderBuffer* record);
