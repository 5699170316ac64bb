// The image table, and the images as ports; what external code may call stands in the public header.
#pragma once
#include "QXManager/Port.h"
#include "qxrt/Images.h"

class RFReader;
class RFReadWrite;

MgErr InitImageTable(int32_t count);  // when the display is open and the drawing manager has started
void UninitImageMgr();

// For images that are drawn once and shown again and again: 0 when the display had no memory for it, which it tells
// late. All windows are drawn anew then.
void IReleaseLost(int32_t* image);
// What was made to be drawn once. Pictures that have recorded it, as those for pages, keep it as long as they live.
void IReleaseDrawn(int32_t image);

// The images that windows are drawn on through. Most windows share one, which WSetPort points at each of them in turn.
MgErr ICreateWindowImage(int32_t* image, WindHandle window);  // the window is borrowed, and may be null
void ISetImageWindow(int32_t image, WindHandle window);

struct WindowBehindImage {  // while an image is open over it; null: none is
    WindHandle window;
    Point origin;  // its own meanwhile
};
extern WindowBehindImage gWindowBehindImage;

// Makes the image the current port, in the window's context: gPort and gCurWind. 0 and null: there is none. What is
// asked of the window is read now: when it is shown, hidden or changes its clip, call it again, or what changes it.
void ISetGPort(int32_t image, WindHandle window);
void IGetGPort(int32_t* image, WindHandle* window);  // either may be null

// An image that a procedure draws and answers for. The procedure gets a request, its state, and a block of arguments
// and answers; it returns 0 when it has handled the request.
struct ProcImageState {
    uint32_t key;  // tells the images of one procedure apart
    int16_t values[4];
};
struct ProcImageParams {
    Rect* rect;
    const Rect* rect2;
    uint32_t foreColor, backColor;
    PackedPoint point;
    uint32_t result;
    uint32_t version;
    uint32_t result2;
    PackedPoint size;
    PackedPoint point1, point2;
    UHandle flatData;
    int16_t values[4];
};
using ImageProc = int32_t(uint32_t request, ProcImageState* state, ProcImageParams* params);
enum ProcImageRequest : uint32_t {
    kProcInit = 0,           // rect: a new one, of which nothing is stored
    kProcDraw = 1,           // rect, foreColor, backColor
    kProcHitPoint = 2,       // rect, point: result
    kProcHitRect = 3,        // rect, rect2: result
    kProcNaturalRect = 4,    // rect
    kProcBoundsChanged = 5,  // rect, rect2 the old ones: point1, point2
    kProcDefaultColors = 6,  // foreColor, backColor
    kProcSolidity = 7,       // foreColor, backColor: result, result2
    kProcHasState = 10,      // version, 0 the present one: result; then each user needs an image of its own
    kProcFlatten = 11,       // flatData: new
    kProcUnflatten = 12,     // flatData, version
    kProcGetEndPoints = 13,  // point1, point2
    kProcSetEndPoints = 14,  // rect, point1, point2
    kProcIsTranslucent = 15,
    kProcMinSize = 16,    // size
    kProcMonoImage = 17,  // rect, foreColor, backColor: the result is an image to draw instead, or 0
    kProcLookClass = 18,  // result: 1, 2 rendered, 3 the desktop's, 4 shaded boxes, 5 flat
    kProcQuery19 = 19,    // result: 1 or 2; nobody asks
    kProcFillColor = 20,  // foreColor, backColor: result
    kProcSetValues = 21,
    kProcDrawsWhenRecording = 22,
};
MgErr ICreateProcImage(ImageProc* procedure, uint32_t key, int32_t* image);
MgErr IProcImageRequest(int32_t image, uint32_t request, ProcImageParams* params);  // 53: it has no procedure

// Icons of 32 by 32 pixels: kIcon1 to kIconMask. The handle becomes the image's, unless this fails.
MgErr ICreateDataImage(int32_t kind, UHandle data, int32_t* image);
MgErr ICreateIconFamily(int32_t* image);
// The family takes the icons, each of which may be 0, and makes their mask. Those that it had remain the caller's.
MgErr ISetIconFamily(int32_t family, int32_t icon1, int32_t icon4, int32_t icon8);
MgErr IGetIconFamilyMembers(int32_t family, int32_t* icon1, int32_t* icon4, int32_t* icon8);
int32_t IGetImageField(int32_t family, int32_t selector);  // 1 to 3 the icon of 1, 4 or 8 bits, 4 the mask; 0: none
// A mask of all but the white that reaches the edge; 0: no memory. The other works on the icons' bytes, of which all
// but the first may be null: it clears bits of the mask.
int32_t ICreateIconMask(int32_t icon1, int32_t icon4, int32_t icon8);
void ComputeIconMask(const uint8_t* icon1, const uint8_t* icon4, const uint8_t* icon8, uint8_t* mask);
// The bytes of an icon behind their size, or behind its width and the bytes of a row. Of a family it takes the member
// that the selector names, or else that of 1 bit, and tells which.
void IGetIconData(int32_t image, int32_t* selector, UHandle data, int32_t withHeader);
void ISetIconData(int32_t image, int32_t selector, UHandle data);        // behind 8 bytes
MgErr IGetIconMaskBounds(int32_t family, const Rect* scale, Rect* out);  // 42: it is none

// The shape: 0 a rectangle, 1 an oval, 2 a line; and whether it is solid in two colours. Either pointer may be null.
uint32_t IQueryProcImagePoint(int32_t image, uint32_t* solid, const uint32_t* colors);
MgErr IProcImagePoints(int32_t image, Point* points, Rect* span);  // both ends of a line; either may be null
MgErr IProcImageSetWords(int32_t image, PackedPoint first, PackedPoint second, Rect* r);    // the ends
void IProcImageQuery15(int32_t image, uint32_t* translucent);                               // when it can tell
Point IProcImageMapPoint(int32_t image, Point size);                                        // the smallest size it has
int32_t IProcImageBWVariant(int32_t image, uint32_t* fore, uint32_t* back, const Rect* r);  // or itself
uint32_t IQueryProcImage(int32_t image);                       // its look, from 1 to 5; 0: none
uint32_t IProcImageQuery20(int32_t image, ColorPair colors);   // or the background
void IProcImageSetRect(int32_t image, const int16_t* values);  // four of them
// Foreground and background, then those for black and white: the background to use on this display.
void IProcImageBWColors(int32_t image, uint32_t* colors);

MgErr ICreateSubImage(int32_t base, const Rect* part, int32_t* image);  // shows a part of the other; borrowed

// What the screen does for IDraw. A picture that is being recorded gets the image's number.
void IScreenDrawImage(int32_t image, const Rect* source, const Rect* destination, ColorPair colors, ColorPair bwColors,
                      int32_t mask);
void IPaintIconMask(const uint8_t* mask, const Rect* r);  // 32 by 32 bits, with the current pen
// Draws it in a new pixmap of these bounds, on white; also when nothing is drawn on now.
MgErr IRenderImageToPixmap(int32_t image, const Rect* source, ColorPair colors, ColorPair bwColors, int32_t* pixmap,
                           const Rect* bounds, const Rect* destination);
// Onto a background of that colour in the target, which is opened for it.
void IRenderImageInto(int32_t image, const Rect* r, ColorPair colors, ColorPair bwColors, int32_t target,
                      uint32_t background);

// From resource files. Of an icon family, keepAll adds to the one whose number is there already; else it keeps the
// deepest icon and the mask. 16 when there is no such kind, or no icon.
MgErr ILoadImage(RFReader& file, int32_t kind, int32_t id, int32_t* image, bool keepAll);
MgErr CreateImage(int32_t kind, UHandle data, int32_t* image);  // of a resource's data, which it takes in any case
MgErr IAdd(int32_t image, RFReadWrite& file, ConstPStr name, int32_t id);  // icons, and what moves; others answer 0

// Cursors are images too. In their place, -1 is the arrow, and 0 what the window around has.
MgErr ICreateSystemCursor(int32_t which, int32_t* image);  // 1 arrow, 2 wait, 3 text, 4 cross, 5 size
unsigned long IGetNativeCursor(int32_t cursor);            // of X; 0 frees the arrow, before the display is closed
int32_t IIsValidCursorId(int32_t cursor);
// A pixmap, for other programs, and the text that was there when that is to stay. 42: they don't let go of the
// clipboard.
MgErr ISetClipboard(int32_t image, bool besideText = false);

// Shares images by name: in the place of the caller's it gives the one that has it, and counts this use when it should.
MgErr INamedImageRegister(int32_t* image, const char* name, bool count, uint32_t key);
MgErr INamedImageRelease(int32_t image);

// Recorded drawing. The stream becomes the image's, unless this fails or the flags hold 0x10; null: an empty one.
// Without a depth it has the window's.
MgErr ICreatePict(WindHandle window, const Rect* bounds, int32_t depth, UHandle stream, int32_t flags, int32_t* image);
void IDrawPicture(int32_t picture, const Rect* source, const Rect* destination);
bool IPictHasReferences(int32_t image);              // to what only this process has
void IGetPictBounds(int32_t picture, Rect* bounds);  // grows them by all that it draws

// The resolution for which pictures are drawn, in dots per inch: 72 by 72 on the screen.
enum ResolutionOf : int32_t { kPresentResolution = 0, kPreviousResolution = 1, kScreenResolution = 2 };
void ISetDrawResolution(int32_t horizontal, int32_t vertical);
int32_t IRestoreDrawResolution(int32_t* vertical, int32_t* horizontal);      // the previous one; tells that it replaces
void IGetResolution(int32_t* vertical, int32_t* horizontal, int32_t which);  // outputs may be null

void IIncUsedInQXPict(int32_t image);  // a picture draws it; 0 is no image
void IDecUsedInQXPict(int32_t image);

int32_t IGetUsedInQXPict(int32_t image);
// Marks an image whose looks change, so that pictures draw a copy of it.
void ISetImageRecordedFlag(int32_t image, bool on);
void IEraseImage(int32_t image);  // it is open: clips to its bounds and paints them white

int32_t ICountImagesInUse();
int32_t IGetImageTableSize();
