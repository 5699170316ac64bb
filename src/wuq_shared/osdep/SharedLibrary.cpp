/*
 * Wraps dlopen, dlsym and dlclose around one handle, which is null while nothing is loaded. Load
 * and Unload can therefore be repeated.
 */
#include "wuq_shared/osdep/SharedLibrary.h"

#include <dlfcn.h>

#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/Files.h"

namespace zd::pemso::osdep {

WideString NormalizeLibraryName(const WideString& fileName) {
    const WideString name = FileName(fileName);
    // Only the last part counts: "v1.2/foo" still becomes "v1.2/libfoo.so".
    if (fileName.IsEmpty() || name.Find('.') != kNpos) return fileName;
    return fileName.Substr(0, fileName.Length() - name.Length()) + (WideString(L"lib") + name + WideString(L".so"));
}

SharedLibrary::SharedLibrary(const WideString& fileName, bool unloadOnDestroy)
    : m_fileName(NormalizeLibraryName(fileName)), m_unloadOnDestroy(unloadOnDestroy) {
    SharedLibrary::Load();
}

SharedLibrary::~SharedLibrary() {
    if (m_unloadOnDestroy) SharedLibrary::Unload();
}

void SharedLibrary::Load() {
    // RTLD_NOW resolves undefined functions here, so a missing one fails the load and not a later
    // call.
    if (!m_handle && !m_fileName.IsEmpty()) m_handle = dlopen(NarrowString(m_fileName).CStr(), RTLD_NOW | RTLD_GLOBAL);
}

void SharedLibrary::Unload() {
    if (m_handle) dlclose(m_handle);
    m_handle = nullptr;
}

void* SharedLibrary::GetSymbol(const char* name, bool optional) const {
    // On Linux a null handle means RTLD_DEFAULT, and dlsym would search the whole process.
    void* symbol = m_handle ? dlsym(m_handle, name) : nullptr;
    if (!symbol && !optional) {
        const char* reason = m_handle ? dlerror() : nullptr;
        ZDThrow(PosixError(reason ? reason : "The library is not loaded", 0));
    }
    return symbol;
}

}  // namespace zd::pemso::osdep
