#include "mgcore/QXResChain.h"

#include "qxrt/Errors.h"
#include "qxrt/Resources.h"

// Asks the files in their order, and takes the first answer other than "not found".
template <class Out, class Ask>
static MgErr AskEach(const std::vector<ResChain*>& files, Out* out, Ask ask) {
    if (!out) return kErrBadArg;
    *out = {};
    for (ResChain* file : files) {
        const MgErr err = ask(file);
        if (err != kErrNotInFile) return err;
    }
    return kErrNotInFile;
}

MgErr QXResChain::Close() {
    MgErr result = kErrNone;
    for (ResChain* file : m_files) {
        const MgErr err = m_ownsThem ? file->Close() : kErrNone;
        if (!result && err != kResFileStaysOpen) result = err;
    }
    m_files.clear();
    return result;
}

MgErr QXResChain::Get(uint32_t type, int32_t id, Resource** resource) {
    return AskEach(m_files, resource, [&](ResChain* file) { return file->Get(type, id, resource); });
}
MgErr QXResChain::Has(uint32_t type, int32_t id, int32_t* has) {
    return AskEach(m_files, has, [&](ResChain* file) { return file->Has(type, id, has); });
}
MgErr QXResChain::GetNamed(uint32_t type, ConstPStr name, Resource** resource) {
    return AskEach(m_files, resource, [&](ResChain* file) { return file->GetNamed(type, name, resource); });
}
MgErr QXResChain::IsLoaded(uint32_t type, int32_t id, uint8_t* loaded) {
    return AskEach(m_files, loaded, [&](ResChain* file) { return file->IsLoaded(type, id, loaded); });
}
MgErr QXResChain::GetIndPStrPtr(PStr* string, int32_t id, int32_t index, uint32_t listType) {
    return AskEach(m_files, string, [&](ResChain* file) { return file->GetIndPStrPtr(string, id, index, listType); });
}
MgErr QXResChain::FindByHandle(UHandle, Resource** resource) {
    *resource = nullptr;
    return kErrNotInFile;
}
