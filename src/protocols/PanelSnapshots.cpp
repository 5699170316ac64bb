// Pictures of panels for web pages. They are made on the UI thread. Requests for the same picture wait for it
// meanwhile, and for some time afterwards all requests get that picture.
#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <list>

#include "QXManager/ImageFiles.h"
#include "context/ContextService.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Time.h"
#include "panel/VIPanelImage.h"
#include "protocols/PanelService.h"
#include "protocols/ServedVIs.h"
#include "server/Above.h"
#include "server/WebServer.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "windows/Windows.h"

namespace {

enum Format : uint32_t { kPNG = 1, kJPEG = 2 };

class ImageSpec final : public Counted {
public:
    std::string viName;
    uint32_t format = kPNG, depth = 0, quality = 0, compression = 0;  // depth 0: the screen's depth
    bool isWhole = false;

    bool Equals(const ImageSpec& other) const {
        return format == other.format && depth == other.depth && isWhole == other.isWhole && viName == other.viName &&
               (format == kPNG ? compression == other.compression : quality == other.quality);
    }

    // The following are set before other threads may see the picture.
    std::string data;
    std::string ownName;  // the VI's name, however the request has written it
    PathRef ownPath;

    // The following are guarded by the mutex of the cache.
    enum { kIsMade, kIsThere, kHasFailed } state = kIsMade;
    int64_t madeMs = 0;      // a time of MonotonicMs()
    VIAccessList allowedBy;  // the access list that last allowed the picture
};

struct ImageCache {
    std::mutex mutex;
    std::condition_variable changed;
    std::list<Held<ImageSpec>> images;  // the last used image comes first
};
ImageCache& TheCache() {
    static ImageCache& cache = *new ImageCache;
    return cache;
}

bool IsOld(const ImageSpec& image) {
    return image.state == ImageSpec::kIsThere &&
           MonotonicMs() - image.madeMs > GetWebServerSettings()->snapshotTimeoutMs;
}
bool MayBeShown(ImageSpec& image) {
    const VIAccessList now = PanelVIAccess();
    if (image.allowedBy == now) return true;
    if (!VIAccessAllowed(now, image.ownName, AutoPath(image.ownPath))) return false;
    image.allowedBy = now;
    return true;
}

MgErr RenderSnapshot(ImageSpec& image) {
    constexpr int32_t kDeepest = 24;
    VirtualInstrument* const vi = FPFindVIByRemoteName(GetMainContextNumber(), image.viName);
    if (!vi || vi->flags3 & vi3DisposingVI || !WStartUserInterface()) return kErrBadArg;
    const LinkIdentity& identity = vi->GetMasterVI()->Identity();
    image.ownName = identity.GetDisplayString();
    image.ownPath = PathRef(identity.GetPath());
    if (!MayBeShown(image)) return kErrForbidden;
    const VIHold hold(*vi);
    ImageFileOptions file;
    file.isJPEG = image.format == kJPEG;
    file.depth = image.depth ? int32_t(image.depth) : std::min(WGetDepth(nullptr), kDeepest);
    file.quality = int32_t(image.quality);
    file.compression = int32_t(image.compression);
    PanelImageOptions options;
    options.isWhole = image.isWhole;
    options.isNeverEmpty = true;
    options.depth = file.depth;
    int32_t picture = 0;
    if (const MgErr err = GetVIPanelImage(*vi, options, &picture)) return err;
    const MgErr err = picture ? IImageToFile(picture, file, &image.data) : MgErr{kErrBadArg};
    if (picture) IRelease(picture);
    return err;
}

// Finds a picture, or makes it; null when that fails. When another request is making the same picture, this one waits
// for it, but not on the UI thread, which has to make it.
Held<ImageSpec> Get(const Held<ImageSpec>& wanted) {
    ImageCache& cache = TheCache();
    std::unique_lock lock(cache.mutex);
    const auto found = std::find_if(cache.images.begin(), cache.images.end(),
                                    [&](const Held<ImageSpec>& one) { return one->Equals(*wanted) && !IsOld(*one); });
    if (found != cache.images.end() && ((*found)->state == ImageSpec::kIsThere || !IsUIThreadContext())) {
        const Held<ImageSpec> image = *found;
        cache.images.splice(cache.images.begin(), cache.images, found);
        cache.changed.wait(lock, [&] { return image->state != ImageSpec::kIsMade; });
        return image->state == ImageSpec::kIsThere && MayBeShown(*image) ? image : Held<ImageSpec>();
    }
    cache.images.push_front(wanted);
    lock.unlock();
    MgErr err = CallOnUIThread([&]() -> MgErr { return TryMgErr([&] { return RenderSnapshot(*wanted); }); });
    lock.lock();
    wanted->state = err ? ImageSpec::kHasFailed : ImageSpec::kIsThere;
    wanted->madeMs = MonotonicMs();
    if (err) cache.images.remove_if([&](const Held<ImageSpec>& one) { return one.get() == wanted.get(); });
    cache.changed.notify_all();
    return err ? Held<ImageSpec>() : wanted;
}

}  // namespace

void* SnapshotAcquire(const char* viName, const uint32_t* format, const uint32_t* depth, const uint32_t* jpegQuality,
                      const uint32_t* pngCompression, const uint32_t* wholePanel, uint32_t) {
    constexpr size_t kLongest = 255;
    constexpr uint32_t kDepths[] = {0, 1, 4, 8, 24};
    if (!viName || strnlen(viName, kLongest + 1) > kLongest) return nullptr;
    Held<ImageSpec> image;
    const MgErr err = TryMgErr([&] {
        const auto settings = GetWebServerSettings();
        const auto its = [](const uint32_t* given, int32_t usual) { return given ? *given : uint32_t(usual); };
        const auto wanted = Held<ImageSpec>::Adopt(new ImageSpec);
        wanted->viName = viName;
        wanted->format = its(format, settings->makesJpegs ? kJPEG : kPNG);
        wanted->depth = its(depth, settings->colorDepth);
        if (wanted->depth == 16 || wanted->depth == 32) wanted->depth = 24;  // pages show them alike
        wanted->quality = std::min(its(jpegQuality, settings->jpegQuality), 100u);
        wanted->compression = its(pngCompression, settings->pngCompression);
        wanted->isWhole = its(wholePanel, settings->showsWholePanels);
        const bool isKnown = (wanted->format == kPNG || wanted->format == kJPEG) &&
                             std::count(std::begin(kDepths), std::end(kDepths), wanted->depth);
        if (isKnown) image = Get(wanted);
    });
    if (err || !image) return nullptr;
    image->AddRef();
    return image.get();
}
uint32_t SnapshotGetData(void* snapshot, const void** bytes) {
    const auto* const image = static_cast<const ImageSpec*>(snapshot);
    if (!image) return 0;
    if (bytes) *bytes = image->data.data();
    return static_cast<uint32_t>(image->data.size());
}
void SnapshotRelease(void* snapshot) {
    if (snapshot) static_cast<const ImageSpec*>(snapshot)->Release();
    ImageCache& cache = TheCache();
    std::list<Held<ImageSpec>> old;  // freed after the lock is released
    const std::lock_guard lock(cache.mutex);
    for (auto one = cache.images.begin(); one != cache.images.end();) {
        const auto next = std::next(one);
        if (IsOld(**one)) old.splice(old.end(), cache.images, one);
        one = next;
    }
}
