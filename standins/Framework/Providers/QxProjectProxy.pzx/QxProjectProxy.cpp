// The provider of the project items that the engine knows by itself. It is in the engine, which may have been loaded
// privately by its host: whoever asks first is the engine.
#include <dlfcn.h>

#include <cstdint>

extern "C" __attribute__((visibility("default"))) int32_t pzGetProvider(uint32_t fresh, void** provider) {
    using GetProvider = int32_t (*)(uint32_t, void**);
    static const GetProvider inEngine = [caller = __builtin_return_address(0)]() -> GetProvider {
        Dl_info engine;
        if (!dladdr(caller, &engine)) return nullptr;
        void* library = dlopen(engine.dli_fname, RTLD_NOW | RTLD_NOLOAD);
        if (!library) library = dlopen(nullptr, RTLD_NOW);  // it is the program
        void* const found = library ? dlsym(library, "pzGetProvider") : nullptr;
        return reinterpret_cast<GetProvider>(found);
    }();
    constexpr int32_t kFail = static_cast<int32_t>(0x80004005);
    return inEngine ? inEngine(fresh, provider) : kFail;
}
