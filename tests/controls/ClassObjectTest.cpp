/*
 * Saves small class files into a temporary folder, loads them and puts the type of their objects
 * into a control. One test counts the coloured pixels where the control shows the icon of its
 * class, the other tries which objects the control takes. Load turns a file into a type, and Draw
 * turns a type into a count for each colour.
 */
#include "controls/ClassObject.h"

#include <map>

#include "AppTexts.h"
#include "UDClass/SavedClasses.h"
#include "UDClass/UDClassLibrary.h"
#include "actions/RunningPanel.h"
#include "context/Contexts.h"
#include "heapobjs/Cosmetic.h"
#include "libraries/LibraryLoading.h"
#include "panel/WindowPicture.h"
#include "tdcore/QXDataPtr.h"
#include "typedesc/Table.h"
#include "vi/VIFactory.h"

namespace {

struct ClassObjectThreadTest : PanelProgramsTest {
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        context = std::make_unique<TestContext>();
    }
    // The order matters: libraries are cleaned up and closed while their context still exists,
    // then the context goes, and the base class comes last.
    void TearDown() override {
        CleanUpTestSet(*context);
        CloseUnusedLibraries();
        context.reset();
        PanelProgramsTest::TearDown();
    }
    // Gives an empty type when the file cannot be loaded, after noting the failure, so the caller
    // goes on with a null type.
    TDImpPtr Load(const char* file) const {
        const LinkIdentity identity = LinkId(file, *context, (folder / file).c_str());
        LoadState load(identity, kLoadSearchesNot);
        MgErr err;
        const UDClassLibrary* const library = AsClassLibrary(LoadQXLibraryFile(&err, identity, load));
        EXPECT_TRUE(library && library->GetClassObject()) << err;
        return library && library->GetClassObject() ? library->GetClassObject()->InstanceTD() : TDImpPtr();
    }
    // How many pixels of each color are at its icon's place.
    std::map<uint32_t, int32_t> Draw(const TDImpPtr& type) const {
        constexpr Rect kIcon = {10, 10, 42, 42};
        const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        auto* const control = AddControl<UDClassDDO>(MakeFullPanel(*vi), kObjectRefClass, type, kIcon);
        AddPart<Cosmetic>(control, kCosmeticClass, UDClassDDO::kClassIconPart, kIcon);
        EXPECT_TRUE(OpenFrontPanel(vi.get(), true));
        const std::vector<uint32_t> pixels = PictureOf(HeapGetWindow(vi->GetFPHeap()));
        std::map<uint32_t, int32_t> colors;
        // The picture is taken as 200 pixels wide: the first pixel of the icon, at (10, 10), has
        // the index 10 * 200 + 10 = 2010. The mask drops the byte above the 24 bits of colour.
        for (int32_t v = kIcon.top; v < kIcon.bottom; v++)
            for (int32_t h = kIcon.left; h < kIcon.right; h++) colors[pixels[size_t(v * 200 + h)] & 0xFFFFFF]++;
        return colors;
    }
    const OpenTable types;
    const StartClasses classes;
    TempFolder folder;
    std::unique_ptr<TestContext> context;
};

TEST_F(ClassObjectThreadTest, ShowsTheIconOfTheClass) {
    constexpr uint32_t kYellowBox = 0xF5C860;
    const AppTexts pictures;
    const std::string none = HeapStream::Number(0);
    // The 128 bytes of 0xFF are 32 by 32 pixels with one bit each, all of them set, so the whole
    // icon comes out black.
    const std::string black = none + HeapStream::Number(1) + HeapStream::Number(128) + std::string(128, '\xFF') + none +
                              none + none + HeapStream::Number(32 << 16 | 32);
    SaveClass(folder, "Dark", {.more = SavedBytes("ZD.Lib.Icon", black)});
    SaveClass(folder, "Packed", {.more = SavedBytes("ZD.Lib.Icon", Packed(black))});
    // Unpacks to more than two million bytes. Such an icon is given up, and the control shows the
    // name of the class as if there were none.
    SaveClass(folder, "Endless", {.more = SavedBytes("ZD.Lib.Icon", Packed(black + std::string(1 << 21, '\0')))});
    SaveClass(folder, "Plain", {});
    for (const char* const file : {"Dark.qxclass", "Packed.qxclass"}) EXPECT_EQ(32 * 32, Draw(Load(file))[0]) << file;
    for (const char* const file : {"Plain.qxclass", "Endless.qxclass"}) {
        // The letters are black too, but cover far less than the 1024 pixels of the black icon.
        const int32_t letters = Draw(Load(file))[0];
        EXPECT_TRUE(letters > 0 && letters < 500) << letters << " of its name";
    }
    EXPECT_LT(0, Draw(GetRootUDClassInstTD())[kYellowBox]) << "that all others descend from";
    int32_t red = 0;  // faded, as the value is
    // A faded red has no exact value to look for, so a pixel counts when its red is more than 0x20
    // above its blue: 0xFF8080 does, as 0xFF is more than 0xA0.
    for (const auto& [color, count] : Draw(InstanceOf("Gone.qxclass", *context)))
        if ((color >> 16) > (color & 0xFF) + 0x20) red += count;
    EXPECT_LT(0, red) << "the cross of those that are not in memory";
}

TEST_F(ClassObjectThreadTest, TakesObjectsOfDerivedClasses) {
    const AppTexts resources;
    SaveClass(folder, "Plain", {});
    const TDImpPtr child = Load("Plain.qxclass"), parent = GetRootUDClassInstTD();
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    SuperCluster* const panel = MakeFullPanel(*vi);
    // Makes a new control for each try, so that no earlier value plays a part. TakeValue answers 0
    // when it refuses.
    const auto takes = [panel](const TDImpPtr& own, const TDImpPtr& given) {
        const QXLocalValue value(given);
        return AddControl<UDClassDDO>(panel, kObjectRefClass, own, {})->TakeValue(given, value.data) != 0;
    };
    EXPECT_TRUE(takes(parent, child));
    EXPECT_FALSE(takes(child, parent));
}

}  // namespace
