/*
 * Records drawing into pictures, or writes their streams by hand, then plays them and looks at the
 * pixels. Between IOpen and IClose the calls go into the picture or pixmap, and IDraw brings the
 * result to the window. There it is read back by Shown as letters or, where shades matter, by
 * IMesaBuffer as bytes. Fades get most of these closer looks, since they depend on what lies
 * below. The streams by hand show what the records look like and that playing goes on after bad
 * ones.
 */
#include "ImagesFixture.h"
#include "QXManager/Fades.h"
#include "QXManager/RenderBuffers.h"
#include "QXManager/qxpict.h"
#include "mgcore/MemoryManager.h"

namespace {

using namespace std::string_literals;
constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;

struct PicturesTest : ImagesFixture {
    static int32_t NewPicture(const Rect& bounds) {
        int32_t picture;
        EXPECT_EQ(kErrNone, ICreatePict(nullptr, &bounds, 0, nullptr, 0, &picture));
        return picture;
    }
    // A stream is the size of its records in four bytes, in the order of this machine, and then
    // the records. Those have their numbers with the highest byte first: two bytes of opcode, four
    // of length, then the data.
    static int32_t PictureOf(const std::string& records, const Rect& bounds) {
        UHandle stream = DSNewHandle(4 + records.size());
        const int32_t size = static_cast<int32_t>(records.size());
        memcpy(*stream, &size, 4);
        memcpy(*stream + 4, records.data(), records.size());
        int32_t picture;
        EXPECT_EQ(kErrNone, ICreatePict(nullptr, &bounds, 0, stream, 0, &picture));
        return picture;
    }
};

TEST_F(PicturesTest, PlayWhatWasRecordedInAnySize) {
    const int32_t picture = NewPicture({0, 0, 10, 10});
    PenState state = {};
    state.fore = 0xFF0000;
    memset(state.pattern, 0xFF, sizeof state.pattern);
    const int32_t pen = DNewPen(-1, kPenFore | kPenPattern, &state);
    // The last point repeats the first, and the count of 3 given to DPaintPoly leaves it out.
    const Point triangle[] = {{5, 5}, {5, 9}, {9, 5}, {5, 5}};

    IPortSave save;
    IOpen(picture, &save);
    EXPECT_TRUE(IIsRecording());
    Paint({0, 0, 2, 2}, 0x0000FF);
    DSelectPen(pen, 0, 0xFFFFFF);
    DMoveTo(3, 0);
    DLineTo(3, 3);
    DSelectPen(pen, 0, 0xFFFFFF);  // is defined once
    DPaintPoly(triangle, 3, 0);
    IClose(picture, &save);
    // The picture is drawn after this, so it must have kept what it needs of the pen.
    DDestroyPen(pen);
    EXPECT_EQ("....\n", Shown(4, 1));  // nothing was drawn

    Rect to = {0, 0, 10, 10};
    IDraw(picture, nullptr, &to, kPlain, kPlain);
    EXPECT_EQ("bb.r.\nbb.r.\n...r.\n...r.\n", Shown(5, 4));
    Paint({0, 0, 40, 40}, 0xFFFFFF);
    // Twice the size: the square of 2 becomes one of 4 and the line moves from column 3 to 6, but
    // stays one pixel wide.
    to = {0, 0, 20, 20};
    IDraw(picture, nullptr, &to, kPlain, kPlain);
    EXPECT_EQ("bbbb..r.\nbbbb..r.\nbbbb..r.\nbbbb..r.\n......r.\n", Shown(8, 5));

    Rect bounds = {};
    IGetPictBounds(picture, &bounds);
    const Rect expected = {0, 0, 10, 10};
    EXPECT_TRUE(DEqualRect(&expected, &bounds));
}

TEST_F(PicturesTest, KeepTheImagesThatTheyDraw) {
    const Rect bounds = {0, 0, 2, 2};
    int32_t pixmap;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &bounds, 0, &pixmap, 0));
    const int32_t picture = NewPicture({0, 0, 4, 4});
    IPortSave save;
    IOpen(pixmap, &save);
    Paint(bounds, 0x00FF00);
    IClose(pixmap, &save);
    IOpen(picture, &save);
    const Rect to = {1, 1, 3, 3};
    IDraw(pixmap, nullptr, &to, kPlain, kPlain);
    IClose(picture, &save);

    // The picture still draws from the pixmap, so it can't go yet. Below, the picture is released
    // first and then the pixmap can follow.
    EXPECT_EQ(kErrBadArg, IRelease(pixmap));
    const Rect all = {0, 0, 4, 4};
    IDraw(picture, nullptr, &all, kPlain, kPlain);
    EXPECT_EQ("....\n.gg.\n.gg.\n....\n", Shown(4, 4));
    EXPECT_EQ(kErrNone, IRelease(picture));
    EXPECT_EQ(kErrNone, IRelease(pixmap));
}

TEST_F(PicturesTest, DisabledAreasFadeWhereThereAreColors) {
    const Rect r = {0, 0, 4, 4};
    DGrayOutRect(&r, 0x0000FF);
    uint8_t pixels[64] = {};
    const Rect pair = {0, 0, 1, 2};
    ASSERT_EQ(0, IMesaBuffer(&pair, pixels, kReadBuffer, 8, nullptr));
    // Four bytes a pixel, red first. White keeps 0.4 of its red, 0.4 * 255 = 102 or 0x66, and blue
    // stays full. The neighbour has the same shade, so this is a mix and no pattern.
    EXPECT_NEAR(0x66, pixels[0], 1);
    EXPECT_EQ(0xFF, pixels[2]);
    EXPECT_EQ(pixels[0], pixels[4]);
    Paint(r, 0xFFFFFF);
    DFadeTowards(r, 0x0000FF, true);
    ASSERT_EQ(0, IMesaBuffer(&r, pixels, kReadBuffer, 16, nullptr));
    // The second pixel is still white, while the third and fourth have lost half their red.
    EXPECT_EQ(0xFF, pixels[4]);
    EXPECT_NEAR(0x80, pixels[8], 1);
    EXPECT_NEAR(0x80, pixels[12], 1);
    int32_t mask;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &r, 1, &mask, 0));
    IPortSave save;
    IOpen(mask, &save);
    Paint(r, 0);
    DGrayOutRect(&r, 0);
    IClose(mask, &save);
    IDraw(mask, nullptr, &r, kPlain, kPlain);
    const std::string shown = Shown(2, 1);
    // One bit per pixel can't hold a mixed shade, so neighbours have to differ.
    EXPECT_NE(shown[0], shown[1]);
    IRelease(mask);
}

TEST_F(PicturesTest, LetThroughWhatTheyFade) {
    const Rect one = {0, 0, 1, 1}, two = {0, 1, 1, 2}, three = {0, 2, 1, 3}, four = {0, 3, 1, 4}, all = {0, 0, 4, 4};
    int32_t pixmap;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &one, 0, &pixmap, 0));
    IPortSave save;
    IOpen(pixmap, &save);
    Paint(one, 0x0000FF);
    IClose(pixmap, &save);
    const int32_t picture = NewPicture(all);
    IOpen(picture, &save);
    // This keeps 0.4 of the white below, hence 0x66 in the green byte. For the image, 0 keeps
    // nothing and it covers fully. A pixel takes four bytes, so those of the four places begin at
    // 0, 4, 8 and 12.
    DFadeRect(&one, 0xFF0000, 0.4f);
    DSelectNormPen(0x00FF00, 0);
    DFadeImage(&two, pixmap, 0);
    // Comes after two fades on purpose: it must be green still, whatever pen the fades used.
    DPaintRect(&four);
    DFadeRect(&three, 0xFF0000, 7);  // no part of a whole
    IClose(picture, &save);
    IRelease(pixmap);
    IDraw(picture, nullptr, &all, kPlain, kPlain);
    uint8_t pixels[16] = {};
    const Rect row = {0, 0, 1, 4};
    ASSERT_EQ(0, IMesaBuffer(&row, pixels, kReadBuffer, 16, nullptr));
    EXPECT_EQ(0xFF, pixels[0]);
    EXPECT_NEAR(0x66, pixels[1], 1);
    EXPECT_EQ(0, pixels[4]);
    EXPECT_EQ(0xFF, pixels[6]);
    EXPECT_EQ(0xFF, pixels[9]);
    EXPECT_EQ(0, pixels[12]) << "in the pen of before";
    EXPECT_EQ(0xFF, pixels[13]);
    IRelease(picture);
}

TEST_F(PicturesTest, ImagesFadeWithinTheirClip) {
    const Rect all = {0, 0, 1, 3}, inside = {0, 1, 1, 2};
    int32_t pixmap;
    ASSERT_EQ(kErrNone, ICreatePixmap(m_window, &all, 0, &pixmap, 0));
    IPortSave save;
    IOpen(pixmap, &save);
    Paint(all, 0x0000FF);
    IClose(pixmap, &save);
    const Region region = DRectRgn(&inside);
    RMSetFadeClip(region);
    // The clip works below although its region is gone by then.
    DDestroyRgn(region);
    DFadeImage(&all, pixmap, 0);
    EXPECT_EQ(".b.\n", Shown(3, 1));
    // The clip holds until it is taken away, and would confine later fades too.
    RMSetFadeClip(nullptr);
    DFadeImage(&all, pixmap, 0);
    EXPECT_EQ("bbb\n", Shown(3, 1));
    IRelease(pixmap);
}

TEST_F(PicturesTest, ProgramsWriteThemToo) {
    // Opcode 0x2B with 16 bytes: a rectangle, a colour and the float 0x3ECCCCCD, which is 0.4.
    const std::string fade = "\0\x2B\0\0\0\x10\0\0\0\0\0\1\0\1\0\xFF\0\0\x3E\xCC\xCC\xCD"s;  // keeps 0.4
    const Rect to = {0, 0, 2, 3};
    int32_t picture = PictureOf(fade, to);
    IDraw(picture, nullptr, &to, kPlain, kPlain);
    IRelease(picture);
    uint8_t pixel[4] = {};
    const Rect one = {0, 0, 1, 1};
    ASSERT_EQ(0, IMesaBuffer(&one, pixel, kReadBuffer, 4, nullptr));
    EXPECT_EQ(0xFF, pixel[0]);
    EXPECT_NEAR(0x66, pixel[1], 1);

    // Pens by numbers of their own, with what changes: red; blue; none; the first one again.
    const auto pen = [](char number, const std::string& color) {
        // The data are the number of the pen, a word that tells which fields follow, and the
        // fields, here one colour: 12 bytes. With the word 0 nothing follows and the pen of that
        // number is taken as it was, as in the 8 bytes of "again".
        return "\0\x29\0\0\0\xC\0\0\3"s + number + "\0\0\0\x8"s + color;
    };
    const auto box = [](char v, char h) {
        return "\0\xA\0\0\0\x8\0"s + v + '\0' + h + '\0' + char(v + 1) + '\0' + char(h + 1);
    };
    const std::string red = "\0\xFF\0\0"s, blue = "\0\0\0\xFF"s, none = "\1\0\0\0"s;
    const std::string again = "\0\x29\0\0\0\x8\0\0\3\1\0\0\0\0"s;
    picture = PictureOf(
        pen(1, red) + box(0, 0) + pen(2, blue) + box(0, 1) + pen(3, none) + box(0, 2) + again + box(1, 0), to);
    Paint({0, 0, 40, 40}, 0xFFFFFF);
    IDraw(picture, nullptr, &to, kPlain, kPlain);
    EXPECT_EQ("rb.\nr..\n", Shown(3, 2));
    IRelease(picture);
}

// Anyone may have made a stream.
TEST_F(PicturesTest, StreamsFromOutsideAreReadWithCare) {
    const std::string red = "\0\1\0\0\0\x8\0\xFF\0\0\0\0\0\0"s, box = "\0\xA\0\0\0\x8\0\0\0\0\0\1\0\1"s;
    // Here counts, sizes, image numbers and addresses in the data don't fit what is there. A count
    // of 0x7FFFFFFF points, for instance, comes with four bytes of data.
    const struct {
        const char* what;
        std::string records;
    } cases[] = {
        {"an image of ours", "\0\x14\0\0\0\x24\0\0\0\x56"s + std::string(32, '\1')},
        {"a region's address", "\0\x1B\0\0\0\x8\1\2\3\4\5\6\7\x8"s},
        {"more points than data", "\0\x10\0\0\0\x8\x7F\xFF\xFF\xFF\0\0\0\0"s},
        {"fewer pixels than its size",
         "\0\x1D\0\0\0\x1A\0\0\0\2\0\0\0\0\x7F\xFF\x7F\xFF\0\x18\0\0\0\0\0\xFF\xFF\xFF\0\0\0\0"s},
        {"a pen that nobody defined", "\0\2\0\0\0\xC\0\0\0\7\0\0\0\0\0\0\0\0"s},
        {"an opcode of the future", "\1\0\0\0\0\1x"s},
    };
    const Rect to = {0, 0, 2, 2};
    DebugCapture capture;
    for (const auto& c : cases) {
        Paint({0, 0, 40, 40}, 0xFFFFFF);
        // The red box behind the bad record proves that playing went on at the right place. The
        // last record has a length of 0xFFFFFFFF and must end it without harm to the box.
        const int32_t picture = PictureOf(c.records + red + box + "\0\1\xFF\xFF\xFF\xFF"s, to);
        IDraw(picture, nullptr, &to, kPlain, kPlain);
        EXPECT_EQ("r.\n..\n", Shown(2, 2)) << c.what;
        EXPECT_EQ(kErrNone, IRelease(picture)) << c.what;
    }
    // The first case names image 86 (0x56), and releasing the picture must not have released that
    // image with it.
    EXPECT_TRUE(IIsImageInUse(86));
}

}  // namespace
