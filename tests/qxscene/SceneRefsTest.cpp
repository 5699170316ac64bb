/*
 * Tests the numbers by which programs refer to scene objects and windows. The first test compares
 * references to textures, before and after they are released. The second puts a counting window
 * without a screen behind a reference and works it through properties and methods. Both release
 * their references by hand and then pump, and look only afterwards at what is left.
 */
#include "qxscene/SceneRefs.h"

#include "qxrt/ImageData.h"
#include "qxscene/SceneFixture.h"

namespace {

// Does no more than count and remember, so the test can see which calls reach a window. Release
// must not delete anything, because the object lives on the test's stack.
struct Title final : SceneWindow {
    void AddRef() override { references++; }
    void Release() override { references--; }
    SceneView* View() override { return nullptr; }
    Rect GetContentRect() override { return place; }
    void SetSize(const Rect& content) override { place = content; }
    std::string GetTitle() override { return "Scene"; }
    void SetTitle(const std::string&) override {}
    uint32_t GetState() override { return 2; }
    void SetState(uint32_t) override {}
    bool RedrawsWhileDragged() override { return true; }
    void RedrawWhileDragged(bool) override {}
    void Render() override { renders++; }
    void Invalidate() override {}
    MgErr GetImage(ImageData*) override { return kErrNone; }
    // The count starts at 1 for the reference the test hands over to the new refnum. It stays 1
    // while the refnum is used and is 0 once that is gone.
    int references = 1, renders = 0;
    Rect place = {0, 0, 200, 200};
};

using SceneRefsTest = SceneFixture;

// Two textures made alike count as the same object though their numbers differ. The third is given
// an image of its own and then differs from them.
TEST_F(SceneRefsTest, StandForOneObjectWhicheverTheyAre) {
    constexpr uint32_t kImage = 0x022C3800;
    const uint32_t first = New(kNewTexture), same = New(kNewTexture), other = New(kNewTexture);
    // Four bytes for the count and four for the single pixel of 32 bits. The count is set to 4
    // below, in its lowest byte.
    UHandle pixels = DSNewHClr(8);
    (*pixels)[0] = 4;
    ImageData image = {0, 32, pixels, nullptr, nullptr, 0, 0, 1, 1};
    EXPECT_EQ(0, Write(other, kImage, {}, image));
    DSDisposeHandle(pixels);
    EXPECT_EQ(CompareSceneRefs(first, same), 1);
    EXPECT_EQ(CompareSceneRefs(first, other), 0);
    EXPECT_NE(GetSceneTextureOfRefnum(other), nullptr);
    EXPECT_EQ(GetSceneNodeOfRefnum(other), nullptr);
    // These references are released here, so they are taken off the fixture's list first, or it
    // would release them a second time.
    refnums.clear();
    for (const uint32_t refnum : {first, same, other}) EXPECT_EQ(0, ProjRefRelease(refnum));
    PumpThrice();
    // Numbers that are no longer valid don't equal each other, even if they once stood for the
    // same thing.
    EXPECT_EQ(CompareSceneRefs(first, same), 0);
}

TEST_F(SceneRefsTest, HoldTheirWindow) {
    constexpr uint32_t kBounds = 0xC55E80A, kState = 0xC55E80C, kNone = 0xC55E80F, kRender = 0xC55E406;
    Title window;
    uint32_t refnum = 0, state = 0;
    ASSERT_EQ(0, NewSceneWindowRefnum(*application, &window, &refnum));
    EXPECT_EQ(0, Read(refnum, kState, GetUInt32TDR(), &state));
    EXPECT_EQ(state, 2u);
    EXPECT_EQ(53, Read(refnum, kNone, GetUInt32TDR(), &state));
    const TDImpPtr rect =
        (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR()).Canonical();
    // A side may be at most 30000: with 30001 the write fails with error 1, and with 30000 it goes
    // through.
    int32_t sides[] = {0, 0, 30'001, 10};
    EXPECT_EQ(1, Access(refnum, kBounds, rect, sides, false));
    sides[2] = 30'000;
    EXPECT_EQ(0, Access(refnum, kBounds, rect, sides, false));
    // The bounds written are those of the whole window, but SetSize gets the content, which is
    // smaller by the frame. The window began 200 wide, so the limit also shows that the size
    // arrived.
    EXPECT_GT(window.place.right - window.place.left, 29'000) << "without the frame";
    EXPECT_EQ(0, Call(refnum, kRender));
    EXPECT_EQ(window.renders, 1);
    EXPECT_EQ(window.references, 1);
    EXPECT_EQ(0, ProjRefRelease(refnum));
    PumpThrice();
    EXPECT_EQ(window.references, 0);
}

}  // namespace
