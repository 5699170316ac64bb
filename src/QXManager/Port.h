// The current port: the image on which everything is drawn, with what the drawing manager keeps for it. Whoever
// switches ports fills it in.
#pragma once
#include "QXManager/Rectangles.h"
#include "qxrt/Drawing.h"
#include "qxrt/Windows.h"

enum ImageKind : int32_t {
    kNoImage = 0,
    kIcon1 = 1,  // one bit for each pixel; icons have 32 by 32 pixels
    kIcon4 = 2,
    kIcon8 = 3,
    kIconMask = 4,
    kIconFamily = 5,  // up to three icons and their mask
    kPixmapImage = 6,
    kSubImage = 7,
    kOldPicture = 8,    // no longer made
    kPictureImage = 9,  // recorded drawing
    kProcImage = 10,    // drawn by a procedure
    kCursorImage = 11,
    kWindowImage = 13,
    kPrintPageImage = 14,
    kMetafile = 16,  // no longer made
    kPNGImage = 17,  // in files only
    kAnimatedImage = 18,
};

struct DrawPort {
    int32_t image;             // number of the image; 0: there is no port
    int32_t kind;              // ImageKind of the image
    int32_t originH, originV;  // port coordinates of the image's first pixel
    int32_t baseOriginH, baseOriginV;
    bool recording;  // drawing is recorded into a picture
    bool hidden;     // the port is a window that is not on the screen
    bool printing;   // the port is a window of the style that is drawn on even when hidden
    bool mono;
    bool patternsStay;  // patterns don't follow the origin
    int32_t depth;
    Rect bounds;             // bounds of the image
    Rect clip;               // in port coordinates, like clipRegion
    Region clipRegion;       // null until the first clip is set
    Region windowClip;       // visible part of a window, in X coordinates; borrowed; null: all of it
    unsigned long drawable;  // window or pixmap of X
};
extern DrawPort gPort;

uint64_t DMapPt32CoordsToOS(int32_t h, int32_t v);  // x is in the high half; the numbers wrap around
uint64_t DMapPt32ToOS(const Point32* p);

// A window that never shows, for drawing and measuring while there is no current one. Null without a display.
WindHandle CurDrawWindow();
void DSetupCurWindow(WSetupSave* save);
// Call it around code that may lack a port; setUp: whether to make one.
void DSetupPortForWindow(WSetupSave* save, bool setUp);
void DRestorePortIfSet(const WSetupSave* save);
