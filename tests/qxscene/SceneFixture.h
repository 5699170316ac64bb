// Programs that work on 3-D scenes, with tests/libraries/libQXSceneGraph in the place of their library.
#pragma once
#include <string>
#include <vector>

#include "IO/Instruments.h"
#include "heapobjs/PropCall.h"
#include "project/InstalledProject.h"
#include "qxrt/References.h"
#include "qxscene/SceneLibrary.h"
#include "qxscene/SceneRefs.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "windows/Windows.h"

// Holds only a pointer to the caller's variable, which must live until the call is over; answers
// are written there too.
struct SceneParameter {  // of a method; a null type is that of the library's own value
    SceneParameter() = default;
    template <class Value>
    SceneParameter(Value* value, const TDImpPtr& itsType = {})
        : data(const_cast<void*>(static_cast<const void*>(value))), type(itsType) {}
    void* data = nullptr;
    TDImpPtr type;
};

class SceneFixture : public InstalledProjectTest {
protected:
    void SetUp() override {
        LoadTestLibrary("libQXSceneGraph.so");
        // RTLD_NOLOAD finds the copy that is already loaded, so the log and the count come from
        // the library the scenes use.
        void* const library = dlopen("libQXSceneGraph.so", RTLD_NOW | RTLD_NOLOAD);
        ASSERT_TRUE(library);
        takeLog = reinterpret_cast<const char* (*)()>(dlsym(library, "TakeSceneLog"));
        countObjects = reinterpret_cast<int (*)()>(dlsym(library, "CountSceneObjects"));
        ScnShutdown();  // who asked for scenes before the library was loaded was told that there are none
        InstalledProjectTest::SetUp();
        ASSERT_TRUE(WStartUserInterface());
        application = ResolveQXAppRef(UINT32_MAX);
        ASSERT_TRUE(application);
        takeLog();
        // Counted after the start, so that objects made by then aren't taken for leaks in
        // TearDown.
        objectsBefore = countObjects();
    }
    void TearDown() override {
        // References go first, then messages are pumped, and only then are the objects counted, as
        // disposal may wait for the pump.
        for (const uint32_t refnum : refnums) ProjRefRelease(refnum);
        PumpThrice();
        EXPECT_EQ(countObjects(), objectsBefore) << "what programs have let go is disposed of";
        application = {};
        InstalledProjectTest::TearDown();
    }
    // Asks for a single property. An error of the request as a whole comes before that of its one
    // entry.
    MgErr Access(uint32_t refnum, uint32_t property, const TDImpPtr& type, void* data, bool reads) const {
        PropEntry entry;
        entry.flags = reads ? uint32_t{PropEntry::kRead} : 0;
        entry.id = property;
        entry.type = type;
        entry.data = data;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        const MgErr err = application->ProjAttrVector(refnum, request);
        return err ? err : request.error;
    }
    MgErr Read(uint32_t refnum, uint32_t property, const TDImpPtr& type, void* data) const {
        return Access(refnum, property, type, data, true);
    }
    template <class Value>
    MgErr Write(uint32_t refnum, uint32_t property, const TDImpPtr& type, Value value) const {
        return Access(refnum, property, type, &value, false);
    }
    // The first entry keeps its default flags, being the place for the answer, so a method's real
    // parameters begin at index 1. An empty pair of braces skips one.
    MgErr Call(uint32_t refnum, uint32_t method, const std::vector<SceneParameter>& parameters = {}) const {
        std::vector<PropEntry> entries(parameters.size());
        for (size_t i = 0; i < entries.size(); i++) {
            if (i) entries[i].flags = 0;  // the others are only read
            entries[i].data = parameters[i].data;
            entries[i].type = parameters[i].type;
        }
        MethodRequest request;
        request.id = method;
        request.parameters = entries.data();
        request.count = int32_t(entries.size());
        // A refnum of 0 means the application itself, which is how New makes objects.
        return refnum ? application->ProjDoMethod(refnum, request) : application->AppDoMethod(UINT32_MAX, request);
    }
    // The new reference arrives through the first parameter and is noted for release in TearDown,
    // so tests don't release it themselves.
    uint32_t New(uint32_t method) {  // one of the application's
        uint32_t refnum = 0;
        EXPECT_EQ(0, Call(0, method, {{&refnum, GetUInt32TDR()}}));
        EXPECT_NE(0u, refnum);
        refnums.push_back(refnum);
        return refnum;
    }
    enum Maker : uint32_t {
        kNewObject = 2163,
        kNewTexture = 2164,
        kNewBox = 2167,
        kNewHeightField = 2170,
        kNewMesh = 2172,
        kNewClipPlane = 2174,
        kNewWindow = 2175,
        kNewLight = 2185,
        kNewText = 2304,
    };

    Held<AppRefCore> application;
    const char* (*takeLog)() = nullptr;
    int (*countObjects)() = nullptr;
    int objectsBefore = 0;
    std::vector<uint32_t> refnums;  // released in the end
};
