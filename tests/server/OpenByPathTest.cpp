#include <thread>

#include "execsys/LoadingPrograms.h"
#include "mgcore/PathExtensions.h"
#include "saveload/SavedVI.h"
#include "server/CalledVIs.h"
#include "vi/VIDisposal.h"

namespace {

int64_t Ends(DSHeader* program, QE* element, int64_t state) {
    return state != kDiagram ? LoadedVI::Run(program, element, state) : int64_t{kEndOfDiagram};
}

class OpenByPathThreadTest : public LoadingProgramsThreadTest {
protected:
    OpenByPathThreadTest() { SaveVI<Ends>(folder, "a.vi", 1, nullptr, 0, true); }
    ~OpenByPathThreadTest() override { Pump(); }
    static void Pump() {
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    uint32_t Open(const char* name, MgErr expected, uint32_t options = 0, const TDImpPtr& type = {}) {
        OpenRequest request;
        request.open = options;
        request.type = type;
        const AutoPath path(P(folder / name));
        EXPECT_EQ(expected, ApplicationOf(*context)->OpenVIRefByPath(path, request));
        return request.ref ? request.ref->refnum : 0;
    }
    bool IsInMemory() {
        Pump();
        return FindVIByIdentity(LinkIdentity::InitFromPath(AutoPath(P(folder / "a.vi")), *context)) != nullptr;
    }
    StartTypes types;
};

TEST_F(OpenByPathThreadTest, AVIThatWasLoadedForARefusedReferenceGoesAgain) {
    const TDImpPtr other = MakeEmptyFunctionTD();
    EXPECT_EQ(0, other.AppendEltTD(GetStringTDR()));
    EXPECT_EQ(0, AppendFunctionPtabEntry(other, 0));
    Open("a.vi", 1031, 0, other.Canonical());
    EXPECT_FALSE(IsInMemory());
    Open("a.vi", 1096, kOpenForCalls);
    EXPECT_FALSE(IsInMemory());
    Open("none.vi", 7);
    const uint32_t refnum = Open("a.vi", 0);
    EXPECT_TRUE(IsInMemory());
    EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_FALSE(IsInMemory());
}

TEST_F(OpenByPathThreadTest, OfATemplateEveryoneGetsACopy) {
    SetExtensionLists(HandleOf(Raw(1u) + Raw(FourCC("sVIN")) + std::string("vit\0\0\0\0\0", 8)), nullptr);
    SaveVI<Ends>(folder, "t.vit", 1, nullptr, 0, true);
    const uint32_t refs[] = {Open("t.vit", 0), Open("t.vit", 0)};
    std::string names[2];
    for (int i = 0; i < 2; i++) {
        ASSERT_TRUE(ResolveVIRef(refs[i]));
        const VirtualInstrument* const vi = ResolveVIRef(refs[i])->VI();
        names[i] = vi->Identity().GetName();
        EXPECT_FALSE(vi->Identity().GetPath());
    }
    EXPECT_TRUE(names[0].starts_with("t ") && names[0].ends_with(".vi")) << names[0];
    EXPECT_NE(names[0], names[1]);
    const uint32_t itself = Open("t.vit", 0, kOpenAnyVI);
    EXPECT_EQ("t.vit", ResolveVIRef(itself)->VI()->Identity().GetName());
    Open("t.vit", 1127);
    for (const uint32_t refnum : {refs[0], refs[1], itself}) EXPECT_EQ(0, VIRefRelease(refnum));
    DisposeExtensionLists();
}

TEST_F(OpenByPathThreadTest, ThreadsThatCallLearnThatTheVIHasGone) {
    for (int round = 0; round < 20; round++) {
        const uint32_t refnum = Open("a.vi", 0, kOpenDirect | kOpenReserve);
        const uint32_t copy = Open("a.vi", 0);
        std::atomic<bool> ends{false};
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; i++)
            threads.emplace_back([&] {
                DataSpace* target;
                while (!ends) {
                    if (!VIRefPrepNativeCall(refnum, &target)) VIRefFinishNativeCall(refnum);
                    CompareVIRefs(refnum, copy);
                    GetDSFromVIRef(copy, 1);
                }
            });
        for (int i = 0; i < 3; i++) Pump();
        VirtualInstrument* const vi = ResolveVIRef(refnum)->VI();
        while (!DisposeInstrument(*vi)) Pump();
        ends = true;
        for (std::thread& thread : threads) thread.join();
        EXPECT_EQ(1026, VIRefRelease(refnum));
    }
}

}  // namespace
