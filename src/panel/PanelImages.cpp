/*
 * Hands out images for panel objects and counts the owners of those that must be freed. Images
 * from a VI's file and private copies of glyphs with state enter Owners with one owner;
 * QXCopyImage adds one, and QXDisposeImage takes one away and releases the image with the last.
 * LoadImageField reads an image's number from a saved object and swaps the image through these
 * functions.
 */
#include "panel/PanelImages.h"

#include <map>

#include "QXManager/Images.h"
#include "glyphs/Glyphs.h"
#include "heapobjs/BasicObject.h"
#include "mgcore/ResourceManager.h"
#include "panel/loaddata.h"
#include "saveload/ObjectLoaders.h"

// Those that came from files, with the number of their owners. UI thread only.
static std::map<int32_t, uint32_t>& Owners() {
    static std::map<int32_t, uint32_t> owners;
    return owners;
}

int32_t GetPanelImage(int32_t index) {
    const int32_t image = GetGlyphImage(index);  // the only ones there are yet
    // A glyph without state can be shared, so it goes out uncounted: QXCopyImage and
    // QXDisposeImage don't find it in Owners and leave it alone.
    if (!image || !GlyphHasState(image)) return image;
    int32_t own;
    if (IDuplicate(image, &own)) return 0;
    Owners()[own] = 1;
    return own;
}

MgErr LoadPanelImage(RFReader* file, int32_t id, int32_t* image) {
    *image = 0;
    if (!id) return kErrNone;
    if (id < 0) {
        *image = GetPanelImage(-id);
        return *image ? kErrNone : kErrBadArg;
    }
    // This stays the result when there is no file; with one, the error of the last kind tried is
    // returned.
    MgErr err = kErrNotFound;
    for (const int32_t kind : {12, 18, 9, 5}) {  // in the order in which a VI has them
        if (file && (err = ILoadImage(*file, kind, id, image, false)) == kErrNone) {
            Owners()[*image] = 1;
            return kErrNone;
        }
    }
    *image = 0;
    return err;
}

MgErr QXCopyImage(int32_t* image) {
    const auto found = Owners().find(*image);
    if (found != Owners().end()) found->second++;
    return kErrNone;
}
void QXDisposeImage(int32_t image) {
    const auto found = Owners().find(image);
    // With two owners the count drops to 1 and the image stays; the next call brings it to 0 and
    // frees it.
    if (found == Owners().end() || --found->second) return;
    Owners().erase(found);
    IRelease(image);
}

SaveLoadErr LoadImageField(HeapLoad& load, int32_t* image) {
    constexpr uint32_t kImagesAreRecords = 0x08002000;
    static const SLTag kClasses[] = {{600, "Image"}, kEndOfTags};
    static const SLTag kFields[] = {{0, "ImageResID"}, {1, "ImageInternalsResID"}, {2, "ImageData1"},
                                    {3, "ImageData2"}, {4, "ImageData3"},          kEndOfTags};
    struct Loader final : ISpecificObjectLoader {
        Loader() : ISpecificObjectLoader(kClasses, 600, kFields) {}
        SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
            int32_t internals;
            Point point;
            // The points and the internals number are read just to move past them; id is all that
            // is kept.
            if (field.id > 2) return reader.ReadPoint(&point);
            return reader.ReadInt32(field.id == 0 ? &id : &internals);
        }
        int32_t id = 0;
    } record;
    if (SaveLoadErr err =
            load.version < kImagesAreRecords ? load.reader.ReadInt32(&record.id) : record.Load(load.reader))
        return err;
    QXDisposeImage(*image);
    // An object without its image is better than none.
    if (MgErr err = LoadPanelImage(load.resources, record.id, image))
        DbgMsg(kDPrintf) << "Could not load the image " << record.id << ", error " << err;
    return kSLDone;
}
