#include "extcode/RuntimeManager.h"

#include <dlfcn.h>

#include "extcode/LibrarySearch.h"

// Calls "use" with the function of this name, if the library has it.
template <class Function, class Use>
static int32_t AskManager(const char* name, Use use) {
    void* const library = FindAndOpenSharedLibrary("libZDQXRuntimeManager.so");
    if (!library) return -1;
    if (void* const function = dlsym(library, name)) use(reinterpret_cast<Function*>(function));
    dlclose(library);
    return 0;
}

int32_t RTMIsBackwardCompatibleLoadEnabled(uint8_t* on) {
    if (!on) return -1;
    return AskManager<int32_t()>("IsBackwardCompatibleLoadEnabled", [on](auto* ask) { *on = ask() != 0; });
}
int32_t RTMSetBackwardCompatibleLoadEnabled(bool on) {
    return AskManager<void(uint8_t)>("SetBackwardCompatibleLoadEnabled", [on](auto* set) { set(on); });
}
