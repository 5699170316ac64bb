#include "saveload/LoadInstrument.h"

#include "Fuzz.h"
#include "archives/OpenArchives.h"
#include "context/Contexts.h"
#include "execsys/CleanupProcs.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "heapobjs/OHExtension.h"
#include "linker/LinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ZUncompress.h"
#include "panel/LoadInRunTime.h"
#include "qxrt/Time.h"
#include "saveload/SavedVI.h"
#include "typedesc/InstrTypes.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

std::atomic<int32_t> gFound;

// The diagram tells the number that it was saved with.
int64_t TellsItsNumber(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    const uint8_t* const number = program->dataSpace->Value(kSavedNumber);  // a damaged VI may have no room for it
    gFound = number ? *reinterpret_cast<const int32_t*>(number) : 0;
    return kEndOfDiagram;
}

class LoadInstrumentThreadTest : public ExecSystemThreadTest {
protected:
    LoadInstrumentThreadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, InitCleanupProcManager());
        EXPECT_EQ(0, GetResourceManagerService()->Acquire());
        EXPECT_EQ(0, GetArchiveService()->Acquire());
        Start();
        EXPECT_EQ(0, NewTypeManager());
        context = std::make_unique<TestContext>();
        gFound = 0;
    }
    ~LoadInstrumentThreadTest() override {
        CleanUpTestSet(*context);
        context.reset();
        DisposeTypeManager();
        GetArchiveService()->Release();
        GetResourceManagerService()->Release();
        FinishExec();
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }

    void Save(const char* name, uint8_t number, const char* callee = nullptr, uint32_t without = 0) {
        SaveVI<TellsItsNumber>(folder, name, number, callee, without);
    }

    VirtualInstrument* Load(const char* name, MgErr expected = 0) {
        MgErr err = -1;
        VirtualInstrument* const vi = LoadVIByIdentity(Id(name), kLoadQuietly | kLoadSearchesNot, &err);
        EXPECT_EQ(expected, err);
        EXPECT_EQ(!expected, vi != nullptr);
        return vi;
    }
    LinkIdentity Id(const char* name) { return LinkId(name, *context, (folder / name).c_str()); }
    static void RunUntilIdle(VirtualInstrument& vi) {
        ASSERT_EQ(0, vi.Execution().Go());
        for (const uint32_t start = MilliSecs(); vi.GetExecState() != kVIIsIdle;) {
            ASSERT_GT(20000u, MilliSecs() - start) << "it does not end";
            PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
            RunMainLoop();
        }
    }
    StartTypes types;
    std::unique_ptr<TestContext> context;
};

TEST_F(LoadInstrumentThreadTest, AFileBecomesAProgramThatRuns) {
    Save("a.vi", 42);
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    EXPECT_EQ(vi, Load("a.vi")) << "it is in memory";
    RunUntilIdle(*vi);
    EXPECT_EQ(42, gFound);
    EXPECT_TRUE(DisposeInstrument(*vi));
    EXPECT_FALSE(FindVIByIdentity(Id("a.vi")));
}

TEST_F(LoadInstrumentThreadTest, WhatItUsesComesWithIt) {
    Save("caller.vi", 1, "callee.vi");
    VirtualInstrument* vi = Load("caller.vi");
    ASSERT_TRUE(vi);
    EXPECT_EQ(kErrCannotRun, vi->Execution().Go()) << "the callee is missing";
    EXPECT_TRUE(DisposeInstrument(*vi));

    Save("callee.vi", 2);
    vi = Load("caller.vi");
    ASSERT_TRUE(vi);
    VirtualInstrument* const callee = FindVIByIdentity(Id("callee.vi"));
    ASSERT_TRUE(callee);
    EXPECT_EQ(0, vi->Settings().callees.Find(callee));
    EXPECT_EQ(callee->Execution().DataBlock(),
              *reinterpret_cast<DataSpace**>(vi->Execution().DataBlock()->Value(kCallee)));
    RunUntilIdle(*vi);
    EXPECT_EQ(1, gFound);
}

TEST_F(LoadInstrumentThreadTest, APanelComesWhenItIsNeeded) {
    Save("a.vi", 3);
    VirtualInstrument* vi = Load("a.vi");
    ASSERT_TRUE(vi);
    EXPECT_FALSE(vi->GetFPHeap());
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    EXPECT_EQ(3u, HeapExtension(vi->GetFPHeap())->root->objFlags);
    const std::unique_ptr<VirtualInstrument> clone(vi->Clone(1));
    ASSERT_EQ(0, LoadPanelHeap(*clone));
    EXPECT_NE(vi->GetFPHeap(), clone->GetFPHeap());
    EXPECT_EQ(3u, HeapExtension(clone->GetFPHeap())->root->objFlags);

    Save("b.vi", 4, nullptr, FourCC("FPHX"));
    vi = Load("b.vi");
    ASSERT_TRUE(vi);
    EXPECT_EQ(15, LoadPanelHeap(*vi)) << "the file has none";
    MgErr err;
    Save("c.vi", 5);
    vi = LoadVIByIdentity(Id("c.vi"), kLoadQuietly | kLoadSearchesNot | kLoadOpensPanel, &err);
    ASSERT_TRUE(vi);
    EXPECT_TRUE(vi->GetFPHeap());
}

TEST_F(LoadInstrumentThreadTest, NothingStaysOfAFileThatIsIncomplete) {
    constexpr struct {
        char without[5];
        MgErr err;
    } kCases[] = {{"QXSR", 1126}, {"CONP", 15}, {"TM8D", 15}, {"DFDD", 15}, {"LIvi", 15}, {"VCTP", 15}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.without);
        Save("a.vi", 1, nullptr, FourCC(c.without));
        Load("a.vi", c.err);
        EXPECT_FALSE(FindVIByIdentity(Id("a.vi")));
        EXPECT_FALSE(LookupLinkObj(Id("a.vi"), kAnyLinkKind));
    }
    Save("a.vi", 1, nullptr, FourCC("VCDD"));
    const VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    EXPECT_EQ(0u, vi->GetExecState()) << "it has to be compiled";
    Load("none.vi", 7);
}

struct DamagedVIFuzzThreadTest : LoadInstrumentThreadTest {};

// A VI whose file somebody has changed is refused, or loads, shows its panel, runs and goes.
TEST_F(DamagedVIFuzzThreadTest, ItDoesNoHarm) {
    SaveVI<TellsItsNumber>(folder, "callee.vi", 2, nullptr, 0, true);
    SaveVI<TellsItsNumber>(folder, "a.vi", 1, "callee.vi", 0, true);
    struct Part {
        uint32_t type;
        std::string bytes;
        bool isPacked;
    };
    std::vector<Part> parts;
    {
        OpenResFile file(folder.Read("a.vi"), OpenResFile::kReadOnly);
        constexpr char kTypes[][5] = {"QXSR", "TM8D", "CONP", "DFDD", "LIvi", "LIds", "VCTP", "DTHP", "FPHb", "VCDD"};
        for (const auto& type : kTypes) {
            const bool isPacked = FourCC(type) == FourCC("VCTP") || FourCC(type) == FourCC("FPHb");
            std::string bytes = file.Get(type, 0);
            if (isPacked) {
                AutoDSHandle<> packed(HandleOf(bytes)), unpacked;
                ASSERT_EQ(0, ZUncompressHandle(packed.Get(), unpacked.Var()));
                bytes = BytesOf(unpacked.Get());
            }
            parts.push_back({FourCC(type), bytes, isPacked});
        }
    }
    ASSERT_TRUE(Load("a.vi"));
    CleanUpTestSet(*context);
    int32_t loaded = 0, ran = 0;
    const uint32_t runs = Fuzz(400, [&](std::mt19937& random) {
        const size_t damaged = random() % (parts.size() - 1);  // machine code may do anything
        PathRef path = P(folder / "b.vi");
        uint32_t file = 0;
        std::filesystem::remove(folder / "b.vi");
        ASSERT_EQ(0, RCreateFile(&path, 1, FourCC("QRNX"), FourCC("QXIN"), 0600));
        ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
        for (size_t i = 0; i < parts.size(); i++) {
            const std::string bytes = i == damaged ? Damaged(parts[i].bytes, random) : parts[i].bytes;
            EXPECT_EQ(0, RAdd(HandleOf(parts[i].isPacked ? Packed(bytes) : bytes), file, parts[i].type, 0, nullptr));
        }
        ASSERT_EQ(0, RCloseFile(file));
        MgErr err;
        VirtualInstrument* const vi =
            LoadVIByIdentity(Id("b.vi"), kLoadQuietly | kLoadSearchesNot | kLoadOpensPanel, &err);
        EXPECT_EQ(!err, vi != nullptr);
        if (vi) {
            loaded++;
            if (!vi->Execution().Go()) {
                ran++;
                for (const uint32_t start = MilliSecs(); vi->GetExecState() != kVIIsIdle;) {
                    ASSERT_GT(20000u, MilliSecs() - start) << "it does not end";
                    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
                    RunMainLoop();
                }
            }
        }
        CleanUpTestSet(*context);
    });
    EXPECT_GT(loaded, int32_t(runs / 8)) << "most changes are harmless";
    EXPECT_GT(ran, int32_t(runs / 16));
}

}  // namespace
