#include "execsys/CleanupProcs.h"

#include <gtest/gtest.h>

#include <string>

#include "DebugCapture.h"
#include "archives/OpenArchives.h"
#include "archives/SpecialDirs.h"
#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "mgcore/PathRef.h"
#include "qxrt/PseudoPaths.h"
#include "vi/VI.h"
#include "vi/VIFactory.h"

namespace {

std::string gCalled;
void Close(void* name) {
    gCalled += static_cast<const char*>(name);
}
void CloseWithVI(void* name, VirtualInstrument* vi) {
    gCalled += static_cast<const char*>(name) + std::to_string(reinterpret_cast<uintptr_t>(vi));
}

class CleanupProcsTest : public testing::Test {
protected:
    CleanupProcsTest() {
        MgErr err;
        EXPECT_EQ(0, InitCleanupProcManager());
        for (auto* space : {&top, &sub}) {
            *space = DataSpace::Create(&err, reinterpret_cast<VirtualInstrument*>(++vis), nullptr, nullptr);
            EXPECT_EQ(0, err);
            EXPECT_EQ(0, InitVIEntry((*space)->Header()));
        }
        top->Header()->caller = &top->Header()->topQE;
        sub->Header()->caller = &top->Header()->entryQE;
        context.currentElement = &sub->Header()->entryQE;
        SetCurrentEContext(&context);
        gCalled.clear();
    }
    ~CleanupProcsTest() override {
        SetCurrentEContext(nullptr);
        for (auto* space : {&top, &sub}) DisposeVIEntry((*space)->Header());
        DisposeCleanupProcManager();
    }
    static int32_t Set(const char* name, int32_t mode) {
        return RTSetCleanupProc(Close, const_cast<char*>(name), mode);
    }

    uintptr_t vis = 0;
    std::unique_ptr<DataSpace> top, sub;
    EContext context;
};

TEST_F(CleanupProcsTest, ArchivesStayOpenWhileTheProgramRunsThatWantsIt) {
    EXPECT_EQ(0, RTSetArchiveCache(1));
    EXPECT_EQ(0, RTSetArchiveCache(1));  // once
    EXPECT_TRUE(IsArchiveCaching());
    EXPECT_EQ(0, RTSetArchiveCache(0));
    EXPECT_FALSE(IsArchiveCaching());
    EXPECT_EQ(0, RTSetArchiveCache(1));
    CallCleanupProcs(top.get());
    EXPECT_FALSE(IsArchiveCaching());
}

TEST_F(CleanupProcsTest, AProgramLearnsWhereItsFileIs) {
    const PathRef file("/lab/main.vi", PathRefFormatUnix());
    const std::unique_ptr<VirtualInstrument> vi(
        CreateVI(kStandardVI, LinkIdentity::InitFromPath(AutoPath(file), 0), nullptr));
    VirtualInstrument* const before = std::exchange(top->Header()->vi, vi.get());
    PathRef found;
    EXPECT_EQ(0, FGetSpecialDir(kSpecialDirTopVI, &found));
    EXPECT_EQ("/lab/main.vi", found.ToString());
    const AutoPath stored(file);  // another program that reads it would find its own file
    EXPECT_TRUE(PathToPseudoOrRelPath(stored, nullptr, 0, nullptr));
    EXPECT_EQ("/lab/main.vi", PathRef(stored.Get()).ToString());
    top->Header()->vi = before;
    context.currentElement = nullptr;
    EXPECT_EQ(0, FGetSpecialDir(kSpecialDirTopVI, &found));
    EXPECT_FALSE(found.IsAPath());
}

TEST_F(CleanupProcsTest, AreCalledWhenTheTopOfTheCallersEnds) {
    const char idle[] = "i", reset[] = "r", end[] = "e", closed[] = "c", clump[] = "q";
    Set(idle, kCleanOnIdle);
    Set(idle, kCleanOnIdle);  // once
    Set(reset, kCleanOnReset);
    Set(end, kCleanOnExit);
    Set(closed, kCleanOnIdle);
    Set(clump, kCleanOnClumpAbort);
    EXPECT_EQ(0, RTSetCleanupProcWithVI(CloseWithVI, const_cast<char*>("v"), kCleanOnIdleWithVI));
    EXPECT_EQ(1, Set(closed, kCleanRemove));
    EXPECT_EQ(0, Set(closed, kCleanRemove));
    CallCleanupProcs(sub.get());
    EXPECT_EQ("", gCalled);
    CallCleanupProcs(top.get());
    EXPECT_NE(std::string::npos, gCalled.find("i"));
    EXPECT_NE(std::string::npos, gCalled.find("v1"));
    EXPECT_EQ(3u, gCalled.size());
    gCalled.clear();
    CallResetCleanupProcs(top.get());
    EXPECT_EQ("r", gCalled);
    CallClumpCleanupProcs(sub->Header());
    EXPECT_EQ("rq", gCalled);
    CallCleanupProcs(nullptr);
    EXPECT_EQ("rqe", gCalled);
    EXPECT_EQ(0u, CountCleanupProcs());
}

TEST_F(CleanupProcsTest, SomeAreOnlyForCallers) {
    context.currentElement = &top->Header()->entryQE;
    Set("a", kCleanOnIdleOfCaller);
    EXPECT_EQ(0u, CountCleanupProcs());
    context.currentElement = &sub->Header()->entryQE;
    Set("a", kCleanOnIdleOfCaller);
    EXPECT_EQ(1u, CountCleanupProcs());
    sub->Header()->entryQE.rAction = 1;
    EXPECT_EQ(41, Set("b", kCleanOnClumpAbort));
    DebugCapture capture;
    context.currentElement = nullptr;
    EXPECT_EQ(0, Set("b", kCleanOnIdle));
    EXPECT_TRUE(capture.Has(3, "NULL curElem in RTSetCleanupProc"));
}

}  // namespace
