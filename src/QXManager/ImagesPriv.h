// The records of the image table, for the sources that make or draw images. A record may move whenever an image is
// made.
#pragma once
#include "QXManager/Images.h"

class BinDataWriter;

enum ImageFlags : uint16_t {
    kOwnsData = 0x0002,        // else it is the resource manager's
    kBorrowedStream = 0x0010,  // of a picture; any other image with it is copied together with a picture that uses it
    kOwnedByPicture = 0x0040,  // goes with the picture's reference to it
    kCopiesImages = 0x0080,    // a copy of the picture has its own images
    kRecorded = 0x0100,        // copied with a picture, as above
    kForPrinting = 0x0200,
    kMarked = 0x0400,
};

// A pixmap has its pixels in the engine's layout, on the X server, or both: what is drawn on has no bits, and what
// comes from a file gets its host pixmap when it is first drawn.
struct PixmapRecord {
    UHandle bits;      // a header of 14 bytes, then the rows; null: none
    uint32_t* colors;  // its own; null: the menu's
    int32_t colorCount;
    Rect bounds;
    int32_t depth;
};
constexpr size_t kBitsHeader = 14;

struct PictureTools;
struct PlayedBitmaps;
struct PictureRecord {
    Rect bounds;
    int32_t depth;
    int32_t toolCount;    // pens and fonts that its stream defines
    PictureTools* tools;  // while it is being recorded
    // The stream was recorded here, so the images and texts that it names are there. Whoever gives us a stream can
    // write any number into it.
    bool hasReferences;
    bool isPacked = false;            // its bitmaps are as in files
    PlayedBitmaps* played = nullptr;  // on the X server, from when it was last drawn
};
void ForgetPlayedBitmaps(PictureRecord& record);  // its stream changes

struct PixelBlock;
class AnimatedImage {  // what the image table asks of one; times are ticks of MilliSecs
public:
    virtual ~AnimatedImage() = default;
    int32_t references = 1;  // images that share it
    virtual bool TimeToUpdate(uint32_t now) = 0;
    virtual int32_t GetCurFrameDelay(uint32_t now) = 0;  // 0x7FFFFFFF: this frame stays
    virtual int32_t GetFrameDelay() = 0;
    virtual void GetBounds(Rect* out) = 0;
    virtual bool HasAlpha() = 0;
    // Moves on when it is time. The frame has 32 bits for each pixel, the last 8 of them alpha.
    virtual PixelBlock CurrentFrame(uint32_t now) = 0;
    virtual bool CompareWith(AnimatedImage& other) = 0;  // all of their frames look the same
    virtual MgErr WriteToHandle(UHandle* mng) = 0;       // as a MNG file, in a new handle
};

struct PrintPage;
struct Image {
    uint16_t flags;
    uint16_t kind;         // kNoImage: free
    int32_t usedInQXPict;  // how many pictures draw it; it is not released before them
    int32_t tag;
    union {
        int32_t nextFree;
        struct {
            UHandle data;
            unsigned long hostPixmap;  // 0 until it is drawn
        } icon;                        // the mask too
        int32_t family[4];             // icons of 1, 4 and 8 bits, and their mask; owned; 0: none
        struct {
            PixmapRecord* record;
            unsigned long hostPixmap;
        } pixmap;
        struct {
            int32_t base;
            Rect bounds;  // in it
        } part;
        struct {
            UHandle stream;
            PictureRecord* record;
        } picture;
        struct {
            UHandle data;
            unsigned long cursor;
        } cursor;
        struct {
            ImageProc* procedure;
            ProcImageState state;
        } proc;
        WindHandle window;
        AnimatedImage* animation;
        PrintPage* printPage;
    };
};

Image* ValidateImage(int32_t image);  // null after reporting that there is none: never go on with it
Image* FindImage(int32_t image);      // quietly
Image* FindRecord(int32_t image);     // free ones too
int32_t IAllocImageRecord();          // 0: none can be had. Its maker fills in kind, flags and contents
void IFreeImageRecord(int32_t image);
void IFreeHostPixmap(unsigned long pixmap);

// The host pixmap of an icon, made when it has none. 0: there is nothing to draw.
unsigned long IconHostPixmap(int32_t image, int32_t* depth);
void ReleaseIconPixmap(int32_t image);
void ITrimIconPixmaps();  // when there are too many

// A pixmap of these pixels, which it takes, with their header; also when it fails. The colours are copied.
MgErr ICreatePixmapOfBits(UHandle bits, const Rect& bounds, int32_t depth, const uint32_t* colors, int32_t colorCount,
                          int32_t* image);
void ForgetPixmapBits(int32_t image);  // from now on only the host pixmap holds what it shows

// For code that draws on images of its own at any time: sees to it that there is a port, as IOpen needs.
class AnyPort {
public:
    AnyPort();
    ~AnyPort();
    AnyPort(const AnyPort&) = delete;
    AnyPort& operator=(const AnyPort&) = delete;

private:
    bool m_made;
};
void FreeAnyPort();

void FreeImageContexts();
void ReleaseNamedImages();
MgErr ICreateCursor(const uint8_t* data, size_t size, int32_t* image);  // of a resource

MgErr ICreateAnimatedImage(AnimatedImage* animation, int32_t* image);  // takes it, unless it fails

// Puts a stream in the place of this one whose bitmaps are PNG files, where that makes them smaller; or plain. On an
// error it stays.
MgErr CompressDecompressBitMapsInQXPict(UHandle* stream, bool compress);
UHandle UnpackedCopy(const Image& picture);  // of its stream, the caller's; null: the stream is plain itself
void IEmptyPicture(int32_t picture);         // before it is recorded anew
void IEndPicture(int32_t picture);           // it has been recorded
void IReleasePictRefs(UHandle stream);
// The colours of a bitmap in a stream: their number less 1, 16 flags, and 4 words for each. 0 says that there are none,
// so a single colour stands there twice.
void WriteBitmapColors(BinDataWriter& out, uint16_t flags, const uint32_t* colors, size_t count, bool numbered);
size_t BitmapColorsSize(size_t count);
// The image to name in the picture, and counted for it: the same one, or a copy that belongs to the picture.
int32_t IReferenceForPicture(int32_t picture, int32_t image);
uint64_t CopyRegionReference(Region region);
void ReleasePicture(const Image& picture);  // what it owns
