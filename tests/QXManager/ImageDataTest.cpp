/*
 * Converts ImageData records to pictures and icons and back, and reads PNG, JPEG, dumped and
 * animated GIF files as images. The fixture's tests build counted handles, convert them, and
 * compare either the bytes that come back or the pixels drawn over a blue ground. They share one
 * record, m_data, which successive conversions refill and TearDown disposes of. The last two tests
 * do without the fixture, because they need an engine that has not opened the display yet.
 */
#include "qxrt/ImageData.h"

#include <cstdlib>
#include <fstream>

#include "ImagesFixture.h"
#include "QXManager/ImageFiles.h"
#include "QXManager/Pixels.h"
#include "TempFolder.h"
#include "appcore/EngineCore.h"
#include "mgcore/MemoryManager.h"
#include "windows/X11.h"

namespace {

using namespace std::string_literals;
constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;

struct ImageDataTest : ImagesFixture {
    void TearDown() override {
        // The record's handles are freed while the base fixture is still up.
        IDisposeImageData(&m_data);
        ImagesFixture::TearDown();
    }
    // The count is stored in the byte order of the host and is independent of the size of the
    // bytes: a table of two colors has the count 2 and eight bytes.
    static UHandle Counted(uint32_t count, const std::string& bytes) {
        UHandle handle = DSNewHandle(4 + bytes.size());
        memcpy(*handle, &count, 4);
        memcpy(*handle + 4, bytes.data(), bytes.size());
        return handle;
    }
    // Leaves out the count, so the handle must hold at least four bytes, or the subtraction would
    // wrap around. A null handle gives a word instead, which lets two absent masks compare equal.
    static std::string Bytes(UHandle handle) {
        return handle ? std::string(reinterpret_cast<const char*>(*handle) + 4, size_t(DSGetHandleSize(handle)) - 4)
                      : "none";
    }
    // Draws three columns and two rows whatever the size of the image, so the fourth column of the
    // text is the blue ground. The image is released here, and callers must not use it afterwards.
    static void Show(int32_t image) {
        const Rect to = {0, 0, 2, 3};
        Paint({0, 0, 40, 40}, 0x0000FF);
        IDraw(image, nullptr, &to, kPlain, kPlain);
        IRelease(image);
    }
    ImageData m_data = {};
};

TEST_F(ImageDataTest, RecordsBecomePicturesAndComeBack) {
    // Three pixels of 8 bits are padded to rows of four bytes, and index 0 is red, 1 green. The
    // rows are therefore r g r and g r g; the mask 0xE0 shows the whole first row, while 0x40
    // shows just the middle of the second.
    m_data = {0,
              8,
              Counted(8, "\0\1\0\0\1\0\1\0"s),
              Counted(4, "\xE0\0\x40\0"s),
              Counted(2, "\0\0\xFF\0\0\xFF\0\0"s),
              10,
              20,
              13,
              22};
    int32_t picture;
    ASSERT_EQ(kErrNone, IImageDataToPict(&m_data, &picture));
    ImageData back = {};
    ASSERT_EQ(kErrNone, IPictToImageData(picture, &back));
    EXPECT_EQ(8, back.depth);
    // The record went from 10 to 13; the picture keeps the width of 3 but starts at 0.
    EXPECT_EQ(3, back.right);
    EXPECT_EQ(Bytes(m_data.image), Bytes(back.image));
    EXPECT_EQ(Bytes(m_data.mask), Bytes(back.mask));
    EXPECT_EQ(Bytes(m_data.colors), Bytes(back.colors));
    IDisposeImageData(&back);
    Show(picture);
    EXPECT_EQ("rgrb\nbrbb\n", Shown(4, 2));

    // The same colors with one bit for each pixel: 0xA0 is 1 0 1, or g r g, and 0x40 is 0 1 0, or
    // r g r.
    ImageData bits = {0, 1, Counted(4, "\xA0\0\x40\0"s), nullptr, Counted(2, "\0\0\xFF\0\0\xFF\0\0"s), 0, 0, 3, 2};
    ASSERT_EQ(kErrNone, IImageDataToPict(&bits, &picture));
    Show(picture);
    EXPECT_EQ("grgb\nrgrb\n", Shown(4, 2));
    IDisposeImageData(&bits);

    // The first case asks for 5 pixels a row, padded to 6, so two rows need 12 bytes where 8 are
    // there. The third has right equal to left. The last needs at least 9 bytes a row.
    const struct {
        const char* what;
        int32_t depth;
        int16_t right;
    } wrong[] = {{"too few pixels", 8, 15}, {"no such depth", 7, 13}, {"no width", 8, 10}, {"more bits", 24, 13}};
    for (const auto& w : wrong) {
        // This copy shares its handles with m_data and must not be disposed of.
        ImageData data = m_data;
        data.depth = w.depth;
        data.right = w.right;
        EXPECT_EQ(kErrBadArg, IImageDataToPict(&data, &picture)) << w.what;
        EXPECT_EQ(0, picture);
    }
    // The size and depth are right again here, so it is the count alone, far above the 12 bytes of
    // the handle, that has to be refused.
    const uint32_t lie = 1 << 20;  // about how much the handle holds
    memcpy(*m_data.image, &lie, 4);
    EXPECT_EQ(kErrBadArg, IImageDataToPict(&m_data, &picture));
}

TEST_F(ImageDataTest, PicturesKeepTheirOwnColors) {
    const std::string orangeAndBlue = "\0\x80\xFF\0\xFF\0\0\0"s;
    for (const int32_t depth : {1, 4, 8}) {
        // Each of these spells index 0 and then index 1: as two bytes, as two halves of a byte, or
        // as the two highest bits of 0x40.
        const std::string pixels = depth == 8 ? "\0\1"s : depth == 4 ? "\x01\0"s : "\x40\0"s;
        ImageData icon = {0, depth, Counted(2, pixels), nullptr, Counted(2, orangeAndBlue), 0, 0, 2, 1};
        int32_t picture;
        ASSERT_EQ(kErrNone, IImageDataToPict(&icon, &picture));
        // A conversion without a mask has to clear the old one, or the record would pair new
        // pixels with a stale mask. As null is checked each time, the next handle can be assigned
        // without losing one.
        m_data.mask = Counted(2, "\x80\0"s);  // of what the record held before
        ASSERT_EQ(kErrNone, IImageToImageDataWithMask(picture, &m_data, 0xFFFFFF));
        EXPECT_EQ(24, m_data.depth);
        // Colors in the table have blue in their first byte, but pixels of 24 bits start with red,
        // so 00 80 FF comes out as FF 80 00.
        EXPECT_EQ("\xFF\x80\0\0\0\xFF"s, Bytes(m_data.image)) << depth;
        EXPECT_EQ(nullptr, m_data.mask);
        m_data.mask = Counted(2, "\x80\0"s);
        ASSERT_EQ(kErrNone, IImageAndMaskToImageData(picture, 0, &m_data));
        EXPECT_EQ("\xFF\x80\0\0\0\xFF"s, Bytes(m_data.image)) << depth;
        EXPECT_EQ(nullptr, m_data.mask);
        m_data.mask = Counted(2, "\x80\0"s);
        ASSERT_EQ(kErrNone, IPictToImageData(picture, &m_data));
        EXPECT_EQ(orangeAndBlue, Bytes(m_data.colors));
        EXPECT_EQ(nullptr, m_data.mask);
        IDisposeImageData(&icon);
        IRelease(picture);
    }
}

TEST_F(ImageDataTest, EveryImageGivesItsPixels) {
    UHandle icon = DSNewHClr(128);
    (*icon)[0] = 0x80;
    int32_t image;
    ASSERT_EQ(kErrNone, ICreateDataImage(kIcon1, icon, &image));
    // The conversion has to work without a current port and must leave it unset, which the check
    // of gPort below shows.
    ISetGPort(0, nullptr);  // nothing is drawn on now
    ASSERT_EQ(kErrNone, IImageToImageData(image, 24, &m_data));
    EXPECT_EQ(0, gPort.image);
    EXPECT_EQ(32, m_data.right);
    EXPECT_EQ("\0\0\0\xFF\xFF\xFF"s, Bytes(m_data.image).substr(0, 6));
    EXPECT_EQ(nullptr, m_data.colors);
    ASSERT_EQ(kErrNone, IImageToImageData(image, 1, &m_data));
    EXPECT_EQ("\x80\0\0\0"s, Bytes(m_data.image).substr(0, 4));
    // Index 0 is white and 1 black, so a set bit of the icon stays a set bit.
    EXPECT_EQ("\xFF\xFF\xFF\0\0\0\0\0"s, Bytes(m_data.colors));
    ASSERT_EQ(kErrNone, IImageToImageData(image, 0, &m_data));
    EXPECT_EQ(1, m_data.depth) << "that of the icon";

    int32_t copy;
    ASSERT_EQ(kErrNone, IImageDataToIcon(&m_data, kIcon8, &copy));
    EXPECT_EQ(static_cast<uint32_t>(kIcon8), IGetImageType(copy));
    // The bit of the first pixel was black and becomes 255 in the 8-bit icon; the white one next
    // to it becomes 0.
    EXPECT_EQ(255, (*FindImage(copy)->icon.data)[0]);
    EXPECT_EQ(0, (*FindImage(copy)->icon.data)[1]);

    UHandle png = nullptr;
    uint32_t size;
    ASSERT_EQ(kErrNone, IImageToPNGHandle(image, &png, 32, -1, &size));
    PNGInfo info;
    uint8_t pixels[32 * 32 * 4];
    // The length is passed along with the pointer, since PNG data contain zero bytes and can't be
    // measured as a C string.
    ASSERT_EQ(kErrNone, ReadPNG({reinterpret_cast<const char*>(*png), size}, &info, pixels, nullptr));
    EXPECT_EQ(0, memcmp("\xFF\0\0\0\xFF\xFF\xFF\xFF", pixels, 8));
    DSDisposeHandle(png);
}

TEST_F(ImageDataTest, GroundsShowThroughAndAreMasked) {
    UHandle icon = DSNewHClr(128);
    // 0x3F is 00111111: the first two pixels of the row are open and take the ground color
    // 0x010203, and the third is black.
    memset(*icon, 0x3F, 4);
    int32_t image, family;
    ASSERT_EQ(kErrNone, ICreateDataImage(kIcon1, icon, &image));
    ASSERT_EQ(kErrNone, ICreateIconFamily(&family));
    ASSERT_EQ(kErrNone, ISetIconFamily(family, image, 0, 0));
    ASSERT_EQ(kErrNone, IImageToImageDataWithMask(family, &m_data, 0x010203));
    EXPECT_EQ("\1\2\3\1\2\3\0\0\0"s, Bytes(m_data.image).substr(0, 9));
    EXPECT_EQ("\x3F\x3F"s, Bytes(m_data.mask).substr(0, 2));

    const uint8_t blues[] = {0xFF, 0, 0, 0xFF, 0xFF, 0, 0, 0x80, 0xFF, 0, 0, 0};  // the last is the alpha
    PictureBitmap bitmap;
    bitmap.block = {blues, 3, 1, 32};
    bitmap.alpha = true;
    int32_t picture;
    ASSERT_EQ(kErrNone, ICreateBitmapPict(bitmap, &picture));
    ASSERT_EQ(kErrNone, IImageToImageDataWithMask(picture, &m_data, 0xFFFFFF));
    // The alphas 0xFF, 0x80 and 0 become the bits 1, 1 and 0, which make 0xC0.
    EXPECT_EQ('\xC0', Bytes(m_data.mask)[0]);  // what is half there belongs to it
    EXPECT_EQ(kErrNone, IRelease(picture));

    // Each record is a two-byte number, a length of 8 in four bytes and then its data, high byte
    // first. The last four values, 1, 2, 2 and 4, are top, left, bottom and right of an area of
    // two pixels.
    const std::string records = "\0\1\0\0\0\x8\0\0\0\xFF\0\0\0\0"s + "\0\xA\0\0\0\x8\0\1\0\2\0\2\0\4"s;
    UHandle stream = Counted(uint32_t(records.size()), records), pixels = nullptr;
    int16_t bounds[4] = {};
    ASSERT_EQ(kErrNone, PictToPix(stream, 24, bounds, &pixels, nullptr, 0xFFFFFF));
    // These bounds start with the left edge, unlike a Rect, which starts with the top.
    EXPECT_EQ(2, bounds[0]);
    EXPECT_EQ(4, bounds[2]);
    EXPECT_EQ("\0\0\xFF\0\0\xFF"s, Bytes(pixels));
    DSDisposeHandle(pixels);
    DSDisposeHandle(stream);
}

TEST_F(ImageDataTest, ImageFilesBecomePictures) {
    const TempFolder folder;
    const uint8_t pixels[] = {255, 255, 0, 0, 0, 0, 0, 0, 255, 0, 255, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 0, 0, 0};
    const std::string name = folder / "image";
    // The name has no extension and is reused below for files of other kinds, so IGetFile has to
    // tell them apart by their contents.
    ASSERT_EQ(kErrNone, QXImageToPNG(name.c_str(), -1, 3, 2, 32, pixels, nullptr, 0));
    Path path = nullptr;
    ASSERT_EQ(kErrNone, FFileSystemCStrToPath(name.c_str(), &path));
    int32_t image;
    ASSERT_EQ(kErrNone, IGetFile(path, &image, 0));
    Show(image);
    EXPECT_EQ("rbgb\nbb#b\n", Shown(4, 2));  // what is transparent lets the blue through

    std::vector<uint8_t> gray(16 * 16 * 3, 0);
    ASSERT_EQ(1, QXImageToJPEG(name.c_str(), 100, 16, 16, 24, gray.data(), nullptr));
    ASSERT_EQ(kErrNone, IGetFile(path, &image, 0));
    Show(image);
    EXPECT_EQ("###b\n", Shown(4, 1));

    for (const int32_t depth : {1, 24}) {
        const Rect r = {0, 0, 2, 3};
        int32_t pixmap;
        ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &r, depth, &pixmap, 0));
        IPortSave save;
        IOpen(pixmap, &save);
        Paint(r, 0xFFFFFF);
        // Columns 1 and 2 of the top row get the color; the rest stays white.
        Paint({0, 1, 1, 3}, depth == 1 ? 0 : 0xFF0000);
        IClose(pixmap, &save);
        File file;
        ASSERT_EQ(kErrNone, FMOpen(&file, path, kOpenWriteOnlyTruncate, kDenyReadWrite));
        ASSERT_EQ(kErrNone, IDumpImage(pixmap, file));
        FMClose(file);
        ASSERT_EQ(kErrNone, IGetFile(path, &image, 0));
        Show(image);
        EXPECT_EQ(depth == 1 ? ".##b\n...b\n" : ".rrb\n...b\n", Shown(4, 2));
        DebugCapture capture;
        ASSERT_EQ(0, truncate(name.c_str(), 110));
        // A dump that ends too early gives kErrEOF, whereas contents of no known kind give kErrIO
        // below.
        EXPECT_EQ(kErrEOF, IGetFile(path, &image, 0));
    }

    DebugCapture capture;
    folder.Write("image", "neither");
    EXPECT_EQ(kErrIO, IGetFile(path, &image, 0));
    EXPECT_EQ(0, image);
    FDestroyPath(&path);
    ASSERT_EQ(kErrNone, FFileSystemCStrToPath(folder.Path().c_str(), &path));
    EXPECT_EQ(kErrNotFound, IGetFile(path, &image, 0));
    FDestroyPath(&path);
}

// Two frames of 2 by 1 pixels: red and blue, then a green one over the second, which goes again.
TEST_F(ImageDataTest, AnimationsShowTheirFramesInTime) {
    const TempFolder folder;
    const std::string colors = "\xFF\0\0\0\xFF\0\0\0\xFF\0\0\0"s, control = "!\xF9\4"s;
    // The first frame has a delay of 0x14 hundredths of a second, 200 ms. The second has 0, which
    // is raised to 100 ms.
    const std::string name =
        folder.Write("image", "GIF89a\2\0\1\0\x91\0\0"s + colors + "!\xFF\xBNETSCAPE2.0\3\1\1\0\0"s +  // plays twice
                                  control + "\0\x14\0\0\0"s + ",\0\0\0\0\2\0\1\0\0\2\2\x84\x0A\0"s + control +
                                  "\x0C\0\0\0\0"s + ",\1\0\0\0\1\0\1\0\0\2\2\x4C\1\0;"s);
    Path path = nullptr;
    ASSERT_EQ(kErrNone, FFileSystemCStrToPath(name.c_str(), &path));
    EXPECT_TRUE(IIsAnimatedImageFile(path));
    int32_t image;
    ASSERT_EQ(kErrNone, IGetFile(path, &image, 0));
    FDestroyPath(&path);
    ASSERT_EQ(static_cast<uint32_t>(kAnimatedImage), IGetImageType(image));
    AnimatedImage& animation = *FindImage(image)->animation;
    // The first call starts the clock, here at 1000. The frames then change at 1200, 1300 and
    // 1500, and the second play ends on the last frame.
    const auto shown = [&](uint32_t now) {
        const PixelBlock frame = animation.CurrentFrame(now);
        uint32_t pixels[2];
        memcpy(pixels, frame.pixels, sizeof pixels);
        return std::pair(pixels[0], pixels[1]);
    };
    const std::pair first(0xFFFF0000u, 0xFF0000FFu), second(0xFFFF0000u, 0xFF00FF00u);
    EXPECT_EQ(first, shown(1000));
    // The first frame ends at 1200, so 150 ms are left.
    EXPECT_EQ(150, IGetCurFrameDelay(image, 1050));
    EXPECT_FALSE(ITimeToUpdateAnimation(image, 1199));
    EXPECT_EQ(first, shown(1199));
    EXPECT_EQ(second, shown(1200));
    EXPECT_EQ(first, shown(1300));  // each frame stays 100 ms at least
    EXPECT_EQ(second, shown(1500));
    // Once the plays are used up, no change is due any more, and the largest value says so.
    EXPECT_EQ(INT32_MAX, IGetCurFrameDelay(image, 9999));
    EXPECT_EQ(second, shown(9999));
}

// A host saves pictures before any panel has shown.
TEST(ImageDataOfHostsTest, TheDisplayIsOpenedForTheFirstImage) {
    ASSERT_TRUE(StartXServer());
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    // Starting the engine must not open the display; the conversion below has to do it.
    ASSERT_EQ(nullptr, gDisplay);
    int32_t icon = 0, pixmap = 0;
    EXPECT_EQ(kErrNone, ICreateDataImage(kIcon1, DSNewHClr(128), &icon));
    ImageData data = {};
    EXPECT_EQ(kErrNone, IImageToImageData(icon, 24, &data));
    EXPECT_EQ(32, data.right);
    IDisposeImageData(&data);
    const Rect bounds = {0, 0, 10, 10};
    EXPECT_EQ(kErrNone, ICreatePixmap(nullptr, &bounds, 24, &pixmap, 0));
    StopEngineCore();
}
TEST(ImageDataOfHostsTest, ImagesStayWhenTheDisplayHasNoFonts) {
    ASSERT_TRUE(StartXServer());
    const TempFolder folder;
    // A font directory that lists no fonts makes up the whole font path of the server while this
    // test runs.
    std::ofstream(folder / "fonts.dir") << "0\n";
    std::string none = folder / "";
    char* path = none.data();
    Display* const other = XOpenDisplay(nullptr);
    XSetFontPath(other, &path, 1);
    // Waits until the server has taken the new path, as the engine uses a connection of its own
    // and could otherwise still find fonts.
    XSync(other, 0);
    setenv("LC_ALL", "C", 1);  // takes the fonts of the display
    ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
    int32_t icon = 0;
    ASSERT_EQ(kErrNone, ICreateDataImage(kIcon1, DSNewHClr(128), &icon));
    ImageData data = {};
    EXPECT_NE(kErrNone, IImageToImageData(icon, 24, &data));
    // The failed attempt leaves no display behind, and the icon can still be released.
    EXPECT_EQ(nullptr, gDisplay);
    EXPECT_EQ(kErrNone, IRelease(icon));
    StopEngineCore();
    unsetenv("LC_ALL");
    // An empty list restores the server's default path. Like the environment, it would otherwise
    // stay changed for later tests.
    XSetFontPath(other, nullptr, 0);
    XCloseDisplay(other);
}

}  // namespace
