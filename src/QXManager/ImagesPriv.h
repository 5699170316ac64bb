// The records of the image table, for the sources that make or draw images. A record may move whenever an image is
// made.
#pragma once
#include "QXManager/Images.h"

class BinDataWriter;

enum ImageFlags : uint16_t {
    kOwnsData = 0x0002,  // else the data belong to the resource manager
    // The stream is a caller's; other images with this bit are copied with pictures that draw them.
    kBorrowedStream = 0x0010,
    kOwnedByPicture = 0x0040,  // the image is released with the picture that draws it
    kCopiesImages = 0x0080,    // copies of the picture have their own images
    kRecorded = 0x0100,        // the image is copied with pictures that draw it
    kForPrinting = 0x0200,
    kMarked = 0x0400,
};

// A pixmap has its pixels in the engine's layout, on the X server, or both: pixmaps that are drawn on have no bits, and
// those from a file get their host pixmap when they are first drawn.
struct PixmapRecord {
    UHandle bits;      // a header of 14 bytes, then the rows; null: none
    uint32_t* colors;  // the pixmap's own colours; null: those of the menu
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
    int32_t toolCount;    // number of pens and fonts that the stream defines
    PictureTools* tools;  // null unless the picture is being recorded
    // Whether the stream was recorded here, so that the images and texts which it names exist. Streams from elsewhere
    // can hold any number in their place.
    bool hasReferences;
    bool isPacked = false;            // the bitmaps are packed as in files
    PlayedBitmaps* played = nullptr;  // bitmaps that the X server keeps from the last time the picture was drawn
};
void ForgetPlayedBitmaps(PictureRecord& record);  // call it when the stream changes

struct PixelBlock;
class AnimatedImage {  // an animation, as the image table sees it; times are ticks of MilliSecs
public:
    virtual ~AnimatedImage() = default;
    int32_t references = 1;  // number of images that share it
    virtual bool TimeToUpdate(uint32_t now) = 0;
    virtual int32_t GetCurFrameDelay(uint32_t now) = 0;  // 0x7FFFFFFF: the present frame stays
    virtual int32_t GetFrameDelay() = 0;
    virtual void GetBounds(Rect* out) = 0;
    virtual bool HasAlpha() = 0;
    // Moves on to the next frame when it is time. A frame has 32 bits for each pixel, the last 8 of them alpha.
    virtual PixelBlock CurrentFrame(uint32_t now) = 0;
    virtual bool CompareWith(AnimatedImage& other) = 0;  // true when all frames look the same
    virtual MgErr WriteToHandle(UHandle* mng) = 0;       // writes a MNG file into a new handle
};

struct PrintPage;
struct Image {
    uint16_t flags;
    uint16_t kind;         // kNoImage: the record is free
    int32_t usedInQXPict;  // number of pictures that draw the image; it is not released before them
    int32_t tag;
    union {
        int32_t nextFree;
        struct {
            UHandle data;
            unsigned long hostPixmap;  // 0 until the icon is drawn
        } icon;                        // icons and masks
        int32_t family[4];             // icons of 1, 4 and 8 bits, and their mask, which the family owns; 0: none
        struct {
            PixmapRecord* record;
            unsigned long hostPixmap;
        } pixmap;
        struct {
            int32_t base;
            Rect bounds;  // the part, in coordinates of the base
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

Image* ValidateImage(int32_t image);  // null after reporting that there is no such image: never go on with it
Image* FindImage(int32_t image);      // null when there is no such image; reports nothing
Image* FindRecord(int32_t image);     // finds free records, too
int32_t IAllocImageRecord();          // 0: no memory. The caller fills in kind, flags and contents
void IFreeImageRecord(int32_t image);
void IFreeHostPixmap(unsigned long pixmap);

// The host pixmap of an icon, which is made if necessary. 0: there is nothing to draw.
unsigned long IconHostPixmap(int32_t image, int32_t* depth);
void ReleaseIconPixmap(int32_t image);
void ITrimIconPixmaps();  // frees some when there are too many

// Makes a pixmap from these pixels with their header, which it takes even if it fails. The colours are copied.
MgErr ICreatePixmapOfBits(UHandle bits, const Rect& bounds, int32_t depth, const uint32_t* colors, int32_t colorCount,
                          int32_t* image);
void ForgetPixmapBits(int32_t image);  // call it before drawing on a pixmap: only its host pixmap holds the pixels then

// Sees to it that there is a port, which IOpen needs, for code that draws on images of its own at any time.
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
MgErr ICreateCursor(const uint8_t* data, size_t size, int32_t* image);  // data: the bytes of a resource

MgErr ICreateAnimatedImage(AnimatedImage* animation, int32_t* image);  // takes over the animation, unless it fails

// Replaces a stream by one whose bitmaps are PNG files, where that makes them smaller, or by one with plain bitmaps. On
// an error the stream stays as it is.
MgErr CompressDecompressBitMapsInQXPict(UHandle* stream, bool compress);
UHandle UnpackedCopy(const Image& picture);  // with plain bitmaps, the caller's; null: the stream is plain itself
void IEmptyPicture(int32_t picture);         // call it before recording a picture anew
void IEndPicture(int32_t picture);           // call it when a picture has been recorded
void IReleasePictRefs(UHandle stream);
// Writes the colours of a bitmap into a stream: their number less 1, 16 flags, and 4 words for each colour. A number of
// 0 says that there are none, so a single colour is written twice.
void WriteBitmapColors(BinDataWriter& out, uint16_t flags, const uint32_t* colors, size_t count, bool numbered);
size_t BitmapColorsSize(size_t count);
// Answers the image to name in the picture, with a use counted: the same image, or a copy that belongs to the picture.
int32_t IReferenceForPicture(int32_t picture, int32_t image);
uint64_t CopyRegionReference(Region region);
void ReleasePicture(const Image& picture);  // releases what the picture owns
