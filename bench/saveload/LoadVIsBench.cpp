/*
 * Saves chains of small VIs to files, then loads and unloads them. Each VI names the next, so a
 * request for the first brings in the whole chain, and cleaning up the context's set afterwards
 * lets the next round load it again. One benchmark compares this with shared libraries; the other
 * compares code that is prefetched from a database with code that each VI loads by itself.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <memory>

#include "Bench.h"
#include "ConfigFixture.h"
#include "context/Contexts.h"
#include "linker/LoadState.h"
#include "linker/ProgramFileTypes.h"
#include "linker/VILoad.h"
#include "saveload/KeptCode.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadingServices.h"
#include "saveload/Prefetch.h"
#include "saveload/SavedVI.h"
#include "vi/VISet.h"

namespace {

// The empty TestBody makes the class concrete, so that a benchmark can create this test fixture as
// a local object; the using line opens the members that it needs.
struct Settings final : WithoutServices, ConfigTest {  // makes a settings file, and starts the services that read it
    using ConfigTest::folder, ConfigTest::Put;
    void TestBody() override {}
};

int64_t Nothing(DSHeader*, QE*, int64_t) {
    return kEndOfDiagram;
}

}  // namespace

BENCH(LoadVIs, "400 small VIs, each using the next, loaded from their files and unloaded") {
    constexpr int32_t kVIs = 400;
    const LoadingServices services;
    const TempFolder folder;
    const TestContext context;
    const auto name = [](int32_t i) { return "vi" + std::to_string(i) + ".vi"; };
    for (int32_t i = 0; i < kVIs; i++)
        SaveVI<Nothing>(folder, name(i).c_str(), 1, i + 1 < kVIs ? name(i + 1).c_str() : nullptr);
    bench.Ours([&] {
        // Starts as an error, so that a load that doesn't set it fails the check.
        MgErr err = -1;
        const LinkIdentity first = LinkId(name(0).c_str(), context, (folder / name(0)).c_str());
        MustBe(LoadVIByIdentity(first, kLoadQuietly | kLoadSearchesNot, &err) && !err);
        MustBe(CleanUpTestSet(context));
    });
    // The libraries that a C program would load instead.
    const std::string source = folder / "library.c", library = folder / "library";
    std::ofstream(source) << "int Next(int i) { return i + 1; }\n";
    MustBe(!std::system(("cc -shared -fPIC -o " + library + "0.so " + source).c_str()));
    // Separate copies, because dlopen returns the library that is already loaded when it is given
    // the same file again.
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

BENCH(Prefetch, "a program of 500 VIs whose code is kept in a database, loaded and unloaded") {
    constexpr int32_t kVIs = 500;
    // Declared before the services, so that it is destroyed after them.
    Settings test;
    const LoadingServices services;
    const ProgramFileTypes extensions;
    KeptCode kept(test.folder / "kept");
    test.Put("[testRT]\n" + kept.Settings());
    MustBe(!InitDefaultPaths());
    const TestContext context;
    const auto name = [](int32_t i) { return "vi" + std::to_string(i) + ".vi"; };
    const auto identity = [&](int32_t i) { return LinkId(name(i).c_str(), context, (test.folder / name(i)).c_str()); };
    for (int32_t i = 0; i < kVIs; i++) {
        SaveVI<Nothing>(test.folder, name(i).c_str(), 1, i + 1 < kVIs ? name(i + 1).c_str() : nullptr);
        // Needs the file that the line above has just saved.
        kept.TakeCodeOf(test.folder / name(i));
    }
    LoadState load(identity(0));
    const auto loadAll = [&](const std::shared_ptr<PrefetchedObjects>& prefetched) {
        // Replaces the set that the previous round left; with null the load starts without one.
        load.prefetched = prefetched;
        MgErr err = -1;
        MustBe(LoadVIByIdentity(identity(0), kLoadQuietly | kLoadSearchesNot, &err) && !err);
        MustBe(CleanUpTestSet(context));
    };
    // Code that has been taken isn't prefetched again: each VI then has to load its code itself.
    PrefetchAllVIImagesForLoad(identity(0), nullptr, load);
    // The code that is taken belongs to this loop, which has to dispose of it.
    for (int32_t i = 0; i < kVIs; i++) {
        CompiledObject code;
        MustBe(TakePrefetchedVI(identity(i), &code) && code.bytes);
        DSDisposeHandle(code.bytes);
    }
    // Holds on to the emptied set, since loadAll(nullptr) drops the one in load.
    const std::shared_ptr<PrefetchedObjects> taken = load.prefetched;
    bench.Ours([&] { loadAll(nullptr); });
    bench.Against("each VI's code by itself", [&] { loadAll(taken); });
}
