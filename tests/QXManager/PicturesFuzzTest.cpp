/*
 * Damages the bytes of sound pictures at random and takes each through loading, drawing, measuring
 * and conversion to pixels. Resource makes the sound ones, by recording some drawing and adding
 * records by hand. Besides surviving, a run must give back the images that it made, which is
 * checked by counting those in use before and after. Scenes may keep one image of their own, so
 * they are forgotten before the first count and the last.
 */
#include "Fuzz.h"
#include "ImagesFixture.h"
#include "QXManager/ImageFiles.h"
#include "QXManager/PictureScenes.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/ImageData.h"

namespace {

using namespace std::string_literals;
constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;

struct PicturesFuzzTest : ImagesFixture {
    // A picture with shapes, pens, a clip and pixels, as a resource; with a PNG file in it, when it is packed.
    std::string Resource(bool packed) const {
        const Rect bounds = {0, 0, 30, 30};
        int32_t picture, bitmap;
        EXPECT_EQ(kErrNone, ICreatePict(nullptr, &bounds, 0, nullptr, 0, &picture));
        PenState state = {};
        state.fore = 0xFF;
        const int32_t pen = DNewPen(-1, kPenFore, &state);
        const Point points[] = {{1, 2}, {20, 5}, {7, 25}, {1, 2}};
        const Point32 wide[] = {{1, 2}, {20, 5}, {7, 25}};
        IPortSave save;
        IOpen(picture, &save);
        WSetClipRect(&bounds, nullptr);
        DSelectPen(pen, 0, 0xFFFFFF);
        DPolyLine(points, 3);
        DPaintPoly(points, 3, 0);
        DPolyLine32(wide, 2);
        DPolyPattern(state.pattern, 3, points, &bounds);
        DSetPenState(kCurrentPen, kPenAll, &state);
        DSetOrigin(PackPoint({1, 1}));
        DFrameOval(&bounds);
        DPaintArc(&bounds, 10, 50);
        DMHLineTo(5, 6, 1);
        IClose(picture, &save);
        DDestroyPen(pen);
        const UHandle stream = FindImage(picture)->picture.stream;
        // The stream begins with four bytes for its size, which are left out, since the records
        // get another header at the end.
        std::string records(reinterpret_cast<const char*>(*stream) + 4, size_t(DSGetHandleSize(stream)) - 4);

        std::string png;
        const uint8_t pixels[] = {0, 1, 1, 0};
        const uint32_t colors[] = {0xFF0000, 0x00FF00};
        EXPECT_EQ(kErrNone, WritePNG(&png, 9, 2, 2, 8, pixels, colors, 2));
        // The size of the file, negative, in four bytes. The upper three are fixed at 0xFF, so
        // this holds for files of 1 to 256 bytes: 90 gives FF FF FF A6.
        const std::string size = "\xFF\xFF\xFF"s + static_cast<char>(-png.size());
        // Record 0x28 by hand. The 30 bytes added to the length are the size, 22 bytes of
        // description and the 4 behind the file.
        if (packed)
            records += "\0\x28\0\0"s + static_cast<char>((png.size() + 30) >> 8) + static_cast<char>(png.size() + 30) +
                       size + "\0\0\0\0\0\2\0\2\0\x8\0\0\0\0\0\xFF\xFF\xFF\0\1\0\0"s + png + "\xC0\0\x40\0"s;
        ImageData data = {};
        EXPECT_EQ(kErrNone, IImageToImageData(picture, 1, &data));
        // A picture made from pixels has them in a record of its own, which is appended to the
        // others.
        EXPECT_EQ(kErrNone, IImageDataToPict(&data, &bitmap));
        IDisposeImageData(&data);
        const UHandle bits = FindImage(bitmap)->picture.stream;
        records.append(reinterpret_cast<const char*>(*bits) + 4, size_t(DSGetHandleSize(bits)) - 4);
        IRelease(bitmap);
        IRelease(picture);
        // Eighteen bytes of header, beginning with the bounds 0, 0, 30, 30.
        return "\0\0\0\0\0\x1E\0\x1E\0\x18\0\1\0\0\0\0\0\0"s + records;
    }
};

TEST_F(PicturesFuzzTest, DamagedPicturesDoNoHarm) {
    const std::string whole[] = {Resource(false), Resource(true)};
    const Rect to = {0, 0, 40, 25};
    ForgetPictureScenes();  // of former tests
    const int32_t others = ICountImagesInUse();
    uint32_t made = 0;
    const uint32_t runs = Fuzz(1500, [&](FuzzRandom& random) {
        // One run in four takes the packed picture.
        const std::string bytes = Damaged(whole[random() % 4 == 0], random);
        UHandle resource = DSNewHandle(bytes.size());
        memcpy(*resource, bytes.data(), bytes.size());
        int32_t picture;
        if (CreateImage(kPictureImage, resource, &picture)) return;
        made++;
        IDraw(picture, nullptr, &to, kPlain, kPlain);
        Rect bounds = {};
        IGetPictBounds(picture, &bounds);
        ImageData data = {};
        IPictToImageData(picture, &data);
        IDisposeImageData(&data);
        EXPECT_EQ(kErrNone, IRelease(picture));
        // A clip that a damaged picture leaves behind must not confine the next run.
        WSetClipRect(nullptr, nullptr);
        EXPECT_GE(others + 1, ICountImagesInUse()) << "that in which scenes are drawn";
    });
    // More than half have to load, or the runs would mostly try the refusal.
    EXPECT_GT(made, runs / 2);
    ForgetPictureScenes();
    EXPECT_EQ(others, ICountImagesInUse());
}

}  // namespace
