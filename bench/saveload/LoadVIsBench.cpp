#include <dlfcn.h>

#include <cstdlib>
#include <fstream>
#include <memory>

#include "Bench.h"
#include "archives/OpenArchives.h"
#include "context/Contexts.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ExecServices.h"
#include "linker/VILoad.h"
#include "mgcore/ResourceManager.h"
#include "saveload/LoadInstrument.h"
#include "saveload/SavedVI.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

constexpr int32_t kVIs = 400;

int64_t Nothing(DSHeader*, QE*, int64_t) {
    return kEndOfDiagram;
}

}  // namespace

BENCH(LoadVIs, "400 small VIs, each using the next, loaded from their files and unloaded") {
    const StartTypes types;
    const ExecServices services;
    GetMainLoopService()->Acquire();
    InitCleanupProcManager();
    GetResourceManagerService()->Acquire();
    GetArchiveService()->Acquire();
    {
        const TempFolder folder;
        const TestContext context;
        const auto name = [](int32_t i) { return "vi" + std::to_string(i) + ".vi"; };
        for (int32_t i = 0; i < kVIs; i++)
            SaveVI<Nothing>(folder, name(i).c_str(), 1, i + 1 < kVIs ? name(i + 1).c_str() : nullptr);
        bench.Ours([&] {
            MgErr err = -1;
            const LinkIdentity first = LinkId(name(0).c_str(), context, (folder / name(0)).c_str());
            MustBe(LoadVIByIdentity(first, kLoadQuietly | kLoadSearchesNot, &err) && !err);
            MustBe(CleanUpTestSet(context));
        });
        // What a C program would load in their place.
        const std::string source = folder / "library.c", library = folder / "library";
        std::ofstream(source) << "int Next(int i) { return i + 1; }\n";
        MustBe(!std::system(("cc -shared -fPIC -o " + library + "0.so " + source).c_str()));
        for (int32_t i = 1; i < kVIs; i++)
            MustBe(!std::system(("cp " + library + "0.so " + library + std::to_string(i) + ".so").c_str()));
        bench.Against("as many small shared libraries", [&] {
            std::vector<void*> loaded;
            for (int32_t i = 0; i < kVIs; i++) {
                loaded.push_back(dlopen((library + std::to_string(i) + ".so").c_str(), RTLD_NOW));
                MustBe(loaded.back() && dlsym(loaded.back(), "Next"));
            }
            for (void* const one : loaded) dlclose(one);
        });
    }
    GetArchiveService()->Release();
    GetResourceManagerService()->Release();
    DisposeCleanupProcManager();
    GetMainLoopService()->Release();
}
