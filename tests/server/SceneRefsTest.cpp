#include "server/SceneRefs.h"

#include <gtest/gtest.h>

#include "heapobjs/PropCall.h"
#include "project/InstalledProject.h"
#include "qxrt/References.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"

namespace {

// As the library's, but it only counts.
struct Texture final : SceneTexture {
    // Equality goes by id, so two separate textures with id 0 count as one object, while a
    // different kind of element never matches.
    bool IsSame(const SceneElement& other) const override {
        const auto* const its = dynamic_cast<const Texture*>(&other);
        return its && its->id == id;
    }
    int id = 0;
};
struct Title final : SceneWindow {
    bool IsSame(const SceneElement& other) const override { return &other == this; }
    void AddRef() override { references++; }
    void Release() override { references--; }
    SceneNode* GetRoot() override { return nullptr; }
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
    // Starts at 1, the reference that the refnum takes over. Release only counts down and deletes
    // nothing, since the window lives on the test's stack.
    int references = 1, renders = 0;
    Rect place = {0, 0, 200, 200};
};

class SceneRefsTest : public InstalledProjectTest {
protected:
    void SetUp() override {
        InstalledProjectTest::SetUp();
        application = ResolveQXAppRef(UINT32_MAX);
        ASSERT_TRUE(application);
    }
    void TearDown() override {
        // Lets go of the application before the base takes the project down.
        application = {};
        InstalledProjectTest::TearDown();
    }
    // Sends a request with a single entry. The type must describe the memory behind data, which is
    // filled on a read and is the source on a write. An error can come from the call itself or be
    // left in the request, so the call's is returned first and the request's otherwise.
    MgErr Access(uint32_t refnum, uint32_t property, const TDImpPtr& type, void* data, bool reads = true) const {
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
    Held<AppRefCore> application;
};

TEST_F(SceneRefsTest, StandForOneObjectWhicheverTheyAre) {
    Texture first, same, other;
    other.id = 1;
    uint32_t refnums[3];
    int i = 0;
    for (Texture* const texture : {&first, &same, &other})
        ASSERT_EQ(0, NewSceneTextureRefnum(*application, texture, &refnums[i++]));
    // first and same both have id 0 and compare as 1; other has id 1 and compares as 0, though all
    // three refnums are made alike.
    EXPECT_EQ(CompareSceneRefs(refnums[0], refnums[1]), 1);
    EXPECT_EQ(CompareSceneRefs(refnums[0], refnums[2]), 0);
    EXPECT_EQ(GetSceneTextureOfRefnum(refnums[2]), &other);
    // A texture's refnum resolves only as a texture; asked for a node, it gives null.
    EXPECT_EQ(GetSceneNodeOfRefnum(refnums[2]), nullptr);
    for (const uint32_t refnum : refnums) EXPECT_EQ(0, ProjRefRelease(refnum));
    PumpThrice();
    // The pair that matched above no longer does once its refnums are released.
    EXPECT_EQ(CompareSceneRefs(refnums[0], refnums[1]), 0);
}

TEST_F(SceneRefsTest, HoldTheirWindow) {
    constexpr uint32_t kBounds = 0xC55E80A, kState = 0xC55E80C, kNone = 0xC55E80F, kRender = 0xC55E406;
    Title window;
    uint32_t refnum = 0, state = 0;
    ASSERT_EQ(0, NewSceneWindowRefnum(*application, &window, &refnum));
    EXPECT_EQ(0, Access(refnum, kState, GetUInt32TDR(), &state));
    EXPECT_EQ(state, 2u);
    EXPECT_EQ(53, Access(refnum, kNone, GetUInt32TDR(), &state));
    // Four 32-bit integers in a row, matching the layout of the sides array passed as data.
    const TDImpPtr rect =
        (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR()).Canonical();
    // A width of 30,001 is refused with error 1, and 30,000 is the largest accepted.
    int32_t sides[] = {0, 0, 30'001, 10};
    EXPECT_EQ(1, Access(refnum, kBounds, rect, sides, false));
    sides[2] = 30'000;
    EXPECT_EQ(0, Access(refnum, kBounds, rect, sides, false));
    // The bounds include the frame but SetSize receives the content, so the width ends up somewhat
    // below 30,000 and is not compared exactly.
    EXPECT_GT(window.place.right - window.place.left, 29'000) << "without the frame";
    MethodRequest request;
    request.id = kRender;
    EXPECT_EQ(0, application->ProjDoMethod(refnum, request));
    EXPECT_EQ(window.renders, 1);
    // Reading, writing and rendering leave the count as it was; only releasing the refnum brings
    // it to 0.
    EXPECT_EQ(window.references, 1);
    EXPECT_EQ(0, ProjRefRelease(refnum));
    PumpThrice();
    EXPECT_EQ(window.references, 0);
}

}  // namespace
