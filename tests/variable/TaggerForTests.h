// The tagger of tests/libraries, which the engine finds as long as this lives.
#pragma once
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "libraries/libzdtagqx/Tagger.h"
#include "mgcore/MGAppInterface.h"
#include "qxrt/Variables.h"

// Loads the tagger library from the tests folder beside the running program, hands it the engine's
// functions and looks up its entry points. counts and bindingOf point into that library, so they
// may be called only while the object lives.
struct TaggerForTests {
    TaggerForTests() {
        // Taken from the program's own path, so it doesn't matter which directory the tests are
        // started in.
        const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests";
        MGSetAppPath((folder / "qxrt").c_str());
        library = dlopen((folder / "libzdtagqx.so").c_str(), RTLD_NOW);
        const TaggerEngine engine = {QxVariantCopy,    QxVariantDestroy,    QxVariantSetContents, Occur,
                                     QxVariantGetType, QxVariantGetDataPtr, OnVBXDataUpdate,      OnVBXStatusUpdate};
        reinterpret_cast<SetTaggerEngineProc>(dlsym(library, "SetTaggerEngine"))(&engine);
        counts = reinterpret_cast<GetTaggerCountsProc>(dlsym(library, "GetTaggerCounts"));
        bindingOf = reinterpret_cast<GetBindingOfProc>(dlsym(library, "GetBindingOf"));
    }
    ~TaggerForTests() {
        MGSetAppPath(nullptr);
        dlclose(library);
    }
    void* library;
    GetTaggerCountsProc counts;
    GetBindingOfProc bindingOf;
};
