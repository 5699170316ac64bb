#include "BIMG/ImageLoadSource.h"

#include "execsys/CodeBlock.h"
#include "linker/LoadState.h"
#include "saveload/CodeLoading.h"
#include "tdcore/QXData.h"
#include "vi/VISet.h"

void ImageLoadSource::SetCurrentVI(uint32_t index) {
    if (index == m_current && m_res.IsOpen()) return;
    m_current = index;
    m_reader.reset();
    m_res.Close();
    uint32_t file;
    if (!OpenImageResources(Current().resources, &file)) m_res.Attach(file, kRunningVersion);
}

void ImageLoadSource::PrepareLoadState(LoadState& load) {
    m_loader->PrepareLoadState(load);
}

MgErr ImageLoadSource::QueryPreloadedData(uint32_t type, uint32_t part, void** data, bool* found) {
    *data = nullptr;
    *found = false;
    if (type == kPreloadedPassword) {
        *data = &Current().password;
        *found = true;
    } else if (type == kPreloadedCode && part < Current().code.size()) {
        *data = Current().code[part].release();
        *found = *data;  // otherwise the caller reads the resource
    }
    return kErrNone;
}

LoadCode ImageLoadSource::CheckSavedVersion(int32_t, bool* loadable, uint32_t* savedVersion) {
    *loadable = true;
    *savedVersion = m_loader->GetHeader().savedVersion;
    return kLoadOk;
}
LoadCode ImageLoadSource::GetQXEditorVersionGivenQXAPIVersion(uint32_t apiVersion, uint32_t* version) {
    *version = apiVersion;
    return kLoadOk;
}
LoadCode ImageLoadSource::GetCodeQXAPIVersion(int32_t, uint32_t* version) {
    *version = kRunningVersion;
    return kLoadOk;
}
LoadCode ImageLoadSource::GetCodeQXEditorVersion(uint32_t, uint32_t* version) {
    constexpr uint32_t kEditorVersion = 0x22318008;
    *version = kEditorVersion;
    return kLoadOk;
}
VirtualInstrument* ImageLoadSource::FindLoadedVI(LinkIdentity* identity) {
    return FindVIByIdentity(*identity);  // by its full name
}
