// Pixels that were rendered in memory, to and from the current port. The rows go from the bottom up; a pixel is red,
// green, blue and alpha.
#pragma once
#include "QXManager/Images.h"

enum RenderBufferOperation : int32_t {
    kWriteBuffer = 0,
    kReadBuffer = 1,    // alpha stays as it is
    kWriteMasked = 2,   // only what has any alpha
    kWriteBlended = 3,  // covers as much as alpha says
    kFreeKeptPixmaps = 4,
    kWriteNative = 5,  // these two have blue, green, red and 0
    kReadNative = 6,
};
struct RenderBuffer {  // the caller's, all zeros at first
    uint16_t frameWidth, frameHeight;
    uint32_t flags;            // 1, 2: only the frame is drawn, where it is thin enough; 2: and one colour within
                               // 4: keep nothing
    unsigned long keptPixmap;  // of the last write: the next one of this size draws it again, without the buffer
    unsigned long keptMask;
};

// 17 for a port of one bit; the record may be null.
MgErr IMesaBuffer(const Rect* r, uint8_t* buffer, int32_t operation, int32_t rowBytes, RenderBuffer* record);
MgErr IDrawRenderBuffer(const Rect* r, uint8_t* buffer, int32_t operation, RenderBuffer* record);
