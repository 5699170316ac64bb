// The image table, and images as ports; functions that external code may call stand in the public header.
#pragma once
#include "QXManager/Port.h"
#include "qxrt/Images.h"

class RFReader;
class RFReadWrite;

MgErr InitImageTable(int32_t count);  // call it when the display is open and the drawing manager has started
void UninitImageMgr();

// Releases a kept image, and makes it 0, when the display had no memory for it, which X tells late. All windows are
// drawn anew then. For images that are drawn once and shown again and again.
void IReleaseLost(int32_t* image);
// Releases an image that was made to be drawn once. Pictures that have recorded it, such as print pages, keep it as
// long as they live.
void IReleaseDrawn(int32_t image);

// Makes an image through which to draw on windows. Most windows share one, which WSetPort points at each in turn.
MgErr ICreateWindowImage(int32_t* image, WindHandle window);  // the window is borrowed, and may be null
void ISetImageWindow(int32_t image, WindHandle window);

struct WindowBehindImage {  // the window over which an image is open; null: there is none
    WindHandle window;
    Point origin;  // the window's origin meanwhile
};
extern WindowBehindImage gWindowBehindImage;
bool IsOffscreenUpdate();  // whether the port is the image of IDrawOffscreen

// Makes the image the current port (gPort), and the window the current one (gCurWind). With 0 and null there is no
// port. The state of the window is read now: call it again whenever the window is shown, hidden or gets another clip.
void ISetGPort(int32_t image, WindHandle window);
void IGetGPort(int32_t* image, WindHandle* window);  // either may be null

// An image that a procedure draws. The procedure gets a request, its state, and a block for arguments and answers; it
// returns 0 when it has handled the request.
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
    kProcInit = 0,           // rect: the image is new, nothing of it is stored
    kProcDraw = 1,           // rect, foreColor, backColor
    kProcHitPoint = 2,       // rect, point: result
    kProcHitRect = 3,        // rect, rect2: result
    kProcNaturalRect = 4,    // rect: the natural size
    kProcBoundsChanged = 5,  // rect, rect2 the old ones: point1, point2
    kProcDefaultColors = 6,  // foreColor, backColor
    kProcSolidity = 7,       // foreColor, backColor: result, result2
    kProcHasState = 10,      // version, 0 the present one: result 1 when each user needs an image of its own
    kProcFlatten = 11,       // flatData: a new handle
    kProcUnflatten = 12,     // flatData, version
    kProcGetEndPoints = 13,  // point1, point2
    kProcSetEndPoints = 14,  // rect, point1, point2
    kProcIsTranslucent = 15,
    kProcMinSize = 16,    // size
    kProcMonoImage = 17,  // rect, foreColor, backColor: the result is an image to draw instead, or 0
    kProcLookClass = 18,  // result: 1, 2 rendered, 3 the desktop's, 4 shaded boxes, 5 flat
    kProcQuery19 = 19,    // result: 1 or 2; nobody asks for it
    kProcFillColor = 20,  // foreColor, backColor: result
    kProcSetValues = 21,
    kProcDrawsWhenRecording = 22,
};
MgErr ICreateProcImage(ImageProc* procedure, uint32_t key, int32_t* image);
// kErrNotSupported: the image has no procedure.
MgErr IProcImageRequest(int32_t image, uint32_t request, ProcImageParams* params);

// Makes an icon of 32 by 32 pixels: kIcon1 to kIconMask. The handle becomes the image's, unless this fails.
MgErr ICreateDataImage(int32_t kind, UHandle data, int32_t* image);
MgErr ICreateIconFamily(int32_t* image);
// Gives icons, each of which may be 0, to a family, which makes their mask. Its former icons become the caller's.
MgErr ISetIconFamily(int32_t family, int32_t icon1, int32_t icon4, int32_t icon8);
MgErr IGetIconFamilyMembers(int32_t family, int32_t* icon1, int32_t* icon4, int32_t* icon8);
int32_t IGetImageField(int32_t family, int32_t selector);  // 1 to 3: the icon of 1, 4 or 8 bits, 4: the mask; 0: none
// Makes a mask of all but the white area that reaches the edge; 0: no memory. ComputeIconMask works on the icons'
// bytes, of which all but the first may be null, and clears bits of the mask.
int32_t ICreateIconMask(int32_t icon1, int32_t icon4, int32_t icon8);
void ComputeIconMask(const uint8_t* icon1, const uint8_t* icon4, const uint8_t* icon8, uint8_t* mask);
// Copies the bytes of an icon, behind their size or behind its width and the bytes of a row. Of a family it takes the
// icon that the selector names, or else that of 1 bit, and tells which.
void IGetIconData(int32_t image, int32_t* selector, UHandle data, int32_t withHeader);
void ISetIconData(int32_t image, int32_t selector, UHandle data);        // the bytes stand behind 8 others
MgErr IGetIconMaskBounds(int32_t family, const Rect* scale, Rect* out);  // kErrGeneric: the image is no family

// Answers the shape: 0 a rectangle, 1 an oval, 2 a line; and whether it is solid in two colours. Either pointer may be
// null.
uint32_t IQueryProcImagePoint(int32_t image, uint32_t* solid, const uint32_t* colors);
MgErr IProcImagePoints(int32_t image, Point* points, Rect* span);  // both ends of a line; outputs may be null
MgErr IProcImageSetWords(int32_t image, PackedPoint first, PackedPoint second, Rect* r);  // sets the ends of a line
// translucent stays unchanged when the image can't tell.
void IProcImageQuery15(int32_t image, uint32_t* translucent);
Point IProcImageMapPoint(int32_t image, Point size);                                        // its smallest size
int32_t IProcImageBWVariant(int32_t image, uint32_t* fore, uint32_t* back, const Rect* r);  // or the image itself
uint32_t IQueryProcImage(int32_t image);                       // the look of the image, from 1 to 5; 0: none
uint32_t IProcImageQuery20(int32_t image, ColorPair colors);   // its filling, or the background
void IProcImageSetRect(int32_t image, const int16_t* values);  // values: four numbers
// Sets the background to use on this display. colors: foreground and background, then the same for black and white.
void IProcImageBWColors(int32_t image, uint32_t* colors);

MgErr ICreateSubImage(int32_t base, const Rect* part, int32_t* image);  // a part of the base, which is borrowed

// Does the work of IDraw on the screen. In a picture that is being recorded, the image's number is stored.
void IScreenDrawImage(int32_t image, const Rect* source, const Rect* destination, ColorPair colors, ColorPair bwColors,
                      int32_t mask);
void IPaintIconMask(const uint8_t* mask, const Rect* r);  // paints 32 by 32 bits with the current pen
// Draws the image in a new pixmap of these bounds, on white. This needs no port.
MgErr IRenderImageToPixmap(int32_t image, const Rect* source, ColorPair colors, ColorPair bwColors, int32_t* pixmap,
                           const Rect* bounds, const Rect* destination);
// Draws the image on a background of that colour in the target, which is opened for it.
void IRenderImageInto(int32_t image, const Rect* r, ColorPair colors, ColorPair bwColors, int32_t target,
                      uint32_t background);

// Loads an image from a resource file. For icon families, keepAll adds icons to the family whose number is there
// already; else only the deepest icon and the mask are kept. kErrUnusable when there is no such kind, or no icon.
MgErr ILoadImage(RFReader& file, int32_t kind, int32_t id, int32_t* image, bool keepAll);
MgErr CreateImage(int32_t kind, UHandle data, int32_t* image);             // data: of a resource; taken in any case
MgErr IAdd(int32_t image, RFReadWrite& file, ConstPStr name, int32_t id);  // saves icons and animations, nothing else

// Cursors are images too. In the place of a cursor, -1 is the arrow, and 0 the cursor of the window around.
MgErr ICreateSystemCursor(int32_t which, int32_t* image);  // 1 arrow, 2 wait, 3 text, 4 cross, 5 size
// X's cursor; 0 frees the arrow, before the display is closed.
unsigned long IGetNativeCursor(int32_t cursor);
int32_t IIsValidCursorId(int32_t cursor);
// Offers a pixmap to other programs. kErrGeneric: another program doesn't let go of the clipboard.
MgErr ISetClipboard(int32_t image);

// Shares images by name: replaces the caller's image by the one that has the name, and counts this use if asked to.
MgErr INamedImageRegister(int32_t* image, const char* name, bool count, uint32_t key);
MgErr INamedImageRelease(int32_t image);

// Makes a picture: recorded drawing. The stream becomes the image's, unless this fails or the flags hold 0x10; null: an
// empty one. Without a depth the picture has the window's.
MgErr ICreatePict(WindHandle window, const Rect* bounds, int32_t depth, UHandle stream, int32_t flags, int32_t* image);
void IDrawPicture(int32_t picture, const Rect* source, const Rect* destination);
bool IPictHasReferences(int32_t image);              // whether it names objects that only this process has
void IGetPictBounds(int32_t picture, Rect* bounds);  // extends the bounds by all that the picture draws

// The resolution for which pictures are drawn, in dots per inch: 72 by 72 on the screen.
enum ResolutionOf : int32_t { kPresentResolution = 0, kPreviousResolution = 1, kScreenResolution = 2 };
void ISetDrawResolution(int32_t horizontal, int32_t vertical);
int32_t IRestoreDrawResolution(int32_t* vertical, int32_t* horizontal);      // outputs: the resolution that ends
void IGetResolution(int32_t* vertical, int32_t* horizontal, int32_t which);  // outputs may be null

void IIncUsedInQXPict(int32_t image);  // notes that a picture draws the image; 0 is no image
void IDecUsedInQXPict(int32_t image);

int32_t IGetUsedInQXPict(int32_t image);
// Marks an image whose looks change, so that pictures draw a copy of it.
void ISetImageRecordedFlag(int32_t image, bool on);
void IEraseImage(int32_t image);  // the image must be open; clips to its bounds and paints them white

int32_t ICountImagesInUse();
int32_t IGetImageTableSize();
