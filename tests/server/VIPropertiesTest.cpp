#include "server/VIProperties.h"

#include "Texts.h"
#include "actions/RunningPanel.h"
#include "context/Contexts.h"
#include "heapobjs/PropCall.h"
#include "panel/PanelOpening.h"
#include "panel/PanelUnloading.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "server/MethodCalls.h"
#include "server/References.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "vi/Above.h"

namespace {

class PlacedPanelTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        context = std::make_unique<TestContext>();
        program = std::make_unique<LoadedVI>(nullptr, std::vector<Terminal>{}, std::vector<LoadedVI*>{}, VIFlags{},
                                             "Placed.vi", *context);
        program->Init();
        MakeFullPanel(program->vi);
        ASSERT_EQ(0, OpenVIRefCore(program->vi, open));
    }
    void TearDown() override {
        EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
        open.ref = {};
        program.reset();
        context.reset();
        PanelProgramsTest::TearDown();
    }
    struct Sides {
        int16_t left, top, right, bottom;
        bool operator==(const Sides&) const = default;
    };
    MgErr Access(uint32_t id, Sides* sides, uint32_t flags) {
        PropEntry entry;
        entry.flags = flags;
        entry.id = id;
        entry.type = (MakeClusterTD() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR()).Canonical();
        entry.data = sides;
        return AccessVIProperty(*open.ref, entry);
    }
    static constexpr uint32_t kWindowBounds = 536, kPanelBounds = 556;
    std::unique_ptr<TestContext> context;
    OpenRequest open;
};

// It can be placed before it opens, and tells where that will be.
TEST_F(PlacedPanelTest, AClosedPanelKeepsItsPlace) {
    for (const uint32_t id : {kWindowBounds, kPanelBounds}) {
        Sides wanted = {40, 60, 240, 200}, now = {};
        EXPECT_EQ(0, Access(id, &wanted, 0));
        EXPECT_EQ(0, Access(id, &now, PropEntry::kRead));
        EXPECT_EQ(wanted, now) << now.left << "," << now.top << "," << now.right << "," << now.bottom;
    }
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    Sides now = {};
    EXPECT_EQ(0, Access(kPanelBounds, &now, PropEntry::kRead));
    EXPECT_EQ((Sides{40, 60, 240, 200}), now) << now.left << "," << now.top << "," << now.right << "," << now.bottom;
}

TEST_F(PlacedPanelTest, APanelIsNeverSmallerThanItsProgramSays) {
    constexpr uint32_t kLeastSize = 613;
    uint32_t least = 150 << 16 | 250;
    PropEntry entry;
    entry.flags = 0;
    entry.id = kLeastSize;
    entry.type = GetUInt32TDR();
    entry.data = &least;
    EXPECT_EQ(0, AccessVIProperty(*open.ref, entry));
    least = 0;
    entry.flags = PropEntry::kRead;
    EXPECT_EQ(0, AccessVIProperty(*open.ref, entry));
    EXPECT_EQ(150u << 16 | 250, least);
    Sides small = {40, 60, 140, 160}, now = {};
    EXPECT_EQ(1, Access(kPanelBounds, &small, 0)) << "it became larger";
    EXPECT_EQ(0, Access(kPanelBounds, &now, PropEntry::kRead));
    EXPECT_EQ((Sides{40, 60, 290, 210}), now);
}

TEST_F(PlacedPanelTest, TheMemoryOfARunningProgramIsNotCounted) {
    constexpr uint32_t kDataSpaces = 695;
    uint32_t count = 7;
    PropEntry entry;
    entry.flags = PropEntry::kRead;
    entry.id = kDataSpaces;
    entry.type = GetUInt32TDR();
    entry.data = &count;
    program->vi.Execution().SetExecState(kVIRuns);
    EXPECT_EQ(1000, AccessVIProperty(*open.ref, entry));
    EXPECT_EQ(0u, count);
    program->vi.Execution().SetExecState(kVIIsIdle);
    EXPECT_EQ(0, AccessVIProperty(*open.ref, entry));
    EXPECT_EQ(1u, count);
}

TEST_F(PlacedPanelTest, AProgramsMemoryIsThatOfItsValuesToo) {
    constexpr uint32_t kDataSize = 541;
    LoadedVI holder(nullptr, {{GetStringTDR(), false}}, {}, {}, "Holder.vi", *context);
    holder.Init();
    LongText text(std::string(1000000, 'x'));
    auto* const value = reinterpret_cast<LStrHandle*>(holder.space->Value(GetFPDCOInfo(holder.Get(), 0)->dataItem));
    *value = text.Get();
    OpenRequest its;
    ASSERT_EQ(0, OpenVIRefCore(holder.vi, its));
    uint32_t size = 0;
    PropEntry entry;
    entry.flags = PropEntry::kRead;
    entry.id = kDataSize;
    entry.type = GetUInt32TDR();
    entry.data = &size;
    EXPECT_EQ(0, AccessVIProperty(*its.ref, entry));
    EXPECT_LT(1000000u, size);
    *value = nullptr;
    (void)holder.own.release();  // it leaves memory with its reference
    EXPECT_EQ(0, VIRefRelease(its.ref->refnum));
}

TEST_F(PlacedPanelTest, APanelThatShowsStaysWithoutReferences) {
    LoadedVI seen(nullptr, {}, {}, {}, "Seen.vi", *context);
    seen.Init();
    MakeFullPanel(seen.vi);
    ASSERT_TRUE(OpenFrontPanel(&seen.vi, true));
    OpenRequest its;
    ASSERT_EQ(0, OpenVIRefCore(seen.vi, its));
    VirtualInstrument* const vi = seen.own.release();
    EXPECT_EQ(0, VIRefRelease(its.ref->refnum));
    WindowsFixture::Pump();
    ASSERT_TRUE(IsPanelOpen(*vi));
    CloseOpenPanel(*vi, true);  // and it goes with that
    WindowsFixture::Pump();
}

// For external code in this process.
TEST_F(PlacedPanelTest, AddressesAndTypesAreGivenAsTheyAre) {
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    uint64_t address = 0;
    TDImpPtr pane;
    PropEntry entry;
    entry.flags = PropEntry::kRead;
    const auto read = [&](uint32_t id, const TDImpPtr& type, void* data) {
        entry.id = id;
        entry.type = type;
        entry.data = data;
        return AccessVIProperty(*open.ref, entry);
    };
    EXPECT_EQ(0, read(673, GetUInt64TDR(), &address));
    EXPECT_EQ(reinterpret_cast<uint64_t>(HeapGetWindow(program->vi.GetFPHeap())), address);
    EXPECT_EQ(0, open.ref->SetReservation(VIRef::kForCalls));
    EXPECT_EQ(0, read(546, GetUInt64TDR(), &address));
    EXPECT_EQ(reinterpret_cast<uint64_t>(open.ref->Caller()), address);
    EXPECT_EQ(0, read(547, {}, &pane));
    EXPECT_EQ(program->vi.Settings().conPaneType.Get(), pane.Get());
    EXPECT_EQ(1, read(547, GetUInt64TDR(), &address)) << "programs have no such values";
}

TEST_F(PlacedPanelTest, AnEmptyPathTakesItsHelpAway) {
    constexpr uint32_t kHelpPath = 533;
    for (const char* const file : {"/help/Placed.html", "/"}) {
        QXLocalValue path(GetPathTDR());
        EXPECT_EQ(0, PathRef(file, PathRefFormatUnix()).CopyToPath(static_cast<Path*>(path.data)));
        PropEntry entry;
        entry.flags = 0;
        entry.id = kHelpPath;
        entry.type = path.type;
        entry.data = path.data;
        EXPECT_EQ(0, AccessVIProperty(*open.ref, entry));
        EXPECT_EQ(std::string(file) != "/", program->vi.Settings().helpPath.Get() != nullptr);
    }
}

TEST_F(PlacedPanelTest, WhoCannotOpenAPanelIsToldWhich) {
    constexpr uint32_t kIsOpen = 534;
    LoadedVI bare(nullptr, {}, {}, {}, "Bare.vi", *context);
    bare.Init();
    OpenRequest its;
    ASSERT_EQ(0, OpenVIRefCore(bare.vi, its));
    uint8_t opens = 1;
    PropEntry entry;
    entry.flags = 0;
    entry.id = kIsOpen;
    entry.type = GetBooleanTDR();
    entry.data = &opens;
    VectorRequest request;
    request.entries = &entry;
    request.count = 1;
    EXPECT_EQ(0, its.ref->owner->VIAttrVector(*its.ref, request));
    EXPECT_EQ(kErrNoPanel, request.error);
    EXPECT_NE(std::string::npos, request.errorText.find("Bare.vi")) << request.errorText;
    (void)bare.own.release();  // it leaves memory with its reference
    EXPECT_EQ(0, VIRefRelease(its.ref->refnum));
}

TEST_F(PlacedPanelTest, AProgramMayShowIdlePanelsAsRunningOnes) {
    uint8_t edits = 0;
    PropEntry entry;
    entry.id = 558;
    entry.type = GetBooleanTDR();
    entry.data = &edits;
    const auto access = [&](uint32_t flags) {
        entry.flags = flags;
        EXPECT_EQ(0, AccessVIProperty(*open.ref, entry));
        return edits;
    };
    EXPECT_EQ(1, access(PropEntry::kRead));
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    edits = 0;
    access(0);
    edits = 1;
    EXPECT_EQ(0, access(PropEntry::kRead));
    ClosePanel(program->vi.GetFPHeap());
    EXPECT_EQ(1, access(PropEntry::kRead));
}

TEST_F(PlacedPanelTest, AnOpenPanelGoesWhereItsRunsAreToBe) {
    constexpr uint32_t kPlaceRuns = 1098, kPicture = 1059;
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    const TDImpPtr pair = (MakeClusterTD() << GetInt16TDR() << GetInt16TDR()).Canonical();
    int16_t corner[] = {130, 140};
    CalledMethod place(kPlaceRuns, {{}, {pair, corner}, {pair, nullptr}});  // a host leaves the size out
    EXPECT_EQ(0, open.ref->owner->VIDoMethod(*open.ref, place));
    Sides now = {};
    EXPECT_EQ(0, Access(kWindowBounds, &now, PropEntry::kRead));
    EXPECT_EQ(130, now.left);
    EXPECT_EQ(140, now.top);

    for (int32_t depth : {0, 5, 16}) {  // pictures have none of these
        ImageData picture = {};
        CalledMethod ask(kPicture, {{}, {}, {GetInt32TDR(), &depth}, {{}, &picture}});
        EXPECT_EQ(0, open.ref->owner->VIDoMethod(*open.ref, ask));
        EXPECT_EQ(8, picture.depth);
        IDisposeImageData(&picture);
    }
}

TEST_F(PlacedPanelTest, APicturesColorsAndBoundsCanBeHadWithoutItsPixels) {
    constexpr uint32_t kPictureAsArrays = 1016;
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    QXLocalValue colors(MakeArrayTD(1, GetUInt32TDR()).Canonical());
    CalledMethod askForColors(kPictureAsArrays, {{}, {}, {}, {}, {colors.type, colors.data}});
    EXPECT_EQ(0, open.ref->owner->VIDoMethod(*open.ref, askForColors));
    EXPECT_EQ(256, colors.ArrayElementCount());
    const TDImpPtr rectangle =
        (MakeClusterTD() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR()).Canonical();
    Sides bounds = {}, panel = {};
    CalledMethod askForBounds(kPictureAsArrays, {{}, {}, {}, {}, {}, {rectangle, &bounds}});
    EXPECT_EQ(0, open.ref->owner->VIDoMethod(*open.ref, askForBounds));
    EXPECT_EQ(0, Access(kPanelBounds, &panel, PropEntry::kRead));
    EXPECT_EQ((Sides{0, 0, int16_t(panel.right - panel.left), int16_t(panel.bottom - panel.top)}), bounds);
}

}  // namespace
