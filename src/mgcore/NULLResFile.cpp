/*
 * Answers calls on an absent file or resource with an error code or an empty value, and keeps no
 * state between calls. Operations that have results mostly go through Fail, which clears them
 * before it returns the code, so that a caller who ignores the error finds null or 0. The code
 * depends on the operation: most file operations give kErrWrongFileType, IsLoaded and FindByHandle
 * give kErrNotInFile, and those for preallocation and memory images give kErrNoPermission.
 * Operations on a resource that return an MgErr give kErrNotInFile.
 */
#include "mgcore/NULLResFile.h"

#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"

// Assigns an empty value to each output, whatever its type, so one helper serves pointers and
// numbers. None of the pointers may be null.
template <class... Out>
static MgErr Fail(MgErr err, Out*... out) {
    ((*out = {}), ...);
    return err;
}

MgErr NULLResFile::Close() { return kErrWrongFileType; }
MgErr NULLResFile::Get(uint32_t, int32_t, Resource** resource) { return Fail(kErrWrongFileType, resource); }
MgErr NULLResFile::Has(uint32_t, int32_t, int32_t* has) { return Fail(kErrWrongFileType, has); }
MgErr NULLResFile::GetNamed(uint32_t, ConstPStr, Resource** resource) { return Fail(kErrWrongFileType, resource); }
MgErr NULLResFile::IsLoaded(uint32_t, int32_t, uint8_t* loaded) { return Fail(kErrNotInFile, loaded); }
MgErr NULLResFile::GetIndPStrPtr(PStr* string, int32_t, int32_t, uint32_t) { return Fail(kErrWrongFileType, string); }
MgErr NULLResFile::FindByHandle(UHandle, Resource** resource) { return Fail(kErrNotInFile, resource); }
MgErr NULLResFile::RUpdateFile() { return kErrWrongFileType; }
MgErr NULLResFile::AddCopy(const void*, uint32_t, uint32_t, int32_t, ConstPStr) { return kErrWrongFileType; }
MgErr NULLResFile::Add(UHandle, uint32_t, int32_t, ConstPStr) { return kErrWrongFileType; }
MgErr NULLResFile::ReplaceFromPtr(const void*, uint32_t, uint32_t, int32_t) { return kErrWrongFileType; }
MgErr NULLResFile::ReplaceFromHandle(UHandle, uint32_t, int32_t) { return kErrWrongFileType; }
MgErr NULLResFile::Remove(Resource*) { return kErrWrongFileType; }
MgErr NULLResFile::Count(uint32_t, int32_t* count) { return Fail(kErrWrongFileType, count); }
MgErr NULLResFile::CountTypes(int32_t* count) { return Fail(kErrWrongFileType, count); }
MgErr NULLResFile::GetInd(uint32_t, int32_t, Resource** resource) { return Fail(kErrWrongFileType, resource); }
MgErr NULLResFile::GetIndType(uint32_t* type, int32_t) { return Fail(kErrWrongFileType, type); }
int32_t NULLResFile::UniqueID(uint32_t) { return kErrWrongFileType; }
// Neither result is written, so the caller must look at the error before reading them.
MgErr NULLResFile::RGetModDate(Path, uint32_t*, int32_t*) { return kErrWrongFileType; }
MgErr NULLResFile::GetFileAttrs(uint32_t* attributes) { return Fail(kErrWrongFileType, attributes); }
MgErr NULLResFile::RSetFileAttrs(uint32_t) { return kErrWrongFileType; }
MgErr NULLResFile::RPreAllocFile(uint32_t) { return kErrNoPermission; }
MgErr NULLResFile::TakeMemImage(UHandle* image) { return Fail(kErrNoPermission, image); }
MgErr NULLResFile::RGetMemFileHandle(UHandle* image) { return Fail(kErrNoPermission, image); }

MgErr NULLResource::Release() {
    DbgMsg(kDWarnInternal) << "Releasing a non-resource";
    return kErrNotInFile;
}
MgErr NULLResource::Changed() { return kErrNotInFile; }
MgErr NULLResource::Detach() { return kErrNotInFile; }
MgErr NULLResource::SetAttrs(uint32_t) { return kErrNotInFile; }
// The largest number instead of 0, so that the answer differs from that of an empty resource.
// DataSize answers 0 all the same.
MgErr NULLResource::Size(uint32_t* size) {
    *size = UINT32_MAX;
    return kErrNotInFile;
}
// The name may be null. Otherwise its first byte becomes 0, while the ID and the type stay as they
// were.
MgErr NULLResource::GetInfo(int32_t*, uint32_t*, PStr name) {
    if (name) *name = 0;
    return kErrNotInFile;
}
MgErr NULLResource::GetAttrs(uint32_t* attributes) { return Fail(kErrNotInFile, attributes); }
UHandle NULLResource::GetHandle() { return nullptr; }
void NULLResource::DropData() {}
uint32_t NULLResource::DataSize() { return 0; }
uint8_t* NULLResource::DataPtr() { return nullptr; }
// False even for null, although null is what GetHandle answers.
bool NULLResource::OwnsHandle(UHandle) { return false; }
