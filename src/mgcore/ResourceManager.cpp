#include "mgcore/ResourceManager.h"

#include <memory>

#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/NULLResFile.h"
#include "mgcore/PathManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/QXResChain.h"
#include "mgcore/ResFileFactory.h"
#include "mgcore/ResourceManagerPriv.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/qxresfile.h"
#include "qxrt/Errors.h"

CookieJar<ResClassStorage> gResFileMap;
ThMutex gResourceUseMutex;

namespace {

NULLResFile gNULLResFile;
NULLResource gNULLResource;

class ResourceManager_Service final : public RefcountedServiceObject_T<ResourceManager_Service> {
    const char* GetName() const override { return "ResourceManager"; }
    void GetDependencies(IServiceDependencyList& list) override {
        // The registry starts these three before this service and releases them after it.
        for (IServiceObject* service : {GetMemoryManagerService(), GetPathManagerService(), GetFileManagerService()})
            list.Add(service);
    }
    MgErr Initialize() override {
        // The first failure ends the start, and its error becomes the result of the service. Files
        // can be opened only after all three steps, as a new file needs a place in the map.
        if (const MgErr err = gResFileMap.Create()) return err;
        if (const MgErr err = ThMutexCreate(&gResourceUseMutex, "ResourceUse")) return err;
        return ResFileFactory::Start();
    }
    MgErr Uninitialize() override {
        if (gResFileMap.JarSize()) DbgMsg(kDWarnInternal) << "The Resource Manager is being shut down with open files!";
        gResFileMap.Dispose();
        ResFileFactory::Stop();
        ThMutexDestroy(gResourceUseMutex);
        gResourceUseMutex = nullptr;
        return kErrNone;
    }
};

// Makes a number for a new file, or destroys the file when that fails.
MgErr NumberOf(ResFile* file, uint32_t* number) {
    *number = RegisterResFile(file);
    // Without a number no caller could ever close the file, so it is closed here. An object whose
    // Close answers kResFileStaysOpen is still in use elsewhere and must not be deleted.
    if (*number) return kErrNone;
    if (file->Close() != kResFileStaysOpen) delete file;
    return kErrNoMemory;
}

// Files of built applications find their handles themselves.
Resource* FindResource(UHandle data) {
    if (Resource* found = QXResFile::FindInAnyFile(data)) return found;
    // The list is a copy of the numbers, and each is looked up again on its own. The search ends
    // at the first file or chain that knows the handle.
    CookieList numbers;
    gResFileMap.GetCookieList(&numbers);
    Resource* found = nullptr;
    for (int32_t i = 0; i < CookieListCount(&numbers) && !found; ++i)
        FindResChain(CookieListGetAt(&numbers, i))->FindByHandle(data, &found);
    // The list must be disposed of on both outcomes, so the loop ends by its condition and not by
    // a return.
    CookieListDispose(&numbers);
    return found ? found : &gNULLResource;
}

// Shared end of the getters. On an error resource may still be null, so it isn't touched and *data
// becomes null. A resource that was found but has no handle counts as lack of memory, so success
// always comes with a handle that isn't null.
MgErr HandleOf(MgErr err, Resource* resource, UHandle* data) {
    *data = err ? nullptr : resource->GetHandle();
    if (err) return err;
    return *data ? kErrNone : kErrNoMemory;
}

}  // namespace

IServiceObject* GetResourceManagerService() {
    return ResourceManager_Service::Instance();
}

ResChain* FindResChain(uint32_t fileOrChain) {
    ResClassStorage found;
    return gResFileMap.GetCookieInfo(fileOrChain, &found) ? &gNULLResFile : found.object;
}

ResFile* FindResFile(uint32_t file) {
    ResClassStorage found;
    // The kind must be tested before the cast below: an entry of kind kChain may hold a
    // QXResChain, which is no ResFile.
    if (gResFileMap.GetCookieInfo(file, &found) || found.kind != ResClassStorage::kFile) return &gNULLResFile;
    return static_cast<ResFile*>(found.object);
}

uint32_t RegisterResFile(ResFile* file) {
    return gResFileMap.NewCookie({ResClassStorage::kFile, file});
}

MgErr ROpenFile(Path path, uint32_t permission, uint32_t* file, uint32_t* type, uint32_t* creator) {
    if (!file) return kErrBadArg;
    *file = 0;
    ResFile* opened = nullptr;
    const MgErr err = ResFileFactory::ROpenFile(path, permission, &opened, type, creator);
    // On an error nothing is registered and *file stays 0. After a success NumberOf is responsible
    // for the opened object, even if it can't get a number.
    return err ? err : NumberOf(opened, file);
}

MgErr ROpenFileNoCache(UHandle image, uint32_t permission, uint32_t* file, uint32_t* type, uint32_t* creator) {
    if (!file) return kErrBadArg;
    *file = 0;
    ResFile* opened = nullptr;
    const MgErr err = ResFileFactory::ROpenFileNoCache(image, permission, &opened, type, creator);
    return err ? err : NumberOf(opened, file);
}

MgErr ROpenFileOrApp(Path path, uint32_t permission, uint32_t* file) {
    if (!file) return kErrBadArg;
    *file = 0;
    ResFile* opened = nullptr;
    const MgErr err = ResFileFactory::ROpenFileOrApp(path, permission, &opened);
    return err ? err : NumberOf(opened, file);
}

MgErr RCreateMemFile(uint32_t* file, uint32_t creator, uint32_t type) {
    if (!file) return kErrBadArg;
    *file = 0;
    ResFile* made = nullptr;
    const MgErr err = ResFileFactory::RCreateMemFile(creator, type, &made);
    return err ? err : NumberOf(made, file);
}

MgErr RCreateFile(Path path, int32_t replace, uint32_t creator, uint32_t type, uint32_t permissions) {
    return ResFileFactory::RCreateFile(path, replace != 0, creator, type, permissions);
}

MgErr RChain(uint32_t* chain, int32_t count, const uint32_t* files) {
    // A null list is accepted when count is 0 or less; the result is then a chain without members.
    if (!chain || (count > 0 && !files)) return kErrBadArg;
    *chain = 0;
    return TryMgErr([&]() -> MgErr {
        std::vector<ResChain*> members;
        for (int32_t i = 0; i < count; ++i) {
            ResFile* file = FindResFile(files[i]);
            // Unknown numbers and numbers of chains are left out, and the call still succeeds.
            // With files 5, 99 and 7, where 99 is unknown, the chain has two members, in the order
            // 5, 7.
            if (file == &gNULLResFile) {
                DbgMsg(kDWarn) << "RChain called with RsrcFile that is not in map.";
            } else {
                members.push_back(file);
            }
        }
        // The pointer owns the chain until the map has taken its number. If NewCookie answers 0 or
        // something throws before release, the chain is destroyed; its member files are not
        // registered or closed here.
        auto made = std::make_unique<QXResChain>(std::move(members), false);
        *chain = gResFileMap.NewCookie({ResClassStorage::kChain, made.get()});
        if (!*chain) return kErrNoMemory;
        made.release();
        return kErrNone;
    });
}

// Doesn't destroy the file that a reader has registered.
MgErr RCloseChain(uint32_t chain) {
    if (FindResFile(chain) != &gNULLResFile) return RCloseFile(chain);  // saves its changes
    ResClassStorage closed;
    // The number is removed first, then the object is deleted. For a file that a reader has
    // registered the cast gives null, and deleting null does nothing. An unknown number is
    // ignored, and the result is still 0.
    if (!gResFileMap.DisposeCookie(chain, &closed)) delete dynamic_cast<QXResChain*>(closed.object);
    return kErrNone;
}

MgErr RCloseFile(uint32_t file) {
    ResFile* closing = FindResFile(file);
    // The number may be that of a chain, which is closed all the same, but the caller gets
    // kErrWrongFileType. The two functions can't call each other endlessly: RCloseChain comes back
    // here only for numbers that FindResFile knows.
    if (closing == &gNULLResFile) {
        RCloseChain(file);
        return kErrWrongFileType;
    }
    const MgErr err = closing->Close();
    // GetFileAttrs serves as a test whether the file is still open after a failed Close; the
    // attributes themselves aren't used. If it answers 0, the number stays valid and the caller
    // can try again. If it fails too, the file is given up below and the error is returned.
    uint32_t attributes = 0;
    // The file stays open, and keeps its changes.
    if (err && err != kResFileStaysOpen && !closing->GetFileAttrs(&attributes)) return err;
    gResFileMap.DisposeCookie(file);
    // The number is gone, but the object lives on for its other users, so it must not be deleted.
    if (err == kResFileStaysOpen) return kErrNone;
    delete closing;
    return err;
}

MgErr RUpdateFile(uint32_t file) {
    return FindResFile(file)->RUpdateFile();
}

MgErr RGetFileTypeCreator(Path path, uint32_t* type, uint32_t* creator) {
    return ResFileFactory::RGetFileTypeCreator(path, type, creator);
}

MgErr RGetModDate(Path path, uint32_t file, uint32_t* date, int32_t* readOnly) {
    if (!path) return kErrBadArg;
    // The path is required even with a number. File 0 means that no open file is asked, and the
    // factory answers for the path alone.
    if (file) return FindResFile(file)->RGetModDate(path, date, readOnly);
    return ResFileFactory::RGetModDate(path, date, readOnly);
}

MgErr RGetFileAttrs(uint32_t file, uint32_t* attributes) {
    return attributes ? FindResFile(file)->GetFileAttrs(attributes) : MgErr{kErrBadArg};
}
MgErr RSetFileAttrs(uint32_t file, uint32_t attributes) {
    return FindResFile(file)->RSetFileAttrs(attributes);
}
MgErr RTakeMemFileHandle(uint32_t file, UHandle* image) {
    return image ? FindResFile(file)->TakeMemImage(image) : MgErr{kErrBadArg};
}
MgErr RGetMemFileHandle(uint32_t file, UHandle* image) {
    return FindResFile(file)->RGetMemFileHandle(image);
}

MgErr RGet(uint32_t file, uint32_t type, int32_t id, UHandle* data) {
    if (!data) return kErrBadArg;
    Resource* resource = nullptr;
    // The lock lasts until HandleOf has taken the handle. Otherwise another thread could release
    // or remove the resource between the two steps.
    QuietLock lock(gResourceUseMutex);
    const MgErr err = FindResChain(file)->Get(type, id, &resource);
    return HandleOf(err, resource, data);
}

MgErr RGetString(uint32_t file, int32_t id, UHandle* data) {
    return RGet(file, FourCC("STR "), id, data);
}

MgErr RGetNamed(uint32_t file, uint32_t type, ConstPStr name, UHandle* data) {
    if (!data || !name) return kErrBadArg;
    Resource* resource = nullptr;
    QuietLock lock(gResourceUseMutex);
    const MgErr err = FindResChain(file)->GetNamed(type, name, &resource);
    return HandleOf(err, resource, data);
}

MgErr RGetInd(uint32_t file, uint32_t type, int32_t index, UHandle* data) {
    if (!data) return kErrBadArg;
    Resource* resource = nullptr;
    QuietLock lock(gResourceUseMutex);
    // An index counts within a single file, so the number of a chain isn't accepted here, unlike
    // in RGet and RGetNamed.
    const MgErr err = FindResFile(file)->GetInd(type, index, &resource);
    return HandleOf(err, resource, data);
}

int32_t RIsLoaded(uint32_t file, uint32_t type, int32_t id) {
    // The error of the call is dropped, so the caller can't tell a failure from a resource that
    // isn't loaded.
    uint8_t loaded = 0;
    FindResChain(file)->IsLoaded(type, id, &loaded);
    return loaded;
}

MgErr RHasResource(uint32_t file, uint32_t type, int32_t id, int32_t* has) {
    return has ? FindResChain(file)->Has(type, id, has) : MgErr{kErrBadArg};
}
MgErr RCount(uint32_t file, uint32_t type, int32_t* count) {
    return count ? FindResFile(file)->Count(type, count) : MgErr{kErrBadArg};
}
MgErr RCountTypes(uint32_t file, int32_t* count) {
    return count ? FindResFile(file)->CountTypes(count) : MgErr{kErrBadArg};
}
MgErr RGetIndType(uint32_t file, uint32_t* type, int32_t index) {
    return type ? FindResFile(file)->GetIndType(type, index) : MgErr{kErrBadArg};
}
int32_t RUniqueID(uint32_t file, uint32_t type) {
    return FindResFile(file)->UniqueID(type);
}

MgErr RAdd(UHandle data, uint32_t file, uint32_t type, int32_t id, ConstPStr name) {
    return FindResFile(file)->Add(data, type, id, name);
}

// All checks come before the resource gives up its data.
MgErr RRemove(UHandle data, uint32_t file) {
    QuietLock lock(gResourceUseMutex);
    Resource *resource = FindResource(data), *held = nullptr;
    ResFile* from = FindResFile(file);
    uint32_t attributes = 0, fileAttributes = 0;
    if (const MgErr err = resource->GetAttrs(&attributes)) return err;
    if (const MgErr err = from->GetFileAttrs(&fileAttributes)) return err;
    // The handle may belong to another open file, since FindResource searches them all. Only a
    // resource that this very file knows under the handle may be removed from it.
    if (from->FindByHandle(data, &held) || held != resource) return kErrNotInFile;
    // Either mark is enough to refuse. Attributes of 10, for example, are 2 and 8: 10 & 8 is 8, so
    // the resource is protected and keeps its data.
    if (attributes & kResProtected || fileAttributes & kResMapReadOnly) return kErrNoPermission;
    resource->DropData();
    return from->Remove(resource);
}

MgErr RGetInfo(UHandle data, int32_t* id, uint32_t* type, PStr name) {
    return FindResource(data)->GetInfo(id, type, name);
}
MgErr RGetAttrs(UHandle data, uint32_t* attributes) {
    return attributes ? FindResource(data)->GetAttrs(attributes) : MgErr{kErrBadArg};
}
MgErr RSetAttrs(UHandle data, uint32_t attributes) {
    return FindResource(data)->SetAttrs(attributes);
}
MgErr RSize(UHandle data, uint32_t* size) {
    return size ? FindResource(data)->Size(size) : MgErr{kErrBadArg};
}
MgErr RChanged(UHandle data) {
    return FindResource(data)->Changed();
}
MgErr RRelease(UHandle data) {
    QuietLock lock(gResourceUseMutex);
    return FindResource(data)->Release();
}
MgErr RDetach(UHandle data) {
    QuietLock lock(gResourceUseMutex);
    Resource* resource = FindResource(data);
    const MgErr err = resource->Detach();
    // After a successful detach nothing else deletes the Resource object, so it is done here,
    // still under the lock. After a failure the object must stay, because its file goes on using
    // it.
    if (!err) delete resource;
    return err;
}
