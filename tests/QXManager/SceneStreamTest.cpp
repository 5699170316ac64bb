/*
 * Builds small binary scenes in memory, wraps each one in a picture and checks the pixels left on
 * the port after it is drawn. Stream writes the numbers of a scene, and Play puts the scene into a
 * render record, creates the picture, draws it and releases it. The tests read the result as
 * letters: b is blue, r is red, and a dot lies outside the scene.
 */
#include "QXManager/SceneStream.h"

#include <sanitizer/lsan_interface.h>

#include "ImagesFixture.h"
#include "QXManager/qxpict.h"
#include "mgcore/MemoryManager.h"
#include "windows/GLContexts.h"

namespace {

struct SceneStreamTest : ImagesFixture {
    void SetUp() override {
        ImagesFixture::SetUp();
        // TearDown runs after a skipped SetUp too, so its calls must also work where OpenGL was
        // not initialized.
        if (GLXInitSupport()) GTEST_SKIP() << "this X server has no OpenGL";
    }
    void TearDown() override {
        RMForgetScenes();
        GLXReleaseSupport();
        ImagesFixture::TearDown();
    }
    struct Stream {
        std::string bytes;
        // Appends the lowest count bytes of the value, highest first: Put(0x0102, 2) shifts by 8,
        // then by 0, and adds 01 02.
        Stream& Put(uint32_t value, int count) {
            while (count-- > 0) bytes += char(value >> 8 * count);
            return *this;
        }
        Stream& Float(float value) {
            uint32_t bits;
            memcpy(&bits, &value, sizeof bits);
            return Put(bits, 4);
        }
        Stream& Operation(uint32_t operation, uint32_t size) { return Put(operation, 2).Put(size, 4); }
        Stream& ClearTo(float red, float green, float blue) {
            Operation(23, 16).Float(red).Float(green).Float(blue).Float(1);
            return Operation(24, 1).Put(3, 1);
        }
    };
    static void Play(const std::string& scene, const Rect& place) {
        Stream records;
        // The 12 bytes are the four edges of two bytes each and the length of the scene in four.
        records.Put(kOpRenderScene, 2).Put(uint32_t(scene.size()) + 12, 4);
        for (const int16_t edge : {place.top, place.left, place.bottom, place.right}) records.Put(uint16_t(edge), 2);
        records.Put(uint32_t(scene.size()), 4).bytes += scene;
        const auto size = int32_t(records.bytes.size());
        const UHandle stream = DSNewHandle(4 + records.bytes.size());
        memcpy(*stream, &size, 4);
        memcpy(*stream + 4, records.bytes.data(), records.bytes.size());
        const Rect bounds = {0, 0, 40, 40};
        int32_t picture = 0;
        ASSERT_EQ(0, ICreatePict(nullptr, &bounds, 0, stream, 0, &picture));
        constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;
        // Declared after the picture is created, so that leaks of ICreatePict are still reported.
        const __lsan::ScopedDisabler itsOwn;  // the driver leaves something when it is unloaded
        IDraw(picture, &bounds, &bounds, kPlain, kPlain);
        IRelease(picture);
    }
};

TEST_F(SceneStreamTest, IsDrawnInItsRectangle) {
    Stream scene;
    scene.ClearTo(1, 0, 0);
    // A triangle over the left half, in blue.
    scene.Operation(14, 0).Put(3, 4);
    // The corners are (-1, -9), (0, 0) and (-1, 9). The second column of four has its centre at
    // -0.25, where the triangle still reaches 2.25 up and down, so both left columns are blue from
    // top to bottom.
    for (const float at : {-1.F, -9.F, 0.F, 0.F, 0.F, 0.F, -1.F, 9.F, 0.F}) scene.Float(at);
    scene.Put(0, 4).Put(3, 4);
    for (int i = 0; i < 3; i++) scene.Put(0x0000FFFF, 4);
    scene.Put(0, 4).Put(0, 4).Put(1, 4).Put(0, 4).Put(1, 4).Put(2, 4);
    Play(scene.bytes, {0, 0, 4, 4});
    EXPECT_EQ("bbrr.\nbbrr.\nbbrr.\nbbrr.\n.....\n", Shown(5, 5));

    Stream rest;
    rest.ClearTo(0, 0, 1).Operation(30, 0).ClearTo(1, 0, 0);
    Play(rest.bytes, {0, 0, 4, 4});
    EXPECT_EQ("bbbb.\n", Shown(5, 1)) << "up to what nobody knows";
}

TEST_F(SceneStreamTest, HostileOnesEnd) {
    Stream lists;  // each calls the one before twice, and the first one the last
    for (uint32_t list = 1; list <= 60; list++) {
        lists.Operation(11, 5).Put(list, 4).Put(0, 1);
        // Without a bound, list 60 would reach list 1 along 2^59 ways, and list 1 leads back to
        // 60. What follows the call must still be played.
        for (int i = 0; i < 2; i++) lists.Operation(13, 4).Put(list == 1 ? 60 : list - 1, 4);
        lists.Operation(12, 0);
    }
    lists.Operation(13, 4).Put(60, 4).ClearTo(0, 0, 1);
    Play(lists.bytes, {0, 0, 4, 4});
    EXPECT_EQ("bbbb.\n", Shown(5, 1));

    Stream arrays;
    arrays.ClearTo(1, 0, 0).Operation(14, 0).Put(1, 4).Float(0).Float(0).Float(0);
    arrays.Put(0x7FFFFFFF, 4).Put(0, 4).Put(0, 4).Put(0, 4).Put(1, 4).Put(0, 4).Put(1000000, 4).Put(2, 4);
    arrays.Operation(2, 2).Put(4, 2);  // begins triangles, and leaves them open
    Play(arrays.bytes, {0, 0, 4, 4});
    EXPECT_EQ("rrrr.\n", Shown(5, 1));
    Stream next;
    next.ClearTo(0, 0, 1);
    Play(next.bytes, {0, 0, 4, 4});
    EXPECT_EQ("bbbb.\n", Shown(5, 1)) << "the next scene is whole";
}

}  // namespace
