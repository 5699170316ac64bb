// The current port: the image that is drawn on, and what the drawing manager keeps for it. Whoever switches ports fills
// it in.
#pragma once
#include "QXManager/Rectangles.h"
#include "qxrt/Drawing.h"
#include "qxrt/Windows.h"

enum ImageKind : int32_t {
    kNoImage = 0,
    kIcon1 = 1,  // of as many bits; 32 by 32 pixels, as the next
    kIcon4 = 2,
    kIcon8 = 3,
    kIconMask = 4,
    kIconFamily = 5,  // up to three icons and their mask
    kPixmapImage = 6,
    kSubImage = 7,
    kOldPicture = 8,    // nothing makes these
    kPictureImage = 9,  // recorded drawing
    kProcImage = 10,    // a procedure draws it
    kCursorImage = 11,
    kWindowImage = 13,
    kPrintPageImage = 14,
    kMetafile = 16,  // nothing makes these either
    kPNGImage = 17,  // in files only
    kAnimatedImage = 18,
};

struct DrawPort {
    int32_t image;             // its number; 0: there is no port
    int32_t kind;              // of the image
    int32_t originH, originV;  // port coordinates of the image's first pixel
    int32_t baseOriginH, baseOriginV;
    bool recording;  // drawing goes into a picture
    bool hidden;     // a window that is not on the screen
    bool printing;   // a window of the style that is drawn on even then
    bool mono;
    bool patternsStay;  // they don't follow the origin
    int32_t depth;
    Rect bounds;             // of the image
    Rect clip;               // port coordinates, as the next
    Region clipRegion;       // null until the first clip is set
    Region windowClip;       // of a window, in X coordinates; borrowed; null: all of it
    unsigned long drawable;  // of X
};
extern DrawPort gPort;

uint64_t DMapPt32CoordsToOS(int32_t h, int32_t v);  // x in the high half; wraps
uint64_t DMapPt32ToOS(const Point32* p);

// For what is drawn or measured while no window is: a window that never shows. Null without a display.
WindHandle CurDrawWindow();
void DSetupCurWindow(WSetupSave* save);
// Around code that has a port already, or not: then setUp makes one.
void DSetupPortForWindow(WSetupSave* save, bool setUp);
void DRestorePortIfSet(const WSetupSave* save);
