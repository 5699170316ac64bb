#include "mgcore/NULLResFile.h"

#include "mgcore/DebugStream.h"
#include "qxrt/Resources.h"

template <class... Out>
static MgErr Fail(MgErr err, Out*... out) {
    ((*out = {}), ...);
    return err;
}

MgErr NULLResFile::Close() { return kErrNotResFile; }
MgErr NULLResFile::Get(uint32_t, int32_t, Resource** resource) { return Fail(kErrNotResFile, resource); }
MgErr NULLResFile::Has(uint32_t, int32_t, int32_t* has) { return Fail(kErrNotResFile, has); }
MgErr NULLResFile::GetNamed(uint32_t, ConstPStr, Resource** resource) { return Fail(kErrNotResFile, resource); }
MgErr NULLResFile::IsLoaded(uint32_t, int32_t, uint8_t* loaded) { return Fail(kErrResNotFound, loaded); }
MgErr NULLResFile::GetIndPStrPtr(PStr* string, int32_t, int32_t, uint32_t) { return Fail(kErrNotResFile, string); }
MgErr NULLResFile::FindByHandle(UHandle, Resource** resource) { return Fail(kErrResNotFound, resource); }
MgErr NULLResFile::RUpdateFile() { return kErrNotResFile; }
MgErr NULLResFile::AddCopy(const void*, uint32_t, uint32_t, int32_t, ConstPStr) { return kErrNotResFile; }
MgErr NULLResFile::Add(UHandle, uint32_t, int32_t, ConstPStr) { return kErrNotResFile; }
MgErr NULLResFile::ReplaceFromPtr(const void*, uint32_t, uint32_t, int32_t) { return kErrNotResFile; }
MgErr NULLResFile::ReplaceFromHandle(UHandle, uint32_t, int32_t) { return kErrNotResFile; }
MgErr NULLResFile::Remove(Resource*) { return kErrNotResFile; }
MgErr NULLResFile::Count(uint32_t, int32_t* count) { return Fail(kErrNotResFile, count); }
MgErr NULLResFile::CountTypes(int32_t* count) { return Fail(kErrNotResFile, count); }
MgErr NULLResFile::GetInd(uint32_t, int32_t, Resource** resource) { return Fail(kErrNotResFile, resource); }
MgErr NULLResFile::GetIndType(uint32_t* type, int32_t) { return Fail(kErrNotResFile, type); }
int32_t NULLResFile::UniqueID(uint32_t) { return kErrNotResFile; }
MgErr NULLResFile::RGetModDate(Path, uint32_t*, int32_t*) { return kErrNotResFile; }
MgErr NULLResFile::GetFileAttrs(uint32_t* attributes) { return Fail(kErrNotResFile, attributes); }
MgErr NULLResFile::RSetFileAttrs(uint32_t) { return kErrNotResFile; }
MgErr NULLResFile::RPreAllocFile(uint32_t) { return kErrNoPermission; }
MgErr NULLResFile::TakeMemImage(UHandle* image) { return Fail(kErrNoPermission, image); }
MgErr NULLResFile::RGetMemFileHandle(UHandle* image) { return Fail(kErrNoPermission, image); }

MgErr NULLResource::Release() {
    DbgMsg(kDWarnInternal) << "Releasing a non-resource";
    return kErrResNotFound;
}
MgErr NULLResource::Changed() { return kErrResNotFound; }
MgErr NULLResource::Detach() { return kErrResNotFound; }
MgErr NULLResource::SetAttrs(uint32_t) { return kErrResNotFound; }
MgErr NULLResource::Size(uint32_t* size) {
    *size = UINT32_MAX;
    return kErrResNotFound;
}
MgErr NULLResource::GetInfo(int32_t*, uint32_t*, PStr name) {
    if (name) *name = 0;
    return kErrResNotFound;
}
MgErr NULLResource::GetAttrs(uint32_t* attributes) { return Fail(kErrResNotFound, attributes); }
UHandle NULLResource::GetHandle() { return nullptr; }
void NULLResource::DropData() {}
uint32_t NULLResource::DataSize() { return 0; }
uint8_t* NULLResource::DataPtr() { return nullptr; }
bool NULLResource::OwnsHandle(UHandle) { return false; }
