// The image table: numbers, records, and how images are released.
#include "QXManager/ImagesPriv.h"

#include <algorithm>
#include <new>
#include <vector>

#include "QXManager/PictureScenes.h"
#include "QXManager/PostScriptPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Resources.h"
#include "windows/Display.h"
#include "windows/Windows.h"
#include "windows/X11.h"

namespace {

constexpr size_t kTableStep = 500;
constexpr size_t kHugeTable = 1000000;

// Records lie side by side, so growing the table in IAllocImageRecord or InitImageTable moves them
// all. A pointer from FindRecord or FindImage is good only until the next call that may make an
// image; keep the number and look it up again.
std::vector<Image> gImages;  // the record of image 1 comes first
int32_t gFirstFree;          // 0: no record is free
// True only during the loop in UninitImageMgr. IRelease then ignores use by pictures, and families
// leave their members to the loop.
bool gReleasingAll;

// Chains the records behind `used` and puts them in front of the free ones. The first ones stay empty: programs name
// the panels' own cursors by these numbers.
void ChainFreeRecords(size_t used) {
    constexpr size_t kPanelCursors = 85;
    // Runs from the end so that the lowest number is handed out first. An empty table grown to 500
    // chains 500 down to 86, and gFirstFree becomes 86; growth from 500 to 1000 puts 501 in front.
    // Records that were free before follow the highest new one.
    for (size_t i = gImages.size(); i > std::max(used, kPanelCursors); i--) {
        gImages[i - 1].nextFree = gFirstFree;
        gFirstFree = static_cast<int32_t>(i);
    }
}

MgErr ReleaseData(const Image& image, UHandle data) {
    if (!data) return kErrNone;
    // The flag decides who frees the bytes: a handle of the image's own is disposed of, any other
    // goes back to the resource code.
    return image.flags & kOwnsData ? DSDisposeHandle(data) : RRelease(data);
}

MgErr ReleaseFamily(const int32_t (&members)[4]) {
    // Members have numbers of their own. Releasing them here too would make IRelease report those
    // that the loop has already passed as bad images.
    if (gReleasingAll) return kErrNone;  // all icons are released anyway
    MgErr result = kErrNone;
    // A failure doesn't stop the loop: each member is released, and the first error is the one
    // returned. Members that are 0 cost nothing, since IRelease accepts 0.
    for (const int member : {3, 0, 1, 2})
        if (MgErr err = IRelease(members[member]); !result) result = err;
    return result;
}

MgErr ReleaseContents(const Image& image) {  // takes a copy of the record: the table may change
    switch (image.kind) {
        case kIcon1:
        case kIcon4:
        case kIcon8:
        case kIconMask:
            return ReleaseData(image, image.icon.data);
        case kIconFamily:
            return ReleaseFamily(image.family);
        case kPixmapImage: {
            IFreeHostPixmap(image.pixmap.hostPixmap);
            // The bits and colours hang on the record, so the record must go last.
            const MgErr err = ReleaseData(image, image.pixmap.record->bits);
            delete[] image.pixmap.record->colors;
            delete image.pixmap.record;
            return err;
        }
        case kPictureImage:
            ReleasePicture(image);
            return kErrNone;
        case kCursorImage: {
            if (image.cursor.cursor && gDisplay) XFreeCursor(gDisplay, image.cursor.cursor);
            return ReleaseData(image, image.cursor.data);
        }
        case kAnimatedImage:
            // Several images may share one animation. With two references the first release leaves
            // it alive, and the second deletes it.
            if (!--image.animation->references) delete image.animation;
            return kErrNone;
        case kPrintPageImage:
            delete image.printPage;
            return kErrNone;
        // Window images and parts of other images end here: what they point to is borrowed and
        // stays.
        default:
            return kErrNone;
    }
}

}  // namespace

// Only ever enlarges the table. On an empty table, a count of 200 makes 86 to 200 available; a
// count of 50 chains nothing, and the first IAllocImageRecord then grows the table to 550.
MgErr InitImageTable(int32_t count) try {
    const size_t used = gImages.size();
    if (count > 0 && size_t(count) > used) gImages.resize(size_t(count));
    ChainFreeRecords(used);
    return kErrNone;
} catch (const std::bad_alloc&) {
    DbgMsg(kDWarn) << "Error creating bmp file: We couldn't allocate the image table";
    return kErrNoMemory;
}

void UninitImageMgr() {
    // The port is given up first, so that nothing is drawn through an image that is about to go.
    ISetGPort(0, nullptr);
    if (gPort.clipRegion) DDestroyRgn(gPort.clipRegion);
    gPort.clipRegion = nullptr;
    ReleaseNamedImages();
    ForgetPictureScenes();
    IGetNativeCursor(0);
    gReleasingAll = true;
    // Empty records are skipped, because IRelease would report them as bad images.
    for (int32_t image = 1; image <= IGetImageTableSize(); image++)
        if (FindImage(image)) IRelease(image);
    gReleasingAll = false;
    FreeImageContexts();
    FreeAnyPort();
    gImages = {};
    // Must be cleared along with the table, or the next IAllocImageRecord would index a record
    // that no longer exists.
    gFirstFree = 0;
}

// Also finds free records. The functions that make images need this, as a new record has no kind
// yet; a failed allocation gives 0, for which this returns null.
Image* FindRecord(int32_t image) {
    return image < 1 || size_t(image) > gImages.size() ? nullptr : &gImages[size_t(image) - 1];
}
Image* FindImage(int32_t image) {
    Image* found = FindRecord(image);
    return found && found->kind != kNoImage ? found : nullptr;
}
Image* ValidateImage(int32_t image) {
    Image* found = FindImage(image);
    if (!found) DbgMsg(kDAbort) << "bad image in ValidateImage";
    return found;
}

// Returns 0 when memory runs out. The record stays kNoImage until the caller sets a kind, so
// FindImage and IRelease don't know it yet; a caller that gives up before that must hand the
// number back with IFreeImageRecord.
int32_t IAllocImageRecord() {
    if (!gFirstFree) {
        const size_t used = gImages.size();
        // Merely a warning: the table grows all the same.
        if (used + kTableStep > kHugeTable)
            DbgMsg(kDWarn) << "The image table is really huge. Size == " << used + kTableStep;
        try {
            gImages.resize(used + kTableStep);
        } catch (const std::bad_alloc&) {
            return 0;
        }
        ChainFreeRecords(used);
    }
    const int32_t image = gFirstFree;
    // The link has to be read before the next line clears the record.
    gFirstFree = gImages[size_t(image) - 1].nextFree;
    gImages[size_t(image) - 1] = {};
    return image;
}
// The number must be in the table and not free already: freed twice in a row, a record would link
// to itself. The number freed last is the next one handed out, so an old copy of it may soon name
// another image.
void IFreeImageRecord(int32_t image) {
    Image& record = gImages[size_t(image) - 1];
    record = {};
    record.nextFree = gFirstFree;
    gFirstFree = image;
}

MgErr IRelease(int32_t image) {
    if (!image) return kErrNone;
    Image* found = FindImage(image);
    if (!found) {
        DbgMsg(kDWarn) << "bad image in IRelease";
        return kErrBadArg;
    }
    // Pictures store the number of an image, so it must stay valid until their count is back at 0.
    if (found->usedInQXPict > 0 && !gReleasingAll) {
        DbgMsg(kDWarnInternal) << "Releasing an image used in an QXPict";
        return kErrBadArg;
    }
    if (found->kind == kCursorImage) WForgetCursor(image);
    ReleaseIconPixmap(image);
    // The record stays occupied while its contents go, so its number can't be given away during
    // nested releases. It is freed afterwards even when this returns an error.
    const MgErr err = ReleaseContents(Image(*found));
    IFreeImageRecord(image);
    return err;
}

void IReleaseDrawn(int32_t image) {
    // While a picture counts the image, it is only marked as the picture's. Unknown numbers go on
    // to IRelease, which reports them.
    Image* const found = FindImage(image);
    if (found && found->usedInQXPict)
        found->flags |= kOwnedByPicture;
    else
        IRelease(image);
}

void IFreeHostPixmap(unsigned long pixmap) {
    if (pixmap && gDisplay) XFreePixmap(gDisplay, pixmap);
}

void IIncUsedInQXPict(int32_t image) {
    if (!image) return;
    if (Image* found = ValidateImage(image)) found->usedInQXPict++;
}
void IDecUsedInQXPict(int32_t image) {
    Image* found = image ? ValidateImage(image) : nullptr;
    if (!found) return;
    // The count stops at 0, so one release too many can't cancel a later use.
    if (found->usedInQXPict > 0) {
        found->usedInQXPict--;
    } else {
        DbgMsg(kDWarnInternal) << "Overdecrementing usedInQXPict";
    }
}

int32_t IGetUsedInQXPict(int32_t image) {
    const Image* found = image ? ValidateImage(image) : nullptr;
    return found ? found->usedInQXPict : 0;
}
void ISetImageRecordedFlag(int32_t image, bool on) {
    Image* found = ValidateImage(image);
    if (found) found->flags = static_cast<uint16_t>(on ? found->flags | kRecorded : found->flags & ~kRecorded);
}

void IEraseImage(int32_t image) {
    if (!FindImage(image)) {
        DbgMsg(kDWarn) << "bad image in ValidateImageOrDWarnAndReturn";
        return;
    }
    // Starts empty because IGetRect leaves the rectangle untouched for kinds without bounds of
    // their own.
    Rect bounds = {};
    IGetRect(image, &bounds);
    WSetClipRect(&bounds, nullptr);
    DSelectNormPen(0xFFFFFF, 0xFFFFFF);
    DPaintRect(&bounds);
}

// The animation of an image, null for images that don't move.
static AnimatedImage* Animation(int32_t image, const char* caller) {
    const Image* found = ValidateImage(image);
    if (found && found->kind == kAnimatedImage) return found->animation;
    DbgMsg(kDPrintf) << caller << " - Image does not appear to be a MNG";
    return nullptr;
}
int32_t ITimeToUpdateAnimation(int32_t image, uint32_t now) {
    AnimatedImage* animation = Animation(image, "ITimeToUpdateAnimation");
    return animation && animation->TimeToUpdate(now);
}
int32_t IGetCurFrameDelay(int32_t image, uint32_t now) {
    AnimatedImage* animation = Animation(image, "IGetCurFrameDelay");
    // Without an animation the delay is the longest possible one, so a still image never counts as
    // due.
    return animation ? animation->GetCurFrameDelay(now) : INT32_MAX;
}
int32_t IGetFrameDelay(int32_t image) {
    AnimatedImage* animation = Animation(image, "IGetCurFrameDelay");
    return animation ? animation->GetFrameDelay() : INT32_MAX;
}

MgErr ICreateWindowImage(int32_t* image, WindHandle window) {
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    if (!made) return kErrNoMemory;
    made->kind = kWindowImage;
    made->window = window;
    return kErrNone;
}
void ISetImageWindow(int32_t image, WindHandle window) {
    Image* found = ValidateImage(image);
    if (found && found->kind == kWindowImage) found->window = window;
}
MgErr ICreateProcImage(ImageProc* procedure, uint32_t key, int32_t* image) {
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    if (!made) return kErrNoMemory;
    made->kind = kProcImage;
    // The state holds the key and otherwise starts empty. No kProcInit request is sent here.
    made->proc = {procedure, {key, {}}};
    return kErrNone;
}
MgErr ICreateSubImage(int32_t base, const Rect* part, int32_t* image) {
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    if (!made) return kErrNoMemory;
    made->kind = kSubImage;
    // The rectangle is copied, but the base is kept by number and its use isn't counted, so the
    // base has to outlive this image.
    made->part = {base, *part};
    return kErrNone;
}
MgErr ICreateAnimatedImage(AnimatedImage* animation, int32_t* image) {
    *image = 0;
    if (!animation) {
        DbgMsg(kDWarnInternal) << "please pass in an mngPtr";
        return kErrBadArg;
    }
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    if (!made) return kErrNoMemory;
    made->kind = kAnimatedImage;
    // The reference count isn't raised: the image takes over a reference of the caller's, which
    // IRelease drops. When this function fails, the caller still holds it.
    made->animation = animation;
    return kErrNone;
}

uint32_t IGetImageType(int32_t image) {
    const Image* found = ValidateImage(image);
    return found ? found->kind : uint32_t{kNoImage};
}
// Looks without reporting, so it may be asked about any number.
int32_t IIsImageInUse(int32_t image) {
    return FindImage(image) != nullptr;
}
uint32_t IGetImageDepth(int32_t image) {
    const Image* found = ValidateImage(image);
    if (!found) return 0;
    switch (found->kind) {
        case kIcon1:
        case kIconMask:
            return 1;
        case kIcon4:
            return 4;
        case kIcon8:
            return 8;
        case kPixmapImage:
            return static_cast<uint32_t>(found->pixmap.record->depth);
        case kPictureImage:
            return static_cast<uint32_t>(found->picture.record->depth);
        case kWindowImage:
            return static_cast<uint32_t>(WGetDepth(found->window));
        case kPrintPageImage:
            return static_cast<uint32_t>(found->printPage->depth);
        // Families, cursors, animations, procedures and parts of images have no single depth here
        // and answer 0.
        default:
            return 0;
    }
}
int32_t IGetRect(int32_t image, Rect* out) {
    const Image* found = ValidateImage(image);
    if (!found || !out) return 0;
    switch (found->kind) {
        case kIcon1:
        case kIcon4:
        case kIcon8:
        case kIconMask:
        case kIconFamily:
            *out = {0, 0, 32, 32};
            break;
        case kPixmapImage:
            *out = found->pixmap.record->bounds;
            break;
        case kSubImage:
            *out = found->part.bounds;
            break;
        case kPictureImage:
            *out = found->picture.record->bounds;
            break;
        case kProcImage: {
            ProcImageParams params = {};
            // The procedure writes its natural size straight into the caller's rectangle; the
            // answer on this path is 0.
            params.rect = out;
            IProcImageRequest(image, kProcNaturalRect, &params);
            return 0;
        }
        case kWindowImage:
            WGetContentRect(found->window, out);
            break;
        case kAnimatedImage:
            found->animation->GetBounds(out);
            break;
        case kPrintPageImage:
            *out = (*found->printPage->record)->page;
            break;
        default:
            break;
    }
    return 1;
}

// Goes through the whole table. The icons of a family count one by one, besides the family itself.
int32_t ICountImagesInUse() {
    int32_t count = 0;
    for (const Image& image : gImages) count += image.kind != kNoImage;
    return count;
}
// The highest number that can be valid, free records included: one image made in an empty table
// gives a size of 500 and a count of 1.
int32_t IGetImageTableSize() {
    return static_cast<int32_t>(gImages.size());
}
