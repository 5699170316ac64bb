#include "saveload/LoadInstrument.h"

#include <zlib.h>

#include "archives/OpenArchives.h"
#include "context/Contexts.h"
#include "execsys/CleanupProcs.h"
#include "execsys/CodeBlocks.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "heapobjs/OHExtension.h"
#include "linker/LinkObj.h"
#include "linker/SavedLinks.h"
#include "linker/VILoad.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "panel/LoadInRunTime.h"
#include "qxrt/Time.h"
#include "saveload/HeapStream.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/Values.h"
#include "typedesc/DataSpaceTypes.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

std::atomic<int32_t> gFound;
constexpr uint32_t kCallee = 4;  // where a program has the memory of what it calls

// The diagram tells the number that it was saved with.
int64_t TellsItsNumber(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gFound = *reinterpret_cast<int32_t*>(program->dataSpace->Value(2));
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
        context = std::make_unique<TestContext>();
        gFound = 0;
    }
    ~LoadInstrumentThreadTest() override {
        CleanUpTestSet(*context);
        context.reset();
        GetArchiveService()->Release();
        GetResourceManagerService()->Release();
        FinishExec();
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }

    // A VI without terminals, which may use another one. Without one of its resources, if that is named.
    void Save(const char* name, uint8_t number, const char* callee = nullptr, uint32_t without = 0) {
        PathRef path = P(folder / name);
        uint32_t file = 0;
        ASSERT_EQ(0, RCreateFile(&path, 1, FourCC("QRNX"), FourCC("QXIN"), 0600));
        ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
        const auto add = [&](const char(&type)[5], UHandle data) {
            if (FourCC(type) == without)
                DSDisposeHandle(data);
            else
                EXPECT_EQ(0, RAdd(data, file, FourCC(type), 0, nullptr));
        };
        std::string record("\x22\x30\x80\0", 4);
        record.resize(160);
        record[31] = kVIIsIdle;
        record[33] = 1;  // its priority
        record[35] = kStandardVI;
        add("QXSR", HandleOf(record));

        void (*const init)(CProcs**) = [](CProcs** holder) {
            VINormalInitCProcsHelper(holder, 1);
            (*holder)->runProcs[0] = TellsItsNumber;
        };
        std::string code = Block("\x48\xB8" + Raw(init) + "\xFF\xE0", {"own"});
        code[13] = 1;  // for desktop targets
        add("VCDD", HandleOf(code));

        TMTypeList all, map;
        PersistTDData persist(&all, 0, kRunningVersion);
        const int32_t flags[] = {0, 1, 1, 0, 0, 0};
        for (const TDImpPtr& type :
             {GetDataSpaceHeaderTDR(), MakeAlignedBlockTD(4 * kDSCodeInfoWords, 8), GetInt32TDR(),
              MakeAlignedBlockTD(sizeof(ParamTable) + 16, 8), GetUInt64TDR(), GetVoidTDR()})
            map.Append(type);
        const TDImpPtr pane = MakeEmptyFunctionTD().Canonical();
        UHandle flat = nullptr;
        EXPECT_EQ(0, FlattenListOfTypes(persist, map, flags, &flat, false));
        add("TM8D", flat);
        EXPECT_EQ(0, FlattenOneType(persist, pane, &flat));
        add("CONP", flat);
        uint32_t info[kDSCodeInfoWords] = {};
        info[13] = 1;
        info[14] = 3;  // the table of its parameters
        add("DFDD", HandleOf(std::string(reinterpret_cast<const char*>(info), sizeof info) + std::string(3, '\0') +
                             static_cast<char>(number)));
        SavedLinks links(callee ? 1 : 0, &persist);
        if (callee) links.Add("VIVI", callee, 0, pane, (folder / callee).c_str()).writer.WriteUInt8(0);
        add("LIvi", links.Release());
        if (callee) {
            DSTM layout;
            for (const TDImpPtr& type : map) EXPECT_EQ(0, layout.AddTD(type, 0, nullptr));
            SavedLinks calls(1, &persist);
            calls.Add("DSDS", callee, 0, pane, (folder / callee).c_str());
            for (const uint32_t word : {1u, layout.Offset(kCallee), 0u}) calls.writer.WriteUInt32(word);
            add("LIds", calls.Release());
        }

        PersistTDData own(kRunningVersion);
        EXPECT_EQ(0, FlattenListOfTypes(own, all, nullptr, &flat, false));
        const size_t size = DSGetHandleSize(flat);
        std::string packed(4 + compressBound(size), '\0');
        const auto count = static_cast<uint32_t>(size);
        GetSwappingEndianizer()->Copy32Out(&count, packed.data());
        uLongf length = packed.size() - 4;
        compress(reinterpret_cast<Bytef*>(&packed[4]), &length, *flat, size);
        packed.resize(4 + length);
        DSDisposeHandle(flat);
        add("VCTP", HandleOf(packed));
        const std::string panel = "<SL__rootObject class=\"part\" uid=\"1\"><objFlags>" + std::to_string(number) +
                                  "</objFlags></SL__rootObject>";
        add("FPHX", HandleOf(HeapStream::Number(int32_t(panel.size())) + panel));
        EXPECT_EQ(0, RCloseFile(file));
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

}  // namespace
