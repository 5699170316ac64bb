/*
 * Turns image numbers and resource ids into images, and counts the owners of those that can be
 * released. Loading from a file or from data sets the count in Owners to 1, copying adds one, and
 * QXDisposeImage releases the image with its last owner; an image missing from the map is left
 * alone. Images with state, such as lines, are duplicated instead of shared, since each has its
 * own end points. LoadImageField gives up the old image, loads the new one and then restores its
 * state.
 */
#include "heapobjs/PanelImages.h"

#include <algorithm>
#include <map>

#include "QXManager/ImageFiles.h"
#include "QXManager/Images.h"
#include "glyphs/Glyphs.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/Templates.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/ImageData.h"
#include "saveload/ObjectLoaders.h"

// The images from files, with the number of their owners. For the UI thread.
static std::map<int32_t, uint32_t>& Owners() {
    static std::map<int32_t, uint32_t> owners;
    return owners;
}

// The original isn't released. On an error *image becomes 0, so the caller isn't left with an
// image it doesn't own.
static MgErr MakeOwnImage(int32_t* image) {
    int32_t own = 0;
    const MgErr err = IDuplicate(*image, &own);
    *image = err ? 0 : own;
    if (!err) Owners()[own] = 1;
    return err;
}

// Pictures of the engine's resource file, by their numbers. They are loaded once, and stay.
//
//     2000 to 2109  pieces of one picture, which a list of rectangles cuts out: both have the number 129
//     3000 to 3091  pictures 11500 and on
//     7000 to 7171  icons 140 and on
//    10000 and on   more symbols for the items of lists, by their own numbers
static bool IsStillThere(int32_t image, int32_t tag) {  // images are freed when the display is closed
    // The tag must match as well, since the number may by now belong to another image.
    return image && IIsImageInUse(image) && IGetImageTag(image) == tag;
}
static int32_t LoadPiece(RFReader& file, int32_t piece) {
    constexpr int32_t kPicture = 129;
    ObjTemplate list(FourCC("Rct#"), kPicture);
    if (piece >= list.Data().ReadUInt16()) return 0;
    Rect part = {};
    // The rectangles are read in order, so piece 2 takes three reads, and the last one is kept.
    // Read errors show up in the Status test below.
    for (int32_t i = 0; i <= piece; i++) part = list.ReadRect();
    const uint8_t* png;
    uint32_t size;
    if (list.Data().Status() || file.GetPtr(FourCC("PNGI"), kPicture, &png, &size)) return 0;
    int32_t image;
    return ICreateFromPNGPart({reinterpret_cast<const char*>(png), size}, part, &image) ? 0 : image;
}
static int32_t PanelImageByIndex(int32_t index) {
    static constexpr struct { int32_t first, last, resource; } kPictures[] = {{3000, 3091, 11500}, {7000, 7171, 140}};
    static std::map<int32_t, int32_t> loaded;
    const auto found = loaded.find(index);
    // A stored 0 marks a picture that failed to load and isn't tried again, whereas an image that
    // was freed is loaded anew.
    if (found != loaded.end() && (!found->second || IsStillThere(found->second, -index))) return found->second;
    const uint32_t resources = MGApp() ? MGApp()->GetAppResFile() : 0;
    // Nothing is stored here, so a call made too early doesn't spoil later ones.
    if (!resources) return 0;
    RFReader file(resources);
    int32_t image = 0;
    if (index >= 2000 && index <= 2109) image = LoadPiece(file, index - 2000);
    constexpr int32_t kFirstSymbol = 10000, kSymbolKind = 5, kPictureKind = 17;
    if (index >= kFirstSymbol && ILoadImage(file, kSymbolKind, index, &image, false)) image = 0;
    for (const auto& pictures : kPictures) {
        // 3005 becomes resource 11505, and 7003 becomes 143.
        if (index >= pictures.first && index <= pictures.last)
            LoadPanelImage(&file, pictures.resource + index - pictures.first, &image);
    }
    if (!image && ILoadImage(file, kPictureKind, index, &image, false)) image = 0;
    if (!image) DbgMsg(kDPrintf) << "bad image index " << index;
    if (image) ISetImageTag(image, -index);
    return loaded[index] = image;
}

int32_t GetPanelImage(int32_t index) {
    constexpr int32_t kFirstPiece = 2000;
    if (!index) return 0;
    // 1 becomes 2000, and 110 becomes 2109.
    if (index < kFirstGlyph) index += kFirstPiece - 1;  // the first pieces can be called by two numbers
    if (index > kLastGlyph) return PanelImageByIndex(index);
    int32_t image = GetGlyphImage(index);
    // MakeOwnImage returns 0 on success, so the image is given back if it has no state or could be
    // duplicated; a failed duplicate gives 0.
    return !image || !GlyphHasState(image) || !MakeOwnImage(&image) ? image : 0;
}

void PlacePanelImage(int32_t image, const Rect& bounds) {
    // A line with an end point other than (0, 0) counts as placed and is left alone. The request
    // gets a copy of the bounds, so the caller's stay as they are.
    Point ends[2] = {};
    if (!image || !GlyphHasState(image) || IProcImagePoints(image, ends, nullptr) || ends[0].h || ends[0].v ||
        ends[1].h || ends[1].v)
        return;
    ProcImageParams params = {};
    Rect place = bounds;
    params.rect = &place;
    IProcImageRequest(image, kProcInit, &params);
}
void MovePanelImage(int32_t image, const Rect& old, Rect* bounds) {
    ProcImageParams params = {};
    params.rect = bounds;
    params.rect2 = &old;
    if (image && !DEqualRect(&old, bounds)) IProcImageRequest(image, kProcBoundsChanged, &params);
}

MgErr LoadPanelImage(RFReader* file, int32_t id, int32_t* image) {
    *image = 0;
    if (!id) return kErrNone;
    // INT32_MIN has no positive counterpart in 32 bits, so it is treated as 0 and ends in
    // kErrBadArg.
    if (id < 0) {
        *image = GetPanelImage(id == INT32_MIN ? 0 : -id);
        return *image ? kErrNone : kErrBadArg;
    }
    MgErr err = kErrNotFound;
    for (const int32_t kind : {12, 18, 9, 5}) {  // the kinds of images in VIs, in the order to try them
        if (file && (err = ILoadImage(*file, kind, id, image, false)) == kErrNone) {
            Owners()[*image] = 1;
            return kErrNone;
        }
    }
    *image = 0;
    return err;
}

MgErr QXImageFromData(const ImageData* data, int32_t* image) {
    const MgErr err = IImageDataToPict(data, image);
    if (!err) Owners()[*image] = 1;
    return err;
}
MgErr QXCopyImage(int32_t* image) {
    // A duplicate with its own count replaces the number; other images keep theirs, and one
    // missing from the map is accepted without counting.
    if (GlyphHasState(*image)) return MakeOwnImage(image);
    const auto found = Owners().find(*image);
    if (found != Owners().end()) found->second++;
    return kErrNone;
}
void QXDisposeImage(int32_t image) {
    const auto found = Owners().find(image);
    if (found == Owners().end() || --found->second) return;
    Owners().erase(found);
    IRelease(image);
}

// Restores the end points and other values of a line, from the stream itself, or from a resource.
static void RestoreImageState(HeapLoad& load, int32_t image, int32_t resource, const Point* ends) {
    constexpr uint32_t kStateResource = FourCC("PICC");
    if (!image || !GlyphHasState(image)) return;
    ProcImageParams params = {};
    // End points from the stream win: the resource isn't read then. Points with v 10, h 20 and v
    // 30, h 40 give the values 10, 20, 30, 40.
    if (ends) {
        const int16_t values[] = {ends[0].v, ends[0].h, ends[1].v, ends[1].h};
        std::copy_n(values, 4, params.values);
        params.point1 = PackPoint(ends[0]);
        params.point2 = PackPoint(ends[1]);
        IProcImageRequest(image, kProcSetEndPoints, &params);
        IProcImageRequest(image, kProcSetValues, &params);
        return;
    }
    if (!resource || !load.resources || load.resources->GetHandle(kStateResource, resource, &params.flatData)) return;
    const AutoDSHandle<> data(params.flatData);
    params.version = load.version;
    if (IProcImageRequest(image, kProcUnflatten, &params))
        DbgMsg(kDPrintf) << "Could not read the state of the image " << resource;
}

SaveLoadErr LoadImageField(HeapLoad& load, int32_t* image) {
    constexpr uint32_t kImagesAreRecords = 0x08002000;
    static const SLTag kClasses[] = {{600, "Image"}, kEndOfTags};
    static const SLTag kFields[] = {{0, "ImageResID"}, {1, "ImageInternalsResID"}, {2, "ImageData1"},
                                    {3, "ImageData2"}, {4, "ImageData3"},          kEndOfTags};
    struct Loader final : ISpecificObjectLoader {
        Loader() : ISpecificObjectLoader(kClasses, 600, kFields) {}
        SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
            int32_t key;
            // Fields 0 and 1 are numbers, 3 and 4 are ends[0] and ends[1]. Field 2 is read only to
            // move past it, but it also sets hasEnds.
            if (field.id < 2) return reader.ReadInt32(field.id == 0 ? &id : &internals);
            hasEnds = true;
            return field.id == 2 ? reader.ReadInt32(&key) : reader.ReadPoint(&ends[field.id - 3]);
        }
        int32_t id = 0, internals = 0;
        bool hasEnds = false;
        Point ends[2] = {};
    } record;
    // Before kImagesAreRecords the stream holds just the id. A read error returns here, with the
    // old image still in place.
    if (SaveLoadErr err =
            load.version < kImagesAreRecords ? load.reader.ReadInt32(&record.id) : record.Load(load.reader))
        return err;
    QXDisposeImage(*image);
    // On an error, the object is loaded without its image.
    if (MgErr err = LoadPanelImage(load.resources, record.id, image))
        DbgMsg(kDPrintf) << "Could not load the image " << record.id << ", error " << err;
    // This must follow the load, as it works on the new image; if that is 0 after a failure,
    // nothing happens.
    RestoreImageState(load, *image, record.internals, record.hasEnds ? record.ends : nullptr);
    return kSLDone;
}
