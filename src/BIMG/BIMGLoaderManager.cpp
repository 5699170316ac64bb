/*
 * Keeps one registry, shared by all threads, of the loaders that exist. GetBIMGLoader searches it
 * and makes a loader when none fits; LoadFromImage and LoadPackedLibraryOf build on that to bring
 * an image into memory for an item, while FindImageOfItem just searches. The registry holds weak
 * references to find loaders by, and strong ones while there are users; when the last user goes,
 * an event drops the strong ones. Loaders are compared while the registry's mutex is held, which
 * takes each loader's own mutex too, so nothing may enter the registry while it holds a loader's
 * mutex.
 */
#include "BIMG/BIMGLoaderManager.h"

#include <algorithm>

#include "BIMG/BIMGLoader.h"
#include "archives/QXLibp.h"
#include "context/ContextService.h"
#include "execsys/CodeBlock.h"
#include "libraries/LibraryLoading.h"
#include "linker/CloseOperation.h"
#include "linker/FileLocator.h"
#include "linker/LinkObj.h"
#include "linker/LoadState.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "windows/EventQueue.h"
#include "windows/PostWork.h"

namespace {

using Loader = std::shared_ptr<BIMGLoader>;
struct Registry {
    std::mutex mutex;  // guards the other fields; no loader may be destroyed under it
    std::vector<std::weak_ptr<BIMGLoader>> all;
    std::vector<Loader> kept;  // one for each BIMGLoaderManagerUser
    int32_t users = 0;
};
// Made at the first call and never destroyed, so it stays valid for calls that come while static
// objects are being destroyed.
Registry& GetRegistry() {
    static Registry* const only = new Registry;
    return *only;
}

// Destroys a loader on another thread: its last holder may be one of its own tasks, for which the destructor waits.
void End(BIMGLoader* loader) {
    // The check is repeated where the posted work runs, since the lambda calls End again instead
    // of deleting.
    if (MultiThreadEngine::IsInWorkerTask())
        PostWork([loader] { End(loader); });
    else
        delete loader;
}

// Runs as an event; the four arguments are unused. Users are counted again here because a new one
// may have come since the event was posted, and then the loaders stay.
void DropUnused(uint64_t, uint64_t, uint64_t, uint64_t) {
    Registry& registry = GetRegistry();
    std::vector<Loader> dropped;
    const std::lock_guard hold(registry.mutex);
    if (!registry.users) dropped.swap(registry.kept);
    // The dropped loaders are destroyed here, after the lock is free.
}

// With a context, both the identity and its own names must agree. Without one the path alone
// decides, whatever the loader's context is, and two missing paths don't match. It works on a copy
// because a search for the file may replace the identity meanwhile.
bool IsOf(BIMGLoader& loader, const LinkIdentity& image) {
    const LinkIdentity its = loader.CopyIdentity();
    return image.GetContext() ? its.Matches(image) && !its.CompareOwnNames(image)
                              : its.GetPath() && image.GetPath() && !FPathCmp(its.GetPath(), image.GetPath());
}

}  // namespace

BIMGLoaderManagerUser::BIMGLoaderManagerUser() {
    const std::lock_guard hold(GetRegistry().mutex);
    GetRegistry().users++;
}
BIMGLoaderManagerUser::~BIMGLoaderManagerUser() {
    {
        // The lock must end before the event is posted: if posting fails, DropUnused is called
        // directly and locks the same mutex, which isn't recursive.
        const std::lock_guard hold(GetRegistry().mutex);
        if (--GetRegistry().users || GetRegistry().kept.empty()) return;
    }
    if (PostUserProcEvent(DropUnused, 0, 0, 0, 0, true)) DropUnused(0, 0, 0, 0);  // fails only while the engine ends
}

std::shared_ptr<BIMGLoader> GetBIMGLoader(const LinkIdentity& asked) {
    // An identity without a context is used as it stands when there is no main context to give it.
    const bool hasContext = asked.GetContext() || !GetMainContext();
    Registry& registry = GetRegistry();
    Loader found;
    // Declared before the lock, so it is emptied after it. A reference from lock() can become the
    // last one if other holders let go meanwhile. Destroying the loader under the mutex could then
    // hang: the destructor waits for tasks, and PrepareRefees needs this mutex.
    std::vector<Loader> passing;  // keeps loaders alive until the lock is free
    TryMgErr([&] {
        const std::lock_guard hold(registry.mutex);
        std::erase_if(registry.all, [](const std::weak_ptr<BIMGLoader>& one) { return one.expired(); });
        for (const std::weak_ptr<BIMGLoader>& one : registry.all) {
            passing.push_back(one.lock());
            if (!found && passing.back() && IsOf(*passing.back(), asked)) found = passing.back();
        }
        if (!found) {
            // The path's name alone chooses the class. The pointer is made from new, not
            // make_shared, because it needs End as its deleter.
            const LinkIdentity image = hasContext ? asked : asked.WithContext(GetMainContext()->GetNumber());
            if (QXLibpPathNameIsPackedLibrary(PathRef(image.GetPath())))
                found = Loader(new BIMGPPLLoader(image), End);
            else
                found = Loader(new BIMGAppLoader(image), End);
            registry.all.push_back(found);
        }
        // Without users the loader isn't kept here, and lives just as long as the caller or
        // somebody else holds it.
        if (registry.users && std::find(registry.kept.begin(), registry.kept.end(), found) == registry.kept.end())
            registry.kept.push_back(found);
    });
    return found;
}

void RemoveBIMGLoader(const LinkIdentity& image) {
    Registry& registry = GetRegistry();
    std::vector<Loader> passing;
    const std::lock_guard hold(registry.mutex);
    // Whoever holds the old loader may go on using it. The references in passing also keep loaders
    // erased from kept alive until the lock is free.
    std::erase_if(registry.all, [&](const std::weak_ptr<BIMGLoader>& one) {
        passing.push_back(one.lock());
        return !passing.back() || IsOf(*passing.back(), image);
    });
    std::erase_if(registry.kept, [&](const Loader& one) { return IsOf(*one, image); });
}

bool UsesImages() {
    return GetSetting("LoadFromBIMGIfPresent");
}

MgErr LoadFromImage(const LinkIdentity& image, const LinkIdentity& item, LoadState& load, bool* fallback) {
    *fallback = !UsesImages();
    // 0 alone doesn't mean that this call loaded anything: the image may be there already, or
    // *fallback may be set because images are switched off.
    if (*fallback || LookupLinkObj(image, kAnyLinkKind)) return kErrNone;
    // Must exist before GetBIMGLoader is called, so that the registry keeps the loader beyond this
    // call.
    const BIMGLoaderManagerUser user;
    const Loader loader = GetBIMGLoader(image);
    if (!loader) return kErrNoMemory;
    // The flags are restored after errors too. Loading needed libraries comes back here with the
    // same load state, so each level must leave it as it was.
    const uint64_t before = load.flags;
    if (loader->IsPackedLibrary()) load.flags |= kLoadPackedLibrary;
    const MgErr err = loader->LoadAndWait(item, load, fallback);
    load.flags = before;
    return err;
}

MgErr LoadPackedLibraryOf(const LinkIdentity& item, LoadState& load) {
    PathRef library;
    bool fallback;
    if (!FIsAPath(item.GetPath())) return kErrNone;
    // An error here means that the path leads into no packed library, which is no failure for the
    // caller.
    if (QXLibpDivideQXLibpPath(RealPath(item), &library, nullptr)) return kErrNone;
    const LinkIdentity image = LinkIdentity::InitFromPath(AutoPath(library), item.GetContext());
    // Noted before loading, because afterwards nothing tells whether this call brought the library
    // in. A library that was there before is never closed below.
    const bool wasThere = LookupLinkObj(image, kAnyLinkKind);
    if (const MgErr err = LoadFromImage(image, item, load, &fallback)) return err;
    // Items that are loaded one by one need the library all the same.
    if (fallback && !item.Matches(image) && library.IsFile() && !LookupLinkObj(image, kAnyLinkKind)) {
        MgErr err = kErrNone;
        LoadQXLibraryFile(&err, image, load);
        if (err) return err;
    }
    // A library without the item is closed again: the right build may take its place.
    LinkObj* const loaded =
        wasThere || LookupLinkObj(item, kAnyLinkKind) ? nullptr : LookupLinkObj(image, kAnyLinkKind);
    if (loaded) RequestDeferredClose(*loaded);
    return kErrNone;
}

// Makes no loader. A loader whose path is still empty is passed over, and the first image that
// contains the path wins.
std::shared_ptr<BIMGLoader> FindImageOfItem(const PathRef& path) {
    Registry& registry = GetRegistry();
    std::vector<Loader> passing;
    const std::lock_guard hold(registry.mutex);
    for (const std::weak_ptr<BIMGLoader>& one : registry.all) {
        passing.push_back(one.lock());
        const LinkIdentity its = passing.back() ? passing.back()->CopyIdentity() : LinkIdentity();
        const PathRef image(its.GetPath());
        if (image.Depth() && path.IsWithin(image)) return passing.back();
    }
    return nullptr;
}
MgErr OpenImageItem(const PathRef& path, uint32_t* file) {
    *file = 0;
    if (QXLibpPathInQXLibp(path)) return QXLibpOpenItemResFile(path, 0, file, nullptr);
    // The resources must be loaded before an item can be opened. When no image is found, err is
    // set, so the null pointer isn't used in the last line.
    const Loader image = FindImageOfItem(path);
    const MgErr err = image ? image->LoadTo(BIMGLoader::kAllResources) : MgErr{kErrNotFound};
    return err ? err : image->OpenItemResourceFile(path, file);
}
